#pragma once
// Files in the way that a transaction needs them. All of these throw with the system's reason.
#include "Vaultengine/Events.h"
#include "platform/system/Files.h"
#include <QFile>

namespace Vaultengine {

// A file that lets the user cancel while it is read or written. A new one is for its owner's eyes only.
class TJXFileStream : public QFile
{
public:
    TJXFileStream(const QString &fileName, OpenModeFlag mode, TdbmEventHandlers &events);
    void CopyTo(TJXFileStream &target);

private:
    qint64 readData(char *data, qint64 size) override;
    qint64 writeData(const char *data, qint64 size) override;

    TdbmEventHandlers &m_events;
};

void CreateFolderOf(const QString &file);

} // namespace Vaultengine
