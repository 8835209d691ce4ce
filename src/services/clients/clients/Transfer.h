#pragma once
// What the Client Manager's dialogs share.
#include "Clientcore/Manager.h"
#include "zqStSkinCtrls/Blocks.h"

namespace zqHtmlPreview {
class HtmlView;
}

namespace clients {

using namespace Clientcore;

// Hidden until a transfer has failed. Then it tells why.
class TFailureBar : public zqStSkinCtrls::NoticeBar
{
public:
    TFailureBar();

    // Meanwhile its dialog can only cancel. False: it has failed, which is also in the log, or was cancelled.
    [[nodiscard]] bool Transfer(const std::function<void(const TCall &call)> &work, const QString &text = {});
};

// Runs the work behind a splash whose button stops it.
void WhileWaiting(QWidget &page, const QString &text, const std::function<void(const TCall &call)> &work);

// Asks with OK and Cancel, or Yes and No; Enter declines.
bool Confirmed(QWidget *parent, const QString &question, bool yesOrNo = false);

zqHtmlPreview::HtmlView *NewPageView(const char *name);                // its links are keys of the service's pages
void ShowPage(zqHtmlPreview::HtmlView &view, const QString &fileName); // of Templates/Clients
void OpenServicePage(const QString &key);

} // namespace clients
