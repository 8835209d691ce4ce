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

// For an expression that doesn't tell capitals: a text as QRegularExpression::escape() gives it, with the capitals that Turkish has, "İ" for
// "i" and "I" for "ı".
inline QString withTurkishCapitals(QString escaped)
{
    return escaped.replace(u'i', QStringLiteral("[iİ]")).replace(u'I', QStringLiteral("[Iı]"))
        .replace(QStringLiteral("\\İ"), QStringLiteral("(?-i:[İi])")).replace(QStringLiteral("\\ı"), QStringLiteral("(?-i:[ıI])"));
}

} // namespace platform
