/*
 * Fills the cells of reports made of nodes, anew at each drawing. Each FillSlicesInfo lets its
 * base class fill the cell first and then adds what the node knows: a look, a picture, a value or
 * a change. GetChangesImageIndex settles the direction of a change for FillChangesCell, which
 * other tables can call too. Pictures of descriptions are held once, by the root, and looked up
 * from the rows and cells below it.
 */
#include "JXSEDlg/ReportNodes.h"
#include "JXSECmn/Comparison.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"

using namespace JXSEJobCmn;
using namespace zqStSkinBaseControl;

namespace JXSEDlg {

QIcon ChangeImage(int index)
{
    static const QHash<int, const char *> pictures{{ciAdded, "ranking/changes/add"}, {ciRemoved, "ranking/changes/remove"},
        {ciUpDown, "ranking/changes/updown"}, {ciDown, "ranking/changes/down"}, {ciUp, "ranking/changes/up"},
        {ciFound, "ranking/changes/check"}, {ciChanged, "radovoz/categories/slow"}};
    // An index without a picture, ciNone among them, gives an empty icon.
    return pictures.contains(index) ? zqStSkins::icon(pictures[index]) : QIcon();
}

TChangeImage GetChangesImageIndex(qint64 value, qint64 compare, bool lowerIsBetter)
{
    // Has to come first: the tests below would take an unknown -1 for a real number.
    if (value < 0 || compare < 0 || value == compare)
        return ciNone;
    if (!compare || !value)
        return value ? ciAdded : ciRemoved;
    // With lowerIsBetter 5 after 8 is ciUp, as for a position; without it the same numbers give
    // ciDown, as for a count.
    return (value < compare) == lowerIsBetter ? ciUp : ciDown;
}

QString FormatIntValue(qint64 value)
{
    return value > 0 ? QLocale().toString(value) : value ? QString() : QString("-");
}

TRootNode::TRootNode(TVirtualTree &tree) : TBaseVNode(tree)
{
    SetState(vsExpanded | vsHidden);
}

void TTextLook::apply(TCell &cell) const
{
    // The cell has a single style, so bold wins when both are set.
    if (Bold || Marked)
        cell.style = Bold ? "bold" : "highlight_orange";
    if (platform::isWebUrl(Link))
        cell.link = Link;
}

static void describe(TDrawItem &item, const JXSECmn::TJXSEDescription &description)
{
    item.SetName(description.DisplayName.isEmpty() ? description.Name : description.DisplayName);
    item.SetTooltip(description.Hint);
}

static void addPicture(TCell &cell, const JXSECmn::TJXSEDescription &description, const TVNode &row)
{
    const auto root = dynamic_cast<const TRootNode *>(row.GetOwner()->GetRoot());
    // There is no picture if the root is of another class or the index lies outside its list, as
    // value() then gives an empty icon.
    if (const QIcon picture = root ? root->DescriptionImages.value(description.ImageIndex) : QIcon(); !picture.isNull())
        cell.pictures += picture;
}

TDescriptionDataNode::TDescriptionDataNode(TVNode *parent, const JXSECmn::TJXSEDescription &description)
    : TTextDataNode(parent), Description(description)
{
    // Name and hint are taken once, here. The picture is looked up at each drawing, so the root's
    // images may be set after its rows are made.
    describe(*this, description);
}

void TDescriptionDataNode::FillSlicesInfo(TCell &cell)
{
    TTextDataNode::FillSlicesInfo(cell);
    addPicture(cell, Description, *this);
}

TDescriptionDataSubNode::TDescriptionDataSubNode(TBaseVNode *row, int column, const JXSECmn::TJXSEDescription &description)
    : TTextDataSubNode(row, column), Description(description)
{
    describe(*this, description);
}

void TDescriptionDataSubNode::FillSlicesInfo(TCell &cell)
{
    TTextDataSubNode::FillSlicesInfo(cell);
    // A cell finds the root by way of its row.
    addPicture(cell, Description, *GetOwner());
}

TDateDataNode::TDateDataNode(TVNode *parent, QDate date) : TTextDataNode(parent), Date(date)
{
    SetName(JXSECmn::FormatDateShort(date));
}

void TDateDataNode::FillSlicesInfo(TCell &cell)
{
    TTextDataNode::FillSlicesInfo(cell);
    // The date goes along as a value, since its text would compare by characters and not by day.
    cell.value = Date;
}

void FillScanStateCell(TCell &cell, TSETaskState state)
{
    // The state's number is the index, so the entries must keep the order of the enum, and a new
    // state needs one here.
    static constexpr struct { const char *text, *picture; } states[] = { // by TSETaskState
        {"", ""}, {"Scanning...", "scan"}, {"Paused...", "pause"}, {"Updating...", "update"}, {"Error...", "error"}};
    cell.text = tr(states[state].text);
    cell.translate = true;
    cell.style = state == tsFailed ? "red" : "gray_text";
    // Waiting has no picture's name to add to the path.
    if (state != tsWaiting)
        cell.pictures += zqStSkins::icon(QString("ranking/changes/") + states[state].picture);
}

void FillChangesCell(TCell &cell, qint64 value, qint64 compare, bool lowerIsBetter)
{
    cell.text = FormatIntValue(value);
    // A zero is kept as a value though it is drawn as "-"; an unknown number leaves the cell
    // without one.
    if (value >= 0)
        cell.value = value;
    // Used for up and down alone, where both numbers are above zero: 1200 after 1150 is Up by 50.
    const qint64 difference = qAbs(value - compare);
    switch (GetChangesImageIndex(value, compare, lowerIsBetter)) {
    case ciAdded: cell.change = {TChange::Added}; break;
    case ciRemoved: cell.change = {TChange::Removed}; break;
    case ciUp: cell.change = {TChange::Up, difference}; break;
    case ciDown: cell.change = {TChange::Down, difference}; break;
    default: break;
    }
}

// Gray alone tells nothing on paper, and a printed or mailed report has no hints.
void MarkEarlier(TCell &cell, QDate day)
{
    cell.style = "gray_text";
    // Adds to the text, so the cell must have been filled before; FillChangesCell would overwrite
    // the day.
    cell.text += QString(" (%1)").arg(JXSECmn::FormatDateShort(day));
    cell.day = day;
}

void TChangesDataSubNode::FillSlicesInfo(TCell &cell)
{
    TSubVNode::FillSlicesInfo(cell);
    cell.align = Qt::AlignRight;
    if (ScanState)
        return FillScanStateCell(cell, *ScanState);
    // Comparing with -1 yields no direction, so a value that changed both ways shows the up-down
    // picture alone.
    FillChangesCell(cell, Value, ChangedBothWays ? -1 : CompareValue, LowerIsBetter);
    if (ChangedBothWays)
        cell.pictures += ChangeImage(ciUpDown);
}

int CompareChangesSubNode(const TChangesDataSubNode *a, const TChangesDataSubNode *b)
{
    // A missing cell counts as -2 and so comes before an unknown value of -1, then zero, then real
    // numbers. The result is made of two comparisons because a difference of 64-bit values might
    // not fit an int.
    const qint64 first = a ? a->Value : -2, second = b ? b->Value : -2;
    return (first > second) - (first < second);
}

void TImgDataSubNode::FillSlicesInfo(TCell &cell)
{
    TSubVNode::FillSlicesInfo(cell);
    if (Change == ciNone)
        return;
    cell.pictures += ChangeImage(Change);
    cell.value = Change;
    cell.text = " "; // else it would show the value
}

void ShowHideNode(TVNode &node, bool show)
{
    // Changes the one flag and keeps the others, such as whether the node is expanded.
    node.SetState(show ? node.GetState() & ~vsHidden : node.GetState() | vsHidden);
}

} // namespace JXSEDlg
