/*
 * Keeps a stack of splash records and shows the last one in a single form. The public functions
 * name a record by its id and go through onMain(), so that the stack is touched on the main thread
 * alone and needs no lock. A change of order builds a new form in showTop(), while a change of
 * content goes through change() and fills the present one. MailSplash ties a splash to a stop
 * request, and Closed disables widgets for as long as it lives.
 */
#include "zqDialogUtils/uSplashFactory.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/uSkinManager.h"
#include <QApplication>
#include <QDialog>
#include <QEvent>
#include <QGraphicsDropShadowEffect>
#include <QPointer>
#include <QProgressBar>
#include <QScreen>
#include <list>

using namespace zqStSkinCtrls;

namespace zqDialogUtils {

namespace {

struct Record
{
    quint32 id;
    QString text, button;
    SplashClick click;
    // Becomes null when the widget is destroyed; the splash then goes to the middle of the screen.
    QPointer<QWidget> over;
    int percent = -1;
    bool enabled = true;
};

class SplashForm : public QWidget
{
public:
    explicit SplashForm(QWidget *over);
    void show(const Record &splash);

private:
    void centre();
    bool eventFilter(QObject *, QEvent *event) override;

    QLabel *m_text = new QLabel, *m_percent = styled("smalltext", new QLabel);
    QPushButton *m_button;
    QProgressBar *m_bar = new QProgressBar;
};

struct
{
    std::list<Record> stack; // the last one is shown
    // A child of the widget it covers, which may delete it first.
    QPointer<SplashForm> form;
    quint32 lastId = 0;

    Record *find(quint32 id)
    {
        const auto found = std::find_if(stack.begin(), stack.end(), [id](const Record &each) { return each.id == id; });
        return found == stack.end() ? nullptr : &*found;
    }
    void showTop()
    {
        if (form)
            form->hide(); // else its shadow stays
        if (form && !form->findChild<QDialog *>()) // those that were opened from it last longer
            delete form;
        if (stack.empty())
            return;
        // The splash stands inside the tool window that waits, so that both disappear behind another one.
        QWidget *over = stack.back().over;
        // Climbs from a narrow part to one at least 420 wide, or to the window: a list of 300 in a
        // panel of 900 puts the splash over the panel.
        while (over && !over->isWindow() && over->width() < 420)
            over = over->parentWidget();
        form = new SplashForm(over && over->window()->isVisible() ? over : nullptr);
        form->show(stack.back());
    }
    void click()
    {
        const Record top = stack.back(); // the handler may hide it
        if (top.click)
            top.click(top.id);
    }
} splashes;

SplashForm::SplashForm(QWidget *over) : QWidget(over, over ? Qt::Widget : Qt::SplashScreen)
{
    setObjectName("SplashForm");
    setProperty("skin", "popup");
    setFocusPolicy(Qt::NoFocus);
    m_button = button({}, [] { splashes.click(); });
    m_button->setAutoDefault(false); // a dialog below would lose its own main button
    ignoreTyping(this); // the Enter that began the work doesn't stop it
    m_bar->setTextVisible(false);
    auto layout = column({row({grow(m_text), m_percent, m_button}), m_bar});
    layout->setContentsMargins(16, 12, 16, 12);
    setLayout(layout);
    if (!over)
        return;
    auto shadow = new QGraphicsDropShadowEffect(this);
    shadow->setOffset(0, 4);
    shadow->setBlurRadius(16);
    shadow->setColor(QColor(29, 39, 44, 41));
    setGraphicsEffect(shadow);
    over->installEventFilter(this);
}

// Painted at once, since the caller may be at work until it hides the splash.
void SplashForm::show(const Record &splash)
{
    m_text->setText(splash.text);
    m_percent->setText(splash.percent < 0 ? QString() : QString("%1%").arg(splash.percent));
    m_button->setVisible(bool(splash.click));
    m_button->setText(splash.button);
    m_button->setEnabled(splash.enabled);
    // A range from 0 to 0 makes QProgressBar show that it is busy without telling how far.
    m_bar->setRange(0, splash.percent < 0 ? 0 : 100);
    m_bar->setValue(splash.percent);
    centre();
    setVisible(true);
    raise();
    repaint();
}

void SplashForm::centre()
{
    const QRect room = parentWidget() ? parentWidget()->rect() : QApplication::primaryScreen()->availableGeometry();
    // sizeHint() must already count the new text. The form is at least 400 wide and doesn't shrink
    // when a shorter text comes, but keeps 16 free: in a room of 380 it gets 364.
    layout()->activate();
    const QSize size = sizeHint().expandedTo({std::max(width(), 400), 0}).boundedTo(room.size() - QSize(16, 16));
    setGeometry(QRect(room.center() - QPoint(size.width() / 2, size.height() / 2), size));
}

bool SplashForm::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Resize)
        centre();
    return false;
}

