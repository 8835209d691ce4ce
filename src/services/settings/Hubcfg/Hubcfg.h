#pragma once
// The user's profiles and log-in to the online service, for everybody.
//
//     auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
//     const auto profile = settings->ReadPomviaProfile(settings->LastProfile());
//     platform::fetch({.url = profile.Host, .connection = profile.connection});
//
// Changes are told on the channel "hubcfg::changes", with a Change as the code.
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
};

} // namespace Hubcfg
