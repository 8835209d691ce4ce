/*
 * Shows the results of link checks: one panel for a single agreement, with its criteria and the
 * links found, and one chart that counts agreements by result. Each is refreshed by a call of its
 * Show, which replaces what was there. Both keep the user's view settings as parameters: the open
 * page in one, the chart switches in the other. The chart can also be added to a report that is
 * built elsewhere.
 */
#include "Allyscout/TrackDetails.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allyscout/ColumnLayout.h"
#include "Allyscout/CriteriaWords.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqUTF/EncodingUtils.h"

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;
using XSvxPack::IXSvxChart;

namespace Allyscout {
namespace {

// Read in both directions by TAgreementsChart, when a switch is clicked and when the kept state is
// put back. A further switch to be remembered needs no more than an entry here.
constexpr std::pair<IXSvxChart::Switch, const char *> keptSwitches[] = {
    {IXSvxChart::B3D, "ChartShow3D"}, {IXSvxChart::BGrids, "ChartShowGrids"}, {IXSvxChart::BLabels, "ChartShowLabels"}};

// Yes is the bad answer for the facts shown this way, nofollow and broken, hence the red. Unknown
// gets its own word and no colour.
TCell yesOrNo(TFact fact, const QString &yes, const QString &no)
{
    return {.text = fact == Unknown ? tr("Unknown") : fact == Yes ? yes : no, .style = fact == Yes ? "red" : ""};
}

Ref<jxReport::IreportManager> reports()
{
    return core::manager<jxReport::IreportManager>("jxReport");
}

} // namespace

TAgreementDetails::TAgreementDetails() : m_criteria(named("lstCriteria", new TTree)), m_links(named("lstLinks", new TTree))
{
    m_criteria->setColumns({{.caption = tr("Criterion"), .width = 130}, {.caption = tr("Result"), .width = 140}, {.caption = tr("Finding"), .stretch = true}});
    m_links->setColumns({{.caption = tr("Seen by"), .width = 130}, {.caption = tr("Leads to"), .stretch = true}, {.caption = tr("Link text"), .width = 150},
        {.caption = tr("Type"), .width = 80}, {.caption = tr("Nofollow"), .width = 85}, {.caption = tr("Target"), .width = 90}});
    m_criteria->setAccessibleName(tr("Criteria"));
    m_links->setAccessibleName(tr("Links found"));
    KeepLayout(*m_links, "PartnersDetailsColumns");
    for (TTree *list : {m_criteria, m_links}) {
        list->setEmptyText(tr("Select an agreement to see its results."));
        list->setFrameShape(QFrame::NoFrame);
    }
    QTabWidget *views = named("tabDetails", secondTabs({{tr("Criteria"), m_criteria}, {tr("Links found"), m_links}}));
    // Restored before the signal is connected, so it is not written back. A missing parameter
    // reads as 0, the first page.
    views->setCurrentIndex(GetParameter("ThirdActivePage").toInt());
    connect(views, &QTabWidget::currentChanged, this, [](int page) { SetParameter("ThirdActivePage", QString::number(page)); });
    setLayout(column({grow(views)}));
    layout()->setContentsMargins(1, 1, 1, 1);
}

// Without an agreement both lists stay empty and show their hint to select one.
void TAgreementDetails::Show(const TjxPartnerAgreement *agreement)
{
    m_criteria->Clear();
    m_links->Clear();
    if (!agreement)
        return;
    // The outer loop runs over the ratings to sort the rows from worst to best. If criterion 0 is
    // satisfied and criterion 2 grossly violated, 2 comes first. A criterion has one rating, so it
    // is listed at most once.
    for (const TRating rating : {rGrossViolation, rViolation, rUnknown, rSatisfied, rNotApplicable}) {
        for (int number = 0; number < CriterionCount; ++number) {
            const auto criterion = TCriterion(number);
            // These three are left out when they are not applicable; with any other rating they
            // are listed like the rest.
            const bool canBeAgreed = criterion != cTinyText && criterion != cPageRank && criterion != cTrafficRank;
            if (agreement->Criteria[criterion] == rating && (canBeAgreed || rating != rNotApplicable))
                m_criteria->add({CriterionName(criterion), RatingCell(rating), Finding(*agreement, criterion)});
        }
    }
    showLinks(*agreement);
}

void TAgreementDetails::showLinks(const TjxPartnerAgreement &agreement)
{
    // Adds the links that one viewer saw on one page, or a single row that says why there are
    // none.
    const auto addPage = [&](const QString &viewer, TFact pageIs, bool mine, int agentId) {
        const size_t before = m_links->Root()->children().size();
        for (const TjxPartnerLink &link : agreement.Links) {
            if (link.MyLink == mine && link.AgentId == agentId) {
                m_links->add({viewer, TCell{.text = zqUTF::ReadableUrl(link.Url), .link = link.Url}, link.LinkText, LinkTypeToText(link.LinkType),
                    yesOrNo(link.Nofollow, tr("Yes"), tr("No")), yesOrNo(link.Broken, tr("Broken"), tr("Works"))});
            }
        }
        // Used when the number of rows has not grown. A page that was read without the link or was
        // not found is shown in red; one that was not read proves nothing and stays gray.
        const QString why = pageIs == Yes ? tr("No link was found") : pageIs == No ? tr("The page was not found") : tr("The page was not read");
        if (m_links->Root()->children().size() == before)
            m_links->add({viewer, TCell{.text = why, .style = pageIs == Unknown ? "gray_text" : "red"}});
    };
    const TAgreement &terms = agreement.Terms;
    for (const TjxPartnerCheckData &seen : agreement.CheckData) {
        // The agent with id 0 is listed whenever a partner link is agreed, the others if the terms
        // also ask for checks by agents.
        if (terms.HasPartnerLink() && (terms.CheckAgents || seen.Agent.Id == 0))
            addPage(seen.Agent.PrettyName, seen.PartnerPageIs, false, seen.Agent.Id);
    }
    // My page is not listed per agent: its state comes from the default check data and its links
    // are those with agent id 0.
    if (terms.HasMyLink())
        addPage(tr("On my page"), agreement.Default().MyPageIs, true, 0);
}

// The chart and the text for no results share the layout, and Show makes one of them visible at a
// time.
TAgreementsChart::TAgreementsChart()
    : QGroupBox(tr("Agreements by result")), m_chart(named("Chart", new XSvxPack::TXSvxVisualChart)),
      m_empty(text(tr("There are no results to chart yet."), "gray_text")), m_remark(named("lbRemark", text({}, "hint_text")))
{
    m_empty->setAlignment(Qt::AlignCenter);
    m_remark->setAlignment(Qt::AlignHCenter);
    setLayout(column({grow(m_chart), grow(m_empty), m_remark}, 0));
    layout()->setContentsMargins(4, 4, 4, 4);
    m_chart->SetAutoChanging(true);
    // Puts the user's switches back over the settings just applied. An empty parameter means that
    // nothing was stored yet, and the chart's own setting stands.
    m_chart->OnAfterApplying = [this] {
        for (const auto &[which, key] : keptSwitches) {
            if (const QString kept = GetParameter(key); !kept.isEmpty())
                m_chart->SetSwitch(which, kept != "0");
        }
    };
    connect(m_chart, &XSvxPack::TXSvxVisualChart::SwitchClicked, this, [this](int clicked) {
        for (const auto &[which, key] : keptSwitches) {
            if (which == clicked)
                SetParameter(key, m_chart->GetSwitch(which) ? "1" : "0");
        }
    });
}

void TAgreementsChart::Show(const TjxPartnerAgreements &agreements)
{
    const auto report = reports()->CreateReport("partners_01");
    // The result decides what is visible: without figures nothing is rendered, and the chart is
    // hidden so that an earlier one does not pass for current.
    const bool hasFigures = GetChartReport(*report->GetData(), agreements);
    if (hasFigures) {
        const auto renderer = report->Renderer<jxReportTree::IreportRendererChart>();
        renderer->SetChart(*m_chart);
        renderer->Render();
        m_chart->ApplySettings();
    }
    m_chart->setVisible(hasFigures);
    m_empty->setVisible(!hasFigures);
    // Hidden agreements are left out: of three unknown results with one hidden, the remark says 2.
    const auto unknown = std::ranges::count_if(agreements.Agreements, [](const auto &each) { return !each.Hidden && each.Worst() == rUnknown; });
    m_remark->setText(tr("Not counted, as their result is unknown: %1").arg(FormatCount(unknown)));
    m_remark->setVisible(hasFigures && unknown > 0);
}

// Hands over the chart that the widget holds, as last rendered by Show, and computes no figures of
// its own.
void TAgreementsChart::AddTo(jxReport::IjxReport &report) const
{
    const auto source = reports()->DataSource<jxReportTree::IreportDataSourceChart>();
    source->SetChart(m_chart->Chart(), {});
    source->Fill(report.GetData());
}

} // namespace Allyscout
