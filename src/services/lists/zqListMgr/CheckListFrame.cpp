/*
 * Runs a list of checkable pages or files that can be typed, imported, or found by scanning a site
 * or folders. The rows live twice, in m_rows by their entry and as nodes in the tree, and both
 * have to change together. Input is normalized, compared with the rows that exist and added; then
 * changed() applies the limit of check marks, the filter and the state of the buttons. Long
 * searches run under a Work object on the stack of the method that started them, and the frame may
 * be destroyed before they return. For files the list also keeps the root, the mask and the chosen
 * folders, which let it tell a deleted file from a drive that is not there.
 */
#include "zqListMgr/CheckListFrame.h"
#include "core/Coreinst.h"
#include "framework/contracts/Import.h"
#include "jxFactory/Data.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqListMgr/SiteScan.h"
#include "zqScanUtils/UrlParse.h"
#include "zqSelector/ShellSelect.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/TextFiles.h"
#include "zqUtils/Csv.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqie/PageViewer.h"
#include <QApplication>
#include <QClipboard>
#include <QDir>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QMenu>
#include <QPointer>
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using jxFactory::IjxData;
using zqStSkinTree::TCell;
using zqStSkinTree::TTree;

namespace zqListMgr {

// While something long goes on: the window can do nothing but cancel it.
class TCheckLstFrame::Work
{
public:
    Work(TCheckLstFrame &frame, std::function<void()> cancel) : m_frame(&frame), m_cancel(std::move(cancel))
    {
        // In a dialog the whole window is closed off, elsewhere only the widget that holds the
        // frame. The children are collected before the splash is made, or the splash with its
        // Cancel button would be among them.
        QWidget *scope = qobject_cast<QDialog *>(frame.window()) ? frame.window() : frame.parentWidget();
        QList<QWidget *> widgets = scope->findChildren<QWidget *>(Qt::FindDirectChildrenOnly);
        widgets.removeIf([](const QWidget *widget) { return widget->isWindow(); });
        m_closed.emplace(widgets);
        m_splash.emplace(text, tr("Cancel"), m_cancel, scope);
        frame.m_work = this;
    }
    ~Work()
    {
        // The splash goes first and the widgets are opened again before the tree gets the focus,
        // since a widget that is closed off can't take it. If the frame died during the work, its
        // members are not touched.
        m_splash.reset();
        m_closed.reset();
        if (!m_frame)
            return;
        m_frame->m_work = nullptr;
        m_frame->m_tree->setFocus();
    }
    void cancel() { m_cancel(); }
    void tell(qsizetype found) // any thread; painting each of thousands would hold up the search
    {
        // The first call passes, as the timer has not started yet; after that the text changes at
        // most once in 200 ms, so the number shown may lag behind the real one.
        if (m_told.isValid() && !m_told.hasExpired(200))
            return;
        m_told.start();
        m_splash->setText(text + u' ' + QString::number(found));
    }
    // To be asked after each search and before any member of the frame is used. The QPointer turns
    // null when the frame is destroyed.
    bool frameLives() const { return m_frame; }

private:
    const QPointer<TCheckLstFrame> m_frame;
    const std::function<void()> m_cancel;
    const QString text = tr("Scanning... Please wait.");
    std::optional<zqDialogUtils::Closed> m_closed;
    std::optional<zqDialogUtils::Splash> m_splash;
    QElapsedTimer m_told;
};

static QString withSlash(const QString &text)
{
    // An empty text stays empty, or an unset root would turn into "/", the root of the file
    // system.
    return text.isEmpty() || text.endsWith(u'/') ? text : text + u'/';
}

static bool isAway(const QString &file)
{
    // Asks for the folder and not for the file, so a file deleted from a reachable folder is not
    // away.
    return !platform::responds(QFileInfo(file).path());
}

// Chosen places that are away, as on a share that isn't connected, or gone.
static QStringList missingOf(const Gradecommon::CheckedList &chosen)
{
    QStringList missing;
    for (const auto &[place, isChosen] : chosen.asKeyValueRange()) {
        // The order matters: a place is looked into only after it has answered, since file checks
        // on a dead share can block for long. QDir::isEmpty is also true for a folder that doesn't
        // exist, which covers the places that are gone.
        if (isChosen && (!platform::responds(place) || (!QFileInfo(place).isFile() && QDir(place).isEmpty())))
            missing << place;
    }
    return missing;
}

// Of a file that nobody has deleted by itself, since its whole folder is missing. Else empty.
static QString missingFolderOf(const QString &file, const QStringList &missing)
{
    // Both sides get a slash, so the place "D:/a" doesn't claim "D:/ab/x.htm", while a place that
    // is the file itself still matches.
    const auto place = std::ranges::find_if(missing, [&](const QString &place) { return withSlash(file).startsWith(withSlash(place)); });
    if (place == missing.end() || *place != file)
        return place == missing.end() ? QString() : *place;
    // The file was chosen by itself, so its place tells nothing about a folder. It counts as kept
    // only if its folder doesn't answer or has nothing left in it; if other files are there, this
    // one was deleted.
    const QString folder = QFileInfo(file).path();
    return isAway(file) || QDir(folder).isEmpty() ? folder : QString();
}

static bool areAllMissing(IjxData &data)
{
    const auto table = data.FindTable(u"data"_s);
    auto row = table ? table->FirstRow() : nullptr;
    const bool isEmpty = !row;
    // One unreachable folder, that of the first row, decides for the whole table, which spares
    // asking for every file on a dead drive. Otherwise the first file that exists ends the search
    // with false. An empty table is not missing.
    if (row && isAway(row->GetValue(u"value"_s).toString()))
        return true;
    while (row && !QFileInfo::exists(row->GetValue(u"value"_s).toString()))
        row = row->NextRow();
    return !row && !isEmpty;
}

// A negative m_most, the default, means that there is no limit for check marks. An unknown data
// type throws before anything is built.
TCheckLstFrame::TCheckLstFrame(const Ref<core::InamedValues> &params, const Ref<IjxData> &data)
    : m_params(params), m_most(Param(*params, "c_attr_maxchecked", -1)), m_tree(named("CheckedTree", new TTree))
{
    const QString type = Param(*params, "data_type", QString());
    if (type != u"urls" && type != u"projecturls" && type != u"filenames")
        throw Exception(tr("Unsupported datatype"));
    m_entries.kind = type == u"filenames" ? TEntries::Files : type == u"projecturls" ? TEntries::SitePages : TEntries::AnyPages;
    m_entries.resolves = Param(*params, "c_attr_use_resource_url", true);
    m_entries.shortened = Param(*params, "c_attr_shortpath", true);
    // Only pages have a root from the parameters; the root of files comes with the data or from a
    // folder scan.
    if (const QString site = Param(*params, "c_attr_resourceurl", QString()); m_entries.kind != TEntries::Files && !site.isEmpty())
        m_entries.root = platform::canonicalUrl(withSlash(site));
    m_scan.url = m_entries.resolves ? m_entries.root : QString();
    m_scan.level = Param(*params, "c_attr_level", m_scan.level);

    // Has to come before the data: ShowChecked ends in update(), which sets buttons and menu
    // actions that are made here.
    build();
    if (data)
        load(*data, m_entries.kind == TEntries::Files && areAllMissing(*data));
    m_atFirst = m_rows.size();
    limitChecked();
    ShowChecked();
}

TCheckLstFrame::~TCheckLstFrame()
{
    // A search may still be running further up the stack. It is told to stop here, and finds
    // through frameLives that it must not touch the frame.
    StopWork();
}

bool TCheckLstFrame::StopWork()
{
    if (m_work)
        m_work->cancel();
    // True means that a search was running and has only been asked to stop. m_work is reset by the
    // destructor of Work, when the search has returned, and not by the cancel.
    return m_work;
}

void TCheckLstFrame::build()
{
    const bool competitors = Param(*m_params, "c_attr_competitors_stub", false), files = m_entries.kind == TEntries::Files;
    m_tree->setColumns({{.caption = Param(*m_params, "c_attr_pagescolumn_text", tr("Page list")), .stretch = true,
        .fill = [this](const TNode &row, TCell &cell) {
            cell.text = m_entries.Shown(entry(row));
            if (entry(row).startsWith(u"https://"))
                cell.pictures = {zqStSkins::icon(u"main/list-manager/the-lock"_s)};
        }}});
    m_tree->setChecks(true);
    m_tree->setIndentation(0);
    m_tree->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_tree->setEmptyText(files ? tr("Please <a href='add'>choose the folder</a> that holds the pages of your site.")
        : competitors ? tr("Please <a href='add'>add the pages of competitors</a> that you want to compare with yours.")
                      : tr("Please <a href='add'>add pages</a> to the list, or import them from your site."));
    m_tree->Sort(0);
    connect(m_tree, &TTree::OnEmptyLink, this, [this, files] { files ? chooseFolders() : addManually(); });
    connect(m_tree, &TTree::OnNodeCheck, this, [this](TNode *row) { checkedByUser(*row); });
    connect(m_tree, &TTree::OnNodeSelected, this, &TCheckLstFrame::update);
    connect(m_tree, &TTree::OnNodeFocus, this, &TCheckLstFrame::update);
    connect(m_tree, &TTree::OnNodeTimedFocus, this, [this](TNode *row) { preview(row); });

    m_checkAll = named("CheckAllBtn", button(tr("Check all"), [this] { check(m_tree->Root()->children()); }));
    m_uncheckAll = named("UncheckAllBtn", button(tr("Uncheck all"), [this] { uncheck(m_tree->Root()->children()); }));
    // m_openInBrowser is made later, in buildMenu. The lambda reads the member only on a click, so
    // this order works; the Delete button does the same with m_remove.
    m_open = named("PreviewBtn", hinted(tr("Open in browser"), button({}, [this] { m_openInBrowser->trigger(); }, u"main/edit/preview"_s)));
    m_open->setToolTip(tr("Preview this page in browser"));
    m_status = named("StatusLbl", styled("hint_text", new QLabel));
    auto list = group({}, {grow(m_tree), row({m_checkAll, m_uncheckAll, stretch, m_status, m_open})});
    auto sides = split(Qt::Horizontal, {grow(list, 3), grow(buildSources(), 1)});
    auto layout = fill(column({grow(sides)}));
    setLayout(layout);
    buildMenu();
}

QWidget *TCheckLstFrame::buildSources()
{
    m_delete = named("DeleteBtn", button(tr("Delete"), [this] { m_remove->trigger(); }, u"main/edit/delete"_s));
    m_preview = named("PreviewWB", new zqie::PageViewer(1000));
    // A null row shows the hint text, and never gets to m_rescan, which doesn't exist yet at this
    // point.
    preview(nullptr);
    const bool files = m_entries.kind == TEntries::Files;
    auto menu = new QMenu(this);
    if (!files)
        menu->addAction(Param(*m_params, "c_attr_import_menu_mysite", tr("My site")), this, &TCheckLstFrame::scanSite);
    menu->addAction(zqStSkins::icon(u"main/import_from_file"_s), tr("Text file"), this, &TCheckLstFrame::importFile);
    auto clipboard = menu->addAction(zqStSkins::icon(u"main/import_from_clipboard"_s), tr("Clipboard"), this,
        [this] { importLines(QApplication::clipboard()->text()); });
    // Looked up each time the menu opens, as other programs can change the clipboard at any
    // moment.
    connect(menu, &QMenu::aboutToShow, clipboard, [clipboard] { clipboard->setEnabled(!QApplication::clipboard()->text().isEmpty()); });
    menu->addSeparator();
    menu->addAction(tr("Advanced import..."), this, &TCheckLstFrame::importFromTools);
    auto sources = named("ImportBtn", menuButton(tr("Import from"), menu, u"main/import"_s));

    QList<LayoutItem> items;
    if (files) {
        m_folder = named("SiteMainFolder", new QLineEdit);
        m_folder->setEnabled(false); // the button beside it chooses
        m_folder->setPlaceholderText(tr("Choose a folder"));
        m_rescan = named("RescanBtn", button(tr("Rescan"), [this] { scanFolders(m_entries.root, m_mask, m_selections); }, u"main/reload"_s));
        items = {row({grow(m_folder), named("SelectBtn", button(u"..."_s, [this] { chooseFolders(); }))}), m_rescan, sources, m_delete};
    } else {
        const QString add = Param(*m_params, "c_attr_competitors_stub", false) ? tr("Add competitors manually") : tr("Add pages manually");
        items = {sources, named("AddManuallyBtn", button(add, [this] { addManually(); }, u"main/add"_s)), m_delete};
    }
    auto side = panel(fill(column(items + QList<LayoutItem>{grow(m_preview)})));
    side->setMinimumWidth(200);
    side->setMaximumWidth(400);
    return side;
}

void TCheckLstFrame::buildMenu()
{
    auto menu = new QMenu(this);
    const auto action = [&](const QString &text, auto &&act, const QKeySequence &keys = {}) {
        QAction *added = menu->addAction(text, this, act);
        added->setShortcut(keys);
        // The keys work only while the tree has the focus, so Delete or Ctrl+C in another field of
        // the window keeps its usual meaning there.
        added->setShortcutContext(Qt::WidgetShortcut);
        m_tree->addAction(added); // for its keys
        return added;
    };
    m_checkSelected = action(tr("Check selected"), [this] { check(m_tree->getSelected()); });
    m_uncheckSelected = action(tr("Uncheck selected"), [this] { uncheck(m_tree->getSelected()); });
    menu->addSeparator();
    m_remove = action({}, [this] { remove(chosen()); }, QKeySequence::Delete);
    m_copy = action(tr("Copy to clipboard"), [this] {
        QStringList lines;
        for (const TNode *row : chosen())
            lines << entry(*row);
        QApplication::clipboard()->setText(lines.join(u"\r\n"_s));
    }, QKeySequence::Copy);
    menu->addSeparator();
    // Relies on update(), which enables this action only when a row has the focus and no more than
    // one is selected. A disabled action ignores trigger(), also when it comes from the button.
    m_openInBrowser = action(tr("Open in browser"), [this] { PreviewPage(entry(*m_tree->GetNodeFocused()), m_entries.root); });
    menu->addSeparator();
    action(tr("Select all"), [this] { m_tree->selectAll(); }, QKeySequence::SelectAll);
    m_deselect = action(tr("Deselect all"), [this] { m_tree->clearSelection(); });
    m_tree->setNodePopupMenu(menu);
}

Ref<IjxData> TCheckLstFrame::GetResult() const
{
    const auto result = core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_s)->NewData();
    const auto table = result->Table(u"data"_s);
    // Walks m_rows and not the tree, so rows hidden by the filter are returned as well, with their
    // marks. For files, the root, mask and selections are written under the names that load()
    // reads back.
    for (const auto &[entry, row] : m_rows) {
        const auto line = table->AddRow();
        line->SetValue(u"value"_s, entry);
        line->SetValue(u"checked"_s, row->check() == Qt::Checked);
    }
    if (m_entries.kind == TEntries::Files) {
        result->Params()->SetValue(u"rootdir"_s, QDir::cleanPath(m_entries.root));
        result->Params()->SetValue(u"filemask"_s, m_mask);
        Gradecommon::Lst2jxTbl(m_selections, result->Table(u"selections"_s));
    }
    return result;
}

