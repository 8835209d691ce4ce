#pragma once
// The fields for what the sitemaps tell of a page: how often it changes, when it last did, how important it is.
#include "zqSitemaps/uSitemapsDatamodule.h"
#include <QButtonGroup>
#include <QWidget>
#include <functional>

class QComboBox;
class QDateEdit;
class QPushButton;
class QTimeEdit;

namespace zqSitemaps {

class TPageParameters : public QWidget
{
public:
    explicit TPageParameters(std::function<void()> save);

    void Show(const TPage *page); // none: several pages, nothing is chosen
    void ApplyTo(TPage &page) const; // what is chosen
    bool Modified() const { return m_modified; }
    void SetModified(bool modified);

private:
    void changed();

    QButtonGroup m_frequency, m_time, m_priority; // the ids are the stored modes
    QComboBox *m_frequencies, *m_priorities;
    QDate m_date;
    QTime m_clock;
    QDateEdit *m_dateEdit;
    QTimeEdit *m_timeEdit;
    QPushButton *m_save;
    bool m_filling = false, m_modified = false;
};

} // namespace zqSitemaps
