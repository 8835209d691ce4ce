/*
 * Builds the rows, forms, sheets and fields of windows. A LayoutItem carries a widget, a layout or
 * a gap, with its share of the room; row(), column() and group() place it by addTo(), while form()
 * and split() take out its widget or layout themselves. An editor() shows a variable, keeps a
 * reference to it and writes changes there at once, so the variable must outlive the field. Dates
 * go through dated(), which adds keys for the calendar, CalendarEscape, and ClickedSection, which
 * lifts the range while somebody types and then puts it back.
 */
#include "zqStSkinCtrls/Layouts.h"
#include "platform/objects/Digits.h"
#include "zqStSkinCtrls/ClickedSection.h"
#include "zqStSkinCtrls/Dragging.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/Csv.h"
#include <QAbstractItemView>
#include <QApplication>
#include <QButtonGroup>
#include <QCalendarWidget>
#include <QDialog>
#include <QIntValidator>
#include <QMimeData>
#include <QMouseEvent>
#include <QShortcut>
#include <QStyleOption>

namespace zqStSkinCtrls {

namespace {

template <class Layout> Layout *boxOf(const QList<LayoutItem> &items, int spacing)
{
    auto layout = new Layout;
    layout->setSpacing(spacing);
    for (const LayoutItem &item : items)
        item.addTo(*layout);
    return layout;
}

// What a label's letter leads to: the field, or the first one of several.
QWidget *buddyOf(const LayoutItem &field)
{
    if (field.widget())
        return field.widget();
    // Only widgets that lie directly in the layout are looked at. In a row of a text and a line
    // edit the plain label takes no focus, so the line edit is the one.
    for (int i = 0; field.layout() && i < field.layout()->count(); ++i)
        if (QWidget *widget = field.layout()->itemAt(i)->widget(); widget && widget->focusPolicy() != Qt::NoFocus)
            return widget;
    return nullptr;
}

// Qt names fields by their labels, but not lists.
void nameList(QWidget *widget, const QString &title)
{
    // A name that was set before stays. A list under "&Sites" is called "Sites".
    if (auto list = qobject_cast<QAbstractItemView *>(widget); list && list->accessibleName().isEmpty())
        list->setAccessibleName(QString(title).remove('&'));
}

QLabel *labelFor(const QString &text, const LayoutItem &field, const char *style)
{
    auto label = styled(style, new QLabel(text));
    label->setBuddy(buddyOf(field));
    nameList(label->buddy(), text);
    return label;
}

// The second half of a double click is meant for what was there before: on "Start" it doesn't press the "Stop" that has come in its place.
class PushButton : public QPushButton
{
public:
    using QPushButton::QPushButton;

private:
    void mousePressEvent(QMouseEvent *event) override
    {
        // The text counts too, since one and the same button may turn from "Start" into "Stop"
        // between the two clicks.
        s_pressed = {this, text()};
        QPushButton::mousePressEvent(event);
    }
    void mouseDoubleClickEvent(QMouseEvent *event) override
    {
        if (s_pressed == std::pair(this, text()))
            QPushButton::mouseDoubleClickEvent(event);
    }

