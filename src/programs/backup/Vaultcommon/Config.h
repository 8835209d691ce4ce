#pragma once
// Vaultconsole.cfg, bags of options, and the names of files.
#include "Vaultcommon/Vaultry.h"
#include "zqxml/Xml.h"

namespace Vaultcommon {

inline const QString StandardConfigFile = QStringLiteral("%COREPATH%/DB/Vaultry/Vaultconsole.cfg");
inline const QString StandardTransactionLog = QStringLiteral("%COREPATH%/DB/Vaultry/Vaultconsole.tl");
inline const QString StandardTemplates = QStringLiteral("%COREPATH%/DB/Vaultry/Vaultconsole.dat");

class TdbmConfig : public Object<IdbmConfig, IdbmConfigEdit>
{
public:
    explicit TdbmConfig(const QString &fileName = {}); // empty when there is no such file
    Ref<InamedValues> GetOptions() override { return m_options; }
    int GetEntityCount() override { return int(entities().size()); }
    Ref<InamedValues> GetEntity(int index) override;
    void DeleteEntity(int index) override;

private:
    zqxml::TXmlNodeSet entities() const;

    zqxml::TXmlDocument m_document;
    Ref<InamedValues> m_options;
};

// The configuration with "transaction_log" and "storage_templates" set. Throws when the file is missing.
Ref<IdbmConfig> CreateStandardConfig(const QString &fileName = StandardConfigFile);
bool HasPendingTransaction(const Ref<IdbmConfig> &config);

Ref<InamedValues> CreateOptions(const QVariantMap &values = {});
// The attributes of an element, which are texts; `owner` is kept alive with them.
Ref<InamedValues> CreateXmlOptions(zqxml::TXmlNode element, const zqxml::TXmlDocument &owner = {});
bool IsYes(const QVariant &value); // true, or any text but an empty one and "NO"

// An absolute path, with %COREPATH% as the program folder and %BACKUPS% as the folder of the backups.
QString ExpandPathMacros(const QString &text, const Ref<InamedValues> &options = {});
// A name with today's date that no file in the folder of the backups has yet.
QString DefaultBackupFileName(const Ref<InamedValues> &options = {});

// One path of an entity's "filemask". The name may hold * and ?; letter case doesn't count.
struct FileMask
{
    QString folder, pattern; // the folder ends in a slash
    bool scanSubdirs = false;

    static QList<FileMask> of(const InamedValues &entity, const QString &attribute = QStringLiteral("filemask"));
    bool hasWildcards() const { return pattern.contains(u'*') || pattern.contains(u'?'); }
    bool matches(const QString &file) const;
    QStringList files() const; // those that exist
    QString relativeName(const QString &file) const; // of a file elsewhere its name alone
};

} // namespace Vaultcommon
