#pragma once
// Slices side by side, and the search for one in a whole skin.
#include "zqStSkins/uSkins.h"

namespace zqStSkins {

// Sets widths and bounds from (0, 0), 18 high. What fixed and measured slices leave goes to those with a percentage first; the
// stretched ones share the rest.
void LayoutRow(int width, const TSlices &slices);

// The first of that UID in any part, and of that kind ("text") when one is named.
TSlice *FindSkinSlice(const TCustomSkin &skin, const QString &uid, const QString &kind = {});

// Each of the target's slices becomes a copy of the source's first one of its class.
void AssignSlices(const TSlices &source, TSlices &target);

} // namespace zqStSkins
