/*
 * Turns a finished report into a tree of at most two levels. showRows() sets up the columns from
 * the report's kind and gives the nodes no text, just the address of their row. The tree's
 * callbacks then follow that address: cellOf() makes the cells and compare() orders the nodes. The
 * rows must therefore outlive the nodes, and m_rows sees to it.
 */
#include "journal/ReportTree.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqTreeTable/uTreeSlices.h"

namespace journal {

using namespace zqStSkinTree;

static const Row &rowOf(const TNode &node)
{
    // showRows() stored the address of a row in an unchanging vector that m_rows keeps; a node
    // with other data must not get here.
    return *reinterpret_cast<const Row *>(node.data);
}

static int compare(const Row &a, const Row &b, Field field, bool descending)
{
    // Gives -1, 0 or 1, since the difference of two 64-bit numbers might not fit an int.
    const auto numbers = [](qint64 x, qint64 y) { return (x > y) - (x < y); };
    const auto texts = [](const QString &x, const QString &y) { return x == y ? 0 : x.compare(y, Qt::CaseInsensitive); };
    const auto isLast = [field](const Row &row) { return field == Field::Project ? row.project.isEmpty() : row.kind == Row::Independent; };
    // Work without a project stays at the end in both directions, provided the tree reverses the
    // result when descending. With such a row as a, ascending gives 1 and descending gives -1.
    if (isLast(a) != isLast(b))
        return isLast(a) != descending ? 1 : -1;
    switch (field) {
    case Field::Name: return texts(a.name, b.name);
    case Field::Project: return texts(a.project, b.project);
    case Field::Spent: return numbers(a.spent, b.spent);
    case Field::Start: return numbers(a.start, b.start);
    case Field::End: return numbers(a.start + a.spent, b.start + b.spent);
    case Field::Text: return texts(a.note->GetText(), b.note->GetText());
    }
    return 0;
}

// Its beginning in a few lines; all of it is in the tool tip and in exports.
static TCell noteCell(const QString &text, const QIcon &picture)
{
    using namespace zqTreeTable;
    constexpr int MostLines = 4, MostLetters = 240;
    // Blank lines are dropped first, so they don't use up the four lines shown.
    const QStringList lines = QString(text).remove('\r').split('\n', Qt::SkipEmptyParts);
    const QString beginning = lines.mid(0, MostLines).join('\n').left(MostLetters);
    const auto slices = std::make_shared<TSlices>();
    zqStSkins::TSlice &mark = slices->Add(SliceDib());
    SetSliceDib(mark, picture);
    auto &shown = static_cast<zqStSkins::TStringSlice &>(slices->Add(SliceText()));
    // Compared with the joined lines and not with the raw text, else a short note with a blank
    // line would get an ellipsis though nothing of it was cut.
    shown.Text = beginning == lines.join('\n') ? beginning : beginning + QChar(u'…');
    shown.TextFlags = Qt::AlignLeft | Qt::AlignVCenter | Qt::TextWordWrap;
    shown.Style = zqStSkins::getStyle("row");
    mark.AlignV = shown.AlignV = zqStSkins::alvTop; // in line with the other cells
    mark.Margins.setTop(4);
    shown.Margins.setTop(3);
    const QString whole = QString(text).remove('\r').replace('\n', "\r\n"); // the line break of reports
    return {.text = whole, .pictures = {picture}, .toolTip = "<p>" + whole.toHtmlEscaped().replace("\r\n", "<br>"), .slices = slices};
}

ReportTree::ReportTree()
{
    setAccessibleName(tr("Report"));
}

void ReportTree::showRows(ReportType type, const std::shared_ptr<const Rows> &rows, const Sorts &sorts)
{
    // Before m_rows changes, as that may free the rows to which the old nodes point.
    Clear();
    m_rows = rows;
    std::vector<TColumn> columns;
    for (const auto &[caption, field] : kindOf(type).columns) {
        columns.push_back({.caption = caption, .width = type == Notes && field == Field::Name ? 130 : 190,
                           .stretch = field == (type == Notes ? Field::Text : Field::Name),
                           .fill = [this, field = field](const TNode &node, TCell &cell) { cell = cellOf(node, field); }});
    }
    setColumns(std::move(columns));
    // The tree's column number is an index into the kind's columns, so both must keep the same
    // order.
    Items().OnNodeCompare = [this, type](const TNode &a, const TNode &b, int column) {
        return compare(rowOf(a), rowOf(b), kindOf(type).columns[column].second, Items().sortOf(column) == stDesc);
    };
    setRowAutoHeight(type == Notes);
    setRootIsDecorated(type != Notes && type != TasksOverview);
    for (const TSort &sort : sorts)
        Header().setSortColumn(sort.column, sort.type, &sort == &sorts.front());
    {
        const TUpdate update(*this);
        for (const Row &row : *rows) {
            if (row.note && row.note->GetNoteId() == -1) // deleted since
                continue;
            TNode *node = add({}, qintptr(&row));
            for (const Row &child : row.children)
                node->add({}, qintptr(&child));
        }
    }
    expandAll();
}

Ref<IJournalNote> ReportTree::focusedNote() const
{
    const TNode *node = GetNodeFocused();
    return node ? rowOf(*node).note : nullptr;
}

TCell ReportTree::cellOf(const TNode &node, Field field) const
{
    const Row &row = rowOf(node);
    const auto cell = [this](const QString &text, const QString &image) { return TCell{.text = text, .pictures = {m_helper->GetIcon(image)}}; };
    const auto time = [](qint64 at) {
        return QLocale().toString(stampOf(at).date, QLocale::ShortFormat) + stampOf(at).time.toString(" HH:mm:ss");
    };
    // A group with children shows its name alone. The project-independent row of the projects
    // overview has no children and so does show its time.
    if (!row.children.empty() && field != Field::Name)
        return {};
    switch (field) {
    case Field::Name:
        // The kind is the index here: Folder, Project, Independent, Tool. A change to Row::Kind
        // needs the same change in this array.
        return cell(row.name, std::array<QString, 4>{node.isOpen() ? "OPEN_FOLDER" : "FOLDER", "PROJECT", "PROJECT_INDEPENDENT", row.plugin}[row.kind]);
    case Field::Project:
        return row.note->GetProjectId() == NoProject ? cell(independentTasks(), "PROJECT_INDEPENDENT")
                                                      : cell(row.project.isEmpty() ? tr("<Site is absent>") : row.project, "PROJECT");
    case Field::Spent: return cell(FormatDuration(row.spent), "TOTAL_TIME_SPENT");
    case Field::Start: return cell(time(row.start), row.note ? "DATE_TIME" : "START_TIME");
    case Field::End: return cell(time(row.start + row.spent), "END_TIME");
    case Field::Text: return noteCell(row.note->GetText(), m_helper->GetIcon("JOURNAL_NOTE_ICON"));
    }
    return {};
}

} // namespace journal
