#include "Coreforms/Plugform.h"
#include "Coreforms/Plugformbase.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "framework/contracts/Host.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/EndInOrder.h"
#include "platform/threads/Messages.h"
#include "zqUtils/uPropertyStorage.h"
#include <QAction>
#include <QApplication>
#include <QCloseEvent>
#include <QDialog>
#include <QEventLoop>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QThread>
#include <QTimer>

namespace Coreforms {

constexpr char NormalPlace[] = "normalPlace", LastDay[] = "lastDay";

class PluginFormExtension : public core::TPluginExtension<core::IPluginForm>
{
public:
    explicit PluginFormExtension(TPluginForm *window) : TPluginExtension(window->GetPluginHelper()), m_window(window) {}

    Answer ask(const Guid &wanted) override
    {
        const Answer own = TPluginExtension::ask(wanted);
        return own || !m_window ? own : m_window->ask(wanted);
    }
    QWidget *GetWindow() const override { return m_window; }
    Ref<core::ISiteGeneric> GetSite() const override { return m_window ? m_window->GetSiteGeneric() : nullptr; }
    bool CanClose() override
    {
        if (!m_window)
            return true;
        m_window->m_hostAsks = true;
        if (m_window->parentWidget()->close())
            return true;
        if (m_window)
            m_window->m_hostWaits = std::exchange(m_window->m_hostAsks, false);
        return false;
    }
    void Terminate() override
    {
        if (m_window)
            Q_EMIT m_window->OnPluginFormTerminate();
    }

    Answer own(const Guid &wanted) { return TPluginExtension::ask(wanted); }
    void windowGone() { m_window = nullptr; }

private:
    QPointer<TPluginForm> m_window;
};

// The host's area with the tools' windows.
class WindowArea : public QObject
{
public:
    explicit WindowArea(QMdiArea *area) : QObject(area), m_area(area)
    {
        // Queued, since a new window is first registered by the host.
        connect(area, &QMdiArea::subWindowActivated, this, [this] { activate(current()); }, Qt::QueuedConnection);
        area->setProperty(LastDay, QDate::currentDate());
        connect(qApp, &QGuiApplication::applicationStateChanged, this, &WindowArea::comeBack);
    }

    void add(TPluginForm *window);
    void remove(TPluginForm *window);
    void discard(TPluginForm *window); // it could not start up
    bool eventFilter(QObject *place, QEvent *event) override; // remembers where it is while it isn't maximised

private:
    TPluginForm *current() const
    {
        const auto *place = m_area->currentSubWindow();
        return place ? qobject_cast<TPluginForm *>(place->widget()) : nullptr;
    }
    QMdiSubWindow *lastUsedBut(const QWidget *place) const;
    void activate(TPluginForm *window);
    void comeBack(Qt::ApplicationState state);
    void stateChanged(TPluginForm *window, bool wasMaximized);

    QMdiArea *const m_area;
    QPointer<TPluginForm> m_active;
};

static QPointer<WindowArea> s_area;

void SetWindowArea(QMdiArea *area)
{
    delete s_area;
    s_area = area ? new WindowArea(area) : nullptr;
}

void WindowArea::activate(TPluginForm *window)
{
    if (window == m_active)
        return;
    const QPointer<TPluginForm> old = std::exchange(m_active, window);
    if (old)
        Q_EMIT old->OnPluginFormDeactivate();
    if (!window)
        return;
    Q_EMIT window->OnPluginFormActivate();
    if (const auto forms = core::PluginFormManager())
        forms->ActivateForm(window);
}

// Who has left Sorvane open overnight comes back to the active window, too: it may show what was so yesterday.
void WindowArea::comeBack(Qt::ApplicationState state)
{
    const QDate today = QDate::currentDate();
    if (state != Qt::ApplicationActive || m_area->property(LastDay).toDate() == today)
        return;
    m_area->setProperty(LastDay, today);
    if (m_active)
        Q_EMIT m_active->OnPluginFormActivate();
}

void WindowArea::stateChanged(TPluginForm *window, bool wasMaximized)
{
    QWidget *place = window->parentWidget();
    const auto forms = core::PluginFormManager();
    if (place->isMinimized()) { // it is no more than its button on the task bar
        place->setWindowState(wasMaximized ? Qt::WindowMaximized : Qt::WindowNoState); // for when it comes back
        place->hide();
        if (forms)
            forms->DeactivateForm(window);
    } else if (forms) {
        forms->NotifyFormState(window);
    }
}

void WindowArea::add(TPluginForm *window)
{
    activate(current()); // one that was opened just before may not have heard it yet, and must hear that it no longer is
    const QMdiSubWindow *first = m_area->currentSubWindow();
    const bool firstMaximized = first && first->isMaximized();
    window->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored); // in a small main window it shrinks, else its right side is cut off
    auto *place = m_area->addSubWindow(window);
    // Its own wish says nothing: it may be empty until it has started up. Qt has placed it by that, perhaps at the lower edge.
    place->setGeometry({{}, m_area->viewport()->size() * 0.9});
    const bool wasMaximized = zqUtils::restorePlace(place, window->PlacementKey(), true);
    place->installEventFilter(this);
    for (QAction *command : place->actions()) {
        command->setAutoRepeat(false); // Ctrl+W held for long closes one tool, not all
        QList<QKeySequence> keys = command->shortcuts();
        keys.removeAll(QKeySequence("Ctrl+F4")); // the main window's: given twice, a key does nothing
        command->setShortcuts(keys);
    }
    // Queued, since showMinimized() shows the window after it has told the new state.
    connect(
        place, &QMdiSubWindow::windowStateChanged, window,
        [this, window](Qt::WindowStates old) { stateChanged(window, old & Qt::WindowMaximized); }, Qt::QueuedConnection);
    if (first ? firstMaximized : wasMaximized)
        place->showMaximized();
    else
        place->show();
}

