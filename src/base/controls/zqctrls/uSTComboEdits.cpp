/*
 * Replaces a combo box's list by a window of its own that holds the given widget. The combo box
 * has a single item, whose text and picture are what the closed field shows. Opening and closing
 * by the combo box's usual ways lead to OpenPopup and ClosePopup, while Esc and clicks outside
 * reach ClosePopup through the event filter. The window's size is kept from one opening to the
 * next.
 */
#include "zqctrls/uSTComboEdits.h"
#include "platform/objects/Exception.h"
#include "zqStSkins/Pictures.h"
#include "zqctrls/PopupButton.h"
#include <QAbstractButton>
#include <QAction>
#include <QLineEdit>
#include <QMouseEvent>
#include <QScreen>
#include <QSizeGrip>
#include <QStyleOption>
#include <QVBoxLayout>

namespace zqctrls {

namespace {

// Looks like a menu.
class PopupWindow : public QWidget
{
public:
    // The translucent background lets the corners outside a rounded menu panel show what is
    // behind.
    explicit PopupWindow(QWidget *parent) : QWidget(parent, Qt::Popup) { setAttribute(Qt::WA_TranslucentBackground); }

private:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        QStyleOption option;
        option.initFrom(this);
        style()->drawPrimitive(QStyle::PE_PanelMenu, &option, &painter, this);
    }
    void resizeEvent(QResizeEvent *) override
    {
        QStyleOption option;
        option.initFrom(this);
        QStyleHintReturnMask mask;
        // Only some styles give a mask; without one the window stays rectangular.
        if (style()->styleHint(QStyle::SH_Menu_Mask, &option, this, &mask))
            setMask(mask.region);
    }
};

} // namespace

TSTDropDownEdit::TSTDropDownEdit(QWidget *popupControl, QWidget *parent) : QComboBox(parent), m_popup(new PopupWindow(this))
{
    // The widget becomes a descendant of the field, so a widget that contains the field would
    // close a ring of parents.
    if (popupControl->isAncestorOf(this))
        throw Exception(QStringLiteral("Circular referencing is not allowed"));
    // The only item, and so the current one; SetText writes into it.
    addItem({});
    setMinimumContentsLength(16);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    if (auto *frame = qobject_cast<QFrame *>(popupControl))
        frame->setFrameShape(QFrame::NoFrame);
    auto layout = new QVBoxLayout(m_popup);
    layout->setContentsMargins(4, 4, 4, 4);
    layout->setSpacing(0);
    layout->addWidget(popupControl);
    auto strip = new QHBoxLayout;
    strip->setObjectName("PopupStrip");
    strip->setSpacing(8);
    // The stretch and the grip have to stay the last two in the strip: addPopupButton counts back
    // from them.
    strip->addStretch();
    strip->addWidget(new QSizeGrip(m_popup), 0, Qt::AlignBottom);
    layout->addLayout(strip);
    m_popup->setFocusProxy(popupControl);
    m_popup->installEventFilter(this);
}

void TSTDropDownEdit::SetText(const QString &text, const QIcon &picture)
{
    setItemText(0, text);
    setItemIcon(0, picture);
}

// Opens below the field; above it where there is more room.
bool TSTDropDownEdit::OpenPopup()
{
    if (m_popup->isVisible())
        return false;
    const QRect field(mapToGlobal(QPoint()), size()), all = screen()->availableGeometry();
    const QSize wanted = m_size.isValid() ? m_size : m_popup->sizeHint();
    QRect place(field.bottomLeft() + QPoint(0, 5), wanted.expandedTo({width(), 0}).boundedTo(all.size()));
    // On a screen from 0 to 1079 with the field from 900 to 923, a pop-up 300 high would begin at
    // 928 and end at 1227. There are 900 above and 156 below, so it moves up to end at 896.
    if (place.bottom() > all.bottom() && field.top() - all.top() > all.bottom() - field.bottom())
        place.moveBottom(field.top() - 4);
    // Shifts it left where it would pass the right edge: on a screen from 0 to 1919, one 400 wide
    // begins at 1520 at most.
    place.moveLeft(qMax(all.left(), qMin(place.left(), all.right() - place.width() + 1)));
    m_popup->setGeometry(place);
    m_popup->show();
    m_popup->focusProxy()->setFocus();
    Q_EMIT Popup();
    return true;
}

void TSTDropDownEdit::ClosePopup(bool accept)
{
    // Makes CloseUp come once for each opening, however many ways of closing follow each other.
    if (!m_popup->isVisible())
        return;
    m_size = m_popup->size();
    m_popup->hide();
    // Named with its class, as the override would lead back here. It lets the combo box end its
    // own open state.
    QComboBox::hidePopup();
    setFocus();
    Q_EMIT CloseUp(accept);
}

bool TSTDropDownEdit::eventFilter(QObject *watched, QEvent *event)
{
    if (watched != m_popup)
        return QComboBox::eventFilter(watched, event);
    // Esc arrives here when the widget inside has left it unhandled and it has passed up to the
    // window.
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape) {
        ClosePopup(false);
        return true;
    }
    // A pop-up window also gets presses outside itself, with a position beyond its rectangle.
    if (event->type() == QEvent::MouseButtonPress && !m_popup->rect().contains(static_cast<QMouseEvent *>(event)->position().toPoint())) {
        m_popup->setAttribute(Qt::WA_NoMouseReplay); // a click at the field itself would open it again
        ClosePopup(false);
        return true;
    }
    return false;
}

void addPopupButton(TSTDropDownEdit *edit, QAbstractButton *button)
{
    auto *strip = edit->findChild<QHBoxLayout *>("PopupStrip");
    strip->setContentsMargins(4, 4, 0, 0);
    // Before the stretch and the grip, so buttons stand from left to right in the order they were
    // added.
    strip->insertWidget(strip->count() - 2, button);
}

QAction *editButton(QLineEdit *edit, const QString &picture, const QString &hint, std::function<void()> action, const QKeySequence &shortCut)
{
    QAction *made = edit->addAction(zqStSkins::icon(picture), QLineEdit::TrailingPosition);
    made->setText(hint);
    made->setToolTip(hint);
    made->setShortcut(shortCut);
    // The short-cut works only while this line edit has the focus, so several edits in a window
    // may share one.
    made->setShortcutContext(Qt::WidgetShortcut);
    QObject::connect(made, &QAction::triggered, edit, [action = std::move(action)] { action(); });
    return made;
}

} // namespace zqctrls

#include "moc_uSTComboEdits.cpp"
