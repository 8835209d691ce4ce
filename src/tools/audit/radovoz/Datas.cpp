/*
 * Stores what the audit knows of a project between sessions: the last scan with its orphaned files
 * and form data, the last report built, and the history of scans. The projects share one database,
 * where SITE_ID tells their rows apart. Work of several statements goes through write(), which
 * puts it into one transaction. A scan is known by its date in the packed form of ToFileDate, so
 * dates are compared in that form and not as QDateTime. LOCALHISTORY has at most two rows for a
 * project: SCANREP 1 is the last scan, 0 the last report.
 */
#include "radovoz/Datas.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "radovoz/AuditUtils.h"
#include "zqExport/WrappedDataKBMT.h"
#include <QFile>

namespace radovoz {

using platform::Query;
using platform::Transaction;

namespace {

const QString NewId = QStringLiteral("NEXT VALUE FOR IDGENERATOR");

// The next three columns.
TScanInfo scanAt(const Query &row, int column)
{
    // Queries read through this have to select the date, the seconds and the page count side by
    // side in this order.
    return {FromFileDate(row.integer(column)), row.integer(column + 1), row.integer(column + 2)};
}

void bindScan(Query &query, const TScanInfo &scan)
{
    query.bind("SCANDATE", ToFileDate(scan.Date)).bind("SECONDS", scan.Seconds).bind("PAGES", scan.PagesCount);
}

QVariant orNull(const QByteArray &bytes)
{
    // A null array means that there was no body, an empty one that the body was empty. Only the
    // first becomes NULL, and readForm keeps the two apart in the same way.
    return bytes.isNull() ? QVariant() : QVariant(bytes);
}

// None when its passwords are another user's or another machine's: sending asterisks would be a failed log-in.
std::optional<TFormData> readForm(const Query &row)
{
    // Adding to an empty but non-null array keeps an empty value from turning into a null one.
    const auto bytes = [&](int column) { return row.isNull(column) ? QByteArray() : QByteArray("") + row.bytes(column); };
    TFormData form{.ParentURL = row.text(0), .ParentBody = bytes(1), .AbsURL = row.text(2), .Post = bytes(3), .Headers = row.text(4),
                   .SentURL = row.text(2), .SentPost = bytes(3)};
    // Without a secret the form was sent just as it is shown, and the initializer above has
    // already set both forms of it.
    if (row.isNull(5))
        return form;
    const auto secret = platform::unprotect(row.bytes(5));
    if (!secret)
        return {};
    QDataStream stream(*secret);
    // The order has to be that in which writeForm put them into the stream.
    stream >> form.SentURL >> form.SentPost;
    return form;
}

void writeForm(Query &insert, const TFormData &form)
{
    QByteArray secret;
    QDataStream stream(&secret, QIODevice::WriteOnly);
    stream << form.SentURL << form.SentPost;
    // The keys are computed from the page that holds the form, not from the address the form is
    // sent to.
    const TUrlKeys keys = ComputeUrlKeys(form.ParentURL, form.ParentBody);
    insert.bind("CS", keys.caseSensitive).bind("CI", keys.caseInsensitive).bind("PARENTURL", form.ParentURL);
    insert.bind("PARENTBODY", orNull(form.ParentBody)).bind("ABSURL", form.AbsURL).bind("POST", orNull(form.Post)).bind("HTMLATTR", form.Headers);
    // SECRET is NULL when nothing is hidden. Otherwise ABSURL and POST hold the version for
    // display, and the values to be sent are stored only in protected form.
    insert.bind("SECRET", form.HasSecrets() ? QVariant(platform::protect(secret)) : QVariant()).execute();
}

} // namespace

QString ReportRootOf(int project)
{
    return platform::programFolder() + "/Reports/Radovoz/" + QString::number(project);
}

QString ReportFolderOf(int project)
{
    return ReportRootOf(project) + "/Reports";
}

QList<TReportEntry> LoadReportCatalogue()
{
    const QString file = Inspectcfg::PathToRepTpl() + "/reports.qmt";
    zqExport::MemoryTable table;
    // A missing catalogue is an error and not an empty list, which would look like an audit
    // without reports.
    if (!zqExport::KBMTLoadFromFileEx(file, table))
        throw Exception(tr("Cannot read the list of reports %1.").arg(file));
    QList<TReportEntry> entries;
    for (int row = 0; row < table.rows.size(); ++row) {
        const auto value = [&](QStringView field) { return table.value(row, field); };
        entries += {value(u"ID").toInt(), value(u"ID_Parent").toInt(), value(u"Level").toInt(), value(u"Caption").toString(),
                    value(u"Template").toString()};
    }
    std::sort(entries.begin(), entries.end(), [](const TReportEntry &a, const TReportEntry &b) { return a.ID < b.ID; });
    return entries;
}

TDatas::TDatas(int project) : m_project(project)
{
    try {
        m_database.open(FileName());
    } catch (const Exception &error) {
        // The constructor throws, so there is no TDatas without an open database. The text of the
        // cause is kept behind the general one.
        throw Exception(tr("Unable to initialize project database.") + u' ' + error.text());
    }
}

QString TDatas::FileName()
{
    return platform::programFile(QStringLiteral("DB/radovoz.qdb"));
}

Query TDatas::query(Transaction &transaction, const QString &sql) const
{
    Query query(transaction, sql);
    // Statements passed to this function have to name :SITE. One without it goes to the
    // transaction directly, as the deletion by ID in SaveSession does.
    query.bind("SITE", m_project);
    return query;
}

void TDatas::write(const std::function<void(Transaction &)> &work)
{
    Transaction transaction(m_database);
    transaction.run([&] { work(transaction); });
}

TSessionData TDatas::LoadSession()
{
    Transaction transaction(m_database);
    TSessionData session;
    Query scan = query(transaction, "SELECT SCANDATE, SCANTIME, PAGESCOUNT, ORPHANSTATE, ORPHANNOTE FROM LOCALHISTORY WHERE SITE_ID = :SITE AND SCANREP = 1");
    // A project that was never scanned has no such row, and the session keeps its default values.
    if (scan.next()) {
        session.Scan = scanAt(scan, 0);
        session.Orphans = {TOrphans::TState(scan.integer(3)), scan.text(4)};
    }
    // The IDs come from a rising sequence, so this order is the one in which SaveSession wrote the
    // files. The forms below are read by the same rule.
    Query orphans = query(transaction, "SELECT URL, FILESIZE FROM ORPHANED WHERE SITE_ID = :SITE ORDER BY MEMBERID");
    while (orphans.next())
        session.Orphans.Files += {orphans.text(0), orphans.large(1)};
    Query forms = query(transaction, "SELECT PARENTURL, PARENTBODY, ABSURL, POST, HTMLATTR, SECRET FROM FORMDATA WHERE SITE_ID = :SITE ORDER BY ID");
    while (forms.next()) {
        // A form that can't be read here is left out of the session, but its row stays.
        if (const auto form = readForm(forms))
            session.Forms += *form;
    }
    return session;
}

void TDatas::SaveSession(const TSessionData &session)
{
    write([&](Transaction &transaction) {
        // The scan, its orphans and the forms are replaced in one transaction, so a failure can't
        // leave the new scan with the files of the old one.
        storeScanInfo(transaction, session.Scan, true, session.Orphans);
        query(transaction, "DELETE FROM ORPHANED WHERE SITE_ID = :SITE").execute();
        Query orphan = query(transaction, "INSERT INTO ORPHANED (MEMBERID, SITE_ID, URL, FILESIZE) VALUES (" + NewId + ", :SITE, :URL, :FILESIZE)");
        for (const TOrphan &file : session.Orphans.Files)
            orphan.bind("URL", file.URL).bind("FILESIZE", file.FileSize).execute();
        QList<int> replaced; // those that only another machine can read stay: a backup may take them back there
        for (Query form = query(transaction, "SELECT ID, SECRET FROM FORMDATA WHERE SITE_ID = :SITE"); form.next();) {
            // These are the rows that LoadSession was able to read, so whatever of them is still
            // wanted is in session.Forms and is written again below. The IDs are collected first,
            // so that nothing is deleted from the table while the query still runs over it.
            if (form.isNull(1) || platform::unprotect(form.bytes(1)))
                replaced += form.integer(0);
        }
        for (const int id : std::as_const(replaced))
            transaction.execute("DELETE FROM FORMDATA WHERE ID = :ID", id);
        Query insert = query(transaction, "INSERT INTO FORMDATA (ID, SITE_ID, HASHEURL_CS, HASHEURL_CI, PARENTURL, PARENTBODY, ABSURL, POST, HTMLATTR, SECRET)"
                                          " VALUES (" + NewId + ", :SITE, :CS, :CI, :PARENTURL, :PARENTBODY, :ABSURL, :POST, :HTMLATTR, :SECRET)");
        for (const TFormData &form : session.Forms) {
            // The others are used in this session only. Their old rows were deleted above, so
            // clearing Keep also removes a form that was stored before.
            if (form.Keep)
                writeForm(insert, form);
        }
    });
}

void TDatas::storeScanInfo(Transaction &transaction, const TScanInfo &scan, bool isLast, const TOrphans &orphans) const
{
    // MATCHING makes a second scan or report overwrite the row of the first instead of adding one.
    // This is what keeps a project at one row for each value of SCANREP.
    Query store = query(transaction, "UPDATE OR INSERT INTO LOCALHISTORY (ID, SITE_ID, SCANDATE, SCANTIME, PAGESCOUNT, SCANREP, ORPHANSTATE, ORPHANNOTE)"
                                     " VALUES (" + NewId + ", :SITE, :SCANDATE, :SECONDS, :PAGES, :ISLAST, :STATE, :NOTE) MATCHING (SITE_ID, SCANREP)");
    bindScan(store, scan);
    store.bind("ISLAST", int(isLast)).bind("STATE", orphans.State).bind("NOTE", orphans.Note).execute();
}

void TDatas::StoreReportBuildInfo(const TScanInfo &scan)
{
    write([&](Transaction &transaction) { storeScanInfo(transaction, scan, false); });
}

void TDatas::ForgetReports()
{
    platform::execute(m_database, "DELETE FROM LOCALHISTORY WHERE SITE_ID = :SITE AND SCANREP = 0", {{"SITE", m_project}});
}

bool TDatas::HasReport(const QDateTime &scanDate)
{
    Transaction transaction(m_database, Transaction::Read);
    // Both sides went through ToFileDate: a scan of 10:00:05 was stored as 10:00:04 and is still
    // found by its exact time.
    return query(transaction, "SELECT 1 FROM LOCALHISTORY WHERE SITE_ID = :SITE AND SCANREP = 0 AND SCANDATE = :SCANDATE")
        .bind("SCANDATE", ToFileDate(scanDate)).next();
}

QList<THistoryRow> TDatas::readHistory(Transaction &transaction) const
{
    QList<THistoryRow> history;
    Query rows = query(transaction, "SELECT SCANTIMESTAMP, SCANTIME, PAGESCOUNT, DESCRIPTION FROM HISTORY WHERE SITE_ID = :SITE ORDER BY SCANTIMESTAMP");
    while (rows.next())
        history += THistoryRow{scanAt(rows, 0), rows.text(3)};
    return history;
}

void TDatas::insertHistory(Transaction &transaction, const THistoryRow &row) const
{
    // A row of the same scan date is replaced, its description included. Callers that want to keep
    // the stored text have to read it first, as StoreHistory does.
    Query insert = query(transaction, "UPDATE OR INSERT INTO HISTORY (ID, SITE_ID, SCANTIMESTAMP, SCANTIME, PAGESCOUNT, SDDATE, SDTIME, DESCRIPTION) VALUES ("
                                      + NewId + ", :SITE, :SCANDATE, :SECONDS, :PAGES, :SDDATE, :SDTIME, :DESCRIPTION) MATCHING (SITE_ID, SCANTIMESTAMP)");
    bindScan(insert, row.Scan);
    insert.bind("SDDATE", row.SDDate).bind("SDTIME", row.SDTime).bind("DESCRIPTION", row.Description.left(255)).execute();
}

static const THistoryRow *findScan(const QList<THistoryRow> &history, const QDateTime &date)
{
    // Compares the packed dates, since a date from the database has lost its odd second and would
    // differ from the one in memory. The result points into the list and is valid only as long as
    // that lives unchanged.
    const auto found = std::find_if(history.begin(), history.end(), [&](const THistoryRow &row) { return ToFileDate(row.Scan.Date) == ToFileDate(date); });
    return found == history.end() ? nullptr : &*found;
}

void TDatas::importOldHistory()
{
    const QString file = ReportRootOf(m_project) + "/History/history.qmt";
    zqExport::MemoryTable table;
    if (!QFile::exists(file) || !zqExport::KBMTLoadFromFileEx(file, table))
        return;
    write([&](Transaction &transaction) {
        const QList<THistoryRow> history = readHistory(transaction);
        for (int row = 0; row < table.rows.size(); ++row) {
            const auto number = [&](QStringView field) { return table.value(row, field).toInt(); };
            const TScanInfo scan{FromFileDate(number(u"TimeStamp")), number(u"ScanTime"), number(u"PagesCount")};
            // Scans already in the database are skipped, so their descriptions survive, and a file
            // that couldn't be deleted last time does no harm when it is read again. Rows without
            // a valid date are dropped.
            if (scan.Date.isValid() && !findScan(history, scan.Date))
                insertHistory(transaction, {scan, table.value(row, u"Desc").toString()});
        }
    });
    // Only after the transaction has ended without an exception: until then the file is the only
    // copy.
    DeleteFiles({file});
}

QList<THistoryRow> TDatas::LoadHistory()
{
    // The import is tried at each load and costs little once the file is gone. If it fails, the
    // history in the database is still returned.
    try {
        importOldHistory();
    } catch (const Exception &error) { // the file stays for another try
        qWarning("%s", error.what());
    }
    Transaction transaction(m_database, Transaction::Read);
    return readHistory(transaction);
}

QString TDatas::HistoryFolder(const THistoryRow &row) const
{
    return ReportRootOf(m_project) + "/History/" + row.SDDate + u'/' + row.SDTime;
}

THistoryRow TDatas::StoreHistory(const TScanInfo &scan)
{
    THistoryRow row{scan};
    write([&](Transaction &transaction) {
        const QList<THistoryRow> history = readHistory(transaction);
        // When a scan is stored again, the description it already has is taken over, and the
        // caller gets it back in the row.
        if (const THistoryRow *known = findScan(history, scan.Date))
            row.Description = known->Description;
        insertHistory(transaction, row);
    });
    return row;
}

void TDatas::DeleteHistory(const QDateTime &scanDate)
{
    // Removes the row only. The files in HistoryFolder are left to the caller, who needs the row
    // to find them.
    platform::execute(m_database, "DELETE FROM HISTORY WHERE SITE_ID = :SITE AND SCANTIMESTAMP = :SCANDATE",
                      {{"SITE", m_project}, {"SCANDATE", ToFileDate(scanDate)}});
}

void TDatas::DeleteSiteData()
{
    write([&](Transaction &transaction) {
        // A table name can't be a bound parameter, so it is put into the text. The names are fixed
        // here and don't come from outside. A new table with a SITE_ID has to be added to this
        // list, or its rows outlive the project.
        for (const QString table : {"FORMDATA", "HISTORY", "LOCALHISTORY", "ORPHANED"})
            query(transaction, "DELETE FROM " + table + " WHERE SITE_ID = :SITE").execute();
    });
}

} // namespace radovoz