QMdiSubWindow *WindowArea::lastUsedBut(const QWidget *place) const
{
    auto others = m_area->subWindowList(QMdiArea::ActivationHistoryOrder);
    others.removeIf([place](const QWidget *other) { return other == place || other->isHidden(); });
    return others.isEmpty() ? nullptr : others.last();
}

void WindowArea::remove(TPluginForm *window)
{
    const QWidget *place = window->parentWidget();
    const QMdiSubWindow *first = m_area->currentSubWindow();
    const bool maximized = place->isMaximized() || (first && first->isMaximized());
    zqUtils::savePlace(place, window->PlacementKey(), place->property(NormalPlace).toRect(), maximized);
    if (m_active == window)
        activate(nullptr);
    if (QMdiSubWindow *next = first == place ? lastUsedBut(place) : nullptr) { // Qt would take any
        m_area->setActiveSubWindow(next);
        if (maximized)
            next->showMaximized(); // Qt hands that on only while the main window is in sight, and not from the tray
    }
}

void WindowArea::discard(TPluginForm *window)
{
    const QWidget *place = window->parentWidget();
    const bool maximized = place->isMaximized();
    QMdiSubWindow *next = lastUsedBut(place);
    delete place;
    if (!next)
        return;
    m_area->setActiveSubWindow(next);
    if (maximized)
        next->showMaximized();
}

bool WindowArea::eventFilter(QObject *object, QEvent *event)
{
    const auto *place = static_cast<QWidget *>(object);
    const bool moved = event->type() == QEvent::Move || event->type() == QEvent::Resize;
    if (moved && !place->isMaximized() && !place->isMinimized())
        object->setProperty(NormalPlace, place->geometry());
    return false;
}

Ref<core::IPluginExtension> findPluginForm(const Ref<core::IPluginHelper> &helper)
{
    for (const auto &open : core::InstanceManager()->Instances(core::IPluginForm::iid)) {
        if (open->GetPluginHelper() == helper && query<core::IPluginForm>(open)->GetWindow())
            return open;
    }
    return {};
}

Ref<core::IPluginExtension> openPluginForm(const WindowMaker &make)
{
    if (!s_area)
        throw Exception(tr("There is no place for the tools' windows"));
    TPluginForm *window = make();
    try {
        s_area->add(window);
        window->StartUp();
    } catch (...) {
        s_area->discard(window);
        throw;
    }
    return query<core::IPluginExtension>(window);
}

TPluginForm::TPluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
    : m_helper(helper), m_site(query<core::ISiteGeneric>(context)), m_self(this, [](TPluginForm *) {}),
      m_extension(std::make_shared<PluginFormExtension>(this))
{
    SetSiteGeneric(m_site);
    setWindowIcon(helper->Info().Image("default"));
}

TPluginForm::~TPluginForm()
{
    m_extension->windowGone();
}

void TPluginForm::SetSiteGeneric(const Ref<core::ISiteGeneric> &project)
{
    m_site = project;
    const QString &tool = m_helper->Info().shortCaption;
    setWindowTitle(m_site ? tool + " :: " + m_site->GetDescription() + " :: " + platform::readableUrl(m_site->GetUrl()) : tool);
}

Answer TPluginForm::ask(const Guid &wanted)
{
    return m_extension->own(wanted);
}

QString TPluginForm::PlacementKey() const
{
    return m_helper->Info().name + "\\UI\\MainForm";
}

void TPluginForm::KeepHostOpen()
{
    if (m_hostAsks || m_hostWaits)
        core::Host()->toolRefused();
    m_hostAsks = m_hostWaits = m_closing = false;
    m_closingNotice.reset();
}

void TPluginForm::closeWhenDone(std::shared_ptr<void> notice)
{
    m_closing = true;
    m_closingNotice = std::move(notice);
}

void TPluginForm::workDone()
{
    if (m_closing) // queued: who ended it still has the window in hand
        QMetaObject::invokeMethod(this, [this] { m_closing && close(); }, Qt::QueuedConnection);
}

