#pragma once
// An answer of the update server: lines of name=value, and in those that offer files a list between two markers and a signature.
//
//     revision_crc=1A2B3C4D                 of what lies between the markers, or "skip"
//     ---BEGIN_DATA---                      with CR LF
//     [a section for each file, with its SHA256]
//     ---END_DATA---
//     signature=…                           the last line: Ed25519 over all before it, in Base64
#include "platform/system/IniFile.h"
#include <QByteArray>

namespace Patchcommon {

class TUpdateAnswer
{
public:
    explicit TUpdateAnswer(const QByteArray &bytes) : m_bytes(bytes) {}

    const QByteArray &Bytes() const { return m_bytes; }
    QString Value(const QString &name) const; // of the first line with that name, in any letter case
    int Number(const QString &name, int missing = 0) const;
    QString Text(const QString &name) const; // in which "#n" begins a new line

    // What lies between the markers. Both throw unless the answer is the publisher's own, whole and unchanged.
    QByteArray CheckedBlock() const;
    platform::IniFile CheckedList() const;

private:
    QByteArray m_bytes;
};

quint32 Crc32Of(QByteArrayView bytes);

} // namespace Patchcommon
