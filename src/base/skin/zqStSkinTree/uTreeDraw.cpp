#include "zqStSkinTree/uTreeDraw.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinManager.h"
#include <QComboBox>
#include <QHelpEvent>
#include <QPainter>
#include <QToolTip>

using namespace zqStSkins;

namespace zqStSkinTree {

namespace {

constexpr int margin = 8, space = 6, pictureSize = 16, markWidth = 11;

const TSliceStyles &styleOf(const TNode &row, const TCell &cell)
{
    static const TSliceStyles *const plain = getStyle("row"), *const group = getStyle("GroupNode"), *const link = getStyle("a");
    return !cell.style.isEmpty()    ? *getStyle(cell.style)
        : !cell.link.isEmpty()      ? *link
        : !row.children().empty()   ? *group
                                    : *plain;
}

// "(▲3)": one line of text, and the mark drawn in the room of `markWidth`.
QString numberOf(const TChange &change)
{
    return change.by ? QString::number(change.by) : QString();
}

void drawChange(QPainter &painter, const QRect &rect, const TChange &change, const QFont &font, bool enabled)
{
    const bool good = change.kind == TChange::Up || change.kind == TChange::Added;
    const QColor text = SkinManager().getColor(enabled ? "ink2" : "ink3"), mark = enabled ? SkinManager().getColor(good ? "ok" : "err") : text;
    painter.setFont(font);
    painter.setPen(text);
    painter.drawText(rect, Qt::AlignLeft | Qt::AlignVCenter, "(");
    painter.drawText(rect, Qt::AlignRight | Qt::AlignVCenter, numberOf(change) + u')');
    const QPointF middle(rect.left() + QFontMetrics(font).horizontalAdvance(u'(') + markWidth / 2.0, QRectF(rect).center().y() + 0.5);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(mark);
    const double up = change.kind == TChange::Up ? -1 : 1;
    if (change.kind == TChange::Up || change.kind == TChange::Down)
        painter.drawPolygon(QPolygonF{middle + QPointF(-4, -2 * up), middle + QPointF(4, -2 * up), middle + QPointF(0, 2.5 * up)});
    else
        painter.drawRect(QRectF(middle + QPointF(-3.5, -0.5), QSizeF(7, 1)));
    if (change.kind == TChange::Added)
        painter.drawRect(QRectF(middle + QPointF(-0.5, -3.5), QSizeF(1, 7)));
    painter.restore();
}

} // namespace

// Where everything stands in a cell.
struct TTreeDraw::Parts
{
    TCell cell;
    const TSliceStyles *style;
    QFont font;
    QRect check, pictures, text, change;
    int textWidth = 0; // all of the text would need
    int width = 0;     // all of the cell
};

TTreeDraw::TTreeDraw(TTree &tree) : QStyledItemDelegate(&tree), m_tree(tree) {}

// Where no row has children, none needs the room of the mark that opens them.
QRect TTreeDraw::cellRect(const QRect &rect, const QModelIndex &index) const
{
    const TNode *above = m_tree.Items().node(index)->parent();
    const bool flat = index.column() == 0 && m_tree.rootIsDecorated() && !(above ? above : m_tree.Root())->hasGroups();
    return rect.adjusted(flat ? -m_tree.indentation() : 0, 0, 0, 0);
}

TTreeDraw::Parts TTreeDraw::partsOf(const QRect &rect, const QModelIndex &index) const
{
    const TBaseVirtualTree &items = m_tree.Items();
    const TNode &row = *items.node(index);
    Parts parts{items.cell(row, index.column()), {}, {}, {}, {}, {}, {}};
    const TCell &cell = parts.cell;
    parts.style = &styleOf(row, cell);
    parts.font = parts.style->Normal.Font.resolve(m_tree.font());
    const QFontMetrics metrics(parts.font);

    const QRect inner = cellRect(rect, index).adjusted(margin, 0, -margin, 0);
    const auto width = [](int count, int each) { return count ? count * each + (count - 1) * space : 0; };
    const int check = items.hasCheck(index) ? pictureSize + space : 0;
    const int pictures = width(int(cell.pictures.size()), pictureSize), gap = pictures && !cell.text.isEmpty() ? space : 0;
    const int change = cell.change.kind == TChange::None ? 0
        : metrics.horizontalAdvance(u'(' + numberOf(cell.change) + u')') + markWidth + space;
    const Qt::Alignment align = items.columns()[size_t(index.column())].align;
    parts.textWidth = metrics.horizontalAdvance(cell.text);
    // Numbers stand below each other, with or without a change beside them.
    int text = parts.textWidth;
    if (!(align & (Qt::AlignRight | Qt::AlignHCenter)) && items.isNumber(cell.value))
        text = qMax(text, metrics.horizontalAdvance("000"));
    parts.width = check + pictures + gap + text + change + 2 * margin;

    text = qMin(text, qMax(0, inner.width() - check - pictures - gap - change));
    const int free = qMax(0, inner.width() - check - pictures - gap - text - change);
    int left = inner.left();
    const auto place = [&](int width) {
        const QRect placed(left, inner.top(), width, inner.height());
        left += width;
        return placed;
    };
    const auto square = [](const QRect &rect) { return QRect(rect.left(), rect.center().y() - pictureSize / 2 + 1, rect.width(), pictureSize); };
    parts.check = square(place(check)).adjusted(0, 0, check ? -space : 0, 0);
    left += align & Qt::AlignRight ? free : align & Qt::AlignHCenter ? free / 2 : 0;
    parts.pictures = square(place(pictures));
    left += gap;
    parts.text = place(text);
    parts.change = place(change).adjusted(change ? space : 0, 0, 0, 0);
    return parts;
}

void TTreeDraw::paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const QStyle *style = m_tree.style();
    style->drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, &m_tree);
    const Parts parts = partsOf(option.rect, index);
    const TCell &cell = parts.cell;
    TDrawState state;
    state.Enabled = m_tree.isEnabled();
    state.Selected = option.state & QStyle::State_Selected;
    if (!parts.check.isEmpty()) {
        QStyleOptionViewItem check(option);
        const Qt::CheckState checked = m_tree.Items().node(index)->check();
        check.rect = parts.check;
        check.state &= ~(QStyle::State_On | QStyle::State_Off | QStyle::State_NoChange | QStyle::State_MouseOver | QStyle::State_HasFocus);
        check.state |= checked == Qt::Checked ? QStyle::State_On : checked == Qt::Unchecked ? QStyle::State_Off : QStyle::State_NoChange;
        style->drawPrimitive(QStyle::PE_IndicatorItemViewItemCheck, &check, painter, &m_tree);
    }
    QRect picture(parts.pictures.topLeft(), QSize(pictureSize, pictureSize));
    for (const QIcon &icon : cell.pictures) {
        DrawPicture(*painter, picture, icon, SkinManager().getColor(!state.Enabled ? "ink3" : state.Selected ? "accent" : "ink2"),
            state.Enabled ? QIcon::Normal : QIcon::Disabled, option.state & QStyle::State_Open ? QIcon::On : QIcon::Off);
        picture.translate(pictureSize + space, 0);
    }
    if (!cell.text.isEmpty()) {
        state.Hot = !cell.link.isEmpty() && option.state & QStyle::State_MouseOver
            && parts.text.contains(m_tree.viewport()->mapFromGlobal(QCursor::pos()));
        const TSliceStateStyle &look = parts.style->at(state);
        if (look.Color.isValid() && !state.Selected)
            painter->fillRect(parts.text, look.Color);
        painter->setFont(state.Hot ? look.Font.resolve(m_tree.font()) : parts.font);
        painter->setPen(look.Text);
        const QFontMetrics metrics(parts.font);
        // What matters in an address is its site and its page.
        const QString text = parts.textWidth <= parts.text.width() ? cell.text
            : metrics.elidedText(cell.text, cell.text.contains("://") ? Qt::ElideMiddle : Qt::ElideRight, parts.text.width());
        painter->drawText(parts.text, Qt::TextSingleLine | Qt::AlignVCenter | (m_tree.Items().isNumber(cell.value) ? Qt::AlignRight : Qt::AlignLeft), text);
    }
    if (!parts.change.isEmpty())
        drawChange(*painter, parts.change, cell.change, parts.font, state.Enabled);
    if (option.state & QStyle::State_HasFocus && option.state & QStyle::State_KeyboardFocusChange) {
        QStyleOptionFocusRect focus;
        focus.QStyleOption::operator=(option);
        style->drawPrimitive(QStyle::PE_FrameFocusRect, &focus, painter, &m_tree);
    }
}