    // Shared by all of these buttons, as the two halves of a double click may hit different ones.
    // The pointer is only compared, never followed, so the button may be gone by then.
    static inline std::pair<PushButton *, QString> s_pressed;
};

template <class Button> Button *acting(Button *button, Action action)
{
    if (action)
        QObject::connect(button, &QAbstractButton::clicked, button, [action = std::move(action)] { action(); });
    return button;
}

// Who types more than the most gets the most, instead of a key that does nothing; and for too few the least, not the former number.
template <class Box> class SpinEdit : public Box
{
    // With a maximum of 100, a 0 typed after "25" makes 250, which the box calls invalid; it
    // becomes "100". Text that is no plain number, or is invalid for another reason, such as too
    // many decimals, keeps the box's own answer.
    QValidator::State validate(QString &text, int &position) const override
    {
        const QValidator::State state = Box::validate(text, position);
        bool number = false;
        if (state != QValidator::Invalid || this->locale().toDouble(text, &number) <= this->maximum() || !number)
            return state;
        text = this->textFromValue(this->maximum());
        return QValidator::Acceptable;
    }
    // Qt calls this when the editing ends with a text that isn't acceptable yet. With a minimum of
    // 10, "5" becomes "10".
    void fixup(QString &text) const override
    {
        Box::fixup(text);
        bool number = false;
        if (this->locale().toDouble(text, &number) < this->minimum() && number)
            text = this->textFromValue(this->minimum());
    }
};

class NumberValidator : public QIntValidator
{
    using QIntValidator::QIntValidator;
    State validate(QString &text, int &position) const override
    {
        text = platform::latinDigits(text).trimmed(); // copied with a blank
        // The text may have become shorter than the cursor's place: from " 42 " with the cursor at
        // 4 it goes to 2.
        position = std::min(position, int(text.size()));
        return QIntValidator::validate(text, position);
    }
};

// Tab goes to its first link at once, not to the text before, and past it when there is none.
class TextLabel : public QLabel
{
public:
    using QLabel::QLabel;

private:
    void focusInEvent(QFocusEvent *event) override
    {
        QLabel::focusInEvent(event);
        // Shift+Tab has to go on backwards, or it would never get past this label. A click gives
        // another reason and leaves the focus here.
        const bool back = event->reason() == Qt::BacktabFocusReason;
        if (back || event->reason() == Qt::TabFocusReason)
            focusNextPrevChild(!back);
    }
};

// Opens it by the keys of a combo box; Qt has none for it, so this presses the arrow.
void openCalendar(QDateTimeEdit *edit)
{
    QStyleOptionComboBox option;
    option.initFrom(edit);
    // Qt draws a date field with a calendar as a combo box, so the style knows the arrow's place
    // under that name. The field must have its calendar switched on.
    const QPoint arrow = edit->style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxArrow, edit).center();
    QMouseEvent press(QEvent::MouseButtonPress, arrow, edit->mapToGlobal(arrow), Qt::LeftButton, Qt::LeftButton, {});
    // The press passes ClickedSection's filter as well, which takes over a date that is still
    // being typed before the calendar opens.
    QApplication::sendEvent(edit, &press);
}

// Esc in the calendar takes back what the arrows chose.
class CalendarEscape : public QObject
{
public:
    explicit CalendarEscape(QDateTimeEdit *edit) : QObject(edit), m_edit(edit)
    {
        // The calendar's table has the focus while it is open, so the keys arrive there. There is
        // a calendar only after setCalendarPopup(true), so this object must be made after that.
        edit->calendarWidget()->findChild<QAbstractItemView *>()->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        // Each opening remembers the date anew. Esc isn't swallowed, so the calendar still closes
        // by it.
        if (event->type() == QEvent::Show)
            m_before = m_edit->dateTime();
        else if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->matches(QKeySequence::Cancel))
            m_edit->setDateTime(m_before);
        return false;
    }

    QDateTimeEdit *m_edit;
    QDateTime m_before;
};

// Lets a date be typed as one writes it. On the way from 12/28/2026 to 1/31/2027 lies 1/28/2026, which Qt would put into the range at once;
// and in February it takes no 31 from who writes the day first.
class ClickedSection : public QObject
{
public:
    explicit ClickedSection(QDateTimeEdit *edit) : QObject(edit), m_edit(edit), m_line(edit->findChild<QLineEdit *>())
    {
        m_line->installEventFilter(this);
        m_edit->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        // A plain click selects its section; what was selected by dragging the mouse stays as it
        // is.
        if (event->type() == QEvent::MouseButtonRelease && !m_line->hasSelectedText())
            m_edit->setSelectedSection(m_edit->currentSection());
        if (event->type() == QEvent::KeyPress)
            return takeKey(*static_cast<QKeyEvent *>(event));
        // Alt with a letter may press a button that reads the variable, so the date is settled
        // before that.
        const bool isShortcut = event->type() == QEvent::ShortcutOverride && static_cast<QKeyEvent *>(event)->modifiers() & Qt::AltModifier;
        const bool leaves = event->type() == QEvent::FocusOut && qobject_cast<QDateTimeEdit *>(watched); // else it is being deleted
        // A press on the field itself, outside its line, is for the arrows, which need the range
        // back. One within the line only goes to another section: what was typed in full is taken,
        // but the range stays open.
        if (isShortcut || leaves || (event->type() == QEvent::MouseButtonPress && watched == m_edit))
            endTyping();
        else if (event->type() == QEvent::MouseButtonPress)
            takeTyped();
        return false;
    }

