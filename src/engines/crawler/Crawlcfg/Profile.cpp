// The root of all options: the user's profile, from the registry and from the projects database.
#include "Crawlcfg/uConfObjs.h"
#include "core/Corebase.h"
#include "core/StoredSettings.h"
#include "platform/network/Connection.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/OwnFiles.h"
#include <QSet>

namespace Crawlcfg {

namespace {

using platform::Registry;

// Each value goes back to where it came from, and only if it was changed: the others may have been written by somebody else.
class TStoredParams : public TBaseLinkedParams
{
protected:
    // For values set from outside: the name is noted until WriteChanged has stored it. Setting it
    // twice still means one write, with the latest value.
    void SafeSetValue(const QString &name, const QVariant &value) override
    {
        TBaseLinkedParams::SafeSetValue(name, value);
        m_changed += name;
    }

    // For values that come from the store. Naming the base's method goes past the override above,
    // so loading, defaults included, marks nothing as changed and the next flush doesn't write it
    // back.
    void Loaded(const QString &place, const QString &name, const QVariant &value)
    {
        TBaseLinkedParams::SafeSetValue(name, value);
        m_places[name] = place;
    }

    template<class Write> // all of them by their places; when it throws, they count as changed still
    void WriteChanged(Write write)
    {
        QMap<QString, QVariantMap> changed;
        // Sorts the changed values by the place each was loaded from. The host name returns to the
        // host's key, for example, while a name without a noted place goes to m_place.
        for (const QString &name : std::as_const(m_changed))
            changed[m_places.value(name, m_place)][name] = GetOwnValues().value(name);
        write(changed);
        // Reached only if the write didn't throw; clearing earlier would lose the changes for the
        // next attempt.
        m_changed.clear();
    }

    QString m_place; // of values that were not loaded

private:
    QHash<QString, QString> m_places;
    QSet<QString> m_changed;
};

// SafeFlush asks this to decide what to protect, and SafeLoad has its own list of the names it
// passes to readSecret. A new secret must be added to both, or it is stored in one form and read
// as the other.
bool isSecret(const QString &name)
{
    return name == u"HTTP_Password" || name == u"SMTP_Password";
}

class TRegistryConfigParams : public TStoredParams
{
protected:
    void SafeLoad() override
    {
        const QString profiles = zqBase::RegProfilesKey();
        const auto read = [&](const QString &key, const char *name, const QVariant &missing) {
            const QString text = QString::fromLatin1(name);
            Loaded(key, text, Registry::value(key, text, missing));
        };
        // Must come first, as the place of most other values is built from it: with the default,
        // that is the profiles key followed by \default.
        read(profiles, "LastProfile", QStringLiteral("default"));
        read(zqBase::RegHostKey(), "Host", QString());
        read(zqBase::RegUserKey(), "Autologon", true);
        read(zqBase::RegUserKey(), "Username", QString());
        read(zqBase::RegUserKey(), "Timezone", QString());

        m_place = profiles + u'\\' + GetOwnValues().value(QStringLiteral("LastProfile")).toString();
        // The second of each pair is used when the registry has no such value. It isn't written
        // there until somebody sets the option.
        const std::pair<const char *, QVariant> values[] = {
            {"MaxConnections", 60}, {"HTTP_UserAgent", QString()}, {"HTTP_UserAgent_Tag", false},
            {"HTTP_Authentication", false}, {"HTTP_UserName", QString()}, {"Proxy_Mode", int(platform::Connection::Direct)},
            {"Language", 2057}, {"Timeout", 60}, {"RetriesCount", 3}, {"SMTP_Port", 25}, {"SMTP_Authentication", false},
            {"SMTP_UserName", QString()}, {"UseLoadManagerCache", false}, {"MinimizeOnClose", false}, {"OpenExportedReport", false}};
        for (const auto &[name, missing] : values)
            read(m_place, name, missing);
        for (const char *name : {"HTTP_Password", "SMTP_Password"})
            readSecret(QString::fromLatin1(name));
        const QString server = Registry::value(m_place, QStringLiteral("SMTP_Server"), QString()).toString();
        const qsizetype scheme = server.indexOf(u"://");
        Loaded(m_place, QStringLiteral("SMTP_Server"), server.sliced(scheme < 0 ? 0 : scheme + 3));
        readProxies();

        const QString emergency = zqBase::RegEmergencyKey();
        // The default depends on the key: if it exists without an Action the answer is 2, and if
        // there is no key at all, 0.
        read(emergency, "Action", Registry::exists(emergency) ? 2 : 0); // 0 off, 1 automatic, 2 ask first
    }

