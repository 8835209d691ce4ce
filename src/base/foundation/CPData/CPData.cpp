// Writes the code-page tables that ship, from what the system's converter knows: cpdata FILE
#include "zqUTF/BasicUTF.h"
#include "zqUTF/CodePageTable.h"
#include "zqUTF/WindowsUTF.h"
#include <QFile>
#include <QtEndian>

using namespace zqUTF;

// Stands in the tables for codes that mean nothing or more than one UTF-16 unit.
static constexpr char16_t unknown = 0xFFFD;

// Pages that say Latin-1, Latin-5 or ASCII are read as browsers read them, by the Windows code page.
static const char *readAs(const CodePageRow &row)
{
    return row.codePage == 28591 || row.codePage == 20127 ? "CP1252" : row.codePage == 28599 ? "CP1254" : row.system;
}

// Builds both tables of one code page. The pass over the bytes also collects the way back in
// m_fromUnicode, so the table to Unicode has to be made first.
class Page
{
public:
    explicit Page(const CodePageRow &row)
        : m_row(row), m_from(readAs(row), "UTF-16LE"), m_to("UTF-16LE", row.codePage == 20127 ? row.system : readAs(row))
    {
    }

    // A one-byte page takes 2 + 512 bytes to Unicode and 2 + 65,536 back; a two-byte page has 256
    // rows of 257 numbers and then two bytes for each UTF-16 unit.
    void write(QByteArray &file)
    {
        const qsizetype toUnicode = file.size();
        const int kind = m_row.charSize;
        add(file, quint16(kind));
        // The question mark is what unknown characters become, and also the mark of a place that
        // is still free.
        m_fromUnicode.assign(0x10000, '?');
        for (int lead = 0; lead < 256; ++lead) {
            if (kind == 1)
                add(file, single(lead));
            else
                addRow(file, lead);
        }
        // Positions count from the start of the file, as main() has left room for the header in
        // front.
        m_offsets = {quint32(toUnicode), quint32(file.size())};
        add(file, quint16(kind));
        for (const quint16 bytes : m_fromUnicode) {
            if (kind == 1)
                file += char(bytes);
            else
                add(file, bytes);
        }
    }
    std::pair<quint32, quint32> offsets() const { return m_offsets; }

    template<class Number>
    static void add(QByteArray &file, Number value)
    {
        value = qToLittleEndian(value);
        file.append(reinterpret_cast<const char *>(&value), sizeof value);
    }

private:
    // Reads one code and, on success, enters the character's way back. A surrogate pair has four
    // bytes here and counts as unknown.
    char16_t character(QByteArrayView bytes)
    {
        const auto text = m_from.exactly(bytes);
        if (!text || text->size() != 2)
            return unknown;
        const char16_t c = CopyBufferToUnicode(*text)[0].unicode();
        // Where two codes mean one character, the system's choice is written.
        const QByteArray back = m_to.exactly(*text).value_or("?");
        // The first byte goes into the low half: 0x81 0x40 is kept as 0x4081, which add() writes
        // as 81 40 again.
        if (m_fromUnicode[c] == '?' && !back.isEmpty() && back.size() <= m_row.charSize)
            m_fromUnicode[c] = quint16(quint8(back[0]) | (back.size() > 1 ? quint8(back[1]) << 8 : 0));
        return c;
    }

    char16_t single(int byte)
    {
        const char bytes[] = {char(byte)};
        const char16_t c = character({bytes, 1});
        // Windows' own pages keep control characters in their gaps.
        if (c != unknown || byte < 0x80 || byte > 0x9F || m_row.charSize != 1)
            return c;
        // A gap such as 0x81 then stands for U+0081 in both directions, but plain ASCII gets no
        // way back for it.
        if (m_fromUnicode[byte] == '?' && m_row.codePage != 20127)
            m_fromUnicode[byte] = quint16(byte);
        return char16_t(byte);
    }

    void addRow(QByteArray &file, int lead)
    {
        const char16_t alone = single(lead);
        char16_t pairs[256];
        bool isLead = false;
        for (int trail = 0; trail < 256; ++trail) {
            const char bytes[] = {char(lead), char(trail)};
            // A byte that is a character by itself isn't tried as the first of a pair.
            pairs[trail] = alone == unknown ? character({bytes, 2}) : unknown;
            isLead |= pairs[trail] != unknown;
        }
        add(file, quint16(isLead));
        for (int trail = 0; trail < 256; ++trail) {
            // A broken character must not take the markup behind it along.
            const bool keepsTrail = isLead && pairs[trail] == unknown && trail && trail < 0x80;
            // After a lead byte, an unmatched 0x3C yields itself instead of U+FFFD. Without a
            // lead, the row holds its single character at 0 and zeros behind it.
            add(file, isLead ? quint16(keepsTrail ? trail : pairs[trail]) : quint16(trail ? 0 : alone));
        }
    }

    const CodePageRow &m_row;
    SystemConverter m_from, m_to;
    std::vector<quint16> m_fromUnicode;
    std::pair<quint32, quint32> m_offsets;
};

int main(int, char **arguments)
{
    std::vector<const CodePageRow *> rows;
    for (const CodePageRow &row : codePageTable()) {
        if (row.charSize == 1 || row.charSize == 2)
            rows.push_back(&row);
    }
    // Two bytes for the count and ten a page: its number in two, its offsets in four each.
    QByteArray header, tables(2 + 10 * qsizetype(rows.size()), '\0');
    // The count is stored less one: three pages give 2.
    Page::add(header, quint16(rows.size() - 1));
    for (const CodePageRow *row : rows) {
        Page page(*row);
        page.write(tables);
        Page::add(header, row->codePage);
        Page::add(header, page.offsets().first);
        Page::add(header, page.offsets().second);
    }
    QFile file(QString::fromLocal8Bit(arguments[1]));
    // The header is exactly as long as the zeros it replaces, so the offsets stay right.
    const bool written = file.open(QIODevice::WriteOnly) && file.write(tables.replace(0, header.size(), header)) == tables.size();
    return written && file.flush() ? 0 : 1;
}
