#pragma once
#include "framework/contracts/EmailAccounts.h"

class QWidget;

namespace Settingshub {

// Lets the user choose among the accounts of his mail program, and adds those that are new.
void ImportMailAccounts(QWidget *parent, jxEMailAccounts::IjxEmailAccountManager &accounts);

} // namespace Settingshub
