#pragma once
// The base of the pages whose scan is TScaner. It loads their data on a worker, scans, follows the scan, and tells what wasn't
// scanned; a page says what its data is and makes the table of a view:
//
//     class TRatePage : public TRankDocframe
//     {
//         std::shared_ptr<TComparedScans> NewData() const override { return std::make_shared<TRankData>(Project(), Selection()); }
//         void BuildView(JXSEBaseDlg::TReportThread &view) override
//         {
//             view.Table = makeTable(Data<TRankData>(), view.SubType, Filter());
//             view.Table->SetLayout(ColumnsKey("by_se"));
//             SetSummary(view, Summarize(Data<TRankData>().Rows(), Filter()));
//         }
//     };
#include "Posicore/history/RankHistory.h"
#include "Posicore/reports/BaseZaraziDocframeUnit.h"

namespace Posicore {

class TRankDocframe : public TBaseZaraziDocframe
{
public:
    TRankDocframe(JXSEBaseDlg::TReportManagerFrame &manager, const TZaraziSetup &setup);
    ~TRankDocframe() override;

    void DeStartUp() override;
    void StopScan() override;
    void ErrorScan() override;
    bool HasScanErrors() const override;
    Ref<jxReport::IjxReport> CreateJXReport() override;

protected:
    virtual std::shared_ptr<TComparedScans> NewData() const = 0; // still empty
    // Makes view.Table from Data(), which stays as it is for as long as the table is shown. Without rows the page says that nothing
    // was scanned or that the filter hides all, unless view.NoDataType is set to something else.
    virtual void BuildView(JXSEBaseDlg::TReportThread &view) = 0;
    virtual void BuildChart(PlotwiseImpl::TXChart &) {}
    virtual void PrepareScan(TScaner &) {} // before it starts
    // Data() has taken over what the scan has found, and its rows have moved: the view is made anew.
    virtual void ScanFollowed() { BuildReportNow(); }

    template<class Kind = TComparedScans>
    const Kind &Data() const { return static_cast<const Kind &>(*m_data); } // in BuildView(), and while there is a report
    static void SetSummary(JXSEBaseDlg::TReportThread &view, const TRankSummary &summary);
    // "View cached results". Without page and day the first page of the last scan.
    void ShowCache(const QString &caption, int engine, int keyword, int page = 0, QDate day = {}) const;
    const TRankHistory *History(); // read when it is first asked for; none: that failed, which the user is told
    void ForgetHistory() { m_history.reset(); }
    void ShowHistory(THistoryKind kind, const THistoryChoice &choice);

    // Adds the filter selector. `edit` shows the filter's dialog; false: cancelled. Changes of a built-in filter aren't kept.
    void UseFilters(const std::function<bool(TRankFilter &)> &edit);
    const TRankFilter &Filter() const { return m_filter; }

    void DoReportDataChange() override;
    void DocumentChanged(const TProfileDocument &document) override;
    void ReportShown() override;
    TRankFilter ShownFilter() const override { return m_filter; }
    QString FilterName() const override { return m_filter.Id == TRankFilter::AllResults ? QString() : m_filter.Name; }

private:
    class TBuilder;
    std::shared_ptr<JXSEBaseDlg::TReportThread> CreateNewBuildReportThread() override;
    void DoStartScan() override;
    void followScan();
    void scanFinished();
    std::optional<int> editFilter(int id, const QString &name);

    std::shared_ptr<TComparedScans> m_data;
    std::optional<TRankHistory> m_history; // goes with m_data
    std::shared_ptr<TScaner> m_scan; // the project's last one: its errors can still be looked at
    QTimer m_follow;
    QWidget *m_absent;
    std::optional<TSelector> m_filters;
    std::function<bool(TRankFilter &)> m_editFilter;
    TRankFilter m_filter{.Id = TRankFilter::AllResults};
};

} // namespace Posicore
