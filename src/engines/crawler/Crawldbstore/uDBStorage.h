#pragma once
// Crawls that outlive the program: one file holds those of several sites.
#include "Crawlopsintf/uScannerInterface.h"

namespace platform {
class Query;
}

namespace Crawldbstore {

// SQL of the owner on the store's table WEBPAGES, and its way to the links. It sees all that the store holds, takes the store's lock,
// and is made lasting or dropped with the rest.
class IInternalDBPageStorage : public virtual IInterface
{
public:
    static constexpr Iid<IInternalDBPageStorage> iid{"{68C73D28-9D89-4E2D-BF21-104C7B3882A1}"};
    virtual void Select(const QString &sql, const QVariantMap &parameters, const std::function<void(const platform::Query &)> &row) = 0;
    virtual void Execute(const QString &sql, const QVariantMap &parameters) = 0;
    virtual void ForEachLink(const std::function<void(const Crawlopsintf::TLink &)> &visit) = 0; // by id, without their texts
    virtual void DeleteLink(int id) = 0;
};

// The store in DB/Scanner_<name>.qdb, which is made when it is missing. What was begun when the program ended is not checked.
// Without a scanner it serves to list, count and clear.
Ref<IPageStorage> CreateDBPageStorage(const QString &name, int siteId, const Ref<IScanner> &scanner);

} // namespace Crawldbstore
