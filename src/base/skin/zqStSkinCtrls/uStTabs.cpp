/*
 * Filters the mouse and key events of a tab widget and its bar, so that a callback can refuse a
 * page before the user gets to it. A press on a refused tab is swallowed, while a key walks on to
 * the nearest tab that may be shown. A setCurrentIndex from the program raises no such event and
 * isn't asked about.
 */
#include "zqStSkinCtrls/uStTabs.h"
#include <QKeyEvent>
#include <QTabBar>

namespace zqStSkinCtrls {

namespace {

class Question : public QObject
{
public:
    // Being a child of the tabs, it is deleted with them.
    Question(QTabWidget &tabs, std::function<bool(int)> canChange) : QObject(&tabs), m_tabs(tabs), m_canChange(std::move(canChange))
    {
        tabs.installEventFilter(this);
        tabs.tabBar()->installEventFilter(this);
    }

private:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        const bool onBar = watched != &m_tabs;
        if (event->type() == QEvent::KeyPress) {
            const auto &key = *static_cast<QKeyEvent *>(event);
            const bool tab = key.modifiers() & Qt::ControlModifier && (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab);
            if (!tab && !(onBar && (key.key() == Qt::Key_Left || key.key() == Qt::Key_Right)))
                return false;
            go(key.key() == Qt::Key_Left || key.modifiers() & Qt::ShiftModifier ? -1 : 1);
            return true;
        }
        if (onBar && (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick)) {
            const int index = m_tabs.tabBar()->tabAt(static_cast<QMouseEvent *>(event)->position().toPoint());
            return index >= 0 && index != m_tabs.currentIndex() && !mayShow(index);
        }
        return false;
    }
    bool mayShow(int index) const { return m_tabs.isTabEnabled(index) && m_tabs.isTabVisible(index) && m_canChange(index); }
    void go(int step)
    {
        const int count = m_tabs.count();
        for (int distance = 1; distance < count; ++distance) {
            // Adding count keeps the sum positive, since distance stays below it. With 4 tabs, tab
            // 0 current and step -1, distance 1 gives (0 + 4 - 1) % 4 = 3, so it wraps round.
            if (const int index = (m_tabs.currentIndex() + count + step * distance) % count; mayShow(index))
                return m_tabs.setCurrentIndex(index);
        }
    }

    QTabWidget &m_tabs;
    const std::function<bool(int)> m_canChange;
};

} // namespace

void askBeforeChange(QTabWidget *tabs, std::function<bool(int index)> canChange)
{
    new Question(*tabs, std::move(canChange));
}

} // namespace zqStSkinCtrls
