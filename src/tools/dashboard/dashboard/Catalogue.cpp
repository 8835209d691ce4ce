/*
 * Finds the reports that can stand on the dashboard and builds the demo profile from them.
 * Catalogue walks Menu.xml from its root, and a report gets in when an extension lists its id in
 * ReportIDs and the report manager has a definition for it. Neither the menu nor the definitions
 * are kept here, so each call follows the tools present at that moment.
 */
#include "dashboard/Catalogue.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "framework/contracts/Report.h"
#include "platform/system/Application.h"
#include "zqBase/OnlineService.h"

namespace dashboard {

using zqxml::TXmlNode;

TXmlNode DefinitionOf(const QString &reportId)
{
    try {
        return core::manager<jxReport::IreportManager>("jxReport")->GetReportNode(reportId);
    } catch (const Exception &) { // it has none
        return TXmlNode();
    }
}

// Depth first, so the reports keep the order of the menu file. The groups are the path down to the
// parent; each level passes on a longer copy, so siblings don't see each other's.
static void collect(TXmlNode parent, const QList<TNamed> &groups, QList<TReportPlace> &found)
{
    for (const TXmlNode entry : parent.Elements()) {
        const QString id = entry.GetAttrValue("id");
        if (entry.IsElement("group")) {
            // The mere presence of the attribute counts, whatever its value: without the service
            // the group drops out with everything below it.
            if (!entry.AttributeExists("online") || zqBase::HasOnlineService())
                collect(entry, groups + QList{TNamed{id, entry.GetAttrValue("name")}}, found);
        } else if (const TXmlNode definition = ToolOf(id) ? DefinitionOf(id) : TXmlNode()) {
            found.append({groups, {id, definition.GetAttrValue("name")}});
        }
    }
}

QString TemplateFile(const QString &name)
{
    return platform::programFile("Templates/DashBoard/" + name);
}

Ref<core::IPluginHelper> ToolOf(const QString &reportId)
{
    for (const auto &tool : core::PluginManager()->Extensions(core::IDashboardExtension::iid)) {
        // Ids are matched whole between commas, so a space beside a comma would count as part of
        // the id.
        if (tool->Extension(core::IDashboardExtension::iid).Value("ReportIDs").split(u',').contains(reportId, Qt::CaseInsensitive))
            return tool;
    }
    return {};
}

QString DescriptionOf(const QString &reportId)
{
    return DefinitionOf(reportId).GetAttrValue("description");
}

QList<TReportPlace> Catalogue()
{
    const auto menu = zqxml::TXmlDocument::CreateFromFile(TemplateFile("Menu.xml"));
    QList<TReportPlace> found;
    collect(menu.GetRootNode(), {}, found);
    return found;
}

Ref<core::ISiteGeneric> DemoProject()
{
    for (const auto &project : core::SiteManager()->Projects()) {
        if (project->Value("STAT_ACTIVATED").toInt() == 4)
            return project;
    }
    return {};
}

TDashboardProfile DemoProfile(const core::ISiteGeneric &project)
{
    // Only a filter: the order on the page comes from the menu. Unlike ToolOf, this comparison
    // minds case.
    static const QStringList shown{"dash_SiteRankings", "dash_Competitors", "dash_InboundLinks", "dash_Competition", "mstat1", "V241"};
    TDashboardProfile profile;
    profile.AddSite(project.GetId());
    for (const TReportPlace &place : Catalogue()) {
        if (shown.contains(place.Report.Id))
            profile.AddReport(place);
    }
    return profile;
}

} // namespace dashboard
