/*
 * Shows items as checkable rows of a tree, singly or in groups, and narrows them by typed text or
 * to the checked ones. Callers create items and set options first; Initialize() then builds the
 * window and the rows from them. Each row's node carries the address of its item and holds the
 * current check. Where checks are altered, changed() follows: it copies them into the items,
 * counts them, renews the filter if it depends on them, raises the event and redraws. The filter
 * and clicks on a group read those copies, so that step must not be left out.
 */
#include "Pickframe/PickframeControl.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Typed.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include <QCollator>
#include <QKeyEvent>
#include <QMenu>
#include <algorithm>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using zqStSkinTree::TCell;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace Pickframe {

namespace {

IFrameItem *itemOf(const TNode &row) // none for a group
{
    return reinterpret_cast<IFrameItem *>(row.data);
}

int pictureOf(const IFrameItem &item)
{
    // toInt() gives 0 for a missing or unreadable text too, and 0 is a valid index, so the flag
    // tells them apart: "0" gives 0, an empty text -1.
    bool numbered = false;
    const int index = item.Values.value("image").toInt(&numbered);
    return numbered ? index : -1;
}

QString columnData(const IFrameItem &item, int column)
{
    // Column 0 is the caption, so the second column, with index 1, reads "column1_data".
    return column ? item.Values.value(u"column%1_data"_s.arg(column)) : item.Caption;
}

} // namespace

TPickframeControl::TPickframeControl()
    : m_options{{"option://select.mode", On}, {"option://column.names", "column"}, {"option://row.limit", 30},
                {"option://more.caption", tr("More...")}, {"option://fav.formwidth", 900}, {"option://fav.formheight", 560}},
      m_tree(named("SelectTree", new TTree(this))), m_filter(named("edFilter", new QLineEdit(this))),
      m_total(named("lbTotalCount", new QLabel(this))), m_checked(named("lbCheckedCount", new QLabel(this)))
{
    m_tree->Items().OnNodeCompare = [this](const TNode &a, const TNode &b, int column) { return compare(a, b, column); };
    connect(m_tree, &TTree::OnNodeCheck, this, [this](TNode *row) { checkedByUser(*row); });
    connect(m_tree, &TTree::OnNodeActiveExecute, this, [this](TNode *row) {
        raise<ActionClick>(*itemOf(*row));
        Refresh();
    });
    m_filter->setClearButtonEnabled(true);
    m_filter->addAction(zqStSkins::icon(u"main/edit/find1"_s), QLineEdit::LeadingPosition);
    connect(m_filter, &QLineEdit::textChanged, this, &TPickframeControl::filter);
}

QVariant TPickframeControl::GetValue(const QString &name) const
{
    // A name that nobody has set gives an invalid QVariant, which option<T>() turns into 0, false
    // or an empty text. So the constructor has to list just the defaults that differ from these.
    return name == u"property://total.count"   ? int(m_items.size())
        : name == u"property://checked.count" ? int(GetChecked().size())
                                              : m_options.value(name);
}

QStringList TPickframeControl::list(const QString &name) const
{
    return Crawlcommon::SplitCommaText(option<QString>(name));
}

void TPickframeControl::SetMethod(const QString &name, const TFrameMethod &method)
{
    static const char *const names[] = {"onchange", "item_compare", "group_compare", "change_group", "action_click", "fav_action",
                                        "item_query"};
    // The index of the alternative tells which event a signature belongs to, so the names stand in
    // the order of TFrameMethod. A function with the arguments of item_compare has index 1 and is
    // refused under any other name.
    if (name != QString("events://") + names[method.index()])
        throw Exception(tr("%1 is called with other arguments").arg(name));
    m_methods[method.index()] = method;
}

IFrameItem *TPickframeControl::NewItem()
{
    // Each item has its own allocation, so the pointer handed out stays valid while the vector
    // grows.
    m_items.push_back(std::make_shared<IFrameItem>());
    return m_items.back().get();
}

void TPickframeControl::Initialize()
{
    // buildWindow() sets the layout as its last step, so a layout means that it has run. The
    // columns are checked before anything is built, and a caller can set them and try again.
    if (layout())
        throw Exception(tr("Frame is already initialized"));
    if (list("column.names").isEmpty())
        throw Exception(tr("At least one column should be present"));
    buildWindow();
    buildRows();
    changed();
}

