#include "clients/Transfer.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqDialogUtils/Waiting.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QMessageBox>
#include <QShortcut>

namespace clients {

using namespace zqStSkinCtrls;

static bool isCancelled(const Exception &error)
{
    const auto session = dynamic_cast<const Sessionxml::ESessionError *>(&error);
    return session ? session->number() == zqVaxoCtrls::ssCanceled || session->number() == zqVaxoCtrls::ssAborted : bool(dynamic_cast<const Abort *>(&error));
}

TFailureBar::TFailureBar() : NoticeBar(Notice::Error, {})
{
    setObjectName("ntcFailure");
    closable();
    hide();
}

bool TFailureBar::Transfer(const std::function<void(const TCall &)> &work, const QString &text)
{
    hide();
    try {
        WhileWaiting(*this, text.isEmpty() ? tr("Transferring data to server...") : text, work);
        return true;
    } catch (const EViewerRefused &refused) {
        if (!refused.isForUser())
            LogFailure(refused);
        tell(Notice::Error, plain(refused.text()));
    } catch (const Exception &error) {
        if (isCancelled(error))
            return false;
        LogFailure(error);
        const bool ofServer = dynamic_cast<const Sessionxml::ESessionError *>(&error);
        tell(Notice::Error, (ofServer ? tr("Could not complete your request because of a server error. Please try again soon.") + "<br>" : QString())
                                + plain(error.text()));
    }
    return false;
}

void WhileWaiting(QWidget &page, const QString &text, const std::function<void(const TCall &)> &work)
{
    std::stop_source stop;
    const auto cancel = [stop] { stop.request_stop(); };
    const zqDialogUtils::TWaiting waiting(page, text, tr("Cancel"), cancel);
    const QShortcut escape(Qt::Key_Escape, page.window(), cancel); // the dialog stays, with what was typed
    work({.stop = stop.get_token()});
}

bool Confirmed(QWidget *parent, const QString &question, bool yesOrNo)
{
    const auto yes = yesOrNo ? QMessageBox::Yes : QMessageBox::Ok, no = yesOrNo ? QMessageBox::No : QMessageBox::Cancel;
    QMessageBox box(QMessageBox::Question, tr("Confirm"), question, yes | no, parent);
    box.setDefaultButton(no);
    return box.exec() == yes;
}

zqHtmlPreview::HtmlView *NewPageView(const char *name)
{
    return named(name, new zqHtmlPreview::HtmlView(OpenServicePage));
}

void ShowPage(zqHtmlPreview::HtmlView &view, const QString &fileName)
{
    try {
        view.LoadFromFile(platform::programFile("Templates/Clients/" + fileName));
    } catch (const Exception &error) {
        view.setHtml("<font color=\"#FF0000\">" + error.text().toHtmlEscaped() + "</font>");
    }
}

void OpenServicePage(const QString &key)
{
    zqFileUtils::OpenAssocBrowserNewWindow(platform::serverUrl(zqVaxoUtils::GetHost()) + "/cgi-bin/goto.pl?" + key);
}

} // namespace clients
