// What other tools can import of the partner tool: the keywords and competitors of each search profile.
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/PartnerToolsUnit.h"
#include "JXSECmn/Exporter.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Sites.h"
#include "jxFactory/Data.h"

using namespace Allycore;
using JXSEPhrases::TPhrases;

namespace AllyscoutExport {
namespace {

// Offers the keywords or competitors of one profile. It owns a copy of the phrases, because the
// profile that CreateExporter loads is gone after its turn of the loop.
class TProfileExporter : public JXSECmn::TExporter
{
public:
    TProfileExporter(const TNamedRow &profile, const QString &type, const TPhrases &phrases)
        : TExporter(PluginName + '_' + QString::number(profile.Id), profile.Name), m_type(type), m_phrases(phrases) {}

    // CreateExporter makes an exporter only for a list with a checked phrase, so there is
    // something to give.
    bool HasData() override { return true; }

    Ref<IInterface> GetData() override
    {
        const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
        data->Params()->SetValue("data_type", m_type);
        // Unchecked phrases go out too, with their flag in a column of its own.
        for (const JXSEPhrases::TPhrase &phrase : m_phrases) {
            const auto row = data->Table("data")->AddRow();
            row->SetValue("value", phrase.Text);
            row->SetValue("description", phrase.Description);
            row->SetValue("image", phrase.Mark);
            row->SetValue("checked", phrase.Checked);
        }
        return data;
    }

private:
    const QString m_type;
    const TPhrases m_phrases;
};

class TExportExtension : public core::TPluginExtension<core::IExportExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &values) override
    {
        const QString type = values->GetValue("data_type").toString();
        const int globalId = values->GetValue("project_id").toInt();
        // Another data type or a project id of 0 gives project 0 without a search.
        const int project = globalId && (type == "keywords" || type == "competitors") ? FindProject(globalId, {}) : 0;
        // next points at the link to fill: the head at first, then the Next of the last exporter.
        // If the second of three profiles has no checked phrase, the first exporter's Next leads
        // to that of the third profile.
        Ref<core::IExporter> first, *next = &first;
        for (const TNamedRow &row : ReadProfilesList(project)) {
            // A profile that can't be loaded counts as empty, and the test below skips it.
            const TSearchProfile profile = LoadProfile(project, row.Name).value_or(TSearchProfile());
            const TPhrases &phrases = type == "keywords" ? profile.Keywords : profile.Competitors;
            if (std::ranges::any_of(phrases, &JXSEPhrases::TPhrase::Checked)) {
                const auto list = std::make_shared<TProfileExporter>(row, type, phrases);
                *next = list;
                next = &list->Next;
            }
        }
        return first;
    }
};

} // namespace
} // namespace AllyscoutExport

// C linkage keeps the exported name free of C++ mangling.
extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<AllyscoutExport::TExportExtension>(helper);
}
