#include "Clientcore/ViewerMenu.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "zqxml/XmlUtils.h"

namespace Clientcore {

using zqxml::TXmlNode;

TViewerMenu LoadViewerMenu()
{
    return ReadViewerMenu(core::manager<jxReport::IreportManager>("jxReport")->GetReportNode({}));
}

TViewerMenu ReadViewerMenu(const TXmlNode &catalogue)
{
    const auto select = [&](QStringView path, const QString &group) { return catalogue.EvalExpression(zqxml::xmlfmt(path, {group})).GetAsNodeSet(); };
    TViewerMenu menu;
    for (const QString service : {"Pomvia", "Monitoring"}) {
        QList<TMenuGroup> &groups = menu[service];
        for (const TXmlNode &element : select(u".//groups/group[@group=\"%s\"][not(@offline=\"yes\")]", service.toLower())) {
            TMenuGroup group{element.GetAttrValue("name"), {}};
            for (const TXmlNode &report : select(u".//reports/report[@group=\"%s\"]", element.GetAttrValue("id")))
                group.reports.append({report.GetAttrValue("id"), report.GetAttrValue("name"), report.GetAttrValue("description")});
            if (!group.reports.isEmpty())
                groups += group;
        }
    }
    return menu;
}

QString ReportListText(const QStringList &ids)
{
    return ids.isEmpty() ? QString() : u'{' + ids.join("},{") + u'}';
}

QStringList ReportListIds(const QString &text)
{
    QStringList ids;
    for (const QString &item : text.trimmed().split(u',')) {
        if (item.isEmpty())
            break;
        ids += item.mid(1, item.size() - 2);
    }
    return ids;
}

} // namespace Clientcore
