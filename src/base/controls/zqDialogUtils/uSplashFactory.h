#pragma once
// "Generating report... Please wait.": a small pop-up over the window that does something long.
//
//     Splash splash(tr("Loading the project..."), this);
//     for (…)
//         splash.setProgress(done * 100 / all);
//
// With a button, which only calls `click`: ending the work, and with it the splash, is the caller's. Splashes nest; the last one is
// shown. They can be used from every thread, and need no event loop while the main thread works.
#include <QPointer>
#include <QWidget>
#include <atomic>
#include <functional>
#include <stop_token>

namespace zqDialogUtils {

using SplashClick = std::function<void(quint32 splash)>;

// The splash stands over the middle of `over`, a window or tool window, or of the screen. The result is never 0.
quint32 ShowSplashDef(const QString &text, QWidget *over = nullptr);
quint32 ShowSplashDef(const QString &text, const QString &button, SplashClick click, QWidget *over = nullptr);
quint32 ShowSplash(quint32 splash);  // on top again; 0: it isn't there
bool HideSplash(quint32 &splash);    // sets it to 0
bool SetMessageSplash(quint32 splash, const QString &text);
bool SetProgressSplash(quint32 splash, int percent); // below 0: nobody knows, as at the start
bool SetCaptionButtonSplash(quint32 splash, const QString &caption);
bool SetEnabledButtonSplash(quint32 splash, bool enabled);
bool ClickButtonSplash(quint32 splash); // presses the button that is shown

class Splash
{
public:
    explicit Splash(const QString &text, QWidget *over = nullptr) : m_id(ShowSplashDef(text, over)) {}
    Splash(const QString &text, const QString &button, std::function<void()> click, QWidget *over = nullptr)
        : m_id(ShowSplashDef(text, button, [click = std::move(click)](quint32) { click(); }, over)) {}
    ~Splash() { HideSplash(m_id); }
    Splash(const Splash &) = delete;
    Splash &operator=(const Splash &) = delete;

    void setText(const QString &text) { SetMessageSplash(m_id, text); }
    void setProgress(int percent) // may be told for each of many pages
    {
        if (m_percent.exchange(percent) != percent)
            SetProgressSplash(m_id, percent);
    }

private:
    quint32 m_id;
    std::atomic<int> m_percent = -1;
};

// "Mail transferring...", while the main thread sends it. The closing program waits for its end.
class MailSplash
{
public:
    explicit MailSplash(QWidget *over);
    ~MailSplash();
    std::stop_token stopToken() const { return m_stop.get_token(); } // "Cancel" was clicked
    static bool isShown() { return !s_all.isEmpty(); }
    static void cancelAll();

private:
    static inline QList<MailSplash *> s_all;
    std::stop_source m_stop;
    Splash m_splash;
};

// What can't be used meanwhile. Afterwards the keyboard is where it was.
class Closed
{
public:
    explicit Closed(const QList<QWidget *> &widgets);
    ~Closed();
    Closed(const Closed &) = delete;
    Closed &operator=(const Closed &) = delete;

private:
    QList<QPointer<QWidget>> m_widgets;
    QPointer<QWidget> m_focus;
};

} // namespace zqDialogUtils
