#pragma once
// The file of a report's data: XML as the data factory reads it, with its short form of tables.
//
//     <data><params><object ref_id="message" value="…" t="c"/></params><table ref_id="pages"><row PageID="1" …/></table></data>
//
// It is written and read in passing: as a document in memory, the details of a large site would take gigabytes. Packed with gzip,
// since each audit can be kept; older files are plain.
#include <QVariantMap>
#include <QXmlStreamAttributes>
#include <deque>

namespace radovoz {

using TReportValues = QList<std::pair<QByteArray, QVariant>>;

class TReportTable
{
public:
    TReportTable(const QString &id, const TReportValues &attributes) : ID(id), Attributes(attributes) {}
    void AddRow(const TReportValues &values);

    const QString ID;
    TReportValues Attributes;

private:
    friend class TReportData;
    QByteArray m_rows;
};

class TReportData
{
public:
    TReportTable &Table(const QString &id, const QString &caption = {}); // made when missing; it stays where it is
    void SaveToFile(const QString &fileName) const;                      // throws; the old file stays until this one is whole

    QVariantMap Params;

private:
    std::deque<TReportTable> m_tables;
};

// Gives the parameters, and calls for what else there is. A row's values are texts. Throws when the file can't be read.
using TReportVisit = std::function<void(const QString &table, const QXmlStreamAttributes &values)>;
QVariantMap ReadReportFile(const QString &fileName, const TReportVisit &row, const TReportVisit &table = {});

} // namespace radovoz
