/*
 * Edits one task in a modal dialog, inside a transaction on its definition that is rolled back
 * unless the dialog saves. Schedule, activity and notes are held in the dialog's fields until
 * save(), while the publishing page changes the definition at once. Changes of the schedule go to
 * applyAndValidate(), which shows the next run, lists the problems, switches OK and redraws the
 * summary. followTask() comes before it when the task itself may have changed, as it asks the task
 * and refills the pages. A multitask gets the schedule page alone, without tabs, mail or
 * publishing.
 */
#include "scheduler/SchedulerTaskForm.h"
#include "Coreforms/Tasksbase.h"
#include "Timetabstub/RecurrenceEditor.h"
#include "Timetabstub/TaskReports.h"
#include "core/Coreinst.h"
#include "scheduler/MailPage.h"
#include "scheduler/PublishPage.h"
#include "zqHtmlPreview/HtmlView.h"
#include "framework/contracts/Host.h"
#include "platform/system/Remember.h"
#include "platform/threads/Messages.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QMessageBox>
#include <QScopeGuard>

namespace scheduler {

using namespace Timetabstub;
using namespace zqStSkinCtrls;

namespace {

// Edits a schedule in an editor of its own. The caller's schedule stays as it was until the caller
// takes schedule() after an accepted dialog.
class TfrmTaskSchedule : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmTaskSchedule(const Schedule &schedule)
        : TdlgSimple3(tr("Recurring Job Schedule"), tr("Here you can change time intervals to run this task at."), 11003),
          m_editor(new RecurrenceEditor(schedule))
    {
        setWindowTitle(tr("Edit Recurring Job Schedule"));
        setContent(column({m_editor}));
        setMinimumWidth(sizeHint().width());
    }
    Schedule schedule() const { return m_editor->schedule(); }
    void accept() override
    {
        // An invalid recurrence keeps the dialog open, so schedule() is valid whenever exec()
        // returned Accepted.
        if (m_editor->IsValid())
            QDialog::accept();
    }

private:
    RecurrenceEditor *m_editor;
};

// The dialog behind EditTask(). The pointers to m_tabs, m_parameters, m_mail and m_publish stay
// null for a multitask, and m_publish also where publishing isn't installed, so code used by both
// kinds must test them.
class TfrmTaskConfig : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmTaskConfig(const Definition &definition);
    ~TfrmTaskConfig() override;
    void accept() override;
    void reject() override
    {
        // Closing without saving first asks about typed texts, and the dialog stays open if they
        // may not be dropped.
        if (zqdlgs::MayDropTexts(this))
            TdlgSimple3::reject();
    }
    bool HasStored() const { return m_hasStored; } // at least a part

private:
    // The values are used as tab indexes by follow(), so they must keep the order in which
    // allPages() appends the tabs.
    enum Page { SchedulePage, ParametersPage, EmailingPage, PublishingPage };

    QLayout *schedulePage();
    QWidget *allPages();
    void showToolPages();
    QList<LayoutItem> pageButtons();
    QPushButton *plainButton(const char *name, const QString &text, Action action);
    void changeRecurring();
    void openGeneralSettings();
    void followTask();
    void follow(const QString &link);

    Schedule schedule() const;
    TimeStamp nextRun() const;
    bool hasFallenDue() const;
    bool startsNow() const;
    QStringList problems() const;
    void applyAndValidate();
    void refreshSummary();
    void save();

    const Definition m_definition;
    // The task object that the tool's pages, the validation and the summary's description all work
    // with.
    const Ref<core::ITask> m_task;
    const bool m_multi;
    Ref<core::ITaskForm> m_toolPages;

    Schedule m_repeating; // what "Recurring" stands for; "Once" takes its start
    // m_recurring is initialized from m_repeating and so must be declared after it.
    bool m_recurring, m_active, m_hasStored = false;
    // The schedule as the dialog opened with it, to tell whether the user has chosen another.
    Schedule m_before;
    // Whether the task was due already on opening. Only a start that comes due later counts in
    // hasFallenDue().
    const bool m_wasDue;
    QString m_comments, m_taskProblem;