// ---- rows

bool TCheckLstFrame::add(const QString &entry, bool checked)
{
    // A known entry is left alone, with its mark, and false is returned. For a new one the node
    // stores the address of the key in m_rows, so the keys must stay where they are as long as
    // their nodes exist. No limit is applied here; callers end in changed() or limitChecked().
    const auto [place, isNew] = m_rows.try_emplace(entry);
    if (!isNew)
        return false;
    place->second = m_tree->add({}, qintptr(&place->first));
    place->second->setCheck(checked ? Qt::Checked : Qt::Unchecked);
    return true;
}

// Files whose folder is missing stay: their drive may come back, and the tool forgets what it knows of pages that leave.
void TCheckLstFrame::load(IjxData &data, bool isMissing)
{
    if (m_entries.kind == TEntries::Files) {
        // Only an empty list takes root and mask from the data. An import into a filled list adds
        // to it, and must not move the root of the files already there.
        if (m_rows.empty()) {
            const QString root = Param(*data.Params(), "rootdir", m_entries.root);
            // Brings the root to one form, with forward slashes and one at the end: "C:\site"
            // becomes "C:/site/".
            m_entries.root = root.isEmpty() ? QString() : withSlash(QDir::cleanPath(QString(root).replace(u'\\', u'/')));
            m_mask = Param(*data.Params(), "filemask", m_mask);
        }
        Gradecommon::jxTbl2Lst(m_selections, data.FindTable(u"selections"_s), true);
    }
    // Normalizing is left out for the whole table if its files are missing or the parameters say
    // so. Set before the loop, so a single kept row found there doesn't switch it off for the rows
    // after it.
    const bool asTheyAre = isMissing || !Param(*m_params, "c_attr_needcheck_input", true);
    const TTree::TUpdate update(*m_tree);
    const auto table = data.FindTable(u"data"_s);
    // Has to follow the merge of the selections above, since the rows are judged by the places
    // chosen in this data too.
    const QStringList missing = missingOf(m_selections);
    for (auto row = table ? table->FirstRow() : nullptr; row; row = row->NextRow()) {
        const QString value = row->GetValue(u"value"_s).toString();
        const QVariant checked = row->GetValue(u"checked"_s);
        const bool isKept = !missingFolderOf(value, missing).isEmpty();
        // One kept row is enough to keep all selections below. Without its place in m_selections,
        // the next scan would take such a file for a deleted one.
        isMissing |= isKept;
        // A row without a value for its mark counts as checked. Entries that can't be normalized,
        // or are empty, are skipped without a message.
        if (const auto entry = asTheyAre || isKept ? std::optional(value) : m_entries.NormalizeEntry(value); entry && !entry->isEmpty())
            add(*entry, checked.isNull() || checked.toBool());
    }
    if (m_entries.kind != TEntries::Files)
        return;
    if (!isMissing)
        m_selections.removeIf([](const auto &mark) { return !QFileInfo::exists(mark.key()); });
    // With no place chosen, the root itself becomes the choice, so that Rescan has something to
    // scan; update() disables it for an empty selection.
    if (m_selections.isEmpty() && platform::responds(m_entries.root) && QFileInfo(m_entries.root).isDir())
        m_selections.insert(QDir::cleanPath(m_entries.root), true);
}

