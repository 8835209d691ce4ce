/*
 * Registers drawers that build a QStyleOption from a slice's state and let the desktop's style
 * paint it. Each name joins an option type with a paint function, which is an instance of
 * primitive or control for one Qt element; TNativeDraw fills in state and rect, and for tabs the
 * position, and calls it. Name and function are tied together in RegisterNativeDrawers, so a
 * further look for an existing option type needs one more line there.
 */
#include "zqStSkinFactory/uNativeSliceDrawers.h"
#include "zqStSkins/uSlicesFactory.h"
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOption>

namespace zqStSkinFactory {

using namespace zqStSkins;

namespace {

const QStyle &desktopStyle()
{
    // Made at the first use and never deleted, so the reference stays valid to the end of the
    // program.
    static const QStyle &style = *new QProxyStyle; // has the desktop's style beneath it, whatever the application wears
    return style;
}

QStyle::State styleState(const TDrawState &state)
{
    // Something selected looks pressed until the mouse is over it; then it rises, and only Down
    // sinks it again. What is disabled is never sunken.
    const bool down = state.Enabled && (state.Down || (state.Selected && !state.Hot));
    QStyle::State flags = down ? QStyle::State_Sunken : QStyle::State_Raised;
    flags.setFlag(QStyle::State_Enabled, state.Enabled);
    flags.setFlag(QStyle::State_MouseOver, state.Enabled && state.Hot);
    flags.setFlag(QStyle::State_Selected, state.Selected);
    flags.setFlag(QStyle::State_HasFocus, state.Focused);
    return flags;
}

template<class Option>
class TNativeDraw : public TSliceDraw
{
public:
    using Paint = void (*)(const Option &option, QPainter &painter);

    TNativeDraw(Paint paint, QMargins beyond) : m_paint(paint), m_beyond(beyond) {}
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        Option option;
        option.state = styleState(state);
        option.rect = rect.marginsRemoved(slice.Margins).marginsAdded(m_beyond);
        if constexpr (std::is_same_v<Option, QStyleOptionTab>) {
            const bool first = state.Flags & TDrawState::First, last = state.Flags & TDrawState::Last;
            option.position = first && last ? Option::OnlyOneTab : first ? Option::Beginning : last ? Option::End : Option::Middle;
        }
        painter.save();
        // The option's rect may reach past the slice. A slice 20 wide with 10 beyond its right is
        // painted as a button 30 wide, and the clip cuts off the last 10 with the right-hand edge,
        // so that two slices can join into one button.
        painter.setClipRect(rect, Qt::IntersectClip);
        m_paint(option, painter);
        painter.restore();
    }

private:
    Paint m_paint;
    QMargins m_beyond; // what lies outside the slice, as the other half of a button
};

template<QStyle::PrimitiveElement element>
void primitive(const QStyleOption &option, QPainter &painter)
{
    desktopStyle().drawPrimitive(element, &option, &painter);
}

template<QStyle::ControlElement element, class Option>
void control(const Option &option, QPainter &painter)
{
    desktopStyle().drawControl(element, &option, &painter);
}

template<class Option>
void add(const char *name, void (*paint)(const Option &, QPainter &), QMargins beyond = {})
{
    RegisterDrawer(TSlice::Name, name, std::make_unique<TNativeDraw<Option>>(paint, beyond));
}

} // namespace

void RegisterNativeDrawers()
{
    const auto button = control<QStyle::CE_PushButtonBevel, QStyleOptionButton>;
    add("xpButton", button);
    add("xpButton combo left", button, {0, 0, 10, 0});
    add("xpButton combo right", button, {15, 0, 0, 0});
    add("xpGroupbox", primitive<QStyle::PE_FrameGroupBox>);
    add("xpGroupbox header", control<QStyle::CE_DockWidgetTitle, QStyleOptionDockWidget>);
    add("xpTab item", control<QStyle::CE_TabBarTabShape, QStyleOptionTab>);
    add("xpTab body", primitive<QStyle::PE_FrameTabWidget>);
    add("xpScroll left", primitive<QStyle::PE_IndicatorArrowLeft>);
    add("xpScroll right", primitive<QStyle::PE_IndicatorArrowRight>);
    add("xpToolbar", control<QStyle::CE_ToolBar, QStyleOptionToolBar>);
    add("xpToolbar button", primitive<QStyle::PE_PanelButtonTool>);
    add("xpTaskbar", primitive<QStyle::PE_PanelMenuBar>);
}

} // namespace zqStSkinFactory
