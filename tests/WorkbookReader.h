/*
 * Turns the bytes of a workbook into plain values that a test can compare. The whole stream is
 * loaded first and then walked as a chain of numbered records. The part at its start yields the
 * sheets' names and offsets, the cell styles and the shared texts; only then can a sheet's own
 * part be read, because its cells refer to styles and texts by index. Sheets and offsets are two
 * lists kept in step. A file that can't be opened leaves the stream empty and gives no sheets.
 */
#pragma once
// Reads what tests want to know of an Excel 97-2003 workbook.
#include <QDir>
#include <QMap>
#include <QString>
#include <QVariant>
#include <QtEndian>
#include <bit>
#include <gsf/gsf.h>
#include <vector>

struct ReadSheet
{
    struct Cell
    {
        QVariant value; // double, bool or text
        int format = 0;
        bool bold = false, literal = false;
        quint32 borders = 0; // the line codes: left, right, top, bottom from the lowest four bits
        QRgb color = 0, background = 0;
        int align = 0;
        QString link;
    };
    QString name;
    QMap<std::pair<int, int>, Cell> cells; // by row and column
    std::vector<std::array<int, 4>> merged; // first and last row, first and last column
    QMap<int, int> widths;
    int pictures = 0, formulas = 0;

    // Takes the column first, though the map's key has the row first. A missing cell gives an
    // invalid QVariant, just as a blank one does that has only a format.
    QVariant value(int column, int row) const { return cells.value({row, column}).value; }
};

class WorkbookReader
{
public:
    static std::vector<ReadSheet> read(const QString &fileName)
    {
        WorkbookReader reader;
        reader.m_stream = stream(fileName);
        reader.globals();
        for (size_t i = 0; i < reader.m_sheets.size(); ++i)
            reader.sheet(reader.m_sheets[i], reader.m_offsets[i]);
        return reader.m_sheets;
    }

private:
    static QByteArray stream(const QString &fileName)
    {
        gsf_init();
        QByteArray bytes;
        GsfInput *file = gsf_input_stdio_new(QFile::encodeName(fileName).constData(), nullptr);
        // Each step is tried only when the one before it gave something; otherwise bytes stays
        // empty.
        GsfInfile *compound = file ? gsf_infile_msole_new(file, nullptr) : nullptr;
        if (GsfInput *workbook = compound ? gsf_infile_child_by_name(compound, "Workbook") : nullptr) {
            bytes.resize(gsf_input_size(workbook));
            gsf_input_read(workbook, size_t(bytes.size()), reinterpret_cast<guint8 *>(bytes.data()));
            g_object_unref(workbook);
        }
        for (GObject *object : {compound ? G_OBJECT(compound) : nullptr, file ? G_OBJECT(file) : nullptr}) {
            if (object)
                g_object_unref(object);
        }
        return bytes;
    }

    template<class T>
    static T number(const QByteArray &data, qsizetype place)
    {
        // A number that doesn't fit before the end of the data reads as zero, so short records
        // need no checks by the callers.
        return place + qsizetype(sizeof(T)) <= data.size() ? qFromLittleEndian<T>(data.constData() + place) : T();
    }
    static int u16(const QByteArray &data, qsizetype place) { return number<quint16>(data, place); }
    static quint32 u32(const QByteArray &data, qsizetype place) { return number<quint32>(data, place); }

    // Calls with each record's number and data, up to the end of this part of the stream.
    template<class Visit>
    void records(qsizetype place, Visit &&visit) const
    {
        // The record 0x0A is still visited and then ends the walk. The length doesn't count the
        // four bytes of the header: a record at 100 with length 20 is followed by one at 124.
        for (int id = 0; id != 0x0A && place + 4 <= m_stream.size();) {
            id = u16(m_stream, place);
            const int length = u16(m_stream, place + 2);
            visit(id, m_stream.mid(place + 4, length));
            place += 4 + length;
        }
    }

