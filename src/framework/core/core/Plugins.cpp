/*
 * Finds the installed plug-ins through the registry and the descriptors in the library folder,
 * parses each descriptor and hands out one helper per plug-in. The list is built once, by the
 * first question to the manager that needs it; reading descriptors runs no plug-in code, which
 * happens later, when CreateExtension calls a constructor or asks the class table. A missing
 * library or a damaged descriptor costs that plug-in alone and leaves a log entry. After this the
 * list and the parsed attributes stay as they are, so they are read without a lock.
 */
#include "core/Plugins.h"
#include "core/Coreinst.h"
#include "core/Images.h"
#include "core/Managers.h"
#include "platform/objects/ClassTable.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/OnlineService.h"
#include <QFileInfo>
#include <QXmlStreamReader>

namespace core {

namespace {

class PluginInfo : public IPluginInfo
{
public:
    // The descriptor lies beside the library: "/p/Abc.so" loses its last 3 characters and becomes
    // "/p/Abc.plugin.xml". Throws when that can't be read or is damaged, so a finished object has
    // a name.
    explicit PluginInfo(const QString &library) : m_library(library) { read(library.chopped(3) + ".plugin.xml"); }

    QIcon Image(const QString &image) const override
    {
        const QString file = m_images.value(image.toLower());
        // An undeclared image gives a null icon; a declared one is looked for in "images" next to
        // the library.
        return file.isEmpty() ? QIcon() : readPicture(QFileInfo(m_library).path() + "/images/" + file + ".svg");
    }

    int ImageIndex(const QString &image) const override
    {
        // An undeclared image and an absent list both end in -1, which isn't cached, so a later
        // call tries again.
        const auto shared = m_images.contains(image.toLower()) ? GlobalImageLists()->Get("default") : nullptr;
        if (!shared)
            return -1;
        const auto known = m_indices.constFind(image.toLower());
        // The index is kept because a second add would put the same picture into the shared list
        // again.
        return known != m_indices.constEnd() ? *known : *m_indices.insert(image.toLower(), shared->add(Image(image)));
    }

    bool isOffered() const { return !m_needsService || zqBase::HasOnlineService(); }
    const QString &library() const { return m_library; }
    const QHash<Guid, QMap<QString, QString>> &extensions() const { return m_extensions; }

private:
    void read(const QString &fileName);

    const QString m_library;
    bool m_needsService = false;
    QHash<QString, QString> m_images; // by name in lower case
    QHash<Guid, QMap<QString, QString>> m_extensions;
    mutable QHash<QString, int> m_indices;
};

void PluginInfo::read(const QString &fileName)
{
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        throw Exception(tr("The plug-in descriptor %1 cannot be read: %2").arg(fileName, file.errorString()));
    QXmlStreamReader xml(&file);
    while (!xml.atEnd()) {
        // Nesting isn't checked: an element counts wherever it stands, and a second Description
        // overwrites the first.
        if (xml.readNext() != QXmlStreamReader::StartElement)
            continue;
        const QXmlStreamAttributes attributes = xml.attributes();
        // A missing attribute reads as empty text, and through number as 0, like one that is no
        // integer.
        const auto text = [&](const char *attribute) { return attributes.value(QLatin1String(attribute)).toString(); };
        const auto number = [&](const char *attribute) { return text(attribute).toInt(); };
        if (xml.name() == u"Plugin") {
            name = text("Name");
            m_needsService = text("NeedsOnlineService") == u"True";
        } else if (xml.name() == u"Help") {
            help = {number("MinHelpContext"), number("MaxHelpContext"), text("HelpFile"), text("CHMPopupTopics")};
        } else if (xml.name() == u"Description") {
            groupNumber = number("GroupNumber");
            sortOrder = number("SortOrder");
            shortCaption = text("ShortCaption");
            longCaption = text("LongCaption");
            hint = text("Hint");
        } else if (xml.name() == u"WithoutOnlineService" && !zqBase::HasOnlineService()) { // after Description, for a tool that can do less then
            longCaption = text("LongCaption");
            hint = text("Hint");
        } else if (xml.name() == u"Site") {
            site = {text("SiteDepended") == u"True", text("Filter"), text("NotExistsMsg"), text("NotExistsMsgHeader"),
                    text("NotExistsMsgInfo")};
        } else if (xml.name() == u"Image") {
            m_images.insert(text("Name").toLower(), text("ResourceName"));
        } else if (xml.name() == u"Extension") {
            const Guid extension = Guid::parse(text("IID"));
            // The error ends the loop at its next test. What this round still stores goes with the
            // object when the exception below leaves the constructor.
            if (extension.isNull())
                xml.raiseError(tr("The extension %1 has no valid IID").arg(text("Name")));
            // Not stored at all, so HasExtension denies it and CreateExtension returns none.
            if (text("NeedsOnlineService") == u"True" && !zqBase::HasOnlineService())
                continue;
            // The IID is kept as well, so an element with nothing else still makes an entry.
            // Elements with the same IID share one map, in which the later value of an attribute
            // wins.
            for (const auto &attribute : attributes)
                m_extensions[extension].insert(attribute.name().toString(), attribute.value().toString());
        }
    }
    // Asked only after a read without errors, so that this message can't replace the first one.
    if (!xml.hasError() && name.isEmpty())
        xml.raiseError(tr("The plug-in has no name"));
    if (xml.hasError()) {
        throw Exception(tr("The plug-in descriptor %1 is damaged: %2 (line %3)")
                            .arg(fileName, xml.errorString())
                            .arg(xml.lineNumber()));
    }
}

class PluginHelper : public Object<IPluginHelper>
{
public:
    explicit PluginHelper(const QString &library) : m_info(library) {}

