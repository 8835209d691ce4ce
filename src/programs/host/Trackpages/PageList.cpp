/*
 * Joins the files of a site's local copy with the pages that the service knows, using the page id
 * as the link. Load() builds the rows from both database tables, MergeScan() brings them up to
 * date with what AnalyseFiles() has found on disk, and SavePages() writes the file side back. The
 * settings travel separately: BuildPagesParams() lists what has to be sent, and MarkSent() settles
 * those same rows once that has succeeded. Each row's `saved` steers this exchange, while `row`
 * and m_stored tell SavePages() what to insert, update or delete.
 */
#include "Trackpages/PageList.h"
#include "platform/database/Database.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/uTools.h"
#include <QDir>
#include <QSet>

namespace Trackpages {

using platform::Query, platform::Transaction, Sessionxml::TParams;

namespace {

QString scrambled(const QByteArray &key, const QString &text)
{
    return QString::fromLatin1(zqUtils::XorEncode(key, text.toUtf8()));
}

void markChanged(TPage &page)
{
    if (page.saved != NeverSent)
        page.saved = Changed;
}

QList<TName> readNames(Transaction &transaction, int site, const QString &columns)
{
    QList<TName> names;
    for (Query query(transaction, "SELECT " + columns + " WHERE SRV_ID_SITE = :SITE ORDER BY UPPER(NAME)", site); query.next();)
        names += {query.integer(0), query.text(1)};
    return names;
}

// Joined here: the database's full join compares each file with each page, for over a minute when there are 10,000.
std::vector<TPage> readPages(Transaction &transaction, int site)
{
    // Settings by page id. Each local row takes its entry out, so what remains after the loop are
    // the pages without a local file.
    QHash<int, TPageSettings> known;
    for (Query remote(transaction, "SELECT R.ID_PAGE, R.ALIAS, G.ID_GROUP, T.ID_TRAN, R.TRANSAMOUNT, R.OWNER_TAG FROM REMOTEPAGES R"
                                   " LEFT JOIN PGROUPS G ON G.ID = R.GROUP_ID LEFT JOIN PTRANS T ON T.ID = R.TRANS_ID WHERE R.SRV_ID_SITE = :SITE",
                      site); remote.next();)
        known.insert(remote.integer(0), {remote.text(1), remote.integer(2), remote.integer(3), qRound64(remote.real(4) * 100), InStep, remote.boolean(5)});
    std::vector<TPage> pages;
    for (Query local(transaction, "SELECT FILENAME, FILETIMESTAMP, SCRIPT, CODE_VER, ID_PAGE, ID_FILE FROM LOCALPAGES WHERE SRV_ID_SITE = :SITE",
                     site); local.next();) {
        const auto script = TScriptState(std::clamp<int>(local.integer(2), NotApplicable, FramesetOtherSite));
        TPage page{{local.text(0), local.integer(1), script, local.integer(3), local.integer(4)}, {}, local.integer(5)};
        // A row with an id but without a state stands for a missing page. When the service no
        // longer knows its id either, it ends up with neither file nor id: Tidy() drops it, and
        // the next SavePages() deletes its database row.
        if (page.id > 0 && script == NotApplicable) { // see toStore()
            page.formerFile = std::exchange(page.file, {});
            page.id = known.contains(page.id) ? page.id : 0;
        }
        // take() hands the settings to the first row with this id. A second one, or a row with id
        // 0 or a replica's negative id, gets the defaults and thus counts as never sent.
        static_cast<TPageSettings &>(page) = known.take(page.id);
        pages.push_back(std::move(page));
    }
    for (const auto &[id, settings] : known.asKeyValueRange())
        pages.push_back({{.id = id}, settings});
    return pages;
}

// Of a missing page the database keeps the former file, with its id, but without a state.
TPageFile toStore(const TPage &page)
{
    if (page.file.isEmpty() && page.id > 0)
        return {.file = page.formerFile, .id = page.id};
    return page;
}

// What the service knows goes on without a file, until one with its id turns up.
void detach(TPage &page)
{
    // The file name is about to be cleared, so it is kept as the alias, which is what identifies
    // the page from here on. takeFindings() removes it again if the same file returns.
    if (page.alias.isEmpty())
        page.alias = page.file.left(MaxAlias);
    page.formerFile = page.file;
    // An id that was never sent means nothing to the service. Without it the row has neither file
    // nor id, and Tidy() drops it.
    static_cast<TPageFile &>(page) = {.id = page.saved == NeverSent ? 0 : page.id};
    page.status.clear();
}

void takeFindings(TPage &page, const TPage &found)
{
    // Read before the assignment below overwrites it. A file without an id leaves the page the one
    // it had, except for a replica's negative id, which becomes 0.
    const int id = found.id ? found.id : std::max(page.id, 0);
    static_cast<TPageFile &>(page) = found;
    page.id = id;
    page.status = found.status;
    if (page.alias == page.file.left(MaxAlias))
        page.alias.clear();
    // The code is in the file again, so the pending deletion turns into an update.
    if (page.saved == ToDelete && page.CarriesId())
        page.saved = Changed;
}

} // namespace

QString ScrambledText(const QString &text)
{
    return scrambled(zqBase::ServiceKey(zqBase::TextKey), text);
}

void TPage::ForgetId()
{
    id = 0;
    static_cast<TPageSettings &>(*this) = {};
}

void TPage::SetAlias(const QString &name)
{
    const QString old = std::exchange(alias, name.trimmed().left(MaxAlias));
    // An empty alias stands for the file name, so the effective names are compared. Giving
    // "/a.html" as the alias of the file "/a.html" changes nothing that would have to be sent.
    if ((old.isEmpty() ? file : old) != (alias.isEmpty() ? file : alias))
        markChanged(*this);
}

void TPage::SetGroup(int serviceId)
{
    // A page that was never sent goes out anyway, and one that is to be deleted must stay so;
    // hence only InStep moves to Changed.
    if (std::exchange(group, serviceId) != serviceId && saved == InStep)
        saved = Changed;
}

void TPage::SetTransaction(int serviceId)
{
    if (std::exchange(transaction, serviceId) != serviceId && saved == InStep)
        saved = Changed;
    if (!transaction)
        amount = 0;
}

void TPage::SetAmount(qint64 hundredths)
{
    // Without a transaction the exchange isn't reached, and the amount stays 0.
    if (transaction && std::exchange(amount, hundredths) != hundredths)
        markChanged(*this);
}

// Builds numbered parameters of the form "operation,id,name", where the operation is d, u or i.
// From {3 News, 4 Shop} to {3 Press, 0 Blog} it gives ids_1 "u,3,..", ids_2 "d,4,.." and ids_3
// "i,,..", with the names scrambled. Rows are matched by id, so a renamed one is an update and not
// a deletion plus an insertion.
TChanges NameChanges(const QList<TName> &before, const QList<TName> &after)
{
    TParams params;
    int count = 0;
    const auto add = [&](QChar operation, const TName &row) {
        params.Add(QString("ids_%1").arg(++count), QStringList{operation, row.id ? QString::number(row.id) : "", ScrambledText(row.name)}.join(u','));
    };
    for (const TName &old : before) {
        const auto now = std::ranges::find(after, old.id, &TName::id);
        if (now == after.end())
            add(u'd', old);
        else if (now->name != old.name)
            add(u'u', *now);
    }
    for (const TName &row : after) {
        if (!row.id)
            add(u'i', row);
    }
    return {params, count};
}

int FileTimeStamp(const QString &path)
{
    const QDateTime changed = QFileInfo(path).lastModified();
    const QDate day = changed.date();
    const QTime time = changed.time();
    // The DOS format: from the top 7 bits for the years since 1980, 4 for the month, 5 for the
    // day, 5 for the hour, 6 for the minute and 5 for half the seconds. 2024-03-05 14:30:20 gives
    // 1483043786. It is local time, with a resolution of two seconds.
    return int(uint(day.year() - 1980) << 25 | day.month() << 21 | day.day() << 16 | time.hour() << 11 | time.minute() << 5 | time.second() / 2);
}

TScan AnalyseFiles(const QString &homeFolder, const QStringList &paths, int site, const TScripts &scripts, const std::function<bool(int)> &goOn)
{
    const QDir home(homeFolder);
    TScan scan;
    QSet<QString> seen;
    for (qsizetype done = 0; const QString &path : paths) {
        // Stopping keeps the pages done so far. Clearing `whole` then tells MergeScan() that a
        // file absent from the scan needn't be gone.
        if (goOn && !goOn(int(done++ * 100 / paths.size()))) {
            scan.whole = false;
            break;
        }
        TPage page;
        page.file = u'/' + home.relativeFilePath(path);
        if (seen.contains(page.file))
            continue;
        seen += page.file;
        try {
            const TAnalysis found = AnalysePage(platform::readFile(path), site, scripts);
            // If reading or analysing throws, this assignment doesn't happen: the page keeps its
            // name and the state NotApplicable, which MergeScan() takes as "couldn't be read".
            static_cast<TPageFile &>(page) = {page.file, FileTimeStamp(path), found.state, found.codeVersion, found.pageId};
        } catch (const Exception &error) {
            page.status = error.text();
        }
        scan.pages.push_back(std::move(page));
    }
    return scan;
}

TPageList::TPageList(platform::Database &database, int site) : m_database(database), m_site(site)
{
    Load();
}

void TPageList::Load()
{
    // Saved first, because the rows are replaced by what the database returns. Unsent settings and
    // remarks aren't written there, so the two hashes below carry them over.
    SavePages();
    Transaction transaction(m_database, Transaction::Read);
    groups = readNames(transaction, m_site, "ID_GROUP, NAME FROM PGROUPS");
    transactions = readNames(transaction, m_site, "ID_TRAN, NAME FROM PTRANS");
    QHash<int, TPageSettings> unsent;
    QHash<QString, QString> remarks;
    for (const TPage &page : rows) {
        if (page.id > 0 && page.saved != InStep)
            unsent.insert(page.id, page);
        if (!page.status.isEmpty())
            remarks.insert(page.file, page.status);
    }

    rows = readPages(transaction, m_site);
    m_stored.clear();
    for (TPage &page : rows) {
        page.status = remarks.value(page.file);
        if (page.row)
            m_stored.insert(page.row, toStore(page));
        // Local changes win over what was read. A page that was never sent is the exception: if
        // the service has come to know it in the meantime, the service's settings stand.
        if (const auto own = unsent.constFind(page.id); own != unsent.cend() && (own->saved != NeverSent || page.saved == NeverSent))
            static_cast<TPageSettings &>(page) = *own;
        // A group that no longer exists mustn't be sent again; the same goes for the transaction
        // below, whose amount goes with it.
        if (!std::ranges::count(groups, page.group, &TName::id))
            page.group = 0;
        if (!std::ranges::count(transactions, page.transaction, &TName::id))
            page.transaction = 0, page.amount = 0;
    }
    Tidy();
}

void TPageList::SavePages()
{
    if (rows.empty() && m_stored.isEmpty())
        return;
    std::vector<int> numbers;
    QHash<int, TPageFile> stored;
    Transaction transaction(m_database);
    // The function clears its results at the start and touches neither the rows nor m_stored, so
    // it can be run again from the beginning. The members are updated after the transaction has
    // come through.
    transaction.run([&] {
        numbers.clear();
        stored.clear();
        Query add(transaction, "INSERT INTO LOCALPAGES (FILENAME, FILETIMESTAMP, SCRIPT, CODE_VER, ID_PAGE, SRV_ID_SITE, ID_FILE)"
                               " VALUES (:NAME, :STAMP, :SCRIPT, :VERSION, :PAGE, :SITE, GEN_ID(GEN_LOCAL_ID, 1)) RETURNING ID_FILE");
        Query change(transaction, "UPDATE LOCALPAGES SET FILENAME = :NAME, FILETIMESTAMP = :STAMP, SCRIPT = :SCRIPT, CODE_VER = :VERSION,"
                                  " ID_PAGE = :PAGE WHERE ID_FILE = :FILE_ROW");
        const auto write = [](Query &query, const TPageFile &page, int key) {
            // Both statements have the same first five parameters in the same order; the sixth is
            // the site for an insertion and the row number for an update. A page without an id is
            // stored with NULL.
            query.bind(0, page.file).bind(1, page.timeStamp).bind(2, page.script).bind(3, page.codeVersion)
                .bind(4, page.id ? QVariant(page.id) : QVariant()).bind(5, key).execute();
        };
        for (const TPage &each : rows) {
            const TPageFile page = toStore(each);
            // A page that has neither a file nor a former file has no place in this table. Its
            // number becomes 0, so a row it had before is deleted below.
            int number = page.file.isEmpty() ? 0 : each.row;
            if (!number && !page.file.isEmpty())
                write(add, page, m_site), number = add.integer(0);
            else if (number && m_stored.value(number) != page)
                write(change, page, number);
            // Also for 0: `numbers` runs parallel to `rows`, and the loop after the transaction
            // relies on equal positions.
            numbers.push_back(number);
            if (number)
                stored.insert(number, page);
        }
        Query drop(transaction, "DELETE FROM LOCALPAGES WHERE ID_FILE = :FILE_ROW");
        for (const int number : m_stored.keys()) {
            if (!stored.contains(number))
                drop.bind(0, number).execute();
        }
    });
    for (size_t index = 0; index < rows.size(); ++index)
        rows[index].row = numbers[index];
    m_stored = std::move(stored);
}

// An id belongs to the file that has had it, else to the one that the service knows by its name, else to the first.
void TPageList::markReplicas(std::vector<TPage> &found, const QString &homeFolder) const
{
    // The id found in each scanned file: 0 when it was read and has none, -1 when it couldn't be
    // read. A file that the scan lacks gives -1 as well, through the default below.
    QHash<QString, int> carried;
    for (const TPage &page : found)
        carried.insert(page.file, page.script == NotApplicable ? -1 : page.id);
    QHash<int, QString> owners;
    for (const TPage &page : rows) {
        const QString name = page.file.isEmpty() ? page.alias : page.file;
        const int id = carried.value(name, -1);
        // A listed page keeps its claim if its file still carries the id, or if the file wasn't
        // read but exists and carried the id before. A file that was read and has lost the id has
        // no claim.
        if (page.id > 0 && (id == page.id || (id < 0 && page.CarriesId() && QFileInfo::exists(homeFolder + name))))
            owners.insert(page.id, name);
    }
    for (TPage &page : found) {
        if (!page.CarriesId())
            continue;
        if (const QString owner = owners.value(page.id, page.file); owner == page.file) {
            owners.insert(page.id, owner);
        } else {
            page.status = tr("replica of %1").arg(owner);
            page.script = Replica;
            page.id = -page.id;
        }
    }
}

void TPageList::MergeScan(TScan scan, const QString &homeFolder)
{
    // Comes first: it makes replicas' ids negative, so that `carriers` below has one file per id.
    markReplicas(scan.pages, homeFolder);
    // Findings that no row has taken yet. They point into scan.pages, which mustn't grow or shrink
    // from here on.
    QHash<QString, const TPage *> left;
    QHash<int, QString> carriers;
    for (const TPage &found : scan.pages) {
        left.insert(found.file, &found);
        if (found.CarriesId())
            carriers.insert(found.id, found.file);
    }
    for (TPage &page : rows) {
        const TPage *found = left.value(page.file);
        const bool idMoved = carriers.value(page.id, page.file) != page.file;
        // Rows without a file wait for the second pass. After an interrupted scan, a row whose
        // file wasn't reached stays as it is, unless its id has turned up in another file.
        if (page.file.isEmpty() || (!found && !scan.whole && !idMoved))
            continue;
        if (found && found->script == NotApplicable) // it can't be read, which says nothing of its code
            page.status = left.take(page.file)->status;
        else if (!found || idMoved || (page.id > 0 && found->id != page.id && (found->id || page.CarriesId())))
            detach(page);
        else if (!found->id || found->id == page.id)
            takeFindings(page, *left.take(page.file));
        else // it has got an id, under which the service may know it
            page.file.clear(), page.id = 0;
    }
    // A second pass, since the first may have just detached the page in question. If page 7, known
    // to the service, was renamed from /old.html to /new.html, the first pass detaches it and this
    // one gives it the new file, with its settings intact.
    for (TPage &page : rows) {
        if (const TPage *found = page.file.isEmpty() ? left.take(carriers.value(page.id)) : nullptr)
            takeFindings(page, *found);
    }
    for (const TPage *found : std::as_const(left))
        rows.push_back(*found);
    Tidy();
}

void TPageList::Tidy()
{
    // Replicas have negative ids but also a file, so they stay.
    std::erase_if(rows, [](const TPage &page) { return page.file.isEmpty() && page.id <= 0; });
    std::ranges::sort(rows, {}, [](const TPage &page) { return std::tie(page.file, page.alias); });
}

int TPageList::CountWithoutId() const
{
    return int(std::ranges::count_if(rows, [](const TPage &page) {
        // Framesets aren't counted, as inserting code there takes no id from the reserve.
        return page.id <= 0 && (page.script == NoCode || page.script == OtherSite || page.script == OldFormat || page.script == Replica);
    }));
}

// Each parameter reads "operation,id,name,group,transaction,amount", for example "u,7,..,2,3,1250"
// for an amount of 12.50. A deletion leaves the name empty. The key is fetched once for the whole
// list.
TChanges TPageList::BuildPagesParams() const
{
    const QByteArray key = zqBase::ServiceKey(zqBase::TextKey);
    TParams params;
    int count = 0;
    for (const TPage &page : rows) {
        if (!page.IsToSend())
            continue;
        const bool goes = page.saved == ToDelete;
        const QString name = goes ? QString() : scrambled(key, page.alias.isEmpty() ? page.file : page.alias);
        params.Add(QString("pg_%1").arg(++count),
                   QString("%1,%2,%3,%4,%5,%6").arg(goes ? "d" : "u").arg(page.id).arg(name).arg(page.group).arg(page.transaction).arg(page.amount));
    }
    return {params, count};
}

// Call it after the service has accepted the result of BuildPagesParams(), with no edits in
// between: it selects the rows by the same test and would mark later changes as sent too. Deleted
// pages lose their id and settings, and those without a file then disappear in Tidy().
void TPageList::MarkSent()
{
    for (TPage &page : rows) {
        if (page.saved == ToDelete)
            page.ForgetId();
        else if (page.IsToSend())
            page.saved = InStep;
    }
    Tidy();
}

} // namespace Trackpages
