/*
 * Filters, sorts, colours and shows the entries of a folder as a list with three columns.
 * TListing::ChildrenOf turns a folder's children into an ordered list of nodes, SetItems hands
 * such a list to the TRows model, and the model asks TRowColors for colours while the view paints.
 * The model keeps plain pointers and owns no node, so a new list must be set before a listed node
 * is destroyed. Row numbers index that same list in the model and in the selection methods, so
 * they are valid only until the next SetItems.
 */
#include "zqSTDriveFrame/FileList.h"
#include "platform/objects/Text.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqSTFilesCommon/FileNames.h"
#include "zqStSkins/cssColors.h"
#include "zqUTF/TextFiles.h"
#include "zqUtils/CommaText.h"
#include <QClipboard>
#include <QCollator>
#include <QGuiApplication>
#include <QHeaderView>
#include <QKeyEvent>

using namespace zqSTFilesCommon;

namespace zqSTDriveFrame {
namespace {

int groupOf(const TBaseFiles &file)
{
    // Higher groups come first in the list: the up entry (11), drives (10), other folders (1),
    // files (0) and last the network node (-1).
    if (!file.GetIsFolder())
        return 0;
    return file.IsUpEntry() ? 11 : dynamic_cast<const TDriversVNode *>(&file) ? 10 : dynamic_cast<const TNetworkVNode *>(&file) ? -1 : 1;
}

QColor mixed(const QColor &a, const QColor &b)
{
    // The channel weights add up to 256, so this tests for a brightness below 100. A dark first
    // colour keeps only 50 of 255 parts, a lighter one 160. Black mixed with white gives 204 per
    // channel, white mixed with black 159.
    const bool isDark = a.red() * 76 + a.green() * 150 + a.blue() * 30 < 100 * 256;
    const auto mix = [weight = isDark ? 50 : 160](int x, int y) { return (x * weight + y * (255 - weight)) / 256; };
    return {mix(a.red(), b.red()), mix(a.green(), b.green()), mix(a.blue(), b.blue())};
}

// Names that are no UTF-8 come from older systems. Together they tell their character set.
QHash<QString, QString> readableNames(const QList<TVNode *> &nodes)
{
    QStringList names;
    QByteArray all;
    for (const TVNode *node : nodes) {
        if (const QString name = node->GetName(); !name.isValidUtf16()) {
            names += name;
            // A slash cannot be part of a file name, so it separates the names safely within one
            // text. Two names become "/a/b", which splits into an empty part, a and b; sliced(1)
            // drops the empty one. Splitting an empty text still yields one part, so the slice
            // stays in range.
            all += '/' + BytesOf(name);
        }
    }
    const QStringList texts = zqUTF::TextOfFile(all).split(u'/').sliced(1);
    QHash<QString, QString> readable;
    // Texts are matched to names by position. If decoding changed the number of parts, nothing is
    // mapped and the names are shown as they are.
    for (qsizetype i = 0; i < names.size() && texts.size() == names.size(); ++i)
        readable[names[i]] = texts[i];
    return readable;
}

} // namespace

TMasks::TMasks(const QString &text, bool ignoreCase) : m_ignoreCase(ignoreCase)
{
    // Semicolons and commas both separate masks: with ignoreCase, "*.JPG;*.png" is split as
    // "*.jpg,*.png". Match lowers the name in the same way, so both sides must keep doing it.
    for (const QString &mask : zqUtils::SplitCommaText(QString(ignoreCase ? text.toLower() : text).replace(u';', u',')))
        m_masks += zqFileUtils::MasksOf(mask);
}

bool TMasks::Match(const QString &name) const
{
    const QString compared = m_ignoreCase ? name.toLower() : name;
    // Without any mask every name matches.
    return m_masks.isEmpty() || std::ranges::any_of(m_masks, [&](const QString &mask) { return zqFileUtils::FileMatches(mask, compared); });
}

QList<TVNode *> TListing::ChildrenOf(const TVNode &folder) const
{
    struct TRow
    {
        TBaseFiles *file;
        QString name;
        int group;
        qint64 amount;
    };
    std::vector<TRow> rows;
    for (TVNode *child = folder.GetFirstChild(); TBaseFiles *file = AsFile(child); child = child->GetNextSibling()) {
        // The amount stays 0 unless sorting by size or date, and also for an invalid date. Equal
        // amounts leave the decision to the comparisons further down.
        const qint64 amount = SortIndex == siSize ? file->FileSize : SortIndex == siDate && file->FileDate.isValid() ? file->FileDate.toSecsSinceEpoch() : 0;
        // The up entry passes whatever the filter says, so a filtered folder can still be left.
        if (file->IsUpEntry() || !Filter || Filter(*file))
            rows.push_back({file, file->GetName(), groupOf(*file), amount});
    }
    QCollator collator;
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    const auto isBefore = [&](const TRow &a, const TRow &b) {
        // Larger and newer entries come first by default, so Descending puts the smallest or
        // oldest first.
        if (a.amount != b.amount)
            return a.amount > b.amount;
        int order = SortIndex == siExtension && !a.group ? collator.compare(a.file->Ext, b.file->Ext) : 0;
        if (!order)
            order = collator.compare(a.name, b.name);
        // The collator ignores case and finds Readme and README equal. Comparing the raw names
        // then gives a fixed order, Readme first, which std::ranges::sort alone would not
        // guarantee.
        return order ? order < 0 : a.name > b.name;
    };
    // Groups are compared outside Descending, so folders stay above files in both directions. The
    // arguments are swapped rather than the result negated, because a negated comparison would be
    // true for equal rows and break the sort's rules.
    std::ranges::sort(rows, [&](const TRow &a, const TRow &b) { return a.group != b.group ? a.group > b.group : Descending ? isBefore(b, a) : isBefore(a, b); });
    QList<TVNode *> nodes;
    for (const TRow &row : rows)
        nodes += row.file;
    return nodes;
}

QVariant TRowColors::Of(const TVNode &node, int role) const
{
    const QString ending = role == Qt::BackgroundRole ? QStringLiteral(" bkg_Color") : QStringLiteral(" fnt_Color");
    const QColor normal = m_colors.value("Normal files" + ending);
    const TBaseFiles &file = *AsFile(&node);
    const QString name = file.GetName().toLower();
    QColor color = normal;
    // The first rule that applies replaces the normal colour and later ones are mixed in. A hidden
    // folder thus gets the folder colour mixed with the hidden one. The up entry keeps the normal
    // colour.
    const auto mix = [&](const QColor &rule) {
        if (rule.isValid() && !file.IsUpEntry())
            color = color == normal ? rule : mixed(color, rule);
    };
    if (file.GetIsFolder())
        mix(m_colors.value("Folders" + ending));
    if (file.GetAttributes() & faHidden)
        mix(m_colors.value("Hidden files" + ending));
    for (const auto &[key, rule] : m_colors.asKeyValueRange()) {
        // Drops the last word of the key: "*.txt fnt_Color" gives "*.txt". The three fixed names
        // are skipped below because they are no masks.
        const QString mask = key.section(u' ', 0, -2);
        if (key.endsWith(ending) && mask != u"Normal files" && mask != u"Folders" && mask != u"Hidden files" && zqFileUtils::FileMatches(mask.toLower(), name))
            mix(rule);
    }
    // An empty value lets the view use its own colour. A background equal to the palette's base is
    // treated as none.
    return color.isValid() && (role != Qt::BackgroundRole || color != QPalette().color(QPalette::Base)) ? QVariant(color) : QVariant();
}

class TSTUploadListView::TRows : public QAbstractTableModel
{
public:
    // The colours are kept by reference, so they must outlive the model.
    TRows(const TRowColors &colors, QObject *parent) : QAbstractTableModel(parent), m_colors(colors) {}

