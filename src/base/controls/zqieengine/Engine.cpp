#include "zqieengine/EngineProxy.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/TypedText.h"
#include "zqie/BrowserEngine.h"
#include <QAction>
#include <QApplication>
#include <QDeadlineTimer>
#include <QDialog>
#include <QDir>
#include <QEventLoop>
#include <QFileDialog>
#include <QInputDialog>
#include <QJsonArray>
#include <QJsonDocument>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QMetaEnum>
#include <QPointer>
#include <QPrintDialog>
#include <QPrintPreviewDialog>
#include <QPrinter>
#include <QQuickWindow>
#include <QRegularExpression>
#include <QScreen>
#include <QStorageInfo>
#include <QTemporaryDir>
#include <QTimer>
#include <QUuid>
#include <QWebEngineContextMenuRequest>
#include <QWebEngineDownloadRequest>
#include <QWebEngineHistory>
#include <QWebEngineLoadingInfo>
#include <QWebEngineNewWindowRequest>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWebEngineUrlRequestInterceptor>
#include <QWebEngineView>
#include <unistd.h>

namespace zqie {

using zqStSkinCtrls::column, zqStSkinCtrls::fill, zqStSkinCtrls::grow, zqStSkinCtrls::panel;

namespace {

// The engine tells that a form is sent, but not its body. This runs out of the reach of the page's own scripts.
constexpr char FormWatcher[] = R"js(
let submit = null, lastForm = null;
const passwords = new WeakSet(); // whose page may show them meanwhile, as plain texts
const isPassword = field => passwords.has(field) || field.type === 'password' || /-password/.test(field.autocomplete)
    || /passw/i.test(field.name); // forums send its hash in a hidden field
const notePassword = field => isPassword(field) && passwords.add(field);
const hostOf = address => Object.assign(document.createElement('a'), {href: address}).host;
function stayInThisWindow() {
    for (const element of document.querySelectorAll('form, base'))
        Element.prototype.removeAttribute.call(element, 'target');
    submit?.submitter?.removeAttribute('formtarget');
}
addEventListener('DOMContentLoaded', () => (stayInThisWindow(), document.querySelectorAll('input').forEach(notePassword)));
addEventListener('focus', event => notePassword(event.target), true);
addEventListener('submit', event => (submit = event, lastForm = null, stayInThisWindow()), true);
addEventListener('formdata', event => {
    if (lastForm?.bySubmit && lastForm.host) // the engine reads the form once more, then without its button; "javascript:" has no host
        return;
    const form = event.target, bySubmit = submit?.target === form && submit.eventPhase === Event.NONE && !submit.defaultPrevented;
    const button = bySubmit && submit.submitter;
    const own = (element, name) => Element.prototype.getAttribute.call(element, name); // a field may hide any member of its form
    const attribute = name => (button && own(button, 'form' + name) || own(form, name) || '').toLowerCase();
    const fields = Object.getOwnPropertyDescriptor(HTMLFormElement.prototype, 'elements').get.call(form);
    const address = button && own(button, 'formaction') || own(form, 'action') || location.href;
    lastForm = {bySubmit, host: hostOf(address), data: event.formData, post: attribute('method') === 'post', type: attribute('enctype'),
                passwords: [...fields].filter(isPassword).map(field => field.name)};
}, true);

function takeFramedForm(address) {
    for (let i = 0; i < frames.length; ++i) {
        try {
            const form = frames[i].takeForm(address);
            if (form)
                return form;
        } catch { // that of another site
        }
    }
    return null;
}

function takeForm(address) {
    const form = lastForm;
    if (form?.host !== hostOf(address)) // an advertisement that sends its own form gets nothing of this one
        return takeFramedForm(address);
    submit = lastForm = null;
    if (!form.post)
        return {passwords: form.passwords};
    const pairs = [...form.data].map(([name, value]) => [name, typeof value === 'string' ? value.replace(/\r?\n/g, '\r\n') : '']);
    const answer = (type, body) => ({type, body, passwords: form.passwords});
    if (form.type === 'multipart/form-data') {
        const boundary = '----FormBoundary7MA4YWxkTrZu0gW';
        const part = ([name, value]) => `--${boundary}\r\nContent-Disposition: form-data; name="${name}"\r\n\r\n${value}\r\n`;
        return answer(`${form.type}; boundary=${boundary}`, pairs.map(part).join('') + `--${boundary}--\r\n`);
    }
    const link = document.createElement('a'); // writes its query in the page's character set
    const encoded = text => text.replace(/[^\0-\x7f]+|[^\w*.-]/g, found => found === ' ' ? '+'
        : found < '\x80' ? '%' + found.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')
        : (link.href = 'http://a/?' + found, link.search.slice(1)));
    return answer('application/x-www-form-urlencoded', pairs.map(pair => pair.map(encoded).join('=')).join('&'));
}
)js";

// These two run out of the page's reach as well. What the first has offered is known only in its own document.
constexpr char FieldFinder[] = R"js((onlyNew, ticket) => {
    const known = window.knownFields = Object.hasOwnProperty.call(window, 'knownFields') ? window.knownFields : {seen: new WeakSet(), offers: new Map()};
    const offered = [];
    // Forms have fields for robots, mostly in a box that shows nothing. Who fills these is refused without a word.
    const parentOf = Object.getOwnPropertyDescriptor(Node.prototype, 'parentElement').get; // a field may hide any member of its form
    const isShut = field => {
        for (let box = field; box && box !== field.ownerDocument.body; box = parentOf.call(box)) {
            const place = Element.prototype.getBoundingClientRect.call(box), look = field.ownerDocument.defaultView.getComputedStyle(box);
            if (look.opacity === '0' || look.clip !== 'auto' || ((box === field || look.overflow !== 'visible') && Math.min(place.width, place.height) < 4))
                return true;
        }
        return false;
    };
    const search = page => {
        for (const field of Document.prototype.querySelectorAll.call(page, 'input, textarea, select')) {
            if (/^(hidden|checkbox|radio|file|submit|reset|button|image|range|color)$/.test(field.type) || field.disabled || field.readOnly
                || (onlyNew && known.seen.has(field)))
                continue;
            const place = field.getBoundingClientRect(), view = field.ownerDocument.defaultView;
            if (place.right + view.scrollX <= 0 || place.bottom + view.scrollY <= 0 || view.getComputedStyle(field).visibility !== 'visible' || isShut(field))
                continue;
            if (onlyNew)
                known.seen.add(field);
            offered.push(field);
        }
        for (const frame of Document.prototype.querySelectorAll.call(page, 'iframe, frame')) {
            if (frame.contentDocument && frame.getClientRects().length)
                search(frame.contentDocument);
        }
    };
    search(document);
    if (offered.length)
        known.offers.set(ticket, offered.map(field => [field, field.value]));
    return offered.map(field => ({address: field.ownerDocument.location.href, name: field.name, id: field.id,
                                  type: field.options ? 'select' : field.type, value: field.options && field.selectedIndex < 1 ? '' : field.value}));
})js";
constexpr char FieldWriter[] = R"js((ticket, values) => {
    const offered = window.knownFields?.offers?.get(ticket) ?? [];
    window.knownFields?.offers?.delete(ticket);
    offered.forEach(([field, before], i) => {
        if (values[i] === null || field.value !== before) // the user was faster
            return;
        const wanted = values[i].toLowerCase();
        const line = field.options && [...field.options].find(each => [each.text, each.value].some(text => text.toLowerCase() === wanted));
        if (field.options && !line)
            return;
        field.value = line ? line.value : values[i];
        for (const name of ['input', 'change'])
            field.dispatchEvent(new Event(name, {bubbles: true}));
    });
})js";

