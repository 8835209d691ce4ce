#include "Patchcommon/UpdateLog.h"
#include "Patchcommon/UpdateFolders.h"
#include "platform/system/Application.h"
#include <QFile>
#include <fcntl.h>
#include <unistd.h>

namespace Patchcommon {

QString UpdateLogFile()
{
    return platform::programFile(GetUpdatesDir() + "/Log") + "/update.log";
}

Logged AppendToUpdateLog(const QString &line)
{
    // Opened for each line, since an update that is complete gives the file another name.
    const auto opened = [](const QString &name) { return open(QFile::encodeName(name).constData(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666); };
    int file = opened(platform::programFolder() + "/Updates/Log/update.log");
    if (file < 0 && (file = opened(UpdateLogFile())) < 0)
        return Logged::CannotOpen;
    const QByteArray bytes = line.toUtf8().replace("\r\n", "<#NL>") + "\r\n";
    errno = ENOSPC; // of a write that is cut short
    const bool isWritten = write(file, bytes.constData(), size_t(bytes.size())) == bytes.size();
    close(file);
    return isWritten ? Logged::Yes : Logged::CannotWrite;
}

} // namespace Patchcommon
