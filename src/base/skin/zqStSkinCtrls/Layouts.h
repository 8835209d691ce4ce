#pragma once
// Windows that read like their picture. Everything here makes ordinary Qt layouts and widgets, with the distances of the look.
//
//     setLayout(column({
//         group(tr("Crawl"), form({
//             {tr("&Depth:"), named("edDepth", editor(edited.depth, 1, 99))},
//             {"", named("cbRobots", editor(edited.obeyRobots, tr("Obey &robots.txt")))},
//         })),
//         row({button(tr("Defaults"), [this] { setDefaults(); }), stretch, okCancel(this)}),
//     }));
//
// An editor writes each change into its variable at once, so that must live as long as the widget: a member of the dialog, which
// edits a copy. Whole blocks (banners, notices, rails of views …) are in Blocks.h.
#include <QCheckBox>
#include <QComboBox>
#include <QDateTimeEdit>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QSplitter>
#include <QToolButton>
#include <functional>

class QDialog;

namespace zqStSkinCtrls {

// What a row or column holds: a widget, another layout, a text (a plain label), radio buttons (one under the other), free room.
class LayoutItem
{
public:
    LayoutItem(QWidget *widget) : m_widget(widget) {}
    LayoutItem(QLayout *layout) : m_layout(layout) {}
    LayoutItem(const QString &text);
    LayoutItem(const QList<QRadioButton *> &buttons);
    static LayoutItem space(int size, int factor = 0);

