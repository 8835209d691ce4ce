/*
 * Opens the page list dialog for the project's own pages or for its competitors and stores the
 * choice in `data`. setParameters() describes the dialog for the kind of list, and the callback
 * takes the result over.
 */
#include "Headedit/ManageList.h"
#include "platform/objects/Text.h"

namespace Headedit {

static void setParameters(QVariantMap &params, bool competition, bool fullPaths)
{
    params.insert("data_type", competition ? "urls" : "filenames");
    params.insert("c_attr_maindlg_helpcontext", competition ? 2011 : 2010);
    // Only the project's own files are shortened, and only if full paths aren't wanted;
    // competitors are web addresses.
    params.insert("c_attr_shortpath", !competition && !fullPaths);
    if (!competition)
        return;
    // From here on the dialog's texts and help are replaced for competitors; own pages keep its
    // defaults.
    params.insert("c_attr_import_menu_mysite", tr("Competitor's site"));
    params.insert("c_attr_scandlg_header", tr("Import page addresses from competitor's site"));
    params.insert("c_attr_competitors_stub", true);
    params.insert("c_attr_use_resource_url", false);
    params.insert("c_attr_maindlg_caption", tr("Competitors List Manager"));
    params.insert("c_attr_maindlg_header", tr("Select competitors"));
    params.insert("c_attr_maindlg_subheader", tr("Set up list of competitors you want to analyze"));
    params.insert("c_attr_pagescolumn_text", tr("Competitors to analyze"));
    params.insert("c_attr_manualdlg_helpcontext", 2013);
    params.insert("c_attr_scandlg_helpcontext", 2012);
}

bool ManageList(TmtDat &data, bool competition, const QString &siteUrl, bool fullPaths)
{
    QVariantMap params{{"project_id", data.project()}, {"c_attr_resourceurl", siteUrl}, {"c_attr_pluginname", "Editor"}};
    setParameters(params, competition, fullPaths);
    // The callback works through references to `data` and `competition`, so it has to be called
    // before this returns. For competitors just the pages are kept, for own pages also root,
    // filter and selections.
    return Pagelists::ManageList(data.list(competition), params, [&](const Pagelists::PageList &list) {
        competition ? data.setCompetitors(list.pages) : data.setPages(list.root, list.filter, list.pages, list.selections);
    });
}

} // namespace Headedit
