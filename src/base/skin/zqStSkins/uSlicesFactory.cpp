/*
 * Two tables that live as long as the program tie names to code: one leads from a kind's
 * lower-case name to a function that makes the slice, the other from a slice class and a drawer's
 * name to a shared drawer. A new slice carries just the name of its drawer. GetDrawer looks that
 * name up when it is first asked and remembers the result in the slice, so a drawer may be
 * registered after the slice was made.
 */
#include "zqStSkins/uSlicesFactory.h"
#include "zqStSkins/FocusSlice.h"
#include <QHash>

namespace zqStSkins {
namespace {

struct Kind
{
    QLatin1String className;
    std::unique_ptr<TSlice> (*create)() = nullptr;
};

template<class T>
constexpr Kind kindOf{T::Name, [] { return std::unique_ptr<TSlice>(new T); }};

QHash<QString, Kind> &kinds()
{
    // Built at the first call, so a registration that runs before main finds the table filled.
    static QHash<QString, Kind> all{
        {"string", kindOf<TStringSlice>}, {"text", kindOf<TStringSlice>}, {"tstringslice", kindOf<TStringSlice>},
        {"image", kindOf<TImageSlice>}, {"imagelist", kindOf<TImageSlice>}, {"timageslice", kindOf<TImageSlice>},
        {"check", kindOf<TCheckSlice>}, {"tcheckslice", kindOf<TCheckSlice>},
        {"dib", kindOf<TDibSlice>}, {"tdibslice", kindOf<TDibSlice>},
        {"strip", kindOf<TStripSlice>}, {"tstripslice", kindOf<TStripSlice>},
        {"shape", kindOf<TShapeSlice>}, {"tshapeslice", kindOf<TShapeSlice>},
        {"focus", kindOf<TFocusSlice>}, {"tfocusslice", kindOf<TFocusSlice>},
        {"group", kindOf<TGroupSlice>}, {"tgroupslice", kindOf<TGroupSlice>},
        {"bar", kindOf<TShapeAdvBarSlice>}, {"tshapeadvbarslice", kindOf<TShapeAdvBarSlice>},
    };
    return all;
}

Kind findKind(const QString &name)
{
    // An unknown name gives a Kind whose create is null, which CreateSlice tests. Keys must be
    // lower case to be found here.
    return kinds().value(name.toLower());
}

QHash<QString, std::shared_ptr<TSliceDraw>> &drawers()
{
    static QHash<QString, std::shared_ptr<TSliceDraw>> all;
    return all;
}

QString keyOf(QLatin1String sliceClass, const QString &name)
{
    // Only the drawer's name is lowered: TShapeSlice with "Round" gives "TShapeSlice.round", and
    // an empty name counts as "default".
    return sliceClass + '.' + (name.isEmpty() ? "default" : name.toLower());
}

} // namespace

std::unique_ptr<TSlice> CreateSlice(const QString &kind, const QString &drawer)
{
    const Kind found = findKind(kind);
    auto slice = found.create ? found.create() : nullptr;
    if (slice)
        slice->DrawerName = drawer;
    return slice;
}

bool IsSliceOfType(const QString &kind, const TSlice *slice)
{
    return slice && findKind(kind).className == slice->ClassName();
}

void RegisterSlice(QLatin1String sliceClass, std::unique_ptr<TSlice> (*create)())
{
    // A class registered again replaces the earlier function, unlike a drawer.
    kinds().insert(QString(sliceClass).toLower(), {sliceClass, create});
}

void RegisterDrawer(QLatin1String sliceClass, const QString &name, std::unique_ptr<TSliceDraw> drawer)
{
    auto &place = drawers()[keyOf(sliceClass, name)];
    if (!place)
        place = std::move(drawer);
}

const TSliceDraw *GetDrawer(const TSlice &slice)
{
    if (!slice.Drawer) {
        // The plain pointer stays valid because the table shares ownership and no entry is
        // removed. A failed search leaves null and is repeated at the next call.
        slice.Drawer = drawers().value(keyOf(slice.ClassName(), slice.DrawerName)).get();
        if (!slice.Drawer)
            slice.Drawer = drawers().value(keyOf(TSlice::Name, slice.DrawerName)).get();
    }
    return slice.Drawer;
}

} // namespace zqStSkins
