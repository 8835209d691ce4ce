#pragma once
#include <QAction>

namespace zqStSkinCtrls {

// Makes it a switch that reads otherwise while it is on: "Show details", "Hide details".
inline QAction *checkedCaption(QAction *action, const QString &whileOn)
{
    action->setCheckable(true);
    QObject::connect(action, &QAction::toggled, action,
        [action, whileOn, whileOff = action->text()](bool on) { action->setText(on ? whileOn : whileOff); });
    return action;
}

} // namespace zqStSkinCtrls
