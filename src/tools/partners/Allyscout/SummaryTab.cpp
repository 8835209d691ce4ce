/*
 * Reports how the project stands with its sites, one row for each, narrowed by a status filter.
 * Reload queries the rows for the current filter and hands them to the list, whose cells then read
 * them from m_rows by index. Changing the filter stores it and reloads. Rows of the tree and
 * m_rows must therefore change together, inside the list's Refill.
 */
#include "Allycore/KernelMail.h"
#include "Allycore/KernelPartners.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allyscout/SiteList.h"
#include "Allyscout/TrackTab.h"
#include "zqStSkinCtrls/Blocks.h"

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace Allyscout {
namespace {

class TSummaryTab : public TPartnerTab
{
public:
    TSummaryTab()
    {
        setObjectName("SummaryTab");
        setProperty("helpContext", 17050);
        makeColumns();
        // The filter is restored before the signal is connected below, so this neither stores it
        // again nor reloads. A missing or unreadable value reads as 0, and clamp brings whatever
        // lies outside the range back to its nearest end.
        m_kind->setCurrent(std::clamp<int>(GetParameter("SummaryFilter").toInt(), skAll, skPostponed));
        setLayout(column({grow(group(tr("This report shows where you stand with each site that you have turned to"),
            {row({m_kind, stretch, m_dates}), grow(m_list), row({stretch, m_list->Buttons()})}))}));
        connect(m_kind, &ViewSwitch::changed, this, [this](int kind) {
            SetParameter("SummaryFilter", QString::number(kind));
            Reload();
        });
    }
    // m_rows is destroyed before the base class deletes the child list, so without this the list
    // could ask for cells of rows that are gone.
    ~TSummaryTab() override { m_list->Clear(); } // its cells are asked for until it is hidden

    void Reload() override
    {
        const int project = Project().Id;
        const auto kind = TSummaryKind(m_kind->current());
        // Queried before Refill empties the list: should the query throw, the old rows and their
        // data are still there together.
        std::vector<TSummaryRow> rows = GetSummaryReport(project, kind);
        m_list->Refill([&] {
            // The tree is empty at this point, so no row holds an index into the rows being
            // replaced. addRows then numbers the new ones by their place in m_rows.
            m_rows = std::move(rows);
            m_list->addRows(int(m_rows.size()));
        });
        m_list->setEmptyText(kind == skAll ? tr("Search for partners on the first tab, and move the sites that you like to a correspondence.")
                                           : tr("No site has this status. \"Move to\" gives it to one."));
        // An invalid time means that the event has not happened, and reads "never".
        const auto day = [](const QDateTime &time) { return time.isValid() ? QLocale().toString(time.date(), QLocale::ShortFormat) : tr("never"); };
        m_dates->setText(tr("Last search: <b>%1</b> &nbsp; &nbsp; Last letter: <b>%2</b> &nbsp; &nbsp; Last review: <b>%3</b>")
            .arg(day(GetScanningDate(project)), day(GetLastLetterSentDateForProject(project)), day(GetLastCheckAgreementDate(project))));
        SetStatusText(tr("Sites: %1").arg(FormatCount(m_rows.size())));
    }

    TReportSource ReportSource() override
    {
        return {m_list, "Partners Summary", "The letters and agreements of each site", m_kind->current() == skAll ? QString() : m_kind->button(m_kind->current())->text()};
    }

private:
    void makeColumns()
    {
        // Wraps a function from summary row to cell into a column. The whole cell is replaced, so
        // cellOf must set everything that the cell needs. Without letters, "Last letter" returns
        // an empty cell rather than an invalid date.
        const auto filled = [this](TColumn column, std::function<TCell(const TSummaryRow &)> cellOf) {
            column.translate = true;
            column.fill = [this, cellOf](const TNode &row, TCell &cell) { cell = cellOf(m_rows[row.data]); };
            return column;
        };
        std::vector<TColumn> columns{m_list->DomainColumn(),
            filled({.caption = tr("Status"), .width = 190}, [](const auto &site) { return TCell{.text = SiteStatusToText(site.Status), .translate = true}; }),
            filled({.caption = tr("Letters"), .width = 75, .align = Qt::AlignRight}, [](const auto &site) { return TCell{.value = site.Letters}; }),
            filled({.caption = tr("Last letter"), .width = 100}, [](const auto &site) { return site.Letters ? TCell{.value = site.LastLetter.date()} : TCell(); })};
        // Each column captures its own kind by value; a reference to the loop variable would
        // dangle once the loop ends.
        for (int kind = 0; kind < AgreementKindCount; ++kind) {
            columns.push_back(filled({.caption = AgreementKindToText(kind), .width = 100, .toolTip = tr("Has an active agreement of this type")},
                [kind](const auto &site) { return site.HasAgreement[kind] ? TCell{.text = tr("Yes"), .translate = true} : TCell(); }));
        }
        columns.push_back(m_list->NotesColumn());
        m_list->SetColumns("SummaryColumns", std::move(columns));
    }

    std::vector<TSummaryRow> m_rows;
    // The address points into m_rows and is good until the next Reload, so it must not be kept.
    TSiteList *const m_list = named("lstSummary", new TSiteList(*this, [this](const TNode &row) { return &m_rows[row.data]; }));
    ViewSwitch *const m_kind = named("swKind", viewSwitch({tr("All"), tr("In correspondence"), tr("Partners"), tr("Postponed")}));
    QLabel *const m_dates = named("lbDates", styled("gray_text", new QLabel));
};

} // namespace

TPartnerTab *NewSummaryTab()
{
    return new TSummaryTab;
}

} // namespace Allyscout
