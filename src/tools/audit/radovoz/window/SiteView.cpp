/*
 * Shows a list of the site's pages on the left and, for the page in focus, its properties and
 * problems, its links or a preview on the right. Control runs one way: a change of list goes
 * through fillList, which ends in fillPane, and a change of pane, focus or link filter enters at
 * fillPane directly. The contents are read from the site's storage on each pass, so a refill is
 * all that is needed after a change. Signals are blocked while several controls are set, to get
 * one pass instead of many.
 */
#include "radovoz/window/SiteView.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "radovoz/AuditUtils.h"
#include "radovoz/window/PreviewPane.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include <QActionGroup>

namespace radovoz {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace {

bool isWeb(const TPage &page)
{
    // Addresses of other schemes, such as mail, are neither external pages for the filter nor
    // links in the properties.
    const auto scheme = Crawlcommon::GetScheme(page.URL);
    return scheme == Crawlcommon::scHttp || scheme == Crawlcommon::scHttps;
}

// A linked page is listed when all that are switched on accept it.
constexpr struct TAuditFilter
{
    // The place in this table is also the index of the button in m_filters. Since the filters add
    // up, Images together with Media leaves nothing: no page has both content types.
    const char *name, *caption, *picture;
    bool ofFiles; // which have neither title nor META tags
    bool (*Accepts)(const TPage &page);
} filters[] = {
    {"tbbFilterPages", QT_TR_NOOP("Pages"), "main/mimetypes/file2", false, [](const TPage &page) { return (page.QP & qpSitePage) == qpSitePage; }},
    {"tbbFilterImages", QT_TR_NOOP("Images"), "radovoz/kinds/image", true, [](const TPage &page) { return page.ContMimeType == ctImage; }},
    {"tbbFilterApp", QT_TR_NOOP("Applications"), "radovoz/kinds/application", true,
     [](const TPage &page) { return page.ContMimeType == ctApplication; }},
    {"tbbFilterMedia", QT_TR_NOOP("Media"), "radovoz/kinds/video", true,
     [](const TPage &page) { return page.ContMimeType == ctAudio || page.ContMimeType == ctVideo; }},
    {"tbbFilterWarn", QT_TR_NOOP("Warnings"), "main/warnings", false, [](const TPage &page) { return GetPageProblemKinds(page).warnings; }},
    {"tbbFilterExt", QT_TR_NOOP("External"), "main/open-in-browser", false, [](const TPage &page) { return isWeb(page) && !(page.QP & qpInternal); }},
};

// Gives a bar of tool buttons the menu that takes their texts away, and remembers the choice by its name.
QWidget *withLabelMenu(QWidget *bar)
{
    // The bar needs its object name before it comes here, for the name is the key of the stored
    // choice, as in "AuditFilterToolbar.DisplayMode".
    const QString name = bar->objectName() + ".DisplayMode";
    const auto apply = [bar](bool labels) {
        // Reaches the buttons that are in the bar at this moment, so they have to be added first.
        // Without labels, the text moves to the tooltip.
        for (QToolButton *button : bar->findChildren<QToolButton *>()) {
            button->setToolButtonStyle(labels ? Qt::ToolButtonTextBesideIcon : Qt::ToolButtonIconOnly);
            button->setToolTip(labels ? QString() : button->text());
        }
    };
    const bool hadLabels = platform::Registry::value(WindowKey(), name, true).toBool();
    auto *choices = new QActionGroup(bar);
    for (const bool labels : {true, false}) {
        QAction *choice = choices->addAction(labels ? QObject::tr("Show text labels") : QObject::tr("No text labels"));
        choice->setCheckable(true);
        choice->setChecked(labels == hadLabels);
        QObject::connect(choice, &QAction::triggered, bar, [=] {
            apply(labels);
            platform::remember(WindowKey(), name, labels);
        });
    }
    bar->addActions(choices->actions());
    bar->setContextMenuPolicy(Qt::ActionsContextMenu);
    // setChecked does not emit triggered, so the stored choice is applied by hand, and is not
    // written back.
    apply(hadLabels);
    return bar;
}

void nameButtons(const ViewSwitch &views, std::initializer_list<const char *> names)
{
    // The names must come in the order of the buttons.
    for (int index = 0; const char *name : names)
        named(name, views.button(index++));
}

} // namespace

TSiteView::TSiteView(TSite &site) : m_site(site), m_notice(named("Notice", notice(Notice::Warning, {})))
{
    setProperty("helpContext", 5021);
    QWidget *lists = makeLists();
    // current() is compared with the values of Pane, so these entries must keep their order.
    m_panes = rail({{tr("Properties"), "radovoz/panes/properties"}, {tr("Children"), "main/navigate/next"},
                    {tr("Parents"), "main/navigate/previos"}, {tr("Preview"), "radovoz/panes/preview"}});
    nameButtons(*m_panes, {"bxProps", "bxChildren", "bxParents", "bxPreview"});
    fill(m_panes->layout());
    m_details = named("NotebookFilter", new QStackedWidget);
    m_details->setMinimumWidth(480); // the links' filters would ask for more than a window of 1024 pixels has
    // fillPane chooses by position: 0 for the properties, 1 for the links, 2 for the preview.
    m_details->addWidget(makeProperties());
    m_details->addWidget(makeLinks());
    m_details->addWidget(m_preview = new TPreviewPane(site));
    m_preview->setProperty("helpContext", 5023);

    QHBoxLayout *right = fill(row({m_panes, grow(m_details)}));
    m_splitter = named("Splitter", split(Qt::Horizontal, {lists, right}));
    m_splitter->setStretchFactor(1, 1);
    m_splitter->setSizes({520, 900});
    setLayout(fill(column({m_notice, grow(m_splitter)})));
    setFocusProxy(m_pages);
    zqUtils::restoreControls(this, "Radovoz\\UI", {"Splitter"});

    // Connected after everything is built and restored, so that nothing is filled before ShowList
    // is called.
    connect(m_lists, &ViewSwitch::changed, this, &TSiteView::fillList);
    connect(m_panes, &ViewSwitch::changed, this, &TSiteView::fillPane);
    connect(m_pages, &TTree::OnNodeFocus, this, &TSiteView::fillPane);
    connect(m_preview, &TPreviewPane::Progress, this, &TSiteView::PreviewProgress);
    connect(m_preview, &TPreviewPane::FormsChanged, this, &TSiteView::FormsChanged);
}

TSiteView::~TSiteView()
{
    // The children outlive the members of this class until the base class deletes them. A signal
    // from them in between must not reach this object.
    for (QObject *child : findChildren<QObject *>())
        child->disconnect(this);
}

void TSiteView::hideEvent(QHideEvent *)
{
    // The widths that the user chose are saved, not the narrowed list of the preview. Afterwards
    // the preview gets its room back.
    giveRoom(false);
    zqUtils::saveControls(this, "Radovoz\\UI", {"Splitter"});
    giveRoom(m_panes->current() == Preview);
}

// A web page needs the width more than the list does; the other panes give it back.
void TSiteView::giveRoom(bool toPreview)
{
    constexpr int least = 333;
    // m_widths is filled exactly while the preview has the room, so this returns when the wanted
    // state is already there. A second call would otherwise overwrite the remembered widths with
    // the narrowed ones.
    if (toPreview != m_widths.isEmpty())
        return;
    const QList<int> widths = m_splitter->sizes();
    // Widths of 520 and 900 become 333 and 1087. A list that is already narrower stays, but its
    // widths are still remembered below as a sign of the state.
    if (toPreview && widths[0] > least)
        m_splitter->setSizes({least, widths[0] + widths[1] - least});
    else if (!toPreview)
        m_splitter->setSizes(m_widths);
    m_widths = toPreview ? widths : QList<int>();
}

TResultTree *TSiteView::makeTree(const char *name)
{
    auto *tree = named(name, new TResultTree(m_site));
    connect(tree, &TResultTree::ScanMarkedWanted, this, &TSiteView::ScanMarkedWanted);
    // The same page may stand in several trees, so a changed mark is repainted in all of them.
    connect(tree, &TResultTree::MarksChanged, this, [this] {
        Repaint();
        Q_EMIT MarksChanged();
    });
    connect(tree, &TResultTree::FullPathsWanted, this, [this](bool full) {
        m_site.Config().SaveShowFullPath(full);
        Repaint();
    });
    connect(tree, &TTree::OnNodeDblClick, this, [this, tree] {
        // The page is read now, while the row still exists, and the jump is made once the tree has
        // finished with the click.
        if (tree != m_pages) // later: this row goes with it
            QMetaObject::invokeMethod(this, [this, page = tree->FocusedPage()] { goTo(page); }, Qt::QueuedConnection);
    });
    return tree;
}

QWidget *TSiteView::makeLists()
{
    // fillList casts the current index to List, so the order of these entries must match it.
    m_lists = named("LeftFilterToolbar", toolSwitch({{tr("Warnings"), "main/warnings"}, {tr("Pages"), "main/mimetypes/file2"},
        {tr("URLs"), "radovoz/lists/urls"}, {tr("Slow"), "radovoz/categories/slow"}, {tr("Active"), "main/edit/edit"}}));
    nameButtons(*m_lists, {"tbbLFWarn", "tbbLFPages", "tbbLFAll", "tbbLFSlow", "tbbLFForm"});
    fill(m_lists->layout());
    m_pages = makeTree("LeftTree");
    return group(tr("List of pages"), {row({withLabelMenu(m_lists), stretch}), grow(m_pages)});
}

QWidget *TSiteView::makeProperties()
{
    m_properties = named("PropList", new TTree);
    m_properties->setColumns({{.width = 130}, {.stretch = true}});
    m_properties->setHeaderHidden(true);
    m_properties->setRootIsDecorated(false);
    m_properties->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // showProperties fills the second column by position, so its values must come in this order.
    for (const QString &label : {tr("URL:"), tr("Type:"), tr("Last Modified:"), tr("Size:"), tr("Download Size:"), tr("Title:"), tr("Description:"),
                                 tr("Keywords:")})
        m_properties->add({TCell{.text = label, .style = "gray_text"}});
    // Needs the rows to be there already. The height then fits them exactly, which is why the tree
    // can do without a scroll bar.
    m_properties->setFixedHeight(m_properties->sizeHintForRow(0) * m_properties->Items().rowCount());
    m_problems = makeTree("ProblemsTree");
    return group(tr("Properties, errors and warnings for the URL selected in the left pane"), {m_properties, grow(m_problems)});
}

QWidget *TSiteView::makeLinks()
{
    QHBoxLayout *bar = fill(row({}));
    bar->setSpacing(4);
    for (const TAuditFilter &filter : filters) {
        QToolButton *button = named(filter.name, toolButton(filter.picture, {}, [this] { fillPane(); }));
        button->setText(tr(filter.caption));
        button->setCheckable(true);
        bar->addWidget(button);
        m_filters += button;
    }
    m_links = makeTree("ChildTree");
    m_links->setEmptyText(tr("There are no such links."));
    // The buttons are in the bar by now and the bar is named before withLabelMenu, which relies on
    // both.
    return m_linksSheet = group(tr("Links"), {row({withLabelMenu(named("AuditFilterToolbar", panel(bar))), stretch}), grow(m_links)});
}

void TSiteView::ShowList(List list, Pane pane)
{
    {
        // Either switch would start a fill of its own, the first with the old pane still set. The
        // single call at the end serves both.
        const QSignalBlocker lists(m_lists), panes(m_panes);
        m_lists->setCurrent(list);
        m_panes->setCurrent(pane);
    }
    const QString missing = m_site.Notice();
    missing.isEmpty() ? m_notice->hide() : m_notice->tell(Notice::Warning, missing);
    fillList();
}

void TSiteView::Repaint()
{
    // Redraws the cells without filling the trees again, so rows and focus stay.
    for (TTree *tree : findChildren<TTree *>())
        tree->repaintCells();
}

void TSiteView::fillList()
{
    const IRadovozStorage &storage = m_site.Storage();
    const auto fill = [&](TResultTree::Shape shape, const QList<int> &pages, const QString &caption, const QString &none) {
        // Filling and focusing would each call fillPane through the focus signal. It is called
        // once, after the switch.
        const QSignalBlocker quiet(m_pages);
        m_pages->Fill(shape, RowsOf(storage, pages), caption);
        // For a site that is still unread, an empty list does not mean that there is nothing, so
        // no such text is given.
        m_pages->setEmptyText(m_site.IsUnread() ? QString() : none);
        m_pages->FocusFirst();
    };
    switch (List(m_lists->current())) {
    case Warnings: fill(TResultTree::Status, storage.GetProblemPages(), tr("All warnings"), tr("No errors or warnings were found.")); break;
    case Pages: fill(TResultTree::Status, storage.GetAllPages(), tr("All pages"), tr("No pages were found.")); break;
    case URLs: fill(TResultTree::Status, storage.Select({}), tr("All URLs"), tr("No pages were found.")); break;
    case Slow: fill(TResultTree::Slow, storage.GetPagesWithFlag(qpSlow), {}, tr("No slow pages were found.")); break;
    case Active: fill(TResultTree::Active, storage.GetFormPages(), {}, tr("No pages with forms were found.")); break;
    }
    fillPane();
}

void TSiteView::fillPane()
{
    const int page = m_pages->FocusedPage(), pane = m_panes->current();
    // Children and Parents share the second page: for them the comparison yields true, which is 1,
    // and for Properties it yields 0.
    m_details->setCurrentIndex(pane == Preview ? 2 : pane != Properties);
    giveRoom(pane == Preview);
    // Clears the count of filtered links. showLinks sets it again if a filter is on.
    Q_EMIT StatusText({});
    // Forms are caught just in the list of pages with forms.
    if (pane == Preview)
        return m_preview->ShowPage(page, m_lists->current() == Active);
    m_preview->Stop();
    if (pane != Properties)
        return showLinks(page);
    // Without a page, an empty one is shown, which clears the values.
    showProperties(m_site.Storage().Page(page).value_or(TPage()));
    showProblems(page);
}

void TSiteView::showProperties(const TPage &page)
{
    const auto bytes = [](qint64 size) { return size > 0 ? QLocale().toString(size) + u' ' + tr("bytes") : QString(); };
    QVariantList values{TCell{.text = page.URL, .link = isWeb(page) ? page.URL : QString()}};
    // Of an unchecked page only the address is shown, as the rest is not known yet.
    if (IsChecked(page)) {
        values += {page.ContentTypeS, DateText(page), bytes(page.SizeN), bytes(page.DownLoadSize), NormalizeText(page.Title),
                   MetaText(page, u"Description"), MetaText(page, u"Keywords")};
    }
    // Past the end, value() gives an empty variant, so cells without a value lose the text of the
    // page before.
    for (int index = 0; TNode *node : m_properties->Root()->children())
        node->setValue(1, values.value(index++));
}

void TSiteView::showProblems(int page)
{
    const IRadovozStorage &storage = m_site.Storage();
    const auto pageOf = [&](int id) { return storage.Page(id).value_or(TPage()); };
    // A row can have the focus without standing for a page. FocusedPage is then below 0, and the
    // totals of the whole site are listed instead of one page's problems.
    const bool hasRow = m_pages->GetNodeFocused();
    m_problems->setEmptyText(!hasRow ? QString() : page < 0 ? tr("No page of the site has errors or warnings.")
                             : IsChecked(pageOf(page)) ? tr("No errors or warnings.") : tr("Not checked"));
    // In the list of slow pages the place of the problems is taken by the page's components and
    // their sizes.
    if (m_lists->current() == Slow)
        return m_problems->Fill(TResultTree::Sizes, RowsOf(storage, hasRow ? storage.GetComponents(page) : QList<int>()));
    QList<TPageRow> rows;
    if (hasRow && page < 0) {
        for (const TProblemTotals &totals : GetProblemTotals(storage))
            rows += {pageOf(totals.page), totals.errors, totals.warnings};
        return m_problems->Fill(TResultTree::Totals, std::move(rows));
    }
    // isError fills the counts of errors and warnings as 1 and 0, or 0 and 1.
    for (const TProblem &problem : GetPageProblemTexts(storage, page))
        rows += {pageOf(problem.page), problem.isError, !problem.isError, problem.text};
    m_problems->Fill(TResultTree::Messages, std::move(rows));
}

void TSiteView::showLinks(int page)
{
    const IRadovozStorage &storage = m_site.Storage();
    const bool ofChildren = m_panes->current() == Children;
    m_linksSheet->setTitle(ofChildren ? tr("List of URLs that are children of a URL selected in the left panel")
                                      : tr("List of URLs that are parents of a URL selected in the left panel"));
    m_links->setAccessibleName(m_linksSheet->title());
    QList<int> pages;
    if (page >= 0)
        pages = ofChildren ? storage.GetChildren(page) : storage.GetParents(page);
    else if (ofChildren && m_pages->GetNodeFocused())
        pages = storage.Select({});
    QList<TPageRow> rows = RowsOf(storage, pages);
    bool isFiltered = false, ofFiles = false;
    for (int index = 0; const TAuditFilter &filter : filters) {
        // The index moves on for filters that are off too, or buttons and filters would fall out
        // of step.
        if (!m_filters[index++]->isChecked())
            continue;
        rows.removeIf([&](const TPageRow &row) { return !filter.Accepts(row.page); });
        isFiltered = true;
        ofFiles |= filter.ofFiles;
    }
    if (isFiltered)
        Q_EMIT StatusText(tr("Filtered links: %1").arg(rows.size()));
    // One active filter for files is enough to choose the columns for files, which have no title
    // or META tags to show.
    m_links->Fill(ofFiles ? TResultTree::FileLinks : TResultTree::Links, std::move(rows));
}

void TSiteView::goTo(int page)
{
    // The call comes through the event queue, and the view may have been disabled since the double
    // click.
    if (!isEnabled())
        return;
    // If the present list lacks the page, the list of all URLs is chosen. Its change signal
    // refills the tree through fillList, so the second attempt searches the new rows.
    if (!m_pages->FocusPage(page)) {
        m_lists->setCurrent(URLs);
        m_pages->FocusPage(page);
    }
    m_pages->setFocus();
}

} // namespace radovoz

#include "moc_SiteView.cpp"
