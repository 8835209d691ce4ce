#pragma once
// A drop-down list with a check box at each item; closed, it shows the checked ones: "Google,Bing".
// A click or Space changes an item, and the list stays open.
#include <QComboBox>

namespace zqctrls {

enum TATCBQuoteStyle { qsNone, qsSingle, qsDouble };

class TATCheckedComboBox : public QComboBox
{
    Q_OBJECT

public:
    explicit TATCheckedComboBox(QWidget *parent = nullptr);

    int AddChecked(const QString &text, bool checked = false); // the new item's index
    bool IsChecked(int index) const;
    void SetCheck(int index, bool checked);
    void CheckAll(bool checked);
    int GetCheckedCount() const { return int(checkedTexts().size()); }
    // Joined with commas. Quoted, quotation marks of an item itself are doubled.
    QString GetText(TATCBQuoteStyle quotes = qsNone) const;

Q_SIGNALS:
    void CheckClick(int index);

protected:
    virtual QString caption() const { return GetText(); } // while it is closed
    void paintEvent(QPaintEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    QStringList checkedTexts() const;
};

} // namespace zqctrls