    QTabWidget *m_tabs = nullptr;
    QWidget *m_parameters = nullptr;
    MailPage *m_mail = nullptr;
    PublishPage *m_publish = nullptr;
    QCheckBox *m_activeBox = nullptr;
    QRadioButton *m_recurringButton = nullptr;
    QDateEdit *m_date = nullptr;
    QTimeEdit *m_time = nullptr;
    QLineEdit *m_recurringText = nullptr;
    QLabel *m_nextRun = nullptr;
    NoticeBar *m_problems;
    zqHtmlPreview::HtmlView *m_summary;
};

// Builds the pages first, then the buttons that turn them, then the tool's own pages inside them,
// and fills in everything by followTask() at the end, when all widgets that it touches exist.
TfrmTaskConfig::TfrmTaskConfig(const Definition &definition)
    : TdlgSimple3(tr("Task configuration"), tr("Configure parameters and options for this task."), 11001), m_definition(definition),
      m_task(definition->Task()), m_multi(isMultiTask(*definition->PluginHelper())), m_repeating(definition->GetSchedule()),
      m_recurring(QList<int>{Daily, Weekly, Monthly, MonthlyRelative}.contains(m_repeating.freqType)), m_active(definition->Enabled()), m_wasDue(isDue(*definition)),
      m_comments(definition->Comments()), m_problems(named("Problems", notice(Notice::Error, {}))),
      m_summary(named("hvTaskSummary", new zqHtmlPreview::HtmlView([this](const QString &link) { follow(link); })))
{
    // A task that runs once has no recurrence to offer, so "Recurring" begins as daily with an
    // interval of 1. A multitask is always shown as recurring, since its kind can't be chosen
    // here.
    if (!m_recurring) {
        m_repeating.freqType = Daily;
        m_repeating.freqInterval = m_repeating.freqRelativeInterval = 1;
        m_recurring = m_multi;
    }
    if (m_repeating.activeStart.isNull())
        m_repeating.activeStart = TimeStamp::now();
    // Taken after the defaults were put in; otherwise an untouched dialog would seem to have a
    // changed schedule.
    m_before = schedule();

    const LayoutItem pages = m_multi ? LayoutItem(schedulePage()) : allPages();
    QGroupBox *summary = group(tr("Summary"), m_summary);
    summary->setFixedWidth(270);
    auto *content = row({grow(column({pages.grow(), m_problems})), summary});
    content->setSpacing(16);
    setContent(content, m_multi ? QList<LayoutItem>() : pageButtons());
    if (!m_multi)
        showToolPages(); // when this fails, as without the tool's database, all pages go with the dialog that they tell of changes
    resize(m_multi ? 800 : 920, m_multi ? 500 : 620);

    // The message says that the task's configuration has changed, so the task is asked again. An
    // empty result leaves other messages to their usual handling; 0 marks this one as handled.
    platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
        if (message.id != Coreforms::WM_TASKCONFIGCHANGED)
            return {};
        followTask();
        return 0;
    });
    followTask();
}

TfrmTaskConfig::~TfrmTaskConfig()
{
    // There are none for a multitask or for a tool without a form.
    if (!m_toolPages)
        return;
    // Calling with no parent parts the form from its panels while they still exist: Qt deletes
    // child widgets only after this body has run.
    for (const int page : {core::ITaskForm::Parameters, core::ITaskForm::Mail})
        m_toolPages->ShowConfigPage(nullptr, page, this);
}

QPushButton *TfrmTaskConfig::plainButton(const char *name, const QString &text, Action action)
{
    QPushButton *made = named(name, zqStSkinCtrls::button(text, std::move(action)));
    // In a dialog Qt makes push buttons auto-default, and Enter could then press this one instead
    // of OK.
    made->setAutoDefault(false);
    return made;
}

