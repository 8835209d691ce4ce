#pragma once
// For skins of bitmaps: a picture with a frame for each state (normal, hot, pressed, disabled, focused), side by side or one
// above the other.
//
//     <slice class="strip" file="image/button.png" count="5"><clip left="4" top="4" right="16" bottom="16"/></slice>
//
// Its drawers "check count 2", "check count 3", "check count 4" and "2 state hot" know shorter strips.
#include "zqStSkins/Slices.h"
#include <QImage>

namespace zqStSkins {

class TStripSlice : public TSliceKind<TStripSlice>
{
public:
    static constexpr QLatin1String Name{"TStripSlice"};
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    QRect Frame(int number) const; // in the picture

    struct Looks
    {
        int normal, hot, disabled;
        int at(const TDrawState &state) const { return !state.Enabled ? disabled : state.Hot ? hot : normal; }
    };
    QImage Picture;
    int Layout = -1; // 1: side by side; -1: so when the picture is wider than high
    int FrameCount = 5;
    int Step = 1;                 // more than 1: frames in a group, of which unchecked, checked and half checked have one each
    bool Stretch = true;          // else the frame stands in the middle
    QMargins Border;              // of a frame: what isn't stretched
    QRect Fill;                   // of a frame: what is stretched between the borders
    Looks Alpha{255, 255, 255}, Lighten{0, 0, 0};
};

} // namespace zqStSkins
