#include "zqVaxoKrnl/online/OnlineSession.h"
#include "Sessionxml/Commands.h"
#include "framework/contracts/HostMessages.h"
#include "framework/contracts/Hubcfg.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/OnlineService.h"
#include "zqBase/Ulogout.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/CRC32.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/uCompileTime.h"
#include "zqUtils/uTools.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/AccountDialogs.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/updates/Revisions.h"
#include "zqVaxoKrnl/updates/Updates.h"
#include "zqVaxoKrnl/window/Menus.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QMenu>
#include <QMessageBox>
#include <QScopeGuard>
#include <QScopedValueRollback>

namespace zqVaxoKrnl {

using namespace zqVaxoCtrls;
using namespace std::chrono_literals;
using platform::Registry;

static TOnlineSession *s_session;

TOnlineSession *OnlineSession()
{
    return s_session;
}

// The message log lies behind a modal dialog.
static void tellOverDialog(const QString &text)
{
    static QPointer<QMessageBox> box;
    static QElapsedTimer sinceLast; // an error that comes again and again leaves time to close the dialog
    QWidget *const dialog = QApplication::activeModalWidget();
    if (!dialog || box || (sinceLast.isValid() && !sinceLast.hasExpired(1000)))
        return;
    box = new QMessageBox(QMessageBox::Warning, "Sorvane", text, QMessageBox::Ok, dialog);
    box->setAttribute(Qt::WA_DeleteOnClose);
    zqStSkinCtrls::ignoreTyping(box);
    QObject::connect(box, &QDialog::finished, [] { sinceLast.start(); });
    box->open();
}

void AppException(const Exception &error)
{
    const auto *numbered = dynamic_cast<const ESessionError *>(&error);
    const bool isFault = !numbered && !dynamic_cast<const Abort *>(&error);
    if (isFault || platform::hasSwitch("logex"))
        zqBase::CreateReport(error.text());
    if (numbered)
        Sessionxml::LogSessionError("Main", -1, *numbered);
    if (!isFault)
        return;
    zqVaxoUtils::MessageToMeX("Main", -1, error.text(), core::MessageWindow);
    tellOverDialog(error.text());
}

namespace {

class Waiting
{
public:
    Waiting(const QString &text, TSessionport &service)
        : m_splash(text, tr("Cancel"), [&service] { service.Abort(); }, QApplication::activeWindow() ? QApplication::activeWindow() : HostForm())
    {
    }

private:
    zqDialogUtils::Splash m_splash;
    BusyCursor m_busy;
};

QString fileCrc(const char *file)
{
    return QString::asprintf("%08X", zqUtils::CalcCRC32ForFile(platform::programFile(file)));
}

void storeOwner(const TAnswer &answer)
{
    const auto unscrambled = [&](const char *name) {
        return QString::fromUtf8(zqUtils::XorDecode(zqBase::ServiceKey(zqBase::UserKey), answer.Value(name).toLatin1()));
    };
    if (const QString name = unscrambled("user"); !name.isEmpty()) {
        Registry::setValue(zqBase::RegUserKey(), "DefName", name);
        Registry::setValue(zqBase::RegUserKey(), "DefCompany", unscrambled("company"));
    }
    if (const QString zone = answer.Value("timezone"); !zone.isEmpty() && zone != ReadUser().Timezone)
        ChangeUser([&](Hubcfg::TUserInfo &user) { user.Timezone = zone; });
}

// Whether projects can be uploaded.
bool storeExportSettings(const QString &commaText)
{
    const TAnswer settings(zqUtils::SplitCommaText(commaText));
    if (!commaText.isEmpty()) {
        WriteProjectValue(0, "option://export.days", settings.Number("d").value_or(90));
        WriteProjectValue(0, "option://export.keywords", settings.Number("k").value_or(500));
        WriteProjectValue(0, "option://export.keywords.repeat", settings.Number("r").value_or(1));
        WriteProjectValue(0, "option://export.url", settings.Value("u"));
        WriteProjectValue(0, "option://export.compress", settings.Value("c"));
    }
    const bool offered = !settings.Value("u").isEmpty();
    WriteProjectValue(0, "ShowExportOnline", offered);
    return offered;
}

// For trying the service's side: with the switch `debug`, a file of the current folder may list the kinds.
bool isSwitchedOff(const QString &kind)
{
    QFile file("sessionport_supported.txt");
    return platform::hasSwitch("debug") && file.open(QIODevice::ReadOnly) && !file.readAll().simplified().split(' ').contains(kind.toUtf8());
}

} // namespace

TOnlineSession::TOnlineSession(THostForm &form) : m_form(form)
{
    m_service.All.OnSessionClosed = [this](const QString &command, bool unattended) { sessionClosed(command, unattended); };
    m_service.All.OnDataChanged = [this](const QString &text) { dataChanged(text); };
    m_service.All.OnCommandAborted = [this](const QString &command, const QStringList &answer) { commandAborted(command, answer); };
    m_service.OnWrongLogin = [this] { m_refusal = tr("The password is wrong."); };
    m_service.OnWrongUser = [this] { m_refusal = tr("No account has this e-mail address."); };
    m_service.OnException = AppException;
    m_service.Connect();
    OnAnswer("open", [this](const TAnswer &answer) { opened(answer); });
    OnAnswer("close", [this](const TAnswer &) { m_password.clear(); });
    m_lockTimer.setObjectName("TimerLock");
    m_lockTimer.setParent(this);
    m_lockTimer.setSingleShot(true);
    m_lockTimer.callOnTimeout([this] { m_service.Communicate("vs:unlock", "on timer"); });
    platform::handleMessages(&form, [](const platform::Message &message) -> std::optional<qintptr> {
        return message.id == WM_LOGON ? std::optional(s_session && s_session->OpenServiceSession()) : std::nullopt;
    });
    addCommands();
    s_session = this;
}

TOnlineSession::~TOnlineSession()
{
    s_session = nullptr;
}

void TOnlineSession::addCommands()
{
    m_form.AddCommand("acLogin", {.text = tr("&Log On"), .picture = "main/connected", .enabled = [this] { return !m_logged; }},
                      [this](const QString &) { OpenServiceSession(); });
    m_form.AddCommand("acLogoff", {.text = tr("Log &Off"), .picture = "main/disconnected", .enabled = [this] { return m_logged; }},
                      [this](const QString &) {
                          const Waiting waiting(tr("Disconnecting from the Datacenter... Please wait."), m_service);
                          m_service.CloseSession();
                          showConnectionState(false);
                      });
    m_form.AddCommand("miAutoLogon", {.text = tr("AutoLogon")}, [this](const QString &) {
        ChangeUser([this](Hubcfg::TUserInfo &user) {
            user.Autologon = !user.Autologon;
            user.Password = m_password;
        });
    })->setCheckable(true);
}

void TOnlineSession::ShowStatus(TTaskBar &taskBar)
{
    QMenu *menu = Menu("miConnectionMenu");
    connect(menu, &QMenu::aboutToShow, this, [this] { m_form.Command("miAutoLogon")->setChecked(ReadUser().Autologon); });
    // One click opens the menu, unless a second one follows.
    auto *click = new QAction(this);
    auto *single = new QTimer(this);
    m_indicator = taskBar.AddStatus({}, tr("Connection"), menu, click);
    m_indicator->setObjectName("miConnection");
    single->setSingleShot(true);
    single->callOnTimeout([this] { Q_EMIT m_indicator->customContextMenuRequested({}); });
    connect(click, &QAction::triggered, this, [this, single] {
        if (!single->isActive())
            return single->start(QApplication::doubleClickInterval());
        single->stop();
        m_form.RunCommand(m_logged ? "acLogoff" : "acLogin");
    });
    showConnectionState(m_logged);
}

void TOnlineSession::showConnectionState(bool logged)
{
    m_logged = logged;
    m_indicator->setIcon(zqStSkins::icon(logged ? "main/connected" : "main/disconnected"));
    m_indicator->setToolTip(logged ? tr("Connected to the Datacenter") : tr("Not connected to the Datacenter"));
    m_form.UpdateCommands();
}

bool TOnlineSession::OpenServiceSession(bool unattended)
{
    if (m_loggingOn)
        return false;
    const auto ended = qScopeGuard([this] { m_form.UpdateCommands(); });
    const QScopedValueRollback running(m_loggingOn, true);
    showConnectionState(false);
    m_refusal.clear();
    do {
        Hubcfg::TUserInfo user = ReadUser();
        if (!user.Autologon && user.Password.isEmpty())
            user.Password = m_password;
        if (user.Name.isEmpty() || user.Password.isEmpty()) {
            if (unattended || !AskLogOn(user, m_refusal))
                return false;
            ChangeUser([&](Hubcfg::TUserInfo &stored) { stored = user; });
        }
        m_password = user.Password;
        m_refusal.clear();
        sendOpen(user.Name, user.Password, unattended);
        if (!m_refusal.isEmpty()) { // else it would be sent again and again, and never asked for
            m_password.clear();
            ChangeUser([](Hubcfg::TUserInfo &stored) { stored.Password.clear(); });
        }
    } while (!m_refusal.isEmpty());
    return m_logged;
}

void TOnlineSession::sendOpen(const QString &user, const QString &password, bool unattended)
{
    const Waiting waiting(tr("Connecting to the Datacenter... Please wait."), m_service);
    const Revisions revisions = ReadRevisions();
    const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
    const auto profile = settings->ReadPomviaProfile(settings->LastProfile());
    TParams data;
    data.Add("user", user)
        .Add("password", QString::fromLatin1(zqUtils::XorEncode(zqBase::ServiceKey(zqBase::PasswordKey), password.toUtf8())))
        .Add("FileVersion", zqUtils::FileVersionString())
        .Add("revision", revisions.program).Add("revision_crc", fileCrc("updates/update.lst")).Add("old_rev", revisions.history)
        .Add("dbrevision", revisions.database).Add("dbrevision_crc", fileCrc("updates/DB/dbupdate.lst"));
    if (Registry::value(zqBase::RegUserKey(), "DefName").toString().isEmpty())
        data.Add("name", 1);
    data.Add("update", -profile.Autoupdate_soft).Add("kb_update", -profile.Autoupdate_db);
    try {
        m_service.Communicate(unattended ? "open /UNATTENDED" : "open", data);
    } catch (const ESessionError &error) {
        if (error.number() == ssRejected) {
            m_password.clear();
            ChangeUser([](Hubcfg::TUserInfo &stored) { stored = {.Name = {}, .Password = {}, .Timezone = stored.Timezone}; });
        }
        throw;
    }
}

void TOnlineSession::opened(const TAnswer &answer)
{
    showConnectionState(true);
    platform::remember(zqBase::RegCoreKey(), "NextUpdateCheck", QDate::currentDate().addDays(1).toString("yyyyMMdd"));
    platform::attempt([&] { storeOwner(answer); });
    const bool uploads = storeExportSettings(answer.Value("jx"));
    if (QAction *upload = m_form.Command("acOnlineExport"))
        upload->setVisible(uploads);
    for (const auto &handler : std::as_const(m_logOnHandlers))
        handler(answer);
}

void TOnlineSession::CloseAtEnd()
{
    m_service.Abort();
    if (!m_logged)
        return;
    QTimer patience;
    patience.callOnTimeout([this] { m_service.Abort(); });
    patience.start(3s);
    try {
        m_service.CloseSession();
    } catch (const Exception &) { // the service ends the session by itself
    }
    m_logged = false;
}

void TOnlineSession::ForgetPassword()
{
    m_password.clear();
    ChangeUser([](Hubcfg::TUserInfo &user) {
        user.Password.clear();
        user.Autologon = false;
    });
}

void TOnlineSession::sessionClosed(const QString &command, bool unattended)
{
    showConnectionState(false);
    if (m_service.IsLocked()) { // nobody can log on; for how long, the refusal of any command tells
        try {
            Sessionxml::Ask("nop /NOSES");
        } catch (const Sessionxml::ESessionportCommandAbort &refused) {
            armLockTimer(refused.answer());
        }
    } else if (command == u"open") {
        if (!unattended)
            zqVaxoUtils::ShowMessageAsync(tr("Connection to the Datacenter cannot be established"), tr("Error"), core::LogError);
    } else if (command != u"close" && !m_form.IsClosing() && !IsCriticalUpdatePending()) {
        OpenServiceSession(unattended);
    }
}

void TOnlineSession::armLockTimer(const TAnswer &answer)
{
    const std::chrono::minutes sleep(answer.Number("SessionSleep").value_or(0));
    if (!m_lockTimer.isActive() && sleep > 0min)
        m_lockTimer.start(std::min<std::chrono::minutes>(sleep, 24h * 20)); // a timer's longest
}

void TOnlineSession::commandAborted(const QString &command, const TAnswer &answer)
{
    const int status = answer.Number("SessionStatus").value_or(ssRefused);
    if (command == u"close" || status == ssWrongUser || status == ssWrongLogin || status == ssSessionClosed)
        return;
    if (status != ssLocked)
        return AppException(Sessionxml::ESessionportCommandAbort(answer));
    armLockTimer(answer);
    zqVaxoUtils::MessageToMeX("Main", -1, tr("This operation is not possible at the moment: \r\n%1").arg(answer.Value("SessionMessage")),
                              core::LogWarning);
}

void TOnlineSession::Send(const QString &command, const QString &data)
{
    const BusyCursor busy;
    m_service.Communicate(command, data);
}

void TOnlineSession::SendAndWait(const QString &command, const QString &data, const QString &waitText)
{
    // First, so that its dialog doesn't stand under a busy cursor.
    if (!m_service.IsLogged() && !m_service.IsLocked() && !command.contains("/NOSES") && !OpenServiceSession())
        return;
    const Waiting waiting(waitText.isEmpty() ? tr("Communicating with the Datacenter... Please wait.") : waitText, m_service);
    m_service.Communicate(command, data);
}

void TOnlineSession::OnAnswer(const QString &command, std::function<void(const TAnswer &)> handler)
{
    m_service.Command(command).OnCommandComplete = [handler](const QString &, const QStringList &answer) { handler(answer); };
}

void TOnlineSession::dataChanged(const QString &text)
{
    static const QStringList order{"sites", "pgroups", "ptrans", "pages", "news", "get_script", "get_script_ext", "get_countries",
                                   "mntControl", "clients", "dump_journal"};
    // One that comes with the log-off would log on again. It stays unconfirmed, for the next session.
    if (!m_service.IsLogged())
        return;
    // Each confirmation may bring the next notice. A service that never ends with them is heard again with the next command.
    if (m_noticeDepth > 2 * order.size())
        return;
    const QScopedValueRollback deeper(m_noticeDepth, m_noticeDepth + 1);
    QStringList unsupported;
    QHash<QString, QString> notices;
    for (const QString &item : zqUtils::SplitCommaText(text)) {
        const QString kind = item.section(u'=', 0, 0);
        if (!m_noticeHandlers.contains(kind) || isSwitchedOff(kind)) {
            unsupported += kind;
            continue;
        }
        notices.insert(kind, notices.value(kind, item.section(u'=', 1)));
        if (!m_pendingChanges.contains(item))
            m_pendingChanges.insert(std::lower_bound(m_pendingChanges.cbegin(), m_pendingChanges.cend(), item), item);
    }
    if (!unsupported.isEmpty())
        Send("unsupp", TParams().Add("data", unsupported.join(u',')));
    const auto first = std::find_if(order.begin(), order.end(), [&](const QString &kind) { return notices.contains(kind); });
    if (first != order.end())
        m_noticeHandlers[*first](notices[*first]);
}

void TOnlineSession::RemovePending(const QString &kind)
{
    const auto first = std::find_if(m_pendingChanges.cbegin(), m_pendingChanges.cend(), [&](const QString &item) { return item.section(u'=', 0, 0) == kind; });
    if (first != m_pendingChanges.cend())
        m_pendingChanges.erase(first);
}

void TOnlineSession::Confirm(const QString &kind, const TAnswer &answer)
{
    Send("confirm", TParams().Add("data", kind).Add("ids", answer.Value("IDsConfirm")).Add("qq", PendingCount()));
}

void TOnlineSession::Confirm(const QString &kind, const QString &ids, const QString &table, std::optional<qsizetype> toFetch)
{
    const auto [date, time] = HistoryTimeStamp(table);
    TParams data;
    data.Add("data", kind).Add("ids", ids).Add("crc", QString::asprintf("%08llX:%08llX", date, time));
    if (toFetch)
        data.Add("q", *toFetch);
    Send("confirm", data.Add("qq", PendingCount()));
}

TNoticeIds::TNoticeIds(const QString &ids)
{
    for (const QString &id : zqUtils::SplitCommaText(ids)) {
        if (!id.isEmpty())
            (id.startsWith(u'd', Qt::CaseInsensitive) ? deletions : changes) += id;
    }
}

std::pair<qint64, qint64> HistoryTimeStamp(const QString &table)
{
    const QDateTime changed = GetHistoryDate(table);
    if (!changed.isValid())
        return {};
    return {QDate(1, 1, 1).daysTo(changed.date()) + 1, changed.time().msecsSinceStartOfDay()};
}

} // namespace zqVaxoKrnl
