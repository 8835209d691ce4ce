// The analyser's lists of pages for other tools: "filenames", "projecturls" and, for anything else, all web pages.
#include "Pagegrader/AnDB.h"
#include "core/Corebase.h"
#include "platform/objects/Text.h"
#include "zqListMgr/Entries.h"

namespace Pagegrader {
namespace {

// Answers one export request. The type of data decides which of the project's two lists is read
// and how m_base limits it.
class TAnExporter : public Pagelists::TListExporter
{
public:
    // The base class is set up first, so isOfFiles can already be asked when m_base picks its
    // value from the request.
    TAnExporter(core::InamedValues &request, int project)
        : TListExporter(request.GetValue("data_type").toString(), project),
          m_base(request.GetValue(isOfFiles() ? "rootdir" : "projecturl").toString())
    {
    }

private:
    Pagelists::PageList read() override
    {
        TANDB data;
        data.open(m_project);
        // Files go out all or none: the project's root has to lie in the requested folder, or the
        // list is empty.
        if (isOfFiles())
            return Pagelists::LiesIn(data.root(), m_base) ? data.list(true) : Pagelists::PageList();
        Pagelists::PageList list = data.list(false);
        // Web pages are sifted one by one, but only for "projecturls" with a site given; otherwise
        // all of them stay.
        if (m_type == u"projecturls" && !m_base.isEmpty())
            std::erase_if(list.pages, [this](const auto &page) { return !zqListMgr::URLIsChild(m_base, page.value); });
        return list;
    }

    const QString m_base; // the folder or site that the pages have to lie in
};

class TAnExportExtension : public core::TPluginExtension<core::IExportExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &request) override
    {
        bool isNumber = false;
        const QVariant project = request->GetValue("project_id");
        const int id = project.toInt(&isNumber);
        // A missing number or one like "12a" is refused here, before it could open a wrong project
        // as 0.
        if (!isNumber)
            throw Exception(tr("\"%1\" is not the number of a project.").arg(project.toString()));
        return std::make_shared<TAnExporter>(*request, id);
    }
};

} // namespace
} // namespace Pagegrader

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Pagegrader::TAnExportExtension>(helper);
}
