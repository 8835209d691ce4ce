// The blocks of rankings, competitors and score: each day's figures are those that the tool's page showed on that day. What an engine
// refused counts as on the day before: the site hasn't dropped.
#include "core/Dashboard.h"
#include "JXSECmn/Fib.h"
#include "Posicore/reports/ScoreData.h"
#include "Posicore/scan/Task.h"
#include "Posidash/uEditor.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include <QLayout>

using namespace Posicore;

namespace Posidash {
namespace {

constexpr int MostDays = 30;
// Must rise: foundOn takes the lower bound of each band from the level before it.
constexpr int TopLevels[] = {5, 10, 20, 30};
using TFigures = QMap<QString, qint64>; // by column
using TFound = QMap<std::tuple<int, int, int>, TFigures>; // by engine, keyword and site
using TQueries = QSet<std::pair<int, int>>; // by engine and keyword

// foundOn names its figures by these two functions and columns() its titles; with differing names
// a title would have no figures.
QString topColumn(int level) { return "top" + QString::number(level); }
QString siteColumn(int site) { return "site" + QString::number(site); }

// What one block of the dashboard asks for. The constructor turns the report's parameters into a
// store and a selection, or throws when there is nothing to show, so the methods can rely on both.
struct TBlock
{
    explicit TBlock(const Ref<IInterface> &report) : data(query<jxReport::IjxReport>(report)->GetData())
    {
        const int code = ReportOfBlock(param("report::id").toString());
        if (const auto site = core::SiteManager()->ById(param("project::localid").toInt()))
            store = TProjectStore::Find(site->GetUrl());
        const TProfileDocument document = store ? store->ProfileLoad() : TProfileDocument();
        const int chosen = param("profile::id").toInt();
        // The chosen profile is tried first, then the report's current one. If 5 was chosen and
        // the fallback finds 2, the ids differ and the block reports a deleted profile instead of
        // showing another one's figures. With 0 chosen, profile 2 is simply used.
        selection = Select(document, code, chosen);
        if (!selection.Profile.Id)
            selection = Select(document, code);
        if (selection.Profile.Id && chosen && chosen != selection.Profile.Id)
            throw core::EProfileDeleted();
        if (!selection.HasReport())
            throw core::ENotConfigured(tr("Please create and configure the %1 profile to be able to view the reports.").arg(tr("Ranking")));
        const auto stored = Profile_Init(document.Root(), code)->GetChild(selection.Profile.Id);
        changed = stored->GetValue(field::ChangeTime).toDateTime();
    }

    QVariant param(const char *name) const { return data->Params()->GetValue(name); }
    // 0 becomes 5, and 50 becomes 30.
    int top() const { return std::clamp(param("top_level").toInt(), 5, 30); }

    bool isMeasured(QDate day) const
    {
        // Only stored queries that are still in the selection count, so answers for a keyword
        // removed since can't make up for a missing one. With 30 queries in the selection, 29
        // stored ones aren't enough, and the measured share must be full as well.
        const TDayResults results = store->Day(selection.Report, day);
        const auto isOurs = [this](const TQueryResult &result) { return selection.QueryIndex(result.Engine, result.Keyword) >= 0; };
        return std::ranges::count_if(results.Queries, isOurs) == selection.QueryCount() && TReach(store->SiteUrl(), selection).Measured(results) == 1;
    }

    QList<std::pair<QString, QString>> columns() const
    {
        QList<std::pair<QString, QString>> all;
        if (selection.Report == repMySite) {
            for (const int level : TopLevels)
                all.append({topColumn(level), tr("top %1").arg(level)});
        }
        for (const TPhrase &site : selection.Competitors)
            all.append({siteColumn(site.Id), site.Caption()});
        return all;
    }

