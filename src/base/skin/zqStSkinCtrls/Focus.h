#pragma once
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QPointer>
#include <functional>

class QDialog;

// For what ends by itself, while somebody may be at work in another tool by now.
namespace zqStSkinCtrls {

// None: nothing else can be in front of it.
inline QMdiSubWindow *toolBehindOthers(QWidget *of)
{
    while (of && !qobject_cast<QMdiSubWindow *>(of))
        of = of->parentWidget();
    auto *tool = static_cast<QMdiSubWindow *>(of);
    return tool && tool->mdiArea() && tool->mdiArea()->currentSubWindow() != tool ? tool : nullptr;
}

// Moves the keyboard within its tool, but never out of another one.
inline void passFocus(QWidget *to)
{
    if (!toolBehindOthers(to))
        to->setFocus();
}

// Asks at once, or when the user is back in the tool: in another one the next key would answer. A widget that is gone asks nothing.
// The dialog that opens ignores typing.
void askInFront(QWidget *asker, const std::function<void()> &ask);

// The same for a worker, which waits for the answer; a balloon tells of it. Nothing is asked once `stopped`, or without the asker.
void askFromWorker(const QPointer<QWidget> &asker, const std::function<void()> &question, const std::function<bool()> &stopped = {});

// For a dialog or splash that opens unasked: it takes no key that was still typed for what lay there, but only after a moment's rest or
// a click.
void ignoreTyping(QWidget *dialog);

} // namespace zqStSkinCtrls