// Enter and Esc in the filter belong to it, not to the dialog around the frame.
void TPickframeControl::keyPressEvent(QKeyEvent *event)
{
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // With an empty filter Esc stays unaccepted and goes on to the parent: the first Esc empties
    // the filter, the second can reach the dialog.
    const bool clears = event->key() == Qt::Key_Escape && !m_filter->text().isEmpty();
    event->setAccepted(m_filter->hasFocus() && (enter || clears));
    if (event->isAccepted() && clears)
        m_filter->clear();
}

void TPickframeControl::buildWindow()
{
    const int mode = option<int>("select.mode");
    const bool favorites = option<bool>("show.favorites") && mode != OnlyOne;
    m_tree->setChecks(true, mode == OnlyOne);
    m_filter->setPlaceholderText(option<QString>("filter.text"));
    m_filter->setVisible(option<bool>("filter.show"));
    m_total->setText(tr("Total: %1").arg(m_items.size()));
    m_total->setVisible(mode != OnlyOne);
    m_checked->setVisible(mode != OnlyOne);

    QList<LayoutItem> list{grow(m_tree)};
    if (mode != OnlyOne) {
        QWidget *check = mode == OnlyAll
            ? named("btnCheckAll", button(tr("Check All"), [this] { checkAll(Qt::Checked); }))
            : named("btnCheck", menuButton(tr("Check"), newMenu(&TPickframeControl::fillCheckMenu), u"main/select-all"_s));
        auto uncheck = named("btnUncheckAll", button(tr("Uncheck All"), [this] { checkAll(Qt::Unchecked); }));
        list += row({check, uncheck, space(8), m_total, space(8), m_checked, stretch});
        if (mode != OnlyAll || favorites)
            m_tree->setNodePopupMenu(newMenu(&TPickframeControl::fillContextMenu));
    }

    QList<LayoutItem> side;
    if (option<bool>("filter.show"))
        side += m_filter;
    if (!option<QString>("groupby.columns").isEmpty()) {
        m_groupBy = named("btnGroupBy", menuButton({}, newMenu(&TPickframeControl::fillGroupMenu)));
        side += m_groupBy;
    }
    if (favorites) {
        const bool single = option<int>("favorites.mode");
        QMenu *const menu = newMenu(single ? &TPickframeControl::fillEmbeddedMenu : &TPickframeControl::fillFavoritesMenu);
        side += named("btnFavorites", menuButton(tr("Favorites"), menu, u"main/favourite"_s));
    }
    QList<LayoutItem> parts{grow(column(list))};
    if (!side.isEmpty()) {
        auto buttons = panel(zqStSkinCtrls::fill(column(side + QList{stretch})));
        buttons->setFixedWidth(200);
        parts += buttons;
    }
    auto all = zqStSkinCtrls::fill(row(parts));
    setLayout(all);
}

void TPickframeControl::buildRows()
{
    // The index is a position in the list, not the number before the sign: index 0 of "1=Group by
    // country" shows "Group by country". An index outside the list gives an empty caption.
    if (m_groupBy)
        m_groupBy->setText(list("groupby.columns").value(option<int>("groupby.index")).section(u'=', 1));
    std::vector<zqStSkinTree::TColumn> columns;
    const QStringList names = list("column.names"), widths = list("columns.width");
    for (int i = 0; i < names.size(); ++i) {
        const int width = widths.value(i).toInt();
        const auto fillColumn = [this, i](const TNode &row, TCell &cell) { fill(row, i, cell); };
        columns.push_back({.caption = names[i], .stretch = i == 0, .fill = fillColumn});
        if (width > 0)
            columns.back().width = width;
    }
    m_tree->Header().setSettingsPath({}); // what the user did to the former columns is stored
    m_tree->Clear();
    // The set holds addresses of nodes that have just been cleared, so the next filter has to note
    // the open groups anew.
    m_opened.reset();
    m_tree->setColumns(std::move(columns));
    if (const QString key = option<QString>("ui"); !key.isEmpty())
        m_tree->Header().setSettingsPath(zqBase::RegSorvaneRoot() + u'\\' + key);
    // This comes after the settings path is set, so that a sorting kept for the user wins over
    // init.sort.
    if (m_tree->Items().sorts().empty() && option<int>("init.sort"))
        m_tree->Sort(0);

    const TTree::TUpdate update(*m_tree);
    QMap<QString, TNode *> groups;
    m_rows.clear();
    for (const bool grouped : {false, true}) { // rows without a group come first
        // In the first pass a row is added if its group is empty, in the second if it is not.
        // m_rows gets this order, and with it the ids from GetChecked(), whatever the sorting on
        // screen.
        for (const auto &item : m_items) {
            if (item->Values.value("group").isEmpty() != grouped)
                m_rows.push_back(addRow(*item, groups));
        }
    }
}

