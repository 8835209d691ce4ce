// The blocks with the link counts of the project's pages and of its competitors.
#include "core/Dashboard.h"
#include "JXSECmn/Tools.h"
#include "Refcore/Counts.h"
#include "Refcore/Task.h"
#include "Refprofile/uRefprofile.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUtils/ValueFormat.h"

using namespace JXSECmn;
using namespace Refcore;
using namespace zqStSkinCtrls;

namespace Refdash {
namespace {

// Counted in days that have results, not calendar days: with one scan a week the chart covers 30
// weeks.
constexpr int MostDays = 30;

TScanCode analysisOf(core::InamedValues &values)
{
    // Any other report id counts as the block of the project's own pages.
    return values.GetValue("report::id").toString() == u"dash_Competition" ? scanCompetitors : scanMySite;
}

// Its record has no pictures: it is read on a worker.
struct TBlock
{
    // data must stay declared before record: members are initialised in that order, and record
    // reads the parameters from data.
    explicit TBlock(const Ref<IInterface> &report) : data(query<jxReport::IjxReport>(report)->GetData()), record{analysisOf(*data->Params())}
    {
        TFib fib("SEDATA");
        // 0 if the block has no profile chosen; then the profile that the database call returns is
        // accepted.
        const int chosen = data->Params()->GetValue("profile::id").toInt();
        if (const auto site = core::SiteManager()->ById(data->Params()->GetValue("project::localid").toInt())) {
            record.ProjectId = DezariProjectId(site->GetUrl());
            profile = db_GetActiveProfile(fib, ProfileGroupOf(record.ProjectId, record.ReportCode), chosen);
        }
        const QStringList lines = db_ProfileLoad(fib, profile).value_or(QStringList());
        // Another profile than the chosen one came back, so the chosen one is gone. With 7 chosen
        // and 5 returned this throws; with nothing chosen, 5 is used.
        if (profile && chosen && chosen != profile)
            throw core::EProfileDeleted();
        // The profile keeps its date in seconds and FromDays takes days, so 43200 becomes 0.5. A
        // missing or unreadable date gives 0 and leaves `changed` invalid.
        if (const qint64 seconds = GetProfileParam(lines, "Date").toLongLong())
            changed = zqUtils::FromDays(double(seconds) / 86400);

        // The chart has one line per engine for the project's pages, or one per competitor. The
        // titles' keys are ids of that kind.
        const bool ofEngines = record.ReportCode == scanMySite;
        for (const TJXSEDescription &engine : GetSeIds3(GetProfileParam(lines, "SEsChecked"))) {
            // Engines skipped here are in neither the sums nor the count of missing results.
            if (SeIsRank(engine.Id))
                continue;
            record.SeIds += engine.Id;
            if (ofEngines)
                titles[engine.Id] = engine.Name;
        }
        // A temporary store that only carries the project id to db_LoadPhrases.
        const ReportStore project = zqDataStore::CreateDataStore();
        SetProjectLocalId(project, record.ProjectId);
        const QList<int> checked = StringToIdsArray(GetProfileParam(lines, "URLsChecked"));
        // Going through the stored phrases instead of the checked ids drops the ids of deleted
        // phrases.
        for (const TDescription &phrase : db_LoadPhrases(fib, project, PhraseKindOf(record.ReportCode))) {
            if (!checked.contains(phrase.Id))
                continue;
            record.PhraseIds += phrase.Id;
            if (!ofEngines)
                titles[phrase.Id] = phrase.Name;
        }
        if (!record.HasReport())
            throw core::ENotConfigured(tr("Please create and configure the %1 profile to be able to view the reports.").arg(tr("Links")));
    }

    // The "columns" and "main" tables are tied together by this name, for example se3 or phrase8,
    // so both must take it from here.
    QString column(int id) const { return QString(record.ReportCode == scanMySite ? "se%1" : "phrase%1").arg(id); }

    // True only if the newest result of each engine and phrase pair is from that day. With 2
    // engines and 3 phrases, one older result among the 6 makes it false.
    bool isMeasured(const TLinkCounts &counts, QDate day) const
    {
        return std::ranges::all_of(record.SeIds, [&](int engine) {
            return std::ranges::all_of(record.PhraseIds, [&](int phrase) { return counts.Last({engine, phrase}).Day == day; });
        });
    }

