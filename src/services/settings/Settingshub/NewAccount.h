#pragma once
// The dialog for a mail account. Both answer whether the user pressed OK; a cancelled new account is gone again.
#include "framework/contracts/EmailAccounts.h"

class QWidget;

namespace Settingshub {

bool EditMailAccount(QWidget *parent, jxEMailAccounts::IjxEmailAccountManager &accounts, int id);
bool AddMailAccount(QWidget *parent, jxEMailAccounts::IjxEmailAccountManager &accounts, int &id);

QString DefaultAccountName(const jxEMailAccounts::EmailAccount &account); // of one that the user gave none

} // namespace Settingshub
