// The profile editor, and the location dialog that a notice opens.
#include "JXSECmn/Engines.h"
#include "Posicore/ProjectStore.h"
#include "Posicore/scan/uZaraziCheckLocation.h"
#include "Posiframe/Posiframe.h"
#include "Posiframe/uSeLocation.h"
#include "Posiprofile/SettingsPages.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/OnlineService.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QMessageBox>
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using namespace Posicore;
using Posiframe::TSetupFrame;
using zqDataStore::IIdStore;

namespace Posiprofile {
namespace {

// What the results of a scan depend on, beside engines and phrases.
auto scanRules(const TNamedProfile &profile)
{
    // A tuple of references for comparing two profiles; it must not outlive the profile.
    return std::tie(profile.ByPages, profile.Pages, profile.Results, profile.FirstOnly, profile.Subdomains, profile.Mirrors,
        profile.SpecialResults, profile.SnippetOption, profile.SnippetDrawing);
}

// The settings tabs work on m_edited, a copy, and the list pages bring in their part through Save.
// OK checks the lists, warns of traffic and then lets Store call save() with the document to write
// into, which need not be the one that the dialog was filled from.
class TPosiprofileForm : public zqdlgs::TdlgSimple3
{
public:
    // `store` gets the function that puts the changes into a profile; when it throws, the dialog stays open with all that was typed.
    using Store = std::function<void(const std::function<void(TProfileDocument &, const Ref<IIdStore> &profile)> &save)>;
    TPosiprofileForm(const Ref<IIdStore> &profile, const TProfEditOptions &options, Store store);

    TProfEditResult ShowModal();
    void accept() override;
    void reject() override;
    bool EditLocations(const TLocationOwner &owner, int engine); // false: it isn't this editor's profile

private:
    // `counted` is the summary text with a place for the number, `missing` the line of the warning
    // when nothing is checked.
    struct List
    {
        TSetupFrame *page;
        QString counted, missing;
        bool filters; // "Show checked only"
    };

    QList<Tab> listTabs(const Ref<IIdStore> &profile);
    // The lists come before the settings, so a tab's index is also that of its list. Null on a
    // settings tab.
    const List *currentList() const { return m_tabs->currentIndex() < m_lists.size() ? &m_lists[m_tabs->currentIndex()] : nullptr; }
    void updateControls();
    bool listsAreFilled();
    void warnOfTraffic();
    void save(TProfileDocument &document, const Ref<IIdStore> &profile);

