#pragma once
// Lists of pages (addresses or local files) that the user builds: typed in, scanned from the site, read from a file or the
// clipboard, imported from other tools; each page with a check mark.
//
//     const auto dialog = core::manager<IListMgrFactory>("zqListMgr")->NewListDialog(); // no manager: hide the command
//     const auto params = dialog->GetListParams();
//     params->SetValue("data_type", "projecturls"); // pages of the site; "urls": any pages, "filenames": local files
//     params->SetValue("project_id", site);
//     params->SetValue("c_attr_resourceurl", siteUrl);
//     const auto row = dialog->GetListData()->Table("data")->AddRow();
//     row->SetValue("value", url);
//     row->SetValue("checked", true); // also when it is missing
//     dialog->ExecuteListDialog([&](const auto &list) { store(list->Table("data")); }); // the whole new list
//
// Lists of files have the parameters "rootdir" and "filemask" as well, and a table "selections": the folders and files that were
// chosen, with "value" and "checked". The result's parameter "c_attr_checkedonly" is the dialog's last state.
//
// Further parameters, with what they are without a value:
//   c_attr_pluginname        source of log messages ("Main")
//   c_attr_level             levels of links that a scan follows, 0 the whole site (0; the dialogs begin with 1)
//   c_attr_checkedonly       show checked rows only (false)
//   c_attr_maxchecked, c_attr_maxchecked_warning_text   most rows that can be checked (-1: any), and what the log says then
//   c_attr_shortpath         rows are shown relative to the site or folder (true)
//   c_attr_use_resource_url  what is typed without a site belongs to c_attr_resourceurl, which scans begin with (true)
//   c_attr_needcheck_input   addresses handed in are put into their usual form, invalid ones are dropped (true)
//   c_attr_need_disallow_filtering   scans can leave out what robots.txt or a page's meta tag forbids (false)
//   c_attr_competitors_stub  the list holds competitors (false)
//   c_attr_pagescolumn_text, c_attr_import_menu_mysite, c_attr_scandlg_header, c_attr_maindlg_caption, c_attr_maindlg_header,
//   c_attr_maindlg_subheader                                      texts in place of the usual ones
//   c_attr_maindlg_helpcontext, c_attr_manualdlg_helpcontext, c_attr_scandlg_helpcontext
//
// Main thread only.
#include "jxFactory/Data.h"
#include <functional>

class QWidget;

namespace zqListMgr {

class IListMgr : public virtual IInterface
{
public:
    static constexpr Iid<IListMgr> iid{"{E1ADEC35-57BE-4F4E-93CE-7FDA5493B69C}"};
    virtual Ref<core::InamedValues> GetListParams() = 0;
    virtual Ref<jxFactory::IjxData> GetListData() = 0; // the list to begin with, which the caller fills
    virtual void SetListData(const Ref<jxFactory::IjxData> &data) = 0;
    virtual Ref<jxFactory::IjxData> GetListResult() = 0; // none before there was a frame, or a dialog closed with OK
};

// The list as a part of the caller's window.
class IListMgrFrame : public virtual IListMgr
{
public:
    static constexpr Iid<IListMgrFrame> iid{"{D8EE07DA-629A-4FF6-85FF-2E8944C2F42D}"};
    virtual void CreateListFrame(QWidget *parent) = 0; // fills the parent, with the parameters and the list as they are now
    virtual void FreeListFrame() = 0;
    virtual void RefreshListView() = 0; // after a change of c_attr_checkedonly
};

using TStoreList = std::function<void(const Ref<jxFactory::IjxData> &list)>;

class IListMgrDlg : public virtual IListMgr
{
public:
    static constexpr Iid<IListMgrDlg> iid{"{8B2AA099-1A04-46A0-BC34-28A0BBB16A47}"};
    // Stores the list once the dialog has closed. When that throws, the user is told why and has the dialog again, so that nothing which
    // was typed or found is lost. False: cancelled, the former result stays.
    virtual bool ExecuteListDialog(const TStoreList &store = {}) = 0;
};

// Tells of each page that a crawl finds, one at a time, on the crawl's threads.
using TListMgrSiteScanAddPage = std::function<void(const QString &url)>;

class IListMgrSiteScan : public virtual IInterface
{
public:
    static constexpr Iid<IListMgrSiteScan> iid{"{D52E7131-954F-4B81-9235-DED91C116CE7}"};
    // Asks where to begin and how deep to go: c_attr_resourceurl and c_attr_level. False: cancelled.
    virtual bool EditScanSettings(const Ref<core::InamedValues> &params) = 0;
    // Returns when all is done; windows stay alive meanwhile. "c_attr_ignore_www": a host with and without "www." is one site.
    // What to tell the user when pages may be missing; else empty.
    virtual QString ScanSite(const Ref<core::InamedValues> &params, const TListMgrSiteScanAddPage &addPage) = 0;
    virtual void StopScan() = 0;
};

class IListMgrFactory : public virtual IInterface
{
public:
    static constexpr Iid<IListMgrFactory> iid{"{5B733A07-3056-4A28-8898-A62E0DAAD5E9}"};
    virtual Ref<IListMgrFrame> NewListFrame() = 0;
    virtual Ref<IListMgrDlg> NewListDialog() = 0;
    virtual Ref<IListMgrSiteScan> NewSiteScan() = 0;
};

} // namespace zqListMgr
