/*
 * Gets the report of one block from its tool, with a cache in between, and decides whether a
 * rescan has anything to do. The constructor copies the options into m_params, from which both the
 * reports and the cache key are made, so that equal options find the same copy. GetData asks the
 * extension how new its data is, takes the cached copy if that is new enough, and otherwise has
 * the report filled and stores it. PrepareRescan judges by the same copy and the same extension. A
 * cancel may come from another thread at any point and shows at the next call of Extension().
 */
#include "dashboard/BlockData.h"
#include "core/Coreinst.h"
#include "dashboard/Catalogue.h"
#include "dashboard/OpenInTool.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "framework/contracts/XmlStorage.h"

namespace dashboard {

using jxReport::IjxReport, jxReport::IreportManager;

namespace {

Ref<xmlStorage::IXmlStorage> cache()
{
    return core::manager<xmlStorage::IXmlStorage>("xmlStorage");
}

// The dashboard works without its cache, only more slowly.
void withCache(const std::function<void(xmlStorage::IXmlStorage &)> &work)
{
    // An Exception ends the work halfway and is only logged, so the work must not leave half a
    // result behind for its caller.
    try {
        if (const auto storage = cache())
            work(*storage);
    } catch (const Exception &error) {
        qWarning("The dashboard's cache: %s", qPrintable(error.text()));
    }
}

} // namespace

TDashboardBlockData::TDashboardBlockData(const TReportProfile &report, int project)
    : Guid(report.GetParams()->GetValue("GUID").toString()), Project(project), Tool(ToolOf(report.Place().Report.Id))
{
    // The project's own options come second and replace those of the report with the same name.
    // Project 0 stands for no project and adds none.
    for (const auto &values : {report.GetParams(), project ? report.GetBlockParams(project) : nullptr}) {
        for (int i = 0; values && i < values->GetCount(); ++i)
            m_params[values->GetName(i)] = values->GetItem(i);
    }
}

// Makes the extension at the first call and returns the same one later. The lock is released while
// it is made, so CancelData needn't wait. A cancel in that time finds no extension to tell, but
// sets the flag, which is therefore checked again under the lock before anything is returned.
Ref<core::IDashboardExtension> TDashboardBlockData::Extension()
{
    if (!Tool)
        throw Exception(tr("The tool that makes this report is not installed."));
    std::unique_lock lock(m_guard);
    if (!m_extension && !m_cancelled) {
        lock.unlock(); // loading a tool takes its time
        const auto made = core::create<core::IDashboardExtension>(Tool);
        if (!made)
            throw Exception(tr("Cannot create IDashboardExtension (%1)").arg(Tool->Info().name));
        lock.lock();
        m_extension = made;
    }
    if (m_cancelled)
        throw Abort();
    return m_extension;
}

void TDashboardBlockData::CancelData()
{
    // The flag is set first, so that no later Extension() succeeds. The tool is called without the
    // lock, as its cancel may take long or lead back here.
    std::unique_lock lock(m_guard);
    m_cancelled = true;
    const auto extension = m_extension;
    lock.unlock();
    if (extension)
        extension->CancelData();
}

QString TDashboardBlockData::attribute(const char *name) const
{
    return Tool ? Tool->Extension(core::IDashboardExtension::iid).Value(name) : QString();
}

bool TDashboardBlockData::isCached() const
{
    // "All" turns the cache off for the whole tool; otherwise the attribute lists report ids. They
    // are compared without regard to case but with their spaces, so only bare commas may separate
    // them.
    const QStringList never = attribute("DontCache").split(u',');
    return !never.contains("All", Qt::CaseInsensitive) && !never.contains(m_params["report::id"].toString(), Qt::CaseInsensitive);
}

// Leaves out what only names the report, so two profiles with the same options share a copy. Each
// option that changes the figures has to stay in, or one report would be shown for another.
QVariantMap TDashboardBlockData::cacheKey() const
{
    QVariantMap key = m_params;
    for (const char *name : {"GUID", "name", "pluginname", "CustomName"})
        key.remove(name);
    key["report::plugin"] = "Dashboard";
    return key;
}

Ref<core::InamedValues> TDashboardBlockData::newValues() const
{
    const auto values = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    for (const auto &[name, value] : m_params.asKeyValueRange())
        values->SetValue(name, value);
    return values;
}

Ref<IjxReport> TDashboardBlockData::newReport() const
{
    const auto report = core::manager<IreportManager>("jxReport")->CreateReport(m_params["report::id"].toString());
    report->GetData()->Params()->CopyFrom(newValues());
    return report;
}

// Tools may tell only the day of their data: a copy of that same day can be older than it.
Ref<IjxReport> TDashboardBlockData::fromCache(const QDateTime &newest) const
{
    Ref<IjxReport> found;
    withCache([&](xmlStorage::IXmlStorage &storage) {
        const auto stored = storage.Load(cacheKey());
        // Data of 20 December is served from a copy made on the 21st or later, but not from one
        // made on the 20th. Without a valid time of the data no copy is used.
        if (!stored || !newest.isValid() || stored->Created.date() <= newest.date())
            return;
        const auto document = zqxml::TXmlDocument::CreateFromDoc(stored->Data);
        const auto source = core::manager<IreportManager>("jxReport")->DataSource<jxReport::IreportDataSourceXML>();
        const auto report = newReport();
        source->SetXmlNode(document.GetRootNode());
        source->Fill(report->GetData());
        // Set last: if Fill() throws, withCache swallows it, and the caller gets nothing and asks
        // the tool instead of showing half a report.
        found = report;
    });
    return found;
}

void TDashboardBlockData::store(IjxReport &report) const
{
    auto document = zqxml::TXmlDocument::Create();
    // A clone, because the caller goes on to render the report and its data must keep their own
    // node.
    document.SetRootNode(query<jxFactory::IXmlObject>(report.GetData())->GetNode().Clone());
    withCache([&](xmlStorage::IXmlStorage &storage) { storage.Store(cacheKey(), document.SaveToDoc()); });
}

void TDashboardBlockData::DropCached() const
{
    if (isCached())
        withCache([&](xmlStorage::IXmlStorage &storage) { storage.Remove(cacheKey()); });
}

Ref<IjxReport> TDashboardBlockData::GetData()
{
    const auto report = newReport();
    if (const auto cached = isCached() ? fromCache(Extension()->GetDataTime(report)) : nullptr)
        return cached;
    Extension()->FillReport(report);
    // It throws before store() could put the partial report into the cache, where later requests
    // would find it.
    Extension(); // a tool that was cancelled has filled only a part
    if (isCached())
        store(*report);
    return report;
}

// Always leaves stored empty, so the age is -1 and the answer false. The same happens to a smart
// rescan of a report that isn't cached.
bool TDashboardBlockData::isCurrent(TRescan mode)
{
    const auto report = newReport();
    const QDate today = QDate::currentDate();
    // The flag stays in the report once set. The plain GetDataTime() below therefore has to be
    // called before this.
    const auto measured = [&] {
        report->GetData()->Params()->SetValue(core::AsksForMeasuring, true);
        return Extension()->GetDataTime(report).date();
    };
    if (mode == TRescan::Scheduled)
        return measured() == today; // not later: the clock may have been ahead
    std::optional<xmlStorage::TStoredBlock> stored;
    if (mode == TRescan::Smart && isCached())
        withCache([&](xmlStorage::IXmlStorage &storage) { stored = storage.Load(cacheKey()); });
    bool isNumber = false;
    // Without a number in Expire a copy lasts 21 days. With 0 no age is small enough, so the block
    // is never current. A copy dated after today has a negative age and doesn't count either.
    const int expire = attribute("Expire").toInt(&isNumber), days = isNumber ? expire : 21;
    const qint64 age = stored ? stored->Created.date().daysTo(today) : -1;
    if (age < 0 || age >= days)
        return false;
    constexpr int forgiven = 1728; // seconds, a fiftieth of a day
    const QDateTime newest = Extension()->GetDataTime(report);
    // The data may be up to 1727 seconds newer than the copy: a copy of 12:00 still serves for
    // data of 12:28, not of 12:29. With 21 days, a measuring of 1 March holds through 21 March.
    return newest.isValid() && stored->Created.secsTo(newest) < forgiven && measured().addDays(days) > today;
}

std::optional<QByteArray> TDashboardBlockData::PrepareRescan(TRescan mode)
{
    const auto extension = Extension();
    if (attribute("Schedule").isEmpty()) { // its figures are asked for anew, no more
        // Such a tool has no task that could run, so a scheduled rescan counts as Always and drops
        // the copy. The next GetData() then has to ask the tool.
        if (!isCurrent(mode == TRescan::Smart ? mode : TRescan::Always))
            DropCached();
        return {};
    }
    if (isCurrent(mode))
        return {};
    return extension->WriteTaskConfig(newReport());
}

QString TDashboardBlockData::TitleAddition()
{
    const auto values = Extension()->GetTitleParams(newValues());
    return values ? values->GetValue("report::dashtitle").toString() : QString();
}

void TDashboardBlockData::OpenInTool()
{
    const auto extension = Extension();
    // An extension may name another plugin as the owner of the report; without that interface the
    // tool itself is opened. A project that no longer exists opens nothing and gives no message.
    const auto alias = query<core::IDashboardExtensionAlias>(extension);
    const auto owner = alias ? alias->GetOwnerPlugin(newValues()) : Tool;
    if (!owner)
        throw Exception(tr("The tool that makes this report is not installed."));
    if (const auto project = core::SiteManager()->ById(Project))
        OpenToolWith(owner, project, extension->GetOpenParams(newValues()));
}

} // namespace dashboard
