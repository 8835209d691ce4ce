/*
 * Turns a Qt style option into the skin's own draw state and paints slices and labels with it. The
 * style's methods call stateOf or buttonState first, change the result where a control needs it,
 * then hand it to drawPart for the surface and to drawLabel for picture and text. Both painting
 * functions save and restore the painter, so a caller's font, pen and clip survive.
 */
#include "zqStSkinFactory/SkinPainting.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinUtils.h"
#include <QPainter>

namespace zqStSkinFactory {

TDrawState stateOf(const QStyleOption &option)
{
    TDrawState state;
    state.Enabled = option.state & QStyle::State_Enabled;
    // A checked button and a selected row come out the same here; a caller that must tell them
    // apart sets Selected itself.
    state.Selected = option.state & (QStyle::State_On | QStyle::State_Selected);
    state.Hot = option.state & QStyle::State_MouseOver;
    state.Down = option.state & QStyle::State_Sunken;
    state.Focused = option.state & QStyle::State_HasFocus;
    if (option.state & QStyle::State_NoChange)
        state.Flags = TDrawState::Mixed;
    return state;
}

TDrawState buttonState(const QStyleOption &option)
{
    TDrawState state = stateOf(option);
    state.Focused = state.Focused && option.state & QStyle::State_KeyboardFocusChange;
    return state;
}

void drawPart(QPainter *painter, const TCustomSkin &skin, const QRect &rect, const TDrawState &state, TstSkinItemType type,
    TstSkinItemEnum part)
{
    if (rect.isEmpty()) // slices would stay where they were drawn last
        return;
    painter->save();
    // The slices are held by the skin and keep the place they were last given, so they have to be
    // realigned for this rect right before each drawing.
    const TSlices &slices = skin.getSlices(part, type);
    RealignSlices(rect, slices);
    DrawSlices(*painter, slices, state);
    painter->restore();
}

void drawLabel(QPainter *painter, const TCustomSkin &skin, const QRect &rect, const TDrawState &state, const Label &label,
    const QStyleOption &option, const QWidget *widget)
{
    painter->save();
    const TSliceStateStyle &style = skin.Style->at(state);
    painter->setFont(TSkinStyle::fontOf(style, widget));
    painter->setPen(style.Text);
    QString text = label.text;
    const int flags = label.plain ? 0 : TSkinStyle::showsMnemonics() ? Qt::TextShowMnemonic : Qt::TextHideMnemonic;
    const QFontMetrics metrics = painter->fontMetrics();
    const QSize icon = label.icon.isNull() ? QSize(0, 0) : label.iconSize;
    const int spacing = icon.isEmpty() || text.isEmpty() ? 0 : skin.Spacing;
    QSize needed = text.isEmpty() ? QSize(0, 0) : metrics.size(flags, text);
    // With a rect 100 wide, a picture of 16 and a spacing of 4, the text has room for 80; one of
    // 120 is shortened and counted as 80, so the whole is 100 wide and starts at the left edge.
    // Text with line breaks is left as it is, since eliding works on a single line.
    const int room = rect.width() - (label.under ? 0 : icon.width() + spacing);
    if (needed.width() > room && !text.contains('\n')) {
        text = metrics.elidedText(text, Qt::ElideRight, room, flags);
        needed.setWidth(room);
    }
    QRect iconRect, textRect;
    if (label.under) {
        const int top = rect.top() + (rect.height() - icon.height() - spacing - needed.height()) / 2;
        iconRect = QRect(QPoint(rect.left() + (rect.width() - icon.width()) / 2, top), icon);
        textRect = QRect(rect.left(), top + icon.height() + spacing, rect.width(), needed.height());
    } else {
        const int width = icon.width() + spacing + needed.width();
        const int left = rect.left() + (label.alignment & Qt::AlignHCenter ? (rect.width() - width) / 2
            : label.alignment & Qt::AlignRight                             ? rect.width() - width
                                                                           : 0);
        iconRect = QRect(QPoint(left, rect.top() + (rect.height() - icon.height()) / 2), icon);
        textRect = QRect(left + icon.width() + spacing, rect.top(), needed.width(), rect.height());
        // The places were worked out from left to right; this mirrors them within rect for a
        // right-to-left layout.
        iconRect = QStyle::visualRect(option.direction, rect, iconRect);
        textRect = QStyle::visualRect(option.direction, rect, textRect);
    }
    if (!icon.isEmpty())
        DrawPicture(*painter, iconRect, label.icon, skin.PictureColor.at(state), state.Enabled ? QIcon::Normal : QIcon::Disabled,
            state.Selected ? QIcon::On : QIcon::Off);
    if (!text.isEmpty()) {
        painter->setPen(style.Text);
        painter->drawText(textRect, Qt::AlignVCenter | (label.under ? Qt::AlignHCenter : Qt::AlignLeft) | flags, text);
    }
    painter->restore();
}

bool isMemo(const QWidget *widget)
{
    return widget && (widget->inherits("QTextEdit") || widget->inherits("QPlainTextEdit"));
}

} // namespace zqStSkinFactory