// Whether the page would ask before it is left. As in browsers, only one that was clicked or typed into may.
constexpr char UnsavedFinder[] = R"js((() => {
    const question = document.createEvent('BeforeUnloadEvent');
    question.initEvent('beforeunload', false, true);
    return navigator.userActivation.hasBeenActive && (!dispatchEvent(question) || question.returnValue !== '');
})())js";

QString call(const char *function, const QJsonArray &arguments)
{
    return QString("(%1)(...%2)").arg(QLatin1String(function), QString::fromUtf8(QJsonDocument(arguments).toJson(QJsonDocument::Compact)));
}

bool mayGo(QWidget *asker, const QList<QWebEngineView *> &views, const std::function<bool()> &mayAsk)
{
    struct Answers
    {
        QEventLoop loop;
        qsizetype open = 0;
        QStringList titles;
    };
    const auto answers = std::make_shared<Answers>(); // a page may answer after we have stopped waiting
    answers->open = views.size();
    for (const QWebEngineView *view : views) {
        view->page()->runJavaScript(QString::fromLatin1(UnsavedFinder), QWebEngineScript::ApplicationWorld,
                                    [answers, title = view->title()](const QVariant &isUnsaved) {
            if (isUnsaved.toBool())
                answers->titles += title;
            if (!--answers->open)
                answers->loop.quit();
        });
    }
    QTimer::singleShot(3000, &answers->loop, &QEventLoop::quit); // a script that never ends keeps nobody here
    const QPointer there = asker;
    if (answers->open)
        answers->loop.exec(QEventLoop::ExcludeUserInputEvents);
    return !there || answers->titles.isEmpty() || !mayAsk()
        || zqdlgs::MayLose(asker, BrowserView::tr("Confirmation"),
                           BrowserView::tr("Changes that you made on these pages may not be saved. Do you want to leave them?"), answers->titles);
}

// Whether the page that is asked for last is the answer to a form.
class FormNotice : public QWebEngineUrlRequestInterceptor
{
public:
    using QWebEngineUrlRequestInterceptor::QWebEngineUrlRequestInterceptor;
    bool isAnswer = false;

    void interceptRequest(QWebEngineUrlRequestInfo &request) override
    {
        if (request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeMainFrame)
            isAnswer = request.requestMethod() == "POST";
    }
};

bool isSameServer(const QUrl &one, const QUrl &other)
{
    return platform::withoutWww(one.host()) == platform::withoutWww(other.host());
}

// Of all pages of a view, and the frames in them.
class Requests : public QWebEngineUrlRequestInterceptor
{
public:
    QString folder;         // of a site's copy, which names its files as its server does: "/logo.png"
    QSet<QUrl> byStrangers; // for which a page or frame of another server asked last

    void interceptRequest(QWebEngineUrlRequestInfo &request) override
    {
        using enum QWebEngineUrlRequestInfo::NavigationType;
        const QUrl url = request.requestUrl(), asker = request.initiator(); // none: the program, the user, or an advertisement in a sandbox
        const auto way = request.navigationType();
        if (asker.isEmpty() ? way == NavigationTypeTyped || way == NavigationTypeReload || way == NavigationTypeBackForward : isSameServer(url, asker))
            byStrangers.remove(url);
        else
            byStrangers += url;
        const QString file = folder + url.toLocalFile();
        if (!folder.isEmpty() && url.isLocalFile() && platform::responds(folder) && QFileInfo(file).isFile())
            request.redirect(QUrl::fromLocalFile(file));
    }
};

class Page : public QWebEnginePage
{
public:
    Page(QWebEngineProfile *profile, BrowserView *view, const Requests &requests) : QWebEnginePage(profile), requests(requests), m_view(view)
    {
        // The others would start programs of this computer, with what the page passes to them.
        settings()->setUnknownUrlSchemePolicy(QWebEngineSettings::DisallowUnknownUrlSchemes);
        // A file or link that is dropped beside a field would take the place of the page, with all that was typed there.
        settings()->setAttribute(QWebEngineSettings::NavigateOnDropEnabled, false);
        auto notice = new FormNotice(this);
        setUrlRequestInterceptor(notice);
        connect(this, &QWebEnginePage::loadingChanged, this, [this, notice](const QWebEngineLoadingInfo &info) {
            if (info.status() == QWebEngineLoadingInfo::LoadSucceededStatus || info.isErrorPage()) // else it was a download
                m_isAnswer = notice->isAnswer;
        });
    }

    void setKept(bool kept)
    {
        m_isKept = kept;
        settings()->setAttribute(QWebEngineSettings::JavascriptEnabled, !kept && !isPreview);
        // It is shown from a file, but came from elsewhere.
        settings()->setAttribute(QWebEngineSettings::LocalContentCanAccessFileUrls, !kept);
        settings()->setAttribute(QWebEngineSettings::LocalContentCanAccessRemoteUrls, kept);
    }

