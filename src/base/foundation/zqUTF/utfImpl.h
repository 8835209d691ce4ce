#pragma once
// The "native" engine: conversions by the tables of utf/CPData.dat, used in place.
#include "platform/objects/Exception.h"
#include <QFile>
#include <QHash>

namespace zqUTF {

class ECodePageException : public Exception { using Exception::Exception; };
class ECodePageNotSupports : public Exception { using Exception::Exception; };
class EConvertException : public Exception { using Exception::Exception; };
class EInvalidFileException : public Exception { using Exception::Exception; };

class TConvertManager
{
public:
    TConvertManager(); // without a usable data file it supports no code page, and says so in the log

    bool IsCodePageSupported(quint16 codePage, bool raiseIfNot = false) const;
    QString StringToUnicode(QByteArrayView text, quint16 codePage) const;
    QByteArray UnicodeToString(QStringView text, quint16 codePage) const;
    QByteArray TranslateString(const QByteArray &text, quint16 source, quint16 target) const;
    // False for what the code page would show as a question mark; the question mark itself is there.
    bool CanHold(char16_t character, quint16 codePage) const;

private:
    struct Tables // each starts with its kind: 1 for single-byte code pages, 2 for double-byte ones
    {
        const quint16 *toUnicode = nullptr, *fromUnicode = nullptr;
    };
    void load();
    Tables tables(quint16 codePage) const;

    QFile m_file;
    QHash<quint16, Tables> m_codePages;
};

const TConvertManager &ConvertManager(); // the one of the process

} // namespace zqUTF
