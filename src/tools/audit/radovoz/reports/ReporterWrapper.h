#pragma once
// What each of the audit's reports holds. Its texts are plain: the report engine escapes them.
#include "radovoz/Site.h"
#include "radovoz/reports/ReportSettings.h"

namespace radovoz {

// For one report.
class TAuditReporter
{
public:
    TAuditReporter(const TSite &site, TReportData &data);
    bool Build(int id); // false: there is no such report

private:
    // ReportFigures.cpp
    void buildOverviewReport();
    void buildBrokenLinksSummary();
    void buildLinkStatisticsReport();
    void buildScanStatisticsReport();
    void buildScanConfigurationReport();
    void addOverview();
    void addProblemCounts();
    void addKindsOfObjects();
    void addScanStatistics();

    // ReportLinks.cpp
    void buildBrokenLinksReport(bool internal);
    void buildBrokenAnchorsReport();
    void buildRedirectsReport();
    void addBrokenLinks(const QList<int> &ids, const QString &caption);
    void addRedirects(const QList<int> &ids);
    void addParents(TReportTable &table, const TPage &page);

    // ReportPages.cpp
    void buildErrorsReport();
    void buildProblemPagesReport();
    void buildPageSizesReport(const QList<int> &ids, const QString &whenEmpty, const QString &tip);
    void buildDeepPagesReport();
    void buildPageAgeReport(bool old);
    void buildSmallPagesReport();
    void buildTitlesAndMetadataReport();
    void buildImageAttributesReport(bool sizes);
    void buildOrphanedFilesReport();

    // A table of pages, each with its address and what `values` gives, and their total; or the text for none.
    struct TPageList
    {
        QList<int> ids;
        QString caption, whenEmpty;
        std::function<TReportValues(const TPage &)> values{};
        std::function<qint64(const TPage &)> order{}; // the least first; equal ones by address
        std::function<TReportValues()> total{};       // further values of the last row
        QString table = QStringLiteral("overview");
    };
    void addPageRows(const TPageList &list);
    TReportValues addressOf(const QString &url) const;
    TReportValues childRow(const TPage &parent, int child) const;
    TSettingsRows addOptionTable();
    void addTips(const QStringList &tips);
    void say(const QString &message); // in place of tables
    bool hasData();                   // else it says so

    static QString formatOrDash(TAuditCounts::Optional count); // "-" for 0, "Not checked" for none
    static TReportValues totalRow(qsizetype count);

    const TSite &m_site;
    const IRadovozStorage &m_storage;
    TReportData &m_data;
    const TAuditOptions m_options; // of the scan
};

} // namespace radovoz
