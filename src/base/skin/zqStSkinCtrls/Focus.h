#pragma once
#include <QMdiArea>
#include <QMdiSubWindow>

namespace zqStSkinCtrls {

// For what ends by itself: moves the keyboard within its tool, but never out of another one, in which somebody is at work by now.
inline void passFocus(QWidget *to)
{
    const QWidget *place = to;
    while (place && !qobject_cast<const QMdiSubWindow *>(place))
        place = place->parentWidget();
    const auto *tool = static_cast<const QMdiSubWindow *>(place);
    if (!tool || !tool->mdiArea() || tool->mdiArea()->currentSubWindow() == tool)
        to->setFocus();
}

} // namespace zqStSkinCtrls
