#pragma once
// The options of one audited project, and what the crawler gets of them.
#include "Crawlcfg/uConfObjIntf.h"
#include "Inspectcfg/AuditSettings.h"
#include "zqVaxoUtils/FtpOptions.h"
#include <mutex>

namespace radovoz {

using Inspectcfg::PluginName;
using TRadovozPluginOptions = Inspectcfg::TAuditGenReg; // of all projects
using TRadovozFtpOptions = zqVaxoUtils::TFtpOptions;
using zqVaxoUtils::WithoutFtpScheme;

enum TOrphanSource { osNone, osFtp, osLocal };

QStringList DefaultExclusions();

struct TRadovozSiteOptions
{
    bool ScanCheckExt = true, ScanAnch = true, ScanRedir = true;
    bool ScanCheckAlt = false, ScanCheckSizes = true;
    bool ScanCheckKW = false, ScanCheckTitle = true, ScanCheckDesc = true;
    QStringList Domains{}, Exclude = DefaultExclusions(), Include{};
    QStringList ExclMissAttr{}, ExclMissSizes{}, ExclMissOrphaned{};

    TOrphanSource CheckOrphaned = osNone;
    bool ftpCheckAll = true; // the FTP start folder is that of the initial URL
    QString ftpStartFrom{};
    QString locStartDir{}, locStartFile = QStringLiteral("index.html");

    bool IsLocalScan = false, LSBrowDir = true;
    QString LSHomePage{};
    bool CaseSens = true;
    int Timeout = 60, RetriesCount = 3;

    void fields(auto &&field)
    {
        field("ScanCheckExt", ScanCheckExt);
        field("ScanAnch", ScanAnch);
        field("ScanRedir", ScanRedir);
        field("ScanCheckAlt", ScanCheckAlt);
        field("ScanCheckSizes", ScanCheckSizes);
        field("ScanCheckKW", ScanCheckKW);
        field("ScanCheckTitle", ScanCheckTitle);
        field("ScanCheckDesc", ScanCheckDesc);
        field("Domains", Domains);
        field("Exclude", Exclude);
        field("Include", Include);
        field("ExclMissAttr", ExclMissAttr);
        field("ExclMissSizes", ExclMissSizes);
        field("ExclMissOrphaned", ExclMissOrphaned);
        field("CheckOrphaned", CheckOrphaned);
        field("ftpCheckAll", ftpCheckAll);
        field("ftpStartFrom", ftpStartFrom);
        field("locStartDir", locStartDir);
        field("locStartFile", locStartFile);
        field("IsLocalScan", IsLocalScan);
        field("LSBrowDir", LSBrowDir);
        field("LSHomePage", LSHomePage);
        field("ScanCaseInsens", CaseSens);
        field("CustomTimeOut", Timeout);
        field("CustomRetries", RetriesCount);
    }
    bool operator==(const TRadovozSiteOptions &) const = default;
};

struct TAuditOptions : TRadovozPluginOptions, TRadovozSiteOptions, TRadovozFtpOptions
{
    QString InitialURL{};
    bool ShowFullPath = false; // of all projects

    void fields(auto &&field)
    {
        TRadovozPluginOptions::fields(field);
        TRadovozSiteOptions::fields(field);
        TRadovozFtpOptions::fields(field);
        field("InitialURL", InitialURL);
        field("Show Full Path", ShowFullPath);
    }
    bool operator==(const TAuditOptions &) const = default;
};

// The checks that a page gets only while it is scanned.
inline constexpr bool TRadovozSiteOptions::*ScanChecks[] = {&TRadovozSiteOptions::ScanCheckExt, &TRadovozSiteOptions::ScanAnch,
    &TRadovozSiteOptions::ScanRedir, &TRadovozSiteOptions::ScanCheckAlt, &TRadovozSiteOptions::ScanCheckSizes};

// A stopped scan goes on only with options that let it reach the same pages.
bool ReachesTheSame(const TAuditOptions &now, const TAuditOptions &then);
// `then` with the options by which pages are judged as they are `now`: stored pages follow these without a new scan.
TAuditOptions WithRulesOf(const TAuditOptions &now, TAuditOptions then);

QString GetFolderURL(const QString &url); // cut after the last slash of its path
void ApplyScanOptions(const TAuditOptions &options, Crawlcfg::ILinkedParams &crawler);

enum TScanEnd { StoppedForGood = -1, ReachedItsEnd = 0, MayGoOn = 1 };
struct TScanState // of the stored scan
{
    TScanEnd End = ReachedItsEnd;
    QDateTime Older{}; // the scan that some of its pages are of; invalid: there are none
    QString Doubt{};   // whether it saw the site; mostly empty
    bool operator==(const TScanState &) const = default;
};

// Any thread. What reads or writes the database throws, and then leaves all as it was.
class TConfig
{
public:
    TConfig(int project, const QString &initialUrl); // with the defaults

    // Neither ever changes: a change replaces it.
    std::shared_ptr<const TAuditOptions> Options() const;   // in force
    std::shared_ptr<const TAuditOptions> Reference() const; // that the stored results were made with; without the password
    // The crawler's, above which lie the host's: "HTTP_UserAgent", "Proxy_Mode", "MaxConnections" …
    const Ref<Crawlcfg::ILinkedParams> &GetScanParams() const { return m_scanParams; }

    void LoadAll();
    void SaveSiteAndFtpOptions(const TRadovozSiteOptions &site, const TRadovozFtpOptions &ftp);
    void SaveLocalScanOptions(bool isLocalScan, const QString &homePage);
    void SaveShowFullPath(bool show);

    void SetReference(TAuditOptions options);
    TScanState LoadReference();
    void FlushReference(const TScanState &state) const;

private:
    void setOptions(TAuditOptions options);

    const int m_project;
    const QString m_initialUrl;
    const Ref<Crawlcfg::ILinkedParams> m_scanParams;
    mutable std::mutex m_guard; // of what follows
    std::shared_ptr<const TAuditOptions> m_options, m_reference;
};

} // namespace radovoz
