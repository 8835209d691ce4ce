/*
 * Keeps the settings as a tree in memory and as a JSON file shared between processes. A read uses
 * the thread's innermost draft if a transaction is open, otherwise the store's snapshot, which is
 * parsed afresh when the file looks different. A change goes into a draft, a copy of the tree, and
 * the outermost commit writes the whole of it to a new file that replaces the old one. The
 * outermost transaction holds the mutex for threads and the lock file for processes from its
 * constructor to its destructor.
 */
#include "platform/system/Registry.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/LockFile.h"
#include "platform/system/Remember.h"
#include "platform/system/WriteAll.h"
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QMap>
#include <QtEndian>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <sys/stat.h>

namespace platform {

namespace {

// Spellings that differ only in case are equal to the map, as neither is less than the other:
// "Core" and "core" can't stand side by side.
struct Name
{
    QString text;
    friend bool operator<(const Name &a, const Name &b) { return a.text.compare(b.text, Qt::CaseInsensitive) < 0; }
};

// Qt's maps share their contents, so a copy costs nothing and a change copies only the maps on its way.
struct Key
{
    QMap<Name, QVariant> values;
    QMap<Name, Key> keys;
};

// Empty parts are skipped, so an empty path gives `key` itself and a doubled backslash does no
// harm. Null means that some step of the path is missing.
const Key *find(const Key *key, QStringView path)
{
    for (QStringView name : path.tokenize(u'\\', Qt::SkipEmptyParts)) {
        const auto next = key->keys.find({QString::fromRawData(name.data(), name.size())});
        if (next == key->keys.end())
            return nullptr;
        key = &*next;
    }
    return key;
}

// Adds each missing step on the way. The maps detach as they are changed here, so snapshots that
// share them keep their old contents.
Key *made(Key *key, QStringView path)
{
    for (QStringView name : path.tokenize(u'\\', Qt::SkipEmptyParts)) {
        const auto next = key->keys.find({QString::fromRawData(name.data(), name.size())});
        // The name that stays in the map needs a text of its own; the one for the search only
        // points into `path`.
        key = next == key->keys.end() ? &*key->keys.insert({name.toString()}, {}) : &*next;
    }
    return key;
}

// The file is JSON: an object of keys, each with its values. Text, bool, int and lists of texts stand as they are, anything
// else as {"type": "text"}.
QJsonValue toJson(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::QString:
        return value.toString();
    case QMetaType::Int:
        return value.toInt();
    case QMetaType::Bool:
        return value.toBool();
    case QMetaType::QStringList:
        return QJsonArray::fromStringList(value.toStringList());
    case QMetaType::QByteArray:
        return QJsonObject{{QStringLiteral("bytes"), QString::fromLatin1(value.toByteArray().toBase64())}};
    }
    // A double 0.5 becomes {"double": "0.5"}, and fromJson uses the type's name to convert the
    // text back.
    return QJsonObject{{QString::fromLatin1(value.typeName()), value.toString()}};
}

QVariant fromJson(const QJsonValue &json)
{
    if (json.isArray())
        return json.toVariant().toStringList();
    // 7 gives 7 = 7 and becomes an int. 2.5 gives 1 and 0, and 3000000000 doesn't fit an int and
    // gives 3000000000 and 0; both go on to toVariant below.
    if (json.isDouble() && json.toInteger(1) == json.toInt(0)) // a fraction gives the defaults
        return json.toInt();
    const QJsonObject object = json.toObject();
    if (object.isEmpty())
        return json.toVariant();
    const auto tagged = object.begin();
    const QString text = tagged.value().toString();
    if (tagged.key() == QLatin1String("bytes"))
        return QByteArray::fromBase64(text.toLatin1());
    QVariant value = text;
    value.convert(QMetaType::fromName(tagged.key().toLatin1()));
    return value;
}

void collect(const Key &key, const QString &path, QJsonObject &all)
{
    // A key without values is left out if others lie below it, as their paths bring it back: "A\B"
    // alone makes A too. An empty key with nothing below needs its own entry or it would be lost.
    if (!key.values.empty() || key.keys.empty()) {
        QJsonObject values;
        for (auto value = key.values.begin(); value != key.values.end(); ++value)
            values.insert(value.key().text, toJson(*value));
        all.insert(path, values);
    }
    for (auto below = key.keys.begin(); below != key.keys.end(); ++below)
        collect(*below, path.isEmpty() ? below.key().text : path + u'\\' + below.key().text, all);
}

std::shared_ptr<const Key> parsed(const QByteArray &text, const QString &path)
{
    QJsonParseError error;
    const QJsonObject all = QJsonDocument::fromJson(text, &error).object();
    if (error.error)
        throw Exception(tr("The settings file %1 is damaged: %2 at byte %3. Mend it, or move it away to begin with new settings.")
                            .arg(path, error.errorString()).arg(error.offset));
    auto root = std::make_shared<Key>();
    for (auto key = all.begin(); key != all.end(); ++key) {
        Key *into = made(root.get(), key.key());
        const QJsonObject values = key.value().toObject();
        for (auto value = values.begin(); value != values.end(); ++value)
            into->values.insert({value.key()}, fromJson(value.value()));
    }
    return root;
}

// All zeros stand for no file. A new store begins with that and an empty tree, which fit together
// as long as nothing has been written.
struct Version
{
    dev_t device = 0;
    ino_t node = 0;
    qint64 size = 0, seconds = 0, nanoseconds = 0;
    bool operator==(const Version &) const = default;
};

Version version(const struct stat &s)
{
    return {s.st_dev, s.st_ino, s.st_size, s.st_mtim.tv_sec, s.st_mtim.tv_nsec};
}

// Asks the open file and not the path, where another process may meanwhile have put a newer one.
// The version must belong to what was read.
Version version(const QFile &file)
{
    struct stat s;
    return fstat(file.handle(), &s) == 0 ? version(s) : Version();
}

// What was read or written last. The file stays open: as long as it does, no other one can get its number, so a newer file
// always shows.
class Store
{
public:
    const QString path = programFolder() + QStringLiteral("/registry.json");
    std::mutex writers;
    LockFile processes{programFolder() + QStringLiteral("/registry.lock")};