    void SafeFlush() override
    {
        WriteChanged([](const QMap<QString, QVariantMap> &changed) {
            // All keys are written in one transaction, committed after the last value. An
            // exception on the way skips the commit and, through WriteChanged, leaves all the
            // names marked as changed.
            Registry::Transaction transaction;
            for (const auto &[key, values] : changed.asKeyValueRange()) {
                for (const auto &[name, value] : values.asKeyValueRange())
                    Registry::setValue(key, name, isSecret(name) ? platform::protect(value.toString().toUtf8()) : value);
            }
            transaction.commit();
        });
    }

private:
    // The type of the stored value tells the two forms apart, so SafeFlush has to go on writing
    // bytes. What can't be unprotected is loaded as an empty text, but not marked as changed: the
    // stored bytes stay until a new password is set. An older clear text likewise stays as it is
    // until then.
    void readSecret(const QString &name)
    {
        const QVariant stored = Registry::value(m_place, name); // bytes: protected; a text: older, in the clear
        const bool isProtected = stored.userType() == QMetaType::QByteArray;
        Loaded(m_place, name, isProtected ? QString::fromUtf8(platform::unprotect(stored.toByteArray()).value_or(QByteArray())) : stored.toString());
    }

    void readProxies()
    {
        const auto loaded = [&](const char *name, const QVariant &value) { Loaded(m_place, QString::fromLatin1(name), value); };
        const platform::Connection connection = platform::readConnection(m_place);
        // Browser mode counts as both given and automatic, so its proxies and its script are
        // loaded; Direct is neither.
        const bool given = connection.proxyMode == connection.Manual || connection.proxyMode == connection.Browser;
        const bool automatic = connection.proxyMode == connection.Automatic || connection.proxyMode == connection.Browser;
        const std::pair<const char *, QString> proxies[] = {{"HTTP_Proxy", connection.httpProxy}, {"HTTPS_Proxy", connection.httpsProxy},
                                                            {"FTP_Proxy", connection.ftpProxy}, {"SOCKS_Proxy", connection.socksProxy},
                                                            {"Proxy_Exclude", connection.bypass}};
        for (const auto &[name, proxy] : proxies) {
            if (given)
                loaded(name, proxy);
        }
        // Detection reads as enabled whenever the mode isn't automatic. Manual gives true, false
        // and an empty script; Automatic with detection off and a script in use gives false, true
        // and the script.
        loaded("Proxy_AutoDetect_Enabled", !automatic || connection.detect);
        loaded("Proxy_AutoScript_Enabled", automatic && connection.useScript);
        loaded("Proxy_AutoScript", automatic ? connection.script : QString());
    }
};

class TStorageConfigParams : public TStoredParams
{
public:
    // Fixed, unlike the registry's place, which depends on the profile loaded.
    TStorageConfigParams() { m_place = QStringLiteral("KERNEL/Profile/default"); }

    // Looked for when they are needed: loading all options must not wait for the share on which they lie.
    QVariant GetValue(const QString &name) const override
    {
        const QVariant value = TStoredParams::GetValue(name);
        return isFile(name) ? zqVaxoUtils::ReportFile(value.toString()) : value;
    }

protected:
    // Compares with GetValue, which gives the file found and not the one stored. If the stored
    // file is on a share and a local copy stands in, setting the copy's path again changes
    // nothing; any other path is stored and marked as changed.
    void SafeSetValue(const QString &name, const QVariant &value) override
    {
        if (!isFile(name) || value != GetValue(name)) // a copy that stands in isn't what the user has chosen
            TStoredParams::SafeSetValue(name, value);
    }

    void SafeLoad() override
    {
        const QString user = QStringLiteral("KERNEL/User");
        // Both groups are fetched in one call and come back in the order asked for: 0 is the user,
        // 1 the profile.
        const QList<QVariantMap> groups = core::ReadGroups({{0, user}, {0, m_place}});
        const auto read = [&](const char *name, const QVariant &missing) {
            const QString text = QString::fromLatin1(name);
            Loaded(m_place, text, groups[1].value(text, missing));
        };
        Loaded(user, QStringLiteral("Username"), groups[0].value(QStringLiteral("Username"), QString()));
        // Switches, all off by default, including the two that end in _File. The paths themselves
        // are under the names in Files.
        for (const char *name : {"Rpt_Logo_Enabled", "Rpt_Header_Enabled", "Rpt_Header_File", "Rpt_Footer_Enabled", "Rpt_Footer_File"})
            read(name, false);
        for (const char *name : Files)
            read(name, QString());
    }

