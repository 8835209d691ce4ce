/*
 * Converts between code pages and Unicode by the tables of a data file, and hands pages without
 * tables to the system's converter. The constructor loads them once: it maps the file and fills
 * m_codePages with pointers into the mapping, so m_file has to live as long as they are used. Each
 * conversion gets its pointers from tables(), which throws for UTF-16 and for pages that aren't
 * supported.
 */
#include "zqUTF/utfImpl.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqUTF/WindowsUTF.h"
#include <QtEndian>

namespace zqUTF {

// load() refuses a file of another size, so this has to change together with the data.
static constexpr qint64 dataFileSize = 11'988'570;
// A row in a double-byte page's table to Unicode: whether it is a lead byte, then a character for each second byte.
static constexpr int rowSize = 257;

TConvertManager::TConvertManager()
{
    try {
        load();
    } catch (const Exception &error) {
        // The failure may come after some records were read. Without any code page the program
        // goes on, and conversions throw as not supported.
        m_codePages.clear();
        qWarning("%s", error.what());
    }
}

void TConvertManager::load()
{
    const QString path = platform::programFile(QStringLiteral("utf/CPData.dat"));
    m_file.setFileName(path);
    if (!m_file.open(QIODevice::ReadOnly))
        throw ECodePageException(tr("Can't open codepage file '%1': %2 (%3).").arg(path, m_file.errorString())
                                     .arg(m_file.error()));
    const Exception invalid = EInvalidFileException(tr("Data file %1 is invalid").arg(path));
    if (m_file.size() != dataFileSize)
        throw invalid;
    const uchar *data = m_file.map(0, dataFileSize);
    if (!data)
        throw ECodePageException(tr("Can't map view of file for codepage file '%1': %2 (%3).").arg(path, m_file.errorString())
                                     .arg(m_file.error()));

    // A table begins with a 16-bit number, 1 for single-byte pages, which decides its size. To
    // Unicode that is 2 + 256 * 2 = 514 bytes, or 2 + 256 * 257 * 2 = 131586; from Unicode 2 +
    // 65536 = 65538, or 2 + 65536 * 2 = 131074. An odd start is refused because the tables are
    // read as 16-bit numbers.
    const auto table = [&](const uchar *offset, int singleSize, int doubleSize) {
        const auto start = qFromLittleEndian<quint32>(offset);
        const auto found = reinterpret_cast<const quint16 *>(data + start);
        if (start % 2 || start + 2 > dataFileSize || start + (*found == 1 ? singleSize : doubleSize) > dataFileSize)
            throw invalid;
        return found;
    };
    // The file stores the count less one. Each record has ten bytes: the code page in two, then
    // the offsets of both tables in four each.
    const int count = qFromLittleEndian<quint16>(data) + 1;
    for (const uchar *record = data + 2; record < data + 2 + 10 * count; record += 10)
        m_codePages[qFromLittleEndian<quint16>(record)] = {table(record + 2, 514, 131'586), table(record + 6, 65'538, 131'074)};
    // Characters of up to four bytes, or of a length that changes on the way.
    for (const quint16 codePage : {50220, 50221, 54936, 65000, 65001})
        m_codePages[codePage] = {};
}

bool TConvertManager::IsCodePageSupported(quint16 codePage, bool raiseIfNot) const
{
    const bool supported = m_codePages.contains(codePage);
    if (!supported && raiseIfNot)
        throw ECodePageNotSupports(tr("Codepage %1 is not supported.").arg(codePage));
    return supported;
}

// Null ones for the code pages that the system converts.
TConvertManager::Tables TConvertManager::tables(quint16 codePage) const
{
    // Comes before the lookup, so that UTF-16 gets a message of its own.
    if (codePage == 1200 || codePage == 1201)
        throw EConvertException(tr("Can't convert from Unicode to Unicode"));
    IsCodePageSupported(codePage, true);
    return m_codePages[codePage];
}

QString TConvertManager::StringToUnicode(QByteArrayView text, quint16 codePage) const
{
    const quint16 *table = tables(codePage).toUnicode;
    if (!table)
        return WinStringToUnicode(text, codePage);
    // Enough for both kinds, as no byte gives more than one character; pairs leave a rest that is
    // cut off at the end.
    QString result(text.size(), Qt::Uninitialized);
    QChar *to = result.data();
    const int kind = *table++;
    if (kind == 1) {
        for (const char c : text)
            *to++ = QChar(table[quint8(c)]);
        return result;
    }
    for (qsizetype i = 0; i < text.size(); ++i) {
        // Byte 0x41 has its row at 65 * 257 = 16705. If row[0] is 0, row[1] is the character;
        // after a lead byte, a second byte 0x40 picks row[65]. A lead byte that ends the text has
        // no second one and gives row[1] too.
        const quint16 *row = table + quint8(text[i]) * rowSize;
        *to++ = QChar(row[0] && i + 1 < text.size() ? row[1 + quint8(text[++i])] : row[1]);
    }
    result.truncate(to - result.constData());
    return result;
}

QByteArray TConvertManager::UnicodeToString(QStringView text, quint16 codePage) const
{
    const quint16 *table = tables(codePage).fromUnicode;
    if (!table)
        return WinUnicodeToString(text, codePage);
    // The table's first number also serves as the room for each character.
    QByteArray result(text.size() * *table, Qt::Uninitialized);
    char *to = result.data();
    if (*table++ == 1) {
        for (const QChar c : text)
            *to++ = reinterpret_cast<const char *>(table)[c.unicode()];
        return result;
    }
    for (const QChar c : text) {
        // The byte to write first is the low one: 0xA082 becomes 82 A0, while 0x41 stays a single
        // byte.
        const quint16 bytes = table[c.unicode()];
        *to++ = char(bytes);
        if (bytes > 0xFF)
            *to++ = char(bytes >> 8);
    }
    result.truncate(to - result.constData());
    return result;
}

QByteArray TConvertManager::TranslateString(const QByteArray &text, quint16 source, quint16 target) const
{
    // Equal pages return the text untouched, without asking whether the page is supported.
    return source == target ? text : UnicodeToString(StringToUnicode(text, source), target);
}

bool TConvertManager::CanHold(char16_t character, quint16 codePage) const
{
    const quint16 *table = tables(codePage).fromUnicode;
    // A question mark in the result otherwise means a loss, so the character itself has to be let
    // through first. The pages from 65000 on, UTF-7 and UTF-8, hold everything.
    if (character == u'?' || codePage >= 65000)
        return true;
    if (!table)
        return WinUnicodeToString(QStringView(&character, 1), codePage) != "?";
    return (*table == 1 ? reinterpret_cast<const quint8 *>(table + 1)[character] : table[1 + character]) != '?';
}

const TConvertManager &ConvertManager()
{
    // Built at the first call and then shared; callers get it as const.
    static const TConvertManager manager;
    return manager;
}

} // namespace zqUTF
