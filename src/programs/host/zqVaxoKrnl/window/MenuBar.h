#pragma once
#include <QMenuBar>

class QToolButton;

namespace zqVaxoKrnl {

// The menu bar, with a button at its right end, beside those that a maximised tool window puts there.
class TMenuBar : public QMenuBar
{
public:
    explicit TMenuBar(QAction *command);

protected:
    void childEvent(QChildEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    bool eventFilter(QObject *child, QEvent *event) override;

private:
    void place();

    QToolButton *m_button;
};

} // namespace zqVaxoKrnl
