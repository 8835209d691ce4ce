// The scheduler's page of the settings dialog.
#include "Coreforms/DSAMsg.h"
#include "Timetabstub/MissedTasks.h"
#include "scheduler/Autostart.h"
#include "scheduler/Common.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoNav/SettingsPages.h"
#include "zqVaxoUtils/uzqTools.h"

namespace scheduler {

using namespace zqStSkinCtrls;

namespace {

// Hands the widget back in its own type, so that calls can be nested inside a layout or an
// initialization.
template<class Widget>
Widget *helped(int context, Widget *widget)
{
    widget->setProperty("helpContext", context);
    return widget;
}

// The editors are bound to the fields below and no widget is kept, so Save() only reads fields.
// Those outside m_config hold what is stored elsewhere or in another form there, such as a time
// instead of milliseconds or a flag with the opposite sense.
class TfrmSchedulerConfig : public zqVaxoNav::TSettingsPages
{
public:
    explicit TfrmSchedulerConfig(QWidget *parent) : TSettingsPages(parent) { helped(11002, this); }
    void Load();
    void Save();

private:
    QLayout *generalPage();
    QLayout *historyPage();

    Timetabstub::SchedulerConfig m_config;
    QTime m_startAt;
    bool m_autostart = false, m_delayed = false, m_silent = false, m_resetFilters = false;
};

// Fills all fields before the pages are made, since the editors take their first values from them.
void TfrmSchedulerConfig::Load()
{
    clear();
    m_config = Timetabstub::SchedulerConfig::read();
    // The choices are numbered 1 to 4, so a stored 0 becomes 1 and a stored 9 becomes 4, and one
    // of them is selected.
    m_config.default_action = qBound(1, m_config.default_action, 4);
    // Stored as milliseconds since midnight: 32400000 gives 09:00.
    m_startAt = QTime::fromMSecsSinceStartOfDay(m_config.start_at);
    // 2 stands for the delayed start; whatever else was stored shows as a start along with the
    // program, and Save() then writes 1.
    m_delayed = m_config.activate_type == 2;
    m_silent = !m_config.show_expired;
    m_autostart = startsWithSession();
    // The box is the reverse of the stored state of the question: no longer asking means that
    // filters are reset without asking. Save() turns it round again.
    m_resetFilters = !Coreforms::DSAIdentsGetState(ResetFiltersQuestion);

    QTreeWidgetItem *all = addOverview(tr("Scheduler settings"), {
        text(tr("General"), "bold"),
        text(tr("When the Scheduler is switched on, how many tasks it runs at once, and what becomes of those that it missed. "
                "Tasks run only while Sorvane does.")),
        text(tr("History"), "bold"),
        text(tr("How long the records of past runs are kept."))});
    add(tr("General"), generalPage(), all);
    add(tr("History"), historyPage(), all);
}

QLayout *TfrmSchedulerConfig::generalPage()
{
    QTimeEdit *startAt = helped(11102, named("dtStartAt", editor(m_startAt)));
    startAt->setDisplayFormat("HH:mm");
    const auto moments = radios(m_delayed, {{tr("On Sorvane start"), false}, {tr("In"), true}});
    QSpinBox *delay = named("edPlanerStartTimeout", editor(m_config.planer_activate_timeout, 1, 100));
    delay->setAccessibleName(tr("Minutes"));
    // The delay is enabled by its own radio button, and this whole panel by the box "Activate
    // Scheduler". In Qt a disabled parent disables its children too, so both must be on before the
    // minutes can be edited.
    QWidget *when = panel(column({named("rbPlanerStart", moments[0]), row({enables(named("rbPlanerStartTimeout", moments[1]), {delay}), delay,
                                                                           tr("minutes after Sorvane starts"), stretch})}));
    when->layout()->setContentsMargins(24, 0, 0, 0);
    QSpinBox *tasks = helped(11103, named("edConcurrentActivities", editor(m_config.concurrent_activities, 0, 20)));
    // Qt shows this text in place of the minimum, which is 0 here.
    tasks->setSpecialValueText(tr("0: no task starts"));
    Choices<int> actions;
    // The value is the position plus one, as the size is read before the item is appended: the
    // first name gets 1, the second 2. The order of the names thus decides what is stored.
    for (const QString &name : Timetabstub::missedActionNames())
        actions.append({name, int(actions.size()) + 1});
    return column({
        group(tr("General"), {
            column({helped(11101, named("cbWindowsStartup", editor(m_autostart, tr("Run Sorvane when I log in")))),
                    form({{tr("Default time to run scheduled tasks:"), startAt},
                          {tr("Maximum number of tasks to be run simultaneously:"), tasks}}),
                    helped(11104, named("cbClearFilters", editor(m_resetFilters,
                        tr("Automatically reset all active filters\nwhen I try to view a hidden session"))))}),
            column({enables(named("cbActivatePlanner", editor(m_config.planer_activate, tr("Activate Scheduler:"))), {when}), when})}),
        group(tr("Default action for expired tasks"),
              column({row({named("btnDefaultAction", choice(m_config.default_action, actions)), stretch}),
                      named("cbShowExpiredTasks", editor(m_silent, tr("Apply it to all expired tasks without asking")))})),
        stretch});
}

QLayout *TfrmSchedulerConfig::historyPage()
{
    // Each number is bound whether or not its box is checked, so switching a limit off keeps the
    // number for later.
    QSpinBox *count = named("edClearQ", editor(m_config.clear_Q_value, 1, 9999)), *days = named("edClearP", editor(m_config.clear_P_value, 1, 999));
    QCheckBox *limited = named("cbClearQ", editor(m_config.clear_Q, tr("Maximum session records to store in Scheduler history: ")));
    QCheckBox *expiring = named("cbClearP", editor(m_config.clear_P, tr("Delete session records older than")));
    return column({group(tr("Scheduler history settings"), column({row({enables(limited, {count}), count, stretch}),
                                                                   row({enables(expiring, {days}), days, tr("days"), stretch})})),
                   stretch});
}

// Autostart and the question's state are stored apart from m_config. The rest is converted back
// into it first, so write() must stay last.
void TfrmSchedulerConfig::Save()
{
    setStartsWithSession(m_autostart);
    Coreforms::DSAIdentsSetState(ResetFiltersQuestion, !m_resetFilters);
    // Static, so the message comes at most once while the program runs, however often the settings
    // are opened.
    static bool told = false;
    const int startAt = m_startAt.msecsSinceStartOfDay();
    // The left side stores the new time in any case and yields the old one. Going from 09:00 to
    // 10:00 compares 32400000 with 36000000 and shows the message; an unchanged time stops there,
    // so told isn't used up.
    if (std::exchange(m_config.start_at, startAt) != startAt && !std::exchange(told, true)) {
        zqVaxoUtils::MessageToMeX("Scheduler", -1,
            tr("You have changed the default time to start running all scheduled tasks. Note that this setting will be applied to new "
               "tasks only. The tasks created before the change will be performed at the previous time schedule."), core::LogInformation);
    }
    m_config.activate_type = m_delayed ? 2 : 1;
    m_config.show_expired = !m_silent;
    m_config.write();
}

using TSchedulerConfig = core::PageConfigurator<TfrmSchedulerConfig>;

} // namespace
} // namespace scheduler

extern "C" Ref<core::IPluginExtension> CreatePluginConfigurator(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<scheduler::TSchedulerConfig>(helper);
}
