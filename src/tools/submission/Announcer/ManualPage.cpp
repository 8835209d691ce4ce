#include "Announcer/ManualPage.h"
#include "Announcer/DirectoryDialogs.h"
#include "Announcer/FormFilling.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/Placeholders.h"
#include "zqUtils/ValueFormat.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/TypedText.h"
#include <QMenu>
#include <QScopedValueRollback>
#include <QShortcut>
#include <QStackedWidget>

using namespace zqStSkinCtrls;
using zqie::BrowserView;

namespace Announcer {
namespace {

enum TManualNodeKind { mnkEngineGroup, mnkEngine, mnkCustomRoot = 10, mnkCustomResource, mnkCustomCategory };

struct TManualNode
{
    TManualNodeKind Kind = mnkEngineGroup;
    QString Name{};
    const TSubData *Engine = nullptr;
    TUserSE Entry{}; // of a category only the category

    bool IsResource() const { return Kind == mnkEngine || Kind == mnkCustomResource; }
    int Id() const { return Kind == mnkCustomCategory ? Entry.Category : Entry.ID; }
    QString SubmissionPage() const
    {
        return QUrl::fromUserInput(Engine ? Engine->RegURL : Entry.SubmissionPage.isEmpty() ? Entry.HomePage : Entry.SubmissionPage).toString(QUrl::FullyEncoded);
    }
};

QString asHtml(const QString &text)
{
    return text.isEmpty() ? tr("n/a") : text.toHtmlEscaped().replace(u'\n', "<br>");
}

class TManual : public TManualPage
{
public:
    explicit TManual(TSession &session);
    void SaveNotes() override;
    void LeaveSubmissionPage() override;

private:
    QWidget *makeTree();
    void fillMenu(QMenu &menu);
    void Rebuild(int changes) override;
    void hideEvent(QHideEvent *) override { SaveNotes(); }
    TManualNode focused() const;
    void focus(TManualNodeKind kind, std::optional<int> id);
    void followFocus();
    void keepClosed(const TNode &node);
    void showManualInfoPage();

    void goToSubmissionPage();
    void makeBrowser();
    void makeStatusRecord(const TManualStatus &status);
    void resetRecord();

    void addResource();
    void addCategory() { focus(mnkCustomCategory, EditCategory(m_session.Own, {})); }
    void editSelected();
    void deleteSelected();
    void moveResourceToCategory(std::optional<int> category);
    void import();

    QList<TManualNode> m_nodes;
    QString m_noted; // whose notes are shown
    bool m_building = false;