    // What wasn't looked for on that day is missing, and so is a score that can't be worked out, unless the earlier one was 0 as well.
    // If none can be, the text says why.
    TFound foundOn(QDate day, const TFound &earlier, std::stop_token stop, QString &whyEmpty, TQueries &answered) const
    {
        TFound found;
        if (selection.Report == repScore) {
            // Loads the day's scores for all details at once. answered is only added to, here and
            // for the rankings below, so over several calls it gathers the queries that had an
            // answer on at least one day.
            TScoreData scores(*store, selection);
            scores.LoadDay(day, stop);
            bool isScored = false;
            for (const TDetail &detail : scores.Details()) {
                const TFound::key_type query{detail.Engine, detail.Keyword, detail.Site};
                const TFigures figures{{siteColumn(detail.Site), detail.Last.Score}};
                if (detail.Last.Day.isValid())
                    answered.insert({detail.Engine, detail.Keyword});
                // An unscored detail is kept only if its figures equal the earlier ones. Otherwise
                // it is left out, and FillReport goes on counting the earlier score.
                if (detail.Last.Day.isValid() && (!detail.Last.IsUnscored || earlier.value(query) == figures))
                    found[query] = figures;
                isScored |= detail.Last.Score > 0;
            }
            // One score above 0 makes the day count. Without any, a reason from WhyWithoutScore()
            // empties the whole day, while an empty reason lets the zeros stand.
            whyEmpty = isScored ? QString() : scores.WhyWithoutScore();
            return whyEmpty.isEmpty() ? found : TFound();
        }
        TRankData ranks(*store, selection);
        ranks.LoadDay(day, stop);
        for (const TCmpData &row : ranks.Top()) {
            const int position = row.Current.Position;
            // Leaving out a row without a valid day is what lets FillReport keep the figures of
            // the day before.
            if (!row.Current.Day.isValid())
                continue;
            answered.insert({row.Engine, row.Keyword});
            // The entry is made even for a site that wasn't found, so that its zeros replace
            // earlier figures.
            TFigures &figures = found[{row.Engine, row.Keyword, row.Site}];
            if (selection.Report == repCompetitors) {
                // Counts 1 within the top and 0 beyond it; position 0 counts as 0 too.
                figures[siteColumn(row.Site)] = position > 0 && position <= top();
                continue;
            }
            // The bands don't overlap: position 7 counts in top10 alone, being above 5 and at most
            // 10. exchange() hands each level on as the next lower bound. Positions 0 and 31 give
            // four zeros.
            for (int above = 0; const int level : TopLevels)
                figures[topColumn(level)] = position > std::exchange(above, level) && position <= level;
        }
        return found;
    }

    const Ref<jxFactory::IjxData> data;
    std::optional<TProjectStore> store;
    TSelection selection;
    QDateTime changed; // the profile
};

class TDashboardExtension : public core::TPluginExtension<core::IDashboardExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    QDateTime GetDataTime(const Ref<IInterface> &report) override
    {
        const TBlock block = blockOf(report);
        // Two days are enough: when the question is about measuring and the first day is
        // incomplete, the second one counts. If there is no second, the time is invalid.
        const QList<QDate> days = block.store->Days(block.selection, m_cancel.get_token(), 2);
        const bool isForMeasuring = block.param(core::AsksForMeasuring).toBool();
        const QDateTime scanned = days.value(isForMeasuring && !days.isEmpty() && !block.isMeasured(days[0]) ? 1 : 0).startOfDay();
        // An edited profile can give other figures for the same days, so its change counts like a
        // new scan, except for measuring. A change time ahead of the clock is ignored.
        const bool changeCounts = !isForMeasuring && block.changed.isValid() && block.changed <= QDateTime::currentDateTime();
        return scanned.isValid() && changeCounts ? std::max(scanned, block.changed) : scanned;
    }