    // Each query counts with its newest result up to that day; -1 before the first.
    qint64 sum(const TLinkCounts &counts, int id, QDate day) const
    {
        // The id fixes one side of the query and the other side is summed. For competitor 8 and
        // engines 1 and 2 these are the queries {1, 8} and {2, 8}.
        const bool ofEngine = record.ReportCode == scanMySite;
        return TLinkCounts::Sum(ofEngine ? QList{id} : record.SeIds, ofEngine ? record.PhraseIds : QList{id},
                                [&](TQueryKey query) { return counts.Before(query, {.Mode = rcDate, .Compared = day}); });
    }

    const Ref<jxFactory::IjxData> data;
    TDezariScanRecord record;
    int profile = 0;
    QDateTime changed;         // the profile
    QMap<int, QString> titles; // of the lines, by engine or competitor
};

// Which profile the block shows: that goes straight into its values.
class TEditor : public QWidget
{
public:
    TEditor(QWidget *parent, const Ref<core::ISiteGeneric> &site, const Ref<core::InamedValues> &values) : QWidget(parent), m_site(site), m_values(values)
    {
        QLabel *const project = named("lbProject", text(plain(site->GetDescription()), "bold"));
        m_choice = named("Page1", panel(fill(form({{tr("&Profile name"), m_profiles.Control()}}))));
        m_none = named("Page2", notice(Notice::Warning, tr("No profile created. Please <a href='create'>create a profile</a>"), [this] { createProfile(); }));
        setLayout(fill(column({project, m_choice, m_none})));
        // Must be set before loadProfiles, which calls it.
        m_profiles.OnAfterProfileChange = [this] { m_values->SetValue("profile::id", m_profiles.ActiveId()); };
        loadProfiles();
    }

private:
    void loadProfiles()
    {
        m_profiles.StartUp(ProfileGroupOf(DezariProjectId(m_site->GetUrl()), analysisOf(*m_values)).Name(), m_values->GetValue("profile::id").toInt());
        // Stores the profile that StartUp settled on, even if the user never touches the list.
        // With no profiles the values stay as they were.
        if (m_profiles.ActiveId())
            m_profiles.OnAfterProfileChange();
        m_choice->setVisible(m_profiles.ActiveId());
        m_none->setVisible(!m_profiles.ActiveId());
    }

    void createProfile()
    {
        // The new profile becomes visible by loading the list again, which also swaps the notice
        // for the choice.
        if (Refprofile::CreateRefprofile({.Analysis = analysisOf(*m_values), .ProjectGlobalId = m_site->GetId(), .ProjectUrl = m_site->GetUrl(),
                                          .Profile = {.Name = tr("Default profile")}, .Sources = false, .Owner = this}))
            loadProfiles();
    }

    const Ref<core::ISiteGeneric> m_site;
    const Ref<core::InamedValues> m_values;
    JXSEDlg::TMiniProfframe m_profiles;
    QWidget *m_choice, *m_none;
};

class TDashboardExtension : public core::TPluginExtension<core::IDashboardExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    QDateTime GetDataTime(const Ref<IInterface> &report) override
    {
        const TBlock block = blockOf(report);
        const bool isForMeasuring = block.data->Params()->GetValue(core::AsksForMeasuring).toBool();
        const TLinkCounts counts(block.record, m_cancel.get_token());
        // The days come newest first; without results value(0) is an invalid date, and so is the
        // returned time.
        const QDate last = counts.Days().value(0);
        // When asked for measuring, a newest day that lacks some queries does not count, and the
        // day before it in the list is taken. If 5 of 6 queries were answered today, the data
        // counts as that earlier day's.
        const QDateTime scanned = (isForMeasuring && !block.isMeasured(counts, last) ? counts.Days().value(1) : last).startOfDay();
        const bool changeCounts = !isForMeasuring && block.changed <= QDateTime::currentDateTime(); // the clock may have been ahead
        // A scan counts from the start of its day, so a profile changed at 14:00 on that day is
        // newer and its time is returned.
        return scanned.isValid() && changeCounts && block.changed > scanned ? block.changed : scanned;
    }