void TCheckLstFrame::remove(const Nodes &rows)
{
    // The node leads to its key in m_rows, so each entry is looked up while the nodes still exist.
    for (const TNode *row : rows)
        m_rows.erase(m_rows.find(entry(*row)));
    m_tree->Items().Remove(rows);
    changed();
}

TCheckLstFrame::Nodes TCheckLstFrame::chosen() const
{
    Nodes rows = m_tree->getSelected();
    // Without a selection the focused row stands in, so that removing and copying work on a single
    // row. Empty only if there is neither.
    if (TNode *focused = m_tree->GetNodeFocused(); rows.empty() && focused)
        rows = {focused};
    return rows;
}

// ---- check marks

int TCheckLstFrame::checkedCount() const
{
    // Counts in m_rows, so rows that the filter hides are included and use up the limit as well.
    return int(std::ranges::count_if(m_rows, [](const auto &row) { return row.second->check() == Qt::Checked; }));
}

void TCheckLstFrame::warn(const QString &text) const
{
    // Empty texts are ignored, so callers can pass an optional text on without testing it.
    if (!text.isEmpty())
        zqVaxoUtils::MessageToMeX(Param(*m_params, "c_attr_pluginname", u"Main"_s), Param(*m_params, "project_id", 0), text, core::LogInformation);
}

