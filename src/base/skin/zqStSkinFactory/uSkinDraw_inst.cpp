#include "zqStSkinFactory/uSkinDraw_inst.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QCalendarWidget>
#include <QDynamicPropertyChangeEvent>
#include <QElapsedTimer>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMdiArea>
#include <QPainter>
#include <QTableView>
#include <QTextCharFormat>
#include <QTimer>
#include <QTreeView>

namespace zqStSkinFactory {

using namespace zqStSkins;

namespace {

class Saved
{
public:
    explicit Saved(QPainter *painter) : m_painter(painter) { m_painter->save(); }
    ~Saved() { m_painter->restore(); }
    Saved(const Saved &) = delete;

private:
    QPainter *m_painter;
};

void drawPart(QPainter *painter, const TCustomSkin &skin, const QRect &rect, const TDrawState &state,
    TstSkinItemType type = tiBody, TstSkinItemEnum part = eiClient)
{
    const Saved saved(painter);
    const TSlices &slices = skin.getSlices(part, type);
    RealignSlices(rect, slices);
    DrawSlices(*painter, slices, state);
}

TDrawState stateOf(const QStyleOption &option)
{
    TDrawState state;
    state.Enabled = option.state & QStyle::State_Enabled;
    state.Selected = option.state & (QStyle::State_On | QStyle::State_Selected);
    state.Hot = option.state & QStyle::State_MouseOver;
    state.Down = option.state & QStyle::State_Sunken;
    state.Focused = option.state & QStyle::State_HasFocus;
    if (option.state & QStyle::State_NoChange)
        state.Flags = TDrawState::Mixed;
    return state;
}

// What is pressed shows the focus only to those who go there by keyboard.
TDrawState buttonState(const QStyleOption &option)
{
    TDrawState state = stateOf(option);
    state.Focused = state.Focused && option.state & QStyle::State_KeyboardFocusChange;
    return state;
}

bool altIsDown = false; // only then are the letters underlined that go with it

struct Label
{
    QString text;
    QIcon icon;
    QSize iconSize;
    int alignment = Qt::AlignCenter;
    bool under = false; // the text stands under the picture
};

void drawLabel(QPainter *painter, const TCustomSkin &skin, const QRect &rect, const TDrawState &state, const Label &label,
    const QStyleOption &option, const QWidget *widget)
{
    const Saved saved(painter);
    const TSliceStateStyle &style = skin.Style->at(state);
    painter->setFont(TSkinStyle::fontOf(style, widget));
    painter->setPen(style.Text);
    QString text = label.text;
    const int flags = altIsDown ? Qt::TextShowMnemonic : Qt::TextHideMnemonic;
    const QFontMetrics metrics = painter->fontMetrics();
    const QSize icon = label.icon.isNull() ? QSize(0, 0) : label.iconSize;
    const int spacing = icon.isEmpty() || text.isEmpty() ? 0 : skin.Spacing;
    QSize needed = text.isEmpty() ? QSize(0, 0) : metrics.size(flags, text);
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
}

QRect inside(const QRect &rect, const TCustomSkin &skin)
{
    return rect.marginsRemoved(skin.getMargins(eiClient, tiItems));
}

// A list shows its selection strongly while it has the focus; one that popped up always has it.
TDrawState rowState(const QStyleOption &option, const QWidget *widget)
{
    TDrawState state = stateOf(option);
    state.Focused = state.Focused || (widget && (widget->hasFocus() || widget->window()->windowType() == Qt::Popup));
    return state;
}

bool isMemo(const QWidget *widget)
{
    return widget && (widget->inherits("QTextEdit") || widget->inherits("QPlainTextEdit"));
}

bool hasColumns(const QWidget *widget)
{
    const auto tree = qobject_cast<const QTreeView *>(widget);
    return tree ? !tree->isHeaderHidden() : qobject_cast<const QTableView *>(widget) && !widget->inherits("QCalendarView");
}

QIcon skinIcon(QStyle::StandardPixmap picture)
{
    static const QHash<int, const char *> names{
        {QStyle::SP_ArrowLeft, "skin/arrow-left"}, {QStyle::SP_ArrowRight, "skin/arrow-right"}, {QStyle::SP_ArrowUp, "skin/arrow-up"},
        {QStyle::SP_ArrowDown, "skin/arrow-down"}, {QStyle::SP_ArrowBack, "skin/arrow-left"}, {QStyle::SP_ArrowForward, "skin/arrow-right"},
        {QStyle::SP_FileDialogToParent, "skin/arrow-up"}, {QStyle::SP_FileDialogNewFolder, "ui/main/add"},
        {QStyle::SP_FileDialogDetailedView, "ui/main/view-table"}, {QStyle::SP_FileDialogListView, "ui/main/mimetypes/file3"},
        {QStyle::SP_DirIcon, "ui/main/folders/folder-closed"}, {QStyle::SP_DirClosedIcon, "ui/main/folders/folder-closed"},
        {QStyle::SP_DirOpenIcon, "ui/main/folders/folder-opened"}, {QStyle::SP_DirHomeIcon, "ui/main/folders/folder-closed"},
        {QStyle::SP_ComputerIcon, "ui/main/folders/folder-closed"}, {QStyle::SP_DriveHDIcon, "ui/main/folders/folder-closed"},
        {QStyle::SP_FileIcon, "ui/main/mimetypes/file2"}, {QStyle::SP_BrowserReload, "ui/main/reload"},
        {QStyle::SP_MessageBoxQuestion, "skin/question"}, {QStyle::SP_MessageBoxInformation, "skin/information"},
        {QStyle::SP_MessageBoxWarning, "skin/warning"}, {QStyle::SP_MessageBoxCritical, "skin/error"},
        {QStyle::SP_TitleBarCloseButton, "skin/close"}, {QStyle::SP_DockWidgetCloseButton, "skin/close"}, {QStyle::SP_LineEditClearButton, "skin/close"},
        {QStyle::SP_TitleBarNormalButton, "skin/restore"}, {QStyle::SP_TitleBarMaxButton, "skin/maximize"}, {QStyle::SP_TitleBarMinButton, "skin/minimize"},
        {QStyle::SP_ToolBarHorizontalExtensionButton, "skin/arrow-right"}, {QStyle::SP_ToolBarVerticalExtensionButton, "skin/arrow-down"},
    };
    const QByteArray svg = SkinManager().ReadFile(QString("image/%1.svg").arg(names.value(picture, "-")));
    return svg.isEmpty() ? QIcon() : PictureFromSvg(svg);
}

} // namespace

TSkinStyle::TSkinStyle() : QProxyStyle("fusion") {}

QFont TSkinStyle::fontOf(const TSliceStateStyle &style, const QWidget *widget)
{
    return widget && widget->testAttribute(Qt::WA_SetFont) ? widget->font().resolve(style.Font) : style.Font;
}

bool TSkinStyle::showsMnemonics()
{
    return altIsDown;
}

const TCustomSkin *TSkinStyle::skin(const char *skinClass, const QString &name) const
{
    const auto key = std::make_pair(skinClass, name);
    const auto found = m_skins.constFind(key);
    return found != m_skins.constEnd() ? *found : *m_skins.insert(key, SkinManager().getSkin(skinClass, name));
}

const TCustomSkin *TSkinStyle::skin(const char *skinClass, const QWidget *widget) const
{
    return skin(skinClass, widget ? widget->property("skin").toString() : QString());
}

// The button that Enter presses is the main one.
const TCustomSkin *TSkinStyle::buttonSkin(const QStyleOption &option, const QWidget *widget) const
{
    QString name = widget ? widget->property("skin").toString() : QString();
    const auto button = qstyleoption_cast<const QStyleOptionButton *>(&option);
    if (name.isEmpty() && button && button->features & QStyleOptionButton::DefaultButton)
        name = "button green";
    return skin("button", name);
}

// Outside of tool bars a tool button looks like any other.
const TCustomSkin *TSkinStyle::toolButtonSkin(const QStyleOption &option, const QWidget *widget) const
{
    return option.state & State_AutoRaise || !skin("button") ? skin("toolbutton", widget) : skin("button", widget);
}

// The bars at the top and at the bottom end with a line towards the middle.
const TCustomSkin *TSkinStyle::toolBarSkin(const QStyleOption &option, const QWidget *widget) const
{
    const auto bar = qstyleoption_cast<const QStyleOptionToolBar *>(&option);
    const bool last = bar && (bar->positionOfLine == QStyleOptionToolBar::End || bar->positionOfLine == QStyleOptionToolBar::OnlyOne);
    const bool first = bar && (bar->positionOfLine == QStyleOptionToolBar::Beginning || bar->positionOfLine == QStyleOptionToolBar::OnlyOne);
    if (!bar || (widget && !widget->property("skin").toString().isEmpty()))
        return skin("toolbar", widget);
    return skin("toolbar", last && bar->toolBarArea == Qt::TopToolBarArea ? "top" : first && bar->toolBarArea == Qt::BottomToolBarArea ? "bottom" : "");
}

void TSkinStyle::drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const
{
    const auto draw = [&](const TCustomSkin *found, const TDrawState &state, const QRect &rect) {
        if (found)
            drawPart(painter, *found, rect, state);
        return found != nullptr;
    };
    const auto glyph = [&](const char *name) { return draw(skin("glyph", name), stateOf(*option), option->rect); };
    bool drawn = false;
    switch (element) {
    case PE_PanelButtonCommand:
        drawn = draw(buttonSkin(*option, widget), buttonState(*option), option->rect);
        break;
    case PE_PanelButtonTool:
        drawn = draw(skin("toolbutton", widget), buttonState(*option), option->rect);
        break;
    case PE_IndicatorCheckBox:
        drawn = draw(skin("checkbox", widget), buttonState(*option), option->rect);
        break;
    case PE_IndicatorItemViewItemCheck:
        drawn = draw(skin("checkbox"), {.Enabled = bool(option->state & State_Enabled), .Selected = bool(option->state & State_On),
            .Flags = option->state & State_NoChange ? quint32(TDrawState::Mixed) : 0}, option->rect);
        break;
    case PE_IndicatorRadioButton:
        drawn = draw(skin("radiobutton", widget), buttonState(*option), option->rect);
        break;
    case PE_PanelLineEdit:
    case PE_FrameLineEdit:
        // Without a frame it stands in another control, which has drawn itself.
        if (const auto frame = qstyleoption_cast<const QStyleOptionFrame *>(option); frame && frame->lineWidth <= 0)
            return;
        drawn = draw(skin("edit", widget), stateOf(*option), option->rect);
        break;
    case PE_Frame:
        drawn = draw(isMemo(widget) ? skin("edit", widget)
            : widget && widget->windowType() == Qt::Popup ? skin("frame", "popup") : skin("frame", widget), stateOf(*option), option->rect);
        break;
    case PE_PanelMenu:
        drawn = draw(skin("menu", widget), stateOf(*option), option->rect);
        break;
    case PE_FrameMenu:
        return;
    case PE_PanelTipLabel:
        drawn = draw(skin("tooltip", widget), {}, option->rect);
        break;
    case PE_PanelStatusBar:
        drawn = draw(skin("statusbar", widget), stateOf(*option), option->rect);
        break;
    case PE_PanelToolBar:
        drawn = draw(toolBarSkin(*option, widget), stateOf(*option), option->rect);
        break;
    case PE_IndicatorToolBarSeparator:
        drawn = draw(skin("separator"), stateOf(*option), option->rect);
        break;
    case PE_FrameWindow:
        drawn = draw(skin("window", widget), stateOf(*option), option->rect);
        break;
    case PE_Widget:
        drawn = draw(skin("panel", widget), stateOf(*option), option->rect);
        break;
    case PE_FrameTabWidget:
    case PE_FrameTabBarBase:
        if (const TCustomSkin *found = skin("tabbar", widget))
            drawn = draw(found, stateOf(*option), element == PE_FrameTabWidget ? QRect(option->rect.topLeft(),
                QSize(option->rect.width(), 1)) : option->rect);
        break;
    case PE_PanelItemViewRow:
        // Only the part before a tree's first cell isn't drawn by the items.
        if (!qobject_cast<const QTreeView *>(widget))
            return;
        [[fallthrough]];
    case PE_PanelItemViewItem:
        if (const auto item = qstyleoption_cast<const QStyleOptionViewItem *>(option);
            item && item->backgroundBrush.style() != Qt::NoBrush && !(option->state & State_Selected))
            painter->fillRect(option->rect, item->backgroundBrush);
        drawn = draw(skin("row", hasColumns(widget) ? "table" : ""), rowState(*option, widget), option->rect);
        break;
    case PE_FrameFocusRect:
        // Controls show the focus in their own skin.
        if (qobject_cast<const QAbstractItemView *>(widget) && option->state & State_KeyboardFocusChange)
            if (const TCustomSkin *row = skin("row"))
                drawPart(painter, *row, option->rect, stateOf(*option), tiBody, eiFocus);
        return;
    case PE_IndicatorBranch:
        if (!(option->state & State_Children))
            return;
        drawn = glyph(option->state & State_Open ? "down" : option->direction == Qt::RightToLeft ? "left" : "right");
        break;
    case PE_IndicatorArrowDown:
        drawn = glyph("down");
        break;
    case PE_IndicatorArrowUp:
        drawn = glyph("up");
        break;
    case PE_IndicatorArrowLeft:
        drawn = glyph("left");
        break;
    case PE_IndicatorArrowRight:
        drawn = glyph("right");
        break;
    case PE_IndicatorTabClose:
        drawn = glyph("close");
        break;
    case PE_FrameStatusBarItem:
        if (option->rect.left() > 16) // the first one needs no line
            drawn = draw(skin("statusbar", "item"), stateOf(*option), option->rect);
        return;
    case PE_FrameDefaultButton:
    case PE_FrameButtonBevel:
    case PE_PanelScrollAreaCorner:
        return;
    default:
        break;
    }
    if (!drawn)
        QProxyStyle::drawPrimitive(element, option, painter, widget);
}

void TSkinStyle::drawControl(ControlElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const
{
    switch (element) {
    case CE_PushButton:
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
        if (const auto button = qstyleoption_cast<const QStyleOptionToolButton *>(option))
            if (const TCustomSkin *found = toolButtonSkin(*option, widget)) {
                const auto style = button->toolButtonStyle;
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
            if (!combo->editable)
                drawLabel(painter, *found, subControlRect(CC_ComboBox, combo, SC_ComboBoxEditField, widget),
                    {.Enabled = bool(option->state & State_Enabled)}, {combo->currentText, combo->currentIcon, combo->iconSize, Qt::AlignLeft},
                    *option, widget);
            return;
        }
        break;
    case CE_TabBarTabShape:
        if (const TCustomSkin *found = skin("tab", widget))
            return drawPart(painter, *found, option->rect, buttonState(*option));
        break;
    case CE_TabBarTabLabel:
        if (const auto tab = qstyleoption_cast<const QStyleOptionTab *>(option)) {
            const TCustomSkin *found = skin("tab", widget);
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
        if (const auto dock = qstyleoption_cast<const QStyleOptionDockWidget *>(option))
            if (const TCustomSkin *found = skin("title", widget); found && !dock->verticalTitleBar) {
                drawPart(painter, *found, option->rect, {});
                const QRect text = subElementRect(SE_DockWidgetTitleBarText, option, widget);
                return drawLabel(painter, *found, inside(option->rect, *found) & text, {}, {dock->title, {}, {}, Qt::AlignLeft}, *option, widget);
            }
        break;
    case CE_ShapedFrame:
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
    const TDrawState state = buttonState(button);
    drawPart(painter, found, button.rect, state);
    QRect label = button.rect;
    if (const TCustomSkin *menu = skin("drop-down"); menu && button.features & QStyleOptionButton::HasMenu) {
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
    drawPart(painter, found, header.rect, state);
    QRect text = inside(header.rect, found);
    const TCustomSkin *arrow = state.Selected ? skin("glyph", header.sortIndicator == QStyleOptionHeader::SortUp ? "sorted up" : "sorted down")
                                              : nullptr;
    const int arrowWidth = arrow ? arrow->MinimumSize.width() + found.Spacing : 0;
    const Label label{header.text, header.icon, QSize(16, 16), int(header.textAlignment)};
    text.setWidth(text.width() - arrowWidth);
    drawLabel(painter, found, text, state, label, header, widget);
    if (arrow) {
        const QFontMetrics metrics(fontOf(found.Style->at(state), widget));
        const int used = metrics.horizontalAdvance(header.text) + (header.icon.isNull() ? 0 : 16 + found.Spacing);
        const int left = header.textAlignment & Qt::AlignRight ? text.right() + 1 : text.left() + qMin(used, text.width());
        const QRect place(left + found.Spacing, text.top(), arrow->MinimumSize.width(), text.height());
        drawPart(painter, *arrow, visualRect(header.direction, header.rect, place), state);
    }
}

void TSkinStyle::drawItem(const QStyleOptionViewItem &item, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const
{
    const Saved saved(painter);
    painter->setClipRect(item.rect, Qt::IntersectClip);
    drawPrimitive(PE_PanelItemViewItem, &item, painter, widget);
    const bool enabled = item.state & State_Enabled, selected = item.state & State_Selected;
    if (item.features & QStyleOptionViewItem::HasCheckIndicator) {
        QStyleOptionViewItem check(item);
        check.rect = subElementRect(SE_ItemViewItemCheckIndicator, &item, widget);
        check.state &= ~(State_On | State_Off | State_NoChange);
        check.state |= item.checkState == Qt::Checked ? State_On : item.checkState == Qt::Unchecked ? State_Off : State_NoChange;
        drawPrimitive(PE_IndicatorItemViewItemCheck, &check, painter, widget);
    }
    if (!item.icon.isNull())
        item.icon.paint(painter, subElementRect(SE_ItemViewItemDecoration, &item, widget), Qt::AlignCenter,
            !enabled ? QIcon::Disabled : selected ? QIcon::Selected : QIcon::Normal, item.state & State_Open ? QIcon::On : QIcon::Off);
    if (!item.text.isEmpty()) {
        const QRect rect = subElementRect(SE_ItemViewItemText, &item, widget);
        const bool wrap = rect.height() >= 2 * item.fontMetrics.lineSpacing()
            && (item.features & QStyleOptionViewItem::WrapText || item.text.contains('\n'));
        // What matters in an address is its site and its page.
        const Qt::TextElideMode elide = item.text.contains("://") ? Qt::ElideMiddle : item.textElideMode;
        painter->setFont(item.font);
        painter->setPen(item.palette.color(enabled ? QPalette::Normal : QPalette::Disabled, QPalette::Text));
        painter->drawText(rect, int(item.displayAlignment) | (wrap ? Qt::TextWordWrap : Qt::TextSingleLine),
            wrap ? item.text : item.fontMetrics.elidedText(item.text, elide, rect.width()));
    }
    if (item.state & State_HasFocus && item.state & State_KeyboardFocusChange && !(item.state & State_Editing))
        drawPart(painter, found, item.rect, stateOf(item), tiBody, eiFocus);
}

void TSkinStyle::drawMenuItem(const QStyleOptionMenuItem &item, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const
{
    if (item.menuItemType == QStyleOptionMenuItem::Separator) {
        if (const TCustomSkin *line = skin("menuitem", "separator"))
            drawPart(painter, *line, item.rect, {});
        return;
    }
    const TDrawState state = stateOf(item);
    drawPart(painter, found, item.rect, {.Enabled = state.Enabled, .Selected = bool(item.state & State_Selected)});
    const QRect all = inside(item.rect, found);
    const auto place = [&](const QRect &rect) { return visualRect(item.direction, item.rect, rect); };
    int left = all.left();
    if (item.menuHasCheckableItems || item.maxIconWidth) {
        const QRect picture = place(QRect(left, all.top(), 16, all.height()));
        if (item.checkType != QStyleOptionMenuItem::NotCheckable && item.checked) {
            if (const TCustomSkin *check = skin("glyph", "check"))
                drawPart(painter, *check, picture, state);
        } else if (!item.icon.isNull()) {
            DrawPicture(*painter, picture.adjusted(0, (all.height() - 16) / 2, 0, -(all.height() - 16) / 2), item.icon,
                found.PictureColor.at({.Enabled = state.Enabled}), state.Enabled ? QIcon::Normal : QIcon::Disabled);
        }
        left += 16 + found.Spacing;
    }
    const QString text = item.text.section('\t', 0, 0), shortCut = item.text.section('\t', 1);
    const TDrawState plain{.Enabled = state.Enabled};
    drawLabel(painter, found, place(QRect(QPoint(left, all.top()), all.bottomRight())), plain, {text, {}, {}, Qt::AlignLeft}, item, widget);
    const QRect end = all.adjusted(left - all.left(), 0, 0, 0);
    if (item.menuItemType == QStyleOptionMenuItem::SubMenu) {
        if (const TCustomSkin *arrow = skin("glyph", item.direction == Qt::RightToLeft ? "left" : "right"))
            drawPart(painter, *arrow, place(end.adjusted(end.width() - 16, 0, 0, 0)), state);
    } else if (!shortCut.isEmpty()) {
        if (const TCustomSkin *keys = skin("menuitem", "shortcut"))
            drawLabel(painter, *keys, place(end), plain, {shortCut, {}, {}, Qt::AlignRight}, item, widget);
    }
}

void TSkinStyle::drawProgress(const QStyleOptionProgressBar &bar, const TCustomSkin &found, QPainter *painter, const QWidget *widget) const
{
    const TDrawState state{.Enabled = bool(bar.state & State_Enabled)};
    const bool horizontal = bar.state & State_Horizontal, busy = bar.maximum <= bar.minimum;
    const int thickness = found.MinimumSize.height();
    QRect groove = bar.rect;
    if (bar.textVisible && !busy && horizontal && !bar.text.isEmpty()) {
        const QFontMetrics metrics(fontOf(found.Style->at(state), widget));
        const int width = metrics.horizontalAdvance("100%") + found.Spacing;
        drawLabel(painter, found, visualRect(bar.direction, bar.rect, groove.adjusted(groove.width() - width, 0, 0, 0)), state,
            {bar.text, {}, {}, Qt::AlignRight}, bar, widget);
        groove = visualRect(bar.direction, bar.rect, groove.adjusted(0, 0, -width, 0));
    }
    groove = horizontal ? QRect(groove.left(), groove.top() + (groove.height() - thickness) / 2, groove.width(), thickness)
                        : QRect(groove.left() + (groove.width() - thickness) / 2, groove.top(), thickness, groove.height());
    drawPart(painter, found, groove, state);
    const int length = horizontal ? groove.width() : groove.height();
    int start = 0, filled = 0;
    if (busy) {
        // A third of the bar runs to and fro.
        static const QElapsedTimer clock = [] { QElapsedTimer started; started.start(); return started; }();
        const int way = int(clock.elapsed() % 2400);
        filled = length / 3;
        start = (length - filled) * (way < 1200 ? way : 2400 - way) / 1200;
        if (widget)
            QTimer::singleShot(33, widget, [widget] { const_cast<QWidget *>(widget)->update(); });
    } else {
        filled = int(qint64(length) * (qint64(bar.progress) - bar.minimum) / (qint64(bar.maximum) - bar.minimum));
    }
    if (filled <= 0)
        return;
    const bool fromEnd = horizontal ? bar.invertedAppearance != (bar.direction == Qt::RightToLeft) : !bar.invertedAppearance;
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
                const QRect arrow = part(SC_ToolButtonMenu);
                const bool split = button->features & QStyleOptionToolButton::MenuButtonPopup;
                const bool menu = split || button->features & QStyleOptionToolButton::HasMenu;
                if (menu)
                    if (const TCustomSkin *dropDown = split ? skin("drop-down") : skin("glyph", "down"))
                        drawPart(painter, *dropDown, arrow, state);
                QStyleOptionToolButton label(*button);
                label.rect = menu ? visualRect(option->direction, option->rect, option->rect.adjusted(0, 0, -arrow.width(), 0)) : option->rect;
                return drawControl(CE_ToolButtonLabel, &label, painter, widget);
            }
        break;
    case CC_ComboBox:
        if (const auto combo = qstyleoption_cast<const QStyleOptionComboBox *>(option))
            if (const TCustomSkin *found = skin("combobox", widget)) {
                TDrawState state = stateOf(*option);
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
                if (spin->frame)
                    drawPart(painter, *found, option->rect, {.Enabled = bool(option->state & State_Enabled),
                        .Hot = bool(option->state & State_MouseOver), .Focused = bool(option->state & State_HasFocus)});
                if (spin->buttonSymbols == QAbstractSpinBox::NoButtons)
                    return;
                for (const auto &[which, able, name] : {std::tuple(SC_SpinBoxUp, QAbstractSpinBox::StepUpEnabled, "sorted up"),
                         std::tuple(SC_SpinBoxDown, QAbstractSpinBox::StepDownEnabled, "sorted down")}) {
                    TDrawState state = partState(which);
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
        if (const auto slider = qstyleoption_cast<const QStyleOptionSlider *>(option);
            slider && (slider->subControls & SC_SliderTickmarks) == 0)
            if (const TCustomSkin *found = skin("slider", widget)) {
                const QRect groove = part(SC_SliderGroove);
                const QPoint middle = groove.center();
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
                if (box->text.isEmpty())
                    return;
                drawPart(painter, *found, QRect(option->rect.topLeft(), QSize(option->rect.width(), found->MinimumSize.height())), state,
                    tiItems, eiNcClient);
                if (option->subControls & SC_GroupBoxCheckBox) {
                    QStyleOptionButton check;
                    check.QStyleOption::operator=(*option);
                    check.rect = part(SC_GroupBoxCheckBox);
                    drawPrimitive(PE_IndicatorCheckBox, &check, painter, nullptr);
                }
                return drawLabel(painter, *found, part(SC_GroupBoxLabel), state, {box->text, {}, {}, Qt::AlignLeft}, *option, widget);
            }
        break;
    case CC_TitleBar:
        if (const auto bar = qstyleoption_cast<const QStyleOptionTitleBar *>(option))
            if (const TCustomSkin *found = skin("title", widget)) {
                drawPart(painter, *found, option->rect, {.Selected = bool(bar->titleBarState & Qt::WindowActive)});
                drawLabel(painter, *found, inside(part(SC_TitleBarLabel), *found), {}, {bar->text, {}, {}, Qt::AlignLeft}, *option, widget);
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
    const struct { SubControl part; const char *picture; } buttons[] = {
        {bar ? SC_TitleBarMinButton : SC_MdiMinButton, "minimize"}, {bar ? SC_TitleBarMaxButton : SC_None, "maximize"},
        {bar ? SC_TitleBarNormalButton : SC_MdiNormalButton, "restore"}, {bar ? SC_TitleBarCloseButton : SC_MdiCloseButton, "close"},
    };
    for (const auto &button : buttons) {
        const QRect rect = option.subControls & button.part ? subControlRect(control, &option, button.part, widget) : QRect();
        if (rect.isEmpty())
            continue;
        TDrawState state{.Enabled = bool(option.state & State_Enabled)};
        state.Hot = option.activeSubControls & button.part && option.state & State_MouseOver;
        state.Down = option.activeSubControls & button.part && option.state & State_Sunken;
        if (const TCustomSkin *found = skin("toolbutton"))
            drawPart(painter, *found, rect, state);
        if (const TCustomSkin *found = skin("glyph", button.picture))
            drawPart(painter, *found, rect, state);
    }
}

QIcon TSkinStyle::standardIcon(StandardPixmap picture, const QStyleOption *option, const QWidget *widget) const
{
    const QIcon own = skinIcon(picture);
    return own.isNull() ? QProxyStyle::standardIcon(picture, option, widget) : own;
}

QPixmap TSkinStyle::standardPixmap(StandardPixmap picture, const QStyleOption *option, const QWidget *widget) const
{
    const QIcon own = skinIcon(picture);
    if (own.isNull())
        return QProxyStyle::standardPixmap(picture, option, widget);
    const bool message = picture >= SP_MessageBoxInformation && picture <= SP_MessageBoxQuestion;
    return own.pixmap(pixelMetric(message ? PM_MessageBoxIconSize : PM_SmallIconSize));
}

// Chosen items keep their pictures; disabled ones fade.
QPixmap TSkinStyle::generatedIconPixmap(QIcon::Mode mode, const QPixmap &pixmap, const QStyleOption *) const
{
    if (mode != QIcon::Disabled)
        return pixmap;
    QPixmap faded(pixmap.size());
    faded.setDevicePixelRatio(pixmap.devicePixelRatio());
    faded.fill(Qt::transparent);
    QPainter painter(&faded);
    painter.setOpacity(0.45);
    painter.drawPixmap(0, 0, pixmap);
    return faded;
}

QPalette TSkinStyle::standardPalette() const
{
    const struct { QPalette::ColorRole role; const char *color; } roles[] = {
        {QPalette::Window, "window"}, {QPalette::Base, "paper"}, {QPalette::AlternateBase, "paper"}, {QPalette::Button, "paper"},
        {QPalette::WindowText, "ink"}, {QPalette::Text, "ink"}, {QPalette::ButtonText, "ink"}, {QPalette::HighlightedText, "ink"},
        {QPalette::Highlight, "select"}, {QPalette::PlaceholderText, "ink3"}, {QPalette::Link, "accent"},
        {QPalette::LinkVisited, "accent"}, {QPalette::ToolTipBase, "ink"}, {QPalette::ToolTipText, "paper"},
        {QPalette::Light, "paper"}, {QPalette::Midlight, "hair"}, {QPalette::Mid, "edge"}, {QPalette::Dark, "field"},
        {QPalette::Shadow, "ink2"}, {QPalette::BrightText, "paper"},
    };
    QPalette palette = QProxyStyle::standardPalette();
    for (const auto &[role, name] : roles)
        if (const QColor color = SkinManager().getColor(name); color.isValid())
            palette.setColor(role, color);
    const QColor off = SkinManager().getColor("ink3"), offBase = SkinManager().getColor("window");
    if (off.isValid())
        for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::Link})
            palette.setColor(QPalette::Disabled, role, off);
    if (offBase.isValid())
        palette.setColor(QPalette::Disabled, QPalette::Base, offBase);
    return palette;
}

void TSkinStyle::polish(QApplication *application)
{
    QProxyStyle::polish(application);
    QApplication::setPalette(standardPalette());
    QApplication::setFont(getStyle("text")->Normal.Font);
    QApplication::setFont(getStyle("header")->Normal.Font, "QHeaderView");
    QApplication::setFont(getStyle("tooltip")->Normal.Font, "QTipLabel");
}

void TSkinStyle::polish(QWidget *widget)
{
    QProxyStyle::polish(widget);
    if (qobject_cast<QAbstractButton *>(widget) || widget->inherits("QComboBox") || widget->inherits("QAbstractSpinBox")
        || widget->inherits("QLineEdit") || widget->inherits("QScrollBar") || widget->inherits("QTabBar")
        || widget->inherits("QHeaderView") || isMemo(widget))
        widget->setAttribute(Qt::WA_Hover);
    // Round corners need a see-through window, which must be asked for before the window exists.
    if (widget->inherits("QMenu") || widget->inherits("QTipLabel"))
        widget->setAttribute(Qt::WA_TranslucentBackground);
    if (auto *table = qobject_cast<QTableView *>(widget))
        table->setShowGrid(false);
    if (auto *header = qobject_cast<QHeaderView *>(widget); header && header->defaultAlignment() == Qt::AlignCenter)
        header->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    if (auto *area = qobject_cast<QMdiArea *>(widget))
        area->setBackground(area->palette().window());
    if (auto *calendar = qobject_cast<QCalendarWidget *>(widget))
        for (const auto day : {Qt::Saturday, Qt::Sunday})
            calendar->setWeekdayTextFormat(day, {});
    if (const TCustomSkin *tip = widget->inherits("QTipLabel") ? skin("tooltip") : nullptr)
        widget->setContentsMargins(tip->getMargins(eiClient, tiItems));
    if (widget->inherits("QStatusBar") && !widget->property("style").isValid())
        widget->setProperty("style", "status");
    if (widget->inherits("QMessageBox") && !widget->property("skin").isValid())
        widget->setProperty("skin", "message");
    if (widget->inherits("QLabel") && widget->parentWidget() && widget->parentWidget()->inherits("QStatusBar"))
        widget->setContentsMargins(8, 0, 8, 0);
    if (widget->objectName() == "qt_msgbox_label") // its first line stands beside the middle of the picture
        widget->setContentsMargins(0, 6, 0, 0);
    applyProperties(widget);
    widget->installEventFilter(this);
}

void TSkinStyle::unpolish(QWidget *widget)
{
    widget->removeEventFilter(this);
    QProxyStyle::unpolish(widget);
}

void TSkinStyle::applyProperties(QWidget *widget)
{
    if (!qobject_cast<QAbstractButton *>(widget) && !widget->property("skin").toString().isEmpty())
        widget->setAttribute(Qt::WA_StyledBackground);
    const QString name = widget->property("style").toString();
    if (name.isEmpty())
        return;
    const TSliceStyles &style = *getStyle(name);
    widget->setFont(style.Normal.Font);
    QPalette palette = widget->palette();
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        palette.setColor(QPalette::Active, role, style.Normal.Text);
        palette.setColor(QPalette::Inactive, role, style.Normal.Text);
        palette.setColor(QPalette::Disabled, role, style.Disabled.Text);
    }
    if (style.Normal.Color.isValid()) {
        palette.setColor(QPalette::Window, style.Normal.Color);
        widget->setAutoFillBackground(true);
    }
    widget->setPalette(palette);
}

bool TSkinStyle::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::DynamicPropertyChange) {
        const QByteArray name = static_cast<QDynamicPropertyChangeEvent *>(event)->propertyName();
        if (name == "skin" || name == "style") {
            auto *widget = static_cast<QWidget *>(watched);
            applyProperties(widget);
            widget->updateGeometry();
            widget->update();
        }
    } else if (event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease || event->type() == QEvent::WindowDeactivate) {
        // A window gets every Alt that no control took.
        const bool alt = event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Alt;
        if (auto *window = static_cast<QWidget *>(watched); window->isWindow() && alt != std::exchange(altIsDown, alt))
            for (QWidget *widget : window->findChildren<QWidget *>())
                widget->update();
    }
    return QProxyStyle::eventFilter(watched, event);
}

} // namespace zqStSkinFactory
