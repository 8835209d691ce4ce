#pragma once
// The manager "sendmgr2": hands reports to the online service, which shows them to the user's clients. Any thread.
#include "Sessionxml/Commands.h"
#include "platform/objects/Interface.h"
#include "zqxml/Xml.h"

namespace sendmgr2 {

struct TPublished
{
    zqxml::TXmlDocument Answer; // a package, which may tell of a fault
    QStringList ClientIds;      // the service's, of those who got the report
};

class ISendManager2 : public virtual IInterface
{
public:
    static constexpr Iid<ISendManager2> iid{"{EED6E78F-61F1-49B5-A430-08160DA872A1}"};
    // The request is a package. Waits for the answer, and throws as Sessionxml::Exchange() does.
    virtual TPublished PublishReport(const QString &plugin, const zqxml::TXmlDocument &request, const Sessionxml::TCall &call) = 0;
};

} // namespace sendmgr2
