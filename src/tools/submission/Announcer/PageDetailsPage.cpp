/*
 * Lets the user choose pages of the project and edit the title, description and keywords that are
 * submitted for them. A selection in the tree is copied into m_edited and shown in the editor;
 * saving merges the editor's texts into those copies, and write() stores them and reads m_rows
 * again. The same write() stores texts fetched from live pages by populate(), which holds
 * m_fetching for as long as it runs, and during that time Leave() refuses. Handlers that change
 * the list or the selection save first, because both loading and rebuilding discard what was
 * typed.
 */
#include "Announcer/SetupPages.h"
#include "Pagelists/KeywordFields.h"
#include "core/Coreinst.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/Hubcfg.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqScanUtils/UrlParse.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqUTF/EncodingUtils.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include "zqwtool/Uwordtool.h"
#include <QDeadlineTimer>
#include <QMenu>
#include <QMessageBox>
#include <QRegularExpression>
#include <QStackedWidget>

using namespace zqStSkinCtrls;

namespace Announcer {
namespace {

// Asks what to do about pages with incomplete details. After exec() the caller reads the answer
// from Chosen; a zero result means Cancel, and then Chosen has no meaning.
class TRequiredInformationMissing : public zqdlgs::TdlgSimple1
{
public:
    // None has no radio button: it is set only by the Ignore button. The initial value is also the
    // radio that is selected at first.
    enum Remedy { FromHomePage, FromEachPage, WhenSubmitted, None } Chosen = WhenSubmitted;

    explicit TRequiredInformationMissing(const QList<TPage> &pages)
        : TdlgSimple1(tr("Required information is missing"),
                      tr("You haven’t entered the details (title, description, and/or keywords) for all pages in the list below:"), 6005,
                      QDialogButtonBox::Ok | QDialogButtonBox::Cancel | QDialogButtonBox::Ignore)
    {
        setWindowTitle(tr("Submission"));
        setContent(column({grow(NewPagesMemo(pages)), tr("What should Sorvane Submission tool do with these pages?"), radios(Chosen, {
            {tr("Fetch the missing information from the &home page and apply to all these pages"), FromHomePage},
            {tr("Fetch the missing information for &each listed page from that page"), FromEachPage},
            {tr("&Automatically repopulate the data from the META tags of these pages before submission"), WhenSubmitted}})}));
        // Ignore counts as accepted, so the page may be left, but with None no details are
        // changed.
        connect(button(QDialogButtonBox::Ignore), &QPushButton::clicked, this, [this] {
            Chosen = None;
            accept();
        });
    }
};

class TPageDetailsPage : public TSetupPage
{
public:
    explicit TPageDetailsPage(TSession &session);

    bool Save() override { return savePageDetails(true); }
    // The order matters: the editor is saved first, so that the check for missing data, which
    // reads the stored project, sees the latest input. Findings in the fields are not raised here,
    // because validatePagesDetails() asks about missing details for all pages at once.
    bool Leave() override { return !IsFetching() && savePageDetails(false) && validatePagesDetails(); }
    bool IsFetching() const override { return m_fetching.has_value(); }
    void StopFetching() override;

private:
    // One of the three texts. Where the chosen pages differ it stays as it is, unless the user types.
    struct Memo
    {
        QPlainTextEdit *edit;
        QLabel *counter;
        bool isMixed = false;
        // Text typed into a mixed memo and then deleted makes it untouched again, so every page
        // keeps its own text. An empty memo that is not mixed is a real value: saving it empties
        // the text of the edited pages.
        bool isUntouched() const { return isMixed && edit->document()->isEmpty(); }
    };
    // Decides which side wins where both a page and the fetched tags have a text: the fetched one
    // with AllTexts, the page's own with MissingTexts.
    enum Take { AllTexts, MissingTexts };

    QWidget *makeList();
    QWidget *makeEditor();
    void Rebuild(int changes) override;
    bool isHomeOnly() const { return Data().Settings().OnlyMain; }
    void setHomeOnly(bool only);
    void manageList();
    void readPathMode();

