/*
 * Keeps the rows of a tree and offers them to Qt's views as an item model. A row owns its children
 * in m_children, the shown ones first; m_row is its own place among its siblings, or a negative
 * state while it is hidden, new or removed. Rows that are added gather in m_grown until showNew()
 * gives them places, by insert signals or, under a sorting or a filter, by arrange() within
 * relayout(). Cells are made by cell() when asked for, from the row's values and its column's
 * rules. A row finds its model by way of the root.
 */
#include "zqStSkinTree/uBaseVirtualTree.h"
#include "platform/objects/Text.h"
#include <QDateTime>
#include <QLocale>
#include <QTextDocumentFragment>
#include <algorithm>
#include <numeric>

namespace zqStSkinTree {

namespace {

// Writes a value as the user's locale does, with as many decimals as it needs: 0.5 doesn't become
// 0.500000. A bool counts as a number and becomes 1 or 0; an invalid value gives an empty text.
QString shownText(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::QString:
        return value.toString();
    case QMetaType::Double:
    case QMetaType::Float:
        return QLocale().toString(value.toDouble(), 'f', QLocale::FloatingPointShortest);
    case QMetaType::QDate:
        return QLocale().toString(value.toDate(), QLocale::ShortFormat);
    case QMetaType::QDateTime:
        return QLocale().toString(value.toDateTime(), QLocale::ShortFormat);
    }
    return TBaseVirtualTree::isNumber(value) ? QLocale().toString(value.toLongLong()) : value.toString();
}

// For a reader of the screen, in place of arrows and pictures.
QString spokenText(const TCell &cell)
{
    // The words must stand in the order of TChange::Kind, which is the index into them.
    const QString changes[] = {{}, tr("up"), tr("down"), tr("added"), tr("removed")};
    QStringList parts{cell.text.trimmed(), changes[cell.change.kind], cell.below};
    if (cell.change.by)
        parts[1] += ' ' + QLocale().toString(cell.change.by);
    // A null text equals an empty one, so this drops what the cell lacks. A "4" that went up by 3
    // reads "4, up 3".
    parts.removeAll(QString());
    const bool isRich = Qt::mightBeRichText(cell.toolTip);
    // The tool tip speaks only for a cell without text, change and explanation, say one of
    // pictures alone.
    return !parts.isEmpty() ? parts.join(", ") : isRich ? QTextDocumentFragment::fromHtml(cell.toolTip).toPlainText() : cell.toolTip;
}

// Upper case and accents don't count.
QString sortedText(const QString &text)
{
    // "École" becomes "école", then "e" with a separate accent, and at last "ecole". Plain ASCII
    // has no accents and is spared the decomposition.
    QString folded = text.toCaseFolded();
    if (std::any_of(folded.cbegin(), folded.cend(), [](QChar c) { return c.unicode() > 127; })) {
        folded = folded.normalized(QString::NormalizationForm_D);
        folded.removeIf([](QChar c) { return c.isMark(); });
    }
    return folded;
}

// Halves the rows until blocks of at most 1024 are left, sorts these and merges them back: 3000
// rows make four blocks of 750. Both steps are stable.
void mergeSort(std::span<TNode *> nodes, const auto &before)
{
    if (nodes.size() <= 1024)
        return std::stable_sort(nodes.begin(), nodes.end(), before);
    const size_t half = nodes.size() / 2;
    mergeSort(nodes.first(half), before);
    mergeSort(nodes.subspan(half), before);
    std::inplace_merge(nodes.begin(), nodes.begin() + qsizetype(half), nodes.end(), before);
}

// A tool's own comparison mostly waits for memory. Rows that were made one after the other have their data side by side, so
// sorting these among themselves first finds it in the processor's cache.
std::vector<TNode *> mergeSorted(std::vector<TNode *> nodes, const auto &before)
{
    // This drops the order in which the rows came, so the comparison must settle ties itself, as
    // isBefore() does by m_serial.
    std::sort(nodes.begin(), nodes.end(), std::less());
    mergeSort(nodes, before);
    return nodes;
}

} // namespace

