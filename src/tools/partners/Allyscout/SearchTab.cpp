/*
 * Shows the sites that a search has found, or those in the trash, and runs the search that finds
 * them. Reload() fills the two selectors, and choicesChanged() stores what is chosen and calls
 * build(), which has a background builder read the list and passes it to showList(). DoStart()
 * runs the search and then a job that reads home pages, with build() called along the way so that
 * the list keeps up. The tree holds no site data itself: its rows are indexes into m_rows, so the
 * two have to change together.
 */
#include "Allyscout/SearchTab.h"
#include "Allycore/Database.h"
#include "Allycore/KernelPartners.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allycore/PartnerValidateURL.h"
#include "Allycore/ReportBuilder.h"
#include "Allycore/ScanDetailsJob.h"
#include "Allycore/SearchEngine.h"
#include "Allyscout/ProfileSelector.h"
#include "Allyscout/SiteList.h"
#include "JXSECmn/Pictures.h"
#include "platform/network/Urls.h"
#include "zqdlgs/Dialogs.h"

using namespace Allycore;
using namespace JXSEJobCmn;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace Allyscout {
namespace {

enum { hcSearch = 17001, hcAddSite = 17005 };

// Asks for one site by hand and stores it when accepted. The controls write into m_url and
// m_status, which accept() reads; SiteId stays 0 unless a site was added.
class TAddSiteForm : public zqdlgs::TdlgSimple3
{
public:
    explicit TAddSiteForm(int projectId) : TdlgSimple3(tr("Add site"), tr("Enter a site that you know of yourself."), hcAddSite), m_project(projectId)
    {
        Choices<int> statuses;
        for (const int status : {ssNotReviewed, ssPersonal, ssAutomatic, ssPostponed, ssPartner})
            statuses.append({SiteStatusToText(status), status});
        setWindowTitle(tr("Add site"));
        setContent(form({{tr("&Address:"), m_edit}, {tr("&Put it under:"), named("cbStatus", choice(m_status, statuses))}}));
        m_edit->setMinimumWidth(320);
        m_edit->setFocus();
    }

    void accept() override
    {
        if (const QString problem = UrlProblem(m_url); !problem.isEmpty())
            return tellWrong(m_edit, problem);
        const QString domain = NormalizeUrl(m_url, true);
        const int before = GetSiteStatus(m_project, domain);
        // Refuses a site whose status ranks above ssNotReviewed, except for the trash: one turned
        // down earlier may be entered again.
        if (before > ssNotReviewed && before != ssTrash)
            return tellWrong(m_edit, tr("The project has %1 already, under \"%2\".").arg(plain(domain), SiteStatusToText(before)));
        SiteId = AddSite(m_project, m_url, m_status, true, true);
        if (m_status == ssPartner) // as when it is moved there
            PartnerSetActive(m_project, domain, true);
        TdlgSimple3::accept();
    }

    int SiteId = 0;

private:
    const int m_project;
    QString m_url;
    int m_status = ssNotReviewed;
    // Has to be declared after m_url: members are initialized in that order, and the editor is
    // bound to m_url here.
    QLineEdit *const m_edit = named("edUrl", editor(m_url, "www.example.com"));
};

// How far each engine is with each phrase.
class TSearchProgress : public TTree
{
public:
    void Begin(const TSearchProgressMap &map)
    {
        Clear();
        m_rows.clear();
        setColumns({{.caption = tr("Phrase / Search engine"), .stretch = true}, {.caption = tr("State"), .width = 110}});
        Header().setSorted(false);
        const TUpdate update(*this);
        for (const auto &[phrase, engines] : map.asKeyValueRange()) {
            TNode *group = add({phrase});
            for (const auto &[engine, state] : engines.asKeyValueRange())
                m_rows[{phrase, engine}] = group->add({engine, cellOf(state)});
            group->setOpen(true);
        }
    }

    void SetState(const QString &phrase, const QString &engine, TSETaskState state)
    {
        if (TNode *row = m_rows.value({phrase, engine}))
            row->setValue(1, cellOf(state));
    }

private:
    static TCell cellOf(TSETaskState state)
    {
        using namespace JXSECmn;
        switch (state) {
        case tsScanning: return {.text = tr("Searching"), .pictures = {StatePicture(dibScan)}};
        case tsPaused: return {.text = tr("Paused"), .pictures = {StatePicture(dibPause)}};
        case tsDone: return {.text = tr("Done"), .pictures = {StatePicture(dibOk)}};
        case tsFailed: return {.text = tr("Failed"), .pictures = {StatePicture(dibError)}, .style = "red"};
        case tsWaiting: break;
        }
        return {.text = tr("Waiting"), .style = "gray_text"};
    }

    QMap<std::pair<QString, QString>, TNode *> m_rows;
};

class TSearchTab : public TPartnerTab
{
public:
    TSearchTab();
    ~TSearchTab() override { m_list->Clear(); } // its rows go before it

    void Reload() override;
    QString StartCaption() const override { return m_canSearch ? tr("Start") : tr("Configure"); }
    const char *StartPicture() const override { return m_canSearch ? "start" : "configure"; }
    TReportSource ReportSource() override;

private:
    void DoStart() override;
    void makeColumns();
    void choicesChanged();
    void build();
    void dropGone();
    void showList(TCandidates candidates);
    QString emptyText() const;
    void addSite();
    void readHomePages();
    void change(const QString &domain, const std::function<void(TCandidate &)> &how);
    bool showsTrash() const { return m_views->current() == 1; }
    int shownStatus() const { return showsTrash() ? ssTrash : ssNotReviewed; }

    TProfileSelector *const m_profiles = new TProfileSelector;
    TFilterSelector *const m_filters = new TFilterSelector;
    ViewSwitch *const m_views = named("swStatus", viewSwitch({tr("Not reviewed"), tr("Trash")}));
    TSiteList *const m_list = named("lstSites", new TSiteList(*this, [this](const TNode &row) { return &m_rows[row.data]; }));
    TSearchProgress *const m_progress = named("lstProgress", new TSearchProgress);
    // A tree row's data is its index here. Add, remove or reorder sites inside m_list->Refill(),
    // or the rows point at the wrong site or past the end; a change to a field needs just
    // repaintCells().
    std::vector<TCandidate> m_rows;
    // Set while a list is being built. It isn't given to Run(), so it doesn't make the tab busy
    // and can work beside a search.
    std::shared_ptr<TReportBuilder> m_builder;
    // m_wantedSite is the id of the site just added, to be focused in the next list; 0 for none.
    int m_shownProject = 0, m_wantedSite = 0;
    bool m_canSearch = false;
};

TSearchTab::TSearchTab()
{
    setProperty("helpContext", hcSearch);
    const auto labelled = [](const QString &caption, QWidget *control) {
        auto label = new QLabel(caption);
        label->setBuddy(control);
        return row({label, control});
    };
    QSplitter *lists = split(Qt::Horizontal, {grow(m_list), m_progress});
    setLayout(column({grow(group(tr("This report shows the sites that may be worth a link"), {
        row({labelled(tr("&Profile:"), m_profiles), labelled(tr("Fil&ter:"), m_filters), stretch, m_views}), grow(lists),
        row({named("btnAddSite", button(tr("&Add site..."), [this] { addSite(); }, "main/add")), stretch, m_list->Buttons()})}))}));
    lists->setSizes({1000, 380});
    m_list->setFrameShape(QFrame::NoFrame);
    m_progress->setFrameShape(QFrame::NoFrame);
    m_progress->hide();
    setFocusProxy(m_list);
    makeColumns();

    m_profiles->OnChange = m_filters->OnChange = [this] { choicesChanged(); };
    connect(m_views, &ViewSwitch::changed, this, &TSearchTab::build);
    // The links come from emptyText(). Any other than "add" and "errors" means start, which opens
    // the profile editor if no search can be made.
    connect(m_list, &TTree::OnEmptyLink, this, [this](const QString &link) { link == "add" ? addSite() : link == "errors" ? ShowErrors() : Start(); });
    // readHomePages() takes the active profile's name once the search has ended, so the choice is
    // locked while a worker runs; otherwise it could ask about another profile than was searched.
    connect(this, &TPartnerTab::OnChanged, this, [this] { m_profiles->setEnabled(!IsBusy()); });
}

void TSearchTab::makeColumns()
{
    // Without a value the cell gets none, which differs from 0. Sorting starts with the largest
    // number, except for the traffic rank, where a low number is the better one.
    const auto number = [this](const QString &caption, const QString &hint, std::optional<int> TCandidate::*field) {
        return TColumn{.caption = caption, .width = 105, .align = Qt::AlignRight, .toolTip = hint, .fill = [this, field](const TNode &row, TCell &cell) {
            if (const auto &value = m_rows[row.data].*field)
                cell.value = *value;
        }, .descendingFirst = field != &TCandidate::TrafficRank, .translate = true};
    };
    const auto words = [this](const QString &caption, QString TCandidate::*field, bool visible = true) {
        return TColumn{.caption = caption, .stretch = true, .visible = visible,
            .fill = [this, field](const TNode &row, TCell &cell) { cell.text = m_rows[row.data].*field; }, .translate = true};
    };
    std::vector<TColumn> columns{m_list->DomainColumn(),
        number(tr("Keyword score"), tr("100 for each first place with one of your keywords, 99 for each second, and so on"), &TCandidate::Score),
        number(tr("Competitors"), tr("How many of your competitors the site's pages name. Unless the filter leaves it out, your own site is one of them"), &TCandidate::Competitors),
        words(tr("Title"), &TCandidate::Title), words(tr("Description"), &TCandidate::Description), words(tr("Keywords"), &TCandidate::Keywords, false),
        m_list->NotesColumn()};
    // Domain, score and competitors hold indexes 0 to 2, so the rank becomes column 3 and the
    // title moves to 4.
    if (Allyfetch::TGetRank::CanAsk())
        columns.insert(columns.begin() + 3, number(tr("Traffic rank"), {}, &TCandidate::TrafficRank));
    m_list->SetColumns("SearchPartnersColumns", std::move(columns));
    m_list->setIndentation(0);
}

void TSearchTab::Reload()
{
    const int project = Project().Id;
    if (std::exchange(m_shownProject, project) != project) {
        m_list->Refill([this] { m_rows.clear(); });
        m_progress->hide();
    }
    m_profiles->SetProject(project, GetActiveProfile(project));
    m_filters->SetProject(project, GetActiveFilter(project));
    choicesChanged();
}

void TSearchTab::choicesChanged()
{
    const int project = Project().Id;
    // The selector falls back to the first entry when the stored name is unknown, so a difference
    // can also come from Reload(). Storing it keeps the database in step with what is shown.
    if (GetActiveProfile(project) != m_profiles->ActiveName())
        SetActiveProfile(project, m_profiles->ActiveName());
    if (GetActiveFilter(project) != m_filters->ActiveName())
        SetActiveFilter(project, m_filters->ActiveName());
    m_canSearch = IsProfileValid(project, m_profiles->ActiveName());
    build();
}

void TSearchTab::build()
{
    m_builder = NewWorker<TReportBuilder>(shownStatus(), Project().Id, m_filters->ActiveName(), m_profiles->ActiveName());
    connect(m_builder.get(), &TPartnerWorker::OnFinish, this, [this] {
        // Taking the builder out of the member marks it as done, which lets OnDetails start
        // another, and keeps it alive to the end of this handler.
        const auto built = std::exchange(m_builder, {});
        showList(std::move(built->Result));
        if (built->HasErrors())
            m_list->setEmptyText(tr("The list could not be read: %1").arg(plain(built->Messages().join(' '))));
    });
    m_builder->Start();
    dropGone();
    SetStatusText(tr("Building report..."));
}

// The next command may come before the new list does.
void TSearchTab::dropGone()
{
    // The notes are read for the status on show, so their keys are the sites that still belong
    // here. With rows for sites 4, 7 and 9 and notes for 4 and 9, site 7 is dropped; after a
    // switch to the trash, the rows of sites not in it go the same way.
    const QHash<int, QString> notes = GetSiteNotes(Project().Id, shownStatus());
    const auto isGone = [&](const TCandidate &site) { return !notes.contains(site.SiteId); };
    for (TCandidate &site : m_rows)
        site.Notes = notes.value(site.SiteId, site.Notes);
    if (std::ranges::none_of(m_rows, isGone))
        return m_list->repaintCells();
    m_list->Refill([&] {
        std::erase_if(m_rows, isGone);
        m_list->addRows(int(m_rows.size()));
    });
    m_list->setEmptyText(tr("Building report..."));
}

void TSearchTab::showList(TCandidates candidates)
{
    // More competitors first, then the higher score, then the domain in ascending order. An empty
    // optional is less than any number, so competitors and score of (2, 90) come before (2, none),
    // and that before (1, 100).
    std::ranges::sort(candidates.Rows, [](const TCandidate &a, const TCandidate &b) {
        return std::tie(b.Competitors, b.Score, a.Domain) < std::tie(a.Competitors, a.Score, b.Domain);
    });
    m_list->Refill([&] {
        m_rows = std::move(candidates.Rows);
        m_list->addRows(int(m_rows.size()));
    });
    // If the filter hides the site, or it was added under another status, no row matches, and the
    // wish is dropped below all the same.
    for (TNode *row : m_list->Root()->shown()) {
        if (m_rows[row->data].SiteId == m_wantedSite)
            m_list->SetNodeFocused(row);
    }
    m_wantedSite = 0;
    if (m_rows.empty()) // to tell why takes a look at all sites found
        m_list->setEmptyText(emptyText());
    const int shown = int(m_rows.size());
    SetStatusText(shown < candidates.Found ? tr("Sites: the best %1 of %2").arg(FormatCount(shown), FormatCount(candidates.Found))
                                           : tr("Sites: %1").arg(FormatCount(shown)),
                  tr("Last search:"), GetScanningDate(Project().Id));
}

// The first reason that holds wins, so the order matters: "Searching..." has to come before the
// checks of a result that isn't complete yet. The href names are those that the OnEmptyLink
// handler knows.
QString TSearchTab::emptyText() const
{
    if (showsTrash())
        return tr("No site is in the trash, or the filter hides them. Sites that you move here aren't listed again by a later search.");
    if (!m_canSearch)
        return tr("<a href='start'>Set up a search profile</a> to find sites worth a link, or <a href='add'>add a site</a> that you know.");
    if (IsBusy())
        return tr("Searching...");
    if (IsResultForProfile(Project().Id, m_profiles->ActiveName()))
        return tr("The filter or the profile's excluded domains hide all sites found. Choose another filter to see them.");
    if (HasErrors())
        return tr("The search found no site to review, and ended with <a href='errors'>errors</a>.");
    return tr("No site is waiting to be reviewed. <a href='start'>Start the search</a>, or <a href='add'>add a site</a> that you know.");
}

TReportSource TSearchTab::ReportSource()
{
    if (showsTrash())
        return {m_list, "Sites in the trash", "This report shows the sites that were turned down as link partners.", m_filters->ActiveName()};
    return {m_list, "Search for partners", "This report shows the sites found as potential link partners.", m_filters->ActiveName()};
}

void TSearchTab::addSite()
{
    TAddSiteForm form(Project().Id);
    // Passing the flags on keeps it a dialog: setParent() without them would make it a plain child
    // widget.
    form.setParent(window(), form.windowFlags());
    if (form.exec()) {
        m_wantedSite = form.SiteId;
        build();
    }
}

void TSearchTab::DoStart()
{
    // Loaded anew, since the profile may have been deleted after m_canSearch was set. Without a
    // usable one the button leads to the profile editor instead of a search.
    const auto profile = LoadProfile(Project().Id, m_profiles->ActiveName());
    if (!m_canSearch || !profile)
        return m_profiles->EditActive();
    m_views->setCurrent(0);
    m_progress->Begin(PrepareSearchProgressMap(*profile));
    m_progress->show();
    const auto search = NewWorker<TSearchEngine>(Project().Id, profile->Name, true);
    connect(search.get(), &TSearchEngine::OnDetails, this, [this](const QString &phrase, const QString &engine, TSETaskState state) {
        m_progress->SetState(phrase, engine, state);
        // Shows finds as they come. While a builder is at work no other is started; the build()
        // after the search picks up what it missed.
        if (state == tsDone && !m_builder)
            build();
    });
    Run(search, [this](TFinishCode code) {
        m_progress->hide();
        // Run() is called from within the finish handler here, so the search's errors are kept
        // beside those of the page job. The build() that follows shows the search result without
        // waiting for the pages.
        if (code != fcStopped)
            readHomePages();
        build();
    });
    m_list->setEmptyText(emptyText());
}

void TSearchTab::readHomePages()
{
    const auto profile = LoadProfile(Project().Id, m_profiles->ActiveName());
    const QStringList domains = GetDomainsWithoutMeta(Project().Id, m_profiles->ActiveName());
    if ((!profile || domains.isEmpty()) && HasErrors())
        return; // they say more
    if (!profile || domains.isEmpty())
        return LogInfo(tr("Partners has no sites to scan meta tags for the %1 project.").arg(platform::readableUrl(Project().Url)), Project().GlobalId);
    const auto job = NewWorker<TScanDetailsJob>(domains, profile->GetTR);
    connect(job.get(), &TScanDetailsJob::OnMetaInfo, this, [this](const QString &domain, const jxHtmlAnalyzer::TPageHead &head) {
        change(domain, [&](TCandidate &site) { std::tie(site.Title, site.Keywords, site.Description) = std::tie(head.Title, head.Keywords, head.Description); });
    });
    connect(job.get(), &TScanDetailsJob::OnRankInfo, this, [this](const QString &domain, int rank) { change(domain, [&](TCandidate &site) { site.TrafficRank = rank; }); });
    // The rows are patched one by one while the job runs; the list is read anew at its end, so
    // that filter and order apply to the new data.
    Run(job, [this](TFinishCode) { build(); });
}

// A domain without a row, say because the filter hides it, is passed over. The callback may change
// fields but not the number or order of rows, which the tree refers to by index.
void TSearchTab::change(const QString &domain, const std::function<void(TCandidate &)> &how)
{
    if (const auto site = std::ranges::find(m_rows, domain, &TCandidate::Domain); site != m_rows.end()) {
        how(*site);
        m_list->repaintCells();
    }
}

} // namespace

TPartnerTab *NewSearchTab()
{
    return new TSearchTab;
}

} // namespace Allyscout
