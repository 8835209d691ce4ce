#pragma once
// How the style puts a skin, a state and a text on the screen.
#include "zqStSkinFactory/uSkinDraw_inst.h"
#include <QIcon>

namespace zqStSkinFactory {

using namespace zqStSkins;

TDrawState stateOf(const QStyleOption &option);
// What is pressed shows the focus only to those who go there by keyboard.
TDrawState buttonState(const QStyleOption &option);

void drawPart(QPainter *painter, const TCustomSkin &skin, const QRect &rect, const TDrawState &state,
    TstSkinItemType type = tiBody, TstSkinItemEnum part = eiClient);

struct Label
{
    QString text;
    QIcon icon = {};
    QSize iconSize = {};
    int alignment = Qt::AlignCenter;
    bool under = false; // the text stands under the picture
    bool plain = false; // an "&" in the text is one, and marks no key
};

void drawLabel(QPainter *painter, const TCustomSkin &skin, const QRect &rect, const TDrawState &state, const Label &label,
    const QStyleOption &option, const QWidget *widget);

inline QRect inside(const QRect &rect, const TCustomSkin &skin)
{
    return rect.marginsRemoved(skin.getMargins(eiClient, tiItems));
}

bool isMemo(const QWidget *widget);

} // namespace zqStSkinFactory
