#include "Patchcommon/UpdateServer.h"
#include "Coreforms/DSAMsg.h"
#include "Patchcommon/UpdateFolders.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/uCompileTime.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QFileInfo>
#include <QUrl>

using platform::HttpOutcome;

namespace Patchcommon {

QString UpdateUrl(const QString &query)
{
    return platform::serverUrl(zqVaxoUtils::GetHost()) + "/cgi-bin/update81.pl?" + query;
}

platform::Connection UpdateConnection()
{
    platform::Connection connection = platform::readConnection(zqBase::RegDefaultProfileKey());
    connection.userAgent = QString("Mozilla/3.0 (compatible; Sorvane Updater Lite %1)").arg(zqUtils::FileVersionString()); // the user's is for web sites
    return connection;
}

QByteArray Get(const QString &url, const std::function<bool()> &stopped, const QString &userAgent)
{
    platform::Connection connection = UpdateConnection();
    if (!userAgent.isEmpty())
        connection.userAgent = userAgent;
    const platform::HttpAnswer answer = platform::fetch({.url = url, .connection = connection, .maxBody = 256 << 20, .stopped = stopped});
    const QString shown = QUrl(url).toString(QUrl::RemovePassword);
    if (answer.outcome == HttpOutcome::Stopped)
        throw Abort();
    if (answer.outcome == HttpOutcome::TimedOut)
        throw Exception(tr("timeout (URL: %1)").arg(shown));
    if (answer.outcome != HttpOutcome::Answered || answer.status != 200)
        throw Exception(tr("%1 (Code: %2, URL: %3)").arg(answer.text, QString::number(answer.error ? answer.error : answer.status), shown));
    return answer.body;
}

QString FileInside(const QString &folder, const QString &name)
{
    const QString path = PathInside(folder, name);
    if (QFileInfo(path).isDir())
        throw Exception(tr("'%1' is no name of a file").arg(name));
    return path;
}

int InstalledRevision()
{
    return platform::Registry::value(zqBase::RegCoreKey(), "Revision", 0).toInt();
}

int InstalledDBRevision()
{
    return platform::Registry::value(zqBase::RegCoreKey(), "DBRevision", 0).toInt();
}

bool IsDownloadPromptOff()
{
    return !Coreforms::DSAIdentsGetState("Autoupdate");
}

} // namespace Patchcommon