    TTree *const m_tree = named("SEManualTree", new TTree);
    QPlainTextEdit *const m_notes = named("memManualComments", new QPlainTextEdit);
    QMenu *const m_statuses = new QMenu(tr("Make Status Record"));
    QPushButton *const m_go = named("acManualSubmitNow", mainButton(tr("&Go to Submission Page"), [this] { goToSubmissionPage(); }));
    QPushButton *m_back = nullptr;
    QPushButton *const m_record = named("btnMakeRecord", menuButton(tr("Make Status &Record"), m_statuses));
    QPushButton *const m_reset = named("acManualResetRecord", button(tr("R&eset Record"), [this] { resetRecord(); }));
    QWidget *m_add = nullptr;
    QGroupBox *m_box = nullptr;
    QStackedWidget *const m_views = new QStackedWidget;
    zqHtmlPreview::HtmlView *const m_info = named("ManualInfoPage", new zqHtmlPreview::HtmlView);
    QWidget *m_browsing = nullptr; // while a submission page is open
};

TManual::TManual(TSession &session) : TManualPage(session, 6008, DirectoriesChanged)
{
    for (const TManualStatus &status : session.Knowledge.Statuses)
        m_statuses->addAction(tr(status.Description.toUtf8().constData()), this, [this, &status] { makeStatusRecord(status); });
    m_notes->setTabChangesFocus(true);
    m_notes->setAccessibleName(tr("Notes"));
    zqdlgs::LimitLength(m_notes);
    QSplitter *left = named("NotesSplitter", split(Qt::Vertical, {makeTree(), group(tr("Notes"), grow(m_notes))}));
    left->setCollapsible(1, true);
    left->setSizes({500, 110});

    m_back = named("acManualSubmitStop", button(tr("&Back to Infopage"), [this] {
        if (Confirm(this, tr("Are you sure you want to leave submission and go back to Info Page?")))
            LeaveSubmissionPage();
    }));
    m_back->hide();
    m_views->addWidget(m_info);
    m_box = group(tr("Search Engine / Directory description"), {grow(m_views), row({m_go, m_back, stretch, m_record, m_reset})});
    QSplitter *both = named("ManualSplitter", split(Qt::Horizontal, {left, m_box}));
    both->setSizes({460, 540});
    setLayout(column({both}));
}

QWidget *TManual::makeTree()
{
    const auto record = [this](const TNode &row) {
        return m_nodes[row.data].IsResource() ? m_session.ReadManualRecord(m_nodes[row.data].Name) : TStatistic();
    };
    m_tree->setColumns({
        {.caption = tr("Search Engines"), .stretch = true, .fill = [this](const TNode &row, TCell &cell) {
            cell = {.text = m_nodes[row.data].Name, .translate = m_nodes[row.data].Kind == mnkCustomRoot};
        }},
        {.caption = tr("Last submitted"), .width = 150, .fill = [=](const TNode &row, TCell &cell) { cell = DateCell(record(row).ADate, {}); }},
        {.caption = tr("Status"), .width = 90, .fill = [=, this](const TNode &row, TCell &cell) { cell.text = m_session.StatusName(record(row)); }},
    });
    connect(m_tree, &TTree::OnNodeFocus, this, &TManual::followFocus);
    connect(m_tree, &TTree::OnNodeDblClick, m_go, &QPushButton::click);
    for (const auto signal : {&TTree::expanded, &TTree::collapsed})
        connect(m_tree, signal, this, [this](const QModelIndex &index) { keepClosed(*m_tree->Items().node(index)); });
    auto menu = named("ManualMenu", new QMenu(this));
    connect(menu, &QMenu::aboutToShow, this, [=, this] { fillMenu(*menu); });
    menu->addSeparator(); // an empty one wouldn't open
    m_tree->setNodePopupMenu(menu);

    auto more = new QMenu;
    more->addAction(tr("Add new category"), this, &TManual::addCategory);
    more->addAction(tr("Import directories/SEs from file"), this, &TManual::import);
    m_add = named("acManualAddNewResource2", splitButton(tr("&Add Directory/SE"), [this] { addResource(); }, more, "main/add"));
    return group(tr("Search Engines and Directories"), {grow(m_tree), row({m_add, stretch})});
}

void TManual::fillMenu(QMenu &menu)
{
    const TManualNode node = focused();
    qDeleteAll(menu.findChildren<QMenu *>(Qt::FindDirectChildrenOnly));
    menu.clear();
    menu.addAction(tr("Go to Submission Page"), m_go, &QPushButton::click)->setEnabled(m_go->isEnabled());
    menu.addMenu(m_statuses)->setEnabled(m_record->isEnabled());
    menu.addAction(tr("Reset Record"), m_reset, &QPushButton::click)->setEnabled(m_reset->isEnabled());
    if (node.Engine)
        return;
    menu.addSeparator();
    menu.addAction(tr("Add new directory/SE"), this, &TManual::addResource);
    if (node.Kind != mnkCustomResource)
        menu.addAction(tr("Add new category"), this, &TManual::addCategory);
    if (node.Kind != mnkCustomRoot) {
        menu.addAction(tr("Edit selected"), this, &TManual::editSelected);
        menu.addAction(node.IsResource() ? tr("Delete directory/SE") : tr("Delete category"), this, &TManual::deleteSelected);
    }
    if (node.Kind == mnkCustomResource) {
        QMenu *move = menu.addMenu(tr("Move selected directory/SE to"));
        for (const TUserGroup &group : std::as_const(m_session.Own.Groups)) {
            if (group.ID != node.Entry.Category)
                move->addAction(QString(group.Name).replace(u'&', "&&"), this, [this, id = group.ID] { moveResourceToCategory(id); });
        }
        move->addSeparator();
        move->addAction(tr("Add new category"), this, [this] { moveResourceToCategory(EditCategory(m_session.Own, {})); });
    }
    menu.addSeparator();
    menu.addAction(tr("Import directories/SEs from file"), this, &TManual::import);
}

void TManual::Rebuild(int)
{
    TNode *again = nullptr;
    {
        const QScopedValueRollback building(m_building, true);
        if (const TManualNode node = focused(); node.Kind == mnkCustomResource && !std::ranges::count(m_session.Own.Entries, node.Entry.ID, &TUserSE::ID))
            m_tree->GetNodeFocused()->remove(); // its neighbour gets the focus, and keeps it
        const TManualNode before = focused();
        m_tree->Clear();
        m_nodes.clear();
        const auto add = [&](TNode *parent, const TManualNode &node) {
            m_nodes += node;
            TNode *row = parent->add({}, m_nodes.size() - 1);
            row->setOpen(!Data().Settings().ClosedNodes.contains(node.Name));
            const bool hadFocus = node.Kind == before.Kind && node.Engine == before.Engine && node.Id() == before.Id();
            if (!again || hadFocus)
                again = row;
            if (hadFocus && m_noted == before.Name)
                m_noted = node.Name; // it may have another one now
            return row;
        };
        QList<const TSubData *> manual;
        for (const TSubData &engine : m_session.Knowledge.Engines) {
            if (engine.IsManual())
                manual += &engine;
        }
        std::ranges::sort(manual, {}, [](const TSubData *engine) { return std::tuple(!engine->grName.isEmpty(), engine->Priority, engine->SENAME); });
        QHash<int, TNode *> categories{{0, add(m_tree->Root(), {mnkCustomRoot, "Custom SE list"})}};
        QHash<QString, TNode *> heads;
        for (const TSubData *engine : std::as_const(manual)) {
            if (engine->grName.isEmpty())
                heads[engine->SENAME.toLower()] = add(m_tree->Root(), {mnkEngineGroup, engine->SENAME, engine});
            else if (TNode *head = heads.value(engine->grName.toLower()))
                add(head, {mnkEngine, engine->SENAME, engine});
        }
        for (const TUserGroup &group : std::as_const(m_session.Own.Groups)) {
            if (group.ID)
                categories[group.ID] = add(categories[0], {.Kind = mnkCustomCategory, .Name = group.Name, .Entry = {.Category = group.ID}});
        }
        QList<TUserSE> entries = m_session.Own.Entries;
        std::ranges::sort(entries, [](const TUserSE &a, const TUserSE &b) { return a.Name.toCaseFolded().localeAwareCompare(b.Name.toCaseFolded()) < 0; });
        for (const TUserSE &entry : std::as_const(entries))
            add(categories.value(entry.Category, categories[0]), {.Kind = mnkCustomResource, .Name = entry.Name, .Entry = entry});
        m_tree->SetNodeFocused(again);
    }
    followFocus();
}

TManualNode TManual::focused() const
{
    const TNode *node = m_tree->GetNodeFocused();
    return node ? m_nodes[node->data] : TManualNode();
}

void TManual::focus(TManualNodeKind kind, std::optional<int> id)
{
    const auto search = [&](const auto &search, TNode *parent) -> void {
        for (TNode *row : parent->children()) {
            const TManualNode &node = m_nodes[row->data];
            if (node.Kind == kind && id == node.Id())
                m_tree->SetNodeFocused(row);
            search(search, row);
        }
    };
    search(search, m_tree->Root());
}

void TManual::keepClosed(const TNode &node)
{
    const QString name = m_nodes[node.data].Name;
    const bool isClosed = !m_tree->isExpanded(m_tree->Items().index(&node));
    if (m_building || Data().Settings().ClosedNodes.contains(name) == isClosed)
        return;
    Data().WriteSiteSetting([&](TSiteSettings &settings) {
        if (isClosed)
            settings.ClosedNodes += name;
        else
            settings.ClosedNodes.removeAll(name);
    });
}

void TManual::SaveNotes()
{
    if (!m_notes->document()->isModified() || m_noted.isEmpty())
        return;
    Data().History().SaveComment(m_noted, Data().HomeUrl, m_notes->toPlainText());
    m_notes->document()->setModified(false);
    m_session.Tell(HistoryChanged);
}

void TManual::followFocus()
{
    if (m_building)
        return;
    SaveNotes();
    const TManualNode node = focused();
    const TStatistic record = m_session.ReadManualRecord(node.Name);
    m_noted = node.Name;
    zqdlgs::ShowStored(m_notes, record.Comment);
    m_notes->document()->setModified(false);
    for (QWidget *each : {m_go, m_record})
        each->setEnabled(node.IsResource());
    m_reset->setEnabled(node.IsResource() && record.Status);
    m_tree->repaintCells();
    showManualInfoPage();
}

void TManual::showManualInfoPage()
{
    const TManualNode node = focused();
    const QStringList texts = node.Engine ? node.Engine->Deskription.split("@@@") : QStringList{node.Entry.GeneralInfo, node.Entry.CostInfo, node.Entry.TipsInfo};
    const TStatistic record = m_session.ReadManualRecord(node.Name);
    QMap<QString, QString> html{
        {"ZUZ_CSS_STYLE_FILE", zqVaxoUtils::GetCSSFilename().toHtmlEscaped()}, {"ZUZ_UI_CSS_STYLE_FILE", zqVaxoUtils::GetUICSSFilename().toHtmlEscaped()},
        {"ZUZ_COMMON_IMAGES", platform::programFile("Templates").toHtmlEscaped() + u'/'}, {"ZUZ_SUBMISSION_IMAGES", TemplateFile({}).toHtmlEscaped()},
        {"SEname", asHtml(node.Name)}, {"Address", node.SubmissionPage().toHtmlEscaped()}, {"General", asHtml(texts.value(0))},
        {"Cost", asHtml(texts.value(1))}, {"Tips", asHtml(texts.value(2))}, {"Title", asHtml(texts.value(0))}, {"Text", asHtml(texts.value(1))},
        {"ALTER_STATUS", record.Status ? "block" : "none"}, {"STATUS", m_session.StatusName(record).toHtmlEscaped()},
        {"DATA", QLocale().toString(zqUtils::FromDays(record.ADate), QLocale::ShortFormat)}};
    if (!node.Engine) {
        html["Title"] = tr("Custom SE list");
        html["Text"] = tr("Here you add the search engines and directories of special importance for you. This category is fully customizable.<p>To add your "
                          "favorite SE or directory, please press <b>'Add Directory/SE'</b> button at the bottom of the SE list pane, and follow the steps "
                          "of the Wizard.");
    }
    const QString file = TemplateFile(!node.IsResource() ? "descr1.html" : node.Engine ? "descr.html" : "descrf.html");
    m_info->setHtml(zqUtils::FillPlaceholders(QString::fromUtf8(platform::readFile(file)), html), TemplateFile({}));
}

void TManual::goToSubmissionPage()
{
    if (!platform::isWebUrl(focused().SubmissionPage()))
        throw Exception(tr("The submission page of %1 is no web address. Please edit it.").arg(focused().Name));
    m_tree->setEnabled(false);
    m_add->setEnabled(false);
    m_back->show();
    m_go->hide();
    m_box->setTitle(tr("Search Engine / Directory submission"));
    m_session.SetManualRunning(true);
    BrowserView::whenEngineRuns(this, [this] {
        if (m_session.ManualRunning() && !m_browsing)
            makeBrowser();
    });
}

// A new one each time: nothing of one directory's pages is left for the next.
void TManual::makeBrowser()
{
    const TManualNode node = focused();
    auto browser = named("WBM", new BrowserView);
    auto address = named("IEAddressM", new QLineEdit(node.SubmissionPage()));
    address->setAccessibleName(tr("Address"));
    const auto tool = [browser](BrowserView::Command command) {
        auto made = new QToolButton;
        made->setDefaultAction(browser->action(command));
        made->setAutoRaise(true);
        return made;
    };
    QHBoxLayout *bar = row({tool(BrowserView::Back), tool(BrowserView::Forward), tool(BrowserView::Stop), tool(BrowserView::Reload), grow(address),
                            tool(BrowserView::Preview), tool(BrowserView::Print),
                            toolButton("main/open-in-browser", tr("Open in browser"), [address] { zqHtmlPreview::OpenLink(address->text()); })});
    bar->setContentsMargins(8, 4, 8, 4);
    m_browsing = panel(fill(column({bar, grow(browser)}, 0)));
    m_views->setCurrentIndex(m_views->addWidget(m_browsing));

    connect(address, &QLineEdit::returnPressed, browser, [=] { browser->load(address->text()); });
    connect(address, &QLineEdit::editingFinished, address, [address] { address->setModified(false); });
    connect(browser, &BrowserView::addressChanged, address, [address](const QString &url) {
        if (!address->isModified()) // else another one is being typed
            address->setText(url);
    });
    connect(browser, &BrowserView::started, &m_session, [this] { Q_EMIT m_session.busy(true); });
    connect(browser, &BrowserView::loaded, &m_session, [this] { Q_EMIT m_session.busy(false); });
    connect(browser, &BrowserView::statusChanged, &m_session, &TSession::statusText);
    new QShortcut(Qt::CTRL | Qt::SHIFT | Qt::Key_F11, browser, [browser] {
        browser->ScanFormsFromDOM([](const BrowserView::FormField &field) { return field.value.isEmpty() ? std::optional(field.name) : std::nullopt; });
    });
    browser->keepToWeb();
    browser->saveDownloads();
    browser->watchForms(TFormFiller(Data(), node.SubmissionPage(), node.Engine));
    browser->load(node.SubmissionPage());
    browser->setFocus();
}

void TManual::LeaveSubmissionPage()
{
    if (!m_session.ManualRunning())
        return;
    delete std::exchange(m_browsing, nullptr);
    m_tree->setEnabled(true);
    m_tree->setFocus();
    m_add->setEnabled(true);
    m_back->hide();
    m_go->show();
    m_box->setTitle(tr("Search Engine / Directory description"));
    Q_EMIT m_session.busy(false);
    m_session.SetManualRunning(false);
}

void TManual::makeStatusRecord(const TManualStatus &status)
{
    Data().History().SaveStatistic({{focused().Name, Data().HomeUrl, status.Status, status.ID, m_notes->toPlainText()}});
    m_notes->document()->setModified(false);
    m_session.Tell(HistoryChanged);
    followFocus();
}

void TManual::resetRecord()
{
    const QString notes = m_notes->document()->isEmpty() ? QString() : "\n\n" + tr("Your notes on it will be deleted, too.");
    if (!Confirm(this, tr("Are you sure you want to reset record(s)?") + notes, true))
        return;
    Data().History().RemoveStatistic(focused().Name, {Data().HomeUrl});
    m_notes->document()->setModified(false);
    m_session.Tell(HistoryChanged);
    followFocus();
}

void TManual::addResource()
{
    focus(mnkCustomResource, EditDirectory(m_session.Own, {.Category = focused().Entry.Category}));
}

void TManual::editSelected()
{
    const TManualNode node = focused();
    focus(node.Kind, node.IsResource() ? EditDirectory(m_session.Own, node.Entry) : EditCategory(m_session.Own, {node.Entry.Category, node.Name}));
}

void TManual::deleteSelected()
{
    const TManualNode node = focused();
    if (node.IsResource()) {
        if (Confirm(this, tr("This directory/SE will be deleted from the Custom SE lists of all Sorvane Projects you run!\r\n"
                             "Are you sure you want to remove the selected record?"), true))
            m_session.Own.Delete(node.Entry);
    } else if (Confirm(this, tr("This category will be deleted from the Custom SE list as well as all included directories/SEs.\r\n"
                                "Are you sure you want to remove the selected category?"), true)) {
        m_session.Own.Delete(TUserGroup{node.Entry.Category});
    }
}

void TManual::import()
{
    ImportDirectories(this, m_session.Own, focused().Entry.Category);
}

void TManual::moveResourceToCategory(std::optional<int> category)
{
    TUserSE entry = focused().Entry;
    if (category) {
        entry.Category = *category;
        m_session.Own.Save(entry);
    }
}

} // namespace

TManualPage *NewManualPage(TSession &session)
{
    return new TManual(session);
}

} // namespace Announcer
