/*
 * Draws the cells of a TTree and handles clicks, keys, tool tips and editors in them. Most of it
 * rests on Parts, which takes a cell from the model and works out where its mark, pictures, bar,
 * text, change, end text and explanation stand. Painting, links, tool tips and clicks build Parts
 * anew from the cell's rectangle, so a click finds things where they were drawn. A tick goes
 * through toggle() to the model, or by a signal to the tool when the mark is the cell's own.
 */
#include "zqStSkinTree/uTreeDraw.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkinTree/CellExport.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include <QAbstractSpinBox>
#include <QComboBox>
#include <QCoreApplication>
#include <QHelpEvent>
#include <QLineEdit>
#include <QPainter>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QTextLayout>
#include <QTextDocument>
#include <QToolTip>
#include <QtMath>

using namespace zqStSkins;

namespace zqStSkinTree {

namespace {

// A check mark takes the same square as a picture. widestNumber is the least that a bar leaves
// free for the number beside it.
constexpr int rowHeight = 24, margin = 8, space = 6, pictureSize = 16, markWidth = 11, widestNumber = 56;

// The cell's own style goes before that of a link, and this before those of groups and plain rows.
// The three common ones are looked up once, as this runs for every cell that is laid out.
const TSliceStyles &styleOf(const TNode &row, const QString &style, const QString &address)
{
    static const TSliceStyles *const plain = getStyle("row"), *const group = getStyle("GroupNode"), *const link = getStyle("a");
    return !style.isEmpty()         ? *getStyle(style)
        : !address.isEmpty()        ? *link
        : !row.children().empty()   ? *group
                                    : *plain;
}

// A number, or the dash that stands for none.
bool isFigure(const TCell &cell)
{
    return TBaseVirtualTree::isNumber(cell.value) || cell.text == u'-';
}

QString numberOf(const TChange &change)
{
    return change.by ? QLocale().toString(change.by) : QString();
}

// "(▲3)", or the mark alone where there is no more room
void drawChange(QPainter &painter, const QRect &rect, const TChange &change, const QFont &font, bool enabled)
{
    const QColor text = SkinManager().getColor(enabled ? "ink2" : "ink3");
    const QColor mark = enabled ? ColorOfChange(change) : text;
    double left = rect.left();
    // Parts gives no more than markWidth when only the mark fits. Otherwise "(" stands left and
    // "3)" right, with the mark after the bracket.
    if (rect.width() > markWidth) {
        painter.setFont(font);
        painter.setPen(text);
        painter.drawText(rect, Qt::AlignLeft | Qt::AlignVCenter, "(");
        painter.drawText(rect, Qt::AlignRight | Qt::AlignVCenter, numberOf(change) + u')');
        left += QFontMetrics(font).horizontalAdvance(u'(');
    }
    const QPointF middle(left + markWidth / 2.0, QRectF(rect).center().y() + 0.5);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(mark);
    // On the screen y grows downward. For Up the base lies at 2 and the tip at -2.5, so the
    // triangle points up.
    const double up = change.kind == TChange::Up ? -1 : 1;
    if (change.kind == TChange::Up || change.kind == TChange::Down)
        painter.drawPolygon(QPolygonF{{-4, -2 * up}, {4, -2 * up}, {0, 2.5 * up}}.translated(middle));
    else
        painter.drawRect(QRectF(middle + QPointF(-3.5, -0.5), QSizeF(7, 1)));
    // Added and Removed share the level stroke; the upright one makes it a plus.
    if (change.kind == TChange::Added)
        painter.drawRect(QRectF(middle + QPointF(-0.5, -3.5), QSizeF(1, 7)));
    painter.restore();
}

} // namespace

void DrawCellSlices(QPainter &painter, const QRect &rect, const TSlices &slices, const TDrawState &state)
{
    // Several cells may share the slices, so they are aligned to this one before each drawing, and
    // before their bounds are cut.
    RealignSlices(rect, slices);
    for (const auto &slice : slices)
        if (dynamic_cast<const TStringSlice *>(slice.get()))
            slice->Bounds &= rect; // so it ends with an ellipsis
    painter.save();
    // Slices without text have no ellipsis and are simply cut off at the cell's edge.
    painter.setClipRect(rect, Qt::IntersectClip);
    DrawSlices(painter, slices, state);
    painter.restore();
}

// Where everything stands in a cell. Text is shaped once, since that takes most of the time.
struct TTreeDraw::Parts
{
    Parts(const TTreeDraw &draw, const QRect &rect, const QModelIndex &index);

