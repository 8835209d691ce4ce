/*
 * Connects the host window's tracking and monitoring commands with the online session. A command
 * looks up its project, checks the site with the service, asks for the master password or the
 * plan, and then runs the tracking wizard or sends the subscription. Answers first pass through
 * handlers that update the project database, and are then kept for the code that waits for them,
 * so a waiting method can read the project's new state as soon as ask() returns. Notices from the
 * service lead to local deletions or to requests for changed rows and scripts. One object, owned
 * by the session, holds the state shared by these steps.
 */
#include "zqVaxoKrnl/online/SiteServices.h"
#include "framework/contracts/HostMessages.h"
#include "Sessionxml/Commands.h"
#include "Trackwizard/Tracking.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/OnlineService.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqUtils/CRC32.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/uCompileTime.h"
#include "zqUtils/uTools.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/window/Help.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/online/ServerSites.h"
#include "zqVaxoKrnl/online/ServiceDialogs.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqVaxoKrnl/online/TrackingData.h"
#include "zqVaxoKrnl/projects/uProjectsMgr.h"
#include "zqVaxoUtils/ServiceCookies.h"
#include "core/StoredSettings.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QMessageBox>
#include <QPointer>
#include <QScopedValueRollback>
#include <QUrlQuery>
#include <QUuid>

