#include "zqVaxoKrnl/online/ServerSites.h"
#include "framework/contracts/Session.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/uTools.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/projects/SitesOffline.h"
#include "zqVaxoUtils/uStorage.h"
#include <QSet>

namespace zqVaxoKrnl {

using platform::Query, platform::Transaction, Sessionxml::TAnswer;

namespace {

const QString noTracking = "STAT_ACTIVATED = 0, STAT_PLAN = NULL, STAT_USER = NULL, STAT_LOCK = NULL, GUEST_PASS = NULL, COMMERCE_PASS = NULL,"
                           " MAIN_PAGE = NULL, IP_FILTER = NULL";
const QString noServices = noTracking + ", MONITOR = NULL, CLIENTS = NULL";
const QString trackingGroup = "KERNEL/Pomvia";

int linkedProject(Transaction &transaction, int serverSite)
{
    Query link(transaction, "SELECT ID_SITE FROM SERVERSITES WHERE SRV_ID_SITE = :SITE", serverSite);
    return link.next() ? link.integer(0) : 0;
}

void deleteRows(Transaction &transaction, int serverSite, const QStringList &tables)
{
    for (const QString &table : tables)
        transaction.execute("DELETE FROM " + table + " WHERE SRV_ID_SITE = :SITE", serverSite);
}

void endTracking(Transaction &transaction, int serverSite, const QString &columns)
{
    const int project = linkedProject(transaction, serverSite);
    if (!project)
        return;
    transaction.execute("UPDATE SITES SET " + columns + " WHERE ID_SITE = :SITE", project);
    for (const char *name : {"HomePage", "stat_active_date"})
        zqVaxoUtils::TZQStorage(transaction).Delete({.site = project, .group = trackingGroup, .name = name});
}

void DropServerSite(Transaction &transaction, int serverSite)
{
    endTracking(transaction, serverSite, noServices);
    deleteRows(transaction, serverSite, {"LOCALPAGES", "REMOTEPAGES", "SERVERSITES"});
}

// Writes the records of one answer.
class Records
{
public:
    Records(Transaction &transaction, const TAnswer &answer) : m_transaction(transaction), m_answer(answer)
    {
        for (Query projects(transaction, "SELECT URL, ID_SITE FROM SITES ORDER BY ID_SITE DESC"); projects.next();)
            note(projects.text(0), projects.integer(1));
        for (Query links(transaction, "SELECT SRV_ID_SITE, ID_SITE FROM SERVERSITES"); links.next();)
            m_links.insert(links.integer(0), links.integer(1));
        for (Query deleted(transaction, "SELECT SRV_ID_SITE FROM STAMPS WHERE DTYPE = :KIND", int(DeletedHere)); deleted.next();)
            m_deletedHere.insert(deleted.integer(0));
    }

    void write(int record, int serverSite)
    {
        m_record = record;
        if (number("deleted") == 1) {
            DropServerSite(m_transaction, serverSite);
            m_activations.remove(m_links.take(serverSite));
            return;
        }
        const QString url = text("site_url");
        if (url.isEmpty())
            return;
        int project = projectOf(url, serverSite);
        if (!project && m_deletedHere.contains(serverSite) && !number("stat_action") && !number("Clients"))
            return; // until a service works for it again, or the user adds its address
        if (project && m_links.value(serverSite, project) != project)
            return; // the user has made one for the new address of a site: the services stay with the old one
        if (project) {
            bindColumns(m_update).bind("SITE", project).execute();
        } else {
            bindColumns(m_insert).bind("FOLDER", folder()).bind("DESCRIPTION", SiteDescriptionFor(url, text("description"))).execute();
            project = m_insert.integer(0);
        }
        note(url, project);
        if (!m_links.contains(serverSite)) {
            m_link.bind("SITE", project).bind("SERVER", serverSite).execute();
            m_links.insert(serverSite, project);
        }
        if (const int since = number("stat_active_date"); since > 0 && number("stat_action"))
            m_activations[project] = since;
        writeMasks(serverSite);
    }