    TCell cell;
    const TSliceStyles *style;
    // In the coordinates of the rectangle that was given. An empty one means that the cell has no
    // such part or no room for it.
    QRect check, pictures, bar, text, change, end, below;
    QTextLayout line, explanation;
    int textWidth = 0; // all of the text would need
    int width = 0;     // all of the cell
};

namespace {

// Sets the text in lines of that width, below each other; the result is their height.
int wrap(QTextLayout &text, int width)
{
    double height = 0;
    text.setCacheEnabled(true);
    text.beginLayout();
    // An invalid line means that the text is used up. A line needs its width before its height can
    // be added.
    for (QTextLine line = text.createLine(); line.isValid(); line = text.createLine()) {
        line.setLineWidth(width);
        line.setPosition({0, height});
        height += line.height();
    }
    text.endLayout();
    return qCeil(height);
}

double shape(QTextLayout &line)
{
    line.setCacheEnabled(true);
    line.beginLayout();
    // Without a width nothing wraps. Such a line is laid out in endLayout(), so its width is read
    // after that.
    const QTextLine shaped = line.createLine();
    line.endLayout();
    return shaped.naturalTextWidth();
}

// Shortens as QFontMetrics::elidedText() does, from the shaped text.
QString elided(const QTextLayout &line, double width)
{
    const QString text = line.text();
    const QFontMetrics metrics(line.font());
    // What matters in an address is its site and its page.
    const bool middle = text.contains("://");
    // From right to left x falls as the position grows, so the cuts below wouldn't fit.
    if (text.isRightToLeft())
        return metrics.elidedText(text, Qt::ElideRight, int(width));
    const QTextLine shaped = line.lineAt(0);
    const double room = qMax(0.0, width - metrics.horizontalAdvance(u'…'));
    const auto at = [&shaped](double x) { return shaped.xToCursor(x, QTextLine::CursorOnCharacter); };
    // An address 500 wide in a room of 200, with an ellipsis of 10, keeps 95 at both ends: what
    // lies before 95 and what follows 405. The + 1 leaves out the character that 405 cuts through.
    return text.left(at(middle ? room / 2 : room)) + u'…' + (middle ? text.mid(at(shaped.naturalTextWidth() - room / 2) + 1) : "");
}

} // namespace

TTreeDraw::TTreeDraw(TTree &tree) : QStyledItemDelegate(&tree), m_tree(tree)
{
    // Double clicks arrive at the viewport, where eventFilter() looks for those on a check mark.
    tree.viewport()->installEventFilter(this);
}

// Where no row has children, none needs the room of the mark that opens them.
QRect TTreeDraw::cellRect(const QRect &rect, const QModelIndex &index) const
{
    const TNode *above = m_tree.Items().node(index)->parent();
    // Asked of the row's own siblings, so one level may be flush while another keeps the room.
    // With an indentation of 20 a flush cell starts 20 further left.
    const bool flat = index.column() == 0 && m_tree.rootIsDecorated() && !(above ? above : m_tree.Root())->hasGroups();
    return rect.adjusted(flat ? -m_tree.indentation() : 0, 0, 0, 0);
}

// The cell must be the first member, since style and line are built from it. Then the widths are
// measured, cut down where room is short, and handed out from left to right.
TTreeDraw::Parts::Parts(const TTreeDraw &draw, const QRect &rect, const QModelIndex &index)
    : cell(draw.m_tree.Items().cell(*draw.m_tree.Items().node(index), index.column())),
      style(&styleOf(*draw.m_tree.Items().node(index), cell.style, cell.link)), line(cell.text, style->Normal.Font)
{
    const TBaseVirtualTree &items = draw.m_tree.Items();
    const Qt::Alignment align = cell.align ? cell.align : items.columns()[size_t(index.column())].align;
    // The state that the model keeps for the row goes before a mark of the cell's own.
    if (items.hasCheck(index))
        cell.check = items.node(index)->check();
    // Only this copy loses them, so that nothing is measured or drawn beside the slices.
    if (cell.slices) {
        cell.text.clear();
        cell.pictures.clear();
    }
    // Matches a path that starts with a slash, or a text without blanks that has a dot before a
    // letter: example.org/a does, "see b.c" doesn't.
    static const QRegularExpression address("^(/|(?=\\S++$)\\S+\\.[A-Za-z])");
    if (cell.text.contains(address)) { // it stands from left to right, also that of a page with an Arabic name
        QTextOption option;
        option.setTextDirection(Qt::LeftToRight);
        line.setTextOption(option);
    }
    const QFontMetrics metrics(line.font());
    textWidth = cell.text.isEmpty() ? 0 : qCeil(shape(line));
    const int checkWidth = cell.check ? pictureSize + space : 0;
    // A picture brings the space after it, which the last one drops when no text follows. Two
    // pictures take 44 before a text and 38 alone.
    const int count = int(cell.pictures.size()), gap = count && cell.text.isEmpty() ? space : 0;
    const int picturesWidth = count * (pictureSize + space) - gap;
    int changeWidth = cell.change.kind == TChange::None ? 0
        : metrics.horizontalAdvance(u'(' + numberOf(cell.change) + u')') + markWidth + space;
    const int endWidth = cell.end.text.isEmpty() ? 0 : metrics.horizontalAdvance(cell.end.text) + 2 * space;
    int others = checkWidth + picturesWidth + changeWidth + endWidth;
    // Numbers stand below each other, with or without a change beside them.
    const bool column = !(align & (Qt::AlignRight | Qt::AlignHCenter)) && isFigure(cell);
    // A left-aligned 4 gets the room of three digits, at whose right end drawText() puts it, so it
    // ends below 27 and 350.
    const int wanted = column ? qMax(textWidth, 3 * metrics.horizontalAdvance(u'0')) : textWidth;
    width = others + wanted + 2 * margin;

    QRect inner = draw.cellRect(rect, index).adjusted(margin, 0, -margin, 0);
    // A change of 45 beside a text of 30 doesn't fit into 60, so it shrinks to 17, the mark with
    // its space; 47 fits and the second round leaves it. The padding to three digits isn't
    // counted, so it is given up before the change.
    for (const int less : {space + markWidth, 0}) // a figure matters more than its change, which keeps only the mark, then goes
        if (isFigure(cell) && changeWidth > less && others + textWidth > inner.width())
            others -= std::exchange(changeWidth, less) - less;
    // In a higher row all but the explanation stays on the first line. Slices use the full height.
    if (!draw.m_tree.uniformRowHeights() && !cell.slices)
        inner.setHeight(qMin(rowHeight, inner.height()));
    // Slices take all the room that is left. A text gets what it wants, or less, and then
    // drawText() shortens it.
    const int room = qMax(0, inner.width() - others), given = cell.slices ? room : qMin(wanted, room);
    int left = inner.left();
    if (cell.check && align & Qt::AlignHCenter && others + wanted == checkWidth) // nothing but the mark
        left += (inner.width() - pictureSize) / 2;
    // Moves left on by what it hands out, so the order of the calls is the order on the screen.
    const auto place = [&](int width) { return QRect(std::exchange(left, left + width), inner.top(), width, inner.height()); };
    // The space after the mark is cut off, so a click there doesn't toggle it.
    check = place(checkWidth).adjusted(0, 0, checkWidth ? -space : 0, 0);
    // Alignment moves pictures, text and change together, while the check mark stays where it is.
    left += align & Qt::AlignRight ? room - given : align & Qt::AlignHCenter ? (room - given) / 2 : 0;
    pictures = place(picturesWidth);
    text = place(given);
    // Without its space a bare mark is exactly markWidth wide, which drawChange() and helpEvent()
    // test for.
    change = place(changeWidth).adjusted(changeWidth ? space : 0, 0, 0, 0);
    // Stands at the cell's right edge however the text is aligned. The first 2 * space of its
    // width are the gap before it.
    if (endWidth)
        end = inner.adjusted(inner.width() - endWidth + 2 * space, 0, 0, 0);
    // With a room of 200 and a text of 40, a bar of 0.5 gets (200 - 56 - 6) / 2 = 69. In a narrow
    // cell the width can fall below zero, and paint() then draws no bar.
    if (cell.bar > 0)
        bar = QRect(inner.left() + checkWidth, inner.top() + 8, qRound((room - qMax(wanted, widestNumber) - space) * cell.bar),
            inner.height() - 16);
    if (!cell.below.isEmpty() && !draw.m_tree.uniformRowHeights()) {
        // QTextLayout starts a new line at this separator but not at a newline.
        explanation.setText(QString(cell.below).replace(u'\n', QChar::LineSeparator));
        explanation.setFont(getStyle("smalltext")->Normal.Font);
        // Without a newline the index is -1, and a leading one gives 0: in both cases there is no
        // heading.
        if (const int heading = int(cell.below.indexOf(u'\n')); heading > 0) { // the first of several paragraphs
            QTextCharFormat format;
            format.setForeground(getStyle("snippet_header")->Normal.Text);
            explanation.setFormats({{0, heading, format}});
        }
        // The height is known only when the text has been wrapped to this width.
        below = QRect(text.left(), inner.bottom() - 2, inner.right() - text.left(), 0);
        below.setHeight(wrap(explanation, below.width()));
    }
}

void TTreeDraw::paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const QStyle *style = m_tree.style();
    // Background and selection go first, as the rest is drawn over them.
    style->drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, &m_tree);
    Parts parts(*this, option.rect, index);
    const TCell &cell = parts.cell;
    TDrawState state;
    state.Enabled = m_tree.isEnabled();
    state.Selected = option.state & QStyle::State_Selected;
    const auto square = [](const QRect &rect) {
        return QRect(rect.left(), rect.top() + (rect.height() - pictureSize) / 2, pictureSize, pictureSize);
    };
    if (!parts.check.isEmpty()) {
        QStyleOptionViewItem check(option);
        // Parts gives the mark a rectangle only when the cell has a state, so there is one to read
        // here.
        const Qt::CheckState checked = *cell.check;
        check.rect = square(parts.check);
        // Hover and focus belong to the cell or row, not to its mark.
        check.state &= ~(QStyle::State_MouseOver | QStyle::State_HasFocus);
        check.state |= checked == Qt::Checked ? QStyle::State_On
            : checked == Qt::Unchecked        ? QStyle::State_Off
                                              : QStyle::State_NoChange;
        if (m_tree.Items().hasRadios())
            check.state &= ~QStyle::State_Selected;
        style->drawPrimitive(m_tree.Items().hasRadios() ? QStyle::PE_IndicatorRadioButton : QStyle::PE_IndicatorItemViewItemCheck,
            &check, painter, &m_tree);
    }
    QRect picture = square(parts.pictures);
    for (const QIcon &icon : cell.pictures) {
        // An open row shows the On variant of its icons, if they have one.
        DrawPicture(*painter, picture, icon, SkinManager().getColor(!state.Enabled ? "ink3" : state.Selected ? "accent" : "ink2"),
            state.Enabled ? QIcon::Normal : QIcon::Disabled, m_tree.Items().node(index)->isOpen() ? QIcon::On : QIcon::Off);
        picture.translate(pictureSize + space, 0);
    }
    if (parts.bar.width() > 0)
        painter->fillRect(parts.bar, SkinManager().getColor(state.Enabled ? "accent" : "edge"));
    if (!parts.below.isEmpty()) {
        painter->setPen(getStyle("smalltext")->at(state).Text);
        parts.explanation.draw(painter, parts.below.topLeft());
    }
    if (cell.slices)
        DrawCellSlices(*painter, parts.text, *cell.slices, state);
    if (!cell.text.isEmpty())
        drawText(*painter, parts, state, option.state & QStyle::State_MouseOver);
    if (!cell.end.text.isEmpty()) {
        // State_MouseOver speaks for more than this part, so the pointer's own place decides
        // whether the end text is hot.
        const bool hot = option.state & QStyle::State_MouseOver && !cell.end.link.isEmpty() && isUnderMouse(parts.end);
        const TSliceStateStyle &look = styleOf(*m_tree.Items().node(index), cell.end.style, cell.end.link)
            .at({.Enabled = state.Enabled, .Selected = state.Selected, .Hot = hot});
        painter->setFont(look.Font);
        painter->setPen(look.Text);
        painter->drawText(parts.end, Qt::AlignLeft | Qt::AlignVCenter, cell.end.text);
    }
    if (!parts.change.isEmpty())
        drawChange(*painter, parts.change, cell.change, parts.line.font(), state.Enabled);
}

