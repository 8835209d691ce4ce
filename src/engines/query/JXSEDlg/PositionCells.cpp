/*
 * Turns positions, numbers, kinds and scan states into parts of a tree cell, and compares
 * positions for sorting. Zero means that there is nothing to show: it is drawn as "-", leaves the
 * cell without a value or picture, and as a position sorts last. No state is kept between calls.
 */
#include "JXSEDlg/PositionCells.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Pictures.h"
#include "platform/objects/Text.h"

using namespace JXSECmn;
using namespace JXSEJobCmn;
using namespace zqStSkinTree;

namespace JXSEDlg {

QString NumberText(qint64 number)
{
    return number ? QLocale().toString(number) : QStringLiteral("-");
}

void FillStatus(TSETaskState state, TCell &cell)
{
    // Each of these states replaces the whole cell, so what was filled in before is lost. In
    // another state the cell stays as it was.
    if (state == tsScanning)
        cell = {.text = tr("Scanning..."), .pictures = {StatePicture(dibScan)}};
    else if (state == tsPaused)
        cell = {.text = tr("Paused..."), .pictures = {StatePicture(dibPause)}};
    else if (state == tsFailed)
        cell = {.text = tr("Error..."), .pictures = {StatePicture(dibError)}, .translate = true};
}

void FillNumber(qint64 number, TCell &cell)
{
    cell.text = NumberText(number);
    if (number)
        cell.value = number;
}

void FillKind(int kind, TCell &cell)
{
    if (kind)
        cell.pictures += KindPicture(kind);
}

TChange PositionChange(int now, int before)
{
    if (now == before)
        return {};
    if (!now || !before)
        return {now ? TChange::Added : TChange::Removed};
    // A smaller position is better: 5 after 8 is Up by 3, and 8 after 5 is Down by 3.
    return {now < before ? TChange::Up : TChange::Down, qAbs(now - before)};
}

QString PreviousScanText(QDate day, int position, int page)
{
    return tr("Previous scan: %1, position: %2, page: %3").arg(FormatDateShort(day), NumberText(position), NumberText(page));
}

QString LastScanText(QDate day, int position, int page)
{
    return tr("Last scan: %1, position: %2, page: %3").arg(FormatDateShort(day), NumberText(position), NumberText(page));
}

int LastBothWays(bool a, bool b, TSortType type)
{
    // The sign changes with the direction, for a caller that reverses the result when it sorts
    // downwards.
    return type == stDesc ? b - a : a - b;
}

int ComparePositions(int a, int b, TSortType type)
{
    // 0 against 7 gives 1 upwards and -1 for stDesc; two zeros are equal.
    return a && b ? a - b : LastBothWays(!a, !b, type);
}

} // namespace JXSEDlg