    void set(const QList<TVNode *> &shown)
    {
        // The reset makes attached views drop their selection and current row, so callers have to
        // select again afterwards.
        beginResetModel();
        nodes = shown;
        m_readable = readableNames(shown);
        endResetModel();
    }
    // Rows have no children. Without the test for a valid parent, a tree view would find the whole
    // list again below each row.
    int rowCount(const QModelIndex &parent) const override { return parent.isValid() ? 0 : int(nodes.size()); }
    int columnCount(const QModelIndex &) const override { return 3; }

    QVariant headerData(int column, Qt::Orientation, int role) const override
    {
        if (role == Qt::DisplayRole)
            return QStringList{tr("Name"), tr("Size"), tr("Date")}[column];
        return role == Qt::TextAlignmentRole ? alignment(column) : QVariant();
    }

    QVariant data(const QModelIndex &index, int role) const override
    {
        if (!index.isValid()) // asked for by Ctrl+C without a current row
            return {};
        const TBaseFiles &file = *AsFile(nodes[index.row()]);
        switch (role) {
        case Qt::DisplayRole:
            // The readable form is for display only; copying and RowOf use the name as stored.
            if (index.column() == siName)
                return file.IsUpEntry() ? QStringLiteral("[ .. ]") : m_readable.value(file.GetName(), file.GetName());
            if (index.column() == siSize)
                return file.GetIsFolder() ? QString() : QLocale().toString(file.FileSize);
            return file.FileDate.isValid() ? QString(QLocale().toString(file.FileDate.date(), QLocale::ShortFormat) + u' '
                                                     + QLocale().toString(file.FileDate.time(), QLocale::ShortFormat)) : QString();
        case Qt::DecorationRole:
            return index.column() == siName ? file.GetIcon() : QVariant();
        case Qt::ToolTipRole:
            return file.Link == fl_no ? QVariant() : QString("<qt>" + (tr("Link - ") + file.PathLink).toHtmlEscaped());
        case Qt::TextAlignmentRole:
            return alignment(index.column());
        case Qt::ForegroundRole:
            // Greying replaces the text colour only; the background rules still apply.
            return greyed ? zqStSkins::HTMLToColor("ink3") : m_colors.Of(file, role);
        case Qt::BackgroundRole:
            return m_colors.Of(file, role);
        }
        return {};
    }

