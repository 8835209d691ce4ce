#pragma once
#include <QString>

namespace zqUtils {

QString StripScheme(const QString &url); // what follows "://", or all of it

// Percent escapes of bytes. Without `all`, blanks, quotes ('), "#", "<", ">" and what is no printable ASCII are written so;
// "%", "&", "=" and "+" stay, so an address that is encoded already passes unchanged.
QByteArray URLEncode(const QByteArray &text, bool all = false);
QByteArray URLDecode(const QByteArray &text); // "+" becomes a blank; what is no escape after a "%" is dropped

// How some stored values and the online service's requests are scrambled. It hides nothing from anybody who looks.
QByteArray XorEncode(QByteArrayView key, QByteArrayView text); // two lower-case digits a byte
QByteArray XorDecode(QByteArrayView key, const QByteArray &hex);

// What follows the switch "-name" or "/name" on the command line.
QString GetCmdLineArg(const QString &name);

// Puts the text first, where it may have stood already in other letter case, and drops the oldest ones beyond the maximum.
void AddRecentString(QStringList &list, const QString &text, int maximum = 100);

} // namespace zqUtils