void TCheckLstFrame::check(std::span<TNode *const> rows)
{
    // The marks still free. With a limit of 3 and 2 checked rows one is left: the first unchecked
    // row gets it, the second brings the warning, once, and ends the loop. Rows already checked
    // are skipped before the count goes down, so they cost nothing.
    int left = m_most < 0 ? std::numeric_limits<int>::max() : m_most - checkedCount();
    {
        const TTree::TUpdate update(*m_tree);
        for (TNode *row : rows) {
            if (row->check() == Qt::Checked)
                continue;
            if (left-- <= 0) {
                warn(Param(*m_params, "c_attr_maxchecked_warning_text", QString()));
                break;
            }
            row->setCheck(Qt::Checked);
        }
    }
    changed();
}

void TCheckLstFrame::uncheck(std::span<TNode *const> rows)
{
    {
        // The block ends the tree's update before changed() goes through the rows.
        const TTree::TUpdate update(*m_tree);
        for (TNode *row : rows)
            row->setCheck(Qt::Unchecked);
    }
    changed();
}

void TCheckLstFrame::checkedByUser(TNode &row)
{
    // The tree has already set the mark when this is called. If it stayed, checkedCount() would
    // include the row and check() would skip it: with a limit of 2 and two others checked, a third
    // would slip through, and limitChecked() might then take the mark from another row. So it is
    // taken back and asked for like any other.
    const Nodes rows = m_tree->checkedWith(&row);
    if (row.check() != Qt::Checked)
        return uncheck(rows);
    row.setCheck(Qt::Unchecked); // and again, as far as the limit allows
    check(rows);
}