// Makes the widgets that applyAndValidate() writes to. Their signals are connected only after the
// first values are in, so that making the page doesn't set off a check while the rest of the
// dialog is missing.
QLayout *TfrmTaskConfig::schedulePage()
{
    m_activeBox = named("cbActiveTask", styled("bold", editor(m_active, tr("Task is active"))));
    const auto kinds = radios(m_recurring, {{tr("&Once"), false}, {tr("&Recurring"), true}});
    m_date = named("dtOneTime", editor(m_repeating.activeStart.date));
    m_time = named("dtOneTimeTime", editor(m_repeating.activeStart.time));
    m_time->setDisplayFormat("HH:mm");
    QRadioButton *once = enables(named("rbOneTime", kinds[0]), {m_date, m_time});
    m_recurringButton = named("rbRecurring", kinds[1]);
    m_recurringText = named("memRecurring", new QLineEdit);
    m_recurringText->setReadOnly(true);
    m_recurringText->setFocusPolicy(Qt::ClickFocus);
    QPushButton *change = plainButton("btnChangeRecurring", tr("&Change ..."), [this] { changeRecurring(); });
    m_nextRun = named("lbEstimatedNextRunTimeValue", styled("bold", new QLabel));
    QPlainTextEdit *comments = named("memComments", memo(m_comments));
    comments->setPlaceholderText(tr("Enter task related notes here"));
    comments->setAccessibleName(tr("Notes"));
    // A multitask's activity and schedule are only shown here, but its notes can still be edited.
    for (QWidget *ownersChoice : std::initializer_list<QWidget *>{m_activeBox, once, change})
        ownersChoice->setEnabled(!m_multi);

    const auto changed = [this] { applyAndValidate(); };
    connect(m_activeBox, &QCheckBox::toggled, this, changed);
    connect(m_date, &QDateEdit::dateChanged, this, changed);
    connect(m_time, &QTimeEdit::timeChanged, this, changed);
    // Sets the flag itself before checking, so the result doesn't depend on when the pair of radio
    // buttons stores it.
    connect(m_recurringButton, &QRadioButton::toggled, this, [this](bool on) {
        m_recurring = on;
        applyAndValidate();
    });

    for (QRadioButton *kind : kinds)
        kind->setMinimumHeight(m_date->sizeHint().height());
    auto *start = form({});
    start->addRow(once, row({m_date, m_time, stretch}));
    start->addRow(m_recurringButton, row({grow(m_recurringText), change}));
    return column({m_activeBox,
                   group(tr("Start this Task"), {start, row({tr("Estimated next run time:"), m_nextRun, stretch,
                                                             plainButton("btnGeneral", tr("&General settings"),
                                                                         [this] { openGeneralSettings(); })})}),
                   grow(comments)}, 12);
}

// The mail and publishing pages get applyAndValidate() as their callback, so a change there also
// updates the problems and the summary.
QWidget *TfrmTaskConfig::allPages()
{
    const auto changed = [this] { applyAndValidate(); };
    QLayout *first = schedulePage();
    m_parameters = named("plnPluginTaskConfig", panel(column({})));
    m_mail = new MailPage(m_definition, changed);
    QList<Tab> pages{{tr("1. Task schedule"), panel(first)}, {tr("2. Task parameters"), m_parameters}, {tr("3. Emailing"), m_mail}};
    if (isPublishingInstalled())
        pages.append({tr("4. Publishing"), m_publish = new PublishPage(m_definition, changed)});
    for (const Tab &tab : std::as_const(pages))
        tab.page.widget()->layout()->setContentsMargins(0, 12, 0, 0);
    m_tabs = named("tcTaskConfig", tabs(pages));
    return m_tabs;
}

// Puts the tool's form into the parameter page and the mail page. A tool without one gets a line
// of text instead: what its validation says, or else the standard sentence.
void TfrmTaskConfig::showToolPages()
{
    m_toolPages = core::create<core::ITaskForm>(m_definition->PluginHelper(), m_task);
    if (m_toolPages) {
        m_toolPages->ShowConfigPage(m_parameters, core::ITaskForm::Parameters, this);
        m_toolPages->ShowConfigPage(m_mail->toolPanel(), core::ITaskForm::Mail, this);
    } else {
        const auto validation = query<core::ITaskValidation>(m_task);
        const QString told = validation ? validation->GetInvalidationMessage() : QString();
        const QString standard = tr("This task does not need any special configuration. All settings are retrieved from the project.");
        // Red only for a message of an invalid task. A message can exist only if validation does,
        // so the pointer is tested by then.
        QLabel *label = named("lbTaskMessage", text(told.isEmpty() ? standard : told, !told.isEmpty() && !validation->IsValid() ? "red" : ""));
        // The text may come from the tool, and characters such as < must show as they are.
        label->setTextFormat(Qt::PlainText);
        label->setAlignment(Qt::AlignTop);
        m_parameters->layout()->addWidget(label);
    }
}