// Takes all rows below with it but doesn't leave its parent's list. Whoever deletes a row must
// have taken it out of there, or the parent would delete it again.
TNode::~TNode()
{
    qDeleteAll(m_children);
}

// The root's children field `m_parent` is empty, and its `data` leads to the model.
TBaseVirtualTree &TNode::model() const
{
    const TNode *node = this;
    while (node->m_parent)
        node = node->m_parent;
    // The model's constructor puts its address there, so the root's data isn't free for a tool's
    // use as that of other rows is.
    return *reinterpret_cast<TBaseVirtualTree *>(node->data);
}

// The root is no row to the tools, so a top row, whose m_parent is the root, gives null.
TNode *TNode::parent() const
{
    return m_parent && m_parent->m_parent ? m_parent : nullptr;
}

int TNode::level() const
{
    int level = 0;
    for (const TNode *node = parent(); node; node = node->parent())
        ++level;
    return level;
}

// Waiting rows get their places first. The span looks into m_children and is void once children
// are added, removed or moved.
std::span<TNode *const> TNode::shown() const
{
    model().showWaiting();
    return placed();
}

TNode *TNode::add(const QVariantList &values, qintptr data)
{
    const auto child = new TNode(this);
    // Values and data are set before append(), which may show the row at once and have views ask
    // for its cells.
    child->m_values = values;
    child->data = data;
    model().append(*this, {child});
    return child;
}

// A single append() means one insertion for the views instead of one per row. The count must not
// be negative, as it becomes the size of the vector.
void TNode::addRows(int count)
{
    std::vector<TNode *> nodes(static_cast<size_t>(count));
    for (qintptr i = 0; i < count; ++i) {
        nodes[size_t(i)] = new TNode(this);
        nodes[size_t(i)]->data = i;
    }
    model().append(*this, std::move(nodes));
}

// Deletes this row and all below it, so no pointer to them may be used afterwards.
void TNode::remove()
{
    model().Remove({this});
}

void TNode::clear()
{
    model().clear(*this);
}

// Missing columns are filled with invalid values: setting column 3 of an empty row makes four
// entries. A sorted row keeps its place, whatever the new value, until Sort() runs again.
void TNode::setValue(int column, const QVariant &value)
{
    if (m_values.size() <= column)
        m_values.resize(column + 1);
    m_values[column] = value;
    update();
}

void TNode::update()
{
    model().changed(*this);
}

void TNode::setCheck(Qt::CheckState state)
{
    model().checked(*this, state);
}

// Notes the state and sends the signal, also when the row was open or closed already.
void TNode::setOpen(bool open)
{
    m_open = open;
    Q_EMIT model().Opened(this);
}

// The row counts as a group before it has children, so its siblings keep room for the mark that
// opens it. Not for the root, which has no parent.
void TNode::setUnread()
{
    m_unread = true;
    m_parent->m_hasGroups = true;
    // Even without a change, a new layout makes views ask hasChildren() again, which is now true.
    model().relayout([] {});
}

struct TBaseVirtualTree::Key
{
    enum { MissingBelow, TextBelow, Number, Text, Missing } kind = Missing; // both ways numbers come first, then texts, then what is missing
    double number = 0;
    QString text = {};

    // Gives the ascending order, which isBefore() turns round for a descending one. That is why
    // two kinds stand below Number: reversed, TextBelow and then MissingBelow still follow the
    // numbers.
    int compare(const Key &other) const
    {
        return kind != other.kind        ? kind - other.kind
            : kind != Number             ? text.compare(other.text)
            : number < other.number      ? -1
                                         : number > other.number;
    }
};

// A row with its keys, worked out once for a whole sorting. They stay empty where OnNodeCompare
// decides.
struct TBaseVirtualTree::Placed
{
    TNode *node;
    Keys keys;
};

TBaseVirtualTree::TBaseVirtualTree(QObject *parent) : QAbstractItemModel(parent), m_root(new TNode(nullptr))
{
    m_root->data = reinterpret_cast<qintptr>(this);
}

TBaseVirtualTree::~TBaseVirtualTree() = default;

bool TBaseVirtualTree::isNumber(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
    case QMetaType::ULongLong:
    case QMetaType::Double:
    case QMetaType::Float:
    case QMetaType::Bool:
        return true;
    }
    return false;
}

