#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "framework/contracts/Import.h"
#include "jxFactory/Data.h"
#include "jxImport/ImportDialog.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

using namespace Qt::StringLiterals;

namespace jxImport {

namespace {

Tools toolsWith(const QStringList &types, core::InamedValues &params)
{
    const QString only = params.GetValue(u"from_plugin"_s).toString(), without = params.GetValue(u"exclude_plugin"_s).toString();
    Tools tools = core::PluginManager()->Extensions(core::IExportExtension::iid);
    tools.removeIf([&](const Ref<core::IPluginHelper> &tool) {
        const QString &name = tool->Info().name;
        return OfferedType(*tool, types).isEmpty() || (!only.isEmpty() && name.compare(only, Qt::CaseInsensitive))
            || (!without.isEmpty() && !name.compare(without, Qt::CaseInsensitive));
    });
    return tools;
}

Ref<IjxData> takeAll(const Tools &tools, const Ref<core::InamedValues> &params, const QStringList &types)
{
    try {
        if (tools.isEmpty())
            throw Exception(tr("Cannot find data source tool"));
        try {
            auto exporter = CreateExporter(tools.first(), params, types);
            if (const QVariant name = params->GetValue(u"from_exporter"_s); !name.isNull())
                exporter = FindExporter(exporter, name.toString());
            if (!exporter)
                throw Exception(tr("No matching IExporter found"));
            return GetData(*exporter, *params, types.first());
        } catch (const Exception &error) {
            throw Exception(tr("Cannot link to tool\r\n%1").arg(error.text()));
        }
    } catch (const Exception &error) {
        throw Exception(tr("Cannot import data:\r\n%1").arg(error.text()));
    }
}

class TImportManager : public core::TBaseManager<IImportManager, IImportConverterFactory>
{
public:
    Ref<IjxDataConverter> CreateConverter() override { return std::make_shared<TjxDataConverter>(); }
    Ref<IjxData> Import(const QString &type, const Ref<core::InamedValues> &given) override
    {
        const auto params = CopyOf(given);
        const QStringList types = TypesFor(type);
        const Tools tools = toolsWith(types, *params);
        const bool direct = params->GetValue(u"direct_import"_s).toBool();
        return direct ? takeAll(tools, params, types) : ExecuteImportDialog(tools, params, types);
    }
};

} // namespace

} // namespace jxImport

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<jxImport::TImportManager>();
}
