/*
 * Describes the updater's own replaceable files: where each is installed, where its download
 * waits, and what the update answer says about its size, time, hash and version. An object is
 * built from an answer, or by Kept from the stored one. Callers ask IsNewer and IsWaiting first;
 * Put then checks the content against the answer before it writes anything.
 */
#include "Patchcommon/Components.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchcommon/UpdateList.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Sha256.h"
#include <QDateTime>
#include <QFileInfo>

namespace Patchcommon {
namespace {

// Indexed by TComponentKind, so the rows must keep the order of that enum. Where both paths are
// equal, IsWaiting is always false.
const struct { const char *name, *installed, *target; } components[] = {
    {"PATCHSERVICE", "lib/Patchservice.so", "lib/Patchservice.so"},
    {"PATCHENGINE", "lib/Patchengine.so", "lib/Patchengine.so"},
    {"PATCHNET", "lib/Patchnet.so", "lib/Patchnet.$$$"},
    {"SORVANE", "bin/Sorvane", "bin/Sorvane.$$$"},
};

} // namespace

QString WaitingFile(TComponentKind kind)
{
    return InstallationFolder() + u'/' + components[kind].target;
}

TComponent::TComponent(TComponentKind kind, const TUpdateAnswer &answer)
    : Name(components[kind].name), URL(answer.Value(Name)), SIZE(answer.Value(Name + ".SIZE").toLongLong()),
      TIMESTAMP(answer.Value(Name + ".TIMESTAMP").toLongLong()), SHA256(QByteArray::fromHex(answer.Value(Name + ".SHA256").toLatin1())),
      VER(StrToVersion(answer.Value(Name + ".VER"))), Installed(InstallationFolder() + u'/' + components[kind].installed), Target(WaitingFile(kind))
{
    bool isNumber = false;
    // A CRC that is missing, not hexadecimal or ffffffff is not taken over, and IsNewer needs one.
    if (const quint32 crc = answer.Value(Name + ".CRC").toUInt(&isNumber, 16); isNumber && crc != ~0u)
        CRC = crc;
}

TComponent TComponent::Kept(TComponentKind kind)
{
    return {kind, TUpdateList::Kept().Answer()};
}

bool TComponent::IsNewer() const
{
    return !URL.isEmpty() && CRC && SIZE > 0 && VER > FileVersionOf(Installed);
}

bool TComponent::IsWaiting() const
{
    // The cheap tests come first, so the hash is computed only for a file that exists.
    return Target != Installed && QFileInfo(Target).isFile() && platform::Sha256::ofFile(Target) == SHA256;
}

void TComponent::Put(const QString &from, const QString &to) const
{
    const QByteArray content = platform::readFile(from);
    platform::Sha256 hash;
    hash.add(content);
    // With another version than the answer names it would be offered again and again.
    if (hash.result() != SHA256 || FileVersionOf(from) != VER)
        throw Exception(tr("file '%1' is not the one that was signed").arg(Name));
    platform::writeFile(to, content);
    QFile file(to);
    // The new file takes over the installed one's permissions, as a program must stay executable.
    if (QFile::exists(Installed))
        file.setPermissions(QFile::permissions(Installed));
    // TIMESTAMP counts steps of 100 nanoseconds since 1601. 116444736010000000 / 10000 is
    // 11644473601000 milliseconds; less the constant that leaves 1000, one second into 1970. Zero
    // keeps the time of writing.
    constexpr qint64 millisecondsBefore1970 = 11'644'473'600'000;
    // The file must be open for its time to be set, and opening it for reading leaves the content
    // alone.
    if (TIMESTAMP && file.open(QIODevice::ReadOnly))
        file.setFileTime(QDateTime::fromMSecsSinceEpoch(TIMESTAMP / 10'000 - millisecondsBefore1970), QFile::FileModificationTime);
}

} // namespace Patchcommon
