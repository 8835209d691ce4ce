#pragma once
#include <QMdiArea>
#include <QMdiSubWindow>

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
template<class Question> void askInFront(QWidget *asker, Question ask)
{
    QMdiSubWindow *const tool = toolBehindOthers(asker);
    if (!tool)
        return ask();
    const auto back = [tool, ask] {
        if (tool->isVisible()) // not closed at once
            ask();
    };
    QObject::connect(tool, &QMdiSubWindow::aboutToActivate, asker, back, Qt::ConnectionType(Qt::QueuedConnection | Qt::SingleShotConnection));
}

} // namespace zqStSkinCtrls
