#pragma once
// Character references in what the crawler reads from pages; zqUTF/EncodingUtils.h tells the rules.
#include "zqUTF/EncodingUtils.h"

namespace zqUTF {

inline constexpr auto &HTMLDecode = DecodeAmpersand;

inline QByteArray HTMLEntitiesDecode(const QByteArray &utf8)
{
    return HTMLDecode(QString::fromUtf8(utf8)).toUtf8();
}

} // namespace zqUTF
