#pragma once
// The pages that a tool keeps for a project: in its database, in the page-list manager, and on their way to other tools.
#include "core/Extensions.h"
#include "platform/database/Database.h"
#include <atomic>
#include <functional>
#include <vector>

namespace jxFactory {
class IjxData;
}

namespace Pagelists {

// A page, or a folder or file that the manager's tree has chosen.
struct ListedPage
{
    QString value; // address, or whole path
    bool checked = true;
};
using ListedPages = std::vector<ListedPage>;

struct PageList
{
    ListedPages pages{};
    // Only a list of files has these.
    QString root{}, filter{}; // the root has no slash at its end
    ListedPages selections{};
};

QString HomeFolder(int project); // of the project's local copy, if it names one
bool LiesIn(const QString &root, const QString &folder); // whatever the case; everything lies in none

// A table with the key ID, by the names of its columns. Files are stored as they lie below their root: "/about/index.html".
struct ListTable
{
    QString name, sequence, site, value, checked;
    QString kindColumn{}; // where one table holds several lists
    int kind = 0;

    ListedPages read(platform::Transaction &transaction, int project, const QString &root = {}) const; // sorted
    // Rows that stay keep their id and so all else, also when the root has changed. Files outside the root are left out.
    void store(platform::Transaction &transaction, int project, const ListedPages &pages, const QString &oldRoot = {},
               const QString &root = {}) const;
    void follow(platform::Transaction &transaction, int project, const QString &siteUrl) const; // to another server, or to https
};

bool CanManageList(); // hide the command without the page-list manager
// Lets the user change the list and stores it. The parameters are those of zqListMgr/ListMgr.h; "c_attr_checkedonly" comes back.
// False: cancelled.
bool ManageList(const PageList &list, QVariantMap &parameters, const std::function<void(const PageList &)> &store);

// What "data_type" and "project_id" ask for, as the only source of its tool.
class TListExporter : public Object<core::IExporter>
{
public:
    TListExporter(const QString &type, int project) : m_type(type), m_project(project) {}
    QString GetName() const override { return {}; }
    QString GetCaption() const override { return {}; }
    int GetImageIndex() const override { return -1; }
    QIcon GetPicture() const override { return {}; }
    bool HasData() override { return true; }
    Ref<IInterface> GetData() override;
    void Cancel() override { m_cancelled = true; }
    Ref<core::IExporter> GetFirstChild() override { return {}; }
    Ref<core::IExporter> GetNext() override { return {}; }

protected:
    virtual PageList read() = 0;
    bool isOfFiles() const { return m_type == u"filenames"; }

    const QString m_type;
    const int m_project;

private:
    std::atomic<bool> m_cancelled = false;
};

} // namespace Pagelists