QSize TTreeDraw::sizeHint(const QStyleOptionViewItem &, const QModelIndex &index) const
{
    const Parts parts = partsOf({}, index);
    return {parts.width, qMax(24, QFontMetrics(parts.font).height() + 4)};
}

QString TTreeDraw::linkAt(const QPoint &point) const
{
    const QModelIndex index = m_tree.indexAt(point);
    if (!index.isValid())
        return {};
    const Parts parts = partsOf(m_tree.visualRect(index), index);
    return parts.text.contains(point) ? parts.cell.link : QString();
}

bool TTreeDraw::editorEvent(QEvent *event, QAbstractItemModel *, const QStyleOptionViewItem &option, const QModelIndex &index)
{
    TBaseVirtualTree &items = m_tree.Items();
    const auto toggle = [&] {
        const bool checked = items.node(index)->check() == Qt::Checked;
        return items.setData(index, checked ? Qt::Unchecked : Qt::Checked, Qt::CheckStateRole);
    };
    if (event->type() == QEvent::KeyPress)
        return static_cast<QKeyEvent *>(event)->key() == Qt::Key_Space && items.hasCheck(index) && toggle();
    if (event->type() != QEvent::MouseButtonRelease)
        return false;
    const auto mouse = static_cast<QMouseEvent *>(event);
    if (mouse->button() != Qt::LeftButton)
        return false;
    if (partsOf(option.rect, index).check.contains(mouse->position().toPoint()))
        return toggle();
    const QString link = linkAt(mouse->position().toPoint());
    if (!link.isEmpty() && !mouse->modifiers())
        m_tree.execute(index, link);
    return false;
}

