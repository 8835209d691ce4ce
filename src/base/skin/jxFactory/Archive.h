#pragma once
// Archives of named objects: skins, report definitions, branding profiles, backups.
//
//     const auto archive = core::manager<IzqArchiveFactory>("jxFactory")->OpenArchive(fileName, ReadOnly);
//     for (auto object = archive->FindObject({}); object; object = object->Next())
//         object->SaveToFile(PathInFolder(folder, object->GetAttrValue("storage_objid")));
//
// Changes are made in a copy that takes the file's place when it is complete, so whatever happens there is a whole archive.
// That copies the file each time: put several changes between BeginUpdate() and EndUpdate().
#include "platform/objects/Exception.h"
#include "platform/objects/Interface.h"

class QIODevice;

namespace jxFactory {

enum ArchiveMode { ReadOnly, ReadWrite };

// Texts under names, of an archive, a part or an object. Names that begin with "storage_" are the archive's own; only
// GetAttrValue() tells them.
class IzqAttributes
{
public:
    virtual ~IzqAttributes() = default;
    virtual int GetAttrCount() = 0;
    virtual QString GetAttrName(int index) = 0; // empty out of range
    virtual QString GetAttrValueByIndex(int index) = 0;
    virtual QString GetAttrValue(const QString &name) = 0; // empty when there is none
    virtual void SetAttrValue(const QString &name, const QString &value) = 0; // ReadOnly: only for as long as it is open
};

class IzqArchiveObject : public virtual IInterface, public virtual IzqAttributes
{
public:
    static constexpr Iid<IzqArchiveObject> iid{"{73C40001-D98F-4F7C-8341-6085DC19B964}"};
    virtual QByteArray GetData() = 0; // empty when it has none yet
    virtual void SaveToStream(QIODevice &stream) = 0; // from its position, which it has again afterwards
    virtual void SaveToFile(const QString &fileName) = 0; // whole or not at all
    virtual void LoadFromStream(QIODevice &stream) = 0; // from its position to its end
    virtual Ref<IzqArchiveObject> Prior() = 0; // in the selection that it came from
    virtual Ref<IzqArchiveObject> Next() = 0;
};

class IzqArchivePart : public virtual IInterface, public virtual IzqAttributes
{
public:
    static constexpr Iid<IzqArchivePart> iid{"{73C40002-D98F-4F7C-8341-6085DC19B964}"};
    virtual Ref<IzqArchiveObject> AddObject(const QString &id) = 0; // ids may repeat: the first one is found
    virtual Ref<IzqArchiveObject> FindObject(const QString &id) = 0; // without an id any object
    virtual Ref<IzqArchiveObject> SelectObject(const QString &xpath) = 0; // from STORAGE, in a part from its FILE: "I[@kind='x']"
    virtual bool CheckPassword(const QString &id) = 0; // whether that object opens with the pass phrase that is set
};

class IzqArchive : public virtual IzqArchivePart
{
public:
    static constexpr Iid<IzqArchive> iid{"{73C40003-D98F-4F7C-8341-6085DC19B964}"};
    virtual int GetPartCount() = 0;
    virtual Ref<IzqArchivePart> GetPart(int index) = 0;
    virtual Ref<IzqArchivePart> GetPartById(const QString &id) = 0;
    virtual QString GetPartId(int index) = 0;
    virtual Ref<IzqArchivePart> AddPart(const QString &id) = 0; // or the one that there is
    virtual void SetPassword(const QByteArray &passPhrase) = 0; // for objects written and read from now on
    virtual void BeginUpdate() = 0;
    virtual void EndUpdate() = 0;
};

class IzqArchiveFactory : public virtual IInterface
{
public:
    static constexpr Iid<IzqArchiveFactory> iid{"{849A7AFE-014A-4EEE-B165-F4647E14C341}"};
    // The file is opened at the first use, which throws when it is missing (to read) or damaged.
    virtual Ref<IzqArchive> OpenArchive(const QString &fileName, ArchiveMode mode) = 0;
    virtual Ref<IzqArchive> OpenArchiveStream(QIODevice *stream, ArchiveMode mode, bool ownsStream) = 0;
};

// Where an object of that name goes below a folder. Throws when the name would lead out of it.
QString PathInFolder(const QString &folder, const QString &objectId);

} // namespace jxFactory

extern "C" {
platform::Ref<jxFactory::IzqArchive> NewArchive(const QString &fileName, jxFactory::ArchiveMode mode);
platform::Ref<jxFactory::IzqArchive> NewArchiveFromStream(QIODevice *stream, jxFactory::ArchiveMode mode, bool ownsStream);
}
