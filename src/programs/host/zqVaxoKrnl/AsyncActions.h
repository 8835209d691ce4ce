#pragma once
#include <QString>

namespace zqVaxoKrnl {

// Runs a command of the main window a little later: after the current event, in the order posted, unless it is disabled then.
void PostAction(const QString &command, const QString &parameter = {});

// Meanwhile posted commands wait.
class ActionBlock
{
public:
    ActionBlock();
    ~ActionBlock();
    ActionBlock(const ActionBlock &) = delete;
    ActionBlock &operator=(const ActionBlock &) = delete;
};

} // namespace zqVaxoKrnl