    // While the file is unchanged this costs one stat and a short lock. The caller's pointer keeps
    // its tree alive even when another thread puts a newer one in place.
    std::shared_ptr<const Key> current(bool forWriting = false)
    {
        struct stat s;
        const Version now = stat(m_native.constData(), &s) == 0 ? version(s) : Version();
        std::unique_lock lock(m_guard);
        if (now == m_version)
            return m_root;
        const auto last = m_root;
        // Reading and parsing go on without the lock, so that other threads needn't wait for the
        // disk.
        lock.unlock();

        auto file = std::make_unique<QFile>(path);
        // Up to six attempts, one after the other without a pause. A file that doesn't exist isn't
        // an error but means empty settings.
        for (int more = 5; !file->open(QIODevice::ReadOnly); --more) { // some disks lose a file for the moment in which it is replaced
            if (!file->exists())
                return keep(nullptr, std::make_shared<Key>());
            if (!more)
                throw Exception(tr("Cannot read %1: %2").arg(path, file->errorString()));
        }
        std::shared_ptr<const Key> root;
        try {
            root = parsed(file->readAll(), path);
        } catch (const Exception &) {
            // Perhaps somebody is editing it: what we know still serves to read, and nothing may be written over it.
            if (forWriting || last->keys.empty())
                throw;
            // m_version stays as it was, so the next call looks at the file again and finds it
            // once it is mended.
            return last;
        }
        return keep(std::move(file), root);
    }

