#pragma once
// Results of page analyses that stay good for some days, on disk. An entry is a folder with an INI file, and side files for large
// texts and lists:
//
//     TAnCache cache(folder);
//     auto &entry = cache.FindItemByID({url, _AnCacheOptimizeType});
//     entry.OnReadItem = [&](TAnCacheItem &item) { return item.ReadBinary(_AnCachePSSection, "Page", source); };
//     if (!entry.ReadCacheItem())
//         …
//
// One thread uses a cache at a time.
#include "platform/system/IniFile.h"
#include <QDateTime>
#include <QMap>
#include <functional>
#include <memory>
#include <vector>

namespace Gradecommon {

inline const QString _AnCacheFolder = QStringLiteral("Cache/Analyser/");
inline const QString _AnCacheOptimizeType = QStringLiteral("Analyser"), _AnCacheDensityType = QStringLiteral("Density");
inline const QString _AnCacheGeneralSection = QStringLiteral("General"), _AnCacheAdvancedSection = QStringLiteral("Advanced");
inline const QString _AnCachePSSection = QStringLiteral("Page Source"), _AnCacheODPSection = QStringLiteral("ODP");
inline const QString _AnCacheExtLnkSection = QStringLiteral("Ext Links Count");
inline const QString _AnCachePRSection = QStringLiteral("Rank details");
inline const QString _AnCacheGooglePR = QStringLiteral("Google PR"), _AnCacheAlexaPR = QStringLiteral("Alexa Traffic Rank");
inline const QString _AnCacheThemeSection = QStringLiteral("Theme"), _AnCacheResultsSection = QStringLiteral("Results");
inline const QString _AnCacheBLSection = QStringLiteral("Back links");
inline const QString _AnCacheThemeBLSection = QStringLiteral("Back links\\Theme");
// Names of user parameters.
inline const QString _AnCacheMYOFFTHEPAGE = QStringLiteral("MYOFFTHEPAGE"), _AnCacheCOMPETITORS = QStringLiteral("COMPETITORS");
inline const QString _AnCacheCOMPONTHEPAGE = QStringLiteral("COMPONTHEPAGE");
inline const QString _AnCacheCOMPOFFTHEPAGE = QStringLiteral("COMPOFFTHEPAGE");

QString aHash(const QString &text);

using TAnParams = QStringList;
class TAnCache;

class TAnCacheItem
{
public:
    using TAnReadWriteCallback = std::function<bool(TAnCacheItem &)>; // false, or an exception: failed
    TAnReadWriteCallback OnReadItem, OnWriteItem;

    TAnCacheItem(const TAnCache &cache, const TAnParams &key); // without a key the cache's own settings
    const QString &Folder() const { return m_folder; }
    const TAnParams &Key() const { return m_key; }
    bool IsEmpty() const;
    void EmptyFolder();
    bool ProcessDeprecated(); // true: it was too old, and is empty now
    bool ReadCacheItem();
    bool WriteCacheItem(bool emptyFirst); // the INI file changes only when the callback says true

    // Within the callbacks.
    bool SectionExists(const QString &section) const { return m_ini.hasSection(section); }
    QString ReadString(const QString &section, const QString &key, const QString &missing = {}) const;
    int ReadInteger(const QString &section, const QString &key, int missing = 0) const;
    double ReadFloat(const QString &section, const QString &key, double missing = 0) const;
    bool ReadBool(const QString &section, const QString &key, bool missing = false) const;
    QDateTime ReadDateTime(const QString &section, const QString &key, const QDateTime &missing = {}) const;
    void WriteString(const QString &section, const QString &key, const QString &value);
    void WriteInteger(const QString &section, const QString &key, int value);
    void WriteFloat(const QString &section, const QString &key, double value);
    void WriteBool(const QString &section, const QString &key, bool value);
    void WriteDateTime(const QString &section, const QString &key, const QDateTime &value);
    // Side files, also in a folder below the entry's. Reading: false when there is nothing, and the value stays as it was.
    bool WriteBinary(const QString &section, const QString &key, const QString &text, const QString &subFolder = {});
    bool ReadBinary(const QString &section, const QString &key, QString &text) const;
    bool WriteStrings(const QString &section, const QString &key, const QStringList &list, const QString &subFolder = {});
    bool ReadStrings(const QString &section, const QString &key, QStringList &list) const;

private:
    QString iniFile() const;
    bool perform(const TAnReadWriteCallback &callback);
    bool writeSideFile(const QString &section, const QString &key, const QString &text, const QString &subFolder,
                       const QString &extension);

    const TAnCache &m_cache;
    const TAnParams m_key;
    QString m_folder;
    platform::IniFile m_ini;
};

class TAnCache
{
public:
    explicit TAnCache(const QString &rootFolder);
    const QString &RootFolder() const { return m_rootFolder; }
    TAnCacheItem &FindItemByID(const TAnParams &key); // made when missing; lives as long as the cache

    int LifeTime = 3; // days
    QMap<QString, QString> UserParams;
    void ReadUserParams(); // these and the life time
    void SaveUserParams(); // throws when that fails
    bool GetUserNameValueB(const QString &name, bool missing) const; // throws when it is no number
    void SetUserNameValueB(const QString &name, bool value);

    void RemoveOutdated() const; // of the pages that nobody has asked for since
    void ClearCache(); // all entries; life time and user parameters stay

private:
    const QString m_rootFolder;
    TAnCacheItem m_root;
    std::vector<std::unique_ptr<TAnCacheItem>> m_items;
};

} // namespace Gradecommon