TNode *TPickframeControl::addRow(const IFrameItem &item, QMap<QString, TNode *> &groups)
{
    TNode *parent = m_tree->Root();
    if (const QString name = item.Values.value("group"); !name.isEmpty()) {
        // A new name puts a null pointer into the map; the reference lets the node be stored there
        // for later rows.
        TNode *&group = groups[name];
        if (!group) {
            group = parent->add({name});
            // The size is 1 only while the first group is made, so expand_first opens the group of
            // the first grouped item, wherever sorting puts it.
            group->setOpen(option<bool>("groups.expanded") || (groups.size() == 1 && option<bool>("groups.expand_first")));
        }
        parent = group;
    }
    return parent->add({}, reinterpret_cast<qintptr>(&item));
}

void TPickframeControl::fill(const TNode &row, int column, TCell &cell) const
{
    const IFrameItem *const item = itemOf(row);
    if (!item)
        return;
    cell.text = columnData(*item, column);
    cell.toolTip = item->Values.value("hint");
    if (column)
        return;
    const int picture = pictureOf(*item);
    if (const auto pictures = option<QList<QIcon>>("imagelist"); picture >= 0 && picture < pictures.size())
        cell.pictures = {pictures[picture]};
    // The check decides first: an unchecked row has gray text without a link even if there is an
    // error, and red is left to checked rows.
    const bool live = row.check() == Qt::Checked, failed = !item->Values.value("c_action_link_err").isEmpty();
    cell.end = {.text = item->Values.value("c_action_link"), .link = live ? u"action"_s : QString(),
                .style = !live ? u"gray_text"_s : failed ? u"red"_s : QString()};
}

// Compares for the order from A to Z. The tree turns a descending order round, so what has to stay behind the others in both changes its sign.
int TPickframeControl::compare(const TNode &a, const TNode &b, int column) const
{
    static const QCollator collator = [] {
        QCollator made;
        made.setNumericMode(true);
        made.setCaseSensitivity(Qt::CaseInsensitive);
        return made;
    }();
    const bool descending = m_tree->Header().getSortColumn(column) == zqStSkinTree::stDesc;
    // The tree negates the result for a descending order, so -1 given here ends up as 1, and the
    // element stays last both ways.
    const int last = descending ? -1 : 1;
    const IFrameItem *const itemA = itemOf(a), *const itemB = itemOf(b);
    if (!itemA != !itemB)
        return itemA ? -last : last;

    // Callers whose compare events sort from A to Z with type 2 begin with it, and those that do it with type 1 as well.
    const int initial = option<int>("init.sort") == 1 ? 1 : 2, type = descending ? 3 - initial : initial;
    // The event gets the result with this sign, and the same sign turns it back afterwards.
    // Ascending with init.sort 2, "Alpha" against "Beta" compares as -1; the event sees 1 with
    // type 2, and if it leaves that alone, -1 is returned and "Alpha" stands first.
    const int sign = initial == 1 ? 1 : -1;
    if (!itemA) {
        const QString nameA = a.value(0).toString(), nameB = b.value(0).toString();
        int result = sign * (column ? 0 : collator.compare(nameA, nameB));
        raise<GroupCompare>(nameA, nameB, column, type, result);
        return sign * result;
    }
    const bool pictureA = pictureOf(*itemA) >= 0, pictureB = pictureOf(*itemB) >= 0;
    // In the first column a row with a picture goes before one without, in both directions; texts
    // decide if both or neither have one. Other columns go by text alone.
    int result = sign * (column || pictureA == pictureB ? collator.compare(columnData(*itemA, column), columnData(*itemB, column))
            : pictureA                                  ? -last
                                                        : last);
    raise<ItemCompare>(*itemA, *itemB, column, type, result);
    return sign * result;
}

QStringList TPickframeControl::GetChecked() const
{
    // Asks the nodes, since the items' Checked lags behind until changed() has run. Before
    // Initialize() there are no rows and the list is empty.
    QStringList ids;
    for (const TNode *row : m_rows) {
        if (row->check() == Qt::Checked)
            ids << itemOf(*row)->Id;
    }
    return ids;
}

