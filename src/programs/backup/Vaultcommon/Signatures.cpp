#include "Vaultcommon/Signatures.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QFile>

using platform::Registry;

namespace Vaultcommon {

static std::optional<QString> signatureText(platform::Database &database)
{
    platform::Transaction transaction(database, platform::Transaction::Read);
    platform::Query query(transaction, "select RDB$MESSAGE from RDB$EXCEPTIONS where RDB$EXCEPTION_NAME = 'IDENT'");
    return query.next() ? std::optional(query.text(0)) : std::nullopt;
}

std::optional<QUuid> ReadInstallationIdentity()
{
    const QVariant stored = Registry::value(zqBase::RegCoreKey(), "DBIDENT");
    if (!stored.isValid())
        return {};
    const QByteArray bytes = stored.toByteArray();
    QUuid identity;
    if (bytes.size() == sizeof identity)
        std::copy(bytes.begin(), bytes.end(), reinterpret_cast<char *>(&identity));
    return identity;
}

void WriteInstallationIdentity(std::optional<QUuid> identity)
{
    if (identity)
        return Registry::setValue(zqBase::RegCoreKey(), "DBIDENT", IdentityBytes(*identity));
    Registry::removeValue(zqBase::RegCoreKey(), "DBIDENT");
    // The databases' new signatures reach the disk at once. After a power failure the old identity mustn't be back.
    if (const QString settings = platform::programFile("registry.json"); QFile::exists(settings)) {
        platform::syncToDisk(settings);
        platform::syncToDisk(platform::programFolder());
    }
}

QByteArray IdentityBytes(QUuid identity)
{
    return {reinterpret_cast<const char *>(&identity), sizeof identity};
}

QString IdentityText(QUuid identity)
{
    return identity.toString().toUpper();
}

QUuid ParseIdentity(const QString &text)
{
    const QUuid identity(text);
    if (identity.isNull() && text != IdentityText(identity))
        throw Exception(tr("\"%1\" is not a valid GUID.").arg(text));
    return identity;
}

std::optional<QUuid> ReadSignature(platform::Database &database)
{
    const auto text = signatureText(database);
    return text ? std::optional(ParseIdentity(*text)) : std::nullopt;
}

bool WriteSignature(platform::Database &database, QUuid identity)
{
    if (!signatureText(database))
        return false;
    platform::execute(database, "ALTER EXCEPTION IDENT '" + IdentityText(identity) + '\'');
    return true;
}

bool CheckDbSignature()
{
    return !platform::libraryFile("Dbprobe").isEmpty() && platform::exported<bool(bool)>("Dbprobe", "CheckDbIdent")(false);
}

} // namespace Vaultcommon
