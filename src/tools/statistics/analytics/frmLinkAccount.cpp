// The user fetches a code in the browser and pastes it here; the online service exchanges it for access to the account.
#include "Statexport/KeywordExport.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "jxReportOnline/Online.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/Waiting.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include <QUrl>

using namespace zqStSkinCtrls;

namespace analytics {
namespace {

// Keeps only scheme and host of the service, so the page opens on the scheme's default port even
// if the service itself is reached through another.
void openAuthorization()
{
    const QUrl service(platform::serverUrl(zqVaxoUtils::GetHost()));
    zqFileUtils::OpenAssocBrowserNewWindow(
        service.toString(QUrl::RemoveUserInfo | QUrl::RemovePort | QUrl::RemovePath | QUrl::RemoveQuery) + "/cgi-bin/goto.pl?ga_access_code");
}

// Closes with Accepted only after the code has been exchanged. A failure is told in the same
// dialog, where the user can correct the code and press OK again.
class TfrmLinkAccount : public zqdlgs::TdlgSimple3
{
public:
    // An empty url drops the project from the instructions, and an empty problem hides the error
    // bar.
    TfrmLinkAccount(const QString &url, const QString &problem)
        : TdlgSimple3(tr("Configure access to Google Analytics"), url, 1019), m_code(named("edCode", new QLineEdit)),
          m_message(named("plMessage", notice(Notice::Error, plain(problem))))
    {
        const QString signIn = url.isEmpty() ? tr("Sign in to the Google account where you have configured Analytics:")
                                             : tr("Sign in to the Google account where you have configured Analytics for the project %1:").arg(url);
        QLabel *account = named("lbLabel1", text(signIn));
        // The text contains the project's url, which must be shown literally and not be taken for
        // markup.
        account->setTextFormat(Qt::PlainText);
        QPushButton *authorize = named("btGetCode", zqStSkinCtrls::button(tr("Authorize Google Analytics"), openAuthorization, "main/open-in-browser"));
        // Push buttons in a dialog are auto-default, so Enter in the code field could open the
        // browser instead of confirming the code.
        authorize->setAutoDefault(false);
        setContent(column({m_message,
            text(tr("1. Integrate Google Analytics with Sorvane"), "bold"), account, row({authorize, stretch}),
            text(tr("Note: If you have more than one Google account, please make sure you sign in to the appropriate account."), "hint_text"),
            space(8), text(tr("2. Insert the Google code"), "bold"),
            field(tr("Please insert the authentication &code provided by Google:"), m_code, tr("Example: 4/12345678901234567890")), stretch}));
        lblInfo()->setTextFormat(Qt::PlainText);
        // The bar is always created and only hidden, because accept() may need it later.
        m_message->setHidden(problem.isEmpty());
        setMinimumWidth(480);
        const auto enableOk = [this] { button(QDialogButtonBox::Ok)->setEnabled(!m_code->text().trimmed().isEmpty()); };
        connect(m_code, &QLineEdit::textChanged, this, enableOk);
        // textChanged doesn't fire for the initial empty text, so OK has to be disabled by this
        // first call.
        enableOk();
    }

    void accept() override
    {
        try {
            std::stop_source stop;
            // Lives only inside the try block, so the waiting display has ended before an error is
            // shown or the dialog closes. The stop source is declared first because the callback
            // refers to it.
            const zqDialogUtils::TWaiting waiting(*this, tr("Authorizing your Google Analytics account...\r\nPlease wait."), tr("Stop"),
                                                  [&stop] { stop.request_stop(); });
            core::manager<jxReportOnline::IGAnalyticsManager>("jxReportOnline")->RequestTokens(m_code->text().trimmed(), stop.get_token());
        } catch (const Abort &) {
            // After an Abort the dialog stays open with the typed code and without a message.
            return;
        } catch (const Exception &error) {
            m_message->tell(Notice::Error, plain(error.text()));
            m_message->updateGeometry(); // a longer text is known only to its label yet
            // Applies the new size hints now; heightForWidth below would otherwise still measure
            // the former text.
            layout()->activate();
            // Grows in height only: a dialog 400 high that needs 430 gets 430, and one that needs
            // 350 stays at 400.
            return resize(width(), std::max(height(), heightForWidth(width())));
        }
        TdlgSimple3::accept();
    }

private:
    QLineEdit *m_code;
    NoticeBar *m_message;
};

// Owns the dialog for as long as the extension lives, so a text typed before Hide is still there
// at the next Show.
class TFormExtension : public core::TPluginExtension<core::IForm>
{
public:
    // The values may be null; url and problem are then empty, which the dialog accepts.
    TFormExtension(const Ref<core::IPluginHelper> &helper, const Ref<core::INamedParams> &values)
        : TPluginExtension(helper), m_dialog(values ? platform::readableUrl(values->GetValue("url").toString()) : QString(),
                                             values ? values->GetValue("error::details").toString() : QString())
    {
    }
    void Show() override { m_dialog.show(); }
    int ShowModal() override { return m_dialog.exec(); }
    void Hide() override { m_dialog.hide(); }
    void Close() override { m_dialog.close(); }

private:
    TfrmLinkAccount m_dialog;
};

} // namespace
} // namespace analytics

extern "C" Ref<core::IPluginExtension> CreateFormExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return std::make_shared<analytics::TFormExtension>(helper, query<core::INamedParams>(context));
}

// Looked up by this exact name in the library, hence extern "C". The context isn't used, since the
// project arrives later with the values given to CreateExporter.
extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return Statexport::NewKeywordExport(helper, jxReportOnline::KeywordSource::Analytics);
}
