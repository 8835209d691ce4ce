#pragma once
// Takes a list (addresses, keywords, competitors) out of another tool's data: the user chooses project, tool and rows.
//
//     const auto params = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
//     params->SetValue("current_project", project);
//     if (const auto data = core::manager<IImportManager>("jxImport")->Import("keywords", params))
//         for (auto row = data->Table("data")->FirstRow(); row; row = row->NextRow())
//             add(row->GetValue("value").toString()); // and what else the tool tells of it: "visits", …
//
// Types: "urls" (any pages), "projecturls" (pages of the project's site), "filenames", "keywords", "competitors",
// "linkstocompetitors", "linkstoproject". What other types can stand for the wanted one is offered as well.
//
// Parameters, all optional:
//   current_project    the dialog begins with it
//   exclude_exporter   name of the exporter that isn't offered for this project: the caller's own list
//   from_plugin, exclude_plugin   the one tool that is asked, the one that isn't, by their plug-ins' names
//   projecturl         address of the site, for "projecturls"
//   direct_import      takes all data of the first tool, without the dialog
//   from_exporter      and then of this exporter
//   project_id         and of this project
// All parameters reach the exporters.
//
// A tool offers its data with a core::IExportExtension; its descriptor names the types: DataTypes="keywords,urls". With
// SingleExporter="True" the first exporter stands for the tool. Of the parameters that come with data, "rows_limited" and
// "rows_count" tell whether filters of the tool left nothing.
//
// Main thread only.
#include "core/NamedValues.h"

namespace jxFactory {
class IjxData;
}

namespace jxImport {

class IImportManager : public virtual IInterface
{
public:
    static constexpr Iid<IImportManager> iid{"{183DB6B4-D6C8-4AAA-ACBD-B703C67FDF73}"};
    // None: cancelled, or no tool has such data. A direct import throws when it fails.
    virtual Ref<jxFactory::IjxData> Import(const QString &type, const Ref<core::InamedValues> &params = {}) = 0;
};

} // namespace jxImport
