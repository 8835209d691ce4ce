/*
 * Runs one file operation on a worker thread while the main thread shows its progress, then
 * reports what went wrong. Operate() calls ShowProgress(), which starts a TFilesJobsThread; its
 * worker enters TFWVirtualTree::Run(), where the operation uses Attempt(), CheckCancel() and
 * Tell(). Both threads share CancelEvent and, behind a mutex, the progress that a timer polls. The
 * result lists have no lock: Operate() reads them only after the wait for the worker has ended.
 */
#include "zqSTFilesCommon/uShareFilesClasses.h"
#include "core/Log.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Text.h"
#include "platform/threads/StoppableWait.h"
#include "zqBase/Autobackup.h"
#include "zqSTFilesCommon/Steps.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqVaxoUtils/uzqTools.h"

using namespace std::chrono_literals;
using namespace zqStSkinBaseControl;
using zqSTDialogs::TFrm_Progress;

namespace zqSTFilesCommon {
namespace {

const QString ProgressName = QStringLiteral("frm_Progress");

// The progress dialog as a sheet in the middle of the form, whose other controls are disabled while it lives.
class TProgressSheet : public QObject
{
public:
    // The focus is noted before the loop below, because disabling a control takes the focus from
    // it.
    TProgressSheet(QWidget &form, const QString &caption, bool showFileBar)
        : dialog(new TFrm_Progress(nullptr, caption, showFileBar)), m_focused(form.focusWidget())
    {
        for (QWidget *child : form.findChildren<QWidget *>(Qt::FindDirectChildrenOnly)) {
            // What was already disabled is not recorded, so the destructor can't enable it by
            // mistake.
            if (!child->isWindow() && !child->testAttribute(Qt::WA_ForceDisabled)) {
                m_disabled += child;
                child->setEnabled(false);
            }
        }
        dialog->setObjectName(ProgressName);
        dialog->setWindowFlags(Qt::Widget);
        m_sheet = zqStSkinCtrls::group(caption, dialog.data());
        // The sheet joins the form only after the loop, so it isn't disabled with the other
        // children.
        m_sheet->setParent(&form);
        m_sheet->setAutoFillBackground(true);
        m_sheet->show();
        centre();
        form.installEventFilter(this);
        dialog->findChild<QPushButton *>()->setFocus();
    }
    ~TProgressSheet() override
    {
        // The controls come back before the focus does, since a disabled one can't take it. Each
        // may have been deleted meanwhile, hence the guarded pointers.
        for (const auto &child : std::as_const(m_disabled)) {
            if (child)
                child->setEnabled(true);
        }
        if (m_focused && m_focused->isVisible())
            zqStSkinCtrls::passFocus(m_focused);
        // If the form went first it took the sheet along; the pointer is then null and the delete
        // does nothing.
        delete m_sheet;
    }
    void show(const TProgress &progress)
    {
        if (!dialog)
            return;
        dialog->tell(progress.Doing, progress.FileLine, progress.TotalLine);
        dialog->setProgress(progress.FilePercent, progress.TotalPercent);
    }

    const QPointer<TFrm_Progress> dialog;

private:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Resize)
            centre();
        return false;
    }
    void centre()
    {
        m_sheet->adjustSize();
        // Both rectangles start at 0,0, so the difference of the centres is the sheet's top left
        // corner. A form 800 wide and a sheet 300 wide give 399 - 149 = 250.
        m_sheet->move(m_sheet->parentWidget()->rect().center() - m_sheet->rect().center());
    }

    const QPointer<QWidget> m_focused;
    QPointer<QWidget> m_sheet;
    QList<QPointer<QWidget>> m_disabled;
};

QMessageBox *failuresBox(QWidget *parent, const QStringList &lines, const QString &caption)
{
    constexpr int Shown = 10;
    const auto box = new QMessageBox(QMessageBox::Warning, caption, tr("Not everything was done:") + "\n\n" + lines.mid(0, Shown).join(u'\n'), QMessageBox::Ok, parent);
    box->setAttribute(Qt::WA_DeleteOnClose);
    // Of 12 lines the text shows ten, the note says 2 more, and the details hold all 12.
    if (lines.size() > Shown) {
        box->setInformativeText(tr("... and %1 more.").arg(lines.size() - Shown));
        box->setDetailedText(lines.join(u'\n'));
    }
    return box;
}

