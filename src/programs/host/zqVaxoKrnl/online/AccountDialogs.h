#pragma once
// The user's account at the online service: logging on, and changing its password and address.
#include "framework/contracts/Hubcfg.h"

namespace zqVaxoKrnl {

class THostForm;
class TOnlineSession;

Hubcfg::TUserInfo ReadUser();
void ChangeUser(const std::function<void(Hubcfg::TUserInfo &user)> &change);

bool AskLogOn(Hubcfg::TUserInfo &user, const QString &refusal); // of the last try, if there was one; false: cancelled
void AddAccountCommands(THostForm &form, TOnlineSession &session);

} // namespace zqVaxoKrnl
