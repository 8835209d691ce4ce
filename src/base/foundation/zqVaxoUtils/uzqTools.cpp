/*
 * Holds what the modules share about the host: its window, the service's address, the files of
 * report pages, the way to job queue, log and message boxes, and besides these the handling of
 * mail addresses. Window handle and project box panel are statics handed out by reference, so they
 * are set through the same function that reads them. The service's address and the chosen style
 * are looked up in the registry at each call, with a fallback when the entry is empty or the
 * style's file is gone.
 */
#include "zqVaxoUtils/uzqTools.h"
#include "framework/contracts/Host.h"
#include "platform/network/Mime.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqUtils/uCompileTime.h"
#include "zqUtils/uTools.h"
#include <QDir>
#include <QFile>
#include <QLocale>
#include <QRegularExpression>

namespace zqVaxoUtils {

namespace {

QString pageFile(const QString &name, bool escape)
{
    const QString file = platform::programFile("Templates/" + name);
    return escape ? zqFileUtils::PathEscape(file) : file;
}

} // namespace

platform::Handle &MainFormHandle()
{
    static platform::Handle handle = 0;
    return handle;
}

QWidget *&ProjectBoxPlacement()
{
    static QWidget *panel = nullptr;
    return panel;
}

QString GetHost()
{
    const auto address = [](const QString &name) { return platform::Registry::value(zqBase::RegHostKey(), name).toString(); };
    // Fixed at the first call, while the registry is read anew each time. With "-host test" the
    // value named "test" is tried first, then REG_Host, then ServiceAddress().
    static const QString chosen = zqUtils::GetCmdLineArg("host");
    for (const QString &found : {chosen.isEmpty() ? QString() : address(chosen), address(zqBase::REG_Host)}) {
        if (!found.isEmpty())
            return found;
    }
    return zqBase::ServiceAddress();
}

// Only the file name of the setting is used: "../other/my.css" means my.css in Templates. An empty
// setting names the folder itself, which isn't a file, and so leads to default.css.
QString GetCSSFilename(bool escape)
{
    // The setting may come from anybody's backup: no file elsewhere goes out with the reports.
    const QString chosen = QFileInfo(platform::Registry::value(zqBase::RegDefaultProfileKey(), "Style").toString()).fileName();
    return pageFile(QFileInfo(pageFile(chosen, false)).isFile() ? chosen : "default.css", escape); // the user may have deleted it
}

QString GetUICSSFilename(bool escape)
{
    return pageFile("gui.css", escape);
}

QString GetLogoFilename(bool escape)
{
    return pageFile("logo.gif", escape);
}

QString GetSorvaneUserAgentTag()
{
    return " Sorvane/" + zqUtils::FileVersionString();
}

QList<std::pair<QString, QString>> ReportLanguages()
{
    QList<std::pair<QString, QString>> found{{QLocale::languageToString(QLocale::English), "en"}};
    const QDir folder(platform::programFile("Locale"));
    for (const QString &code : folder.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        // English is in the list already; a folder without report.mo has no translation of
        // reports.
        if (code != "en" && QFile::exists(folder.filePath(code + "/LC_MESSAGES/report.mo")))
            found.append({QLocale::languageToString(QLocale(code).language()), code});
    }
    // Pairs sort by the shown name first, so English takes its place among the others.
    std::sort(found.begin(), found.end());
    return found;
}

Ref<core::IJobManager> GetJobManager()
{
    return core::manager<core::IJobManager>("jobqueue");
}

void MessageToMeX(const QString &source, int projectId, const core::LogText &text, int kind, const QString &data)
{
    if (const auto log = core::LogManager())
        log->Add({.source = source, .projectId = projectId, .text = text.html, .kind = kind,
                  .data = data.isEmpty() ? QVariant() : QVariant(data)});
}

void ShowMessageAsync(const QString &text, const QString &caption, core::LogKind kind, std::function<void()> accepted)
{
    core::Host()->tell(text, caption, kind, std::move(accepted));
}

bool ValidateEMail(const QString &address)
{
    static const QRegularExpression valid = [] {
        const QString run = "(?:%[\\da-f]{2}|[-\\w!$&'*+~])+";
        const QString label = "\\w(?:[-\\w]*\\w)?", last = "[a-z](?:[-\\w]*\\w)?";
        const QString domain = "(?:\\d{1,3}(?:\\.\\d{1,3}){3}|(?:" + label + "\\.)*" + last + ")";
        return QRegularExpression(QRegularExpression::anchoredPattern(run + "(?:\\." + run + ")*@" + domain),
                                  QRegularExpression::CaseInsensitiveOption);
    }();
    // In the pattern \w takes only ASCII, so the address is converted first.
    return valid.match(platform::asciiMailAddress(address)).hasMatch();
}

QStringList SplitEMails(const QString &list)
{
    static const QRegularExpression between(QStringLiteral("[,;\\s]+"), QRegularExpression::UseUnicodePropertiesOption); // web pages have no-break spaces
    // "Ann Lee <ann@a.test>", as mail programs copy it, is one address; so are "Lee, Ann <ann@a.test>" and "'ann@a.test' <ann@a.test>".
    static const QRegularExpression withName(
        QStringLiteral(R"re((?<![^\s,;>])(?:"[^"]*"|'[^'<>]*'|(?:[-' \pL]+,)?[^<>,;"@]*)\s*<\s*([^\s<>,;"]+)\s*>)re"));
    return QString(list).replace(withName, QStringLiteral(" \\1 ")).split(between, Qt::SkipEmptyParts);
}

} // namespace zqVaxoUtils