    void globals()
    {
        std::vector<QByteArray> texts;
        std::vector<QByteArray> fonts;
        std::vector<QByteArray> styles;
        QByteArray palette;
        int last = 0;
        records(0, [&](int id, const QByteArray &data) {
            // A 0x3C belongs to the texts only in an unbroken run after 0xFC. The early return
            // leaves last at 0xFC, so a second and third 0x3C count too, while one after any other
            // record is passed over.
            if (id == 0xFC || (id == 0x3C && last == 0xFC)) {
                texts.push_back(data);
                last = 0xFC;
                return;
            }
            last = id;
            if (id == 0x31)
                fonts.push_back(data);
            else if (id == 0x92)
                palette = data;
            else if (id == 0xE0)
                styles.push_back(data);
            else if (id == 0x85) {
                m_offsets.push_back(u32(data, 0));
                m_sheets.emplace_back().name = text(data, 8, quint8(data[6]), data[7]);
            }
        });
        const auto color = [&](int index) {
            // The entries begin after two bytes and take four each, the first being colour 8: 8 *
            // 4 - 30 = 2. Any index outside 8 to 63 gives 0, which has no alpha either.
            return index >= 8 && index < 64 ? qRgb(quint8(palette[index * 4 - 30]), quint8(palette[index * 4 - 29]), quint8(palette[index * 4 - 28])) : 0;
        };
        // Waits for the end of the walk, when fonts and palette are complete wherever they stood.
        for (const QByteArray &style : styles) {
            const int font = u16(style, 0);
            // The format leaves out font number 4, so number 5 is found at index 4.
            const QByteArray &used = fonts.at(size_t(font > 4 ? font - 1 : font));
            ReadSheet::Cell &cell = m_styles.emplace_back();
            cell.format = u16(style, 2);
            cell.bold = u16(used, 6) == 700;
            cell.literal = u16(style, 4) & 8;
            cell.borders = u32(style, 10) & 0xFFFF;
            cell.color = color(u16(used, 4));
            cell.background = color(u16(style, 18) & 0x7F);
            cell.align = style[6] & 7;
        }
        readTexts(texts);
    }

    static QString text(const QByteArray &data, qsizetype place, int length, int wide)
    {
        return wide ? QString::fromUtf16(reinterpret_cast<const char16_t *>(data.mid(place, length * 2).constData()), length)
                    : QString::fromLatin1(data.mid(place, length));
    }

    void readTexts(const std::vector<QByteArray> &parts)
    {
        size_t part = 0;
        qsizetype place = 8;
        while (part < parts.size()) {
            if (place >= parts[part].size()) {
                ++part;
                place = 0;
                continue;
            }
            int length = u16(parts[part], place), wide = parts[part][place + 2];
            place += 3;
            QString result;
            while (length > 0 && part < parts.size()) {
                // A text may go on in the next part, whose first byte tells anew whether it is
                // wide. With 10 wide characters to come and 8 bytes left, 8 >> 1 = 4 are taken
                // here and 6 from place 1 of the next part. As wide is also the shift count, it
                // has to be 0 or 1.
                const int here = std::min(length, int(parts[part].size() - place) >> wide);
                result += text(parts[part], place, here, wide);
                length -= here;
                place += here << wide;
                if (length > 0 && ++part < parts.size()) {
                    wide = parts[part][0];
                    place = 1;
                }
            }
            m_texts.push_back(result);
        }
    }

    void sheet(ReadSheet &sheet, quint32 offset) const
    {
        records(offset, [&](int id, const QByteArray &data) {
            const auto cell = [&](const QVariant &value) {
                // The style is assigned whole, with its empty link, so a cell's link has to come
                // after the cell's own record.
                ReadSheet::Cell &cell = sheet.cells[{u16(data, 0), u16(data, 2)}];
                cell = m_styles.at(size_t(u16(data, 4)));
                cell.value = value;
            };
            // Formulas are only counted and enter no cell. Widths are rounded: 2560 gives (2560 *
            // 7 + 128) / 256 = 70. A link's size is in bytes and includes the closing zero
            // character, so 44 bytes make 21 characters.
            if (id == 0x201)
                cell({});
            else if (id == 0x203)
                cell(std::bit_cast<double>(number<quint64>(data, 6)));
            else if (id == 0x205)
                cell(data[6] != 0);
            else if (id == 0xFD)
                cell(m_texts.at(u32(data, 6)));
            else if (id == 0x06)
                ++sheet.formulas;
            else if (id == 0x5D)
                ++sheet.pictures;
            else if (id == 0x7D)
                sheet.widths[u16(data, 0)] = (u16(data, 4) * 7 + 128) / 256;
            else if (id == 0x1B8)
                sheet.cells[{u16(data, 0), u16(data, 4)}].link = text(data, 52, int(u32(data, 48)) / 2 - 1, 1);
            else if (id == 0xE5) {
                // The ranges start after a two-byte field and take eight bytes each.
                for (int i = 2; i < data.size(); i += 8)
                    sheet.merged.push_back({u16(data, i), u16(data, i + 2), u16(data, i + 4), u16(data, i + 6)});
            }
        });
    }

    QByteArray m_stream;
    std::vector<ReadSheet> m_sheets;
    std::vector<quint32> m_offsets;
    std::vector<ReadSheet::Cell> m_styles;
    std::vector<QString> m_texts;
};
