/*
 * Runs the dialog that edits the analysis options of one view. EditAnalyzeOptions opens it, the
 * constructor builds the page that fits the view, and the editors write into Edited, a copy that
 * goes back to the data only if the dialog is accepted. The search engine profile takes another
 * way: configureRanking stores it in the data at once, and RulesChanged carries the news to the
 * caller. m_view keeps the state from the opening and decides which fields are offered, while
 * checkVisitsSource and showRanking ask for the present state each time.
 */
#include "Termhunter/frmAnalyzeOptions.h"
#include "JXSECmn/Engines.h"
#include "Posiprofile/Posiprofile.h"
#include "Termhunter/Cells.h"
#include "Termhunter/Dialogs.h"
#include "core/Events.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoNav/SettingsPages.h"
#include "zqdlgs/Dialogs.h"
#include <QGridLayout>

namespace Termhunter {

using namespace Termcore;
using namespace zqStSkinCtrls;

namespace {

struct TPage
{
    QString Title, Info;
    int HelpContext;
};

TPage pageOf(TView view)
{
    const QString source = tr("Set traffic statistics source for keywords"), report = tr("Specify how to retrieve and analyze keywords in the report");
    switch (view) {
    case vwSuggestions: return {tr("Get Suggestions options"), source, 1010};
    case vwSpy: return {tr("Spy on Competitors options"), source, 1011};
    case vwPomvia: return {tr("Suggestions from Pomvia options"), report, 1012};
    case vwAnalytics: return {tr("Suggestions from Google Analytics options"), report, 1019};
    case vwSummary: return {tr("Summary report options"), tr("Specify the parameters we should analyze your keywords for"), 1014};
    case vwDetails: return {tr("Advanced competitor analysis options"), tr("Specify the competitor analysis options"), 1016};
    // The last view leaves the switch, so that the function ends in a return whatever value it
    // gets.
    case vwPpc: break;
    }
    return {tr("PPC competition analysis options"), tr("Specify keyword parameters that should be analyzed"), 1018};
}

QWidget *indented(QLayout *layout)
{
    layout->setContentsMargins(24, 0, 0, 0);
    return panel(layout);
}

QComboBox *estimatorChoice(int &id, TEstimatorGroup group)
{
    const TEstimatorLists &lists = TEstimatorLists::Get();
    Choices<int> choices;
    // Currencies show their Param in brackets after the description; entries of other groups show
    // the description alone.
    for (const TEstimatorEntry &entry : lists.Entries(group))
        choices.append({group == egCurrencies ? entry.Description + " (" + entry.Param + ')' : entry.Description, entry.Id});
    // The stored id is replaced by that of the entry the lists give for it, before the choice is
    // made, so both agree from the start. This changes the caller's option even if the user never
    // touches the box.
    id = lists.Entry(group, id).Id;
    return choice(id, choices);
}

Choices<int> detailsEngines()
{
    Choices<int> engines{{tr("Google (Global search)"), seGoogle}};
    const auto known = JXSECmn::getSesPlug(toolRankings);
    for (const int id : known->GetIds()) {
        const auto engine = known->GetChild(id);
        // The country is what stands before the bracket. A name without that phrase comes back
        // whole, equals the country and is passed over below.
        const QString name = engine->GetValue(0).toString(), country = name.section("(World-wide search", 0, 0).trimmed();
        if (engine->GetValue(6).toString() == u"Google" && country != name)
            engines.append({name.size() > country.size() + 21 ? country + ", " + engine->GetValue(4).toString() : country, id});
    }
    // The global entry is sorted in with the rest and needn't stay first.
    std::sort(engines.begin(), engines.end());
    return engines;
}

class TfrmKWAnalyzeOptions : public zqdlgs::TdlgSimple3
{
public:
    TfrmKWAnalyzeOptions(QWidget *window, TDat &dat, TView view, const TPage &page);