void TBaseVirtualTree::setColumns(std::vector<TColumn> columns)
{
    beginResetModel();
    m_columns = std::move(columns);
    // The sorts name columns by number, which may now mean other columns.
    m_sorts.clear();
    endResetModel();
}

// Works in steps: the row's own value, then what fill makes of it, then the sum, and last the text
// from the value or the other way round. The column must exist, as it isn't checked here.
TCell TBaseVirtualTree::cell(const TNode &row, int column) const
{
    const TColumn &rules = m_columns[size_t(column)];
    TCell cell;
    if (column < row.m_values.size()) {
        const QVariant &value = row.m_values[column];
        if (value.typeId() == qMetaTypeId<TCell>())
            cell = *static_cast<const TCell *>(value.constData());
        else
            cell.value = value;
    }
    if (rules.fill)
        rules.fill(row, cell);
    // Summed only for a row with shown children, and only where neither the row nor fill gave a
    // value or text.
    if (rules.sum && row.m_shown && !cell.value.isValid() && cell.text.isEmpty())
        cell.value = sum(row, column);
    // A cell of text alone is sorted by that text, and one of a value alone shows it in the user's
    // format. Given both, it keeps both, so "3 days" can sort as 3.
    if (!cell.value.isValid() && !cell.text.isEmpty())
        cell.value = cell.text;
    else if (cell.text.isEmpty())
        cell.text = shownText(cell.value);
    return cell;
}

// Goes through cell(), so a group among the children brings its own sum: 2 and a group of 3 and 4
// make 9. A text that is no number counts as 0. With shown() in place of placed(), rows could move
// while a view reads them.
double TBaseVirtualTree::sum(const TNode &row, int column) const
{
    const auto rows = row.placed();
    return std::accumulate(rows.begin(), rows.end(), 0.0,
        [&](double sum, const TNode *child) { return sum + cell(*child, column).value.toDouble(); });
}

TNode *TBaseVirtualTree::node(const QModelIndex &index) const
{
    return index.isValid() ? static_cast<TNode *>(index.internalPointer()) : m_root.get();
}

// May place waiting rows and so move others: plain indexes from before the call may be out of date
// after it.
QModelIndex TBaseVirtualTree::index(const TNode *node, int column)
{
    showWaiting();
    return find(node, column);
}

// Nothing below a hidden or new row has an index, whatever its own m_row says. Unlike index() this
// places no rows, so showNew() and relayout() can use it in the middle of their work.
QModelIndex TBaseVirtualTree::find(const TNode *node, int column) const
{
    for (const TNode *up = node; up && up->m_parent; up = up->m_parent)
        if (up->m_row < 0)
            return {};
    return node && node->m_parent ? createIndex(node->m_row, column, node) : QModelIndex();
}

QModelIndex TBaseVirtualTree::index(int row, int column, const QModelIndex &parent) const
{
    const TNode *above = node(parent);
    // Views know only the first m_shown children, and only column 0 has children.
    if (row < 0 || row >= above->m_shown || column < 0 || column >= columnCount() || parent.column() > 0)
        return {};
    return createIndex(row, column, above->m_children[size_t(row)]);
}

QModelIndex TBaseVirtualTree::parent(const QModelIndex &index) const
{
    const TNode *above = index.isValid() ? node(index)->m_parent : nullptr;
    return above && above->m_parent ? createIndex(above->m_row, 0, above) : QModelIndex();
}

int TBaseVirtualTree::rowCount(const QModelIndex &parent) const
{
    return parent.column() > 0 ? 0 : node(parent)->m_shown;
}

int TBaseVirtualTree::columnCount(const QModelIndex &) const
{
    return int(m_columns.size());
}

bool TBaseVirtualTree::hasChildren(const QModelIndex &parent) const
{
    // An unread row has no children yet, but the view must believe in some or it would offer
    // nothing to open.
    return rowCount(parent) || canFetchMore(parent);
}

bool TBaseVirtualTree::canFetchMore(const QModelIndex &parent) const
{
    return parent.column() <= 0 && node(parent)->m_unread;
}

