/*
 * Draws the controls made of several parts, and the progress bar, from the surfaces and pictures
 * of a skin. drawComplexControl looks up the skin class for the control, asks subControlRect where
 * the parts lie, and paints from back to front: surface, then parts and text. If the option is of
 * another type or the skin has no such class, it goes on to QProxyStyle. Title bars and MDI
 * controls share drawWindowButtons. A busy progress bar keeps itself moving by a timer that its
 * own painting starts.
 */
#include "zqStSkinFactory/SkinPainting.h"
#include <QElapsedTimer>
#include <QPainter>
#include <QTimer>

namespace zqStSkinFactory {

// A text, if it is shown, first takes its width from the end of the bar; the groove then gets what
// is left, and tiItems is drawn over the filled part of it.
void TSkinStyle::drawProgress(const QStyleOptionProgressBar &bar, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const
{
    const TDrawState state{.Enabled = bool(bar.state & State_Enabled)};
    // An empty range, such as 0 to 0, means busy, and that also keeps the division below from
    // dividing by zero.
    const bool horizontal = bar.state & State_Horizontal, busy = bar.maximum <= bar.minimum;
    const int thickness = found.MinimumSize.height();
    QRect groove = bar.rect;
    if (bar.textVisible && !busy && horizontal && !bar.text.isEmpty()) {
        const QFontMetrics metrics(fontOf(found.Style->at(state), widget));
        // The room is that for 100%, so the groove doesn't change its length as the number grows.
        const int width = metrics.horizontalAdvance("100%") + found.Spacing;
        drawLabel(painter, found, visualRect(bar.direction, bar.rect, groove.adjusted(groove.width() - width, 0, 0, 0)), state,
            {bar.text, {}, {}, Qt::AlignRight}, bar, widget);
        groove = visualRect(bar.direction, bar.rect, groove.adjusted(0, 0, -width, 0));
    }
    // The groove is as thick as the skin says and centred across the bar: 6 in a height of 20
    // starts 7 down.
    groove = horizontal ? QRect(groove.left(), groove.top() + (groove.height() - thickness) / 2, groove.width(), thickness)
                        : QRect(groove.left() + (groove.width() - thickness) / 2, groove.top(), thickness, groove.height());
    drawPart(painter, found, groove, state);
    const int length = horizontal ? groove.width() : groove.height();
    int start = 0, filled = 0;
    if (busy) {
        // A third of the bar runs to and fro.
        static const QElapsedTimer clock = [] { QElapsedTimer started; started.start(); return started; }();
        // One way takes 1200 ms. With a length of 300 and a third of it filled, 600 ms gives 200 *
        // 600 / 1200 = 100, and 1800 ms gives 100 again on the way back.
        const int way = int(clock.elapsed() % 2400);
        filled = length / 3;
        start = (length - filled) * (way < 1200 ? way : 2400 - way) / 1200;
        if (widget && !widget->property("turning").toBool()) { // one timer, however often it is painted
            auto *const shown = const_cast<QWidget *>(widget);
            shown->setProperty("turning", true);
            // The flag is cleared before update, so the next painting can start the next timer; a
            // bar that is no longer painted starts none and stops. As the widget is the timer's
            // context, nothing runs after it is deleted.
            QTimer::singleShot(33, shown, [shown] {
                shown->setProperty("turning", false);
                shown->update();
            });
        }
    } else {
        // 64 bits, because a length times a large progress would overflow an int. A progress below
        // the minimum comes out as 0 or less and fills nothing.
        filled = int(qint64(length) * (qint64(bar.progress) - bar.minimum) / (qint64(bar.maximum) - bar.minimum));
    }
    if (filled <= 0)
        return;
    // Horizontal bars fill from the right if either the inversion or the right-to-left layout asks
    // for it, and not if both do; vertical ones fill from the bottom unless inverted.
    const bool fromEnd = horizontal ? bar.invertedAppearance != (bar.direction == Qt::RightToLeft) : !bar.invertedAppearance;
    // Mirrors the filled part: 100 of 300 that began at 0 then begins at 200.
    if (fromEnd)
        start = length - filled - start;
    drawPart(painter, found, horizontal ? QRect(groove.left() + start, groove.top(), filled, thickness)
                                        : QRect(groove.left(), groove.top() + start, thickness, filled), state, tiItems);
}

void TSkinStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
    const QWidget *widget) const
{
    const auto part = [&](SubControl which) { return subControlRect(control, option, which, widget); };
    // The state of one part: only that under the mouse is hot or pressed.
    const auto partState = [&](SubControl which) {
        TDrawState state = stateOf(*option);
        state.Hot = state.Hot && option->activeSubControls & which;
        state.Down = state.Down && option->activeSubControls & which;
        return state;
    };
    switch (control) {
    case CC_ToolButton:
        if (const auto button = qstyleoption_cast<const QStyleOptionToolButton *>(option))
            if (const TCustomSkin *found = toolButtonSkin(*option, widget)) {
                TDrawState state = buttonState(*option);
                drawPart(painter, *found, option->rect, state);
                // arrowType is used as the index, Qt::NoArrow being 0 and Qt::RightArrow 4, so the
                // names must keep that order. With a glyph for it, the button gets no menu arrow
                // and no label.
                if (button->features & QStyleOptionToolButton::Arrow) // as those that scroll a row of tabs
                    if (const TCustomSkin *glyph = skin("glyph", std::array{"", "up", "down", "left", "right"}[button->arrowType]))
                        return drawPart(painter, *glyph, option->rect, state);
                const QRect arrow = part(SC_ToolButtonMenu);
                const bool split = button->features & QStyleOptionToolButton::MenuButtonPopup;
                const bool menu = split || button->features & QStyleOptionToolButton::HasMenu;
                if (menu)
                    if (const TCustomSkin *dropDown = split ? skin("drop-down", widget) : skin("glyph", "down"))
                        drawPart(painter, *dropDown, arrow, state);
                QStyleOptionToolButton label(*button);
                // The label gets the button without the arrow's width, at the side where reading
                // starts: 45 of 60 with an arrow of 15.
                label.rect = menu ? visualRect(option->direction, option->rect, option->rect.adjusted(0, 0, -arrow.width(), 0)) : option->rect;
                return drawControl(CE_ToolButtonLabel, &label, painter, widget);
            }
        break;
    case CC_ComboBox:
        if (const auto combo = qstyleoption_cast<const QStyleOptionComboBox *>(option))
            if (const TCustomSkin *found = skin("combobox", widget)) {
                TDrawState state = stateOf(*option);
                // Qt sets State_On while the list is open, so the box stays pressed that long.
                // Selected is then cleared, since stateOf makes it out of the same flag.
                state.Down = state.Down || option->state & State_On;
                state.Selected = false;
                if (combo->frame)
                    drawPart(painter, *found, option->rect, state);
                if (const TCustomSkin *arrow = skin("glyph", widget && widget->inherits("QDateTimeEdit") ? "calendar" : "down"))
                    drawPart(painter, *arrow, part(SC_ComboBoxArrow), state);
                return;
            }
        break;
    case CC_SpinBox:
        if (const auto spin = qstyleoption_cast<const QStyleOptionSpinBox *>(option))
            if (const TCustomSkin *found = skin("edit", widget), *button = skin("spinbutton"); found && button) {
                // The frame's state is put together without Down, so that pressing an arrow
                // doesn't press the whole box.
                if (spin->frame)
                    drawPart(painter, *found, option->rect, {.Enabled = bool(option->state & State_Enabled),
                        .Hot = bool(option->state & State_MouseOver), .Focused = bool(option->state & State_HasFocus)});
                if (spin->buttonSymbols == QAbstractSpinBox::NoButtons)
                    return;
                for (const auto &[which, able, name] : {std::tuple(SC_SpinBoxUp, QAbstractSpinBox::StepUpEnabled, "sorted up"),
                         std::tuple(SC_SpinBoxDown, QAbstractSpinBox::StepDownEnabled, "sorted down")}) {
                    TDrawState state = partState(which);
                    // At the end of the range the arrow that can't go on is shown disabled, though
                    // the other is still enabled.
                    state.Enabled = state.Enabled && spin->stepEnabled & able;
                    drawPart(painter, *button, part(which), state);
                    if (const TCustomSkin *arrow = skin("glyph", name))
                        drawPart(painter, *arrow, part(which), state);
                }
                return;
            }
        break;
    case CC_ScrollBar:
        if (const TCustomSkin *found = skin("scrollbar", widget)) {
            drawPart(painter, *found, option->rect, {});
            drawPart(painter, *found, part(SC_ScrollBarSlider), partState(SC_ScrollBarSlider), tiItems);
            return;
        }
        break;
    case CC_Slider:
        // A slider with tick marks is left to QProxyStyle.
        if (const auto slider = qstyleoption_cast<const QStyleOptionSlider *>(option);
            slider && (slider->subControls & SC_SliderTickmarks) == 0)
            if (const TCustomSkin *found = skin("slider", widget)) {
                const QRect groove = part(SC_SliderGroove);
                const QPoint middle = groove.center();
                // The groove is a band 4 thick about the middle: with the centre at 10 it covers 9
                // to 12.
                drawPart(painter, *found, slider->orientation == Qt::Horizontal ? QRect(groove.left(), middle.y() - 1, groove.width(), 4)
                                                                                : QRect(middle.x() - 1, groove.top(), 4, groove.height()), {});
                return drawPart(painter, *found, part(SC_SliderHandle), partState(SC_SliderHandle), tiItems);
            }
        break;
    case CC_GroupBox:
        if (const auto box = qstyleoption_cast<const QStyleOptionGroupBox *>(option))
            if (const TCustomSkin *found = skin("groupbox", widget)) {
                const TDrawState state{.Enabled = bool(option->state & State_Enabled)};
                drawPart(painter, *found, option->rect, state, tiBody, eiNcClient);
                // Without a title the box is just its frame; the strip and the checkbox go with
                // the title.
                if (box->text.isEmpty())
                    return;
                drawPart(painter, *found, QRect(option->rect.topLeft(), QSize(option->rect.width(), found->MinimumSize.height())), state,
                    tiItems, eiNcClient);
                if (option->subControls & SC_GroupBoxCheckBox) {
                    QStyleOptionButton check;
                    check.QStyleOption::operator=(*option);
                    check.rect = part(SC_GroupBoxCheckBox);
                    // No widget is passed, so that the checkbox skin isn't looked up for the group
                    // box.
                    drawPrimitive(PE_IndicatorCheckBox, &check, painter, nullptr);
                }
                return drawLabel(painter, *found, part(SC_GroupBoxLabel), state, {box->text, {}, {}, Qt::AlignLeft}, *option, widget);
            }
        break;
    case CC_TitleBar:
        if (const auto bar = qstyleoption_cast<const QStyleOptionTitleBar *>(option))
            if (const TCustomSkin *found = skin("title", widget)) {
                drawPart(painter, *found, option->rect, {.Selected = bool(bar->titleBarState & Qt::WindowActive)});
                drawLabel(painter, *found, inside(part(SC_TitleBarLabel), *found), {},
                    {.text = bar->text, .alignment = Qt::AlignLeft, .plain = true}, *option, widget);
                if (const QRect menu = part(SC_TitleBarSysMenu); option->subControls & SC_TitleBarSysMenu && !bar->icon.isNull())
                    bar->icon.paint(painter, QRect(menu.center() - QPoint(7, 7), QSize(16, 16)));
                return drawWindowButtons(control, *option, painter, widget);
            }
        break;
    case CC_MdiControls:
        return drawWindowButtons(control, *option, painter, widget);
    default:
        break;
    }
    QProxyStyle::drawComplexControl(control, option, painter, widget);
}

void TSkinStyle::drawWindowButtons(ComplexControl control, const QStyleOptionComplex &option, QPainter *painter, const QWidget *widget) const
{
    const bool bar = control == CC_TitleBar;
    // SC_None stands where the MDI controls have no such button: masked with subControls it gives
    // 0, the rect stays empty and the loop passes over it.
    const struct { SubControl part; const char *picture; } buttons[] = {
        {bar ? SC_TitleBarMinButton : SC_MdiMinButton, "minimize"}, {bar ? SC_TitleBarMaxButton : SC_None, "maximize"},
        {bar ? SC_TitleBarNormalButton : SC_MdiNormalButton, "restore"}, {bar ? SC_TitleBarCloseButton : SC_MdiCloseButton, "close"},
    };
    for (const auto &button : buttons) {
        const QRect rect = option.subControls & button.part ? subControlRect(control, &option, button.part, widget) : QRect();
        if (rect.isEmpty())
            continue;
        TDrawState state{.Enabled = bool(option.state & State_Enabled)};
        // activeSubControls names the button under the mouse; the others stay plain while it is
        // hot or pressed.
        state.Hot = option.activeSubControls & button.part && option.state & State_MouseOver;
        state.Down = option.activeSubControls & button.part && option.state & State_Sunken;
        if (const TCustomSkin *found = skin("toolbutton"))
            drawPart(painter, *found, rect, state);
        if (const TCustomSkin *found = skin("glyph", button.picture))
            drawPart(painter, *found, rect, state);
    }
}

} // namespace zqStSkinFactory