    // Takes `factor` shares of the room that is left; the others keep to what they need.
    LayoutItem grow(int factor = 1) const;
    void addTo(QBoxLayout &layout) const;
    QWidget *widget() const { return m_widget; }
    QLayout *layout() const { return m_layout; }

private:
    QWidget *m_widget = nullptr;
    QLayout *m_layout = nullptr;
    int m_size = 0, m_factor = 0;
};

inline const LayoutItem stretch = LayoutItem::space(0, 1);
inline LayoutItem space(int size) { return LayoutItem::space(size); }
inline LayoutItem grow(const LayoutItem &item, int factor = 1) { return item.grow(factor); }

QHBoxLayout *row(const QList<LayoutItem> &items);
QVBoxLayout *column(const QList<LayoutItem> &items, int spacing = 8);

// Short fields with their labels beside them. A label's letter with & goes to the field.
struct FormLine
{
    QString label;
    LayoutItem field;
};
QFormLayout *form(const QList<FormLine> &lines);
// A field with its label above it, and below it what to enter: "(e.g. My Superstore)".
QVBoxLayout *field(const QString &label, const LayoutItem &field, const QString &hint = {});

// A sheet with a line between its items. Layouts and texts keep their distance from the edges, lists and panels reach them.
QGroupBox *group(const QString &title, const QList<LayoutItem> &items);
inline QGroupBox *group(const QString &title, const LayoutItem &item) { return group(title, QList<LayoutItem>{item}); }

// Lists left, details right. Sizes are remembered by the window that wants it (saveState).
QSplitter *split(Qt::Orientation direction, const QList<LayoutItem> &items);

// Reaches the edges of its widget, from which a layout else keeps its distance: setLayout(fill(column({…})));
template <class Layout> Layout *fill(Layout *layout)
{
    layout->setContentsMargins({});
    return layout;
}

// A layout as a widget, for what wants one (a page of tabs).
QWidget *panel(QLayout *layout, const QString &skin = {});

// The designed name, the skin ("button green", "second") and the text style ("hint_text") of a control, given on the way.
template <class Widget> Widget *named(QAnyStringView name, Widget *widget)
{
    widget->setObjectName(name);
    return widget;
}
template <class Widget> Widget *skinned(const char *skin, Widget *widget)
{
    widget->setProperty("skin", QString::fromLatin1(skin));
    return widget;
}
template <class Widget> Widget *styled(const char *style, Widget *widget)
{
    widget->setProperty("style", QString::fromLatin1(style));
    return widget;
}
// "New Folder|Create a new folder where you will keep your websites": what follows the bar is for the status bar.
template <class Widget> Widget *hinted(const QString &hint, Widget *widget)
{
    widget->setToolTip(hint.section('|', 0, 0));
    widget->setStatusTip(hint.section('|', 1));
    return widget;
}
// The same with a title over it, and a picture beside both when one is named.
template <class Widget> Widget *explained(const QString &title, const QString &hint, Widget *widget, const QString &picture = {})
{
    widget->setProperty("hintTitle", title);
    widget->setProperty("hintPicture", picture);
    return hinted(hint, widget);
}

// A text that wraps, may hold HTML and can be copied. Its links call `link` with their address, or else open in the browser.
QLabel *text(const QString &text, const char *style = "", std::function<void(const QString &address)> link = {});
// A stranger's text or an error's as HTML that shows it as it is, or its beginning: alone or as part of a text, message or tool tip.
QString plain(const QString &text);
// HTML whose links aren't underlined, for what is set later.
QString plainLinks(const QString &html);

// A picture's name is one of Pictures.h: "main/add".
using Action = std::function<void()>;
QPushButton *button(const QString &text, Action action = {}, const QString &picture = {});
QPushButton *mainButton(const QString &text, Action action = {}, const QString &picture = {}); // one a window: Start, Save
QPushButton *stopButton(const QString &text, Action action = {}, const QString &picture = {}); // stops or deletes
QToolButton *toolButton(const QString &picture, const QString &toolTip, Action action = {});   // shows the picture alone

// OK is the main button. Both close the dialog; what must be checked first belongs in accept().
QDialogButtonBox *okCancel(QDialog *dialog);
// Close alone, which Enter and Esc press.
QDialogButtonBox *closeButton(QDialog *dialog);

QCheckBox *editor(bool &value, const QString &text = {});
QSpinBox *editor(int &value, int least = 0, int most = 999999);
QDoubleSpinBox *editor(double &value, double least = 0, double most = 999999, int decimals = 2);
QLineEdit *editor(QString &value, const QString &placeholder = {});
// Lets the field take whole numbers alone. The digits of other scripts, which their keyboards write, become those that servers know.
QLineEdit *numbersOnly(QLineEdit *edit, int least, int most);
QPlainTextEdit *editor(QStringList &lines);
QDateEdit *editor(QDate &value);
QTimeEdit *editor(QTime &value);
QDateTimeEdit *editor(QDateTime &value);

// One of several values, each with its text: as a drop-down list, or as radio buttons.
//     choice(edited.period, {{tr("Weekly"), Period::Week}, {tr("Monthly"), Period::Month}})
template <class Value> using Choices = QList<std::pair<QString, Value>>;

template <class Value> QComboBox *choice(Value &value, const std::type_identity_t<Choices<Value>> &choices)
{
    auto box = new QComboBox;
    for (const auto &[text, each] : choices) {
        box->addItem(text);
        if (each == value)
            box->setCurrentIndex(box->count() - 1);
    }
    QObject::connect(box, &QComboBox::currentIndexChanged, box, [&value, choices](int index) {
        if (index >= 0)
            value = choices[index].second;
    });
    return box;
}

QList<QRadioButton *> radioButtons(const QStringList &texts, int chosen, std::function<void(int index)> changed);
template <class Value> QList<QRadioButton *> radios(Value &value, const std::type_identity_t<Choices<Value>> &choices)
{
    QStringList texts;
    int chosen = -1;
    for (const auto &[text, each] : choices) {
        if (each == value)
            chosen = int(texts.size());
        texts += text;
    }
    return radioButtons(texts, chosen, [&value, choices](int index) { value = choices[index].second; });
}

// The widgets can be used while the check box or radio button is on.
template <class Button> Button *enables(Button *button, const QList<QWidget *> &widgets)
{
    for (QWidget *widget : widgets) {
        widget->setEnabled(button->isChecked());
        QObject::connect(button, &QAbstractButton::toggled, widget, &QWidget::setEnabled);
    }
    return button;
}

} // namespace zqStSkinCtrls
