#pragma once
#include "platform/objects/Interface.h"

namespace core {

// Typed values of one section, kept in the projects database.
class IDbParams : public virtual IInterface
{
public:
    static constexpr Iid<IDbParams> iid{"{E393F079-86FE-4C67-BA5D-6C5482ECB297}"};
    virtual QVariant Read(const QString &key, const QVariant &missing = {}) const = 0;
    virtual void Write(const QString &key, const QVariant &value) = 0; // commits
};

class IDbStorage : public virtual IInterface
{
public:
    static constexpr Iid<IDbStorage> iid{"{FF123718-153E-4AA4-9929-47F8310AFBE4}"};
    virtual void Configure(const QString &databaseFile) = 0; // first of all, by the host
    virtual QString File() const = 0;
    virtual Ref<IDbParams> Section(const QString &name) = 0;
};

} // namespace core
