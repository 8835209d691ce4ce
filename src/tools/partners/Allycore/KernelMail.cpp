/*
 * Keeps a project's correspondence with sites: settings, templates, addresses, drafts, the history
 * of letters and the automatic cycle of up to three templates. The history drives the cycle:
 * letters marked BY_TEMPLATE are the steps that a site has had, and the reports work out from them
 * what is due. ConfigureSendEmailConfig() makes letters of the due sites, BeginLetter() enters one
 * in the history as unconfirmed, and EndLetter() confirms or removes it. Changes that belong
 * together share one Write(), whose work may run twice and so resets its results at the start.
 */
#include "Allycore/KernelMail.h"
#include "Allycore/Database.h"
#include "Allycore/PartnerToolsUnit.h"
#include "ZQEMailFind/SiteScanner.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/ValueFormat.h"

namespace Allycore {
namespace {

// "No account" is -1 in the code and NULL in the database; accountIn() is the way back.
QVariant accountOrNull(int id)
{
    return id == -1 ? QVariant() : id;
}

int accountIn(const Query &row, int column)
{
    return row.isNull(column) ? -1 : row.integer(column);
}

// Subject, text and HTML in three columns.
TLetterText textIn(const Query &row, int first)
{
    // NULL in the third column means a letter without an HTML version, which differs from an empty
    // one.
    return {row.text(first), row.text(first + 1), row.isNull(first + 2) ? std::nullopt : std::optional(row.text(first + 2))};
}

// The statement must call its parameters :SUBJECT, :BODY and :HTML, whatever the columns are
// called.
QVariantMap withText(QVariantMap values, const TLetterText &text)
{
    values.insert({{"SUBJECT", text.Subject}, {"BODY", text.Body}, {"HTML", text.BodyHtml ? *text.BodyHtml : QVariant()}});
    return values;
}

// Reads the sites, then all letters of the project in one go, and adds each letter to its site by
// a table of places, instead of one query for each site.
QList<TMailingRow> sitesOf(int projectId, int status)
{
    QList<TMailingRow> rows;
    Read([&] {
        QHash<int, qsizetype> places;
        Select("SELECT ID, SITE_DOMAIN, NOTES, EMAILS, IIF(EMAIL_TO IS NULL, 0, 1) FROM PROJECT_SITE JOIN SITE ON ID = ID_SITE"
               " WHERE ID_PROJECT = :P AND STATUS = :STATUS ORDER BY SITE_DOMAIN", {{"P", projectId}, {"STATUS", status}}, [&](const Query &row) {
            // Taken before the row is added, so it is the index that the new row gets.
            places[row.integer(0)] = rows.size();
            rows += TMailingRow{{row.integer(0), row.text(1), status, row.text(2)}, row.text(3), row.boolean(4)};
        });
        Select("SELECT ID_SITE, DATE_ON, TEMPLATE_NAME, UNCONFIRMED, BY_TEMPLATE, SUBJECT FROM LETTER WHERE ID_PROJECT = :P ORDER BY DATE_ON, ID",
               {{"P", projectId}}, [&](const Query &letter) {
            // The query brings the letters of the whole project, also those to sites with another
            // status.
            if (!places.contains(letter.integer(0)))
                return;
            TMailingRow &row = rows[places[letter.integer(0)]];
            ++row.LetterCount;
            // Overwritten by each letter; as they come by date, the latest one remains.
            row.Last = {.Date = letter.dateTime(1), .TemplateName = letter.text(2), .Subject = letter.text(5), .Unconfirmed = letter.boolean(3)};
            // Only letters of the cycle move it on. After step 1, a letter by hand and step 2, the
            // count is 3, but there are two steps and the period runs from step 2.
            if (letter.boolean(4)) {
                row.Steps += row.Last.TemplateName;
                row.LastStep = row.Last.Date;
            }
        });
    });
    return rows;
}

// A letter is due on its day at any hour, so that a task at a fixed time never misses it by seconds.
void placeInCycle(TMailingRow &site, const TEmailOptions &options, const QList<TTemplate> &cycle)
{
    // A site without steps is due at once. Otherwise a step on the 1st at 15:00 with a period of 7
    // days gives the 8th at 15:00, and by the comparison of dates below it is due from the start
    // of the 8th.
    const QDateTime now = QDateTime::currentDateTime(), next = site.Steps.isEmpty() ? now : site.LastStep.addDays(options.CyclePeriod);
    QStringList names;
    for (const TTemplate &each : cycle)
        names += each.Name;
    // Begins with the number of steps had, so that one whose template has left the cycle still
    // counts; its index of -1 adds nothing. In a cycle of A, B and C, a site that has had only B
    // counts one step, but B's place raises this to 2, and C is next.
    qsizetype step = site.Steps.size();
    for (const QString &had : std::as_const(site.Steps)) // by hand perhaps a later one: the cycle goes on behind it
        step = std::max(step, names.indexOf(had) + 1);
    if (step < cycle.size()) {
        site.State = next.date() <= now.date() ? csPending : csWaiting;
        site.NextTemplate = cycle[step].Name;
    } else if (options.MoveToTrash && !cycle.isEmpty()) {
        // After the last step a site gets one more full period before it is to be removed. With an
        // empty cycle no site is, or a project without templates would lose them all.
        site.State = next < now ? csToTrash : csWaiting;
    }
    if (site.State != csNone)
        site.NextStep = site.State == csWaiting ? next : now;
}

} // namespace

// ---- settings

ZQEMailFind::TZQEMailFindConfig TEmailOptions::Finder(const QStringList &sites) const
{
    // A depth of 0 turns the scan of pages off.
    return {.Sites = sites, .MaxEMails = MaxEmails, .UseSiteDetails = UseAlexa, .UseWhois = UseWhois, .ScanPages = ScanDepth > 0,
            .MaxPages = ScanDepth, .OwnDomainOnly = ExactSearch};
}

TEmailOptions GetEmailOptions(int projectId)
{
    TEmailOptions options;
    Select("SELECT ACCOUNT_PERSONAL, ACCOUNT_AUTOMATIC, ID_TEMPLATE1, ID_TEMPLATE2, ID_TEMPLATE3, CYCLE_PERIOD, MOVE_TO_TRASH, ADDITIONAL_INFO,"
           " MAX_EMAILS, SCAN_DEPTH, USE_ALEXA_INFO, USE_WHOIS_INFO, USE_PREDEFINED_EMAIL, EXACT_EMAIL_SEARCH, PREDEFINED_EMAILS, EMAIL_FORMAT,"
           " SEND_TIME_LIMIT, SEND_IN_MINUTE FROM PROJECT WHERE ID = :P", {{"P", projectId}}, [&](const Query &row) {
        // The values are assigned by position, so the columns in the SELECT and the members of
        // TEmailOptions must keep the same order. A stored period of 0 is read as 1 day, or the
        // next step would be due on the day of the last. For an unknown project the defaults
        // remain.
        options = {accountIn(row, 0), accountIn(row, 1), {row.integer(2), row.integer(3), row.integer(4)}, std::max(1, row.integer(5)),
                   row.boolean(6), zqUtils::SplitCommaText(row.text(7)), row.integer(8), row.integer(9), row.boolean(10), row.boolean(11),
                   row.boolean(12), row.boolean(13), row.text(14), row.integer(15) == 1, row.boolean(16), row.integer(17)};
    });
    return options;
}

void SetEmailOptions(int projectId, const TEmailOptions &options)
{
    // Each key is both a column of PROJECT and the name of its parameter, so a new setting needs
    // one entry here and one in GetEmailOptions().
    const QVariantMap columns{
        {"ACCOUNT_PERSONAL", accountOrNull(options.AccountPersonal)}, {"ACCOUNT_AUTOMATIC", accountOrNull(options.AccountAutomatic)},
        {"ID_TEMPLATE1", options.Templates[0]}, {"ID_TEMPLATE2", options.Templates[1]}, {"ID_TEMPLATE3", options.Templates[2]},
        {"CYCLE_PERIOD", options.CyclePeriod}, {"MOVE_TO_TRASH", int(options.MoveToTrash)},
        {"ADDITIONAL_INFO", zqUtils::CommaText(options.AdditionalInfo)}, {"MAX_EMAILS", options.MaxEmails}, {"SCAN_DEPTH", options.ScanDepth},
        {"USE_ALEXA_INFO", int(options.UseAlexa)}, {"USE_WHOIS_INFO", int(options.UseWhois)}, {"USE_PREDEFINED_EMAIL", int(options.UsePredefined)},
        {"EXACT_EMAIL_SEARCH", int(options.ExactSearch)}, {"PREDEFINED_EMAILS", options.PredefinedEmails}, {"EMAIL_FORMAT", int(options.HtmlFormat)},
        {"SEND_TIME_LIMIT", int(options.RateLimited)}, {"SEND_IN_MINUTE", options.PerMinute}};
    QStringList assignments;
    for (const QString &column : columns.keys())
        assignments += column + " = :" + column;
    QVariantMap values = columns;
    // Joins only after the assignments are made: it is the key of the row, not a column to set.
    values["P"] = projectId;
    ExecSql("UPDATE PROJECT SET " + assignments.join(", ") + " WHERE ID = :P", values);
}

TTemplateVariables GetTemlateVariables(int projectId, bool automatic)
{
    const TEmailOptions options = GetEmailOptions(projectId);
    TTemplateVariables variables{platform::readableUrl(GetProjectUrl(projectId)), GetProjectDescription(projectId), options.AdditionalInfo.join('\n')};
    variables.UseAccount(automatic ? options.AccountAutomatic : options.AccountPersonal);
    return variables;
}

// ---- templates

QList<TTemplate> GetTemplateForProject(int projectId)
{
    QList<TTemplate> templates;
    Select("SELECT SUBJECT, BODY, BODY_HTML, ID, NAME FROM TEMPLATE WHERE ID_PROJECT = :P ORDER BY ID", {{"P", projectId}},
           [&](const Query &row) { templates += TTemplate{textIn(row, 0), row.integer(3), row.text(4)}; });
    return templates;
}

std::optional<TTemplate> GetTemplateData(int projectId, const QString &name)
{
    const QList<TTemplate> templates = GetTemplateForProject(projectId);
    const auto found = std::ranges::find(templates, name, &TTemplate::Name);
    return found == templates.end() ? std::nullopt : std::optional(*found);
}

void CopyShippedTemplates(int projectId)
{
    // The shipped templates belong to project 0. Test and copy share one Write(), so a second
    // caller finds the copies and adds none; a project that has a template of its own gets
    // nothing.
    Write([&] {
        if (GetTemplateForProject(projectId).isEmpty()) {
            ExecSql("INSERT INTO TEMPLATE (ID_PROJECT, NAME, SUBJECT, BODY, BODY_HTML) SELECT CAST(:P AS INT), NAME, SUBJECT, BODY, BODY_HTML"
                    " FROM TEMPLATE WHERE ID_PROJECT = 0 ORDER BY ID", {{"P", projectId}});
        }
    });
}

// Replaces all templates of a project and saves the settings with them. Letters refer to templates
// by name and the steps refer to them by id, so both have to be carried over to the new set.
void SaveCorrespondence(int projectId, TEmailOptions options, const QList<TTemplate> &templates)
{
    // Kept because `options.Templates` is overwritten with the final ids below. When the work runs
    // again, it must start from the caller's ids.
    const std::array<int, 3> steps = options.Templates;
    const auto renameLetters = [projectId](const QString &name, const QString &newName) {
        ExecSql("UPDATE LETTER SET TEMPLATE_NAME = :NEW_NAME WHERE ID_PROJECT = :P AND TEMPLATE_NAME = :NAME",
                {{"P", projectId}, {"NAME", name}, {"NEW_NAME", newName}});
    };
    Write([&] {
        // Renaming takes two passes, by way of a name made of the id. If templates 5 and 6 swap
        // the names A and B, the letters of A go to "\n5" and those of B to "\n6", and only then
        // to B and A. In one pass the letters of both would end up under one name.
        QHash<QString, QString> renamed; // by what no template is called
        for (const TTemplate &old : GetTemplateForProject(projectId)) {
            const auto now = std::ranges::find(templates, old.Id, &TTemplate::Id);
            if (const QString between = u'\n' + QString::number(old.Id); now != templates.end() && now->Name != old.Name) {
                renameLetters(old.Name, between);
                renamed[between] = now->Name;
            }
        }
        for (const auto &[between, name] : std::as_const(renamed).asKeyValueRange())
            renameLetters(between, name);
        ExecSql("DELETE FROM TEMPLATE WHERE ID_PROJECT = :P", {{"P", projectId}}); // so that two may exchange their names
        // From the id the caller gave to the one in the database. A positive id is kept; for any
        // other NULL is passed and the database assigns one, so a step that names a new template
        // -1 may become 17.
        QHash<int, int> ids;
        for (const TTemplate &each : templates) {
            ids[each.Id] = InsertRow("INSERT INTO TEMPLATE (ID, ID_PROJECT, NAME, SUBJECT, BODY, BODY_HTML)"
                                     " VALUES (:ID, :P, :NAME, :SUBJECT, :BODY, :HTML) RETURNING ID",
                                     withText({{"ID", each.Id > 0 ? each.Id : QVariant()}, {"P", projectId}, {"NAME", each.Name}}, each));
        }
        // 0 is a step without a template. It must not be translated to the id of a new template
        // that came with 0; value() then gives 0 for it, as for any id that isn't in the list.
        ids.remove(0);
        std::ranges::transform(steps, options.Templates.begin(), [&](int id) { return ids.value(id); });
        // Has to come before the loop, since GetCycleTemplates() reads the steps back from the
        // database.
        SetEmailOptions(projectId, options);
        for (const TTemplate &step : GetCycleTemplates(projectId)) // who has had it by hand doesn't get it again
            ExecSql("UPDATE LETTER SET BY_TEMPLATE = 1 WHERE ID_PROJECT = :P AND TEMPLATE_NAME = :NAME", {{"P", projectId}, {"NAME", step.Name}});
    });
}

// ---- addresses and drafts

QStringList GetDomainWithoutEmail(int projectId)
{
    // Only NULL counts as being without addresses, which is also what SetEmailsForSite() stores
    // for an empty text.
    return SelectTexts("SELECT SITE_DOMAIN FROM PROJECT_SITE JOIN SITE ON ID = ID_SITE WHERE ID_PROJECT = :P AND STATUS = :STATUS"
                       " AND EMAILS IS NULL ORDER BY SITE_DOMAIN", {{"P", projectId}, {"STATUS", ssAutomatic}});
}

QString GetEmailsForSite(const QString &domain)
{
    return SelectTexts("SELECT EMAILS FROM SITE WHERE SITE_DOMAIN = :SITE", {{"SITE", domain}}).value(0);
}

// Stores the addresses and takes back the cycle's letters that went only to replaced ones, so that
// the new reader gets them. When the list changes from A and B to B, a letter to A alone is taken
// back, while one to both stays. Clearing the list takes back nothing.
void SetEmailsForSite(const QString &domain, const QString &emails)
{
    Write([&] {
        // The earlier list has to be read before the update overwrites it.
        const QStringList earlier = zqUtils::SplitCommaText(GetEmailsForSite(domain)), now = zqUtils::SplitCommaText(emails);
        ExecSql("UPDATE SITE SET EMAILS = :EMAILS WHERE SITE_DOMAIN = :SITE", {{"SITE", domain}, {"EMAILS", emails.isEmpty() ? QVariant() : emails}});
        // Who reads at the corrected address hasn't had the letters to the old one.
        const auto isReplaced = [&](const QString &reader) {
            return !now.isEmpty() && earlier.contains(reader, Qt::CaseInsensitive) && !now.contains(reader, Qt::CaseInsensitive);
        };
        // Collected first and changed only when the query has been read to its end.
        QList<int> lost;
        Select("SELECT LETTER.ID, EMAILED_TO FROM LETTER JOIN SITE ON SITE.ID = ID_SITE WHERE SITE_DOMAIN = :SITE AND BY_TEMPLATE = 1", {{"SITE", domain}},
               [&](const Query &row) {
            const QStringList readers = zqUtils::SplitCommaText(row.text(1));
            if (!readers.isEmpty() && std::ranges::all_of(readers, isReplaced))
                lost += row.integer(0);
        });
        // The letters stay in the history but no longer count as steps, so the cycle sends those
        // templates again.
        for (const int letter : std::as_const(lost)) // without the template's name, by which it would count again
            ExecSql("UPDATE LETTER SET BY_TEMPLATE = 0, TEMPLATE_NAME = NULL WHERE ID = :ID", {{"ID", letter}});
    });
}

void AddEmailsForSite(const QString &domain, const QString &found)
{
    // Reading and writing share one transaction, so addresses that another thread adds meanwhile
    // aren't overwritten.
    Write([&] { SetEmailsForSite(domain, zqUtils::CommaText(WithAddresses(zqUtils::SplitCommaText(GetEmailsForSite(domain)), found))); });
}

TEmailDraft GetEmailDraft(int projectId, int siteId)
{
    TEmailDraft draft;
    Select("SELECT EMAIL_SUBJECT, EMAIL_BODY, EMAIL_BODY_HTML, COALESCE(ACCOUNT, ACCOUNT_PERSONAL), EMAIL_TO, EMAILS FROM PROJECT_SITE"
           " JOIN PROJECT ON PROJECT.ID = ID_PROJECT JOIN SITE ON SITE.ID = ID_SITE WHERE ID_PROJECT = :P AND ID_SITE = :S",
           {{"P", projectId}, {"S", siteId}}, [&](const Query &row) {
        // Without an account of its own the draft takes the project's personal one. Until
        // recipients are saved, the site's addresses are offered.
        draft = {textIn(row, 0), accountIn(row, 3), row.isNull(4) ? zqUtils::SplitCommaText(row.text(5)).join(", ") : row.text(4)};
    });
    return draft;
}

void SetEmailDraft(int projectId, int siteId, const TEmailDraft &draft)
{
    // No changed row means that the site has left the project. That is an error, or the user's
    // text would be lost without a word.
    if (!ExecSql("UPDATE PROJECT_SITE SET ACCOUNT = :ACCOUNT, EMAIL_TO = :EMAILS, EMAIL_SUBJECT = :SUBJECT, EMAIL_BODY = :BODY,"
                 " EMAIL_BODY_HTML = :HTML WHERE ID_PROJECT = :P AND ID_SITE = :S",
                 withText({{"P", projectId}, {"S", siteId}, {"ACCOUNT", draft.Account}, {"EMAILS", draft.EmailTo}}, draft)))
        throw Exception(tr("The draft can't be saved: the site is no longer in the project."));
}

void DeleteEmailDraft(int projectId, int siteId)
{
    // With EMAIL_TO at NULL the lists no longer show a draft, and GetEmailDraft() offers the
    // site's addresses again.
    ExecSql("UPDATE PROJECT_SITE SET ACCOUNT = NULL, EMAIL_TO = NULL, EMAIL_SUBJECT = NULL, EMAIL_BODY = NULL, EMAIL_BODY_HTML = NULL"
            " WHERE ID_PROJECT = :P AND ID_SITE = :S", {{"P", projectId}, {"S", siteId}});
}

// ---- history

int AddLetterToHistory(int projectId, int siteId, const QString &templateName, const QString &subject, const QString &emailedTo)
{
    // A letter by hand also counts as a step when its template is in the cycle. For a known
    // template its own subject is stored, with the variables not filled in; the given subject is
    // used only without one.
    const std::optional<TTemplate> used = GetTemplateData(projectId, templateName);
    const bool isStep = used && std::ranges::count(GetEmailOptions(projectId).Templates, used->Id) > 0;
    return InsertRow("INSERT INTO LETTER (ID_PROJECT, ID_SITE, DATE_ON, SUBJECT, BY_TEMPLATE, TEMPLATE_NAME, EMAILED_TO)"
                     " VALUES (:P, :S, :NOW, :SUBJECT, :STEP, :NAME, :EMAILS) RETURNING ID",
                     {{"P", projectId}, {"S", siteId}, {"NOW", QDateTime::currentDateTime()}, {"SUBJECT", used ? used->Subject : subject},
                      {"STEP", int(isStep)}, {"NAME", templateName}, {"EMAILS", emailedTo}});
}

// Enters a letter in the history and gives the entry's id for EndLetter(), or nothing when the
// letter must not be sent. The checks apply to letters with a `Step`, those of the cycle; others
// are entered without them.
std::optional<int> BeginLetter(int projectId, const TLetter &letter)
{
    std::optional<int> entry;
    if (letter.Step && WithoutExcluded(letter.Addresses) != letter.Addresses) // a run takes hours, and its first letters are answered meanwhile
        return entry;
    Write([&] {
        // The work may run again after a conflict, and the id from the undone try must not be
        // returned.
        entry.reset();
        // The update sets 2 where there is 2 already: it changes no value, but takes hold of the
        // row and finds none when the site is no longer automatic. `Step` is the number of steps
        // at the time the letter was prepared. If that was 1 and the history now has 2, another
        // run has been faster and this letter is dropped.
        const QVariantMap site{{"P", projectId}, {"S", letter.SiteId}};
        // The window's cycle and a scheduled one may run at once: writing to the site's row lets only one of them through.
        if (letter.Step
            && (!ExecSql("UPDATE PROJECT_SITE SET STATUS = 2 WHERE ID_PROJECT = :P AND ID_SITE = :S AND STATUS = 2", site)
                || SelectValue("SELECT COUNT(*) FROM LETTER WHERE ID_PROJECT = :P AND ID_SITE = :S AND BY_TEMPLATE = 1", site).toInt() != *letter.Step))
            return;
        // This stores the template's raw subject; the update after it puts in the one that is
        // really sent.
        entry = AddLetterToHistory(projectId, letter.SiteId, letter.TemplateName, letter.Text.Subject, letter.Addresses);
        // A letter of the cycle is a step of it also when its template has meanwhile been renamed or replaced.
        ExecSql(QString("UPDATE LETTER SET UNCONFIRMED = 1, SUBJECT = :SENT%1 WHERE ID = :ID").arg(letter.Step ? ", BY_TEMPLATE = 1" : ""),
                {{"SENT", letter.Text.Subject}, {"ID", *entry}});
    });
    return entry;
}

void EndLetter(int entry, bool sent)
{
    // Without the entry a failed letter is no step any more, so it becomes due again. An entry
    // that is never ended stays unconfirmed and still counts as a step, so the letter isn't sent
    // twice.
    ExecSql(sent ? "UPDATE LETTER SET UNCONFIRMED = 0 WHERE ID = :ID" : "DELETE FROM LETTER WHERE ID = :ID", {{"ID", entry}});
}

QList<TSentLetter> GetSentHistoryReport(int projectId, const QString &domain)
{
    QList<TSentLetter> letters;
    Select("SELECT DATE_ON, TEMPLATE_NAME, SUBJECT, EMAILED_TO, UNCONFIRMED FROM LETTER JOIN SITE ON SITE.ID = ID_SITE"
           " WHERE ID_PROJECT = :P AND SITE_DOMAIN = :SITE ORDER BY DATE_ON, LETTER.ID", {{"P", projectId}, {"SITE", domain}},
           [&](const Query &row) { letters += TSentLetter{row.dateTime(0), row.text(1), row.text(2), row.text(3), row.boolean(4)}; });
    return letters;
}

QDateTime GetLastLetterSentDateForProject(int projectId)
{
    // An invalid date when the project has no letters.
    return SelectValue("SELECT MAX(DATE_ON) FROM LETTER WHERE ID_PROJECT = :P", {{"P", projectId}}).toDateTime();
}

// ---- the lists

QString TMailingRow::LastLetterText() const
{
    if (!LetterCount)
        return tr("No emails sent");
    const QString name = Last.TemplateName.isEmpty() ? Last.Subject : Last.TemplateName;
    // Without a name the text would begin with a space, which trimmed() removes.
    return Last.Unconfirmed ? tr("%1 (not confirmed)").arg(name).trimmed() : name;
}

QString TMailingRow::StateText() const
{
    // `State` is the index, so the order must be that of the enumeration, and a new state needs
    // its text at the same place.
    const QString texts[] = {tr("Pending email -'") + NextTemplate + '\'', tr("Site will be removed"), tr("Waiting for the next step"), "-",
        tr("Same address as %1").arg(SharedWith)};
    return texts[State];
}

QList<TMailingRow> GetPersonalMailingReport(int projectId, bool postponed)
{
    return sitesOf(projectId, postponed ? ssPostponed : ssPersonal);
}

// Works out for each automatic site what comes next and to which addresses. An address belongs to
// one site only, so that a reader with several sites doesn't get the same letters for each of
// them.
QList<TMailingRow> GetAutomaticMailingReport(int projectId)
{
    const TEmailOptions options = GetEmailOptions(projectId);
    const QList<TTemplate> cycle = GetCycleTemplates(projectId);
    QList<TMailingRow> sites = sitesOf(projectId, ssAutomatic);
    const auto excluded = ZQEMailFind::ExcludedAddresses();
    QHash<QString, QString> sitesByAddress; // those that the user has taken over, then the first that was written to
    // Looks an address up and claims it in one step: the first domain to ask becomes its owner,
    // and later ones are told that domain. Upper and lower case don't matter.
    const auto firstSite = [&](const QString &address, const QString &domain) {
        QString &first = sitesByAddress[address.toLower()];
        return first.isEmpty() ? first = domain : first;
    };
    // The order decides who owns an address. Sites with the status 1, 4 or 5 come first, then
    // sites that were written to, with those that are no longer automatic ahead and the earliest
    // letter first.
    for (const QString from : {"SITE_DOMAIN, EMAILS FROM PROJECT_SITE P JOIN SITE ON SITE.ID = P.ID_SITE WHERE P.STATUS IN (1, 4, 5) AND P.ID_PROJECT = :P",
             "SITE_DOMAIN, EMAILED_TO FROM LETTER L JOIN SITE ON SITE.ID = L.ID_SITE JOIN PROJECT_SITE P ON P.ID_SITE = L.ID_SITE "
             "AND P.ID_PROJECT = L.ID_PROJECT WHERE L.ID_PROJECT = :P ORDER BY IIF(P.STATUS = 2, 1, 0), DATE_ON, L.ID"}) {
        Select("SELECT " + from, {{"P", projectId}}, [&](const Query &row) {
            for (const QString &address : zqUtils::SplitCommaText(row.text(1)))
                firstSite(address, row.text(0));
        });
    }
    for (TMailingRow &site : sites) {
        placeInCycle(site, options, cycle);
        // Only a pending site may claim an address here; one that waits keeps those it was written
        // to at by the queries above.
        if (site.State != csPending)
            continue;
        QStringList addressees = zqUtils::SplitCommaText(site.Emails);
        // Asking for the owner also claims a free address. The sites come sorted by domain, so if
        // two new ones share their only address, the first keeps it and stays pending, and the
        // second loses it and names the first in `SharedWith`.
        addressees.removeIf([&](const QString &address) {
            if (excluded.contains(address))
                return true;
            const QString first = firstSite(address, site.Domain);
            if (first != site.Domain)
                site.SharedWith = first;
            return first != site.Domain;
        });
        site.Addressees = SortCommaText(zqUtils::CommaText(addressees));
        // The site had addresses, but none may be used: it is no longer due, and the state tells a
        // shared address from an excluded one. A site without any address stays pending, as one
        // may still be found.
        if (addressees.isEmpty() && !site.Emails.trimmed().isEmpty()) {
            site.State = site.SharedWith.isEmpty() ? csNone : csSharedAddress;
            site.NextStep = {};
        }
    }
    return sites;
}

// ---- the cycle

QList<TTemplate> GetCycleTemplates(int projectId)
{
    const QList<TTemplate> templates = GetTemplateForProject(projectId);
    // In the order of the steps, not of the templates. A step without a template is skipped, so A,
    // none and C make a cycle of two.
    QList<TTemplate> cycle;
    for (const int id : GetEmailOptions(projectId).Templates) {
        if (const auto found = std::ranges::find(templates, id, &TTemplate::Id); found != templates.end())
            cycle += *found;
    }
    return cycle;
}

TMailingStatus GetMailingStatus(int projectId)
{
    const QList<TMailingRow> sites = GetAutomaticMailingReport(projectId);
    // Sites to be removed count as due as well, since it takes a run of the cycle to remove them.
    const auto isDue = [](const TMailingRow &site) { return site.State == csPending || site.State == csToTrash; };
    return sites.isEmpty() ? msNoSites : std::ranges::any_of(sites, isDue) ? msDue : msNotDue;
}

// Prepares a run: moves finished sites to the trash and makes a letter for each pending site that
// has an address. Without an account it stops before either.
TMailingStatus ConfigureSendEmailConfig(int projectId, TZQEMailSendConfig &config)
{
    config.Letters.clear();
    TTemplateVariables variables = GetTemlateVariables(projectId, true);
    if (variables.AccountId == -1)
        return msNoAccount;
    Write([&] {
        const TEmailOptions options = GetEmailOptions(projectId);
        const QList<TTemplate> cycle = GetCycleTemplates(projectId);
        // Cleared once more, as the work may run again and would otherwise list the letters twice.
        config.Letters.clear();
        config.PerMinute = options.RateLimited ? options.PerMinute : 0;
        // The report is complete before the loop starts, so the changes of status in it don't
        // affect which sites are visited.
        for (const TMailingRow &site : GetAutomaticMailingReport(projectId)) {
            if (site.State == csToTrash) {
                SetSiteStatus(projectId, site.Domain, ssTrash);
            } else if (site.State == csPending && !site.Addressees.isEmpty()) {
                // Always found: the report has taken the name from the same cycle within this
                // transaction.
                const TTemplate &step = *std::ranges::find(cycle, site.NextTemplate, &TTemplate::Name);
                variables.PartnerDomain = site.Domain;
                // The last value is the number of steps had, not the place in the cycle, because
                // BeginLetter() compares it with the count in the history. A site that has had
                // only B gets C with a 1.
                config.Letters += TLetter{variables.AccountId, site.SiteId, site.Domain, step.Name, site.Addressees, step.Filled(variables),
                                          options.HtmlFormat, int(site.Steps.size())};
            }
        }
    });
    // Sites that were only moved to the trash don't make the result "due", which here means that
    // there are letters.
    return config.Letters.isEmpty() ? msNotDue : msDue;
}

static QString lastRestored()
{
    return platform::Registry::value(zqBase::RegCoreKey(), "LastRestored").toString();
}

QString BackupToCheck(int projectId)
{
    const QString backup = lastRestored();
    // Each project has its own mark, which holds the last backup that was checked for it. The
    // result is empty when that is the one restored last, and otherwise the backup's moment in the
    // user's format.
    return GetParameter(QString("CheckedBackup%1").arg(projectId)) == backup ? QString()
                                                                             : QLocale().toString(zqUtils::ReadMoment(backup, Qt::UTC), QLocale::ShortFormat);
}

void SetBackupChecked(int projectId)
{
    // Nothing is written when the mark is already right. Afterwards BackupToCheck() stays empty
    // until another backup is restored.
    if (!BackupToCheck(projectId).isEmpty())
        SetParameter(QString("CheckedBackup%1").arg(projectId), lastRestored());
}

} // namespace Allycore
