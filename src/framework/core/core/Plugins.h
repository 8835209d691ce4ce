#pragma once
// Plug-ins: found by their descriptors at start, loaded by the first call of one of their constructors.
//
//     extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper,
//                                                                   const Ref<IInterface> &context)
//     { return std::make_shared<Collector>(helper); }                                      in the plug-in's library
//
//     for (const auto &helper : core::PluginManager()->Extensions(core::IGarbageCollector::iid))
//         core::create<core::IGarbageCollector>(helper)->CollectGarbage(project);          at its caller
#include "platform/objects/Interface.h"
#include <QIcon>
#include <functional>
#include <optional>

namespace core {

struct PluginSite
{
    bool siteDepended = false; // works on one project, under a lock
    QString filter;            // SQL condition that marks the projects with the tool's service
    QString notExistsMsg, notExistsMsgHeader, notExistsMsgInfo; // page shown when every project is taken
};
struct PluginHelp
{
    int minHelpContext = 0, maxHelpContext = 0; // both included
    QString helpFile, chmPopupTopics;
};

// What the descriptor tells; read once.
class IPluginInfo
{
public:
    QString name; // the tool's key everywhere: look-ups, settings group, log source, stored tasks
    int groupNumber = 0, sortOrder = 0; // group 777 and up: no button on the features bar
    QString shortCaption, longCaption, hint;
    std::optional<PluginSite> site;
    std::optional<PluginHelp> help;

    virtual ~IPluginInfo() = default;
    virtual QIcon Image(const QString &image) const = 0; // "default" is the tool's own; null when there is none
    // Its index in the shared image list "default", to which it is added when first asked for; -1 for none.
    virtual int ImageIndex(const QString &image) const = 0;
};

class IPluginHelper;

// Base of all that plug-ins make.
class IPluginExtension : public virtual IInterface
{
public:
    static constexpr Iid<IPluginExtension> iid{"{31A11616-0FC2-447F-88ED-FF407A3B15C1}"};
    virtual Guid GetIID() const = 0;
    virtual Ref<IPluginHelper> GetPluginHelper() const = 0;
};
using ExtensionConstructor = Ref<IPluginExtension>(const Ref<IPluginHelper> &helper, const Ref<IInterface> &context);

// The attributes of an `Extension` element.
class ExtensionAttributes
{
public:
    explicit ExtensionAttributes(const QMap<QString, QString> *values = nullptr) : m_values(values) {}
    explicit operator bool() const { return m_values; } // false: the plug-in doesn't offer it
    bool Has(const QString &name) const { return m_values && m_values->contains(name); }
    QString Value(const QString &name) const { return m_values ? m_values->value(name) : QString(); }
    bool Flag(const QString &name) const { return Value(name) == "True"; }

private:
    const QMap<QString, QString> *m_values; // live as long as the process
};

// One plug-in, for the whole run.
class IPluginHelper : public virtual IInterface
{
public:
    static constexpr Iid<IPluginHelper> iid{"{C29E02A3-164A-4C66-AC56-95F7EAA60CF3}"};
    virtual bool HasExtension(const Guid &extension) const = 0;
    // A new one each time; none when the plug-in doesn't offer it. Throws when it can't be loaded; what its constructor throws
    // passes.
    virtual Ref<IPluginExtension> CreateExtension(const Guid &extension, const Ref<IInterface> &context = {}) = 0;
    virtual const IPluginInfo &Info() const = 0;
    virtual ExtensionAttributes Extension(const Guid &extension) const = 0;
};

template<class I>
Ref<I> create(const Ref<IPluginHelper> &helper, const Ref<IInterface> &context = {})
{
    return query<I>(helper->CreateExtension(I::iid, context));
}

using PluginOrder = std::function<bool(const IPluginInfo &, const IPluginInfo &)>; // "comes before"

class IPluginManager : public virtual IInterface
{
public:
    static constexpr Iid<IPluginManager> iid{"{C8ADCBAD-ED2D-4BA2-8133-08BF1D41D2E9}"};
    virtual int Count() const = 0;
    virtual Ref<IPluginHelper> ByIndex(int index) const = 0;          // none out of range
    virtual Ref<IPluginHelper> ByName(const QString &name) const = 0; // none when unknown
    // Those that offer the extension, without an order as ByIndex has them; `IPluginExtension::iid`: all that offer any.
    virtual QList<Ref<IPluginHelper>> Extensions(const Guid &extension, const PluginOrder &order = {}) const = 0;
};

// Tells the product variant; callers ask for 2 only.
class IProductVariant : public virtual IInterface
{
public:
    static constexpr Iid<IProductVariant> iid{"{AD38A424-E6C8-40DE-895B-022DE777F86B}"};
    virtual int Variant() const = 0;
};

// An extension that the descriptor's class id makes gets its helper through this.
class IHelperReceiver : public virtual IInterface
{
public:
    static constexpr Iid<IHelperReceiver> iid{"{2DD811FD-F08E-4BC9-A7D9-E015BAC00C8A}"};
    virtual void SetHelper(const Ref<IPluginHelper> &helper) = 0;
};

// The living extensions of all plug-ins.
class IInstanceManager : public virtual IInterface
{
public:
    static constexpr Iid<IInstanceManager> iid{"{B9041550-6FDC-4145-94B5-32E256C957F3}"};
    virtual QList<Ref<IPluginExtension>> Instances(const Guid &extension = IPluginExtension::iid) const = 0;
};

} // namespace core
