#pragma once
// Keeps the data of reports that took long to get: the dashboard's blocks, and the online service's answers. Any thread.
//
//     const auto cache = core::manager<IXmlStorage>("xmlStorage");
//     if (const auto block = cache->Load({{"report::plugin", "Dashboard"}, {"project::localid", project}, {"period", "week"}})) …
//
// All values of a key count, as texts. "project::localid" and "report::plugin" also tell the cleaner whose a block is.
#include "platform/objects/Interface.h"
#include <QDateTime>
#include <QVariantMap>
#include <optional>

namespace xmlStorage {

struct TStoredBlock
{
    QByteArray Data;
    QDateTime Created;
};

class IXmlStorage : public virtual IInterface
{
public:
    static constexpr Iid<IXmlStorage> iid{"{3D6F0C52-7B1A-4E0D-9A57-2C41B8E9F301}"};
    virtual std::optional<TStoredBlock> Load(const QVariantMap &key) = 0;
    virtual void Store(const QVariantMap &key, const QByteArray &data) = 0;
    virtual void Remove(const QVariantMap &key) = 0;
};

class IXmlStorageCleaner : public virtual IInterface
{
public:
    static constexpr Iid<IXmlStorageCleaner> iid{"{3D6F0C53-7B1A-4E0D-9A57-2C41B8E9F301}"};
    virtual void Clean(int project, const QString &plugin = {}) = 0; // without a plug-in those of all
};

} // namespace xmlStorage