void markUnread(TVNode &folder)
{
    for (TVNode *child = folder.GetFirstChild(); child; child = child->GetNextSibling()) {
        child->_SetIsRead(false);
        markUnread(*child);
    }
}

} // namespace

TPlace PlaceOf(const TVNode *folder)
{
    return CanMakeFolder(folder) ? TPlace{AsFile(folder)->Path, FTPRootOf(folder)} : TPlace();
}

QStringList TFWVirtualTree::Failures() const
{
    // The order counts, as failuresBox() shows only the first lines in its text: skipped files
    // come last and are the first to move to the details.
    QStringList lines;
    for (const QString &target : CutOff)
        lines += tr("\"%1\" was cut off: at most its beginning has arrived.").arg(target);
    lines += Failed;
    for (const QString &target : Skipped)
        lines += tr("\"%1\" was skipped: the existing file stays.").arg(target);
    return lines;
}

// Results are cleared here, so a tree can be run again, but the answers, the counts and Scanned
// are kept. Abort adds no line of its own; it shows only in Completed staying false.
void TFWVirtualTree::Run(const std::function<void()> &operation)
{
    const TFTPThread::TCancelScope scope(CancelEvent);
    Completed = false;
    Failed.clear();
    CutOff.clear();
    Skipped.clear();
    DoneSize = 0;
    Tell([](TProgress &progress) { progress = {}; });
    try {
        operation();
        Completed = true;
    } catch (const Abort &) {
    } catch (...) {
        Failed += platform::currentExceptionText();
    }
}

bool TFWVirtualTree::Attempt(const QString &item, const std::function<void()> &step)
{
    for (;;) {
        QString error;
        try {
            step();
            return true;
        } catch (const Abort &) {
            // A cancel inside the step must not turn into a question about retrying. Exceptions of
            // other types than Exception also leave here and end the operation in Run().
            throw;
        } catch (const Exception &failure) {
            error = failure.text();
        }
        // Only "Ignore" for all files is reused without asking. A retry for all still asks after
        // the next error, as otherwise a lasting error would loop without end.
        if (!ErrorAnswer.forAll || ErrorAnswer.button != QMessageBox::Ignore)
            ExecuteDlg([&](QWidget *parent) { ErrorAnswer = zqSTDialogs::TFrm_ErrorRetry(parent, item, error); });
        if (ErrorAnswer.button != QMessageBox::Ignore && ErrorAnswer.button != QMessageBox::Abort)
            continue;
        // Noted before the throw, so the item at which the user aborted is listed too. Only the
        // first line of the error goes in.
        Failed += item + ": " + error.section(u'\n', 0, 0);
        if (ErrorAnswer.button == QMessageBox::Abort)
            throw Abort();
        return false;
    }
}

void TFWVirtualTree::ExecuteDlg(const std::function<void(QWidget *parent)> &dialog)
{
    // A cancel can end the question without an answer; CheckCancel() then throws, so that the
    // caller doesn't act on a stale one.
    zqStSkinCtrls::askFromWorker(Form, [&] { dialog(Form); }, [this] { return CancelEvent.isSet(); });
    CheckCancel();
}

void TFWVirtualTree::CheckCancel() const
{
    if (CancelEvent.isSet())
        throw Abort();
}

void TFWVirtualTree::Tell(const std::function<void(TProgress &)> &change)
{
    // The change runs under the lock, so it must be short and must not call Tell() or
    // GetProgress(): the mutex isn't recursive.
    const std::lock_guard lock(m_guard);
    change(m_progress);
}

TProgress TFWVirtualTree::GetProgress() const
{
    const std::lock_guard lock(m_guard);
    return m_progress;
}

bool Walk(TFWVirtualTree &VT, TVNode &parent, const std::function<bool(TBaseFiles &item)> &visit)
{
    bool whole = true;
    for (TVNode *child = parent.GetFirstChild(); child; child = child->GetNextSibling()) {
        VT.CheckCancel();
        // A node that is not checked isn't visited but makes the result false, and a failed visit
        // doesn't stop its siblings. With three children of which the second is unchecked, the
        // first and third are visited and the result is false. An empty folder gives true. The
        // visit must not delete the node, whose sibling is fetched afterwards.
        whole &= child->GetState() & (vsChecked | vsPartlyChecked) && visit(*AsFile(child));
    }
    return whole;
}

