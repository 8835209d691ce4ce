/*
 * Reads name=value lines from an update answer and gives out its list of files after checking it.
 * Value, Number and Text look at the lines without checking the signature. CheckedBlock checks the
 * signature first, then cuts out the block and compares its CRC; CheckedList parses what
 * CheckedBlock returns.
 */
#include "Patchcommon/UpdateAnswer.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Signature.h"
#include "zqBase/Updates.h"
#include "zqUtils/CRC32.h"

namespace Patchcommon {

quint32 Crc32Of(QByteArrayView bytes)
{
    quint32 state = ~0u;
    zqUtils::CalcCRC32(bytes, state);
    return ~state;
}

QString TUpdateAnswer::Value(const QString &name) const
{
    for (const QString &line : QString::fromUtf8(m_bytes).split(u'\n')) {
        if (line.startsWith(name + u'=', Qt::CaseInsensitive))
            return line.mid(name.size() + 1).trimmed();
    }
    return {};
}

int TUpdateAnswer::Number(const QString &name, int missing) const
{
    bool isNumber = false;
    const int number = Value(name).toInt(&isNumber);
    // Text such as "12abc" is no number and gives `missing`, while "0" gives 0.
    return isNumber ? number : missing;
}

QString TUpdateAnswer::Text(const QString &name) const
{
    return Value(name).replace("#n", "\n");
}

QByteArray TUpdateAnswer::CheckedBlock() const
{
    constexpr QByteArrayView mark = "\nsignature=", begin = "---BEGIN_DATA---\r\n", end = "---END_DATA---";
    const qsizetype at = m_bytes.lastIndexOf(mark);
    // The line break before "signature=" is signed too: in "a\nsignature=…" the mark is at 1 and
    // the first 2 bytes are covered. Without a mark `at` is -1, which is refused below.
    const QByteArray covered = m_bytes.left(at + 1);
    // Strictly, so that nothing can follow the signature.
    const auto signature = QByteArray::fromBase64Encoding(m_bytes.mid(at + mark.size()).trimmed(), QByteArray::AbortOnBase64DecodingErrors);
    if (at < 0 || !signature || !platform::isSignedBy(covered, *signature, zqBase::UpdateKey()))
        throw Exception(tr("the list of update files is not signed by the publisher of Sorvane"));

    const qsizetype from = covered.indexOf(begin), to = covered.indexOf(end, from);
    if (from < 0 || to < 0)
        throw Exception(tr("data section not found"));
    // The block keeps its last line break before the end marker, and the CRC counts it.
    const QByteArray block = covered.first(to).sliced(from + begin.size());
    const QString stated = Value("revision_crc");
    if (stated.isEmpty())
        throw Exception(tr("cannot find CRC for the lst file"));
    // The signature has been checked by now, so "skip" leaves out just this second check.
    if (stated != u"skip") {
        bool isNumber = false;
        const quint32 expected = stated.toUInt(&isNumber, 16);
        if (!isNumber)
            throw Exception(tr("incorrect CRC '%1' for the lst file").arg(stated));
        if (expected != Crc32Of(block))
            throw Exception(tr("incorrect lst CRC (expected - %1, actual - %2)").arg(expected, 0, 16).arg(Crc32Of(block), 0, 16));
    }
    return block;
}

platform::IniFile TUpdateAnswer::CheckedList() const
{
    return platform::IniFile::fromText(QString::fromUtf8(CheckedBlock()));
}

} // namespace Patchcommon