QList<LayoutItem> TfrmTaskConfig::pageButtons()
{
    // Makes a button's action for one step back or on. Both buttons are disabled at their end of
    // the tabs, so the index stays in range: with 4 tabs "Next" is off at index 3.
    const auto turn = [this](int step) { return [this, step] { m_tabs->setCurrentIndex(m_tabs->currentIndex() + step); }; };
    QPushButton *previous = plainButton("stbPrev", tr("Previous"), turn(-1)), *next = plainButton("stbNext", tr("Next"), turn(1));
    // Set by hand, as currentChanged comes only with the first turn of a page.
    previous->setEnabled(false);
    connect(m_tabs, &QTabWidget::currentChanged, next, [this, previous, next](int page) {
        previous->setEnabled(page > 0);
        next->setEnabled(page < m_tabs->count() - 1);
    });
    return {previous, next};
}

// Works on a copy of m_repeating, so cancelling changes nothing. An accepted recurrence also
// selects "Recurring".
void TfrmTaskConfig::changeRecurring()
{
    TfrmTaskSchedule dialog(m_repeating);
    if (dialog.exec() != QDialog::Accepted)
        return;
    const Schedule chosen = dialog.schedule();
    // The two editors are bound to the start in m_repeating and must show the new one, as "Once"
    // uses it as well. The whole schedule follows, with its kind and intervals.
    m_date->setDate(chosen.activeStart.date);
    m_time->setTime(chosen.activeStart.time);
    m_repeating = chosen;
    m_recurringButton->setChecked(true);
    m_recurringButton->setFocus(); // Enter leads on
    // The setters above signal only real changes. If just the interval went from 1 to 2, nothing
    // else would refresh the texts.
    applyAndValidate();
}

void TfrmTaskConfig::openGeneralSettings()
{
    core::Host()->showSettings("scheduler", "General");
    // The Scheduler may have been switched on or off there, which the text of the next run tells.
    followTask();
}

// Asks the task what it lacks. That may take long, so not with each letter that is typed here.
void TfrmTaskConfig::followTask()
{
    // A task without this interface has nothing to complain of, and the problem stays empty.
    const auto validation = query<core::ITaskValidation>(m_task);
    m_taskProblem = validation && !validation->IsValid() ? validation->GetInvalidationMessage() : QString();
    // The pages are refreshed before the check below, since it reads the mail page's problems and
    // the texts of both.
    if (m_mail)
        m_mail->followTask();
    if (m_publish)
        m_publish->fillPublish();
    applyAndValidate();
}

// Handles the links that refreshSummary() writes. Those for a page turn to its tab, the switch
// goes through the check box so that its signals update the rest, and other links are opened
// outside the dialog.
void TfrmTaskConfig::follow(const QString &link)
{
    const QMap<QString, Page> pages{{"task_params", ParametersPage}, {"emailing_params", EmailingPage}, {"publishing_params", PublishingPage}};
    if (m_tabs && pages.contains(link))
        m_tabs->setCurrentIndex(pages[link]);
    else if (m_tabs && (link == "activate_task" || link == "deactivate_task"))
        m_activeBox->setChecked(link == "activate_task");
    else
        zqHtmlPreview::OpenLink(link);
}

Schedule TfrmTaskConfig::schedule() const
{
    // "Once" takes over nothing but the start: daily from 5 March 09:00 becomes a single run on 5
    // March at 09:00.
    return m_recurring ? m_repeating : Schedule{.freqType = Once, .activeStart = m_repeating.activeStart};
}

