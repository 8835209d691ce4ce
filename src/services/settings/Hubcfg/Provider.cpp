#include "Hubcfg/Hubcfg.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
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

class Provider : public core::TBaseManager<IHubcfgProvider>
{
public:
    TUserInfo ReadUser() override
    {
        const std::lock_guard lock(m_mutex);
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
            if (!user.Autologon)
                m_user->Password.clear();
        }
        tell(UserChange);
    }

    THostConfiguration ReadPomviaProfile(const QString &profile) override
    {
        const QString key = zqBase::RegProfilesKey() + '\\' + profile;
        THostConfiguration read;
        read.Profile_Name = profile;
        read.Profile_Description = Registry::value(key, {}).toString();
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
        return profile.isEmpty() ? "default" : profile;
    }

private:
    std::mutex m_mutex;
    std::optional<TUserInfo> m_user;
};

} // namespace Hubcfg

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Hubcfg::Provider>();
}
