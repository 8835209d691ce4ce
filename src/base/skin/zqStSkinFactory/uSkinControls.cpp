/*
 * Draws single elements and simple controls from the skin, and leaves to QProxyStyle what the skin
 * has no class for or what comes with another option type. drawPrimitive settles on one skin,
 * state and rect and paints them at its end. drawControl adds text and pictures; for push buttons,
 * headers, item rows and menu items it finds the skin and passes it to a method of their own,
 * which can then rely on having one. drawItem calls drawPrimitive again, so that the surface of a
 * row and its checkbox are chosen in one place.
 */
#include "zqStSkinFactory/SkinPainting.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include <QMenu>
#include <QPainter>
#include <QPushButton>
#include <QTableView>
#include <QTreeView>

namespace zqStSkinFactory {
namespace {

// A list shows its selection strongly while it has the focus; one that popped up always has it.
TDrawState rowState(const QStyleOption &option, const QWidget *widget)
{
    TDrawState state = stateOf(option);
    state.Focused = state.Focused || (widget && (widget->hasFocus() || widget->window()->windowType() == Qt::Popup));
    return state;
}

// A tree has columns if its header shows; a table has them unless it is the one inside a calendar.
// Any other widget, or none, gives false.
bool hasColumns(const QWidget *widget)
{
    const auto tree = qobject_cast<const QTreeView *>(widget);
    return tree ? !tree->isHeaderHidden() : qobject_cast<const QTableView *>(widget) && !widget->inherits("QCalendarView");
}

// Those that are nothing but a skin class in the control's state.
const struct
{
    QStyle::PrimitiveElement element;
    const char *skinClass;
} surfaces[] = {
    {QStyle::PE_PanelButtonTool, "toolbutton"}, {QStyle::PE_IndicatorCheckBox, "checkbox"}, {QStyle::PE_IndicatorRadioButton, "radiobutton"},
    {QStyle::PE_PanelMenu, "menu"}, {QStyle::PE_PanelTipLabel, "tooltip"}, {QStyle::PE_PanelStatusBar, "statusbar"},
    {QStyle::PE_IndicatorToolBarSeparator, "separator"}, {QStyle::PE_FrameWindow, "window"}, {QStyle::PE_Widget, "panel"},
    {QStyle::PE_FrameTabBarBase, "tabbar"},
};

// Here the second string picks the picture within the "glyph" class, and the widget has no say,
// unlike in the surfaces.
const struct
{
    QStyle::PrimitiveElement element;
    const char *name;
} glyphs[] = {
    {QStyle::PE_IndicatorArrowDown, "down"}, {QStyle::PE_IndicatorArrowUp, "up"}, {QStyle::PE_IndicatorArrowLeft, "left"},
    {QStyle::PE_IndicatorArrowRight, "right"}, {QStyle::PE_IndicatorTabClose, "close"},
};

} // namespace

void TSkinStyle::drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const
{
    const TCustomSkin *found = nullptr;
    TDrawState state = buttonState(*option);
    QRect rect = option->rect;
    // The tables give the usual answer first; the switch after them may replace the skin, the
    // state or the rect, or return without drawing. An element found in neither leaves null and
    // goes to QProxyStyle.
    for (const auto &surface : surfaces)
        if (surface.element == element)
            found = skin(surface.skinClass, widget);
    for (const auto &glyph : glyphs)
        if (glyph.element == element)
            found = skin("glyph", glyph.name);
    switch (element) {
    case PE_PanelButtonCommand:
        found = buttonSkin(*option, widget);
        break;
    case PE_IndicatorItemViewItemCheck:
        found = skin("checkbox");
        // The row's hover, press and focus aren't the checkbox's own. Mixed stays as buttonState
        // read it from State_NoChange.
        state.Hot = state.Down = state.Focused = false;
        state.Selected = option->state & State_On; // and not as its row is
        break;
    case PE_PanelLineEdit:
    case PE_FrameLineEdit:
        // Without a frame it stands in another control, which has drawn itself.
        if (const auto frame = qstyleoption_cast<const QStyleOptionFrame *>(option); frame && frame->lineWidth <= 0)
            return;
        // A read-only field gets the "fixed" look whatever its widget is.
        found = option->state & State_ReadOnly ? skin("edit", "fixed") : skin("edit", widget);
        // stateOf and not buttonState, because a field being typed in has to show its focus even
        // if the mouse put it there.
        state = stateOf(*option);
        break;
    case PE_Frame:
        // Memos wear the same skin as line edits, and a popup is told by its window type. Each
        // check allows for a null widget, which ends at the plain "frame" lookup.
        found = isMemo(widget) ? skin("edit", widget) : widget && widget->windowType() == Qt::Popup ? skin("frame", "popup") : skin("frame", widget);
        state = stateOf(*option);
        break;
    case PE_PanelToolBar:
        found = toolBarSkin(*option, widget);
        break;
    case PE_FrameTabWidget:
        found = skin("tabbar", widget);
        // Only a line along the top is drawn, one pixel high and in the skin of the tab bar, and
        // not a frame around the page.
        rect.setHeight(1);
        break;
    case PE_PanelItemViewRow:
        // Only the part before a tree's first cell isn't drawn by the items.
        if (!qobject_cast<const QTreeView *>(widget))
            return;
        [[fallthrough]];
    case PE_PanelItemViewItem:
        // The item's own background goes underneath the row's skin, and is left out for a selected
        // row so that it doesn't show through the selection.
        if (const auto item = qstyleoption_cast<const QStyleOptionViewItem *>(option);
            item && item->backgroundBrush.style() != Qt::NoBrush && !(option->state & State_Selected))
            painter->fillRect(option->rect, item->backgroundBrush);
        found = skin("row", hasColumns(widget) ? "table" : "");
        state = rowState(*option, widget);
        break;
    case PE_IndicatorBranch:
        if (!(option->state & State_Children))
            return;
        found = skin("glyph", option->state & State_Open ? "down" : option->direction == Qt::RightToLeft ? "left" : "right");
        break;
    case PE_FrameStatusBarItem:
        if (option->rect.left() <= 16) // the first one needs no line
            return;
        found = skin("statusbar", "item");
        break;
    // Returning here, and not breaking, keeps QProxyStyle from drawing its own version of these.
    case PE_FrameFocusRect: // controls show the focus in their own skin
    case PE_FrameMenu:
    case PE_FrameDefaultButton:
    case PE_FrameButtonBevel:
    case PE_PanelScrollAreaCorner:
        return;
    default:
        break;
    }
    if (found)
        drawPart(painter, *found, rect, state);
    else
        QProxyStyle::drawPrimitive(element, option, painter, widget);
}

// A case that can draw returns at once. A break means that the option's type or the skin didn't
// fit, and leads to QProxyStyle at the end, so a control still appears when the skin lacks its
// class.
void TSkinStyle::drawControl(ControlElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const
{
    switch (element) {
    case CE_PushButton:
        // drawButton paints surface, menu arrow and label together, so CE_PushButtonBevel and
        // CE_PushButtonLabel aren't asked for from here.
        if (const auto button = qstyleoption_cast<const QStyleOptionButton *>(option))
            if (const TCustomSkin *found = buttonSkin(*option, widget))
                return drawButton(*button, *found, painter, widget);
        break;
    case CE_CheckBoxLabel:
    case CE_RadioButtonLabel:
        if (const auto button = qstyleoption_cast<const QStyleOptionButton *>(option))
            if (const TCustomSkin *found = skin("checkbox", widget))
                return drawLabel(painter, *found, option->rect, {.Enabled = bool(option->state & State_Enabled)},
                    {button->text, button->icon, button->iconSize, Qt::AlignLeft}, *option, widget);
        break;
    case CE_ToolButtonLabel:
        if (const auto button = qstyleoption_cast<const QStyleOptionToolButton *>(option); button && button->arrowType != Qt::NoArrow) {
            // In the order of Qt's arrow types less Qt::UpArrow, which is 1: Qt::LeftArrow is 3
            // and picks entry 2.
            const PrimitiveElement arrows[] = {PE_IndicatorArrowUp, PE_IndicatorArrowDown, PE_IndicatorArrowLeft, PE_IndicatorArrowRight};
            return drawPrimitive(arrows[button->arrowType - Qt::UpArrow], option, painter, widget);
        }
        if (const auto button = qstyleoption_cast<const QStyleOptionToolButton *>(option))
            if (const TCustomSkin *found = toolButtonSkin(*option, widget)) {
                const auto style = button->toolButtonStyle;
                // An icon-only button that has no icon shows its text, so that it isn't blank.
                return drawLabel(painter, *found, inside(option->rect, *found), buttonState(*option),
                    {style == Qt::ToolButtonIconOnly && !button->icon.isNull() ? QString() : button->text,
                        style == Qt::ToolButtonTextOnly ? QIcon() : button->icon, button->iconSize,
                        style == Qt::ToolButtonTextBesideIcon ? Qt::AlignLeft : Qt::AlignHCenter, style == Qt::ToolButtonTextUnderIcon},
                    *option, widget);
            }
        break;
    case CE_ComboBoxLabel:
        if (const auto combo = qstyleoption_cast<const QStyleOptionComboBox *>(option)) {
            const TCustomSkin *found = skin("combobox", widget);
            if (!found)
                break;
            // In an editable box the line edit shows the text, and drawing it here too would put
            // it there twice. The return stands outside the if so that QProxyStyle doesn't draw it
            // either.
            if (!combo->editable)
                drawLabel(painter, *found, subControlRect(CC_ComboBox, combo, SC_ComboBoxEditField, widget),
                    {.Enabled = bool(option->state & State_Enabled)}, {.text = combo->currentText, .icon = combo->currentIcon, .iconSize = combo->iconSize,
                        .alignment = Qt::AlignLeft, .plain = true}, *option, widget);
            return;
        }
        break;
    case CE_TabBarTabShape:
        if (const TCustomSkin *found = skin("tab", widget)) {
            TDrawState state = buttonState(*option);
            const auto tab = qstyleoption_cast<const QStyleOptionTab *>(option);
            // A lone tab is both first and last and gets both flags.
            if (tab && (tab->position == QStyleOptionTab::Beginning || tab->position == QStyleOptionTab::OnlyOneTab))
                state.Flags |= TDrawState::First;
            if (tab && (tab->position == QStyleOptionTab::End || tab->position == QStyleOptionTab::OnlyOneTab))
                state.Flags |= TDrawState::Last;
            return drawPart(painter, *found, option->rect, state);
        }
        break;
    case CE_TabBarTabLabel:
        if (const auto tab = qstyleoption_cast<const QStyleOptionTab *>(option)) {
            const TCustomSkin *found = skin("tab", widget);
            // Tabs at the side have turned text, which drawLabel doesn't do, so QProxyStyle draws
            // it.
            if (!found || tab->shape == QTabBar::RoundedWest || tab->shape == QTabBar::RoundedEast)
                break;
            const QRect rect = inside(option->rect, *found).adjusted(tab->leftButtonSize.width(), 0, -tab->rightButtonSize.width(), 0);
            const int size = pixelMetric(PM_SmallIconSize, option, widget);
            return drawLabel(painter, *found, rect, buttonState(*option),
                {tab->text, tab->icon, tab->iconSize.isValid() ? tab->iconSize : QSize(size, size)}, *option, widget);
        }
        break;
    case CE_Header:
        if (const auto header = qstyleoption_cast<const QStyleOptionHeader *>(option))
            if (const TCustomSkin *found = skin("header", widget))
                return drawHeader(*header, *found, painter, widget);
        break;
    case CE_HeaderEmptyArea:
        if (const TCustomSkin *found = skin("header", widget))
            return drawPart(painter, *found, option->rect, {});
        break;
    case CE_ItemViewItem:
        // Items that isLine turns down go to QProxyStyle.
        if (const auto item = qstyleoption_cast<const QStyleOptionViewItem *>(option))
            if (const TCustomSkin *found = skin("row"); found && isLine(*item))
                return drawItem(*item, *found, painter, widget);
        break;
    case CE_MenuItem:
        if (const auto item = qstyleoption_cast<const QStyleOptionMenuItem *>(option))
            if (const TCustomSkin *found = skin("menuitem", widget))
                return drawMenuItem(*item, *found, painter, widget);
        break;
    case CE_MenuBarItem:
        if (const auto item = qstyleoption_cast<const QStyleOptionMenuItem *>(option))
            if (const TCustomSkin *found = skin("menubaritem", widget)) {
                drawControl(CE_MenuBarEmptyArea, option, painter, widget);
                const TDrawState state = stateOf(*option);
                drawPart(painter, *found, option->rect, state);
                return drawLabel(painter, *found, option->rect, state, {item->text, {}, {}}, *option, widget);
            }
        break;
    case CE_MenuBarEmptyArea:
        if (const TCustomSkin *found = skin("menubar", widget))
            return drawPart(painter, *found, option->rect, {});
        break;
    case CE_ProgressBar:
        if (const auto bar = qstyleoption_cast<const QStyleOptionProgressBar *>(option))
            if (const TCustomSkin *found = skin("progress", widget))
                return drawProgress(*bar, *found, painter, widget);
        break;
    case CE_ToolBar:
        return drawPrimitive(PE_PanelToolBar, option, painter, widget);
    case CE_DockWidgetTitle:
        // A title that runs down the side goes to QProxyStyle.
        if (const auto dock = qstyleoption_cast<const QStyleOptionDockWidget *>(option))
            if (const TCustomSkin *found = skin("title", widget); found && !dock->verticalTitleBar) {
                drawPart(painter, *found, option->rect, {});
                const QRect text = subElementRect(SE_DockWidgetTitleBarText, option, widget);
                // Cut to the part meant for text, so that a long title is elided there and doesn't
                // spread over the rest of the bar.
                return drawLabel(painter, *found, inside(option->rect, *found) & text, {}, {dock->title, {}, {}, Qt::AlignLeft}, *option, widget);
            }
        break;
    case CE_ShapedFrame:
        // Only the two kinds of line are drawn here; other frame shapes go on to QProxyStyle.
        if (const auto frame = qstyleoption_cast<const QStyleOptionFrame *>(option);
            frame && (frame->frameShape == QFrame::HLine || frame->frameShape == QFrame::VLine)) {
            const QRect &all = option->rect;
            const QRect line = frame->frameShape == QFrame::HLine ? QRect(all.x(), all.center().y(), all.width(), 1)
                                                                  : QRect(all.center().x(), all.y(), 1, all.height());
            return painter->fillRect(DeviceRect(*painter, line), SkinManager().getColor("edge"));
        }
        break;
    case CE_Splitter:
    case CE_SizeGrip:
    case CE_MenuEmptyArea:
        return;
    default:
        break;
    }
    QProxyStyle::drawControl(element, option, painter, widget);
}

void TSkinStyle::drawButton(const QStyleOptionButton &button, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const
{
    TDrawState state = buttonState(button);
    // It counts as pressed until its menu's work is done, and that may be a dialog.
    if (const auto owner = qobject_cast<const QPushButton *>(widget); owner && owner->menu())
        state.Down = owner->menu()->isVisible();
    drawPart(painter, found, button.rect, state);
    QRect label = button.rect;
    if (const TCustomSkin *menu = skin("drop-down"); menu && button.features & QStyleOptionButton::HasMenu) {
        // With a button 120 wide and an arrow of 20, adjusted(100, 0, 0, 0) leaves the last 20 for
        // the arrow and the label keeps 100; visualRect swaps the sides for right-to-left.
        const QRect arrow = label.adjusted(label.width() - menu->MinimumSize.width(), 0, 0, 0);
        drawPart(painter, *menu, visualRect(button.direction, button.rect, arrow), state);
        label = visualRect(button.direction, button.rect, label.adjusted(0, 0, -arrow.width(), 0));
    }
    drawLabel(painter, found, inside(label, found), state, {button.text, button.icon, button.iconSize}, button, widget);
}

void TSkinStyle::drawHeader(const QStyleOptionHeader &header, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const
{
    TDrawState state = stateOf(header);
    state.Selected = header.sortIndicator != QStyleOptionHeader::None;
    if (header.position == QStyleOptionHeader::End || header.position == QStyleOptionHeader::OnlyOneSection)
        state.Flags |= TDrawState::Last;
    drawPart(painter, found, header.rect, state);
    QRect text = inside(header.rect, found);
    // Qt calls a rising order SortDown.
    const TCustomSkin *arrow = state.Selected ? skin("glyph", header.sortIndicator == QStyleOptionHeader::SortDown ? "sorted up" : "sorted down")
                                              : nullptr;
    // The arrow's room is taken off before the label is drawn, so a long caption on one line is
    // elided and doesn't run under the arrow.
    const int arrowWidth = arrow ? arrow->MinimumSize.width() + found.Spacing : 0;
    const Label label{.text = header.text, .icon = header.icon, .iconSize = QSize(16, 16), .alignment = int(header.textAlignment), .plain = true};
    text.setWidth(text.width() - arrowWidth);
    drawLabel(painter, found, text, state, label, header, widget);
    if (arrow) {
        const QFontMetrics metrics(fontOf(found.Style->at(state), widget));
        const int used = metrics.horizontalAdvance(header.text) + (header.icon.isNull() ? 0 : 16 + found.Spacing);
        // In a left-aligned column the arrow follows the caption: with a room of 84 and a caption
        // of 50 it stands Spacing after 50. For a longer caption qMin holds it at 84, inside the
        // header. In a right-aligned column it stands right after the text's room.
        const int left = header.textAlignment & Qt::AlignRight ? text.right() + 1 : text.left() + qMin(used, text.width());
        const QRect place(left + found.Spacing, text.top(), arrow->MinimumSize.width(), text.height());
        drawPart(painter, *arrow, visualRect(header.direction, header.rect, place), state);
    }
}

// Works from back to front: row surface, checkbox, icon, text and focus. The clip keeps long or
// large contents inside the item, and the restore undoes clip, font and pen for the next one.
void TSkinStyle::drawItem(const QStyleOptionViewItem &item, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const
{
    painter->save();
    painter->setClipRect(item.rect, Qt::IntersectClip);
    drawPrimitive(PE_PanelItemViewItem, &item, painter, widget);
    const bool enabled = item.state & State_Enabled, selected = item.state & State_Selected;
    if (item.features & QStyleOptionViewItem::HasCheckIndicator) {
        QStyleOptionViewItem check(item);
        check.rect = subElementRect(SE_ItemViewItemCheckIndicator, &item, widget);
        // The row's own flags are dropped first, so that exactly one of the three, taken from
        // checkState, reaches drawPrimitive. A partly checked item gets State_NoChange, which
        // stateOf turns into Mixed.
        check.state &= ~(State_On | State_Off | State_NoChange);
        check.state |= item.checkState == Qt::Checked ? State_On : item.checkState == Qt::Unchecked ? State_Off : State_NoChange;
        drawPrimitive(PE_IndicatorItemViewItemCheck, &check, painter, widget);
    }
    if (!item.icon.isNull())
        item.icon.paint(painter, subElementRect(SE_ItemViewItemDecoration, &item, widget), Qt::AlignCenter,
            !enabled ? QIcon::Disabled : selected ? QIcon::Selected : QIcon::Normal, item.state & State_Open ? QIcon::On : QIcon::Off);
    if (!item.text.isEmpty()) {
        const QRect rect = subElementRect(SE_ItemViewItemText, &item, widget);
        // Wrapping needs room for two lines: at a line spacing of 15 the rect must be at least 30
        // high. Below that even text with a line break is drawn as a single elided line.
        const bool wrap = rect.height() >= 2 * item.fontMetrics.lineSpacing()
            && (item.features & QStyleOptionViewItem::WrapText || item.text.contains('\n'));
        // What matters in an address is its site and its page.
        const Qt::TextElideMode elide = item.text.contains("://") ? Qt::ElideMiddle : item.textElideMode;
        painter->setFont(item.font);
        // The Text role serves for selected rows as well; QStyledItemDelegate puts a model's
        // foreground colour there, so that colour stays.
        painter->setPen(item.palette.color(enabled ? QPalette::Normal : QPalette::Disabled, QPalette::Text));
        painter->drawText(rect, int(item.displayAlignment) | (wrap ? Qt::TextWordWrap : Qt::TextSingleLine),
            wrap ? item.text : item.fontMetrics.elidedText(item.text, elide, rect.width()));
    }
    // The focus is drawn last, over the contents, and only for those who move by keyboard. An item
    // being edited shows none.
    if (item.state & State_HasFocus && item.state & State_KeyboardFocusChange && !(item.state & State_Editing))
        drawPart(painter, found, item.rect, stateOf(item), tiBody, eiFocus);
    painter->restore();
}

void TSkinStyle::drawMenuItem(const QStyleOptionMenuItem &item, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const
{
    if (item.menuItemType == QStyleOptionMenuItem::Separator) {
        if (const TCustomSkin *line = skin("menuitem", "separator"))
            drawPart(painter, *line, item.rect, {});
        return;
    }
    const TDrawState state = stateOf(item);
    // Only Enabled and Selected are passed on, so the current item is marked in one way, by
    // State_Selected, and has no hot or pressed look of its own.
    drawPart(painter, found, item.rect, {.Enabled = state.Enabled, .Selected = bool(item.state & State_Selected)});
    const QRect all = inside(item.rect, found);
    const auto place = [&](const QRect &rect) { return visualRect(item.direction, item.rect, rect); };
    int left = all.left();
    // If any item of the menu can be checked or has an icon, this column is set aside in the
    // others too, so that the texts line up.
    if (item.menuHasCheckableItems || item.maxIconWidth) {
        const QRect picture = place(QRect(left, all.top(), 16, all.height()));
        // A check mark takes the place of the icon; an item that is checkable but off still shows
        // its icon.
        if (item.checkType != QStyleOptionMenuItem::NotCheckable && item.checked) {
            if (const TCustomSkin *check = skin("glyph", "check"))
                drawPart(painter, *check, picture, state);
        } else if (!item.icon.isNull()) {
            // Centred in height: in 24 pixels, 4 come off at the top and 4 at the bottom, leaving
            // 16.
            DrawPicture(*painter, picture.adjusted(0, (all.height() - 16) / 2, 0, -(all.height() - 16) / 2), item.icon,
                found.PictureColor.at({.Enabled = state.Enabled}), state.Enabled ? QIcon::Normal : QIcon::Disabled);
        }
        left += 16 + found.Spacing;
    }
    // Qt puts the shortcut after a tab: "Copy\tCtrl+C" gives "Copy" and "Ctrl+C". Without a tab
    // the second part is empty.
    const QString text = item.text.section('\t', 0, 0), shortCut = item.text.section('\t', 1);
    const TDrawState plain{.Enabled = state.Enabled};
    drawLabel(painter, found, place(QRect(QPoint(left, all.top()), all.bottomRight())), plain, {text, {}, {}, Qt::AlignLeft}, item, widget);
    // The shortcut or the submenu arrow shares the room of the text and stands at its far end; a
    // submenu shows no shortcut.
    const QRect end = all.adjusted(left - all.left(), 0, 0, 0);
    if (item.menuItemType == QStyleOptionMenuItem::SubMenu) {
        if (const TCustomSkin *arrow = skin("glyph", item.direction == Qt::RightToLeft ? "left" : "right"))
            drawPart(painter, *arrow, place(end.adjusted(end.width() - 16, 0, 0, 0)), state);
    } else if (!shortCut.isEmpty()) {
        if (const TCustomSkin *keys = skin("menuitem", "shortcut"))
            drawLabel(painter, *keys, place(end), plain, {shortCut, {}, {}, Qt::AlignRight}, item, widget);
    }
}

} // namespace zqStSkinFactory
