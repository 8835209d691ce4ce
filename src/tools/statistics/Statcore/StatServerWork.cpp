/*
 * Talks to the statistics service on a window's behalf: it fetches a report, fetches campaign data
 * or saves changed campaigns. Each request function fills a TExchange and calls Run(), which
 * repeats the command while the answer asks for a password, then logs the answer's messages and
 * returns it or throws. The request functions turn what is thrown after that into a result value
 * and, unless the user stopped it, a log entry. TRequestJob runs such a request on the job queue
 * and brings its end back to the main thread; the stop token is what links the two sides.
 */
#include "Statcore/StatServerWork.h"
#include "Sessionxml/Commands.h"
#include "Statcore/StatDataModule.h"
#include "core/Jobs.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include <QSet>

using namespace zqVaxoCtrls;
using jxReportOnline::PasswordKinds, Sessionxml::TAnswer;

namespace Statcore {
namespace {

// Thrown by Run() apart from other refusals, so that RequestReport() can hand the message to its
// caller; the campaign requests let LogFailure() log it.
struct Locked
{
    QString message;
};

// One command. Abort: it was stopped, or the user gave no password.
class TExchange
{
public:
    TExchange(const char *command, const TStatAccount &account, std::stop_token stop) : m_command(command), m_account(account), m_stop(stop)
    {
        Add("id_site", account.Site.ServerId);
    }

    void Add(const char *name, qint64 value) { Params.Add(name, value); }
    void Add(const char *name, const QString &value)
    {
        // Empty text leaves the parameter out altogether, as with a site that has no transaction
        // stamp. Numbers go even when they are 0.
        if (!value.isEmpty())
            Params.Add(name, value);
    }
    TStatDataModule &Data() { return m_data ? *m_data : m_data.emplace(); }

    TAnswer Run()
    {
        // The flag matters for the first round only. A further round follows a password question,
        // so it sends all that is known, including what was just entered.
        jxReportOnline::TPasswords passwords = m_account.SendPasswords->load() ? knownPasswords() : jxReportOnline::TPasswords();
        for (;; passwords = knownPasswords()) {
            std::optional<int> refusal;
            const TAnswer answer = send(passwords, refusal);
            // Reached only when the service has answered, be it with a refusal. If send() throws,
            // the flag stays set and the next request brings the stored passwords again.
            m_account.SendPasswords->store(false);
            checkStop();
            // Must come before the refusal is looked at: a refused command may carry the password
            // question, and is then repeated instead of failing.
            if (answerPasswordQuestion(answer))
                continue;
            logMessages(answer);
            if (refusal == ssLocked)
                throw Locked{answer.Value("SessionMessage")};
            // Code 26 reads "(Code=0x01A)". Both arguments go in with one call, so a "%2" within
            // the service's message stays as it is.
            if (refusal)
                throw Exception(QString("%1 (Code=0x0%2)").arg(answer.Value("SessionMessage"), QString::number(*refusal, 16).toUpper()));
            return answer;
        }
    }

    void checkStop() const
    {
        if (m_stop.stop_requested())
            throw Abort();
    }

    // Called in a handler: tells the exception, unless the user has brought it about.
    void LogFailure(const QString &format) const
    {
        // Rethrows the current exception to sort it by type. Outside a handler this would end the
        // program.
        try {
            throw;
        } catch (const Abort &) {
        } catch (const Locked &locked) {
            Log(format, locked.message);
        } catch (...) {
            // After a stop, other errors may be mere results of it, so they go untold.
            if (!m_stop.stop_requested())
                Log(format, platform::currentExceptionText());
        }
    }
    void Log(const QString &format, const QString &error) const
    {
        // The support link is filled in before the texts are joined; otherwise it would take the
        // %1 that belongs to the error in `format`.
        PostToLog(core::withLinks(format + u' ' + tr("Please try again later. If the error persists, please %1.").arg(SupportLink()), error, QString(Params)),
                  core::LogError, m_account.Site.ProjectId);
    }

    Sessionxml::TParams Params; // without passwords

private:
    TAnswer send(const jxReportOnline::TPasswords &passwords, std::optional<int> &refusal)
    {
        // Passwords go into a copy, since Params is written to the debug log and to failure
        // messages. A fresh copy for each round also keeps an earlier round's passwords from being
        // sent twice.
        Sessionxml::TParams all = Params;
        for (const QString &kind : PasswordKinds) {
            if (const QString password = passwords.value(kind); !password.isEmpty())
                all.Add(kind, jxReportOnline::ScrambledPassword(password));
        }
        for (const char *name : {"DBVersion", "DBRevision"})
            all.Add(name, Data().GetVar(name));
        checkStop();
        DebugLog(m_command + QString(Params));
        try {
            return Sessionxml::Ask(m_command + " /POST", all, {.stop = m_stop});
        } catch (const ESessionError &error) {
            // These three count as a stop, not as a failure, and so end without a log entry.
            if (const int status = error.number(); status == ssCanceled || status == ssRefused || status == ssAborted)
                throw Abort();
            // Only this kind of error brings the service's answer along. It is returned with its
            // code, so that Run() can still find a password question in it; other errors pass
            // through.
            const auto refused = dynamic_cast<const Sessionxml::ESessionportCommandAbort *>(&error);
            if (!refused)
                throw;
            refusal = error.number();
            return refused->answer();
        }
    }

