/*
 * Reads the attributes and parts of a skin element into values that already hold something, either
 * defaults or what was copied from an inherited skin. Text that can't be understood is reported to
 * the manager and leaves the value as it was, so one bad attribute doesn't spoil the rest of a
 * skin.
 */
#include "zqStSkins/uSkins.h"
#include "zqStSkins/ReadValues.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/cssColors.h"

namespace zqStSkins {

using zqxml::TXmlAttribute;
using zqxml::TXmlNode;

// The whole text must be a decimal number; "12px" is reported.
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
    bool number;
    const int read = text.toInt(&number);
    // Any number but 0 counts as true. For words read is 0, so "false" comes out as false.
    if (number || text == "true" || text == "false")
        value = read || text == "true";
    else
        manager.Report(tr("%1 can't be %2.").arg(attribute.GetName(), text), attribute.GetParent());
}

// Older skins have "clRed", "clBtnFace", or a number with red in its lowest byte.
static QColor olderColor(const QString &text)
{
    // "$0000FF" is 255, all of it in the lowest byte, and gives pure red; "clBtnFace" is looked up
    // as "ButtonFace". A number above 0xFFFFFF other than the one for transparent gives an invalid
    // colour.
    bool number;
    const uint value = text.startsWith('$') ? text.mid(1).toUInt(&number, 16) : text.toUInt(&number);
    if (text == "clNone" || value == 0x1FFFFFFF)
        return Qt::transparent;
    if (number && value <= 0xFFFFFF)
        return QColor(value & 0xFF, value >> 8 & 0xFF, int(value >> 16));
    return text.startsWith("cl") ? HTMLToColor(text.mid(2).replace("Btn", "Button")) : QColor();
}

void ReadValue(const TXmlAttribute &attribute, QColor &value, TSkinManager &manager)
{
    const QString text = attribute.GetValue();
    // Transparent is a valid colour, so "none" passes the checks below. The older notations come
    // last and can't hide a name that the skin defines.
    QColor read = text == "none" ? QColor(Qt::transparent) : manager.getColor(text);
    if (!read.isValid())
        read = olderColor(text);
    if (read.isValid())
        value = read;
    else
        manager.Report(tr("%1 is no color.").arg(text), attribute.GetParent());
}

void ReadMargins(const TXmlNode &element, QMargins &margins, TSkinManager &manager)
{
    // Starts from the present margins, so a side that can't be read keeps its width.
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
    // In the order of TstSkinItemEnum and TstSkinItemType, whose values index them below.
    const char *const parts[] = {"ncclient", "focus", "select", "client"}, *const types[] = {"body", "items"};
    for (int part = eiNcClient; part <= eiClient; ++part) {
        for (int type = tiBody; type <= tiItems; ++type) {
            const TXmlNode element = description.FirstElement(parts[part]).FirstElement(types[type]);
            TPart &read = Part(TstSkinItemEnum(part), TstSkinItemType(type));
            // A list replaces the inherited one as a whole, and an empty one clears it; without
            // the element the inherited slices stay. The effect comes afterwards, so it reaches
            // whichever slices the part ends up with.
            if (const TXmlNode slices = element.FirstElement("slices"))
                read.Slices = manager.ReadSlices(slices);
            ReadMargins(element.FirstElement("margins"), read.Margins, manager);
            if (const TXmlNode effect = element.FirstElement("effect")) // on the whole part
                for (const auto &slice : read.Slices)
                    slice->ReadEffect(effect, manager);
        }
    }
}

} // namespace zqStSkins
