#pragma once
#include "core/Events.h"
#include "core/Log.h"
#include <QDockWidget>

class QTextBrowser;

namespace zqVaxoKrnl {

// "Messages Log": what tools and the program itself have to tell. Errors and warnings bring it up.
class TToolMessenger : public QDockWidget
{
public:
    TToolMessenger();

protected:
    void showEvent(QShowEvent *event) override;

private:
    QTextBrowser &text();
    void add(const core::TLogItemRecord &item);

    QTextBrowser *m_text = nullptr;
    core::Subscription m_log;
};

} // namespace zqVaxoKrnl
