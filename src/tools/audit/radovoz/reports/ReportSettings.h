#pragma once
// The rows with which a report tells under which settings its scan ran. No password or log-in is among them.
#include "radovoz/Configurator.h"
#include "radovoz/reports/ReportFile.h"

namespace radovoz {

// A sentence with "%d" or "%s" for its figures. Both are kept, so that the report can say it in its reader's language.
TReportValues FormattedValue(const QByteArray &key, const char *sentence, const QVariantList &arguments);

class TSettingsRows
{
public:
    TSettingsRows(TReportTable &table, const TAuditOptions &options, const Crawlcfg::ILinkedParams &host)
        : m_table(table), m_options(options), m_host(host)
    {
    }

    void AddAllSettings();
    void AddScanSettings();
    void AddLinkSettings();
    void AddProblemSettings();
    void AddMetadataSettings();
    void AddScanConfiguration();

    void AddRadovozSettingsHeader();
    void AddSiteMasks(); // under their header
    void AddCheckExternalSetting();
    void AddCheckAnchorsSetting();
    void AddDeepPageSetting();
    void AddSmallPageSetting();
    void AddNewPageSetting();
    void AddOldPageSetting();
    void AddSlowPageSetting();
    void AddAltSettings();
    void AddSizeSettings();
    void AddOrphanedFilesSettings();
    void AddOrphanedIgnoreMasks();

private:
    void addHeader(const QString &caption);
    void addText(const QString &caption, const QString &value);
    void addOwnFile(const QString &caption, const QString &path);
    void addPhrase(const QString &caption, const QString &phrase); // one of ours
    void addFlag(const QString &caption, bool on);
    void addSentence(const QString &caption, const char *sentence, const QVariantList &arguments);
    void addMasks(const QString &caption, const QStringList &masks);
    QVariant host(const QString &name) const;

    void addInternetSettings();
    void addProxySettings();
    void addBrandingSettings();
    void addCheckSettings();
    void addScanLimitSettings();
    void addPageRules();
    void addFormSettings();
    void addAltCheckSetting();
    void addSizeCheckSetting();
    void addAltIgnoreMasks();
    void addSizeIgnoreMasks();
    void addConnectionSettings();

    TReportTable &m_table;
    const TAuditOptions &m_options;
    const Crawlcfg::ILinkedParams &m_host;
};

} // namespace radovoz
