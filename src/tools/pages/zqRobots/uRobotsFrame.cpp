/*
 * Shows a project's spiders, a folder tree with check boxes and the robots.txt that results from
 * them. A box changes the stored rules through TRoboDat at once; rebuild then makes the text anew
 * from the stored data, and checkTree sets the boxes from it. The file itself is written by the
 * save command alone, so text and file can differ, which isBehind, isOthers and Dirty tell apart.
 * Init has to run before the commands, as it creates m_data and selects the project. Downloads run
 * in a worker and come back to the main thread with a number that drops late answers.
 */
#include "zqRobots/uRobotsFrame.h"
#include "core/Fields.h"
#include "core/Jobs.h"
#include "core/Log.h"
#include "platform/network/Urls.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "platform/threads/Messages.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqFileCtrls/ShellTree.h"
#include "zqRobots/RobotsDialogs.h"
#include "zqSitemaps/QuickUpload.h"
#include "zqSitemaps/uSitemapGeneration.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqUTF/TextFiles.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqctrls/uSTComboEdits.h"
#include "zqdlgs/TypedText.h"
#include <QFileDialog>
#include <QFileSystemModel>
#include <QInputDialog>
#include <QMenu>
#include <QMessageBox>
#include <QPointer>
#include <QTabBar>
#include <QTimer>

using namespace zqStSkinCtrls;
using zqFileCtrls::FolderMarks;
using zqFileCtrls::TShellTree;
using zqStSkinTree::TCell;
using zqStSkinTree::TTree;

