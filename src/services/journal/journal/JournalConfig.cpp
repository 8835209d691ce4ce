// The journal's page of the settings dialog.
#include "Logbookmgr/JournalCommon.h"
#include "platform/objects/Text.h"
#include "zqVaxoNav/SettingsPages.h"

namespace journal {
namespace {

using namespace zqStSkinCtrls;

// The page edits m_config in place: Load reads the stored settings and builds editors on its
// fields, and Save writes the same object back. Load therefore has to come before Save.
class TfrmJournalConfig : public zqVaxoNav::TSettingsPages
{
public:
    explicit TfrmJournalConfig(QWidget *parent) : TSettingsPages(parent) { setProperty("helpContext", 15003); }

    void Load()
    {
        // Drops the pages of an earlier Load, which would otherwise appear twice.
        clear();
        // Must come before the pages are built, because the editors take their first values from
        // these fields.
        m_config = Logbookmgr::JournalConfig::read();
        // The overview's item becomes the parent of the General page in the tree.
        QTreeWidgetItem *all = addOverview(tr("Journal settings"), {
            text(tr("General"), "bold"),
            text(tr("Sorvane Journal keeps records about how long you spent working with Sorvane tools. Journal settings determine how "
                    "Sorvane Journal works. You can adjust the way records are made, define how scheduled tasks and notes should be "
                    "handled, and more."))});
        add(tr("General"), generalPage(), all);
    }
    void Save() const { m_config.write(); }

private:
    // A row of check box, number and unit, in which the number can be edited only while the box is
    // checked.
    static QLayout *minutes(QCheckBox *box, QSpinBox *edit)
    {
        // The number has no caption of its own, so screen readers get the text of its check box.
        edit->setAccessibleName(box->text());
        return row({enables(box, {edit}), edit, tr("min."), stretch});
    }

    // Both time limits are entered in whole minutes from 1 to 100. Each has a separate switch in
    // the settings, so turning a limit off doesn't lose its number.
    QLayout *generalPage()
    {
        // Made ahead of the layout because it is needed twice: the box for scheduled tasks enables
        // it, and the indented row below shows it.
        QCheckBox *pauses = named("cbIgnoreSchedulePause", editor(m_config.ignore_schedule_pause, tr("Include Scheduler pauses in task working time")));
        return column({
            group(tr("Time Recording Settings"), column({
                minutes(named("cbStartShift", editor(m_config.start_shift, tr("Make record in Journal if I work\nwith a tool longer than"))),
                        named("edStartShift", editor(m_config.start_shift_value, 1, 100))),
                minutes(named("cbTimeLimit", editor(m_config.time_limit, tr("Maximum time to record for single task:"))),
                        named("edTimeLimit", editor(m_config.time_limit_value, 1, 100)))})),
            group(tr("Scheduler"), column({
                enables(named("cbAddScheduledTasks", editor(m_config.log_scheduled_task, tr("Include tasks run by the Scheduler"))), {pauses}),
                row({space(24), grow(column({pauses, text(tr("If this box is unchecked, Journal will stop time recording when Scheduler "
                                                             "pauses on the task"), "hint_text")}))})})),
            group(tr("Note Settings"), column({
                named("cbActiveTask", editor(m_config.notes_add_info, tr("Begin each new Note with the name of current Project\nand active task (tab)"))),
                named("cbUseTaskComment",
                      editor(m_config.use_task_comment, tr("Use Scheduler task comments as notes\nfor the corresponding Journal tasks")))})),
            stretch});
    }

    // The editors work on these fields, so this object has to stay in place as long as the pages
    // exist.
    Logbookmgr::JournalConfig m_config;
};

using TJournalConfig = core::PageConfigurator<TfrmJournalConfig>;

} // namespace
} // namespace journal

extern "C" Ref<core::IPluginExtension> CreatePluginConfigurator(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<journal::TJournalConfig>(helper);
}
