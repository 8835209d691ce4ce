// Four lists in Patchservice/Garbage, each of lines.
#include "Patchcommon/UpdateFolders.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/RetryRegistry.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/system/Registry.h"
#include "platform/threads/Sync.h"
#include "zqUtils/CommaText.h"
#include <QFile>
#include <mutex>

using Patchcommon::ChangeablePath, platform::Registry;

namespace Patchservice {
namespace {

QString listFile(const char *list)
{
    return Patchcommon::GetServiceDir() + "/Garbage/" + list;
}

// A line that fails keeps no other from being swept.
void sweep(const char *list, const std::function<void(const QString &line)> &remove)
{
    QFile file(listFile(list));
    if (!file.open(QIODevice::ReadOnly))
        return;
    for (const QString &line : QString::fromUtf8(file.readAll()).split("\r\n", Qt::SkipEmptyParts)) {
        try {
            remove(line);
        } catch (const Exception &error) {
            WriteTrace("UGarbage", "Exception", error.text());
        }
    }
    file.remove();
}

QString keyPath(const QString &root, const QString &key)
{
    return TKey(RootKey(root.toUInt()), key).Path();
}

class TUGarbage : public Object<IUGarbage>
{
public:
    void PutFile(const QString &fileName) override { put("PutFile", "Files.grb", fileName); }
    void PutDirectory(const QString &folder) override { put("PutDirectory", "Dirs.grb", folder); }
    void PutRegKey(RootKey root, const QString &key) override { put("PutRegKey", "RKeys.grb", QString::number(root) + u' ' + key); }
    void PutRegKeyValue(RootKey root, const QString &key, const QString &name) override
    {
        // In quotes where they hold blanks.
        put("PutRegKey", "RKeyVals.grb", QStringList{QString::number(root), zqUtils::CommaText({key}), zqUtils::CommaText({name})}.join(u' '));
    }

    void Garbage() override
    {
        const Trace trace("UGarbage", "Garbage");
        const std::lock_guard lock(m_mutex);
        sweep("Files.grb", [](const QString &line) { QFile::remove(ChangeablePath(line)); });
        sweep("Dirs.grb", [](const QString &line) { DeleteDirTree(ChangeablePath(line)); });
        sweep("RKeys.grb", [](const QString &line) { Registry::removeKey(keyPath(line.section(u' ', 0, 0), line.section(u' ', 1))); });
        sweep("RKeyVals.grb", [](const QString &line) {
            const QStringList parts = zqUtils::SplitCommaText(line);
            Registry::removeValue(keyPath(parts.value(0), parts.value(1)), parts.value(2));
        });
    }

private:
    void put(const char *operation, const char *list, const QString &line)
    {
        const Trace trace("UGarbage", operation, line);
        const std::lock_guard lock(m_mutex);
        TFile file(listFile(list), TFile::Append);
        file.Write(line.toUtf8() + "\r\n");
        file.Commit();
    }

    platform::NamedMutex m_mutex{classId};
};

const auto entry = Serves<IUGarbage, TUGarbage>();

} // namespace
} // namespace Patchservice
