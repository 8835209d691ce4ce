#pragma once
// Pieces of mails and web archives.
#include <QByteArray>
#include <QString>

class QIODevice;

namespace platform {

QByteArray mimeText(const QString &text); // any text as the value of a header; folded
QString asciiMailAddress(const QString &address); // "me@müller.de", also from a link, as it travels: "me@xn--mller-kva.de"
QByteArray newMessageId(const QString &sender); // "<…@host>"; big mail services refuse mails without
void writeBase64(QIODevice &file, const QByteArray &data); // in lines

} // namespace platform
