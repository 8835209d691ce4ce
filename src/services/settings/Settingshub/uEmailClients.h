#pragma once
// The accounts of the user's mail program. Passwords stay there.
#include "framework/contracts/EmailAccounts.h"

namespace Settingshub {

struct TEmailData
{
    jxEMailAccounts::EmailAccount Account;
    bool IsDefault = false;
};

struct TEmailClient
{
    QString Name;
    QList<TEmailData> Accounts;
};
QList<TEmailClient> FindEmailClients(); // those that have a profile

} // namespace Settingshub
