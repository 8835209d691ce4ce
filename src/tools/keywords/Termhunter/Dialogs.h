#pragma once
// The keyword window's small dialogs and messages.
#include "Termcore/Dat.h"
#include <QMessageBox>
#include <functional>

namespace Termhunter {

// The text is plain: it may hold the name of a basket. A question has Yes and No; true for Yes.
bool ShowMessage(QWidget *window, QMessageBox::Icon icon, const QString &text, const QString &title = {});
void RunOrTell(QWidget *window, const std::function<void()> &command); // tells why it has failed

void TellTooLong(QWidget *window, Termcore::TDat &dat); // what the basket has left out

void FollowHostLink(const QString &link); // "action://HostForm/…"

struct TTypedKeywords
{
    QStringList Lines;
    bool Refresh = false;
};
bool AskKeywords(QWidget *window, TTypedKeywords &typed, bool canRefresh);

// Not modal; it deletes itself. `answer` is called once: empty when it was cancelled.
QDialog *ShowCaptchaDialog(QWidget *window, const QByteArray &picture, std::function<void(const QString &)> answer);

} // namespace Termhunter
