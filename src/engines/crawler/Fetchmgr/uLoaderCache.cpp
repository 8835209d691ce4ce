/*
 * Keeps loaded pages in one folder, a head file and a body file for each key, and a catalogue with
 * the digest of both. The constructor reads the catalogue into memory; FindItem looks a key up
 * there, reads the two files and hands them out only if the digest still fits. WriteItem replaces
 * files and entry at once but leaves the catalogue to a later save, at the latest in the
 * destructor. One mutex covers entries and files, so a reader never meets a half-replaced pair.
 */
#include "Fetchmgr/uLoaderCache.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/system/Files.h"
#include <QDir>
#include <QStringBuilder>
#include <QXmlStreamReader>

namespace Fetchmgr {

// Each part is hashed first, so bytes that move from the end of the head to the start of the body
// change the result.
static QString digestOf(const QByteArray &head, const QByteArray &body)
{
    return platform::md5Text(QByteArrayView(platform::md5Text(head).toLatin1() + platform::md5Text(body).toLatin1()));
}

// Not forced to the disk, which would cost more than the load: what a crash leaves behind is told by its digest.
static void writeQuickly(const QString &name, const QByteArray &bytes)
{
    QFile file(name);
    if (file.open(QIODevice::WriteOnly))
        file.write(bytes);
}

static QByteArray readIfThere(const QString &name)
{
    QFile file(name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

TLoaderCache::TLoaderCache(const QString &folder) : m_folder(folder)
{
    QDir().mkpath(folder);
    readCatalogue();
    m_saved.start();
}

TLoaderCache::~TLoaderCache()
{
    try {
        saveCatalogue();
    } catch (const Exception &) {
        // Without it the pages are loaded again.
    }
}

QString TLoaderCache::MakeKey(const QString &url, const QByteArray &requestBody, const QByteArray &requestHead)
{
    // The address goes in as UTF-16, two bytes a unit: 20 units give 40 bytes. Body and head
    // follow, so the same address with other form fields has another key.
    return platform::md5Text(QByteArrayView(QByteArray(reinterpret_cast<const char *>(url.utf16()), url.size() * 2) + requestBody + requestHead));
}

std::optional<TCacheItem> TLoaderCache::FindItem(const QString &key) const
{
    const std::lock_guard lock(m_guard);
    const auto entry = m_entries.find(key);
    if (entry == m_entries.end())
        return {};
    const QByteArray head = readIfThere(file(key % u".resphead"));
    TCacheItem item{.interrupted = entry->interrupted, .location = entry->location, .timestamp = entry->timestamp};
    item.body = readIfThere(file(key % u".respbody"));
    // A missing file reads as empty and so fails here too, unless that part was empty when it was
    // written.
    if (digestOf(head, item.body) != entry->digest)
        return {};
    item.head.lines = head.split('\n');
    return item;
}

void TLoaderCache::WriteItem(const QString &key, const TCacheItem &item)
{
    QList<QByteArray> lines = item.head.lines;
    lines.removeIf([](const QByteArray &line) { return line.toLower().startsWith("set-cookie:"); }); // as good as a password
    const QByteArray head = lines.join('\n');
    const std::lock_guard lock(m_guard);
    writeQuickly(file(key % u".resphead"), head);
    writeQuickly(file(key % u".respbody"), item.body);
    // A new key gets an entry without a valid time, which is then set; a known key keeps its first
    // one.
    Entry &entry = m_entries[key];
    if (!entry.timestamp.isValid())
        entry.timestamp = QDateTime::currentDateTime();
    entry.interrupted = item.interrupted;
    entry.location = item.location;
    entry.digest = digestOf(head, item.body);
    m_changed = true;
    // Writes 3 and 8 seconds after the last save only set m_changed; one after 12 seconds saves
    // all three.
    if (m_saved.hasExpired(10'000)) {
        try {
            saveCatalogue();
        } catch (const Exception &) {
            m_saved.restart(); // the page itself was loaded; the catalogue is tried again later
        }
    }
}

void TLoaderCache::ClearCache()
{
    const std::lock_guard lock(m_guard);
    m_entries.clear();
    m_changed = true;
    // The catalogue goes first: if the deletion is cut short, the files left over have no entry
    // and are not found.
    saveCatalogue();
    QDir folder(m_folder);
    for (const QString &name : folder.entryList(QDir::Files | QDir::Hidden)) {
        if (name != u"cache")
            folder.remove(name);
    }
}

void TLoaderCache::readCatalogue()
{
    // Without a catalogue the reader stops with an error at once, and the cache starts empty. A
    // damaged one keeps the entries before the damage.
    QXmlStreamReader xml(readIfThere(file(QStringLiteral("cache"))));
    while (!xml.atEnd()) {
        if (xml.readNext() != QXmlStreamReader::StartElement || xml.name() != u"url")
            continue;
        const auto value = [attributes = xml.attributes()](const char *name) { return attributes.value(QLatin1String(name)).toString(); };
        m_entries[value("key")] = {QDateTime::fromString(value("timestamp"), Qt::ISODate), value("interrupted") == u"True", value("location"),
                                   value("digest")};
    }
}

void TLoaderCache::saveCatalogue()
{
    if (!m_changed)
        return;
    QByteArray text;
    QXmlStreamWriter xml(&text);
    xml.writeStartDocument();
    xml.writeStartElement(QStringLiteral("data"));
    for (auto entry = m_entries.begin(); entry != m_entries.end(); ++entry) {
        xml.writeEmptyElement(QStringLiteral("url"));
        const auto write = [&](const char *name, const QString &value) { xml.writeAttribute(QString::fromLatin1(name), value); };
        write("key", entry.key());
        write("timestamp", entry->timestamp.toString(Qt::ISODate));
        write("location", entry->location);
        write("digest", entry->digest);
        if (entry->interrupted)
            write("interrupted", QStringLiteral("True"));
    }
    xml.writeEndDocument();
    platform::writeFile(file(QStringLiteral("cache")), text);
    // Reached only if the file was written; after an exception the changes still count as unsaved.
    m_changed = false;
    m_saved.restart();
}

} // namespace Fetchmgr
