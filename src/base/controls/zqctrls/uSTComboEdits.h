#pragma once
// A drop-down field whose pop-up holds any widget: a tree of projects, a panel of dates.
//
//     auto box = new TSTDropDownEdit(tree);
//     connect(tree, &QTreeView::activated, box, [=] { box->SetText(chosen()); box->ClosePopup(true); });
//     connect(box, &TSTDropDownEdit::CloseUp, …);
//
// Everything else (keys, opening, the look) is a combo box's. Buttons in a line edit are its actions: editButton().
#include <QComboBox>

class QAction;
class QLineEdit;

namespace zqctrls {

class TSTDropDownEdit : public QComboBox
{
    Q_OBJECT

public:
    // The field owns the widget, which must not hold the field.
    explicit TSTDropDownEdit(QWidget *popupControl, QWidget *parent = nullptr);

    void SetText(const QString &text, const QIcon &picture = {});
    // The pop-up is as wide as the field at least. Whoever drags its corner changes the size for the next time.
    void SetPopupSize(QSize size) { m_size = size; }
    QSize PopupSize() const { return m_size; }

    bool OpenPopup(); // false when it was open
    void ClosePopup(bool accept);

Q_SIGNALS:
    void Popup();
    void CloseUp(bool accepted); // false after Esc or a click beside it

protected:
    void showPopup() override { OpenPopup(); }
    void hidePopup() override { ClosePopup(false); }
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QWidget *m_popup;
    QSize m_size;
};

// A small button at a line edit's end, also by its short-cut: "…" for a dialog that fills the field.
QAction *editButton(QLineEdit *edit, const QString &picture, const QString &hint, std::function<void()> action,
    const QKeySequence &shortCut = {});

} // namespace zqctrls
