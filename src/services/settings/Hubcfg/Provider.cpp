/*
 * Reads and writes the user's log-in and the profiles, mostly as registry values, with the user's
 * name also in the project storage and the report settings in stored settings. Reading the user
 * goes through a copy in memory that one mutex guards; profiles are read afresh on each call.
 * Writers store first and then post a Change, so that a listener who reads again finds the new
 * values. The list of profiles has locks of its own, which stay held between LockProfilesList()
 * and UnLockProfilesList().
 */
#include "Crawlcfg/uConfObjIntf.h"
#include "Hubcfg/ProfileLocks.h"
#include "core/Corebase.h"
#include "core/StoredSettings.h"
#include "framework/contracts/EmailAccounts.h"
#include "framework/contracts/Hubcfg.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/uTools.h"
#include "zqVaxoUtils/OwnFiles.h"
#include "zqVaxoUtils/uzqTools.h"

namespace Hubcfg {

using platform::Registry;

static void tell(Change change)
{
    core::EventManager()->Channel("hubcfg::changes")->Post({}, change);
}

// The user's name also stands in the projects database, which decides: it may have come from another computer.
static Ref<core::IDbParams> userSection()
{
    return core::Storage()->Section("KERNEL/User");
}

// The values are set inside one transaction and belong before its commit. Without the automatic
// log-in the password is removed, so that an earlier one doesn't stay behind.
static void writeRegistry(const TUserInfo &user)
{
    const QString key = zqBase::RegUserKey();
    Registry::Transaction transaction;
    Registry::setValue(key, "Username", user.Name);
    Registry::setValue(key, "Autologon", user.Autologon);
    Registry::setValue(key, "Timezone", user.Timezone);
    if (user.Autologon)
        Registry::setValue(key, "Password", platform::protect(user.Password.toUtf8()));
    else
        Registry::removeValue(key, "Password");
    transaction.commit();
}

static TUserInfo loadUser()
{
    const QString key = zqBase::RegUserKey();
    TUserInfo user{.Name = Registry::value(key, "Username").toString(), .Password = {},
                   .Autologon = Registry::value(key, "Autologon", true).toBool(),
                   .Timezone = Registry::value(key, "Timezone").toString()};
    const QString name = userSection()->Read("Username").toString();
    // Another name in the database means that the registry describes somebody else. The password
    // stays empty here, and writeRegistry() puts this empty one over the other user's; the time
    // zone is kept.
    if (name != user.Name) {
        user.Name = name;
        user.Autologon = true;
        writeRegistry(user);
    } else if (user.Autologon) {
        const auto password = platform::unprotect(Registry::value(key, "Password").toByteArray());
        user.Password = QString::fromUtf8(password.value_or(QByteArray()));
    }
    return user;
}

// The tree of options keeps a copy of the profile; one that is being edited stays as it is.
static void profileChanged()
{
    // Loading again would throw away what is being edited in the tree, hence the question whether
    // its root is dirty. The change is told in either case.
    if (const auto options = Crawlcfg::ConfigManager(); options && !options->GetRoot()->GetDirty())
        options->GetRoot()->Load();
    tell(GeneralChange);
}

static QString profileKey(const QString &profile)
{
    return zqBase::RegProfilesKey() + '\\' + profile;
}

// Does nothing when the profile names no server or when there is an account already, so accounts
// that the user has made are left alone. Exceptions go through to migrateSmtpSettings().
static void importMailServer(const QString &key)
{
    const auto text = [&](const char *name) { return Registry::value(key, name).toString(); };
    if (text("SMTP_Server").isEmpty())
        return;
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    if (!accounts || accounts->Count())
        return;
    // Without a result here the stored text itself is taken as the password further down.
    const auto password = platform::unprotect(Registry::value(key, "SMTP_Password").toByteArray());
    const auto account = accounts->NewAccount();
    // The account exists from NewAccount() on. If filling or saving it throws, the guard deletes
    // it again, so that a later try doesn't find a half-made account and stop at Count(). After
    // Save() the guard is dismissed.
    auto removal = qScopeGuard([&] { account->Delete(); });
    account->Set({.Name = account->Get().Name, .SenderName = text("SMTP_SenderName"), .Address = text("SMTP_SenderAddress"),
                  .Server = zqUtils::StripScheme(text("SMTP_Server")), .Port = Registry::value(key, "SMTP_Port", 25).toInt(),
                  .AuthFlags = Registry::value(key, "SMTP_Authentication", false).toBool() ? jxEMailAccounts::ServerNeedsLogin : 0,
                  .UserName = text("SMTP_UserName"), .Password = password ? QString::fromUtf8(*password) : text("SMTP_Password")});
    accounts->SetDefault(account);
    accounts->Save();
    removal.dismiss();
}

// A profile from before the accounts has one mail server. It becomes the first account, once.
static void migrateSmtpSettings(const QString &key)
{
    if (Registry::value(key, "SMTP_Import", false).toBool())
        return;
    // The mark is set after the import, so a failure leaves it unset. A profile without a mail
    // server gets the mark too and isn't looked at again.
    try {
        importMailServer(key);
        Registry::setValue(key, "SMTP_Import", true);
    } catch (const Exception &) { // the next reading tries again
    }
}

static void writeConnection(const QString &key, const platform::Connection &connection)
{
    const auto write = [&](const char *name, const QVariant &value) { Registry::setValue(key, name, value); };
    // Only the ending that reading adds is cut off, otherwise it would grow by one with each
    // reading and writing. With a tag of " X/1", "Foo X/1" is stored as "Foo", while "Foo" stays
    // whole.
    const QString &agent = connection.userAgent, tag = ' ' + platform::userAgent(); // reading adds it
    write("HTTP_UserAgent", agent.endsWith(tag) ? agent.chopped(tag.size()) : agent);
    // Stored in whole seconds, rounded up: 1500 ms become 2, and 300 ms become 1 rather than 0.
    write("Timeout", int(std::chrono::ceil<std::chrono::seconds>(connection.timeout).count()));
    write("RetriesCount", connection.retries);
    write("Proxy_Mode", connection.proxyMode);
    // Only the values of the chosen mode are written. Those of the other mode stay in the registry
    // and are there again when the user switches back.
    if (connection.proxyMode == connection.Manual) {
        write("HTTP_Proxy", zqUtils::StripScheme(connection.httpProxy));
        write("HTTPS_Proxy", zqUtils::StripScheme(connection.httpsProxy));
        write("FTP_Proxy", zqUtils::StripScheme(connection.ftpProxy));
        write("SOCKS_Proxy", zqUtils::StripScheme(connection.socksProxy));
        write("Proxy_Exclude", connection.bypass);
    } else if (connection.proxyMode == connection.Automatic) {
        write("Proxy_AutoDetect_Enabled", connection.detect);
        write("Proxy_AutoScript_Enabled", connection.useScript);
        write("Proxy_AutoScript", connection.script);
    }
}

class Provider : public core::TBaseManager<IHubcfgProvider>
{
public:
    TUserInfo ReadUser() override
    {
        const std::lock_guard lock(m_mutex);
        // Loaded at the first call; afterwards only WriteUser() changes the copy. If loading
        // throws, m_user stays empty and the next call tries again.
        if (!m_user)
            m_user = loadUser();
        return *m_user;
    }