void TCheckLstFrame::limitChecked()
{
    if (m_most < 0)
        return;
    int left = m_most;
    const TTree::TUpdate update(*m_tree);
    // The first rows in the order of the tree keep their marks. With a limit of 2 and A, C and D
    // checked, D loses its mark. No warning is given here.
    for (TNode *row : m_tree->Root()->shown()) {
        if (row->check() == Qt::Checked && left-- <= 0)
            row->setCheck(Qt::Unchecked);
    }
}

void TCheckLstFrame::ShowChecked()
{
    // With this setting a row disappears as soon as it is unchecked. It stays in m_rows, so it
    // can't be added a second time and is still part of the result.
    if (Param(*m_params, "c_attr_checkedonly", false))
        m_tree->Items().setFilter([](const TNode &row) { return row.check() == Qt::Checked; });
    else
        m_tree->Items().setFilter({});
    update();
}

// ---- what fills the list

void TCheckLstFrame::addManually()
{
    // The site's own address is offered as a start only while it isn't listed yet, and only if
    // entries are resolved against it.
    const bool offersSite = m_entries.resolves && !m_entries.root.isEmpty() && !m_rows.contains(m_entries.root);
    const QString site = platform::readableUrl(m_entries.root);
    auto typed = AddManually(*m_params, offersSite ? QStringList{site} : QStringList());
    if (!typed)
        return;
    if (offersSite) { // and whole addresses or paths are typed behind it
        const QString host = platform::withoutWww(site.section(u'/', 2, 2)).toString();
        // Takes the offered site away only if something complete follows it. If "/tea" is typed
        // behind it, "/tea" remains; if "tea" is typed behind it, the line stays whole. The
        // lookahead leaves what follows in place, and the host without its www also counts as
        // complete.
        typed->replaceInStrings(QRegularExpression(u'^' + QRegularExpression::escape(site) + u"(?=https?://|www\\.|/|"_s + QRegularExpression::escape(host) + u"/)"_s), {});
    }
    addLines(*typed, true);
}

// Letters and chats name several addresses on one line, number them, or write "[Tea](https://a.test/tea)". What stands between them is no page.
static QStringList linesOf(const QString &text)
{
    // The first pattern finds an address that has other text before it on the line. The second
    // stops before a closing comma, semicolon or full stop, so punctuation doesn't become part of
    // the page. The third takes what stands in the round brackets of a chat link, and allows one
    // pair of brackets inside the address itself, as in "tea_(drink)".
    static const QRegularExpression behindOthers(u"\\S\\s+https?://"_s), address(u"\\bhttps?://\\S*[^\\s,;.]"_s),
        ofChat(u"(?<=\\]\\()https?://(?:[^\\s()]|\\([^\\s()]*\\))+"_s);
    QStringList lines;
    for (const QString &line : text.split(u'\n')) {
        const bool isOfChat = line.contains(ofChat);
        // Lines with a single plain address, a path or a bare name go on unchanged, since these
        // patterns would lose whatever doesn't start with http.
        if (!isOfChat && !line.contains(behindOthers))
            lines += line;
        else
            for (const auto &found : (isOfChat ? ofChat : address).globalMatch(line))
                lines += found.captured();
    }
    return lines;
}