namespace zqVaxoKrnl {

using platform::Query, platform::Transaction, zqVaxoCtrls::ESessionError;
using Project = Ref<core::ISiteGeneric>;

namespace {

// Error numbers of the service that are handled here. Some aren't failures to the caller: NotOwner
// and NotOwnerWithNotices give viewer access, MasterNeeded leads to a password question and a new
// attempt, and NoPortAnswers becomes a plain "no".
enum { WrongMaster = 2100, NotOwner = 2101, MasterNeeded = 2102, NotOwnerWithNotices = 2103, TrackingEnded = 2104, NoPortAnswers = 2200 };
constexpr int DemoProject = 4;

int number(const Project &project, const char *column)
{
    return project->Value(column).toInt();
}

void inform(const QString &text)
{
    zqVaxoUtils::ShowMessageAsync(text, tr("Information"), core::LogInformation);
}

// Throws instead of returning null, so callers can use the result directly.
Ref<Trackwizard::ITracking> tracking()
{
    if (const auto found = core::manager<Trackwizard::ITracking>("Trackwizard"))
        return found;
    throw Exception(tr("Cannot load module %1").arg("Trackwizard"));
}

QString storedStamp(int serverSite, StampKind kind)
{
    return ReadStamp(serverSite, kind, zqBase::ServiceKey(zqBase::UserKey));
}

QString stampParameter(int serverSite, StampKind kind)
{
    // Kinds start at 1 and the table list at 0, so kind 1 takes the name from entry 0. The order
    // of TrackingTables must therefore match StampKind.
    return TParams().Add(QString("stamp_") + TrackingTables[kind - 1].name, storedStamp(serverSite, kind));
}

// Called when tracking is activated and when its code is taken out of the pages, so that ids
// reserved under the earlier state aren't used again.
void dropPageIds(int project)
{
    platform::Registry::removeValue(QString("%1\\%2\\Core").arg(zqBase::RegProjectsKey()).arg(project), "ReservedIDs");
}

bool isToolOpen(const char *name, int project)
{
    // False also when the plugin isn't installed.
    const auto plugin = core::PluginManager()->ByName(name);
    return plugin && core::PluginFormManager()->FindByProjectAndPlugin(project, plugin);
}

// Opens it with a value that the tool reads when its window opens, or comes forward.
void openTool(const char *name, int project, const QMap<QString, QVariantMap> &values)
{
    const auto plugin = core::PluginManager()->ByName(name);
    const Project site = core::SiteManager()->ById(project);
    if (!plugin || !site)
        return;
    CloseProjectManager();
    core::WriteGroups(project, values);
    StartTool(plugin, site);
}

// Sets columns of the answer's project, and ties that to the service's site or lets it go.
enum class Link { Keep, Make, Drop };
void updateSite(const TAnswer &answer, const QVariantMap &columns, Link link)
{
    // A missing number becomes -1, which no project has, so an answer without id_local changes
    // nothing. A missing id_site prevents Link::Make further down.
    const int project = answer.Number("id_local").value_or(-1), serverSite = answer.Number("id_site").value_or(-1);
    if (!core::SiteManager()->ById(project))
        return;
    ChangeProjects(zqBase::pufSites, [&](Transaction &transaction) {
        // The column name goes into the statement as text, because SQL can't bind names. Pass
        // column names written in the code, never ones taken from an answer; the values are bound.
        for (const auto &[column, value] : columns.asKeyValueRange())
            transaction.execute("UPDATE SITES SET " + column + " = :NEW_VALUE WHERE ID_SITE = :SITE", value, project);
        // The stamp is moved on only together with changed columns. An empty map can thus be used
        // to change just the link.
        if (!columns.isEmpty())
            SetHistoryStamp("SITES", answer.Value("s_sites_crc"), transaction);
        if (link == Link::Drop) {
            transaction.execute("DELETE FROM SERVERSITES WHERE ID_SITE = :SITE", project);
        } else if (link == Link::Make && serverSite > 0) {
            // RDB$DATABASE is Firebird's table with a single row, which makes MERGE an "insert if
            // absent". A server site that is linked already keeps its project, even when the
            // answer names another one.
            transaction.execute("MERGE INTO SERVERSITES USING RDB$DATABASE ON SRV_ID_SITE = :SERVER"
                                " WHEN NOT MATCHED THEN INSERT (ID_SITE, SRV_ID_SITE) VALUES (:SITE, :SERVER)",
                                serverSite, project);
        }
    });
}

void storeMaster(const TAnswer &answer)
{
    // Reverses the XorEncode() with the same user key that checkMasterPassword() applies before
    // sending.
    const QString master = QString::fromUtf8(zqUtils::XorDecode(zqBase::ServiceKey(zqBase::UserKey), answer.Value("master").toLatin1()));
    // An answer without a password leaves the stored one alone instead of clearing it.
    if (const int project = answer.Number("id_local").value_or(-1); project > 0 && !master.isEmpty())
        SetProjectPassword(project, master);
}

void storeActivationDate(const TAnswer &answer)
{
    // Without a date in the answer, 0 is written over the earlier value.
    if (const int project = answer.Number("id_local").value_or(-1); core::SiteManager()->ById(project))
        core::WriteGroups(project, {{Trackwizard::StorageGroup, {{"stat_active_date", answer.Number("stat_active_date").value_or(0)}}}});
}

void activated(const TAnswer &answer)
{
    const auto value = [&](const char *name) { return answer.Number(name).value_or(0); };
    storeMaster(answer);
    dropPageIds(value("id_local"));
    // Numbers missing from the answer are stored as 0 here, not skipped, and STAT_LOCK becomes 1
    // for exactly "y". Make also ties a project to its server site if that site has no link yet.
    updateSite(answer, {{"W_DAY", value("w_day")}, {"STAT_ACTIVATED", value("stat_action")}, {"STAT_PLAN", value("stat_plan")}, {"TZ_BIAS", value("tz_bias")},
                        {"STAT_USER", "0"}, {"STAT_LOCK", int(answer.Value("locked_stat") == u"y")}}, Link::Make);
    storeActivationDate(answer);
}

void deactivated(const TAnswer &answer)
{
    QStringList failures;
    // Records are counted from 1, and one answer can end the tracking of several sites.
    for (int record = 1; record <= answer.RecordCount(); ++record) {
        // The site's number is the part before the first comma: "815,abc" gives 815. Text that
        // isn't a number gives 0.
        const int serverSite = answer.Value("site", record).section(u',', 0, 0).toInt();
        if (const int project = LinkedProject(serverSite)) {
            const zqDialogUtils::Splash splash(tr("Please wait..."), QApplication::activeWindow());
            // Failures are collected over all the sites, so one page that can't be changed doesn't
            // stop the others.
            failures += tracking()->RemoveTrackingFromPages(ProjectsDatabase(), project, serverSite);
            dropPageIds(project);
        }
    }
    // Comes after the loop, which still finds the projects through their server sites.
    ResetTrackedSites(answer);
    if (failures.isEmpty())
        return inform(tr("Visitor tracking has been deactivated.\r\nTracking code is removed from your local Web pages.\r\nPlease upload them to your server or host."));
    constexpr qsizetype shown = 10;
    const QString text = tr("Visitor tracking has been deactivated, but the tracking code could not be removed from these local Web pages:");
    // The log gets the full list, while the message box names at most ten pages. With 13 failures
    // it shows ten and points to the log for the rest; with ten or fewer that sentence is left
    // out.
    zqVaxoUtils::MessageToMeX("Main", -1, text + u'\n' + failures.join(u'\n'), core::LogWarning);
    zqVaxoUtils::ShowMessageAsync(text + "\n\n" + failures.mid(0, shown).join(u'\n') + (failures.size() > shown ? u'\n' + tr("The Messages Log names the others.") : QString())
                                      + "\n\n" + tr("Please upload the other pages to your server or host."), tr("Warning"), core::LogWarning);
}

void offerMonitoringTool(int project)
{
    // The tool is opened from the callback of the message, not straight after this call, which
    // doesn't wait for the user.
    zqVaxoUtils::ShowMessageAsync(tr("Monitoring has been activated.\r\nThe Monitoring tool will now open, so that you can set up the ports and services "
                                     "to watch, your contacts and the alert messages."), tr("Information"), core::LogInformation,
                                  [project] { openTool("monitoring", project, {{"Monitoring", {{"PageIndex", 0}}}}); });
}

void subscribed(const TAnswer &answer)
{
    // -1 stands for "not in the answer", and must stay distinct from 0, which for "monitor" means
    // switched off.
    const auto value = [&](const char *name) { return answer.Number(name).value_or(-1); };
    const int project = value("id_local"), state = value("monitor");
    const Project site = core::SiteManager()->ById(project);
    // Read before updateSite() overwrites MONITOR; afterwards a change from active to inactive
    // could no longer be seen.
    const bool wasActive = site && number(site, "MONITOR") > 0;
    if (value("id_site") > 0 && site)
        core::WriteGroups(project, {{"Monitoring", {{"LastChange", QDateTime::currentDateTime().toString("yyyyMMdd-hhmmsszzz")}}}});
    // A positive state makes the link. State 0 drops it only if the answer also says 0 for both
    // stat_action and clients, meaning that nothing else uses the site; if either is missing, it
    // counts as -1 and the link stays. Without a state the project isn't touched at all.
    if (state >= 0)
        updateSite(answer, {{"MONITOR", state}}, state > 0 ? Link::Make : value("stat_action") == 0 && value("clients") == 0 ? Link::Drop : Link::Keep);
    // Pending comes first: while the confirmation by e-mail is due, neither the tool is offered
    // nor an end reported.
    if (value("pending") > 0) {
        inform(tr("Please confirm the activation of Monitoring through the link that has been sent to your e-mail address.\r\nAfter that, set the "
                  "monitoring options in the Monitoring tool."));
    } else if (value("activated") > 0 && state > 0) {
        // An open tool window needs no offer, and without the plugin there is nothing to open.
        if (core::PluginManager()->ByName("monitoring") && !isToolOpen("monitoring", project))
            offerMonitoringTool(project);
    } else if (state == 0 && wasActive) {
        inform(tr("You have successfully unsubscribed from Sorvane Monitoring service."));
    }
    // Taken after the update, so the service is told the stamp that now holds for SITES. Both
    // halves are written as hexadecimal with at least eight digits: 26 and 43 give
    // "0000001A:0000002B".
    const auto [date, time] = HistoryTimeStamp("SITES");
    OnlineSession()->Send("confirm", TParams().Add("data", "sites").Add("crc", QString::asprintf("%08llX:%08llX", date, time)));
}

bool ProbeSitePorts(const QString &url)
{
    auto request = zqxml::TXmlDocument::CreateFromDoc("<data><CRC action='skip'/></data>");
    zqxml::TXmlNode fill = request.GetRootNode().AppendElement("mnFill");
    fill.SetAttrValue("url", url);
    for (const int port : {-1, -2, 80, 110, 25, 3128, 21, 22, 23})
        fill.AppendElement("port").SetAttrValue("value", QString::number(port));
    Sessionxml::TXmlBlocks blocks;
    blocks.Add("monData", request);
    // Cancel in the splash requests the stop, and the exchange watches the token. The source is
    // declared before the splash because the splash's callback refers to it.
    std::stop_source stop;
    const zqDialogUtils::Splash splash(tr("Communicating with the Datacenter... Please wait."), tr("Cancel"), [&] { stop.request_stop(); }, QApplication::activeWindow());
    const BusyCursor busy;
    try {
        const auto answer = Sessionxml::Exchange("mntControl", blocks, {}, {.stop = stop.get_token()}).blocks.Find("monData");
        // One port element in the answer is enough for true. An answer without the monData block
        // counts as unreachable.
        return answer && answer.GetRootNode().EvalSingleNode("//mnFill/port");
    } catch (const ESessionError &error) {
        // Just the one error that means "no port answers" is turned into false; others go on to
        // the command, which reports them.
        if (error.number() != NoPortAnswers)
            throw;
        return false;
    }
}

// By them the service knows the suite's own browser.
void SetTrackingCookies()
{
    // A cookie of the expected form is kept, so the visitor's identity stays the same from one
    // start to the next.
    if (!zqVaxoUtils::ServiceCookie("pomvia").startsWith(u"visitor&")) {
        quint32 sum = ~0u;
        zqUtils::CalcCRC32(QUuid::createUuid().toByteArray().toUpper(), sum);
        // Widened to 64 bits before abs(), since the smallest 32-bit value has no positive
        // counterpart: a sum of 0x80000000 becomes -2147483648 and then 2147483648, where a 32-bit
        // abs() would overflow.
        zqVaxoUtils::SetServiceCookie("pomvia", QString("visitor&sorvanesoft-%1-%2").arg(QDateTime::currentSecsSinceEpoch()).arg(std::abs(qint64(qint32(sum)))));
    }
    if (zqVaxoUtils::ServiceCookie("sorvaneid").isEmpty())
        zqVaxoUtils::SetServiceCookie("sorvaneid", QString::fromUtf8(zqBase::ServiceKey(zqBase::UserKey)));
}

class TSiteServices : public QObject
{
public:
    // Being a child of the session, the object is destroyed with it, so m_session stays valid for
    // all the handlers registered here.
    TSiteServices(THostForm &form, TOnlineSession &session) : QObject(&session), m_session(session)
    {
        addCommand(form, "acStatWizard", {.text = tr("Pomvia activation"), .hint = tr("Activate and configure tracking options for your website.")},
                   &TSiteServices::setUpTracking);
        addCommand(form, "acMonitor", {.text = tr("Monitoring plan"), .hint = tr("Activate or deactivate the monitoring of your website.")},
                   &TSiteServices::setUpMonitoring);
        on("check_site", [this](const TAnswer &answer) { siteChecked(answer); });
        on("active_stat", activated);
        on("deactive_stat", deactivated);
        on("cntSubscribe", subscribed);
        // The comma runs both calls: the password is stored first, then the plan. Keep leaves the
        // link to the server site alone.
        on("update_stat", [](const TAnswer &answer) { storeMaster(answer), updateSite(answer, {{"STAT_PLAN", answer.Number("stat_plan").value_or(0)}}, Link::Keep); });
        on("reset_stats", [](const TAnswer &) { inform(tr("Statistics have been successfully reset")); });
        // Nothing to store for these, but they must be registered: on() is what puts an answer
        // where ask() looks for it. Without a handler here, ask("check_master") would end in
        // Abort.
        for (const char *command : {"check_master", "pre_pages", "set_urls"})
            on(command, [](const TAnswer &) {});
        for (const TTrackingTable &table : TrackingTables)
            addTable(table);
        for (const char *command : {"get_script", "get_script_ext"})
            addScript(command);
        // The form may outlive this object, hence the guarded pointer. An empty result leaves a
        // message to others, while 0 marks it as handled.
        platform::handleMessages(&form, [self = QPointer(this)](const platform::Message &message) -> std::optional<qintptr> {
            if (message.id != WM_FORGOTMASTER || !self)
                return {};
            return self->forgotMaster(int(message.wParam)), 0;
        });
        QTimer::singleShot(1000, this, [] { // not before the window is there
            try {
                SetTrackingCookies();
            } catch (const Exception &) { // then its visits count as a stranger's
            }
        });
    }

private:
    struct Access
    {
        // True when the service has refused the user as owner; the wizard is then created for
        // viewing.
        bool viewer = false;
        QString master{};
    };

