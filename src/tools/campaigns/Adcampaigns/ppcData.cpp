/*
 * Reads the engines with their pages, accounts, notes and last sessions into memory within one
 * transaction, and writes later changes back. Accounts and the choice of engines are written at
 * once, while a changed note or session is only marked and waits for SaveChanges(). Engines and
 * accounts live in std::list, because accounts point to their engine and callers keep references
 * to both: adding an element, or removing another one, leaves those pointers valid.
 */
#include "Adcampaigns/ppcData.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqStSkins/Pictures.h"

using platform::Query;
using platform::Transaction;

namespace Adcampaigns {

namespace {

constexpr int LongestSessionUrl = 1024;

// CompareEngines() puts these ids before all others, and only for them does Rank count.
bool IsVipEngine(int id)
{
    return id == 0 || id == -21 || id == -22 || id == -23;
}

// Its row begins with the id, the note's id and the note.
void readNode(TBasePPCObject &node, const Query &row)
{
    // A missing note becomes -1, which saveNote() takes as the sign to draw a new id.
    node.Id = row.integer(0);
    node.NoteId = row.isNull(1) ? -1 : row.integer(1);
    node.Note = row.text(2);
}

// RDB$DATABASE has a single row, so the query gives one number. A generator isn't rolled back with
// its transaction, so a failed insert leaves a gap in the ids but never a duplicate. The name is
// put into the SQL as it is and has to be a constant.
int nextId(Transaction &transaction, const QString &generator)
{
    return transaction.execute("SELECT NEXT VALUE FOR " + generator + " FROM RDB$DATABASE").integer(0);
}

} // namespace

QString TAccount::InfoCaption() const
{
    return tr("Account Dataset");
}

QString TSearchEngine::InfoCaption() const
{
    return tr("Info page");
}

void TSearchEngine::RecordNavigation(const QString &url, const QString &title)
{
    // A URL of 1024 characters is still recorded; one of 1025 is ignored whole, and the session
    // before it stays. A page without a title goes by its URL.
    if (url.size() <= LongestSessionUrl)
        Session = {url, title.isEmpty() ? url : title, true};
}

int CompareEngines(const TSearchEngine &a, const TSearchEngine &b)
{
    // False sorts before true, so preferred engines come first. Id -21 with rank 2 gives (false,
    // 2) and id -101 gives (true, 0), whatever its rank, so -21 wins. All the others share (true,
    // 0) and are left to the name, as are preferred ones of equal rank.
    const auto key = [](const TSearchEngine &engine) { return std::pair(!IsVipEngine(engine.Id), IsVipEngine(engine.Id) ? engine.Rank : 0); };
    return key(a) == key(b) ? a.Name.localeAwareCompare(b.Name) : key(a) < key(b) ? -1 : 1;
}

QString EncodePassword(const QString &password)
{
    // The protected bytes are binary, and Base64 makes them plain ASCII for a text column.
    return QString::fromLatin1(platform::protect(password.toUtf8()).toBase64());
}

std::optional<QString> DecodePassword(const QString &data)
{
    // The steps of EncodePassword() backwards. An empty password is a value here and differs from
    // none.
    const std::optional<QByteArray> password = platform::unprotect(QByteArray::fromBase64(data.toLatin1()));
    return password ? std::optional(QString::fromUtf8(*password)) : std::nullopt;
}

TPPCDataManager::TPPCDataManager() : m_database(platform::openDatabase("Adcampaigns.dll"))
{
    Transaction transaction(m_database, Transaction::Read);
    // Left joins keep an engine that has no note, picture, log-in data or session. The joined
    // tables may hold at most one row for an engine, or it would be listed twice.
    Query engines(transaction, R"(SELECT E.ID, E.NOTE_ID, N.NOTE_DATA, E.NAME, E."RANK", C.COUNTRY, L.LANGUAGE, P.PICTURE_DATA, E.SE_INFO, E.SE_LOGO_NAME, T.ID,
            I.LOGIN_FIELD_NAME, I.PASSWORD_FIELD_NAME, I.SECURITY_CODE_FIELD, I.NEED_CODE, S.URL, S.TITLE
        FROM SE E LEFT JOIN NOTES N ON N.ID = E.NOTE_ID LEFT JOIN COUNTRIES C ON C.ID = E.COUNTRY_ID LEFT JOIN LANGUAGES L ON L.ID = E.LANGUAGE_ID
            LEFT JOIN PICTURES P ON P.ID = E.PICTURE_ID LEFT JOIN SETREE T ON T.SE_ID = E.ID LEFT JOIN SE_LOGININFO I ON I.SE_ID = E.ID
            LEFT JOIN SE_SESSIONS S ON S.SE_ID = E.ID)");
    // The order matters: LoginUrl() takes the first page as the log-in.
    Query pages(transaction, "SELECT DESCRIPTION, URL FROM URLS WHERE SE_ID = ? ORDER BY ID");
    Query accounts(transaction, "SELECT A.ID, NOTE_ID, NOTE_DATA, DESCRIPTION, LOGIN, PASSWORD_DATA, CREATING_DATE, LAST_LOGIN_DATE "
                                "FROM ACCOUNTS A LEFT JOIN NOTES N ON N.ID = NOTE_ID WHERE SE_ID = ?");
    while (engines.next()) {
        // The engine is made in its final place, since its accounts store its address below.
        TSearchEngine &engine = Engines.emplace_back();
        readNode(engine, engines);
        engine.Name = engines.text(3);
        engine.Rank = engines.real(4);
        engine.Country = engines.text(5);
        engine.Language = engines.text(6);
        engine.Picture = engines.isNull(7) ? QIcon() : zqStSkins::PictureFromSvg(engines.bytes(7));
        engine.SeInfo = engines.text(8);
        engine.SeLogoName = engines.text(9);
        // Only a chosen engine has a row in SETREE.
        engine.IsChosen = !engines.isNull(10);
        engine.LoginInfo = {engines.text(11).toLower(), engines.text(12).toLower(), engines.text(13).toLower(), engines.boolean(14)};
        engine.Session = {engines.text(15), engines.text(16)};
        for (pages.bind(0, engine.Id); pages.next();)
            engine.Pages += {pages.text(0), pages.text(1)};
        // Both inner queries are used again for each engine, so the cursor is closed before the
        // next id is bound.
        pages.close();
        for (accounts.bind(0, engine.Id); accounts.next();) {
            TAccount &account = engine.Accounts.emplace_back();
            readNode(account, accounts);
            account.Engine = &engine;
            account.Description = accounts.text(3);
            account.Login = accounts.text(4);
            account.PasswordData = accounts.text(5);
            account.CreatingDate = accounts.dateTime(6);
            account.LastLoginDate = accounts.dateTime(7);
        }
        accounts.close();
    }
}

void TPPCDataManager::ChooseEngines(const QList<int> &ids)
{
    Transaction transaction(m_database);
    // The list replaces the former choice, and an empty one leaves nothing chosen. Accounts aren't
    // touched, so they are there again when their engine is chosen later.
    transaction.execute("DELETE FROM SETREE");
    for (const int id : ids)
        transaction.execute("INSERT INTO SETREE (ID, SE_ID) VALUES (NEXT VALUE FOR GEN_SETREE_ID, ?)", id);
    transaction.commit();
    for (TSearchEngine &engine : Engines)
        engine.IsChosen = ids.contains(engine.Id);
}

bool TPPCDataManager::AccountExists(const TSearchEngine &engine, const QString &description) const
{
    // The comparison is exact: "Anna" and "anna" are two names.
    return std::ranges::count(engine.Accounts, description, &TAccount::Description);
}

TAccount &TPPCDataManager::AddAccount(TSearchEngine &engine, const TAccountData &data)
{
    TAccount account;
    // Assigns only the base part, so the id, the note and the dates aren't touched.
    static_cast<TAccountData &>(account) = data;
    account.Engine = &engine;
    account.CreatingDate = QDateTime::currentDateTime();
    Transaction transaction(m_database);
    account.Id = nextId(transaction, "GEN_ACCOUNTS_ID");
    transaction.execute("INSERT INTO ACCOUNTS (ID, SE_ID, DESCRIPTION, LOGIN, PASSWORD_DATA, CREATING_DATE) VALUES (?, ?, ?, ?, ?, ?)",
                        account.Id, engine.Id, data.Description, data.Login, data.PasswordData, account.CreatingDate);
    transaction.commit();
    // The reference stays valid until this account is deleted. Duplicate names aren't refused
    // here; AccountExists() tells about them.
    return engine.Accounts.emplace_back(account);
}

void TPPCDataManager::UpdateRecord(TAccount &account, const TAccountData &data)
{
    platform::execute(m_database, "UPDATE ACCOUNTS SET DESCRIPTION = :NAME, LOGIN = :LOGIN, PASSWORD_DATA = :DATA WHERE ID = :ID",
                      {{"NAME", data.Description}, {"LOGIN", data.Login}, {"DATA", data.PasswordData}, {"ID", account.Id}});
    static_cast<TAccountData &>(account) = data;
}

void TPPCDataManager::DeleteAccount(TAccount &account)
{
    Transaction transaction(m_database);
    // An account without a note has NoteId -1 here.
    transaction.execute("DELETE FROM NOTES WHERE ID = ?", account.NoteId);
    transaction.execute("DELETE FROM ACCOUNTS WHERE ID = ?", account.Id);
    transaction.commit();
    // The id is copied because `account` is itself the element that goes. Afterwards each pointer
    // or reference to it dangles, so callers have to drop theirs.
    account.Engine->Accounts.remove_if([id = account.Id](const TAccount &each) { return each.Id == id; });
}

void TPPCDataManager::StampLastLogin(TAccount &account)
{
    const QDateTime now = QDateTime::currentDateTime();
    platform::execute(m_database, "UPDATE ACCOUNTS SET LAST_LOGIN_DATE = :NOW WHERE ID = :ID", {{"NOW", now}, {"ID", account.Id}});
    account.LastLoginDate = now;
}

void TPPCDataManager::SaveChanges()
{
    // Engines that aren't chosen are saved too. Each note has its own transaction, so one that
    // fails doesn't undo those saved before it.
    for (TSearchEngine &engine : Engines) {
        saveNote(engine, "SE");
        for (TAccount &account : engine.Accounts)
            saveNote(account, "ACCOUNTS");
        saveSession(engine);
    }
}

void TPPCDataManager::saveNote(TBasePPCObject &node, const QString &table)
{
    if (!node.NoteChanged)
        return;
    Transaction transaction(m_database);
    // An existing note keeps its id and is overwritten; only a first one draws a number and gets
    // linked to its owner.
    const int id = node.NoteId < 0 ? nextId(transaction, "GEN_NOTES_ID") : node.NoteId;
    transaction.execute("UPDATE OR INSERT INTO NOTES (ID, NOTE_DATA) VALUES (?, ?)", id, node.Note);
    transaction.execute("UPDATE " + table + " SET NOTE_ID = ? WHERE ID = ?", id, node.Id);
    transaction.commit();
    // Set after the commit, so that a failed first attempt leaves no id of a row that doesn't
    // exist.
    node.NoteId = id;
    node.NoteChanged = false;
}

void TPPCDataManager::saveSession(TSearchEngine &engine)
{
    if (!engine.Session.Changed)
        return;
    platform::execute(m_database, "UPDATE OR INSERT INTO SE_SESSIONS (SE_ID, URL, TITLE) VALUES (:ID, :URL, :TITLE)",
                      {{"ID", engine.Id}, {"URL", engine.Session.Url}, {"TITLE", engine.Session.Title}});
    engine.Session.Changed = false;
}

} // namespace Adcampaigns
