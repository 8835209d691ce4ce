#pragma once
#include <QMap>
#include <QRegularExpression>

namespace zqUtils {

// Replaces each %NAME% that has a value, whatever the case of its letters. In one pass, so that no value is taken for a placeholder.
inline QString FillPlaceholders(const QString &text, const QMap<QString, QString> &values)
{
    static const QRegularExpression placeholder("%([A-Za-z_]+)%");
    QMap<QString, QString> byName;
    for (const auto &[name, value] : values.asKeyValueRange())
        byName[name.toLower()] = value;
    QString filled;
    qsizetype done = 0;
    for (const QRegularExpressionMatch &found : placeholder.globalMatch(text)) {
        filled += text.mid(done, found.capturedStart() - done) + byName.value(found.captured(1).toLower(), found.captured());
        done = found.capturedEnd();
    }
    return filled + text.mid(done);
}

} // namespace zqUtils