    void WriteUser(const TUserInfo &user) override
    {
        {
            const std::lock_guard lock(m_mutex);
            userSection()->Write("Username", user.Name);
            writeRegistry(user);
            m_user = user;
            // The copy in memory forgets the password as the registry does, so ReadUser() gives
            // the same now as after a restart.
            if (!user.Autologon)
                m_user->Password.clear();
        }
        // Told after the block has released m_mutex, which isn't recursive: a listener called from
        // here may use ReadUser().
        tell(UserChange);
    }

    THostConfiguration ReadPomviaProfile(const QString &profile) override
    {
        const QString key = profileKey(profile);
        // Comes first, so even a reading can write to the registry and create a mail account.
        migrateSmtpSettings(key);
        THostConfiguration read;
        read.Profile_Name = profile;
        // The caption is the unnamed value of the profile's key, the same one that AddProfile()
        // sets.
        read.Profile_Description = Registry::value(key, {}).toString();
        // The host doesn't depend on the profile, and WritePomviaProfile() stores neither it nor
        // the caption.
        read.Host = zqVaxoUtils::GetHost();
        read.connection = platform::readConnection(key);
        read.MaxConnections = Registry::value(key, "MaxConnections", read.MaxConnections).toInt();
        read.Language = Registry::value(key, "Language", read.Language).toInt();
        read.Autoupdate_soft = Registry::value(key, "Autoupdate", true).toBool();
        read.Autoupdate_db = Registry::value(key, "Autoupdate_DB", true).toBool();
        return read;
    }

