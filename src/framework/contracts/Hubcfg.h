#pragma once
// The user's profiles and log-in to the online service, for everybody.
//
//     auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
//     const auto profile = settings->ReadPomviaProfile(settings->LastProfile());
//     platform::fetch({.url = profile.Host, .connection = profile.connection});
//     platform::fetch({.url = "http://www.fennick.test/", .connection = Hubcfg::UserConnection()});
//
// Changes are told on the channel "hubcfg::changes", with a Change as the code.
#include "core/Coreinst.h"
#include "platform/network/Connection.h"
#include "platform/objects/Interface.h"

namespace Hubcfg {

struct THostConfiguration
{
    QString Profile_Name, Profile_Description; // its id and caption
    QString Host;                              // address of the online service
    platform::Connection connection;
    int MaxConnections = 60;
    int Language = 2057; // a locale's number, as the online service wants it
    bool Autoupdate_soft = true, Autoupdate_db = true;
};

struct TUserInfo
{
    QString Name, Password; // the password is kept for the automatic log-in only
    bool Autologon = true;
    QString Timezone;
};

// What the user's reports are branded with. Header and footer are HTML, or with …_File the name of a file that holds it.
struct TReportsConfiguration
{
    bool Rpt_Logo_Enabled = false;
    QString Rpt_Logo{};
    bool Rpt_Header_Enabled = false, Rpt_Header_File = false;
    QString Rpt_Header{};
    bool Rpt_Footer_Enabled = false, Rpt_Footer_File = false;
    QString Rpt_Footer{};
    QString Profile_Name{};

    void fields(auto &&field)
    {
        field("Rpt_Logo_Enabled", Rpt_Logo_Enabled);
        field("Rpt_Logo", Rpt_Logo);
        field("Rpt_Header_Enabled", Rpt_Header_Enabled);
        field("Rpt_Header_File", Rpt_Header_File);
        field("Rpt_Header", Rpt_Header);
        field("Rpt_Footer_Enabled", Rpt_Footer_Enabled);
        field("Rpt_Footer_File", Rpt_Footer_File);
        field("Rpt_Footer", Rpt_Footer);
    }
};

enum LockMode { lmRead, lmWrite };

enum Change { GeneralChange = 1, UserChange = 2 };

// Any thread.
class IHubcfgProvider : public virtual IInterface
{
public:
    static constexpr Iid<IHubcfgProvider> iid{"{79C6E711-3108-4909-A388-DF8A0C265B00}"};
    virtual TUserInfo ReadUser() = 0;
    virtual void WriteUser(const TUserInfo &user) = 0;
    virtual THostConfiguration ReadPomviaProfile(const QString &profile) = 0;
    virtual QString LastProfile() = 0;
    virtual void SetLastProfile(const QString &profile) = 0;
    virtual void WritePomviaProfile(const QString &profile, const THostConfiguration &values) = 0; // but for caption and Host
    virtual TReportsConfiguration ReadReportsProfile(const QString &profile) = 0;
    virtual void WriteReportsProfile(const QString &profile, const TReportsConfiguration &values) = 0;

    // Named profiles below a tool's registry key, as sorted lines "id=caption". The lock waits for other threads, may be nested, and
    // is ended by the thread that took it.
    virtual QStringList LockProfilesList(const QString &key, LockMode mode) = 0;
    virtual void UnLockProfilesList(const QString &key) = 0;
    virtual QString AddProfile(const QString &key, const QString &caption) = 0; // its id; empty unless the newest lock is lmWrite
    virtual void DelProfile(const QString &key, const QString &profile) = 0;    // throws: tools delete their profiles themselves

    virtual QString CorePath() const = 0; // the program folder
    virtual QString RegPomviaRoot() const = 0;
    virtual QString RegHost() const = 0;
    virtual QString RegUser() const = 0;
    virtual QString RegCore() const = 0;
    virtual QString RegProjects() const = 0;

    // What reports have without any branding.
    virtual QString CSSFilename() const = 0;
    virtual QString LogoFilename() const = 0;
    virtual QString Header() const = 0;
    virtual QString Footer() const = 0;
};

inline platform::Connection UserConnection()
{
    const auto settings = core::manager<IHubcfgProvider>(QStringLiteral("Hubcfg"));
    return settings ? settings->ReadPomviaProfile(settings->LastProfile()).connection : platform::Connection();
}

} // namespace Hubcfg
