/*
 * Hands the keywords of a project's baskets to other tools as data tables. The extension makes a
 * chain of exporters, one for each filled basket, and an exporter reads its keywords only when
 * GetData() is called. Visits are added where the project has statistics, but the export goes on
 * without them. Cancel() and GetData() share the stop source, which a mutex guards.
 */
#include "Termcore/Export.h"
#include "JXSECmn/Exporter.h"
#include "Termcore/Dat.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Dashboard.h"
#include "jxFactory/Data.h"
#include "jxReportOnline/Keywords.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include <mutex>

namespace Termcore {
namespace {

// Without the online service, without such a site or with a value that is no number the state is
// 0, which means no visits.
bool hasVisits(int project)
{
    constexpr int demoProject = 4;
    const auto site = zqBase::HasOnlineService() ? core::SiteManager()->ById(project) : nullptr;
    const int state = site ? site->Value("STAT_ACTIVATED").toInt() : 0;
    return state != 0 && state != demoProject;
}

class TKWExporter : public JXSECmn::TExporter
{
public:
    // The basket's id serves as the exporter's id. ImportFromOtherTools() in Lists.cpp names the
    // current basket by the same number to exclude it.
    TKWExporter(const QString &dataType, int project, const TBasket &basket)
        : TExporter(QString::number(basket.Id), basket.Name), m_dataType(dataType), m_project(project), m_basket(basket.Id)
    {
    }

    bool HasData() override { return true; }

    void Cancel() override
    {
        // Swaps in a fresh source before stopping the old one. A GetData() under way holds a token
        // of the old source and stops; a later call gets a token that isn't stopped.
        const std::lock_guard lock(m_guard);
        std::exchange(m_cancel, {}).request_stop(); // what was cancelled may be asked for again
    }

    Ref<IInterface> GetData() override
    {
        // The temporary lock lives until the end of this statement, so the token is fetched under
        // the mutex, and the long work below runs without it.
        const std::stop_token stop = (std::lock_guard(m_guard), m_cancel.get_token());
        const auto factory = core::manager<jxFactory::IjxDataFactory>("jxFactory");
        if (!factory)
            return {};
        const auto data = factory->NewData();
        data->Params()->SetValue("data_type", m_dataType);
        data->Params()->SetValue("srcbasket", GetCaption());

        // This temporary TDat is gone after the statement, so no database stays open here while
        // the visits are fetched.
        const QList<TKeyword> keywords = TDat().KeywordsOf(m_basket);
        bool withVisits = hasVisits(m_project);
        jxReportOnline::TKeywordList visits;
        if (withVisits && !keywords.isEmpty()) {
            for (const TKeyword &keyword : keywords)
                visits[keyword.Phrase] = 0;
            try {
                jxReportOnline::FillVisits({.project = m_project, .maxKeywords = 2000, .raiseExceptions = true, .stop = stop}, visits);
            } catch (const core::ENoData &) { // no keyword has brought any
            } catch (const Exception &) { // the keywords are what is wanted
                // Drops the column for all keywords. After ENoData it stays, since having no
                // visits is an answer too.
                withVisits = false;
            }
        }
        // The result then has its parameters but no rows, which ImportKeywords() counts as 0
        // keywords.
        if (keywords.isEmpty() || stop.stop_requested())
            return data;
        const auto table = data->Table("data");
        for (const TKeyword &keyword : keywords) {
            // A stop in mid-list returns the rows made so far.
            if (stop.stop_requested())
                break;
            const auto row = table->AddRow();
            row->SetValue("value", keyword.Phrase);
            // An unknown figure leaves its cell unset, while a known 0 is written.
            if (keyword.Competition)
                row->SetValue("keywordcompetitors", *keyword.Competition);
            if (keyword.Searches)
                row->SetValue("keywordcounter", *keyword.Searches);
            if (const std::optional<int> number = GetVisitsByKeyword(visits, keyword.Phrase); withVisits)
                row->SetValue("visits", number ? QVariant(*number) : QVariant(QStringLiteral("-")));
        }
        return data;
    }

private:
    const QString m_dataType;
    const int m_project, m_basket;
    std::mutex m_guard;
    std::stop_source m_cancel;
};

class TKWExportExtension : public core::TPluginExtension<core::IExportExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &values) override
    {
        bool isGiven = false;
        const int project = values->GetValue("project_id").toInt(&isGiven);
        if (!isGiven)
            throw Exception(tr("ProjectID is missing"));
        const QList<TBasket> baskets = TDat().FilledBaskets(project);
        Ref<core::IExporter> first;
        // Goes backwards because each exporter is put before the previous ones: for baskets A, B,
        // C it makes C, then B, then A, and the chain reads A, B, C. Without filled baskets the
        // result is null.
        for (auto basket = baskets.rbegin(); basket != baskets.rend(); ++basket) {
            const auto exporter = std::make_shared<TKWExporter>(values->GetValue("data_type").toString(), project, *basket);
            exporter->Next = first;
            first = exporter;
        }
        return first;
    }
};

} // namespace

Ref<core::IPluginExtension> NewExportExtension(const Ref<core::IPluginHelper> &helper)
{
    return std::make_shared<TKWExportExtension>(helper);
}

} // namespace Termcore