bool TTreeDraw::isUnderMouse(const QRect &rect) const
{
    return rect.contains(m_tree.viewport()->mapFromGlobal(QCursor::pos()));
}

// The state is a copy, so that it becomes hot for this text alone and not for the rest of the
// cell.
void TTreeDraw::drawText(QPainter &painter, Parts &parts, TDrawState state, bool hot) const
{
    const QRect &rect = parts.text;
    state.Hot = hot && !parts.cell.link.isEmpty() && isUnderMouse(rect);
    const TSliceStateStyle &look = parts.style->at(state);
    // On a selected row the selection's background stays in sight instead of the style's.
    if (look.Color.isValid() && !state.Selected)
        painter.fillRect(rect, look.Color);
    double width = parts.textWidth;
    // The shortened text is shaped again, because the layout draws what was last shaped and a
    // figure is placed by its new width.
    if (width > rect.width()) {
        parts.line.setText(elided(parts.line, rect.width()));
        width = shape(parts.line);
    } else if (state.Hot) {
        // The look under the mouse may have another font, and a layout with a new font must be
        // shaped anew.
        parts.line.setFont(look.Font);
        shape(parts.line);
    }
    painter.setPen(look.Text);
    // Figures end at the right of their room, so that units stand below units.
    const double left = isFigure(parts.cell) ? rect.width() - width : 0;
    parts.line.draw(&painter, rect.topLeft() + QPointF(left, (rect.height() - parts.line.lineAt(0).height()) / 2));
}