void TPickframeControl::SetChecked(const QStringList &ids)
{
    const QSet<QString> wanted(ids.begin(), ids.end());
    checkWhere([&wanted](const IFrameItem &item) { return wanted.contains(item.Id); });
}

void TPickframeControl::checkWhere(const std::function<bool(const IFrameItem &item)> &checked)
{
    {
        const TTree::TUpdate update(*m_tree);
        for (TNode *row : m_rows)
            row->setCheck(checked(*itemOf(*row)) ? Qt::Checked : Qt::Unchecked);
    }
    // The handlers still find the former state in Checked; changed() then updates it and redraws
    // what they altered in the items.
    queryItems();
    changed();
}

void TPickframeControl::checkAll(Qt::CheckState state)
{
    if (GetChecked().size() == (state == Qt::Checked ? qsizetype(m_items.size()) : 0))
        return;
    {
        const TTree::TUpdate update(*m_tree);
        for (TNode *row : m_rows) {
            // Rows that don't match the text in the filter keep their checks, unlike in
            // checkWhere(), which sets every row.
            if (isFound(*itemOf(*row)))
                row->setCheck(state);
        }
    }
    changed();
}

void TPickframeControl::checkedByUser(TNode &row)
{
    {
        const TTree::TUpdate update(*m_tree);
        if (option<int>("select.mode") == OnlyOne) {
            for (TNode *each : m_rows)
                each->setCheck(each == &row ? Qt::Checked : Qt::Unchecked);
        } else if (!itemOf(row)) {
            // A group of which only a part was checked is unchecked.
            const bool some = std::ranges::any_of(row.shown(), [](const TNode *each) { return itemOf(*each)->Checked; });
            // Checked still has the state before the click, since changed() comes later. If one of
            // three children from shown() was checked, the group is unchecked; if none was, it is
            // checked.
            row.setCheck(some ? Qt::Unchecked : Qt::Checked);
        }
    }
    changed();
}

void TPickframeControl::queryItems()
{
    for (const auto &item : m_items)
        raise<ItemQuery>(*item, m_favorite);
}

void TPickframeControl::changed()
{
    int count = 0;
    // The value of the assignment is added, 1 for a checked row, so one pass updates the items and
    // counts them. It comes first because the filter and the handlers read Checked.
    for (const TNode *row : m_rows)
        count += itemOf(*row)->Checked = row->check() == Qt::Checked;
    m_checked->setText(tr("Checked: %1").arg(count));
    // The filter is renewed if the mode was on, whether it goes on or ends here: when the last
    // check goes, count is 0, the mode is off and filter() brings the other rows back.
    if (std::exchange(m_onlyChecked, m_onlyChecked && count))
        filter();
    raise<OnChange>();
    Refresh();
}

void TPickframeControl::SetShowOnlyChecked(bool only)
{
    m_onlyChecked = only && !GetChecked().isEmpty();
    m_filter->clear();
    // Clearing a text that is already empty sends no signal, so the filter is applied here in any
    // case.
    filter();
}

bool TPickframeControl::isFound(const IFrameItem &item) const
{
    const QString text = m_filter->text();
    // A match in the group's name lets each of its rows through, whatever their own texts are.
    bool found = platform::hasTyped(item.Values.value("group"), text);
    for (int i = 0; !found && i < int(m_tree->Items().columns().size()); ++i)
        found = platform::hasTyped(columnData(item, i), text);
    return found;
}

void TPickframeControl::filter()
{
    const auto groups = m_tree->Root()->children();
    const QString wanted = m_filter->text();
    m_tree->setEmptyText(wanted.isEmpty() ? QString() : zqStSkinCtrls::plain(tr("Nothing matches \"%1\".").arg(wanted)));
    if (wanted.isEmpty() && !m_onlyChecked) {
        m_tree->Items().setFilter({});
        if (const auto opened = std::exchange(m_opened, {})) {
            for (TNode *group : groups)
                group->setOpen(opened->contains(group));
        }
        return;
    }
    // Noted just once while filtering lasts: expandAll() opens the groups below, and after a
    // second letter they would all be noted as open.
    if (!m_opened) {
        m_opened.emplace();
        for (const TNode *group : groups) {
            if (group->isOpen())
                m_opened->insert(group);
        }
    }
    m_tree->Items().setFilter([this](const TNode &row) { return (!m_onlyChecked || itemOf(row)->Checked) && isFound(*itemOf(row)); });
    m_tree->expandAll();
}

} // namespace Pickframe
