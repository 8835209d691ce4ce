/*
 * Builds the tabs on which a profile's scan depth, kinds of results, score and visits are set. The
 * controls are bound to fields of the profile passed in by reference, so a change lands there at
 * once and nothing is collected when the dialog closes. Slots connected later read the profile and
 * need the binding to have run first, which Qt grants by calling slots in the order of connection.
 * The visits also depend on the host: their notices listen to its channels and change when a
 * source has been set up.
 */
#include "Posiprofile/SettingsPages.h"
#include "JXSEJobCmn/KBWork.h"
#include "JXSEPhrases/uPhraseEdit.h"
#include "Posicore/scan/uVisitorAct.h"
#include "Posiprofile/uScoreEdit.h"
#include "Posiprofile/uSettingSpecResult.h"
#include "core/Coreinst.h"
#include "core/Events.h"
#include "framework/contracts/Host.h"
#include "jxReportOnline/Keywords.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"

using namespace zqStSkinCtrls;
using Posicore::TNamedProfile;

namespace Posiprofile {
namespace {

// Returns the same pointer in its own type, so it can wrap a control in the middle of a layout
// expression. The dialog takes over this property from the page of the current tab.
template<class Widget>
Widget *helped(int context, Widget *widget)
{
    widget->setProperty("helpContext", context);
    return widget;
}

// `changed` is copied into the slots, so a caller may pass a temporary function. When it is
// called, the profile already holds the new depth.
QGroupBox *depthGroup(TNamedProfile &profile, bool withFirstOnly, const std::function<void()> &changed)
{
    const auto by = radios(profile.ByPages, {{tr("Search engine results &pages to scan:"), true}, {tr("Search engine &results to scan:"), false}});
    auto pages = helped(4119, named("spnScanPages", editor(profile.Pages, 1, 100)));
    auto results = helped(4120, named("spnScanResults", editor(profile.Results, 10, 1000)));
    results->setSingleStep(10);
    pages->setAccessibleName(by[0]->text().remove(u'&'));
    results->setAccessibleName(by[1]->text().remove(u'&'));
    auto warning = named("lblScanMany", notice(Notice::Warning, tr("Warning! This scan depth may let some search engines detect automatic queries.")));
    auto depth = new QGridLayout;
    depth->addWidget(enables(helped(4119, named("rbScanPages", by[0])), {pages}), 0, 0);
    depth->addWidget(pages, 0, 1);
    depth->addWidget(enables(helped(4120, named("rbScanResults", by[1])), {results}), 1, 0);
    depth->addWidget(results, 1, 1);
    depth->setColumnStretch(2, 1);
    QList<LayoutItem> items{depth};
    if (withFirstOnly)
        items += named("cbScanFirst", editor(profile.FirstOnly, tr("&Stop scanning when the first result is found")));
    QGroupBox *const sheet = group(tr("Search depth"), column(items << warning));

    // Only the measure in use counts: 10 pages give no warning and 11 do, 300 results give none
    // and 301 do, whatever the other box holds.
    const auto warn = [&profile, warning] { warning->setVisible(profile.ByPages ? profile.Pages > 10 : profile.Results > 300); };
    const auto update = [warn, changed] {
        warn();
        changed();
    };
    for (const QRadioButton *button : by)
        QObject::connect(button, &QRadioButton::toggled, sheet, update);
    for (const QSpinBox *box : {pages, results})
        QObject::connect(box, &QSpinBox::valueChanged, sheet, update);
    // Called only after the group has been built around the label: setVisible(true) on a widget
    // without a parent would open it as a window of its own.
    warn();
    return sheet;
}

QLayout *kindsOfResults(TNamedProfile &profile, bool withIcons)
{
    // A kind that no engine's rules know would read as "not found", and its places as free.
    const JXSECmn::TKindMask known = JXSEJobCmn::TJXSEKBWork().GetResultKinds(Posicore::toolRankings);
    // A bit above the two lowest means that there are extended kinds: 0b11 gives the captions
    // without them, 0b111 those that name them.
    const bool hasExtended = known > 0b11;
    auto kinds = helped(4121, named("cbSpecResult", choice(profile.SpecialResults, {
        {tr("Organic search results only"), Posicore::srOrdinaryOnly},
        {hasExtended ? tr("Organic, sponsored and extended results") : tr("Organic and sponsored results"), Posicore::srWithOrdinary},
        {hasExtended ? tr("Sponsored and extended results only") : tr("Sponsored results only"), Posicore::srWithoutOrdinary},
    })));
    auto configure = named("btnSpecResult", button(tr("Con&figure..."), [=, &profile] { EditSpecResults(profile, known, withIcons); }));
    // Index 0 is organic results only, which leaves nothing to configure. The signal below comes
    // only with a change, so the first state is set here.
    configure->setEnabled(kinds->currentIndex() > 0);
    QObject::connect(kinds, &QComboBox::currentIndexChanged, configure, [configure](int index) { configure->setEnabled(index > 0); });
    kinds->setAccessibleName(tr("Types of SE results to be shown in report:"));
    return field(kinds->accessibleName(), row({kinds, configure, stretch}));
}

// A source of visits, and while it is chosen but not set up the notice that says so.
struct TVisitSource
{
    QString missing, offer, done;
    core::Service service;
    std::function<bool()> isReady;
};

// The bar is wanted while three things hold: visits are on, this source is chosen, and it isn't
// ready. A source that becomes ready turns the bar into a message of success; the next toggle of
// either control then hides it.
NoticeBar *sourceNotice(const TVisitSource &source, int project, QCheckBox *visits, QRadioButton *chosen)
{
    auto bar = notice(Notice::Warning, source.missing);
    bar->offer(source.offer, [=] { core::Host()->setUp(source.service, project); });
    // The host sets the source up in its own time.
    const auto tellDone = [source, bar] {
        // The arguments of the event aren't looked at, so the source itself is asked each time.
        if (!source.isReady())
            return;
        bar->tell(Notice::Success, source.done);
        bar->findChild<QPushButton *>()->hide();
    };
    for (const char *channel : {"notify.services", "projects::changed"}) {
        // The slot below shares the subscription, which keeps it alive after this loop, and ends
        // it when the bar goes. The call is queued on the bar, so Qt drops it if the bar is
        // destroyed before its turn.
        const auto changes = std::make_shared<core::Subscription>(channel, [bar, tellDone](const auto &, int, const QVariant &) {
            QMetaObject::invokeMethod(bar, tellDone, Qt::QueuedConnection);
        });
        QObject::connect(bar, &QObject::destroyed, [changes] { changes->end(); });
    }
    // Captured by value, `source` included, since the caller's descriptions are locals that are
    // gone by the time a box is toggled.
    const auto update = [=] { bar->setHidden(!visits->isChecked() || !chosen->isChecked() || source.isReady()); };
    QObject::connect(visits, &QCheckBox::toggled, bar, update);
    QObject::connect(chosen, &QRadioButton::toggled, bar, update);
    // The same test as in `update`, but it can only hide: the bar has no parent yet, and
    // setHidden(false) would show it as a separate window.
    if (!visits->isChecked() || !chosen->isChecked() || source.isReady())
        bar->hide();
    return bar;
}

} // namespace

QWidget *ScanPage(TNamedProfile &profile, const TProfEditOptions &options, const std::function<void()> &depthChanged)
{
    QList<LayoutItem> items{depthGroup(profile, options.ScanFirst, depthChanged)};
    if (options.ScanAdverShow) {
        auto icon = named("cbScanAdverImg", editor(profile.SnippetDrawing, tr("&Highlight sponsored results with a special icon in a report")));
        auto include = helped(4121, named("cbScanAdverShow", editor(profile.SnippetOption, tr("&Include sponsored results"))));
        items += column({enables(include, {icon}), row({space(16), icon})});
    }
    if (options.SpecShow)
        items += kindsOfResults(profile, options.SpecImage);
    if (options.ScanSubDomain) {
        items += helped(4122, named("cbScanSubDomain",
            editor(profile.Subdomains, tr("Include s&ubdomains (pages on my.site.com will be reported as found on site.com)"))));
    }
    if (options.ScanDomain) {
        auto mirrors = helped(4018, named("edScanDomain", editor(profile.Mirrors)));
        mirrors->setMinimumHeight(56);
        // With the Ignored policy the size hint doesn't count: the box takes the height that is
        // left over, down to the minimum of 56.
        mirrors->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
        items += grow(column({grow(field(tr("Your site &mirrors (domains and URLs, each on a new line):"), grow(mirrors))),
                              row({JXSEPhrases::HelpLink(tr("More examples"), 4018), stretch})}, 0));
    } else {
        // Without the mirrors box nothing else takes up the spare height, and the groups would be
        // spread over the page.
        items += stretch;
    }
    return helped(options.ScanHelpContext, named("ScanPage", panel(column(items, 12))));
}

QWidget *ScorePage(TNamedProfile &profile)
{
    return helped(4010, named("ScorePage", panel(column({
        row({named("btnScoreFormula", button(tr("&Formula"), [&profile] { EditScoreFormula(profile); })),
             grow(text(tr("Change the formula to calculate ranking score based on several factors")))}),
        named("cboxScoreInterval", editor(profile.CumulativeRanges, tr("Use &inclusive intervals"))),
        stretch,
    }, 12))));
}

QWidget *StatPage(TNamedProfile &profile, const TProfEditOptions &options)
{
    const auto site = core::SiteManager() ? core::SiteManager()->ById(options.ProjectGlobalId) : nullptr;
    const QString address = site ? plain(platform::readableUrl(site->GetUrl())) : QString();
    // One source at most: if a profile has both, the statistics stay and analytics is switched
    // off.
    profile.AnalyticsVisits &= !profile.StatisticsVisits;
    // Visits without a source stay on only when VisitorInfoIgnore() returns false.
    profile.ShowVisits &= profile.StatisticsVisits || profile.AnalyticsVisits || !Posicore::VisitorInfoIgnore();
    const auto sources = radioButtons({tr("from Pomvia (Sorvane traffic statistics tool)"), tr("from Google Analytics")},
        profile.StatisticsVisits ? 0 : profile.AnalyticsVisits ? 1 : -1, [&profile](int index) {
            profile.StatisticsVisits = index == 0;
            profile.AnalyticsVisits = index == 1;
        });
    auto visits = named("chStat1", editor(profile.ShowVisits, tr("Show &Visits brought by search engines for the last 30 days")));
    enables(visits, {named("chStat2", sources[0]), named("chStat3", sources[1])});
    // Connected after `enables`, so the buttons are enabled by now: click() does nothing on a
    // disabled one. Visits that are switched on thus have a source, the statistics unless
    // analytics was chosen before.
    QObject::connect(visits, &QCheckBox::toggled, visits, [sources](bool on) {
        if (on && !sources[1]->isChecked())
            sources[0]->click();
    });
    const TVisitSource statistics{
        tr("The Sorvane traffic analysis tool (Pomvia) is not activated for %1. Enable Pomvia for this project to see the visits brought by "
           "search engines in the report.").arg(address),
        tr("Activate Pomvia"), tr("The Pomvia visitors activity data is now available in the Keyword tool."), core::Service::Pomvia,
        [project = options.ProjectGlobalId] { return jxReportOnline::Pomvia_Active(project); }};
    const TVisitSource analytics{
        tr("The data is not available because access to Google Analytics is not configured for %1.").arg(address),
        tr("Set up Google Analytics"), tr("The Google Analytics was successfully integrated with Sorvane."), core::Service::Analytics,
        jxReportOnline::GoogleAnal_Active};
    return helped(4017, named("StatPage", panel(column({
        named("chStat0", editor(profile.MonthlySearches, tr("Show &global monthly searches for Google"))),
        column({visits, row({space(16), column({sources})})}),
        named("lbStat0", sourceNotice(statistics, options.ProjectGlobalId, visits, sources[0])),
        named("lbStat1", sourceNotice(analytics, options.ProjectGlobalId, visits, sources[1])),
        stretch,
    }, 12))));
}

} // namespace Posiprofile