    // One page after the other: the engine's threads that print share what serves only one, and two would end the program. So does a page
    // that is deleted meanwhile, and who leads it elsewhere can never print again.
    void print(QWebEngineView &view, QPrinter &printer)
    {
        m_printing = std::make_unique<QObject>();
        ++s_unfinished;
        m_print = [&, this] {
            if (!renderProcessPid()) // to print then would end the program
                return void(Q_EMIT view.printFinished(false));
            // A page whose script never ends, or whose process has, keeps no other; but a long report needs its time.
            QTimer::singleShot(std::chrono::minutes(5), m_printing.get(), [&, this] {
                if (printer.printerState() != QPrinter::Active)
                    letNextPrint();
            });
            view.print(&printer);
        };
        s_prints += this;
        if (s_prints.size() == 1)
            m_print();
    }
    void endPrinting()
    {
        m_printing.reset();
        --s_unfinished;
        letNextPrint();
        if (const auto next = std::exchange(m_next, {}))
            load(*next);
    }
    bool isPrinting() const { return m_printing != nullptr; }
    static bool isAnyPrinting() { return s_unfinished > 0; }
    void triggerAction(WebAction action, bool checked) override
    {
        const bool leaves = action == Stop || action == Back || action == Forward || action == Reload || action == ReloadAndBypassCache;
        // The engine sends the form again without a word, and what it has ordered comes twice.
        if ((action == Reload || action == ReloadAndBypassCache) && m_isAnswer
            && !zqdlgs::MayLose(m_view, tr("Confirmation"), tr("To load this page again, its form has to be sent again. What it did may happen twice. Do you want to send it?")))
            return;
        if (!isPrinting() || !leaves) // to stop a page that is being printed ends the program
            QWebEnginePage::triggerAction(action, checked);
    }

    void save(QWebEngineDownloadRequest &download)
    {
        if (!m_view->isVisible()) // nobody has asked for it
            return;
        ask([&] {
            // A server may name the file "../.config/autostart/a.desktop", and the engine's own proposal goes there.
            const QDir usual(profile()->downloadPath());
            QString name = download.downloadFileName();
            if (name.startsWith(u'.')) // in the home folder the next log-in would run some of these
                name[0] = u'_';
            const QFileInfo file(QFileDialog::getSaveFileName(m_view, tr("Save As"), (usual.exists() ? usual : QDir::home()).filePath(name)));
            if (file.fileName().isEmpty())
                return false;
            profile()->setDownloadPath(file.path()); // proposed for the next one
            download.setDownloadDirectory(file.path());
            download.setDownloadFileName(file.fileName());
            tellEnd(download, file.filePath());
            download.accept();
            return true;
        });
    }

    // Some pages ask on and on, and none of our windows can be used meanwhile. What follows too quickly is cancelled.
    bool ask(const std::function<bool()> &question)
    {
        if (!m_view)
            return false;
        constexpr int most = 3;
        m_asked = m_rest.hasExpired() ? 1 : m_asked + 1;
        if (m_asked <= most && zqStSkinCtrls::toolBehindOthers(m_view)) { // the next key is for the one in front
            QTimer::singleShot(0, m_view, [] {
                if (auto *box = qobject_cast<QDialog *>(QApplication::activeModalWidget()))
                    zqStSkinCtrls::ignoreTyping(box);
            });
        }
        const bool answer = m_asked <= most && question();
        m_rest.setRemainingTime(1000);
        return answer;
    }

    // For what wants a new tab: once that has come into this page, nothing is left to go back to.
    bool mayShow(const QUrl &url) { return acceptNavigationRequest(url, NavigationTypeLinkClicked, true); }
    bool isLookedAt() const { return isPreview || m_isKept || m_view->mayFollow; }

    bool isPreview = false, isWebOnly = false;
    QUrl last; // that the page was to go to
    const Requests &requests;
    std::function<void(const BrowserView::Submission &)> caught;

protected:
    // What a tool throws can't pass through the engine and would end the program, so it is thrown again once that has returned.
    bool acceptNavigationRequest(const QUrl &url, NavigationType type, bool isMainFrame) override
    {
        try {
            return accepts(url, type, isMainFrame);
        } catch (...) {
            platform::postMain([error = std::current_exception()] { std::rethrow_exception(error); });
            return false;
        }
    }
    bool accepts(const QUrl &url, NavigationType type, bool isMainFrame)
    {
        if (!m_view)
            return false;
        const bool isOwnContent = url.scheme() == u"about" || url.scheme() == u"data" || url.scheme() == u"blob";
        if (isWebOnly && url.scheme() != u"http" && url.scheme() != u"https" && !isOwnContent)
            return false;
        if (m_isKept && (type == NavigationTypeRedirect || type == NavigationTypeFormSubmitted || (!isMainFrame && url.isLocalFile())))
            return false;
        if (caught && type == NavigationTypeFormSubmitted) {
            tellForm(url);
            return false;
        }
        if (type == NavigationTypeLinkClicked && m_view->mayFollow && !m_view->mayFollow(url.toString()))
            return false;
        if (isPrinting() && isMainFrame) {
            if (type != NavigationTypeFormSubmitted)
                m_next = url;
            return false;
        }
        if (isMainFrame)
            last = url;
        if (isMainFrame && !m_isKept && !isPreview) {
            // Those of a file could read all others. They would also run while the page after it is on its way.
            const bool isFile = url.isLocalFile() || this->url().isLocalFile();
            settings()->setAttribute(QWebEngineSettings::JavascriptEnabled, !isFile && (!m_view->mayRunScripts || m_view->mayRunScripts(url.toString())));
        }
        return true;
    }
    void javaScriptAlert(const QUrl &site, const QString &text) override
    {
        ask([&] { return tell(QMessageBox::Information, site, text, QMessageBox::Ok); });
    }
    bool javaScriptConfirm(const QUrl &site, const QString &text) override
    {
        return ask([&] { return tell(QMessageBox::Question, site, text, QMessageBox::Ok | QMessageBox::Cancel); });
    }
    bool javaScriptPrompt(const QUrl &site, const QString &text, const QString &proposed, QString *answer) override
    {
        return ask([&] {
            QInputDialog box(m_view);
            box.setWindowTitle(titleFor(site));
            box.setLabelText(QString(text).replace(u'&', "&&")); // else it underlines the next letter
            box.findChild<QLabel *>()->setTextFormat(Qt::PlainText);
            box.setTextValue(proposed);
            const bool isGiven = box.exec();
            *answer = box.textValue();
            return isGiven;
        });
    }

    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString &text, int line, const QString &source) override
    {
        if (m_view && level == ErrorMessageLevel && text.startsWith(u"Uncaught"))
            Q_EMIT m_view->scriptError(text, source, line);
    }

