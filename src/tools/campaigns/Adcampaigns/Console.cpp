/*
 * Drives one browser through its signals: they update the busy flag, progress and status text, and
 * a finished page goes into History and is announced by visited. Going back in History leads to
 * returnTo, which prefers the browser's own visits to a fresh load. LogIn sets a form watcher
 * before it loads the log-in page; the watcher fills in the login, then the password, and then
 * takes itself off.
 */
#include "Adcampaigns/Console.h"
#include "platform/network/Urls.h"
#include "zqStSkins/Pictures.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <QTimer>
#include <QUrl>

namespace Adcampaigns {

namespace {

struct THistoryItem : zqVaxoNav::TPlace
{
    THistoryItem(const QString &url, const QString &title) : Url(url), Title(title) {}
    QString caption() const override { return Title.isEmpty() ? Url : Title; }
    QString toolTip() const override { return Url; }
    bool isSame(const TPlace &other) const override { return static_cast<const THistoryItem &>(other).Url == Url; }

    const QString Url, Title;
};

// Wants https and the host and port of the log-in page. An absent port counts as 443, so an
// address with :443 equals one without.
bool mayGetPassword(const QUrl &page, const QUrl &login)
{
    return page.scheme() == u"https" && page.host() == login.host() && page.port(443) == login.port(443);
}

} // namespace

TConsole::TConsole() : History(new zqVaxoNav::TBackForward(zqStSkins::icon("main/mimetypes/site")))
{
    keepToWeb();
    saveDownloads();
    // The cast holds only as long as nothing but THistoryItem is added to History.
    History->OnRestore = [this](zqVaxoNav::TPlace &place) { returnTo(static_cast<THistoryItem &>(place).Url); };
    connect(this, &BrowserView::started, this, [this] {
        IsBusy = true;
        m_hasFailedScript = false;
        Q_EMIT changed();
    });
    connect(this, &BrowserView::progress, this, [this](int percent) {
        Progress = percent;
        Q_EMIT changed();
    });
    connect(this, &BrowserView::statusChanged, this, [this](const QString &text) {
        StatusText = text;
        Q_EMIT changed();
    });
    connect(this, &BrowserView::loaded, this, [this] {
        IsBusy = false;
        addHistoryEntry();
    });
    // Titles that change during loading are left to the loaded handler, so a page gets one entry.
    connect(this, &BrowserView::titleChanged, this, [this] {
        if (!IsBusy) // a script has turned the page
            addHistoryEntry();
    });
    connect(this, &BrowserView::scriptError, this, [this](const QString &text, const QString &source, int line) {
        if (!std::exchange(m_hasFailedScript, true))
            Q_EMIT firstScriptError(text, source, line);
    });
}

TConsole::~TConsole()
{
    disconnect(); // the page still tells of its end
    // The QPointer is null if the window has already deleted it, and deleting null does nothing.
    delete History;
}

// The browser keeps what was typed there, as after a form that the console has refused.
void TConsole::returnTo(const QString &url)
{
    QList<Visit> visits = history(Back) + history(Forward);
    // The nearest visit wins: with the address at -3 and 2, it travels to 2. On equal distance the
    // stable sort keeps the one behind.
    std::ranges::stable_sort(visits, {}, [](const Visit &visit) { return std::abs(visit.offset); });
    const auto visit = std::ranges::find(visits, url, &Visit::address);
    if (visit == visits.end() || !travelTo(visit->offset))
        load(url);
}

void TConsole::addHistoryEntry()
{
    if (platform::isWebUrl(address())) {
        History->Add(std::make_shared<THistoryItem>(address(), title()));
        Q_EMIT visited(address(), title());
    }
    Q_EMIT changed();
}

void TConsole::LogIn(const TAccount &account)
{
    watchForms([this, &account](const FormField &field) { return loginFieldValue(account, field); });
    load(account.Engine->LoginUrl());
}

std::optional<QString> TConsole::loginFieldValue(const TAccount &account, const FormField &field)
{
    const TSearchEngineLoginInfo &info = account.Engine->LoginInfo;
    // Names are compared in lower case, so those in LoginInfo have to be lower case too.
    const QString name = field.name.toLower();
    if (name.isEmpty() || !mayGetPassword(QUrl(field.address), QUrl(account.Engine->LoginUrl())))
        return {};
    if (name == info.LoginFieldName) {
        selectInputByName(name);
        return account.Login;
    }
    if (name != info.PasswordFieldName)
        return {};
    watchForms({}); // the console's own forms may have fields of these names
    selectInputByName(info.NeedCode ? info.SecurityCodeField : name);
    return DecodePassword(account.PasswordData);
}

void TConsole::selectInputByName(const QString &name)
{
    // JSON escapes quotes in the name, and its array is taken apart by the script's parameter:
    // user becomes ["user"].
    const QString names = QString::fromUtf8(QJsonDocument(QJsonArray{name}).toJson(QJsonDocument::Compact));
    QTimer::singleShot(0, this, [=, this] { // after the values are in
        runScript("(([name]) => { const field = [...document.querySelectorAll('input')].find(each => each.name.toLowerCase() === name);"
                  "field?.focus(); field?.select(); })(" + names + ")");
    });
}

} // namespace Adcampaigns

#include "moc_Console.cpp"
