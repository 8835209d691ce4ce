#pragma once
#include <QWidget>

class QComboBox;

namespace zqVaxoKrnl {

// In which language a project's reports are exported and mailed. Not shown while the suite can't translate reports.
class TReportLanguage : public QWidget
{
public:
    explicit TReportLanguage(int project); // 0: a new one
    void Save(int project) const;

private:
    void reload();

    const int m_project;
    QComboBox *m_languages;
    QWidget *m_choice, *m_disabled;
};

} // namespace zqVaxoKrnl
