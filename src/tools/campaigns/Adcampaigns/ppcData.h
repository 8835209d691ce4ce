#pragma once
// The providers, the user's accounts with them, notes and last sessions. Memory changes only after the database has.
#include "platform/database/Database.h"
#include <QIcon>
#include <list>
#include <optional>

namespace Adcampaigns {

// What engines and accounts share: a row of the tree, with a note.
struct TBasePPCObject
{
    virtual ~TBasePPCObject() = default;
    virtual QString Caption() const = 0;
    virtual QString InfoCaption() const = 0;

    int Id = -1;
    int NoteId = -1; // none until there is something to keep
    QString Note;
    bool NoteChanged = false;
};

struct TSearchEngineLoginInfo // the names of a form's fields, in lower case
{
    QString LoginFieldName, PasswordFieldName, SecurityCodeField;
    bool NeedCode = false;
};

struct TLastSessionData
{
    QString Url, Title;
    bool Changed = false;
};

struct TAccountData
{
    QString Description, Login;
    QString PasswordData; // see EncodePassword()
};

struct TSearchEngine;

struct TAccount : TBasePPCObject, TAccountData
{
    QString Caption() const override { return Description; }
    QString InfoCaption() const override;

    TSearchEngine *Engine = nullptr;
    QDateTime CreatingDate, LastLoginDate; // invalid: never
};

struct TSearchEngine : TBasePPCObject
{
    struct Page
    {
        QString Description, Url;
    };

    QString Caption() const override { return Name; }
    QString InfoCaption() const override;
    QString LoginUrl() const { return Pages.isEmpty() ? "about:blank" : Pages[0].Url; }
    bool HasSession() const { return !Session.Url.isEmpty(); }
    void RecordNavigation(const QString &url, const QString &title);

    QString Name, Language, Country, SeInfo, SeLogoName;
    double Rank = 0;
    QIcon Picture;
    QList<Page> Pages;
    TSearchEngineLoginInfo LoginInfo;
    TLastSessionData Session;
    std::list<TAccount> Accounts;
    bool IsChosen = false;
};

// Negative when `a` stands first: the preferred engines by rank, then the others by name.
int CompareEngines(const TSearchEngine &a, const TSearchEngine &b);

QString EncodePassword(const QString &password);
std::optional<QString> DecodePassword(const QString &data); // none when another user or machine has stored it

class TPPCDataManager
{
public:
    TPPCDataManager(); // reads everything

    std::list<TSearchEngine> Engines; // also those that aren't chosen

    void ChooseEngines(const QList<int> &ids);
    bool AccountExists(const TSearchEngine &engine, const QString &description) const;
    TAccount &AddAccount(TSearchEngine &engine, const TAccountData &data);
    void UpdateRecord(TAccount &account, const TAccountData &data);
    void DeleteAccount(TAccount &account);
    void StampLastLogin(TAccount &account);
    void SaveChanges(); // of notes and sessions; what fails stays changed

private:
    void saveNote(TBasePPCObject &node, const QString &table);
    void saveSession(TSearchEngine &engine);

    platform::Database m_database;
};

} // namespace Adcampaigns