private:
    // In the engine's own boxes "R&D" is "R&amp;D", and a prompt returns that.
    bool tell(QMessageBox::Icon icon, const QUrl &site, const QString &text, QMessageBox::StandardButtons buttons)
    {
        QMessageBox box(icon, titleFor(site), text, buttons, m_view);
        box.setTextFormat(Qt::PlainText);
        return box.exec() == QMessageBox::Ok;
    }
    static QString titleFor(const QUrl &site) { return "JavaScript - " + site.toString(); }

    void letNextPrint()
    {
        if (s_prints.value(0) != this)
            return;
        s_prints.removeFirst();
        if (!s_prints.isEmpty())
            s_prints.first()->m_print();
    }

    static void tellEnd(QWebEngineDownloadRequest &download, const QString &file)
    {
        using Download = QWebEngineDownloadRequest;
        const auto tellFailure = [file](const QString &reason) {
            zqVaxoUtils::MessageToMeX(tr("Download"), -1, tr("%1 could not be saved: %2").arg(file, reason), core::LogError);
        };
        connect(&download, &QObject::destroyed, qApp, [=] { tellFailure(tr("The browser was closed too early.")); });
        connect(&download, &Download::interruptReasonChanged, qApp, [=, &download] {
            download.disconnect(qApp);
            const auto reason = download.interruptReason();
            const bool isNamed = QMetaEnum::fromType<Download::DownloadInterruptReason>().valueToKey(reason); // else its text ends the program
            tellFailure(reason == Download::UserCanceled ? tr("The connection broke off.")
                        : isNamed ? download.interruptReasonString() : tr("The browser tells no reason."));
            QMetaObject::invokeMethod(&download, &Download::cancel, Qt::QueuedConnection); // else it begins anew, with the same question
        });
        connect(&download, &Download::stateChanged, qApp, [=, &download](Download::DownloadState state) {
            if (state != Download::DownloadCompleted)
                return;
            download.disconnect(qApp);
            zqVaxoUtils::MessageToMeX(tr("Download"), -1, tr("%1 is saved.").arg(file), core::LogInformation | core::HidesByItself);
        });
    }

    void tellForm(const QUrl &url)
    {
        runJavaScript(call("takeForm", {url.toString(QUrl::FullyEncoded)}), QWebEngineScript::ApplicationWorld, [this, url](const QVariant &answer) {
            if (answer.typeId() != QMetaType::QVariantMap || !caught) // that of another site's frame, or the page is going
                return;
            const QVariantMap form = answer.toMap();
            const QByteArray body = form["body"].toString().toUtf8();
            caught({url.toString(QUrl::FullyEncoded), form["type"].isValid() && body.isNull() ? QByteArray("") : body, form["type"].toString(),
                    form["passwords"].toStringList()});
        });
    }

    static inline QList<Page *> s_prints; // the first is at work
    static inline int s_unfinished = 0;
    const QPointer<BrowserView> m_view; // none: it is gone, and the page is only printed to its end
    std::function<void()> m_print;
    std::unique_ptr<QObject> m_printing; // ends what belongs to it: the next print has another printer
    bool m_isKept = false, m_isAnswer = false;
    std::optional<QUrl> m_next; // when it is printed
    int m_asked = 0;
    QDeadlineTimer m_rest;
};

class View : public QWebEngineView
{
public:
    using QWebEngineView::QWebEngineView;
    BrowserView::ContextMenu menu = BrowserView::FullMenu;

protected:
    void contextMenuEvent(QContextMenuEvent *event) override
    {
        const QWebEngineContextMenuRequest *request = lastContextMenuRequest();
        if (menu != BrowserView::FullMenu && !(menu == BrowserView::FieldsOnly && request && request->isContentEditable()))
            return;
        QMenu *shown = createStandardContextMenu();
        shown->setAttribute(Qt::WA_DeleteOnClose);
        if (const auto &change = static_cast<BrowserView *>(parentWidget())->onContextMenu)
            change(*shown, request ? request->linkUrl().toString() : QString());
        shown->popup(event->globalPos());
    }
};

// Pages come as pictures, which are huge at its usual resolution.
std::unique_ptr<QPrinter> newPrinter()
{
    auto printer = std::make_unique<QPrinter>(QPrinter::HighResolution);
    printer->setResolution(300);
    return printer;
}

// Shares the cookies of its opener and can talk to it. It always tells its address: a log-in is typed there.
class Popup : public QDialog
{
public:
    Popup(BrowserView *opener, const Page &from, QWebEngineNewWindowRequest &request) : QDialog(opener), m_page(from.profile(), opener, from.requests), m_view(&m_page)
    {
        setObjectName("BrowserPopup");
        m_page.isWebOnly = from.isWebOnly;
        auto *address = new QLineEdit;
        address->setReadOnly(true);
        address->setAccessibleName(tr("Address"));
        setLayout(fill(column({address, grow(panel(fill(column({grow(&m_view)}, 0))))}, 0)));
        const QSize asked = request.requestedGeometry().size();
        const QSize wanted = asked.isEmpty() ? opener->size().expandedTo({640, 520}) : asked + QSize(0, address->sizeHint().height());
        resize(wanted.expandedTo({320, 240}).boundedTo(screen()->availableSize()));
        connect(&m_page, &QWebEnginePage::urlChanged, address, [address](const QUrl &url) {
            address->setText(url.toString(QUrl::RemoveUserInfo | QUrl::FullyEncoded));
            address->setCursorPosition(0);
        });
        connect(&m_page, &QWebEnginePage::titleChanged, this, &QWidget::setWindowTitle);
        connect(&m_page, &QWebEnginePage::windowCloseRequested, this, &Popup::leave);
        connect(m_page.profile(), &QWebEngineProfile::downloadRequested, this, [this](const QWebEngineDownloadRequest *download) {
            if (download->url().matches(m_page.last, QUrl::RemoveFragment) && !m_page.history()->count()) // it was opened for this alone
                leave();
        });
        connect(&m_page, &QWebEnginePage::loadingChanged, this, [this](const QWebEngineLoadingInfo &info) {
            const bool isForOthers = info.url().scheme() == u"mailto" || info.url().scheme() == u"tel";
            if (isForOthers && info.status() == QWebEngineLoadingInfo::LoadStoppedStatus && !m_page.history()->count())
                leave(); // it would stay empty
        });
        connect(&m_page, &QWebEnginePage::printRequested, this, [this] {
            if (std::exchange(m_prints, true)) // from now on, as its page may close it right after
                return;
            QTimer::singleShot(0, this, [this] {
                if (!m_page.ask([this] { return print(); }))
                    endPrinting();
            });
        });
        connect(&m_view, &QWebEngineView::printFinished, this, [this] {
            m_page.endPrinting();
            endPrinting();
            zqHtmlPreview::CheckPdf(m_printer->outputFileName()); // it may throw
        }, Qt::QueuedConnection);
        guard(m_page, opener);
        request.openIn(&m_page);
        m_view.setFocus();
        if (request.requestedUrl().scheme() == u"about")
            showWritten(from.url());
        else
            showEmpty(from.url());
    }

    // Its opener goes. False: so may this one.
    bool outlives()
    {
        if (m_prints) {
            setParent(nullptr, windowFlags());
            leave();
        }
        return m_prints;
    }

