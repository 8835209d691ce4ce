#pragma once
// The look of one kind of controls: what a `skin` element of a skin's description says.
#include "zqStSkins/Slices.h"
#include <array>

namespace zqStSkins {

class TCustomSkin
{
public:
    struct TPart
    {
        TSlices Slices;
        QMargins Margins; // between the part's edge and its slices
    };
    TPart &Part(TstSkinItemEnum part, TstSkinItemType type) { return m_parts[part * 2 + type]; }
    const TPart &Part(TstSkinItemEnum part, TstSkinItemType type) const { return m_parts[part * 2 + type]; }
    const TSlices &getSlices(TstSkinItemEnum part, TstSkinItemType type) const { return Part(part, type).Slices; }
    QMargins getMargins(TstSkinItemEnum part, TstSkinItemType type) const { return Part(part, type).Margins; }

    void ReadXml(const zqxml::TXmlNode &description, TSkinManager &manager);

    QSize MinimumSize{0, 0};             // of a control
    int Spacing = 0;                     // between its picture and its text
    const TSliceStyles *Style = nullptr; // of its text
    TByState<QColor> PictureColor;       // invalid: pictures keep their own colours

private:
    std::array<TPart, 8> m_parts;
};

} // namespace zqStSkins
