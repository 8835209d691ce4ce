// Failed expectations show Qt's strings as text.
#pragma once
#include <QByteArray>
#include <QString>
#include <QStringList>
#include <ostream>

QT_BEGIN_NAMESPACE
inline void PrintTo(const QString &text, std::ostream *out) { *out << '"' << text.toStdString() << '"'; }
inline void PrintTo(QStringView text, std::ostream *out) { *out << '"' << text.toString().toStdString() << '"'; }
inline std::ostream &operator<<(std::ostream &out, QStringView text) { return out << text.toString().toStdString(); }
inline void PrintTo(const QByteArray &bytes, std::ostream *out) { *out << '"' << bytes.toStdString() << '"'; }
inline void PrintTo(const QStringList &list, std::ostream *out) { *out << '[' << list.join(QStringLiteral(" | ")).toStdString() << ']'; }
QT_END_NAMESPACE
