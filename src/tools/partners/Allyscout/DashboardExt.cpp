// The tool's block on the dashboard: the chart of the agreements.
#include "Allycore/Agreements.h"
#include "Allycore/Database.h"
#include "Allycore/PartnerShedulerTaskUnit.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Dashboard.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"

using namespace Allycore;

namespace Allyscout {
namespace {

// Counted from 0 in the order in which TPartnerForm::StartUp adds its tabs: search, contact,
// track. Moving a tab there means changing this number.
constexpr int TrackTabIndex = 2;

// Each request finds its project through projectOf, which also opens the connection that the later
// database calls of that request use. FillReport and WriteTaskConfig go through requireAgreements,
// and so end with an exception when there is nothing to check.
class TDashboardExtension : public core::TPluginExtension<core::IDashboardExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    QDateTime GetDataTime(const Ref<IInterface> &report) override
    {
        const int project = projectOf(report);
        // When asked about measuring, the age is that of the oldest check, so one agreement left
        // behind counts for the whole project. Otherwise the figures pass as current once there
        // has been a check, and an invalid date stands for none.
        if (dataOf(report)->Params()->GetValue(core::AsksForMeasuring).toBool())
            return GetOldestCheckDate(project);
        return GetLastCheckAgreementDate(project).isValid() ? QDateTime::currentDateTime() : QDateTime(); // any edit of the terms changes the figures
    }

    void FillReport(const Ref<IInterface> &report) override
    {
        const int project = requireAgreements(report);
        const TjxPartnerAgreements agreements = TjxPartnerAgreements::Load(project);
        if (!GetChartReport(*dataOf(report), agreements))
            throw core::ENoData();
        const QDateTime last = GetLastCheckAgreementDate(project);
        // Starts from the latest check and moves back to the earliest scan. Agreements whose worst
        // rating is unknown are passed over, since they may have no scan date, and an invalid
        // QDate sorts before every valid one and would win. Scans on the 3rd and the 10th give the
        // 3rd, and CountsFrom is set; if all are of the 10th, it is not.
        QDate oldest = last.date(); // some may have been reviewed alone
        for (const TjxPartnerAgreement &each : agreements.Agreements)
            oldest = each.Worst() == rUnknown ? oldest : std::min(oldest, each.Default().ScanDate.date());
        dataOf(report)->Params()->SetValue("period::date", last);
        if (oldest < last.date())
            dataOf(report)->Params()->SetValue(core::CountsFrom, oldest);
    }

    QByteArray WriteTaskConfig(const Ref<IInterface> &report) override
    {
        // Called for its exception alone: without agreements no task is written.
        requireAgreements(report);
        return core::toBytes(TPartnerTaskConfig{.TaskType = ttLinksCheck});
    }

    Ref<core::InamedValues> GetOpenParams(const Ref<core::InamedValues> &) override
    {
        const auto values = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
        values->SetValue("ActiveTabIndex", TrackTabIndex);
        return values;
    }
    Ref<core::InamedValues> GetTitleParams(const Ref<core::InamedValues> &) override { return {}; }
    void CancelData() override {}
    bool HasOptions(const Ref<core::InamedValues> &) override { return false; }
    void CreateOptionsEditor(QWidget *, const Ref<core::InamedValues> &) override {}

private:
    static Ref<jxFactory::IjxData> dataOf(const Ref<IInterface> &report) { return query<jxReport::IjxReport>(report)->GetData(); }

    int projectOf(const Ref<IInterface> &report) // 0: the tool has never worked on it
    {
        m_connection = OpenConnection();
        const int globalId = dataOf(report)->Params()->GetValue("project::localid").toInt();
        // The site may be missing; the project is then looked up with an empty address.
        const auto site = core::SiteManager()->ById(globalId);
        return FindProject(globalId, site ? site->GetUrl() : QString());
    }

    int requireAgreements(const Ref<IInterface> &report) // gives the project
    {
        const int project = projectOf(report);
        if (GetCheckedAgreements(project).isEmpty())
            throw core::ENotConfigured(tr("Please set up the agreements with your partners to be able to view the report."));
        return project;
    }

    std::shared_ptr<platform::Database> m_connection; // for this request's other calls
};

} // namespace
} // namespace Allyscout

extern "C" Ref<core::IPluginExtension> CreateDashboardExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Allyscout::TDashboardExtension>(helper);
}
