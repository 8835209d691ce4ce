/*
 * Puts one scan of the link tool behind the interface that pages and tasks use. The record says
 * what to ask; Start() makes a new engine object from it, and phases, suspension, stop and rescan
 * are passed on to that object. Results and states are read from the engine's progress as copies
 * or single values. The main thread replaces the engine under m_guard, and status queries such as
 * Items() and QueryState() take the same lock before they touch it.
 */
#include "Refcore/DezariScanUnit.h"
#include "JXSEDialogs/ShowErrors.h"
#include "Refcore/DezariTasksDataModuleUnit.h"
#include "platform/network/HostLookup.h"
#include "platform/objects/Text.h"

using namespace JXSEJobCmn;

namespace Refcore {
namespace {

// Presents failed queries and ranks as the progress of a job, because the error window takes its
// rows from an IJXSEJob.
class TFailedQueries : public Object<IJXSEJob>
{
public:
    TFailedQueries(const QList<TScanItem> &errors, const TDezariScanRecord &record)
    {
        for (const JXSECmn::TJXSEDescription &engine : record.SeDescriptions)
            m_progress.SeNames += engine.Name;
        for (const TScanItem &item : errors) {
            if (item.Kind == TScanItem::Page)
                continue;
            // Each failure gets a phrase of its own, so the index is the list's size before the
            // text is added: 0 for the first, 1 for the second. SeIndex fits SeNames because SeIds
            // and SeDescriptions have the same order.
            m_progress.Details.append({.SeId = item.Key.SeId, .SeIndex = int(record.SeIds.indexOf(item.Key.SeId)),
                .PhraseIndex = int(m_progress.Phrases.size()), .State = tsFailed, .ErrorCode = item.ErrorCode,
                .ErrorMessage = item.ErrorMessage, .ErrorDetail = item.ErrorDetail});
            m_progress.Phrases += item.Text;
        }
    }
    TSEWorkProgressRecord ReadProgress() const override { return m_progress; }

private:
    TSEWorkProgressRecord m_progress;
};

std::optional<TSETaskState> stateAt(const TScanProgress &progress, TScanItem::TKind kind, int place)
{
    // A place below 0 means that the item isn't part of the scan.
    return place < 0 ? std::nullopt : std::optional(progress.Item(kind, place).State);
}

} // namespace

TPendingQueries PendingQueries(const std::shared_ptr<const TDezariScan> &scan)
{
    // What is done now is remembered, so a rescan that opens such a query again doesn't make it
    // pending. The returned function shares ownership of the scan and stays valid after the caller
    // lets go of it.
    std::set<TQueryKey> done;
    for (const TScanItem &item : scan->Items(TScanItem::Query)) {
        if (item.State == tsDone)
            done.insert(item.Key);
    }
    return [done, scan](TQueryKey query) { return done.contains(query) ? std::nullopt : scan->QueryState(query.SeId, query.PhraseId); };
}

QString AbsentDataText()
{
    return tr("The data required to start link popularity analysis is missing. Please configure the Links tool first.");
}

TDezariScan::TDezariScan(bool hasWindow) : m_hasWindow(hasWindow)
{
}

TDezariScan::~TDezariScan()
{
    if (m_engine)
        m_engine->Stop(true); // while handlers can still ask this object
}

void TDezariScan::Init(JXSEIntf::TJXSEScanTaskConnectorCmp *connector)
{
    m_connector = connector;
}

bool TDezariScan::CheckDataPresent(const QStringList &profile)
{
    const JXSEIntf::TScanProjectData project = m_connector->DoGetProjectData();
    SetRecord(ReadScanRecord(TScanCode(project.ReportCode), project.MyProjectId, project.ProjectUrl, profile));
    return m_record.IsDataPresent();
}

void TDezariScan::SetRecord(const TDezariScanRecord &record)
{
    m_record = record;
}

void TDezariScan::Start()
{
    if (!m_record.IsDataPresent())
        throw Exception(AbsentDataText());
    // Made before the old engine is stopped: if this throws, the last scan and its results stay as
    // they were.
    auto engine = std::make_unique<TDezariTasksDataModule>(m_record, *m_connector, m_connector->DoGetProjectData().LocalProjectId, m_hasWindow);
    if (m_engine)
        m_engine->Stop(true);
    {
        const std::lock_guard lock(m_guard);
        // The old engine moves into the local variable and is destroyed after the lock is
        // released. Its destructor waits for its threads, and one of them might be waiting for
        // m_guard.
        m_engine.swap(engine);
    }
    m_engine->Start();
}

bool TDezariScan::HasNextPhase()
{
    return m_engine && m_engine->HasNextPhase();
}

bool TDezariScan::CanStartNextPhase(QString &reason)
{
    // An engine that has found pages but has no next phase has either begun it already or has
    // nothing to ask there. An engine without pages gets the second message.
    if (!m_engine || IsCountScan(m_record.ReportCode) || (m_engine->HasFoundPages() && !HasNextPhase()))
        reason = tr("Link Popularity report '%1' does not allow the next stage of scan.").arg(int(m_record.ReportCode));
    else if (!m_engine->HasFoundPages())
        reason = tr("Pages list could not be retrieved from the search engines (either no links to the site are found on the search "
                    "engines, or errors encountered).");
    else
        reason.clear();
    return reason.isEmpty();
}

void TDezariScan::StartNextPhase()
{
    if (QString reason; !CanStartNextPhase(reason))
        throw Exception(tr("Cannot proceed to the next stage of scanning process. %1").arg(reason));
    m_engine->StartNextPhase();
}

void TDezariScan::Suspend()
{
    if (m_engine)
        m_engine->SetSuspended(true);
}

void TDezariScan::Resume()
{
    if (m_engine)
        m_engine->SetSuspended(false);
}

bool TDezariScan::IsSuspended()
{
    return m_engine && m_engine->IsSuspended();
}

void TDezariScan::Stop(bool wait)
{
    if (!m_engine)
        return;
    m_engine->Stop(wait);
    m_connector->DoFinishScan();
}

bool TDezariScan::GetCurrentStatus()
{
    return m_engine && m_engine->IsRunning();
}

void TDezariScan::RescanErrors()
{
    if (!m_engine || m_engine->IsRunning())
        throw Exception(tr("There is no finished scan whose errors could be scanned again."));
    m_engine->RescanErrors();
}

bool TDezariScan::MayRescanHelp() const
{
    // Before the lock below, as Errors() takes m_guard itself and the mutex isn't recursive.
    const QList<TScanItem> errors = Errors();
    const auto isGone = [](const TScanItem &item) { return item.Kind == TScanItem::Page && (item.ErrorCode == 404 || item.ErrorCode == 410); };
    if (!errors.isEmpty() && std::ranges::all_of(errors, isGone))
        return false;
    const std::lock_guard lock(m_guard);
    const auto isOffline = [](const TScanItem &item) { return item.State == tsFailed && platform::isUnknownHost(item.ErrorCode); };
    // all_of is true for an empty list, so a phase without items gives false as well.
    return m_engine && !std::ranges::all_of(m_engine->Progress().Items(m_engine->Progress().Phase()), isOffline);
}

void TDezariScan::ShowQueryErrors() const
{
    JXSEDialogs::SEShowErrorsDetail(std::make_shared<TFailedQueries>(Errors(), m_record), "Dezari");
}

void TDezariScan::ShowPageErrors() const
{
    const auto pages = zqDataStore::IdStore_Create();
    for (const TScanItem &item : Items(TScanItem::Page)) {
        if (!item.HasFailed())
            continue;
        const auto page = pages->AddChild();
        // The columns are 0 for the address, 1 for the code, 2 for the message and 3 for the
        // detail.
        for (int id = 0; const QVariant &value : QVariantList{item.Text, item.ErrorCode, item.ErrorMessage, item.ErrorDetail})
            page->SetValue(id++, value);
    }
    JXSEDialogs::ShowErrorsDetail3(pages, "Dezari");
}

void TDezariScan::ShowErrors() const
{
    const QList<TScanItem> errors = Errors();
    const qsizetype pages = std::ranges::count(errors, TScanItem::Page, &TScanItem::Kind);
    // Of 5 errors with 2 pages both windows open; of 5 with 5 pages just the second.
    if (!pages || pages < errors.size())
        ShowQueryErrors();
    if (pages)
        ShowPageErrors();
}

QDate TDezariScan::Day() const
{
    const std::lock_guard lock(m_guard);
    return m_engine ? m_engine->Day() : QDate();
}

bool TDezariScan::IsSecondPhase() const
{
    const std::lock_guard lock(m_guard);
    return m_engine && m_engine->Progress().Phase() != TScanItem::Query;
}

std::optional<TSETaskState> TDezariScan::QueryState(int seId, int phraseId) const
{
    const std::lock_guard lock(m_guard);
    return m_engine ? stateAt(m_engine->Progress(), TScanItem::Query, m_engine->Progress().PlaceOf({seId, phraseId})) : std::nullopt;
}

std::optional<TSETaskState> TDezariScan::RankState(int seId, const QString &domain) const
{
    const std::lock_guard lock(m_guard);
    return m_engine ? stateAt(m_engine->Progress(), TScanItem::Rank, m_engine->Progress().PlaceOf(seId, domain)) : std::nullopt;
}

QList<TScanItem> TDezariScan::Items(TScanItem::TKind kind) const
{
    const std::lock_guard lock(m_guard);
    return m_engine ? m_engine->Progress().Items(kind) : QList<TScanItem>();
}

QList<TScanItem> TDezariScan::Errors() const
{
    QList<TScanItem> errors;
    for (const TScanItem::TKind kind : {TScanItem::Query, TScanItem::Rank, TScanItem::Page})
        std::ranges::copy_if(Items(kind), std::back_inserter(errors), &TScanItem::HasFailed);
    return errors;
}

bool TDezariScan::HasErrors() const
{
    // std::tie makes tuples of references, so the contents are compared without copying. Errors of
    // a scan with other pages or engines than the current record don't count.
    const auto asked = [](const TDezariScanRecord &record) { return std::tie(record.ProjectId, record.SeIds, record.PhraseIds); };
    return m_engine && asked(m_engine->Record()) == asked(m_record) && !Errors().isEmpty();
}

QMap<TQueryKey, QString> TDezariScan::Failures() const
{
    QMap<TQueryKey, QString> reasons;
    for (const TScanItem &item : Items(TScanItem::Query)) {
        // A count that the search engine didn't tell is done and still has a message, so the state
        // isn't asked here.
        if (!item.ErrorMessage.isEmpty())
            reasons[item.Key] = item.ErrorMessage;
    }
    return reasons;
}

} // namespace Refcore
