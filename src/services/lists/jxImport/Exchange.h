#pragma once
// How data gets from a tool's exporter to the type that was asked for.
#include "core/Extensions.h"
#include "framework/contracts/DataConverter.h"
#include "jxFactory/Data.h"
#include <functional>

namespace jxImport {

using jxFactory::IjxData;
using Tools = QList<Ref<core::IPluginHelper>>;

class TjxDataConverter : public Object<IjxDataConverter>
{
public:
    QStringList GetTargets(const QString &source) const override;
    QStringList GetSources(const QString &target) const override;
    Ref<IjxData> Convert(const Ref<IjxData> &data, const QString &target) const override;
};

QStringList TypesFor(const QString &type);                                     // it, and those that can stand for it
QString OfferedType(const core::IPluginHelper &tool, const QStringList &types); // the first that the tool has; empty: none
Ref<core::InamedValues> CopyOf(const Ref<core::InamedValues> &params);

// The first exporter of the tool, asked for the type that it offers.
Ref<core::IExporter> CreateExporter(const Ref<core::IPluginHelper> &tool, const Ref<core::InamedValues> &params,
                                    const QStringList &types);
Ref<core::IExporter> FindExporter(const Ref<core::IExporter> &first, const QString &name);

// The exporter's data as the type; none: there is nothing. Any thread.
Ref<IjxData> GetData(core::IExporter &exporter, core::InamedValues &params, const QString &type);
Ref<IjxData> ConvertData(const Ref<IjxData> &data, const QString &type);

// All tables, but of "data" only the rows that pass.
Ref<IjxData> FilteredData(IjxData &data, const std::function<bool(core::InamedValues &row)> &passes);

} // namespace jxImport