    // What a page asks for: no devices, no windows that the user didn't call, and only log-ins that are known.
    static void guard(Page &page, BrowserView *owner)
    {
        connect(&page, &QWebEnginePage::featurePermissionRequested, &page, [&page](const QUrl &site, QWebEnginePage::Feature feature) {
            page.setFeaturePermission(site, feature, QWebEnginePage::PermissionDeniedByUser);
        });
        connect(&page, &QWebEnginePage::proxyAuthenticationRequired, &page,
                [last = EngineProxy::LogIn()](const QUrl &, QAuthenticator *question, const QString &host) mutable {
                    EngineProxy::instance().answer(host, *question, last);
                });
        // The log-in that the user has given for this server, but once: what is refused would be sent again and again, as would an empty one
        // for an untouched question, until the server locks the user out.
        connect(&page, &QWebEnginePage::authenticationRequired, &page,
                [&page, sent = QHash<QString, std::optional<platform::HttpLogin>>()](const QUrl &url, QAuthenticator *question) mutable {
                    const QString server = url.toString(QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery | QUrl::RemoveFragment);
                    // A stranger's page, or an advertisement in the user's own, may hold, lead to, or open one of his site that deletes something.
                    const bool isOwn = isSameServer(url, page.requestedUrl()) && !page.requests.byStrangers.contains(url);
                    const auto next = isOwn ? platform::findLogin({.server = server, .realm = question->realm()}, sent[server], false) : std::nullopt;
                    *question = {};
                    if (!next)
                        return;
                    sent[server] = next;
                    question->setUser(QString::fromUtf8(next->user));
                    question->setPassword(QString::fromUtf8(next->password));
                });
        connect(&page, &QWebEnginePage::newWindowRequested, &page, [&page, owner = QPointer(owner)](QWebEngineNewWindowRequest &request) {
            if (!owner || page.caught)
                return;
            // In the same view the page would be gone, with all that was typed there and no way back: only where pages are just looked at
            // they come into it. Not so an empty one: what its opener writes there would end the program, see showWritten().
            const bool isTab = request.destination() != QWebEngineNewWindowRequest::InNewDialog;
            if (page.isLookedAt() && isTab && request.requestedUrl().scheme() != u"about") {
                if (page.mayShow(request.requestedUrl()))
                    request.openIn(&page);
            } else if (request.isUserInitiated())
                new Popup(owner, page, request);
        });
    }

    // Its page may ask first, for what is typed there.
    void reject() override
    {
        const QPointer there = this;
        if (mayGo(this, {&m_view}, [] { return true; }) && there)
            leave();
    }

    // Its page may ask for that at any time, and a dialog that was opened from it would go with it, as would what is being printed.
    void leave()
    {
        const QDialog *over = findChild<QDialog *>();
        if (!over && !m_prints) {
            deleteLater(); // not by closing it: one that the user has closed doesn't close again
            return QDialog::reject();
        }
        hide();
        m_isLeft = true;
        if (over)
            connect(over, &QObject::destroyed, this, &Popup::leave, Qt::QueuedConnection);
    }

private:
    // Its page may take its time. Before that comes, or in place of it, the opener may write into this window as well: its address goes then.
    void showEmpty(const QUrl &opener)
    {
        m_view.hide();
        connect(&m_page, &QWebEnginePage::loadProgress, this, [this](int percent) {
            if (m_view.isHidden() && percent > 0 && !m_page.url().isEmpty()) {
                m_view.show();
                m_view.setFocus();
            }
        });
        connect(&m_page, &QWebEnginePage::urlChanged, this, [=, this](const QUrl &url) {
            if (!url.isEmpty())
                return;
            connect(&m_page, &QWebEnginePage::loadFinished, this, [=, this](bool whole) {
                if (!whole)
                    showWritten(opener);
            }, Qt::SingleShotConnection);
        });
        show();
    }

    // What the opener writes into an empty window, as "Please wait", ends the program when it is painted (Qt 6.4). So it is loaded first.
    void showWritten(const QUrl &opener)
    {
        connect(&m_page, &QWebEnginePage::loadingChanged, this, [this](const QWebEngineLoadingInfo &info) {
            if (info.url().scheme() != u"about" && info.status() != QWebEngineLoadingInfo::LoadStartedStatus && (info.isErrorPage() || m_page.history()->count()))
                show(); // also what its opener has written over
        });
        loadWritten(opener);
    }
    void loadWritten(const QUrl &opener)
    {
        QTimer::singleShot(500, this, [=, this] { // what the opener writes meanwhile stops it, at times without a word
            if (!m_page.history()->count())
                loadWritten(opener);
            else if (!m_isLeft)
                show(); // the engine doesn't always tell that it has come
        });
        // The page that the opener wants to show next may be on its way before isLoading() tells it.
        constexpr char written[] = "window.written = () => (document.doctype ? '<!DOCTYPE html>' : '') + (document.documentElement?.outerHTML ?? '');"
                                   "addEventListener('beforeunload', () => { window.goes = true; setTimeout(() => { window.goes = false }, 2000) });"
                                   "window.goes ? [] : [origin, written(), !document.querySelector('a, form, iframe, script')]";
        m_page.runJavaScript(written, QWebEngineScript::ApplicationWorld, [this, opener](const QVariant &answer) {
            const QVariantList page = answer.toList();
            if (page.isEmpty() || m_page.isLoading()) // it is closing, or another page is on its way
                return;
            // While the program loads something, the engine drops the page that the opener wants to show next. What a script loads gives way to
            // it, but has no address: no matter where there is only something to read.
            if (page[2].toBool())
                return m_page.runJavaScript("if (!window.goes) location.replace(URL.createObjectURL(new Blob([written().replace('<head>', head => head"
                                            " + `<base href=\"${document.baseURI}\">`)], {type: 'text/html;charset=utf-8'})))", QWebEngineScript::ApplicationWorld);
            // It may be an advertisement in the opener that writes, with no right to act as the page around it.
            const QUrl writer(page[0].toString());
            const bool isOpener = opener.adjusted(QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery | QUrl::RemoveFragment) == writer;
            m_page.setHtml(page[1].toString(), isOpener ? opener : writer);
        });
    }

    bool print()
    {
        zqHtmlPreview::FindPrintServer();
        m_printer = newPrinter();
        m_printer->setDocName(m_page.title());
        QPrintDialog dialog(m_printer.get(), this);
        zqHtmlPreview::ProposePdf(dialog);
        if (dialog.exec() != QDialog::Accepted)
            return false;
        if (m_page.isLoading()) // as what its opener has written
            connect(&m_page, &QWebEnginePage::loadFinished, this, &Popup::printPage, Qt::SingleShotConnection);
        else
            printPage();
        return true;
    }
    void printPage()
    {
        m_page.print(m_view, *m_printer);
    }
    void endPrinting()
    {
        m_prints = false;
        if (m_isLeft)
            leave();
    }

