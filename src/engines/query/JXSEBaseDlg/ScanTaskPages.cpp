// The two pages of a query tool's task in the scheduler's dialog.
#include "JXSEBaseDlg/ScanTask.h"
#include "JXSECmn/Fib.h"
#include "JXSECmn/Pictures.h"
#include "platform/objects/Text.h"
#include "zqdlgs/Dialogs.h"
#include <QPointer>
#include <QTextBrowser>

using namespace zqStSkinCtrls;

namespace JXSEBaseDlg {
namespace {

// Lists the sections of a profile, with their titles and lines escaped because they are shown as
// HTML.
class TDataInfoForm : public zqdlgs::TdlgSimple1
{
public:
    TDataInfoForm(const QString &report, const QString &summary, const TProfileInfo &info)
        : TdlgSimple1(tr("Profile Summary: %1").arg(report), summary, 11001, QDialogButtonBox::Ok)
    {
        setWindowTitle(tr("Profile information"));
        QString html;
        for (const auto &[title, lines] : info.Sections) {
            html += "<p style='margin-bottom:2px'><b>" + title.toHtmlEscaped() + "</b></p>";
            // A section without lines still appears, with a substitute line. Its angle brackets
            // survive because it is escaped like the others.
            for (const QString &line : lines.isEmpty() ? QStringList(tr("<missing>")) : lines)
                html += "<div style='margin-left:20px'>" + line.toHtmlEscaped() + "</div>";
        }
        const auto view = named("InfoRichEdit", new QTextBrowser);
        view->setHtml(html);
        setContent(grow(view));
        resize(520, 480);
    }
};

// Edits how the report is compared and viewed. It has no state of its own besides its controls:
// they are filled from the task's configuration, and each choice is written back at once.
class TMailConfigForm : public Coreforms::TTaskConfigForm
{
public:
    explicit TMailConfigForm(const Ref<core::ITask> &task) : TTaskConfigForm(task)
    {
        setLayout(m_lines = fill(form({{tr("Compare to &data:"), m_compare}, {tr("Report &view form:"), m_view}})));
        // activated comes only from the user's choice, so refilling the lists in UpdateControls()
        // neither writes to the configuration nor marks the task as changed.
        connect(m_compare, &QComboBox::activated, this, [this] {
            config().SetCompCode(m_compare->currentData().toInt());
            DataModified();
        });
        connect(m_view, &QComboBox::activated, this, [this](int view) {
            config().SetView(view);
            DataModified();
        });
        UpdateControls();
    }

    // Also called by the first page when another report is chosen, since both lists depend on the
    // kind. The configuration must have its new report, view and comparison by then.
    void UpdateControls()
    {
        m_compare->clear();
        for (const auto &[name, code] : config().Comparisons())
            m_compare->addItem(name, code);
        m_compare->setCurrentIndex(m_compare->findData(config().CompCode()));
        m_view->clear();
        m_view->addItems(config().Kind().Forms);
        m_view->setCurrentIndex(config().View());
        // A report without an id is not mailed, so there is nothing to compare in it.
        m_lines->setRowVisible(m_compare, !config().Kind().ReportId.isEmpty());
        m_lines->setRowVisible(m_view, m_view->count() > 0);
    }

private:
    TScanTaskConfig &config() const { return GetTaskConfig<TScanTaskConfig>(); }

    QComboBox *const m_compare = named("cmbComp", new QComboBox), *const m_view = named("cmbForm", new QComboBox);
    QFormLayout *m_lines;
};

using TMailPage = std::shared_ptr<QPointer<TMailConfigForm>>; // it may be made later than the first page, or never

// Chooses the report and a profile for each kind of report. Every change goes straight into the
// task's configuration, and the mail page, if there is one, is told to read it again.
class TScanConfigForm : public Coreforms::TTaskConfigForm
{
public:
    TScanConfigForm(const Ref<core::ITask> &scan, const TTaskFormTexts &texts, const TMailPage &mail)
        : TTaskConfigForm(scan), m_task(dynamic_cast<TScanTask &>(*scan)), m_mail(mail),
          m_warning(named("WarningLabel", notice(Notice::Warning, texts.Missing)))
    {
        // A new task begins with the first report that the user has set up.
        const auto isReady = [this](const TTaskKind &kind) { return config().ProfileId(kind.Code) || !m_task.Profiles(kind.Code).isEmpty(); };
        // The current report stays when it has a stored profile, even a deleted one, or when there
        // are profiles to choose from. Otherwise the first kind that passes the same test replaces
        // it; if none does, nothing changes.
        if (const auto ready = std::ranges::find_if(config().Kinds(), isReady); !isReady(config().Kind()) && ready != config().Kinds().end())
            config().SetReportCode(ready->Code);
        const auto kinds = new QGridLayout;
        kinds->setSpacing(8);
        kinds->setColumnStretch(0, 1);
        for (int line = 0; const TTaskKind &kind : config().Kinds())
            addKind(*kinds, line++, kind);
        m_description->setWordWrap(true);
        const auto more = named("MoreInfoTBXButton", button(tr("&More info"), [this, texts] {
            TDataInfoForm(config().Kind().Name, texts.Summary, m_task.GetProfileDescriptions()).exec();
        }));
        setLayout(fill(column({named("grpReportCreate", group(texts.Choice, {kinds, row({grow(m_description), more})})), m_warning, stretch})));
        updateProfileInfo();
        // Queued, so it runs from the event loop after the constructor has returned, and not at
        // all if the page is gone by then.
        QMetaObject::invokeMethod(this, [this] { DataModified(); }, Qt::QueuedConnection); // profiles may have been chosen for the user
    }

private:
    TScanTaskConfig &config() const { return m_task.TaskConfig(); }