    jxReportOnline::TPasswords knownPasswords() const
    {
        jxReportOnline::TPasswords passwords = jxReportOnline::TStatisticsStore().LoadPasswords(m_account.Site.ProjectId);
        // Entered passwords replace stored ones of the same kind, so one that the user didn't want
        // remembered still holds for the rest of this exchange.
        passwords.insert(m_entered);
        return passwords;
    }

    // False: there is none.
    bool answerPasswordQuestion(const TAnswer &answer)
    {
        QString kind, state;
        // The names must stand in the order of PasswordKinds, as the index pairs them. If several
        // are filled, the last one counts.
        for (int i = 0; const char *name : {"stat_pm", "stat_pg", "stat_pe"}) {
            if (const QString &each = PasswordKinds[i++]; !answer.Value(name).isEmpty())
                kind = each, state = answer.Value(name);
        }
        if (kind.isEmpty())
            return false;
        const bool wasWrong = state == u'2';
        if (!wasWrong && state != u'1')
            throw Exception(tr("Incorrect password type %1").arg(state));
        const QString known = knownPasswords().value(kind);
        // A known password is tried once per exchange without a dialog. If the service asks "1"
        // for the same kind again, or says "2", the user is asked; without m_askedFor the same
        // password would be sent in an endless loop.
        const bool isNewToIt = !m_askedFor.contains(kind);
        m_askedFor += kind;
        if (!wasWrong && !known.isEmpty() && isNewToIt)
            return true;

        const core::ISiteGeneric &project = *m_account.Site.Project;
        std::optional<jxReportOnline::TEnteredPassword> entered;
        // The stop is tested again on the main thread, because it may come while this thread waits
        // its turn. `entered` then stays empty, which ends in Abort.
        platform::callMainInTurn([&] {
            if (!m_stop.stop_requested())
                entered = jxReportOnline::AskPassword(project, kind, known);
        });
        if (!entered)
            throw Abort();
        m_entered[kind] = entered->Password;
        // A wrong password that isn't to be remembered is overwritten with an empty one, which
        // send() skips, so the stored one doesn't fail again next time.
        if (entered->Remember || wasWrong)
            jxReportOnline::TStatisticsStore().SavePassword(project, kind, entered->Remember ? entered->Password : QString());
        return true;
    }

    void logMessages(const TAnswer &answer) const
    {
        const std::pair<const char *, core::LogKind> kinds[] = {{"StatWarningMessage", core::LogWarning}, {"StatHintMessage", core::LogInformation},
            {"StatErrorMessage", core::LogError}, {"StatFatalErrorMessage", core::MessageWindow}};
        for (const auto &[name, kind] : kinds) {
            if (const QString text = answer.Value(name); !text.isEmpty())
                PostToLog(text, kind, m_account.Site.ProjectId);
        }
    }

