/*
 * Offers the project's page lists to other tools as export data. A request names the type of data,
 * the project and a root folder, from which one factory makes the exporter for both entry points.
 * Page lists are read through a TmtDat opened for the occasion, while sitemap addresses come
 * straight from the sitemap module.
 */
#include "Headedit/ExportUnit.h"
#include "Headedit/DataModule.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "zqSitemaps/mapExportUnit.h"

namespace Headedit {

using jxFactory::IjxData;

namespace {

class TMTExporter : public Pagelists::TListExporter
{
public:
    TMTExporter(const QString &type, int project, const QString &root) : TListExporter(type, project), m_root(root) {}
    QString GetCaption() const override;
    Ref<IInterface> GetData() override;
    Ref<core::IExporter> GetNext() override;

private:
    Pagelists::PageList read() override;

    const QString m_root;
};

QString TMTExporter::GetCaption() const
{
    // A type that isn't in the map gets an empty caption.
    const QMap<QString, QString> captions{{"filenames", tr("My site")}, {"urls", tr("Competition")},
        {"projecturls", tr("Sitemap Generator")}};
    return captions.value(m_type);
}

// Competitors' pages may be found among those of the sitemap.
Ref<core::IExporter> TMTExporter::GetNext()
{
    // The chain has one step: "urls" leads to "projecturls", which has no successor, nor has
    // "filenames".
    return m_type == "urls" ? std::make_shared<TMTExporter>("projecturls", m_project, QString()) : nullptr;
}

Pagelists::PageList TMTExporter::read()
{
    TmtDat module;
    module.open(m_project);
    // Files are exported only if the site's root lies in the requested folder; otherwise the list
    // is empty. Addresses have no folder and skip this test.
    if (isOfFiles() && !Pagelists::LiesIn(module.site().root, m_root))
        return {};
    return module.list(!isOfFiles());
}

Ref<IInterface> TMTExporter::GetData()
{
    // Sitemap addresses aren't in this module's tables, so this type must be turned aside before
    // the base class handles it.
    return m_type == "projecturls" ? zqSitemaps::GetExportData(m_project) : TListExporter::GetData();
}

std::shared_ptr<TMTExporter> exporterFor(core::InamedValues &request)
{
    return std::make_shared<TMTExporter>(request.GetValue("data_type").toString(), request.GetValue("project_id").toInt(),
        request.GetValue("rootdir").toString());
}

class TMTExportExtension : public core::TPluginExtension<core::IExportExtension>
{
public:
    using TPluginExtension::TPluginExtension;
    Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &values) override { return exporterFor(*values); }
};

} // namespace

Ref<IjxData> GetExportData(const Ref<core::InamedValues> &request)
{
    // Gives the data directly, without the caller having to hold an exporter.
    return query<IjxData>(exporterFor(*request)->GetData());
}

} // namespace Headedit

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Headedit::TMTExportExtension>(helper);
}
