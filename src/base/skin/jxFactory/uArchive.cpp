#include "jxFactory/Archive.h"
#include "jxFactory/uPackers.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/LockFile.h"
#include "platform/system/WriteAll.h"
#include "zqxml/XmlUtils.h"
#include <QBuffer>
#include <QDir>
#include <QTemporaryFile>
#include <QtEndian>
#include <cerrno>
#include <cstdio>
#include <map>
#include <unistd.h>

using zqxml::TXmlAttribute;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;
using zqxml::xmlfmt;

namespace jxFactory {
namespace {

// Data is copied in pieces of 1 MiB, so a large archive needn't fit into memory.
constexpr qint64 chunk = 1 << 20;

[[noreturn]] void cannotWrite(const QIODevice &device, const QString &fileName)
{
    throw Exception(tr("Cannot write %1: %2").arg(fileName, device.errorString()));
}

// Copies the bytes from "from" up to, but without, "end". Source and target may be the same
// device, hence the seek before each read and write. When the ranges overlap, "to" must lie below
// "from", because the copy runs upwards.
void move(QIODevice &source, qint64 from, qint64 end, QIODevice &target, qint64 to)
{
    while (from < end) {
        source.seek(from);
        const QByteArray bytes = source.read(qMin(chunk, end - from));
        target.seek(to);
        // Nothing read before the end is an error of the source, anything else one of the target;
        // the message names the right one.
        if (bytes.isEmpty() || !platform::writeAll(target, bytes))
            throw Exception(tr("Cannot copy the data of an archive: %1").arg((bytes.isEmpty() ? source : target).errorString()));
        from += bytes.size();
        to += bytes.size();
    }
}

// Buffers and files can be shortened. For another kind of device this succeeds only if it has the
// wanted size already; the check at the end also covers a failed resize.
void cut(QIODevice &device, qint64 size)
{
    if (auto buffer = qobject_cast<QBuffer *>(&device))
        buffer->buffer().truncate(size);
    else if (auto file = qobject_cast<QFileDevice *>(&device))
        file->resize(size);
    if (device.size() != size)
        throw Exception(tr("Cannot shorten an archive: %1").arg(device.errorString()));
}

// One file of an archive, or the caller's stream. Changes go to a copy, which replace() puts in its place.
class PartFile
{
public:
    PartFile(const QString &fileName, ArchiveMode mode) : m_fileName(fileName), m_file(std::make_shared<QFile>(fileName))
    {
        // Opening for writing is a test and creates the file; it is closed again because changes
        // never go through this handle. The lock lasts as long as this file is the current one.
        if (mode == ReadWrite && m_file->open(QIODevice::ReadWrite)) { // makes a missing one
            m_file->close();
            m_lock = locked(fileName);
        } else {
            // Here errno still tells why opening failed. If it was another reason, the file is
            // opened for reading all the same, and copy() refuses later.
            m_takesWholeFiles = mode == ReadWrite && errno == EOPNOTSUPP;
        }
        if (!m_file->open(QIODevice::ReadOnly))
            throw Exception(tr("Cannot open %1: %2").arg(fileName, m_file->errorString()));
        // The whole size for now. In the main file readHeader() lowers it to the start of the
        // header; the files of other parts have none.
        dataEnd = m_file->size();
    }
    explicit PartFile(const std::shared_ptr<QIODevice> &stream) : dataEnd(stream->size()), m_file(stream) {}

    qint64 dataEnd; // where new data goes; in the main file the header follows

    // The copy, once there is one, so reading during an update already finds data that was stored
    // in it.
    QIODevice &current() { return m_copy ? *m_copy : *m_file; }

