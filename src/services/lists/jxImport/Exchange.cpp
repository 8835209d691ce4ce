/*
 * Brings data from a tool's exporter to the type that was asked for. CreateExporter asks the tool
 * for the first acceptable type that it offers, and GetData then takes the exporter's data, fills
 * in missing parameters and converts it. The table of conversions alone says which type can stand
 * for which; both the list of acceptable types and the conversion itself go through it by way of
 * TjxDataConverter.
 */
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

// Keeps the rows whose value is on the same host as the "projecturl" parameter, and throws if that
// parameter is empty.
static Ref<IjxData> onlyOfProject(const Ref<IjxData> &data)
{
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
    // FilteredData copied the parameters along with the old type, so the new type is set here, on
    // the copy; the source data keeps its own.
    result->Params()->SetValue(u"data_type"_s, u"projecturls"_s);
    return result;
}

// Each entry is a single step and steps are not chained: "linkstoproject" becomes "urls", but not
// "projecturls". The names are in lower case because Convert lowers what it compares with them.
static constexpr struct
{
    QStringView source, target;
    Ref<IjxData> (*step)(const Ref<IjxData> &) = nullptr; // none: as it is
} conversions[] = {{u"urls", u"projecturls", onlyOfProject}, {u"projecturls", u"urls"}, {u"competitors", u"urls"},
                   {u"linkstocompetitors", u"urls"}, {u"linkstoproject", u"urls"}};

QStringList TjxDataConverter::GetTargets(const QString &source) const
{
    QStringList targets;
    for (const auto &way : conversions) {
        if (way.source == source)
            targets << way.target.toString();
    }
    return targets;
}

QStringList TjxDataConverter::GetSources(const QString &target) const
{
    QStringList sources;
    for (const auto &way : conversions) {
        if (way.target == target)
            sources << way.source.toString();
    }
    return sources;
}

// Gives null for null data and for a pair that is not in the table. Without a step the caller gets
// the same object back, still with its old data_type.
Ref<IjxData> TjxDataConverter::Convert(const Ref<IjxData> &data, const QString &target) const
{
    const QString source = data ? data->Params()->GetValue(u"data_type"_s).toString() : QString();
    for (const auto &way : conversions) {
        if (way.source == source.toLower() && way.target == target.toLower())
            return way.step ? way.step(data) : data;
    }
    return {};
}

// The type itself comes first, so that OfferedType prefers it to a substitute: "projecturls" gives
// "projecturls", "urls".
QStringList TypesFor(const QString &type)
{
    return QStringList{type} + TjxDataConverter().GetSources(type);
}

// The order of types decides, not that of the tool: for "projecturls", "urls" a tool with
// "urls,projecturls" yields "projecturls".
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

// Looks through a whole level before going below it, so a match among the siblings wins over a
// deeper one. A null first exporter ends the recursion.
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
    // Only gaps are filled; what the exporter has set stays. This comes before the conversion,
    // which may need a parameter such as "projecturl".
    for (int i = 0; i < params.GetCount(); ++i) {
        if (const QString name = params.GetName(i); data->Params()->GetValue(name).isNull())
            data->Params()->SetValue(name, params.GetItem(i));
    }
    return ConvertData(data, type);
}

// A type that has no conversions at all throws, while a known type without a way to the wanted one
// gives null, for example "competitors" to "projecturls".
Ref<IjxData> ConvertData(const Ref<IjxData> &data, const QString &type)
{
    if (!data)
        return {};
    const QString has = data->Params()->GetValue(u"data_type"_s).toString();
    if (has == type)
        return data;
    const TjxDataConverter converter;
    if (converter.GetTargets(has).isEmpty())
        throw Exception(tr("Unknown data type \"%1\". Expecting \"%2\"").arg(has, type));
    return converter.Convert(data, type);
}

// The source stays unchanged. The predicate is called once for each row of "data", in order, and
// the import dialog counts on that.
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
            // The table is made with its first kept row, so one that loses all its rows does not
            // get created here.
            if (!copy)
                copy = result->Table(id);
            copy->AddRow()->CopyFrom(row);
        }
    }
    return result;
}

} // namespace jxImport