    Page m_page;
    QWebEngineView m_view;
    std::unique_ptr<QPrinter> m_printer;
    bool m_prints = false, m_isLeft = false;
};

// Opens a print dialog of its own.
class PrintPreview : public QPrintPreviewDialog
{
public:
    using QPrintPreviewDialog::QPrintPreviewDialog;

private:
    void childEvent(QChildEvent *event) override
    {
        if (auto *dialog = event->type() == QEvent::ChildPolished ? qobject_cast<QPrintDialog *>(event->child()) : nullptr)
            zqHtmlPreview::ProposePdf(*dialog);
        QPrintPreviewDialog::childEvent(event);
    }
};

constexpr QWebEnginePage::WebAction SavingActions[] = {
    QWebEnginePage::SavePage, QWebEnginePage::DownloadLinkToDisk, QWebEnginePage::DownloadImageToDisk, QWebEnginePage::DownloadMediaToDisk};

// The page has to go before its profile.
class Engine : public BrowserEngine
{
    using enum BrowserView::Command;

public:
    explicit Engine(BrowserView *owner) : m_owner(owner), m_page(&m_profile, owner, m_requests), m_view(&m_page)
    {
        m_profile.setUrlRequestInterceptor(&m_requests);
        m_owner->setLayout(fill(column({&m_view})));
        m_owner->setFocusProxy(&m_view);
        QObject::connect(&m_view, &QWebEngineView::loadProgress, m_owner, &BrowserView::progress);
        QObject::connect(&m_view, &QWebEngineView::loadFinished, m_owner, &BrowserView::loaded);
        // The engine's own page about a failure is written by a script: without scripts it is blank but for an empty button.
        QObject::connect(&m_page, &QWebEnginePage::loadingChanged, m_owner, [this](const QWebEngineLoadingInfo &info) {
            if (!info.isErrorPage() || m_page.settings()->testAttribute(QWebEngineSettings::JavascriptEnabled))
                return;
            const QString text = tr("%1 could not be loaded: %2").arg(info.url().toDisplayString(), info.errorString().remove("net::"));
            m_page.runJavaScript(call("(text, size) => { document.title = document.body.textContent = text;"
                                      " document.body.style = `margin: 1em; font: ${size}px sans-serif; overflow-wrap: anywhere` }",
                                      {text, 14 / m_view.zoomFactor()}), QWebEngineScript::ApplicationWorld);
        });
        // Back to the answer to a form, which the server wanted nobody to keep: sending the form again might order twice.
        QObject::connect(&m_page, &QWebEnginePage::loadingChanged, m_owner, [this](const QWebEngineLoadingInfo &info) {
            constexpr int notKept = -400;
            if (info.errorCode() == notKept)
                m_page.load(info.url());
        }, Qt::QueuedConnection);
        QObject::connect(&m_page, &QWebEnginePage::windowCloseRequested, m_owner, &BrowserView::closeRequested);
        QObject::connect(&m_view, &QWebEngineView::loadStarted, &m_print, [this] { m_print.setEnabled(false); });
        // After a link that leads to a download, or to another program, the page is still there.
        QObject::connect(&m_view, &QWebEngineView::loadFinished, &m_print, [this](bool whole) { allowPrint(whole || m_isWhole); });
        QObject::connect(&m_print, &QAction::triggered, m_owner, [this] {
            QPrintDialog dialog(printer(), m_owner);
            zqHtmlPreview::ProposePdf(dialog);
            if (dialog.exec() != QDialog::Accepted)
                return;
            if (!m_page.isLoading())
                printPage();
            else // another page is on its way since
                QObject::connect(&m_view, &QWebEngineView::loadFinished, m_owner, [this] { printPage(); }, Qt::SingleShotConnection);
        });
        QObject::connect(&m_page, &QWebEnginePage::printRequested, m_owner, [this] {
            if (!m_owner->mayFollow) // else pages are just looked at, one after the other
                m_page.ask([this] { return m_print.trigger(), true; });
        }, Qt::QueuedConnection);
        QObject::connect(&m_view, &QWebEngineView::printFinished, &m_print, [this] {
            m_page.endPrinting();
            allowPrint(m_isWhole);
        });
        QObject::connect(&m_view, &QWebEngineView::printFinished, &m_print,
                         [this] { zqHtmlPreview::CheckPdf(m_madePrinter->outputFileName()); }, Qt::QueuedConnection); // it may throw
        QObject::connect(&m_preview, &QAction::triggered, m_owner, [this] {
            QPrinter *paper = printer();
            PrintPreview dialog(paper, m_owner);
            QObject::connect(&dialog, &QPrintPreviewDialog::paintRequested, m_owner, [this, &dialog] {
                QEventLoop printing;
                QObject::connect(&m_view, &QWebEngineView::printFinished, &printing, &QEventLoop::quit, Qt::QueuedConnection);
                if (!printPage())
                    return;
                // A click that wants the pages anew meanwhile would end the program, and another wait may let it through.
                const QPointer<QWidget> focus = dialog.focusWidget();
                dialog.setEnabled(false);
                printing.exec(QEventLoop::ExcludeUserInputEvents);
                dialog.setEnabled(true);
                if (focus)
                    focus->setFocus();
            });
            dialog.exec();
        });
        QObject::connect(&m_print, &QAction::enabledChanged, &m_preview, &QAction::setEnabled);
        m_print.setEnabled(false);
        QObject::connect(&m_view, &QWebEngineView::loadStarted, m_owner, &BrowserView::started);
        QObject::connect(&m_view, &QWebEngineView::titleChanged, m_owner, &BrowserView::titleChanged);
        QObject::connect(&m_view, &QWebEngineView::urlChanged, m_owner, [this](const QUrl &url) { Q_EMIT m_owner->addressChanged(url.toString()); });
        QObject::connect(&m_page, &QWebEnginePage::linkHovered, m_owner, &BrowserView::statusChanged);
        QObject::connect(&m_page, &QWebEnginePage::renderProcessTerminated, m_owner, [this] {
            allowPrint(false);
            zqVaxoUtils::MessageToMeX(tr("Browser"), -1, tr("The page %1 has ended unexpectedly. Please load it again.").arg(address()), core::LogError);
        });
        Popup::guard(m_page, m_owner);
        // The page before would seem to be the one that was asked for.
        QObject::connect(&m_profile, &QWebEngineProfile::downloadRequested, m_owner, [this](QWebEngineDownloadRequest *download) {
            const QUrl file = download->url();
            if (!m_isAsked || m_savesDownloads || !file.matches(m_page.last, QUrl::RemoveFragment))
                return;
            const QString text = tr("%1 is no web page, but a file to download.").arg(file.toDisplayString());
            m_page.setHtml("<title>" + text.toHtmlEscaped() + "</title><body style='margin: 1em; font: " + QString::number(14 / m_view.zoomFactor())
                           + "px sans-serif; overflow-wrap: anywhere'>" + text.toHtmlEscaped(), file);
        });
        QObject::connect(&m_page, &QWebEnginePage::urlChanged, m_owner, [this] { m_isAsked = false; });
        // The engine looks for another proxy only once a request has gone: one goes ahead of the next page, to nobody.
        QObject::connect(&EngineProxy::instance(), &EngineProxy::changed, m_owner, [this] {
            auto scout = new QWebEnginePage(&m_profile, &m_page);
            QObject::connect(scout, &QWebEnginePage::loadFinished, m_owner, [this, scout] {
                scout->deleteLater();
                if (m_scout != scout)
                    return;
                m_scout = nullptr;
                if (const auto address = std::exchange(m_next, {}))
                    load(*address);
            });
            m_scout = scout;
            scout->load(QUrl("http://127.0.0.1:65535/"));
        });

        const struct { BrowserView::Command command; QString text; const char *picture; } looks[] = {
            {Back, tr("Back"), "main/navigate/previos"}, {Forward, tr("Forward"), "main/navigate/next"}, {Stop, tr("Stop"), "main/stop3"},
            {Reload, tr("Refresh"), "main/reload4"}, {Print, tr("&Print..."), "main/edit/print"}, {SaveAs, tr("Save &As..."), "main/edit/save"},
            {Preview, tr("Preview"), "main/edit/preview"},
        };
        for (const auto &look : looks) {
            action(look.command)->setText(look.text);
            action(look.command)->setIcon(zqStSkins::icon(look.picture));
        }
        for (const auto saving : SavingActions)
            m_page.action(saving)->setVisible(false);
    }
    void leave() override
    {
        if (m_scout)
            m_scout->disconnect(m_owner);
        m_page.caught = {};
        const std::shared_ptr<Engine> held(this); // by each page that is being printed
        for (QDialog *popup : m_owner->findChildren<QDialog *>("BrowserPopup", Qt::FindDirectChildrenOnly)) {
            if (static_cast<Popup *>(popup)->outlives())
                QObject::connect(popup, &QObject::destroyed, popup, [held] {});
            else
                delete popup; // before the profile
        }
        if (m_page.isPrinting())
            QObject::connect(&m_view, &QWebEngineView::printFinished, &m_view, [held] {},
                             Qt::ConnectionType(Qt::QueuedConnection | Qt::SingleShotConnection));
        if (held.use_count() > 1)
            m_view.setParent(nullptr);
    }