QSize TTreeDraw::sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    if (option.rect.width() < 0) { // QTreeView asks for a row's height alone, of thousands of rows at once
        const TCell cell = m_tree.Items().cell(*m_tree.Items().node(index), index.column());
        const QWidget *across = m_tree.indexWidget(index.siblingAtColumn(0)); // it counts also where that column isn't in sight
        // Slices and explanations get their height from the full layout below; for the rest no
        // text needs to be shaped.
        if (!cell.slices && cell.below.isEmpty())
            return {0, qMax(rowHeight, across ? across->minimumHeight() : 0)};
    }
    int width = m_tree.columnWidth(index.column());
    // The first column loses one indentation for each level, the row's own included. cellRect()
    // gives one back where the siblings are flat.
    if (index.column() == 0)
        for (QModelIndex level = index; level.isValid(); level = level.parent())
            width -= m_tree.indentation();
    // Laid out from the top at 0, so that the bottom of the explanation tells the height of the
    // row.
    const Parts parts(*this, QRect(0, 0, width, rowHeight), index);
    if (parts.cell.slices) {
        const QSize size = CalcSlicesSize(*parts.cell.slices, {parts.text.width(), QWIDGETSIZE_MAX});
        return {parts.width + size.width(), m_tree.uniformRowHeights() ? rowHeight : qMax(rowHeight, size.height() + space)};
    }
    return {parts.width, parts.below.isEmpty() ? rowHeight : parts.below.bottom() + 6};
}

