/*
 * Joins a tree of jobs, a list with the files of the focused job, and a log. A list row holds no
 * data but the address of its node, from which the fill functions read sizes and progress, so new
 * progress needs only a repaint. A change of focus rebuilds the list through initializeList(). The
 * start or end of a job and the timer lead to showProgress(), which rebuilds the list if a scan
 * has finished since, and sets the buttons and the timer.
 */
#include "zqSTDriveFrame/uPostJobFrame.h"
#include "zqStSkinBaseControl/uVTree.h"
#include "zqStSkinCtrls/Layouts.h"
#include <QPlainTextEdit>
#include <QSplitter>

using namespace std::chrono_literals;
using namespace zqSTFilesJobs;
using namespace zqStSkinBaseControl;
using namespace zqStSkinCtrls;
using zqStSkinTree::TNode;

namespace zqSTDriveFrame {
namespace {

TVNode *nodeOf(const TNode &row)
{
    // The number has to come from a TVNode pointer, as in initializeList(): the address of a
    // derived object may differ from that of its base.
    return reinterpret_cast<TVNode *>(row.data);
}

void fillSize(const TNode &row, TCell &cell)
{
    if (const TBaseFiles *file = AsFile(nodeOf(row)))
        cell.value = file->FileSize;
    else if (const auto job = dynamic_cast<TBaseFilesJob *>(nodeOf(row)); job && job->VT.Scanned)
        cell.value = job->VT.TotalSize.load();
}

void fillDate(const TNode &row, TCell &cell)
{
    if (const TBaseFiles *file = AsFile(nodeOf(row)))
        cell.value = file->FileDate;
}

void fillProgress(const TNode &row, TCell &cell)
{
    const TBaseFiles *const file = AsFile(nodeOf(row));
    const auto job = dynamic_cast<TBaseFilesJob *>(nodeOf(row));
    // A row is a file or a job, so `job` is not null where `file` is.
    const qint64 done = file ? file->tmpSize.load() : job->VT.DoneSize.load(), size = file ? file->FileSize : job->VT.TotalSize.load();
    // A file of 200 bytes shows "wait..." at 0, 25% with a quarter of the bar at 50, and "Done" at
    // 200. Jobs show a percentage even at either end.
    if (file && (!size || !done || done >= size)) {
        cell.text = !size ? QObject::tr("Skip") : !done ? QObject::tr("wait...") : QObject::tr("Done");
    } else {
        cell.value = Percent(done, size);
        cell.text = cell.value.toString() + u'%';
        cell.bar = cell.value.toDouble() / 100;
    }
}

} // namespace

TTfrm_BasePostJob::TTfrm_BasePostJob(QWidget *parent)
    : QWidget(parent), m_jobs(m_model.CreateRoot<TRootFilesJob>()), List(named("List", new zqStSkinTree::TTree)),
      ListBox(named("ListBox", new QPlainTextEdit))
{
    m_jobs->SetName(tr("Posted jobs"));
    const auto vt_Jobs = named("vt_Jobs", new TstVTree);
    vt_Jobs->GetTitles().AddColumn({}, 200).SetAutoSize(1);
    vt_Jobs->setHeaderHidden(true);
    vt_Jobs->SetVT(&m_model);
    List->setRootIsDecorated(false);
    List->setColumns({
        {.caption = tr("Name"), .width = 100, .stretch = true, .fill = [](const TNode &row, TCell &cell) { cell.text = nodeOf(row)->GetName(); }},
        {.caption = tr("Size"), .width = 100, .align = Qt::AlignRight, .fill = fillSize},
        {.caption = tr("Date"), .align = Qt::AlignRight, .fill = fillDate},
        {.caption = tr("Progress"), .align = Qt::AlignRight, .fill = fillProgress},
    });
    ListBox->setReadOnly(true);
    ListBox->setMaximumBlockCount(2000);

    // Neither button tests for a job: showProgress() enables them only while one is focused.
    m_start = named("btnStart", button(tr("Start job"), [this] { focusedJob()->Start(); }));
    m_cancel = named("btnCancel", button(tr("Cancel job"), [this] { focusedJob()->Cancel(); }));
    QSplitter *jobs = split(Qt::Horizontal, {vt_Jobs, List});
    jobs->setSizes({250, 550});
    QSplitter *all = split(Qt::Vertical, {jobs, ListBox});
    all->setSizes({297, 120});
    setLayout(column({row({m_start, m_cancel, stretch}), grow(all)}));

    m_model.OnChangeNode = [this](TVirtualTree &, TVNode *, int, int flags) {
        if (flags == (cnFocus | cnAfter))
            initializeList();
    };
    m_jobs->OnLog = [this](const QStringList &lines) { ListBox->appendPlainText(lines.join(u'\n')); };
    m_jobs->OnStartOrEnd = [this] { showProgress(); };
    m_ticks.callOnTimeout([this] { showProgress(); });
    initializeList();
}

TTfrm_BasePostJob::~TTfrm_BasePostJob()
{
    // m_model is destroyed before the child widgets. Its nodes must not call back into this object
    // by then, nor may List keep rows that point to them.
    m_model.OnChangeNode = {};
    List->Clear();
}

TBaseFilesJob *TTfrm_BasePostJob::focusedJob() const
{
    return dynamic_cast<TBaseFilesJob *>(m_model.GetFocusedNode());
}

void TTfrm_BasePostJob::initializeList()
{
    TBaseFilesJob *const job = focusedJob();
    m_listsFiles = job && job->VT.Scanned;
    {
        const zqStSkinTree::TTree::TUpdate update(*List);
        List->Clear();
        for (TVNode *each = m_jobs->GetFirstChild(); each; each = each->GetNextSibling()) {
            // Without a focused job all jobs are listed. Otherwise that job alone comes first, and
            // its files follow once they are known.
            if (!job || each == job)
                List->add({}, qintptr(each));
        }
        for (TVNode *each = m_listsFiles ? job->VT.GetRoot() : nullptr; each; each = each->GetNext()) {
            if (AsFile(each) && !AsFile(each)->GetIsFolder())
                List->add({}, qintptr(each));
        }
    }
    if (!List->Root()->shown().empty())
        List->SetNodeFocused(List->Root()->shown().front());
    showProgress();
}

void TTfrm_BasePostJob::showProgress()
{
    const TBaseFilesJob *const job = focusedJob();
    // The list was built before the scan ended and lacks the files. initializeList() sets
    // m_listsFiles before it calls back here, so this doesn't go round in circles.
    if (job && job->VT.Scanned && !m_listsFiles)
        return initializeList();
    List->repaintCells();
    m_start->setEnabled(job && !job->IsRunning());
    m_cancel->setEnabled(job && job->IsRunning());
    // Stopped first and started again only if a job still runs, so the timer ends by itself on the
    // first tick after the last job.
    m_ticks.stop();
    for (TVNode *each = m_jobs->GetFirstChild(); each; each = each->GetNextSibling()) {
        if (static_cast<TBaseFilesJob *>(each)->IsRunning())
            m_ticks.start(200ms);
    }
}

} // namespace zqSTDriveFrame
