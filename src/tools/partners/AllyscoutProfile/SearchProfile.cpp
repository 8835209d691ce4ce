/*
 * Lets the user edit search profiles and the filters for the list of sites. Both forms work on a
 * copy of what they are given, tie most fields to it through editor() and choice(), and store it
 * in accept() once the checks have passed. In the profile form the chosen modes decide which lists
 * can be opened, what the summary counts and what isComplete() asks for. The engines and phrases
 * live in frames of their own and are collected on acceptance. ProfileEditorShell() loads a
 * profile by name and cleans up after a cancelled edit; EditFilter() gives the stored filter back
 * to its caller.
 */
#include "AllyscoutProfile/SearchProfile.h"
#include "Allycore/Database.h"
#include "Allycore/DomainMasks.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allycore/PartnerValidateURL.h"
#include "Allyfetch/Lookups.h"
#include "JXSECmn/Engines.h"
#include "JXSECmn/Tools.h"
#include "JXSEPhrases/uPhraseFrame.h"
#include "Pickframe/Pickframe.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqdlgs/TypedText.h"
#include <QMessageBox>

using namespace Allycore;
using namespace JXSEPhrases;
using namespace zqStSkinCtrls;

namespace AllyscoutProfile {
namespace {

enum { hcProfile = 17002, hcFilter = 17003 };

// Parses the masks for the sake of the exception that a bad one raises. Gives its message, or an
// empty string if all can be read; both forms use it.
QString masksProblem(const QPlainTextEdit &edit)
{
    try {
        const TDomainMasks masks(edit.toPlainText());
        return {};
    } catch (const Exception &error) {
        return plain(error.text());
    }
}

// An empty result stands for an entry that ValidateURL() turns down with a negative value.
QString normalizeCompetitor(const QString &entered)
{
    return ValidateURL(entered) < 0 ? QString() : CompetitorSite(entered);
}

class TSearchProfileForm : public zqdlgs::TdlgSimple3
{
public:
    TSearchProfileForm(const TSearchProfile &profile, QWidget *owner);
    void accept() override;
    void reject() override;

private:
    // Tab indexes, in the order in which the constructor adds the tabs.
    enum { ModeTab, EnginesTab, KeywordsTab, CompetitorsTab, RulesTab };
    QLayout *modePage();
    QLayout *enginesPage();
    QLayout *rulesPage();
    TPhraseFrame *newList(TPhraseFrameConfig config, JXSECmn::TPhraseType type, const TPhrases &phrases);
    int checkedEngines(int toolId) const;
    void updateControls();
    bool isComplete();