// Who types a page by hand wants it checked, also where it stands unchecked, and maybe hidden for that.
void TCheckLstFrame::addLines(const QStringList &typed, bool byHand)
{
    QHash<QString, QString> spellings; // several tools may each have their own for a page
    QStringList refused;
    for (const QString &line : m_entries.WholeLines(linesOf(typed.join(u'\n')))) {
        // Lines that differ only in their escapes share one key, and the last spelling wins. In
        // file names a percent sign is an ordinary character, so files are compared as they are.
        if (const auto entry = m_entries.NormalizeEntry(line))
            spellings.insert(m_entries.kind == TEntries::Files ? *entry : platform::withPlainEscapes(*entry), *entry);
        else if (!line.trimmed().isEmpty())
            refused << line.left(200);
    }
    QSet<QString> lines(spellings.cbegin(), spellings.cend());
    // Listed pages that are not among the new lines, and so could be the former address of one of
    // them.
    QStringList others;
    for (const auto &[entry, row] : m_rows) {
        if (!lines.contains(entry))
            others += entry;
    }
    Nodes unchecked;
    // Does more than answer: for pages typed by hand it also collects the listed rows that are
    // unchecked, which get their marks at the end. Both passes of removeIf below depend on that.
    const auto isListed = [&](const QString &entry) {
        const auto known = m_rows.find(entry);
        if (byHand && known != m_rows.end() && known->second->check() != Qt::Checked)
            unchecked.push_back(known->second);
        return known != m_rows.end();
    };
    lines.removeIf(isListed);
    // Leads from a new line to the listed address of the same page. It stays empty for other
    // kinds, so the steps below then treat each line as a page of its own.
    QHash<QString, QString> moved;
    if (m_entries.kind == TEntries::SitePages)
        moved = zqScanUtils::FindMovedPages(lines.values(), others);
    lines.removeIf([&](const QString &line) { // the old address of a page that has moved to https, or the same in other escapes
        const QString present = moved.value(line);
        const bool isOld = present.startsWith(u"https:") && line.startsWith(u"http:");
        return (isOld || platform::withPlainEscapes(line) == platform::withPlainEscapes(present)) && isListed(present);
    });
    const int added = int(lines.size());
    Nodes old;
    {
        const TTree::TUpdate update(*m_tree);
        for (const QString &line : std::as_const(lines)) {
            // A listed page whose address has changed passes its mark on to the new row, so an
            // unchecked page doesn't come back checked. A page with no predecessor starts checked.
            // The old rows are removed only after this, as their marks are still read here.
            const auto before = m_rows.find(moved.value(line));
            add(line, before == m_rows.end() || before->second->check() == Qt::Checked);
            if (before != m_rows.end())
                old.push_back(before->second);
        }
    }
    if (!old.empty())
        remove(old);
    // Reached on purpose with no lines at all: the import methods call addLines({}) to have this
    // message shown.
    if (!added && unchecked.empty())
        warn(tr("The pages/URLs cannot be imported. The possible reasons are:\n1. The specified paths are invalid;\n2. The clipboard "
                "is empty;\n3. The file is empty;\n4. Pages/URLs have already been imported.\nPlease check the above mentioned issues "
                "and try again."));
    else if (!refused.isEmpty())
        warn(tr("%1 line(s) were not added, since they are invalid or lie outside this site:").arg(refused.size()) + u'\n'
             + refused.first(std::min<qsizetype>(refused.size(), 20)).join(u'\n'));
    // Also needed when nothing is to be checked: it ends in changed(), which holds the newly added
    // rows to the limit and refreshes the view.
    check(unchecked);
}

void TCheckLstFrame::importLines(const QString &text)
{
    QStringList found, others;
    constexpr auto wanted = zqUtils::Texts::Addresses;
    for (QString line : m_entries.WholeLines(linesOf(zqUtils::TextColumn(zqUtils::CsvAsCopied(text, wanted), wanted)))) {
        line = line.trimmed();
        // The test for more than one character keeps a lone quotation mark from being cut at both
        // ends, which would ask for a negative length.
        if (line.size() > 1 && line.startsWith(u'"') && line.endsWith(u'"'))
            line = line.sliced(1, line.size() - 2);
        const bool isFile = m_entries.kind == TEntries::Files;
        if (const auto entry = m_entries.NormalizeEntry(isFile ? line : zqScanUtils::WithoutSource(line))) // an advertisement's page has its marks
            found << (isFile ? m_entries.Relative(*entry) : platform::readableUrl(m_entries.Relative(*entry)));
        else
            others << line;
    }
    found.removeDuplicates();
    if (found.isEmpty())
        addLines({});
    else if (const auto typed = AddManually(*m_params, found))
        addLines(*typed + others); // which tells of them
}