    void addCommand(THostForm &form, const char *name, TCommand command, void (TSiteServices::*setUp)(const Project &))
    {
        const auto isOwn = [](const Project &project) { return project && number(project, "STAT_ACTIVATED") != DemoProject; };
        // While the project manager is closed the command stays enabled, because running it
        // without a project opens the manager. While it is open, the selected project decides.
        command.enabled = [isOwn] { return !IsProjectManagerOpen() || isOwn(core::SiteManager()->ById(CurrentProject())); };
        form.AddCommand(name, command, [this, setUp, isOwn](const QString &parameter) {
            // Three forms are accepted: nothing means the current project, "site_id=12" and "12"
            // both mean project 12. Anything unreadable becomes 0 and leads to the project
            // manager.
            const int id = parameter.isEmpty() ? CurrentProject() : parameter.contains(u'=') ? QUrlQuery(parameter).queryItemValue("site_id").toInt() : parameter.toInt();
            if (id <= 0)
                return ShowProjectManager();
            if (const Project project = core::SiteManager()->ById(id); isOwn(project) && !m_settingUp) {
                // Dialogs and waiting for answers run event loops, in which the user could start a
                // command again. The flag covers both commands, since they share m_checkStamp and
                // m_answers, and the rollback resets it also after an exception.
                const QScopedValueRollback running(m_settingUp, true);
                try {
                    (this->*setUp)(project);
                } catch (const Exception &error) {
                    AppException(error);
                }
            }
        });
    }

