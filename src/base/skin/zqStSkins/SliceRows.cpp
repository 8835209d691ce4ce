/*
 * Lays slices out in a row, finds one in a skin and replaces slices by copies from another list.
 * LayoutRow() gives out the width in turns, since each group of slices gets what the groups before
 * it left, and sets the bounds last, in the order of the list.
 */
#include "zqStSkins/SliceRows.h"
#include "zqStSkins/uSkinUtils.h"
#include "zqStSkins/uSlicesFactory.h"
#include <cmath>

namespace zqStSkins {

void LayoutRow(int width, const TSlices &slices)
{
    // With a width of 200, one fixed slice of 50, one of 50 % and two stretched ones, 150 remain:
    // 75 go to the percentage, then 38 and 37 to the others, the first taking the odd pixel.
    constexpr int height = 18, leastShare = 10;
    QList<TSlice *> percents, stretched, measured;
    int left = width;
    for (const auto &slice : slices) {
        if (slice->AutoSize & TSlice::asPercent)
            percents << slice.get();
        else if (slice->AutoSize & TSlice::asStretch)
            stretched << slice.get();
        else if (slice->AutoSize == TSlice::asContent && GetDrawer(*slice))
            measured << slice.get();
        else
            left -= slice->Width;
    }
    for (TSlice *slice : measured) {
        // Holds back 10 pixels for each slice still to come with a percentage or a stretch.
        const int room = std::max(0, left - leastShare * int(percents.size() + stretched.size()));
        left -= slice->Width = GetDrawer(*slice)->CalcSize(*slice, {room, height}).width();
    }
    const int whole = left = std::max(0, left);
    for (TSlice *slice : percents)
        left -= slice->Width = int(std::nearbyint((slice->AutoSize & 0xFFFF) / 100.0 * whole));
    // Percentages may add up to more than 100; the stretched slices then get 0.
    left = std::max(0, left);
    for (TSlice *slice : stretched)
        slice->Width = int(left / stretched.size() + (slice == stretched.first() ? left % stretched.size() : 0));
    int x = 0;
    for (const auto &slice : slices)
        slice->Bounds = QRect(std::exchange(x, x + slice->Width), 0, slice->Width, height);
}

TSlice *FindSkinSlice(const TCustomSkin &skin, const QString &uid, const QString &kind)
{
    // A match of another kind doesn't end the search, which goes on in the next list.
    for (const auto part : {eiNcClient, eiFocus, eiSelect, eiClient})
        for (const auto type : {tiBody, tiItems})
            if (TSlice *found = FindSlice(uid, skin.getSlices(part, type)); found && (kind.isEmpty() || IsSliceOfType(kind, found)))
                return found;
    return nullptr;
}

void AssignSlices(const TSlices &source, TSlices &target)
{
    // Built apart and moved in at the end, so source and target may be the same list. A slice
    // whose class the source lacks is kept as a copy of itself.
    TSlices assigned;
    for (const auto &slice : target) {
        const auto found = std::ranges::find(source, slice->ClassName(), &TSlice::ClassName);
        assigned.Add((found == source.end() ? slice : *found)->Clone());
    }
    target = std::move(assigned);
}

} // namespace zqStSkins