void TCheckLstFrame::importFile()
{
    const QString file = QFileDialog::getOpenFileName(this, tr("Open"), platform::dialogStart(), tr("Text files (*.txt *.csv *.xml)") + u";;"_s + tr("All files (*)"));
    if (file.isEmpty())
        return;
    importLines(zqUTF::TextOfFile(platform::readFile(file)));
}

void TCheckLstFrame::importFromTools()
{
    const auto params = core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_s)->NewNamedValues();
    params->SetValue(u"current_project"_s, Param(*m_params, "project_id", 0));
    if (m_entries.kind == TEntries::SitePages)
        params->SetValue(u"projecturl"_s, m_entries.root);
    // Root and mask are given only if files are listed already. An empty list takes them from the
    // imported data instead, in load().
    if (m_entries.kind == TEntries::Files && !m_rows.empty()) {
        params->SetValue(u"rootdir"_s, QDir::cleanPath(m_entries.root));
        params->SetValue(u"filemask"_s, m_mask);
    }
    const auto tools = core::manager<jxImport::IImportManager>(u"jxImport"_s);
    const auto data = tools->Import(Param(*m_params, "data_type", QString()), params);
    if (!data)
        return;
    if (m_entries.kind != TEntries::Files) {
        QStringList found;
        for (auto row = data->Table(u"data"_s)->FirstRow(); row; row = row->NextRow())
            found << row->GetValue(u"value"_s).toString();
        return addLines(found);
    }
    // load() reports nothing and only ever adds rows, so an unchanged size means that the import
    // brought nothing new.
    const size_t before = m_rows.size();
    load(*data);
    if (m_rows.size() == before)
        return addLines({}); // tells why
    changed();
}

void TCheckLstFrame::scanSite()
{
    const TScanOffer offer{.otherSites = m_entries.kind != TEntries::SitePages,
                           .robots = Param(*m_params, "c_attr_need_disallow_filtering", false),
                           .check = [this](const QString &url) { return m_entries.NormalizeEntry(url); }};
    if (!EditScan(*m_params, m_scan, offer))
        return;
    TSiteList site;
    QStringList found;
    // Declared after the site and the list that its lambdas use, so it is destroyed before them.
    Work work(*this, [&] { site.Stop(); });
    const TScanSettings settings{.url = m_scan.url, .level = m_scan.level, .obeyRobots = offer.robots && m_scan.obeyRobots};
    const TScanCounts counts = site.RunSiteScan(settings, [&](const QString &url) {
        found << url;
        work.tell(found.size());
    });
    // The frame can be destroyed while the scan runs. From here on its members are used, so this
    // test has to stay first.
    if (!work.frameLives())
        return;
    // A cancelled site scan still adds what it had found until then, unlike a folder scan, which
    // is dropped as a whole.
    if (!found.isEmpty())
        addLines(WithoutTwins(found));
    else if (counts.disallowed)
        warn(tr("No pages were added: the site's robots.txt, or a robots meta tag, disallows each page that was found."));
    else if (!counts.failure.isEmpty())
        warn(tr("No pages were added: %1 could not be read. %2").arg(platform::readableUrl(m_scan.url), counts.failure));
    warn(counts.warning());
}

void TCheckLstFrame::chooseFolders()
{
    const auto selector = core::manager<zqSelector::IShellFactory>(u"zqSelector"_s)->CreateSelector();
    Gradecommon::Lst2jxTbl(m_selections, selector->GetSelections());
    selector->GetAttrs()->SetValue(u"filemask"_s, m_mask);
    selector->GetAttrs()->SetValue(u"c_attr_showfiles"_s, true);
    const auto chosen = selector->Execute();
    if (!chosen)
        return;
    // The choice goes into a local list. The members take it over only when the scan has run to
    // its end.
    Gradecommon::CheckedList selections;
    Gradecommon::jxTbl2Lst(selections, chosen->Table(u"selections"_s));
    scanFolders(withSlash(Param(*chosen->Params(), "rootdir", QString())), Param(*chosen->Params(), "filemask", m_mask), selections);
}