    // An answer is kept for ask() once its handler has succeeded.
    void on(const QString &command, std::function<void(const TAnswer &)> handler)
    {
        // The handler runs before the answer is kept. If it throws, nothing is inserted, and a
        // waiting ask() ends in Abort instead of going on with data that was never stored.
        m_session.OnAnswer(command, [this, command, handler](const TAnswer &answer) {
            handler(answer);
            m_answers.insert(command, answer);
        });
    }

    // Abort: the command was refused or cancelled, or its answer could not be stored; the log tells which.
    TAnswer ask(const QString &command, const QString &data, const QString &waitText = {})
    {
        // Answers are registered under the bare name, so options are cut off: "check_site /POST"
        // is looked up as "check_site".
        const QString name = command.section(u' ', 0, 0);
        // An answer left from an earlier exchange would otherwise pass for the reply to this one.
        m_answers.remove(name);
        m_session.SendAndWait(command, data, waitText);
        if (!m_answers.contains(name))
            throw Abort();
        return m_answers.take(name);
    }

    TAnswer sendTrackingCommand(const Project &project, const QString &command, const QString &data, const QString &waitText = {})
    {
        // At most three attempts. After the first and second MasterNeeded the password is checked
        // and the command sent again; the third is passed on, as is the error when the user
        // cancels the question.
        for (int attempt = 1;; ++attempt) {
            try {
                return ask(command, data, waitText);
            } catch (const ESessionError &error) {
                // The wizard has nothing left to set up once tracking has ended, so it is closed,
                // and the error still reaches the caller.
                if (error.number() == TrackingEnded && m_wizard)
                    m_wizard->done(QDialog::Rejected);
                if (error.number() != MasterNeeded || attempt == 3 || !checkMasterPassword(project))
                    throw;
            }
        }
    }