    bool takeKey(const QKeyEvent &key)
    {
        const QString typed = key.text();
        if (typed.isEmpty() || !typed[0].isPrint()) {
            // These four keys still belong to typing, so the range stays open. Any other key
            // without a printable character, such as Enter, Tab, Up or Ctrl+A, ends it before Qt
            // acts on the key. After all of them the typed text has a gap and can't be read as a
            // whole date.
            if (key.key() != Qt::Key_Backspace && key.key() != Qt::Key_Delete && key.key() != Qt::Key_Left && key.key() != Qt::Key_Right)
                endTyping();
            m_typed.clear();
            return false;
        }
        // Collects only what began at the first place; typing that starts in a later section
        // leaves this empty.
        if (!m_typed.isEmpty())
            m_typed += typed;
        // After "12" in a month of two digits Qt is in the day already, so the "/" that follows is
        // swallowed, or it would do harm there. After "1" the section is still the month, and Qt
        // gets the "/" to go on.
        if (!typed[0].isLetterOrNumber())
            return m_section != m_edit->currentSectionIndex(); // a full section has led to the next one already
        // With a selection the key replaces it, so its start counts, not the cursor at its end.
        // After Ctrl+A or Home that is 0.
        const int place = m_line->hasSelectedText() ? m_line->selectionStart() : m_line->cursorPosition();
        if (place == 0) {
            m_edit->setSelectedSection(m_edit->sectionAt(0));
            m_typed = typed;
        }
        // Read before Qt handles the key: it is the section that the key goes into, not the one
        // that it may lead to.
        m_section = m_edit->currentSectionIndex();
        // Only the first key stores the range; a later one would store the open range instead. A
        // field with a special text keeps its range, because Qt shows that text at the minimum.
        if (!m_range && m_edit->displayedSections() & QDateTimeEdit::DateSections_Mask && m_edit->specialValueText().isEmpty()) {
            m_range = {m_edit->minimumDateTime(), m_edit->maximumDateTime()};
            // Until endTyping() the field, and with it the caller's variable, may hold a date
            // outside the range.
            m_edit->clearMinimumDateTime();
            m_edit->clearMaximumDateTime();
        }
        return false;
    }

    void endTyping()
    {
        if (!m_range)
            return;
        // The order matters: Qt first reads the text while the range is still open, then a date
        // typed in full replaces its result, and only then does the range return, which moves a
        // date outside it to the nearest end.
        m_edit->interpretText();
        takeTyped();
        m_edit->setDateTimeRange(m_range->first, m_range->second);
        m_range.reset();
    }

    void takeTyped()
    {
        // This is how 31/03/2026 can be typed over a date in February: Qt refuses the 31 there,
        // but the whole text has it. With a part of a date, or an impossible one, what Qt made of
        // the keys remains.
        if (const QDate date = typedDate(); date.isValid())
            m_edit->setDate(date);
        m_typed.clear();
    }

    // None unless all of it was typed.
    QDate typedDate() const
    {
        QString order; // such as "Mdy"
        QStringList parts;
        for (const QChar letter : m_edit->displayFormat()) {
            // Only the first of equal letters counts, so "MM/dd/yyyy" gives three parts in the
            // order of "Mdy".
            if (QStringView(u"yMd").contains(letter) && !order.contains(letter)) {
                order += letter;
                parts += letter == u'y' ? "((?>\\d{4}|\\d\\d))" : "(\\d\\d?+)"; // all or none: "11/27" is no "1", "1" and "27"
            }
        }
        // Whatever is no figure may stand between the parts, or nothing: "12/28/2026" and
        // "12282026" both give 12, 28 and 2026. A year of three figures, as on the way to four,
        // doesn't match.
        const auto found = QRegularExpression(u'^' + parts.join("\\D*") + "(?!\\d)").match(platform::latinDigits(m_typed));
        // The place of the letter in `order`, counted from 1, is the number of its group.
        const auto number = [&](QChar letter) { return found.captured(int(order.indexOf(letter)) + 1).toInt(); };
        const int year = number(u'y');
        // "12/28/26" means 2026: a year below 100 is put into this century. QDate itself is
        // invalid for a day such as February 31.
        return found.hasMatch() ? QDate(year < 100 ? 2000 + year : year, number(u'M'), number(u'd')) : QDate();
    }

