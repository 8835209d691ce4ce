/*
 * Shows how one keyword did on one engine over time, as a table, a chart and a report. The
 * constructor fills the choice boxes, sets up the table and calls build(), which runs again
 * whenever a choice changes and makes rows, summary and chart anew from the history. Table cells
 * hold indexes into m_rows, so drawing and sorting look the figures up there. CreateJXReport()
 * exports what the last build() left, together with the current choices and the panes on view.
 */
#include "Posicore/history/RankHistory.h"
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/HistoryBaseForm.h"
#include "JXSECmn/Engines.h"
#include "JXSECmn/Tools.h"
#include "Posicore/reports/RankDraws.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/ReportHead.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqStSkinCtrls/Blocks.h"

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace zqStSkinCtrls;
using namespace zqTreeTable;

namespace Posicore {
namespace {

enum { colDate = 0, colPosition = 1, colPage = 2, colCount = -1 };

// A Value of 0 stands for "not found", or for an engine that told no total; Page and Kind stay 0
// for competition rows.
struct THist
{
    QDate Day;
    qint64 Value = 0; // the position, or the number of results
    int Page = 0, Kind = 0;
    zqTreeTable::TChange Change{}; // since the row before
};

THistorySetup setupOf(THistoryKind kind)
{
    // The kind is used as an index without a check, so the captions must stay in the order of
    // THistoryKind, and a new kind needs its own entry.
    const QString captions[] = {tr("Position history for my site"), tr("Position history for Web page"), tr("Position history for competition"),
        tr("Competition history")};
    // Pages take History3.htm and competitors History2.htm; both other kinds share History1.htm.
    return {.Caption = captions[kind], .SettingsName = "ZaraziRankHistory",
        .NoDataPage = QString("Templates/Zarazi/History%1.htm").arg(kind == hkPage ? 3 : kind == hkCompetitor ? 2 : 1),
        .SummaryCaption = kind == hkCompetition ? QString() : tr("Position change summary:"), .HelpContext = 4210};
}

class THistoryDlg : public THistoryBaseForm
{
public:
    // The selection and the history are copied, so the caller's may change or go; the window is
    // kept by reference and must outlive the dialog. The table is set up before the first build(),
    // which writes to its columns.
    THistoryDlg(TBaseForm &window, THistoryKind kind, const TSelection &selection, const TRankHistory &history, const THistoryChoice &choice,
        const QString &layout)
        : THistoryBaseForm(window, setupOf(kind)), m_plugin(window), m_kind(kind), m_selection(selection), m_history(history)
    {
        Choices<int> engines, keywords, subjects;
        for (const TEngine &engine : selection.Engines)
            engines.append({engine.Name, engine.Id});
        for (const TPhrase &keyword : selection.Keywords)
            keywords.append({keyword.Text, keyword.Id});
        // The test of the kind is part of the loop's condition, so other kinds add no pages.
        for (int id = 1; kind == hkPage && id <= history.Urls.getCount(); ++id)
            subjects.append({history.Urls.getWideById(id), id});
        for (const TPhrase &site : kind == hkCompetitor ? selection.Competitors : QList<TPhrase>())
            subjects.append({site.Text, site.Id});
        m_engines = named("cbSe", list(engines, choice.Engine));
        m_keywords = named("cbPhrase", list(keywords, choice.Keyword));
        QCheckBox *changes = named("cbChange", editor(m_changesOnly, tr("Show changes only")));
        connect(changes, &QCheckBox::toggled, this, &THistoryDlg::build);
        QFormLayout *controls = form({{tr("&SE:"), row({grow(m_engines), tr("Keyword:"), grow(m_keywords), changes})}});
        // For the other two kinds m_subjects stays null, and the rest of the class tests that
        // pointer to know whether there is a subject.
        if (kind == hkPage || kind == hkCompetitor) {
            m_subjects = named("cbUrls", list(subjects, choice.Subject));
            controls->addRow(tr("&Web pages:"), m_subjects);
        }
        SetControls(controls);
        createTable(layout);
        build();
    }

private:
    // Takes the items by value because it sorts them. Each entry carries its id as data, and
    // build() reads that, so the sorting by name doesn't matter to it.
    QComboBox *list(Choices<int> items, int chosen)
    {
        std::ranges::sort(items, [](const auto &a, const auto &b) { return CompareText(a.first, b.first) < 0; });
        auto box = new THintComboBox;
        box->setMinimumContentsLength(12);
        for (const auto &[text, id] : std::as_const(items))
            box->addItem(text, id);
        // The placeholder has id 0, which resultOf() takes for "no subject".
        if (items.isEmpty())
            box->addItem(tr("<not found>"), 0);
        box->setEnabled(!items.isEmpty());
        // findData() gives -1 for an id that isn't listed; the first entry is chosen then.
        box->setCurrentIndex(qMax(0, box->findData(chosen)));
        // Connected last: filling the box changes its index too, and would run build() before the
        // other boxes and the columns exist.
        connect(box, &QComboBox::currentIndexChanged, this, &THistoryDlg::build);
        return box;
    }