// Takes a point of the viewport. Only the text's or the end text's own room counts, not the rest
// of the cell. A slice gives its event, or its UID when it has none.
QString TTreeDraw::linkAt(const QPoint &point) const
{
    const QModelIndex index = m_tree.indexAt(point);
    if (!index.isValid())
        return {};
    const Parts parts(*this, m_tree.visualRect(index), index);
    if (parts.cell.slices) {
        RealignSlices(parts.text, *parts.cell.slices); // other rows may share them
        if (const TSlice *slice = HitTestSlice(point, *parts.cell.slices))
            return slice->EventID.isEmpty() ? slice->UID : slice->EventID;
    }
    return parts.text.contains(point) ? parts.cell.link : parts.end.contains(point) ? parts.cell.end.link : QString();
}

// False when the cell has no check mark.
bool TTreeDraw::toggle(const QModelIndex &index)
{
    // The role covers both the row's mark and one of the cell's own.
    const QVariant state = index.data(Qt::CheckStateRole);
    if (!state.isValid())
        return false;
    // A partly checked group becomes checked, not unchecked.
    const bool checked = state.value<Qt::CheckState>() != Qt::Checked;
    TBaseVirtualTree &items = m_tree.Items();
    if (items.hasCheck(index))
        return items.setData(index, checked ? Qt::Checked : Qt::Unchecked, Qt::CheckStateRole);
    // This only schedules the painting, so the tool can change its state in OnCellCheck before the
    // cell is drawn.
    m_tree.viewport()->update();
    Q_EMIT m_tree.OnCellCheck(items.node(index), index.column(), checked);
    return true;
}