// When it is cancelled, the list keeps its files and the folders that they are from.
void TCheckLstFrame::scanFolders(QString root, QString mask, Gradecommon::CheckedList selections)
{
    const auto scanner = core::manager<zqSelector::IShellFactory>(u"zqSelector"_s)->CreateScanner();
    Gradecommon::Lst2jxTbl(selections, scanner->GetSelections());
    scanner->GetAttrs()->SetValue(u"filemask"_s, mask);
    QStringList found;
    // Atomic, so that the scanner may ask for it from another thread than the one that cancels.
    std::atomic<bool> stopped = false;
    Work work(*this, [&] { stopped = true; });
    scanner->Scan({.found = [&](const zqSelector::ShellItem &file) {
                       found << file.path;
                       work.tell(found.size());
                   },
                   .stop = [&] { return bool(stopped); }});
    if (!work.frameLives() || stopped)
        return;
    if (found.isEmpty() && !QFileInfo::exists(root))
        return warn(tr("Folder %1 does not exist.").arg(root));
    // An empty folder is accepted for an empty list, but not for one with pages, which would all
    // vanish if a disk is merely out.
    if (found.isEmpty() && !m_rows.empty() && QDir(root).isEmpty()) // as the place of a disk that is out
        return warn(tr("Folder %1 is empty, so the list keeps its pages. If its disk is there, you can delete them from the list.").arg(root));
    m_entries.root = std::move(root);
    m_mask = std::move(mask);
    m_selections = std::move(selections);
    // Pages that are still there keep their marks.
    const QStringList missing = missingOf(m_selections);
    // Marks are remembered by entry, because the rows are all made anew below. A file found again
    // stays unchecked if it was so, and a new one starts checked. The set of folders gives one
    // warning for each folder and not for each file.
    QSet<QString> unchecked, away;
    for (const auto &[entry, row] : m_rows) {
        if (row->check() != Qt::Checked)
            unchecked << entry;
        if (const QString folder = missingFolderOf(entry, missing); !folder.isEmpty()) {
            // Kept files join the found ones. If one is in both, add() ignores the second.
            found << entry;
            away << folder;
        }
    }
    for (const QString &folder : std::as_const(away))
        warn(tr("Folder %1 is missing or empty, so the list keeps its pages. If its disk is there, you can delete them from the list.").arg(folder));
    {
        const TTree::TUpdate update(*m_tree);
        // The tree is cleared first, as its nodes point to the keys of m_rows.
        m_tree->Clear();
        m_rows.clear();
        for (const QString &file : found)
            add(file, !unchecked.contains(file));
    }
    changed();
}

// ---- what follows from the rows

void TCheckLstFrame::changed()
{
    // The limit comes before the filter, which goes by the marks, and the rows to focus are read
    // only after the filter is set. Otherwise a row that is about to be hidden could get the
    // focus.
    limitChecked();
    ShowChecked();
    const auto shown = m_tree->Root()->shown();
    if (!m_tree->GetNodeFocused() && !shown.empty())
        m_tree->SetNodeFocused(shown.front());
    m_tree->setFocus(); // Enter is the dialog's "OK" again
}

void TCheckLstFrame::update()
{
    const int checked = checkedCount(), all = int(m_rows.size()), selected = int(m_tree->getSelected().size());
    // Actions on rows need a selection or a focus, while opening in the browser needs exactly one
    // row to be meant, so it is off when several are selected.
    const bool any = !chosen().empty(), several = selected > 1, one = m_tree->GetNodeFocused() && !several;
    m_status->setText(tr("Total: %1     Checked: %2").arg(all).arg(checked));
    m_checkAll->setEnabled(checked < all);
    m_uncheckAll->setEnabled(checked > 0);
    m_checkSelected->setVisible(several);
    m_uncheckSelected->setVisible(several);
    m_remove->setText(several ? tr("Remove selected from list") : tr("Remove from list"));
    m_remove->setEnabled(any);
    m_delete->setEnabled(any);
    m_copy->setEnabled(any);
    m_openInBrowser->setEnabled(one);
    m_open->setEnabled(one);
    m_deselect->setEnabled(several);
    // The folder box exists only in lists of files, and the Rescan button is made together with
    // it, so one test covers both.
    if (m_folder) {
        m_folder->setText(QDir::toNativeSeparators(QDir::cleanPath(m_entries.root)));
        m_rescan->setEnabled(!m_selections.isEmpty());
    }
}

void TCheckLstFrame::preview(const TNode *row)
{
    const bool one = row && m_tree->getSelected().size() <= 1;
    // Asked before the file itself is looked for, so a place that doesn't answer is reported in
    // the viewer and is not mistaken for a deleted file.
    if (one && m_entries.kind == TEntries::Files && isAway(entry(*row)))
        return m_preview->tell(platform::noAnswer(entry(*row)));
    const bool missing = one && m_entries.kind == TEntries::Files && !QFileInfo::exists(entry(*row));
    if (missing) {
        // m_rescan is set here, since only files can be missing. If no place is chosen the button
        // is disabled, and the advice is to choose a folder instead.
        const QString advice = m_rescan->isEnabled() ? tr("Please click the \"Rescan\" button.")
                                                     : tr("Please click the search button and select the directory with files.");
        warn(tr("File \"%1\" is not found. It might have been deleted. %2").arg(entry(*row), advice));
    }
    if (one && !missing)
        m_preview->load(entry(*row), m_entries.root);
    else
        m_preview->tell(tr("The page that you choose in the list is shown here."));
}

} // namespace zqListMgr
