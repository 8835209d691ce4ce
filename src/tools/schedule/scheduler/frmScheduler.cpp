// The scheduler's window. There is never more than one.
#include "Coreforms/Plugformbase.h"
#include "core/Coreinst.h"
#include "platform/threads/Messages.h"
#include "scheduler/HistoryPage.h"
#include "scheduler/MapPage.h"
#include "scheduler/SchedulerIcons.h"
#include "scheduler/TaskActions.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqdlgs/frmTeach.h"

namespace scheduler {

using namespace zqStSkinCtrls;

namespace {

// Puts the map and the history on two tabs and connects them, as neither page knows the other:
// deleting tasks marks the history stale, and a task's history command leads to the second tab.
class TfrmScheduler : public Coreforms::TPluginForm
{
public:
    TfrmScheduler(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &) : TPluginForm(helper, {})
    {
        // The order given here fixes the indexes used below: 0 is the map, 1 the history.
        QTabWidget *pages = named("pcMenu", tabs({{tr("Task map"), m_map}, {tr("History"), m_history}}));
        pages->setTabIcon(0, picture("SCHEDULER_TAB_MAP"));
        pages->setTabIcon(1, picture("SCHEDULER_TAB_HISTORY"));
        zqdlgs::addTeachMe(*pages, "scheduler");
        setLayout(fill(column({pages})));

        m_map->commands().OnDeleted = [this] { m_history->markStale(); };
        m_map->commands().OnShowHistory = [this, pages](const Definition &task) {
            pages->setCurrentIndex(1);
            m_history->showLatestSession(task->JobId());
        };
        // An empty result leaves a message to the usual handling, while 0 reports it as dealt
        // with. WM_SHOWTASK carries the job id in wParam.
        platform::handleMessages(this, [this, pages](const platform::Message &message) -> std::optional<qintptr> {
            if (message.id != Timetabstub::WM_SHOWTASK)
                return {};
            pages->setCurrentIndex(0);
            m_map->showTask(int(message.wParam));
            return 0;
        });
    }

    QSize sizeHint() const override { return {1000, 600}; }
    void StartUp() override { m_map->setFocus(); }
    void DeStartUp() override
    {
        m_map->saveSettings();
        m_history->saveSettings();
    }

private:
    // Member initializers run before the constructor's body, so both pages exist when the tabs are
    // built. The tab widget then becomes their owner.
    MapPage *m_map = new MapPage;
    HistoryPage *m_history = new HistoryPage;
};

} // namespace
} // namespace scheduler

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreateOnlyPluginForm<scheduler::TfrmScheduler>(helper, context);
}
