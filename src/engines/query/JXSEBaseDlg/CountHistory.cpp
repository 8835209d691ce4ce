/*
 * Fills two history dialogs with the counts that engines gave for sites: one shows a single site
 * with a chart, the other all sites grouped by date or by page. Both read a TCountHistory through
 * the source, let daysOfChange pick the days worth a row, and write the counts through
 * TCountCells, which also adds up the change summary. The lists run newest first, so the earlier
 * count is searched for at higher indexes. The forms refer to the caller's TCountSource, which
 * must outlive them.
 */
#include "JXSEBaseDlg/CountHistory.h"
#include "JXSEBaseDlg/ComparedBars.h"
#include "JXSEBaseDlg/TableHistory.h"
#include "JXSECmn/Comparison.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"

using namespace JXSEDlg;
using namespace zqStSkinCtrls;
using zqTreeTable::ITreeTable;

namespace JXSEBaseDlg {
namespace {

bool isKnown(const TDayCount &day)
{
    return day.Count >= 0;
}

// Skips the days without an answer: for 120, unknown, 100 the count before index 0 is 100. With
// nothing known earlier the result is -1, which differs from all known counts.
qint64 countBefore(const QList<TDayCount> &days, int i) // the last one that the engine has told
{
    const auto before = std::find_if(days.begin() + i + 1, days.end(), isKnown);
    return before == days.end() ? -1 : before->Count;
}

// Adds a column for each engine and fills its cells. A cell's value is only an index into m_cells,
// where the count and the one before it are kept for drawing.
class TCountCells
{
public:
    TCountCells(ITreeTable &table, const TCountSource &source, int level) : m_table(table)
    {
        for (const TCountSource::TEngine &engine : source.Engines) {
            const auto fill = [cells = m_cells, lower = engine.LowerIsBetter](qintptr i, TCell &cell) {
                if (cells->at(i).first < 0)
                    cell = {.text = "Unknown", .style = "gray_text", .translate = true};
                else
                    FillChangesCell(cell, cells->at(i).first, cells->at(i).second, lower);
            };
            AddDrawnColumn(table, engine.Id, engine.Name, 190, Draw(fill, [cells = m_cells](qintptr i) { return KnownCount(cells->at(i).first); }), Qt::AlignRight, level);
        }
    }

    void put(const TCountSource::TEngine &engine, const QList<TDayCount> &days, int i) // into the current row
    {
        // The size before the append is the index of the pair added next, so these two steps can't
        // change places.
        m_table.Cell(engine.Id).SetValue(m_cells->size());
        m_cells->append({days[i].Count, countBefore(days, i)});
        Count(summary, GetChangesImageIndex(days[i].Count, countBefore(days, i), engine.LowerIsBetter));
    }

    TChangeSummary summary;

private:
    ITreeTable &m_table;
    // Shared with the drawing functions handed to the table, since this object is a local of
    // fill() and is gone when that returns.
    const std::shared_ptr<QList<std::pair<qint64, qint64>>> m_cells = std::make_shared<QList<std::pair<qint64, qint64>>>();
};

// The days on which an engine gave another count for the site than before. Its first count is one of these, with `unlessSteady`
// only if it gives another one later.
QSet<QDate> daysOfChange(const TCountHistory &history, const TCountSource &source, int site, bool unlessSteady)
{
    QSet<QDate> changed;
    for (const TCountSource::TEngine &engine : source.Engines) {
        // The const hash gives an empty list for an engine that has nothing on the site, and the
        // loop then adds no days.
        const QList<TDayCount> days = history[{engine.Id, site}];
        QSet<QDate> its;
        for (int i = 0; i < days.size(); ++i) {
            // For 100, 100, 90 the middle day and the oldest one count: 100 differs from 90, and
            // 90 from the -1 that stands for nothing before it.
            if (isKnown(days[i]) && days[i].Count != countBefore(days, i))
                its += days[i].Day;
        }
        // A steady 90, 90, 90 yields just its oldest day, so a size of one means that the count
        // never moved.
        if (its.size() > 1 || !unlessSteady)
            changed += its;
    }
    return changed;
}

// The site must be one of source.Sites, as the search result is used without a test for the end.
QString urlOf(const TCountSource &source, int site)
{
    return std::ranges::find(source.Sites, site, &TCountSource::TSite::Id)->Url;
}

class TCountHistoryForm : public TTableHistory
{
public:
    TCountHistoryForm(const TCountSource &source, const THistorySetup &setup, int site)
        : TTableHistory(source.Window, setup, source.Layout), m_source(source),
          m_site(chooser("cbSite", source.Sites, &TCountSource::TSite::Caption, site)),
          m_changesOnly(named("cbChange", new QCheckBox(tr("Show &changes only"))))
    {
        View().ChartCreate();
        // Set before the signal is connected, so that restoring the box doesn't store it again.
        m_changesOnly->setChecked(stored("ShowOnlyChangedChecked"));
        connect(m_changesOnly, &QCheckBox::toggled, this, [this](bool on) { store({{"ShowOnlyChangedChecked", on}}); });
        SetControls(row({captionOf(m_site, tr("&Web page:")), grow(m_site), m_changesOnly}));
    }

private:
    TFilled fill(ITreeTable &table) override
    {
        const int site = m_site->currentData().toInt();
        const TCountHistory history = m_source.Read({site});
        // A steady site keeps the day of its first count here, so the table isn't empty when only
        // changes are shown.
        const QSet<QDate> changed = daysOfChange(history, m_source, site, false);
        AddDrawnColumn(table, 0, tr("Date"), 120, zqTreeTable::DateDraw());
        TCountCells cells(table, m_source, 0);
        QList<THistoryLine> lines;
        for (const TCountSource::TEngine &engine : m_source.Engines) {
            const QList<TDayCount> days = history[{engine.Id, site}];
            lines.append({engine.Name, {}});
            for (int i = 0; i < days.size(); ++i) {
                // The chart gets the point before the day can be skipped, so it shows the full
                // history even if the table lists changes only. An unknown -1 lies below the
                // chart's least value of 0 and isn't drawn.
                lines.last().Points.append({days[i].Day, days[i].Count});
                if (m_changesOnly->isChecked() && !changed.contains(days[i].Day))
                    continue;
                addDay(table, days[i].Day);
                cells.put(engine, days, i);
            }
        }
        BuildChartByInt(lines);
        return historyFor(urlOf(m_source, site), cells.summary, m_changesOnly->isChecked());
    }

