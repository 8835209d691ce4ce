#pragma once
// The browser of one engine or account, with its cookies and its history.
#include "Adcampaigns/ppcData.h"
#include "zqVaxoNav/BackForward.h"
#include "zqie/Browser.h"
#include <QPointer>

namespace Adcampaigns {

class TConsole : public zqie::BrowserView
{
    Q_OBJECT

public:
    TConsole();
    ~TConsole() override;

    // Opens the log-in page, and fills its fields as they appear until the password is in. The account has to outlive this.
    void LogIn(const TAccount &account);

    const QPointer<zqVaxoNav::TBackForward> History; // for the window to place
    QString StatusText;
    int Progress = 0;
    bool IsBusy = false;

Q_SIGNALS:
    void changed(); // what the window shows of it
    void visited(const QString &url, const QString &title);
    void firstScriptError(const QString &text, const QString &source, int line); // of a page

private:
    void addHistoryEntry();
    void returnTo(const QString &url);
    std::optional<QString> loginFieldValue(const TAccount &account, const FormField &field);
    void selectInputByName(const QString &name);

    bool m_hasFailedScript = false;
};

} // namespace Adcampaigns
