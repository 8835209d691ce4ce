#pragma once
// Projects ("sites") and who works on them.
#include "core/Plugins.h"

namespace core {

// A project. It always tells the present values, however long it is held.
class ISiteGeneric : public virtual IInterface
{
public:
    static constexpr Iid<ISiteGeneric> iid{"{1A32EF70-8161-484B-AA6A-B63860B109BB}"};
    virtual int GetId() const = 0;
    virtual int GetServerId() const = 0; // 0: not on the online service
    virtual QString GetUrl() const = 0;
    virtual QString GetDescription() const = 0;
    virtual QVariant Value(const QString &name) const = 0; // a column of the project's row; Null when empty or unknown
};

// Offered by every project.
class ISiteFolderInfo : public virtual ISiteGeneric
{
public:
    static constexpr Iid<ISiteFolderInfo> iid{"{D224D01A-238B-40A5-AF32-B0E9BD22E39F}"};
    virtual int GetFolderId() const = 0;
    virtual QString GetFolderDescription() const = 0;
};

// A project taken by a plug-in. The last reference frees it; the holder is held weakly.
class ICapturedSiteLock : public virtual IInterface
{
public:
    static constexpr Iid<ICapturedSiteLock> iid{"{D9078CCD-93C5-4433-8FD6-E82B0CA94FFF}"};
    virtual Ref<ISiteGeneric> GetSite() = 0;
    virtual Guid GetHolderIID() const = 0;         // the interface it was taken for: a window's or a task's
    virtual Ref<IInterface> GetHolder() const = 0; // of a window its IPluginFormHelper
    virtual void SetHolder(const Ref<IInterface> &holder) = 0;
};

class ISiteLocks : public virtual IInterface
{
public:
    static constexpr Iid<ISiteLocks> iid{"{C16B080E-1F4E-474F-8DBD-187FB39702E9}"};
    // None while this plug-in holds the project, whatever it was taken for. Different plug-ins don't exclude each other.
    virtual Ref<ICapturedSiteLock> Capture(const Ref<ISiteGeneric> &project, const Ref<IPluginHelper> &helper,
                                           const Guid &extension) = 0;
    virtual Ref<ICapturedSiteLock> Held(const Ref<ISiteGeneric> &project, const Ref<IPluginHelper> &helper) const = 0;
};

class ISiteManager : public virtual IInterface
{
public:
    static constexpr Iid<ISiteManager> iid{"{5F03C9CB-3C57-4EA3-B485-F4A73B6B81A0}"};
    virtual Ref<ISiteLocks> Locks() = 0;
    virtual Ref<ISiteGeneric> ById(int id) = 0;      // none when unknown
    virtual QList<Ref<ISiteGeneric>> Projects() = 0; // by folder description, then description
};

// "projects::overpatched" carries a list of these.
struct ProjectChange
{
    enum Kind { New = 1, Deleted = 2, Changed = 3 };
    int project = 0;
    Kind change = Changed;
    bool operator==(const ProjectChange &) const = default;
};
using ProjectChanges = QList<ProjectChange>; // value.value<core::ProjectChanges>()

} // namespace core