    QDateTimeEdit *m_edit;
    QLineEdit *m_line;
    QString m_typed; // without a break, from the first place on
    int m_section = 0; // of the last letter or figure
    std::optional<std::pair<QDateTime, QDateTime>> m_range; // while somebody types
};

template <class Edit, class Value, class Signal> Edit *dated(Edit *edit, Value &value, Signal changed)
{
    // A field that shows only a time gets no calendar, and none of what follows in this block.
    edit->setCalendarPopup(edit->displayedSections() & QDateTimeEdit::DateSections_Mask);
    if (edit->calendarPopup()) {
        if (QString format = edit->displayFormat(); !format.contains(u"yyyy")) // two digits would leave the century to a guess
            edit->setDisplayFormat(format.replace("yy", "yyyy"));
        auto open = new QShortcut(edit);
        open->setKeys({Qt::Key_F4, Qt::ALT | Qt::Key_Down});
        // Only for the field with the focus; with a wider context two date fields in a window
        // would claim the same keys.
        open->setContext(Qt::WidgetShortcut);
        QObject::connect(open, &QShortcut::activated, edit, [edit] { openCalendar(edit); });
        new CalendarEscape(edit);
    }
    selectClickedSection(edit);
    QObject::connect(edit, changed, edit, [&value](const Value &now) { value = now; });
    return edit;
}

class LineEditor : public QPlainTextEdit
{
public:
    using QPlainTextEdit::QPlainTextEdit;

private:
    void insertFromMimeData(const QMimeData *source) override
    {
        // The property is read at each paste, so it may be set after the editor was made.
        insertPlainText(zqUtils::PastedTexts(source->text(), property("texts").value<zqUtils::Texts>())); // what it takes of a table
        ensureCursorVisible();
    }
};

// Esc takes a drag of its handles back.
class Splitter : public QSplitter
{
public:
    using QSplitter::QSplitter;

private:
    QSplitterHandle *createHandle() override
    {
        QSplitterHandle *handle = QSplitter::createHandle();
        // The drag swallows the handle's mouse events, so Qt's own way of moving it doesn't run
        // beside this one.
        onDrag(handle, [this, handle](QPoint) -> Follow {
            return [this, handle, from = handle->mapToParent(handle->contentsRect().topLeft())](QPoint distance) {
                const QPoint to = from + distance;
                // Qt counts from the right in a layout from right to left: in a splitter 600 wide,
                // a handle dragged from 200 by 30 goes to 600 - 230 = 370 there, else to 230.
                moveSplitter(orientation() == Qt::Vertical ? to.y() : isRightToLeft() ? contentsRect().width() - to.x() : to.x(), indexOf(handle));
            };
        });
        return handle;
    }
};

// The share that it would have in a row.
int factorOf(const LayoutItem &item)
{
    QHBoxLayout row;
    item.addTo(row);
    const int factor = row.stretch(0);
    // Taken out again, or the row would delete the layout at the end of this function. Widgets
    // stay, as a layout doesn't own them.
    if (item.layout())
        row.removeItem(item.layout());
    return factor;
}

} // namespace

LayoutItem::LayoutItem(const QString &text) : m_widget(new QLabel(text)) {}

LayoutItem::LayoutItem(const QList<QRadioButton *> &buttons) : m_layout(column(QList<LayoutItem>(buttons.begin(), buttons.end()))) {}

LayoutItem LayoutItem::space(int size, int factor)
{
    // The cast picks the constructor for widgets; a bare nullptr would fit several.
    LayoutItem item(static_cast<QWidget *>(nullptr));
    item.m_size = size;
    item.m_factor = factor;
    return item;
}

LayoutItem LayoutItem::grow(int factor) const
{
    // A copy with another share, but of the same widget or layout, so only one of the two may be
    // placed.
    LayoutItem item = *this;
    item.m_factor = factor;
    return item;
}

void LayoutItem::addTo(QBoxLayout &layout) const
{
    // A gap has neither widget nor layout. With a factor it stretches and its size isn't used;
    // without one it has exactly that size.
    if (m_widget)
        layout.addWidget(m_widget, m_factor);
    else if (m_layout)
        layout.addLayout(m_layout, m_factor);
    else if (m_factor)
        layout.addStretch(m_factor);
    else
        layout.addSpacing(m_size);
}

