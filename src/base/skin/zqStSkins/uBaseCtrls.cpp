/*
 * Shows a control made of slices and executes the active ones by mouse or key. loadItems() copies
 * the slices from the skin or a template, and Realign() then fills in caption, image and style and
 * lays them out; a change of any of these leads back to one of the two. Mouse events find a slice
 * by its place and keep it in m_hot and m_pressed, which point into m_items and by which
 * paintEvent() chooses each slice's look. Clicks and keys both end in execute().
 */
#include "zqStSkins/uBaseCtrls.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include "zqStSkins/uSlicesFactory.h"
#include <QDynamicPropertyChangeEvent>
#include <QKeyEvent>
#include <QPainter>

namespace zqStSkins {
namespace {

// Every slice, those in groups too.
template<class Visit>
void visit(const TSlices &slices, Visit call)
{
    // A group is visited before its children.
    for (const auto &slice : slices) {
        call(*slice);
        if (const auto group = dynamic_cast<const TGroupSlice *>(slice.get()))
            visit(group->Children, call);
    }
}

} // namespace

TstCtrls::TstCtrls(const QString &skinClass, const QString &itemsTemplate, QWidget *parent)
    : QWidget(parent), m_skinClass(skinClass), m_template(itemsTemplate)
{
    setMouseTracking(true);
    setAttribute(Qt::WA_Hover);
    // The items are copies, so a change of the skin reaches them only by loading again.
    connect(&SkinManager(), &TSkinManager::Changed, this, &TstCtrls::loadItems);
    loadItems();
}

const TCustomSkin *TstCtrls::skinObject() const
{
    return SkinManager().getSkin(m_skinClass, property("skin").toString());
}

void TstCtrls::loadItems()
{
    // Both point into the slices that are replaced below.
    m_hot = m_pressed = nullptr;
    const TCustomSkin *skin = skinObject();
    const bool helpLink = property("skin").toString().compare("helplink", Qt::CaseInsensitive) == 0;
    // Items of the skin itself win over the template, and the skin "helplink" replaces the
    // template that the constructor was given.
    const TSlices *found = skin && !skin->getSlices(eiClient, tiItems).isEmpty()
        ? &skin->getSlices(eiClient, tiItems) : SkinManager().getTemplateSlices(helpLink ? "helplink" : m_template);
    // A copy, since Realign() writes this control's caption, image and styles into the slices.
    m_items = found ? *found : TSlices();
    Realign();
}

void TstCtrls::SetCaption(const QString &caption)
{
    m_caption = caption;
    Realign();
}

void TstCtrls::SetImage(const QIcon &image)
{
    m_image = image;
    Realign();
}

void TstCtrls::Realign()
{
    const QString style = property("style").toString();
    bool active = false;
    visit(m_items, [&](TSlice &slice) {
        active |= slice.Active.has_value();
        // The property "style" overrides the style of every slice; without it only those that have
        // none get "text".
        if (!slice.Style || !style.isEmpty())
            slice.Style = getStyle(style.isEmpty() ? "text" : style);
        if (auto text = dynamic_cast<TStringSlice *>(&slice); text && slice.UID == "caption")
            text->Text = m_caption;
        if (auto picture = dynamic_cast<TDibSlice *>(&slice); picture && slice.UID == "image") {
            picture->Picture = m_image;
            picture->Visible = !m_image.isNull();
        }
    });
    // Without an active slice there is nothing to press by key, so Tab passes the control by.
    setFocusPolicy(active ? Qt::StrongFocus : Qt::NoFocus);
    const TCustomSkin *skin = skinObject();
    RealignSlices(skin ? rect().marginsRemoved(skin->getMargins(eiClient, tiItems)) : rect(), m_items);
    updateGeometry();
    update();
}

QSize TstCtrls::sizeHint() const
{
    const TCustomSkin *skin = skinObject();
    const QSize size = CalcSlicesSize(m_items, {0, 0});
    // Adds the margins that Realign() takes off, so that the items fit at this size.
    return skin ? size.grownBy(skin->getMargins(eiClient, tiItems)).expandedTo(skin->MinimumSize) : size;
}

bool TstCtrls::event(QEvent *event)
{
    // Another skin may bring other items; for any other property, "style" among them, filling in
    // and placing the present ones is enough.
    if (event->type() == QEvent::DynamicPropertyChange)
        static_cast<QDynamicPropertyChangeEvent *>(event)->propertyName() == "skin" ? loadItems() : Realign();
    else if (event->type() == QEvent::Leave)
        setHot(nullptr);
    return QWidget::event(event);
}

void TstCtrls::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const TDrawState state{.Enabled = isEnabled(), .Hot = underMouse(), .Focused = hasFocus()};
    if (const TCustomSkin *skin = skinObject())
        for (const auto part : {eiNcClient, eiClient, eiFocus})
            if (const TSlices &slices = skin->getSlices(part, tiBody); part != eiFocus || hasFocus()) {
                // These slices are the skin's own, not copies, so they are placed for this
                // control's size each time before they are drawn.
                RealignSlices(rect(), slices);
                DrawSlices(painter, slices, state);
            }
    DrawSlices(painter, m_items, [&](const TSlice &slice) {
        // Hot and Down belong to single items, unlike in the skin's body above. A pressed item
        // looks down only while the mouse is on it.
        TDrawState own = state;
        own.Hot = &slice == m_hot;
        own.Down = &slice == m_pressed && &slice == m_hot;
        return own;
    });
}