// Those of ShowModalOnlyForm() whose callers still wait, whatever their windows: each one waits for the later ones as well.
struct Question
{
    const TPluginForm *window;
    QPointer<QDialog> dialog; // none: it is answered
};
static QList<Question> s_questions;

// Cancels the window's and the later ones as Escape does. False: one has refused.
static bool cancelQuestionsFrom(const TPluginForm *window)
{
    for (qsizetype i = s_questions.size(); i-- > 0;) {
        if (QDialog *const dialog = s_questions[i].dialog)
            dialog->reject();
        if (s_questions[i].dialog)
            return false;
        if (s_questions[i].window == window)
            break;
    }
    return true;
}

// So that the user sees what the answer to an earlier one waits for.
static void bringLaterQuestionForward(qsizetype place)
{
    for (qsizetype i = s_questions.size(); --i > place;) {
        if (!s_questions[i].dialog)
            continue;
        auto *tool = static_cast<QMdiSubWindow *>(s_questions[i].window->parentWidget());
        tool->show();
        return tool->mdiArea()->setActiveSubWindow(tool);
    }
}

int TPluginForm::ShowModalOnlyForm(QDialog *dialog)
{
    if (m_dialog || dialog->isVisible())
        throw Exception(tr("Another question is still open in this window"));
    QEventLoop loop;
    const QPointer<TPluginForm> window = this;
    dialog->setParent(this, dialog->windowFlags());
    const qsizetype place = s_questions.size();
    const auto end = [&loop, place](int result) {
        s_questions[place].dialog = nullptr;
        loop.exit(result);
    };
    connect(dialog, &QDialog::finished, &loop, end);
    connect(dialog, &QDialog::finished, &loop, [place] { bringLaterQuestionForward(place); });
    connect(dialog, &QObject::destroyed, &loop, [end] { end(QDialog::Rejected); });
    connect(this, &TPluginForm::OnPluginFormActivate, &loop, [dialog] { dialog->show(); });
    connect(this, &TPluginForm::OnPluginFormDeactivate, &loop, [dialog] { dialog->hide(); });
    connect(qApp, &QGuiApplication::commitDataRequest, &loop, [dialog] { dialog->reject(); }); // hidden, it would keep the log-out waiting
    m_dialog = dialog;
    setEnabled(false);
    dialog->setEnabled(true); // it went with its parent
    s_questions.append({this, dialog});
    dialog->show();
    const int result = loop.exec();
    s_questions.resize(place);
    if (window) {
        m_dialog = nullptr;
        setEnabled(true);
        if (m_hostWaits) // for this window, once the caller has gone on
            QMetaObject::invokeMethod(this, [this] { m_dialog || close(); }, Qt::QueuedConnection);
    }
    return result;
}

// When the dialog that runs now has ended: its caller would return into a window that has gone.
static void closeLater(TPluginForm *window, int loopLevel = QThread::currentThread()->loopLevel())
{
    QTimer::singleShot(50, window, [=] {
        const bool hasEnded = QThread::currentThread()->loopLevel() < std::max(loopLevel, 2); // a desktop's own dialog has no loop of Qt's
        hasEnded ? void(window->close()) : closeLater(window, loopLevel);
    });
}

void TPluginForm::closeEvent(QCloseEvent *event)
{
    event->ignore();
    if (m_dialog) {
        if (m_hostAsks && cancelQuestionsFrom(this))
            return;
        QApplication::beep();
        m_dialog->raise();
        m_dialog->activateWindow();
        KeepHostOpen();
        return;
    }
    if (m_asking) // the question is still open
        return;
    const QList<QDialog *> dialogs = findChildren<QDialog *>();
    const bool hasDialog = std::any_of(dialogs.begin(), dialogs.end(), [](const QDialog *each) { return each->isModal(); })
        || (m_closing && QApplication::activeModalWidget()); // most belong to the main window, whichever tool has opened them
    if (hasDialog && platform::runsDialog())
        return closeLater(this);
    m_asking = true;
    const auto asked = qScopeGuard([this] { m_asking = false; });
    try {
        if (!CloseQuery())
            return;
    } catch (...) {
        KeepHostOpen();
        throw;
    }
    event->accept();
    m_closing = false;
    m_closingNotice.reset();
    end();
    if (auto *place = qobject_cast<QMdiSubWindow *>(parentWidget()))
        place->close(); // when only its content was closed
}

void TPluginForm::end()
{
    const auto attempt = [this](auto &&step) { // it goes, whatever fails
        try {
            step();
        } catch (...) {
            core::logError(m_helper->Info().name, platform::currentExceptionText());
        }
    };
    attempt([this] {
        if (s_area)
            s_area->remove(this);
    });
    attempt([this] {
        if (const auto forms = core::PluginFormManager())
            forms->UnregisterForm(this);
        else
            m_extension->Terminate();
    });
    attempt([this] { DeStartUp(); });
    m_extension->windowGone();
    if (m_hostWaits)
        core::Host()->toolClosed();
}

} // namespace Coreforms

#include "moc_Plugform.cpp"