// Its time has come while it is edited, and it has got no other.
bool TfrmTaskConfig::hasFallenDue() const
{
    // Example: opened at 08:58 for a start at 09:00, this turns true when that start comes due,
    // and false again once the user picks 10:00. A task that was due on opening never counts.
    return !m_wasDue && isDue(*m_definition) && schedule() == m_before;
}

bool TfrmTaskConfig::startsNow() const
{
    return m_active && hasFallenDue();
}

TimeStamp TfrmTaskConfig::nextRun() const
{
    // A start that has just come due lies in the past, and a search from now on would miss it, so
    // the definition's own time is taken. Otherwise the edited schedule decides, which the
    // definition doesn't have yet.
    return startsNow() ? m_definition->NextRunDateTime() : nextStart(schedule(), TimeStamp::now());
}

// An empty list is what enables OK and lets accept() go on. The task's own problem is the one that
// followTask() remembered, so calling this doesn't ask the task again.
QStringList TfrmTaskConfig::problems() const
{
    QStringList problems;
    if (nextRun().isNull() && !hasFallenDue()) // then it can still be kept from starting
        problems << tr("The task has been scheduled for an unavailable period of time.");
    if (!m_taskProblem.isEmpty())
        problems << m_taskProblem;
    return m_mail ? problems + m_mail->problems() : problems;
}

// Brings all that is shown in line with the fields. The next run's text is set before
// refreshSummary(), which copies it from the label.
void TfrmTaskConfig::applyAndValidate()
{
    const TimeStamp next = nextRun();
    m_nextRun->setText(next.isNull() || !m_active ? tr("Never")
        : engine()->GetActive() ? TimeStampToStr(next) : tr("%1 (the Scheduler is off)").arg(TimeStampToStr(next)));
    m_recurringText->setText(SchedulerDescription(m_repeating, Wording::Long));
    m_recurringText->setEnabled(m_recurring);
    const QStringList reasons = problems();
    button(QDialogButtonBox::Ok)->setEnabled(reasons.isEmpty());
    // The reasons are joined by line feeds, escaped, and only then given HTML line breaks; in
    // another order the breaks would be escaped too.
    if (reasons.isEmpty())
        m_problems->hide();
    else
        m_problems->tell(Notice::Error, "<b>" + tr("Cannot run this task because of the following:") + "</b><br>"
                                            + reasons.join('\n').toHtmlEscaped().replace('\n', "<br>"));
    refreshSummary();
}

// Fills the page template in two rounds: plain texts, which are escaped, and then what must not
// be. Without a mail page, as for a multitask, an empty JobMail stands in.
void TfrmTaskConfig::refreshSummary()
{
    const auto link = [](const char *address, const QString &text) { return QString("<a href=\"%1\">%2</a>").arg(address, text); };
    const auto state = [](bool on) { return on ? tr("Active") : tr("Not active"); };
    const auto marked = [&](bool on) {
        return QString("<img src=\"%1.svg\" width=\"12\" height=\"12\"> %2").arg(on ? "activated" : "activated-not", state(on));
    };
    const QString description = m_task->GetShortDescription();
    const auto told = [&](const char *name) { return descriptionValue(description, name); };
    const JobMail mail = m_mail ? m_mail->mail() : JobMail();
    PageValues values{
        {"TASK_NAME", (m_multi ? tr("%1 multitask") : tr("%1 Task")).arg(m_definition->PluginHelper()->Info().shortCaption)},
        {"TASK_SITE", projectName(*m_definition)},
        {"TASK_STATUS", state(m_active)},
        {"TASK_FREQUENCY", SchedulerDescription(schedule(), Wording::Long)},
        {"TASK_NEXT_RUN", m_nextRun->text()},
        {"TASK_REPORT", told("report")},
        {"TASK_PROFILE", told("profile")},
        {"COMPARE_DATA", told("comparedata")},
        {"REPORT_VIEW", told("reportview")},
        {"EMAIL_ACCOUNT", m_mail ? m_mail->accountText() : QString()},
        {"EMAIL_TO", mail.recipients},
        {"EMAIL_CC", mail.cc},
        {"EMAIL_BCC", mail.bcc},
        {"HOW_TO_SEND", captionOf(mail.howToSend)},
        {"PUBLISHING_TO", m_publish ? m_publish->clientsText() : QString()},
    };
    // Names, addresses and descriptions are free text and could otherwise be read as HTML by the
    // page.
    for (QString &value : values)
        value = value.toHtmlEscaped();
    // Added after the escaping, because the links and the status pictures are HTML themselves.
    values.insert(PageValues{
        {"STATUS_SWITCH", m_active ? link("deactivate_task", tr("Deactivate")) : link("activate_task", tr("Activate"))},
        {"TASK_PARAMS_LINK", link("task_params", tr("Change"))},
        {"EMAILING_STATUS", marked(mail.enable)},
        {"EMAILING_LINK", link("emailing_params", tr("Change"))},
        {"PUBLISHING_STATUS", marked(m_definition->Publishing())},
        {"PUBLISHING_LINK", link("publishing_params", tr("Change"))},
        // The sections.
        {"PARAMS", told(m_multi ? "profile" : "report")},
        {"COMPARE", told("comparedata")},
        {"REPORT VIEW", told("reportview")},
        {"EMAILING", mail.enable ? "on" : ""},
        {"CC", mail.cc},
        {"BCC", mail.bcc},
        {"PUBLISHING", m_publish ? "on" : ""},
    });
    showPage(*m_summary, m_multi ? "scheduler-multitask-conf.htm" : "scheduler-task-conf.htm", values);
}