bool TTreeDraw::helpEvent(QHelpEvent *event, QAbstractItemView *, const QStyleOptionViewItem &option, const QModelIndex &index)
{
    if (event->type() != QEvent::ToolTip || !index.isValid())
        return false;
    const Parts parts = partsOf(option.rect, index);
    const QString text = !parts.cell.toolTip.isEmpty() ? parts.cell.toolTip : parts.textWidth > parts.text.width() ? parts.cell.text : QString();
    QToolTip::showText(event->globalPos(), text, m_tree.viewport(), option.rect);
    return true;
}

QWidget *TTreeDraw::createEditor(QWidget *parent, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    const QStringList &choices = m_tree.Items().columns()[size_t(index.column())].choices;
    if (choices.isEmpty())
        return QStyledItemDelegate::createEditor(parent, option, index);
    const auto box = new QComboBox(parent);
    box->addItems(choices);
    return box;
}

void TTreeDraw::setEditorData(QWidget *editor, const QModelIndex &index) const
{
    if (const auto box = qobject_cast<QComboBox *>(editor))
        box->setCurrentText(index.data().toString());
    else
        QStyledItemDelegate::setEditorData(editor, index);
}

void TTreeDraw::setModelData(QWidget *editor, QAbstractItemModel *model, const QModelIndex &index) const
{
    if (const auto box = qobject_cast<QComboBox *>(editor))
        model->setData(index, box->currentText());
    else
        QStyledItemDelegate::setModelData(editor, model, index);
}

void TTreeDraw::updateEditorGeometry(QWidget *editor, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    editor->setGeometry(cellRect(option.rect, index));
}

} // namespace zqStSkinTree
