#pragma once
// A command's parameters, its answer, and the blocks in which larger data travel inside both.
//
//     const TAnswer answer = Ask("news", TParams().Add("ids", "4,5"));          // see Commands.h
//     for (int n = 1; n <= answer.RecordCount(); ++n)
//         subjects << answer.Value("description", n);
#include <QHash>
#include <QStringList>
#include <optional>

namespace Sessionxml {

constexpr qsizetype MaxAnswerSize = 64 << 20; // also of a block that is unpacked

// "&name=value&name=value". No value can begin another parameter.
class TParams
{
public:
    TParams &Add(QStringView name, QStringView value);
    TParams &Add(const char *name, const QString &value) { return Add(QStringView(QString::fromLatin1(name)), QStringView(value)); }
    TParams &Add(const char *name, qint64 value) { return Add(name, QString::number(value)); }
    TParams &AddLiteral(const QString &fields); // blocks, or other parameters: "a=1&b=2"

    operator const QString &() const { return m_text; }

private:
    QString m_text;
};

// Lines "name=value". Names ignore case, values are trimmed, and of two lines with one name the first counts.
class TAnswer
{
public:
    TAnswer(const QStringList &lines = {});
    static QStringList SplitLines(QStringView text); // at CR LF, LF or CR

    bool Has(const QString &name) const { return m_values.contains(name.toLower()); }
    QString Value(const QString &name) const { return m_values.value(name.toLower()); }
    QString Value(const QString &name, int record) const { return Value(name + u'_' + QString::number(record)); }
    std::optional<int> Number(const QString &name) const;
    std::optional<int> Number(const QString &name, int record) const { return Number(name + u'_' + QString::number(record)); }
    int RecordCount() const; // "RECC", as far as there are lines; records count from 1

    const QStringList &Lines() const { return m_lines; }
    const QByteArray &Text() const; // the lines in UTF-8, with CR LF between them

    // What stands between "---BEGIN_marker---" and "---END_marker---", looked for from that place of Text() on, and decoded when
    // the encoding is "mime". None: it is missing, or hasn't that checksum; an empty checksum isn't checked.
    std::optional<QByteArray> Block(const QString &marker, const QString &crc, const QString &encoding, qsizetype from = 0) const;

private:
    QStringList m_lines;
    QHash<QString, QString> m_values;
    mutable QByteArray m_text;
};

QString CrcText(QByteArrayView bytes); // eight upper-case digits

// A block of a request: "name_DATA=---BEGIN_name---…---END_name---&name_CRC=…". With the bytes that the Base64 text stands
// for, "name_v_crc" tells their checksum as well. The request lists its blocks in the parameter "BLOCKS".
QString RequestBlock(const QString &name, QByteArrayView base64, std::optional<QByteArrayView> decoded = {});
QString FormatDataBlock(const QByteArray &text, const QString &name); // such a block of the text, packed with gzip

QByteArray WithoutSecrets(const QByteArray &text); // of parameters, answers and XML: those are asterisks

} // namespace Sessionxml
