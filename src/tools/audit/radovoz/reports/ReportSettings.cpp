/*
 * Turns the options of a scan, and the values that host() looks up, into rows of name and value in
 * one report table. The public methods pick and order groups of settings; the groups go through a
 * few small writers, which settle the form of a row and append it. Nothing is kept between calls
 * but the table, so the order of calls is the order in the report. A header row stands over the
 * rows added after it, which is why some groups bring their own header and others rely on their
 * caller.
 */
#include "radovoz/reports/ReportSettings.h"
#include "platform/network/Connection.h"
#include "platform/objects/Text.h"
#include "radovoz/AuditUtils.h"

namespace radovoz {

// The first pair is the finished text, and totalRow() relies on that place. The others keep the
// untranslated sentence and its figures: with the key "value", "Not more than %d pages" and 500
// give value "Not more than 500 pages", value_sformat with the sentence itself and
// value_fmt_data_0 with 500.
TReportValues FormattedValue(const QByteArray &key, const char *sentence, const QVariantList &arguments)
{
    TReportValues values{{key + "_sformat", QString::fromUtf8(sentence)}};
    // Both placeholders become the same cut, so figures are filled in by position and a
    // translation has to keep their order. "Less than %d Kb" is cut into "Less than " and " Kb".
    const QStringList pieces = tr(sentence).replace("%s", "%d").split("%d");
    QString text = pieces.first();
    for (qsizetype i = 0; i < arguments.size(); ++i) {
        values.append({key + "_fmt_data_" + QByteArray::number(i), arguments[i]});
        // value() gives an empty string past the last piece, so a translation with too few
        // placeholders gets the remaining figures at its end instead of an index out of range.
        text += arguments[i].toString() + pieces.value(i + 1);
    }
    values.prepend({key, text});
    return values;
}

void TSettingsRows::addHeader(const QString &caption)
{
    m_table.AddRow({{"name", caption}, {"value", QString()}, {"isheader", true}});
}

// An empty value is shown as "-", so that the row doesn't look unfinished. Unlike addPhrase(),
// this sets no isvaluelocalize, as names, masks and numbers have no translation.
void TSettingsRows::addText(const QString &caption, const QString &value)
{
    m_table.AddRow({{"name", caption}, {"value", value.isEmpty() ? QStringLiteral("-") : value}});
}

// Without the way there, which is no client's business.
void TSettingsRows::addOwnFile(const QString &caption, const QString &path)
{
    // Empty parts are skipped so that a closing slash does no harm: "/srv/pages/" gives "pages",
    // and "/srv/logo.png" gives "logo.png". An empty path ends as "-" in addText().
    addText(caption, path.section(u'/', -1, -1, QString::SectionSkipEmpty));
}

// The phrase comes in already translated by tr(); isvaluelocalize marks it as wording that can be
// put into another language.
void TSettingsRows::addPhrase(const QString &caption, const QString &phrase)
{
    m_table.AddRow({{"name", caption}, {"value", phrase}, {"isvaluelocalize", true}});
}

void TSettingsRows::addFlag(const QString &caption, bool on)
{
    addPhrase(caption, on ? tr("Yes") : tr("No"));
}

// The sentence has to come in QT_TR_NOOP and not in tr(), because FormattedValue() translates it
// and also stores the original.
void TSettingsRows::addSentence(const QString &caption, const char *sentence, const QVariantList &arguments)
{
    m_table.AddRow(TReportValues{{"name", caption}, {"isvaluelocalize", true}} + FormattedValue("value", sentence, arguments));
}

// An empty list joins to an empty string, which addText() shows as "-".
void TSettingsRows::addMasks(const QString &caption, const QStringList &masks)
{
    addText(caption, masks.join(u", "));
}

// Callers convert the QVariant themselves; a value that can't be converted turns into 0, false or
// an empty string there.
QVariant TSettingsRows::host(const QString &name) const
{
    return m_host.GetValue(name);
}

// addInternetSettings() has to follow the first header directly, since addCheckSettings() starts
// the Radovoz header and AddSiteMasks() the one of the site. The rows for orphaned files and
// connections therefore stand under the site's header.
void TSettingsRows::AddAllSettings()
{
    addHeader(tr("Sorvane settings"));
    addInternetSettings();
    addCheckSettings();
    addScanLimitSettings();
    addPageRules();
    AddSiteMasks();
    AddOrphanedFilesSettings();
    AddOrphanedIgnoreMasks();
    addConnectionSettings();
}

// The same frame as AddAllSettings(), without the page rules and the settings for orphaned files.
void TSettingsRows::AddScanSettings()
{
    addHeader(tr("Sorvane settings"));
    addInternetSettings();
    addCheckSettings();
    addScanLimitSettings();
    AddSiteMasks();
    addConnectionSettings();
}

void TSettingsRows::AddLinkSettings()
{
    AddRadovozSettingsHeader();
    AddCheckExternalSetting();
    addScanLimitSettings();
    AddSiteMasks();
}

// Adds no header, so its rows fall under the one that the caller added last, or under none.
void TSettingsRows::AddProblemSettings()
{
    AddCheckExternalSetting();
    AddCheckAnchorsSetting();
    addAltCheckSetting();
    addSizeCheckSetting();
    AddMetadataSettings();
    AddSlowPageSetting();
    AddOldPageSetting();
    AddDeepPageSetting();
    addAltIgnoreMasks();
    addSizeIgnoreMasks();
}

void TSettingsRows::AddScanConfiguration()
{
    // The order decides the headers here too: the connection count, the user agent, the proxy and
    // the branding come before addCheckSettings(), which opens the Radovoz header for what follows
    // up to AddSiteMasks().
    addHeader(tr("Sorvane settings"));
    addText(tr("Maximum simultaneous internet connections or tasks"), host("MaxConnections").toString());
    addInternetSettings();
    addBrandingSettings();
    addCheckSettings();
    addFlag(tr("Show domains (for internal links)"), m_options.ShowFullPath);
    addSizeCheckSetting();
    addAltCheckSetting();
    addScanLimitSettings();
    addPageRules();
    addFormSettings();
    addFlag(tr("Include help topics into reports"), m_options.repIncludeHelp);
    addFlag(tr("Rescan bad links before finishing scan"), m_options.ScanBadAfter);
    AddSiteMasks();
    AddOrphanedFilesSettings();
    addText(tr("Local scanning: Home page of local copy"), m_options.LSHomePage);
    addFlag(tr("Local scanning: Web server allows to browse directories"), m_options.LSBrowDir);
    addAltIgnoreMasks();
    addSizeIgnoreMasks();
    AddOrphanedIgnoreMasks();
    addConnectionSettings();
}

void TSettingsRows::addInternetSettings()
{
    addText(tr("User Agent"), host("HTTP_UserAgent").toString());
    addProxySettings();
}

// Not where it stands: clients read these reports.
void TSettingsRows::addProxySettings()
{
    using platform::Connection;
    // A mode other than the three compared below is told as a direct connection.
    const int mode = host("Proxy_Mode").toInt();
    addPhrase(tr("Using proxy"), mode == Connection::Manual ? tr("Yes")
                                 : mode == Connection::Browser ? tr("Yes, use the settings of the system or a browser")
                                 : mode == Connection::Automatic ? tr("Yes, configured automatically") : tr("No, direct connection"));
}

void TSettingsRows::addBrandingSettings()
{
    const bool hasLogo = host("Rpt_Logo_Enabled").toBool();
    addFlag(tr("Use the custom logo"), hasLogo);
    if (hasLogo)
        addOwnFile(tr("Use the custom logo from file"), host("Rpt_Logo").toString());
    // One name yields three keys: "Rpt_Header" reads Rpt_Header_Enabled, Rpt_Header_File and
    // Rpt_Header. The last holds either a path or the text itself, and the _File flag tells which,
    // so a path goes through addOwnFile() and loses its folders. A part that isn't used gets just
    // its "No" row.
    const auto addPart = [this](const QString &name, const QString &used, const QString &fromFile, const QString &fromText) {
        const bool isUsed = host(name + "_Enabled").toBool();
        addFlag(used, isUsed);
        if (isUsed && host(name + "_File").toBool())
            addOwnFile(fromFile, host(name).toString());
        else if (isUsed)
            addText(fromText, host(name).toString());
    };
    addPart("Rpt_Header", tr("Use the custom header"), tr("Header from file"), tr("Header from text line"));
    addPart("Rpt_Footer", tr("Use the custom footer"), tr("Footer from file"), tr("Footer from text line"));
}

void TSettingsRows::AddRadovozSettingsHeader()
{
    addHeader(tr("Radovoz settings"));
}

// Brings the Radovoz header along, so a caller must not add that header itself.
void TSettingsRows::addCheckSettings()
{
    AddRadovozSettingsHeader();
    AddCheckExternalSetting();
    AddCheckAnchorsSetting();
    addFlag(tr("Case sensitive URLs"), m_options.CaseSens);
}

void TSettingsRows::AddCheckExternalSetting()
{
    addFlag(tr("Check external links"), m_options.ScanCheckExt);
}

void TSettingsRows::AddCheckAnchorsSetting()
{
    addFlag(tr("Check anchors"), m_options.ScanAnch);
}

void TSettingsRows::addScanLimitSettings()
{
    const QString caption = tr("Scan Limits");
    // Just the figure of the limit in force is shown: with slPages and ScanLinks 500 the row says
    // "Not more than 500 pages", and ScanDeep goes unmentioned. A value other than these two kinds
    // means the entire site.
    if (m_options.ScanLimit == Inspectcfg::slDepth)
        addSentence(caption, QT_TR_NOOP("Not deeper than %d links away from the initial page"), {m_options.ScanDeep});
    else if (m_options.ScanLimit == Inspectcfg::slPages)
        addSentence(caption, QT_TR_NOOP("Not more than %d pages"), {m_options.ScanLinks});
    else
        addPhrase(caption, tr("Entire site"));
    addFlag(tr("Stop loading when the file size exceeds the limit"), m_options.StopNeed);
    // The size has no meaning while the limit is off, so its row is left out then.
    if (m_options.StopNeed)
        addSentence(tr("Size limit"), QT_TR_NOOP("%d Kb for files other than web pages"), {m_options.StopNeedSize});
}

void TSettingsRows::addPageRules()
{
    AddDeepPageSetting();
    AddSmallPageSetting();
    AddNewPageSetting();
    AddOldPageSetting();
    AddSlowPageSetting();
    AddMetadataSettings();
    // Two rows share this caption: the first says whether scripts are scanned, the second lists
    // the masks, even when the answer is "No".
    addFlag(tr("Script scanning mask"), m_options.AllowScanScript);
    addMasks(tr("Script scanning mask"), m_options.ScriptSearchMask());
}

void TSettingsRows::AddDeepPageSetting()
{
    addSentence(tr("Deep pages"), QT_TR_NOOP("More than %d links away from the initial page"), {m_options.DeepPage});
}

void TSettingsRows::AddSmallPageSetting()
{
    addSentence(tr("Small pages"), QT_TR_NOOP("Less than %d Kb"), {m_options.SmallPage});
}

void TSettingsRows::AddNewPageSetting()
{
    addSentence(tr("New pages"), QT_TR_NOOP("Created not later than %d weeks ago"), {m_options.NewPage});
}

void TSettingsRows::AddOldPageSetting()
{
    addSentence(tr("Old pages"), QT_TR_NOOP("Created earlier than %d months ago"), {m_options.OldPage});
}

void TSettingsRows::AddSlowPageSetting()
{
    // Four arguments for four placeholders, in the order of the sentence. A SlowPageSize of 50
    // gives "50 Kb (51200 bytes)"; 1024LL makes the product 64 bits wide, so a large size can't
    // overflow an int. SlowPageTime is a part of a day, which 86400 turns into seconds.
    addSentence(tr("Slow pages"), QT_TR_NOOP("Page size exceeds %d Kb (%d bytes) (estimated download time %s under %s connection)"),
                {m_options.SlowPageSize, m_options.SlowPageSize * 1024LL, FormatDuration(m_options.SlowPageTime * 86400),
                 Inspectcfg::ConnectionSpeed(m_options.SlowPageSpeed).name});
}

void TSettingsRows::AddMetadataSettings()
{
    // The same number can count characters or words, so the flag picks the sentence: 70 gives "Not
    // more than 70 characters" or "Not more than 70 words".
    const auto addLength = [this](const QString &caption, int most, bool inCharacters) {
        addSentence(caption, inCharacters ? QT_TR_NOOP("Not more than %d characters") : QT_TR_NOOP("Not more than %d words"), {most});
    };
    addLength(tr("TITLE length"), m_options.MaxLenTitle, m_options.LenTitleInChar);
    addLength(tr("META Description length"), m_options.MaxLenDesc, m_options.LenDescInChar);
    addLength(tr("META Keywords length"), m_options.MaxLenKW, m_options.LenKWInChar);
    addFlag(tr("Check TITLE tag"), m_options.ScanCheckTitle);
    addFlag(tr("Check META Description"), m_options.ScanCheckDesc);
    addFlag(tr("Check META Keywords"), m_options.ScanCheckKW);
}

void TSettingsRows::addFormSettings()
{
    addFlag(tr("Suggest filling out forms found"), m_options.frmPrompt);
    addFlag(tr("Save data entered into forms"), m_options.frmSave);
    // The next two rows depend on the answers before them: clearing matters just when data is
    // saved, and using saved data just when it is saved and not cleared before the scan.
    if (m_options.frmSave)
        addFlag(tr("Clear data entered into forms before scan"), m_options.frmClear);
    if (m_options.frmSave && !m_options.frmClear)
        addFlag(tr("Use saved data"), m_options.frmUseExist);
    addFlag(tr("Consider as forms only <FORM> tags with input fields"), m_options.frmRealInput);
}

// Starts a header of its own, so settings that belong under the Radovoz header have to be added
// before this.
void TSettingsRows::AddSiteMasks()
{
    addHeader(tr("Site settings"));
    addMasks(tr("Masks for domains which are considered internal"), m_options.Domains);
    addMasks(tr("Do not scan links which match the following mask(s)"), m_options.Exclude);
    addMasks(tr("Yet scan links which match the following mask(s)"), m_options.Include);
}

void TSettingsRows::AddAltSettings()
{
    addAltCheckSetting();
    addAltIgnoreMasks();
}

void TSettingsRows::AddSizeSettings()
{
    addSizeCheckSetting();
    addSizeIgnoreMasks();
}

void TSettingsRows::addAltCheckSetting()
{
    addFlag(tr("Check missing ALT attributes of images"), m_options.ScanCheckAlt);
}

void TSettingsRows::addSizeCheckSetting()
{
    addFlag(tr("Check missing WIDTH/HEIGHT attributes of images"), m_options.ScanCheckSizes);
}

void TSettingsRows::addAltIgnoreMasks()
{
    addMasks(tr("Masks for URLs to ignore when scanning for images with missing ALT"), m_options.ExclMissAttr);
}

void TSettingsRows::addSizeIgnoreMasks()
{
    addMasks(tr("Masks for URLs to ignore when scanning for images with missing WIDTH/HEIGHT"), m_options.ExclMissSizes);
}

void TSettingsRows::AddOrphanedFilesSettings()
{
    const TOrphanSource source = m_options.CheckOrphaned;
    // A source other than osFtp and osLocal reads "Do not search" and adds no further rows.
    addPhrase(tr("Orphaned files"), source == osFtp ? tr("Search via FTP") : source == osLocal ? tr("Local search") : tr("Do not search"));
    if (source == osFtp) {
        // Keeps what follows the last "@": "user@host" with port 21 becomes "host:21". A name
        // without "@" is taken whole.
        addText(tr("Orphaned files: Server:port"), m_options.Host_Name.section(u'@', -1) + u':' + m_options.Host_Port);
        addText(tr("Orphaned files: User name"), m_options.User_Name);
        addFlag(tr("Orphaned files: Passive mode"), m_options.PassiveMode);
        addText(tr("Orphaned files: Initial directory"), m_options.FTPStartDir);
        addFlag(tr("Orphaned files: Use initial URL"), m_options.ftpCheckAll);
        addText(tr("Orphaned files: URL corresponding to the initial directory on your FTP server"), m_options.ftpStartFrom);
    } else if (source == osLocal) {
        // A folder on the user's own computer, so just its last part is shown, while the FTP
        // folder above is given in full.
        addOwnFile(tr("Orphaned files: Initial directory"), m_options.locStartDir);
        addText(tr("Orphaned files: Default index"), m_options.locStartFile);
    }
}

void TSettingsRows::AddOrphanedIgnoreMasks()
{
    addMasks(tr("Masks for URLs to ignore when scanning for orphaned files"), m_options.ExclMissOrphaned);
}

void TSettingsRows::addConnectionSettings()
{
    // Goes through QString::number() and thus shows 0 as "0", not as the "-" of an empty text.
    addText(tr("Time limit allowed per connection (timeout)"), QString::number(m_options.Timeout));
    addText(tr("Number of attempts to make connection with the remote host"), QString::number(m_options.RetriesCount));
}

} // namespace radovoz
