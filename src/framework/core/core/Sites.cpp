/*
 * Holds the projects in memory, sorted for display, and tells listeners what has changed. The list
 * is read from the database at first use, again on each "projects::changed" event and when an
 * unknown id is asked for. A reread updates the existing objects in place, so references held
 * elsewhere see the new values, and the differences are posted to "projects::overpatched". Beside
 * this, the manager offers locks that let a tool hold a project once at a time; a lock lasts as
 * long as somebody keeps its reference.
 */
#include "core/Sites.h"
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "platform/database/Database.h"
#include <QCollator>

namespace core {

namespace {

using Row = QHash<QString, QVariant>; // column names in upper case

class Site : public Object<ISiteGeneric, ISiteFolderInfo>
{
public:
    explicit Site(const Row &row) : m_id(row.value("ID_SITE").toInt()), m_row(row) {}

    int GetId() const override { return m_id; }
    int GetServerId() const override { return Value("SRV_ID_SITE").toInt(); }
    QString GetUrl() const override { return Value("URL").toString(); }
    QString GetDescription() const override { return Value("DESCRIPTION").toString(); }
    int GetFolderId() const override { return Value("ID_FOLDER").toInt(); }
    QString GetFolderDescription() const override { return Value("FOLDERDESC").toString(); }
    QVariant Value(const QString &name) const override
    {
        const std::lock_guard lock(m_mutex);
        // An unknown column gives a null value that is still valid as a QVariant; the number
        // getters turn it into 0.
        return m_row.value(name.toUpper(), QVariant::fromValue(nullptr));
    }

    bool update(const Row &row) // false: it was the same
    {
        const std::lock_guard lock(m_mutex);
        // Comparing whole rows means that a change in any column of the view is reported, shown or
        // not.
        if (m_row == row)
            return false;
        m_row = row;
        return true;
    }

private:
    const int m_id; // apart, since each search for a project compares all of them
    mutable std::mutex m_mutex;
    Row m_row;
};

class Lock : public Object<ICapturedSiteLock>
{
public:
    Lock(const Ref<ISiteGeneric> &site, const Guid &extension) : m_site(site), m_extension(extension) {}
    Ref<ISiteGeneric> GetSite() override { return m_site; }
    Guid GetHolderIID() const override { return m_extension; }
    Ref<IInterface> GetHolder() const override
    {
        const std::lock_guard lock(m_mutex);
        return m_holder.lock();
    }
    void SetHolder(const Ref<IInterface> &holder) override
    {
        const std::lock_guard lock(m_mutex);
        m_holder = holder;
    }

private:
    const Ref<ISiteGeneric> m_site;
    const Guid m_extension;
    mutable std::mutex m_mutex;
    // Weak, so the lock doesn't keep its holder alive; GetHolder gives null when none was set or
    // it is gone.
    std::weak_ptr<IInterface> m_holder;
};

class Locks : public Object<ISiteLocks>
{
public:
    Ref<ICapturedSiteLock> Capture(const Ref<ISiteGeneric> &project, const Ref<IPluginHelper> &helper,
                                   const Guid &extension) override
    {
        const std::lock_guard lock(m_mutex);
        // The extension isn't part of the key: two extensions of one tool exclude each other on
        // project 7, while another tool can capture it too.
        auto &held = m_held[{project->GetId(), helper->Info().name.toLower()}];
        // There is no release call. The entry expires with the last reference to the lock and is
        // then used again for the next one.
        if (!held.expired())
            return {};
        const auto captured = std::make_shared<Lock>(project, extension);
        held = captured;
        return captured;
    }

    Ref<ICapturedSiteLock> Held(const Ref<ISiteGeneric> &project, const Ref<IPluginHelper> &helper) const override
    {
        const std::lock_guard lock(m_mutex);
        // Looks up without inserting; a missing entry and an expired one both give null.
        return m_held.value({project->GetId(), helper->Info().name.toLower()}).lock();
    }

private:
    mutable std::mutex m_mutex;
    QHash<std::pair<int, QString>, std::weak_ptr<ICapturedSiteLock>> m_held;
};

class Manager : public Object<ISiteManager>
{
public:
    explicit Manager(const Ref<IEventManager> &events)
        : m_overpatched(events->Channel("projects::overpatched")), m_changed(events->CreateListener(PosterThread))
    {
        // Whoever has changed projects waits for the answer, also when nothing that shows here was changed.
        m_changed->SetHandler([this](const auto &, int, const QVariant &) { post(load() ? ProjectChanges() : read()); });
        // Subscribed last, when the handler is in place, so no event finds the listener without
        // one.
        events->Channel("projects::changed")->Subscribe(m_changed);
    }
    // The handler captures this manager, and the listener may live on in other hands, so it must
    // be cut off first.
    ~Manager() override { m_changed->DetachHandler(); }

