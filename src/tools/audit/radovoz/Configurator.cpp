/*
 * Keeps two sets of options for a project, those in force and those that the stored results were
 * made with, and moves both to and from the database. Each set is immutable and replaced as a
 * whole under one mutex, so a reader on another thread can go on with the set it took. Saving
 * writes the database first and changes the set in force after that. LoadAll belongs before
 * LoadReference, which fills its gaps from the options in force. The free functions compare and
 * blend such sets, or translate one for the crawler.
 */
#include "radovoz/Configurator.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "radovoz/AuditUtils.h"
#include <QFileInfo>

namespace radovoz {

using namespace Inspectcfg;
using zqVaxoUtils::FtpGroup;

namespace {

const QString ShowFullPath = QStringLiteral("Show Full Path");
const QString FtpFolder = QStringLiteral("FTPStartDir"); // kept apart: in the uploader's group it is the folder that was open last
// ContinueState has the prefix in its own name, and FlushReference puts another before it. It is
// stored as "org_opt_org_opt_ScanButtonState", and LoadReference takes off just one.
const QString ReferencePrefix = QStringLiteral("org_opt_"), ContinueState = QStringLiteral("org_opt_ScanButtonState"),
              OlderScan = QStringLiteral("OlderScan"), Doubt = QStringLiteral("Doubt");

QString hostOf(const QString &url)
{
    // An address that can't be split gives an empty host.
    return platform::withoutWww(platform::splitUrl(url).value_or(platform::UrlParts()).host).toString();
}

} // namespace

QStringList DefaultExclusions()
{
    // A scan must not click advertisements.
    return {"*#", "*#top", "*doubleclick.net/*", "*googleadservices.com/*", "*googlesyndication.com/*", "*google.com/aclk*",
            "*bing.com/aclick*", "*amazon-adsystem.com/*", "*.adnxs.com/*", "*.criteo.com/delivery/*", "*trc.taboola.com/*",
            "*paid.outbrain.com/*"};
}

bool ReachesTheSame(const TAuditOptions &now, const TAuditOptions &then)
{
    const auto reach = [](const TAuditOptions &o) {
        return std::tie(o.ScanLimit, o.ScanDeep, o.ScanLinks, o.AllowScanScript, o.WebPagesExt, o.InitialURL, o.ScanCheckExt, o.ScanAnch,
                        o.Domains, o.Exclude, o.Include, o.IsLocalScan, o.LSBrowDir);
    };
    // IsLocalScan is among the compared values, so by the time the home pages are compared both
    // sets are of local scans. For a scan over the network a different home page doesn't matter.
    return reach(now) == reach(then) && (!now.IsLocalScan || now.LSHomePage == then.LSHomePage);
}

TAuditOptions WithRulesOf(const TAuditOptions &now, TAuditOptions then)
{
    // The ties hold references, so assigning one to the other copies the fields themselves into
    // `then`. A new option by which stored pages are judged has to be added here. One that changes
    // which pages are found belongs in ReachesTheSame.
    const auto rules = [](auto &o) {
        return std::tie(o.WebPagesExt, o.Domains, o.DeepPage, o.SmallPage, o.NewPage, o.OldPage, o.SlowPageSize, o.SlowPageSpeed,
                        o.SlowPageTime, o.MaxLenTitle, o.LenTitleInChar, o.ScanCheckTitle, o.MaxLenKW, o.LenKWInChar, o.ScanCheckKW,
                        o.MaxLenDesc, o.LenDescInChar, o.ScanCheckDesc, o.frmRealInput, o.repIncludeHelp);
    };
    rules(then) = rules(now);
    return then;
}

QString GetFolderURL(const QString &url)
{
    // The path "/x/y.html" becomes "/x/", "/x/" stays as it is, and an empty path becomes "/". An
    // address that can't be split comes back unchanged.
    auto parts = platform::splitUrl(url);
    if (!parts)
        return url;
    parts->path = parts->path.isEmpty() ? QStringView(u"/") : parts->path.first(parts->path.lastIndexOf(u'/') + 1);
    parts->extra = {};
    return platform::joinUrl(*parts);
}

TConfig::TConfig(int project, const QString &initialUrl)
    : m_project(project), m_initialUrl(initialUrl),
      m_scanParams(Crawlcfg::ConfigManager()->CreateLinkedParams(Crawlcfg::ConfigManager()->GetRoot()))
{
    // Even the defaults pass through setOptions, which fills in the address and the host. Both
    // pointers are set from here on, so callers of Options() and Reference() needn't check for
    // null. They share one object until either is replaced.
    setOptions({});
    m_reference = m_options;
}

std::shared_ptr<const TAuditOptions> TConfig::Options() const
{
    const std::lock_guard lock(m_guard);
    return m_options;
}

std::shared_ptr<const TAuditOptions> TConfig::Reference() const
{
    const std::lock_guard lock(m_guard);
    return m_reference;
}

void TConfig::setOptions(TAuditOptions options)
{
    const TAuditOptions defaults;
    options.InitialURL = m_initialUrl;
    options.Host_Name = options.Host_Name.isEmpty() ? hostOf(m_initialUrl) : WithoutFtpScheme(options.Host_Name);
    if (options.ftpCheckAll)
        options.ftpStartFrom = m_initialUrl;
    for (const auto text : std::initializer_list<QString TAuditOptions::*>{&TAuditOptions::locStartFile, &TAuditOptions::FTPStartDir,
                                                                         &TAuditOptions::Host_Port, &TAuditOptions::User_Name}) {
        // An emptied field counts as one that wasn't set: without a locStartFile it is
        // "index.html" again.
        if ((options.*text).isEmpty())
            options.*text = defaults.*text;
    }
    const std::lock_guard lock(m_guard);
    m_options = std::make_shared<const TAuditOptions>(std::move(options));
}

void TConfig::LoadAll()
{
    TAuditOptions options;
    // The group of project 0 holds what is common to all projects. The order of this list is that
    // of the indexes in the next line.
    const QList<QVariantMap> groups = ReadGroups({{0, PluginName}, {m_project, PluginName}, {m_project, FtpGroup}});
    const QVariantMap &global = groups[0], &site = groups[1], &ftp = groups[2];
    TakeValues<TRadovozPluginOptions>(options, global);
    // This option is a member of TAuditOptions itself and not of the three structures it is made
    // of, so reading these would miss it.
    options.ShowFullPath = global.value(ShowFullPath).toBool();
    TakeValues<TRadovozSiteOptions>(options, site);
    static_cast<TRadovozFtpOptions &>(options) = zqVaxoUtils::FtpOptionsOf(ftp);
    // Has to come after the FTP options were assigned as a whole, which would overwrite it. If the
    // site has stored no folder of its own, the uploader's stays.
    options.FTPStartDir = site.value(FtpFolder, options.FTPStartDir).toString();
    setOptions(options);
}

void TConfig::SaveSiteAndFtpOptions(const TRadovozSiteOptions &site, const TRadovozFtpOptions &ftp)
{
    QVariantMap own = ValuesOf(site);
    own[FtpFolder] = ftp.FTPStartDir;
    TAuditOptions options = *Options();
    QVariantMap access = StoredValuesOf(ftp);
    if (!ReadGroup(m_project, FtpGroup).isEmpty()) // one that stays at the top has stored no folder
        access.remove(FtpFolder); // else the uploader opens ours, and the next files go there
    if (ftp.Pass.isEmpty() && options.Pass.isEmpty())
        access.remove("Pass"); // there may be one that only another machine can read, and a backup may take it back there
    // Both groups go into one call, and the options in force follow only when it has succeeded. If
    // it throws, the scan goes on with what it had.
    WriteGroups(m_project, {{PluginName, own}, {FtpGroup, access}});
    static_cast<TRadovozSiteOptions &>(options) = site;
    static_cast<TRadovozFtpOptions &>(options) = ftp;
    setOptions(options);
}

void TConfig::SaveLocalScanOptions(bool isLocalScan, const QString &homePage)
{
    TAuditOptions options = *Options();
    options.IsLocalScan = isLocalScan;
    options.LSHomePage = homePage.trimmed();
    try {
        WriteGroups(m_project, {{PluginName, {{"IsLocalScan", options.IsLocalScan}, {"LSHomePage", options.LSHomePage}}}});
    } catch (const Exception &) {
        // Leaves before setOptions, so the options in force don't show a choice that wasn't
        // stored.
        throw Exception(tr("Configuration saving error. Open the project Options dialog window and check your settings. Some of them may be "
                           "different from those you have made."));
    }
    setOptions(options);
}

void TConfig::SaveShowFullPath(bool show)
{
    WriteGroups(0, {{PluginName, {{ShowFullPath, show}}}});
    TAuditOptions options = *Options();
    options.ShowFullPath = show;
    setOptions(options);
}

void ApplyScanOptions(const TAuditOptions &o, Crawlcfg::ILinkedParams &crawler)
{
    // The home page is split for the crawler: "D:/site/index.html" gives the folder "D:/site/" and
    // the file "index.html". Without a home page the folder has to stay empty, since the slash
    // added to it would make it name a real one.
    const QFileInfo homePage(o.LSHomePage.trimmed());
    // Some values are turned round on the way: when redirects are to be checked (ScanRedir), the
    // crawler is told not to follow them by itself.
    const QVariantMap values = WithCommaTexts({
        {"InitialURL", o.InitialURL},
        {"IgnoreWWW", true}, // most servers send visitors of one name on to the other, where the pages are
        {"Domains", o.Domains},
        {"Exclude", o.Exclude},
        {"Include", o.Include},
        {"CaseSens", o.CaseSens},
        {"WebPagesExt", o.WebPagesExt},
        {"ScanCheckExt", o.ScanCheckExt},
        {"ScanAnch", o.ScanAnch},
        {"http_AutoRedirect", !o.ScanRedir},
        {"AllowScanScript", o.AllowScanScript},
        {"ScriptSearchMask", o.AllowScanScript ? o.ScriptSearchMask() : QStringList()},
        {"ScriptAdvanced", !o.ScriptAdvanced}, // to the crawler it means that the masks are plain texts
        {"ScanLimit", int(o.ScanLimit)},
        {"ScanDeep", o.ScanDeep},
        {"ScanLinks", o.ScanLinks},
        {"StopNeed", o.StopNeed},
        {"StopNeedSize", o.StopNeed ? o.StopNeedSize : -1}, // a size alone switches it on
        {"Timeout", o.Timeout},
        {"RetriesCount", o.RetriesCount},
        {"DownLoadCache", QStringLiteral("default")},
        {"IsLocalScan", o.IsLocalScan},
        {"LSHomePage", homePage.filePath()},
        {"LSStartDir", homePage.filePath().isEmpty() ? QString() : QString(homePage.path() + u'/')},
        {"LSStartFile", homePage.fileName()},
        {"LSBrowDir", o.LSBrowDir},
    });
    for (const auto &[name, value] : values.asKeyValueRange())
        crawler.SetValue(name, value);
}

void TConfig::SetReference(TAuditOptions options)
{
    // FlushReference writes all values of this set to the database, so the password has to be gone
    // before the set is kept.
    options.Pass.clear();
    const std::lock_guard lock(m_guard);
    m_reference = std::make_shared<const TAuditOptions>(std::move(options));
}

TScanState TConfig::LoadReference()
{
    QVariantMap values;
    // The group also holds the options in force, under the same names without the prefix. These
    // are skipped, or they would pass for those of the stored scan.
    const QVariantMap stored = ReadGroup(m_project, PluginName);
    for (const auto &[name, value] : stored.asKeyValueRange()) {
        if (name.startsWith(ReferencePrefix))
            values[name.sliced(ReferencePrefix.size())] = value;
    }
    TAuditOptions reference = *Options(); // what wasn't stored hasn't changed
    TakeValues(reference, values);
    SetReference(reference);
    // What was never stored reads as 0 or as an empty text: the scan reached its end, no page is
    // of an older one, and there is no doubt.
    return {TScanEnd(values.value(ContinueState).toInt()), FromFileDate(values.value(OlderScan).toInt()), values.value(Doubt).toString()};
}

void TConfig::FlushReference(const TScanState &state) const
{
    // The reverse of LoadReference: the state of the scan goes in with the options, and then each
    // name gets the prefix. The date of the older scan is rounded down to an even second.
    QVariantMap values = ValuesOf(*Reference()), stored;
    values[ContinueState] = int(state.End);
    values[OlderScan] = ToFileDate(state.Older);
    values[Doubt] = state.Doubt;
    for (const auto &[name, value] : values.asKeyValueRange())
        stored[ReferencePrefix + name] = value;
    WriteGroups(m_project, {{PluginName, stored}});
}

} // namespace radovoz