    const TProfEditOptions m_options;
    const Store m_store;
    TNamedProfile m_edited;
    TProfEditResult m_result;
    QList<List> m_lists; // the first tabs
    QList<QWidget *> m_pages;
    QTabWidget *m_tabs;
    QLabel *m_summary, *m_incomplete;
    QCheckBox *m_checkedOnly;
};

TPosiprofileForm::TPosiprofileForm(const Ref<IIdStore> &profile, const TProfEditOptions &options, Store store)
    : TdlgSimple3(options.Header, options.Info, options.HelpContext), m_options(options), m_store(std::move(store)), m_edited(ReadProfile(profile)),
      m_summary(named("lblConfig", new QLabel)), m_incomplete(named("lblConfigRed", styled("red", new QLabel))),
      m_checkedOnly(named("cbCheckedOnly", new QCheckBox(tr("Show checked &only"))))
{
    const zqDialogUtils::Splash loading(tr("Loading profile. Please wait..."), options.Owner);
    setObjectName(u"PosiprofileForm"_s);
    // setParent() without flags would make the dialog a child widget inside the owner, so the
    // window flags are passed along.
    if (options.Owner)
        setParent(options.Owner->window(), windowFlags());
    const QString caption = tr("Profile manager");
    setWindowTitle(!options.Caption.isEmpty() ? options.Caption : m_edited.Name.isEmpty() ? caption : u"%1 - %2"_s.arg(caption, m_edited.Name));

    // Before the settings tabs are added: m_lists, m_pages and the tabs share one order.
    QList<Tab> pages = listTabs(profile);
    const auto add = [&](const QString &caption, QWidget *page) {
        fill(page->layout());
        m_pages += page;
        pages += {caption, column({page})};
    };
    if (options.scan)
        add(tr("Set scan rules"), ScanPage(m_edited, options, [this] { updateControls(); }));
    if (options.score)
        add(tr("Score settings"), ScorePage(m_edited));
    if (options.stat && zqBase::HasOnlineService())
        add(tr("Include extra data"), StatPage(m_edited, options));
    m_tabs = named("TabControl", tabs(pages));
    setContent(column({grow(m_tabs), m_summary, m_incomplete}), {m_checkedOnly});
    // Push buttons in a QDialog are autoDefault, and Enter in a field could press one of these
    // instead of OK.
    for (QPushButton *each : m_tabs->findChildren<QPushButton *>())
        each->setAutoDefault(false);

    connect(m_tabs, &QTabWidget::currentChanged, this, &TPosiprofileForm::updateControls);
    // Unlike toggled, clicked isn't sent by the setChecked() in updateControls(), so a change of
    // tab sets no filter. The box is visible only on a list tab, hence currentList() isn't null
    // here.
    connect(m_checkedOnly, &QCheckBox::clicked, this, [this](bool only) { currentList()->page->SetCheckedOnly(only); });
    for (const List &list : std::as_const(m_lists))
        list.page->OnChange = [this] { updateControls(); };
    updateControls();
    if (!m_lists.isEmpty())
        m_lists.first().page->setFocus();
    resize(840, 640);
    zqUtils::storePlacement(this, u"Zarazi\\UI\\Profile"_s);
}

QList<Tab> TPosiprofileForm::listTabs(const Ref<IIdStore> &profile)
{
    const auto site = core::SiteManager() ? core::SiteManager()->ById(m_options.ProjectGlobalId) : nullptr;
    const Posiframe::TSetupParams params{
        .Profile = profile, .ProjectGlobalId = m_options.ProjectGlobalId, .ProjectDb = m_options.ProjectDb, .Report = m_options.Report,
        .ProfileId = m_options.ProfileId, .SiteUrl = [site] { return site ? site->GetUrl() : QString(); },
        .SePluginId = m_options.SePluginId, .Locations = m_options.SeLocation, .OneEngine = m_options.SeOneSelect, .Mirrors = m_options.Mirror};
    QList<Tab> pages;
    const auto add = [&](const char *name, const QString &caption, int helpContext, const List &list) {
        named(name, list.page)->setProperty("helpContext", helpContext);
        m_lists += list;
        m_pages += list.page;
        pages += {caption, column({list.page})};
    };
    // The engines must stay the first list: EditLocations() reaches them as tab 0 and
    // m_lists.first().
    if (m_options.se) {
        add("SePage", tr("Select search engines"), 4002,
            {Posiframe::NewSesFrame(params), tr("Search Engines - %1"), tr("No search engines checked!"), !m_options.SeOneSelect});
    }
    if (m_options.keyword)
        add("KeyPage", tr("Add keywords"), 4003, {Posiframe::NewKeywordsFrame(params), tr("Keywords - %1"), tr("No keywords checked!"), true});
    if (m_options.competition) {
        add("CompPage", tr("Add competition"), 4004,
            {Posiframe::NewSitiesFrame(params), tr("Competitors - %1"), tr("No competing websites checked!"), true});
    }
    return pages;
}

// With 3 engines and 20 keywords checked and a depth of 5 pages the summary reads "Search Engines
// - 3, Keywords - 20. Scan first 5 SE results pages."
void TPosiprofileForm::updateControls()
{
    QStringList counts;
    bool complete = true;
    for (const List &list : std::as_const(m_lists)) {
        const qsizetype count = list.page->CheckedNames().size();
        counts += list.counted.arg(count);
        complete &= count > 0;
    }
    QString summary = counts.isEmpty() ? QString() : counts.join(u", "_s) + u". "_s;
    if (m_options.scan)
        summary += m_edited.ByPages && m_edited.Pages == 1 ? tr("Scan the first SE results page.")
            : m_edited.ByPages ? tr("Scan first %1 SE results pages.").arg(m_edited.Pages) : tr("Scan first %1 SE results.").arg(m_edited.Results);
    m_summary->setText(summary.trimmed());
    // Both labels get the same text and one of them is shown: the red one as soon as a single list
    // is empty. Without lists `complete` stays true.
    m_incomplete->setText(summary.trimmed());
    m_summary->setVisible(complete);
    m_incomplete->setVisible(!complete);

    const List *const list = currentList();
    m_checkedOnly->setVisible(list && list->filters);
    m_checkedOnly->setEnabled(list && !list->page->CheckedNames().isEmpty());
    m_checkedOnly->setChecked(list && list->page->CheckedOnly());
    if (const QWidget *page = m_pages.value(m_tabs->currentIndex()))
        setProperty("helpContext", page->property("helpContext"));
}

// Stops at the first empty list in tab order and brings up its tab. Only lists that the options
// asked for are in m_lists, so one that isn't offered can't block OK.
bool TPosiprofileForm::listsAreFilled()
{
    const auto empty = std::ranges::find_if(m_lists, [](const List &list) { return list.page->CheckedNames().isEmpty(); });
    if (empty == m_lists.end())
        return true;
    m_tabs->setCurrentIndex(int(empty - m_lists.begin()));
    QMessageBox::warning(this, tr("Warning"),
        tr("Required information is missing:\n\n%1\n\nPlease enter these data to save the profile.").arg(empty->missing));
    empty->page->setFocus();
    return false;
}

// Only informs; OK goes on afterwards. The checked counts are multiplied with each other and with
// the depth: 2 engines, 200 keywords and 5 pages make 2000 pages, at least 40000 KB, and the
// message says 39 to 97 MB. The warning starts at 1588 pages, which is 31 MB at the least.
void TPosiprofileForm::warnOfTraffic()
{
    constexpr int leastKbAPage = 20, mostKbAPage = 50, muchKb = 31743;
    qint64 queries = 1;
    for (const List &list : std::as_const(m_lists)) {
        // One result page serves all competitors, unless they are themselves what is asked for.
        if (list.page->objectName() != u"CompPage" || !m_options.keyword)
            queries *= list.page->CheckedNames().size();
    }
    const qint64 pages = m_edited.ByPages ? queries * m_edited.Pages : queries * (m_edited.Results + 10) / 10;
    if (pages * leastKbAPage > muchKb) {
        QMessageBox::warning(this, tr("Warning"),
            tr("The position check might download about %1 to %2 MB. To make it smaller, please uncheck some search engines or keywords.")
                .arg(pages * leastKbAPage / 1024).arg(pages * mostKbAPage / 1024));
    }
}

void TPosiprofileForm::save(TProfileDocument &document, const Ref<IIdStore> &profile)
{
    // The whole document is compared, not just the profile, because the list pages also get the
    // document to write into.
    const QByteArray before = zqDataStore::IdStore_SaveToMem(document.Root());
    const TNamedProfile stored = ReadProfile(profile);
    // A save that changes something sets ChangeTime, so a profile without it hasn't been set up
    // yet.
    const bool wasSetUp = profile->IsValue(field::ChangeTime);

    TNamedProfile edited = m_edited;
    static const QRegularExpression between(u"[,;\\s]+"_s); // several in a line would count as one, which no result has
    // "a.com, b.com" on one line becomes two entries, and empty ones vanish.
    edited.Mirrors = edited.Mirrors.join(u'\n').split(between, Qt::SkipEmptyParts);
    // The name isn't edited here, and the pages save the lists below. Taking both from the stored
    // profile keeps what has changed there meanwhile and leaves only the settings to be compared.
    std::tie(edited.Name, edited.Engines, edited.Keywords, edited.Competitors) = std::tie(stored.Name, stored.Engines, stored.Keywords, stored.Competitors);
    if (edited != stored || !wasSetUp)
        WriteProfile(profile, edited);
    // After WriteProfile, whose argument holds the lists as they were stored: written later, it
    // could put them back over what the pages save.
    for (const List &list : std::as_const(m_lists)) {
        list.page->Save(document, profile);
        m_result.importedVisits.insert(list.page->ImportedVisits());
    }
    // A first setup asks for no rescan. Later a different scan rule does, but not a new score
    // formula or another keyword.
    m_result.rescan = wasSetUp && scanRules(edited) != scanRules(stored);
    // Compared before ChangeTime is set, since the new time alone would make every OK a change.
    m_result.changed = zqDataStore::IdStore_SaveToMem(document.Root()) != before || !m_result.importedVisits.isEmpty();
    if (m_result.changed)
        profile->SetValue(field::ChangeTime, QDateTime::currentDateTime());
}

void TPosiprofileForm::accept()
{
    if (!listsAreFilled())
        return;
    warnOfTraffic();
    try {
        m_store([this](TProfileDocument &document, const Ref<IIdStore> &profile) { save(document, profile); });
        // Closes the dialog, so it comes after the store: an Exception skips it and leaves the
        // dialog open.
        TdlgSimple3::accept();
    } catch (const Exception &error) {
        QMessageBox::critical(this, tr("Error"), tr("The profile could not be saved: %1").arg(error.text()));
    }
}

void TPosiprofileForm::reject()
{
    if (zqdlgs::MayDrop(this, std::ranges::any_of(m_lists, [](const List &list) { return list.page->HasTyped(); })))
        TdlgSimple3::reject();
}

// All three ids must match, as profiles are looked up within a project and a report. On true the
// locations have already been opened, so this is more than a test.
bool TPosiprofileForm::EditLocations(const TLocationOwner &owner, int engine)
{
    if (!m_options.se || owner.project != m_options.ProjectDb || owner.report != m_options.Report || owner.profile != m_options.ProfileId)
        return false;
    m_tabs->setCurrentIndex(0);
    m_lists.first().page->EditLocations(engine);
    return true;
}

TProfEditResult TPosiprofileForm::ShowModal()
{
    // Queued, so that the location dialog opens once exec() runs the event loop, over the editor.
    // The ids are the dialog's own, so they match.
    if (m_options.SeLocationId) {
        QMetaObject::invokeMethod(this, [this] { EditLocations({m_options.ProjectDb, m_options.Report, m_options.ProfileId}, m_options.SeLocationId); },
            Qt::QueuedConnection);
    }
    // m_result may hold something from a store that failed before the user cancelled, so Cancel
    // hands out an empty one.
    return exec() ? m_result : TProfEditResult();
}

// None when the profile has been deleted.
Ref<IIdStore> findProfile(const TProfileDocument &document, int report, int id)
{
    const auto profiles = Profile_Init(document.Root(), report);
    return profiles->IsChild(id) ? profiles->GetChild(id) : nullptr;
}

void editStoredLocations(const TLocationOwner &owner, int engine)
{
    const auto store = TProjectStore::ById(owner.project);
    // The project, the engine or the profile may have gone since the notice was made; then nothing
    // opens.
    if (!store || !JXSECmn::getSesPlug(ReportToPluginId(owner.report))->IsChild(engine))
        return;
    const TProfileDocument document = store->ProfileLoad();
    const auto profile = findProfile(document, owner.report, owner.profile);
    if (!profile)
        return;
    const Posiframe::TEngineLocations before = Posiframe::ReadEngines(profile).value(engine).From;
    Posiframe::TEngineLocations edited = before;
    if (!Posiframe::EditSeLocations(engine, edited))
        return;
    // Time has passed in the dialog, so the profile is looked up again in the current document and
    // only this engine's entry is replaced. The engine becomes checked with it.
    store->ProfileChange([&](TProfileDocument &current) {
        if (const auto profile = findProfile(current, owner.report, owner.profile)) {
            auto engines = Posiframe::ReadEngines(profile);
            engines[engine] = {true, edited};
            Posiframe::WriteEngines(profile, engines);
        }
    });
    // Only locations that weren't there before are checked; removing some starts nothing.
    if (const auto added = edited.AddedSince(before); !added.isEmpty())
        TCheckSeLocation::Run(owner, added);
}

// Without a modal window the stored profile is edited directly. If the modal window is the editor
// of that same profile, the locations are edited there, so that its OK and a separate change don't
// compete. Any other modal window makes the notice wait.
void openNotice(const Ref<IIdStore> &notice)
{
    const TLocationOwner owner{notice->GetValue(nfProject).toInt(), notice->GetValue(nfReport).toInt(), notice->GetValue(nfProfile).toInt()};
    const int engine = notice->GetValue(nfEngine).toInt();
    QWidget *const modal = QApplication::activeModalWidget();
    if (!modal)
        return editStoredLocations(owner, engine);
    if (const auto editor = dynamic_cast<TPosiprofileForm *>(modal); editor && editor->EditLocations(owner, engine))
        return;
    MexLocationContinue(notice); // the click has taken it away, but its dialog has to wait
}

} // namespace

TProfEditResult CreatePosiprofile(const Ref<IIdStore> &profile, const TProfEditOptions &options)
{
    TProfileDocument document(zqDataStore::IdStore_Root(profile));
    // The store is the caller's own document, so OK writes straight into it.
    return TPosiprofileForm(profile, options, [&](const auto &save) { save(document, profile); }).ShowModal();
}

TProfEditResult EditPosiprofile(const TProfEditOptions &options, const QString &newName)
{
    const auto store = TProjectStore::ById(options.ProjectDb);
    if (!store)
        throw Exception(tr("The project has been deleted."));
    int id = 0;
    // Runs on the loaded copy and, after OK, again on the current document. Both times it looks
    // for options.ProfileId, not `id`, so a new profile made in the copy is made again in the
    // document, and `id` ends as the one it got there.
    const auto obtain = [&](TProfileDocument &document) {
        id = findProfile(document, options.Report, options.ProfileId) ? options.ProfileId : document.PutProfile(options.Report, {.Name = newName});
        return findProfile(document, options.Report, id);
    };
    // A new profile is at first in this copy alone, and ProfileChange is called only from OK, so
    // Cancel leaves none behind.
    TProfileDocument shown = store->ProfileLoad();
    const auto profile = obtain(shown);
    TProfEditOptions own = options;
    own.ProfileId = id; // also of a new one: notices about its locations lead back to it
    TProfEditResult result = TPosiprofileForm(profile, own, [&](const auto &save) {
        store->ProfileChange([&](TProfileDocument &document) { save(document, obtain(document)); });
    }).ShowModal();
    // Without a change the caller gets back the id that was passed in, since the id of a profile
    // made only in the copy would lead nowhere.
    result.profileId = result.changed ? id : options.ProfileId;
    return result;
}

void SeLocationShow(const Ref<IIdStore> &notice)
{
    // The notice is captured by value, because the call may run after the caller has returned.
    platform::postMain([notice] { openNotice(notice); });
}

} // namespace Posiprofile