    Ref<ISiteLocks> Locks() override { return m_locks; }

    Ref<ISiteGeneric> ById(int id) override
    {
        if (id <= 0)
            return {};
        load();
        auto site = find(id);
        if (!site) { // a tool may start right after its project was saved
            // Each miss costs a full read of the view. Posting comes after read has released its
            // locks, so listeners may call the manager.
            if (const ProjectChanges changes = read(); !changes.isEmpty())
                post(changes);
            site = find(id);
        }
        return site;
    }

    QList<Ref<ISiteGeneric>> Projects() override
    {
        load();
        const std::lock_guard lock(m_mutex);
        // A copy, so a reread meanwhile doesn't disturb the caller's loop, though the projects in
        // it are the shared objects.
        return {m_sites.begin(), m_sites.end()};
    }

private:
    bool load() // false: it was loaded before
    {
        bool now = false;
        // Threads that come during the first read wait here until the list is filled. Its changes
        // are dropped, since every project would be reported as new.
        std::call_once(m_loaded, [&] {
            read();
            now = true;
        });
        return now;
    }

    void post(const ProjectChanges &changes) { m_overpatched->Post({}, 0, QVariant::fromValue(changes)); }

    ProjectChanges read();

    Ref<Site> find(int id) const
    {
        const std::lock_guard lock(m_mutex);
        const auto found = std::find_if(m_sites.begin(), m_sites.end(), [id](const auto &site) { return site->GetId() == id; });
        return found == m_sites.end() ? nullptr : *found;
    }

    // The qualifier is needed because the member function Locks hides the class name here.
    const Ref<ISiteLocks> m_locks = std::make_shared<core::Locks>();
    std::once_flag m_loaded;
    // Held for a whole read, so two reads can't overlap and mix up their differences; m_mutex
    // guards just the access to the list.
    std::mutex m_reading; // before m_mutex
    mutable std::mutex m_mutex;
    QList<Ref<Site>> m_sites;
    const Ref<IEventChannel> m_overpatched;
    const Ref<IEventChannelListener> m_changed;
};

ProjectChanges Manager::read()
{
    const std::lock_guard reading(m_reading);
    const auto database = projectsDatabase();
    platform::Transaction transaction(*database, platform::Transaction::Read);
    platform::Query query(transaction, "SELECT * FROM VIEWPROJECTS_WIDE ORDER BY ID_SITE");
    QHash<int, Ref<Site>> old;
    // Needs no m_mutex: the list is replaced only in this method, and m_reading keeps other reads
    // out.
    for (const auto &site : m_sites)
        old.insert(site->GetId(), site);
    QList<Ref<Site>> sites;
    ProjectChanges changes;
    while (query.next()) {
        Row row;
        for (int i = 0; i < query.columnCount(); ++i)
            row.insert(query.columnName(i).toUpper(), query.value(i));
        const int id = row.value("ID_SITE").toInt();
        // Taking the project out of the old ones leaves there, at the end, exactly those that the
        // view no longer has.
        auto site = old.take(id);
        if (!site) {
            site = std::make_shared<Site>(row);
            changes.append({id, ProjectChange::New});
        } else if (site->update(row)) {
            changes.append({id, ProjectChange::Changed});
        }
        sites.append(site);
    }
    QCollator alphabet; // the database has "Ç" behind "Z"
    alphabet.setCaseSensitivity(Qt::CaseInsensitive);
    std::ranges::stable_sort(sites, [&](const Ref<Site> &a, const Ref<Site> &b) {
        const auto isDemo = [](const Ref<Site> &site) { return site->Value("STAT_ACTIVATED").toInt() == 4; }; // it comes after the user's own
        // The comparison results are set against 0, the other parts against each other. "Alpha"
        // before "Beta" gives -1 < 0 and decides at once; equal folder names give 0 and pass on to
        // the folder id, which keeps two folders of the same name apart. Then false < true puts a
        // demo last in its folder, and the description decides the rest.
        return std::tuple(alphabet.compare(a->GetFolderDescription(), b->GetFolderDescription()), a->GetFolderId(), isDemo(a),
                          alphabet.compare(a->GetDescription(), b->GetDescription()))
            < std::tuple(0, b->GetFolderId(), isDemo(b), 0);
    });
    for (auto gone = old.keyBegin(); gone != old.keyEnd(); ++gone)
        changes.append({*gone, ProjectChange::Deleted});
    // Locked for the swap alone, so ById and Projects can use the old list during the query and
    // the sorting.
    const std::lock_guard lock(m_mutex);
    m_sites.swap(sites);
    return changes;
}

} // namespace

Ref<IInterface> makeSiteManager(const Ref<IInterface> &events)
{
    return std::make_shared<Manager>(query<IEventManager>(events));
}

} // namespace core
