#pragma once
#include "platform/objects/Interface.h"

namespace core {

// An ordered list of typed values under names; names compare exactly. One thread uses a bag at a time.
class InamedValues : public virtual IInterface
{
public:
    static constexpr Iid<InamedValues> iid{"{18190000-AA97-4369-8E22-EF726B8CC454}"};
    virtual int GetCount() const = 0;
    virtual QString GetName(int index) const = 0; // empty out of range
    virtual QVariant GetItem(int index) const = 0; // throws out of range
    virtual void SetItem(int index, const QVariant &value) = 0;
    virtual QVariant GetValue(const QString &name) const = 0; // Null when there is none
    virtual void SetValue(const QString &name, const QVariant &value) = 0;
    virtual bool CopyFrom(const Ref<IInterface> &source) = 0; // what was there under the same names moves to the end
};

// Options and published values by name. Any thread.
class INamedParams : public virtual IInterface
{
public:
    static constexpr Iid<INamedParams> iid{"{C68894B5-57F1-471F-B5A5-A27D9D065B71}"};
    virtual QVariant GetValue(const QString &name) const = 0; // empty when there is none
    virtual void SetValue(const QString &name, const QVariant &value) = 0;
    virtual bool Exists(const QString &name) const = 0;
};

} // namespace core