    // A copy of the caller's profile. It must stay the first member, as the initialisers of those
    // below read it.
    TSearchProfile m_profile;
    // The type is read as a set of bits. Keywords are on for any value but competitors alone;
    // accept() puts the bits together again.
    bool m_byKeywords = m_profile.SearchType != stCompetitors, m_byCompetitors = m_profile.SearchType & stCompetitors;
    // The engines that can be offered now. A profile may also name others, which accept() keeps.
    const Ref<zqDataStore::IIdStore> m_offered = JXSECmn::getSesPlug(tiSearch);
    // Null until enginesPage() has made it, so updateControls() mustn't run before that.
    Pickframe::IPickframe *m_engines = nullptr;
    TPhraseFrame *m_keywords, *m_competitors;
    QStringList m_excluded = m_profile.Masks.split(u'\n');
    QPlainTextEdit *const m_masks = named("edExclude", editor(m_excluded));
    QLabel *const m_summary = named("lblConfig", new QLabel);
    QTabWidget *m_tabs;
};

TSearchProfileForm::TSearchProfileForm(const TSearchProfile &profile, QWidget *owner)
    : TdlgSimple3(tr("Set up a profile to search for partners"), tr("Tell where and for what to search, and which sites to pass over."), hcProfile),
      m_profile(profile)
{
    setObjectName("SearchProfileForm");
    // The flags are passed along because setParent() would otherwise reset them and put the form
    // inside the owner as a plain child.
    if (owner)
        setParent(owner->window(), windowFlags());
    setWindowTitle(tr("Search profile") + " - " + profile.Name);
    m_keywords = named("KeywordsPage", newList({.ColumName = tr("Keyword"), .DataType = "keyword", .AddText = tr("Add keywords manually"), .EditText = tr("Colors"),
        .EmptyText = tr("Please <a href='add'>add the keywords</a> that sites worth a link are found by."),
        .Dialog = {.Caption = tr("Keywords"), .Header = tr("Enter keywords to search for partners"), .Info = tr("Type a new keyword/keyphrase on a new line."),
                   .MultiEdit = true, .NameText = tr("&Keywords:"), .HelpContext = hcProfile},
        .EditHeader = tr("Edit keyword color")}, JXSECmn::ptKeyword, profile.Keywords));
    m_competitors = named("CompetitorsPage", newList({.ColumName = tr("Website"), .ShowDescription = true, .DataType = "competitor", .AddText = tr("Add manually"),
        .EditText = tr("Colors and Description"), .EmptyText = tr("Please <a href='add'>add the websites</a> of your competitors."),
        .Dialog = {.Caption = tr("Website"), .Header = tr("Add competing website"), .NameText = tr("&Website URL:"), .HelpContext = hcProfile,
                   .AreAddresses = true, .Normalize = normalizeCompetitor},
        .EditHeader = tr("Change website color or description"),
        .OnPhrase = [own = NormalizeUrl(GetProjectUrl(profile.ProjectId), true)](TPhrases &added) { // which is looked for anyway
            // Drops an entry only if it normalises to the project's own address and has no path
            // but "/". A page deeper in the project's site may stay.
            added.removeIf([&](const TPhrase &each) { return NormalizeUrl(each.Text, true) == own && GetUrlWithoutDomain(each.Text) == "/"; });
        }}, JXSECmn::ptCompetitor, profile.Competitors));
    m_tabs = named("TabControl", tabs({{tr("Search mode"), modePage()}, {tr("Search engines"), enginesPage()}, {tr("Keywords"), column({m_keywords})},
        {tr("Competitors"), column({m_competitors})}, {tr("Scan rules"), rulesPage()}}));
    setContent(column({grow(m_tabs)}), {m_summary});
    // Connected only now, since updateControls() reads both lists, the engines and the tabs.
    m_keywords->OnChange = m_competitors->OnChange = [this] { updateControls(); };
    m_engines->SetMethod("events://onchange", std::function([this] { updateControls(); }));
    // Buttons in a dialog are auto-default, so Enter could press one inside a tab instead of the
    // dialog's own default button.
    for (QPushButton *each : m_tabs->findChildren<QPushButton *>())
        each->setAutoDefault(false);
    // None of the signals has fired yet, so the tabs and the summary need this first call.
    updateControls();
    m_tabs->setFocus();
    resize(840, 600);
    zqUtils::storePlacement(this, PluginName + "\\UI\\Profile");
}

// Adds what both lists have in common to their configuration: the plugin, the project and the
// import.
TPhraseFrame *TSearchProfileForm::newList(TPhraseFrameConfig config, JXSECmn::TPhraseType type, const TPhrases &phrases)
{
    config.PluginName = PluginName;
    config.ProjectId = GetProjectGlobalId(m_profile.ProjectId);
    // Everything is captured by value, so the import doesn't depend on the form or on the config
    // variable. The key ends with the profile's id, "_7" for profile 7, and so differs between
    // profiles.
    config.AdvancedImport = [type, project = config.ProjectId, own = PluginName + '_' + QString::number(m_profile.Id)] {
        TPhrases imported;
        for (const JXSECmn::TImportedPhrase &row : JXSECmn::ImportPhrases(own, project, type))
            imported += {.Text = row.Text, .Description = row.Description, .Mark = row.Mark, .Checked = row.Checked};
        return imported;
    };
    auto list = new TPhraseFrame(config);
    list->SetPhrases(phrases);
    return list;
}

QLayout *TSearchProfileForm::modePage()
{
    // Makes a check box tied to its flag, with the explanation indented below it.
    const auto mode = [this](const char *name, bool &chosen, const QString &title, const QString &explanation) {
        QCheckBox *box = named(name, editor(chosen, title));
        // updateControls() reads the flag and not the box, so editor() has to tie them together
        // before this.
        connect(box, &QCheckBox::toggled, this, &TSearchProfileForm::updateControls);
        return column({box, row({space(24), grow(text(explanation, "hint_text"))})}, 2);
    };
    return column({
        mode("cbKeywords", m_byKeywords, tr("Search by &keywords"), tr("Finds the sites that search engines rank highest for the subjects of your site.")),
        mode("cbCompetitors", m_byCompetitors, tr("Search for sites that mention your &competitors"),
            tr("Search engines no longer tell who links to a site. This mode asks the engines marked \"(mentions)\" for pages that name a "
               "competitor's address, or your own. Many of these pages link to it, but not all.")),
        stretch}, 16);
}

QLayout *TSearchProfileForm::enginesPage()
{
    const auto factory = core::manager<Pickframe::IPickframeFactory>("Pickframe");
    if (!factory)
        throw Exception(tr("The list of search engines is not installed."));
    m_engines = named("SePage", factory->CreateFrame());
    const QVariantMap options{{"imagelist", QVariant::fromValue(JXSECmn::getSesImages())}, {"column.names", tr(R"("Search engine","Country","Language")")},
        {"columns.width", "300,150,150"}, {"init.sort", 1}, {"groups.expanded", true}, {"favorite.columns", tr("Country,Language")}};
    for (const auto &[name, value] : options.asKeyValueRange())
        m_engines->SetValue("option://" + name, value);
    // The engine's id serves as the item's key, as text; checkedEngines() and accept() turn it
    // back into a number. An engine that serves keywords is listed in that group even if it serves
    // competitors too.
    for (const int id : m_offered->GetIds()) {
        const auto info = [engine = m_offered->GetChild(id)](int field) { return engine->GetValue(field).toString(); };
        *m_engines->NewItem() = {QString::number(id), info(0), {{"hint", info(1)}, {"image", info(2)}, {"column1_data", info(5)}, {"column2_data", info(4)},
            {"group", m_offered->GetChild(id)->GetChild(3)->IsValue(tiKeywords) ? tr("For keywords") : tr("For competitors")}}};
    }
    m_engines->Initialize();
    QStringList checked;
    for (const int id : std::as_const(m_profile.Engines))
        checked += QString::number(id);
    // The checks are set after Initialize(), when the options and items are in place.
    m_engines->SetChecked(checked);
    return column({m_engines});
}

QLayout *TSearchProfileForm::rulesPage()
{
    // The number in the caption is computed from the level stored in the profile, so the two can't
    // drift apart. The same holds for the limit below.
    const auto depth = [](const QString &caption, int level) { return std::pair(tr("%1: %2 results").arg(caption).arg(DepthToResultCount(level)), level); };
    const auto limit = [](const QString &caption, int level) { return std::pair(tr("%1: the best %2 sites").arg(caption).arg(DepthToSiteLimit(level)), level); };
    QList<FormLine> lines{
        {tr("&Read for each keyword:"), row({named("cbScanDepth", choice(m_profile.ScanDepth,
            {depth(tr("Minimal scan depth"), 1), depth(tr("Average scan depth"), 2), depth(tr("Maximal scan depth"), 3)})), stretch})},
        {tr("&List of each mode:"), row({named("cbFiltering", choice(m_profile.Filtering,
            {limit(tr("Minimal site filtering"), 1), limit(tr("Average site filtering"), 2), limit(tr("Maximal site filtering"), 3)})), stretch})}};
    // Without the box, the profile keeps the setting it was loaded with.
    if (Allyfetch::TGetRank::CanAsk())
        lines.append({"", named("cbTrafficRank", editor(m_profile.GetTR, tr("Get the &traffic rank of found sites")))});
    return column({form(lines), grow(field(tr("&Domains to exclude, each on a new line:"), m_masks,
        tr("(e.g. forum.example.com or *.example.com; search engines, social networks and large shops are always left out)")))}, 16);
}

// Counts the checked engines that serve the given tool. One that serves both modes counts for each
// of them.
int TSearchProfileForm::checkedEngines(int toolId) const
{
    return int(std::ranges::count_if(m_engines->GetChecked(), [&](const QString &id) { return m_offered->GetChild(id.toInt())->GetChild(3)->IsValue(toolId); }));
}

// Closes the tab of a mode that is off, but leaves its list as it is; accept() saves it all the
// same. With keywords alone, three engines and twelve checked keywords, the summary reads "Search
// Engines - 3, Keywords - 12."
void TSearchProfileForm::updateControls()
{
    m_tabs->setTabEnabled(KeywordsTab, m_byKeywords);
    m_tabs->setTabEnabled(CompetitorsTab, m_byCompetitors);
    QStringList counts{tr("Search Engines - %1").arg(m_engines->GetChecked().size())};
    if (m_byKeywords)
        counts += tr("Keywords - %1").arg(m_keywords->CheckedCount());
    if (m_byCompetitors)
        counts += tr("Competitors - %1").arg(m_competitors->CheckedCount());
    m_summary->setText(counts.join(", ") + '.');
}

bool TSearchProfileForm::isComplete()
{
    // All conditions are worked out here, and the first that fails is reported. The choice of a
    // mode comes first because the others apply only to a mode that is on; with none chosen, no
    // other one fails.
    const struct { bool fails; int tab; QString text; } checks[] = {
        {!m_byKeywords && !m_byCompetitors, ModeTab, tr("Choose at least one search mode.")},
        {m_byKeywords && !checkedEngines(tiKeywords), EnginesTab, tr("Check at least one search engine for keywords.")},
        {m_byCompetitors && !checkedEngines(tiLinks), EnginesTab, tr("Check at least one search engine for competitors, marked \"(mentions)\".")},
        {m_byKeywords && !m_keywords->CheckedCount(), KeywordsTab, tr("Add or check at least one keyword.")},
        {m_byCompetitors && !m_competitors->CheckedCount(), CompetitorsTab, tr("Add or check at least one competitor. Your own site is looked for anyway, so the list leaves it out.")}};
    if (const auto failed = std::ranges::find_if(checks, [](const auto &check) { return check.fails; }); failed != std::end(checks)) {
        m_tabs->setCurrentIndex(failed->tab);
        QMessageBox::warning(this, tr("Warning"), failed->text);
        return false;
    }
    const QString problem = masksProblem(*m_masks);
    if (!problem.isEmpty()) {
        // Opens the tab before the field on it is marked.
        m_tabs->setCurrentIndex(RulesTab);
        tellWrong(m_masks, problem);
    }
    return problem.isEmpty();
}

void TSearchProfileForm::reject()
{
    // The phrase lists report for themselves whether something was typed into them. If neither
    // did, MayDropTexts() decides.
    if (m_keywords->HasTyped() || m_competitors->HasTyped() ? zqdlgs::MayDrop(this, true) : zqdlgs::MayDropTexts(this))
        TdlgSimple3::reject();
}

void TSearchProfileForm::accept()
{
    if (!isComplete())
        return;
    // A flag times its constant gives the constant or 0, so keywords alone yield just stKeywords.
    // isComplete() has ruled out that both are off.
    m_profile.SearchType = m_byKeywords * stKeywords | m_byCompetitors * stCompetitors;
    m_profile.Masks = m_masks->toPlainText();
    m_profile.Keywords = m_keywords->Phrases();
    m_profile.Competitors = m_competitors->Phrases();
    // If the profile has engines 2, 5 and 9, of which 9 isn't offered, and the user checks 2 and
    // 7, this leaves 9 and the loop adds 2 and 7. Accepting again after a failed save removes the
    // offered ones first, so none is added twice.
    m_profile.Engines.removeIf([this](int id) { return m_offered->IsChild(id); }); // the others can't be shown just now
    for (const QString &id : m_engines->GetChecked())
        m_profile.Engines += id.toInt();
    // The form closes only after a successful save. After an error it stays open with all that was
    // entered.
    try {
        SaveProfile(m_profile);
        TdlgSimple3::accept();
    } catch (const Exception &error) {
        QMessageBox::critical(this, tr("Error"), tr("The profile could not be saved: %1").arg(error.text()));
    }
}

// Edits a copy of the filter and stores it on acceptance; EditFilter() then takes the copy, with
// its id, from the public member.
class TFilterForm : public zqdlgs::TdlgSimple3
{
public:
    TFilterForm(int projectId, const TViewFilter &filter)
        : TdlgSimple3(tr("Filter the list of sites"), tr("A filter only hides sites: nothing is deleted."), hcFilter), Filter(filter), m_project(projectId)
    {
        setObjectName("FilterForm");
        setWindowTitle(tr("Filter") + " - " + filter.Name);
        QComboBox *kind = named("cbKind", choice(Filter.SearchType, {{tr("Keywords or competitors"), stBoth}, {tr("Keywords"), stKeywords}, {tr("Competitors"), stCompetitors}}));
        QWidget *least = named("edLinks", editor(Filter.LinksNumber, 0, 999)), *own = named("cbOwnSite", editor(Filter.CountOwnSite, tr("Count my &own site as one of them")));
        // The least number and the own site have to do with competitors, so these fields are off
        // when only keywords are chosen. The widgets are captured as pointers by value, as the
        // local variables are gone when the signal comes.
        const auto follow = [=, this] {
            for (QWidget *each : {least, own})
                each->setEnabled(Filter.SearchType & stCompetitors);
        };
        connect(kind, &QComboBox::currentIndexChanged, this, follow);
        // The signal doesn't come for the value set at the start.
        follow();
        // The check box switches the field below it on and off, and accept() goes by that state.
        const auto masks = [](QCheckBox *on, QPlainTextEdit *edit) { return grow(column({enables(on, {edit}), grow(edit)}, 4)); };
        setContent(column({
            form({{tr("Sites &found by:"), kind}, {tr("&Least number of competitors named:"), least}, {"", own}}),
            grow(row({masks(named("cbInclude", editor(Filter.Include, tr("&Show only these domains:"))), m_include),
                      masks(named("cbExclude", editor(Filter.Exclude, tr("H&ide these domains:"))), m_exclude)})),
            text(tr("One on a line, e.g. example.com, *.org or *forum*"), "hint_text")}));
        kind->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        kind->setFocus();
        // Each call puts its second widget behind the first, so the calls must go on from one
        // another: own site, the box for showing, its field, the box for hiding, its field. The
        // boxes are found by name, which works only after setContent().
        setTabOrder(own, findChild<QWidget *>("cbInclude"));
        setTabOrder(findChild<QWidget *>("cbInclude"), m_include);
        setTabOrder(m_include, findChild<QWidget *>("cbExclude"));
        setTabOrder(findChild<QWidget *>("cbExclude"), m_exclude);
    }

