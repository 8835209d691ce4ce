#pragma once
#include "core/Events.h"
#include <QDockWidget>

class QTextBrowser;

namespace zqVaxoKrnl {

// "Messages Log": what tools and the program itself have to tell. Errors and warnings bring it up.
class TToolMessenger : public QDockWidget
{
public:
    TToolMessenger();

private:
    void add(const Ref<IInterface> &item);

    QTextBrowser *m_text;
    core::Subscription m_log;
};

} // namespace zqVaxoKrnl
