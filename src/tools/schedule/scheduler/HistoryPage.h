#pragma once
// The window's page "History". It reads the sessions only while it is shown.
#include "core/Events.h"
#include "scheduler/periodSelector.h"
#include <QTimer>
#include <QWidget>

class QCheckBox;
class QComboBox;
class QPushButton;
class QStackedWidget;

namespace zqctrls {
class TSTDropDownEdit;
}
namespace zqHtmlPreview {
class HtmlView;
}

namespace scheduler {

class DetailsTree;
class SessionsTree;

class HistoryPage : public QWidget
{
public:
    HistoryPage();

    void markStale();
    void showLatestSession(int job); // asks before it drops filters that hide it
    void saveSettings();

protected:
    void showEvent(QShowEvent *event) override;

private:
    struct Settings
    {
        QString custom_periods;
        int period_index = TPeriodSelector::Any;
        QString client_id = "0"; // all
        int project_id = 0;
        bool show_errors_only = false;

        void fields(auto &&field)
        {
            field("custom_periods", custom_periods);
            field("period_index", period_index);
            field("client_id", client_id);
            field("project_id", project_id);
            field("show_errors_only", show_errors_only);
        }
    };

    QLayout *toolBar();
    QWidget *projectsBox();
    void showFilters(); // and drops those whose project or client is gone
    void refresh();
    void resetFilters(const QString &which); // by the name of a link

    Settings m_settings;
    TPeriodSelector m_period;
    bool m_stale = true;
    SessionsTree *m_sessions;
    DetailsTree *m_details;
    zqHtmlPreview::HtmlView *m_stub;
    QStackedWidget *m_views;
    QWidget *m_detailsPane = nullptr;
    zqctrls::TSTDropDownEdit *m_projects = nullptr;
    QComboBox *m_clients = nullptr;
    QCheckBox *m_errorsOnly = nullptr, *m_showDetails = nullptr;
    QPushButton *m_periodButton = nullptr;
    QTimer m_refreshing;
    std::vector<core::Subscription> m_listeners;
};

} // namespace scheduler
