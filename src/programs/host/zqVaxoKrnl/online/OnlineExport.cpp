/*
 * Leads through an upload of projects to the online service in a wizard of four pages: welcome,
 * analysis, choice, and summary with the result. The analysis and the upload run on a worker
 * through inBackground, which hands the result back to the window, to fillProjectList or finished.
 * Window and worker share a TExportJob, which holds the exporter, the settings and the stop signal
 * and lives until both have let go of it. The analysis has to come first, as it fills m_projects,
 * from which the checked rows are uploaded.
 */
#include "zqVaxoKrnl/online/OnlineExport.h"
#include "Posiexport/ProjectExport.h"
#include "Sessionxml/Wire.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/threads/Messages.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/uStNotebook.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/Gzip.h"
#include "zqUtils/uTools.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/AccountDialogs.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/window/Help.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDialog>
#include <QMessageBox>
#include <QPointer>
#include <QProgressBar>
#include <QUrl>

using namespace zqStSkinCtrls;
using zqStSkinTree::TNode, zqStSkinTree::TTree;

namespace zqVaxoKrnl {
namespace {

using Projects = QList<Ref<core::ISiteGeneric>>;

// How an upload ended, with the markup to show for it. Refused means that the server's answer was
// no success, Failed that there was no usable answer; only after Failed does the window let the
// user go back and try again.
struct TOutcome
{
    enum Kind { Uploaded, Refused, Failed } kind;
    QString html;
};

// Takes plain text and escapes it here, so callers must not pass markup. Without the templates the
// bare text is shown.
TOutcome failure(const QString &text)
{
    const auto templates = query<core::IMessageTemplateWrapper>(core::Core()->Find("notify.templates"));
    return {TOutcome::Failed, templates ? templates->WrapInTemplate("connection.test", text.toHtmlEscaped()) : text.toHtmlEscaped()};
}

TOutcome outcomeOf(const Sessionxml::TAnswer &answer)
{
    const QString address = QString::fromUtf8(zqUtils::URLDecode(answer.Value("url").toUtf8()));
    // Status 0 alone is not enough: without a web address the user could not add the data to an
    // account, so that counts as refused.
    if (answer.Number("status") == 0 && platform::isWebUrl(address)) {
        return {TOutcome::Uploaded,
                tr("<b>Selected projects uploaded successfully.</b><br><br><br>To add the uploaded data to your account, <a href=\"%1\">click&nbsp;"
                   "here</a>.<br><br><b>Important</b>: Follow the link above to log on to your existing Sorvane Online account or create a new one."
                   "<br><br>If you do not follow the link above for %2 days, the uploaded data won't be added to your Sorvane Online account and "
                   "will be automatically deleted.").arg(address.toHtmlEscaped(), answer.Value("lifetime").toHtmlEscaped())};
    }
    // The server's text goes into a page, so it is escaped; when it is empty, a general message
    // takes its place.
    const QString message = answer.Value("status_msg").toHtmlEscaped();
    return {TOutcome::Refused, !message.isEmpty() ? message
                : tr("<b>An error occurred while uploading your data to the server.</b><br><br><br>To inform Sorvane about the problem, please "
                     "<a href=\"sendmgr://SupportRequest\">contact Sorvane Support&nbsp;Team</a>.")};
}

// Shared by the wizard and its job, which may outlive it. Only one of them works with it at a time.
class TExportJob
{
public:
    TExportJob()
    {
        // The exporter is created by its initializer before this runs. After a throw here the
        // destructor is not called, so Clear never meets an empty exporter.
        if (!exporter)
            throw Exception(tr("Cannot create manager [%1]").arg("expmgr"));
    }
    ~TExportJob() { exporter->Clear(); }

