/*
 * Turns a report's parameters and tables into gzipped XML, and reads that XML back element by
 * element. A row becomes text as soon as it is added, while parameters and table attributes stay
 * values until the save, so those can still change after the rows are in. Saving puts the
 * parameters before the tables, and reading relies on that order when a caller wants no rows.
 */
#include "radovoz/reports/ReportFile.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqUtils/Gzip.h"
#include <QBuffer>
#include <QDateTime>

namespace radovoz {

namespace {

constexpr QStringView DateFormat = u"yyyy-MM-dd HH:mm:ss";

// Titles and addresses come from outside, and may hold characters that XML can't.
void appendEscaped(QByteArray &xml, QString text)
{
    // A tab is dropped too, since it is below 32 and not among the exceptions. The halves of a
    // surrogate pair are below 0xFFFE and pass.
    text.removeIf([](QChar c) { return c.unicode() >= 0xFFFE || (c.unicode() < 32 && c != u'\r' && c != u'\n'); });
    // Raw line breaks in an attribute would come back from an XML parser as spaces, so they become
    // references. This has to follow the HTML escaping, which would otherwise escape their
    // ampersands.
    xml += text.toHtmlEscaped().toUtf8().replace('\r', "&#13;").replace('\n', "&#10;");
}

void appendTag(QByteArray &xml, const char *name, const TReportValues &attributes, const char *end = "/>\n")
{
    xml.append('<').append(name);
    for (const auto &[attribute, value] : attributes) {
        xml.append(' ').append(attribute).append("=\"");
        appendEscaped(xml, value.toString());
        xml += '"';
    }
    xml += end;
}

TReportValues storedParam(const QString &name, const QVariant &value)
{
    if (value.typeId() == QMetaType::QDateTime)
        return {{"ref_id", name}, {"value", value.toDateTime().toLocalTime().toString(DateFormat)}, {"t", "d"}};
    // Other types, such as a bool or a qint64, get "c" and so come back from paramOf as strings.
    return {{"ref_id", name}, {"value", value}, {"t", value.typeId() == QMetaType::Int ? "n" : "c"}};
}

QVariant paramOf(const QXmlStreamAttributes &stored)
{
    const QString text = stored.value("value").toString();
    const QStringView type = stored.value("t");
    return type == u"d" ? QVariant(QDateTime::fromString(text, DateFormat)) : type == u"n" ? QVariant(text.toInt()) : QVariant(text);
}

} // namespace

void TReportTable::AddRow(const TReportValues &values)
{
    appendTag(m_rows, "row", values);
}

TReportTable &TReportData::Table(const QString &id, const QString &caption)
{
    for (TReportTable &table : m_tables) {
        if (table.ID == id)
            return table;
    }
    return m_tables.emplace_back(id, caption.isEmpty() ? TReportValues() : TReportValues{{"tablename", caption}});
}

void TReportData::SaveToFile(const QString &fileName) const
{
    QByteArray xml = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<data>\n<params>\n";
    for (const auto &[name, value] : Params.asKeyValueRange())
        appendTag(xml, "object", storedParam(name, value));
    xml += "</params>\n";
    for (const TReportTable &table : m_tables) {
        appendTag(xml, "table", TReportValues{{"ref_id", table.ID}} + table.Attributes, ">\n");
        xml.append(table.m_rows).append("</table>\n");
    }
    platform::writeFile(fileName, zqUtils::Gzip(xml.append("</data>\n")));
}

QVariantMap ReadReportFile(const QString &fileName, const TReportVisit &row, const TReportVisit &table)
{
    QVariantMap params;
    QString id;
    QBuffer text; // read in pieces: else the reader has it all twice more
    text.setData(zqUtils::Gunzip(platform::readFile(fileName), row ? PTRDIFF_MAX - 1 : 1 << 20)); // the parameters come first
    text.open(QIODevice::ReadOnly);
    QXmlStreamReader xml(&text);
    while (!xml.atEnd()) {
        if (xml.readNext() != QXmlStreamReader::StartElement)
            continue;
        const QXmlStreamAttributes values = xml.attributes();
        if (xml.name() == u"row") {
            // The return skips the error check below, so broken XML after the first row doesn't
            // fail a call for the parameters alone.
            if (!row)
                return params;
            row(id, values);
        } else if (xml.name() == u"object") {
            params[values.value("ref_id").toString()] = paramOf(values);
        } else if (xml.name() == u"table") {
            id = values.value("ref_id").toString();
            if (table)
                table(id, values);
        }
    }
    // atEnd() is also true after an error, so the loop ends the same way for a whole and a broken
    // file. Rows before the error have been visited by then.
    if (xml.hasError())
        throw Exception(tr("Cannot read the report %1: %2").arg(fileName, xml.errorString()));
    return params;
}

} // namespace radovoz