    // Tries the stored password first and asks the user only if there is none or it is refused.
    // None means cancelled, or a project that has no server site.
    std::optional<Access> checkMasterPassword(const Project &project)
    {
        const int id = project->GetId(), serverSite = project->GetServerId();
        std::function<void()> forgotten;
        if (OwnsTracking(*project))
            forgotten = [this, serverSite] { forgotMaster(serverSite); };
        while (serverSite > 0) {
            const QString stored = ProjectPassword(id);
            // A stored password gets remember = false, since it needn't be written again when it
            // is accepted.
            const auto typed = stored.isEmpty() ? AskMasterPassword(forgotten) : TTypedMaster{stored, false};
            if (!typed)
                break;
            Access access{.master = typed->password};
            try {
                ask("check_master", TParams().Add("id_site", serverSite)
                    .Add("master", QString::fromLatin1(zqUtils::XorEncode(zqBase::ServiceKey(zqBase::UserKey), access.master.toUtf8())))
                    .AddLiteral(stampParameter(serverSite, TransactionStamp) + stampParameter(serverSite, GroupStamp) + stampParameter(serverSite, PageStamp)));
            } catch (const ESessionError &error) {
                if (error.number() == WrongMaster) {
                    // Cleared so that the next round finds no stored password and asks; otherwise
                    // the loop would send the same wrong one forever.
                    SetProjectPassword(id, {});
                    // A refused stored password goes straight to the question. Only one that was
                    // just typed shows the refusal and offers to retry.
                    if (stored.isEmpty() && !triesAgain(error.text()))
                        break;
                    continue;
                }
                if (error.number() != NotOwner && error.number() != NotOwnerWithNotices)
                    throw;
                // Not being the owner still counts as success here, with fewer rights. With
                // NotOwnerWithNotices, the error text carries notices that have to be processed as
                // well.
                access.viewer = true;
                if (error.number() == NotOwnerWithNotices)
                    m_session.HandleNotices(error.text());
            }
            if (typed->remember)
                SetProjectPassword(id, access.master);
            return access;
        }
        return {};
    }

