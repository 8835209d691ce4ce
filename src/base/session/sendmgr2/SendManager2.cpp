/*
 * Sends a report as the block "data" of the command "viewer" and reads the client ids from the
 * block "data" of the answer. A fault told by the service is returned in the answer, not thrown.
 */
#include "sendmgr2/SendManager2.h"
#include "Sessionxml/xmlPackages.h"
#include "core/Corebase.h"
#include "platform/objects/Text.h"

namespace sendmgr2 {
namespace {

class TSendManager2 : public core::TBaseManager<ISendManager2>
{
public:
    TPublished PublishReport(const QString &plugin, const zqxml::TXmlDocument &request, const Sessionxml::TCall &call) override
    {
        using namespace Sessionxml;
        TXmlBlocks blocks;
        blocks.Add("data", request);
        TPublished published{Exchange("viewer", blocks, TParams().Add("plugin", plugin), call).blocks.Find("data"), {}};
        // An answer without "data" has neither body nor fault and ends here. A fault without a
        // body passes, and the loop below then finds no clients.
        if (!PackageBody(published.Answer) && !PackageFault(published.Answer))
            throw Exception(tr("The Datacenter has not confirmed the report."));
        for (const zqxml::TXmlNode client : PackageBody(published.Answer).FirstElement("clients").Elements("client"))
            published.ClientIds += client.GetAttrValue("id");
        return published;
    }
};

} // namespace
} // namespace sendmgr2

extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<sendmgr2::TSendManager2>());
}
