#pragma once
// The settings that all site audits share: each once, with its default, for the settings page and the audit alike.
#include "core/Extensions.h"
#include "core/Fields.h"
#include "core/StoredSettings.h"
#include <QStringList>

namespace Inspectcfg {

inline const QString PluginName = QStringLiteral("Radovoz"); // also the group of its stored values
inline const QString SettingsChannel = QStringLiteral("config::radovoz"); // tells that they were saved

enum TScanLimit { slEntireSite, slDepth, slPages };

struct TAuditGenReg
{
    int DeepPage = 5;        // clicks
    int SmallPage = 5;       // KB
    int NewPage = 1;         // weeks
    int OldPage = 3;         // months
    int SlowPageSize = 2048; // KB
    int SlowPageSpeed = 8;   // of SpeedTable()
    double SlowPageTime = 8.0 / 86400; // days
    int MaxLenTitle = 55, MaxLenDesc = 160, MaxLenKW = 75;
    bool LenTitleInChar = true, LenDescInChar = true, LenKWInChar = false; // else in words

    TScanLimit ScanLimit = slEntireSite;
    int ScanDeep = 10, ScanLinks = 100;
    bool StopNeed = true; // files that are no pages are loaded only up to the next one
    int StopNeedSize = 1; // KB

    bool frmPrompt = false, frmSave = true, frmClear = false, frmUseExist = true, frmRealInput = false;
    bool ch_frmPrompt = false, ch_frmSave = true, ch_frmClear = false, ch_frmUseExist = true; // the boxes, also disabled ones
    bool repIncludeHelp = true;

    bool AllowScanScript = false, ScriptAdvanced = false;
    QStringList ScriptSearchSimple{".htm", ".html", ".css", ".gif", ".jpeg", ".jpg", ".asp", ".jsp", ".php", ".swf", ".cgi", ".dll?", ".exe?"};
    QStringList ScriptSearchAdv{
        R"(([^'"]*(\.html?|\.css|\.gif|\.jpe?g|\.asp|\.jsp|\.php|\.swf|\.cgi|\.dll\?|\.exe\?)[^'"]*)|((https?://|mailto:|ftp://)[^'"]*))"};
    QStringList WebPagesExt{".html", ".htm", ".shtml", ".shtm", ".phtml", ".phtm", ".asp", ".jsp", ".php", ".cfm", ".swf", ".pl"};
    bool ScanBadAfter = true, IgnoreCookies = false;

    QStringList ScriptSearchMask() const; // the list in force

    void fields(auto &&field)
    {
        field("DeepPage", DeepPage);
        field("SmallPage", SmallPage);
        field("NewPage", NewPage);
        field("OldPage", OldPage);
        field("SlowPageSize", SlowPageSize);
        field("SlowPageSpeed", SlowPageSpeed);
        field("SlowPageTime", SlowPageTime);
        field("MaxLenTitle", MaxLenTitle);
        field("MaxLenDesc", MaxLenDesc);
        field("MaxLenKW", MaxLenKW);
        field("LenTitleInChar", LenTitleInChar);
        field("LenDescInChar", LenDescInChar);
        field("LenKWInChar", LenKWInChar);
        field("RBScan", ScanLimit);
        field("ScanLimit", ScanLimit);
        field("ScanDeep", ScanDeep);
        field("ScanLinks", ScanLinks);
        field("StopNeed", StopNeed);
        field("StopNeedSize", StopNeedSize);
        field("frmPrompt", frmPrompt);
        field("frmSave", frmSave);
        field("frmClear", frmClear);
        field("frmUseExist", frmUseExist);
        field("frmRealInput", frmRealInput);
        field("ch_frmPrompt", ch_frmPrompt);
        field("ch_frmSave", ch_frmSave);
        field("ch_frmClear", ch_frmClear);
        field("ch_frmUseExist", ch_frmUseExist);
        field("repIncludeHelp", repIncludeHelp);
        field("AllowScanScript", AllowScanScript);
        field("ScriptAdvanced", ScriptAdvanced);
        field("ScriptSearchSimple", ScriptSearchSimple);
        field("ScriptSearchAdv", ScriptSearchAdv);
        field("WebPagesExt", WebPagesExt);
        field("ScanBadAfter", ScanBadAfter);
        field("IgnoreCookies", IgnoreCookies);
    }
    bool operator==(const TAuditGenReg &) const = default;
};

// Any thread. Both throw; what couldn't be written stays as it was.
TAuditGenReg Registry2Record();
void Record2Registry(const TAuditGenReg &record);

QString PathToRepTpl(); // the folder of the audit's pages and of its report catalogue
QString PlainExpression(QString expression); // without "(?g)": all matches count anyway

struct TSpeed
{
    QString listText, name; // in the settings, in reports
    double kilobytesPerSecond;
};
QList<TSpeed> SpeedTable();
TSpeed ConnectionSpeed(int index); // the nearest one for an index outside the table
QString FormatClock(qint64 seconds); // "26:02:00"

// Settings as they are stored and as the crawler reads them: lists are comma texts.
QVariantMap WithCommaTexts(QVariantMap values);
QVariantMap WithLists(QVariantMap values, const QVariantMap &model); // where the model has a list

template<class Settings>
QVariantMap ValuesOf(const Settings &settings)
{
    return WithCommaTexts(core::readFields(settings));
}
template<class Settings>
void TakeValues(Settings &settings, const QVariantMap &values)
{
    core::writeFields(settings, WithLists(values, core::readFields(settings)));
}

using core::ReadGroup, core::ReadGroups, core::WriteGroups;

// The audit's IPluginConfigurator.
class IInspectcfg : public virtual core::IPluginConfigurator
{
public:
    static constexpr Iid<IInspectcfg> iid{"{BC69C36F-EFEE-4721-BE87-AEFA96211935}"};
    virtual QString ProfileID() const = 0;
    virtual QString ProfileCaption() const = 0;
    virtual TAuditGenReg GetRecord() const = 0; // as stored
    virtual void SaveTo(const QString &last) = 0; // what the page shows
    virtual QString RegRadovoz() const = 0;       // the audit's key in the registry
    virtual QString LastProfile() const = 0;
    virtual void SetLastProfile(const QString &profile) = 0;
    virtual QString GetProjectLastProfile(const QString &projectKey) const = 0; // all projects have the one profile
    virtual void SetProjectLastProfile(const QString &projectKey, const QString &general, const QString &plugin, const QString &profile) = 0;
};

} // namespace Inspectcfg