    // Runs on a worker. Builds a form of two parts, the user's name as "email" and the export as
    // "file", posts it and turns each kind of answer into an outcome. Exceptions are left to
    // inBackground.
    TOutcome PostExportData(const Projects &projects) const
    {
        platform::Connection connection = Hubcfg::UserConnection(); // the window leads to its settings when this has failed
        connection.userAgent = platform::userAgent() + " (Export thread)";
        // Packing is the default: a missing setting means gzip, and another value than gzip sends
        // the text as it is.
        const bool packed = m_compress.isEmpty() || m_compress == u"gzip";
        const QByteArray text = exporter->GetExportText(projects);
        const QByteArray boundary = QDateTime::currentDateTime().toString("yyyyMMddHHmmsszzz").toLatin1();
        // The header Content-Encoding and the content both depend on packed and must agree. The
        // empty line ends the headers of a part, and the closing boundary has two more hyphens.
        const QByteArray body = "--" + boundary + "\r\nContent-Disposition: form-data; name=\"email\"\r\n\r\n" + m_email.toUtf8() + "\r\n--"
            + boundary + "\r\nContent-Disposition: form-data; name=\"file\"; filename=\"export.zarazi.json\"\r\n"
            + (packed ? "Content-Encoding: gzip\r\n" : "") + "Content-Type: text/json; charset=utf-8\r\n\r\n"
            + (packed ? zqUtils::Gzip(text) : text) + "\r\n--" + boundary + "--\r\n";
        // Accepts at most 1 MiB of answer and follows no redirect. The stop signal is asked for
        // during the transfer, so closing the window can end it early.
        const platform::HttpAnswer answer = platform::fetch({
            .url = m_address, .lines = {"Content-Type: multipart/form-data; boundary=" + boundary}, .body = body, .connection = connection,
            .maxBody = 1 << 20, .redirects = 0, .stopped = [this] { return stop.stop_requested(); }});
        platform::logTraffic("export.Request", answer.sent + body);
        platform::logTraffic("export.Header", answer.head.lines.join("\r\n"));
        platform::logTraffic("export.Answer", answer.body);

        using platform::HttpOutcome;
        // Too long an answer is treated like an empty one, which leads to the general message of
        // outcomeOf.
        if (answer.outcome == HttpOutcome::LimitReached)
            return outcomeOf({});
        if (answer.outcome == HttpOutcome::Answered && answer.status == 200)
            return outcomeOf(Sessionxml::TAnswer::SplitLines(QString::fromUtf8(answer.body)));
        const QString reason = answer.outcome == HttpOutcome::TimedOut ? tr("The connection has timed out") : answer.text;
        // The number is the HTTP status if the server answered, such as 503, and otherwise the
        // error of the connection.
        return failure(tr("%1 (Error #%2)").arg(reason, QString::number(answer.outcome == HttpOutcome::Answered ? answer.status : answer.error)));
    }

    const Ref<Posiexport::IProjectExportManager> exporter = core::manager<Posiexport::IProjectExportManager>("expmgr");
    // Read once with the settings below, when the wizard is created; a later change applies to the
    // next wizard. The second argument is the value used when the setting is missing.
    const Posiexport::TExportOptions options{option("days", 90).toInt(), option("keywords", 500).toInt(), option("keywords.repeat", 1).toInt()};
    std::stop_source stop;

private:
    static QVariant option(const QString &name, const QVariant &missing = {}) { return ReadProjectValue(0, "option://export." + name, missing); }

    const QString m_address = option("url").toString(), m_compress = option("compress").toString().toLower(), m_email = ReadUser().Name;
};

// Expires only when window and worker have both released the job. Until then the command stays
// disabled, even if the window was closed during an upload that is still ending.
std::weak_ptr<TExportJob> OnlineExportRunning;

class TfrmOnlineExport : public QDialog
{
public:
    TfrmOnlineExport();
    // Asks the worker to stop but does not wait for it; the worker's own reference keeps the job
    // alive.
    ~TfrmOnlineExport() override { m_job->stop.request_stop(); }

    // Does not close the window, which has yet to show the progress and the result. Closing goes
    // through reject.
    void accept() override { startUpload(); }
    void reject() override
    {
        if (!m_working || QMessageBox::question(this, windowTitle(), tr("Do you want to cancel %1?").arg(windowTitle())) == QMessageBox::Yes)
            QDialog::reject();
    }

private:
    // The values are the indexes of the pages in the notebook, 0 to 3, and must follow the order
    // in which the constructor lists them.
    enum Page { Page10, Page15, Page20, Page30 };

