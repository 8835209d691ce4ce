// What other tools get of the statistics: search phrases, and the dashboard's reports.
#include "Statistics.h"
#include "XSvxPack/SvxCharts.h"
#include "core/Extensions.h"
#include "core/NamedParams.h"
#include "framework/contracts/Report.h"
#include "jxReportOnline/Online.h"
#include "jxReportTree/Sources.h"
#include "modal.h"
#include "platform/system/Files.h"
#include "print.h"
#include "shoot.h"
#include "zqStSkinCtrls/Blocks.h"
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

using Constructor = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);

// Gives each test a tracked site whose 2300 phrases have from 2300 visits down to 1, so the number
// of rows follows directly from a limit or a minimum.
struct Phrases : testing::Test, TrackedSite
{
    Phrases()
    {
        useSkin();
        for (int n = 0; n < 2300; ++n)
            reports->keywords.append({"phrase " + QString::number(n), 2300 - n});
        values->SetValue("project_id", project->GetId());
        values->SetValue("data_type", "keywords");
    }
    // Removes the linked account, which the token manager would otherwise keep for the next test.
    ~Phrases() override { tokens()->Replace({}); }

    static Ref<jxReportOnline::IGAnalyticsTokenList> tokens() { return core::manager<jxReportOnline::IGAnalyticsManager>("jxReportOnline")->GetTokenList(); }
    // Enters through the exported function as the host would, but with a null helper and a null
    // context.
    static Ref<core::IPluginExtension> extension(const char *library) { return platform::exported<Constructor>(library, "CreateExportExtension")({}, {}); }
    Ref<core::IExporter> first(const char *library) const { return query<core::IExportExtension>(extension(library))->CreateExporter(values); }
    // Walks the chain from its first exporter and notes for each list its number of rows,
    // "limited" if it is so marked, or "none" if GetData returned nothing.
    QString counts(const char *library) const
    {
        QStringList lists;
        for (auto list = first(library); list; list = list->GetNext()) {
            const auto data = query<jxFactory::IjxData>(list->GetData());
            lists += !data ? "none" : data->Params()->GetValue("rows_count").toString() + (data->Params()->GetValue("rows_limited").toBool() ? " limited" : "");
        }
        return lists.join(", ");
    }

    static Ref<core::InamedValues> newValues() { return core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues(); }
    Ref<core::InamedValues> values = newValues();
};

TEST_F(Phrases, ComeFromBothSourcesAsTheirOptionsSay)
{
    // Links an account for the analytics library; Pomvia is read through the site itself.
    tokens()->Replace({reports->token});
    for (const char *library : {"Pomvia", "analytics"}) {
        // Nothing is stored for the project yet, so the last list stops at the default maximum of
        // 2000.
        EXPECT_EQ(counts(library), "500, 1000, 2000") << library;
        const auto row = query<jxFactory::IjxData>(first(library)->GetData())->Table("data")->FirstRow();
        EXPECT_EQ(row->GetValue("value").toString() + u'/' + row->GetValue("visits").toString(), "phrase 0/2300");
        // Prepared before EditOptions is called, because that call blocks in the modal dialog
        // until the handler has pressed OK.
        inDialog("", [](QDialog &dialog) {
            control<QComboBox>(dialog, "edKeywords").setCurrentText("1500");
            control<QSpinBox>(dialog, "edVisits").setValue(1600);
            shoot(dialog, "statistics-options");
            press(dialog, QDialogButtonBox::Ok);
        });
        EXPECT_TRUE(query<core::IExportExtensionOptions>(extension(library))->EditOptions(values, true));
        // More than 1600 visits leaves the phrases with 2300 down to 1601, which are 700. The
        // first list is filled by its 500 and isn't marked; the other two run short of their
        // limits because of the minimum, and are.
        EXPECT_EQ(counts(library), "500, 700 limited, 700 limited") << library;
    }
    EXPECT_EQ(values->GetValue("ga032:max_keywords"), 1500);
}

TEST_F(Phrases, AreNeverCutShortByAFailure)
{
    // Lets the first request through as usual and fails the second. The rows that have already
    // arrived must then not be passed off as a complete list.
    service.next("pomviaView", {});
    service.next("pomviaView", {.status = 5, .message = "Busy"});
    EXPECT_THROW(first("Pomvia")->GetNext()->GetData(), Exception);

    // A new project without phrases: having no data isn't a failure, so each exporter returns
    // nothing instead of throwing.
    values->SetValue("project_id", newTrackedProject()->GetId());
    reports->keywords.clear();
    EXPECT_EQ(counts("Pomvia"), "none, none, none");
    // Fresh values hold no project_id, which CreateExporter refuses before any exporter exists.
    values = newValues();
    EXPECT_THROW(first("Pomvia"), Exception);
}