    void createTable(const QString &layout)
    {
        // The cells hold row indexes, so a and b are looked up in m_rows first. The page column
        // uses this comparison too and is therefore sorted by position.
        const auto compare = [this](qintptr a, qintptr b, TSortType type) {
            const qint64 first = m_rows[a].Value, second = m_rows[b].Value;
            // 3 against 7 gives 0 - 1 = -1. Comparing instead of subtracting keeps large totals
            // from overflowing an int. If either value is 0, ComparePositions() decides, with the
            // sort direction at hand.
            return first && second ? (first > second) - (first < second) : JXSEDlg::ComparePositions(first != 0, second != 0, type);
        };
        AddColumn(*m_table, colDate, tr("Date"), 200);
        m_table->SetDraw(0, colDate, DateDraw());
        if (m_kind == hkCompetition) {
            AddColumn(*m_table, colCount, tr("Competition"), 300);
        } else {
            AddColumn(*m_table, colPage, tr("Page"), 100);
            AddColumn(*m_table, colPosition, tr("Position"), 120);
            m_table->SetDraw(0, colPage, CellDraw([this](qintptr index, TCell &cell) { JXSEDlg::FillNumber(m_rows[index].Page, cell); }, compare));
        }
        m_table->SetDraw(0, valueColumn(), CellDraw([this](qintptr index, TCell &cell) {
            JXSEDlg::FillNumber(m_rows[index].Value, cell);
            JXSEDlg::FillKind(m_rows[index].Kind, cell);
            cell.change = m_rows[index].Change;
        }, compare));
        m_table->Columns().SetLocalize(true);
        m_table->SetLayout(layout);
        m_table->Bind(&Tree());
    }

    // A table has just one of these two columns, so drawing and filling must both ask here.
    int valueColumn() const { return m_kind == hkCompetition ? colCount : colPosition; }

    // None: that day tells nothing about it.
    std::optional<THist> resultOf(const TRankHistory::TScan &scan) const
    {
        // The total belongs to the scan and not to a hit, so each matching scan gives a row, even
        // with a total of 0.
        if (m_kind == hkCompetition)
            return THist{scan.Day, scan.Total};
        const int subject = m_subjects ? m_subjects->currentData().toInt() : 0;
        // For the own site the first hit counts, whatever its subject; a page or competitor needs
        // its own id.
        for (const TRankHit &hit : m_history.HitsOf(scan)) {
            if (m_kind == hkMySite || hit.Subject == subject)
                return THist{scan.Day, hit.Position, hit.Page, hit.Kind};
        }
        // Without a hit, the own site gets a row with value 0. A page gets one only if the scan
        // was whole and a real page is chosen, and a competitor gets none, so its absence never
        // shows up as a drop.
        return m_kind == hkMySite || (m_kind == hkPage && subject && scan.IsWhole) ? std::optional(THist{scan.Day}) : std::nullopt;
    }

