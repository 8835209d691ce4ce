#include "Headedit/ManageList.h"
#include "Headedit/ExportUnit.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "zqListMgr/ListMgr.h"

namespace Headedit {

static Ref<zqListMgr::IListMgrFactory> listManager()
{
    return core::manager<zqListMgr::IListMgrFactory>("zqListMgr");
}

bool CanManageList()
{
    return listManager() != nullptr;
}

static void setParameters(core::InamedValues &params, bool competition, bool fullPaths)
{
    params.SetValue("data_type", competition ? "urls" : "filenames");
    params.SetValue("c_attr_maindlg_helpcontext", competition ? 2011 : 2010);
    params.SetValue("c_attr_shortpath", !competition && !fullPaths);
    if (!competition)
        return;
    params.SetValue("c_attr_import_menu_mysite", tr("Competitor's site"));
    params.SetValue("c_attr_scandlg_header", tr("Import page addresses from competitor's site"));
    params.SetValue("c_attr_competitors_stub", true);
    params.SetValue("c_attr_use_resource_url", false);
    params.SetValue("c_attr_maindlg_caption", tr("Competitors List Manager"));
    params.SetValue("c_attr_maindlg_header", tr("Select competitors"));
    params.SetValue("c_attr_maindlg_subheader", tr("Set up list of competitors you want to analyze"));
    params.SetValue("c_attr_pagescolumn_text", tr("Competitors to analyze"));
    params.SetValue("c_attr_manualdlg_helpcontext", 2013);
    params.SetValue("c_attr_scandlg_helpcontext", 2012);
}

static std::vector<ListedPage> pagesOf(jxFactory::IjxTable &table)
{
    std::vector<ListedPage> pages;
    for (auto row = table.FirstRow(); row; row = row->NextRow()) {
        const QVariant checked = row->GetValue("checked");
        pages.push_back({row->GetValue("value").toString(), checked.isNull() || checked.toBool()});
    }
    return pages;
}

bool ManageList(TmtDat &data, bool competition, const QString &siteUrl, bool fullPaths)
{
    const auto dialog = listManager()->NewListDialog();
    const auto params = dialog->GetListParams();
    setParameters(*params, competition, fullPaths);
    params->SetValue("project_id", data.project());
    params->SetValue("c_attr_resourceurl", siteUrl);
    params->SetValue("c_attr_pluginname", "Editor");
    if (const auto listed = GetExportData(params))
        dialog->SetListData(listed);
    if (!competition) { // also for a project without pages
        dialog->GetListData()->Params()->SetValue("rootdir", data.site().root);
        dialog->GetListData()->Params()->SetValue("filemask", data.site().pagesFilter);
    }
    if (!dialog->ExecuteListDialog())
        return false;
    const auto result = dialog->GetListResult();
    const auto listed = result ? result->FindTable("data") : nullptr;
    if (!listed)
        return false;
    if (competition) {
        data.setCompetitors(pagesOf(*listed));
        return true;
    }
    const auto selections = result->FindTable("selections");
    const auto text = [&](const char *name) { return result->Params()->GetValue(name).toString(); };
    data.setPages(
        text("rootdir"), text("filemask"), pagesOf(*listed), selections ? pagesOf(*selections) : std::vector<ListedPage>());
    return true;
}

} // namespace Headedit
