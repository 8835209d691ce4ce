/*
 * Supplies the surroundings a dashboard needs, with figures that a test can predict. The plugin
 * list hands out tools, a tool creates the feed or a task, and the feed computes its reports from
 * the shared meter, the project id and the day. Because the feed dereferences meter unchecked,
 * install() must run before reports are asked for. Tests then turn the meter's knobs, store a
 * dashboard with profile() and use waitUntil() for what happens in the background.
 */
#pragma once
// A dashboard with a scheduler, three projects and a tool "Meter" that feeds it what the test says.
#include "Coreforms/Plugformbase.h"
#include "ToyTasks.h"
#include "core/Dashboard.h"
#include "core/Jobs.h"
#include "dashboard/Catalogue.h"
#include "dashboard/Page.h"
#include "platform/system/Application.h"
#include "framework/contracts/XmlStorage.h"
#include "zqStSkins/uSkinManager.h"
#include <QMdiArea>
#include <QTest>

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);

namespace shop {

// The counters are atomic so that a test may change them while reports are filled on other
// threads. The last two members are plain and may be changed only while nobody else reads them.
struct Measures
{
    std::atomic<int> fills = 0, daysOld = 1, days = 12, base = 10, missing = 0;
    // Each holds the id of the one project that behaves this way. Installed projects start at 11,
    // so the initial 0 picks none of them.
    std::atomic<int> withoutData = 0, notSetUp = 0, broken = 0, slow = 0; // projects
    bool tellsDay = false; // in the report's title
    std::unique_ptr<platform::Semaphore> decisions; // what reports wait for before they tell what to scan
};
inline std::unique_ptr<Measures> meter;

class Feed : public core::TPluginExtension<core::IDashboardExtension>
{
public:
    using TPluginExtension::TPluginExtension;
    // An invalid time means no data. Otherwise it is the start of a day: daysOld 1 gives
    // yesterday, 0 today.
    QDateTime GetDataTime(const Ref<IInterface> &report) override
    {
        return param(report, "project::localid") == meter->withoutData.load() ? QDateTime() : QDate::currentDate().addDays(-meter->daysOld).startOfDay();
    }
    void FillReport(const Ref<IInterface> &report) override
    {
        // Counted before the checks, so refused, broken and cancelled attempts are included.
        ++meter->fills;
        const int project = param(report, "project::localid").toInt();
        if (project == meter->withoutData)
            throw core::ENoData();
        requireSetUp(report);
        if (project == meter->broken)
            throw Exception("The <meter> is broken.");
        // A cancel ends the wait early and leaves the report without rows. If none comes, the fill
        // goes on after 20 seconds and delivers everything.
        if (project == meter->slow && platform::waitFor(m_cancelled, std::chrono::seconds(20)))
            return; // with half a report
        const auto data = query<jxReport::IjxReport>(report)->GetData();
        const auto add = [&](const char *table, const QVariantMap &values) {
            const auto row = data->Table(table)->AddRow();
            for (const auto &[name, value] : values.asKeyValueRange())
                row->SetValue(name, value);
        };
        const QString id = param(report, "report::id").toString();
        // This report is a list of name, value and icon, and returns before the columns and dated
        // rows are made. Project 11 with base 10 shows 21 in its first row.
        if (id == "dash_a10") {
            add("table", {{"name", "Broken <links>"}, {"value", meter->base + project}, {"icon", "-"}});
            add("table", {{"name", "Internal"}, {"value", "-"}, {"icon", "+"}, {"indent", true}});
            if (meter->daysOld != 1)
                data->Params()->SetValue("period::date", GetDataTime(report));
            return add("table", {{"name", "Pages missing Title tags"}, {"value", 3}, {"icon", "?"}});
        }
        // Project 11 gets the competitor "rival 11", so reports of different projects can be told
        // apart. Ids not named here get the eight search engines.
        const QStringList titles = id == "dash_SiteRankings" ? QStringList{"top 5", "top 10", "top 20", "top 30"}
            : id == "dash_Competitors" ? QStringList{"mine", "rival " + QString::number(project)} : QStringList{"Google", "Bing", "Yahoo!", "Yandex", "Baidu", "Naver", "Seznam", "Qwant"};
        // The keys c0, c1 and so on tie each title to the cells of the same name in the main rows.
        for (int column = 0; column < titles.size(); ++column)
            add("columns", {{"column", "c" + QString::number(column)}, {"title", titles[column]}});
        // Data of yesterday is the normal case and goes unmarked; any other age states its date.
        if (meter->daysOld != 1)
            data->Params()->SetValue(core::CountsFrom, GetDataTime(report).date());
        data->Params()->SetValue(core::MissingResults, meter->missing.load());
        if (meter->missing)
            data->Params()->SetValue(core::CountsMoreSince, QDate::currentDate());
        data->Params()->SetValue(core::Remark, meter->missing ? "Top 5" : "");
        // Rows are a week apart and end a week before today: with 12 of them the first lies 84
        // days back and the last 7.
        for (int day = 0; day < meter->days; ++day) {
            QVariantMap values{{"date", QDate::currentDate().addDays(7 * (day - meter->days))}};
            // On day 4 the comparison yields 1, so c0 is skipped; fewer than five rows have no
            // gap. The growth is multiplied before the integer division: base 10, project 12,
            // column 1, day 3 and no top_level give 10 + 6 + 3 * 13 / 3 = 29.
            for (int column = day == 4; column < titles.size(); ++column) // the first has a gap
                values["c" + QString::number(column)] = meter->base + param(report, "top_level").toInt() + column * 6 + day * (project + column) / 3;
            add("main", values);
        }
    }
    // Called while another thread waits in FillReport. The event is manual and isn't reset here,
    // so later slow fills of this same feed return at once too.
    void CancelData() override { m_cancelled.set(); }
    QByteArray WriteTaskConfig(const Ref<IInterface> &report) override
    {
        requireSetUp(report);
        // Lets a test hold reports back at this point. The result of the wait is ignored, so after
        // 20 seconds the configuration is written anyway.
        if (meter->decisions)
            platform::waitFor(*meter->decisions, std::chrono::seconds(20));
        return core::toBytes(toys::Settings{.name = param(report, "report::id").toString()});
    }
    bool HasOptions(const Ref<core::InamedValues> &values) override
    {
        return values->GetValue("report::id") == "dash_Competitors" && values->GetValue("project::localid").toInt();
    }
    void CreateOptionsEditor(QWidget *window, const Ref<core::InamedValues> &values) override
    {
        // The window must already have a layout. The lambda holds its own reference to the values,
        // and a click raises each figure of the next fill by 30 through top_level.
        window->layout()->addWidget(zqStSkinCtrls::named("btnTop", zqStSkinCtrls::button("Top 30", [values] { values->SetValue("top_level", 30); })));
    }
    Ref<core::InamedValues> GetOpenParams(const Ref<core::InamedValues> &values) override { return values; }
    // Writes into the caller's own values and returns the same object, not a copy.
    Ref<core::InamedValues> GetTitleParams(const Ref<core::InamedValues> &values) override
    {
        if (meter->tellsDay)
            values->SetValue("report::dashtitle", QDate::currentDate().toString(Qt::ISODate));
        return values;
    }

private:
    static QVariant param(const Ref<IInterface> &report, const char *name) { return query<jxReport::IjxReport>(report)->GetData()->Params()->GetValue(name); }
    static void requireSetUp(const Ref<IInterface> &report)
    {
        if (param(report, "project::localid") == meter->notSetUp.load())
            throw core::ENotConfigured("Please set it up.");
    }
    platform::Event m_cancelled{platform::Event::Manual};
};

class Tool : public TestPlugin
{
public:
    using TestPlugin::TestPlugin;
    // Both tools offer a task; only Meter adds the dashboard extension, and the other one adds the
    // multi-task.
    bool HasExtension(const Guid &extension) const override
    {
        return extension == core::ITask::iid || extension == (isMeter() ? Guid(core::IDashboardExtension::iid) : Guid(core::IMultiTask::iid));
    }
    core::ExtensionAttributes Extension(const Guid &) const override { return core::ExtensionAttributes(&m_attributes); }
    // Any id other than the dashboard's ends in a task, so callers have to ask HasExtension()
    // first.
    Ref<core::IPluginExtension> CreateExtension(const Guid &extension, const Ref<IInterface> &context) override
    {
        const auto helper = self<core::IPluginHelper>();
        if (extension == core::IDashboardExtension::iid)
            return std::make_shared<Feed>(helper);
        return isMeter() ? Coreforms::makeOnMain<toys::Task>(helper, query<core::ISiteGeneric>(context)) : CreateTask(helper, context);
    }

private:
    bool isMeter() const { return Info().name == "Meter"; }
    const QMap<QString, QString> m_attributes{{"ReportIDs", "dash_SiteRankings,dash_Competitors,dash_InboundLinks,dash_a10"}, {"Schedule", "Always"}};
};

class Tools : public Object<core::IPluginManager>
{
public:
    int Count() const override { return int(m_tools.size()); }
    Ref<core::IPluginHelper> ByIndex(int index) const override { return m_tools.value(index); }
    // An unknown name gives index -1, for which value() returns an empty reference. The names must
    // stay in the order of m_tools.
    Ref<core::IPluginHelper> ByName(const QString &name) const override { return m_tools.value(QStringList{"Meter", "DashBoard"}.indexOf(name)); }
    // The requested order is ignored; tools come in the order of m_tools.
    QList<Ref<core::IPluginHelper>> Extensions(const Guid &extension, const core::PluginOrder &) const override
    {
        auto offering = m_tools;
        offering.removeIf([&](const auto &tool) { return !tool->HasExtension(extension); });
        return offering;
    }

private:
    const QList<Ref<core::IPluginHelper>> m_tools{std::make_shared<Tool>("Meter"), std::make_shared<Tool>("DashBoard")};
};

// Can be called again for each test: rows are matched by id and overwritten, not doubled. Rows
// left by a call with more projects stay in the database.
inline void install(int projects)
{
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    core::Core()->Register("plugmgr", std::make_shared<Tools>());
    if (const QString error = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !error.isEmpty())
        throw Exception(error);
    platform::Database sites = platform::openDatabase("zqVaxoKrnl.dll");
    const QStringList names{"<b>\"&", "Fennick", "Northmoor Frames"};
    // Ids run from 11, and past the three given names they are numbered from the index: i = 3
    // becomes project 14, "Project 3".
    for (int i = 0; i < projects; ++i) {
        platform::execute(sites, "UPDATE OR INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL) VALUES (:ID, 1, :NAME, :URL) MATCHING (ID_SITE)",
                          {{"ID", 11 + i}, {"NAME", names.value(i, "Project " + QString::number(i))}, {"URL", QString("https://www.site%1.test/").arg(i)}});
    }
    // A new object puts every knob back to its default, so set them after install().
    meter = std::make_unique<Measures>();
}

// Stored. A report that no tool serves is one whose tool has gone.
inline dashboard::TDashboardProfile profile(const QString &name, const QList<int> &projects, const QStringList &reports)
{
    dashboard::TDashboardProfile made;
    for (const int project : projects)
        made.AddSite(project);
    const auto offered = dashboard::Catalogue();
    // Reports keep the order given. An id missing from the catalogue still gets a place, under the
    // group "gone" and with the id as its name.
    for (const QString &id : reports) {
        const auto place = std::ranges::find(offered, id, [](const auto &one) { return one.Report.Id; });
        made.AddReport(place == offered.end() ? dashboard::TReportPlace{{{"gone", "Gone"}}, {id, id}} : *place);
    }
    dashboard::TDataBase().InsertProfile(name, made);
    return made;
}

// Keeps the event loop running between checks, so queued work can proceed, and returns false on
// timeout. The 30 seconds outlast a single 20-second wait in Feed.
inline bool waitUntil(const std::function<bool()> &condition)
{
    return QTest::qWaitFor(condition, 30000);
}

} // namespace shop