QHBoxLayout *row(const QList<LayoutItem> &items)
{
    return boxOf<QHBoxLayout>(items, 8);
}

QVBoxLayout *column(const QList<LayoutItem> &items, int spacing)
{
    return boxOf<QVBoxLayout>(items, spacing);
}

QFormLayout *form(const QList<FormLine> &lines)
{
    auto layout = new QFormLayout;
    layout->setLabelAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    layout->setVerticalSpacing(8);
    layout->setHorizontalSpacing(8);
    // Widens only the fields whose size policy is expanding; a spin box keeps its width.
    layout->setFieldGrowthPolicy(QFormLayout::ExpandingFieldsGrow);
    for (const FormLine &line : lines) {
        // Without a label the first column stays empty, and the field still lines up with the
        // others.
        QLabel *label = line.label.isEmpty() ? nullptr : labelFor(line.label, line.field, "");
        if (auto *text = qobject_cast<QLabel *>(line.field.widget()); text && text->wordWrap()) { // else it gets a narrow column
            QSizePolicy policy = text->sizePolicy();
            policy.setHorizontalPolicy(QSizePolicy::Expanding);
            text->setSizePolicy(policy);
        }
        if (line.field.widget())
            layout->addRow(label, line.field.widget());
        else
            layout->addRow(label, line.field.layout());
    }
    return layout;
}

QVBoxLayout *field(const QString &label, const LayoutItem &field, const QString &hint)
{
    QLabel *above = labelFor(label, field, "bold");
    // The label keeps its height, so what is left over goes to the field.
    above->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    QList<LayoutItem> items{above, field.grow()};
    if (!hint.isEmpty())
        items += text(hint, "hint_text");
    return column(items, 4);
}

QGroupBox *group(const QString &title, const QList<LayoutItem> &items)
{
    auto box = new QGroupBox(title);
    auto layout = fill(new QVBoxLayout(box));
    layout->setSpacing(0);
    for (const LayoutItem &item : items) {
        // A line stands between two items, so there is none above the first.
        if (layout->count()) {
            auto line = skinned("line", new QWidget);
            line->setFixedHeight(1);
            layout->addWidget(line);
        }
        // A row gets 8 pixels above and below, a column or form 12.
        const int distance = qobject_cast<QHBoxLayout *>(item.layout()) ? 8 : 12;
        if (item.layout())
            item.layout()->setContentsMargins(10, distance, 10, distance);
        // A QLabel is a QFrame too and passes through both of these blocks.
        if (auto *frame = qobject_cast<QFrame *>(item.widget()))
            frame->setFrameShape(QFrame::NoFrame);
        if (auto *label = qobject_cast<QLabel *>(item.widget())) {
            label->setContentsMargins(10, 8, 10, 8);
            label->setAlignment(Qt::AlignLeft | Qt::AlignTop);
        }
        item.addTo(*layout);
    }
    // Has to follow the loop: only by being placed have the items become children of the box.
    // Lists that already got a name from field() or form() keep it.
    for (auto *list : box->findChildren<QAbstractItemView *>())
        if (list->window() == box->window()) // and not in a pop-up
            nameList(list, title);
    return box;
}

// Panes that grow() share the room by their factors; the others keep their size.
QSplitter *split(Qt::Orientation direction, const QList<LayoutItem> &items)
{
    auto splitter = new Splitter(direction);
    splitter->setChildrenCollapsible(false);
    QList<int> shares;
    for (const LayoutItem &item : items) {
        const int factor = factorOf(item);
        // A splitter takes only widgets, so a layout gets a panel around it.
        splitter->addWidget(item.widget() ? item.widget() : panel(item.layout()));
        if (factor) {
            // The pane just added is the last one, and the factor belongs to its index.
            splitter->setStretchFactor(splitter->count() - 1, factor);
            shares += factor * 1000;
        }
    }
    // Qt scales the sizes to the room there is: factors 1 and 2 give 1000 and 2000, thus about 200
    // and 400 in 600 pixels. If some pane doesn't grow, the list is shorter than the panes and
    // would give sizes to the wrong ones.
    if (shares.size() == items.size()) // Qt would weigh the factors with what the panes ask for
        splitter->setSizes(shares);
    return splitter;
}

