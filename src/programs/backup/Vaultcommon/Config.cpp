/*
 * Holds the options and entities of the backup configuration, and turns macros, masks and dates
 * into file names. Options come as bags behind one interface, kept either in a map or directly in
 * the attributes of an XML element. TdbmConfig uses the second kind for its root and its ENTITY
 * elements, so setting a value changes the document in memory; nothing here writes it to disk.
 * Stored paths keep their macros until ExpandPathMacros resolves them at the point of use.
 */
#include "Vaultcommon/Config.h"
#include "platform/objects/Digits.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Responds.h"
#include "zqBase/Autobackup.h"
#include "zqBase/uKernelConsts.h"
#include "zqFileUtils/uFilesUtils.h"
#include <QLocale>

using namespace Qt::StringLiterals;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace Vaultcommon {
namespace {

// Builds access by index on access by name. A subclass supplies GetCount, GetName, GetValue and
// SetValue; an index out of range throws before a value is touched.
class Options : public Object<InamedValues>
{
public:
    QVariant GetItem(int index) const override { return GetValue(nameAt(index)); }
    void SetItem(int index, const QVariant &value) override { SetValue(nameAt(index), value); }
    bool CopyFrom(const Ref<IInterface> &) override { throw Exception(tr("Not implemented")); }

protected:
    QString nameAt(int index) const
    {
        if (index < 0 || index >= GetCount())
            throw Exception(tr("InamedValues: value index [%1] is out of bounds").arg(index));
        return GetName(index);
    }
};

class TdbmOptions : public Options
{
public:
    int GetCount() const override { return int(m_values.size()); }
    // The map is sorted by its upper-case names, so an index follows the alphabet and may shift
    // when a new name is set.
    QString GetName(int index) const override { return m_values.keys().value(index); }
    QVariant GetValue(const QString &name) const override { return m_values.value(name.toUpper()); }
    void SetValue(const QString &name, const QVariant &value) override { m_values.insert(name.toUpper(), value); }

private:
    QVariantMap m_values;
};

class TdbmXmlOptions : public Options
{
public:
    TdbmXmlOptions(TXmlNode element, const TXmlDocument &owner) : m_element(element), m_owner(owner) {}
    int GetCount() const override { return int(names().size()); }
    QString GetName(int index) const override { return names().value(index); }
    // Overridden because the base class would go through GetValue, which puts the name in upper
    // case. By index, an attribute is read and written under the name it has in the element.
    QVariant GetItem(int index) const override { return read(nameAt(index)); }
    void SetItem(int index, const QVariant &value) override { write(nameAt(index), value); }
    QVariant GetValue(const QString &name) const override { return read(name.toUpper()); }
    void SetValue(const QString &name, const QVariant &value) override { write(name.toUpper(), value); }

private:
    // Put before each text that isn't empty when it is stored, and removed by read(). Just one is
    // removed, so a text that itself begins with this character comes back whole.
    static constexpr QChar TextMark = QChar::ByteOrderMark;

    QStringList names() const
    {
        QStringList found;
        for (auto attribute = m_element.GetAttributes(); attribute; attribute = attribute.GetNext())
            found << attribute.GetName();
        return found;
    }
    QVariant read(const QString &name) const
    {
        if (!m_element.AttributeExists(name))
            return {};
        const QString text = m_element.GetAttrValue(name);
        return text.startsWith(TextMark) ? text.sliced(1) : text;
    }
    void write(const QString &name, const QVariant &value)
    {
        QString text = value.toString();
        // Without this a bool would be stored as "true" or "false", and IsYes takes the text
        // "false" for a yes.
        if (value.typeId() == QMetaType::Bool)
            text = value.toBool() ? u"YES"_s : u"NO"_s;
        else if (value.typeId() == QMetaType::QString && !text.isEmpty())
            text.prepend(TextMark);
        m_element.SetAttrValue(name, text);
    }

    TXmlNode m_element;
    TXmlDocument m_owner;
};

QString backupFolder(const Ref<InamedValues> &options)
{
    QString folder = options ? options->GetValue("backup_root").toString() : QString();
    return folder.isEmpty() ? zqBase::BackupHome() : folder;
}

bool nameMatches(const QString &pattern, const QString &name)
{
    return zqFileUtils::FileMatches(pattern.toLower(), name.toLower());
}

} // namespace

static TXmlDocument readConfig(const QString &fileName)
{
    try {
        return TXmlDocument::CreateFromFile(fileName);
    } catch (const Exception &) {
        throw Exception(tr("File \"Vaultconsole.cfg\" is corrupted. Please delete %1 and start Sorvane again, which brings a new one").arg(fileName));
    }
}

// m_options is built from the root of m_document, so the document has to be declared, and thereby
// initialised, first.
TdbmConfig::TdbmConfig(const QString &fileName)
    : m_document(QFile::exists(fileName) ? readConfig(fileName) : TXmlDocument::CreateFromDoc("<BODY/>"))
    , m_options(CreateXmlOptions(m_document.GetRootNode(), m_document))
{
}

// Collected anew on each call, so indexes move after DeleteEntity: with entity 2 gone, the former
// 3 is the new 2. To delete several, go from the last to the first.
zqxml::TXmlNodeSet TdbmConfig::entities() const
{
    zqxml::TXmlNodeSet found;
    for (const TXmlNode entity : m_document.GetRootNode().Elements("ENTITY"))
        found << entity;
    return found;
}

Ref<InamedValues> TdbmConfig::GetEntity(int index)
{
    // An index out of range finds an empty node, and the caller gets null rather than an
    // exception.
    const TXmlNode entity = entities().value(index, TXmlNode());
    return entity ? CreateXmlOptions(entity, m_document) : nullptr;
}

void TdbmConfig::DeleteEntity(int index)
{
    if (TXmlNode entity = entities().value(index, TXmlNode()))
        entity.Free();
}

Ref<IdbmConfig> CreateStandardConfig(const QString &fileName)
{
    const QString path = ExpandPathMacros(fileName);
    // Checked here because TdbmConfig would quietly start with an empty document when the file is
    // missing.
    if (!QFile::exists(path))
        throw Exception(tr("Unable to find Vaultry configuration file %1!").arg(path));
    const auto config = std::make_shared<TdbmConfig>(path);
    config->GetOptions()->SetValue("transaction_log", StandardTransactionLog);
    config->GetOptions()->SetValue("storage_templates", StandardTemplates);
    return config;
}

bool HasPendingTransaction(const Ref<IdbmConfig> &config)
{
    // An empty option expands to the current folder, which is no file, and so counts as no pending
    // transaction.
    return QFileInfo(ExpandPathMacros(config->GetOptions()->GetValue("transaction_log").toString())).isFile();
}

Ref<InamedValues> CreateOptions(const QVariantMap &values)
{
    const auto options = std::make_shared<TdbmOptions>();
    for (const auto [name, value] : values.asKeyValueRange())
        options->SetValue(name, value);
    return options;
}

Ref<InamedValues> CreateXmlOptions(TXmlNode element, const TXmlDocument &owner)
{
    return std::make_shared<TdbmXmlOptions>(element, owner);
}

bool IsYes(const QVariant &value)
{
    if (value.typeId() == QMetaType::Bool)
        return value.toBool();
    // Anything but a bool is judged by its text, so the number 0 and the text "0" both count as
    // yes, while "no" in any letter case doesn't.
    const QString text = value.toString();
    return !text.isEmpty() && text.compare(u"NO", Qt::CaseInsensitive) != 0;
}

QString ExpandPathMacros(const QString &text, const Ref<InamedValues> &options)
{
    QString path = text;
    // Only texts with macros are written with backslashes; in the user's own paths they are a part of a name.
    const auto expand = [&](const QString &macro, const auto &folder) {
        // The folder comes in as a function so that it is looked up only when its macro occurs.
        if (path.contains(macro, Qt::CaseInsensitive))
            path.replace(u'\\', u'/').replace(macro, folder(), Qt::CaseInsensitive);
    };
    // Must come before %COREPATH%, since the folder of the backups may itself be given with that
    // macro.
    expand(u"%BACKUPS%"_s, [&] { return backupFolder(options); });
    expand(u"%COREPATH%"_s, platform::programFolder);
    // A relative path is taken from the current folder. cleanPath resolves ".." and drops a slash
    // at the end.
    return QDir::cleanPath(QDir::current().absoluteFilePath(path));
}

QString DefaultBackupFileName(const Ref<InamedValues> &options)
{
    const QString today = platform::latinDigits(QLocale().toString(QDate::currentDate(), QLocale::ShortFormat)); // can be typed on any keyboard
    const QString date = zqFileUtils::SafeFileName(today).replace(u'.', u'_');
    const QString folder = ExpandPathMacros(u"%BACKUPS%"_s, options), base = folder + "/sorvane_db_" + date;
    // Asked before the search for a free name, as the first look at a share that is away could
    // hold the program up.
    if (!platform::responds(folder))
        throw Exception(tr("The folder of your backups, %1, doesn't answer.").arg(folder));
    // The second backup of a day gets _1 before the extension, the third _2. The name is only
    // found to be free here, not reserved.
    QString name = base + ".vfm";
    for (int count = 1; QFile::exists(name); ++count)
        name = base + u"_%1.vfm"_s.arg(count);
    return name;
}

QList<FileMask> FileMask::of(const InamedValues &entity, const QString &attribute)
{
    QList<FileMask> masks;
    for (const QString &text : entity.GetValue(attribute).toString().split(u';', Qt::SkipEmptyParts)) {
        const QFileInfo path(ExpandPathMacros(text.trimmed()));
        masks.append({platform::programFile(path.path()) + u'/', path.fileName(), IsYes(entity.GetValue("scansubdirs"))});
    }
    return masks;
}

bool FileMask::matches(const QString &file) const
{
    // The slash at the end of `folder` matters: without it /data/db would also take in
    // /data/db2/x.
    if (!file.startsWith(folder, Qt::CaseInsensitive))
        return false;
    const QString name = file.sliced(folder.size());
    // The pattern is held against the last part of the name only. Without scanSubdirs a slash in
    // the rest means that the file lies too deep.
    return (scanSubdirs || !name.contains(u'/')) && nameMatches(pattern, name.section(u'/', -1));
}

QStringList FileMask::files() const
{
    QStringList found;
    for (const QFileInfo &entry : QDir(folder).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot, QDir::Name)) {
        if (entry.isFile() && nameMatches(pattern, entry.fileName()))
            found << entry.filePath();
        else if (scanSubdirs && entry.isDir() && !entry.isSymLink())
            found << FileMask{entry.filePath() + u'/', pattern, true}.files();
    }
    return found;
}

QString FileMask::relativeName(const QString &file) const
{
    // For a file elsewhere, backslashes are turned first, so that a Windows path such as
    // C:\data\a.db also yields a.db on other systems.
    return file.startsWith(folder, Qt::CaseInsensitive) ? file.sliced(folder.size()) : QString(file).replace(u'\\', u'/').section(u'/', -1);
}

} // namespace Vaultcommon