    // Together, since the storage takes long to look for each of thousands.
    void writeActivationDates()
    {
        QHash<int, int> old;
        for (Query stored(m_transaction, "SELECT ID_SITE, DATA, DATA_TYPE FROM STORAGE WHERE GRP_NAME = :GRP AND VALUE_NAME = 'stat_active_date'",
                          trackingGroup); stored.next();)
            old.insert(stored.integer(0), zqUtils::StreamToVariant(stored.bytes(1), stored.integer(2)).toInt());
        Query add(m_transaction, "INSERT INTO STORAGE (ID_SITE, GRP_NAME, VALUE_NAME, DATA, DATA_TYPE) VALUES (:SITE, :GRP, 'stat_active_date', :DATA, :TYPE)");
        for (const auto &[project, date] : m_activations.asKeyValueRange()) {
            if (!old.contains(project))
                add.bind("SITE", project).bind("GRP", trackingGroup).bind("DATA", zqUtils::VariantToStream(date)).bind("TYPE", zqUtils::StoredTypeOf(date)).execute();
            else if (old[project] != date)
                zqVaxoUtils::TZQStorage(m_transaction).WriteVariant(project, trackingGroup, "stat_active_date", date);
        }
    }

    // The service has no others. Links go first: a project that it has made anew keeps its services. The demo project stays one.
    void keepOnly(const QSet<int> &listed)
    {
        Query unlink(m_transaction, "DELETE FROM SERVERSITES WHERE SRV_ID_SITE = :SITE");
        for (const int serverSite : m_links.keys()) {
            if (!listed.contains(serverSite))
                unlink.bind(0, serverSite).execute();
        }
        m_transaction.execute("UPDATE SITES S SET " + noServices + " WHERE STAT_ACTIVATED IS DISTINCT FROM 4"
                                                                   " AND NOT EXISTS (SELECT 1 FROM SERVERSITES L WHERE L.ID_SITE = S.ID_SITE)");
    }

private:
    void note(const QString &url, int project)
    {
        m_byUrl.insert(url, project);
        m_byLowerUrl.insert(url.toLower(), project);
    }

    // In other capitals it is the same project, unless the service has another site for that one: most servers tell paths apart by them.
    int projectOf(const QString &url, int serverSite) const
    {
        if (const int project = m_byUrl.value(url))
            return project;
        const int similar = m_byLowerUrl.value(url.toLower());
        return similar && m_links.key(similar, serverSite) == serverSite ? similar : m_links.value(serverSite);
    }

    QString text(const char *name) const { return m_answer.Value(name, m_record); }
    int number(const char *name) const { return m_answer.Number(name, m_record).value_or(0); }
    QString unscrambled(const QString &hex) const { return QString::fromUtf8(zqUtils::XorDecode(m_key, hex.toLatin1())); }
    QByteArray secret(const char *name) const { return text(name).isEmpty() ? QByteArray("") : platform::protect(text(name).toUtf8()).toBase64(); }

    int folder()
    {
        int &found = m_folders[number("id_group")];
        return found ? found : found = ExistingFolder(m_transaction, number("id_group"));
    }

    Query &bindColumns(Query &query) const
    {
        const QString lock = text("locked_stat");
        return query.bind("URL", text("site_url")).bind("ACTIVATED", number("stat_action")).bind("STAT_PLAN", number("stat_plan"))
            .bind("PAGE", unscrambled(text("main_page"))).bind("IP", text("ip_filter")).bind("STAT_USER", text("stat_user"))
            .bind("STAT_LOCK", lock.isEmpty() ? QVariant() : QVariant(int(lock == u"y"))).bind("GUEST", secret("guest_password"))
            .bind("COMMERCE", secret("commerce_pass")).bind("BIAS", number("tz_bias")).bind("W_DAY", number("w_day")).bind("CLIENTS", number("Clients"));
    }

    void writeMasks(int serverSite)
    {
        m_dropMasks.bind(0, serverSite).execute();
        for (int position = 0; const QString &item : zqUtils::SplitCommaText(text("url_masks"))) {
            if (const int rule = item.section(u':', 0, 0).toInt())
                m_addMask.bind("MASK", unscrambled(item.section(u':', 1))).bind("POS", position).bind("RULE", rule).bind("SITE", serverSite).execute();
            ++position;
        }
    }

