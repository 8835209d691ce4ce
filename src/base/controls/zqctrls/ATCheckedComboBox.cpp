/*
 * Keeps the check state of each item in the combo box's own model, under Qt::CheckStateRole, and
 * derives the closed field's text and the tool tip from it. Clicks and Space in the open list are
 * caught by the event filter and go through SetCheck, which alone emits CheckClick. The box never
 * keeps a current item, so paintEvent puts in the caption itself.
 */
#include "zqctrls/ATCheckedComboBox.h"
#include <QAbstractItemView>
#include <QKeyEvent>
#include <QStandardItemModel>
#include <QStyledItemDelegate>
#include <QStylePainter>

namespace zqctrls {

TATCheckedComboBox::TATCheckedComboBox(QWidget *parent) : QComboBox(parent)
{
    setMinimumContentsLength(16);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setItemDelegate(new QStyledItemDelegate(this)); // a combo box's own draws no check boxes
    // No item is the chosen one: readers of the screen would tell its text instead of the label and the tool tip.
    connect(this, &QComboBox::currentIndexChanged, this, [this] { setCurrentIndex(-1); });
    // Both are needed: keys arrive at the view, mouse events at its viewport.
    view()->installEventFilter(this);
    view()->viewport()->installEventFilter(this);
}

int TATCheckedComboBox::AddChecked(const QString &text, bool checked)
{
    addItem(text);
    const int index = count() - 1;
    setItemData(index, checked ? Qt::Checked : Qt::Unchecked, Qt::CheckStateRole);
    setToolTip(GetText());
    return index;
}

bool TATCheckedComboBox::IsChecked(int index) const
{
    // An index without an item gives an empty value, which reads as unchecked.
    return itemData(index, Qt::CheckStateRole).toInt() == Qt::Checked;
}

void TATCheckedComboBox::SetCheck(int index, bool checked)
{
    // Also turns away row -1, which the event filter passes on for a click beside the items.
    if (index < 0 || index >= count())
        return;
    setItemData(index, checked ? Qt::Checked : Qt::Unchecked, Qt::CheckStateRole);
    setToolTip(GetText());
    update();
    // Emitted for calls from code too, even when the state was the same already. A handler that
    // calls SetCheck for the same item would therefore run again.
    Q_EMIT CheckClick(index);
}

void TATCheckedComboBox::CheckAll(bool checked)
{
    // Sets the items directly and not by SetCheck, so no CheckClick is emitted.
    for (int i = 0; i < count(); ++i)
        setItemData(i, checked ? Qt::Checked : Qt::Unchecked, Qt::CheckStateRole);
    setToolTip(GetText());
    update();
}

QStringList TATCheckedComboBox::checkedTexts() const
{
    QStringList texts;
    for (int i = 0; i < count(); ++i)
        if (IsChecked(i))
            texts += itemText(i);
    return texts;
}

QString TATCheckedComboBox::GetText(TATCBQuoteStyle quotes) const
{
    QStringList texts = checkedTexts();
    const QString mark = quotes == qsSingle ? "'" : "\"";
    // With qsSingle, the items it's and Bing become 'it''s','Bing'. With qsNone the texts are
    // joined as they are, so a comma within an item looks like a separator.
    if (quotes != qsNone)
        for (QString &text : texts)
            text = mark + text.replace(mark, mark + mark) + mark;
    return texts.join(',');
}

void TATCheckedComboBox::paintEvent(QPaintEvent *)
{
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    // Without a current item the style would draw an empty field.
    option.currentText = caption();
    option.currentIcon = {};
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}

bool TATCheckedComboBox::eventFilter(QObject *watched, QEvent *event)
{
    const auto toggle = [this](const QModelIndex &item) { SetCheck(item.row(), item.isValid() && !IsChecked(item.row())); };
    if (event->type() == QEvent::MouseButtonRelease && watched == view()->viewport()) {
        toggle(view()->indexAt(static_cast<QMouseEvent *>(event)->position().toPoint()));
        // Taken here, the release does not reach the combo box's own handling, which would choose
        // the item and close the list.
        return true;
    }
    // Space is kept from the combo box for the same reason; it toggles the row the keyboard is on.
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Space && watched == view()) {
        toggle(view()->currentIndex());
        return true;
    }
    return QComboBox::eventFilter(watched, event);
}

} // namespace zqctrls

#include "moc_ATCheckedComboBox.cpp"
