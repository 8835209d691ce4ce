#include "jxReport/Message.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "jxRenderer/Routines.h"
#include "jxReport/Processor.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "jxReport/Publish.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QDateTime>
#include <QRegularExpression>
#include <condition_variable>
#include <map>
#include <set>

using Letter = jxReport::IjxReport::Letter;

namespace jxReport {
namespace {

QString param(const Ref<IjxReport> &report, const char *name)
{
    return report->GetData()->Params()->GetValue(name).toString();
}

// Scheduled reports of one account go out one after the other, also while the first of them waits for an hour.
class Turn
{
public:
    explicit Turn(const Letter &letter) : m_account(letter.account)
    {
        if (!letter.onWait)
            return;
        std::unique_lock lock(s_guard);
        if (s_taken.contains(m_account))
            letter.onWait();
        s_changed.wait(lock, letter.stop, [this] { return !s_taken.contains(m_account); });
        m_isOurs = s_taken.insert(m_account).second;
    }
    ~Turn()
    {
        const std::lock_guard lock(s_guard);
        if (m_isOurs)
            s_taken.erase(m_account);
        s_changed.notify_all();
    }

private:
    static inline std::mutex s_guard;
    static inline std::condition_variable_any s_changed;
    static inline std::set<int> s_taken; // accounts
    const int m_account;
    bool m_isOurs = false;
};

// Whether the account's long pause was in vain, now or in the last hour: by the wall clock, since timers rest while the computer sleeps.
bool isInVain(int account, bool isNow)
{
    static std::mutex guard;
    static std::map<int, qint64> last;
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    const std::lock_guard lock(guard);
    if (isNow)
        last[account] = now;
    return std::abs(now - last[account]) < 3600;
}

class TjxReportMessage : public Publishable<Object<IjxReportMessage>>
{
public:
    void Add(const Ref<IjxReport> &report) override { m_reports << report; }
    void Send(const Letter &letter) override;
    QString Publish(bool ask, std::stop_token stop) override
    {
        QString receivers; // of the last one
        for (const auto &report : std::as_const(m_reports))
            receivers = query<clients::IPublishableReport>(report)->Publish(ask, stop);
        return receivers;
    }

private:
    using Results = QList<Ref<IrenderedReportFiles>>; // their files go with them
    Results renderAll(const Guid &format) const;
    void sendOne(const Letter &letter, const Results &attached, bool embedded);
    bool hasWaited(const jxEMail::EEMailSendException &failure, const Letter &letter);
    void setParams(core::InamedValues &params, const Letter &letter) const;
    QString group() const { return QStringLiteral("RememberLastSubject") + m_plugin; }

