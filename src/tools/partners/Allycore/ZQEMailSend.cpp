#include "Allycore/ZQEMailSend.h"
#include "Allycore/KernelMail.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "platform/objects/Text.h"
#include <QTemporaryDir>

using namespace std::chrono;

namespace Allycore {

void TZQEMailSend::Start(const TZQEMailSendConfig &config)
{
    constexpr int mostUnreached = 3; // in a row
    int unreached = 0;
    for (int i = 0; i < config.Letters.size(); ++i) {
        if (!m_sleep(std::max(0ms, ceil<milliseconds>(m_next - steady_clock::now()))))
            return;
        const TLetter &letter = config.Letters[i];
        const std::optional<int> entry = BeginLetter(m_project, letter);
        if (!entry) {
            OnProgress(i, lsWaiting, {});
            continue;
        }
        OnProgress(i, lsSending, {});
        if (config.PerMinute > 0)
            m_next = steady_clock::now() + microseconds(1min) / config.PerMinute;
        QString error;
        TLetterStatus status = lsFailed;
        try {
            status = deliver(letter, config.Interactive, error);
            unreached = 0;
        } catch (const jxEMail::EEMailSendException &failure) {
            if (dynamic_cast<const jxEMail::EEMailLoginRefused *>(&failure) || ++unreached == mostUnreached) {
                EndLetter(*entry, false);
                OnProgress(i, lsFailed, {});
                throw;
            }
            error = failure.text();
        }
        if (status != lsUnconfirmed || letter.IsTrial)
            EndLetter(*entry, status == lsSent && !letter.IsTrial);
        OnProgress(i, status, error);
    }
}

TLetterStatus TZQEMailSend::deliver(const TLetter &letter, bool interactive, QString &error) const
{
    try {
        const auto manager = core::manager<jxEMail::IjxEMailManager>("jxEMail");
        if (!manager)
            throw Exception(tr("The mail service is not installed."));
        const auto mail = manager->NewEMail();
        const QVariantMap params{{"account_id", letter.Account},    {"to", letter.Addresses},
                                 {"subject", letter.Text.Subject},  {"body", letter.Text.Body},
                                 {"Embedded", letter.IsHtml},       {"AutoAuthenticateUI", interactive}};
        for (const auto &[name, value] : params.asKeyValueRange())
            mail->GetParams()->SetValue("email::" + name, value);
        std::optional<QTemporaryDir> folder; // nobody else may look in
        if (letter.IsHtml) {
            if (!folder.emplace().isValid())
                throw Exception(tr("Cannot make a temporary folder: %1").arg(folder->errorString()));
            mail->AddAttachment(SaveHtmlAsMht(letter.Text.Html(), letter.Text.Body, folder->path()));
        }
        mail->Send(m_stop);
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