    // Made with the first change and reused until replace(). It takes over the data but not the
    // old header, which changed() writes anew behind it.
    QIODevice &copy()
    {
        if (m_copy)
            return *m_copy;
        if (!m_fileName.isEmpty() && !m_lock && !m_takesWholeFiles) // it could only be opened for reading
            throw Exception(tr("Cannot write %1: %2").arg(m_fileName, qt_error_string(EACCES)));
        // A stream is copied in memory. A file gets its copy beside it, as a rename works only
        // within one file system; the canonical path makes that the folder of the real file when
        // the name is a symbolic link. Where only whole files can be written, the copy lies in the
        // temporary folder.
        std::shared_ptr<QIODevice> copy = std::make_shared<QBuffer>();
        if (m_takesWholeFiles)
            copy = std::make_shared<QTemporaryFile>();
        else if (!m_fileName.isEmpty())
            copy = std::make_shared<QTemporaryFile>(QFileInfo(m_fileName).canonicalFilePath() + QLatin1StringView(".XXXXXX"));
        if (!copy->open(QIODevice::ReadWrite | QIODevice::Unbuffered)) // so that a full disk is noticed where it matters
            cannotWrite(*copy, m_fileName);
        move(*m_file, 0, dataEnd, *copy, 0);
        // Set only after everything was copied, so that after a failure current() still gives the
        // old file.
        m_copy = copy;
        return *m_copy;
    }

    void replace()
    {
        if (!m_copy)
            return;
        // A stream has no name to move a file to: its content is overwritten from the start, and
        // what is left of a longer former one is cut off.
        if (m_fileName.isEmpty()) {
            move(*m_copy, 0, m_copy->size(), *m_file, 0);
            cut(*m_file, m_copy->size());
            m_copy.reset();
            return;
        }
        // Here the file itself is written in one go. Reading continues from the copy, which has
        // the same content.
        if (m_takesWholeFiles) {
            QFile whole(m_fileName);
            if (!whole.open(QIODevice::WriteOnly | QIODevice::Unbuffered))
                cannotWrite(whole, m_fileName);
            move(*m_copy, 0, m_copy->size(), whole, 0);
            platform::syncToDisk(m_fileName);
            m_file = std::move(m_copy);
            return;
        }
        auto &copy = static_cast<QTemporaryFile &>(*m_copy);
        // The data must be on the disk before the rename; otherwise a crash could leave the
        // archive's name on an incomplete file.
        if (fsync(copy.handle()) != 0 || copy.fileName().isEmpty()) // it gets its name only now, and its folder may have gone
            throw Exception(tr("Cannot write %1: %2").arg(m_fileName, qt_error_string(errno)));
        // A temporary file is made for its owner alone, so it takes over the rights of the file
        // that it replaces.
        copy.setPermissions(QFile::permissions(m_fileName));
        // Locked before it gets the archive's name, so that no other program can take the new file
        // in between.
        auto lock = locked(copy.fileName());
        // On such a share the old file must be neither locked nor open while another one takes its
        // name.
        if (platform::isOnWindowsShare(m_fileName)) {
            m_lock.reset();
            m_file = std::make_shared<QFile>(m_fileName); // close() leaves a temporary file open
        }
        if (!platform::moveOver(copy.fileName(), QFileInfo(m_fileName).canonicalFilePath())) {
            // Kept because opening the file again may change errno. The old file is opened so that
            // the archive can still be read.
            const int error = errno;
            std::ignore = m_file->isOpen() || m_file->open(QIODevice::ReadOnly);
            throw Exception(tr("Cannot write %1: %2").arg(m_fileName, qt_error_string(error)));
        }
        // From here on the file is the archive itself and must not be deleted when its object
        // goes.
        copy.setAutoRemove(false);
        m_lock = std::move(lock);
        m_file = std::move(m_copy);
    }

private:
    // Waits for nobody: a file that is locked elsewhere is reported at once.
    static std::unique_ptr<platform::LockFile> locked(const QString &fileName)
    {
        auto lock = std::make_unique<platform::LockFile>(fileName);
        if (!lock->lock(std::chrono::milliseconds(0)))
            throw Exception(tr("%1 is being changed by another program").arg(fileName));
        return lock;
    }

