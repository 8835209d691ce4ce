/*
 * Builds ready-made pieces of windows, from banners, notice bars and hints to switches, tabs,
 * buttons and scroll areas. A builder hands back a widget for the caller to lay out, with its look
 * picked by the "skin" property. Behaviour added to an existing widget sits in small objects that
 * filter events and are owned, directly or not, by that widget or its window. A ViewSwitch numbers
 * its buttons from 0 and emits changed() with the number, which pages() uses as the index of the
 * page to show.
 */
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include <QAbstractItemView>
#include <QApplication>
#include <QButtonGroup>
#include <QClipboard>
#include <QKeyEvent>
#include <QMenu>
#include <QPointer>
#include <QScrollBar>
#include <QShortcut>
#include <QTabBar>

namespace zqStSkinCtrls {

namespace {

struct Kind
{
    const char *skin, *picture;
};

// The value of a Notice is the index, so the rows have to stand in the order of its kinds.
const Kind &kindOf(Notice notice)
{
    static const Kind kinds[] = {
        {"notice", "information"}, {"notice ok", "success"}, {"notice warning", "warning"}, {"notice error", "error"}};
    return kinds[int(notice)];
}

QLabel *mark(Notice notice)
{
    auto label = new QLabel;
    const QByteArray file = zqStSkins::SkinManager().ReadFile(QString("image/skin/%1.svg").arg(kindOf(notice).picture));
    label->setPixmap(zqStSkins::PictureFromSvg(file).pixmap(QSize(16, 16), qApp->devicePixelRatio()));
    label->setFixedSize(16, 20);
    return label;
}

// The field's hint: it lies over the window below the field, so nothing moves.
class Hint : public QWidget
{
public:
    // m_skin takes the field's look before the body overwrites it with "wrong"; the event filter
    // puts it back. The window is the parent, since the field would clip the hint.
    Hint(QWidget *field, const QString &why) : QWidget(field->window()), m_field(field), m_skin(field->property("skin"))
    {
        setProperty("skin", "hint");
        auto sentence = text(why, "hint_wrong");
        auto inside = row({mark(Notice::Error), grow(sentence)});
        inside->setAlignment(inside->itemAt(0)->widget(), Qt::AlignTop);
        inside->setContentsMargins(8, 6, 8, 6);
        setLayout(inside);
        field->setProperty("skin", "wrong");
        const int width = qMax(field->width(), 240);
        QPoint below = field->mapTo(window(), QPoint(0, field->height() + 4));
        // In a window 500 wide, a field 100 wide at 400 gets a hint 240 wide at min(400, 252) =
        // 252. In a window 200 wide the limit is -48, so 0 wins and the start of the sentence
        // stays in view.
        below.setX(std::max(std::min(below.x(), window()->width() - width - 8), 0)); // also for a short field at the edge
        // The layout has to be set by now: heightForWidth() asks it for the height.
        setGeometry(QRect(below, QSize(width, heightForWidth(width))));
        raise();
        show();
        // On the application, so that a click or key in other widgets ends the hint too.
        qApp->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        const auto type = event->type();
        if (type == QEvent::MouseButtonPress || type == QEvent::NonClientAreaMouseButtonPress || type == QEvent::KeyPress) {
            // Comes first, so that the hint reacts once: a key press can pass the filter again on
            // its way up to parent widgets.
            qApp->removeEventFilter(this);
            // The hint belongs to the window and may outlive the field, in which case the QPointer
            // is null.
            if (m_field)
                m_field->setProperty("skin", m_skin);
            hide();
            // Deleted later because its own method is still running. The event then goes on, so
            // the click or key still does its work.
            deleteLater();
        }
        return false;
    }

    QPointer<QWidget> m_field;
    QVariant m_skin;
};

// Takes the Copy key before the list does, which by itself would copy the current item alone.
class Copying : public QObject
{
public:
    explicit Copying(QAbstractItemView *list) : QObject(list), m_list(list) { list->installEventFilter(this); }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() != QEvent::KeyPress || !static_cast<QKeyEvent *>(event)->matches(QKeySequence::Copy))
            return false;
        // Gives the rows selected across all columns, each with its cell in the current column, or
        // in column 0 if nothing is current. They come in the order of selection, hence the
        // sorting.
        QModelIndexList rows = m_list->selectionModel()->selectedRows(std::max(m_list->currentIndex().column(), 0));
        std::sort(rows.begin(), rows.end());
        QStringList texts;
        for (const QModelIndex &row : std::as_const(rows))
            texts += row.data().toString();
        if (!texts.isEmpty())
            QGuiApplication::clipboard()->setText(texts.join(u'\n'));
        // Also with nothing to copy: the clipboard then keeps its contents and the list doesn't
        // get the key.
        return true;
    }

