/*
 * Tells Qt how large the skinned controls are and where their parts lie. The numbers come from a
 * skin looked up by class name, or are fixed here; what neither covers goes on to QProxyStyle.
 * Sizes and places are worked out apart but must agree: the margins and spacing that
 * sizeFromContents adds are taken off again by subElementRect and subControlRect, so a change on
 * one side needs its match on the other. Nothing is kept between calls here, so Qt may ask in
 * whatever order it likes.
 */
#include "zqStSkinFactory/uSkinDraw_inst.h"
#include <QDialogButtonBox>
#include <QGroupBox>
#include <QPainterPath>
#include <QStackedWidget>
#include <QTreeView>

namespace zqStSkinFactory {

using namespace zqStSkins;

namespace {

// The room between a layout and the edge of what holds it.
int layoutMargin(const QWidget *widget)
{
    // Comes before the window test, so a group box without a parent gets 12 and not 16.
    if (qobject_cast<const QGroupBox *>(widget))
        return 12;
    if (!widget || widget->isWindow())
        return 16;
    // A page of a stack gets 12. Other nested widgets get 0, so that margins don't add up with
    // each level of nesting.
    return qobject_cast<const QStackedWidget *>(widget->parentWidget()) ? 12 : 0;
}

// The room between an item's edge and what it shows; in a tree the lines and arrows stand before it.
QMargins itemMargins(const QStyleOptionViewItem &item, const TCustomSkin &row, const QWidget *widget)
{
    QMargins margins = row.getMargins(eiClient, tiItems);
    // Changes just the column that carries the branches. treePosition() is -1 until one is set,
    // which qMax turns into column 0.
    if (const auto tree = qobject_cast<const QTreeView *>(widget);
        tree && tree->rootIsDecorated() && item.index.column() == qMax(0, tree->treePosition()))
        margins.setLeft(2);
    // The view inside QCalendarWidget is a private class of Qt's, so it can be recognised by its
    // name alone. Its narrow day cells have no room to spare at the sides.
    if (widget && widget->inherits("QCalendarView"))
        margins.setLeft(0), margins.setRight(0);
    return margins;
}

// Width and height grow separately: 10x40 with a minimum of 80x24 gives 80x40.
QSize atLeast(const QSize &size, const TCustomSkin &skin)
{
    return size.expandedTo(skin.MinimumSize);
}

// What the margins take from a control's width, left and right together.
int sides(const TCustomSkin &skin)
{
    const QMargins margins = skin.getMargins(eiClient, tiItems);
    return margins.left() + margins.right();
}

// Widths are asked for with the widget's font; the chosen tab is bolder than that.
int widthOf(const QString &text, const TCustomSkin &skin, const QWidget *widget, int flags = Qt::TextShowMnemonic)
{
    int width = 0;
    // Takes the wider of the two looks, so a control keeps its width when it becomes selected and
    // its neighbours don't move. With the default flags the ampersand of a mnemonic isn't counted.
    for (const auto &style : {skin.Style->Normal, skin.Style->Selected})
        width = qMax(width, QFontMetrics(TSkinStyle::fontOf(style, widget)).size(flags, text).width());
    return width;
}

QRegion roundRegion(const QRect &rect, const TCustomSkin &skin)
{
    // The roundest shape of the body decides. A body without shapes leaves 0, which gives a plain
    // rectangle.
    int radius = 0;
    for (const auto &slice : skin.getSlices(eiClient, tiBody))
        if (const auto shape = dynamic_cast<const TShapeSlice *>(slice.get()))
            radius = qMax(radius, shape->Round);
    QPainterPath path;
    path.addRoundedRect(rect, radius, radius);
    return QRegion(path.toFillPolygon().toPolygon());
}

} // namespace

int TSkinStyle::pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const
{
    // The widget isn't passed to the lookup, so a metric taken from here is the same for all
    // widgets, whatever skin one of them has set for itself.
    const auto width = [&](const char *skinClass, int otherwise) {
        const TCustomSkin *found = skin(skinClass);
        return found ? found->MinimumSize.width() : otherwise;
    };
    const auto height = [&](const char *skinClass, int otherwise) {
        const TCustomSkin *found = skin(skinClass);
        return found ? found->MinimumSize.height() : otherwise;
    };
    switch (metric) {
    case PM_ButtonShiftHorizontal:
    case PM_ButtonShiftVertical:
    case PM_ButtonDefaultIndicator:
    case PM_FocusFrameVMargin:
    case PM_MenuBarPanelWidth:
    case PM_MenuBarItemSpacing:
    case PM_MenuPanelWidth:
    case PM_TabBarTabShiftHorizontal:
    case PM_TabBarTabShiftVertical:
    case PM_TabBarTabOverlap:
    case PM_ToolBarFrameWidth:
    case PM_ScrollView_ScrollBarSpacing:
    case PM_SubMenuOverlap:
        return 0;
    case PM_MenuBarHMargin:
        return 4;
    case PM_MenuBarVMargin:
        return 2;
    case PM_MenuHMargin:
    case PM_MenuVMargin:
        // The left margin serves both directions. Without a menu skin the break leads to the style
        // beneath.
        if (const TCustomSkin *menu = skin("menu"))
            return menu->getMargins(eiClient, tiItems).left();
        break;
    case PM_ButtonIconSize:
    case PM_SmallIconSize:
    case PM_ListViewIconSize:
    case PM_ToolBarIconSize:
    case PM_TabBarIconSize:
    case PM_TabCloseIndicatorWidth:
    case PM_TabCloseIndicatorHeight:
        return 16;
    case PM_MessageBoxIconSize:
    case PM_ToolBarExtensionExtent: // room for its arrow between a button's margins
        return 32;
    case PM_DefaultFrameWidth:
    case PM_ComboBoxFrameWidth:
    case PM_SpinBoxFrameWidth:
        // A view's corners stay inside the round frame.
        return widget && (widget->inherits("QTextEdit") || widget->inherits("QPlainTextEdit")) ? 3 : 2;
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
        // Width and height both come from the skin's width, so the mark is square. Items and group
        // boxes use this metric for their marks too.
        return width("checkbox", 16);
    case PM_ExclusiveIndicatorWidth:
    case PM_ExclusiveIndicatorHeight:
        return width("radiobutton", 16);
    case PM_CheckBoxLabelSpacing:
    case PM_RadioButtonLabelSpacing:
        // Radio buttons share the check box's spacing, so the texts of both line up when their
        // marks are equally wide.
        if (const TCustomSkin *found = skin("checkbox"))
            return found->Spacing;
        break;
    case PM_ScrollBarExtent:
        return width("scrollbar", 12);
    case PM_ScrollBarSliderMin:
        return 24;
    case PM_SliderThickness:
    case PM_SliderControlThickness:
    case PM_SliderLength:
        // Thickness and length are one number, which makes the handle as long as it is thick.
        return width("slider", 16);
    case PM_SplitterWidth:
        return width("splitter", 8);
    case PM_MenuButtonIndicator:
        return width("drop-down", 28);
    case PM_ToolBarSeparatorExtent:
        return width("separator", 13);
    case PM_ToolBarItemMargin:
        return 4;
    case PM_ToolBarItemSpacing:
        return 4;
    case PM_TabBarBaseOverlap:
    case PM_TabBarBaseHeight:
        return 1;
    case PM_TitleBarHeight:
        return height("title", 32);
    case PM_TitleBarButtonSize:
    case PM_TabBarScrollButtonWidth:
        return 24;
    case PM_MdiSubWindowFrameWidth:
        return 4;
    case PM_DockWidgetTitleMargin:
        return 5;
    case PM_DockWidgetFrameWidth:
        return 0;
    case PM_HeaderDefaultSectionSizeVertical:
        // The same height that sizeFromContents takes as the least for an item, so rows of tables
        // match those of lists and trees.
        return height("row", 24);
    case PM_HeaderMargin:
        return 2;
    case PM_HeaderMarkSize:
        return 8;
    case PM_TreeViewIndentation:
        return 22;
    case PM_ToolTipLabelFrameWidth:
        return -1; // it adds 1 of its own
    case PM_LayoutLeftMargin:
    case PM_LayoutRightMargin:
    case PM_LayoutTopMargin:
    case PM_LayoutBottomMargin:
        return layoutMargin(widget);
    case PM_LayoutVerticalSpacing:
        if (widget && widget->inherits("QMessageBox")) // its buttons stand on a strip of their own
            return 28;
        return 8;
    case PM_LayoutHorizontalSpacing:
        return 8;
    default:
        break;
    }
    // Reached by metrics not listed above and by the listed ones that left the switch because
    // their skin is absent.
    return QProxyStyle::pixelMetric(metric, option, widget);
}

int TSkinStyle::styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget, QStyleHintReturn *data) const
{
    switch (hint) {
    case SH_DialogButtonLayout:
        return QDialogButtonBox::WinLayout;
    case SH_DialogButtonBox_ButtonsHaveIcons:
    case SH_ComboBox_Popup:
    case SH_EtchDisabledText:
    case SH_DitherDisabledText:
    case SH_Widget_Animation_Duration:
    case SH_ScrollView_FrameOnlyAroundContents:
    case SH_TabBar_PreferNoArrows:
    case SH_MessageBox_CenterButtons:
    case SH_ItemView_ActivateItemOnSingleClick: // KDE's wish: who chose a file to remove it would send it
        return 0;
    case SH_ToolTip_WakeUpDelay: // who rests on a row wants to read what is cut there
        // Over an item view the tip belongs to the viewport, whose parent is the view; hence the
        // look at the parent. The times are in milliseconds.
        return widget && qobject_cast<QAbstractItemView *>(widget->parentWidget()) ? 150 : 700;
    case SH_ToolTipLabel_Opacity:
        return 255;
    case SH_Menu_Mask:
    case SH_ToolTip_Mask:
        // See-through corners are black on desktops that don't compose their windows.
        if (const TCustomSkin *found = skin(hint == SH_Menu_Mask ? "menu" : "tooltip"))
            if (auto *mask = qstyleoption_cast<QStyleHintReturnMask *>(data); mask && option) {
                // Qt applies the region only when the hint returns nonzero, so filling the mask
                // and returning 1 belong together. Without a skin or a mask to fill, 0 leaves the
                // window rectangular.
                mask->region = roundRegion(option->rect, *found);
                return 1;
            }
        return 0;
    case SH_TabBar_Alignment:
        return Qt::AlignLeft;
    case SH_UnderlineShortcut:
        return showsMnemonics();
    case SH_ScrollBar_LeftClickAbsolutePosition:
    case SH_MenuBar_MouseTracking:
    case SH_Menu_MouseTracking:
    case SH_ComboBox_ListMouseTracking:
    case SH_TitleBar_NoBorder:
    case SH_ItemView_ShowDecorationSelected:
    case SH_ItemView_ArrowKeysNavigateIntoChildren:
        return 1;
    default:
        return QProxyStyle::styleHint(hint, option, widget, data);
    }
}