    QString m_fileName; // empty for a stream
    bool m_takesWholeFiles = false; // as a share does that was opened in GNOME's file manager
    std::unique_ptr<platform::LockFile> m_lock;
    std::shared_ptr<QIODevice> m_file, m_copy;
};

// The XPath of objects: all, or those of one id.
QString objects(const QString &path, const QString &id)
{
    // For path FILE/I and id a this gives FILE/I[@storage_objid="a"].
    return id.isEmpty() ? path : path + xmlfmt(u"[@storage_objid=\"%s\"]", {id});
}

class TzqArchive;

// The attributes of an element of the header.
class Attributes : public virtual IzqAttributes
{
public:
    int GetAttrCount() override { return int(own().size()); }
    QString GetAttrName(int index) override { return own().value(index).GetName(); }
    QString GetAttrValueByIndex(int index) override { return own().value(index).GetValue(); }
    QString GetAttrValue(const QString &name) override { return element().GetAttrValue(name); }
    void SetAttrValue(const QString &name, const QString &value) override;

protected:
    virtual TXmlNode element() = 0;
    virtual TzqArchive &archive() = 0;

private:
    // Collected afresh on each call, as the header may have changed. The index of the public
    // methods counts in this list, so the storage_ attributes don't take up numbers; beyond the
    // end value() gives a default attribute.
    QList<TXmlAttribute> own()
    {
        QList<TXmlAttribute> found;
        for (TXmlAttribute attribute = element().GetAttributes(); attribute; attribute = attribute.GetNext())
            if (!attribute.GetName().startsWith(QLatin1StringView("storage_")))
                found << attribute;
        return found;
    }
};

// Holds what parts and objects share: the header, the open files, the pass phrase and the update
// counter. The wrappers pass their header node to add(), select(), read() and store() here. New
// objects go to part 0, while searches go through all parts.
class TzqArchive : public Object<IzqArchivePart, IzqArchive>, public Attributes
{
public:
    TzqArchive(const QString &fileName, ArchiveMode mode) : m_fileName(fileName), m_mode(mode) {}
    TzqArchive(const std::shared_ptr<QIODevice> &stream, ArchiveMode mode) : m_mode(mode), m_stream(stream) {}

    Ref<IzqArchiveObject> AddObject(const QString &id) override { return add(part(0), id); }
    Ref<IzqArchiveObject> FindObject(const QString &id) override { return select(root(), objects("FILE/I", id)); }
    Ref<IzqArchiveObject> SelectObject(const QString &xpath) override { return select(root(), xpath); }
    bool CheckPassword(const QString &id) override { return opens(root().EvalSingleNode(objects("FILE/I", id))); }
    int GetPartCount() override;
    Ref<IzqArchivePart> GetPart(int index) override;
    Ref<IzqArchivePart> GetPartById(const QString &id) override;
    QString GetPartId(int index) override { return index < GetPartCount() ? part(index).GetAttrValue("storage_fileid") : QString(); }
    Ref<IzqArchivePart> AddPart(const QString &id) override;
    void SetPassword(const QByteArray &passPhrase) override { m_passPhrase = passPhrase; }
    // Updates can be nested, and the outermost EndUpdate() writes. The check comes first, so a
    // refused call isn't counted.
    void BeginUpdate() override
    {
        checkWritable();
        ++m_updates;
    }
    void EndUpdate() override
    {
        // An EndUpdate() without a BeginUpdate() does nothing and can't take the counter below 0.
        if (m_updates > 0 && --m_updates == 0)
            changed();
    }

    void changed(); // writes the header, unless an update is open
    Ref<IzqArchiveObject> add(TXmlNode part, const QString &id);
    Ref<IzqArchiveObject> select(TXmlNode from, const QString &xpath);
    bool opens(TXmlNode object);
    void read(TXmlNode object, QIODevice &target);
    void store(TXmlNode object, QIODevice &source);

protected:
    TXmlNode element() override { return root(); }
    TzqArchive &archive() override { return *this; }

private:
    // Shares ownership with the object's own reference but points to this class, so parts and
    // objects keep the archive alive.
    std::shared_ptr<TzqArchive> me() { return {shared_from_this(), this}; }
    TXmlNode root();
    TXmlNode part(int index);
    TXmlDocument readHeader(PartFile &main) const;
    PartFile &file(int index);
    // The number stands on the enclosing FILE element; a missing one converts to 0, the main file.
    PartFile &fileOf(TXmlNode object) { return file(object.GetParent().GetAttrValue("storage_file").toUShort()); }
    void removeData(TXmlNode object, PartFile &file, qint64 from, qint64 behind);
    void checkWritable() const;