    zqTreeTable::TChange changeOf(qint64 now, qint64 before) const
    {
        // For positions 0 is a proper state, "not found", so it is passed on and not filtered out
        // as below.
        if (m_kind != hkCompetition)
            return JXSEDlg::PositionChange(int(now), int(before));
        if (!now || !before || now == before) // an engine that tells no total hasn't lost its results
            return {};
        // From 1200 to 1500 results is Up by 300: for totals, more counts as up.
        return {now > before ? zqTreeTable::TChange::Up : zqTreeTable::TChange::Down, qAbs(now - before)};
    }

    // Goes through the scans in the history's order and compares each result with the last known
    // one. Everything is emptied first, so it can run any number of times.
    void build()
    {
        // Cleared before m_rows, as its cells hold indexes into that list.
        m_table->Clear();
        m_rows.clear();
        m_summary = {};
        THistoryLine line{fillIn(m_subjects ? tr("'%1' on '%2' for '%3'") : tr("'%1' on '%2'")), {}};
        const int engine = m_engines->currentData().toInt(), keyword = m_keywords->currentData().toInt();
        for (qint64 before = 0; const TRankHistory::TScan &scan : m_history.Scans) {
            std::optional<THist> row = scan.Engine == engine && scan.Keyword == keyword ? resultOf(scan) : std::nullopt;
            if (!row)
                continue;
            // Added before the filter for changes, so the chart keeps the days that the table
            // leaves out. A value of 0 becomes a gap in the line.
            line.Points.append({row->Day, row->Value ? std::optional(row->Value) : std::nullopt});
            const bool isUntold = m_kind == hkCompetition && !row->Value;
            // The first row always stays, as the start to compare with. Positions 5, 5, 0, 3 leave
            // the rows 5, 0 and 3.
            if (m_changesOnly && !m_rows.isEmpty() && (isUntold || row->Value == before))
                continue;
            if (!m_rows.isEmpty())
                row->Change = changeOf(row->Value, before);
            // An untold total doesn't become the base: after 1200, 0, 1500 the last row is
            // compared with 1200. Skipping equal rows above does no harm, since before would have
            // stayed the same.
            if (!isUntold)
                before = row->Value;
            addRow(*row);
        }
        // Sorted only after the loop, when all rows are in.
        m_table->SortSaved();
        m_kind == hkCompetition ? BuildChartByInt({line}) : BuildChartByPos({line});
        CheckTreeReportState(info({}), {.Up = m_summary.Up, .Down = m_summary.Down, .Added = m_summary.Added, .Removed = m_summary.Dropped}, m_summary.Kinds);
    }

    void addRow(const THist &row)
    {
        using Mark = zqTreeTable::TChange;
        // The size before the append is the index of the new row. Date cells hold the day number
        // itself, the other cells this index.
        const int index = int(m_rows.size());
        m_rows += row;
        m_table->Row(index);
        m_table->Cell(colDate).SetValue(DayNumber(row.Day));
        m_table->Cell(valueColumn()).SetValue(index);
        if (m_kind != hkCompetition)
            m_table->Cell(colPage).SetValue(index);
        // Comparisons add 1 or 0 here, so the first row, which has no change, counts only as found
        // and by its kind.
        m_summary.Found += row.Value != 0;
        m_summary.Up += row.Change.kind == Mark::Up;
        m_summary.Down += row.Change.kind == Mark::Down;
        m_summary.Added += row.Change.kind == Mark::Added;
        m_summary.Dropped += row.Change.kind == Mark::Removed;
        m_summary.Kinds[row.Kind] += row.Kind != 0;
    }

    // The text must have a %3 exactly when there is a subject. All places are filled in one call,
    // so a keyword that contains "%2" isn't replaced again.
    QString fillIn(const QString &text) const
    {
        return m_subjects ? text.arg(m_keywords->currentText(), m_engines->currentText(), m_subjects->currentText())
                          : text.arg(m_keywords->currentText(), m_engines->currentText());
    }

    // The language is a parameter because build() asks with an empty one and the report with that
    // of the project.
    QString info(const TLocalize &language) const
    {
        return fillIn(LocalizeW(language, m_kind == hkCompetition ? "Competition history for '%1' on '%2'"
                : m_subjects                                      ? "Position history for '%1' on '%2' for '%3'"
                                                                  : "Position history for '%1' on '%2'"));
    }

