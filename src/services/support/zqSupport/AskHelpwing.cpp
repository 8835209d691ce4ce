/*
 * Sends a request to the support staff, either at once or after the user has completed it in a
 * dialog. AskHelpwing makes a report of the request and picks the way; both lead to send, which
 * transfers on a worker thread while the calling one keeps serving messages. Failures come back as
 * a TOutcome, not as exceptions, so the dialog can stay open with its text and offer another try.
 * The closing message appears only after a report has really gone out.
 */
#include "zqSupport/AskHelpwing.h"
#include "Coreforms/DSAMsg.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Fields.h"
#include "framework/contracts/EMail.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "platform/threads/Worker.h"
#include "zqBase/uKernelConsts.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqSupport/SupportClasses.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QDesktopServices>
#include <QFileDialog>
#include <QKeyEvent>
#include <QListWidget>
#include <QMenu>
#include <QMessageBox>

namespace zqSupport {

using namespace sendmgr;
using namespace zqStSkinCtrls;

namespace {

// There are three cases: sent, failed with a text, and neither, which means that the user stopped
// the transfer or turned down the mail settings. The last calls for no message.
struct TOutcome
{
    bool isSent = false;
    QString error{}; // HTML; empty after a stop
};

// Waits, serving messages.
TOutcome send(const TReportInfoRec &report, std::stop_source stop, QWidget *over)
{
    // Mail needs an account to send from, so its settings are offered first; declining them counts
    // as a stop.
    if (GoesByMail() && !core::manager<jxEMail::IjxEMailManager>("jxEMail")->NewEMail()->OfferSettings())
        return {};
    std::optional<zqDialogUtils::Splash> splash;
    // The button's copy of the stop source shares its state with the one here, so Cancel reaches
    // the token given to SendReport.
    if (report.Options & ShowSplash)
        splash.emplace(tr("Transferring report... Please wait."), tr("Cancel"), [stop]() mutable { stop.request_stop(); }, over);

    TOutcome outcome;
    try {
        // What SendReport throws on the worker comes out of finish here, where it is caught. The
        // lambdas may refer to locals because finish waits for the worker to end.
        platform::Worker([&](platform::Worker &) {
            SendReport(report, stop.get_token(), [&](const QString &text) { splash ? splash->setText(text) : void(); });
        }).finish(platform::Serve::Messages);
        outcome.isSent = true;
    } catch (const Abort &) {
    } catch (...) {
        outcome.error = platform::currentExceptionText();
    }
    if (outcome.error.isEmpty())
        return outcome;
    // Escaped before the hint is added, or the tags of the hint's own link would be shown as text.
    QString &html = outcome.error = outcome.error.toHtmlEscaped();
    if (GoesByMail())
        html += tr("<br> Check your SMTP settings (<a href=\"settings://general/mail transfer\">Maintenance &gt; Settings &gt; General &gt; Mail Transfer</a>).");
    if (!over) // a window tells it itself
        zqVaxoUtils::MessageToMeX(tr("Data transfer"), -1, core::withLinks(html), core::LogError);
    return outcome;
}

// 1023 gives 1023 byte, 1536 gives 1.5 kb and 1048576 gives 1.0 Mb. The shift binds tighter than
// the comparison, so the limit is 1 << 20.
QString sizeText(qint64 size)
{
    if (size < 1024)
        return tr("%1 byte").arg(size);
    return size < 1 << 20 ? tr("%1 kb").arg(double(size) / 1024, 0, 'f', 1) : tr("%1 Mb").arg(double(size) / (1 << 20), 0, 'f', 1);
}

// The dialog works on its own copy of the report. Name and address are written into it as they are
// typed, the message only in accept. The rows of the file list match m_report.Attachments one to
// one, and that is how a row leads to its file.
class TfmSendMessageToSupport : public zqdlgs::TdlgSimple3
{
public:
    explicit TfmSendMessageToSupport(const TReportInfoRec &report);

private:
    static QString settingsKey() { return QStringLiteral("Support\\UI"); }
    QComboBox *bugAreas();
    QMenu *attachmentMenu();
    void addFiles();
    void removeSelected();
    void showFiles();
    void enableSend();
    void accept() override;
    void reject() override;
    // The base dialog takes Enter as a press of its default button, so in the file list it would
    // send the letter as well as open a file.
    void keyPressEvent(QKeyEvent *event) override
    {
        const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        if (!enter || focusWidget() != m_files) // there it has opened the file
            TdlgSimple3::keyPressEvent(event);
    }

