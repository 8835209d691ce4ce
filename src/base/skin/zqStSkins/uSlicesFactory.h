#pragma once
// The kinds of slices and the drawers that paint them, by name. Main thread only.
#include "zqStSkins/SliceDrawers.h"

namespace zqStSkins {

// By the kind's name in any case: "string" or "text", "image" or "imagelist", "check", "dib", "shape", "group", "bar", or the
// class ("TShapeSlice"). None for an unknown one.
std::unique_ptr<TSlice> CreateSlice(const QString &kind, const QString &drawer = {});
bool IsSliceOfType(const QString &kind, const TSlice *slice);

// A kind of a plug-in's own, which skins then name by its class; a drawer for it is registered below.
void RegisterSlice(QLatin1String sliceClass, std::unique_ptr<TSlice> (*create)());
template<class Slice>
void RegisterSlice()
{
    RegisterSlice(Slice::Name, [] { return std::unique_ptr<TSlice>(new Slice); });
}

// The first drawer of a name stays. One registered for TSlice serves every kind.
void RegisterDrawer(QLatin1String sliceClass, const QString &name, std::unique_ptr<TSliceDraw> drawer);
template<class Slice, class Drawer>
void RegisterDrawer(const QString &name = "default")
{
    RegisterDrawer(Slice::Name, name, std::make_unique<Drawer>());
}
const TSliceDraw *GetDrawer(const TSlice &slice); // none when no drawer has that name

} // namespace zqStSkins
