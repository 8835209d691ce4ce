#pragma once
// The advanced position history as a page with a section for each group, as a workbook and as CSV.
#include "JXSEBaseDlg/ReportOutput.h"
#include "Posicore/history/HistoryTable.h"

namespace XLSWritePackage {
class TWorksheet;
}

namespace Posicore {

class THistoryFiles : public JXSEBaseDlg::TReportFiles
{
public:
    struct TParts // of each section of the page
    {
        bool Tables = true, Charts = false;
    };
    THistoryFiles(JXSEIntf::IJXSEPlugin &plugin, const JXSEIntf::TMainReportData &data, std::shared_ptr<const THistoryTable> table, TParts parts);

    QString WritePage(const TProgress &progress = {}) override;
    QString WriteTable(); // the same page, with all groups in one table
    void WriteCsv(const QString &fileName) const override;
    void WriteWorkbook(const QString &fileName) const override;
    QString Name() const override { return QStringLiteral("ZaraziAdvHistory"); }

private:
    using TGroup = THistoryTable::TGroup;
    struct TColumns
    {
        int First, End;
    };
    bool beginsPage(TGroup group) const;
    QString pageUrl(TGroup group) const;
    QString caption(int column) const;
    QString chartOf(TGroup group, int number) const;
    QString table(const QString &rows, TColumns columns) const;
    QString rowsOf(TGroup group, TColumns columns) const;
    TColumns allColumns() const { return {0, int(m_table->Columns().size())}; }
    int columnsPerTable() const;
    QString writeIndex(const QString &description, const QString &sections) const;
    QString fillTemplate(const QString &description, const QString &sections) const;
    void writeSheet(XLSWritePackage::TWorksheet &sheet, int firstColumn, int columns) const;

    const std::shared_ptr<const THistoryTable> m_table;
    const TParts m_parts;
};

} // namespace Posicore