    // Every writer uses the same name for the new file, so the caller must hold both locks, as a
    // transaction does.
    void write(const Key &root)
    {
        QJsonObject all;
        collect(root, {}, all);
        const QByteArray text = QJsonDocument(all).toJson();
        // A new file takes the old one's place in one step, so a reader or a killed writer never leaves half of it. Not
        // synchronised to the disk: that would take longer than all the rest, and the usual file systems keep this order. They do so only
        // for a file that replaces another, so a power failure would leave the very first one empty.
        const QString fresh = path + QStringLiteral(".new");
        auto file = std::make_unique<QFile>(fresh);
        if (!file->open(QIODevice::WriteOnly | QIODevice::Truncate | QIODevice::Unbuffered, QFile::ReadOwner | QFile::WriteOwner)
            || !writeAll(*file, text))
            throw Exception(tr("Cannot write %1: %2").arg(fresh, file->errorString()));
        if (!QFile::exists(path))
            syncToDisk(fresh);
        if (!moveOver(fresh, path))
            throw Exception(tr("Cannot write %1: %2").arg(path, QString::fromLocal8Bit(std::strerror(errno))));
        // The version comes from the handle that wrote the file, so that current() needn't parse
        // our own text again.
        keep(std::move(file), std::make_shared<Key>(root));
    }

    // What couldn't be written holds until the file is another one; our next write takes it along.
    void keepUnwritten(const Key &root)
    {
        const std::lock_guard lock(m_guard);
        m_root = std::make_shared<Key>(root);
    }

private:
    std::shared_ptr<const Key> keep(std::unique_ptr<QFile> file, std::shared_ptr<const Key> root)
    {
        const std::lock_guard lock(m_guard);
        // To be taken before the next line moves the file away.
        m_version = file ? version(*file) : Version();
        m_file = m_staysOpen ? std::move(file) : nullptr;
        return m_root = std::move(root);
    }

    // Members are initialised in the order of their declaration, so `path` must stay above this
    // one.
    const QByteArray m_native = QFile::encodeName(path);
    const bool m_staysOpen = !isOnWindowsShare(programFolder());
    std::mutex m_guard; // of what follows
    std::unique_ptr<QFile> m_file;
    Version m_version;
    std::shared_ptr<const Key> m_root = std::make_shared<Key>();
};

Store &store()
{
    static Store *const only = new Store; // other units may still read while the process ends
    return *only;
}

// The calling thread's open transactions, the innermost last.
thread_local std::vector<Key> drafts;

template<class Reader>
auto read(const QString &path, Reader reader)
{
    // Inside a transaction a thread sees its own changes, though they aren't written yet, and the
    // file isn't asked.
    if (!drafts.empty())
        return reader(find(&drafts.back(), path));
    // `root` holds the tree while the reader works with a bare pointer into it. What the reader
    // returns must therefore be a copy.
    const auto root = store().current();
    return reader(find(root.get(), path));
}

template<class Change>
void write(Change change)
{
    // The open transaction decides whether this change is ever written. Without one the change
    // gets its own, and if it throws, the draft is dropped unwritten.
    if (!drafts.empty())
        return change(&drafts.back());
    Registry::Transaction transaction;
    change(&drafts.back());
    transaction.commit();
}

bool isNumber(const QVariant &value)
{
    const int type = value.typeId();
    // Relies on the order of Qt's type numbers: int, unsigned int, the two 64-bit ones and double
    // follow each other.
    return type == QMetaType::Bool || (type >= QMetaType::Int && type <= QMetaType::Double);
}

// A stored 1 with the default false gives true. A stored text "12" with the default 5 gives 5, as
// texts aren't converted.
QVariant likeDefault(const QVariant &stored, const QVariant &missing)
{
    if (!missing.isValid() || stored.typeId() == missing.typeId())
        return stored;
    QVariant value = stored;
    // The bytes 10 00 00 00 in hexadecimal, lowest first, give 16. A caller whose default is
    // itself bytes has got them back unchanged above.
    if (stored.typeId() == QMetaType::QByteArray && stored.toByteArray().size() == 4) // updates may write numbers so
        value = qFromLittleEndian<qint32>(stored.toByteArray().constData());
    return isNumber(value) && isNumber(missing) && value.convert(missing.metaType()) ? value : missing;
}

template<class Map>
QStringList names(const Map &map)
{
    QStringList list;
    for (auto entry = map.begin(); entry != map.end(); ++entry)
        list += entry.key().text;
    return list;
}

} // namespace

bool Registry::exists(const QString &key)
{
    return read(key, [](const Key *found) { return found != nullptr; });
}

