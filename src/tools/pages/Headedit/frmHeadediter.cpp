/*
 * Runs the editor's window: the lists of own and competitors' pages on one side, the tabs that
 * show and change the chosen page on the other, with sitemaps and robots.txt beside them. A choice
 * goes through pagesChosen(), which settles unsaved changes first, to showChosen(), which loads
 * the page into the source view. Its text is the one master copy: analyse() derives headings,
 * pictures, links and regions from it, and changes in the lists are written back to it. Meta tags
 * of several pages go straight to the files, on a worker thread under wait(). Whatever leaves a
 * page has to pass leavePage() and leaveMeta() first.
 */
#include "Coreforms/DSAMsg.h"
#include "Coreforms/Plugformbase.h"
#include "Gradecommon/AnData.h"
#include "Headedit/ContentEditor.h"
#include "Headedit/DetailsPage.h"
#include "Headedit/FindReplace.h"
#include "Headedit/KeywordsPage.h"
#include "Headedit/ManageList.h"
#include "Headedit/MetaEditor.h"
#include "Headedit/PageLists.h"
#include "Headedit/PageTags.h"
#include "Headedit/ShowFailedMeta.h"
#include "core/Coreinst.h"
#include "core/Events.h"
#include "core/Jobs.h"
#include "framework/contracts/Host.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqBase/BaseThread.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqRobots/uRobotsFrame.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqScanUtils/UrlParse.h"
#include "zqSitemaps/QuickUpload.h"
#include "zqSitemaps/uSitemapsFrame.h"
#include "zqSourceEdit/FindDialog.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/TypedText.h"
#include "zqdlgs/frmTeach.h"
#include "zqie/PageViewer.h"
#include <QApplication>
#include <QFileInfo>
#include <QMenu>
#include <QMessageBox>
#include <QPointer>
#include <QShortcut>
#include <QTabBar>
#include <mutex>

namespace Headedit {

using namespace std::chrono_literals;
using namespace zqStSkinCtrls;
using zqSourceEdit::FindDialog;

constexpr char DWPrompt[] = "dreamweaver_prompt";

static QIcon modePicture(bool dreamweaver)
{
    return zqStSkins::icon(dreamweaver ? "editor/mode-dw-capability" : "editor/mode-standart");
}

static QString modeName(bool dreamweaver)
{
    return dreamweaver ? tr("Dreamweaver Compatibility Mode") : tr("Standard Mode");
}

// Two kinds of unsaved changes live side by side: those in the source view's document, seen by
// isPageChanged(), and the tags kept by m_meta, which are meant for the files in m_chosen.
// m_chosen and m_current say what is shown, while m_lists may already say what is wanted next.
class THeadediterForm : public Extend<Coreforms::TPluginForm, core::IProjectForm>
{
public:
    using Extend::Extend;
    void StartUp() override;
    void SetProject(const Ref<core::ISiteGeneric> &project) override;
    bool CloseQuery() override;
    bool SaveQuery(const std::function<bool()> &mayAsk) override;
    void DeStartUp() override { m_robots->Finit(); }
    bool IsBusy() const override { return m_sitemaps->Generating(); }

protected:
    bool event(QEvent *event) override;

private:
    // The values are the indexes of m_tabs and m_stack, so makeWebPages() has to add its pages in
    // this order, and places[] in showTab() follows it, too. Headings, Alts and Links must stay
    // neighbours: m_tab - Headings is the index in m_details.
    enum Tab { Setup, MetaTags, Headings, Alts, Links, Content, OptionalTags, FindReplace };

    QWidget *makeWebPages();
    QWidget *makeStatusBar();
    void openProject();
    void readPathMode();
    void showTab();
    void setCompetition(bool competition);
    void showRobots();
    void manageList();
    QWidget *makeFindReplace();

    // The page in the source view: the current one of the list.
    const std::vector<PageRow> &rows() const { return m_lists->isCompetition() ? m_data.competitors() : m_data.pages(); }
    // For own pages only, as it looks into m_data.pages() whichever list is shown. No slash is put
    // between the root and the name.
    QString fileOf(int page) const { return m_data.site().root + m_data.pages()[size_t(page)].fileName; }
    void pagesChosen();
    void showChosen();
    void loadPage(const QString &fileName);
    void openAddress(const QString &address);
    void showPage(const QString &name, const QString &text, const QString &folder);
    void closePage();
    void analyse();
    void showCounts();
    void checkTemplate();
    void chooseDWMode();
    KeepsLocked keepsLocked();
    void setDWMode(bool on);
    void updateProtection();
    void changeDetail(const PageDetail &detail, const QString &text);
    bool isPageChanged() const;
    bool isChangedOutside();
    void lookAgain();
    void takeTyped();
    bool mayLeave(); // the project
    QMessageBox::StandardButton confirm(const QString &question, QMessageBox::StandardButton more = QMessageBox::NoButton,
                                        QMessageBox::StandardButton onEnter = QMessageBox::Yes)
    {
        return QMessageBox::question(this, windowTitle(), question, QMessageBox::Yes | QMessageBox::No | more, onEnter);
    }
    bool leavePage(); // false: the user stays with it
    bool mayCorrectCharset();
    bool savePage();
    void save(); // what the tab shows
    void updateSave();

    // The meta tags of all chosen pages.
    QStringList chosenFiles() const;
    PageMeta shownMeta() const;
    void showMeta();
    bool leaveMeta();
    bool mayChangeAll();
    bool saveMeta();

    using Progress = std::function<bool(int done, int all)>; // false: it is to end
    bool wait(const QString &text, std::function<void(const Progress &progress)> work); // false: stopped before its end

    TmtDat m_data;
    Downloads *m_downloads = nullptr;
    QTabWidget *m_top = nullptr;
    QTabBar *m_tabs = nullptr;
    QStackedWidget *m_stack = nullptr;
    PageLists *m_lists = nullptr;
    KeywordsPage *m_keywords = nullptr;
    MetaEditor *m_meta = nullptr;
    DetailsPage *m_details[3] = {};
    ContentEditor *m_content = nullptr;
    zqSitemaps::TFrameSitemaps *m_sitemaps = nullptr;
    zqRobots::TFrameRobots *m_robots = nullptr;
    FindDialog *m_find = nullptr;
    TFindReplacePanel *m_replace = nullptr;
    std::optional<zqDialogUtils::Closed> m_closed; // while it replaces
    QLabel *m_status = nullptr;
    QWidget *m_gauge = nullptr;
    QToolButton *m_mode = nullptr;