namespace zqRobots {

// Besides the splitters, two values for each project are kept under this key: "Server" plus its id
// for followSite, and "Declined" plus its id for offerImport.
static const QString placement = QStringLiteral("Headediter\\UI\\Robots");
// These have to match the names that the constructor gives to its two splitters.
static const QStringList placed{QStringLiteral("spRobots"), QStringLiteral("spRobotsRight")};
static constexpr int LongestPlace = 4000; // of a folder or an address that is stored

TFrameRobots::TFrameRobots(QWidget *parent) : QWidget(parent)
{
    setProperty("helpContext", 2009);
    auto right = named("spRobotsRight", split(Qt::Vertical, {grow(buildFolders(), 3), grow(buildText(), 2)}));
    auto all = column({grow(named("spRobots", split(Qt::Horizontal, {grow(buildSpiders(), 2), grow(right, 3)})))});
    all->setContentsMargins(8, 8, 8, 8);
    setLayout(all);
    if (parent && parent->layout())
        parent->layout()->addWidget(this);
    // Comes after the splitters have been built and named.
    zqUtils::restoreControls(this, placement, placed);
    setEnabled(false); // without a project
}

TFrameRobots::~TFrameRobots() = default;

QWidget *TFrameRobots::buildSpiders()
{
    m_spiders = named("SpidersTree", new TTree);
    m_spiders->setColumns({{.caption = tr("Spider"), .width = 110, .stretch = true}, {.caption = tr("User Agent"), .width = 110, .stretch = true},
                           {.caption = tr("Country"), .width = 100, .stretch = true}, {.caption = tr("Language"), .width = 100, .stretch = true}});
    m_spiders->Header().setSorted(false); // the order is that of the file
    m_spiders->setIndentation(0);
    // The focused spider decides which record is marked in the text and whose rules the tree
    // shows.
    connect(m_spiders, &TTree::OnNodeFocus, this, [this] {
        markSpider();
        checkTree();
    });
    return group(tr("Spiders"), {grow(m_spiders), row({named("btnSpiderList", button(tr("Manage Spider list"), [this] { chooseSpiders(); })), stretch})});
}

QWidget *TFrameRobots::buildFolders()
{
    m_root = named("edRoot", new QLineEdit);
    m_root->setMaxLength(LongestPlace);
    zqDialogUtils::takePaths(m_root);
    zqctrls::editButton(m_root, "main/folders/browse", tr("Choose a folder"), [this] { chooseRoot(); }, Qt::Key_F4);
    connect(m_root, &QLineEdit::returnPressed, this, &TFrameRobots::RefreshShellTree);
    // Leaving the field puts the stored root back, so a path that wasn't confirmed is dropped.
    // Enter sends returnPressed first, so an accepted path is stored by then. Before the first
    // Init there is no m_data.
    connect(m_root, &QLineEdit::editingFinished, this, [this] { m_root->setText(m_data ? m_data->params.root : QString()); });

    m_mode = skinned("second", named("stTabShellMode", new QTabBar));
    m_mode->setDrawBase(false);
    // Tab 0 is Disallow and tab 1 is Allow. checkTree and checkChanged compare the index with 1,
    // so this order matters.
    m_mode->addTab(tr("Disallow"));
    m_mode->addTab(tr("Allow"));
    connect(m_mode, &QTabBar::currentChanged, this, &TFrameRobots::checkTree);
    m_wholeSite = named("cbWholeSite", new QCheckBox(tr("Whole site")));
    // Uses clicked, which setChecked doesn't send: otherwise checkTree, when it sets the box,
    // would change the rules. The box acts like that of the root folder itself.
    connect(m_wholeSite, &QCheckBox::clicked, this, [this](bool checked) { checkChanged(m_data->params.root, checked); });

    m_tree = named("ShellTree", new TShellTree);
    connect(m_tree, &TShellTree::OnCheckBoxChanged, this, &TFrameRobots::checkChanged);
    // A folder's rule holds for all that is in it.
    connect(m_tree, &QTreeView::expanded, this, [this](const QModelIndex &folder) {
        if (folder.data(Qt::CheckStateRole) == Qt::Checked)
            m_tree->collapse(folder);
    });
    m_showFiles = named("cbShowFiles", new QCheckBox(tr("Show files")));
    // Init sets this box by setChecked, which sends no click and so saves nothing.
    connect(m_showFiles, &QCheckBox::clicked, this, [this](bool show) {
        m_tree->ShowFiles(show);
        m_data->params.showFiles = show;
        m_data->Save();
    });

    auto hint = styled("gray_text", new QLabel(tr("Please select the folder where your \"robots.txt\" file is kept (or should be kept) by "
                                                  "pressing the small folder icon above.")));
    hint->setWordWrap(true);
    hint->setAlignment(Qt::AlignCenter);
    hint->setMargin(24);
    m_place = named("lbPlace", text({}, "hint_text"));
    m_pages = named("stNotebook1", new QStackedWidget);
    auto rescan = named("btnRescan", button(tr("Rescan"), [this] { RefreshShellTree(); }));
    auto top = row({m_mode, stretch, m_wholeSite}), bottom = row({m_showFiles, stretch, rescan});
    for (QLayout *line : {top, bottom})
        line->setContentsMargins(10, 8, 10, 8);
    m_tree->setFrameShape(QFrame::NoFrame);
    auto folders = fill(column({top, grow(m_tree), bottom}, 0));
    // Page 0 is the tree and page 1 the hint. RefreshShellTree chooses by these numbers, and
    // update and isBehind take page 0 to mean that the root folder exists.
    m_pages->addWidget(panel(folders));
    m_pages->addWidget(hint);
    return group(tr("Disallow access to selected files and folders"), {column({row({tr("Local folder to analyze:"), grow(m_root)}), m_place}), grow(m_pages)});
}

// Also for a project in a folder of its server.
QString TFrameRobots::servedAt() const
{
    return platform::serverUrl(SiteUrl) + QStringLiteral("/robots.txt");
}

QWidget *TFrameRobots::buildText()
{
    m_text = named("memRobotsTxt", new QPlainTextEdit);
    // This is a display. Saving writes m_robots.text, and rebuild replaces all that is shown here.
    m_text->setReadOnly(true);
    m_text->setLineWrapMode(QPlainTextEdit::NoWrap);
    QFont fixed({"Noto Sans Mono", "DejaVu Sans Mono"});
    fixed.setPixelSize(13);
    m_text->setFont(fixed);
    m_text->document()->setDocumentMargin(10);
    auto menu = new QMenu(this);
    menu->addAction(tr("Local Folder"), this, &TFrameRobots::importFile);
    menu->addAction(tr("Web Host"), this, &TFrameRobots::importFromWeb);
    m_import = named("btnImportRobotsTxt", menuButton(tr("Import Robots.txt from"), menu));
    m_save = named("btnSave", mainButton(tr("Save"), [this] { actSaveRobotsTxtExecute(); }));
    m_upload = named("btnQuickUpload", button(tr("Quick Upload"), [this] {
        // Leave asks only about a page that is Modified, so a file that lags behind the rules has
        // to set this first. After a "No" the upload goes on with the file as it is. isOthers is
        // asked after Leave, because a save there clears the declined mark.
        Modified = Modified || isBehind();
        if (Leave()) // only what is saved can be uploaded
            zqSitemaps::QuickUpload(SiteId, m_root->text(), this, isOthers() ? QStringList{QStringLiteral("robots.txt")} : QStringList());
    }));
    auto commands = row({named("lbAddSitemap", link(tr("Add sitemap location"), [this] { addSitemaps(); })), stretch, m_import, m_upload, m_save});
    if (!zqSitemaps::CanUpload())
        m_upload->hide();
    return group(tr("Robots.txt content"), {grow(m_text), commands});
}

void TFrameRobots::Finit()
{
    zqUtils::saveControls(this, placement, placed);
}

void TFrameRobots::Init()
{
    m_download.reset(); // what comes now is another project's
    try {
        // Made at the first Init and reused for later projects. As its constructor can throw, it
        // stands inside the try; after a failure m_data is still empty and the next Init tries
        // again.
        if (!m_data)
            m_data.emplace();
        m_data->Select(SiteId);
        followSite();
    } catch (const Exception &error) {
        // The rest of the page isn't refilled, so it is closed to input.
        setEnabled(false);
        return zqVaxoUtils::MessageToMeX(PluginHelper ? PluginHelper->Info().name : QString(), SiteId, error.text(), core::MessageWindow);
    }
    setEnabled(true);
    // Cleared before RefreshShellTree, which ends up in update, where this flag decides about the
    // Save button.
    Modified = false;
    Initialized = true;
    // RefreshShellTree takes what is in this field for the project's root and stores it, so the
    // path of the previous project must be gone by then.
    m_root->setText(m_data->params.root);
    m_place->setText(tr("Search engines read this file only at %1, so choose the folder that holds the pages of the whole server.").arg(servedAt()));
    // Hidden when the site's own address plus the file name is the place where the file is served,
    // thus for a site at the top of its server.
    m_place->setVisible(SiteUrl + QStringLiteral("robots.txt") != servedAt());
    m_showFiles->setChecked(m_data->params.showFiles);
    m_tree->ShowFiles(m_data->params.showFiles);
    fillSpiders();
    RefreshShellTree();
}

// Sitemaps at the site's own server move with it. Those elsewhere are the user's business.
void TFrameRobots::followSite()
{
    // Compares the server noted at the last visit with the present one. At the first visit nothing
    // is noted, so the sitemaps stay as they are and the server is just written down.
    const QString key = QStringLiteral("Server%1").arg(SiteId), server = platform::serverUrl(SiteUrl) + u'/';
    const QString left = core::readValues(placement).value(key).toString();
    if (left == server)
        return;
    if (QString &sitemaps = m_data->params.sitemaps; !left.isEmpty() && !sitemaps.isEmpty()) {
        // The line break put in front lets the first line match like the others, so only
        // beginnings of lines are replaced. From "old/" to "new/", the lines "old/a" and "x/old/b"
        // become "new/a" and "x/old/b"; sliced(1) then removes the added break.
        sitemaps = QString(u'\n' + sitemaps).replace(u'\n' + left, u'\n' + server, Qt::CaseInsensitive).sliced(1);
        m_data->Save();
    }
    // Written after Save: if that throws, the old server stays noted and the next Init tries
    // again.
    core::writeValues(placement, {{key, server}});
}

// Takes the root from the field, stores it if it is new, and brings tree, text and boxes in line
// with it. It serves Enter, the Rescan button, chooseRoot and Init alike.
void TFrameRobots::RefreshShellTree()
{
    SiteParams &params = m_data->params;
    // An empty field falls back to the project's own folder.
    if (m_root->text().trimmed().isEmpty())
        m_root->setText(SiteFolder);
    const QString root = m_root->text().trimmed();
    if (root != params.root) {
        // Returns before the path is stored, so params keeps the former root.
        if (!root.isEmpty() && QDir::isRelativePath(root)) // it would lie wherever the program was started
            return QTimer::singleShot(0, m_root, [this] { // or the Enter closes it at once
                tellWrong(m_root, tr("Please enter the folder's whole path, such as /home/me/site"));
            });
        params.root = root;
        m_data->Save();
    }
    // Whether the folder responds is asked first, and isDir is skipped when it doesn't. The two
    // results also choose between two messages.
    const bool responds = platform::responds(root), exists = responds && QFileInfo(root).isDir();
    if (exists)
        m_tree->SetRootDir(root);
    else if (!root.isEmpty())
        zqVaxoUtils::MessageToMeX(PluginHelper ? PluginHelper->Info().name : QString(), SiteId,
                                   responds ? tr("Folder %1 does not exist.").arg(root) : platform::noAnswer(root), core::LogError);
    // Has to precede rebuild, since update and isBehind read the current page.
    m_pages->setCurrentIndex(exists ? 0 : 1);
    rebuild();
    checkTree();
    if (exists)
        askInFront(this, [this] { offerImport(); }); // it comes when the window opens, too
}

void TFrameRobots::offerImport()
{
    if (!Initialized) // the project has changed meanwhile
        return;
    // ChangedOutside also notes the file as seen, so the same state of the file isn't asked about
    // again. An empty answer means there is nothing to import from the folder.
    const QString question = ChangedOutside(*m_data);
    if (question.isEmpty())
        return offerImportFromWeb();
    if (QMessageBox::question(this, window()->windowTitle(), question) == QMessageBox::Yes)
        return import(LoadRobotsTxt(*m_data));
    // params.crc32 is by now the checksum of the file that was refused. As long as the two agree,
    // isDeclined holds and saving asks first.
    core::writeValues(placement, {{declined(), m_data->params.crc32}});
    update();
}

// Where a content manager makes the site, only its server has one, and the first upload would open all that it closes. Asks once.
void TFrameRobots::offerImportFromWeb()
{
    SiteParams &params = m_data->params;
    // A checksum means that a robots.txt was already seen or saved here, and an address that is
    // not null means that this question or a web import has come before.
    if (params.crc32 || !params.importUrl.isNull())
        return;
    // Stored before the question is shown, so a "No" counts as asked, too. The address then also
    // stands in the dialog of importFromWeb.
    params.importUrl = servedAt();
    m_data->Save();
    const QString question = tr("This folder has no robots.txt, but your site may have one on the web:\n%1\n\nAn upload would replace it, with all its "
                                "rules. Do you want to import it?").arg(params.importUrl);
    if (QMessageBox::question(this, window()->windowTitle(), question) == QMessageBox::Yes)
        importFromWeb();
}

// Keeps the checksum of a robots.txt that the user didn't want to import: saving asks before it replaces that one.
QString TFrameRobots::declined() const
{
    return QStringLiteral("Declined%1").arg(SiteId);
}

bool TFrameRobots::isDeclined() const
{
    const int crc32 = m_data->params.crc32;
    // The first test is needed because 0 stands for "no file yet" as well as for a cleared or
    // absent mark; without it, 0 == 0 would count as declined.
    return crc32 && core::readValues(placement).value(declined()).toInt() == crc32;
}

bool TFrameRobots::isOthers() const
{
    // Either the file differs from the one last seen or saved, or it is the one whose import was
    // refused.
    return IsUnseen(*m_data) || isDeclined();
}

// Rules are stored at once, the file by "Save" alone: a program that was killed, or a "No" when leaving, parts them.
bool TFrameRobots::isBehind() const
{
    // Compares the file with m_robots.text and not with the database, so rebuild has to have run
    // since the last change. A refused file differs on purpose and doesn't count as behind.
    if (m_data->params.crc32)
        return !isDeclined() && !IsSaved(*m_data, m_robots.text);
    return m_pages->currentIndex() == 0 || !m_data->Rules().isEmpty(); // never written: without a rule it allows everything
}

bool TFrameRobots::Dirty() const
{
    // The text is empty without a root, and then there is nothing to save.
    return Modified && !m_robots.text.isEmpty();
}

bool TFrameRobots::actSaveRobotsTxtExecute()
{
    // A disk or server that was mounted by hand leaves an empty folder. What is saved there is hidden once it is back.
    const QString &root = m_data->params.root;
    const auto mayLose = [this](const QString &text) { return zqdlgs::MayLose(this, window()->windowTitle(), text); };
    const QString gone = tr("The files of your website are no longer in %1. If this folder is on another disk or on a server, please connect that "
                            "first.\n\nDo you want to save robots.txt there now?").arg(root);
    // Asked only if this project has had a robots.txt before: for a new project an empty folder is
    // nothing unusual. A folder that doesn't respond isn't examined.
    if (m_data->params.crc32 && platform::responds(root) && QDir(root).isEmpty() && !mayLose(gone))
        return false;
    const QString question = tr("%1 was changed by another program. Do you want to overwrite it?");
    // Covers a change since the last look as well as a file whose import was refused.
    if (isOthers() && !mayLose(question.arg(QStringLiteral("robots.txt"))))
        return false;
    try {
        SaveRobotsTxt(*m_data, m_robots.text);
        core::writeValues(placement, {{declined(), 0}}); // theirs may have said the same
    } catch (const Exception &error) {
        QMessageBox::critical(this, window()->windowTitle(), error.text());
        // Modified stays set, and the false result makes Leave tell its caller to stay.
        return false;
    }
    Modified = false;
    update();
    return true;
}

// True means that the caller may go on: nothing to save, a "No", or a successful save. It is false
// when the save was called off or failed.
bool TFrameRobots::Leave()
{
    const QString question = tr("The contents of 'Robots.txt' were changed. Do you wish to save your changes in a file?");
    return !Dirty() || QMessageBox::question(this, window()->windowTitle(), question) != QMessageBox::Yes || actSaveRobotsTxtExecute();
}

void TFrameRobots::modified()
{
    // Set before rebuild, which calls update and so reads the flag.
    Modified = true;
    rebuild();
}

// Hides QWidget::update, so within this class update() sets the buttons and doesn't repaint.
// isDeclined is tested on its own because isBehind is false for a refused file, which the user
// must still be able to overwrite.
void TFrameRobots::update()
{
    m_save->setEnabled(Dirty() || (!m_robots.text.isEmpty() && (isBehind() || isDeclined())));
    m_upload->setEnabled(!m_robots.text.isEmpty());
    m_import->setEnabled(m_pages->currentIndex() == 0);
}

// ---- spiders and text

int TFrameRobots::spider() const
{
    const auto *row = m_spiders->GetNodeFocused();
    // -1 stands for "no row", and checkChanged then stores nothing.
    return row ? int(row->data) : -1;
}

void TFrameRobots::fillSpiders()
{
    // Read before Clear, which removes the rows. The first row takes the focus for the time being
    // and hands it on if the former spider turns up again.
    const int before = spider();
    m_spiders->Clear();
    for (const int id : m_data->Shown()) {
        // Find can't return null here, as Shown takes its ids from the list that Find searches.
        const Spider &spider = *m_data->Find(id);
        TCell name{.text = spider.name, .toolTip = spider.url};
        // A spider whose icon is missing or unreadable is listed without a picture.
        if (QPixmap icon; icon.loadFromData(spider.icon))
            name.pictures = {icon};
        auto *row = m_spiders->add({name, spider.agent, spider.country, spider.language}, id);
        if (id == before || !m_spiders->GetNodeFocused())
            m_spiders->SetNodeFocused(row);
    }
}

void TFrameRobots::rebuild()
{
    // Text and record positions are renewed together, and markSpider comes after setPlainText
    // because it selects by these positions in the new text. The tree isn't touched: callers that
    // need it run checkTree themselves.
    m_robots = BuildRobotsTxt(*m_data, m_data->Shown());
    m_text->setPlainText(m_robots.text);
    markSpider();
    update();
}

void TFrameRobots::markSpider()
{
    QTextCursor cursor = m_text->textCursor();
    // If the focused spider has no record, the cursor stays where it is and nothing is selected.
    cursor.clearSelection();
    for (const RobotsTxt::Record &record : m_robots.records) {
        if (record.spider != spider())
            continue;
        // Backwards, so that the record's beginning is scrolled into view.
        cursor.setPosition(record.start + record.length);
        // A record with start 10 and length 20 gets its anchor at 30 and the cursor at 10.
        cursor.setPosition(record.start, QTextCursor::KeepAnchor);
    }
    m_text->setTextCursor(cursor);
}

// ---- rules

void TFrameRobots::checkTree()
{
    // The tabs and the spider list can send their signals before the first Init.
    if (!m_data)
        return;
    FolderMarks marks;
    for (const Rule &rule : m_data->Rules()) {
        // The tree shows one spider and one kind of rule at a time; other rules stay stored, but
        // unseen.
        if (rule.spider == spider() && rule.allow == (m_mode->currentIndex() == 1))
            marks.insert(FileOfRule(m_data->params.root, rule.path), true);
    }
    // A mark on the root itself means a rule for the whole site. The boxes below then add nothing,
    // so the tree is disabled, while the check box stays usable to undo it.
    const bool wholeSite = marks.contains(QDir::cleanPath(m_data->params.root));
    m_wholeSite->setChecked(wholeSite);
    m_tree->setEnabled(!wholeSite);
    m_tree->SetMarks(marks);
}

// Turns a box into a stored rule, or removes it. Without a focused spider, or for a path outside
// the root, nothing is stored and checkTree at the end resets the box.
void TFrameRobots::checkChanged(const QString &path, bool checked)
{
    const bool allow = m_mode->currentIndex() == 1;
    // Decides the form of the rule: a folder "docs" in the root becomes "\docs\", a file "a.htm"
    // becomes "\a.htm".
    const bool folder = QFileInfo(path).isDir();
    const QString rulePath = RuleOfFile(m_data->params.root, path, folder);
    if (spider() >= 0 && !rulePath.isEmpty()) {
        // False after a check means that the opposite rule is in the way, which the user is told.
        // After an uncheck it means there was no such rule, and nothing is said.
        if (m_data->Check({spider(), rulePath, allow}, checked))
            modified();
        else if (checked)
            QMessageBox::warning(this, tr("Warning"), allow
                ? tr("You cannot use the Allow directive for this directory/file since it has already been excluded by the Disallow directive.")
                : tr("You cannot use the Disallow directive for this directory/file since it has already been included by the Allow directive."));
        if (checked && folder)
            m_tree->collapse(static_cast<QFileSystemModel *>(m_tree->model())->index(path));
    }
    // Runs in every case, since the user's click has changed the box even where the rule was
    // refused.
    checkTree();
}

// ---- commands

void TFrameRobots::chooseRoot()
{
    const QString folder = QFileDialog::getExistingDirectory(this, tr("Choose the root folder:"), platform::dialogStart(m_root->text()));
    if (folder.isEmpty())
        return;
    m_root->setText(folder);
    // Set before the refresh, so that update already counts the page as changed.
    Modified = true;
    RefreshShellTree();
}

void TFrameRobots::chooseSpiders()
{
    const bool chosen = SelectSpiders(*m_data, m_data->params);
    // Saves after a cancel as well, so whatever the dialog has written into params is kept.
    m_data->Save();
    if (!chosen)
        return;
    // Comes before modified, because the text is then marked for the spider that has the focus in
    // the new list.
    fillSpiders();
    modified();
}

// Search engines take whole addresses only, and people type "/sitemap.xml" or "example.com/sitemap.xml".
static QString wholeAddress(const QString &site, const QString &typed)
{
    const QString line = typed.trimmed();
    if (line.isEmpty() || line.contains(u"://"))
        return line;
    // "example.com/sitemap.xml" has a dot before its first slash, so it names a host and just gets
    // the site's scheme. "/sitemap.xml" has nothing before the slash and "sitemap.xml" has no
    // slash, so both are resolved against the site.
    const QString host = line.section(u'/', 0, 0);
    const bool namesHost = line.contains(u'/') && host.contains(u'.');
    return namesHost ? site.section(u'/', 0, 0) + QStringLiteral("//") + line : platform::resolveUrl(site, line).value_or(line);
}

void TFrameRobots::addSitemaps()
{
    const zqSitemaps::TSitemapDat data;
    const QString home = zqSitemaps::HomePageAmong(data.Pages(SiteId, false), SiteUrl);
    // The dialog works on a copy, so that a cancel leaves params alone.
    SiteParams edited = m_data->params;
    // Null means that the user was never asked and gets a suggestion. A list that was emptied on
    // purpose isn't null and stays empty.
    if (edited.sitemaps.isNull()) {
        const QString generated = data.XmlSitemap(SiteId);
        edited.sitemaps = home + (generated.isEmpty() ? QStringLiteral("sitemap.xml") : generated);
    }
    if (!EditSitemaps(edited))
        return;
    QStringList lines = edited.sitemaps.split(u'\n');
    for (QString &line : lines)
        line = wholeAddress(home, line);
    // The empty literal keeps the result from being null even without a line; stored as null, it
    // would bring the suggestion back next time.
    edited.sitemaps = QStringLiteral("") + lines.join(u'\n');
    m_data->params = edited;
    m_data->Save();
    modified();
}

void TFrameRobots::import(const QString &text)
{
    // Returns before anything is changed, a declined mark included. Text that is null takes this
    // way, too.
    if (text.trimmed().isEmpty()) {
        return askInFront(this, [this] {
            QMessageBox::information(this, tr("Import Robots.Txt"), tr("This robots.txt is empty: spiders may read everything. Your rules stay as they are."));
        });
    }
    const QString log = ImportRobotsTxt(*m_data, text);
    // Back to 0, which isDeclined doesn't accept, so an earlier refusal no longer counts.
    core::writeValues(placement, {{declined(), 0}});
    // The import may have chosen other spiders, so the list comes first, then the text with its
    // mark for the focused one, and last the boxes.
    fillSpiders();
    modified();
    checkTree();
    if (!log.isEmpty())
        ShowImportLog(log);
}

// An import replaces all rules, and has no way back to those that no file holds.
bool TFrameRobots::mayReplaceRules()
{
    // The user is asked only if there are rules and the file doesn't hold the same text.
    return m_data->Rules().isEmpty() || IsSaved(*m_data, m_robots.text)
        || zqdlgs::MayLose(this, tr("Import Robots.Txt"),
                           tr("The import replaces the rules that are shown here, and they haven't been saved to a file.\n\nDo you want to go on?"));
}

void TFrameRobots::importFile()
{
    // Asked before the file dialog, so a refusal costs no choice of a file.
    if (!mayReplaceRules())
        return;
    const QString file = QFileDialog::getOpenFileName(this, tr("Import Robots.Txt"),
        QDir(platform::dialogStart(m_data->params.root)).filePath(QStringLiteral("robots.txt")), tr("Text") + QStringLiteral(" (*.txt);;") + tr("All files (*)"));
    if (!file.isEmpty())
        import(zqUTF::TextOfFile(platform::readFile(file)));
}

void TFrameRobots::importFromWeb()
{
    if (!mayReplaceRules())
        return;
    SiteParams &params = m_data->params;
    bool accepted = false;
    const QString typed = QInputDialog::getText(this, tr("Import Robots.Txt"), tr("Address:"), QLineEdit::Normal,
        params.importUrl.isNull() ? servedAt() : params.importUrl, &accepted);
    // One download at a time. The test follows the dialog, during which events are still handled.
    if (!accepted || m_download)
        return;
    // Cut to the length that can be stored, and saved before the download, so the address is
    // offered again even if that fails.
    params.importUrl = WebAddress(typed).left(LongestPlace);
    m_data->Save();

    const core::JobGroup group = platform::handleOf(this);
    // Becomes null when the frame is deleted, so that an answer arriving later finds nothing to
    // call.
    const QPointer<TFrameRobots> frame(this);
    // Both the cancel button and the job report through this, and postMain takes the report to the
    // main thread. If download 1 is dropped by Init and download 2 starts, the late answer carries
    // 1 while m_downloads is 2, and is ignored.
    const auto finish = [frame, number = ++m_downloads](const QString &text, const QString &failure, bool cancelled) {
        platform::postMain([=] {
            if (frame && frame->m_download && frame->m_downloads == number) // else cancelled before, or another project's
                frame->imported(text, failure, cancelled);
        });
    };
    // Cancelling reports first and then stops the job. Once imported has cleared m_download, the
    // answer of the stopped job is ignored.
    m_download = std::make_unique<zqDialogUtils::Splash>(tr("Downloading ..."), tr("Cancel"), [=] {
        finish({}, {}, true);
        zqVaxoUtils::GetJobManager()->Cancel(group);
    }, this);
    using Answer = std::pair<QString, QString>; // the text, or why it couldn't be read
    // The address is copied into the job, so the worker doesn't touch params. An exception becomes
    // the second text of the answer, to be shown in the main thread.
    const auto download = [url = params.importUrl](zqBase::TBaseThread &thread) {
        try {
            return Answer(DownloadFromUrl(url, &thread), {});
        } catch (const Exception &error) {
            return Answer({}, error.text());
        }
    };
    // A job that ends without an answer yields two null texts.
    core::runJob(group, download, [finish](const std::optional<Answer> &answer) {
        const auto &[text, failure] = answer.value_or(Answer());
        finish(text, failure, false);
    });
}

void TFrameRobots::imported(const QString &text, const QString &failure, bool cancelled)
{
    // Cleared before any message is shown: a second report that arrives while the message is open
    // is then ignored.
    m_download.reset();
    if (cancelled)
        QMessageBox::information(this, tr("Import Robots.Txt"), tr("Request cancelled"));
    else if (text.isNull())
        askInFront(this, [=, this] {
            QMessageBox::critical(this, tr("Import Robots.Txt"), failure.isEmpty() ? tr("Robots.txt not found") : tr("Robots.txt could not be read: %1").arg(failure));
        });
    else
        import(text);
}

} // namespace zqRobots
