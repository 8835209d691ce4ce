/*
 * Runs one worker at a time for a tab and turns its signals into the texts and error state that
 * the window asks for. A derived tab's DoStart() hands a worker to Run(), which connects it,
 * starts it and raises OnChanged as it goes. A finish handler may call Run() again; such a chain
 * counts as one start, and the errors of its earlier workers stay in m_earlier.
 */
#include "Allyscout/PartnerTab.h"
#include "Allycore/PartnerToolsUnit.h"
#include "framework/contracts/ReportHead.h"
#include <QScopedValueRollback>

using namespace Allycore;

namespace Allyscout {

TPartnerTab::~TPartnerTab() = default;

void TPartnerTab::SetProject(const TProject &project)
{
    StopAndWait();
    m_project = project;
}

void TPartnerTab::Start()
{
    if (!IsBusy())
        DoStart();
}

void TPartnerTab::Stop()
{
    if (!IsBusy())
        return;
    m_worker->Stop();
    m_progress = tr("Stopping...");
    Q_EMIT OnChanged();
}

void TPartnerTab::StopAndWait()
{
    m_worker.reset();
    m_earlier.clear();
}

bool TPartnerTab::HasErrors() const
{
    return !m_earlier.isEmpty() || (m_worker && m_worker->HasErrors());
}

void TPartnerTab::ShowErrors()
{
    for (const auto &worker : m_earlier + QList{m_worker}) {
        if (worker && worker->HasErrors())
            worker->ShowError();
    }
}

void TPartnerTab::Run(std::shared_ptr<TPartnerWorker> worker, std::function<void(TFinishCode)> finished)
{
    // A worker started from the finish handler continues a chain, so the one before it is kept if
    // it has errors. One started from elsewhere begins afresh and drops them.
    if (!m_finishing)
        m_earlier.clear();
    else if (m_worker->HasErrors())
        m_earlier += m_worker;
    m_worker = std::move(worker);
    m_progress.clear();
    connect(m_worker.get(), &TPartnerWorker::OnProgress, this, [this](int, std::chrono::seconds, const QString &text) {
        if (!m_worker->IsStopped())
            m_progress = text;
        Q_EMIT OnChanged();
    });
    connect(m_worker.get(), &TPartnerWorker::OnMessage, this, &TPartnerTab::OnChanged);
    connect(m_worker.get(), &TPartnerWorker::OnFinish, this, [this, finished = std::move(finished)](TFinishCode code) {
        // The handler may replace m_worker while the old one is still emitting this signal, so a
        // share is held here. The guards unwind in reverse: m_finishing is restored, listeners are
        // told, and the share goes last.
        const auto kept = m_worker;
        const auto tell = qScopeGuard([this] { Q_EMIT OnChanged(); });
        const QScopedValueRollback finishing(m_finishing, true);
        if (finished)
            finished(code);
    });
    m_worker->Start();
    Q_EMIT OnChanged();
}

QString TPartnerTab::StatusText() const
{
    if (IsBusy() && !m_progress.isEmpty())
        return m_progress;
    return m_day.isValid() ? m_status + ". " + m_dayCaption + u' ' + FormatLongDate(m_day) : m_status;
}

void TPartnerTab::DescribeList(core::InamedValues &report) const
{
    jxReport::AddFact(report, m_status);
    if (m_day.isValid())
        jxReport::AddFact(report, m_dayCaption, m_day.date());
}

void TPartnerTab::SetStatusText(const QString &text, const QString &dayCaption, const QDateTime &day)
{
    m_status = text;
    m_dayCaption = dayCaption;
    m_day = day;
    Q_EMIT OnChanged();
}

} // namespace Allyscout

#include "moc_PartnerTab.cpp"
