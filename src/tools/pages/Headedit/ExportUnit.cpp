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

class TMTExporter : public Object<core::IExporter>
{
public:
    TMTExporter(const QString &type, int project, const QString &root) : m_type(type), m_project(project), m_root(root) {}
    QString GetName() const override { return {}; }
    QString GetCaption() const override;
    int GetImageIndex() const override { return -1; }
    QIcon GetPicture() const override { return {}; }
    bool HasData() override { return true; }
    Ref<IInterface> GetData() override;
    void Cancel() override { m_cancelled = true; }
    Ref<core::IExporter> GetFirstChild() override { return {}; }
    Ref<core::IExporter> GetNext() override;

    Ref<IjxData> data();

private:
    void add(jxFactory::IjxTable &table, const std::vector<ListedPage> &pages) const;

    const QString m_type;
    const int m_project;
    const QString m_root;
    std::atomic<bool> m_cancelled = false;
};

QString TMTExporter::GetCaption() const
{
    const QMap<QString, QString> captions{{"filenames", tr("My site")}, {"urls", tr("Competition")},
        {"projecturls", tr("Sitemap Generator")}};
    return captions.value(m_type);
}

// Competitors' pages may be found among those of the sitemap.
Ref<core::IExporter> TMTExporter::GetNext()
{
    return m_type == "urls" ? std::make_shared<TMTExporter>("projecturls", m_project, QString()) : nullptr;
}

void TMTExporter::add(jxFactory::IjxTable &table, const std::vector<ListedPage> &pages) const
{
    for (const ListedPage &page : pages) {
        if (m_cancelled)
            return;
        const auto row = table.AddRow();
        row->SetValue("value", page.value);
        row->SetValue("checked", page.checked);
    }
}

Ref<IjxData> TMTExporter::data()
{
    if (m_type == "projecturls")
        return zqSitemaps::GetExportData(m_project);
    const bool files = m_type == "filenames";
    TmtDat module;
    module.open(m_project);
    if (m_cancelled || (files && !module.site().root.startsWith(m_root, Qt::CaseInsensitive)))
        return {};
    std::vector<ListedPage> pages = module.listedPages(!files);
    for (ListedPage &page : pages) {
        if (!files && !page.value.contains("://"))
            page.value.prepend("http://");
    }
    const std::vector<ListedPage> selections = files ? module.selections() : std::vector<ListedPage>();
    if (pages.empty() && selections.empty())
        return {};

    const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
    data->Params()->SetValue("data_type", m_type);
    if (!pages.empty())
        add(*data->Table("data"), pages);
    if (!selections.empty()) {
        data->Params()->SetValue("rootdir", module.site().root);
        data->Params()->SetValue("filemask", module.site().pagesFilter);
        add(*data->Table("selections"), selections);
    }
    return data;
}

Ref<IInterface> TMTExporter::GetData()
{
    m_cancelled = false; // what was cancelled may be asked for again
    return data();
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
    return exporterFor(*request)->data();
}

} // namespace Headedit

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Headedit::TMTExportExtension>(helper);
}
