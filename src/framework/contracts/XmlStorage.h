#pragma once
// The manager "xmlStorage" keeps XML texts for later, each under the "project::localid" and "sessionxml://request_hash" of a
// request. Any thread.
#include "core/NamedValues.h"

namespace xmlStorage {

class IXmlStorage : public virtual IInterface
{
public:
    static constexpr Iid<IXmlStorage> iid{"{3F6A1C94-52BE-4D07-9B61-E8A0C47D25F3}"};
    // Empty when there is none. Else the request's "report::created_date" becomes the QDateTime at which it was stored.
    virtual QByteArray Load(const Ref<core::INamedParams> &request) = 0;
    virtual void Store(const Ref<core::INamedParams> &request, const QByteArray &xml) = 0;
};

} // namespace xmlStorage