    void FillReport(const Ref<IInterface> &report) override
    {
        const TBlock block = blockOf(report);
        const TLinkCounts counts(block.record, m_cancel.get_token());
        // Checked before the test for missing days, since counts cut short by a cancel could look
        // like no data at all.
        if (m_cancel.stop_requested())
            return;
        if (counts.Days().isEmpty())
            throw core::ENoData();
        for (const auto &[id, title] : block.titles.asKeyValueRange()) {
            const auto line = block.data->Table("columns")->AddRow();
            line->SetValue("column", block.column(id));
            line->SetValue("title", title);
        }
        // The newest days are cut off first and then turned round, so from here on first() is the
        // oldest day shown and last() the newest.
        QList<QDate> days = counts.Days().mid(0, MostDays);
        std::ranges::reverse(days);
        QDate oldest = days.last(), moreSince;
        std::map<int, QDate> begins; // of the lines
        int missing = 0;
        for (const int engine : block.record.SeIds) {
            for (const int phrase : block.record.PhraseIds) {
                // Newest first as well: first() is the query's latest result and last() its
                // earliest.
                const QList<TDayCount> all = counts.History().value({engine, phrase});
                missing += all.isEmpty();
                if (all.isEmpty())
                    continue;
                oldest = std::min(oldest, all.first().Day);
                const QDate begin = all.last().Day;
                // emplace keeps an entry that is already there, so `first` refers to the earliest
                // start found so far for this line.
                QDate &first = begins.emplace(block.record.ReportCode == scanMySite ? engine : phrase, begin).first->second;
                // Queries of one line that began on different days make its sum jump without any
                // new links. With starts on the 3rd and the 8th, in either order, moreSince
                // becomes the 8th.
                if (begin != first)
                    moreSince = std::max({moreSince, begin, first});
                first = std::min(first, begin);
            }
        }
        // A jump on or before the first day shown is not visible in the chart. Without any jump
        // moreSince is invalid, which compares as earlier than any valid day.
        if (moreSince > days.first())
            block.data->Params()->SetValue(core::CountsMoreSince, moreSince);
        block.data->Params()->SetValue(core::MissingResults, missing);
        // Some query has no result from the newest day, so the last point also contains older
        // counts. If the newest day is the 10th and one query was last answered on the 7th, this
        // is the 7th.
        if (oldest != days.last())
            block.data->Params()->SetValue(core::CountsFrom, oldest);
        for (const QDate day : std::as_const(days)) {
            const auto point = block.data->Table("main")->AddRow();
            point->SetValue("date", day);
            for (const int id : block.titles.keys()) {
                // A negative sum means no result yet, so the cell stays empty and the line starts
                // later. A real 0 is written.
                if (const qint64 sum = block.sum(counts, id, day); sum >= 0)
                    point->SetValue(block.column(id), sum);
            }
        }
    }

    QByteArray WriteTaskConfig(const Ref<IInterface> &report) override
    {
        const TBlock block = blockOf(report);
        // Takes the profile found by the block, not the id in its values, which may be 0.
        return core::toBytes(DezariTaskConfig(block.record.ReportCode, block.profile));
    }

    void CreateOptionsEditor(QWidget *window, const Ref<core::InamedValues> &values) override
    {
        const auto site = core::SiteManager()->ById(values->GetValue("project::localid").toInt());
        // The window becomes the editor's parent and deletes it.
        if (site && window->layout())
            window->layout()->addWidget(new TEditor(window, site, values));
    }

    bool HasOptions(const Ref<core::InamedValues> &values) override { return values->GetValue("project::localid").toInt() != 0; }
    // A stop request cannot be taken back, so later loads by this object are stopped too.
    void CancelData() override { m_cancel.request_stop(); }
    Ref<core::InamedValues> GetOpenParams(const Ref<core::InamedValues> &values) override { return values; }
    Ref<core::InamedValues> GetTitleParams(const Ref<core::InamedValues> &) override { return {}; }

private:
    TBlock blockOf(const Ref<IInterface> &report)
    {
        m_database = ToolDatabase("SEDATA"); // for this request's other calls and the next block
        return TBlock(report);
    }

    std::shared_ptr<platform::Database> m_database;
    std::stop_source m_cancel;
};

} // namespace
} // namespace Refdash

extern "C" Ref<core::IPluginExtension> CreateDashboardExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Refdash::TDashboardExtension>(helper);
}
