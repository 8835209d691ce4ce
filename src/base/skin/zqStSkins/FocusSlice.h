#pragma once
// A tint over what is drawn before it, in another colour while the control hasn't the focus.
//
//     <slice class="focus" color="accent" inactive="edge" border="true"><alpha normal="40" hot="60"/></slice>
#include "zqStSkins/StripSlice.h"

namespace zqStSkins {

class TFocusSlice : public TSliceKind<TFocusSlice>
{
public:
    static constexpr QLatin1String Name{"TFocusSlice"};
    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager) override;
    QColor Color, InactiveColor; // invalid: the skin's for chosen rows
    TStripSlice::Looks Alpha{255, 255, 255};
    bool HasBorder = false; // dotted
    int Offset = 0;         // between the border and the tint
};

} // namespace zqStSkins
