#include "zqStSkinFactory/uSkinDraw_inst.h"
#include "platform/objects/Patterns.h"
#include "zqStSkinFactory/SkinPainting.h"
#include "zqStSkinFactory/uStToolTips_inst.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinManager.h"
#include <QAbstractButton>
#include <QAbstractScrollArea>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QCalendarWidget>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDialog>
#include <QDropEvent>
#include <QDynamicPropertyChangeEvent>
#include <QGridLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMdiArea>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QRegularExpression>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QSpinBox>
#include <QTabBar>
#include <QTableView>
#include <QTextCharFormat>
#include <QTextEdit>
#include <QToolButton>
#include <QWheelEvent>

namespace zqStSkinFactory {
namespace {

bool altIsDown = false; // only then are the letters underlined that go with it

QIcon skinIcon(QStyle::StandardPixmap picture)
{
    static const QHash<int, const char *> names{
        {QStyle::SP_ArrowLeft, "skin/arrow-left"}, {QStyle::SP_ArrowRight, "skin/arrow-right"}, {QStyle::SP_ArrowUp, "skin/arrow-up"},
        {QStyle::SP_ArrowDown, "skin/arrow-down"}, {QStyle::SP_ArrowBack, "skin/arrow-left"}, {QStyle::SP_ArrowForward, "skin/arrow-right"},
        {QStyle::SP_FileDialogToParent, "skin/arrow-up"}, {QStyle::SP_FileDialogNewFolder, "ui/main/add"},
        {QStyle::SP_FileDialogDetailedView, "ui/main/view-table"}, {QStyle::SP_FileDialogListView, "ui/main/mimetypes/file3"},
        {QStyle::SP_DirIcon, "ui/main/folders/folder-closed"}, {QStyle::SP_DirClosedIcon, "ui/main/folders/folder-closed"},
        {QStyle::SP_DirOpenIcon, "ui/main/folders/folder-opened"}, {QStyle::SP_DirHomeIcon, "ui/main/folders/folder-closed"},
        {QStyle::SP_ComputerIcon, "ui/main/folders/folder-closed"}, {QStyle::SP_DriveHDIcon, "ui/main/folders/folder-closed"},
        {QStyle::SP_FileIcon, "ui/main/mimetypes/file2"}, {QStyle::SP_BrowserReload, "ui/main/reload"},
        {QStyle::SP_MessageBoxQuestion, "skin/question"}, {QStyle::SP_MessageBoxInformation, "skin/information"},
        {QStyle::SP_MessageBoxWarning, "skin/warning"}, {QStyle::SP_MessageBoxCritical, "skin/error"},
        {QStyle::SP_TitleBarCloseButton, "skin/close"}, {QStyle::SP_DockWidgetCloseButton, "skin/close"}, {QStyle::SP_LineEditClearButton, "skin/close"},
        {QStyle::SP_TitleBarNormalButton, "skin/restore"}, {QStyle::SP_TitleBarMaxButton, "skin/maximize"}, {QStyle::SP_TitleBarMinButton, "skin/minimize"},
        {QStyle::SP_ToolBarHorizontalExtensionButton, "skin/arrow-right"}, {QStyle::SP_ToolBarVerticalExtensionButton, "skin/arrow-down"},
    };
    const QByteArray svg = SkinManager().ReadFile(QString("image/%1.svg").arg(names.value(picture, "-")));
    return svg.isEmpty() ? QIcon() : PictureFromSvg(svg);
}

// Takes ".", "," and the Arabic "٫" for the decimal sign, whichever the language has. Qt drops the others, or takes them for that of
// thousands, and 2.5 becomes 25. Whole numbers lose their decimals, unless these are three: so some write thousands. So does who types
// the language's own sign of thousands, and more digits than the field has decimals, or who types both signs.
class DecimalSigns : public QValidator
{
public:
    explicit DecimalSigns(const QAbstractSpinBox &box, QLineEdit *edit)
        : QValidator(edit), m_exact(qobject_cast<const QDoubleSpinBox *>(&box)), m_locale(box.locale()), m_own(*edit->validator())
    {
    }
    State validate(QString &text, int &position) const override
    {
        text.remove(s_blanks);
        position = std::min(position, int(text.size()));
        return m_exact ? validateExact(text, position) : validateWhole(text, position);
    }

private:
    State validateWhole(QString &text, int &position) const
    {
        text.replace(s_thousands, m_locale.groupSeparator());
        if (const auto decimals = s_decimals.match(text); decimals.hasMatch()) {
            const qsizetype sign = decimals.capturedStart();
            const bool stoodThere = m_last.startsWith(text.first(sign + 1)); // "1,25" on the way from "1,250" to "1,260"
            if (stoodThere ? text[sign] == m_locale.decimalPoint() : decimals.capturedLength() == 1) {
                m_last = text.replace(sign, 1, m_locale.decimalPoint());
                return Intermediate; // the box keeps what stands before
            }
            if (!stoodThere) // they came at once, as pasted
                text.remove(sign, decimals.capturedLength());
            position = std::min(position, int(text.size()));
        }
        m_last = text;
        return m_own.validate(text, position);
    }
    State validateExact(QString &text, int &position) const
    {
        if (const auto both = s_bothSigns.match(text); both.hasMatch())
            text.replace(0, both.capturedLength(), both.captured(1) + m_locale.groupSeparator() + both.captured(3) + m_locale.decimalPoint());
        const auto found = s_oneSign.match(text);
        const bool hasSign = found.captured(2) != m_locale.decimalPoint(), hasThree = found.capturedLength(3) == 3;
        const bool isThousands = hasThree && m_exact->decimals() < 3 && found.captured(1) != u"0" && (hasSign || found.captured(1) == m_thousands);
        if (found.hasMatch())
            text.replace(found.capturedStart(2), 1, isThousands ? m_locale.groupSeparator() : m_locale.decimalPoint());
        if (hasSign || found.captured(1) != m_thousands)
            m_thousands = hasSign ? found.captured(1) : QString();
        const State state = m_own.validate(text, position);
        return state == Invalid && hasThree ? Intermediate : state; // "1.250" on the way to "1.250,50"
    }

