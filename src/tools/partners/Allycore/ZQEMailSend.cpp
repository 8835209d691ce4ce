/*
 * Sends letters one after another, at no more than a set number per minute for each account. For
 * each letter Start() waits for the account's turn, opens an entry with BeginLetter(), has
 * deliver() send it, closes the entry where the outcome allows and reports the status. The turns
 * are shared by all senders in the process. Most failures concern one letter only; a refused
 * log-in or three unreached attempts in a row end the run with an exception.
 */
#include "Allycore/ZQEMailSend.h"
#include "Allycore/KernelMail.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "platform/objects/Text.h"
#include <QTemporaryDir>

using namespace std::chrono;

namespace Allycore {

// A provider counts what comes by an account, whichever project sends it.
static std::mutex s_guard;
static QHash<int, steady_clock::time_point> s_next; // letter, by account

// How long the letter has to wait; zero: it is to go now.
static milliseconds takeTurn(int account, int perMinute)
{
    if (perMinute <= 0)
        return 0ms;
    const std::lock_guard lock(s_guard);
    const auto now = steady_clock::now();
    auto &next = s_next[account];
    // Rounded up, as a rest of 0.4 ms would otherwise become zero and let the letter go early.
    const milliseconds wait = std::max(0ms, ceil<milliseconds>(next - now));
    // Only a letter that may go books the next turn: at 20 per minute it is 3 seconds later. One
    // that has to wait reserves nothing and must ask again.
    if (wait == 0ms)
        next = now + microseconds(1min) / perMinute;
    return wait;
}

void TZQEMailSend::Start(const TZQEMailSendConfig &config)
{
    constexpr int mostUnreached = 3; // in a row
    int unreached = 0;
    for (int i = 0; i < config.Letters.size(); ++i) {
        const TLetter &letter = config.Letters[i];
        milliseconds wait{};
        // Asks again after each sleep, since another sender may have taken the turn meanwhile.
        do {
            if (!m_sleep(wait))
                return;
            wait = takeTurn(letter.Account, config.PerMinute);
        } while (wait > 0ms);
        const std::optional<int> entry = BeginLetter(m_project, letter);
        if (!entry) {
            // The turn was booked but not used, so it is given back.
            if (const std::lock_guard lock(s_guard); config.PerMinute > 0)
                s_next.remove(letter.Account); // another may go at once
            OnProgress(i, lsWaiting, {});
            continue;
        }
        OnProgress(i, lsSending, {});
        QString error;
        TLetterStatus status = lsFailed;
        try {
            status = deliver(letter, config.Interactive, error);
            // Any return from deliver() ends the row, even with a failed letter; only exceptions
            // that it lets through are counted.
            unreached = 0;
        } catch (const jxEMail::EEMailSendException &failure) {
            if (dynamic_cast<const jxEMail::EEMailLoginRefused *>(&failure) || ++unreached == mostUnreached) {
                // Closed before the throw, which would skip the call below.
                EndLetter(*entry, false);
                OnProgress(i, lsFailed, {});
                throw;
            }
            error = failure.text();
        }
        // An unconfirmed letter keeps its entry as BeginLetter() made it, because it counts as
        // sent. A trial is closed in any case, and never as sent.
        if (status != lsUnconfirmed || letter.IsTrial)
            EndLetter(*entry, status == lsSent && !letter.IsTrial);
        OnProgress(i, status, error);
    }
}

TLetterStatus TZQEMailSend::deliver(const TLetter &letter, bool interactive, QString &error) const
{
    try {
        const auto manager = core::manager<jxEMail::IjxEMailManager>("jxEMail");
        // Caught below like other plain exceptions: each letter fails with this text, and the run
        // goes on.
        if (!manager)
            throw Exception(tr("The mail service is not installed."));
        const auto mail = manager->NewEMail();
        const QVariantMap params{{"account_id", letter.Account},    {"to", letter.Addresses},
                                 {"subject", letter.Text.Subject},  {"body", letter.Text.Body},
                                 {"Embedded", letter.IsHtml},       {"AutoAuthenticateUI", interactive}};
        for (const auto &[name, value] : params.asKeyValueRange())
            mail->GetParams()->SetValue("email::" + name, value);
        // Declared outside the block so that the attached file still exists during Send(); the
        // folder is deleted on return.
        std::optional<QTemporaryDir> folder; // nobody else may look in
        if (letter.IsHtml) {
            if (!folder.emplace().isValid())
                throw Exception(tr("Cannot make a temporary folder: %1").arg(folder->errorString()));
            mail->AddAttachment(SaveHtmlAsMht(letter.Text.Html(), letter.Text.Body, folder->path()));
        }
        mail->Send(m_stop);
        // Handlers are tried from the top. The particular mail errors become a status, other
        // EEMailSendExceptions go on to Start(), and any remaining Exception fails this letter
        // alone. A stop during sending leaves the letter waiting.
        return lsSent;
    } catch (const Abort &) {
        return lsWaiting;
    } catch (const jxEMail::EEMailUnconfirmed &failure) {
        error = tr("%1 The letter counts as sent.").arg(failure.text());
        return lsUnconfirmed;
    } catch (const jxEMail::EEMailPartlySent &failure) {
        error = failure.text();
        return lsUnconfirmed;
    } catch (const jxEMail::EEMailRefused &failure) {
        error = failure.text();
        return lsFailed;
    } catch (const jxEMail::EEMailSendException &) {
        throw;
    } catch (const Exception &failure) {
        error = failure.text();
        return lsFailed;
    }
}

} // namespace Allycore
