#include "zqStSkins/uSkins.h"
#include "zqStSkins/ReadValues.h"
#include "zqStSkins/SliceStyleFactory.h"

namespace zqStSkins {

using zqxml::TXmlAttribute;
using zqxml::TXmlNode;

void ReadValue(const TXmlAttribute &attribute, int &value, TSkinManager &manager)
{
    bool ok;
    const int read = attribute.GetValue().toInt(&ok);
    if (ok)
        value = read;
    else
        manager.Report(tr("%1 can't be %2.").arg(attribute.GetName(), attribute.GetValue()), attribute.GetParent());
}

void ReadValue(const TXmlAttribute &attribute, bool &value, TSkinManager &manager)
{
    const QString text = attribute.GetValue().toLower();
    if (text == "true" || text == "false")
        value = text == "true";
    else
        manager.Report(tr("%1 can't be %2.").arg(attribute.GetName(), text), attribute.GetParent());
}

void ReadValue(const TXmlAttribute &attribute, QColor &value, TSkinManager &manager)
{
    const QString text = attribute.GetValue();
    const QColor read = text == "none" ? QColor(Qt::transparent) : manager.getColor(text);
    if (read.isValid())
        value = read;
    else
        manager.Report(tr("%1 is no color.").arg(text), attribute.GetParent());
}

void ReadMargins(const TXmlNode &description, QMargins &margins, TSkinManager &manager)
{
    const TXmlNode element = description.FirstElement("margins");
    int left = margins.left(), top = margins.top(), right = margins.right(), bottom = margins.bottom();
    ReadValue(element, "left", left, manager);
    ReadValue(element, "top", top, manager);
    ReadValue(element, "right", right, manager);
    ReadValue(element, "bottom", bottom, manager);
    margins = QMargins(left, top, right, bottom);
}

void TCustomSkin::ReadXml(const TXmlNode &description, TSkinManager &manager)
{
    if (const auto style = description.GetAttribute("style"))
        Style = getStyle(style.GetValue());
    ReadValue(description, "width", MinimumSize.rwidth(), manager);
    ReadValue(description, "height", MinimumSize.rheight(), manager);
    ReadValue(description, "spacing", Spacing, manager);
    ReadValue(description, "picture", PictureColor, manager);
    const char *const parts[] = {"ncclient", "focus", "select", "client"}, *const types[] = {"body", "items"};
    for (int part = eiNcClient; part <= eiClient; ++part) {
        for (int type = tiBody; type <= tiItems; ++type) {
            const TXmlNode element = description.FirstElement(parts[part]).FirstElement(types[type]);
            TPart &read = Part(TstSkinItemEnum(part), TstSkinItemType(type));
            if (const TXmlNode slices = element.FirstElement("slices"))
                read.Slices = manager.ReadSlices(slices);
            ReadMargins(element, read.Margins, manager);
        }
    }
}

} // namespace zqStSkins