    static QRegularExpression sign(const QString &pattern) { return QRegularExpression(pattern, QRegularExpression::UseUnicodePropertiesOption); }
    static inline const QRegularExpression s_blanks = sign("(?<=\\d)[\\s'’](?=\\d{3})"), // pasted: "1 250", "1'250"
                                           s_thousands = sign("(?<=\\d)[.,٫](?=\\d{3}(?!\\d))"),
                                           s_decimals = sign("[.,٫](?!\\d{3}(?!\\d))(?:(?<=\\d.)|(?=\\d))\\d*"),
                                           s_oneSign = sign("^(\\D*\\d+(?=[.,٫])|\\D*(?=[.,٫]\\d))([.,٫])(\\d*)(\\D*)$"),
                                           s_bothSigns = sign("^(\\D*\\d{1,3})([.,])(\\d{3})(?!\\2)[.,]");
    const QDoubleSpinBox *const m_exact;
    const QLocale m_locale;
    const QValidator &m_own;
    mutable QString m_last; // of whole numbers
    mutable QString m_thousands; // before a sign of thousands that became the decimal sign
};

// Does the wheel change its value?
bool isField(const QObject *widget)
{
    return qobject_cast<const QComboBox *>(widget) || qobject_cast<const QAbstractSpinBox *>(widget);
}

bool hasKeyboard(const QWidget &widget)
{
    const QWidget *const focused = QApplication::focusWidget();
    return focused == &widget || widget.isAncestorOf(focused);
}

// There the wheel moves the page, also over the field that one has just chosen something in.
bool isOnLongPage(const QWidget &field)
{
    for (const QWidget *place = &field; place; place = place->isWindow() ? nullptr : place->parentWidget()) {
        if (const auto *page = qobject_cast<const QScrollArea *>(place); page && page->verticalScrollBar()->maximum() > 0)
            return true;
    }
    return false;
}

// The wheel moves a row of tabs that is too long, and never turns pages.
void scrollTabs(const QTabBar &tabs, const QPoint &angle)
{
    static int turned = 0; // fine wheels tell parts of a notch
    turned += angle.x() + angle.y();
    for (; std::abs(turned) >= 120; turned -= turned > 0 ? 120 : -120) {
        auto *const arrow = tabs.findChild<QAbstractButton *>(turned > 0 ? "ScrollLeftButton" : "ScrollRightButton");
        if (arrow && arrow->isVisible())
            arrow->click();
    }
}

} // namespace

TSkinStyle::TSkinStyle() : QProxyStyle("fusion") {}

QFont TSkinStyle::fontOf(const TSliceStateStyle &style, const QWidget *widget)
{
    return widget && widget->testAttribute(Qt::WA_SetFont) ? widget->font().resolve(style.Font) : style.Font;
}

bool TSkinStyle::showsMnemonics()
{
    return altIsDown;
}

const TCustomSkin *TSkinStyle::skin(const char *skinClass, const QString &name) const
{
    const auto key = std::make_pair(skinClass, name);
    const auto found = m_skins.constFind(key);
    return found != m_skins.constEnd() ? *found : *m_skins.insert(key, SkinManager().getSkin(skinClass, name));
}

const TCustomSkin *TSkinStyle::skin(const char *skinClass, const QWidget *widget) const
{
    return skin(skinClass, widget ? widget->property("skin").toString() : QString());
}

// The button that Enter presses is the main one.
const TCustomSkin *TSkinStyle::buttonSkin(const QStyleOption &option, const QWidget *widget) const
{
    QString name = widget ? widget->property("skin").toString() : QString();
    const auto button = qstyleoption_cast<const QStyleOptionButton *>(&option);
    if (name.isEmpty() && button && button->features & QStyleOptionButton::DefaultButton)
        name = "button green";
    return skin("button", name);
}

// Outside of tool bars a tool button looks like any other.
const TCustomSkin *TSkinStyle::toolButtonSkin(const QStyleOption &option, const QWidget *widget) const
{
    return option.state & State_AutoRaise || !skin("button") ? skin("toolbutton", widget) : skin("button", widget);
}

// The bars at the top and at the bottom end with a line towards the middle.
const TCustomSkin *TSkinStyle::toolBarSkin(const QStyleOption &option, const QWidget *widget) const
{
    const auto bar = qstyleoption_cast<const QStyleOptionToolBar *>(&option);
    const bool last = bar && (bar->positionOfLine == QStyleOptionToolBar::End || bar->positionOfLine == QStyleOptionToolBar::OnlyOne);
    const bool first = bar && (bar->positionOfLine == QStyleOptionToolBar::Beginning || bar->positionOfLine == QStyleOptionToolBar::OnlyOne);
    if (!bar || (widget && !widget->property("skin").toString().isEmpty()))
        return skin("toolbar", widget);
    return skin("toolbar", last && bar->toolBarArea == Qt::TopToolBarArea ? "top" : first && bar->toolBarArea == Qt::BottomToolBarArea ? "bottom" : "");
}

QIcon TSkinStyle::standardIcon(StandardPixmap picture, const QStyleOption *option, const QWidget *widget) const
{
    const QIcon own = skinIcon(picture);
    return own.isNull() ? QProxyStyle::standardIcon(picture, option, widget) : own;
}

QPixmap TSkinStyle::standardPixmap(StandardPixmap picture, const QStyleOption *option, const QWidget *widget) const
{
    const QIcon own = skinIcon(picture);
    if (own.isNull())
        return QProxyStyle::standardPixmap(picture, option, widget);
    const bool message = picture >= SP_MessageBoxInformation && picture <= SP_MessageBoxQuestion;
    return own.pixmap(pixelMetric(message ? PM_MessageBoxIconSize : PM_SmallIconSize));
}

// Chosen items keep their pictures; disabled ones fade.
QPixmap TSkinStyle::generatedIconPixmap(QIcon::Mode mode, const QPixmap &pixmap, const QStyleOption *) const
{
    if (mode != QIcon::Disabled)
        return pixmap;
    QPixmap faded(pixmap.size());
    faded.setDevicePixelRatio(pixmap.devicePixelRatio());
    faded.fill(Qt::transparent);
    QPainter painter(&faded);
    painter.setOpacity(0.45);
    painter.drawPixmap(0, 0, pixmap);
    return faded;
}

QPalette TSkinStyle::standardPalette() const
{
    const struct { QPalette::ColorRole role; const char *color; } roles[] = {
        {QPalette::Window, "window"}, {QPalette::Base, "paper"}, {QPalette::AlternateBase, "paper"}, {QPalette::Button, "paper"},
        {QPalette::WindowText, "ink"}, {QPalette::Text, "ink"}, {QPalette::ButtonText, "ink"}, {QPalette::HighlightedText, "ink"},
        {QPalette::Highlight, "select"}, {QPalette::PlaceholderText, "ink3"}, {QPalette::Link, "accent"},
        {QPalette::LinkVisited, "accent"}, {QPalette::ToolTipBase, "ink"}, {QPalette::ToolTipText, "paper"},
        {QPalette::Light, "paper"}, {QPalette::Midlight, "hair"}, {QPalette::Mid, "edge"}, {QPalette::Dark, "field"},
        {QPalette::Shadow, "ink2"}, {QPalette::BrightText, "paper"},
    };
    QPalette palette = QProxyStyle::standardPalette();
    for (const auto &[role, name] : roles)
        if (const QColor color = SkinManager().getColor(name); color.isValid())
            palette.setColor(role, color);
    const QColor off = SkinManager().getColor("ink3"), offBase = SkinManager().getColor("window");
    if (off.isValid())
        for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::Link})
            palette.setColor(QPalette::Disabled, role, off);
    if (offBase.isValid())
        palette.setColor(QPalette::Disabled, QPalette::Base, offBase);
    return palette;
}