    QString htmlInfo(const TLocalize &language) const
    {
        const int asked = m_selection.Engines.value(m_selection.EngineIndex(m_engines->currentData().toInt())).SeId;
        // Escaped because it goes into markup: a keyword such as "a<b" would otherwise break the
        // text.
        const QString keyword = m_keywords->currentText().toHtmlEscaped();
        const QString engine = zqScanUtils::FormatUrlWW(getSesInfo()->GetChild(asked)->GetValue(1).toString(), m_engines->currentText());
        if (m_kind == hkCompetition)
            return LocalizeW(language, "Competition history<br/> for <b>%1</b><br/> on <b>%2</b>").arg(keyword, engine);
        if (!m_subjects)
            return LocalizeW(language, "Position history<br/> for <b>%1</b><br/> on <b>%2</b>").arg(keyword, engine);
        const QString subject = m_subjects->currentText();
        return LocalizeW(language, "Position history<br/> for <b>%1</b><br/> on <b>%2</b><br/> for <b>%3</b>")
            .arg(keyword, engine, zqScanUtils::FormatUrlWW(zqScanUtils::WRestoreUrlA(m_plugin.GetProjectUrl(), subject), subject));
    }

    // Reads the rows and the summary as they stand and doesn't call build(). Without a report
    // object it gives an empty reference.
    Ref<IInterface> CreateJXReport() override
    {
        using namespace jxReportTree;
        const TViewState panes = View().State();
        const auto report = NewJXReport(panes.ShowChart ? "TreeAndChartSum" : "TreeSum");
        if (!report)
            return {};
        const TLocalize language = LocalizeInit(m_plugin.GetLocalProjectId());
        const auto data = report->GetData();
        const auto params = data->Params();
        params->SetValue("report::localize", bool(language.Translator));
        params->SetValue("report::fullname", windowTitle());
        params->SetValue("project::localid", m_plugin.GetLocalProjectId());
        params->SetValue("report::description", info(language));
        params->SetValue("report::option_info", QString("<span>" + htmlInfo(language) + "</span>"));
        if (m_changesOnly) // else it would seem that nobody had looked on the other days
            jxReport::AddFact(*params, "Filter:", tr("Changes only"));
        // The same flag chose the report's type above, so chart data is filled in just for the
        // type with a chart. The tree is always filled and only marked as hidden.
        if (panes.ShowChart) {
            params->SetValue("xChart::visible_series", true);
            const auto source = query<IreportDataSourceChart>(NewJXReportDS(IreportDataSourceChart::iid));
            source->SetChart(View().Chart()->Chart(), {});
            source->Fill(data);
        }
        params->SetValue("tree::hidden", !panes.ShowTree);
        const auto tree = query<IreportDataSourceTree>(NewJXReportDS(IreportDataSourceTree::iid));
        tree->SetTree(Tree());
        tree->Fill(data);
        if (m_rows.size() < 2) // nothing was compared
            params->SetValue("report::summary_nonzero", true);
        const auto summary = data->Table("summary")->AddRow();
        for (const auto &[name, count] : m_summary.ReportValues())
            summary->SetValue(name, count);
        return report;
    }

    TBaseForm &m_plugin;
    const THistoryKind m_kind;
    const TSelection m_selection;
    const TRankHistory m_history;
    // The boxes hold ids as data; m_subjects is null for the own site and for competition.
    QComboBox *m_engines, *m_keywords, *m_subjects = nullptr;
    bool m_changesOnly = false;
    // Rows are only appended between two clears, so the indexes in the cells stay valid while the
    // table is sorted.
    QList<THist> m_rows; // oldest first
    TRankSummary m_summary;
    const Ref<ITreeTable> m_table = TreeTable();
};

} // namespace

// The dialog is a temporary and is destroyed as soon as Go() returns.
void ShowRankHistory(TBaseForm &window, THistoryKind kind, const TSelection &selection, const TRankHistory &history, const THistoryChoice &choice,
    const QString &layout)
{
    THistoryDlg(window, kind, selection, history, choice, layout).Go();
}

} // namespace Posicore
