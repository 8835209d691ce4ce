#include "Announcetask/Answers.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/WriteAll.h"
#include <QDir>

namespace Announcetask {

QString AnswerFolder(int project)
{
    return platform::programFolder() + "/Cache/Submitter/" + QString::number(project);
}

// A line each for summary and address, then the page. No browser would open it by its name.
static QString fileOf(int project, const QString &engine, const QString &pageUrl)
{
    return AnswerFolder(project) + u'/' + platform::md5Text((engine + u'\n' + pageUrl).toUtf8()) + ".answer";
}

void SaveAnswer(int project, const QString &engine, const QString &pageUrl, const TAnswer &answer)
{
    QDir().mkpath(AnswerFolder(project));
    QFile file(fileOf(project, engine, pageUrl)); // of thousands, none of which is worth waiting for the disk
    const QByteArray bytes = (answer.Summary.simplified() + u'\n' + answer.Address.simplified() + u'\n' + answer.Html).toUtf8();
    if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) || !platform::writeAll(file, bytes)) {
        const QString reason = file.errorString();
        file.remove(); // a part would read as an answer without a reason
        throw Exception(tr("Cannot write %1: %2").arg(file.fileName(), reason));
    }
}

std::optional<TAnswer> LoadAnswer(int project, const QString &engine, const QString &pageUrl)
{
    QFile file(fileOf(project, engine, pageUrl));
    if (!file.open(QIODevice::ReadOnly))
        return {};
    return TAnswer{QString::fromUtf8(file.readLine()).trimmed(), QString::fromUtf8(file.readLine()).trimmed(), QString::fromUtf8(file.readAll())};
}

void RemoveAnswer(int project, const QString &engine, const QString &pageUrl)
{
    QFile::remove(fileOf(project, engine, pageUrl));
}

} // namespace Announcetask