    const TCountSource &m_source;
    QComboBox *const m_site;
    QCheckBox *const m_changesOnly;
};

// Lists all sites in a tree of two levels, with the site outside and the day inside or the other
// way round. Sites whose counts never moved don't appear, because their days are left out by
// daysOfChange.
class TCountChangesForm : public TTableHistory
{
public:
    TCountChangesForm(const TCountSource &source, const THistorySetup &setup, const QString &status)
        : TTableHistory(source.Window, setup, source.Layout), m_source(source), m_status(status), m_byPage(stored("ByPageDown"))
    {
        const auto grouping = named("Grouping", viewSwitch({tr("By date"), tr("By page")}));
        grouping->setCurrent(m_byPage);
        connect(grouping, &ViewSwitch::changed, this, [this](int view) {
            m_byPage = view == 1;
            store({{"ByDateDown", !m_byPage}, {"ByPageDown", m_byPage}});
        });
        connect(&Tree(), &zqStSkinTree::TTree::OnNodeDblClick, this, [this] {
            if (const auto *row = Tree().GetNodeFocused()) {
                if (const QString url = Tree().Items().cell(*row, 0).link; IsWebAddress(url))
                    zqHtmlPreview::OpenLink(url);
            }
        });
        SetControls(row({grouping, stretch}));
    }

private:
    TFilled fill(ITreeTable &table) override
    {
        QList<int> sites;
        std::ranges::transform(m_source.Sites, std::back_inserter(sites), &TCountSource::TSite::Id);
        const TCountHistory history = m_source.Read(sites);
        // The flag serves as a level number: by page, the sites are drawn at level 0 and the dates
        // at level 1, and by date it is the reverse.
        AddDrawnColumn(table, 0, m_byPage ? tr("Page / Date") : tr("Date / Page"), 200, m_source.SiteDraw, Qt::AlignLeft, !m_byPage);
        table.SetDraw(m_byPage, 0, zqTreeTable::DateDraw());
        TCountCells cells(table, m_source, 1);
        for (const int site : std::as_const(sites)) {
            const QSet<QDate> changed = daysOfChange(history, m_source, site, true);
            for (const TCountSource::TEngine &engine : m_source.Engines) {
                const QList<TDayCount> days = history[{engine.Id, site}];
                for (int i = 0; i < days.size(); ++i) {
                    if (!changed.contains(days[i].Day))
                        continue;
                    const int day = JXSECmn::DayNumber(days[i].Day), inner = m_byPage ? day : site;
                    // Goes before the cells are set, as put() writes into the current row. A day
                    // chosen for one engine's change is listed for the others too, so their counts
                    // can be read side by side.
                    table.Row(m_byPage ? site : day, inner);
                    table.Cell(0).SetValue(inner);
                    cells.put(engine, days, i);
                }
            }
        }
        return {m_status, cells.summary};
    }

    const TCountSource &m_source;
    const QString m_status;
    bool m_byPage;
};

} // namespace

void ShowCountHistory(const TCountSource &source, const THistorySetup &setup, int site)
{
    TCountHistoryForm(source, setup, site).Run();
}

void ShowCountChanges(const TCountSource &source, const THistorySetup &setup, const QString &status)
{
    TCountChangesForm(source, setup, status).Run();
}

} // namespace JXSEBaseDlg