int Percent(qint64 done, qint64 total)
{
    // Rounded down, so 999 of 1000 gives 99. A file that grew, 5 of 3, stays at 100, and a total
    // of 0 gives 0.
    return total > 0 ? int(std::min(double(done) / double(total), 1.0) * 100) : 0;
}

TFilesJobsThread::TFilesJobsThread(TFWVirtualTree &VT, std::function<void()> operation) : m_tree(VT)
{
    // The event is manual and stays set after an earlier cancel. It must be reset before the
    // worker starts, or the new run would end at its first check.
    VT.CancelEvent.reset();
    m_worker.start([this, operation = std::move(operation)](platform::Worker &) { m_tree.Run(operation); });
}

TFilesJobsThread::~TFilesJobsThread()
{
    if (!HasEnded())
        m_tree.CancelEvent.set();
}

void TFilesJobsThread::Wait()
{
    m_worker.wait({}, platform::Serve::Messages);
}

void ShowProgress(QWidget *form, TFWVirtualTree &VT, const QString &caption, bool showFileBar, const std::function<void()> &operation)
{
    VT.Form = form;
    TFilesJobsThread thread(VT, operation);
    if (!form)
        return thread.Wait();
    TProgressSheet sheet(*form, caption, showFileBar);
    const auto cancel = [&] { VT.CancelEvent.set(); };
    sheet.dialog->onCancel = cancel;
    QTimer timer;
    // The timer is the context, so the connection ends with it and the lambda can't outlive the
    // locals it refers to.
    QObject::connect(form, &QObject::destroyed, &timer, cancel);
    timer.callOnTimeout([&] { sheet.show(VT.GetProgress()); });
    timer.start(100ms);
    thread.Wait();
}

bool CancelProgress(QWidget *form)
{
    const auto dialogs = form->findChildren<QDialog *>(ProgressName);
    for (QDialog *dialog : dialogs)
        dialog->reject();
    return !dialogs.isEmpty();
}

void Operate(QWidget *form, TFWVirtualTree &VT, TRootFTPFiles *server, TVNode *changed, const QString &caption, bool showFileBar,
             const std::function<void()> &operation)
{
    {
        const TRootFiles::THold hold(changed);
        const TRootFTPFiles::TBusy busy(server);
        if (server)
            server->OnCancel = [&] { VT.CancelEvent.set(); };
        ShowProgress(form, VT, caption, showFileBar, operation);
        QStringList failures = VT.Failures();
        if (server) {
            // The callback refers to VT, which may not live longer than this call.
            server->OnCancel = {};
            for (const QString &failure : failures)
                server->FTPLogs.AddStrings("! " + failure);
        }
        const bool isClosing = server && server->GetFTPThread().IsClosing();
        // A plain cancel with no failures adds nothing, so no box appears. When the window closes,
        // the line is added even then, provided the scan was over.
        if (!VT.Completed && (isClosing ? VT.Scanned.load() : !failures.isEmpty())) // perhaps just between two files
            failures.prepend((isClosing ? tr("%1: the window was closed before the end.") : tr("%1: stopped before the end. The rest was left out.")).arg(caption));
        if (isClosing) {
            if (VT.Form && !failures.isEmpty()) { // the form goes without waiting for the answer
                QMessageBox *box = failuresBox(VT.Form->window(), failures, caption);
                // Its parent is the window, not the form, so the box survives when the form goes.
                box->setModal(false);
                box->show();
                QObject::connect(VT.Form, &QObject::destroyed, box, &QWidget::activateWindow, Qt::QueuedConnection);
                if (core::Host()->isClosing()) // and the box with the program
                    zqBase::TellAtStart(VT.Form->windowTitle() + u'\n' + box->text());
            }
            return;
        }
        if (!failures.isEmpty())
            zqStSkinCtrls::askInFront(VT.Form, [form = VT.Form, failures, caption] { failuresBox(form, failures, caption)->exec(); });
    }
    // The hold and the busy mark ended with the block above, before the folder is read again.
    if (changed) {
        markUnread(*changed);
        // Who has cancelled because the server is silent must not wait for it again.
        QTimer patience;
        // CancelEvent still tells of the cancel, since only a new TFilesJobsThread resets it. For
        // a folder on a server, the caller must have passed that server.
        if (FTPRootOf(changed) && VT.CancelEvent.isSet()) {
            patience.callOnTimeout([&] { server->Cancel(); });
            patience.start(2s);
        }
        RefreshFolder(changed);
    }
}

} // namespace zqSTFilesCommon