void TBaseVirtualTree::fetchMore(const QModelIndex &parent)
{
    TNode &row = *node(parent);
    // The flag falls before the call, so a question that comes while OnNodeRead adds rows doesn't
    // read them twice.
    if (!std::exchange(row.m_unread, false))
        return;
    if (OnNodeRead)
        OnNodeRead(row);
    if (row.m_children.empty()) // it can't be opened any more, as the view learns when it has opened it
        QMetaObject::invokeMethod(this, [this] { relayout([] {}); }, Qt::QueuedConnection);
}

QVariant TBaseVirtualTree::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const TNode &row = *node(index);
    switch (role) {
    case Qt::DisplayRole:
        return cell(row, index.column()).text;
    case Qt::AccessibleTextRole:
        return spokenText(cell(row, index.column()));
    case Qt::EditRole:
        return cell(row, index.column()).value;
    case Qt::ToolTipRole:
        return cell(row, index.column()).toolTip;
    case Qt::TextAlignmentRole:
        return int(m_columns[size_t(index.column())].align | Qt::AlignVCenter);
    case Qt::CheckStateRole:
        // The row's own mark goes before one that its cell brings along.
        if (hasCheck(index))
            return row.m_check;
        if (const auto check = cell(row, index.column()).check)
            return *check;
        break;
    }
    return {};
}

// Takes what the user ticked or typed, then tells the tool by a signal. True means only that the
// role is known: a value for a column that the row has no entry for isn't stored, and the tool has
// to take it from Edited().
bool TBaseVirtualTree::setData(const QModelIndex &index, const QVariant &value, int role)
{
    if (!index.isValid())
        return false;
    TNode &row = *node(index);
    if (role == Qt::CheckStateRole) {
        checked(row, value.value<Qt::CheckState>());
        Q_EMIT Checked(&row);
    } else if (role == Qt::EditRole) {
        if (const QVariant old = row.value(index.column()); old.typeId() == qMetaTypeId<TCell>()) {
            TCell cell = old.value<TCell>(); // its pictures and link stay
            // With the old text gone, cell() writes out the new value.
            cell.text.clear();
            cell.value = value;
            row.setValue(index.column(), cell);
        } else if (index.column() < row.m_values.size()) {
            row.setValue(index.column(), value);
        }
        const QPersistentModelIndex place = index; // the tool may make its rows anew
        Q_EMIT Edited(&row, index.column(), value);
        // The row may be deleted by now, so it is looked up again from the persistent index.
        if (place.isValid())
            node(place)->update();
    }
    return role == Qt::CheckStateRole || role == Qt::EditRole;
}

QVariant TBaseVirtualTree::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || section < 0 || section >= columnCount())
        return {};
    const TColumn &column = m_columns[size_t(section)];
    return role == Qt::DisplayRole  ? column.caption
        : role == Qt::ToolTipRole       ? column.toolTip
        : role == Qt::TextAlignmentRole ? QVariant(int(column.align | Qt::AlignVCenter))
                                        : QVariant();
}

Qt::ItemFlags TBaseVirtualTree::flags(const QModelIndex &index) const
{
    // A row without focus is disabled altogether: it can't be selected, ticked or edited.
    if (!index.isValid() || !node(index)->m_canFocus)
        return Qt::NoItemFlags;
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable | (hasCheck(index) ? Qt::ItemIsUserCheckable : Qt::NoItemFlags)
        | (m_columns[size_t(index.column())].editable ? Qt::ItemIsEditable : Qt::NoItemFlags);
}

void TBaseVirtualTree::append(TNode &parent, const std::vector<TNode *> &nodes)
{
    // Serials go on from all earlier ones, so among equals a new row comes last.
    for (TNode *node : nodes)
        node->m_serial = m_serial++;
    parent.m_children.insert(parent.m_children.end(), nodes.begin(), nodes.end());
    if (parent.m_parent)
        parent.m_parent->m_hasGroups = true;
    m_grown.insert(&parent);
    if (m_updates)
        return;
    // Without sorting and filter new rows belong at the end and are shown at once. Otherwise one
    // queued call serves them all; if showWaiting() comes before it, it finds m_grown empty and
    // does nothing.
    if (m_sorts.empty() && !m_passes)
        showNew();
    else if (!std::exchange(m_waiting, true)) // one by one they would cost a look at all rows each
        QMetaObject::invokeMethod(this, [this] { showNew(); }, Qt::QueuedConnection);
}