void TstCtrls::resizeEvent(QResizeEvent *)
{
    Realign();
}

void TstCtrls::setHot(TSlice *slice)
{
    // Mouse moves within one slice end here and cause no repaint.
    if (slice == std::exchange(m_hot, slice))
        return;
    const TSliceDraw *drawer = slice ? GetDrawer(*slice) : nullptr;
    setCursor(drawer ? drawer->getCursor() : Qt::ArrowCursor);
    update();
}

void TstCtrls::mouseMoveEvent(QMouseEvent *event)
{
    setHot(HitTestSlice(event->position().toPoint(), m_items));
}

// One that waits for a double click alone is executed at once, the others when they are released.
void TstCtrls::press(const QMouseEvent &event, TActiveSlice::TExecuteType by)
{
    TSlice *const slice = HitTestSlice(event.position().toPoint(), m_items);
    setHot(slice);
    update();
    m_pressed = nullptr;
    // Active is read without a test, so HitTestSlice() has to give an active slice or null. Button
    // and modifiers matter for a single click only. The second press of a double click does
    // nothing to a slice with etClick alone, which is thus executed once.
    if (!slice || !(slice->Active->ExecuteTypes & by)
        || (by == TActiveSlice::etClick && !slice->Active->IsMouse(event.button(), event.modifiers())))
        return;
    if (slice->Active->ExecuteTypes & TActiveSlice::etClick)
        m_pressed = slice;
    else
        execute(slice);
}

void TstCtrls::mousePressEvent(QMouseEvent *event)
{
    press(*event, TActiveSlice::etClick);
}

void TstCtrls::mouseDoubleClickEvent(QMouseEvent *event)
{
    press(*event, TActiveSlice::etDblClick);
}

void TstCtrls::mouseReleaseEvent(QMouseEvent *event)
{
    // The press is over before execute() runs foreign code. Releasing the button elsewhere cancels
    // the click.
    TSlice *const pressed = std::exchange(m_pressed, nullptr);
    update();
    if (pressed && pressed == HitTestSlice(event->position().toPoint(), m_items))
        execute(pressed);
}

void TstCtrls::keyPressEvent(QKeyEvent *event)
{
    const QKeySequence keys(event->keyCombination());
    const bool press = keys == QKeySequence(Qt::Key_Space) || keys == QKeySequence(Qt::Key_Return) || keys == QKeySequence(Qt::Key_Enter);
    TSlice *found = nullptr;
    visit(m_items, [&](TSlice &slice) {
        // The first visible slice that fits wins. Space, Return and Enter fit any slice with
        // etKeyDown, whatever its ShortCut.
        if (!found && slice.Active && slice.Active->ExecuteTypes & TActiveSlice::etKeyDown && slice.Visible
            && (press || slice.Active->ShortCut == keys))
            found = &slice;
    });
    // Keys that no slice takes go on to the base class, which lets the parent have them.
    if (found)
        execute(found);
    else
        QWidget::keyPressEvent(event);
}

void TstCtrls::execute(TSlice *slice)
{
    // The slice is used again for the signal, so the event must not destroy it, as reloading the
    // items would.
    if (const auto event = SkinManager().GetEvent(slice->EventID))
        event(this, *slice);
    Q_EMIT ActiveSliceExecute(*slice);
}

} // namespace zqStSkins

#include "moc_uBaseCtrls.cpp"