    QString LastProfile() override
    {
        const QString profile = Registry::value(zqBase::RegProfilesKey(), "LastProfile").toString();
        // An empty name would make profileKey() end in a backslash, so reading and writing both
        // turn it into "default".
        return profile.isEmpty() ? "default" : profile;
    }

    void SetLastProfile(const QString &profile) override
    {
        Registry::setValue(zqBase::RegProfilesKey(), "LastProfile", profile.isEmpty() ? "default" : profile);
    }

    void WritePomviaProfile(const QString &profile, const THostConfiguration &values) override
    {
        const QString key = profileKey(profile);
        {
            // The block ends the transaction before profileChanged(), which may load the options
            // from the registry again.
            Registry::Transaction transaction;
            writeConnection(key, values.connection);
            Registry::setValue(key, "MaxConnections", values.MaxConnections);
            Registry::setValue(key, "Language", values.Language);
            Registry::setValue(key, "Autoupdate", values.Autoupdate_soft);
            Registry::setValue(key, "Autoupdate_DB", values.Autoupdate_db);
            transaction.commit();
        }
        profileChanged();
    }

    TReportsConfiguration ReadReportsProfile(const QString &profile) override
    {
        TReportsConfiguration read{.Profile_Name = profile};
        core::loadSettings(read, 0, "KERNEL/Profile/" + profile);
        for (QString *file : {&read.Rpt_Logo, &read.Rpt_Header, &read.Rpt_Footer})
            *file = zqVaxoUtils::ReportFile(*file);
        return read;
    }

    void WriteReportsProfile(const QString &profile, const TReportsConfiguration &values) override
    {
        core::saveSettings(values, 0, "KERNEL/Profile/" + profile);
        profileChanged();
    }

    // Returns lines of the form id=caption and leaves the key locked, so each call needs an
    // UnLockProfilesList() from the same thread. A profile without a caption is named by its place
    // in the sorted list, where those with captions count too: "default" and "{A}", both without
    // one, give "default=<default>" and "{A}=Profile1".
    QStringList LockProfilesList(const QString &key, LockMode mode) override
    {
        m_locks.lock(key, mode);
        QStringList lines = Registry::subkeys(key + "\\Profiles");
        lines.sort(Qt::CaseInsensitive);
        for (qsizetype i = 0; i < lines.size(); ++i) {
            const QString caption = Registry::value(key + "\\Profiles\\" + lines[i], {}).toString();
            const bool isDefault = !lines[i].compare("default", Qt::CaseInsensitive);
            lines[i] += '=' + (!caption.isEmpty() ? caption : isDefault ? tr("<default>") : tr("Profile%1").arg(i));
        }
        return lines;
    }

    void UnLockProfilesList(const QString &key) override { m_locks.unlock(key); }

    QString AddProfile(const QString &key, const QString &caption) override
    {
        // The calling thread must hold the list for writing, through LockProfilesList() with the
        // same key. Otherwise nothing is stored and the empty id tells the caller so.
        if (!m_locks.mayWrite(key))
            return {};
        const QString id = Guid::create().toString();
        Registry::setValue(key + "\\Profiles\\" + id, {}, caption);
        return id;
    }

    void DelProfile(const QString &, const QString &) override { throw Exception(tr("Not implemented yet!")); }

    QString CorePath() const override { return platform::programFolder(); }
    QString RegPomviaRoot() const override { return zqBase::RegMainKey(); }
    QString RegHost() const override { return zqBase::RegHostKey(); }
    QString RegUser() const override { return zqBase::RegUserKey(); }
    QString RegCore() const override { return zqBase::RegCoreKey(); }
    QString RegProjects() const override { return zqBase::RegProjectsKey(); }

    QString CSSFilename() const override { return platform::programFile("Templates/default.css"); }
    QString LogoFilename() const override { return zqVaxoUtils::GetLogoFilename(); }
    QString Header() const override { return {}; }
    QString Footer() const override { return tr("This report was made with Sorvane."); }

private:
    ProfileLocks m_locks;
    // Guards m_user and the order of writing in WriteUser(). The profile locks have their own
    // mutex, so waiting for a list doesn't hold up ReadUser().
    std::mutex m_mutex;
    std::optional<TUserInfo> m_user;
};

} // namespace Hubcfg

// C linkage keeps the exported name unmangled, so it can be looked up by name.
extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Hubcfg::Provider>();
}