QSize TSkinStyle::sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &size, const QWidget *widget) const
{
    switch (type) {
    case CT_PushButton:
        if (const auto button = qstyleoption_cast<const QStyleOptionButton *>(option))
            if (const TCustomSkin *found = buttonSkin(*option, widget)) {
                // Qt measured its width with the widget's font, so that width is dropped and the
                // text measured again with the skin's fonts. With sides of 24, a text of 40, an
                // icon of 16 and a spacing of 6 the button needs 86.
                int width = sides(*found) + widthOf(button->text, *found, widget);
                if (!button->icon.isNull())
                    width += button->iconSize.width() + (button->text.isEmpty() ? 0 : found->Spacing);
                if (button->features & QStyleOptionButton::HasMenu)
                    width += pixelMetric(PM_MenuButtonIndicator, option, widget);
                // A button without text may be as narrow as it is high, so that one with just an
                // icon can be square.
                const int least = button->text.isEmpty() ? found->MinimumSize.height() : found->MinimumSize.width();
                return {qMax(width, least), qMax(size.height(), found->MinimumSize.height())};
            }
        break;
    case CT_ToolButton:
        if (const auto button = qstyleoption_cast<const QStyleOptionToolButton *>(option))
            if (const TCustomSkin *found = toolButtonSkin(*option, widget)) {
                const bool icon = button->toolButtonStyle != Qt::ToolButtonTextOnly && !button->icon.isNull();
                // The text also steps in for a missing icon when the button is set to show icons
                // only; otherwise such a button would be empty.
                const bool text = (button->toolButtonStyle != Qt::ToolButtonIconOnly || !icon) && !button->text.isEmpty();
                const bool under = button->toolButtonStyle == Qt::ToolButtonTextUnderIcon;
                const int iconWidth = icon ? button->iconSize.width() : 0, textWidth = text ? widthOf(button->text, *found, widget) : 0;
                // With the text under the icon the wider of the two counts; side by side they add
                // up, and the spacing is there only if both are shown.
                int width = under ? qMax(iconWidth, textWidth) : iconWidth + textWidth + (icon && text ? found->Spacing : 0);
                // Without text 12 replaces the skin's margins: an icon of 16 gives 28.
                width += text ? sides(*found) : 12;
                // Asks for the very strip that subControlRect will cut off, so the menu's arrow
                // doesn't cover the text.
                if (button->features & (QStyleOptionToolButton::HasMenu | QStyleOptionToolButton::MenuButtonPopup))
                    width += subControlRect(CC_ToolButton, button, SC_ToolButtonMenu, widget).width();
                const TCustomSkin *least = skin("toolbutton", widget);
                // Unless the text stands under the icon, Qt's height is ignored and the minimum
                // decides. That minimum is taken from the toolbutton class, whichever skin
                // toolButtonSkin chose.
                return QSize(width, under ? size.height() : 0).expandedTo(least ? least->MinimumSize : QSize(0, 0));
            }
        break;
    case CT_CheckBox:
    case CT_RadioButton:
        return QProxyStyle::sizeFromContents(type, option, size, widget).expandedTo({0, 20});
    case CT_LineEdit:
        // The 12 are the 6 that subElementRect takes off at either side. An edit without a frame,
        // such as one placed inside another control, gets no extra room.
        if (const TCustomSkin *found = skin("edit"))
            if (const auto frame = qstyleoption_cast<const QStyleOptionFrame *>(option); frame && frame->lineWidth > 0)
                return atLeast(size + QSize(12, 4), *found);
        break;
    case CT_ComboBox:
        if (const TCustomSkin *found = skin("combobox", widget)) { // whose entries may be texts of any length
            constexpr int longest = 480;
            constexpr int bearings = 4; // Qt measures only the ink of the texts
            // The cap applies to the contents before the rest is added: with sides of 16, contents
            // of 600 give 480 + 4 + 16 + 20 = 520.
            return atLeast(QSize(std::min(size.width(), longest) + bearings + sides(*found) + 20, size.height() + 4), *found);
        }
        break;
    case CT_SpinBox:
        // The room for the buttons is reckoned from the scroll bar's width, while subControlRect
        // places them with the minimum width of the spinbutton skin. Wider buttons there need more
        // room here.
        if (const TCustomSkin *found = skin("edit"))
            return atLeast(size + QSize(sides(*found) + pixelMetric(PM_ScrollBarExtent) + 9, 4), *found);
        break;
    case CT_TabBarTab:
        if (const auto tab = qstyleoption_cast<const QStyleOptionTab *>(option))
            if (const TCustomSkin *found = skin("tab", widget)) {
                int width = sides(*found) + widthOf(tab->text, *found, widget) + tab->leftButtonSize.width() + tab->rightButtonSize.width();
                if (!tab->icon.isNull())
                    width += 16 + found->Spacing;
                const QSize all(width, found->MinimumSize.height());
                // Everything was measured along the text. On a side where the tabs stand upright,
                // 90x30 becomes 30x90.
                return tab->shape == QTabBar::RoundedWest || tab->shape == QTabBar::RoundedEast ? all.transposed() : all;
            }
        break;
    case CT_HeaderSection:
        if (const auto header = qstyleoption_cast<const QStyleOptionHeader *>(option))
            if (const TCustomSkin *found = skin("header", widget)) {
                // The width has room for the sorting triangle, so that a header is never cut.
                int width = sides(*found) + widthOf(header->text, *found, widget, 0) + 8 + found->Spacing;
                if (!header->icon.isNull())
                    width += 16 + found->Spacing;
                return {width, found->MinimumSize.height()};
            }
        break;
    case CT_ItemViewItem:
        if (const auto item = qstyleoption_cast<const QStyleOptionViewItem *>(option))
            if (const TCustomSkin *found = skin("row"); found && isLine(*item)) {
                const QMargins margins = itemMargins(*item, *found, widget);
                // Adds up the pieces that subElementRect will place: mark, picture, text, each of
                // the first two followed by the spacing. A piece counted differently there would
                // cut the text.
                int width = margins.left() + margins.right(), height = 0;
                if (item->features & QStyleOptionViewItem::HasCheckIndicator)
                    width += pixelMetric(PM_IndicatorWidth) + found->Spacing;
                if (item->features & QStyleOptionViewItem::HasDecoration) {
                    width += item->decorationSize.width() + found->Spacing;
                    height = item->decorationSize.height() + 4;
                }
                if (item->features & QStyleOptionViewItem::HasDisplay) {
                    // Wrapped text gets what the pieces before it have left, so they must be added
                    // first: a row of 200 with 40 used wraps at 160. If nothing is left, or
                    // wrapping is off, the text is measured unwrapped.
                    QRect text(0, 0, item->features & QStyleOptionViewItem::WrapText ? item->rect.width() - width : 0, 0);
                    text = item->fontMetrics.boundingRect(text, text.width() > 0 ? Qt::TextWordWrap : 0, item->text);
                    width += text.width() + 1;
                    height = qMax(height, text.height() + 4);
                }
                return atLeast({width, height}, *found);
            }
        break;
    case CT_MenuItem:
        if (const auto item = qstyleoption_cast<const QStyleOptionMenuItem *>(option))
            if (const TCustomSkin *found = skin("menuitem", item->menuItemType == QStyleOptionMenuItem::Separator ? "separator" : "")) {
                if (item->menuItemType == QStyleOptionMenuItem::Separator)
                    return {size.width(), found->MinimumSize.height()};
                // Asks about the whole menu and not this entry. If one entry has a mark or an
                // icon, the others leave the same room and all texts start at one place.
                const bool pictures = item->menuHasCheckableItems || item->maxIconWidth;
                const int width = size.width() + sides(*found) + (pictures ? 16 + found->Spacing : 0);
                // A shortcut, which follows a tab in the text, or a submenu gets 24 more. With a
                // size of 100, sides of 16 and a picture column of 24, such an entry is 164 wide.
                return atLeast({width + (item->text.contains('\t') || item->menuItemType == QStyleOptionMenuItem::SubMenu ? 24 : 0),
                    size.height()}, *found);
            }
        break;
    case CT_MenuBarItem:
        if (const TCustomSkin *found = skin("menubaritem"))
            return atLeast({size.width() + sides(*found), size.height()}, *found);
        break;
    case CT_Slider: {
        const auto slider = qstyleoption_cast<const QStyleOptionSlider *>(option);
        return size + (slider && slider->orientation == Qt::Vertical ? QSize(2, 0) : QSize(0, 2)); // the handle stands 1 above the middle
    }
    case CT_ProgressBar:
        return {size.width(), 20};
    default:
        break;
    }
    return QProxyStyle::sizeFromContents(type, option, size, widget);
}