    // An index in rows(), so it means another page once the lists are turned or filled anew; -1
    // when there is none.
    int m_tab = Setup, m_current = -1;
    std::vector<int> m_chosen;
    QString m_file; // or the address of a competitor's page
    QDateTime m_time; // of the file when it was read or written
    QByteArray m_known; // what was in it then
    // Its places count characters in the source view's text as it was when analysed. After a
    // change there analyse() has to run before they are used again.
    PageAnalysis m_page;
    bool m_guessedCharset = false, m_pageMissing = false, m_waiting = false; // for a page from the web
    // m_working is set while wait() has a worker running. Until then choices in the lists are put
    // off, and neither the project nor the window may go.
    bool m_dwMode = false, m_working = false;
    core::Subscription m_settings;
};

void THeadediterForm::StartUp()
{
    Gradecommon::SubscribeGrammar();
    // Needed before makeWebPages(), which hands it to the content editor.
    m_downloads = new Downloads(platform::handleOf(this));
    m_downloads->setParent(this);
    connect(m_downloads, &Downloads::finished, this, [this](const QString &address) {
        // A download may end when the user has long gone on to another page. Only the one still
        // waited for is shown, by the way it was asked for: showChosen() comes to openAddress()
        // again, which now finds the answer.
        if (m_waiting && address == m_file)
            showChosen();
    });
    auto projects = new zqVaxoCtrls::TProjectsBox(*this);
    m_sitemaps = new zqSitemaps::TFrameSitemaps(*this, *projects);
    m_robots = new zqRobots::TFrameRobots(this);
    m_robots->PluginHelper = GetPluginHelper();
    QWidget *status = makeStatusBar();
    m_top = named("pgcXEditorial",
        tabs({{tr("Web Pages"), makeWebPages()}, {tr("Sitemaps"), m_sitemaps}, {tr("Robots.txt"), m_robots}}));
    m_sitemaps->setProperty("helpContext", 2014);
    connect(m_top, &QTabWidget::currentChanged, this, [this, status](int tab) {
        status->setVisible(tab == 0);
        m_find->close();
        showRobots();
    });
    // It would go on replacing in a page that nobody sees.
    connect(this, &TPluginForm::OnPluginFormDeactivate, m_find, &QWidget::close);
    connect(this, &TPluginForm::OnPluginFormActivate, this, &THeadediterForm::lookAgain); // the uploader downloads and edits pages, too
    connect(new QShortcut(QKeySequence::Save, this, nullptr, nullptr, Qt::WidgetWithChildrenShortcut), &QShortcut::activated, this,
        [this] {
            if (m_robots->isVisible()) {
                if (m_robots->Dirty())
                    m_robots->actSaveRobotsTxtExecute();
                return;
            }
            // A shortcut leaves the focus where it is, so text still being typed in a list or
            // field would miss the saving without this.
            takeTyped();
            save();
        });
    zqdlgs::addTeachMe(*m_top, GetPluginHelper()->Info().name);
    setLayout(fill(column({grow(m_top), status}, 0)));
    // The order counts: while a worker runs the change is refused at once, with no question about
    // saving.
    connect(projects, &zqVaxoCtrls::TProjectsBox::OnChangingProject, this, [this](int, bool &allow) { allow = !m_working && mayLeave(); });
    zqUtils::storePlacement(this, "Headediter\\UI",
        {"Panel70", "Panel72", "Panel88", "Panel107", "splMain", "pgcXMain.currentIndex", "pgcXEditorial.currentIndex"});
    // Comes after all the parts are made, since it fills the lists, the robots and sitemaps frames
    // and the mode button.
    openProject();
    // The path mode is stored for the tool, not for the project, so it is read again when the
    // settings change.
    m_settings = {"hubcfg::changes", [this](auto &&...) { readPathMode(); }};
    m_lists->setFocus();
}

QWidget *THeadediterForm::makeWebPages()
{
    m_lists = new PageLists(m_data);
    m_keywords = new KeywordsPage;
    m_meta = new MetaEditor;
    // Only its two halves, importantTags() and optionalTags(), are put into tabs. The editor
    // itself gets the window as its parent.
    m_meta->setParent(this);
    m_content = new ContentEditor(m_downloads);
    for (const DetailsPage::Kind kind : {DetailsPage::Headings, DetailsPage::Images, DetailsPage::Links})
        m_details[kind] = new DetailsPage(kind);

    m_tabs = named("pgcXMain", new QTabBar);
    m_tabs->setProperty("skin", "second");
    m_tabs->setDrawBase(false);
    m_tabs->setExpanding(false);
    m_stack = new QStackedWidget;
    // The tab and its page are added together, so that both get the same index.
    const auto add = [this](const QString &text, QWidget *page, int helpContext) {
        m_tabs->addTab(text);
        page->setProperty("helpContext", helpContext);
        m_stack->addWidget(scrolling(column({grow(page)}), {})); // in a low window
    };
    add(tr("Setup"), m_keywords, 2002);
    add(tr("Meta tags"), m_meta->importantTags(), 2003);
    add(tr("Headings"), m_details[DetailsPage::Headings], 2004);
    add(tr("ALTs"), m_details[DetailsPage::Images], 2005);
    add(tr("Links"), m_details[DetailsPage::Links], 2006);
    add(tr("Content"), m_content, 2007);
    add(tr("Optional Meta tags"), m_meta->optionalTags(), 2008);
    add(tr("Find && Replace"), makeFindReplace(), 2020);

    connect(m_tabs, &QTabBar::currentChanged, this, [this](int tab) {
        // Turning the tab back below raises this signal once more, and it ends here. m_tab still
        // names the old tab while the questions are asked.
        if (tab == m_tab)
            return;
        if (!leavePage() || !leaveMeta()) {
            m_tabs->setCurrentIndex(m_tab);
            return;
        }
        m_tab = tab;
        showTab();
    });
    connect(m_lists, &PageLists::chosen, this, &THeadediterForm::pagesChosen);
    connect(m_lists, &PageLists::competitionWanted, this, &THeadediterForm::setCompetition);
    connect(m_lists, &PageLists::fullPathsWanted, this, [this](bool full) {
        core::Storage()->Section(GetPluginHelper()->Info().name)->Write("Show Full Path", full);
        m_lists->setFullPaths(full);
    });
    connect(m_lists, &PageLists::deleteWanted, this, [this] {
        m_data.removeCompetitor(m_data.competitors()[size_t(m_lists->current())].id);
        m_lists->fill();
        m_lists->setFocus();
        showChosen(); // another one in the same row
    });
    connect(m_keywords, &KeywordsPage::edited, this, [this](const std::array<QString, 3> &keywords) {
        // Keywords belong to the row and not to the page's text, so they are stored at once and
        // need no "Save". rows() makes this work for competitors as well.
        PageRow row = rows()[size_t(m_current)];
        row.keywords = keywords;
        m_data.save(row);
    });
    connect(m_keywords, &KeywordsPage::metaWanted, this,
        [this] { m_keywords->takeMeta(shownMeta().values[Keywords]); });
    connect(m_meta, &MetaEditor::save, this, &THeadediterForm::save);
    connect(m_lists, &PageLists::uploadWanted, this, [this] {
        if (!leavePage() || !leaveMeta()) // only what is saved can be uploaded
            return;
        // The fields are filled anew, since the answer may have been to save the tags or to give
        // them up.
        showMeta();
        zqSitemaps::QuickUpload(GetSiteGeneric()->GetId(), m_data.pagesFolder(), this);
    });
    connect(m_lists, &PageLists::manageWanted, this, &THeadediterForm::manageList);
    connect(m_content, &ContentEditor::save, this, &THeadediterForm::save);
    // Decides for each match what is written in its place; an empty result means that nothing may
    // be. In the source view the user sees the code, so the text goes in as it is; elsewhere
    // Fitting() has to adapt it to the place.
    m_find = new FindDialog(m_content->source(),
        [this](const QString &text, const QString &with, int from, int length) -> std::optional<QString> {
            // The length is handed over, too, so that the whole match is looked at and not just
            // its first character.
            if (m_dwMode && InLockedRegion(from, m_page.regions, length))
                return {};
            const bool inSource = m_content->focusWidget() == m_content->source();
            const QString match = text.sliced(from, length);
            const bool isTyped = zqUTF::DecodeAmpersand(match) == match; // else "Ben's" has found "Ben&#39;s", in a string perhaps
            return inSource && isTyped ? with : Fitting(text, with, from, from + length, inSource);
        });
    connect(m_find, &FindDialog::found, m_content->preview(), &PagePreview::SyncSourceToPreview);
    connect(m_content, &ContentEditor::find, this, [this] { m_find->find(!m_lists->isCompetition()); });
    connect(m_content, &ContentEditor::findNext, this, [this](bool backward) { m_find->findNext(backward); });
    connect(m_content->source()->document(), &QTextDocument::modificationChanged, this, &THeadediterForm::updateSave);
    // Typing one letter gives removed 0 and added 1, so the regions are found again at once, as
    // the protection asks for them by place. Writing "xyz" over "abc" gives 3 and 3 and moves
    // nothing behind it.
    connect(m_content->source()->document(), &QTextDocument::contentsChange, this, [this](int, int removed, int added) {
        if (removed != added && !m_page.regions.empty()) // their places move
            m_page.regions = FindTemplateRegions(m_content->source()->text());
    });
    for (DetailsPage *page : m_details) {
        connect(page, &DetailsPage::save, this, &THeadediterForm::save);
        // The lists have no undo of their own: a change made there is a change of the source text,
        // so it is undone there, and the lists are derived anew.
        connect(page, &DetailsPage::undo, this, [this] {
            m_content->source()->undo();
            analyse();
            showCounts();
        });
        connect(page, &DetailsPage::focused, this, [this](const PageDetail &detail) {
            if (m_content->preview()->hasFocus()) // what is typed there next would replace this one
                return;
            m_content->source()->select(detail.place, detail.place + detail.length);
            m_content->preview()->SyncSourceToPreview();
            // The viewer finds by text and not by place. Line breaks and runs of spaces in the
            // source are shown as one space, hence simplified().
            if (m_lists->isCompetition())
                m_content->viewer()->find(detail.text.simplified());
        });
        connect(page, &DetailsPage::edited, this, &THeadediterForm::changeDetail);
    }
    // Follows what is typed in the preview beside a list. Only the list in view is refreshed here;
    // the others get the new state from analyse(), as on saving or loading.
    connect(m_content->preview(), &PagePreview::refreshed, this, [this] {
        if (m_tab < Headings || m_tab > Links || !m_content->preview()->hasFocus())
            return;
        m_page = AnalysePage(m_content->source()->text());
        m_details[m_tab - Headings]->show(m_page);
    });
    auto views = named("splMain", split(Qt::Horizontal, {m_lists, m_stack}));
    views->setStretchFactor(1, 1);
    views->setSizes({372, 1000});
    auto bar = row({m_tabs, stretch});
    bar->setContentsMargins(8, 6, 8, 0);
    views->setContentsMargins(8, 8, 8, 8);
    auto all = column({bar, grow(views)}, 0);
    return panel(all);
}

QWidget *THeadediterForm::makeFindReplace()
{
    // Called when the panel needs its pages, so it gives the choice of that moment. Competitors'
    // pages can't be written, so for them the list is empty.
    m_replace = new TFindReplacePanel(platform::handleOf(this),
        [this] {
            return ReplacePages{m_lists->isCompetition() ? QStringList() : chosenFiles(), m_data.site().root,
                GetSiteGeneric()->GetId(), keepsLocked()};
        });
    connect(m_replace, &TFindReplacePanel::started, this, [this] {
        // Closed until the end, so that neither the tab nor the chosen pages can change while
        // files are being replaced in.
        m_closed.emplace(QList<QWidget *>{m_tabs, m_lists});
        m_gauge->show();
    });
    connect(m_replace, &TFindReplacePanel::finished, this, [this](const QStringList &changed) {
        m_closed.reset();
        m_gauge->hide();
        // The page in view is out of date once its file was changed. The copy of m_file matters:
        // loadPage() takes a reference, and closePage() clears m_file on a failure, which would
        // wipe the name it is about to put back.
        if (changed.contains(m_file))
            loadPage(QString(m_file));
        workDone();
    });
    return m_replace;
}

QWidget *THeadediterForm::makeStatusBar()
{
    m_status = styled("status", new QLabel);
    m_gauge = panel(fill(row({gauge(120), styled("status", new QLabel(tr("Processing...")))})));
    // Shared by three kinds of waiting: wait(), the replacing in files, and a competitor's page
    // that is still being downloaded.
    m_gauge->hide();

    m_mode = named("btnDWprompt", skinned("status", new QToolButton));
    m_mode->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    m_mode->setAutoRaise(true);
    m_mode->setPopupMode(QToolButton::InstantPopup);
    auto menu = new QMenu(m_mode);
    for (const bool on : {true, false})
        menu->addAction(modePicture(on), modeName(on), this, [this, on] { setDWMode(on); });
    menu->addSeparator();
    QAction *prompt = menu->addAction(tr("Always prompt for mode selection"));
    prompt->setCheckable(true);
    // Set each time the menu opens, since the setting belongs to the project and chooseDWMode()
    // may have changed it meanwhile.
    connect(menu, &QMenu::aboutToShow, this, [this, prompt] { prompt->setChecked(m_data.site().promptDWMode); });
    connect(prompt, &QAction::triggered, this, [this](bool on) {
        SiteParams site = m_data.site();
        site.promptDWMode = on;
        m_data.saveSite(site);
    });
    m_mode->setMenu(menu);

    QWidget *made = statusLine({m_status, stretch, m_gauge, m_mode});
    made->layout()->setContentsMargins(12, 0, 8, 0); // the button has a margin of its own
    return made;
}

void THeadediterForm::SetProject(const Ref<core::ISiteGeneric> &project)
{
    // Has to come before the new project is set: keywords just typed are written to the row of the
    // old one.
    takeTyped();
    SetSiteGeneric(project);
    openProject();
}

void THeadediterForm::openProject()
{
    const auto project = GetSiteGeneric();
    // The old page and its tags are dropped without a question. Those who change the project in
    // its box have been asked by mayLeave() before.
    closePage();
    m_meta->forgetChanges();
    m_data.open(project ? project->GetId() : 0);
    m_lists->fill(); // before anything asks for the old rows
    // The stored mode counts only if the user isn't to be asked. With dwMode and promptDWMode both
    // on, the project starts in standard mode, and the first template page brings up the question
    // in checkTemplate().
    setDWMode(!m_data.site().promptDWMode && m_data.site().dwMode);
    m_lists->setCompetition(false);
    readPathMode();
    m_replace->clearReport();
    m_robots->SiteId = project ? project->GetId() : 0;
    m_robots->SiteUrl = project ? project->GetUrl() : QString();
    // Marks the frame as not yet filled, so that showRobots() calls Init() for the new site, not
    // just a refresh of the folder tree.
    m_robots->Initialized = m_robots->Modified = false;
    m_sitemaps->SetProject(m_robots->SiteId, project ? project->GetDescription() : QString(), m_robots->SiteUrl);
    QMetaObject::invokeMethod(this, &THeadediterForm::showRobots, Qt::QueuedConnection); // it may ask, so not before the window is there
    if (m_data.pages().empty() && m_data.competitors().empty())
        m_tabs->setCurrentIndex(Setup);
    // Called in any case, because setCurrentIndex() gives no signal when Setup is the current tab
    // already.
    showTab();
}

void THeadediterForm::readPathMode()
{
    m_lists->setFullPaths(core::Storage()->Section(GetPluginHelper()->Info().name)->Read("Show Full Path", false).toBool());
}

void THeadediterForm::showRobots()
{
    // Does its work only when the tab is in front, so a project's robots.txt is first read when
    // somebody turns to it. isVisibleTo() also holds while the window itself isn't shown yet. The
    // id 0 means no project.
    if (!m_robots->isVisibleTo(this) || !m_robots->SiteId)
        return;
    m_robots->SiteFolder = m_data.site().root;
    if (m_robots->Initialized)
        m_robots->RefreshShellTree();
    else
        m_robots->Init();
}

void THeadediterForm::manageList()
{
    // Noted first, as leaveMeta() leaves no changes behind when it succeeds.
    const bool hadTags = !m_meta->changes().empty();
    if (!leavePage() || !leaveMeta())
        return;
    if (hadTags)
        showMeta(); // as they are saved now
    if (!ManageList(m_data, m_lists->isCompetition(), GetSiteGeneric()->GetUrl(), m_lists->hasFullPaths()))
        return;
    // The rows may have moved, so an index no longer tells which page was open. With m_file
    // cleared, showChosen() loads whatever is current now.
    closePage();
    m_lists->fill();
    m_lists->setFocus();
    showChosen();
}

void THeadediterForm::showTab()
{
    m_find->close();
    if (m_stack->isAncestorOf(QApplication::focusWidget()))
        m_lists->setFocus(); // or it would jump anywhere
    m_stack->setCurrentIndex(m_tab);
    // Replacing works on own files only, so the lists turn back to them. The competitor's page is
    // closed, else it would stay as the shown one.
    if (m_tab == FindReplace && m_lists->isCompetition()) {
        m_lists->setCompetition(false);
        closePage();
    }
    m_lists->setCompetitionAllowed(m_tab != FindReplace);
    const bool forMany = m_tab == MetaTags || m_tab == OptionalTags || m_tab == FindReplace;
    m_lists->setUse(m_tab == Setup ? PageLists::ForSetup : forMany ? PageLists::ForManyPages : PageLists::ForOnePage);
    // By the values of Tab: where each one wants the preview. There is a single preview, which is
    // moved from tab to tab; nullptr stands for a tab without one.
    QWidget *const places[] = {m_keywords->previewPlace(), nullptr, m_details[DetailsPage::Headings]->previewPlace(), nullptr,
        m_details[DetailsPage::Links]->previewPlace(), m_content->previewPlace(), nullptr, nullptr};
    if (places[m_tab])
        m_content->showPreviewIn(places[m_tab]);
    // Needed even if the page stays the same, since on Setup it is read-only and on the other tabs
    // it may not be.
    updateProtection();
    showChosen();
    if (m_tab >= Headings && m_tab <= Links)
        m_details[m_tab - Headings]->showFocused();
}

void THeadediterForm::setCompetition(bool competition)
{
    // The lists have turned already; what was chosen belongs to the other one, which has to be there while it is left.
    m_lists->setCompetition(!competition);
    // When the user stays, the lists have been turned back already and nothing else has changed.
    if (!leavePage() || !leaveMeta())
        return;
    m_find->close();
    m_lists->setCompetition(competition);
    closePage();
    showChosen();
}

void THeadediterForm::pagesChosen()
{
    if (m_working) // then it is asked again
        return;
    // Also ends the calls that come from putting the old choice back below.
    if (m_lists->selected() == m_chosen && m_lists->current() == m_current)
        return;
    const auto pages = m_lists->selected();
    const int current = m_lists->current();
    // Only a change of the current page ends the typing. This must come before isPageChanged(),
    // which wouldn't know of text still in a field.
    if (current != m_current)
        takeTyped();
    const bool leavesPage = current != m_current && isPageChanged();
    if (leavesPage || !m_meta->changes().empty()) { // the questions are about what was chosen before
        m_lists->select(m_chosen, m_current);
        // Adding a page to the choice keeps the current one, so its text needs no question. The
        // tags do: going from {3} to {3, 4} would send changes typed for one file into two.
        if ((leavesPage && !leavePage()) || !leaveMeta())
            return;
        m_lists->select(pages, current);
    }
    showChosen();
}

// Brings the window in line with the lists, and can be called again at any time: an own page is
// loaded only if it is another file, or if it was changed on the disk and has no unsaved changes
// here. Without a current row it closes the page.
void THeadediterForm::showChosen()
{
    m_chosen = m_lists->selected();
    m_current = m_lists->current();
    if (m_current < 0)
        closePage();
    else if (m_lists->isCompetition())
        openAddress(rows()[size_t(m_current)].url);
    else if (fileOf(m_current) != m_file || (isChangedOutside() && !isPageChanged()))
        loadPage(fileOf(m_current));
    m_keywords->setKeywords(m_current < 0 ? PageRow().keywords : rows()[size_t(m_current)].keywords, !m_file.isEmpty());
    if (m_tab == MetaTags || m_tab == OptionalTags)
        showMeta();
    showCounts();
    m_replace->updateButtons();
    m_status->setText(m_lists->status());
}

// Another time alone tells nothing: a network drive may put in its server's some seconds after the file was written.
bool THeadediterForm::isChangedOutside()
{
    // A folder that gives no answer within two seconds counts as unchanged, so that a lost network
    // drive doesn't hold up the window.
    if (m_lists->isCompetition() || !platform::responds(QFileInfo(m_file).path(), 2s))
        return false;
    const QDateTime time = QFileInfo(m_file).lastModified();
    // The same time is enough to call the file unchanged. With another time the bytes decide, and
    // if they are equal the new time is kept, so that the next look needn't read the file again.
    if (time == m_time)
        return false;
    try {
        if (platform::readFile(m_file) != m_known)
            return true;
    } catch (const Exception &) { // it is gone
        return true;
    }
    m_time = time;
    return false;
}

// Somebody comes back from another program or tool, which may have saved the page.
void THeadediterForm::lookAgain()
{
    // Unsaved text or tags win over the file: nothing is loaded then, and savePage() asks before
    // it overwrites the other program's work. The call is queued, so it runs after the activation
    // has been dealt with.
    if (!m_file.isEmpty() && !m_working && isChangedOutside() && !isPageChanged() && m_meta->changes().empty())
        QMetaObject::invokeMethod(this, &THeadediterForm::showChosen, Qt::QueuedConnection);
}

bool THeadediterForm::event(QEvent *event)
{
    if (event->type() == QEvent::WindowActivate)
        lookAgain();
    return Extend::event(event);
}

void THeadediterForm::loadPage(const QString &fileName)
{
    try {
        RequireFolder(fileName);
        // The time is taken before the contents. If another program writes in between, the file
        // has a later time than m_time, and isChangedOutside() looks at it again.
        m_time = QFileInfo(fileName).lastModified();
        m_known = platform::readFile(fileName);
        const PageText page = LoadPage(fileName);
        showPage(fileName, page.text, QFileInfo(fileName).path());
        // After showPage(), which resets the flag. checkTemplate() needs the regions found there,
        // and m_current for the row.
        m_guessedCharset = page.guessedCharset;
        checkTemplate();
    } catch (...) {
        // Closing clears the name, the flag and the rights, so they are set after it. With the
        // name kept, showChosen() doesn't try the same unreadable file each time, and
        // m_pageMissing makes the empty view read-only.
        closePage();
        m_file = fileName;
        m_pageMissing = true;
        updateProtection();
        LogPageError(GetSiteGeneric()->GetId(), fileName);
        return;
    }
    if (m_guessedCharset)
        QMessageBox::information(this, windowTitle(),
            tr("Page being opened is encoded in an unknown charset. Sorvane will automatically write the proper charset "
               "value into your page. This will help to display page correctly, edit and save the modifications."));
}

void THeadediterForm::openAddress(const QString &address)
{
    QString url = address;
    if (!url.contains("://"))
        url = (QFileInfo::exists(url) ? "file://" : "http://") + url;
    // While the page is awaited this doesn't hold, so that the call after the download gets
    // through to the answer.
    if (url == m_file && !m_waiting)
        return;
    closePage();
    m_file = url;
    if (url.startsWith("file://")) {
        const QString fileName = url.mid(7);
        showPage(url, LoadPage(fileName).text, QFileInfo(fileName).path());
        return;
    }
    const platform::HttpAnswer *answer = m_downloads->get(url);
    // No answer yet: the page stays empty, and the signal of m_downloads leads back here.
    m_waiting = !answer;
    m_gauge->setVisible(m_waiting);
    if (m_waiting)
        return;
    // A copy, because forget() below may drop the stored answer that the pointer refers to.
    const platform::HttpAnswer page = *answer;
    const QString question = zqScanUtils::WhatIsAskedFirst({.Url = url, .FinalUrl = page.url});
    // Whole-number division: 200 and 204 give 2, 404 gives 4. An answer that failed, or that came
    // from another domain, is forgotten, so the next visit asks the server again.
    const bool isRead = page.status / 100 == 2 && question.isEmpty();
    if (!isRead || zqScanUtils::GetSiteDomain(page.url) != zqScanUtils::GetSiteDomain(url)) // as a hotel's log-in page
        m_downloads->forget(url);
    if (!isRead) {
        const QString reason = question.isEmpty() ? page.text : question;
        const QString told = (tr("can't open URL %1").arg(platform::readableUrl(address)) + u'\n' + reason).trimmed();
        // m_file keeps the address, so the message isn't repeated whenever showChosen() runs for
        // the same row.
        return askInFront(this, [this, told] { QMessageBox::warning(this, windowTitle(), told); });
    }
    showPage(url, zqUTF::PageToUnicode(page.body, page.head.charset()), page.url);
}

// Puts a text into all the views. It resets m_pageMissing and m_guessedCharset, so whoever wants
// them set has to do it afterwards. An empty name stands for no page.
void THeadediterForm::showPage(const QString &name, const QString &text, const QString &folder)
{
    m_file = name;
    m_pageMissing = m_guessedCharset = false;
    if (!name.isEmpty()) // its pictures
        m_downloads->forgetFailed();
    const QString root = m_lists->isCompetition() ? QString() : m_data.site().root;
    // The folders are set before the text and the refresh, which need them to find the page's
    // pictures.
    m_content->preview()->setSources(folder, root);
    // The slash makes the folder a base for relative addresses: from "/site/a/" the picture
    // "b.png" is "/site/a/b.png", while from "/site/a" it would be "/site/b.png".
    m_details[DetailsPage::Images]->setPlace(folder.contains("://") ? QUrl(folder) : QUrl::fromLocalFile(folder + '/'), root);
    m_content->source()->setSource(text);
    m_content->preview()->RefreshPreview();
    m_content->viewer()->load(name, root);
    analyse();
    // After analyse(), since the protection depends on the regions found there.
    updateProtection();
}

void THeadediterForm::closePage()
{
    // Reset here, so a download that is still under way no longer leads to showChosen() when it
    // ends.
    m_waiting = false;
    m_gauge->hide();
    m_file.clear();
    showPage({}, {}, {});
    m_meta->clear();
}

void THeadediterForm::analyse()
{
    const QString text = m_content->source()->text();
    m_page = AnalysePage(text);
    for (DetailsPage *page : m_details)
        page->show(m_page);
}

void THeadediterForm::showCounts()
{
    QStringList keywords;
    // Without a text there is nothing to count in, so no keywords are handed on, instead of a
    // count of none for each.
    const bool isUnknown = m_content->source()->document()->isEmpty(); // a page that isn't there, or not yet
    for (const QString &keyword : m_current < 0 || isUnknown ? PageRow().keywords : rows()[size_t(m_current)].keywords) {
        if (!keyword.trimmed().isEmpty())
            keywords += keyword.trimmed();
    }
    m_meta->setKeywords(keywords);
    m_content->setKeywords(keywords);
    // The page is parsed just for the list in view. Another one gets its counts when showTab()
    // comes here by way of showChosen().
    if (m_tab >= Headings && m_tab <= Links) {
        JXHtmlLib::TjxWideHTMLParser parser;
        parser.Parse(MarkupOf(m_content->source()->text()));
        m_details[m_tab - Headings]->countKeywords(keywords, parser);
    }
}

void THeadediterForm::updateProtection()
{
    const bool readOnly = m_lists->isCompetition() || m_pageMissing || m_file.isEmpty();
    // On Setup the page is only shown: nobody would see there that it has changed, or could save it.
    m_content->setProtected(readOnly || m_tab == Setup, m_dwMode && !m_page.regions.empty()
        ? std::function([this](int place) { return InLockedRegion(place, m_page.regions); }) : nullptr);
    m_content->setLookedAt(m_tab == Setup || m_lists->isCompetition());
    for (DetailsPage *page : m_details)
        page->setProtected(readOnly, m_dwMode);
    m_meta->setReadOnly(readOnly);
    updateSave();
}

void THeadediterForm::updateSave()
{
    m_content->setChanged(isPageChanged());
    for (DetailsPage *page : m_details)
        page->setChanged(isPageChanged());
}

void THeadediterForm::checkTemplate()
{
    PageRow row = m_data.pages()[size_t(m_current)];
    // True when the two disagree: a row marked as a template whose page has no regions, or an
    // unmarked one whose page has some. Turning the mark over then makes it right in both cases.
    if (row.isTemplate == m_page.regions.empty()) {
        row.isTemplate = !row.isTemplate;
        m_data.save(row);
        m_lists->refresh();
    }
    if (row.isTemplate && !m_dwMode)
        chooseDWMode();
}

void THeadediterForm::chooseDWMode()
{
    // Without the prompt the project's stored choice is applied silently. With it the answer is
    // stored along with the state of the prompt, so a user who wants no more questions gets this
    // answer from then on.
    SiteParams site = m_data.site();
    if (site.promptDWMode) {
        Coreforms::DSAIdentsSetState(DWPrompt, true); // the one state serves all projects, each of which has its own choice
        const QString text = tr("Regions recognized as Dreamweaver template areas were detected on this page. To prevent "
                                "critical areas from being accidentally deleted or changed, the Dreamweaver compatibility mode is "
                                "recommended, so that only 'editable' regions on this page are modified during operations.\n\n"
                                "Enable the Dreamweaver compatibility mode?");
        site.dwMode = Coreforms::DSAMessage(DWPrompt, QMessageBox::Information, windowTitle(), text,
                          QMessageBox::Yes | QMessageBox::No, QMessageBox::NoButton, this) == QMessageBox::Yes;
        site.promptDWMode = Coreforms::DSAIdentsGetState(DWPrompt);
        m_data.saveSite(site);
    }
    setDWMode(site.dwMode);
}

// Any thread.
KeepsLocked THeadediterForm::keepsLocked()
{
    // The answer is known already, and copied into the function, so the worker doesn't read the
    // form.
    if (m_dwMode || !m_data.site().promptDWMode)
        return [on = m_dwMode] { return on; };
    struct Answer
    {
        std::once_flag asked;
        bool on = true; // also when nobody is there to answer
    };
    // The copies of this function share one Answer through the pointer. The first call asks,
    // others wait in call_once for the result, and so one run has one question at most. If the
    // window is gone, `on` stays true and locked regions are kept.
    return [window = QPointer<QWidget>(this), answer = std::make_shared<Answer>()] {
        std::call_once(answer->asked, [&] {
            askFromWorker(window, [&] {
                auto &form = static_cast<THeadediterForm &>(*window);
                form.chooseDWMode();
                answer->on = form.m_dwMode;
            });
        });
        return answer->on;
    };
}

void THeadediterForm::setDWMode(bool on)
{
    // Changes the mode for the window only. What is to be remembered for the project is saved by
    // chooseDWMode().
    m_dwMode = on;
    m_mode->setIcon(modePicture(on));
    m_mode->setText(modeName(on));
    m_meta->setKeepLocked(on);
    updateProtection();
}

bool THeadediterForm::isPageChanged() const
{
    // A competitor's page is never changed in this sense, so it can be left without a question.
    return !m_file.isEmpty() && !m_lists->isCompetition() && m_content->source()->document()->isModified();
}

// What is just being typed in a list or a field counts, and belongs to the page that is still there.
void THeadediterForm::takeTyped()
{
    m_keywords->takeTyped();
    for (DetailsPage *page : m_details)
        page->takeTyped();
}

bool THeadediterForm::leavePage()
{
    takeTyped();
    if (!isPageChanged())
        return true;
    // "No" loads the file again, which throws the changes away; the name is copied, as loadPage()
    // may clear m_file. False comes from Cancel and also from a saving that failed or was called
    // off, so the text stays.
    switch (confirm(tr("Save changes in %1?").arg(m_file), QMessageBox::Cancel)) {
    case QMessageBox::Yes: return savePage();
    case QMessageBox::No: loadPage(QString(m_file)); return true;
    default: return false;
    }
}

bool THeadediterForm::mayCorrectCharset()
{
    return confirm(tr("Page being saved was encoded in an unknown charset. Sorvane has automatically written the proper charset "
                  "value into your page. This helps to display page correctly, edit and save the modifications.\n"
                  "Do you want to save changes?"))
        == QMessageBox::Yes;
}

bool THeadediterForm::savePage()
{
    // Asked before anything is written, and Enter means "No", so that the other program's work
    // isn't lost by a hasty key.
    if (isChangedOutside() && QFileInfo(m_file).dir().exists() // else its disk is away, as writing will tell
        && confirm(tr("%1 was changed by another program. Do you want to overwrite it?").arg(m_file), {}, QMessageBox::No) != QMessageBox::Yes)
        return false;
    if (m_guessedCharset && !mayCorrectCharset())
        return false;
    try {
        SavePage(m_file, m_content->source()->source());
        // Time and bytes are taken from the written file. Otherwise the window's own saving would
        // look like a change from outside at the next look.
        m_time = QFileInfo(m_file).lastModified();
        m_known = platform::readFile(m_file);
    } catch (const Exception &error) {
        QMessageBox::critical(this, windowTitle(), error.text());
        return false;
    }
    // Gives modificationChanged, by which updateSave() turns the "Save" buttons off.
    m_content->source()->document()->setModified(false);
    m_content->viewer()->load(m_file, m_data.site().root);
    analyse();
    return true;
}

void THeadediterForm::save()
{
    // Asked before the saving, which disables the button and so moves the focus away.
    const bool byButton = qobject_cast<QPushButton *>(QApplication::focusWidget());
    // One call saves one kind of change: the page's text if it has changed, else the tags. The
    // tags are read again only if they were written.
    if (isPageChanged())
        savePage();
    else if (!m_meta->changes().empty() && mayChangeAll() && saveMeta())
        showMeta();
    if (byButton) // it can't be pressed again
        m_lists->setFocus();
}

// The user has changed a heading, picture or link in its list.
void THeadediterForm::changeDetail(const PageDetail &detail, const QString &text)
{
    const QString question = tr("You try to change data in the read-only area of the Dreamweaver templates.\n"
                                "Are you sure you want to continue?");
    // With the mode on, a locked place is left alone without a word. In standard mode the user may
    // decide to change it.
    if (detail.locked && (m_dwMode || confirm(question) != QMessageBox::Yes))
        return;
    QString written = text;
    // Headings and link texts stand between tags, the other kinds are values of attributes. There
    // a quote would end the value early, so 5" disk is written as "5&quot; disk", with new quotes
    // around it.
    if (detail.kind != PageDetail::Heading && detail.kind != PageDetail::TextLink)
        written = '"' + AroundCode(written, [](QString part) { return part.replace('"', "&quot;"); }) + '"';
    // The place comes from the last analysis. A longer or shorter text moves what lies behind it,
    // hence the new analysis right after.
    m_content->source()->replace(detail.place, detail.length, detail.before + written);
    m_content->preview()->RefreshPreview(); // a click there may have ended the change
    analyse();
    showCounts();
}

// The window shows what it does, and can't be used until it is done.
bool THeadediterForm::wait(const QString &text, std::function<void(const Progress &progress)> work)
{
    platform::Event ended(platform::Event::Manual); // not an event loop, which the program's end would stop while the work goes on
    // Set by the button "Cancel" and read on the worker thread, therefore atomic.
    std::atomic<bool> stopped = false;
    bool whole = false;
    std::exception_ptr error;
    m_working = true;
    m_gauge->show();
    {
        const zqDialogUtils::Closed closed({m_top});
        zqDialogUtils::Splash splash(text, tr("Cancel"), [&stopped] { stopped = true; }, this);
        const auto watched = [&](zqBase::TBaseThread &thread) {
            // Keeps a refusal: once progress has returned false it goes on doing so, and that
            // becomes the result. A "Cancel" after the last call of progress changes nothing, as
            // the work is done then.
            bool goesOn = true;
            try {
                work([&](int done, int all) {
                    // In per cent, 3 of 8 gives 37. With nothing to do, max() keeps it from
                    // dividing by zero.
                    splash.setProgress(done * 100 / std::max(all, 1));
                    return goesOn = goesOn && !stopped && !thread.GetStopped();
                });
            } catch (...) {
                error = std::current_exception();
            }
            return goesOn;
        };
        // A job that ended without a result counts as stopped. The locals can be used by
        // reference, because this method doesn't return before `ended` is set.
        core::runJob(platform::handleOf(this), watched, [&](const std::optional<bool> &result) {
            whole = result.value_or(false);
            ended.set();
        });
        platform::waitFor(ended); // CloseQuery() keeps the window meanwhile
    }
    m_working = false;
    m_gauge->hide();
    // Choices made meanwhile were ignored by pagesChosen(), so it is called again. It is queued
    // and comes after m_working is reset, else it would be ignored once more.
    QMetaObject::invokeMethod(this, [this] { pagesChosen(); }, Qt::QueuedConnection);
    workDone();
    // An error of the worker is thrown on in the window's thread, after the gauge and the locks
    // are gone.
    if (error)
        std::rethrow_exception(error);
    return whole;
}

QStringList THeadediterForm::chosenFiles() const
{
    QStringList files;
    for (const int page : m_chosen)
        files += fileOf(page);
    // Without a choice of several the current page stands for itself; without that, too, the list
    // is empty. Only for own pages, as fileOf() is.
    return files.isEmpty() && m_current >= 0 ? QStringList{fileOf(m_current)} : files;
}

PageMeta THeadediterForm::shownMeta() const
{
    // Read from the source view and not from the file, so unsaved changes of the page are
    // included.
    PageMeta meta = MetaOfText(m_content->source()->text());
    for (QString &value : meta.values) {
        if (m_lists->isCompetition() && MarkupOf(value) != value) // copied into a page of the user's, his server would run it
            value.replace('<', "&lt;").replace('{', "&#123;");
    }
    return meta;
}

void THeadediterForm::showMeta()
{
    std::vector<PageMeta> pages;
    // One page is taken from the source view, without a worker. Several are read from their files,
    // and what isn't saved in the source view isn't seen there.
    if (m_lists->isCompetition() || m_chosen.empty() || m_chosen == std::vector{m_current}) {
        pages.push_back(shownMeta());
    } else {
        const bool whole = wait(tr("Analyzing meta tags... Please wait."), [&, files = chosenFiles()](const Progress &progress) {
            for (const QString &file : files) {
                if (!progress(int(pages.size()), int(files.size())))
                    break;
                try {
                    pages.push_back(AnalyzePageMeta(file));
                } catch (const Exception &) { // it is missing: then it has no tags that could differ
                }
            }
        });
        // The choice shrinks to the current page. pagesChosen(), queued by wait(), sees that and
        // has the tags of this one shown.
        if (!whole) // what the others have is unknown, so nothing is changed in them
            return m_lists->select({m_current}, m_current);
    }
    if (pages.empty()) // none could be read
        pages.emplace_back();
    // The third argument is true for the first page alone, where the values start anew; the
    // following pages are added to it.
    for (size_t page = 0; page < pages.size(); ++page) {
        for (int tag = 0; tag < MetaTagCount; ++tag)
            m_meta->ShowTagValue(MetaTag(tag), pages[page].values[size_t(tag)], !page, pages[page].locked[size_t(tag)]);
    }
    m_meta->UpdateTemplateMarkers();
}

bool THeadediterForm::leaveMeta()
{
    if (m_meta->changes().empty())
        return true;
    const QStringList files = chosenFiles();
    // For one file Enter saves. For several it cancels, since that writes to files which aren't in
    // view.
    const auto answer = confirm(files.size() == 1 ? tr("Save changes in %1?").arg(files.first())
        : zqdlgs::Naming(tr("Save changes in the %1 selected files?").arg(files.size()), files),
        QMessageBox::Cancel, files.size() == 1 ? QMessageBox::Yes : QMessageBox::Cancel);
    if (answer == QMessageBox::Yes)
        return saveMeta();
    if (answer == QMessageBox::No)
        m_meta->forgetChanges();
    return answer != QMessageBox::Cancel;
}

// All pages that were chosen for another change still are. What is mostly meant for one would take them out of the search engines.
bool THeadediterForm::mayChangeAll()
{
    // Compared with the names of the changes. With two files a new "Keywords" is saved at once,
    // while a new "Title" first brings up the question that names them.
    static const QStringList ofOne{"Title", "Description", "Robots", "Refresh"};
    const QStringList files = chosenFiles();
    return files.size() == 1 || std::ranges::none_of(m_meta->changes(), [](const TagChange &change) { return ofOne.contains(change.name); })
        || zqdlgs::MayLose(this, windowTitle(), tr("Save changes in the %1 selected files?").arg(files.size()) + u' ' + tr("This can't be undone."), files);
}

bool THeadediterForm::saveMeta()
{
    std::vector<MetaFailure> failures;
    const QStringList files = chosenFiles();
    // Made here, in the window's thread, because it reads the mode and the project's settings. The
    // worker only calls the result.
    const KeepsLocked keeps = keepsLocked();
    bool mayWrite = true;
    const bool whole = wait(tr("Saving meta tags... Please wait."), [&](const Progress &progress) {
        failures = SaveMeta(files, m_meta->changes(), {
            .project = GetSiteGeneric()->GetId(),
            .keepsLocked = keeps,
            .progress = [&](int page) { return progress(page, int(files.size())); },
            .correctCharset = [&](const QString &) {
                // Asked for each such page until the first "No", which then holds for the
                // remaining ones and makes the whole saving count as not done.
                if (mayWrite)
                    askFromWorker(this, [&] { mayWrite = mayCorrectCharset(); });
                return mayWrite;
            },
        });
    });
    // The changes stay in the editor, so they can be saved again or given up.
    if (!whole || !mayWrite)
        return false;
    // Tags that are locked or have no head to go to don't spoil the success, as long as some were
    // written. Two changes in three files can fail six times: with six failures nothing has been
    // written at all, with five something has.
    const bool isWritten = !std::ranges::count(failures, MetaFailure::NotWritten, &MetaFailure::reason)
        && failures.size() < m_meta->changes().size() * size_t(files.size()) // else what was typed is nowhere but here
        && std::ranges::any_of(files, [](const QString &file) { return QFile::exists(file); }); // their folder may have vanished
    if (isWritten)
        m_meta->changesSaved();
    // The source view still has the text from before the tags were written. Saving that later
    // would undo them.
    if (isWritten && files.contains(m_file))
        loadPage(QString(m_file));
    if (!failures.empty())
        ShowFailedChanges(this, failures, m_data.site().root);
    return isWritten;
}

// The tags come last: nobody stays once they are saved or given up.
bool THeadediterForm::mayLeave()
{
    if (m_replace->running()) {
        QMessageBox::warning(this, windowTitle(),
            tr("%1 cannot be closed while Find & Replace is running").arg(GetPluginHelper()->Info().name));
        return false;
    }
    const bool keepsRules = core::Host()->sessionEnds(); // its button "Save" waits for the next time
    // The first refusal ends the row, so nobody is asked about the page after deciding to stay
    // with robots.txt.
    return (keepsRules || m_robots->Leave()) && leavePage() && leaveMeta();
}

bool THeadediterForm::SaveQuery(const std::function<bool()> &mayAsk)
{
    if (m_working || m_replace->running())
        return true;
    takeTyped();
    // mayAsk is called only if something is unsaved, and without its consent the changes are
    // passed over. False means that the user stays or that the saving failed.
    return (!isPageChanged() && m_meta->changes().empty()) || !mayAsk() || (leavePage() && leaveMeta());
}

bool THeadediterForm::CloseQuery()
{
    const bool sessionEnds = core::Host()->sessionEnds();
    const bool isWriting = m_working || (sessionEnds && m_replace->replacesAll()); // else half of the pages would stay as they were
    if (isWriting || m_sitemaps->Generating()) {
        if (QMdiSubWindow *place = toolBehindOthers(this); place && isWriting) { // its questions wait for that
            place->show();
            place->mdiArea()->setActiveSubWindow(place);
        }
        closeWhenDone();
        // Only the sitemaps are told to stop. A worker under wait() goes on to its end, and false
        // keeps the window until then.
        m_sitemaps->Stop();
        return false;
    }
    const bool endsReplacing = m_replace->running() && sessionEnds; // nobody would answer, and the other tools couldn't save
    const bool closes = endsReplacing || mayLeave();
    // Tells the host that the user stays.
    if (!closes)
        KeepHostOpen();
    return closes;
}

} // namespace Headedit

// C linkage keeps the exported name free of C++ mangling, so that it can be looked up by this
// plain name.
extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Headedit::THeadediterForm>(helper, context);
}
