/*
 * Converts between UTF-16 and code pages with iconv, under the converter names that the code page
 * table holds. advance() runs up to the first failure; exactly() gives up there, while leniently()
 * writes a substitute, skips the bad character and goes on. UTF-8 is left to Qt. The last
 * functions compose or decompose accents and recognise UTF-16LE.
 */
#include "zqUTF/WindowsUTF.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/CodePageTable.h"
#include <QIODevice>
#include <iconv.h>

namespace zqUTF {

// iconv_open() reports failure by this value, not by null.
static const iconv_t none = iconv_t(-1);

// iconv_open() wants the target first, hence the changed order.
SystemConverter::SystemConverter(const char *from, const char *to) : m_handle(iconv_open(to, from)) {}

SystemConverter::~SystemConverter()
{
    if (*this)
        iconv_close(m_handle);
}

SystemConverter::operator bool() const
{
    return m_handle != none;
}

// Converts up to the first failure, and says whether there was none.
bool SystemConverter::advance(QByteArrayView &rest, QByteArray &result)
{
    char part[4096];
    char *from = const_cast<char *>(rest.data());
    size_t left = size_t(rest.size());
    // Once the source is used up, one more round flushes the converter. E2BIG only means that part
    // is full, so the same step is repeated with an empty buffer.
    for (bool more = true;;) {
        char *to = part;
        size_t space = sizeof part;
        // The call without a source gives what the converter held back to compose it.
        const size_t done = more ? iconv(m_handle, &from, &left, &to, &space) : iconv(m_handle, nullptr, nullptr, &to, &space);
        const int error = done == size_t(-1) ? errno : 0;
        result.append(part, to - part);
        if (error == E2BIG)
            continue;
        if (error || !more) {
            // Leaves the caller the tail that begins with the failure; after success it is empty.
            rest = rest.last(qsizetype(left));
            return !error;
        }
        more = false;
    }
}

std::optional<QByteArray> SystemConverter::exactly(QByteArrayView text)
{
    // Puts the converter back into its initial state, so that an earlier text has no effect on
    // this one.
    iconv(m_handle, nullptr, nullptr, nullptr, nullptr);
    QByteArray result;
    if (!advance(text, result))
        return {};
    return result;
}

QByteArray SystemConverter::leniently(QByteArrayView text, QByteArrayView instead, int unit)
{
    QByteArray result;
    while (!advance(text, result)) {
        QByteArrayView sign = instead;
        // With single bytes as source the target is UTF-16 already, so the substitute is added as
        // it is. Otherwise it is source text itself and has to be converted.
        if (unit == 1)
            result += instead;
        else
            advance(sign, result); // some sets have to be told first that a Latin character follows
        // U+1F600 is 3D D8 00 DE in little endian; D8 marks the first half, so all four bytes are
        // skipped and one substitute stands for them, not two.
        const bool pair = unit == 2 && text.size() >= 4 && (text[1] & 0xFC) == 0xD8; // one character of two units
        text = text.sliced(std::min<qsizetype>(text.size(), pair ? 4 : unit));
    }
    return result;
}

QString WinStringToUnicode(QByteArrayView text, quint16 codePage)
{
    if (codePage == 65001) {
        QString result = QString::fromUtf8(text);
        if (text.startsWith("\xEF\xBB\xBF")) // Qt drops the mark
            result.prepend(LittleEndianMark);
        return result;
    }
    const CodePageRow *row = codePageRow(codePage);
    if (!row || !row->charSize || text.isEmpty())
        return {};
    SystemConverter converter(row->system, "UTF-16LE");
    return converter ? CopyBufferToUnicode(converter.leniently(text, "\xFD\xFF", 1)) : QString();
}

QByteArray WinUnicodeToString(QStringView text, quint16 codePage)
{
    if (codePage == 65001)
        return text.toUtf8();
    const CodePageRow *row = codePageRow(codePage);
    if (!row || !row->charSize || text.isEmpty())
        return {};
    SystemConverter converter("UTF-16LE", row->system);
    const QByteArrayView bytes(reinterpret_cast<const char *>(text.data()), text.size() * 2);
    // The length is given because the zero byte belongs to the question mark in UTF-16.
    return converter ? converter.leniently(bytes, QByteArrayView("?\0", 2), 2) : QByteArray();
}

bool WinValidateCodePage(quint16 codePage)
{
    const CodePageRow *row = codePageRow(codePage);
    return row && row->charSize;
}

QString UnicodeComposite(const QString &text)
{
    return text.normalized(QString::NormalizationForm_D);
}

QString UnicodePreComposed(const QString &text)
{
    return text.normalized(QString::NormalizationForm_C);
}

bool DeterminationUnicode(QByteArrayView text)
{
    return DetectSignature(text) == sgUTF16LittleEndian || GetStatisticCharset(text) == scUtf16LE;
}

bool DeterminationUnicode(QIODevice *stream)
{
    // Reads from the start wherever the stream stood, and leaves it at the end. A null stream, or
    // one that can't seek, gives false.
    return stream && stream->seek(0) && DeterminationUnicode(stream->readAll());
}

} // namespace zqUTF