    const QString m_command;
    // Only a reference: the account must outlive the exchange.
    const TStatAccount &m_account;
    const std::stop_token m_stop;
    std::optional<TStatDataModule> m_data;
    jxReportOnline::TPasswords m_entered;
    QSet<QString> m_askedFor; // kinds of passwords
};

void describe(TExchange &exchange, const TStatReport &asked, const TSiteSettings &site)
{
    const auto &[report, config] = asked;
    exchange.Add("date_day", config.Date.day());
    exchange.Add("date_month", config.Date.month());
    exchange.Add("date_year", config.Date.year());
    if (config.Extra.isEmpty())
        exchange.Add("report", report.Code);
    exchange.Add("period", jxReportOnline::PeriodNames[config.Period]);
    // Sends 1 for the first ratio and 0 for the second; with neither chosen the parameter is
    // missing.
    if (config.Ratio1 || config.Ratio2)
        exchange.Add("ratio", config.Ratio1);
    if (report.Tendency)
        exchange.Add("representation", "full_analysis");
    if (report.ByBatch)
        exchange.Add("batch", config.Batch);
    exchange.Params.AddLiteral(config.Extra);
    exchange.Add("page_trans", config.Transaction);
    exchange.Add("stamp_ptrans", site.TransactionStamp);
    // Relies on two names in this order: all sites, then the current one.
    const QStringList stored = TStatDataModule::DataIdNames(site);
    exchange.Add("stat_all_site_data_id", exchange.Data().ReadDataStore(stored[0]));
    exchange.Add("stat_current_site_data_id", exchange.Data().ReadDataStore(stored[1]));
    if (report.RefScheme)
        exchange.Add("ref_scheme", site.RefScheme);
}

Exception internalError(int number)
{
    return Exception(tr("Pomvia internal error #%1.").arg(number));
}

} // namespace

TReportResult RequestReport(const TStatAccount &account, const TStatReport &asked, std::stop_token stop)
{
    TExchange exchange("get_stat", account, stop);
    try {
        describe(exchange, asked, account.Site);
        const TAnswer lines = exchange.Run();
        if (!lines.Value("data_empty_reason").isEmpty()) {
            // A reason that isn't a number becomes -1, which lies below NoInformation (0) and is
            // refused as wrong data.
            const int reason = lines.Number("data_empty_reason").value_or(-1);
            if (reason < TReportResult::NoInformation || reason > TReportResult::InvalidSite)
                throw Exception(tr("Wrong data received. Reason unknown."));
            return {reason};
        }
        if (lines.Value("statistic_html_table_data").isEmpty())
            return {TReportResult::NoInformation};
        const TReportAnswer answer = CheckAnswer(lines, asked, account.Site);
        // The last chance to stop before the cache is written.
        exchange.checkStop();
        exchange.Data().SaveReportData(answer, asked, account.Site);
        return {TReportResult::Stored};
    } catch (const Abort &) {
        return {TReportResult::AbortedByUser};
    } catch (const Locked &locked) {
        return {TReportResult::AbortedByServer, locked.message};
    } catch (...) {
        exchange.LogFailure(tr("Error retrieving report: \"%1\" (%2)."));
        return {TReportResult::RequestError};
    }
}

std::optional<TCampaigns> RequestCampaigns(const TStatAccount &account, const TCampaigns &known, std::stop_token stop)
{
    TExchange exchange("get_campaign", account, stop);
    try {
        exchange.Add("base_id", known.BaseId);
        const TAnswer answer = exchange.Run();
        TCampaigns data{.BaseId = answer.Number("base_id").value_or(0), .Percent = answer.Number("percent").value_or(0), .RefScheme = known.RefScheme};
        if (!data.BaseId)
            throw internalError(20);
        // The same id means that nothing is newer, so the packets aren't read.
        if (data.BaseId == known.BaseId)
            return known;
        // Each packet has its own error number, which shows in the log which of them couldn't be
        // read. A bad one throws, so half-read data is never returned.
        const auto packet = [&](const char *name, int error) {
            const auto read = LoadDataPacket(answer.Value(name));
            return read ? *read : throw internalError(error);
        };
        const TDataPacket campaigns = packet("adv_campaigns", 21), types = packet("adv_categories", 22);
        data.Read(types, campaigns, packet("campaign_data", 23));
        return data;
    } catch (...) {
        exchange.LogFailure(tr("Error retrieving campaign data: \"%1\" (%2)."));
        return {};
    }
}

TCampaignsSaved SendCampaigns(const TStatAccount &account, const TCampaigns &loaded, const TCampaigns &edited, std::stop_token stop)
{
    const QString failure = tr("Error while configuring campaign settings: \"%1\" (%2).");
    TExchange exchange("set_campaign", account, stop);
    try {
        const TCampaignChanges changes = ChangesOf(loaded, edited);
        exchange.Add("base_id", loaded.BaseId);
        exchange.Add("percent", edited.Percent);
        exchange.Add("adv_categories", changes.Types);
        exchange.Add("adv_campaigns", changes.Campaigns);
        exchange.Add("campaign_data", changes.Budgets);
        const int baseId = exchange.Run().Number("base_id").value_or(0);
        // The changes were worked out against `loaded`, whose id went along. -1 means that
        // somebody else has saved since; -2 gives error 24, and 0 or a missing id gives error 20.
        if (baseId == -1) {
            exchange.Log(failure, tr("Data changed by another user."));
            return {.ChangedByOther = true};
        }
        if (baseId < 1)
            throw internalError(baseId == -2 ? 24 : 20);
        return {baseId};
    } catch (...) {
        exchange.LogFailure(failure);
        return {};
    }
}

void TRequestJob::Stop()
{
    // The source is swapped out before the stop is requested, so IsRunning() is false at once. It
    // doesn't wait for the job, and a second call has nothing left to stop.
    std::exchange(m_stop, std::stop_source(std::nostopstate)).request_stop();
}

void TRequestJob::start(std::function<void(std::stop_token)> request, std::function<void()> done)
{
    Stop();
    m_stop = {};
    // Runs on the main thread and looks at its own token before it touches `this`. That holds only
    // if Stop() and the destructor are called on the main thread too.
    const auto tell = [this, done, stop = m_stop.get_token()] {
        if (stop.stop_requested()) // also when this object is gone
            return;
        // Reset before `done`, which may start the next request; afterwards it would wipe out that
        // request's source.
        m_stop = std::stop_source(std::nostopstate);
        done();
    };
    const auto work = [request, tell, stop = m_stop.get_token()](zqBase::TBaseThread &) {
        request(stop);
        platform::postMain(tell);
    };
    // If the job can't be run, `done` still comes, and only after Start() has returned. It then
    // gets a default Result: RequestError for a report, none for campaigns.
    if (!core::runJob(core::JobGroup(this), work))
        platform::postMain(tell);
}

} // namespace Statcore