    void FillReport(const Ref<IInterface> &report) override
    {
        const std::stop_token stop = m_cancel.get_token();
        const TBlock block = blockOf(report);
        QList<QDate> scanned = block.store->LastDays(block.selection, MostDays, stop);
        // Days beyond MostDays are read but get no row; they only supply figures to carry forward.
        // With 34 days the oldest 4 are hidden. With fewer than 30 the number is negative and
        // hides none.
        qsizetype hidden = scanned.size() - MostDays;
        // Oldest first, as each day builds on what the days before it left in last.
        std::ranges::reverse(scanned);
        QMap<QDate, TFigures> days;
        QMap<TFound::key_type, QDate> measured;
        QString whyEmpty; // the newest day is
        TQueries answered;
        QDate moreSince;
        for (TFound last; const QDate day : std::as_const(scanned)) {
            if (stop.stop_requested())
                return;
            // A query answered for the first time after the first shown day raises the sums
            // although the site's positions may be unchanged. The latest such day is noted.
            const qsizetype before = answered.size();
            const TFound found = block.foundOn(day, last, stop, whyEmpty, answered);
            if (answered.size() > before && !days.isEmpty())
                moreSince = day;
            // New figures replace those of the same engine, keyword and site, and all others stay:
            // this is how a refused query keeps counting as before.
            last.insert(found);
            for (const auto &query : found.keys())
                measured[query] = day;
            if (hidden-- > 0)
                continue;
            // This creates the day's row even if nothing was found; it then stays without figures
            // instead of repeating the former sums.
            TFigures &sums = days[day];
            if (found.isEmpty())
                continue;
            for (const TFigures &figures : std::as_const(last)) {
                for (const auto &[column, figure] : figures.asKeyValueRange())
                    sums[column] += figure;
            }
        }
        // Asked again after the loop, since a stop during the last day would let partly read
        // figures pass for complete ones.
        if (stop.stop_requested())
            return;
        if (days.isEmpty())
            throw core::ENoData();
        // Holds for a day without figures too. The newest day's reason is thus given only if no
        // shown day has a figure other than 0; otherwise the older scores are still shown.
        const auto isWorthless = [](const TFigures &figures) { return std::ranges::all_of(figures, [](qint64 figure) { return figure == 0; }); };
        if (!whyEmpty.isEmpty() && std::ranges::all_of(days, isWorthless))
            throw core::ENotConfigured(whyEmpty);
        // measured holds the last day of each query and site. If one was last measured on the 12th
        // and the rest on the 14th, the newest sums rest partly on the 12th, and that day is
        // reported.
        if (const QDate oldest = measured.isEmpty() ? QDate() : std::ranges::min(measured); oldest < days.lastKey())
            block.data->Params()->SetValue(core::CountsFrom, oldest);
        if (block.selection.Report == repCompetitors)
            block.data->Params()->SetValue(core::Remark, tr("Top %1").arg(block.top()));
        if (moreSince.isValid())
            block.data->Params()->SetValue(core::CountsMoreSince, moreSince);
        // Queries without an answer on any day that was read, the hidden days included.
        block.data->Params()->SetValue(core::MissingResults, block.selection.QueryCount() - int(answered.size()));
        for (const auto &[column, title] : block.columns()) {
            const auto row = block.data->Table("columns")->AddRow();
            row->SetValue("column", column);
            row->SetValue("title", title);
        }
        // QMap is sorted by its key, so the rows run from the oldest day to the newest.
        for (const auto &[day, figures] : days.asKeyValueRange()) {
            const auto row = block.data->Table("main")->AddRow();
            row->SetValue("date", day);
            for (const auto &[column, figure] : figures.asKeyValueRange())
                row->SetValue(column, figure);
        }
    }

    // A stop_source can't be reset, so the request also holds for later calls on this object.
    void CancelData() override { m_cancel.request_stop(); }

    QByteArray WriteTaskConfig(const Ref<IInterface> &report) override
    {
        const TBlock block = blockOf(report);
        // The id comes from the selection, not from the parameter, so a block without a chosen
        // profile gives a task for the profile that it shows.
        return core::toBytes(ZaraziTaskConfig(block.selection.Report, block.selection.Profile.Id));
    }

    bool HasOptions(const Ref<core::InamedValues> &values) override { return values->GetValue("project::localid").toInt() != 0; }

    void CreateOptionsEditor(QWidget *window, const Ref<core::InamedValues> &values) override
    {
        QWidget *const editor = CreateEditor(window, values);
        if (editor && window->layout())
            window->layout()->addWidget(editor);
    }

    Ref<core::InamedValues> GetOpenParams(const Ref<core::InamedValues> &values) override { return values; }
    Ref<core::InamedValues> GetTitleParams(const Ref<core::InamedValues> &) override { return {}; }

private:
    // Connecting takes longer than reading a block, so the connection stays while the dashboard keeps this.
    TBlock blockOf(const Ref<IInterface> &report)
    {
        // Assigned before the block is made, so that the connection is there when the block and
        // its store start reading.
        m_database = JXSECmn::ToolDatabase("zarazi");
        return TBlock(report);
    }

    std::shared_ptr<platform::Database> m_database;
    std::stop_source m_cancel;
};

} // namespace
} // namespace Posidash

extern "C" Ref<core::IPluginExtension> CreateDashboardExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Posidash::TDashboardExtension>(helper);
}