    TOptions Edited;
    // Set when an edited profile calls for a new scan, and kept even if the dialog is cancelled,
    // because the profile is stored by then.
    bool RulesChanged = false;

private:
    QLayout *statisticsPage(TSourceOptions &source);
    QLayout *summaryPage();
    QWidget *detailsPage();
    QLayout *ppcPage();
    QWidget *visitsPanel();
    void checkVisitsSource();
    QWidget *rankingPanel();
    void configureRanking();
    void showRanking();

    TDat &m_dat;
    const TViewData m_view; // as it was at the opening
    // These pointers stay null on pages that lack the part, and the code tests them for that.
    QLabel *m_engine = nullptr, *m_depth = nullptr;
    QCheckBox *m_titles = nullptr;
    NoticeBar *m_sourceNote = nullptr;
    QPushButton *m_setUpSource = nullptr;
    TVisitsSource m_missedSource = vsNone; // that the note warns of
    core::Subscription m_services;
};

TfrmKWAnalyzeOptions::TfrmKWAnalyzeOptions(QWidget *window, TDat &dat, TView view, const TPage &page)
    : TdlgSimple3(page.Title, page.Info, page.HelpContext), Edited(dat.Options()), m_dat(dat), m_view(dat, view)
{
    // The flags are passed on because setParent without them would make the dialog a plain child
    // inside the window.
    setParent(window, windowFlags());
    setWindowTitle(tr("Keywords") + "::" + page.Title);
    if (view == vwSummary)
        setContent(summaryPage());
    else if (view == vwDetails)
        setContent(column({detailsPage()}));
    else if (view == vwPpc)
        setContent(ppcPage());
    else if (view == vwPomvia || view == vwAnalytics)
        setContent(statisticsPage(view == vwPomvia ? Edited.Pomvia : Edited.Analytics));
    else
        setContent(column({visitsPanel(), stretch}));
    // Done after the page is complete: showRanking also touches m_titles, which only the summary
    // has.
    if (m_engine)
        showRanking();
    if (m_sourceNote)
        checkVisitsSource();
    setMinimumWidth(view == vwDetails ? 700 : 520);
    resize(sizeHint().expandedTo({0, view == vwDetails ? 480 : 0}));
    // The key holds the view's name, so each view remembers its own place and size.
    zqUtils::storePlacement(this, "Termhunter\\UI\\Options\\" + ViewName(view));
}

QWidget *TfrmKWAnalyzeOptions::visitsPanel()
{
    // With no source chosen yet, the first service that is set up is taken, in this order; with
    // neither, no button is checked.
    if (Edited.VisitsSource == vsNone)
        Edited.VisitsSource = m_view.Services.Pomvia ? vsPomvia : m_view.Services.Analytics ? vsAnalytics : vsNone;
    const auto sources = radios(Edited.VisitsSource,
        {{tr("from Pomvia (traffic statistics tool from Sorvane)"), vsPomvia}, {tr("from Google Analytics"), vsAnalytics}});
    for (QRadioButton *source : sources)
        connect(source, &QRadioButton::toggled, this, &TfrmKWAnalyzeOptions::checkVisitsSource, Qt::QueuedConnection);
    // Lets the note follow a service that is set up while the dialog is open. The subscription is
    // a member, so it lasts as long as the dialog.
    m_services = core::Subscription("notify.services", [this](const auto &, int, const QVariant &) { checkVisitsSource(); });
    m_sourceNote = named("pnVisitsSource", notice(Notice::Warning, {}));
    m_setUpSource = named("btnSetUpSource", zqStSkinCtrls::button({}, [this] {
        // Goes by the source that was last found missing, which checkVisitsSource notes whenever
        // it shows this button.
        FollowHostLink(m_missedSource == vsPomvia ? QString("action://HostForm/acActivateService?site_id=%1&cmd=1001").arg(m_dat.ProjectId())
                                                  : "action://HostForm/acGAnalytics");
    }));
    QWidget *chosen = indented(column({named("rbVisitsFromPomviaCommon", sources[0]), named("rbVisitsFromAnalyticsCommon", sources[1]),
                                       m_sourceNote, row({m_setUpSource, stretch})}));
    QCheckBox *shown = named("cbShowVisitsCommon", editor(Edited.Visits, tr("Show visits from search engines for the last 30 days")));
    QVBoxLayout *all = fill(column({enables(shown, {chosen}), chosen}));
    return named("pnlVisitsCommon", panel(all));
}

void TfrmKWAnalyzeOptions::checkVisitsSource()
{
    // Asked anew, as m_view still has the services from the opening.
    const TServices services = TServices::Of(m_dat.ProjectId());
    const TVisitsSource source = Edited.VisitsSource;
    const bool isPomvia = source == vsPomvia, isMissing = source != vsNone && !(isPomvia ? services.Pomvia : services.Analytics);
    if (isMissing) {
        const QString warning = isPomvia ? tr("Pomvia is not activated for %1") : tr("Access to Google Analytics is not configured for %1");
        m_sourceNote->tell(Notice::Warning, warning.arg(plain(platform::readableUrl(m_dat.ProjectUrl()))));
        m_setUpSource->setText(isPomvia ? tr("Activate Pomvia") : tr("Set up Google Analytics"));
    } else if (source != vsNone && source == m_missedSource) {
        m_sourceNote->tell(Notice::Success, isPomvia ? tr("The Pomvia visitors activity data is now available in the Keyword tool.")
                                                     : tr("The Google Analytics was successfully integrated with Sorvane."));
    } else {
        m_sourceNote->hide();
    }
    m_setUpSource->setVisible(isMissing);
    // Comes last, since the branches above compare with the value from the previous check.
    m_missedSource = isMissing ? source : vsNone;
}

QWidget *TfrmKWAnalyzeOptions::rankingPanel()
{
    // Both labels are made empty; the constructor has showRanking fill them once the page is done.
    m_engine = named("lbRankingSE", text({}, "bold"));
    m_depth = named("lbRankingDepth", text({}, "hint_text"));
    const auto configure = [this] { RunOrTell(this, [this] { configureRanking(); }); };
    return named("pnlRanking", indented(row({grow(column({m_engine, m_depth}, 2)),
                                             named("btnConfigureRanking", zqStSkinCtrls::button(tr("Configure..."), configure))})));
}

void TfrmKWAnalyzeOptions::configureRanking()
{
    const TQuerySettings settings(m_dat, m_view.View);
    const auto result = Posiprofile::EditProfile(settings.Profile(), {
        .se = true, .scan = true, .SePluginId = toolRankings, .SeOneSelect = true, .ScanDomain = true, .ScanSubDomain = true,
        .SpecShow = true, .SpecImage = true, .Header = tr("Configure SEs and scan rules"),
        .Info = tr("Configure search engine options for your keywords"), .ProjectGlobalId = m_dat.ProjectId(), .Owner = this});
    if (!result.changed)
        return;
    // Goes straight into the data and not into Edited, so cancelling the dialog doesn't take it
    // back. showRanking reads the data and has to follow.
    settings.Store(m_dat);
    // Added up over several edits: a later one that needs no new scan doesn't clear an earlier one
    // that did.
    RulesChanged |= result.rescan;
    showRanking();
}

void TfrmKWAnalyzeOptions::showRanking()
{
    // Built afresh, because m_view doesn't see a profile stored since the opening.
    const TViewData now(m_dat, m_view.View);
    m_engine->setText(plain(EngineName(now.Engine)));
    m_depth->setText((now.Settings.ByPages() ? tr("Search depth: %1 results page(s)") : tr("Search depth: %1 results")).arg(now.Settings.Depth()));
    // Titles are offered for some engines only, so the box comes and goes with the engine. It is
    // merely hidden, and its option keeps its value.
    if (m_titles)
        m_titles->setVisible(now.Offers(meTitles));
}

QLayout *TfrmKWAnalyzeOptions::statisticsPage(TSourceOptions &source)
{
    Choices<int> counts;
    // The option holds the place in KeywordCounts and not the number itself: the first count gets
    // 0, the next 1. A change in the order of that list would change what stored options mean.
    for (const int count : KeywordCounts)
        counts.append({QString::number(count), int(counts.size())});
    QWidget *ranking = rankingPanel();
    return column({
        form({{tr("Maximum number of keywords:"), row({named("cbPomviaCount", choice(source.Count, counts)), stretch})},
              {tr("Show only keywords that bring more than:"), row({named("seMinFreq", editor(source.MinVisits, 0, 100)), tr("visits"), stretch})}}),
        enables(named("cbRankings", editor(source.Rankings, tr("Check keyword rankings on:"))), {ranking}), ranking, stretch});
}

// The engine counts pages too, so it can be chosen without the rankings.
QLayout *TfrmKWAnalyzeOptions::summaryPage()
{
    QList<LayoutItem> groups;
    // Without the online service the visits panel is missing too, so m_sourceNote stays null and
    // the constructor skips its check.
    if (m_view.Services.Online) {
        QComboBox *country = named("cbCountries_vaxo_summary", estimatorChoice(Edited.Country, egCountries));
        QCheckBox *searches = named("cbSearches", editor(Edited.Searches, tr("Show Google monthly searches for:")));
        QCheckBox *kei = named("cbShowKEI_vaxo_summary", editor(Edited.Kei, tr("Show Keyword Effectiveness Index (KEI)")));
        // KEI follows the searches both ways, on and off. While the searches are on, the user can
        // still clear KEI alone.
        connect(searches, &QCheckBox::toggled, kei, &QCheckBox::setChecked);
        groups << group(tr("Demand"), column({row({enables(searches, {country, kei}), grow(country)}), kei, visitsPanel()}));
    }
    m_titles = named("cbAnalyzeType", editor(Edited.Titles, tr("In page Title (Google, Bing and Yahoo! only)")));
    groups << group(tr("Rankings"), column({named("cbRankings", editor(Edited.Rankings, tr("Check keyword rankings on:"))), rankingPanel()}))
           << group(tr("Count the pages that have the keyword"), column({named("cbPages", editor(Edited.Pages, tr("Anywhere on a page"))), m_titles,
                                                                         named("cbExactMatch", editor(Edited.ExactMatch, tr("Use exact match")))}));
    return column(groups << stretch);
}

QWidget *TfrmKWAnalyzeOptions::detailsPage()
{
    constexpr int FewSlots = 3;
    NoticeBar *alert = named("pnAlert", notice(Notice::Warning,
        tr("You have selected more than 3 search positions, the competitor analysis may take some time to complete."))->closable());
    QToolButton *cross = alert->findChild<QToolButton *>();
    cross->setToolTip(tr("Hide changes panel"));
    // Shown from the fourth chosen position on.
    const auto showAlert = [=, this] { alert->setVisible(std::ranges::count(Edited.Slots, true) > FewSlots); };

    const QString names[SlotCount] = {tr("1st result"), tr("2nd result"), tr("3rd result"), tr("4th result"), tr("5th result"),
                                      tr("6th result"), tr("7th result"), tr("8th result"), tr("9th result"), tr("10th result")};
    const auto results = new QGridLayout;
    for (int slot = 0; slot < SlotCount; ++slot) {
        QCheckBox *box = editor(Edited.Slots[size_t(slot)], names[slot]);
        box->setObjectName(QString("cbResult%1").arg(slot + 1));
        // Five to a column: slot 7, the 8th result, lands in row 2 of the second column.
        results->addWidget(box, slot % 5, slot / 5);
        const auto alerts = connect(box, &QCheckBox::toggled, alert, showAlert);
        // Closing the note cuts the connection of each box, so further choices don't bring it back
        // in this dialog.
        connect(cross, &QToolButton::clicked, box, [alerts] { disconnect(alerts); });
    }
    // Set before the choice is made, so that the box opens with the engine the view uses now.
    Edited.DetailsEngine = m_view.Engine;
    const auto pages = named("AnalyzeOptionsTree", new zqVaxoNav::TSettingsPages);
    pages->findChild<QWidget *>("NavTree")->setFixedWidth(208);
    pages->add(tr("Search positions to analyze"), column({
        group(tr("Search positions on SE results page to analyze"),
              column({form({{tr("Search &engine:"), named("cbSE_vaxo_details", choice(Edited.DetailsEngine, detailsEngines()))}}), results})),
        alert, stretch}));
    // The first call sets the state for the stored positions. It waits until the note is on its
    // page, as a widget without a parent would open as a window of its own.
    showAlert();

    QList<LayoutItem> parameters;
    if (m_view.Offers(meSearches)) {
        QComboBox *country = named("cbCountries_vaxo_details", estimatorChoice(Edited.DetailsCountry, egCountries));
        parameters << enables(named("cbSearches", editor(Edited.DetailsSearches, tr("Show Google monthly searches from:"))), {country})
                   << indented(row({country, stretch}));
    }
    if (m_view.Offers(meLinks))
        parameters << named("cbLinks", editor(Edited.Links, tr("Show number of pages that name the competitor's address")));
    if (m_view.Offers(meTrafficRank))
        parameters << named("cbTrafficRank", editor(Edited.TrafficRank, tr("Show Alexa Traffic Rank for competitor's home page")));
    // If the view offers none of these measures, the second page is left out altogether.
    if (!parameters.isEmpty())
        pages->add(tr("Parameters"), column({group(tr("Parameters"), column(parameters)), stretch}));
    return pages;
}

QLayout *TfrmKWAnalyzeOptions::ppcPage()
{
    QGroupBox *market = named("pnlMarket", group(tr("Market"), form({
        {tr("&Match type:"), named("stKeywordMatchingComboBox",
            choice(Edited.Match, {{tr("Exact match"), maExact}, {tr("Phrase match"), maPhrase}, {tr("Broad match"), maBroad}}))},
        {tr("Co&untry:"), named("cbCountries_ppc", estimatorChoice(Edited.PpcCountry, egCountries))},
        {tr("&Language:"), named("cbLanguages_ppc", estimatorChoice(Edited.PpcLanguage, egLanguages))},
        {tr("Cu&rrency:"), named("stCurrenciesComboBox", estimatorChoice(Edited.Currency, egCurrencies))}})));
    const QList<QCheckBox *> boxes{
        named("cbGTEsv", editor(Edited.PpcSearches, tr("Monthly Search"))), named("cbGTEacpc", editor(Edited.Cpc, tr("Estimated average CPC"))),
        named("cbGTEclpd", editor(Edited.DailyClicks, tr("Estimated Daily clicks"))), named("cbGTEcopd", editor(Edited.DailyCost, tr("Estimated Daily cost"))),
        named("cbGTEc", editor(Edited.PpcCompetition, tr("Competition"))), named("cbGTEap", editor(Edited.AdPosition, tr("Estimated Ad position")))};
    // The market matters to all six values, so it is enabled as long as at least one is checked.
    const auto enableMarket = [=] { market->setEnabled(std::ranges::any_of(boxes, &QCheckBox::isChecked)); };
    const auto values = new QGridLayout;
    for (int index = 0; index < boxes.size(); ++index) {
        // Three to a column: index 4 goes to row 1 of the second column.
        values->addWidget(boxes[index], index % 3, index / 3);
        connect(boxes[index], &QCheckBox::toggled, market, enableMarket);
    }
    // No box has been toggled yet, so the stored options are applied here.
    enableMarket();
    return column({group(tr("Parameters"), values), market, stretch});
}

} // namespace

// The result doesn't tell whether the options were accepted. It is true if the ranking rules were
// changed so that a new scan is needed, which can happen with a cancelled dialog too.
bool EditAnalyzeOptions(QWidget *window, TDat &dat, TView view)
{
    TfrmKWAnalyzeOptions dialog(window, dat, view, pageOf(view));
    if (dialog.exec())
        dat.SetOptions(dialog.Edited);
    return dialog.RulesChanged;
}

} // namespace Termhunter