// An item whose picture stands before its text; the others are laid out by the style beneath.
bool TSkinStyle::isLine(const QStyleOptionViewItem &item)
{
    // Left is also the default of an item without a picture. Measuring and placing both ask this,
    // so an item is never measured by one style and laid out by the other.
    return item.decorationPosition == QStyleOptionViewItem::Left;
}

QRect TSkinStyle::subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const
{
    switch (element) {
    case SE_LineEditContents:
        if (const auto frame = qstyleoption_cast<const QStyleOptionFrame *>(option))
            return frame->lineWidth > 0 ? option->rect.adjusted(6, 1, -6, -1) : option->rect; // it adds 2 of its own
        break;
    case SE_ItemViewItemCheckIndicator:
    case SE_ItemViewItemDecoration:
    case SE_ItemViewItemText:
        if (const auto item = qstyleoption_cast<const QStyleOptionViewItem *>(option))
            if (const TCustomSkin *found = skin("row"); found && isLine(*item)) {
                // What is still free, in left-to-right terms. Each piece that is present cuts its
                // share off the left, and the text gets what remains.
                QRect rest = option->rect.marginsRemoved(itemMargins(*item, *found, widget));
                // Gives a piece its place and moves on past it. With the rest starting at 8 and a
                // spacing of 8, a mark of 16 stands at 8, a picture of 16 at 32, and the text
                // starts at 56. An absent piece takes no room.
                const auto next = [&](bool there, QSize size) {
                    if (!there)
                        return QRect();
                    const QRect place(QPoint(rest.left(), rest.top() + (rest.height() - size.height()) / 2), size);
                    rest.setLeft(rest.left() + size.width() + found->Spacing);
                    // Only the result is mirrored for right-to-left text. Mirroring the rest as
                    // well would put the next piece on the wrong side.
                    return visualRect(option->direction, option->rect, place);
                };
                const int mark = pixelMetric(PM_IndicatorWidth);
                // Needed even when the picture or the text is asked for, because the call moves
                // the rest on. The mark must come before the picture.
                const QRect check = next(item->features & QStyleOptionViewItem::HasCheckIndicator, {mark, mark});
                if (element == SE_ItemViewItemCheckIndicator)
                    return check;
                const QRect picture = next(item->features & QStyleOptionViewItem::HasDecoration, item->decorationSize);
                return element == SE_ItemViewItemDecoration ? picture : visualRect(option->direction, option->rect, rest);
            }
        break;
    case SE_TabWidgetTabBar:
        // Moves the bar 8 in from the side where reading starts; the intersection stops it from
        // running out at the other end.
        return QProxyStyle::subElementRect(element, option, widget).translated(option->direction == Qt::RightToLeft ? -8 : 8, 0) & option->rect;
    case SE_DockWidgetCloseButton:
    case SE_DockWidgetFloatButton:
        if (const auto dock = qstyleoption_cast<const QStyleOptionDockWidget *>(option); dock && !dock->verticalTitleBar) {
            // Places count from the far edge in steps of 28 for a button of 24. In a title 200
            // wide the close button starts at 172 and the float button at 144, or at 172 if there
            // is no close button.
            const int place = element == SE_DockWidgetFloatButton && dock->closable ? 2 : 1;
            return visualRect(option->direction, option->rect, QRect(option->rect.right() + 1 - place * 28,
                option->rect.top() + (option->rect.height() - 24) / 2, 24, 24));
        }
        break;
    case SE_TabWidgetTabContents:
        // The contents are derived from the pane, 1 lower at the top.
        return QProxyStyle::subElementRect(SE_TabWidgetTabPane, option, widget).adjusted(0, 1, 0, 0);
    case SE_PushButtonFocusRect:
    case SE_CheckBoxFocusRect:
    case SE_RadioButtonFocusRect:
        return option->rect;
    default:
        break;
    }
    return QProxyStyle::subElementRect(element, option, widget);
}

