/*
 * Turns a chart into a picture or vector drawing, and a series' points into a table of text.
 * Pictures all start from one drawing routine: it paints onto a raster image, which is then
 * encoded or wrapped in a metafile, or straight into an SVG generator. The resulting bytes go to a
 * file, the clipboard or a mail attachment. Point export is separate: it formats a row of four
 * cells per point and writes these as tabbed text, HTML, a spreadsheet or plain XML. Failures
 * surface as exceptions with translated messages.
 */
#include "PlotwiseImpl/Exporters.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqUtils/ValueFormat.h"
#include <QBuffer>
#include <QClipboard>
#include <QDataStream>
#include <QDir>
#include <QGuiApplication>
#include <QMimeData>
#include <QPainter>
#include <QProcess>
#include <QSvgGenerator>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QXmlStreamWriter>

namespace PlotwiseImpl {

namespace {

// An enhanced metafile that holds the chart as one picture, of twice its pixels.
QByteArray metafile(const QImage &picture, QSize size)
{
    // The bitmap's positive height means rows run from the bottom up, hence the mirroring. At 32
    // bits a pixel, rows need no padding, so the image's bytes can be written as they are.
    const QImage image = picture.convertToFormat(QImage::Format_RGB32).mirrored();
    const quint32 pixels = quint32(image.sizeInBytes()), stretch = 80 + 40 + pixels;
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setByteOrder(QDataStream::LittleEndian);
    const auto write = [&](std::initializer_list<qint32> values) {
        for (const qint32 value : values)
            stream << value;
    };
    const qint32 width = size.width(), height = size.height();
    // The frame is stored in hundredths of a millimetre: a width of 960 pixels gives 960 * 2540 /
    // 96 = 25400, or 254 mm.
    const qint32 millimetres = 2540, inch = 96; // hundredths of a millimetre and pixels in an inch
    write({1, 100, 0, 0, width - 1, height - 1, 0, 0, width * millimetres / inch, height * millimetres / inch});
    // The whole length is the 100 bytes of the header, the picture record and the 20 bytes of the
    // end record; 3 counts these records.
    write({0x464D4520, 0x10000, qint32(100 + stretch + 20), 3});
    stream << quint16(1) << quint16(0);
    write({0, 0, 0, 1920, 1080, 508, 286, 0, 0, 0}); // the reference device: 1920 pixels on 508 mm
    write({81, qint32(stretch), 0, 0, width - 1, height - 1, 0, 0, 0, 0, image.width(), image.height()});
    write({80, 40, 120, qint32(pixels), 0, 0x00CC0020, width, height});
    write({40, image.width(), image.height()});
    stream << quint16(1) << quint16(32);
    write({0, qint32(pixels), 0, 0, 0, 0});
    stream.writeRawData(reinterpret_cast<const char *>(image.constBits()), int(pixels));
    write({14, 20, 0, 16, 20});
    return bytes;
}

} // namespace

TXGraphicExporter::TXGraphicExporter(const TXChart &chart, const QString &format) : m_chart(chart), m_format(format.toUpper())
{
    // The name is compared in upper case, so "png" passes, but "jpg" doesn't: only the full "JPEG"
    // is listed.
    if (!QStringList{"BMP", "JPEG", "PNG", "EMF", "SVG"}.contains(m_format))
        throw Exception(tr("Charts can't be saved as %1.").arg(format));
}

// Whole, also while an animation has the chart on the screen still grow.
void TXGraphicExporter::draw(QPainter &painter) const
{
    QList<QList<double>> frames;
    for (int i = 0; i < m_chart.SeriesCount(); ++i)
        frames.append(std::exchange(m_chart.Series(i).frame, {}));
    // The frames are put back on leaving, even if drawing throws, so an animation on the screen
    // goes on where it was.
    const auto restore = qScopeGuard([&] {
        for (int i = 0; i < m_chart.SeriesCount(); ++i)
            m_chart.Series(i).frame = frames[i];
    });
    m_chart.Draw(painter, QRectF(QPointF(), m_size));
}

QImage TXGraphicExporter::Image() const
{
    // A chart without size still gets one pixel before scaling. 300 × 200 at scale 2 becomes an
    // image of 600 × 400, while the painter keeps working in the chart's own units.
    QImage image((QSizeF(m_size.expandedTo({1, 1})) * m_scale).toSize(), QImage::Format_ARGB32_Premultiplied);
    if (image.isNull())
        throw Exception(
            tr("There isn't enough memory for a picture of %1 × %2 pixels.").arg(m_size.width()).arg(m_size.height()));
    // Only PNG keeps the uncovered parts transparent; the rest get white paper, including the
    // image that goes to the clipboard with SVG.
    image.fill(m_format == "PNG" ? Qt::transparent : Qt::white);
    QPainter painter(&image);
    painter.scale(m_scale, m_scale);
    draw(painter);
    painter.end();
    image.setDotsPerMeterX(qRound(image.dotsPerMeterX() * m_scale)); // so that others show it in its size
    image.setDotsPerMeterY(qRound(image.dotsPerMeterY() * m_scale));
    return image;
}

QByteArray TXGraphicExporter::Bytes() const
{
    QBuffer buffer;
    if (m_format == "EMF") {
        // A copy draws at double scale, as this exporter is const; the metafile still states the
        // plain size, so the extra pixels add sharpness only.
        TXGraphicExporter fine(*this);
        fine.SetScale(2 * m_scale);
        return metafile(fine.Image(), m_size);
    }
    if (m_format != "SVG") {
        buffer.open(QIODevice::WriteOnly);
        if (!Image().save(&buffer, m_format.toLatin1().constData(), m_format == "JPEG" ? 92 : -1))
            throw Exception(tr("Charts can't be saved as %1.").arg(m_format));
        return buffer.data();
    }
    QSvgGenerator generator;
    // The generator opens the buffer itself when painting begins.
    generator.setOutputDevice(&buffer);
    generator.setResolution(96);
    generator.setSize(m_size);
    generator.setViewBox(QRect(QPoint(), m_size));
    generator.setTitle(m_chart.title.text);
    QPainter painter(&generator);
    draw(painter);
    // The generator writes out its document when painting ends, so the buffer must not be read
    // before this.
    painter.end();
    return buffer.data();
}

void TXGraphicExporter::SaveToFile(const QString &fileName) const
{
    // The bytes are complete before the file is touched: if drawing or encoding throws, an
    // existing file stays as it was.
    platform::writeFile(fileName, Bytes());
}

void TXGraphicExporter::CopyToClipboard() const
{
    auto data = std::make_unique<QMimeData>();
    // A raster image is offered for every format, so that programs which can't paste SVG have
    // something to take.
    data->setImageData(Image());
    if (m_format == "SVG")
        data->setData("image/svg+xml", Bytes());
    // The clipboard takes ownership of the data, hence the release.
    QGuiApplication::clipboard()->setMimeData(data.release());
}

void TXGraphicExporter::EmailGraphic() const
{
    // The mail program reads the file after this returns, so it stays until the program ends.
    static const QTemporaryDir folder(QDir::tempPath() + "/XCH");
    // Counts on through the program's run, so a later mail doesn't overwrite a file that an
    // earlier one may still need.
    static int number = 0;
    const QString file = folder.filePath(QString("chart%1.%2").arg(++number).arg(m_format.toLower()));
    SaveToFile(file);
    if (!QProcess::startDetached("xdg-email", {"--subject", "XChart", "--attach", file}))
        throw Exception(tr("The mail program could not be started."));
}

QByteArray ExportData(const TXSeries &series, const QString &format)
{
    const QStringList header{tr("Index"), series.xDateTime ? tr("Date") : "X", series.title.isEmpty() ? "Y" : series.title,
                             tr("Text")};
    // One row in the header's order. A point that isn't drawn keeps its row with an empty Y, and a
    // date at midnight is written without its time.
    const auto cells = [&](int index) {
        const TXPoint &point = series.points[index];
        const QDateTime date = series.xDateTime ? zqUtils::FromDays(point.x) : QDateTime();
        const QString x = !series.xDateTime                ? QString::number(point.x, 'g', 15)
                          : date.time() == QTime(0, 0) ? date.toString("yyyy-MM-dd")
                                                           : date.toString(Qt::ISODate);
        return QStringList{QString::number(index), x, point.drawn() ? QString::number(point.y, 'g', 15) : QString(), point.label};
    };
    const int count = int(series.points.size());
    const QString kind = format.toLower();
    if (kind == "text") {
        QString lines = header.join('\t') + '\n';
        for (int i = 0; i < count; ++i) {
            QStringList row = cells(i);
            // A tab or line break within a label would start a new column or row: "North\nEast"
            // becomes "North East".
            row.last().replace(QRegularExpression("\\s+"), " ");
            lines += row.join('\t') + '\n';
        }
        return lines.toUtf8();
    }

    QByteArray bytes;
    QXmlStreamWriter xml(&bytes);
    xml.setAutoFormatting(true);
    // Row -1 is the header. The flag given to write is true for cells that hold numbers: the
    // index, Y, and X unless it is a date; header cells and labels are always text.
    const auto table = [&](const char *row, const char *cell, const char *head, auto &&write) {
        for (int i = -1; i < count; ++i) {
            xml.writeStartElement(row);
            const QStringList values = i < 0 ? header : cells(i);
            for (qsizetype column = 0; column < values.size(); ++column) {
                xml.writeStartElement(i < 0 ? head : cell);
                write(values[column], i >= 0 && column != 3 && !(column == 1 && series.xDateTime));
                xml.writeEndElement();
            }
            xml.writeEndElement();
        }
    };
    if (kind == "html") {
        xml.writeDTD("<!DOCTYPE html>");
        xml.writeStartElement("html");
        xml.writeStartElement("head");
        xml.writeEmptyElement("meta");
        xml.writeAttribute("charset", "utf-8");
        xml.writeTextElement("title", series.DisplayTitle());
        xml.writeEndElement();
        xml.writeStartElement("body");
        xml.writeStartElement("table");
        table("tr", "td", "th", [&](const QString &value, bool) { xml.writeCharacters(value); });
    } else if (kind == "excel") {
        const QString space = "urn:schemas-microsoft-com:office:spreadsheet";
        xml.writeStartDocument();
        xml.writeProcessingInstruction("mso-application", "progid=\"Excel.Sheet\"");
        // The default namespace covers elements such as Row and Data but not attributes, which is
        // why the prefix is declared as well.
        xml.writeDefaultNamespace(space);
        xml.writeNamespace(space, "ss");
        xml.writeStartElement(space, "Workbook");
        xml.writeStartElement(space, "Worksheet");
        xml.writeAttribute(space, "Name", "Chart");
        xml.writeStartElement(space, "Table");
        // An empty value leaves an empty cell rather than none, so that the columns after it stay
        // in place.
        table("Row", "Cell", "Cell", [&](const QString &value, bool number) {
            if (value.isEmpty())
                return;
            xml.writeStartElement("Data");
            xml.writeAttribute(space, "Type", number ? "Number" : "String");
            xml.writeCharacters(value);
            xml.writeEndElement();
        });
    } else if (kind == "xml") {
        xml.writeStartDocument();
        xml.writeStartElement("series");
        xml.writeAttribute("title", series.DisplayTitle());
        for (int i = 0; i < count; ++i) {
            const QStringList values = cells(i);
            // Attributes must follow their element at once. A gap has no y attribute, which tells
            // it from a zero.
            xml.writeEmptyElement("point");
            xml.writeAttribute("x", values[1]);
            if (!values[2].isEmpty())
                xml.writeAttribute("y", values[2]);
            if (!values[3].isEmpty())
                xml.writeAttribute("text", values[3]);
        }
    } else {
        throw Exception(tr("Charts can't be saved as %1.").arg(format));
    }
    // Closes whatever elements the branches above left open, such as table, body and html.
    xml.writeEndDocument();
    return bytes;
}

} // namespace PlotwiseImpl