// Updates nest, and the last end shows the rows. The update() after it also repaints check marks,
// for which checked() sends nothing while an update is on.
void TBaseVirtualTree::endUpdate()
{
    if (--m_updates)
        return;
    showNew();
    update();
}

void TBaseVirtualTree::showWaiting()
{
    if (m_waiting)
        showNew();
}

void TBaseVirtualTree::showNew()
{
    // Flag and set are emptied before a signal goes out, so rows that a listener adds meanwhile
    // start a new round.
    m_waiting = false;
    const QSet<TNode *> grown = std::exchange(m_grown, {});
    if (grown.isEmpty())
        return;
    // The whole tree is arranged, since a new row that passes the filter can bring the groups
    // above it into sight.
    if (!m_sorts.empty() || m_passes)
        return relayout([this] { arrange(*m_root); });
    for (TNode *parent : grown) {
        const int first = parent->m_shown, end = int(parent->m_children.size());
        if (first == end)
            continue;
        const QModelIndex above = find(parent);
        // Below a parent without an index the rows are only counted. So the set's order doesn't
        // matter: a new group appears together with its children, or empty and gets them by the
        // next signal.
        const bool visible = above.isValid() || parent == m_root.get();
        if (visible)
            beginInsertRows(above, first, end - 1);
        for (int i = first; i < end; ++i)
            parent->m_children[size_t(i)]->m_row = i;
        parent->m_shown = end;
        if (visible)
            endInsertRows();
    }
}

// The list is taken by value because clear() passes m_children itself, which changes here. A row
// may be listed with one below it, as that one leaves its parent's list and is deleted once; the
// same row must not be listed twice.
void TBaseVirtualTree::Remove(std::vector<TNode *> nodes)
{
    relayout([&] {
        QSet<TNode *> parents;
        for (TNode *node : nodes) {
            // Now find() gives no index for this row and those below it, so relayout() lets their
            // persistent indexes go.
            node->m_row = TNode::Removed;
            parents.insert(node->m_parent);
        }
        for (TNode *parent : std::as_const(parents)) {
            std::erase_if(parent->m_children, [](const TNode *node) { return node->m_row == TNode::Removed; });
            number(*parent);
        }
    });
    // A parent that still waits in m_grown may be a removed row or below one. Left there,
    // showNew() would follow a dead pointer.
    m_grown.removeIf([](const TNode *node) {
        while (node && node->m_row != TNode::Removed)
            node = node->m_parent;
        return node;
    });
    // Not before relayout() is done, which still reads these rows through the old indexes.
    qDeleteAll(nodes);
}

void TBaseVirtualTree::clear(TNode &parent)
{
    if (&parent != m_root.get())
        return Remove(parent.m_children);
    beginResetModel();
    m_grown.clear();
    const auto rows = std::exchange(parent.m_children, {});
    parent.m_shown = 0;
    parent.m_hasGroups = false;
    endResetModel();
    qDeleteAll(rows); // last: tools are told that no row has the focus any more, and may still look at theirs
}

void TBaseVirtualTree::changed(const TNode &node)
{
    const QModelIndex first = find(&node);
    if (first.isValid())
        Q_EMIT dataChanged(first, first.siblingAtColumn(columnCount() - 1));
}

void TBaseVirtualTree::update()
{
    if (m_root->m_shown)
        Q_EMIT dataChanged(index(0, 0, {}), index(m_root->m_shown - 1, columnCount() - 1, {}));
}

// Sets the state downward, then takes it anew for the groups above, the nearest first since the
// next depends on it. Rows on both sides may have changed, so the repaint isn't for one row.
void TBaseVirtualTree::checked(TNode &node, Qt::CheckState state)
{
    // What the user doesn't see stays as it is.
    const auto set = [state](auto &self, TNode &row) -> void {
        row.m_check = state;
        for (TNode *child : row.m_children)
            if (child->m_row != TNode::Hidden)
                self(self, *child);
    };
    set(set, node);
    for (TNode *up = node.m_parent; up && up->m_parent; up = up->m_parent)
        takeCheck(*up);
    if (!m_updates)
        update();
}

