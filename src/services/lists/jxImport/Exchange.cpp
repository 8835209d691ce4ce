#include "jxImport/Exchange.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlParse.h"

using namespace Qt::StringLiterals;

namespace jxImport {

static Ref<jxFactory::IjxDataFactory> factory()
{
    return core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_s);
}

QStringList TypesFor(const QString &type)
{
    if (type == u"urls")
        return {type, u"projecturls"_s, u"competitors"_s, u"linkstocompetitors"_s, u"linkstoproject"_s};
    if (type == u"projecturls")
        return {type, u"urls"_s};
    return {type};
}

QString OfferedType(const core::IPluginHelper &tool, const QStringList &types)
{
    const QStringList offered = tool.Extension(core::IExportExtension::iid).Value(u"DataTypes"_s).split(u',');
    for (const QString &type : types) {
        if (offered.contains(type, Qt::CaseInsensitive))
            return type;
    }
    return {};
}

Ref<core::InamedValues> CopyOf(const Ref<core::InamedValues> &params)
{
    const auto copy = factory()->NewNamedValues();
    if (params)
        copy->CopyFrom(params);
    return copy;
}

Ref<core::IExporter> CreateExporter(const Ref<core::IPluginHelper> &tool, const Ref<core::InamedValues> &params,
                                    const QStringList &types)
{
    const auto extension = core::create<core::IExportExtension>(tool);
    if (!extension)
        throw Exception(tr("Cannot create IExportExtension"));
    const auto request = CopyOf(params); // the exporter may keep it
    request->SetValue(u"data_type"_s, OfferedType(*tool, types));
    return extension->CreateExporter(request);
}

Ref<core::IExporter> FindExporter(const Ref<core::IExporter> &first, const QString &name)
{
    for (auto exporter = first; exporter; exporter = exporter->GetNext()) {
        if (exporter->GetName() == name)
            return exporter;
    }
    for (auto exporter = first; exporter; exporter = exporter->GetNext()) {
        if (const auto found = FindExporter(exporter->GetFirstChild(), name))
            return found;
    }
    return {};
}

Ref<IjxData> GetData(core::IExporter &exporter, core::InamedValues &params, const QString &type)
{
    const auto data = query<IjxData>(exporter.GetData());
    if (!data)
        return {};
    for (int i = 0; i < params.GetCount(); ++i) {
        if (const QString name = params.GetName(i); data->Params()->GetValue(name).isNull())
            data->Params()->SetValue(name, params.GetItem(i));
    }
    return ConvertData(data, type);
}

Ref<IjxData> ConvertData(const Ref<IjxData> &data, const QString &type)
{
    if (!data)
        return {};
    const QString has = data->Params()->GetValue(u"data_type"_s).toString();
    if (has == type)
        return data;
    if (has == u"urls" && type == u"projecturls") {
        const QString site = data->Params()->GetValue(u"projecturl"_s).toString();
        if (site.isEmpty())
            throw Exception(tr("Filter \"%1\" is mandatory.").arg(u"projecturl"_s));
        zqScanUtils::TUrlParse base;
        UrlParse(base, site, zqScanUtils::uoResult);
        const auto result = FilteredData(*data, [&](core::InamedValues &row) {
            zqScanUtils::TUrlParse url;
            UrlParse(url, row.GetValue(u"value"_s).toString(), zqScanUtils::uoResult);
            return UrlEntry(url, base, zqScanUtils::ueSameHost);
        });
        result->Params()->SetValue(u"data_type"_s, type);
        return result;
    }
    if (type == u"urls" && TypesFor(type).contains(has))
        return data;
    if (!TypesFor(u"urls"_s).contains(has))
        throw Exception(tr("Unknown data type \"%1\". Expecting \"%2\"").arg(has, type));
    return {};
}

Ref<IjxData> FilteredData(IjxData &data, const std::function<bool(core::InamedValues &row)> &passes)
{
    const auto result = factory()->NewData();
    result->Params()->CopyFrom(data.Params());
    for (auto table = data.FirstTable(); table; table = table->NextTable()) {
        const QString id = table->GetValue(u"ref_id"_s).toString();
        Ref<jxFactory::IjxTable> copy;
        for (auto row = table->FirstRow(); row; row = row->NextRow()) {
            if (id == u"data" && !passes(*row))
                continue;
            if (!copy)
                copy = result->Table(id);
            copy->AddRow()->CopyFrom(row);
        }
    }
    return result;
}

} // namespace jxImport