void TSkinStyle::polish(QApplication *application)
{
    QProxyStyle::polish(application);
    QApplication::setPalette(standardPalette());
    QApplication::setFont(getStyle("text")->Normal.Font);
    QApplication::setFont(getStyle("header")->Normal.Font, "QHeaderView");
    QApplication::setFont(getStyle("tooltip")->Normal.Font, "QTipLabel");
}

void TSkinStyle::polish(QWidget *widget)
{
    QProxyStyle::polish(widget);
    if (qobject_cast<QAbstractButton *>(widget) || widget->inherits("QComboBox") || widget->inherits("QAbstractSpinBox")
        || widget->inherits("QLineEdit") || widget->inherits("QScrollBar") || widget->inherits("QTabBar")
        || widget->inherits("QHeaderView") || isMemo(widget))
        widget->setAttribute(Qt::WA_Hover);
    // Round corners need a see-through window, which must be asked for before the window exists.
    if (widget->inherits("QMenu") || widget->inherits("QTipLabel"))
        widget->setAttribute(Qt::WA_TranslucentBackground);
    if (qobject_cast<QSpinBox *>(widget) || qobject_cast<QDoubleSpinBox *>(widget)) {
        auto *edit = widget->findChild<QLineEdit *>();
        if (!dynamic_cast<const DecimalSigns *>(edit->validator()))
            edit->setValidator(new DecimalSigns(static_cast<QAbstractSpinBox &>(*widget), edit));
    }
    if (auto *edit = qobject_cast<QLineEdit *>(widget); edit && !qobject_cast<QAbstractSpinBox *>(edit->parent())) // others are told first
        connect(edit, &QLineEdit::textEdited, this, &TSkinStyle::dropInvisible, Qt::ConnectionType(Qt::QueuedConnection | Qt::UniqueConnection));
    if (auto *box = qobject_cast<QComboBox *>(widget); box && box->isEditable())
        box->setCompleter(nullptr); // it would make of a typed text the first entry that begins so, or has other capitals
    if (auto *table = qobject_cast<QTableView *>(widget))
        table->setShowGrid(false);
    if (auto *header = qobject_cast<QHeaderView *>(widget); header && header->defaultAlignment() == Qt::AlignCenter)
        header->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    if (auto *area = qobject_cast<QMdiArea *>(widget))
        area->setBackground(area->palette().window());
    if (auto *calendar = qobject_cast<QCalendarWidget *>(widget))
        for (const auto day : {Qt::Saturday, Qt::Sunday})
            calendar->setWeekdayTextFormat(day, {});
    if (const TCustomSkin *tip = widget->inherits("QTipLabel") ? skin("tooltip") : nullptr)
        widget->setContentsMargins(tip->getMargins(eiClient, tiItems));
    if (widget->inherits("QStatusBar") && !widget->property("style").isValid())
        widget->setProperty("style", "status");
    if (widget->inherits("QMessageBox") && !widget->property("skin").isValid())
        widget->setProperty("skin", "message");
    if (widget->inherits("QLabel") && widget->parentWidget() && widget->parentWidget()->inherits("QStatusBar"))
        widget->setContentsMargins(8, 0, 8, 0);
    if (widget->objectName() == "qt_msgbox_label") {
        widget->setContentsMargins(0, 6, 0, 0); // its first line stands beside the middle of the picture
        // The width is set on the column: a width of the label's own would keep the box from wrapping long texts.
        if (auto *grid = qobject_cast<QGridLayout *>(widget->parentWidget()->layout()))
            grid->setColumnMinimumWidth(grid->columnCount() - 1, 320);
    }
    if (isField(widget) && widget->focusPolicy() == Qt::WheelFocus) // the wheel would bring the keyboard there first
        widget->setFocusPolicy(Qt::StrongFocus);
    applyProperties(widget);
    widget->installEventFilter(this);
}

