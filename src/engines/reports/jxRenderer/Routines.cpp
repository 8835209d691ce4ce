/*
 * Helps renderers with paths, file names and script strings, and renders a report into a temporary
 * folder of its own. Apart from RenderTemporary, which takes its file name from NewTempFileName,
 * the functions stand alone.
 */
#include "jxRenderer/Routines.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqFileUtils/uFilesUtils.h"
#include <QScopeGuard>
#include <QTemporaryDir>

namespace jxRenderer {

QString ExpandReportMacros(const QString &path)
{
    QString expanded = path;
    // Goes first, as it brings in a %corepath% that the next step replaces.
    expanded.replace(QLatin1StringView("%viewer%"), QLatin1StringView("%corepath%/Templates"), Qt::CaseInsensitive);
    // A path without macros comes back as it was, backslashes included.
    if (!expanded.contains(QLatin1StringView("%corepath%"), Qt::CaseInsensitive))
        return expanded;
    expanded.replace(QLatin1StringView("%corepath%"), platform::programFolder(), Qt::CaseInsensitive);
    expanded.replace(u'\\', u'/');
    const QString folder = platform::programFolder() + u'/';
    return expanded.startsWith(folder) ? platform::programFile(expanded.sliced(folder.size())) : expanded;
}

QString NewTempFileName(const QString &name)
{
    QTemporaryDir folder(QDir::tempPath() + QStringLiteral("/report-XXXXXX"));
    if (!folder.isValid())
        throw Exception(tr("Cannot make a temporary folder: %1").arg(folder.errorString()));
    // The folder outlives this object, so whoever takes the name has to remove it.
    folder.setAutoRemove(false);
    return folder.filePath(zqFileUtils::SafeFileName(name));
}

QString FileNameFor(const QString &title)
{
    QString name = zqFileUtils::SafeFileName(title).left(240).replace(u' ', u'_');
    // The limit is in bytes: 200 Cyrillic letters take 400 bytes and are cut to 120 letters.
    while (name.toUtf8().size() > 240)
        name.chop(1);
    return name;
}

bool IsFalseText(const QString &text)
{
    // Compared exactly, so "False" counts as true.
    return text.isEmpty() || text == u'0' || text == QLatin1StringView("false");
}

QString QuoteScriptString(const QString &text)
{
    QString literal = QStringLiteral("'");
    for (const QChar c : text) {
        // The backslash goes in here and the character or its letter below: a line break becomes
        // \n, a quote \'.
        if (c == u'\n' || c == u'\r' || c == u'\'' || c == u'\\')
            literal += u'\\';
        literal += c == u'\n' ? u'n' : c == u'\r' ? u'r' : c;
    }
    return literal += u'\'';
}

QString UnquoteScriptString(const QString &text)
{
    if (!text.startsWith(u'\''))
        return text;
    // The closing quote may be missing. A lone quote is not taken for both ends and gives an empty
    // text.
    const qsizetype end = text.size() - (text.size() > 1 && text.endsWith(u'\''));
    QString result;
    for (qsizetype i = 1; i < end; ++i) {
        // Looks no further than end, so the closing quote can't count as half of a doubled one:
        // 'a''b' gives a'b.
        const QChar c = text[i], next = i + 1 < end ? text[i + 1] : QChar();
        if (c == u'\\' && (next == u'n' || next == u'r'))
            result += next == u'n' ? u'\n' : u'\r';
        else if ((c == u'\\' && (next == u'\\' || next == u'\'')) || (c == u'\'' && next == u'\''))
            result += next;
        else {
            result += c;
            continue;
        }
        ++i;
    }
    return result;
}

Ref<jxReport::IrenderedReportFiles> RenderTemporary(jxReport::IreportRendererFile &renderer, const QString &name)
{
    const QString fileName = NewTempFileName(name);
    // Takes the folder away with any half-written file if something below throws.
    auto unused = qScopeGuard([&] { QFileInfo(fileName).dir().removeRecursively(); });
    renderer.SetFileName(fileName);
    const auto files = query<jxReport::IrenderedReportFiles>(renderer.Render());
    if (!files || files->GetFiles().isEmpty())
        throw Exception(tr("The report has nothing to show."));
    files->SetTemporary(true);
    unused.dismiss();
    return files;
}

} // namespace jxRenderer