    QList<TPage> selectedPages() const;
    void followSelection();
    void loadPageDetails();
    QMessageBox::StandardButton askAboutDetails(const QString &question);
    bool savePageDetails(bool asks);
    void write(const QList<TPage> &pages);
    void count(size_t memo);
    bool validatePagesDetails();
    void populateSelected(bool fromHomePage);
    void populate(QList<TPage> pages, bool fromHomePage, Take take);

    // The data of each tree node is an index into this list, so its order must match the rows of
    // the tree.
    QList<TPage> m_rows;   // of the list
    // These are copies taken when the editor was loaded. They may differ from the tree's current
    // selection until followSelection() has run, and saving goes to them, not to the selection.
    QList<TPage> m_edited; // whose details the editor shows
    bool m_showFullPath = false;
    const core::Subscription m_settings{"hubcfg::changes", [this](auto &&...) { readPathMode(); }};
    // Has a value exactly while populate() runs; IsFetching() and StopFetching() rely on that.
    std::optional<std::stop_source> m_fetching;

    QCheckBox *const m_homeOnly = named("cbMainSubmitHomePageOnly", new QCheckBox);
    QPushButton *const m_manage = named("btnManageList", button(tr("Mana&ge list..."), [this] { manageList(); }));
    QLabel *const m_advice = text({});
    QStackedWidget *const m_lists = named("nbPageList", new QStackedWidget);
    TTree *const m_tree = named("SiteListTree", new TTree);
    QAction *m_pathMode = nullptr;
    QWidget *m_left = nullptr, *m_fields = nullptr, *m_populateHome = nullptr, *m_populatePages = nullptr, *m_stop = nullptr;
    QGroupBox *m_box = nullptr;
    QCheckBox *m_auto = nullptr;
    // In the order of PageDetailTexts, since one index is used for both.
    std::vector<Memo> m_memos;
};

TPageDetailsPage::TPageDetailsPage(TSession &session) : TSetupPage(session, 6005, PagesChanged | EnginesChanged)
{
    QSplitter *both = named("PageDetailsSplitter", split(Qt::Horizontal, {m_left = makeList(), makeEditor()}));
    both->setSizes({400, 600});
    setLayout(column({both}));
}

QWidget *TPageDetailsPage::makeList()
{
    m_tree->setColumns({{.caption = tr("Page list"), .stretch = true, .fill = [this](const TNode &row, TCell &cell) {
        const TPage &page = m_rows[row.data];
        cell = PageCell(page.Path, m_showFullPath ? page.Address : page.Path.Url);
    }}});
    m_tree->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_tree->setIndentation(0);
    // Queued, so that the selection is complete and the tree has finished its own handling before
    // a question may open. Several signals in a row do no harm: once the editor has caught up,
    // later calls find equal ids and return.
    connect(m_tree, &TTree::OnNodeSelected, this, &TPageDetailsPage::followSelection, Qt::QueuedConnection);
    auto menu = new QMenu(this);
    menu->addAction(tr("Select All"), m_tree, &TTree::selectAll);
    menu->addAction(tr("Deselect All"), m_tree, &TTree::clearSelection);
    // The choice is stored and then read back, so the menu and a change of settings from elsewhere
    // take the same way through readPathMode().
    m_pathMode = menu->addAction({}, this, [this] {
        core::Storage()->Section(PluginName)->Write("Show Full Path", !m_showFullPath);
        readPathMode();
    });
    menu->addAction(tr("Open in browser"), this, [this] { zqHtmlPreview::OpenLink(m_rows[m_tree->GetNodeFocused()->data].Address); });
    m_tree->setNodePopupMenu(menu);
    readPathMode();

    // The order of these two panels is fixed by Rebuild(), which shows index 0, the advice, for
    // the home page only and index 1, the list, otherwise.
    m_lists->addWidget(panel(column({m_advice, stretch})));
    m_lists->addWidget(panel(column({grow(m_tree), row({named("acSelectAllPages", button(tr("Select &All"), [this] { m_tree->selectAll(); })),
                                                        button(tr("Dese&lect All"), [this] { m_tree->clearSelection(); }), stretch})})));
    // The clicked signal comes only from the user, so the setChecked() calls in Rebuild() and
    // setHomeOnly() do not lead back here.
    connect(m_homeOnly, &QCheckBox::clicked, this, &TPageDetailsPage::setHomeOnly);
    return group(tr("Select pages you want to submit"), {row({m_homeOnly, stretch, m_manage}), grow(m_lists)});
}

QWidget *TPageDetailsPage::makeEditor()
{
    // Keep the order: memo i edits PageDetailTexts[i], count() measures the first in words and the
    // others in characters, and fields[2] gets the keyword editor.
    const struct { const char *name; QString label, limit; } fields[] = {
        {"edTitle", tr("Enter page &title that will be submitted to search engines:"), tr("(max 20)")},
        {"edDescription", tr("Enter page &description that will be submitted to search engines:"), tr("(max 150)")},
        {"edKeywords", tr("Enter the &keywords related to your page (comma-separated):"), tr("(max 200)")}};
    m_auto = named("edAutoPopulate", new QCheckBox(tr("Automatically &repopulate the fields below from Meta tags found on your page(s) during submission")));
    m_auto->setProperty("helpContext", 6100);
    QList<LayoutItem> items;
    for (const auto &[name, label, limit] : fields) {
        // Comparing the pointers is enough here, as both come from the same table.
        const Memo memo{named(name, name == fields[2].name ? Pagelists::keywordList() : new QPlainTextEdit), styled("hint_text", new QLabel)};
        memo.edit->setTabChangesFocus(true);
        memo.edit->setMinimumHeight(44);
        if (name != fields[2].name) // there Enter begins the next keyword; the next control would fetch other texts
            memo.edit->installEventFilter(this);
        // The size before push_back() is the index that this memo is about to get.
        connect(memo.edit, &QPlainTextEdit::textChanged, this, [this, index = m_memos.size()] {
            count(index);
            SetDirty(true);
        });
        m_memos.push_back(memo);
        items += {grow(field(label, memo.edit)), row({stretch, memo.counter, styled("hint_text", new QLabel(limit))})};
    }
    m_fields = panel(fill(column(items + QList<LayoutItem>{m_note}, 4)));
    // The third state exists only while the chosen pages differ. Once the user clicks, the box
    // switches between on and off and cannot return to mixed. With the box checked, the texts are
    // locked, since they are to be replaced during submission; in the mixed state they stay
    // editable.
    connect(m_auto, &QCheckBox::stateChanged, this, [this](int state) {
        m_auto->setTristate(state == Qt::PartiallyChecked);
        m_fields->setEnabled(state != Qt::Checked);
        SetDirty(true);
    });

    auto menu = new QMenu;
    // With a list of pages this menu entry is the way to the home page's texts; the separate
    // button for it is shown only when just the home page is submitted.
    menu->addAction(tr("Populate from Home page"), this, [this] { populateSelected(true); });
    m_populateHome = named("btnPopulateInfo", button(tr("&Populate from Home page"), [this] { populateSelected(true); }));
    m_populatePages = named("btnPopulatePages", splitButton(tr("&Populate from page(s)"), [this] { populateSelected(false); }, menu));
    m_stop = named("acPopulateStop", stopButton(tr("St&op"), [this] { StopFetching(); }));
    m_stop->hide();
    return m_box = named("WebsiteInfoBox", group(" ", {grow(scrolling(column({m_auto, grow(m_fields)}))), // in a low window
                                                       row({m_populateHome, m_populatePages, m_stop, stretch, named("btnSavePageDetails", m_save)})}));
}

// Starts afresh from the stored project, whatever the change was. Unsaved input is dropped, so
// code of this page that causes a rebuild has to call Save() before.
void TPageDetailsPage::Rebuild(int)
{
    SetDirty(false);
    MarkRequired();
    const QList<const TSubData *> engines = m_session.ChosenEngines();
    // The test for an empty list is needed because all_of is true for no engines, and the advice
    // would then appear with nothing chosen.
    const bool isAdvised = !engines.isEmpty() && std::ranges::all_of(engines, &TSubData::TakesOnePageADay);
    m_homeOnly->setText(isAdvised ? tr("Su&bmit home page only (recommended)") : tr("Su&bmit home page only"));
    m_advice->setText(isAdvised
        ? tr("Please note: it is strongly recommended that you submit only the home page of your site to search engines. This is the safest and most "
             "reliable way to submit websites. Don’t worry: if you submit only home page, the search engines will be able to find the rest of your pages "
             "automatically, by following links from your home page. Moreover, some search engines discourage submitting more than one page of your site.")
        : tr("Engines like IndexNow want to hear of each new or changed page. Clear the box above to list your pages."));
    m_homeOnly->setChecked(isHomeOnly());
    m_lists->setCurrentIndex(!isHomeOnly());
    m_manage->setVisible(!isHomeOnly() && Pagelists::CanManageList());
    m_box->setTitle(isHomeOnly() ? tr("Enter your home page details") : tr("Enter details for the selected pages"));
    // The old nodes go before m_rows is replaced, so none of them can index into the new list.
    m_tree->Clear();
    m_rows = Data().Pages();
    m_tree->addRows(int(m_rows.size()));
    // Needs at least one row, as front() has no meaning for an empty list.
    m_tree->SetNodeFocused(m_tree->Root()->shown().front());
    // Called directly, because followSelection() compares only ids and would keep old texts on
    // display if the same pages stay selected.
    loadPageDetails();
}

// The box goes back to the stored state first, so a refused Save() leaves it correct; after
// success PagesChanged brings the new state. Save() must come before the setting is written:
// write() looks at isHomeOnly() to decide where details belong, and with the new mode the old
// input would land in the wrong place.
void TPageDetailsPage::setHomeOnly(bool only)
{
    m_homeOnly->setChecked(!only); // until it is stored
    if (!Save())
        return;
    Data().WriteSiteSetting([only](TSiteSettings &settings) { settings.OnlyMain = only; });
    m_session.Tell(PagesChanged);
}

// Saves first because the rebuild discards the editor's content. The import happens in the
// callback, which also collects the addresses that were not accepted; these are reported only
// after the list has been brought up to date.
void TPageDetailsPage::manageList()
{
    if (!Save())
        return;
    QVariantMap parameters{{"data_type", "projecturls"}, {"project_id", Data().Site.Id}, {"c_attr_resourceurl", Data().HomeUrl},
        {"c_attr_pluginname", PluginName}, {"c_attr_shortpath", !m_showFullPath}, {"c_attr_maindlg_helpcontext", 6009},
        {"c_attr_manualdlg_helpcontext", 6011}, {"c_attr_scandlg_helpcontext", 6010}, {"c_attr_need_disallow_filtering", true}};
    QStringList refused;
    if (!Pagelists::ManageList({Data().ReadPageList()}, parameters, [&](const Pagelists::PageList &list) { refused = Data().ImportPageList(list.pages); }))
        return;
    m_session.Tell(PagesChanged);
    if (!refused.isEmpty()) {
        QMessageBox box(QMessageBox::Warning, "Sorvane", tr("Only pages below %1 can be submitted. Left out: %2.")
                        .arg(zqUTF::ReadableUrl(Data().HomeUrl), QString::number(refused.size())), QMessageBox::Ok, this);
        box.setDetailedText(refused.join(u'\n'));
        box.exec();
    }
}

void TPageDetailsPage::readPathMode()
{
    m_showFullPath = core::Storage()->Section(PluginName)->Read("Show Full Path", false).toBool();
    m_pathMode->setText(m_showFullPath ? tr("Show relative paths to pages") : tr("Show full paths to pages"));
    m_tree->repaintCells();
}

// For the home page alone this builds a page from the site settings, with the default id and
// without a look at the tree. Otherwise it gives copies of the selected rows, possibly none.
QList<TPage> TPageDetailsPage::selectedPages() const
{
    if (isHomeOnly())
        return {{.Address = Data().HomeUrl, .Details = Data().Settings().Home}};
    QList<TPage> pages;
    for (const TNode *node : m_tree->getSelected())
        pages += m_rows[node->data];
    return pages;
}

// Moves the editor to the new selection once the input for the old one is saved. Where Save()
// refuses, the selection is put back to the pages still being edited, so that list and editor
// agree. Only ids are compared; a change in the details alone does not reload the editor.
void TPageDetailsPage::followSelection()
{
    if (!isVisible() || std::ranges::equal(selectedPages(), m_edited, {}, &TPage::Id, &TPage::Id))
        return;
    if (Save())
        return loadPageDetails();
    QSet<int> edited;
    for (const TPage &page : std::as_const(m_edited))
        edited += page.Id;
    std::vector<TNode *> nodes;
    std::ranges::copy_if(m_tree->Root()->shown(), std::back_inserter(nodes), [&](TNode *node) { return edited.contains(m_rows[node->data].Id); });
    m_tree->SetNodeFocused(nodes.front());
    m_tree->setSelected(nodes);
}

// A text is shown only if all edited pages share it. Two pages with the title "Shop" but the
// descriptions "Toys" and "Books" show "Shop", while the description stays empty with a hint and
// counts as mixed.
void TPageDetailsPage::loadPageDetails()
{
    m_edited = selectedPages();
    // With nothing selected value(0) gives default details, so the fields become empty, and the
    // box is disabled below.
    const TPageDetails first = m_edited.value(0).Details;
    const auto differs = [&](auto member) {
        return std::ranges::any_of(m_edited, [&](const TPage &page) { return page.Details.*member != first.*member; });
    };
    for (size_t i = 0; i < m_memos.size(); ++i) {
        Memo &memo = m_memos[i];
        // Set before the text changes, because the textChanged handler calls count(), which reads
        // it.
        memo.isMixed = differs(PageDetailTexts[i]);
        memo.edit->setPlaceholderText(memo.isMixed ? tr("<This tag is not same in selected pages>") : QString());
        zqdlgs::ShowStored(memo.edit, memo.isMixed ? QString() : first.*PageDetailTexts[i]);
        // Counted here as well, since a change of isMixed alone already alters what the counter
        // shows.
        count(i);
    }
    m_auto->setCheckState(differs(&TPageDetails::AutoPopulate) ? Qt::PartiallyChecked : first.AutoPopulate ? Qt::Checked : Qt::Unchecked);
    m_populateHome->setVisible(isHomeOnly());
    m_populatePages->setVisible(!isHomeOnly());
    m_box->setEnabled(!m_edited.isEmpty());
    // Must stay last: filling in the fields and the check box runs their handlers, which mark the
    // page as dirty.
    SetDirty(false);
}

void TPageDetailsPage::count(size_t memo)
{
    const QString text = m_memos[memo].edit->toPlainText();
    // An untouched memo stands for several texts of different length, hence the question mark.
    const QString number = m_memos[memo].isUntouched() ? "?" : QString::number(memo ? text.size() : zqwtool::GetWordCnt(text));
    m_memos[memo].counter->setText(number + (memo ? tr(" characters") : tr(" words")));
}

QMessageBox::StandardButton TPageDetailsPage::askAboutDetails(const QString &question)
{
    QStringList addresses;
    for (const TPage &page : std::as_const(m_edited))
        addresses += zqUTF::ReadableUrl(page.Address);
    return QMessageBox::question(this, "Sorvane", zqdlgs::Naming(question, addresses), QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                                 QMessageBox::Cancel);
}

// True means that the editor may move on: nothing was changed, the input was stored, or the user
// gave it up with No, which reloads the stored details. False means stay. The argument governs
// only the findings; the question about replacing differing texts comes in either case.
bool TPageDetailsPage::savePageDetails(bool asks)
{
    if (!IsDirty())
        return true;
    // All pages that were chosen to be populated still are.
    const bool replaces = std::ranges::any_of(m_memos, [](const Memo &memo) { return memo.isMixed && !memo.isUntouched(); });
    // When the session ends no question can wait for an answer, so input that would overwrite
    // differing texts is dropped and the stored ones remain. Input that replaces nothing of that
    // kind is still saved.
    const auto answer = !replaces ? QMessageBox::Yes : core::Host()->sessionEnds() ? QMessageBox::No
        : askAboutDetails(tr("The selected pages have details of their own. Replace them by what you have entered?"));
    if (answer == QMessageBox::No)
        loadPageDetails();
    if (answer != QMessageBox::Yes)
        return answer == QMessageBox::No;

    // Turns line ends into commas without doubling those already there: "red ,", " blue" and
    // "green" on three lines become "red, blue, green". Blank lines vanish in the same match.
    static const QRegularExpression lineEnd(R"(\s*,?\s*\n\s*)");
    const auto take = [this](TPageDetails &details) {
        for (size_t i = 0; i < m_memos.size(); ++i) {
            if (m_memos[i].isUntouched())
                continue;
            QString text = m_memos[i].edit->toPlainText().trimmed();
            if (PageDetailTexts[i] == &TPageDetails::KeyWords)
                text.replace(lineEnd, ", "); // as typed, or pasted with commas in some lines
            details.*PageDetailTexts[i] = text.simplified();
        }
        // A box left in the mixed state keeps each page's own setting.
        if (m_auto->checkState() != Qt::PartiallyChecked)
            details.AutoPopulate = m_auto->isChecked();
    };
    // The input is first put into empty details, so the check sees what was entered and not what
    // the pages had before.
    TPageDetails typed;
    take(typed);
    TFindings findings = ValidatePageDetailFields(typed, Required());
    // An untouched memo is empty in typed and would be reported as missing, although the pages
    // keep their texts. The field of each finding must be listed in PageDetailNames, or the index
    // is out of range.
    findings.removeIf([this](const TFinding &each) { return m_memos[size_t(PageDetailNames.indexOf(each.Field))].isUntouched(); });
    if (asks && !Accepts(findings))
        return false;
    // Applied page by page, so that texts left untouched survive in each of them.
    for (TPage &page : m_edited)
        take(page.Details);
    write(m_edited);
    SetDirty(false);
    return true;
}

// For the home page alone the details go into the site settings, and only the first entry counts;
// the list must not be empty then. Otherwise they are stored per page.
void TPageDetailsPage::write(const QList<TPage> &pages)
{
    if (isHomeOnly())
        Data().WriteSiteSetting([&](TSiteSettings &settings) { settings.Home = pages.first().Details; });
    else
        Data().WritePageDetails(pages);
    // The tree is not refilled here, so this relies on the project giving the same pages in the
    // same order as before.
    m_rows = Data().Pages();
    m_session.Tell(DetailsChanged);
}

// False, which keeps the user on this page, comes only from Cancel. After fetching the result is
// true even if some pages could not be loaded.
bool TPageDetailsPage::validatePagesDetails()
{
    QList<TPage> pages = Data().FindMissingData(m_session.Knowledge).Pages;
    if (pages.isEmpty())
        return true;
    TRequiredInformationMissing dialog(pages);
    if (!dialog.exec())
        return false;
    if (dialog.Chosen == dialog.WhenSubmitted) {
        for (TPage &page : pages)
            page.Details.AutoPopulate = true;
        write(pages);
        // The editor may be showing one of the pages just changed.
        loadPageDetails();
    } else if (dialog.Chosen != dialog.None) {
        // The missing texts only, so nothing the user has entered is replaced.
        populate(pages, dialog.Chosen == dialog.FromHomePage, MissingTexts);
    }
    return true;
}

// Saves before it fetches, so that m_edited holds what was typed, and without raising findings,
// since missing texts are what is about to be filled in.
void TPageDetailsPage::populateSelected(bool fromHomePage)
{
    if (!savePageDetails(false))
        return;
    const auto answer = std::ranges::none_of(m_memos, &Memo::isMixed) ? QMessageBox::Yes
        : askAboutDetails(tr("The selected pages have details of their own. Replace them by those found now? With \"No\" only what is missing is filled in."));
    if (answer != QMessageBox::Cancel)
        populate(m_edited, fromHomePage, answer == QMessageBox::Yes ? AllTexts : MissingTexts);
}

// Only asks for the end. populate() clears m_fetching itself once it has left its loop, so
// IsFetching() stays true until then.
void TPageDetailsPage::StopFetching()
{
    if (m_fetching)
        m_fetching->request_stop();
}

// The window lives on meanwhile, but neither closes nor changes its project.
void TPageDetailsPage::populate(QList<TPage> pages, bool fromHomePage, Take take)
{
    // The token shares the state of the source, so it can still be asked after m_fetching is
    // reset. A second call must not begin before the first has ended, since emplace() would
    // replace the source that StopFetching() uses.
    const std::stop_token stop = m_fetching.emplace().get_token();
    const auto showFetching = [this](bool is) {
        for (QWidget *each : {m_left, static_cast<QWidget *>(m_auto)})
            each->setEnabled(!is);
        // Follows the check box, because texts that are repopulated during submission stay locked
        // afterwards too.
        m_fields->setEnabled(!is && m_auto->checkState() != Qt::Checked);
        // Both stay hidden even at the end; loadPageDetails() then shows the one that fits the
        // mode.
        m_populateHome->hide();
        m_populatePages->hide();
        m_stop->setVisible(is);
        Q_EMIT m_session.busy(is);
    };
    showFetching(true);
    // Without a selection the box is disabled, and the Stop button inside it with it. Fetching can
    // begin in that state from the dialog about missing details.
    m_box->setEnabled(true);
    // Runs on every way out. m_fetching is cleared first, so whoever reacts to busy(false) already
    // finds IsFetching() false.
    const auto end = qScopeGuard([&] {
        m_fetching.reset();
        showFetching(false);
        loadPageDetails();
    });

    const platform::Connection connection = Hubcfg::UserConnection();
    std::optional<TLiveDetails> tags;
    std::set<size_t> shown;
    QList<TPage> filled;
    QStringList failures;
    int silences = 0;
    for (TPage &page : pages) {
        const QDeadlineTimer patience(connection.timeout);
        try {
            // The home page is loaded once and its tags serve all pages; otherwise each page is
            // loaded from its own address.
            if (!tags || !fromHomePage) {
                const QString address = fromHomePage ? Data().HomeUrl : page.Address;
                Q_EMIT m_session.statusText(tr("Populate page ") + zqUTF::ReadableUrl(address));
                tags = PopulateUrlTags(stop, true, address, connection);
                shown.insert(tags->Shown);
            }
            // What one of them lacks, the other has.
            TPageDetails details = take == MissingTexts ? *tags : page.Details;
            // The second set wins wherever it has a text. Say the page has the title "Home" and no
            // description, and the tags are "Welcome" and "Toys": MissingTexts gives "Home" and
            // "Toys", AllTexts gives "Welcome" and "Toys".
            details.TakeFilled(take == MissingTexts ? page.Details : *tags);
            // With MissingTexts the details began as a copy of the fetched tags, so the page's own
            // setting has to be put back.
            details.AutoPopulate = page.Details.AutoPopulate;
            page.Details = details;
            filled += page;
            silences = 0;
        } catch (const Abort &) {
            // Pages finished before the stop remain in filled and are still written below.
            break;
        } catch (const Exception &error) {
            failures += error.text();
            // Only failures that used up the whole timeout count, and only in a row. Timeouts at
            // pages 4, 5 and 6 end the loop; a quick error at page 5 would set the count back to
            // 0.
            silences = patience.hasExpired() ? silences + 1 : 0;
            if (fromHomePage || silences == 3) // else a silent network would take its time for each page
                break;
        }
    }
    Q_EMIT m_session.statusText({});
    QSet<QString> different; // "/index.html" is "/"
    for (const TPage &page : std::as_const(filled))
        different += zqScanUtils::WithoutStartPage(page.Address.endsWith(u'/') ? page.Address + "index.html" : page.Address);
    // One text for a single page, or for two addresses of the same start page, is normal. One text
    // for really different pages is not taken as theirs: filled is emptied, nothing is written,
    // and the message explains why.
    if (!fromHomePage && different.size() > 1 && shown.size() == 1) {
        filled.clear();
        failures.prepend(tr("All pages show the same text. Many public networks do so until you have logged in there with a web browser, and so do sites "
                            "whose pages are filled by scripts."));
    }
    if (!filled.isEmpty())
        write(filled);
    if (failures.isEmpty() || stop.stop_requested())
        return;
    // The copies in the capture keep the message independent of this function's local variables.
    zqStSkinCtrls::askInFront(this, [=, this] {
        QMessageBox box(QMessageBox::Warning, "Sorvane", failures.first() + "\n\n" + tr("What could not be loaded keeps its details."), QMessageBox::Ok, this);
        // With one failure its text is already in the message, so the details are given only for
        // several.
        box.setDetailedText(failures.size() > 1 ? failures.join(u'\n') : QString());
        box.exec();
    });
}

} // namespace

TSetupPage *NewPageDetailsPage(TSession &session)
{
    return new TPageDetailsPage(session);
}

} // namespace Announcer
