/*
 * Turns a StoredObject tree into text and back, and converts single values between their C++ types
 * and the words used in that text. Write() walks the tree recursively with growing indentation,
 * while Read() hands the lines to a Reader that goes through them once and recurses into the items
 * of a collection. Both directions use the same tables for colors, pen styles and alignments, so a
 * name added there is written as well as understood. Whatever can't be read ends in damaged(),
 * which throws, so no parser has to return an error.
 */
#include "PlotwisePack/ObjectText.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QLocale>
#include <QTextStream>

namespace PlotwisePack {

namespace {

// The part may be a whole line or a long joined text, so the message quotes only its first 60
// characters.
[[noreturn]] void damaged(const QString &part)
{
    throw Exception(tr("The stored chart is damaged at \"%1\".").arg(part.left(60)));
}

// Red is in the lowest byte: 0x0000FF is clRed and 0xFF0000 is clBlue. The entries that start with
// 0xFF are only ever read, since toText() builds no such code from a QColor.
constexpr std::pair<const char *, quint32> Colors[] = {
    {"clBlack", 0x000000},     {"clMaroon", 0x000080},     {"clGreen", 0x008000},    {"clOlive", 0x008080},
    {"clNavy", 0x800000},      {"clPurple", 0x800080},     {"clTeal", 0x808000},     {"clGray", 0x808080},
    {"clSilver", 0xC0C0C0},    {"clRed", 0x0000FF},        {"clLime", 0x00FF00},     {"clYellow", 0x00FFFF},
    {"clBlue", 0xFF0000},      {"clFuchsia", 0xFF00FF},    {"clAqua", 0xFFFF00},     {"clWhite", 0xFFFFFF},
    {"clNone", 0x1FFFFFFF},    {"clDefault", 0x20000000},  {"clWindow", 0xFF000005}, {"clWindowText", 0xFF000008},
    {"clBtnFace", 0xFF00000F}, {"clGrayText", 0xFF000011}, {"clBtnText", 0xFF000012}};

QColor colorOf(quint32 code)
{
    if (code == 0x1FFFFFFF)
        return NoColor;
    // An invalid QColor stands for clDefault, and toText() turns it back into that name.
    if (code == 0x20000000)
        return {};
    // Several names share look::Ink, so the system name is lost on reading, and a later Write()
    // stores the plain color.
    if (code >> 24 == 0xFF) // of the system's scheme
        return code == 0xFF000005 ? look::Paper : code == 0xFF00000F ? look::Window : look::Ink;
    return QColor(int(code & 0xFF), int(code >> 8 & 0xFF), int(code >> 16 & 0xFF));
}

template<class Value>
struct Name
{
    const char *name;
    Value value;
};
// The first entry is also what nameOf() falls back to: a style without a name here, such as
// Qt::CustomDashLine, is stored as psSolid.
constexpr Name<Qt::PenStyle> PenStyles[] = {
    {"psSolid", Qt::SolidLine},           {"psDash", Qt::DashLine}, {"psDot", Qt::DotLine}, {"psDashDot", Qt::DashDotLine},
    {"psDashDotDot", Qt::DashDotDotLine}, {"psClear", Qt::NoPen}};
constexpr Name<Qt::AlignmentFlag> Alignments[] = {{"taLeftJustify", Qt::AlignLeft}, {"taRightJustify", Qt::AlignRight},
                                                  {"taCenter", Qt::AlignHCenter}};

// What is filled decides the form: items come before bytes, and bytes before text. An item's
// values go two levels deeper because the word "item" takes one itself: at depth 1 the path is
// indented by 2 spaces, "item" by 4 and its values by 6.
void writeObject(QTextStream &out, const StoredObject &object, int depth)
{
    const QString indent(depth * 2, ' ');
    for (const StoredObject::Value &value : object.values) {
        out << indent << value.path << " = ";
        if (!value.items.isEmpty()) {
            out << "<";
            for (const StoredObject &item : value.items) {
                out << "\n" << indent << "  item\n";
                writeObject(out, item, depth + 2);
                out << indent << "  end";
            }
            // Follows the last "end" directly and so forms the "end>" by which readValues() knows
            // that the collection is over.
            out << ">\n";
        } else if (!value.bytes.isEmpty()) {
            // Each line holds 64 digits, or 32 bytes: 40 bytes give one line of 64 digits and one
            // of 16.
            const QByteArray digits = value.bytes.toHex().toUpper();
            out << "{";
            for (qsizetype start = 0; start < digits.size(); start += 64)
                out << "\n" << indent << "  " << digits.mid(start, 64);
            out << "}\n";
        } else {
            out << value.text << "\n";
        }
    }
}

// A cursor that only moves forward. The nested calls of readValues() share it, so each goes on
// where the inner one stopped.
class Reader
{
public:
    // Even an empty text splits into one empty line, so next() can rely on m_lines.last() when it
    // reports the end.
    explicit Reader(const QByteArray &text) : m_lines(QString::fromLatin1(text).split('\n')) {}