// The group must have children. Those filtered out count too: two ticked rows and a hidden one
// without a tick make it partly checked.
void TBaseVirtualTree::takeCheck(TNode &group)
{
    const Qt::CheckState first = group.m_children.front()->m_check;
    const bool mixed = std::ranges::any_of(group.m_children, [first](const TNode *row) { return row->m_check != first; });
    group.m_check = mixed ? Qt::PartiallyChecked : first;
}

// One key per sorted column, or none where OnNodeCompare does the work. Dates become numbers and
// compare by time, not as written. Sorted descending, 2, "b", nothing and 5 come out as 5, 2, "b",
// nothing.
auto TBaseVirtualTree::keysOf(const TNode &node) const -> Keys
{
    Keys keys;
    for (const TSort &sort : m_sorts) {
        if (OnNodeCompare)
            break;
        const QVariant value = cell(node, sort.column).value;
        const int type = value.typeId();
        keys.push_back(!value.isValid()      ? Key{sort.type == stDesc ? Key::MissingBelow : Key::Missing}
            : isNumber(value)                ? Key{Key::Number, value.toDouble(), {}}
            : type == QMetaType::QDateTime   ? Key{Key::Number, double(value.toDateTime().toMSecsSinceEpoch()), {}}
            : type == QMetaType::QDate       ? Key{Key::Number, double(value.toDate().toJulianDay()), {}}
                                             : Key{sort.type == stDesc ? Key::TextBelow : Key::Text, 0, sortedText(value.toString())});
    }
    return keys;
}

// The first sorted column that differs decides. Ties go to the lower serial in both directions, so
// two siblings are never equal.
bool TBaseVirtualTree::isBefore(const Placed &a, const Placed &b) const
{
    for (int i = 0; i < int(m_sorts.size()); ++i) {
        const TSort &sort = m_sorts[size_t(i)];
        const int order = OnNodeCompare ? OnNodeCompare(*a.node, *b.node, sort.column) : a.keys[i].compare(b.keys[i]);
        if (order)
            return sort.type == stDesc ? order > 0 : order < 0;
    }
    return a.node->m_serial < b.node->m_serial;
}

auto TBaseVirtualTree::sorted(const std::vector<TNode *> &nodes) const -> std::vector<Placed>
{
    std::vector<Placed> rows;
    rows.reserve(nodes.size());
    if (OnNodeCompare) {
        for (TNode *node : mergeSorted(nodes, [this](TNode *a, TNode *b) { return isBefore({a, {}}, {b, {}}); }))
            rows.push_back({node, {}});
        return rows;
    }
    for (TNode *node : nodes)
        rows.push_back({node, keysOf(*node)});
    // An unstable sort will do, because isBefore() leaves no ties.
    std::sort(rows.begin(), rows.end(), [this](const Placed &a, const Placed &b) { return isBefore(a, b); });
    return rows;
}

TSortType TBaseVirtualTree::sortOf(int column) const
{
    for (const TSort &sort : m_sorts)
        if (sort.column == column)
            return sort.type;
    return stNone;
}

void TBaseVirtualTree::Sort(std::vector<TSort> sorts)
{
    // Waiting rows get their places first, or sort() would leave them behind the shown ones.
    showNew();
    m_sorts = std::move(sorts);
    if (m_sorts.empty())
        return; // everything keeps its place
    relayout([this] {
        sort(*m_root);
    });
}

void TBaseVirtualTree::sort(TNode &parent)
{
    if (OnNodeCompare) // no keys are needed, which for millions of rows take much memory
        parent.m_children = mergeSorted(parent.m_children, [this](TNode *a, TNode *b) { return isBefore({a, {}}, {b, {}}); });
    else
        std::ranges::transform(sorted(parent.m_children), parent.m_children.begin(), &Placed::node);
    for (int place = 0; TNode *row : parent.m_children)
        row->m_serial = place++; // so the next sorting keeps this one among equals
    // Hidden rows were sorted among the others and go behind them again, since the first m_shown
    // children must be the shown ones.
    std::stable_partition(parent.m_children.begin(), parent.m_children.end(), [](const TNode *row) { return row->m_row >= 0; });
    number(parent);
    for (TNode *child : parent.m_children)
        if (!child->m_children.empty())
            sort(*child);
}