void TSkinStyle::unpolish(QWidget *widget)
{
    widget->removeEventFilter(this);
    QProxyStyle::unpolish(widget);
}

// A line that was copied in a terminal brings its end along, one from a chat or a letter a blank without width, and addresses that stood
// among Hebrew or Arabic words marks of direction. Nobody sees them, and the password, path or site would be another.
void TSkinStyle::dropInvisible()
{
    auto *edit = qobject_cast<QLineEdit *>(sender());
    if (!edit || edit->cursorPosition() != edit->text().size() || edit->isRedoAvailable()) // else nobody could undo the paste
        return;
    QString text = edit->text();
    if (!isField(edit->parent())) // what is looked for may end a line
        text.erase(std::find_if(text.crbegin(), text.crend(), [](QChar c) { return !QStringView(u"\n\r\u200B\uFEFF").contains(c); }).base(), text.cend());
    static const QRegularExpression invisible(platform::Invisible);
    const QString seen = QString(text).remove(invisible);
    const QStringList words = seen.split(u' ', Qt::SkipEmptyParts);
    if (!words.isEmpty() && std::ranges::all_of(words, [](const QString &word) { return word.contains(u'.'); }))
        text = seen;
    if (text != edit->text()) {
        edit->selectAll();
        edit->insert(text);
    }
}