    static bool triesAgain(const QString &refusal)
    {
        QMessageBox box(QMessageBox::Critical, tr("Master-Password"), refusal, QMessageBox::Retry | QMessageBox::Cancel, QApplication::activeWindow());
        return box.exec() == QMessageBox::Retry;
    }

    void forgotMaster(int serverSite)
    {
        // Runs from a link's callback and from a window message, where no caller would catch an
        // exception, so it is reported here.
        try {
            m_session.SendAndWait("forgot_master", TParams().Add("id_site", serverSite));
        } catch (const Exception &error) {
            AppException(error);
        }
    }

    void checkSite(const Project &project, const char *action)
    {
        // siteChecked() has handled the answer by the time this returns. Callers must read the
        // project's columns again and not rely on earlier values.
        ask("check_site", TParams().Add("site_url", project->GetUrl()).Add("id_local", project->GetId()).Add("id_site", project->GetServerId()).Add("action", action),
            tr("Connecting to the Datacenter... Please wait."));
    }

    void siteChecked(const TAnswer &answer)
    {
        // Kept even if the project isn't found below; the wizard and the subscription hand it back
        // to the service.
        m_checkStamp = answer.Value("check_stamp");
        const Project project = core::SiteManager()->ById(answer.Number("id_local").value_or(-1));
        if (!project || answer.Number("id_site").value_or(-1) <= 0)
            return;
        const int monitor = answer.Number("monitor").value_or(0), clients = answer.Number("clients").value_or(0);
        const bool same = monitor == number(project, "MONITOR") && clients == number(project, "CLIENTS");
        // If neither number differs, the map is empty: the link is still made, but the columns and
        // the history stamp stay untouched.
        updateSite(answer, same ? QVariantMap() : QVariantMap{{"MONITOR", monitor}, {"CLIENTS", clients}}, Link::Make);
        storeActivationDate(answer);
    }

