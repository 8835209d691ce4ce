#include "Gradecommon/AnReport.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QAction>
#include <QMetaMethod>
#include <QRegularExpression>
#include <QStringConverter>
#include <QWidget>

using namespace Qt::StringLiterals;

namespace Gradecommon {

static bool trigger(QObject *component, const QString &name)
{
    QAction *action = component->findChild<QAction *>(name);
    if (action)
        action->trigger();
    return action;
}

// Slots don't count: a page must not reach close() or deleteLater().
static bool call(QObject *component, const QString &name)
{
    const QMetaObject *type = component->metaObject();
    const QMetaMethod method = type->method(type->indexOfMethod((name.toUtf8() + "()").constData()));
    return method.methodType() == QMetaMethod::Method && method.access() == QMetaMethod::Public && method.invoke(component);
}

static void showHelp(const QString &link)
{
    const auto start = link.indexOf(u"::/HTML"_s, 0, Qt::CaseInsensitive);
    core::Host()->openHelp(u"ErrorCodes.chm"_s, start < 0 ? QString() : link.sliced(start + 3));
}

bool HandleInProcLink(QObject *component, const QString &address)
{
    QString link = address;
    while (link.endsWith(u'/'))
        link.chop(1);
    if (link.contains(u"ErrorCodes.htm#p"_s, Qt::CaseInsensitive)
        || link.contains(u"WinsockErrors.htm#p"_s, Qt::CaseInsensitive)) {
        showHelp(link);
        return true;
    }
    const bool isAction = link.startsWith(u"action://"_s, Qt::CaseInsensitive);
    if (!isAction && !link.startsWith(u"method://"_s, Qt::CaseInsensitive))
        return false;
    QString name = link.sliced(9);
    if (name.endsWith(u'\\'))
        name.chop(1);
    const auto run = isAction ? trigger : call;
    const auto *widget = qobject_cast<QWidget *>(component);
    if (!name.isEmpty() && !run(component, name) && widget && widget->window() != widget)
        run(widget->window(), name);
    return true;
}

static QString asAddress(QString folder)
{
    return folder.replace(u'\\', u'/').replace(u' ', u"%20"_s);
}

void ReplaceOldCorePath2New(const QString &reportFile)
{
    static const QRegularExpression links(uR"((?:mk:@MSITStore:(.+?)[\\/]Help)|(?:res://(.+?)[\\/]BIN))"_s);
    try {
        const QByteArray bytes = platform::readFile(reportFile);
        auto encoding = QStringConverter::encodingForData(bytes).value_or(QStringConverter::Utf8);
        if (encoding == QStringConverter::Utf8 && !bytes.isValidUtf8())
            encoding = QStringConverter::Latin1; // some code page: every byte stays as it is
        QString text = QStringDecoder(encoding)(bytes);
        const auto match = links.match(text);
        const QString old = match.captured(1) + match.captured(2), current = platform::programFolder();
        if (old.isEmpty() || old.compare(current, Qt::CaseInsensitive) == 0)
            return;
        text.replace(old, current).replace(asAddress(old), asAddress(current));
        const bool hasMark = encoding != QStringConverter::Utf8 || bytes.startsWith("\xEF\xBB\xBF");
        const auto mark = hasMark ? QStringConverter::Flag::WriteBom : QStringConverter::Flag::Default;
        platform::writeFile(reportFile, QStringEncoder(encoding, mark)(text));
    } catch (const Exception &) {
        // The report can be read all the same.
    }
}

QString TextFormater(QString text)
{
    return text.replace(u","_s, u",<wbr>"_s).replace(u"."_s, u".<wbr>"_s);
}

QString SetParValues(const QString &minimum, const QString &maximum, const QString &average, const QString &real, QString text)
{
    return text.replace(u"%%MIN%%"_s, minimum)
        .replace(u"%%MAX%%"_s, maximum)
        .replace(u"%%AVER%%"_s, average)
        .replace(u"%%REAL%%"_s, real);
}

} // namespace Gradecommon