void TSkinStyle::applyProperties(QWidget *widget)
{
    if (!qobject_cast<QAbstractButton *>(widget) && !widget->property("skin").toString().isEmpty())
        widget->setAttribute(Qt::WA_StyledBackground);
    const QString name = widget->property("style").toString();
    if (name.isEmpty())
        return;
    const TSliceStyles &style = *getStyle(name);
    widget->setFont(style.Normal.Font);
    QPalette palette = widget->palette();
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        palette.setColor(QPalette::Active, role, style.Normal.Text);
        palette.setColor(QPalette::Inactive, role, style.Normal.Text);
        palette.setColor(QPalette::Disabled, role, style.Disabled.Text);
    }
    if (style.Normal.Color.isValid()) {
        palette.setColor(QPalette::Window, style.Normal.Color);
        widget->setAutoFillBackground(true);
    }
    widget->setPalette(palette);
}

// While a button was down its panel went, with the work that it would cancel, say. Qt would click it all the same.
static bool isGone(QObject *watched)
{
    auto *button = qobject_cast<QAbstractButton *>(watched);
    if (!button || button->isVisible())
        return false;
    button->setDown(false);
    return true;
}

// Enter presses the button that has the keyboard, also where Qt would pass it over for the dialog's main one. Held down it presses none:
// it would answer the question that has just come up. In a check box or the chosen one of a group it is the dialog's: there a click would
// change nothing, or on GNOME the box.
static bool takeEnter(QObject *watched, QKeyEvent &key)
{
    if ((key.key() != Qt::Key_Return && key.key() != Qt::Key_Enter) || key.modifiers() & ~Qt::KeypadModifier)
        return false;
    auto *button = qobject_cast<QAbstractButton *>(watched);
    if (key.isAutoRepeat())
        return button || qobject_cast<QDialog *>(watched);
    const bool isChosen = button && button->group() && button->isChecked();
    if (isChosen || qobject_cast<QCheckBox *>(button) || qobject_cast<QRadioButton *>(button)) {
        key.ignore();
        return true;
    }
    const auto *push = qobject_cast<QPushButton *>(button);
    if (push ? push->autoDefault() || push->isDefault() : !qobject_cast<QToolButton *>(button))
        return false;
    button->click();
    return true;
}

