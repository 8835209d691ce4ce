#pragma once
// A real browser inside a window, for pages of the web; the suite's own pages need only an HtmlView.
//
//     auto browser = new BrowserView;
//     layout->addWidget(toolBar({browser->action(BrowserView::Back), browser->action(BrowserView::Stop)}));
//     browser->load("https://a.test/submit");
//
// Its actions are enabled while they can be used. What pages want in a new tab or window, as for logging in, gets a window when the user's
// click or key has asked for it. Only previews, kept pages and those with `mayFollow` show new tabs in the same view.
#include <QWidget>
#include <functional>
#include <optional>

class QAction;
class QMenu;

namespace zqie {

class BrowserView : public QWidget
{
    Q_OBJECT

public:
    explicit BrowserView(QWidget *parent = nullptr);
    ~BrowserView() override;

    // A program's first browser starts the engine, which holds up the main thread for a moment. Made in `then` it doesn't: the start
    // gets a turn of the event loop to itself. Once the engine runs, `then` is called at once.
    static void whenEngineRuns(QObject *context, std::function<void()> then);

    // At the program's end: what is being printed outlives its view, but not the program. Some seconds at most.
    static void finishPrinting();

    void load(const QString &address); // also a file, whose scripts don't run
    void setSiteFolder(const QString &folder); // of the copy of a site whose files are shown: there lies its "/logo.png"
    // A page that was kept, with the pictures and links of its address. Its scripts and forms do nothing.
    void showPage(const QString &html, const QString &address);
    // To look at pages only: no scripts, no sound. With a width the whole view is a picture of a window that wide.
    void makePreview(int pageWidth = 0);
    // For strangers' sites: nothing but http and https is opened, whoever asks.
    void keepToWeb();
    // Where somebody works with the pages: what they offer for download is saved where the user says, and the log tells how it ended.
    // Elsewhere it is dropped.
    void saveDownloads();
    QString address() const;
    QString title() const;
    // Asks when its pages, or the windows that they have opened, say that what was typed there isn't saved yet, if `mayAsk()`.
    [[nodiscard]] bool mayGo(const std::function<bool()> &mayAsk = [] { return true; });

    enum Command { Back, Forward, Stop, Reload, Print, SaveAs, Preview };
    QAction *action(Command command) const;

    struct Visit
    {
        int offset; // from the page that is shown: -1 is where Back leads
        QString title, address;
    };
    QList<Visit> history(Command direction) const; // Back or Forward, the nearest first
    bool travelTo(int offset);                     // false: there is no such page
    void clearHistory();                           // all but the page that is shown

    enum ContextMenu { FullMenu, FieldsOnly, NoMenu };
    void setContextMenu(ContextMenu menu);
    std::function<void(QMenu &menu, const QString &link)> onContextMenu; // may change it before it opens

    void find(const QString &text); // marks it in the page that is shown; an empty one marks nothing
    // Runs in the page, after it has loaded; `done` gets the script's value.
    void runScript(const QString &script, std::function<void(const QVariant &)> done = {});

    // Asked before a link is followed. Host names arrive in lower case.
    std::function<bool(const QString &address)> mayFollow;
    // Asked for each page of the web that comes, also by a link or a redirect. Without it all may.
    std::function<bool(const QString &address)> mayRunScripts;

    // What a form would have sent. Files stay out.
    struct Submission
    {
        QString address;
        QByteArray body = {}; // null: the values are in the address
        QString contentType = {};
        QStringList passwordFields = {}; // their names
    };
    // From the next page on no form is sent, but told here; with none they are sent again.
    void catchForms(std::function<void(const Submission &)> caught);

    // A field that the user can see and type or choose in.
    struct FormField
    {
        QString address; // of the page or frame that holds it
        QString name, id;
        QString type;  // "text", "email", "password" …, "textarea", "select"
        QString value; // a list that stands on its first line has none
    };
    using FormFiller = std::function<std::optional<QString>(const FormField &field)>; // none leaves the field alone
    // Offers the fields of the page, of the windows that it has opened, and of their own sites' frames. The pages' scripts see nothing of
    // it but the filled fields, and a value goes nowhere else than into the field that was offered.
    void ScanFormsFromDOM(FormFiller fill);
    // The same from now on for each field once, as soon as it appears; none ends that.
    void watchForms(FormFiller fill);

Q_SIGNALS:
    void started();
    void titleChanged(const QString &title);
    void addressChanged(const QString &address);
    void statusChanged(const QString &text); // the address of the link under the mouse
    void scriptError(const QString &text, const QString &source, int line);
    void progress(int percent);
    void loaded(bool whole);
    void closeRequested(); // by the page's script

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    class BrowserEngine *m_engine;
};

} // namespace zqie