QVariant Registry::value(const QString &key, const QString &name, const QVariant &missing)
{
    const QVariant stored = read(key, [&](const Key *found) {
        // An invalid variant means that the key or the value is missing.
        return found ? found->values.value({name}) : QVariant();
    });
    return stored.isValid() ? likeDefault(stored, missing) : missing;
}

void Registry::setValue(const QString &key, const QString &name, const QVariant &value)
{
    // toJson writes types it doesn't know as text, so one without a text form would lose its
    // contents.
    if (!value.canConvert<QString>() && value.typeId() != QMetaType::QStringList)
        throw Exception(tr("The setting %1 can't hold a value of the type %2").arg(name, QString::fromLatin1(value.typeName())));
    const QVariant old = Registry::value(key, name);
    // The type is compared too, since QVariant finds int 1 and double 1.0 equal. An unchanged
    // value costs neither locks nor a write.
    if (old.typeId() == value.typeId() && old == value)
        return;
    write([&](Key *root) { made(root, key)->values.insert({name}, value); });
}

void Registry::removeValue(const QString &key, const QString &name)
{
    if (Registry::value(key, name).isValid())
        write([&](Key *root) {
            // Looked up again, as somebody else may have removed the key before we had the lock;
            // made() alone would bring it back empty.
            if (find(root, key))
                made(root, key)->values.remove({name});
        });
}

void Registry::removeKey(const QString &key)
{
    if (!exists(key))
        return;
    QStringList parts = key.split(u'\\', Qt::SkipEmptyParts);
    // A path without names is the root, which has no key above it to be removed from.
    if (parts.isEmpty())
        return;
    const QString name = parts.takeLast();
    write([&](Key *root) {
        const QString above = parts.join(u'\\');
        // To take the entry out of the key above removes the whole branch with it. The key above
        // stays, even when nothing is left in it.
        if (find(root, above))
            made(root, above)->keys.remove({name});
    });
}

QStringList Registry::valueNames(const QString &key)
{
    return read(key, [](const Key *found) { return found ? names(found->values) : QStringList(); });
}

QStringList Registry::subkeys(const QString &key)
{
    return read(key, [](const Key *found) { return found ? names(found->keys) : QStringList(); });
}

Registry::Transaction::Transaction()
{
    if (!drafts.empty()) {
        // A nested transaction begins with what the outer one has changed so far. The locks are
        // already held.
        drafts.push_back(Key(drafts.back()));
        return;
    }
    // The threads' mutex comes first, as all threads of this process share the one lock file
    // object.
    std::unique_lock threads(store().writers);
    std::unique_lock processes(store().processes);
    // Read under both locks, so that no other writer's change is missed. If this throws, the two
    // guards unlock again, since the destructor of a half-made transaction doesn't run.
    drafts.push_back(*store().current(true));
    // release() doesn't unlock; it leaves that to the destructor.
    processes.release();
    threads.release();
}

Registry::Transaction::~Transaction()
{
    drafts.pop_back();
    // Only the outermost transaction took the locks, so only its end frees them, in reverse order.
    if (drafts.empty()) {
        store().processes.unlock();
        store().writers.unlock();
    }
}

void Registry::Transaction::commit()
{
    // A nested commit just hands its draft to the enclosing one. If that is never committed,
    // nothing reaches the file.
    if (drafts.size() > 1)
        drafts[drafts.size() - 2] = drafts.back();
    else
        store().write(drafts.back());
}

void remember(const QString &key, const QString &name, const QVariant &value) noexcept
{
    attempt([&] {
        if (Registry::value(key, name) != value)
            remember([&] { Registry::setValue(key, name, value); });
    });
}

void remember(const std::function<void()> &changes) noexcept
{
    attempt([&] {
        // If `changes` throws, its draft is dropped. Only a failed commit keeps the new values in
        // memory.
        Registry::Transaction all;
        changes();
        try {
            all.commit();
        } catch (...) {
            // `all` still lives here, so its draft is there and the locks are held while the tree
            // is handed over.
            store().keepUnwritten(drafts.back());
            throw;
        }
    });
}

} // namespace platform