// The menu of a widget's actions. Qt would wait for it on the stack, where it would be deleted twice when the widget's page closes meanwhile.
static bool showActions(QWidget *widget, QPoint place)
{
    if (auto *area = qobject_cast<QAbstractScrollArea *>(widget->parentWidget()); area && area->viewport() == widget)
        widget = area;
    if (widget->contextMenuPolicy() != Qt::ActionsContextMenu || widget->actions().isEmpty())
        return false;
    auto *menu = new QMenu(widget);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addActions(widget->actions());
    menu->popup(place);
    return true;
}

// Inserts as for a paste. Qt scrolls to a dropped text before it has laid it out, and may end the program by that.
static bool dropText(QObject *watched, QDropEvent &drop)
{
    struct Inserting : QPlainTextEdit
    {
        using QPlainTextEdit::canInsertFromMimeData, QPlainTextEdit::insertFromMimeData;
    };
    auto *memo = qobject_cast<QPlainTextEdit *>(watched->parent());
    if (!memo || memo->viewport() != watched || memo->isReadOnly() || !(memo->*&Inserting::canInsertFromMimeData)(drop.mimeData()))
        return false;
    QDragLeaveEvent leave; // takes away the mark of the place
    QCoreApplication::sendEvent(watched, &leave);
    const QTextCursor place = memo->cursorForPosition(drop.position().toPoint());
    QTextCursor moved = drop.proposedAction() == Qt::MoveAction && drop.source() == watched ? memo->textCursor() : QTextCursor();
    const bool stays = moved.hasSelection() && place.position() >= moved.selectionStart() && place.position() <= moved.selectionEnd();
    if (!stays)
        memo->setTextCursor(place);
    if (stays || memo->isReadOnly()) { // some places of a page are locked, and what is moved would be lost there
        drop.ignore();
        return true;
    }
    drop.acceptProposedAction();
    (memo->*&Inserting::insertFromMimeData)(drop.mimeData());
    moved.removeSelectedText();
    return true;
}