    QString next()
    {
        while (m_next < m_lines.size()) {
            const QString line = m_lines[m_next++].trimmed();
            if (!line.isEmpty())
                return line;
        }
        damaged(m_lines.last());
    }

    // Reads up to "end", or "end>" after the last item of a collection. True for that one.
    bool readValues(StoredObject &object)
    {
        for (;;) {
            const QString line = next();
            // The length tells the two apart: "end" has 3 characters, "end>" has 4.
            if (line == "end" || line == "end>")
                return line.size() > 3;
            // The first " =" separates, so a text may contain another one: Title = 'a = b' has the
            // path Title. A line without a separator or without a path is rejected.
            const qsizetype sign = line.indexOf(" =");
            if (sign <= 0)
                damaged(line);
            StoredObject::Value value{line.left(sign), line.mid(sign + 2).trimmed()};
            // After "<" at least one item has to follow. A collection written as "<>" doesn't come
            // here and stays plain text.
            if (value.text == "<") {
                for (bool last = false; !last;) {
                    if (next() != "item")
                        damaged(line);
                    last = readValues(value.items.emplace_back());
                }
            } else if (value.text.startsWith('{')) {
                while (!value.text.endsWith('}'))
                    value.text += next();
                const QByteArray digits = value.text.mid(1, value.text.size() - 2).toLatin1();
                value.bytes = QByteArray::fromHex(digits);
                // fromHex() skips what isn't a hex digit instead of failing, so the sizes are
                // compared: "07zz" gives 1 byte for 4 characters and is rejected, as is an odd
                // number of digits.
                if (value.bytes.size() * 2 != digits.size())
                    damaged(value.path);
            } else {
                while (value.text.isEmpty() || value.text.endsWith('+')) { // long texts go over several lines
                    // An empty text means that the value starts on the next line, and then there
                    // is no sign to cut off.
                    value.text.chop(value.text.isEmpty() ? 0 : 1);
                    value.text = value.text.trimmed() + next();
                }
            }
            object.values.append(value);
        }
    }

private:
    QStringList m_lines;
    qsizetype m_next = 0;
};

// Needs a table with at least one entry, as the first one stands in for a value that isn't found.
template<class Value, class Names>
QString nameOf(Value value, const Names &names)
{
    for (const auto &name : names) {
        if (name.value == value)
            return name.name;
    }
    return names[0].name;
}

// Ignores case. An unknown name throws and leaves the value as it was.
template<class Value, class Names>
void valueOf(const QString &text, Value &value, const Names &names)
{
    for (const auto &name : names) {
        if (text.compare(QLatin1String(name.name), Qt::CaseInsensitive) == 0) {
            value = name.value;
            return;
        }
    }
    damaged(text);
}

} // namespace

// Reading keeps repeated paths, and the first one wins here. The pointer leads into `values` and
// holds only until that list changes. Without a match it is null, and readProperties() then leaves
// the field alone.
const StoredObject::Value *StoredObject::Find(const QString &path) const
{
    for (const Value &value : values) {
        if (value.path.compare(path, Qt::CaseInsensitive) == 0)
            return &value;
    }
    return nullptr;
}

QByteArray StoredObject::Write() const
{
    QString text;
    QTextStream out(&text);
    out << "object " << (name.isEmpty() ? QString() : name + ": ") << className << "\n";
    writeObject(out, *this, 1);
    out << "end\n";
    // Latin-1 is enough for quoted texts because toText() writes everything outside printable
    // ASCII as a number.
    return text.toLatin1();
}

StoredObject StoredObject::Read(const QByteArray &text)
{
    Reader reader(text);
    const QString first = reader.next();
    if (!first.startsWith("object "))
        damaged(first);
    StoredObject object;
    // "object Main: TXChart" gives the class TXChart and the name Main. Without ": " the name
    // stays empty.
    object.className = first.section(' ', -1);
    if (first.contains(": "))
        object.name = first.mid(7).section(": ", 0, 0);
    reader.readValues(object);
    return object;
}

QString toText(bool value) { return value ? "True" : "False"; }
QString toText(int value) { return QString::number(value); }
// The fewest digits that still read back as the same number, so 0.1 is stored as 0.1.
QString toText(double value) { return QString::number(value, 'g', QLocale::FloatingPointShortest); }
QString toText(Qt::PenStyle value) { return nameOf(value, PenStyles); }
QString toText(Qt::Alignment value) { return nameOf(Qt::AlignmentFlag(int(value)), Alignments); }
// Only bold or not is stored, so Bold comes back from fromText() as DemiBold and Medium as Normal.
QString toText(QFont::Weight value) { return value > QFont::Medium ? "[fsBold]" : "[]"; }

// Printable ASCII goes between quotes with each apostrophe doubled, and every other UTF-16 unit
// follows outside them as its decimal code: "Añb" becomes 'A'#241'b'. `open` tells whether a quote
// is still to be closed. An empty string becomes two quotes.
QString toText(const QString &value)
{
    QString text;
    bool open = false;
    for (const QChar c : value) {
        const bool plain = c >= ' ' && c < QChar(0x7F);
        if (plain != open)
            text += '\'';
        open = plain;
        if (plain)
            text += c == '\'' ? QString("''") : QString(c);
        else
            text += QString("#%1").arg(c.unicode());
    }
    return open || text.isEmpty() ? text + (open ? "'" : "''") : text;
}

QString toText(const QColor &value)
{
    // Any alpha other than 0 is dropped. The RGB color 18, 52, 86 gives 18 + 52 * 256 + 86 * 65536
    // = 5649426, which has no name and is stored as that number.
    const quint32 code = !value.isValid()    ? 0x20000000
                         : value.alpha() == 0 ? 0x1FFFFFFF
                                              : quint32(value.red() | value.green() << 8 | value.blue() << 16);
    for (const auto &[name, known] : Colors) {
        if (known == code)
            return name;
    }
    return QString::number(code);
}

void fromText(const QString &text, bool &value)
{
    constexpr Name<bool> names[] = {{"True", true}, {"False", false}};
    valueOf(text, value, names);
}

void fromText(const QString &text, int &value)
{
    bool fits;
    const int read = text.toInt(&fits);
    if (!fits)
        damaged(text);
    value = read;
}

void fromText(const QString &text, double &value)
{
    bool fits;
    const double read = text.toDouble(&fits);
    if (!fits)
        damaged(text);
    value = read;
}

// Reads quoted runs and #codes in any order, with spaces allowed between them. The result is
// assigned only at the end, so a damaged text leaves the value unchanged.
void fromText(const QString &text, QString &value)
{
    QString read;
    for (qsizetype i = 0; i < text.size();) {
        if (text[i] == '\'') {
            for (++i;; ++i) {
                if (i >= text.size())
                    damaged(text);
                // A single apostrophe ends the run. Of a doubled one the first is skipped and the
                // second kept, so 'it''s' reads as it's.
                if (text[i] == '\'' && (i + 1 == text.size() || text[i + 1] != '\''))
                    break;
                i += text[i] == '\'';
                read += text[i];
            }
            ++i;
        } else if (text[i] == '#') {
            int code = 0;
            const qsizetype start = ++i;
            // Stops as soon as the code is above 0xFFFF, so `code` stays below 655360 and can't
            // overflow however many digits follow.
            for (; i < text.size() && text[i].isDigit() && code <= 0xFFFF; ++i)
                code = code * 10 + text[i].digitValue();
            if (i == start || code > 0xFFFF)
                damaged(text);
            read += QChar(code);
        } else if (text[i] == ' ') {
            ++i;
        } else {
            damaged(text);
        }
    }
    value = read;
}

void fromText(const QString &text, QColor &value)
{
    for (const auto &[name, code] : Colors) {
        if (text.compare(QLatin1String(name), Qt::CaseInsensitive) == 0) {
            value = colorOf(code);
            return;
        }
    }
    bool fits;
    // Read as 64 bits because system colors may be stored as negative numbers: -16777211 becomes
    // 0xFF000005, the code of clWindow.
    const qint64 code = text.toLongLong(&fits);
    if (!fits)
        damaged(text);
    value = colorOf(quint32(code));
}

void fromText(const QString &text, QFont::Weight &value)
{
    if (!text.startsWith('['))
        damaged(text);
    // Other styles in the brackets are ignored, so "[fsBold,fsItalic]" is simply bold.
    value = text.contains("fsBold") ? QFont::DemiBold : QFont::Normal;
}

void fromText(const QString &text, Qt::Alignment &value)
{
    // valueOf() compares with the table's own type, so a single flag is read first. It is set
    // whenever valueOf() returns, as an unknown name throws.
    Qt::AlignmentFlag flag;
    valueOf(text, flag, Alignments);
    value = flag;
}

void fromText(const QString &text, Qt::PenStyle &value)
{
    valueOf(text, value, PenStyles);
}

} // namespace PlotwisePack