bool TTreeDraw::editorEvent(QEvent *event, QAbstractItemModel *, const QStyleOptionViewItem &option, const QModelIndex &index)
{
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Space) {
        // Holds while the toggling sends its signals, and goes back to its old value at either way
        // out.
        const QScopedValueRollback byKey(m_tree.m_checksByKey, true);
        for (int column = 0; column < m_tree.Items().columnCount(); ++column) // keys choose a row: its first mark
            if (!m_tree.isColumnHidden(column) && toggle(index.siblingAtColumn(column)))
                return true;
    }
    if (event->type() != QEvent::MouseButtonRelease)
        return false;
    const auto mouse = static_cast<QMouseEvent *>(event);
    if (mouse->button() != Qt::LeftButton)
        return false;
    if (Parts(*this, option.rect, index).check.contains(mouse->position().toPoint()))
        return toggle(index);
    const QString link = linkAt(mouse->position().toPoint());
    // With Ctrl or Shift a click is for selecting, so it doesn't follow the link.
    if (!link.isEmpty() && !mouse->modifiers())
        m_tree.execute(index, link);
    // False leaves the click to the view as well.
    return false;
}

// Two quick clicks on a check mark are two clicks: they neither open nor edit its row.
bool TTreeDraw::eventFilter(QObject *object, QEvent *event)
{
    if (object != m_tree.viewport()) // an editor
        return QStyledItemDelegate::eventFilter(object, event);
    if (event->type() != QEvent::MouseButtonDblClick)
        return false;
    const auto mouse = static_cast<QMouseEvent *>(event);
    const QPoint point = mouse->position().toPoint();
    const QModelIndex index = m_tree.indexAt(point);
    if (!index.isValid() || !Parts(*this, m_tree.visualRect(index), index).check.contains(point))
        return false;
    // The view gets a plain press in place of the double click, and the release that follows
    // toggles the mark a second time in editorEvent(). The press runs through this filter too,
    // which lets it pass.
    QMouseEvent press(QEvent::MouseButtonPress, mouse->position(), mouse->globalPosition(), mouse->button(), mouse->buttons(), mouse->modifiers());
    QCoreApplication::sendEvent(object, &press);
    return true;
}

