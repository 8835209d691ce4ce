/*
 * Makes random GUIDs and converts them from and to text.
 */
#include "platform/objects/Interface.h"
#include <QRandomGenerator>

namespace platform {

Guid Guid::parse(QStringView text)
{
    const QByteArray latin = text.toLatin1();
    return parse(latin.constData(), latin.size());
}

Guid Guid::create()
{
    Guid guid;
    // The last four bits before the final twelve become 4, the version of random UUIDs; below, the
    // top two bits become 10, the variant.
    guid.high = (QRandomGenerator::system()->generate64() & ~0xF000ull) | 0x4000;
    guid.low = (QRandomGenerator::system()->generate64() & ~(3ull << 62)) | 1ull << 63;
    return guid;
}

QString Guid::toString() const
{
    return QString::asprintf("{%08llX-%04llX-%04llX-%04llX-%012llX}", high >> 32, high >> 16 & 0xFFFF, high & 0xFFFF, low >> 48,
                             low & 0xFFFFFFFFFFFF);
}

} // namespace platform