// When nothing was copied, or the program with the copied text has closed, Qt's text fields end the program at a paste.
static bool pastesNothing(const QObject *watched, QEvent *event)
{
    const bool isClick = event->type() == QEvent::MouseButtonRelease && static_cast<QMouseEvent *>(event)->button() == Qt::MiddleButton;
    if (!isClick && !(event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->matches(QKeySequence::Paste)))
        return false;
    const QObject *text = isClick ? watched->parent() : watched;
    if (!qobject_cast<const QPlainTextEdit *>(text) && !qobject_cast<const QTextEdit *>(text))
        return false;
    const QMimeData *copied = QGuiApplication::clipboard()->mimeData(isClick ? QClipboard::Selection : QClipboard::Clipboard);
    return copied && copied->formats().isEmpty();
}

bool TSkinStyle::eventFilter(QObject *watched, QEvent *event)
{
    if (pastesNothing(watched, event))
        return true;
    if (event->type() == QEvent::Drop && dropText(watched, *static_cast<QDropEvent *>(event)))
        return true;
    if (event->type() == QEvent::ContextMenu)
        return showActions(static_cast<QWidget *>(watched), static_cast<QContextMenuEvent *>(event)->globalPos());
    if (event->type() == QEvent::MouseButtonRelease && isGone(watched))
        return true;
    if (event->type() == QEvent::KeyPress && takeEnter(watched, *static_cast<QKeyEvent *>(event)))
        return true;
    if (event->type() == QEvent::Wheel) {
        const auto tabs = qobject_cast<QTabBar *>(watched);
        if (tabs)
            scrollTabs(*tabs, static_cast<QWheelEvent *>(event)->angleDelta());
        else if (const auto *widget = static_cast<QWidget *>(watched); !isField(watched) || (hasKeyboard(*widget) && !isOnLongPage(*widget)))
            return false;
        event->setAccepted(tabs); // a page scrolls on when the mouse comes over a field
        return true;
    }
    if (auto *dialog = event->type() == QEvent::Show ? qobject_cast<QDialog *>(watched) : nullptr;
        dialog && dialog->isWindow() && !event->spontaneous() && !dialog->testAttribute(Qt::WA_Moved)) {
        // It is centred as if it had no frame, and on a low screen its title bar would lie above the edge.
        constexpr int ForFrame = 120;
        // It comes to its owner's screen, and may remember a larger one.
        const QWidget *placed = dialog->parentWidget() ? dialog->parentWidget() : dialog;
        QSize size = dialog->size();
        if (!dialog->testAttribute(Qt::WA_Resized)) // Qt gives it two thirds of the screen, where wrapped texts would squeeze its fields
            size.setHeight(std::max(size.height(), dialog->heightForWidth(size.width())));
        dialog->resize(size.boundedTo(placed->screen()->availableSize() - QSize(0, ForFrame)));
    }
    // In file dialogs: a slip of the mouse would move the user's files into another folder.
    if (auto *list = event->type() == QEvent::Show ? qobject_cast<QAbstractItemView *>(watched) : nullptr;
        list && list->dragDropMode() == QAbstractItemView::InternalMove)
        list->setDragDropMode(QAbstractItemView::NoDragDrop);
    if (event->type() == QEvent::ToolTip)
        return ShowToolTip(static_cast<QWidget *>(watched), static_cast<QHelpEvent *>(event)->globalPos());
    if (event->type() == QEvent::DynamicPropertyChange) {
        const QByteArray name = static_cast<QDynamicPropertyChangeEvent *>(event)->propertyName();
        if (name == "skin" || name == "style") {
            auto *widget = static_cast<QWidget *>(watched);
            applyProperties(widget);
            widget->updateGeometry();
            widget->update();
        }
    } else if (event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease || event->type() == QEvent::WindowDeactivate) {
        // A window gets every Alt that no control took.
        const bool alt = event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Alt;
        if (auto *window = static_cast<QWidget *>(watched); window->isWindow() && alt != std::exchange(altIsDown, alt))
            for (QWidget *widget : window->findChildren<QWidget *>())
                widget->update();
    }
    return QProxyStyle::eventFilter(watched, event);
}

} // namespace zqStSkinFactory