template <class Call> auto onMain(Call call)
{
    // Called directly here, as waiting for the own thread would never end. From another thread
    // callMain() must not return before the call has run, since `call` and `result` lie on this
    // stack.
    if (platform::isMainThread())
        return call();
    decltype(call()) result{};
    platform::callMain([&] { result = call(); });
    return result;
}

// Changes the splash and shows that, when it is on top.
bool change(quint32 id, const std::function<void(Record &)> &how)
{
    return onMain([&] {
        Record *found = splashes.find(id);
        if (!found)
            return false;
        how(*found);
        // A covered splash only has its record changed; showTop() shows the new state when it is
        // uppermost again.
        if (found == &splashes.stack.back() && splashes.form)
            splashes.form->show(*found);
        return true;
    });
}

} // namespace

quint32 ShowSplashDef(const QString &text, QWidget *over)
{
    return ShowSplashDef(text, {}, {}, over);
}

quint32 ShowSplashDef(const QString &text, const QString &button, SplashClick click, QWidget *over)
{
    return onMain([&] {
        splashes.stack.push_back({++splashes.lastId, text, button, std::move(click), over});
        splashes.showTop();
        return splashes.lastId;
    });
}

quint32 ShowSplash(quint32 splash)
{
    return onMain([=] {
        auto &stack = splashes.stack;
        const auto found = std::find_if(stack.begin(), stack.end(), [=](const Record &each) { return each.id == splash; });
        if (found == stack.end())
            return 0u;
        // splice() moves the record without copying it, so pointers to it stay valid.
        stack.splice(stack.end(), stack, found);
        splashes.showTop();
        return splash;
    });
}

bool HideSplash(quint32 &splash)
{
    // Ids begin at 1, so a second call with the zeroed variable finds nothing and returns false.
    const quint32 id = std::exchange(splash, 0);
    return onMain([=] {
        // Asked before the removal, after which the last record is another one. A covered splash
        // goes without the form being rebuilt.
        const bool onTop = !splashes.stack.empty() && splashes.stack.back().id == id;
        const bool removed = splashes.stack.remove_if([=](const Record &each) { return each.id == id; });
        if (onTop)
            splashes.showTop();
        return removed;
    });
}

bool SetMessageSplash(quint32 splash, const QString &text)
{
    return change(splash, [&](Record &record) { record.text = text; });
}

bool SetProgressSplash(quint32 splash, int percent)
{
    return change(splash, [=](Record &record) { record.percent = std::min(percent, 100); });
}

bool SetCaptionButtonSplash(quint32 splash, const QString &caption)
{
    return change(splash, [&](Record &record) { record.button = caption; });
}

bool SetEnabledButtonSplash(quint32 splash, bool enabled)
{
    return change(splash, [=](Record &record) { record.enabled = enabled; });
}

bool ClickButtonSplash(quint32 splash)
{
    return onMain([=] {
        if (!splashes.find(splash))
            return false;
        splashes.click();
        return true;
    });
}

// Copies of a stop_source share one state, so the button's copy reaches the tokens that
// stopToken() gave out. m_stop has to stay declared before m_splash, which is built from it.
MailSplash::MailSplash(QWidget *over)
    : m_splash(tr("Mail transferring... Please wait."), tr("Cancel"), [stop = m_stop]() mutable { stop.request_stop(); }, over)
{
    s_all += this;
}

MailSplash::~MailSplash()
{
    // Taken out first, so that isShown() no longer counts this one when the host is told. The
    // splash itself goes after this body, with its member.
    s_all.removeOne(this);
    core::Host()->toolClosed();
}

void MailSplash::cancelAll()
{
    for (MailSplash *each : std::as_const(s_all))
        each->m_stop.request_stop();
}

Closed::Closed(const QList<QWidget *> &widgets)
{
    for (QWidget *widget : widgets) {
        // Looked up before disabling, which moves the focus away. The first widget found to hold
        // it wins.
        if (QWidget *focus = widget->window()->focusWidget(); focus && (focus == widget || widget->isAncestorOf(focus)) && !m_focus)
            m_focus = focus;
        // One that was disabled before isn't remembered, and so stays disabled afterwards.
        if (!widget->isEnabled())
            continue;
        widget->setEnabled(false);
        m_widgets += widget;
    }
}

Closed::~Closed()
{
    for (const QPointer<QWidget> &widget : std::as_const(m_widgets)) {
        if (widget)
            widget->setEnabled(true);
    }
    if (m_focus && m_focus->isVisible())
        passFocus(m_focus);
}

} // namespace zqDialogUtils

// For deliverables below the widgets, which find it by name.
extern "C" quint32 ShowSplashText(const QString &text)
{
    return zqDialogUtils::ShowSplashDef(text, QApplication::activeWindow());
}
extern "C" void SetSplashText(quint32 splash, const QString &text)
{
    zqDialogUtils::SetMessageSplash(splash, text);
}
extern "C" void HideSplashText(quint32 splash)
{
    // Only this function's copy of the id is set to 0; the caller's keeps its value.
    zqDialogUtils::HideSplash(splash);
}
