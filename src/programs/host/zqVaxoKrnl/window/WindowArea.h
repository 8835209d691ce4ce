#pragma once
#include <QMdiArea>

namespace zqVaxoKrnl {

// Where the tools' windows lie. Ctrl+Tab goes from one to the next; in any other window it turns that window's pages.
class TWindowArea : public QMdiArea
{
protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
};

} // namespace zqVaxoKrnl