    void load(const QString &address) override
    {
        if (m_scout) {
            m_next = address;
            return;
        }
        m_page.setKept(false);
        m_isAsked = true;
        m_view.load(QUrl::fromUserInput(address));
    }
    void setSiteFolder(const QString &folder) override
    {
        m_requests.folder = folder.isEmpty() ? QString() : QDir::cleanPath(folder);
    }
    void makePreview(int pageWidth) override
    {
        m_page.isPreview = true;
        QWebEngineSettings *settings = m_page.settings();
        settings->setAttribute(QWebEngineSettings::JavascriptEnabled, false);
        settings->setAttribute(QWebEngineSettings::PluginsEnabled, false);
        settings->setAttribute(QWebEngineSettings::ShowScrollBars, !pageWidth);
        m_page.setAudioMuted(true);
        m_pageWidth = pageWidth;
        // Each site begins with a scale of its own.
        QObject::connect(&m_view, &QWebEngineView::urlChanged, m_owner, [this] { fitWidth(); });
    }
    void catchForms(std::function<void(const BrowserView::Submission &)> caught) override
    {
        m_page.caught = std::move(caught);
        m_page.scripts().clear();
        if (!m_page.caught)
            return;
        QWebEngineScript watcher;
        watcher.setSourceCode(QString::fromLatin1(FormWatcher));
        watcher.setWorldId(QWebEngineScript::ApplicationWorld);
        watcher.setInjectionPoint(QWebEngineScript::DocumentCreation);
        watcher.setRunsOnSubFrames(true);
        m_page.scripts().insert(watcher);
    }
    void keepToWeb() override
    {
        m_page.isWebOnly = true;
    }
    void saveDownloads() override
    {
        m_savesDownloads = true;
        m_profile.settings()->setAttribute(QWebEngineSettings::JavascriptCanAccessClipboard, true); // to write: pages have buttons "Copy"
        for (const auto saving : SavingActions)
            m_page.action(saving)->setVisible(true);
        // Whoever asks a download for its page ends the program when that is gone, as a window that was closed while a report was made.
        QObject::connect(&m_profile, &QWebEngineProfile::downloadRequested, m_owner, [this](QWebEngineDownloadRequest *download) { m_page.save(*download); });
    }
    void watchForms(BrowserView::FormFiller fill) override
    {
        QTimer &timer = m_formWatch;
        timer.disconnect();
        timer.stop();
        if (!fill)
            return;
        QObject::connect(&timer, &QTimer::timeout, m_owner, [this, fill] {
            if (m_owner->isVisible())
                scanForms(fill, true);
        });
        timer.start(250);
    }
    void scanForms(const BrowserView::FormFiller &fill, bool onlyNew) override
    {
        for (const auto *view : m_owner->findChildren<QWebEngineView *>()) // also what the page has opened
            scanForms(*view->page(), fill, onlyNew);
    }
    void scanForms(QWebEnginePage &page, const BrowserView::FormFiller &fill, bool onlyNew)
    {
        const QPointer there = m_owner;
        const QString ticket = QUuid::createUuid().toString();
        page.runJavaScript(call(FieldFinder, {onlyNew, ticket}), QWebEngineScript::ApplicationWorld, [=, &page](const QVariant &answer) {
            if (!there)
                return;
            QJsonArray values;
            for (const QVariant &each : answer.toList()) { // none when the page is going
                const QVariantMap field = each.toMap();
                const auto text = [&](const char *name) { return field[name].toString(); };
                const std::optional<QString> value = fill({text("address"), text("name"), text("id"), text("type"), text("value")});
                values += value ? QJsonValue(*value) : QJsonValue();
            }
            if (!values.isEmpty())
                page.runJavaScript(call(FieldWriter, {ticket, values}), QWebEngineScript::ApplicationWorld);
        });
    }
    void fitWidth() override
    {
        if (m_pageWidth)
            m_view.setZoomFactor(std::clamp(double(m_owner->width()) / m_pageWidth, 0.25, 5.0));
    }
    void showPage(const QString &html, const QString &address) override
    {
        // Without scripts some pages hide all that they hold.
        static const QRegularExpression scripts("(?is)<(script|noscript)\\b.*?(?:</\\1>|\\z)");
        static const QRegularExpression begin("(?i)^\\s*(<!doctype[^>]*>)?\\s*(<html\\b[^>]*>)?\\s*(<head\\b[^>]*>)?");
        const QString page = QString(html).remove(scripts);
        const qsizetype head = begin.match(page).capturedEnd();
        const QString base = "<base href=\"" + address.toHtmlEscaped() + "\">";
        // setHtml() shows nothing of a long page.
        platform::writeFile(m_folder.filePath("page.html"), (u'\uFEFF' + page.first(head) + base + page.sliced(head)).toUtf8());
        m_next.reset();
        m_page.setKept(true);
        m_page.load(QUrl::fromLocalFile(m_folder.filePath("page.html")));
    }
    QString address() const override
    {
        return m_view.url().toString();
    }
    QString title() const override
    {
        return m_view.title();
    }
    bool mayGo(const std::function<bool()> &mayAsk) override
    {
        const QPointer owner = m_owner;
        const auto views = owner->findChildren<QWebEngineView *>(); // also what the page has opened
        bool isAsked = false;
        const bool mayGo = zqie::mayGo(owner, views, [&] { return isAsked = mayAsk(); });
        if (mayGo && isAsked && owner) {
            for (QDialog *popup : owner->findChildren<QDialog *>("BrowserPopup"))
                static_cast<Popup *>(popup)->leave(); // it would ask again when the session ends
        }
        return mayGo;
    }
    QAction *action(BrowserView::Command command) override
    {
        constexpr QWebEnginePage::WebAction actions[] = {
            QWebEnginePage::Back, QWebEnginePage::Forward, QWebEnginePage::Stop, QWebEnginePage::Reload, {}, QWebEnginePage::SavePage};
        return command == Print ? &m_print : command == Preview ? &m_preview : m_page.action(actions[command]);
    }
    QList<BrowserView::Visit> history(BrowserView::Command direction) const override
    {
        const QWebEngineHistory *pages = m_page.history();
        const int step = direction == Back ? -1 : 1, current = pages->currentItemIndex();
        QList<BrowserView::Visit> visits;
        for (int i = current + step; i >= 0 && i < pages->count(); i += step)
            visits += {i - current, pages->itemAt(i).title(), pages->itemAt(i).url().toString()};
        return visits;
    }
    bool travelTo(int offset) override
    {
        QWebEngineHistory *pages = m_page.history();
        const int index = pages->currentItemIndex() + offset;
        if (index < 0 || index >= pages->count())
            return false;
        pages->goToItem(pages->itemAt(index));
        return true;
    }
    void clearHistory() override
    {
        m_page.history()->clear();
    }
    void setContextMenu(BrowserView::ContextMenu menu) override
    {
        m_view.menu = menu;
    }
    void find(const QString &text) override
    {
        m_page.findText(text);
    }
    void runScript(const QString &script, std::function<void(const QVariant &)> done) override
    {
        m_page.runJavaScript(script, [done, there = QPointer(m_owner)](const QVariant &value) {
            if (done && there)
                done(value);
        });
    }

private:
    // Made when it is needed, since it asks the print server.
    QPrinter *printer()
    {
        zqHtmlPreview::FindPrintServer();
        if (!m_madePrinter)
            m_madePrinter = newPrinter();
        m_madePrinter->setDocName(m_page.title());
        zqHtmlPreview::ForgetPrintChoices(*m_madePrinter);
        return m_madePrinter.get();
    }
    // The engine prints one thing at a time, and drops what comes meanwhile.
    void allowPrint(bool isWhole)
    {
        m_isWhole = isWhole;
        m_print.setEnabled(isWhole && !m_page.isPrinting());
    }
    // False: the page's process has ended, or another page is on its way. To print then would end the program.
    bool printPage()
    {
        if (m_page.isLoading() || m_page.isPrinting() || !m_page.renderProcessPid())
            return false;
        m_page.print(m_view, *m_madePrinter);
        allowPrint(m_isWhole);
        return true;
    }

