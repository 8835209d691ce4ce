/*
 * Shows the project's pages and its competitors in two lists, one visible at a time, with buttons
 * that fit the current use. Rows hold just an index into the lists of TmtDat and take their
 * content from there when cells are filled, so fill() has to follow each change in the number of
 * entries. Changes of focus or selection update the buttons at once, while `chosen` waits for a
 * short rest. What the user asks for, such as managing, deleting or uploading, leaves as a signal
 * and isn't done here.
 */
#include "Headedit/PageLists.h"
#include "Headedit/KeywordTable.h"
#include "zqSitemaps/QuickUpload.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/EncodingUtils.h"
#include <QMenu>

namespace Headedit {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

// The order matters: makeList connects the lists to updateButtons, which uses buttons that are
// made further down. The lists must therefore stay without rows until the constructor is through.
PageLists::PageLists(TmtDat &data)
    : m_data(data), m_side(viewSwitch({tr("My site"), tr("Competition")})),
      m_lists{makeList("dbgrPages"), makeList("dbgrCompetitors")}
{
    m_side->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    m_side->button(0)->setObjectName("rbtnPagesSettings");
    m_side->button(1)->setObjectName("rbtnCompetitorsSettings");
    m_lists[0]->setAccessibleName(tr("Page list"));
    m_lists[1]->setAccessibleName(tr("Competitors list"));
    m_lists[0]->setColumns({
        {.caption = "*", .width = 32, .toolTip = tr("Made from a template"),
            .fill = [this](const TNode &row, TCell &cell) {
                showLock(cell, m_data.pages()[size_t(row.data)].isTemplate);
            }},
        {.caption = tr("Page list"), .stretch = true,
            .fill = [this](const TNode &row, TCell &cell) {
                const QString &name = m_data.pages()[size_t(row.data)].fileName;
                // startsWith gives 0 or 1 and so cuts one leading slash: "/a/b.htm" is shown as
                // "a/b.htm", or as "C:/site/a/b.htm" with full paths and the root "C:/site".
                // Without a root the name stays as it is.
                cell.text = m_fullPaths || m_data.site().root.isEmpty() ? m_data.site().root + name : name.mid(name.startsWith('/'));
            }},
    });
    m_lists[1]->setColumns({{.caption = tr("Competitors list"), .stretch = true, .fill = [this](const TNode &row, TCell &cell) {
        const QString &address = m_data.competitors()[size_t(row.data)].url;
        cell.text = zqUTF::ReadableUrl(address);
        if (address.startsWith("https://", Qt::CaseInsensitive))
            cell.pictures = {zqStSkins::icon("editor/dw-locked")};
    }}});

    auto menu = new QMenu(this);
    // Only asks for the other display; the flag changes when setFullPaths is called.
    QAction *paths = menu->addAction({}, this, [this] { Q_EMIT fullPathsWanted(!m_fullPaths); });
    connect(menu, &QMenu::aboutToShow, this, [this, paths] {
        paths->setText(m_fullPaths ? tr("Show relative paths to pages") : tr("Show full paths to pages"));
        paths->setEnabled(!m_data.site().root.isEmpty());
    });
    m_lists[0]->setNodePopupMenu(menu);

    m_selectAll = named("actSelectAllMeta", button(tr("Select All"), [this] {
        setFocus(); // the button can't be pressed again
        list()->selectAll();
    }));
    m_selectOne = named("actDeselectAllMeta", button(tr("Deselect All"), [this] {
        setFocus();
        // The focused page stays chosen, so that the tab still has one to show.
        select({current()}, current());
    }));
    m_manage = named("btnManageMySite", button(tr("Manage list ..."), [this] { Q_EMIT manageWanted(); }));
    m_delete = named("acDelCompetitor", hinted(tr("Delete competitor"), button(tr("Delete"), [this] { Q_EMIT deleteWanted(); })));
    auto lists = new QStackedWidget;
    lists->addWidget(m_lists[0]);
    lists->addWidget(m_lists[1]);
    m_upload = named("actQuickUpload", button(tr("Quick Upload"), [this] { Q_EMIT uploadWanted(); }, "uploader/upload"));
    auto line = row({m_selectAll, m_selectOne, m_manage, stretch, m_delete, m_upload});
    line->setContentsMargins(10, 8, 10, 8);
    m_buttons = panel(line);
    m_sheet = group({}, {row({grow(m_side)}), grow(lists), m_buttons});
    auto all = zqStSkinCtrls::fill(column({grow(m_sheet)}));
    setLayout(all);

    // Also runs when setCompetition switches the side, and is what brings the visible list, texts
    // and buttons in line with it.
    connect(m_side, &ViewSwitch::changed, this, [this, lists](int side) {
        lists->setCurrentIndex(side);
        updateTexts();
        updateButtons();
        Q_EMIT competitionWanted(side == 1);
    });
    m_calm.setObjectName("ChosenTimer");
    m_calm.setSingleShot(true);
    // Each change starts the 200 ms anew: changes at 0, 50 and 120 ms give a single `chosen` at
    // about 320 ms. Moving quickly through the list thus doesn't load every page on the way.
    m_calm.setInterval(200);
    connect(&m_calm, &QTimer::timeout, this, &PageLists::chosen);
    updateTexts();
    updateButtons();
}

TTree *PageLists::makeList(const char *name)
{
    auto list = named(name, new TTree);
    list->setRootIsDecorated(false);
    list->setFrameShape(QFrame::NoFrame);
    const auto changed = [this] {
        updateButtons();
        m_calm.start();
    };
    connect(list, &TTree::OnNodeFocus, this, changed);
    connect(list, &TTree::OnNodeSelected, this, changed);
    connect(list, &TTree::OnEmptyLink, this, &PageLists::manageWanted);
    return list;
}

// Builds both lists anew and restores the focus by position, not by page. With row 7 focused and 5
// rows left, row 4 gets it; without a focused row it is the first one. The index has to be read
// before Clear, which takes the nodes away.
void PageLists::fill()
{
    const int sizes[] = {int(m_data.pages().size()), int(m_data.competitors().size())};
    for (const bool side : {false, true}) {
        const TNode *focused = m_lists[side]->GetNodeFocused();
        const int before = focused ? int(focused->data) : 0;
        m_lists[side]->Clear();
        m_lists[side]->addRows(sizes[side]);
        if (sizes[side])
            m_lists[side]->SetNodeFocused(m_lists[side]->Root()->children()[size_t(std::min(before, sizes[side] - 1))]);
    }
    updateButtons();
}

void PageLists::setUse(Use use)
{
    m_use = use;
    m_lists[0]->setSelectionMode(use == ForManyPages ? QAbstractItemView::ExtendedSelection : QAbstractItemView::SingleSelection);
    // Leaving the use for many pages with three rows chosen keeps just the focused one, as the
    // other uses work with a single page. Without a focused row the selection is left alone.
    if (use != ForManyPages && selected().size() != 1 && current() >= 0)
        select({current()}, current());
    updateTexts();
    updateButtons();
}

// Blocks the signals of this widget, not those of m_side: the lists still switch, but
// competitionWanted isn't sent back to the caller that asked for the change.
void PageLists::setCompetition(bool competition)
{
    const QSignalBlocker quiet(this);
    m_side->setCurrent(competition);
}

void PageLists::setFullPaths(bool full)
{
    m_fullPaths = full;
    m_lists[0]->Items().update();
}

int PageLists::current() const
{
    const TNode *focused = list()->GetNodeFocused();
    return focused ? int(focused->data) : -1;
}

std::vector<int> PageLists::selected() const
{
    std::vector<int> pages;
    for (const TNode *node : list()->getSelected())
        pages.push_back(int(node->data));
    return pages;
}

// Indexes without a row are passed over, and without a row for `current` the focus stays where it
// is.
void PageLists::select(const std::vector<int> &pages, int current)
{
    std::vector<TNode *> nodes;
    TNode *focused = nullptr;
    for (TNode *node : list()->Root()->children()) {
        if (node->data == current)
            focused = node;
        if (std::ranges::find(pages, int(node->data)) != pages.end())
            nodes.push_back(node);
    }
    if (focused)
        list()->SetNodeFocused(focused);
    // Comes after the focus, so that this selection has the last word whatever focusing did to it.
    list()->setSelected(nodes);
}

// Only the texts for ForSetup hold a link, which makeList's connection of OnEmptyLink turns into
// manageWanted. Has to run after each change of side or use.
void PageLists::updateTexts()
{
    m_sheet->setTitle(isCompetition() ? tr("Competition") : tr("My site"));
    m_lists[0]->setEmptyText(m_use == ForSetup ? tr("Please <a href='add'>add pages</a> to the list")
                                               : tr("Please select pages you want to optimize on \"Setup\" tab"));
    m_lists[1]->setEmptyText(m_use == ForSetup ? tr("Please <a href='add'>add competitors</a> to the list")
                                               : tr("Please add competitors' URLs on \"Setup\" tab"));
}

// Depends on side, use and selection. With 26 own pages and one chosen, "Select All" is enabled
// and "Deselect All" isn't; with all 26 chosen it is the other way round.
void PageLists::updateButtons()
{
    const bool many = m_use == ForManyPages && !isCompetition();
    const size_t count = selected().size();
    m_selectAll->setVisible(many);
    m_selectAll->setEnabled(count < m_data.pages().size());
    m_selectOne->setVisible(many);
    m_selectOne->setEnabled(count > 1);
    m_manage->setVisible(m_use == ForSetup);
    m_delete->setVisible(m_use == ForSetup && isCompetition());
    m_delete->setEnabled(current() >= 0);
    const bool upload = m_use != ForSetup && !isCompetition() && zqSitemaps::CanUpload();
    m_upload->setVisible(upload);
    m_upload->setEnabled(!m_data.pages().empty());
    // Hides the whole strip when it would have no button, as for competitors outside of ForSetup.
    m_buttons->setVisible(many || upload || m_use == ForSetup);
}

// Empty for competitors. The number of selected pages is told only where several can be chosen.
QString PageLists::status() const
{
    if (isCompetition())
        return {};
    if (m_use != ForManyPages)
        return tr("Pages: %1").arg(m_data.pages().size());
    return tr("Total: %1   Selected: %2").arg(m_data.pages().size()).arg(selected().size());
}

} // namespace Headedit

#include "moc_PageLists.cpp"