    void setUpTracking(const Project &project)
    {
        const int before = number(project, "STAT_ACTIVATED");
        // A project known as activated skips the check and goes on to its password.
        if (!before) {
            m_checkStamp = "empty";
            checkSite(project, "stat");
        }
        const int now = number(project, "STAT_ACTIVATED");
        if (now == DemoProject)
            return;
        // The check has shown that tracking is active although this project didn't know it, and
        // the user doesn't own it. The guest prompt then comes before any password question.
        if (now && !before && !OwnsTracking(*project)) {
            const auto master = ShowGuestPrompt();
            if (!master)
                return;
            // Stored so that checkMasterPassword() below finds and tests it instead of asking a
            // second time.
            SetProjectPassword(project->GetId(), *master);
        }
        // A site without tracking has no master password yet, so the wizard opens with default
        // access. Otherwise no access means that the user gave up, and no wizard appears.
        if (const auto access = now ? checkMasterPassword(project) : Access())
            runWizard(project, *access);
    }

    void runWizard(const Project &project, const Access &access)
    {
        // The callbacks below hold references to this and other locals. That works because the
        // wizard is modal and destroyed before the method returns.
        QString uploadFolder;
        std::function<void(const QString &)> upload;
        // Without the uploader the callback stays empty, which tells the wizard that it can't
        // offer an upload.
        if (core::PluginManager()->ByName("uploader"))
            upload = [&](const QString &folder) { uploadFolder = folder; };
        std::unique_ptr<QDialog> wizard;
        {
            const BusyCursor busy;
            wizard = tracking()->CreateWizard({
                // The wizard sends its commands through sendTrackingCommand(), and so gets the
                // password question and the retries without knowing of them.
                project, ProjectsDatabase(), access.viewer, access.master, m_checkStamp,
                [&](const QString &command, const QString &data, const QString &waitText) { return sendTrackingCommand(project, command, data, waitText); },
                [&](Trackwizard::TDataKind kind) { return stampParameter(project->GetServerId(), StampKind(kind)); },
                GotoUrl, upload});
        }
        // Lets sendTrackingCommand() close the wizard. The QPointer becomes null by itself when
        // the dialog is destroyed.
        m_wizard = wizard.get();
        wizard->exec();
        wizard.reset();
        if (number(project, "STAT_ACTIVATED"))
            core::EventManager()->Channel("notify.services")->Post({}, 2, 0);
        // The wizard only noted the folder; the uploader opens now that the modal window is gone.
        if (!uploadFolder.isEmpty())
            openTool("uploader", project->GetId(), {{"Uploader", {{"ScanDir", uploadFolder}}}});
    }

    void setUpMonitoring(const Project &project)
    {
        if (!number(project, "MONITOR"))
            m_checkStamp = "empty";
        checkSite(project, "mon");
        if (number(project, "STAT_ACTIVATED") == DemoProject)
            return;
        // Read after the check, which may have changed MONITOR.
        const bool active = number(project, "MONITOR") > 0;
        // Monitoring can't be switched off while its tool is open for this project: active with an
        // open window gives false, any other combination true.
        const auto wanted = AskMonitoring(project->GetUrl(), !active || !isToolOpen("monitoring", project->GetId()));
        if (!wanted)
            return;
        // The probe is made only when monitoring goes from off to on. An unreachable site is a
        // warning that the user may override.
        if (*wanted && !active && !ProbeSitePorts(project->GetUrl())
            && !Confirmed(tr("The website you are trying to activate Monitoring for is unavailable.\r\nPerhaps the URL is incorrect or your hosting provider "
                             "encounters technical problems.\r\n\r\nDo you want to proceed?")))
            return;
        // Sent also when the choice equals the present state; subscribed() handles the answer and
        // stores what the service says.
        ask("cntSubscribe", TParams().Add("id_site", project->GetServerId()).Add("id_local", project->GetId()).Add("monitor", int(*wanted))
                                .Add("site_url", project->GetUrl()).Add("check_stamp", m_checkStamp));
    }