    QList<TVNode *> nodes;
    bool greyed = false;

private:
    static QVariant alignment(int column) { return int(Qt::AlignVCenter | (column == siName ? Qt::AlignLeft : Qt::AlignRight)); }

    const TRowColors &m_colors;
    QHash<QString, QString> m_readable; // by name
};

TSTUploadListView::TSTUploadListView(const TRowColors &colors) : m_rows(new TRows(colors, this))
{
    setModel(m_rows);
    setRootIsDecorated(false);
    setItemsExpandable(false);
    setUniformRowHeights(true);
    setAllColumnsShowFocus(true);
    setSelectionMode(ExtendedSelection);
    header()->setStretchLastSection(false);
    header()->setSectionsMovable(false);
    header()->setSectionsClickable(true);
    header()->setSortIndicatorShown(true);
    header()->setSectionResizeMode(siName, QHeaderView::Stretch);
    header()->resizeSection(siSize, 112);
    header()->resizeSection(siDate, 160);
}

void TSTUploadListView::keyPressEvent(QKeyEvent *event)
{
    if (!event->matches(QKeySequence::Copy))
        return QTreeView::keyPressEvent(event);
    QStringList names; // Qt copies the focused one, whatever is selected
    for (const TVNode *node : GetSelected())
        names += node->GetName();
    if (!names.isEmpty())
        QGuiApplication::clipboard()->setText(names.join(u'\n'));
}

// In a narrow window the names keep enough room to be told apart, and the list scrolls.
void TSTUploadListView::resizeEvent(QResizeEvent *event)
{
    constexpr int least = 180;
    // With the initial widths of 112 and 160, the viewport needs at least 452 pixels for the names
    // to stretch.
    const bool fills = viewport()->width() - header()->sectionSize(siSize) - header()->sectionSize(siDate) >= least;
    // A stretched section ignores resizeSection, so the mode has to change before the fixed width
    // is set.
    header()->setSectionResizeMode(siName, fills ? QHeaderView::Stretch : QHeaderView::Interactive);
    if (!fills)
        header()->resizeSection(siName, least);
    QTreeView::resizeEvent(event);
}

void TSTUploadListView::SetItems(const QList<TVNode *> &nodes)
{
    m_rows->set(nodes);
}

const QList<TVNode *> &TSTUploadListView::Items() const
{
    return m_rows->nodes;
}

void TSTUploadListView::SetGreyed(bool greyed)
{
    // Repaints only when the state really changes.
    if (std::exchange(m_rows->greyed, greyed) != greyed)
        viewport()->update();
}

QList<TVNode *> TSTUploadListView::GetSelected() const
{
    QItemSelection ranges = selectionModel()->selection();
    // Ranges come in no fixed order and may cover the same rows. Sorted by their top, they let
    // next skip rows already taken: 2 to 5 and then 4 to 7 add 2 to 5, then 6 and 7. The result is
    // in list order without duplicates.
    std::ranges::sort(ranges, {}, &QItemSelectionRange::top);
    QList<TVNode *> nodes;
    for (int next = 0; const QItemSelectionRange &range : std::as_const(ranges)) {
        for (next = qMax(next, range.top()); next <= range.bottom(); ++next)
            nodes += Items()[next];
    }
    return nodes;
}

void TSTUploadListView::SetSelected(int row)
{
    // The row is clamped: -1 selects the first and a number past the end the last. An empty list
    // gives an invalid index.
    const QModelIndex index = m_rows->index(qMax(0, qMin(row, int(Items().size()) - 1)), 0);
    selectionModel()->setCurrentIndex(index, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    scrollTo(index);
}

void TSTUploadListView::Select(const std::function<bool(const TVNode &)> &wanted)
{
    QItemSelection ranges;
    for (int row = 0; row < Items().size(); ++row) {
        const int first = row;
        // Neighbouring hits are joined into one range: rows 3, 4 and 5 become a single 3 to 5. The
        // loop stops at row 6, already known not to match, so the outer step may skip it.
        while (row < Items().size() && wanted(*Items()[row]))
            ++row;
        if (row > first)
            ranges.select(m_rows->index(first, siName), m_rows->index(row - 1, siDate));
    }
    // Replaces the earlier selection instead of adding to it.
    selectionModel()->select(ranges, QItemSelectionModel::ClearAndSelect);
}

int TSTUploadListView::RowOf(const QString &name) const
{
    // The stored name must match exactly, including case. Absent names give -1, which SetSelected
    // would turn into the first row, so callers should test for it.
    const auto found = std::ranges::find(Items(), name, &TVNode::GetName);
    return found == Items().end() ? -1 : int(found - Items().begin());
}

} // namespace zqSTDriveFrame
