#pragma once
#include <QDialog>

class QCheckBox;
class QLabel;

namespace zqVaxoKrnl {

// "Did you know...": one of the tips in BIN/tips.txt, which holds one a line.
class TTipWindow : public QDialog
{
public:
    explicit TTipWindow(QWidget *parent);
    bool HasTips() const { return !m_tips.isEmpty(); }
    bool ShowTips() const; // at the next start

private:
    void showNext();

    QStringList m_tips;
    QLabel *m_text;
    QCheckBox *m_show;
};

} // namespace zqVaxoKrnl
