#pragma once
#include <QAction>

namespace zqStSkinCtrls {

// Makes it a switch that reads otherwise while it is on: "Show details", "Hide details".
inline QAction *checkedCaption(QAction *action, const QString &whileOn)
{
    action->setCheckable(true);
    const auto update = [action, whileOn, whileOff = action->text()](bool on) mutable {
        if (on)
            whileOff = action->text();
        action->setText(on ? whileOn : whileOff);
    };
    QObject::connect(action, &QAction::toggled, action, update);
    return action;
}

} // namespace zqStSkinCtrls
