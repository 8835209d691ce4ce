#include "Gradecommon/Documents.h"
#include "core/Coreinst.h"
#include "jxFactory/Archive.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/threads/Sync.h"
#include <QBuffer>
#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <mutex>

using namespace Qt::StringLiterals;
using namespace jxFactory;

namespace Gradecommon {

static auto factory()
{
    const auto found = core::manager<IzqArchiveFactory>("jxFactory");
    if (!found)
        throw Exception(tr("The archive manager is missing"));
    return found;
}

class DocumentLock
{
public:
    explicit DocumentLock(const QString &fileName)
        : m_mutex(platform::md5Text(QStringView(QString(fileName + u"KEL_MUTEX_ID_32502809"_s)))), m_lock(m_mutex)
    {
    }

private:
    platform::NamedMutex m_mutex;
    std::lock_guard<platform::NamedMutex> m_lock;
};

static void write(const Ref<IzqArchive> &archive, const QString &stream, const QVariantMap &values)
{
    QByteArray json = QJsonDocument(QJsonObject::fromVariantMap(values)).toJson();
    QBuffer buffer(&json);
    buffer.open(QIODevice::ReadOnly);
    auto object = archive->FindObject(stream);
    if (!object)
        object = archive->AddObject(stream);
    object->LoadFromStream(buffer);
}

bool TWideDocStre::LoadFromDocFile(const QString &fileName, const QString &stream)
{
    const DocumentLock lock(Root + fileName);
    if (!QFile::exists(Root + fileName))
        return false;
    try {
        const auto object = factory()->OpenArchive(Root + fileName, ReadOnly)->FindObject(stream.isEmpty() ? RepStream : stream);
        const QJsonDocument values = object ? QJsonDocument::fromJson(object->GetData()) : QJsonDocument();
        if (!values.isObject())
            return false;
        publish(values.object().toVariantMap());
        return true;
    } catch (const Exception &) {
        return false;
    }
}

void TWideDocStre::SaveToDocFile(const QString &fileName)
{
    const DocumentLock lock(Root + fileName);
    QBuffer document;
    document.open(QIODevice::ReadWrite);
    write(factory()->OpenArchiveStream(&document, ReadWrite, false), RepStream, published());
    platform::writeFile(Root + fileName, document.data());
}

void TWideDocStre::SaveToDocFile2(const QString &fileName, const QString &stream)
{
    const DocumentLock lock(Root + fileName);
    if (QFile::exists(Root + fileName))
        write(factory()->OpenArchive(Root + fileName, ReadWrite), stream, published());
}

} // namespace Gradecommon