    // Adds one line with a report's button and its profiles, and may store a profile for it. The
    // signals are connected last, so that setting up the controls doesn't run their handlers.
    void addKind(QGridLayout &grid, int line, const TTaskKind &kind)
    {
        const int code = kind.Code;
        const auto choice = new QRadioButton(QString("&%1. %2").arg(line + 1).arg(kind.Name));
        const auto profiles = named(kind.ProfileField, new QComboBox);
        for (const auto &[name, id] : m_task.Profiles(code))
            profiles->addItem(JXSECmn::ImageToLocal(m_task.ProfileMark(code, id)), name, id);
        const int stored = config().ProfileId(code), known = profiles->findData(stored);
        // Only the chosen report tells of a deleted profile: its list stays without a selection,
        // and the stored id remains until the user picks another. For other reports the first
        // profile steps in: with 7 stored and only 3 and 5 left, 3 is stored.
        const bool isDeleted = stored && known < 0 && profiles->count() && code == config().Kind().Code;
        profiles->setCurrentIndex(isDeleted ? -1 : std::max(0, known));
        profiles->setFixedWidth(200);
        profiles->setPlaceholderText(isDeleted ? tr("deleted") : tr("none yet"));
        profiles->setAccessibleName(tr("Profile of %1").arg(kind.Name));
        // With an empty list there is no current data, which becomes the id 0, meaning none.
        if (!isDeleted)
            config().SetProfileId(code, profiles->currentData().toInt());
        choice->setChecked(code == config().Kind().Code);
        choice->setEnabled(profiles->count() > 0);
        profiles->setEnabled(choice->isEnabled() && choice->isChecked());
        grid.addWidget(choice, line, 0);
        grid.addWidget(new QLabel(tr("profile:")), line, 1);
        grid.addWidget(profiles, line, 2);

        // Changing the report calls this twice: Qt first reports the old button as off, then the
        // new one as on. In the first call the configuration still describes the old report, so
        // its view and comparison can be kept in m_left.
        connect(choice, &QRadioButton::toggled, this, [this, code, profiles](bool chosen) {
            profiles->setEnabled(chosen);
            if (!chosen) {
                m_left[code] = {config().View(), config().CompCode()};
                return;
            }
            // SetReportCode() resets view and comparison, so the remembered ones must be set after
            // it. A report not left before gets its first view and the previous scan.
            config().SetReportCode(code);
            const auto [view, comparison] = m_left.value(code, {0, TScanTaskConfig::Previous});
            config().SetView(view);
            config().SetCompCode(comparison);
            // The pointer is empty while the mail page has not been made or when it is gone. A
            // page made later reads the configuration in its constructor.
            if (*m_mail)
                (*m_mail)->UpdateControls();
            updateProfileInfo();
        });
        connect(profiles, &QComboBox::activated, this, [this, code, profiles] {
            config().SetProfileId(code, profiles->currentData().toInt());
            updateProfileInfo();
        });
    }

    // Runs after each change of report or profile: the description and the warning follow the
    // chosen profile, and the dialog learns that the task has changed.
    void updateProfileInfo()
    {
        const TProfileInfo info = m_task.GetProfileDescriptions();
        m_description->setText(info.Short);
        m_warning->setHidden(info.IsValid);
        DataModified();
    }

    TScanTask &m_task;
    // The dialog asks for the profile at each key pressed, and connecting anew is slow.
    const std::shared_ptr<platform::Database> m_profiles = JXSECmn::ToolDatabase(m_task.ProfileDatabase());
    const TMailPage m_mail;
    QMap<int, std::pair<int, int>> m_left; // view and comparison of a report that another one has replaced
    QLabel *const m_description = named("DescriptionLabel", new QLabel);
    QWidget *const m_warning;
};

} // namespace

Ref<core::IPluginExtension> CreateScanTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task, const QString &toolName)
{
    return CreateScanTaskForm(helper, task, {tr("Report to create"),
        tr("The information needed to start the task is missing. Please configure the profile in %1, or choose another report or profile.").arg(toolName),
        tr("The check will run with the following parameters:")});
}

Ref<core::IPluginExtension> CreateScanTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task, const TTaskFormTexts &texts)
{
    // Both factories share this pointer: the second one puts its page in, and the first page looks
    // there whenever the report changes. The QPointer empties itself when the mail page is
    // deleted, so the first page never calls a dead one.
    const auto mail = std::make_shared<QPointer<TMailConfigForm>>();
    return Coreforms::CreateTaskFormBaseEx(helper, task,
        {[=](const Ref<core::ITask> &edited) { return new TScanConfigForm(edited, texts, mail); },
         [=](const Ref<core::ITask> &edited) { return (*mail = new TMailConfigForm(edited)).data(); }});
}

} // namespace JXSEBaseDlg