    BrowserView *const m_owner;
    Requests m_requests;
    QWebEngineProfile m_profile; // without a name nothing is kept on disk
    Page m_page;
    View m_view;
    QTemporaryDir m_folder; // of the kept page
    std::unique_ptr<QPrinter> m_madePrinter;
    QAction m_print{tr("&Print...")}, m_preview{tr("Preview")};
    QTimer m_formWatch;
    QPointer<QWebEnginePage> m_scout; // while it is under way,
    std::optional<QString> m_next;    // and the address that waits for it
    int m_pageWidth = 0;
    bool m_isWhole = false; // the page is there
    bool m_isAsked = false; // the program has, and no page has come yet
    bool m_savesDownloads = false;
};

} // namespace
} // namespace zqie

extern "C" void StartBrowserEngine()
{
    // With OpenGL the first browser would have its whole window made anew, and drawn through the graphics driver from then on.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
    // The helper that would start graphics processes has nothing to do then.
    QByteArray flags = qgetenv("QTWEBENGINE_CHROMIUM_FLAGS") + " --no-unsandboxed-zygote";
    if (!geteuid())
        flags += " --no-sandbox"; // or it doesn't start at all
    // Containers often have too little of it, and the engine would end the program.
    constexpr qint64 enough = 512 << 20;
    if (const char *shared = "/dev/shm"; access(shared, W_OK) != 0 || QStorageInfo(shared).bytesAvailable() < enough)
        flags += " --disable-dev-shm-usage";
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", flags.trimmed());
    zqie::EngineProxy::instance();
    const QWebEngineProfile first; // the engine comes with it, and stays
}

extern "C" void FinishPrinting()
{
    using namespace std::chrono_literals;
    for (const QDeadlineTimer patience(10s); zqie::Page::isAnyPrinting() && !patience.hasExpired();)
        platform::waitFor({}, 50ms);
    if (zqie::Page::isAnyPrinting()) // then the engine can't end in order
        qAddPostRoutine([] { std::quick_exit(0); });
}

extern "C" zqie::BrowserEngine *NewBrowserEngine(zqie::BrowserView *view)
{
    return new zqie::Engine(view);
}