QWidget *panel(QLayout *layout, const QString &skin)
{
    auto widget = new QWidget;
    widget->setLayout(layout);
    if (!skin.isEmpty())
        widget->setProperty("skin", skin);
    return widget;
}

// Without a tag, labels and tool tips would show "&amp;".
QString plain(const QString &text)
{
    constexpr qsizetype longest = 1000; // a book that was pasted into a field would make the window higher than any screen
    // Cut before the escaping, so that no "&amp;" is cut in half.
    const QString shown = text.size() > longest ? text.left(longest) + u'…' : text;
    // Line breaks are replaced after the escaping, or the "<br>" would be shown as text. An empty
    // text stays empty and gets no tag, so it can still be told from one with content.
    return text.isEmpty() ? QString() : "<span>" + shown.toHtmlEscaped().replace(u'\n', "<br>") + "</span>";
}

QString plainLinks(const QString &html)
{
    // Finds only "<a " as written here, the same that text() looks for.
    return QString(html).replace("<a ", "<a style='text-decoration:none' ");
}

QLabel *text(const QString &text, const char *style, std::function<void(const QString &)> link)
{
    const bool links = text.contains("<a ");
    QLabel *label = styled(style, new TextLabel(plainLinks(text)));
    label->setWordWrap(true);
    // With links it is a stop for Tab.
    label->setTextInteractionFlags(links ? Qt::TextBrowserInteraction : Qt::TextSelectableByMouse | Qt::LinksAccessibleByMouse);
    // Must be read before `link` is moved away below. Qt either opens a link itself or emits
    // linkActivated, so a handler gets its links only when this is off.
    label->setOpenExternalLinks(!link);
    if (link)
        QObject::connect(label, &QLabel::linkActivated, label, std::move(link));
    return label;
}

QPushButton *button(const QString &text, Action action, const QString &picture)
{
    QPushButton *made = new PushButton(text);
    if (!picture.isEmpty())
        made->setIcon(zqStSkins::icon(picture));
    return acting(made, std::move(action));
}

QPushButton *mainButton(const QString &text, Action action, const QString &picture)
{
    return skinned("button green", button(text, std::move(action), picture));
}

QPushButton *stopButton(const QString &text, Action action, const QString &picture)
{
    return skinned("button red", button(text, std::move(action), picture));
}

QToolButton *toolButton(const QString &picture, const QString &toolTip, Action action)
{
    auto made = hinted(toolTip, new QToolButton);
    made->setAutoRaise(true);
    // A click leaves the focus in the field where somebody is typing, while Tab still gets here.
    made->setFocusPolicy(Qt::TabFocus);
    // A button with nothing but a picture has no text that a screen reader could read out.
    made->setAccessibleName(toolTip);
    made->setIcon(zqStSkins::icon(picture));
    return acting(made, std::move(action));
}

QDialogButtonBox *okCancel(QDialog *dialog)
{
    auto buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, dialog);
    buttons->button(QDialogButtonBox::Ok)->setDefault(true);
    QObject::connect(buttons, &QDialogButtonBox::accepted, dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, dialog, &QDialog::reject);
    return buttons;
}

QDialogButtonBox *closeButton(QDialog *dialog)
{
    auto buttons = new QDialogButtonBox(QDialogButtonBox::Close, dialog);
    buttons->button(QDialogButtonBox::Close)->setDefault(true);
    // Qt gives Close the role of rejecting, so there is no accepted() to connect, and the dialog
    // ends as after Cancel.
    QObject::connect(buttons, &QDialogButtonBox::rejected, dialog, &QDialog::reject);
    return buttons;
}

QCheckBox *editor(bool &value, const QString &text)
{
    auto box = new QCheckBox(text);
    box->setChecked(value);
    QObject::connect(box, &QCheckBox::toggled, box, [&value](bool on) { value = on; });
    return box;
}