    QAbstractItemView *const m_list;
};

// Lays a label over a list without rows. The label belongs to the viewport and this object to the
// label, so neither outlives the list.
class EmptyText : public QObject
{
public:
    EmptyText(QAbstractItemView *list, QLabel *text) : QObject(text), m_list(list), m_text(text)
    {
        text->setParent(list->viewport());
        text->setAlignment(Qt::AlignCenter);
        text->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
        text->hide();
        list->viewport()->installEventFilter(this);
    }

private:
    // The list paints itself after every change, also of its model.
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() != QEvent::Paint)
            return false;
        const bool empty = !m_list->model() || !m_list->model()->rowCount(m_list->rootIndex());
        const QRect place = m_list->viewport()->rect().adjusted(16, 0, -16, 0);
        // Equal values mean the wrong state: hidden over an empty list, or shown over a filled
        // one. The change is queued to happen after painting. It causes another paint, which finds
        // state and place right and queues nothing, so the two don't chase each other.
        if (empty == m_text->isHidden() || m_text->geometry() != place)
            QMetaObject::invokeMethod(m_text, [text = m_text, empty, place] { text->setGeometry(place), text->setVisible(empty); }, Qt::QueuedConnection);
        if (empty) {
            // The painter has to end with this block, because the list opens its own on the
            // viewport once the event goes on.
            QPainter painter(m_list->viewport());
            zqStSkins::DrawViewFocus(painter, *m_list);
        }
        return false;
    }

    QAbstractItemView *m_list;
    QLabel *m_text;
};

QToolButton *viewButton(const View &view, const char *skin, Qt::ToolButtonStyle style)
{
    auto button = skinned(skin, new QToolButton);
    button->setText(view.text);
    button->setIcon(zqStSkins::icon(view.picture));
    button->setToolButtonStyle(style);
    button->setAutoRaise(true);
    return button;
}

QTabWidget *tabsOf(const QList<Tab> &pages, const QString &skin)
{
    auto made = new QTabWidget;
    made->setDocumentMode(true);
    made->setProperty("skin", skin);
    made->tabBar()->setProperty("skin", skin);
    for (const Tab &tab : pages) {
        const bool second = qobject_cast<QTabWidget *>(tab.page.widget());
        QLayout *page = tab.page.widget() ? column({tab.page}) : tab.page.layout();
        // Tabs within a tab get 6 pixels above and none elsewhere, another widget fills the page,
        // and a layout keeps 8 on each side.
        page->setContentsMargins(second ? QMargins(0, 6, 0, 0) : tab.page.widget() ? QMargins() : QMargins(8, 8, 8, 8));
        made->addTab(panel(page), tab.text);
    }
    return made;
}

} // namespace

QWidget *banner(const QString &header, const QString &info, QWidget *right)
{
    auto lines = column({named("lblHeader", text(header, "dialog_header_text")), named("lblInfo", text(info, "dialog_info_text"))}, 0);
    if (info.isEmpty() && !header.isEmpty()) // without both they come later
        lines->itemAt(1)->widget()->hide();
    auto all = right ? row({grow(lines), right}) : row({grow(lines)});
    all->setContentsMargins(16, 8, 16, 8);
    auto made = panel(all, "dialog banner");
    made->setMinimumHeight(56);
    made->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    return made;
}

QVBoxLayout *dialogLayout(QWidget *banner, const LayoutItem &content, const QList<LayoutItem> &buttons)
{
    auto layout = fill(new QVBoxLayout);
    layout->setSpacing(0);
    if (banner)
        layout->addWidget(banner);
    // A widget as content gets no margin here and reaches the edges.
    if (content.layout())
        content.layout()->setContentsMargins(16, 16, 16, 16);
    content.grow().addTo(*layout);
    auto line = row(buttons);
    line->setContentsMargins(16, 12, 16, 12);
    layout->addWidget(panel(line, "dialog buttons"));
    return layout;
}

// The action takes no argument, so a wrapper drops the string that comes with the click. An empty
// action isn't wrapped, since the wrapper would count as set with nothing to call.
NoticeBar::NoticeBar(Notice kind, const QString &message, Action action)
    : m_mark(mark(kind)), m_text(text(message, "", action ? [action](const QString &) { action(); } : std::function<void(const QString &)>()))
{
    auto layout = row({m_mark, grow(m_text)});
    layout->setContentsMargins(12, 8, 12, 8);
    layout->setAlignment(m_mark, Qt::AlignTop);
    setLayout(layout);
    m_text->setTextInteractionFlags(Qt::TextBrowserInteraction); // tell() may bring a link
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    setProperty("skin", kindOf(kind).skin);
}