void TfrmTaskConfig::accept()
{
    followTask(); // the start may have passed meanwhile
    if (!problems().isEmpty())
        return;
    // Nothing is saved for a task that isn't stopped. The dialog closes after the warning, and the
    // guard in EditTask() rolls the edits back.
    if (m_definition->TaskStatus() != core::Stopped) {
        QMessageBox::warning(this, tr("Warning"), tr("You can't change settings for a running task"));
        return QDialog::accept();
    }
    // An error leaves the dialog open with its entries, so the user can try again or cancel.
    try {
        save();
        QDialog::accept();
    } catch (const Exception &error) {
        QMessageBox::critical(this, tr("Error"), error.text());
    }
}

// Stores the definition, then the mail, then commits. An exception on the way skips the rest, so
// the transaction stays open for EditTask() to roll back.
void TfrmTaskConfig::save()
{
    const bool isNews = !m_active || schedule() != m_before;
    // A start that has just come due is still to happen, so the schedule and activity in the
    // definition are left alone.
    if (!startsNow()) {
        m_definition->SetSchedule(schedule());
        m_definition->SetEnabled(m_active);
    }
    m_definition->SetComments(m_comments);
    m_definition->Save();
    // Set right after the definition was stored, as saving the mail may still fail; EditTask()
    // then knows that there is something to put back.
    m_hasStored = true;
    if (m_mail)
        m_mail->save();
    query<ITransactableObject>(m_definition)->Commit();
    // Comes after the commit, so a failed save leaves the queue as it was. A waiting task moved
    // from 09:00 to 17:00 is taken out, one with only new notes stays in.
    if (isNews)
        engine()->Dequeue(m_definition); // it waits for a start that isn't wanted any more
}

} // namespace

// Returns whether the dialog was accepted. The transaction begins before the dialog is made,
// because its pages may change the definition while it is open.
bool EditTask(const Definition &definition)
{
    const auto edits = query<ITransactableObject>(definition);
    edits->BeginTransaction();
    // Also covers exceptions, including those from the dialog's constructor. The dialog is
    // declared later and so is gone before this runs.
    const auto unlessSaved = qScopeGuard([&] { edits->Rollback(); });
    TfrmTaskConfig dialog(definition);
    if (dialog.exec() == QDialog::Accepted)
        return true;
    // Not left to the guard: the definition must have its old values back before they are stored
    // again below.
    edits->Rollback();
    if (dialog.HasStored()) // then its mail couldn't be
        platform::attempt([&] { definition->Save(); });
    return false;
}

} // namespace scheduler
