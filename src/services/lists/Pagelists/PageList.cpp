/*
 * Moves lists of pages between a project's database table, the page-list manager's dialog and the
 * exporter that hands them to other tools. ListTable puts the root before each stored path when
 * reading and cuts it off when storing, and it matches new pages with old rows so that these keep
 * their ids. ManageList() copies a list into the dialog and passes the result to the caller's
 * store function; TListExporter builds similar data from its subclass's read().
 */
#include "Pagelists/PageList.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/system/Responds.h"
#include "zqListMgr/ListMgr.h"
#include "zqScanUtils/UrlParse.h"
#include "zqVaxoUtils/uStorage.h"
#include <QFileInfo>
#include <QHash>
#include <QSet>

namespace Pagelists {

using jxFactory::IjxData;
using platform::Query;

QString HomeFolder(int project)
{
    const QFileInfo page(zqVaxoUtils::TZQStorage().ReadVariant(project, "KERNEL/Pomvia", "HomePage").toString());
    if (!platform::responds(page.filePath()))
        return {};
    // A home page "D:/site/index.html" gives "D:/site"; a path that is neither folder nor file
    // gives an empty string.
    return page.isDir() ? page.filePath() : page.isFile() ? page.path() : QString();
}

static Query rowsOf(const ListTable &table, platform::Transaction &transaction, int project)
{
    const QString kind = table.kindColumn.isEmpty() ? QString() : QString(" AND %1 = %2").arg(table.kindColumn).arg(table.kind);
    // The callers read the columns by position: 0 is the ID, 1 the value, 2 the check mark. Rows
    // with an empty value are left out, so store() neither updates nor deletes them.
    Query query(transaction, QString("SELECT ID, %1, %2 FROM %3 WHERE %4 = :SITE AND %1 <> ''%5")
                                 .arg(table.value, table.checked, table.name, table.site, kind), project);
    return query;
}

ListedPages ListTable::read(platform::Transaction &transaction, int project, const QString &root) const
{
    ListedPages pages;
    for (Query query = rowsOf(*this, transaction, project); query.next();)
        pages.push_back({root + query.text(1).trimmed(), query.boolean(2)});
    std::ranges::sort(pages, {}, &ListedPage::value); // the database would sort each at the column's full width
    return pages;
}

// Pages whose whole path is known keep their row. The others look for a row they may have moved
// from and are inserted if there is none. Rows still in known at the end are deleted, so an empty
// page list deletes them all.
void ListTable::store(platform::Transaction &transaction, int project, const ListedPages &pages, const QString &oldRoot,
                      const QString &root) const
{
    struct Known
    {
        int id;
        bool checked;
    };
    QHash<QString, Known> known; // by their whole path
    for (Query query = rowsOf(*this, transaction, project); query.next();)
        known.insert(oldRoot + query.text(1), {query.integer(0), query.boolean(2)});

    const bool hasKind = !kindColumn.isEmpty();
    Query insert(transaction, QString("INSERT INTO %1 (ID, %2, %3, %4%5) VALUES (NEXT VALUE FOR %6, :SITE, :PAGE, :CHECKED%7)")
                                  .arg(name, site, value, checked, hasKind ? ", " + kindColumn : QString(), sequence,
                                       hasKind ? ", " + QString::number(kind) : QString()));
    Query update(transaction, QString("UPDATE %1 SET %2 = :PAGE, %3 = :CHECKED WHERE ID = :ID").arg(name, value, checked));
    Query remove(transaction, QString("DELETE FROM %1 WHERE ID = :ID").arg(name));
    // Gives the row at this path to the page and erases it from known, so that no row serves two
    // pages and the last loop does not delete it. It writes only if the check mark, root or path
    // differs. False means that no such row is left.
    const auto keeps = [&](const QString &path, const ListedPage &page) {
        const auto old = known.constFind(path);
        if (old == known.cend())
            return false;
        if (old->checked != page.checked || root != oldRoot || path != page.value)
            update.bind("PAGE", page.value.mid(root.size())).bind("CHECKED", page.checked).bind("ID", old->id).execute();
        known.erase(old);
        return true;
    };

    QSet<QString> seen;
    ListedPages others;
    for (const ListedPage &page : pages) {
        // With root "/site", "/site/a.html" passes and "/site2/a.html" does not, thanks to the
        // added slash. Cutting by root.size() relies on this prefix.
        if (page.value.isEmpty() || seen.contains(page.value) || (!root.isEmpty() && !page.value.startsWith(root + u'/')))
            continue;
        seen += page.value;
        // Exact matches go first for all pages; otherwise a moved page could take the row of one
        // that is still in place.
        if (!keeps(page.value, page))
            others.push_back(page);
    }
    QStringList addresses;
    for (const ListedPage &page : others)
        addresses += page.value;
    // Only addresses are compared here; files are matched by their path below the root. Known now
    // holds just the rows that no page has claimed.
    const auto moved = zqScanUtils::FindMovedPages(root.isEmpty() ? addresses : QStringList(), known.keys());
    const bool isNested = LiesIn(root, oldRoot) || LiesIn(oldRoot, root);
    for (const ListedPage &page : others) {
        const QString stored = page.value.mid(root.size()), old = oldRoot + stored;
        // The whole folder may have moved. Each folder has an index.html, though.
        const bool isNamesake = isNested && known.contains(old) && QFileInfo::exists(old);
        // After a move from "/site" to "/site/new", the new "/index.html" is not the old one if
        // "/site/index.html" still exists, so it gets a row of its own. A page that is not in
        // moved gives an empty path, which no row has.
        if ((isNamesake || !keeps(old, page)) && !keeps(moved.value(page.value), page))
            insert.bind("SITE", project).bind("PAGE", stored).bind("CHECKED", page.checked).execute();
    }
    for (const Known &gone : known)
        remove.bind("ID", gone.id).execute();
}

// A row moves when its domain differs, or when it has http while the site has https. A site
// address without a domain leaves the table alone.
void ListTable::follow(platform::Transaction &transaction, int project, const QString &siteUrl) const
{
    const QString domain = zqScanUtils::GetSiteDomain(siteUrl);
    const bool isSecure = siteUrl.startsWith("https://", Qt::CaseInsensitive);
    QHash<int, QString> moved;
    QSet<QString> taken; // a list from long ago may have a page twice
    for (Query query = rowsOf(*this, transaction, project); !domain.isEmpty() && query.next();) {
        if (const QString url = query.text(1); zqScanUtils::GetSiteDomain(url) != domain || (isSecure && url.startsWith("http://")))
            moved.insert(query.integer(0), platform::serverUrl(siteUrl) + zqScanUtils::GetSiteUrlAfterDomain(url));
        else if (moved.isEmpty()) // the first page tells, as the others can be many
            return;
        else
            taken += url;
    }
    Query update(transaction, QString("UPDATE %1 SET %2 = :PAGE WHERE ID = :ID").arg(name, value));
    for (const auto &[id, url] : std::as_const(moved).asKeyValueRange()) {
        // A row whose new address is already taken keeps its old one, so the move makes no
        // duplicates.
        if (!taken.contains(url))
            update.bind("PAGE", url).bind("ID", id).execute();
        taken += url;
    }
}

static void addTable(IjxData &data, const QString &name, const ListedPages &pages, const std::atomic<bool> &cancelled = false)
{
    const auto table = pages.empty() ? nullptr : data.Table(name);
    for (const ListedPage &page : pages) {
        if (cancelled)
            return;
        const auto row = table->AddRow();
        row->SetValue("value", page.value);
        row->SetValue("checked", page.checked);
    }
}

static void addFolders(IjxData &data, const PageList &list)
{
    data.Params()->SetValue("rootdir", list.root);
    data.Params()->SetValue("filemask", list.filter);
    addTable(data, "selections", list.selections);
}

static ListedPages pagesOf(const Ref<jxFactory::IjxTable> &table)
{
    ListedPages pages;
    for (auto row = table ? table->FirstRow() : nullptr; row; row = row->NextRow()) {
        // A row without a value for the check mark counts as checked, which is also the default of
        // ListedPage.
        const QVariant checked = row->GetValue("checked");
        pages.push_back({row->GetValue("value").toString(), checked.isNull() || checked.toBool()});
    }
    return pages;
}

static Ref<zqListMgr::IListMgrFactory> listManager()
{
    return core::manager<zqListMgr::IListMgrFactory>("zqListMgr");
}

bool CanManageList()
{
    return listManager() != nullptr;
}

// Call this only when CanManageList() is true, as the manager is used at once. The lambda sets
// "c_attr_checkedonly" before it calls store, so store can already read it from the parameters.
bool ManageList(const PageList &list, QVariantMap &parameters, const std::function<void(const PageList &)> &store)
{
    const auto dialog = listManager()->NewListDialog();
    for (const auto &[name, value] : parameters.asKeyValueRange())
        dialog->GetListParams()->SetValue(name, value);
    addTable(*dialog->GetListData(), "data", list.pages);
    if (parameters.value("data_type") == "filenames")
        addFolders(*dialog->GetListData(), list);
    return dialog->ExecuteListDialog([&](const Ref<IjxData> &result) {
        const auto value = [&](const char *name) { return result->Params()->GetValue(name); };
        parameters["c_attr_checkedonly"] = value("c_attr_checkedonly").toBool();
        // "D:/site/" becomes "D:/site", since ListTable::store() expects a root without a slash at
        // its end and stored paths begin with one.
        const QString root = value("rootdir").toString();
        store({pagesOf(result->FindTable("data")), root.endsWith(u'/') ? root.chopped(1) : root, value("filemask").toString(),
               pagesOf(result->FindTable("selections"))});
    });
}

// The slash added to both sides makes a folder lie in itself but keeps "/site2" out of "/site".
bool LiesIn(const QString &root, const QString &folder)
{
    return folder.isEmpty() || (root + u'/').startsWith(folder.endsWith(u'/') ? folder : folder + u'/', Qt::CaseInsensitive);
}

Ref<IInterface> TListExporter::GetData()
{
    m_cancelled = false; // what was cancelled may be asked for again
    const PageList list = read();
    // Cancel() may have come during read(). A null result stands for a cancelled list as well as
    // an empty one.
    if (m_cancelled || (list.pages.empty() && list.selections.empty()))
        return {};
    const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
    data->Params()->SetValue("data_type", m_type);
    addTable(*data, "data", list.pages, m_cancelled);
    if (!list.selections.empty())
        addFolders(*data, list);
    return data;
}

} // namespace Pagelists