void TBaseVirtualTree::setFilter(std::function<bool(const TNode &row)> passes)
{
    m_passes = std::move(passes);
    const auto forget = [this](auto &self, TNode &parent) -> void {
        for (TNode *child : parent.m_children) {
            // A row with children is let through here; arrange() judges it by them. An empty
            // function lets all rows pass.
            child->m_passes = !m_passes || !child->m_children.empty() || m_passes(*child);
            self(self, *child);
        }
        if (!parent.m_children.empty()) // one that was checked under the last filter may have rows that weren't
            takeCheck(parent);
    };
    relayout([&] {
        forget(forget, *m_root);
        arrange(*m_root);
    });
}

// Brings those that pass into their order and leaves the others behind them. Tells whether any does.
bool TBaseVirtualTree::arrange(TNode &parent)
{
    // Shown rows keep their order, even if their values have changed; those that come are sorted
    // in between them.
    std::vector<TNode *> stay, come, hidden;
    for (TNode *child : parent.m_children) {
        // Only new rows are put to the filter. For the others the last answer holds until
        // setFilter().
        if (child->m_row == TNode::New && m_passes && child->m_children.empty())
            child->m_passes = m_passes(*child);
        // Children go first: a group is visible if one of them is, and its sum, which may be its
        // sort key, counts the shown ones.
        const bool visible = child->m_children.empty() ? child->m_passes : arrange(*child);
        (!visible ? hidden : child->m_row < 0 ? come : stay).push_back(child);
    }
    parent.m_children.clear();
    const auto add = [&parent](auto from, auto to) { parent.m_children.insert(parent.m_children.end(), from, to); };
    auto from = stay.begin();
    // With 1, 4 and 6 staying and 5 and 7 coming, 1 and 4 are copied, then 5, 6 and 7. A search
    // starts where the last one ended, and makes keys only for the rows it touches.
    for (const Placed &row : sorted(come)) {
        const auto to = std::upper_bound(from, stay.end(), row,
            [this](const Placed &a, TNode *b) { return isBefore(a, {b, keysOf(*b)}); });
        add(from, to);
        parent.m_children.push_back(row.node);
        from = to;
    }
    add(from, stay.end());
    const size_t shown = parent.m_children.size();
    add(hidden.begin(), hidden.end());
    for (TNode *row : hidden)
        row->m_row = TNode::Hidden;
    for (size_t i = 0; i < shown; ++i)
        parent.m_children[i]->m_row = int(i);
    parent.m_shown = int(shown);
    return shown > 0;
}

// Closes gaps: places 0, 1 and 3 become 0, 1 and 2. The shown rows must already stand first and in
// order.
void TBaseVirtualTree::number(TNode &parent)
{
    parent.m_shown = 0;
    for (TNode *row : parent.m_children)
        if (row->m_row >= 0)
            row->m_row = parent.m_shown++;
}

// Rows move, come and go at once, so thousands cost no more than one. Columns stay, which the hint says: the selection needs an index a row.
void TBaseVirtualTree::relayout(const std::function<void()> &change)
{
    Q_EMIT layoutAboutToBeChanged({}, VerticalSortHint);
    // Read after the signal, during which views may still make persistent indexes.
    const QModelIndexList before = persistentIndexList();
    change();
    QModelIndexList after;
    after.reserve(before.size());
    // An index follows its row by the node's pointer, so change() must not delete rows. One
    // without a place gets an invalid index.
    for (const QModelIndex &old : before)
        after.append(find(node(old), old.column()));
    changePersistentIndexList(before, after);
    Q_EMIT layoutChanged({}, VerticalSortHint);
}

} // namespace zqStSkinTree

#include "moc_uBaseVirtualTree.cpp"
