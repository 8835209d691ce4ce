#pragma once
// A project's correspondence: its settings, templates, drafts and history, and which letters of the automatic cycle are due.
// Any thread; failures are exceptions.
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/ZQEMailSend.h"
#include "ZQEMailFind/ZQEMailFindIntfUnit.h"
#include <array>

namespace Allycore {

// ---- settings

struct TEmailOptions
{
    int AccountPersonal = -1, AccountAutomatic = -1; // -1: the default one
    std::array<int, 3> Templates{};                  // of the cycle; 0: the step isn't used
    int CyclePeriod = 7;                             // days
    bool MoveToTrash = false;
    QStringList AdditionalInfo{};
    int MaxEmails = 2, ScanDepth = 20; // 0 pages: the site isn't read
    bool UseAlexa = false, UseWhois = false, UsePredefined = false, ExactSearch = true;
    QString PredefinedEmails{}; // names of mailboxes, one a line
    bool HtmlFormat = false;
    bool RateLimited = true;
    int PerMinute = 2;

    ZQEMailFind::TZQEMailFindConfig Finder(const QStringList &sites) const;
};
TEmailOptions GetEmailOptions(int projectId);
void SetEmailOptions(int projectId, const TEmailOptions &options);
TTemplateVariables GetTemlateVariables(int projectId, bool automatic); // without PartnerDomain

// ---- templates

struct TTemplate : TLetterText
{
    int Id = 0; // below 1: not stored yet
    QString Name{};
};
QList<TTemplate> GetTemplateForProject(int projectId); // in the order in which they were made
std::optional<TTemplate> GetTemplateData(int projectId, const QString &name);
void CopyShippedTemplates(int projectId); // unless it has templates
// Both at once, as the steps name the templates by their ids, also the new ones. Templates that aren't listed go.
void SaveCorrespondence(int projectId, TEmailOptions options, const QList<TTemplate> &templates);

// ---- addresses and drafts

QStringList GetDomainWithoutEmail(int projectId); // in automatic correspondence, and not searched yet
QString GetEmailsForSite(const QString &domain);  // comma text
void SetEmailsForSite(const QString &domain, const QString &emails); // none: it will be searched again
void AddEmailsForSite(const QString &domain, const QString &found);  // to those that it has, which may have been typed

struct TEmailDraft : TLetterText
{
    int Account = -1;
    QString EmailTo{};
    bool operator==(const TEmailDraft &) const = default;
};
TEmailDraft GetEmailDraft(int projectId, int siteId); // without one an empty letter, to the site's addresses
void SetEmailDraft(int projectId, int siteId, const TEmailDraft &draft);
void DeleteEmailDraft(int projectId, int siteId);

// ---- history

// One with a template has its subject, and is a step of the cycle if the template is, whoever sends it. Gives the entry's id.
int AddLetterToHistory(int projectId, int siteId, const QString &templateName, const QString &subject, const QString &emailedTo);
// The same for one that is about to go: it is unconfirmed until its end is told. None: it is no longer due.
std::optional<int> BeginLetter(int projectId, const TLetter &letter);
void EndLetter(int entry, bool sent);

struct TSentLetter
{
    QDateTime Date{};
    QString TemplateName{}, Subject{}, EmailedTo{};
    bool Unconfirmed = false; // the server's answer never came
};
QList<TSentLetter> GetSentHistoryReport(int projectId, const QString &domain); // the oldest first
QDateTime GetLastLetterSentDateForProject(int projectId);                      // invalid: never

// ---- the lists

enum TCycleState { csPending, csToTrash, csWaiting, csNone, csSharedAddress };
struct TMailingRow : TSiteRow
{
    QString Emails{};
    bool HasDraft = false;
    int LetterCount = 0;
    TSentLetter Last{};
    QStringList Steps{}; // the templates of its letters that count in the cycle
    QDateTime LastStep{};

    // Its state in automatic correspondence.
    TCycleState State = csNone;
    QDateTime NextStep{};
    QString NextTemplate{};
    QString Addressees{}; // of the next letter; comma text
    QString SharedWith{}; // the site for which its owner gets the letters

    QString LastLetterText() const;
    QString StateText() const;
};
QList<TMailingRow> GetPersonalMailingReport(int projectId, bool postponed); // by domain
QList<TMailingRow> GetAutomaticMailingReport(int projectId);

// ---- the cycle

enum TMailingStatus { msDue = 0, msNotDue = 2, msNoSites = 3, msNoAccount = 4 };
QList<TTemplate> GetCycleTemplates(int projectId);
TMailingStatus GetMailingStatus(int projectId); // whether a letter or a move to the trash is due
// Prepares the letters that are due, and moves the sites that are done to the trash. msNotDue: no letter.
TMailingStatus ConfigureSendEmailConfig(int projectId, TZQEMailSendConfig &config);
// After a restore nobody knows which letters have gone out since the backup was made. Its date, until the user has sent some himself.
QString BackupToCheck(int projectId);
void SetBackupChecked(int projectId);

} // namespace Allycore