    static TTree *newList(const char *name)
    {
        auto *list = named(name, new TTree);
        list->setColumns({{.caption = tr("Project"), .stretch = true}, {.caption = tr("URL"), .stretch = true}});
        list->setIndentation(0);
        list->Sort(0);
        return list;
    }
    static QProgressBar *newAnimation(const char *name)
    {
        auto *bar = named(name, new QProgressBar);
        // An empty range makes the bar show activity without a percentage.
        bar->setRange(0, 0);
        return bar;
    }
    QWidget *part(const char *name) const { return findChild<QWidget *>(name); }

    // On a worker; the window hears of the result, or of the failure, if it is still there.
    template<class Result>
    void inBackground(std::function<Result(TExportJob &)> work, std::function<void(const Result &, const QString &error)> done)
    {
        m_working = true;
        // The copy of the shared pointer belongs to the worker's function, so the job outlasts a
        // window closed in the meantime.
        core::runJob(HostJobs, [=, job = m_job](zqBase::TBaseThread &) {
            std::pair<Result, QString> end;
            try {
                end.first = work(*job);
            } catch (...) {
                // Nothing may escape from the worker, so an exception becomes text, and the result
                // keeps its default value.
                end.second = platform::currentExceptionText();
            }
            return end;
        }, [=, window = QPointer(this)](const std::optional<std::pair<Result, QString>> &end) {
            if (!window)
                return;
            // Reset before either call below: done may close the window or start further work, and
            // reject would otherwise ask whether to cancel.
            window->m_working = false;
            if (end)
                done(end->first, end->second);
            else
                window->reject(); // the program ends
        });
    }

    void pageChanged();
    void prepare();
    void fillProjectList(const Projects &projects, const QString &error);
    void checkAll(Qt::CheckState state);
    Projects checked() const;
    void formCheckedChanged();
    void startUpload();
    void finished(const TOutcome &outcome);

