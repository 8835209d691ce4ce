#pragma once
// A database tells whose it is by the text of its exception IDENT. The installation keeps its own identity in the registry; the null
// one is that of databases as they ship.
#include "platform/database/Database.h"
#include <QUuid>

namespace Vaultcommon {

class ENotSigned : public Exception
{
    using Exception::Exception;
};

std::optional<QUuid> ReadInstallationIdentity();
void WriteInstallationIdentity(std::optional<QUuid> identity);
QByteArray IdentityBytes(QUuid identity); // as the registry holds them
QString IdentityText(QUuid identity);
QUuid ParseIdentity(const QString &text); // throws when it is none

std::optional<QUuid> ReadSignature(platform::Database &database); // none: not signed
[[nodiscard]] bool WriteSignature(platform::Database &database, QUuid identity); // false: not signed

// Asks the library Dbprobe, which tells the user what is wrong. No transaction of the backup tool may be left over.
[[nodiscard]] bool CheckDbSignature();

} // namespace Vaultcommon