QSpinBox *editor(int &value, int least, int most)
{
    QSpinBox *box = new SpinEdit<QSpinBox>;
    // The range comes first, as setValue() keeps to it: in Qt's default of 0 to 99 a 150 would
    // become 99. The signal is connected last, so a value that had to be moved into the range is
    // shown so, but the variable keeps the old one until the first change.
    box->setRange(least, most);
    box->setValue(value);
    QObject::connect(box, &QSpinBox::valueChanged, box, [&value](int now) { value = now; });
    return box;
}

QDoubleSpinBox *editor(double &value, double least, double most, int decimals)
{
    QDoubleSpinBox *box = new SpinEdit<QDoubleSpinBox>;
    // Before the range and the value, because both are rounded to the decimals: with Qt's default
    // of 2, a 0.125 would lose its last figure.
    box->setDecimals(decimals);
    box->setRange(least, most);
    box->setValue(value);
    QObject::connect(box, &QDoubleSpinBox::valueChanged, box, [&value](double now) { value = now; });
    return box;
}

QLineEdit *editor(QString &value, const QString &placeholder)
{
    auto edit = new QLineEdit(value);
    edit->setPlaceholderText(placeholder);
    // Also fires when code sets the text, not only when somebody types.
    QObject::connect(edit, &QLineEdit::textChanged, edit, [&value](const QString &now) { value = now; });
    return edit;
}

QLineEdit *numbersOnly(QLineEdit *edit, int least, int most)
{
    // The variable may still hold a number that isn't complete: with a least of 10, "5" is let
    // through as the beginning of 50.
    edit->setValidator(new NumberValidator(least, most, edit));
    return edit;
}

QPlainTextEdit *editor(QStringList &lines)
{
    auto edit = new LineEditor(lines.join('\n'));
    // Tab leads to the next field, as elsewhere in a dialog, and isn't typed into the text.
    edit->setTabChangesFocus(true);
    // Empty lines are left out: "a", an empty line and "b" give two entries. A line of blanks
    // stays.
    QObject::connect(edit, &QPlainTextEdit::textChanged, edit, [edit, &lines] { lines = edit->toPlainText().split('\n', Qt::SkipEmptyParts); });
    return edit;
}

void selectClickedSection(QDateTimeEdit *edit)
{
    new ClickedSection(edit);
}

QDateEdit *editor(QDate &value)
{
    return dated(new QDateEdit(value), value, &QDateTimeEdit::dateChanged);
}

QTimeEdit *editor(QTime &value)
{
    // A time has no date sections, so it has no calendar, and its range stays in force while
    // somebody types.
    return dated(new QTimeEdit(value), value, &QDateTimeEdit::timeChanged);
}

QDateTimeEdit *editor(QDateTime &value)
{
    return dated(new QDateTimeEdit(value), value, &QDateTimeEdit::dateTimeChanged);
}

QList<QRadioButton *> radioButtons(const QStringList &texts, int chosen, std::function<void(int)> changed)
{
    QList<QRadioButton *> buttons;
    for (const QString &text : texts)
        buttons += new QRadioButton(text);
    // There is no first button then that could own the group.
    if (buttons.isEmpty())
        return buttons;
    auto group = new QButtonGroup(buttons[0]); // keeps them apart from others in the same sheet
    for (int i = 0; i < buttons.size(); ++i)
        group->addButton(buttons[i], i);
    // Tab goes to the chosen one, not to the first.
    QObject::connect(group, &QButtonGroup::idToggled, group, [group](int index, bool on) {
        // A change emits this twice, for the button that goes off and for the one that goes on, so
        // the stop for Tab moves along with the choice.
        group->button(index)->setFocusPolicy(on ? Qt::StrongFocus : Qt::ClickFocus);
    });
    // A negative number chooses none; then the buttons keep their usual focus policy, or Tab would
    // reach none of them. Otherwise it must be below the number of texts. setChecked() comes after
    // the connection above, which makes the chosen button the stop for Tab.
    if (chosen >= 0) {
        for (QRadioButton *button : buttons)
            button->setFocusPolicy(Qt::ClickFocus);
        buttons[chosen]->setChecked(true);
    }
    // Connected only now, so the first choice isn't reported. Going from 0 to 2 emits "0 off" and
    // "2 on", and `changed` gets only the 2.
    QObject::connect(group, &QButtonGroup::idToggled, group, [changed = std::move(changed)](int index, bool on) {
        if (on)
            changed(index);
    });
    return buttons;
}

} // namespace zqStSkinCtrls