    QString m_fileName;
    ArchiveMode m_mode;
    std::shared_ptr<QIODevice> m_stream;
    TXmlDocument m_header;
    // A map, because references to its entries stay valid when another part's file is added.
    std::map<int, PartFile> m_files;
    QByteArray m_passPhrase;
    int m_updates = 0;
};

// A part is just its FILE node: XPaths start there, and AddObject() puts the data into that part's
// file.
class TzqArchiveFile : public Object<IzqArchivePart>, public Attributes
{
public:
    TzqArchiveFile(const std::shared_ptr<TzqArchive> &archive, TXmlNode element) : m_archive(archive), m_element(element) {}
    Ref<IzqArchiveObject> AddObject(const QString &id) override { return m_archive->add(m_element, id); }
    Ref<IzqArchiveObject> FindObject(const QString &id) override { return m_archive->select(m_element, objects("I", id)); }
    Ref<IzqArchiveObject> SelectObject(const QString &xpath) override { return m_archive->select(m_element, xpath); }
    bool CheckPassword(const QString &id) override { return m_archive->opens(m_element.EvalSingleNode(objects("I", id))); }

protected:
    TXmlNode element() override { return m_element; }
    TzqArchive &archive() override { return *m_archive; }

private:
    std::shared_ptr<TzqArchive> m_archive;
    TXmlNode m_element;
};

// One place in a selection. Neighbours share the list, so Next() doesn't search again, and objects
// added after the search don't turn up in it.
class TzqArchiveObject : public Object<IzqArchiveObject>, public Attributes
{
public:
    using Selection = std::shared_ptr<const zqxml::TXmlNodeSet>;
    TzqArchiveObject(const std::shared_ptr<TzqArchive> &archive, const Selection &selection, qsizetype index)
        : m_archive(archive), m_selection(selection), m_index(index)
    {
        // Lets GetAttrValue() tell the part of an object. It touches the header in memory only and
        // writes nothing to the file.
        element().SetAttrValue("storage_file", element().GetParent().GetAttrValue("storage_file"));
    }
    QByteArray GetData() override
    {
        QBuffer buffer;
        buffer.open(QIODevice::WriteOnly);
        m_archive->read(element(), buffer);
        return buffer.data();
    }
    void SaveToStream(QIODevice &stream) override
    {
        const qint64 start = stream.pos();
        m_archive->read(element(), stream);
        stream.seek(start);
    }
    void SaveToFile(const QString &fileName) override
    {
        // An object without data makes no file. The data is unpacked completely first, so an error
        // there happens before the target is touched.
        if (element().AttributeExists("storage_pos"))
            platform::writeFile(fileName, GetData());
    }
    void LoadFromStream(QIODevice &stream) override { m_archive->store(element(), stream); }
    Ref<IzqArchiveObject> Prior() override { return neighbour(-1); }
    Ref<IzqArchiveObject> Next() override { return neighbour(1); }

protected:
    TXmlNode element() override { return m_selection->at(m_index); }
    TzqArchive &archive() override { return *m_archive; }

private:
    Ref<IzqArchiveObject> neighbour(int step) const
    {
        const qsizetype index = m_index + step;
        // Null at either end, which ends a loop over Next() or Prior().
        return index < 0 || index >= m_selection->size() ? nullptr : std::make_shared<TzqArchiveObject>(m_archive, m_selection, index);
    }

