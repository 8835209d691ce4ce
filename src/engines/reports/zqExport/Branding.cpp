/*
 * Reads the header and footer texts from the settings and prepares their pictures for use in a
 * report. textOf() fetches a text with the pictures it names; BrandingText() then rewrites their
 * addresses, and IsBrandingPicture() compares a file with them. The settings are read anew on each
 * call.
 */
#include "zqExport/Branding.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqUTF/EncodingHTML.h"
#include "zqVaxoUtils/OwnFiles.h"
#include <QRegularExpression>
#include <QUrl>

namespace zqExport {
namespace {

struct TText
{
    QString Html;
    QList<zqVaxoUtils::TReportPicture> Pictures;
};

TText textOf(const QString &part)
{
    const auto settings = Crawlcfg::ConfigManager();
    // Part "Header" with "_File" reads "Rpt_Header_File"; an empty name reads "Rpt_Header", which
    // is the text itself or the path of its file. It may be called only after settings was tested
    // for null, hence the order in the condition below.
    const auto setting = [&](const QString &name) { return settings->GetRoot()->GetValue("Rpt_" + part + name); };
    if (!settings || !setting("_Enabled").toBool())
        return {};
    QString html = setting({}).toString();
    QDir folder(platform::programFile("BIN"));
    if (setting("_File").toBool()) {
        const QFileInfo file(html);
        // Relative pictures are looked up beside the text's file, or in BIN when the text stands
        // in the settings.
        folder = file.dir();
        html = file.isFile() ? zqUTF::PageToUnicode(platform::readFile(file.filePath())) : QString();
    }
    return {html, zqVaxoUtils::ReportPictures(html, folder)};
}

} // namespace

QString BrandingText(const QString &part)
{
    TText text = textOf(part);
    for (const auto &[source, file] : std::as_const(text.Pictures)) {
        // The page may write an ampersand either way, so the source a&b.png also finds
        // a&amp;b.png.
        const QString written = QRegularExpression::escape(source).replace("\\&", "&(?:amp;)?");
        // The address must end with the quote it began with, and the lookahead keeps an unquoted
        // logo.png from matching the start of a longer name.
        const QRegularExpression address("(<img\\b[^>]*?\\s)src\\s*=\\s*([\"']?)" + written + "\\2(?=[\\s/>])", QRegularExpression::CaseInsensitiveOption);
        const QString found = QUrl::fromLocalFile(file).toString(QUrl::FullyEncoded).toHtmlEscaped();
        // The sorvaneid mark lets PackReport take the picture along although it lies outside the
        // page's folder.
        text.Html.replace(address, "\\1sorvaneid=\"True\" src=\"" + found + '"');
    }
    return text.Html;
}

bool IsBrandingPicture(const QString &file)
{
    const auto shows = [&](const QString &part) {
        return std::ranges::any_of(textOf(part).Pictures, [&](const auto &picture) { return QFileInfo(picture.File) == QFileInfo(file); });
    };
    return shows("Header") || shows("Footer");
}

} // namespace zqExport