void NoticeBar::tell(Notice kind, const QString &message)
{
    // Only the picture of this second label is used; m_mark keeps its place in the layout and the
    // other is freed on return.
    const std::unique_ptr<QLabel> other(mark(kind));
    m_mark->setPixmap(other->pixmap());
    m_text->setText(plainLinks(message));
    setProperty("skin", kindOf(kind).skin);
    // Brings back a bar that was closed with the cross.
    show();
}

NoticeBar *NoticeBar::closable()
{
    auto cross = toolButton({}, tr("Close"), [this] { hide(); });
    cross->setIcon(style()->standardIcon(QStyle::SP_TitleBarCloseButton));
    cross->setFixedHeight(20);
    layout()->setContentsMargins(12, 8, 6, 8);
    // The cast holds because the constructor sets a row as the layout. closable() and offer() both
    // append, so offer() is called first if the cross is to be last.
    static_cast<QBoxLayout *>(layout())->addWidget(cross, 0, Qt::AlignTop);
    return this;
}

NoticeBar *NoticeBar::offer(const QString &text, Action action)
{
    static_cast<QBoxLayout *>(layout())->addWidget(link(text, std::move(action)), 0, Qt::AlignTop);
    return this;
}

void tellWrong(QWidget *field, const QString &why)
{
    field->setFocus();
    new Hint(field, why);
}

QLabel *emptyText(QAbstractItemView *list, const QString &text, Action action)
{
    QLabel *label = zqStSkinCtrls::text(text, "gray_text", [action = std::move(action)](const QString &) {
        if (action)
            action();
    });
    new EmptyText(list, label);
    return label;
}

void copiesSelected(QAbstractItemView *list)
{
    new Copying(list);
}

ViewSwitch::ViewSwitch(const QList<QAbstractButton *> &buttons, QBoxLayout *layout) : m_buttons(new QButtonGroup(this))
{
    setLayout(layout);
    setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Preferred);
    for (QAbstractButton *button : buttons) {
        button->setCheckable(true);
        // The count before adding serves as the id, so ids run 0, 1, 2 in the order of the list.
        m_buttons->addButton(button, int(m_buttons->buttons().size()));
        button->setFocusPolicy(Qt::FocusPolicy(button->focusPolicy() & ~Qt::TabFocus));
        layout->addWidget(button);
    }
    // Connected before setCurrent(0), so that the first button gets its Tab focus here. Nobody can
    // listen to that first changed(); the starting value is read with current().
    connect(m_buttons, &QButtonGroup::idToggled, this, [this](int index, bool on) {
        // Tab goes to the chosen one, from both sides.
        const int others = button(index)->focusPolicy() & ~Qt::TabFocus;
        // A choice toggles two buttons of the exclusive group: the old one gives up Tab, the new
        // one takes it and alone causes changed().
        button(index)->setFocusPolicy(Qt::FocusPolicy(on ? others | Qt::TabFocus : others));
        if (on)
            Q_EMIT changed(index);
    });
    setCurrent(0);
}

int ViewSwitch::current() const
{
    return m_buttons->checkedId();
}

void ViewSwitch::setCurrent(int index)
{
    // An index without a button is ignored, and choosing the current one again emits nothing.
    if (QAbstractButton *chosen = button(index))
        chosen->setChecked(true);
}

QAbstractButton *ViewSwitch::button(int index) const
{
    return m_buttons->button(index);
}

ViewSwitch *viewSwitch(const QStringList &texts)
{
    QList<QAbstractButton *> buttons;
    for (const QString &text : texts) {
        auto button = skinned("switch middle", new QPushButton(text));
        // With autoDefault, Enter would press the focused switch button in place of the dialog's
        // default one.
        button->setAutoDefault(false);
        buttons += button;
    }
    // Last comes before first: a single button is both and has to end as "switch only". texts
    // mustn't be empty, since last() and first() need an element.
    buttons.last()->setProperty("skin", "switch last");
    buttons.first()->setProperty("skin", buttons.size() > 1 ? "switch first" : "switch only");
    auto layout = row({});
    layout->setContentsMargins(1, 1, 1, 1);
    layout->setSpacing(0);
    return skinned("switch", new ViewSwitch(buttons, layout));
}

ViewSwitch *toolSwitch(const QList<View> &views)
{
    QList<QAbstractButton *> buttons;
    for (const View &view : views)
        buttons += viewButton(view, "", Qt::ToolButtonTextBesideIcon);
    auto layout = row({});
    layout->setSpacing(4);
    return new ViewSwitch(buttons, layout);
}

