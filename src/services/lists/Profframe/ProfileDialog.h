#pragma once
#include "framework/contracts/Profframe.h"
#include <QIcon>

namespace Profframe {

QIcon ProfileImage(const IProfileItem &profile);
bool HasImage(const IProfileItem &profile);

struct TProfileDialogData
{
    QString caption{}, header{}, info{};
    int helpContext = 0, longestName = 0;
    bool images = true; // can be chosen
    std::function<QString(const QString &name)> whyNot{}; // empty for a name that can be used
};
bool EditProfileDialog(IProfileItem &profile, const TProfileDialogData &data); // name and picture; false: cancelled

} // namespace Profframe