    void accept() override
    {
        for (QPlainTextEdit *edit : {m_include, m_exclude}) {
            // Masks in a field that is switched off aren't checked, but their text is still stored
            // below.
            if (const QString problem = masksProblem(*edit); edit->isEnabled() && !problem.isEmpty())
                return tellWrong(edit, problem);
        }
        Filter.MaskInclude = m_include->toPlainText();
        Filter.MaskExclude = m_exclude->toPlainText();
        // Showing only listed domains with none listed would leave no site to show. The masks can
        // be parsed here without an exception, since the loop has already tried the field when its
        // box is on.
        if (Filter.Include && TDomainMasks(Filter.MaskInclude).IsEmpty())
            return tellWrong(m_include, tr("Enter the domains to show."));
        // The id that the save returns goes into the copy, so the caller learns it as well.
        Filter.Id = SaveFilter(m_project, Filter);
        TdlgSimple3::accept();
    }

    void reject() override
    {
        if (zqdlgs::MayDropTexts(this))
            TdlgSimple3::reject();
    }

    TViewFilter Filter;

private:
    const int m_project;
    // Declared after Filter, which they are split from, and before the edits that are tied to
    // them.
    QStringList m_shown = Filter.MaskInclude.split(u'\n'), m_hidden = Filter.MaskExclude.split(u'\n');
    QPlainTextEdit *const m_include = named("edInclude", editor(m_shown)), *const m_exclude = named("edExclude", editor(m_hidden));
};

} // namespace

bool SearchProfile(const TSearchProfile &profile, QWidget *owner)
{
    // exec() gives 0 when cancelled, hence false. The caller's profile isn't changed; the form
    // saves its own copy.
    return TSearchProfileForm(profile, owner).exec();
}

bool ProfileEditorShell(const QString &profileName, int projectId, QWidget *owner)
{
    const auto profile = LoadProfile(projectId, profileName);
    if (!profile)
        throw Exception(tr("There is no profile \"%1\".").arg(profileName));
    const bool saved = SearchProfile(*profile, owner);
    // Runs only after a cancelled edit and covers the whole project, not just the profile named
    // here.
    if (!saved)
        DeleteUnsavedProfiles(projectId);
    return saved;
}

// The caller's filter is replaced only when the form was accepted; when cancelled it stays as it
// was.
bool EditFilter(int projectId, TViewFilter &filter, QWidget *owner)
{
    TFilterForm form(projectId, filter);
    if (owner)
        form.setParent(owner->window(), form.windowFlags());
    if (!form.exec())
        return false;
    filter = form.Filter;
    return true;
}

} // namespace AllyscoutProfile
