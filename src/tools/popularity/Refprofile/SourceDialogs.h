#pragma once
// The settings of the two services that list back-links. The dialogs only collect values; after OK the texts are trimmed.
#include "zqScanUtils/UrlApi.h"
#include "zqdlgs/Dialogs.h"

namespace Refprofile {

struct TSourceSettings
{
    QString Login{}, Secret{}; // the index has only a secret, its access token
    int Limit = 1000, KeepDays = 30;
};

class TSourceCfg : public zqdlgs::TdlgSimple3
{
public:
    void accept() override;
    TSourceSettings Settings;

protected:
    TSourceCfg(const QString &name, const TSourceSettings &settings);
    void build(zqScanUtils::IUrlApi &provider, QList<zqStSkinCtrls::FormLine> lines, int leastKeepDays, const QString &info);
};

class TMajesticCfg : public TSourceCfg
{
public:
    TMajesticCfg(const QString &name, const TSourceSettings &settings, zqScanUtils::IUrlApi &provider, bool hideLimit);
};

class TGwtCfg : public TSourceCfg
{
public:
    TGwtCfg(const QString &name, const TSourceSettings &settings, zqScanUtils::IUrlApi &provider);
};

// OK: the user has allowed the access, and the service is to be asked again.
class TfrmVerifyAccount : public zqdlgs::TdlgSimple3
{
public:
    TfrmVerifyAccount(const QString &serviceName, const QString &projectAddress, const QString &verifyHint);
};

} // namespace Refprofile