bool TTreeDraw::helpEvent(QHelpEvent *event, QAbstractItemView *, const QStyleOptionViewItem &option, const QModelIndex &index)
{
    if (event->type() != QEvent::ToolTip || !index.isValid())
        return false;
    const Parts parts(*this, option.rect, index);
    // At this width the change is down to its mark or gone, so its number has to be told here.
    const bool hidesChange = parts.cell.change.kind && parts.change.width() <= markWidth;
    QString whole = hidesChange ? parts.cell.text + u' ' + TextOfChange(parts.cell.change)
        : parts.textWidth > parts.text.width() ? parts.cell.text : QString();
    // A stranger's title stays text, and a picture's address that holds the whole picture doesn't cover the screen.
    if (Qt::mightBeRichText(whole) || parts.textWidth > 640)
        whole = zqStSkinCtrls::plain(whole);
    // The tool's own words go before the cut text. If both are empty, showText() hides a tip that
    // is still up.
    const QString text = parts.cell.toolTip.isEmpty() ? whole : parts.cell.toolTip;
    QToolTip::showText(event->globalPos(), text, m_tree.viewport(), option.rect);
    return true;
}

// Choices make a list to pick from. Otherwise the type of the value decides, not the text shown: a
// string gets a line, and an int Qt's spin box.
QWidget *TTreeDraw::createEditor(QWidget *parent, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const TColumn &column = m_tree.Items().columns()[size_t(index.column())];
    QWidget *editor;
    if (!column.choices.isEmpty()) {
        const auto box = new QComboBox(parent);
        box->addItems(column.choices);
        editor = box;
    } else {
        editor = index.data(Qt::EditRole).typeId() == QMetaType::QString ? new QLineEdit(parent)
                                                                         : QStyledItemDelegate::createEditor(parent, option, index);
    }
    if (const auto number = qobject_cast<QAbstractSpinBox *>(editor))
        number->setFrame(true); // without one the cell shows through
    // A screen reader can then say which column is being edited.
    if (editor)
        editor->setAccessibleName(column.caption);
    return editor;
}

void TTreeDraw::setEditorData(QWidget *editor, const QModelIndex &index) const
{
    // Chosen by the text shown. One that isn't among the choices leaves the box at its first.
    if (const auto box = qobject_cast<QComboBox *>(editor))
        box->setCurrentText(index.data().toString());
    else
        QStyledItemDelegate::setEditorData(editor, index);
}

void TTreeDraw::setModelData(QWidget *editor, QAbstractItemModel *model, const QModelIndex &index) const
{
    // The choice reaches setData() as a text, also where the old value was a number.
    if (const auto box = qobject_cast<QComboBox *>(editor))
        model->setData(index, box->currentText());
    else
        QStyledItemDelegate::setModelData(editor, model, index);
}

void TTreeDraw::updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const QRect cell = cellRect(option.rect, index);
    const bool startsLeft = !(m_tree.Items().columns()[size_t(index.column())].align & (Qt::AlignRight | Qt::AlignHCenter));
    // In a left-aligned cell the mark and pictures stay in sight beside the editor. Elsewhere it
    // starts at the cell's left edge.
    const int left = startsLeft ? Parts(*this, option.rect, index).text.left() : cell.left() + space;
    // In a cell from 100 to 300 with its text at 130 the editor starts at 124. With the text at
    // 290 it starts at 260, so that 40 are left to type in.
    editor->setGeometry(cell.adjusted(qMin(left - space, cell.right() - 40) - cell.left(), 0, 0, 0));
}

} // namespace zqStSkinTree
