#pragma once
#include <QString>

namespace platform {

// Whether a text has what somebody types to find it. To Qt "İzmir" has no "izmir", nor "ışık" the letters of "IŞIK", nor a letter whose accents
// stand apart that one which is whole.
inline bool hasTyped(const QString &text, const QString &typed)
{
    const auto plain = [](const QString &some) {
        return some.normalized(QString::NormalizationForm_C).toCaseFolded().replace(u'İ', u'i').replace(u'ı', u'i');
    };
    return plain(text).contains(plain(typed));
}

} // namespace platform