TEST_F(Phrases, NeedAnAccountThatACodeLinks)
{
    const auto made = platform::exported<Constructor>("analytics", "CreateFormExtension")({}, core::NewNamedParams({{"url", "http://tea.test/"}}));
    inDialog("", [this](QDialog &dialog) {
        EXPECT_FALSE(dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->isEnabled());
        // The service rejects this code, and the dialog has to stay open and show the error bar.
        control<QLineEdit>(dialog, "edCode").setText("guessed");
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(control(dialog, "plMessage").isVisible());
        shoot(dialog, "statistics-link");
        service.next("gaView", {.body = "<html>Welcome to the hotel"}); // which takes a longer message
        press(dialog, QDialogButtonBox::Ok);
        QTest::qWait(1), dialog.grab(); // lays it out
        // If the dialog didn't grow with the message, the code field would be squeezed below the
        // height it asks for.
        EXPECT_GE(control(dialog, "edCode").height(), control(dialog, "edCode").sizeHint().height());
        // Pasted codes often bring blanks along; the dialog must trim them before the exchange.
        control<QLineEdit>(dialog, "edCode").setText(u' ' + reports->code + u' ');
        press(dialog, QDialogButtonBox::Ok);
    });
    EXPECT_EQ(query<core::IForm>(made)->ShowModal(), QDialog::Accepted);
    // No token was set by hand here, so these rows prove that the code has linked the account.
    EXPECT_EQ(counts("analytics"), "500, 1000, 2000");
}

TEST(Dashboard, HasAChartOrATableOfEachReportInItsMenu)
{
    const TrackedSite site;
    const auto manager = core::manager<jxReport::IreportManager>("jxReport");
    const QString menu = QString::fromUtf8(platform::readFile(platform::programFile("Templates/DashBoard/Menu.xml")));
    int count = 0;
    // Takes the reports from the shipped menu itself, so one that is added there is tested without
    // a change here.
    for (const auto &found : QRegularExpression("<report id=\"(V\\w+)\"").globalMatch(menu)) {
        SCOPED_TRACE(found.captured(1).toStdString());
        const auto report = manager->CreateReport(found.captured(1));
        report->GetData()->Params()->SetValue("project::localid", site.project->GetId());
        report->GetData()->Params()->SetValue("period::origin", 1);
        manager->DataSource<jxReportOnline::IreportDataSourceOnline>()->FillUntil(report->GetData(), {});
        // A report that can draw a dashboard chart is checked by its series, any other by the
        // numbers in its HTML table.
        if (const auto renderer = report->Renderer<jxReportTree::IreportRendererChart>(); renderer->CanRender("Dashboard")) {
            XSvxPack::TXSvxChart chart;
            renderer->SetChart(chart);
            renderer->Render("Dashboard");
            // Must stop here on failure, as the next line reads the first series.
            ASSERT_GT(chart.Chart().SeriesCount(), 0);
            EXPECT_GT(chart.Chart().Series(0).points.value(6).y, 0);
            QList<double> heights; // a share beside the visits can't be seen
            for (int i = 0; i < chart.Chart().SeriesCount(); ++i) {
                if (const PlotwiseImpl::TXSeries &series = chart.Chart().Series(i); series.active)
                    heights += std::ranges::max(series.points, {}, &PlotwiseImpl::TXPoint::y).y;
            }
            // Compares the peaks of the active series: beside a peak of 4,500 a series must exceed
            // 225, so a percentage of 91 would fail.
            EXPECT_GT(std::ranges::min(heights), std::ranges::max(heights) / 20);
            // Pictures are saved only if SCREENSHOTS names a folder; the checks don't depend on
            // them.
            if (const QString folder = qEnvironmentVariable("SCREENSHOTS"); !folder.isEmpty())
                PlotwiseImpl::TXGraphicExporter(chart.Chart(), "PNG").SaveToFile(folder + "/dashboard-" + found.captured(1) + ".png");
        } else {
            const auto page = report->Renderer<jxReport::IreportRendererHTML>();
            page->SetInMemory(true);
            const QByteArray html = query<jxReport::IrenderedReportData>(page->Render("Dashboard"))->GetData("index.htm");
            // Accepts a count from 4,500 to 4,599 or a decimal value from 90.00 to 91.99, so an
            // empty or zero table fails.
            EXPECT_THAT(html.toStdString(), testing::ContainsRegex("<td class=\"number\">(4,5[0-9][0-9]|9[01]\\.[0-9][0-9])</td>"));
        }
        ++count;
    }
    // Guards against a pattern that no longer fits the menu, with which the loop would pass
    // without testing anything.
    EXPECT_GT(count, 50);
}

} // namespace