    void SafeFlush() override
    {
        WriteChanged([](const QMap<QString, QVariantMap> &changed) { core::WriteGroups(0, changed); });
    }

private:
    // Used for loading and by isFile, so a path added here is also looked for on reading and
    // guarded on setting.
    static constexpr const char *Files[] = {"Rpt_Logo", "Rpt_Header", "Rpt_Footer"};
    static bool isFile(const QString &name) { return std::find(std::begin(Files), std::end(Files), name) != std::end(Files); }
};

// Makes the two stores look like one set of options and holds no values itself. Each call goes to
// the store that has the name, the registry being asked first. That matters for Username, which
// both of them load.
class TPoolConfigParams : public Object<ILinkedParams, core::INamedParams>
{
public:
    QVariant GetValue(const QString &name) const override
    {
        const auto owner = find(name);
        return owner ? owner->GetValue(name) : QVariant();
    }
    // Stricter than its neighbours: an unknown name throws here, while GetValue returns an invalid
    // value and Delete does nothing.
    void SetValue(const QString &name, const QVariant &value) override
    {
        const auto owner = find(name);
        if (!owner)
            throw Exception(QStringLiteral("Options error #1"));
        owner->SetValue(name, value);
    }
    bool Exists(const QString &name) const override { return bool(find(name)); }
    Ref<ILinkedParams> GetParent() const override { return {}; }
    Ref<ILinkedParams> GetOwner(const QString &name) override { return find(name); }
    QVariantMap GetOwnValues() const override
    {
        // The registry's values go in last and replace those of the same name, which gives the
        // same precedence as find.
        QVariantMap values = m_children[1]->GetOwnValues();
        values.insert(m_children[0]->GetOwnValues());
        return values;
    }
    void Delete(const QString &name) override
    {
        if (const auto owner = find(name))
            owner->Delete(name);
    }
    void Clear() override { each([](ILinkedParams &child) { child.Clear(); }); }
    // No names means all of them. The values come through GetValue, so report files appear as they
    // were found; an unknown name gets an invalid value and no owner.
    TSnapshot GetSnapshot(const QStringList &names) override
    {
        TSnapshot snapshot;
        for (const QString &name : names.isEmpty() ? GetOwnValues().keys() : names)
            snapshot[name] = {GetValue(name), find(name)};
        return snapshot;
    }
    bool GetDirty() const override { return m_children[0]->GetDirty() || m_children[1]->GetDirty(); }
    void Load() override { each([](ILinkedParams &child) { child.Load(); }); }
    void Flush() override { each([](ILinkedParams &child) { child.Flush(); }); }

private:
    Ref<ILinkedParams> find(const QString &name) const
    {
        for (const auto &child : m_children) {
            if (child->Exists(name))
                return child;
        }
        return {};
    }
    // Takes a plain function pointer, so the lambdas passed in can't capture anything. The
    // registry has its turn first, and an exception from it ends the round.
    void each(void (*action)(ILinkedParams &)) const
    {
        for (const auto &child : m_children)
            action(*child);
    }

    // The order is the precedence: find takes the first that has the name, and GetOwnValues relies
    // on the same positions.
    const Ref<ILinkedParams> m_children[2] = {std::make_shared<TRegistryConfigParams>(), std::make_shared<TStorageConfigParams>()};
};

class TConfigManager : public core::TBaseManager<IConfigManager>
{
public:
    // Members are initialised before the constructor's body, so the root exists here although it
    // is declared further down. Loading at this point means GetRoot hands out options that are
    // already filled.
    TConfigManager() { m_root->Load(); }
    Ref<ILinkedParams> GetRoot() const override { return m_root; }
    // The new set is handed to the caller; the manager keeps no reference to it.
    Ref<ILinkedParams> CreateLinkedParams(const Ref<ILinkedParams> &parent) const override
    {
        return std::make_shared<TBaseLinkedParams>(parent);
    }

private:
    const Ref<ILinkedParams> m_root = std::make_shared<TPoolConfigParams>();
};

} // namespace
} // namespace Crawlcfg

// C linkage keeps the exported name plain, so it can be looked up by that name. Each call builds a
// new manager, which loads the options anew and shares no unsaved changes with another.
extern "C" Ref<IInterface> CreateConfigManager()
{
    return std::make_shared<Crawlcfg::TConfigManager>();
}