    std::shared_ptr<TzqArchive> m_archive;
    Selection m_selection;
    qsizetype m_index;
};

// The header in memory changes in either mode; changed() writes it only for ReadWrite. It stands
// here because it needs the whole of TzqArchive.
void Attributes::SetAttrValue(const QString &name, const QString &value)
{
    element().SetAttrValue(name, value);
    archive().changed();
}

void TzqArchive::checkWritable() const
{
    if (m_mode != ReadWrite)
        throw Exception(tr("The data file is open in read-only mode!"));
}

TXmlNode TzqArchive::root()
{
    if (m_header)
        return m_header.GetRootNode();
    PartFile &main = file(0);
    // An empty file open for writing is a new archive with the one part 0. Nothing is written
    // before the first change. Open for reading, an empty file has no header and counts as
    // corrupt.
    if (m_mode == ReadWrite && main.dataEnd == 0) {
        m_header = TXmlDocument::Create();
        m_header.SetRootNode(TXmlNode::Create("STORAGE"));
        m_header.GetRootNode().AppendElement("FILE").SetAttrValue("storage_file", "0");
        return m_header.GetRootNode();
    }
    try {
        m_header = readHeader(main);
    } catch (const std::exception &) {
        // Closes the file and gives up its lock, so the next use starts from the beginning.
        m_files.clear();
        throw Exception(tr("The data file %1 is corrupt!").arg(m_fileName));
    }
    // The header is set by now, so GetPartCount() doesn't come back into the loading. It is
    // dropped before the exception so that the next use refuses too.
    if (m_stream && GetPartCount() > 1) {
        m_header = {};
        throw Exception(QStringLiteral("Can't create multipart archive when in streaming mode"));
    }
    return m_header.GetRootNode();
}

// Reads from the end: the last four bytes, in little endian on any machine, lead to the XML before
// them. The exceptions have no text because root() replaces it.
TXmlDocument TzqArchive::readHeader(PartFile &main) const
{
    QIODevice &device = main.current();
    const qint64 end = device.size() - 4;
    quint32_le offset;
    if (!device.seek(end) || device.read(reinterpret_cast<char *>(&offset), 4) != 4)
        throw Exception(QString());
    // The distance to the end is right in 32 bits if the header is below 4 GB. With end 4294967396
    // and a header at 4294967306 the stored offset is 10; the difference 4294967386 shrinks to 90,
    // and end - 90 is the true start. An offset behind the end, such as 200 with end 100, gives a
    // negative start and is refused.
    const qint64 start = end - quint32(end - offset); // beyond 4 GB the offset lacks its upper half
    if (start < 0 || !device.seek(start))
        throw Exception(QString());
    const TXmlDocument header = TXmlDocument::CreateFromDoc(device.read(end - start));
    // New data will go where the old header began. Set last, so a header that can't be parsed
    // leaves it alone.
    main.dataEnd = start;
    return header;
}

PartFile &TzqArchive::file(int index)
{
    const auto known = m_files.find(index);
    if (known != m_files.end())
        return known->second;
    if (m_stream)
        return m_files.try_emplace(index, m_stream).first->second;
    // Part 2 of skin.dat lies in skin.2.dat beside it, part 2 of a file named skin in skin.2.
    QString name = m_fileName;
    if (index > 0) {
        const QFileInfo main(m_fileName);
        name = main.path() + u'/' + main.completeBaseName() + u'.' + QString::number(index);
        if (!main.suffix().isEmpty())
            name += u'.' + main.suffix();
    }
    // Opened at the first use of the part. If that throws, nothing is entered and the next use
    // tries again.
    return m_files.try_emplace(index, name, m_mode).first->second;
}

// One more than the highest number, not the number of elements: with parts 0 and 2 it is 3, so
// AddPart() never gives a number twice.
int TzqArchive::GetPartCount()
{
    int count = 0;
    for (const TXmlNode part : root().Elements("FILE"))
        count = qMax(count, part.GetAttrValue("storage_file").toUShort() + 1);
    return count;
}

// Searches by the stored number and not by order in the header; a gap in the numbering throws.
TXmlNode TzqArchive::part(int index)
{
    for (const TXmlNode part : root().Elements("FILE"))
        if (part.GetAttrValue("storage_file").toUShort() == index)
            return part;
    throw Exception(tr("The part with %1 index not found in the archive header!").arg(index));
}

Ref<IzqArchivePart> TzqArchive::GetPart(int index)
{
    if (index < 0 || index >= GetPartCount())
        throw Exception(QStringLiteral("zqArchive: File index out of bounds"));
    return std::make_shared<TzqArchiveFile>(me(), part(index));
}

Ref<IzqArchivePart> TzqArchive::GetPartById(const QString &id)
{
    const TXmlNode part = root().EvalSingleNode(xmlfmt(u"FILE[@storage_fileid=\"%s\"]", {id}));
    if (!part)
        throw Exception(tr("The part with \"%1\" identifier not found in the archive header!").arg(id));
    return GetPart(part.GetAttrValue("storage_file").toUShort());
}

Ref<IzqArchivePart> TzqArchive::AddPart(const QString &id)
{
    checkWritable();
    if (!root().EvalSingleNode(xmlfmt(u"FILE[@storage_fileid=\"%s\"]", {id}))) {
        if (m_stream)
            throw Exception(QStringLiteral("Can't create multipart archive when in streaming mode"));
        // Taken before the element is appended. In a new archive the first added part gets 1,
        // since part 0 is made with the header. The root element keeps the number of parts.
        const int index = GetPartCount();
        TXmlNode part = root().AppendElement("FILE");
        part.SetAttrValue("storage_file", QString::number(index));
        part.SetAttrValue("storage_fileid", id);
        root().SetAttrValue("storage_file", QString::number(index + 1));
        changed();
    }
    return GetPartById(id);
}

// Does nothing while an update is open, when reading only, or when the header was never loaded, as
// then nothing can have changed.
void TzqArchive::changed()
{
    if (m_updates > 0 || m_mode != ReadWrite || !m_header)
        return;
    PartFile &main = file(0);
    QIODevice &copy = main.copy();
    // The header goes right behind the data. Its position is stored in 32 bits; readHeader()
    // restores the rest.
    copy.seek(main.dataEnd);
    const quint32_le start(quint32(main.dataEnd));
    const QByteArray tail = m_header.SaveToDoc(9) + QByteArray(reinterpret_cast<const char *>(&start), 4);
    if (!platform::writeAll(copy, tail))
        cannotWrite(copy, m_fileName);
    // Nothing may follow the four bytes, since readHeader() looks for them at the very end.
    cut(copy, copy.pos());
    // The main file last: it says what the others hold.
    for (auto &[index, file] : m_files)
        if (index > 0)
            file.replace();
    main.replace();
}

// Makes the entry in memory without calling changed(): it reaches the file with the next change,
// usually the data that is loaded into it. Until then it has no storage_pos and reads as empty.
// Its selection holds it alone, so it has no neighbours.
Ref<IzqArchiveObject> TzqArchive::add(TXmlNode part, const QString &id)
{
    checkWritable();
    TXmlNode object = part.AppendElement("I");
    object.SetAttrValue("storage_objid", id);
    return std::make_shared<TzqArchiveObject>(me(), std::make_shared<zqxml::TXmlNodeSet>(1, object), 0);
}

Ref<IzqArchiveObject> TzqArchive::select(TXmlNode from, const QString &xpath)
{
    auto selection = std::make_shared<zqxml::TXmlNodeSet>();
    if (const zqxml::TXmlXPathObject result = from.EvalExpression(xpath))
        *selection = result.GetAsNodeSet();
    selection->removeIf([](TXmlNode node) { return !node.IsElement("I"); });
    return selection->isEmpty() ? nullptr : std::make_shared<TzqArchiveObject>(me(), selection, 0);
}

// Decrypts the beginning of the data with the current pass phrase and looks for the signature
// there, without unpacking. False without an object or a pass phrase.
bool TzqArchive::opens(TXmlNode object)
{
    if (!object || m_passPhrase.isEmpty())
        return false;
    QIODevice &device = fileOf(object).current();
    device.seek(object.GetAttrValue("storage_pos").toLongLong());
    TzqEncryptedStreamAdapter region(device, m_passPhrase, TzqEncryptedStreamAdapter::Existing);
    return CheckSignature(region);
}

void TzqArchive::read(TXmlNode object, QIODevice &target)
{
    if (!object.AttributeExists("storage_pos"))
        return;
    QIODevice &device = fileOf(object).current();
    device.seek(object.GetAttrValue("storage_pos").toLongLong());
    // The pass phrase set now decides whether to decrypt, as the entry itself doesn't say how it
    // was written. So the same setting must be in force as when the object was stored.
    if (m_passPhrase.isEmpty())
        return Unpack(device, target);
    TzqEncryptedStreamAdapter region(device, m_passPhrase, TzqEncryptedStreamAdapter::Existing);
    Unpack(region, target);
}

void TzqArchive::store(TXmlNode object, QIODevice &source)
{
    checkWritable();
    PartFile &file = fileOf(object);
    QIODevice &copy = file.copy();
    // New data goes behind all the rest, and the old is removed only afterwards. If packing
    // throws, dataEnd and storage_pos are unchanged, and the next write starts at the same place.
    const qint64 start = file.dataEnd;
    copy.seek(start);
    // The limit is 262144 bytes, measured on the whole source and not from its current position.
    const int level = source.size() > 256 << 10 ? 0 : 1; // the usual one takes minutes for a large database
    qint64 end;
    if (m_passPhrase.isEmpty()) {
        Pack(source, copy, level);
        end = copy.pos();
    } else {
        TzqEncryptedStreamAdapter region(copy, m_passPhrase, TzqEncryptedStreamAdapter::New);
        Pack(source, region, level);
        end = region.end();
        // A mark for the archive as a whole; nothing here takes it away again.
        m_header.GetRootNode().SetAttrValue("storage_Encrypted", "-1");
    }
    // Must come before removeData(), which moves everything up to dataEnd, the new data included.
    file.dataEnd = end;
    bool hadData;
    const qint64 former = object.GetAttrValue("storage_pos").toLongLong(&hadData);
    // The former position is read before this. The new one has to be set now, so that removeData()
    // finds it and moves it along.
    object.SetAttrValue("storage_pos", QString::number(start));
    if (hadData && former >= 0 && former < start)
        removeData(object, file, former, start);
    // Cuts off what the move left behind the last data; changed() then puts the header of the main
    // file there.
    cut(copy, file.dataEnd);
    changed();
}

// Its former data ends where the next object's begins; all that lies behind moves down.
void TzqArchive::removeData(TXmlNode object, PartFile &file, qint64 from, qint64 behind)
{
    // Say objects A, B and C lie at 0, 100 and 250, and B has just been stored again at 400 with
    // 80 bytes. From 100 on, C at 250 is the nearest, so 250 to 480 moves to 100 and length is
    // 150. C is then at 100, B at 250, and dataEnd is 330. Only objects of the same part count, as
    // positions are relative to its file.
    QList<std::pair<TXmlNode, qint64>> moved;
    for (TXmlNode other : object.GetParent().Elements("I"))
        if (const qint64 position = other.GetAttrValue("storage_pos").toLongLong(); position > from) {
            moved.append({other, position});
            behind = qMin(behind, position);
        }
    move(file.copy(), behind, file.dataEnd, file.copy(), from);
    const qint64 length = behind - from;
    for (auto &[other, position] : moved)
        other.SetAttrValue("storage_pos", QString::number(position - length));
    file.dataEnd -= length;
}

} // namespace

QString PathInFolder(const QString &folder, const QString &objectId)
{
    // Backslashes become slashes first, so that cleanPath() resolves them as well. After it a ".."
    // can stand only at the front: "a/../../x" becomes "../x" and is refused, while "a/../b"
    // becomes "b" and passes.
    const QString path = QDir::cleanPath(QString(objectId).replace(u'\\', u'/'));
    // A colon could mean a drive, and a null character would end the name early for the system.
    if (path.isEmpty() || path == u"." || path == u".." || path.startsWith(QLatin1StringView("../")) || path.startsWith(u'/') || path.contains(u':')
        || path.contains(QChar::Null))
        throw Exception(tr("The archive holds an object whose name leads out of the folder: %1").arg(objectId));
    return QDir(folder).filePath(path);
}

} // namespace jxFactory

// Opens nothing yet, so a missing or damaged file shows at the first use of the archive.
platform::Ref<jxFactory::IzqArchive> NewArchive(const QString &fileName, jxFactory::ArchiveMode mode)
{
    return std::make_shared<jxFactory::TzqArchive>(fileName, mode);
}

platform::Ref<jxFactory::IzqArchive> NewArchiveFromStream(QIODevice *stream, jxFactory::ArchiveMode mode, bool ownsStream)
{
    // The archive holds the stream like one of its own, but it is deleted only when handed over.
    // Otherwise the caller must keep it until the archive and all its parts and objects are gone.
    const std::shared_ptr<QIODevice> shared(stream, [ownsStream](QIODevice *stream) {
        if (ownsStream)
            delete stream;
    });
    return std::make_shared<jxFactory::TzqArchive>(shared, mode);
}
