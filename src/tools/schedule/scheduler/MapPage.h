#pragma once
// The window's page "Task map": the map with its filters, kept current by the engine's events.
#include "core/Events.h"
#include "scheduler/TaskMap.h"
#include <QTimer>
#include <QWidget>

class QCheckBox;
class QLineEdit;
class QStackedWidget;

namespace Profframe {
class IProfframe;
}
namespace zqHtmlPreview {
class HtmlView;
}

namespace scheduler {

class MapTree;
class TaskActions;

class MapPage : public QWidget
{
public:
    MapPage();
    ~MapPage() override;

    TaskActions &commands() const { return *m_actions; }
    void showTask(int job); // drops the filters when they hide it
    void saveSettings();

private:
    struct Settings
    {
        bool showextended = false, showwithtasks = false;
        int filterid = TaskFilter::AllTasks;
        QStringList newstates; // what is collapsed

        void fields(auto &&field)
        {
            field("showextended", showextended);
            field("showwithtasks", showwithtasks);
            field("filterid", filterid);
            field("newstates", newstates);
        }
    };

    void makeProfiles();
    void handleProfiles();
    QLayout *toolBar();
    void listen();
    void applyFilters();
    void resetFilters(const QString &which); // by the name of a link
    void showEmptiness();
    void followTasks();

    Settings m_settings;
    TaskMap m_map;
    QHash<int, TaskFilter> m_filters;
    Ref<Profframe::IProfframe> m_profiles;
    MapTree *m_tree = nullptr;
    TaskActions *m_actions = nullptr;
    zqHtmlPreview::HtmlView *m_stub = nullptr;
    QStackedWidget *m_views = nullptr;
    QCheckBox *m_withTasks = nullptr;
    QLineEdit *m_search = nullptr;
    QTimer m_typing, m_changes;
    std::vector<core::Subscription> m_listeners;
};

} // namespace scheduler
