/*
 * Keeps a queue of commands for the main window, from which each posted call takes the oldest one.
 */
#include "zqVaxoKrnl/AsyncActions.h"
#include "core/Corethreads.h"
#include "zqVaxoKrnl/Main.h"

namespace zqVaxoKrnl {

static int s_blocks;
static QList<std::pair<QString, QString>> s_actions;

static void runNext()
{
    if (s_blocks || s_actions.isEmpty())
        return;
    const auto [command, parameter] = s_actions.takeFirst();
    if (HostForm())
        HostForm()->RunCommand(command, parameter);
}

void PostAction(const QString &command, const QString &parameter)
{
    s_actions.append({command, parameter});
    core::AsyncPost(runNext);
}

ActionBlock::ActionBlock()
{
    ++s_blocks;
}

ActionBlock::~ActionBlock()
{
    if (--s_blocks)
        return;
    // Calls that ran meanwhile took nothing, so each waiting command gets a new one; a surplus
    // call finds the queue empty.
    for (qsizetype i = 0; i < s_actions.size(); ++i)
        core::AsyncPost(runNext);
}

} // namespace zqVaxoKrnl
