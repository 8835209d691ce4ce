#pragma once
// The blocks that most windows are made of, each in one line; rows, forms and sheets are in Layouts.h.
//
//     setLayout(dialogLayout(banner(tr("Project Manager"), tr("Create and manage your projects here.")),
//         column({notice(Notice::Warning, tr("Some keywords were not scanned.")), grow(named("lstSites", list))}),
//         {tr("Search"), named("edSearch", editor(m_search)), stretch, closeButton(this)}));
//     emptyText(list, tr("Please <a href='add'>add pages</a> to the list"), [this] { addPages(); });
#include "zqStSkinCtrls/Layouts.h"
#include <QProgressBar>
#include <QScrollArea>
#include <QStackedWidget>
#include <QTabWidget>

class QAbstractItemView;
class QButtonGroup;
class QMenu;

namespace zqStSkinCtrls {

// The top of a dialog. Its labels are called lblHeader and lblInfo; `right` stands at its end.
QWidget *banner(const QString &header, const QString &info, QWidget *right = nullptr);
// Banner (or none), content and the line of buttons.
QVBoxLayout *dialogLayout(QWidget *banner, const LayoutItem &content, const QList<LayoutItem> &buttons);

// A bar above the data that it concerns. `action` answers the link in its text.
enum class Notice { Information, Success, Warning, Error };
class NoticeBar : public QWidget
{
public:
    NoticeBar(Notice kind, const QString &text, Action action = {});

    void tell(Notice kind, const QString &text); // shows it again, too
    NoticeBar *closable();                       // with a cross that hides it
    NoticeBar *offer(const QString &text, Action action); // a link at its end: "Details"

private:
    QLabel *m_mark, *m_text;
};
inline NoticeBar *notice(Notice kind, const QString &text, Action action = {}) { return new NoticeBar(kind, text, std::move(action)); }

// Marks the field as wrong, goes there and tells why right below it, until the next click or key.
void tellWrong(QWidget *field, const QString &why);

// One sentence in the middle of a list while that is empty. `action` answers its link.
QLabel *emptyText(QAbstractItemView *list, const QString &text, Action action = {});
void copiesSelected(QAbstractItemView *list); // by Ctrl+C; Qt copies the focused row, whatever is selected

// Buttons of which one is chosen, for one view each.
class ViewSwitch : public QWidget
{
    Q_OBJECT

public:
    ViewSwitch(const QList<QAbstractButton *> &buttons, QBoxLayout *layout);

    int current() const;
    void setCurrent(int index);
    QAbstractButton *button(int index) const;

Q_SIGNALS:
    void changed(int index);

private:
    QButtonGroup *m_buttons;
};
struct View
{
    QString text, picture;
};
ViewSwitch *viewSwitch(const QStringList &texts);   // beside each other: "By SE", "By keyword"
ViewSwitch *toolSwitch(const QList<View> &views);   // the same as tool buttons with pictures
ViewSwitch *rail(const QList<View> &views);         // one under the other, pictures over texts
QStackedWidget *pages(ViewSwitch *views, const QList<LayoutItem> &pages); // shows the chosen view's

struct Tab
{
    QString text;
    LayoutItem page;
};
QTabWidget *tabs(const QList<Tab> &pages);
QTabWidget *secondTabs(const QList<Tab> &pages); // the row below the first

// A text that acts like a button: "Teach Me".
QPushButton *link(const QString &text, Action action, const QString &picture = {});
// Opens a menu, or acts and has a menu beside it (Alt+Down). The menu becomes the button's own.
QPushButton *menuButton(const QString &text, QMenu *menu, const QString &picture = {});
QToolButton *splitButton(const QString &text, Action action, QMenu *menu, const QString &picture = {});

// The last line of a tool's window.
QWidget *statusLine(const QList<LayoutItem> &items);
// Runs from side to side until somebody knows how far the work is, and gives it a range.
QProgressBar *gauge(int width);

// A long page of settings.
QScrollArea *scrolling(QLayout *layout, const QMargins &margins = {10, 12, 10, 12});
// Leaves only the sheet's header, and brings the rest back.
void rollUp(QGroupBox *sheet, bool rolled);

} // namespace zqStSkinCtrls