ViewSwitch *rail(const QList<View> &views)
{
    QList<QAbstractButton *> buttons;
    for (const View &view : views) {
        buttons += viewButton(view, "rail", Qt::ToolButtonTextUnderIcon);
        buttons.last()->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    }
    auto layout = column({stretch}, 4);
    auto made = new ViewSwitch(buttons, layout);
    // Can be added only now that the constructor has put the buttons in. With a stretch at both
    // ends they stay in the middle.
    layout->addStretch(1);
    return made;
}

QStackedWidget *pages(ViewSwitch *views, const QList<LayoutItem> &pages)
{
    auto stack = new QStackedWidget;
    for (const LayoutItem &page : pages)
        stack->addWidget(page.widget() ? page.widget() : panel(page.layout()));
    // Set by hand, since the switch made its first choice before the connection below. Page and
    // button share an index, so both lists need the same order.
    stack->setCurrentIndex(views->current());
    QObject::connect(views, &ViewSwitch::changed, stack, &QStackedWidget::setCurrentIndex);
    return stack;
}

QTabWidget *tabs(const QList<Tab> &pages)
{
    return tabsOf(pages, {});
}

QTabWidget *secondTabs(const QList<Tab> &pages)
{
    return tabsOf(pages, "second");
}

QPushButton *link(const QString &text, Action action, const QString &picture)
{
    QPushButton *made = skinned("link", button(text, std::move(action), picture));
    made->setAutoDefault(false);
    made->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    made->setCursor(Qt::PointingHandCursor);
    return made;
}

QPushButton *menuButton(const QString &text, QMenu *menu, const QString &picture)
{
    QPushButton *made = button(text, {}, picture);
    // setMenu() doesn't take ownership, so the button is made the parent. The flags are passed
    // along because setParent() would otherwise clear them and turn the popup into a plain child.
    menu->setParent(made, menu->windowFlags());
    made->setMenu(menu);
    QObject::connect(menu, &QMenu::aboutToHide, made, qOverload<>(&QWidget::update)); // before a dialog that the choice opens
    return made;
}

QToolButton *splitButton(const QString &text, Action action, QMenu *menu, const QString &picture)
{
    QToolButton *made = toolButton(picture, {}, std::move(action));
    made->setAutoRaise(false);
    made->setText(text);
    made->setToolButtonStyle(picture.isEmpty() ? Qt::ToolButtonTextOnly : Qt::ToolButtonTextBesideIcon);
    made->setPopupMode(QToolButton::MenuButtonPopup);
    menu->setParent(made, menu->windowFlags());
    made->setMenu(menu);
    auto open = new QShortcut(Qt::ALT | Qt::Key_Down, made);
    // Works only while this button has the focus, so several split buttons in one window don't
    // compete for the keys.
    open->setContext(Qt::WidgetShortcut);
    QObject::connect(open, &QShortcut::activated, made, &QToolButton::showMenu);
    return made;
}

QWidget *statusLine(const QList<LayoutItem> &items)
{
    QHBoxLayout *line = row(items);
    line->setContentsMargins(12, 0, 12, 0);
    QWidget *made = panel(line);
    made->setFixedHeight(24);
    return made;
}

QProgressBar *gauge(int width)
{
    auto made = new QProgressBar;
    // With both limits at 0 the bar shows that work goes on, not how far it is; a real range makes
    // it measure.
    made->setRange(0, 0);
    made->setTextVisible(false);
    made->setFixedWidth(width);
    return made;
}

QScrollArea *scrolling(QLayout *layout, const QMargins &margins)
{
    class Area : public QScrollArea
    {
        QSize minimumSizeHint() const override // it only scrolls up and down
        {
            // There is no horizontal bar, so the width has to fit the contents and the vertical
            // bar, or the right edge would be out of reach.
            const int width = widget()->minimumSizeHint().width() + verticalScrollBar()->sizeHint().width();
            return {width, QScrollArea::minimumSizeHint().height()};
        }
    };
    auto area = new Area;
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    area->setFocusPolicy(Qt::NoFocus); // its fields pass on the keys that scroll
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    layout->setContentsMargins(margins);
    area->setWidget(panel(layout));
    // Has to follow setWidget(), which turns the widget's background filling on.
    for (QWidget *ground : {area->viewport(), area->widget()}) // what is below shows: a sheet or the window
        ground->setAutoFillBackground(false);
    return area;
}

// Hiding the direct children is enough: what lies in them disappears along with them, and Tab
// passes over it. Unrolling shows each direct child, so one that is to stay hidden has to be
// hidden again afterwards.
void rollUp(QGroupBox *sheet, bool rolled)
{
    const int header = 32;
    sheet->setMaximumHeight(rolled ? header : QWIDGETSIZE_MAX);
    for (QWidget *widget : sheet->findChildren<QWidget *>(Qt::FindDirectChildrenOnly))
        widget->setVisible(!rolled);
}

} // namespace zqStSkinCtrls

#include "moc_Blocks.cpp"