    // Stands before the editors because members are initialised in the order of their declaration,
    // and the editors are bound to its fields. The same goes for m_compress and its box.
    TReportInfoRec m_report;
    bool m_compress = core::readValues(settingsKey()).value("cbCompress", true).toBool();
    QLineEdit *m_name = named("edMyName", editor(m_report.FromName)), *m_address = named("edEmailAnswer", editor(m_report.FromEMail));
    QPlainTextEdit *m_text = named("memBody", new QPlainTextEdit(m_report.MessageText));
    QListWidget *m_files = named("lvAttachedFiles", new QListWidget);
    QLabel *m_total = new QLabel;
    QWidget *m_filesPanel = panel(fill(column({m_total, m_files})));
    QCheckBox *m_compressBox = named("cbCompress", editor(m_compress, tr("Compress the attached file(s) to *.zip archive")));
    NoticeBar *m_failure = named("lblFailure", notice(Notice::Error, {}, [] {
        core::EventManager()->Channel("ui.notify.forms")->Post(std::make_shared<Object<core::IHostLinkWindow>>(), 10, "settings://general/mail transfer");
    }));
    // Has a value only while a transfer runs. Send is disabled then, and Cancel asks for a stop
    // instead of closing.
    std::optional<std::stop_source> m_sending;
};

TfmSendMessageToSupport::TfmSendMessageToSupport(const TReportInfoRec &report)
    : TdlgSimple3(TextsOf(report.Kind).Header, TextsOf(report.Kind).Info), m_report(report)
{
    setWindowTitle(tr("Sorvane Support Center") + " :: " + TextsOf(report.Kind).Title);
    setProperty("helpContext", 29000);
    button(QDialogButtonBox::Ok)->setText(tr("&Send"));
    m_text->setTabChangesFocus(true);
    m_text->setAccessibleName(tr("Message"));
    m_text->moveCursor(QTextCursor::End);
    m_files->setSelectionMode(QAbstractItemView::ExtendedSelection);
    copiesSelected(m_files);
    m_files->setAccessibleName(tr("Attached files"));
    // Delete and Insert work only with the focus in the list itself; in the message they keep
    // their usual meaning for text.
    m_files->addAction({}, Qt::Key_Delete, this, [this] { removeSelected(); })->setShortcutContext(Qt::WidgetShortcut);
    m_files->addAction({}, Qt::Key_Insert, this, [this] { addFiles(); })->setShortcutContext(Qt::WidgetShortcut);
    m_filesPanel->setFixedWidth(220);
    connect(m_files, &QListWidget::activated, this, [this](const QModelIndex &file) { QDesktopServices::openUrl(QUrl::fromLocalFile(m_report.Attachments[file.row()])); });

    QVBoxLayout *const message = column({grow(row({grow(m_text), m_filesPanel})),
                                         row({m_compressBox, stretch, named("btnAttachment", menuButton(tr("&Attachment"), attachmentMenu()))})});
    if (report.Kind == ProblemsReport)
        message->insertLayout(0, form({{tr("I have found &bug(s) in:"), bugAreas()}}));
    const QString also = report.Kind == ProblemsReport ? tr("A description of this installation and the messages of this session are sent along.")
                                                       : tr("A description of this installation is sent along.");
    setContent(column({m_failure, group(tr("Sender Info"), form({{tr("Your &name:"), m_name}, {tr("&Reply to (your e-mail):"), m_address}})),
                       grow(group(tr("Message"), grow(message))), text(also, "hint_text")}));
    m_failure->hide();
    for (const QLineEdit *edit : {m_name, m_address})
        connect(edit, &QLineEdit::textChanged, this, [this] { enableSend(); });
    connect(m_text, &QPlainTextEdit::textChanged, this, [this] { enableSend(); });
    enableSend();
    showFiles();
    resize(720, 600);
    m_text->setFocus();
}

QComboBox *TfmSendMessageToSupport::bugAreas()
{
    const auto areas = named("cbBugsList", new QComboBox);
    areas->addItems({tr("Not sure"), tr("Several tools")});
    // The tools that are installed, then what always is.
    for (const auto &tool : core::PluginManager()->Extensions(core::IPluginForm::iid, core::SortPluginByGroupAndName)) {
        if (tool->Info().groupNumber < 777)
            areas->addItem(tool->Info().shortCaption);
    }
    areas->addItem(tr("Project Manager"));
    if (core::PluginManager()->ByName("clients"))
        areas->addItem(tr("Client Manager"));
    if (core::PluginManager()->ByName("Pomvia"))
        areas->addItem(tr("Pomvia Activation Wizard"));
    areas->addItems({tr("Scheduler"), tr("Dashboard"), tr("Sorvane Vaultry"), tr("Support Center")});
    connect(areas, &QComboBox::currentIndexChanged, this, [this, areas](int index) {
        m_report.Subject = index ? tr("I have found a bug in %1").arg(areas->currentText()) : TextsOf(ProblemsReport).Subject;
    });
    return areas;
}

QMenu *TfmSendMessageToSupport::attachmentMenu()
{
    const auto menu = new QMenu;
    named("acAddFiles", menu->addAction(tr("Add File..."), this, [this] { addFiles(); }));
    for (const TSorvaneLog &log : m_report.Kind == ProblemsReport ? SorvaneLogs() : QList<TSorvaneLog>()) {
        // The size is 0 for a missing file too, so neither empty nor absent logs are offered.
        if (!QFileInfo(log.File).size())
            continue;
        QAction *const entry = menu->addAction(log.Caption, this, [this, file = log.File](bool attach) {
            attach ? m_report.Attachments.append(file) : void(m_report.Attachments.removeAll(file));
            showFiles();
        });
        entry->setCheckable(true);
        // A log may have left the list by the Delete key since the menu was last open, so the tick
        // is set anew. setChecked does not send the triggered signal, so this leaves the
        // attachments alone.
        connect(menu, &QMenu::aboutToShow, entry, [this, entry, file = log.File] { entry->setChecked(m_report.Attachments.contains(file)); });
    }
    menu->addSeparator();
    QAction *const remove = named("acDeleteFile", menu->addAction(tr("Delete"), this, [this] { removeSelected(); }));
    QAction *const removeAll = named("acDeleteAllFiles", menu->addAction(tr("Delete All"), this, [this] {
        m_report.Attachments.clear();
        showFiles();
    }));
    connect(menu, &QMenu::aboutToShow, this, [=, this] {
        remove->setEnabled(!m_files->selectedItems().isEmpty());
        removeAll->setEnabled(m_files->count());
    });
    return menu;
}

void TfmSendMessageToSupport::addFiles()
{
    // Kept while the program runs, so a later dialog starts in the folder used last.
    static QString folder;
    const QString start = folder.isEmpty() ? platform::documentsStart() : platform::dialogStart(folder);
    const QStringList chosen = QFileDialog::getOpenFileNames(this, tr("Attach files..."), start, tr("All files (*)"));
    if (chosen.isEmpty())
        return;
    folder = QFileInfo(chosen.first()).path();
    m_report.Attachments += chosen;
    // A file chosen a second time stays in its first place and is sent once.
    m_report.Attachments.removeDuplicates();
    showFiles();
    m_files->setFocus();
}

void TfmSendMessageToSupport::removeSelected()
{
    int current = m_files->currentRow();
    // Going from the end keeps the lower rows valid while others are removed. With rows 1 and 3 of
    // five selected and 3 current, only the removal of 1 lowers current, to 2, which is the former
    // row 4.
    for (int i = m_files->count() - 1; i >= 0; --i) {
        if (!m_files->item(i)->isSelected())
            continue;
        m_report.Attachments.removeAt(i);
        current -= i < current;
    }
    showFiles();
    // With the last rows gone this steps back to the new last one; for an empty list it gives -1,
    // which is no row.
    m_files->setCurrentRow(std::min(current, m_files->count() - 1));
}

// Rebuilds the list from m_report.Attachments and has to follow each change of it, or rows and
// files no longer match. The selection is lost on the way, and a file that is missing by now
// counts as 0 bytes.
void TfmSendMessageToSupport::showFiles()
{
    qint64 total = 0;
    m_files->clear();
    for (const QString &file : std::as_const(m_report.Attachments)) {
        const QFileInfo info(file);
        total += info.size();
        m_files->addItem(info.fileName() + " (" + sizeText(info.size()) + u')');
    }
    m_total->setText(tr("Attached files (%1)").arg(sizeText(total)));
    m_filesPanel->setVisible(m_files->count());
    m_compressBox->setEnabled(m_files->count());
}

void TfmSendMessageToSupport::enableSend()
{
    const QStringList needed{m_name->text(), m_address->text(), m_text->toPlainText()};
    // Fields of mere blanks count as empty. The test of m_sending keeps a second transfer from
    // starting, as messages are served during the first.
    button(QDialogButtonBox::Ok)->setEnabled(!m_sending && std::ranges::none_of(needed, [](const QString &text) { return text.trimmed().isEmpty(); }));
}

void TfmSendMessageToSupport::accept()
{
    m_report.FromName = m_report.FromName.trimmed();
    m_report.FromEMail = m_report.FromEMail.trimmed();
    if (!zqVaxoUtils::ValidateEMail(m_report.FromEMail))
        return tellWrong(m_address, tr("Invalid e-mail address"));
    m_report.MessageText = m_text->toPlainText();
    m_report.Options = m_compress ? m_report.Options | CompressAttach : m_report.Options & ~CompressAttach;
    // Stored before the transfer, so the choice is kept even if sending fails.
    core::writeValues(settingsKey(), {{"cbCompress", m_compress}});
    m_failure->hide();
    // Must come before enableSend, which disables the button on seeing it.
    m_sending.emplace();
    m_text->setFocus(); // else it passes from Send to Cancel, and Enter after a failure would drop the text
    enableSend();
    // The transfer gets a copy of the report, because the window stays alive meanwhile and its
    // editors still write into m_report.
    const TOutcome outcome = send(TReportInfoRec(m_report), *m_sending, this);
    // Cleared before enableSend, or Send would stay disabled after a failure. After a stop no
    // branch below applies, and the dialog simply stays open.
    m_sending.reset();
    enableSend();
    if (outcome.isSent)
        TdlgSimple3::accept();
    else if (!outcome.error.isEmpty())
        m_failure->tell(Notice::Error, "<span>" + outcome.error + "</span>");
}

void TfmSendMessageToSupport::reject()
{
    // A running transfer is only asked to stop; the window stays, and accept goes on when send
    // returns. Otherwise the user is asked before changed text is dropped.
    if (m_sending)
        m_sending->request_stop();
    else if (zqdlgs::MayDrop(this, m_text->document()->isModified()))
        TdlgSimple3::reject();
}

} // namespace

void AskHelpwing(const TRequest &request)
{
    const TReportInfoRec report(request);
    // Both arms are true when nothing was sent. The dialog is accepted only after its own transfer
    // has succeeded, so it needs no further send here.
    if (request.options & ShowDlg ? TfmSendMessageToSupport(report).exec() != QDialog::Accepted : !send(report, {}, nullptr).isSent)
        return;
    QString text = tr("Your question has been sent to the support staff.");
    if (const QString address = zqBase::SupportAddress(); !address.isEmpty())
        text += u'\n' + tr("So that the answer reaches you, please put %1 on the safe list of your spam filter.").arg(address);
    Coreforms::DSAMessage("SupportWhiteList", QMessageBox::Warning, tr("Sorvane Support Center"), text, QMessageBox::Ok, QMessageBox::Ok, QApplication::activeWindow());
}

} // namespace zqSupport
