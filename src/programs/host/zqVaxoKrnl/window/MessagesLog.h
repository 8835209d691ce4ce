#pragma once
// The panel in which the tools' messages show. It starts hidden, and comes back where the user left it.
#include <QDockWidget>

class QMainWindow;

namespace zqVaxoKrnl {

class TMessagesLog : public QDockWidget
{
public:
    explicit TMessagesLog(QMainWindow &form);
    void SavePlace();

protected:
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    bool isAside() const;
    void noteSize();

    QMainWindow &m_form;
    QSize m_docked; // its width at a side, its height at the top or bottom; 0: not chosen yet
};

} // namespace zqVaxoKrnl
