#pragma once
// How text looks in each state, as the skin's style sheet says. SliceStyleFactory.h gives them by name.
#include "zqStSkins/uSkinTypes.h"
#include <QColor>
#include <QFont>

namespace zqStSkins {

struct TSliceStateStyle
{
    QFont Font;
    QColor Text;
    QColor Color; // behind the text; invalid for none
};

struct TSliceStyles
{
    TSliceStateStyle Normal, Disabled, Focused, Selected, Hover, Visited;

    const TSliceStateStyle &at(const TDrawState &state) const
    {
        return !state.Enabled ? Disabled
            : state.Selected  ? Selected
            : state.Down      ? Visited
            : state.Hot       ? Hover
            : state.Focused   ? Focused
                              : Normal;
    }
};

} // namespace zqStSkins
