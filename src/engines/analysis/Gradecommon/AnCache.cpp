#include "Gradecommon/AnCache.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include <QDirIterator>
#include <QUuid>
#include <filesystem>

using namespace Qt::StringLiterals;

namespace Gradecommon {

static const QString IniName = u"analyzer.csh"_s, EmptyItem = u"<EMPTY>"_s;
static const QString CreatedOn = u"Created on"_s, LifeTimeKey = u"Life time"_s, UserParamsKey = u"User params"_s;

QString aHash(const QString &text)
{
    return platform::md5Text(QStringView(text));
}

// Never follows a link out of the folder.
static void removeInside(const QString &folder, QDir::Filters kinds)
{
    if (folder.isEmpty())
        return;
    for (const QFileInfo &entry : QDir(folder).entryInfoList(kinds | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot)) {
        std::error_code ignored;
        std::filesystem::remove_all(entry.filesystemFilePath(), ignored);
    }
}

static QString onOneLine(QString text)
{
    return text.replace(u'\n', QChar(1)).replace(u'\r', QChar(2));
}

static QString withLineBreaks(QString text)
{
    return text.replace(QChar(1), u'\n').replace(QChar(2), u'\r');
}

TAnCacheItem::TAnCacheItem(const TAnCache &cache, const TAnParams &key)
    : m_cache(cache), m_key(key), m_folder(QDir::cleanPath(cache.RootFolder()))
{
    for (int i = 0; i < key.size(); i++)
        m_folder += u'/' + (i ? key[i] : aHash(key[i]));
}

QString TAnCacheItem::iniFile() const
{
    return m_folder + u'/' + IniName;
}

bool TAnCacheItem::IsEmpty() const
{
    return !QFile::exists(iniFile());
}

void TAnCacheItem::EmptyFolder()
{
    removeInside(m_folder, QDir::AllEntries);
}

bool TAnCacheItem::ProcessDeprecated()
{
    if (m_key.isEmpty() || IsEmpty())
        return false;
    const QString written = platform::IniFile(iniFile()).value(_AnCacheGeneralSection, CreatedOn);
    const QDateTime created = QDateTime::fromString(written, Qt::ISODateWithMs);
    constexpr double day = 24 * 60 * 60 * 1000;
    if (created.isValid() && qAbs(created.msecsTo(QDateTime::currentDateTimeUtc())) < m_cache.LifeTime * day)
        return false;
    EmptyFolder();
    return true;
}

bool TAnCacheItem::perform(const TAnReadWriteCallback &callback)
{
    try {
        return callback(*this);
    } catch (const std::exception &) {
        return false; // what can't be cached is worked out again
    }
}

bool TAnCacheItem::ReadCacheItem()
{
    if (ProcessDeprecated() || IsEmpty() || !OnReadItem)
        return false;
    m_ini = platform::IniFile(iniFile());
    return perform(OnReadItem);
}

bool TAnCacheItem::WriteCacheItem(bool emptyFirst)
{
    if (!OnWriteItem)
        return false;
    if (emptyFirst)
        EmptyFolder();
    return perform([this](TAnCacheItem &item) {
        QDir().mkpath(m_folder);
        m_ini = platform::IniFile(iniFile());
        WriteDateTime(_AnCacheGeneralSection, CreatedOn, QDateTime::currentDateTimeUtc());
        if (!OnWriteItem(item))
            return false;
        m_ini.save();
        return true;
    });
}

QString TAnCacheItem::ReadString(const QString &section, const QString &key, const QString &missing) const
{
    return withLineBreaks(m_ini.value(section, key, missing));
}

int TAnCacheItem::ReadInteger(const QString &section, const QString &key, int missing) const
{
    bool good;
    const int value = m_ini.value(section, key).toInt(&good);
    return good ? value : missing;
}

double TAnCacheItem::ReadFloat(const QString &section, const QString &key, double missing) const
{
    bool good;
    const double value = m_ini.value(section, key).toDouble(&good);
    return good ? value : missing;
}

bool TAnCacheItem::ReadBool(const QString &section, const QString &key, bool missing) const
{
    return ReadInteger(section, key, missing);
}

QDateTime TAnCacheItem::ReadDateTime(const QString &section, const QString &key, const QDateTime &missing) const
{
    const QDateTime value = QDateTime::fromString(m_ini.value(section, key), Qt::ISODateWithMs);
    return value.isValid() ? value : missing;
}

void TAnCacheItem::WriteString(const QString &section, const QString &key, const QString &value)
{
    m_ini.setValue(section, key, onOneLine(value));
}

void TAnCacheItem::WriteInteger(const QString &section, const QString &key, int value)
{
    m_ini.setValue(section, key, QString::number(value));
}

void TAnCacheItem::WriteFloat(const QString &section, const QString &key, double value)
{
    m_ini.setValue(section, key, QString::number(value, 'g', QLocale::FloatingPointShortest));
}

void TAnCacheItem::WriteBool(const QString &section, const QString &key, bool value)
{
    WriteInteger(section, key, value);
}

void TAnCacheItem::WriteDateTime(const QString &section, const QString &key, const QDateTime &value)
{
    m_ini.setValue(section, key, value.toString(Qt::ISODateWithMs));
}

bool TAnCacheItem::writeSideFile(const QString &section, const QString &key, const QString &text, const QString &subFolder,
                                 const QString &extension)
{
    return perform([&](TAnCacheItem &) {
        QString name = EmptyItem;
        if (!text.isEmpty()) {
            const QString in = QDir::cleanPath(QString(subFolder).replace(u'\\', u'/'));
            if (in.startsWith(u'/') || in == u".." || in.startsWith(u"../"_s))
                throw Exception(tr("%1 is no folder of the cache").arg(subFolder));
            name = (in.isEmpty() ? in : in + u'/') + QUuid::createUuid().toString() + extension;
            QDir().mkpath(m_folder + u'/' + in);
            platform::writeFile(m_folder + u'/' + name, text.toUtf8());
        }
        if (const QString old = m_ini.value(section, key); !old.isEmpty() && old != EmptyItem)
            QFile::remove(m_folder + u'/' + old); // only now: on a full disk it stays
        m_ini.setValue(section, key, name);
        return true;
    });
}

bool TAnCacheItem::WriteBinary(const QString &section, const QString &key, const QString &text, const QString &subFolder)
{
    return writeSideFile(section, key, text, subFolder, u".bin"_s);
}

bool TAnCacheItem::ReadBinary(const QString &section, const QString &key, QString &text) const
{
    const QString name = m_ini.value(section, key);
    if (name == EmptyItem) {
        text.clear();
        return true;
    }
    QFile file(m_folder + u'/' + name);
    if (name.isEmpty() || !file.open(QIODevice::ReadOnly))
        return false;
    text = QString::fromUtf8(file.readAll());
    return true;
}

bool TAnCacheItem::WriteStrings(const QString &section, const QString &key, const QStringList &list, const QString &subFolder)
{
    QString text;
    for (const QString &item : list)
        text += onOneLine(item) + u'\n';
    return writeSideFile(section, key, text, subFolder, u".lst"_s);
}

bool TAnCacheItem::ReadStrings(const QString &section, const QString &key, QStringList &list) const
{
    QString text;
    if (!ReadBinary(section, key, text))
        return false;
    list = text.split(u'\n');
    list.removeLast(); // what follows the last line's end
    for (QString &item : list)
        item = withLineBreaks(item);
    return true;
}

TAnCache::TAnCache(const QString &rootFolder) : m_rootFolder(rootFolder), m_root(*this, {}) {}

TAnCacheItem &TAnCache::FindItemByID(const TAnParams &key)
{
    auto found = std::find_if(m_items.begin(), m_items.end(), [&](const auto &item) { return item->Key() == key; });
    if (found == m_items.end())
        found = m_items.insert(found, std::make_unique<TAnCacheItem>(*this, key));
    ReadUserParams();
    (*found)->ProcessDeprecated();
    return **found;
}

void TAnCache::ReadUserParams()
{
    LifeTime = 3;
    UserParams.clear();
    m_root.OnReadItem = [this](TAnCacheItem &root) {
        LifeTime = root.ReadInteger(_AnCacheGeneralSection, LifeTimeKey, 3);
        QStringList lines;
        root.ReadStrings(_AnCacheGeneralSection, UserParamsKey, lines);
        for (const QString &line : lines)
            UserParams.insert(line.section(u'=', 0, 0), line.section(u'=', 1));
        return true;
    };
    m_root.ReadCacheItem();
}

void TAnCache::SaveUserParams()
{
    m_root.OnWriteItem = [this](TAnCacheItem &root) {
        root.WriteInteger(_AnCacheGeneralSection, LifeTimeKey, LifeTime);
        QStringList lines;
        for (auto it = UserParams.cbegin(); it != UserParams.cend(); ++it)
            lines += it.key() + u'=' + it.value();
        return root.WriteStrings(_AnCacheGeneralSection, UserParamsKey, lines);
    };
    if (!m_root.WriteCacheItem(false))
        throw Exception(tr("The cache's settings cannot be saved in %1.").arg(m_rootFolder));
}

bool TAnCache::GetUserNameValueB(const QString &name, bool missing) const
{
    const QString value = UserParams.value(name);
    if (value.isEmpty())
        return missing;
    bool good;
    const int number = value.toInt(&good);
    if (!good)
        throw Exception(tr("\"%1\" is not a whole number").arg(value));
    return number & 0xFF;
}

void TAnCache::SetUserNameValueB(const QString &name, bool value)
{
    UserParams.insert(name, value ? u"1"_s : u"0"_s);
}

void TAnCache::RemoveOutdated() const
{
    const QDateTime oldest = QDateTime::currentDateTime().addDays(-LifeTime);
    for (const QFileInfo &page : QDir(m_rootFolder).entryInfoList(QDir::Dirs | QDir::NoSymLinks | QDir::NoDotAndDotDot)) {
        bool isNeeded = false;
        for (QDirIterator files(page.filePath(), QDir::Files, QDirIterator::Subdirectories); files.hasNext() && !isNeeded;)
            isNeeded = files.nextFileInfo().lastModified() > oldest;
        if (!isNeeded)
            QDir(page.filePath()).removeRecursively();
    }
}

void TAnCache::ClearCache()
{
    removeInside(m_rootFolder, QDir::Dirs);
}

} // namespace Gradecommon