QRect TSkinStyle::subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part, const QWidget *widget) const
{
    const QRect all = option->rect;
    // All places below are reckoned left to right and mirrored here, so a new part has to go
    // through this too.
    const auto place = [&](const QRect &rect) { return visualRect(option->direction, all, rect); };
    switch (control) {
    case CC_ComboBox: {
        // right() is the last pixel inside: for a width of 100 it is 99, the arrow covers 72 to
        // 95, and 4 stay free at the edge.
        const QRect arrow(all.right() - 27, all.top(), 24, all.height());
        if (part == SC_ComboBoxArrow)
            return place(arrow);
        if (part == SC_ComboBoxEditField) {
            const auto combo = qstyleoption_cast<const QStyleOptionComboBox *>(option);
            // The line edit of an editable box adds 2 of its own, so its text starts at the same 8
            // as that of a fixed one.
            const int left = combo && combo->editable ? 6 : 8;
            return place(QRect(QPoint(all.left() + left, all.top() + 1), QPoint(arrow.left() - 1, all.bottom() - 1)));
        }
        return all;
    }
    case CC_SpinBox: {
        const auto spin = qstyleoption_cast<const QStyleOptionSpinBox *>(option);
        const TCustomSkin *button = skin("spinbutton");
        if (!spin || !button)
            break;
        // Without buttons the width is 0, and the edit field reaches to the frame by itself.
        const int width = spin->buttonSymbols == QAbstractSpinBox::NoButtons ? 0 : button->MinimumSize.width(), frame = spin->frame ? 1 : 0;
        const QRect buttons(all.right() - frame - width + 1, all.top() + frame, width, all.height() - 2 * frame);
        // An odd height gives its spare pixel to the upper button: 25 is split into 13 and 12. The
        // lower one starts right where this ends.
        if (part == SC_SpinBoxUp)
            return place(buttons.adjusted(0, 0, 0, -buttons.height() / 2));
        if (part == SC_SpinBoxDown)
            return place(buttons.adjusted(0, buttons.height() - buttons.height() / 2, 0, 0));
        if (part == SC_SpinBoxEditField)
            return place(QRect(QPoint(all.left() + (frame ? 6 : 0), all.top() + frame), QPoint(buttons.left() - 1, all.bottom() - frame)));
        return all;
    }
    case CC_ScrollBar:
        if (const auto bar = qstyleoption_cast<const QStyleOptionSlider *>(option)) {
            const bool across = bar->orientation == Qt::Horizontal;
            const int length = across ? all.width() : all.height();
            // In 64 bits, since the difference of two ints, and the page multiplied by the length
            // below, can overflow an int.
            const qint64 range = qint64(bar->maximum) - bar->minimum;
            // On a bar shorter than the least slider the length wins, so that the lower bound
            // never exceeds the upper one in qBound.
            const int least = qMin(length, pixelMetric(PM_ScrollBarSliderMin, option, widget));
            // The slider's share of the bar is the page's share of the whole: a range of 300, a
            // page of 100 and a length of 200 give 100 * 200 / 400 = 50. With nothing to scroll it
            // fills the bar.
            const int slider = range > 0 ? int(qBound(qint64(least), qint64(bar->pageStep) * length / (range + bar->pageStep), qint64(length))) : length;
            const int start = sliderPositionFromValue(bar->minimum, bar->maximum, bar->sliderPosition, length - slider, bar->upsideDown);
            const auto piece = [&](int from, int size) {
                return place(across ? QRect(all.left() + from, all.top(), size, all.height()) : QRect(all.left(), all.top() + from, all.width(), size));
            };
            switch (part) {
            case SC_ScrollBarGroove: return all;
            // With nothing to scroll there is no slider, and both page areas come out empty as
            // well.
            case SC_ScrollBarSlider: return range > 0 ? piece(start, slider) : QRect();
            case SC_ScrollBarSubPage: return piece(0, start);
            case SC_ScrollBarAddPage: return piece(start + slider, length - start - slider);
            // The line buttons have no place, so the groove can take the full length.
            default: return {};
            }
        }
        break;
    case CC_GroupBox: {
        const auto box = qstyleoption_cast<const QStyleOptionGroupBox *>(option);
        const TCustomSkin *found = skin("groupbox", widget);
        if (!box || !found)
            break;
        // A box without a title has no header strip, and its contents start 2 below the top.
        const int header = box->text.isEmpty() ? 0 : found->MinimumSize.height();
        const QRect title(all.left() + 12, all.top(), all.width() - 24, header);
        const int mark = pixelMetric(PM_IndicatorWidth);
        const bool check = option->subControls & SC_GroupBoxCheckBox;
        switch (part) {
        case SC_GroupBoxContents: return all.adjusted(2, qMax(2, header), -2, -3); // square contents stay inside the round corners
        case SC_GroupBoxCheckBox: return place(QRect(title.left(), title.top() + (header - mark) / 2, mark, mark));
        // Starts after the mark and a gap of 8: with a mark of 16 the label begins 36 from the
        // box's left edge, without one at 12.
        case SC_GroupBoxLabel: return place(title.adjusted(check ? mark + 8 : 0, 0, 0, 0));
        default: return all;
        }
    }
    case CC_ToolButton:
        if (const auto button = qstyleoption_cast<const QStyleOptionToolButton *>(option); button && part == SC_ToolButtonMenu) {
            const bool split = button->features & QStyleOptionToolButton::MenuButtonPopup;
            // A separate menu button is as wide as the drop-down skin says; a mere arrow inside
            // the button gets 20. sizeFromContents adds this same width.
            const int width = split ? pixelMetric(PM_MenuButtonIndicator, option, widget) : 20;
            return place(all.adjusted(all.width() - width, 0, 0, 0));
        }
        break;
    default:
        break;
    }
    return QProxyStyle::subControlRect(control, option, part, widget);
}

} // namespace zqStSkinFactory