    const std::shared_ptr<TExportJob> m_job = std::make_shared<TExportJob>();
    // Filled by the analysis and then left alone, since the rows of m_list refer to it by index.
    // Once it is not empty, the analysis is not repeated.
    Projects m_projects;
    bool m_working = false;
    TstWizardNotebook *m_wizard;
    TTree *m_list = newList("lvProjects"), *m_summary = newList("lvProjectsSummary");
    QLabel *m_count = named("lbCheckedCount", new QLabel), *m_finish = named("lbFinish", text({})), *m_mark = new QLabel;
    NoticeBar *m_nothing = named("pnPrepareError", notice(Notice::Warning, {}));
    zqHtmlPreview::HtmlView *m_result;
};

TfrmOnlineExport::TfrmOnlineExport() : QDialog(HostForm())
{
    OnlineExportRunning = m_job;
    const QString header = tr("Sorvane Online Upload Wizard");
    setWindowTitle(header);
    setProperty("helpContext", 20113);
    m_list->setChecks(true);
    connect(m_list, &TTree::OnNodeCheck, this, &TfrmOnlineExport::formCheckedChanged);
    m_result = named("HTMLViewer", new zqHtmlPreview::HtmlView([](const QString &address) {
        // Web addresses are opened as links; others, such as the sendmgr address in the messages
        // above, are posted to the host.
        if (platform::isWebUrl(address))
            return zqHtmlPreview::OpenLink(address);
        core::EventManager()->Channel("ui.notify.forms")->Post(std::make_shared<Object<core::IHostLinkWindow>>(), 10, address);
    }));
    const QString note = tr("Note: Sorvane may not show all projects in the list. Only active projects with configured ranking profiles and recent "
                            "scans (at least %1 scan for at least %2 days) can be uploaded to the server.")
                             .arg(m_job->options.repeat).arg(*m_job->options.days);

    m_wizard = new TstWizardNotebook(this, {
        {header, tr("Start the wizard to upload your data"),
         column({text(tr("Welcome to the Sorvane Online Upload Wizard.\r\n\r\nThis wizard will help you to upload your ranking profile data to the "
                         "Sorvane Online server.\r\n\r\nClick Next to continue, or Cancel to exit the wizard.")),
                 stretch, row({link(tr("What is Sorvane Online?"), [] { GotoUrl("online_about"); }), stretch})})},
        {header, {}, column({named("lbAnalyzing", text(tr("Analyzing your projects. Please wait..."))), newAnimation("AnimatePrepare"), m_nothing, stretch})},
        {header, tr("Select the projects you want to upload"),
         column({text(tr("Select the projects for which you want to upload ranking profile data to your Sorvane Online account:")), grow(m_list),
                 row({named("lbCheckAll", link(tr("Check all"), [this] { checkAll(Qt::Checked); })),
                      named("lbUncheckAll", link(tr("Uncheck all"), [this] { checkAll(Qt::Unchecked); })), stretch, m_count}),
                 named("lbNoteRestriction", text(note, "hint_text"))})},
        {header, tr("Check the list of projects and start upload"),
         column({m_finish, newAnimation("AnimateExport"), grow(m_summary, 1000),
                 grow(named("pnView", panel(row({column({m_mark, stretch}), grow(m_result)}))), 1000), stretch})},
    }, tr("Start"));
    // Passes over the analysis once there are projects. From page 0, Next asks for page 1 and gets
    // 2; from page 2, Back asks for 1 and gets 0. False is returned because the change has already
    // been made here.
    m_wizard->mayChange = [this](int page) {
        if (page != Page15 || m_projects.isEmpty())
            return true;
        m_wizard->setCurrentIndex(m_wizard->currentIndex() == Page10 ? Page20 : Page10); // once is enough
        return false;
    };
    setLayout(m_wizard->dialogLayout());
    connect(m_wizard, &QStackedWidget::currentChanged, this, &TfrmOnlineExport::pageChanged);
    resize(600, 480);
}

void TfrmOnlineExport::pageChanged()
{
    const int page = m_wizard->currentIndex();
    m_wizard->btnNext()->setEnabled(page != Page15);
    part("btnBack")->setEnabled(page != Page15);
    if (page == Page15) {
        prepare();
    } else if (page == Page20) {
        formCheckedChanged();
        m_list->setFocus();
    } else if (page == Page30) {
        // The page can be reached several times, with another choice each time, so the list is
        // built afresh.
        m_summary->Clear();
        for (const auto &project : checked())
            m_summary->add({project->GetDescription(), platform::readableUrl(project->GetUrl())});
        m_finish->setText(tr("You have selected %1 project(s) to upload.\r\n\r\nPlease note that data upload may take some time to complete (this "
                             "depends on the size of the uploaded profiles and your Internet connection).").arg(checked().size()));
        // Undoes what startUpload and finished have hidden or shown, for a user who returns after
        // a failure.
        m_finish->show();
        m_summary->show();
        part("AnimateExport")->hide();
        part("pnView")->hide();
    }
}

void TfrmOnlineExport::prepare()
{
    m_nothing->hide();
    inBackground<Projects>([](TExportJob &job) {
        // Must come before CheckProject, which is asked of the same exporter. Both run on the
        // worker, so the window stays responsive.
        job.exporter->Prepare(job.options, job.stop.get_token());
        Projects projects = core::SiteManager()->Projects();
        projects.removeIf([&](const auto &project) { return !job.exporter->CheckProject(*project); });
        return projects;
    }, std::bind_front(&TfrmOnlineExport::fillProjectList, this));
}

void TfrmOnlineExport::fillProjectList(const Projects &projects, const QString &error)
{
    m_projects = projects;
    // Each row keeps the index of its project, as sorting may give the rows another order. A
    // checked row with data 2 stands for m_projects[2], wherever it is displayed.
    for (qintptr i = 0; const auto &project : projects)
        m_list->add({project->GetDescription(), platform::readableUrl(project->GetUrl())}, i++);
    if (!projects.isEmpty())
        return m_wizard->setCurrentIndex(Page20);
    // Reached without projects, either because none qualifies or because the analysis threw. There
    // is nowhere to go from here, so only cancelling is left.
    for (const char *name : {"lbAnalyzing", "AnimatePrepare", "btnBack", "btnNext"})
        part(name)->hide();
    const QString why = !error.isEmpty() ? error
        : tr("No data to upload. Possible reasons are:\r\n\r\n  -  No sites were added to Sorvane projects;\r\n  -  The ranking profiles for your "
             "projects are not configured;\r\n  -  The last ranking check was performed more than %1 days ago.").arg(*m_job->options.days);
    m_nothing->tell(error.isEmpty() ? Notice::Warning : Notice::Error, plain(why));
}

void TfrmOnlineExport::checkAll(Qt::CheckState state)
{
    for (TNode *line : m_list->Root()->children())
        line->setCheck(state);
    // Brings the count and the Next button up to date without relying on setCheck to report the
    // changes.
    formCheckedChanged();
}

Projects TfrmOnlineExport::checked() const
{
    Projects projects;
    for (const TNode *line : m_list->Root()->shown()) {
        if (line->check() == Qt::Checked)
            projects += m_projects[line->data];
    }
    return projects;
}

void TfrmOnlineExport::formCheckedChanged()
{
    const qsizetype count = checked().size();
    m_count->setText(tr("Projects to export: %1").arg(count));
    // Without a checked project the summary page cannot be reached with Next, so no empty upload
    // is started.
    m_wizard->btnNext()->setEnabled(count > 0);
}

void TfrmOnlineExport::startUpload()
{
    m_wizard->btnNext()->setEnabled(false);
    part("btnBack")->setEnabled(false);
    m_summary->hide();
    m_finish->setText(tr("Uploading data, please wait..."));
    part("AnimateExport")->show();
    findChild<QLabel *>("lblInfo")->clear();
    // The choice is read here, on the window's thread, and copied for the worker. After an
    // exception the outcome is a default one, whose kind is 0 and thus Uploaded, so the error text
    // has to be looked at first.
    inBackground<TOutcome>([projects = checked()](TExportJob &job) { return job.PostExportData(projects); },
                           [this](const TOutcome &outcome, const QString &error) {
                               finished(error.isEmpty() ? outcome : TOutcome{TOutcome::Failed, error.toHtmlEscaped()});
                           });
}

void TfrmOnlineExport::finished(const TOutcome &outcome)
{
    part("AnimateExport")->hide();
    m_finish->hide();
    m_mark->setPixmap(zqStSkins::icon(outcome.kind == TOutcome::Uploaded ? "UNO" : "main/large/cancel").pixmap(QSize(32, 32), devicePixelRatio()));
    m_result->setHtml("<html><head><link href=\"" + zqVaxoUtils::GetUICSSFilename(true) + "\" rel=\"stylesheet\" type=\"text/css\"></head>"
                      + outcome.html + "</html>");
    part("pnView")->show();
    part("btnBack")->setEnabled(true);
    // After a failure Back is usable while Next stays disabled from startUpload; going back to the
    // choice and forward again sets up a new try. Otherwise the wizard is finished, and both
    // buttons go.
    if (outcome.kind != TOutcome::Failed) {
        part("btnBack")->hide();
        part("btnNext")->hide();
        findChild<QPushButton *>("btnCancel")->setText(tr("Close"));
    }
    part("btnCancel")->setFocus();
}

} // namespace

void AddOnlineExport(THostForm &form)
{
    // The enabled state is a function, as it changes with a running job, while the visibility is
    // read from the settings once, when the command is added.
    form.AddCommand("acOnlineExport", {.text = tr("Upload Online"), .enabled = [] { return OnlineExportRunning.expired(); }},
                    [](const QString &) { TfrmOnlineExport().exec(); })
        ->setVisible(ReadProjectValue(0, "ShowExportOnline").toBool());
}

} // namespace zqVaxoKrnl
