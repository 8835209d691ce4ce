/*
 * Puts the slice's fixed lengths in place of the available ones and adds its margins; with neither
 * length, the size returns unchanged.
 */
#include "zqStSkins/SliceDrawers.h"

namespace zqStSkins {

QSize TSliceDraw::CalcSize(const TSlice &slice, QSize available) const
{
    if (slice.Width)
        available.setWidth(slice.Width);
    if (slice.Height)
        available.setHeight(slice.Height);
    return slice.Width || slice.Height ? available.grownBy(slice.Margins) : available;
}

} // namespace zqStSkins