    Transaction &m_transaction;
    const TAnswer &m_answer;
    const QByteArray m_key = zqBase::ServiceKey(zqBase::TextKey);
    int m_record = 0;
    QHash<QString, int> m_byUrl, m_byLowerUrl;
    QHash<int, int> m_links, m_folders, m_activations;
    QSet<int> m_deletedHere;
    Query m_update{m_transaction,
        "UPDATE SITES SET URL = :URL, STAT_ACTIVATED = :ACTIVATED, STAT_PLAN = :STAT_PLAN, MAIN_PAGE = :PAGE, IP_FILTER = :IP,"
        " STAT_USER = :STAT_USER, STAT_LOCK = :STAT_LOCK, GUEST_PASS = :GUEST, COMMERCE_PASS = :COMMERCE, TZ_BIAS = :BIAS, W_DAY = :W_DAY,"
        " CLIENTS = :CLIENTS WHERE ID_SITE = :SITE"};
    Query m_insert{m_transaction,
        "INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL, STAT_ACTIVATED, STAT_PLAN, MAIN_PAGE, IP_FILTER, STAT_USER, STAT_LOCK,"
        " GUEST_PASS, COMMERCE_PASS, TZ_BIAS, W_DAY, CLIENTS) VALUES (GEN_ID(GEN_SITE_ID, 1), :FOLDER, :DESCRIPTION, :URL, :ACTIVATED,"
        " :STAT_PLAN, :PAGE, :IP, :STAT_USER, :STAT_LOCK, :GUEST, :COMMERCE, :BIAS, :W_DAY, :CLIENTS) RETURNING ID_SITE"};
    Query m_link{m_transaction, "INSERT INTO SERVERSITES (ID_SITE, SRV_ID_SITE) VALUES (:SITE, :SERVER)"};
    Query m_dropMasks{m_transaction, "DELETE FROM URLMASKS WHERE SRV_ID_SITE = :SITE"};
    Query m_addMask{m_transaction, "INSERT INTO URLMASKS (MASK, POS, RULE, SRV_ID_SITE) VALUES (:MASK, :POS, :RULE, :SITE)"};
};

} // namespace

int LinkedProject(int serverSite)
{
    Transaction transaction(ProjectsDatabase(), Transaction::Read);
    return linkedProject(transaction, serverSite);
}

void ApplySites(const TAnswer &answer)
{
    // Taken for the whole list, a part of it would cut the other projects off the service.
    const int count = answer.RecordCount();
    if (answer.Number("RECC") != count || (count > 0 && !answer.Has("id_site_" + QString::number(count))))
        throw zqVaxoCtrls::ESessionError(zqVaxoCtrls::ssNetworkError, tr("The Datacenter's list of your projects is not complete. Nothing has been changed."));
    ChangeProjects(zqBase::pufSitesAndFolders, [&](Transaction &transaction) {
        Records records(transaction, answer);
        QSet<int> listed;
        for (int record = 1; record <= count; ++record) {
            if (const auto serverSite = answer.Number("id_site", record)) {
                records.write(record, *serverSite);
                listed += *serverSite;
            }
        }
        records.writeActivationDates();
        if (answer.Value("sync") == u"yes")
            records.keepOnly(listed);
        SetHistoryStamp("SITES", answer.Value("s_sites_crc"), transaction);
    });
}

bool LacksPasswords()
{
    Transaction transaction(ProjectsDatabase(), Transaction::Read);
    for (Query row(transaction, "SELECT GUEST_PASS, COMMERCE_PASS FROM SITES JOIN SERVERSITES USING (ID_SITE)"); row.next();) {
        for (const int column : {0, 1}) {
            if (const QByteArray stored = QByteArray::fromBase64(row.bytes(column)); !stored.isEmpty() && !platform::unprotect(stored))
                return true;
        }
    }
    return false;
}

void ForgetServerSite(int serverSite)
{
    ChangeProjects(zqBase::pufSites, [&](Transaction &transaction) {
        DropServerSite(transaction, serverSite);
        deleteRows(transaction, serverSite, {"STAMPS"}); // it may be shared anew
    });
}

void ResetTrackedSites(const TAnswer &answer)
{
    if (answer.RecordCount() == 0)
        return;
    ChangeProjects(zqBase::pufSites, [&](Transaction &transaction) {
        for (int record = 1; record <= answer.RecordCount(); ++record) {
            const QStringList fields = answer.Value("site", record).split(u',');
            const int serverSite = fields[0].toInt();
            endTracking(transaction, serverSite, noTracking);
            deleteRows(transaction, serverSite, {"LOCALPAGES", "REMOTEPAGES", "PTRANS", "PGROUPS"});
            if (fields.value(1).toInt() == 0 && fields.value(2).toInt() != 1) // no other service needs it
                deleteRows(transaction, serverSite, {"SERVERSITES"});
        }
        SetHistoryStamp("SITES", answer.Value("s_sites_crc"), transaction);
    });
}

} // namespace zqVaxoKrnl