    // Registers the handlers for one table: its rows, the stamp after saving, and notices of
    // changes. They keep a reference to the table, so it must be an element of TrackingTables and
    // not a copy in a local variable.
    void addTable(const TTrackingTable &table)
    {
        on(table.name, [this, &table](const TAnswer &answer) {
            MergeTrackingData(table, answer);
            // Confirmed after merging, so rows that couldn't be stored aren't reported as
            // received.
            m_session.Confirm(table.name, answer.Value("IDsConfirm"), table.table);
        });
        on(QString("save_") + table.name, [&table](const TAnswer &answer) {
            if (const auto site = answer.Number("id_site"))
                WriteStamp(*site, table.kind, answer.Value("stamp"), zqBase::ServiceKey(zqBase::UserKey));
        });
        m_session.OnNotice(table.name, [this, &table](const QString &value) {
            const TNoticeIds ids(value);
            if (!ids.deletions.isEmpty()) {
                DeleteServerRows(table, ids.deletions);
                // Deletions need no request, as the ids are enough. The count passed along is that
                // of the changes still to be fetched.
                m_session.Confirm(table.name, zqUtils::CommaText(ids.deletions), table.table, ids.changes.size());
            }
            if (!ids.changes.isEmpty())
                fetchChanges(table, ids.changes);
        });
    }

    void fetchChanges(const TTrackingTable &table, const QStringList &changes)
    {
        QList<int> sites;
        TParams stamps;
        for (const QString &change : changes) {
            // A change starts with one character, then the site's number up to a colon: "x815:12"
            // belongs to site 815. Each site adds its stamp once, so changes of sites 815, 815 and
            // 902 give stamp_0, stamp_1 and a RECC_stamp of 2.
            if (const int site = change.mid(1).section(u':', 0, 0).toInt(); !sites.contains(site)) {
                stamps.Add("stamp_" + QString::number(sites.size()), storedStamp(site, table.kind));
                sites += site;
            }
        }
        m_session.RemovePending(table.name);
        // One project has to stand for the whole request, in case the master password is asked
        // for; it is that of the first site. The list isn't empty, as the caller has checked.
        const Project project = core::SiteManager()->ById(LinkedProject(sites.first()));
        if (!project)
            throw Exception(tr("MASTER: ServerSite=%1 not found").arg(sites.first()));
        sendTrackingCommand(project, QString(table.name) + " /POST", TParams().Add("ids", zqUtils::CommaText(changes)).Add("RECC_stamp", sites.size()).AddLiteral(stamps));
    }

    void addScript(const QString &command)
    {
        on(command, [this, command](const TAnswer &answer) {
            // The suffix of the command tells StoreScripts() which of the two kinds it gets. The
            // advice to update the pages appears only if it returns true.
            if (tracking()->StoreScripts(answer, command.endsWith(u"_ext"))) {
                inform(tr("We have made improvements to our visitor tracking system and strongly recommend that you update the tracking code on your Web pages "
                          "to the latest version.\n\nGo to Project Manager, select this website and press Pomvia Settings. Then go to the Pages tab, select pages "
                          "that are shown as outdated and press Update. After your Web pages have been updated, upload them to your server or host."));
            }
            // Comes last, so scripts that couldn't be stored stay unconfirmed.
            m_session.Confirm(command, answer);
        });
        m_session.OnNotice(command, [this, command](const QString &ids) {
            if (ids.isEmpty())
                return;
            m_session.RemovePending(command);
            m_session.Send(command, TParams().Add("ids", ids).Add("FileVersion", zqUtils::FileVersionString()));
        });
    }

    TOnlineSession &m_session;
    // Holds answers between their handler and the ask() that waits for them, by command name.
    // Those that nobody waits for stay until the same command is asked or answered again.
    QHash<QString, TAnswer> m_answers;
    // The stamp of the latest site check, or "empty" as long as there has been none.
    QString m_checkStamp = "empty";
    QPointer<QDialog> m_wizard;
    bool m_settingUp = false;
};

} // namespace

void AddSiteServices(THostForm &form, TOnlineSession &session)
{
    // No pointer is kept, because the session becomes the parent and deletes the object.
    new TSiteServices(form, session);
}

} // namespace zqVaxoKrnl