    QList<Ref<IjxReport>> m_reports;
    QString m_plugin;
    int m_project = -1;
    QList<std::chrono::seconds> m_pauses{std::chrono::seconds(1), std::chrono::seconds(330)}; // for all its mails
};

QStringList fileNames(const QList<Ref<IrenderedReportFiles>> &results)
{
    QStringList names;
    for (const auto &files : results)
        names << files->GetFiles();
    return names;
}

void TjxReportMessage::Send(const Letter &letter)
{
    if (m_reports.isEmpty())
        throw Exception(tr("There is no report to send."));
    m_plugin.clear();
    for (const auto &report : std::as_const(m_reports)) {
        query<IreportProcessorHolder>(report)->GetProcessor(); // completes the parameters
        if (!m_plugin.isEmpty())
            continue;
        m_plugin = param(report, "report::plugin");
        m_project = param(report, "project::localid").toInt();
    }
    // A letter without a subject is called after the report that it holds, or after the first of them. A scheduled one also after the site, as agencies
    // keep copies of all; for others, what was typed last time is remembered by the report's name.
    static const QRegularExpression ends(QStringLiteral("^\\w+://|/$"));
    const auto site = letter.interactive ? nullptr : core::SiteManager()->ById(m_project);
    const QString siteName = site ? QStringLiteral(" - ") + platform::readableUrl(site->GetUrl()).remove(ends) : QString();
    const auto about = [&](const auto &report) {
        Letter named = letter;
        if (named.subject.isEmpty())
            named.subject = TitleOf(report) + siteName;
        return named;
    };
    const bool embedded = letter.format == IreportRendererMSG::iid;
    const Results results = embedded || !letter.interactive ? renderAll(letter.format) : Results();
    const Turn turn(letter);
    if (embedded) {
        auto rendered = m_reports;
        rendered.removeIf([&](const auto &report) { return !query<IreportRendererFile>(report->GetRenderer(letter.format)); });
        QStringList failures;
        bool some = false;
        for (const auto &files : results) {
            const auto report = rendered.takeFirst();
            try {
                sendOne(about(report), {files}, true);
                some = true;
            } catch (const jxEMail::EEMailSendException &error) {
                failures << param(report, "report::fullname") + QStringLiteral(": ") + error.text();
                const bool isPartly = dynamic_cast<const jxEMail::EEMailPartlySent *>(&error);
                some |= isPartly;
                if (dynamic_cast<const jxEMail::EEMailRefused *>(&error) || (isPartly && !dynamic_cast<const jxEMail::EEMailUnconfirmed *>(&error)))
                    continue;
                QStringList others; // a server that doesn't answer would take its time for each
                for (const auto &other : std::as_const(rendered))
                    others << param(other, "report::fullname");
                if (!others.isEmpty())
                    failures << tr("Not sent either: %1").arg(others.join(QStringLiteral(", ")));
                break;
            }
        }
        if (!failures.isEmpty() && some)
            throw jxEMail::EEMailPartlySent(failures.join(u'\n'));
        if (!failures.isEmpty())
            throw jxEMail::EEMailSendException(failures.join(u'\n'));
    } else {
        Letter whole = about(m_reports.first());
        if (QStringList names; whole.body.isEmpty() && !letter.interactive) { // a letter of nothing but files looks like spam
            for (const auto &report : std::as_const(m_reports))
                names << TitleOf(report);
            whole.body = names.join(u'\n');
        }
        sendOne(whole, results, false);
    }
}

TjxReportMessage::Results TjxReportMessage::renderAll(const Guid &format) const
{
    Results results;
    QStringList names;
    for (const auto &report : m_reports) {
        const auto renderer = query<IreportRendererFile>(report->GetRenderer(format));
        if (!renderer)
            continue;
        const auto kind = query<IreportRendererFileExt>(renderer);
        const QString title = jxRenderer::FileNameFor(TitleOf(report));
        const QString end = QStringLiteral("_%1%2").arg(m_project).arg(kind ? kind->GetExtension() : QStringLiteral(".mht"));
        QString name = title + end;
        for (int i = 1; names.contains(name); ++i)
            name = title + QStringLiteral("_%1").arg(i) + end;
        names << name;
        results << jxRenderer::RenderTemporary(*renderer, name);
    }
    return results;
}

void TjxReportMessage::sendOne(const Letter &letter, const Results &attached, bool embedded)
{
    const auto manager = core::manager<jxEMail::IjxEMailManager>("jxEMail");
    const auto mail = manager ? manager->NewEMail() : nullptr;
    if (!mail)
        throw Exception(tr("Unable to create an email."));
    const auto params = mail->GetParams();
    setParams(*params, letter);
    params->SetValue("email::Embedded", embedded);
    if (embedded)
        for (const QString &name : fileNames(attached))
            mail->AddAttachment(name);
    Results chosen = attached;
    const auto render = [&](const Guid &format) {
        platform::callMain([&] { chosen = renderAll(format); }); // a report's scripts belong to the thread that prepared it
        return fileNames(chosen);
    };
    if (letter.interactive && !mail->ShowDialog(render))
        return;
    std::optional<zqDialogUtils::MailSplash> splash;
    if (letter.interactive && !params->GetValue("email::SendViaMapi").toBool())
        splash.emplace(QApplication::activeWindow());
    if (!embedded)
        for (const QString &name : fileNames(chosen))
            mail->AddAttachment(name);
    const QString subject = params->GetValue("email::subject").toString();
    if (zqVaxoUtils::TZQStorage storage; letter.interactive && m_project > 0 && storage.ReadVariant(m_project, group(), letter.subject).toString() != subject)
        storage.WriteVariant(m_project, group(), letter.subject, subject);
    for (;;) {
        try {
            if (!mail->Send(splash ? splash->stopToken() : letter.stop))
                throw Exception(tr("Error transferring email"));
            return;
        } catch (const Abort &) {
            if (letter.interactive)
                throw;
            throw jxEMail::EEMailSendException(tr("Sending was stopped."));
        } catch (const jxEMail::EEMailSendException &failure) {
            if (!hasWaited(failure, letter))
                throw;
        }
    }
}

// A number from 400 means "later": the server is busy, has taken enough mails for this minute, or lets a new sender wait for five; a full mailbox
// (4.2.2) stays full. And a computer that has just woken has no connection yet. Many providers take so many mails an hour, and an agency's reports go
// out at the same time. Once the long pause was in vain, the account's next reports do without it for an hour: forty would take as many pauses.
bool TjxReportMessage::hasWaited(const jxEMail::EEMailSendException &failure, const Letter &letter)
{
    static const QRegularExpression later(QStringLiteral(": 4\\d\\d\\b(?![ -]4\\.2\\.2\\b)")),
                                    hour(QStringLiteral("\\bhour(ly)?\\b"), QRegularExpression::CaseInsensitiveOption);
    const bool isRefused = dynamic_cast<const jxEMail::EEMailLoginRefused *>(&failure), isHourly = isRefused && failure.text().contains(hour);
    const bool mayWorkLater = isHourly || dynamic_cast<const jxEMail::EEMailUnreached *>(&failure) || (!isRefused && failure.text().contains(later));
    if (letter.interactive || !mayWorkLater || dynamic_cast<const jxEMail::EEMailPartlySent *>(&failure))
        return false;
    if (isInVain(letter.account, m_pauses.isEmpty()) && m_pauses.size() < 2)
        return false;
    std::chrono::seconds pause = m_pauses.takeFirst();
    if (m_pauses.isEmpty() && letter.onWait)
        letter.onWait();
    if (isHourly && m_pauses.isEmpty()) {
        pause = std::chrono::minutes(61);
        const QString time = QDateTime::currentDateTime().addSecs(pause.count()).toString(QStringLiteral("HH:mm"));
        zqVaxoUtils::MessageToMeX("MailTo", m_project, tr("Scheduled reports wait until %1, since the mail server takes no more mails now. %2").arg(time, failure.text()),
                                  core::LogWarning);
    }
    std::mutex guard;
    std::unique_lock lock(guard);
    std::condition_variable_any().wait_for(lock, letter.stop, pause, [] { return false; });
    return true;
}

void TjxReportMessage::setParams(core::InamedValues &params, const Letter &letter) const
{
    // What somebody typed into the dialog is offered there again. A scheduled letter goes on with its own subject: "Rankings, May" isn't for June.
    const auto rememberedFor = [&](const QString &subject) {
        const bool remembers = letter.interactive && m_project > 0;
        return remembers ? zqVaxoUtils::TZQStorage().ReadVariant(m_project, group(), subject).toString() : QString();
    };
    QString remembered = rememberedFor(letter.subject);
    const QString title = param(m_reports[0], "report::fullname"); // by which rankings and links were mailed at first, whatever the client's language
    if (remembered.isEmpty() && rememberedFor(title) != title)
        remembered = rememberedFor(title);
    const std::pair<const char *, QVariant> values[] = {
        {"to", letter.to}, {"cc", letter.cc}, {"bcc", letter.bcc}, {"account_id", letter.account},
        {"subject", remembered.isEmpty() ? letter.subject : remembered}, {"body", letter.body},
        {"AutoAuthenticateUI", letter.interactive}, {"callerplugin", m_plugin}, {"projectid", m_project}};
    for (const auto &[name, value] : values)
        params.SetValue(QStringLiteral("email::") + QLatin1StringView(name), value);
    const auto processor = query<IreportProcessorHolder>(m_reports[0])->GetProcessor();
    if (!processor || !processor->CheckRender("excel"))
        params.SetValue("email::JXReport", false);
}

void logFailure(const char *kind, const Exception &error)
{
    zqVaxoUtils::MessageToMeX("MailTo", -1, core::withLinks(tr("%1: %2<br>Please check your e-mail settings by <a href=\"settings://General/mail transfer\">"
                                             "clicking here</a>."), tr(kind), error.text()), core::LogError | core::GoesWhenClicked);
}

} // namespace

Ref<IjxReportMessage> NewReportMessage()
{
    return std::make_shared<TjxReportMessage>();
}

QString TitleOf(const Ref<IjxReport> &report)
{
    const QString title = param(report, "report::fullname");
    const auto processor = query<IreportProcessorHolder>(report)->GetProcessor();
    return processor ? processor->Translate(title) : title;
}

void MailReport(const Ref<IjxReport> &report, const Letter &letter)
{
    const auto message = NewReportMessage();
    message->Add(report);
    if (!letter.interactive)
        return message->Send(letter);
    try {
        message->Send(letter);
    } catch (const jxEMail::EEMailAccountException &error) {
        logFailure("EMail Accounts error", error);
    } catch (const jxEMail::EEMailMapiException &error) {
        zqVaxoUtils::MessageToMeX("MailTo", -1, error.text(), core::LogError);
    } catch (const jxEMail::EEMailSendException &error) {
        logFailure("EMail send error", error);
    } catch (const jxEMail::EEMailException &error) {
        logFailure("EMail error", error);
    }
}

} // namespace jxReport
