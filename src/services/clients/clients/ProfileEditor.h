#pragma once
#include "Clientcore/Profile.h"
#include <optional>

class QWidget;

namespace clients {

// Edits a copy and sends it to the service. Gives the id under which it is stored then; none when the user has cancelled.
std::optional<int> EditProfile(QWidget *parent, const Clientcore::TProfile &loaded);

// Gives one that no profile has but the one with the id `own`; none when the user has cancelled.
std::optional<QString> AskProfileName(QWidget *parent, const QString &header, const QString &proposal, int own = Clientcore::NewProfileId);

} // namespace clients