    const PluginInfo &Info() const override { return m_info; }
    bool HasExtension(const Guid &extension) const override { return m_info.extensions().contains(extension); }
    ExtensionAttributes Extension(const Guid &extension) const override
    {
        const auto found = m_info.extensions().constFind(extension);
        // Points into the constant map of this helper, so the attributes are valid as long as the
        // helper lives.
        return ExtensionAttributes(found == m_info.extensions().constEnd() ? nullptr : &*found);
    }

    Ref<IPluginExtension> CreateExtension(const Guid &extension, const Ref<IInterface> &context) override
    {
        const auto attributes = Extension(extension);
        if (!attributes)
            return {};
        // Only a direct constructor receives the context; an object from the class table gets no
        // more than the helper.
        const auto made = attributes.Flag("COM") ? fromClassTable(attributes.Value("ClassID"))
                                                 : construct(attributes.Value("DirectConstructor"), context);
        // A constructor may return none, and then there is nothing to register.
        if (made)
            addInstance(extension, made);
        return made;
    }

private:
    // "Library::Name" is found in another library, a bare name in the plug-in's own.
    std::pair<QString, QString> place(const QString &name) const
    {
        const qsizetype colons = name.indexOf(u"::");
        // "Other.so::Make" has its colons at 8 and gives "Other.so" and, from 10 on, "Make".
        return colons < 0 ? std::pair(m_info.library(), name) : std::pair(name.left(colons), name.mid(colons + 2));
    }

    Ref<IPluginExtension> construct(const QString &constructor, const Ref<IInterface> &context)
    {
        const auto [library, name] = place(constructor);
        return platform::exported<ExtensionConstructor>(library, name.toLatin1().constData())(self<IPluginHelper>(), context);
    }

    Ref<IPluginExtension> fromClassTable(const QString &classId)
    {
        const auto [library, id] = place(classId);
        const auto object = platform::createObject(Guid::parse(id), library);
        // Taking the helper is optional: an object without this interface is still returned if it
        // is an extension.
        if (const auto receiver = query<IHelperReceiver>(object))
            receiver->SetHelper(self<IPluginHelper>());
        return query<IPluginExtension>(object);
    }

    const PluginInfo m_info;
};

// What is installed, by file name. The registry also knows plug-ins that lie elsewhere.
QMap<QString, QString> pluginLibraries()
{
    const QString key = zqBase::RegPluginsKey();
    QMap<QString, QString> libraries;
    for (const QString &name : platform::Registry::valueNames(key))
        libraries.insert(name, platform::Registry::value(key, name).toString());
    const QDir folder(platform::libraryFolder());
    for (const QString &descriptor : folder.entryList({"*.plugin.xml"}, QDir::Files)) {
        // ".plugin.xml" has 11 characters, so "Abc.plugin.xml" becomes "Abc.so", listed under
        // "abc.so". Whether that library exists is checked later, by the manager.
        const QString library = descriptor.chopped(11) + ".so";
        QString &listed = libraries[library.toLower()];
        // The library folder wins over a registry entry of the same name. An unchanged path isn't
        // written again; a new one gets an empty entry from the line above and so differs.
        if (listed != folder.filePath(library)) {
            listed = folder.filePath(library);
            platform::remember(key, library.toLower(), listed);
        }
    }
    return libraries;
}

class Manager : public Object<IPluginManager, IProductVariant>
{
public:
    int Variant() const override { return 0; }
    int Count() const override { return int(plugins().size()); }
    // QList::value gives a null reference for an index out of range, negative ones included.
    Ref<IPluginHelper> ByIndex(int index) const override { return plugins().value(index); }

    Ref<IPluginHelper> ByName(const QString &name) const override
    {
        for (const auto &plugin : plugins()) {
            if (plugin->Info().name.compare(name, Qt::CaseInsensitive) == 0)
                return plugin;
        }
        return {};
    }

    QList<Ref<IPluginHelper>> Extensions(const Guid &extension, const PluginOrder &order) const override
    {
        QList<Ref<IPluginHelper>> found = plugins();
        // The base interface stands for no filter at all; it need not appear in a descriptor.
        if (extension != IPluginExtension::iid)
            found.removeIf([&](const auto &plugin) { return !plugin->HasExtension(extension); });
        if (order) {
            // Stable, so plug-ins that the order treats as equal keep their sequence from ByIndex,
            // which is that of the sorted library keys.
            std::stable_sort(found.begin(), found.end(),
                             [&](const auto &a, const auto &b) { return order(a->Info(), b->Info()); });
        }
        return found;
    }

private:
    const QList<Ref<IPluginHelper>> &plugins() const
    {
        // Collected first and logged after call_once: a logger that asked for plug-ins inside it
        // would wait for the very call it runs in. The list is empty for every caller but the one
        // that did the reading.
        QStringList errors; // whoever shows them may ask for plug-ins
        std::call_once(m_read, [&] {
            for (const QString &library : pluginLibraries()) {
                try {
                    if (!QFileInfo::exists(library))
                        throw Exception(tr("The plug-in %1 is missing").arg(library));
                    // A plug-in that needs the absent online service is left out without a log
                    // entry.
                    if (const auto plugin = std::make_shared<PluginHelper>(library); plugin->Info().isOffered())
                        m_plugins.append(plugin);
                } catch (const Exception &error) {
                    errors.append(error.text());
                }
            }
        });
        for (const QString &error : errors)
            logError("Main", error);
        return m_plugins;
    }

    mutable std::once_flag m_read;
    mutable QList<Ref<IPluginHelper>> m_plugins;
};

} // namespace

Ref<IInterface> makePluginManager()
{
    return std::make_shared<Manager>();
}

} // namespace core
