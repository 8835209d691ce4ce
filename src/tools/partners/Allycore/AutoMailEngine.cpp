/*
 * Runs the project's correspondence in the background: a whole cycle of address search and
 * mailing, a single letter, or the search for one site's addresses. In the cycle the search comes
 * first, because the addresses that it stores are there when the letters are put together. Both
 * halves work alike: a run returns the sites that failed, and after a second's pause those alone
 * are tried again. Errors and signals are handed over through Post(), while the counters are
 * atomic and can be read during the run.
 */
#include "Allycore/AutoMailEngine.h"
#include "Allycore/Database.h"
#include "Allycore/PartnerToolsUnit.h"

using namespace std::chrono_literals;
using namespace ZQEMailFindC;

namespace Allycore {

void TAutoMailEngine::ShowError()
{
    TPartnerShowMailErrorForm(m_errorsForm).ShowModal();
}

void TAutoMailEngine::Execute()
{
    try {
        // Reading and raising the counter inside one Write() keeps another writer from getting in
        // between.
        Write([] { SetParameter("BulkSendingCount", QString::number(GetParameter("BulkSendingCount").toInt() + 1)); });
        findAddresses();
        if (Proceed())
            sendLetters();
    } catch (const Exception &error) {
        // An exception belongs to no single site, so it is kept under a common name, with -1 as
        // its code, and then passed on.
        keep(m_errorsForm.Send, {tr("All sites"), {-1, error.text()}});
        throw;
    }
    Progress(100);
}

// A site has one entry at most: the error of the second try replaces that of the first. The error
// is captured by value, as the caller's is gone when the posted call runs.
void TAutoMailEngine::keep(QList<TSiteError> &errors, const TSiteError &error)
{
    Post([&errors, error] {
        errors.removeIf([&](const TSiteError &earlier) { return earlier.Site == error.Site; });
        errors += error;
    });
}

void TAutoMailEngine::findAddresses()
{
    const TEmailOptions options = GetEmailOptions(m_project);
    TZQEMailFindConfig config = options.Finder(GetDomainWithoutEmail(m_project));
    // Only a run with agreed sites has a user at hand who could answer a log-in.
    config.AuthenticationUI = m_agreed.has_value();
    if (config.Sites.isEmpty())
        return;
    config.SelectedSites = find(config, options);
    // The second run is limited to the sites that failed in the first.
    if (!config.SelectedSites.isEmpty() && Sleep(1s))
        find(config, options);
}

QStringList TAutoMailEngine::find(const TZQEMailFindConfig &config, const TEmailOptions &options)
{
    using enum TZQEMailFindSiteStatus;
    QStringList failed;
    TZQEMailFindCmp finder;
    finder.OnTimeProgressEvent = [this](const TZQEMailFindProgressRecord &progress) {
        // The search takes the range from 25 to 50 percent: at 60 it shows 25 + 60 / 4 = 40. The
        // time is rounded up, so 1.2 seconds are told as 2.
        Progress(25 + qRound(progress.Percent) / 4, progress.StatusText, std::chrono::ceil<std::chrono::seconds>(progress.RemainingTime));
    };
    finder.OnProgressEvent = [&](int index, const TZQEMailFindProgressRecord &progress) {
        const QString domain = progress.SiteUrls[index];
        TZQEMailFindSiteRecord site = progress.SiteData[index];
        // Predefined addresses step in only for a failure without an error code. The site then
        // counts as found and isn't tried again; if the exclusions leave no address, it stays
        // failed.
        if (site.Status == Failed && !site.Error.Code && options.UsePredefined)
            site.EMails = WithoutExcluded(MakeEmailList(options.PredefinedEmails, domain));
        if (!site.EMails.isEmpty()) {
            site.Status = Found;
            AddEmailsForSite(domain, site.EMails);
        } else if (site.Status == Failed) {
            failed += domain;
            keep(m_errorsForm.Find, {domain, site.Error});
            Message(domain + ", Message: " + tr("Can't get email") + ". " + site.Error.ErrorMessage);
        }
        Post([=, this] { Q_EMIT OnSiteAddresses(domain, site.Status, site.EMails); });
        std::ignore = Proceed(); // while this waits, no further site begins
    };
    finder.Run(config, StopToken());
    return failed;
}

void TAutoMailEngine::sendLetters()
{
    TZQEMailSend sender(m_project, StopToken(), [this](auto time) { return Sleep(time); });
    TZQEMailSendConfig config{.Interactive = m_agreed.has_value()};
    // The outcome is taken from this first call alone; the one before the second try doesn't
    // change it.
    m_outcome = ConfigureSendEmailConfig(m_project, config);
    if (m_agreed) // the search for addresses takes its time, and the user goes on moving sites
        config.Letters.removeIf([&](const TLetter &letter) { return !m_agreed->contains(letter.Domain); });
    const QList<int> failed = send(sender, config, 50);
    // Set before the pause, so that the number stands if the second try doesn't take place.
    m_failed = int(failed.size());
    if (failed.isEmpty() || !Sleep(1s))
        return;
    // The letters are put together anew for the second try, then cut down to the sites that
    // failed.
    ConfigureSendEmailConfig(m_project, config);
    config.Letters.removeIf([&](const TLetter &letter) { return !failed.contains(letter.SiteId); }); // past midnight others may be due again
    m_failed = int(send(sender, config, 75).size());
}

// Gives the site ids of the failed letters. `percentBefore` is where its quarter of the progress
// begins: 50 for the first try, 75 for the second.
QList<int> TAutoMailEngine::send(TZQEMailSend &sender, const TZQEMailSendConfig &config, int percentBefore)
{
    QList<int> failed;
    sender.OnProgress = [&](int index, TLetterStatus status, const QString &error) {
        const TLetter &letter = config.Letters[index];
        m_sent += status == lsSent || status == lsUnconfirmed; // as its message says
        if (status == lsFailed)
            failed += letter.SiteId;
        // A letter that didn't fail can bring an error text, too; its message then goes without
        // "Can't send email".
        if (!error.isEmpty()) {
            keep(m_errorsForm.Send, {letter.Domain, {-1, error, tr("To: %1\nTemplate: %2").arg(letter.Addresses, letter.TemplateName)}});
            Message(letter.Addresses + ", Message: " + (status == lsFailed ? tr("Can't send email") + ". " : QString()) + error);
        }
        Post([this, domain = letter.Domain, status] { Q_EMIT OnSiteLetter(domain, status); });
        // A letter counts as done once its status is no longer lsSending. For the second of 4
        // letters, after 50 percent, that gives 50 + 1 * 25 / 4 = 56 while it is sent and 50 + 2 *
        // 25 / 4 = 62 afterwards.
        const int all = int(config.Letters.size()), done = index + (status != lsSending);
        const QString text = status == lsSending ? tr("Sending letter %1 of %2...") : tr("%1 of %2 letters are done. Waiting for the next one's turn...");
        // With 6 letters left at 4 a minute, 90 seconds remain. A rate of 0 gives no time and
        // avoids the division.
        Progress(percentBefore + done * 25 / all, text.arg(index + 1).arg(all), config.PerMinute ? 60s * (all - done) / config.PerMinute : 0s);
    };
    sender.Start(config);
    return failed;
}

// Sends once, without a second try. The status is the last one reported, and stays lsWaiting if
// none was.
void TLetterSender::Execute()
{
    TZQEMailSend sender(m_project, StopToken(), [this](auto time) { return Sleep(time); });
    sender.OnProgress = [this](int, TLetterStatus status, const QString &error) {
        m_status = status;
        if (!error.isEmpty())
            Message(error);
    };
    sender.Start({.Letters = {m_letter}, .Interactive = true});
}

void TAddressSearch::Execute()
{
    TZQEMailFindConfig config = GetEmailOptions(m_project).Finder({m_domain});
    config.AuthenticationUI = true;
    // One domain was asked for, so its record is the first.
    m_result = TZQEMailFindCmp().Run(config, StopToken()).SiteData.first();
    if (m_result.Status == TZQEMailFindSiteStatus::Found)
        AddEmailsForSite(m_domain, m_result.EMails);
    else if (m_result.Status == TZQEMailFindSiteStatus::Failed)
        Message(m_result.Error.ErrorMessage);
}

void TAddressSearch::ShowError()
{
    // A failed search has details of its own to show; other errors, such as an exception, are left
    // to the base class.
    if (m_result.Status == TZQEMailFindSiteStatus::Failed)
        ShowFindEmailErrorsDetail({{m_domain, m_result.Error}}, PluginName);
    else
        TPartnerWorker::ShowError();
}

} // namespace Allycore

#include "moc_AutoMailEngine.cpp"
