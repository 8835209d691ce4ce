/*
 * Turns a report's page into one that can stand alone. PackReport() parses the HTML, and TPacker
 * walks its elements, copies the local files they show into the TExportPage, puts style sheets
 * into the page itself and rewrites the addresses. Attributes of the suite's own steer this and
 * are removed on the way: sorvaneid marks what may come along from outside the page's folder,
 * sorvanehide lists attributes to drop, and sorvanedel dissolves an element. Saving is left to the
 * caller.
 */
#include "zqExport/Exporter.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqUTF/EncodingHTML.h"
#include "zqExport/Branding.h"
#include "zqExport/Logo.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqVaxoUtils/OwnFiles.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqxml/Xml.h"
#include <QDir>
#include <QRegularExpression>
#include <QUrl>

using zqFileUtils::IsBelow;
using zqxml::TXmlNode;

namespace zqExport {
namespace {

// Gives the attribute in which an element names its file, or null if it has none. The name must be
// in lower case.
const char *linkOf(const QString &element)
{
    static const QHash<QString, const char *> links{
        {"a", "href"}, {"area", "href"}, {"img", "src"}, {"script", "src"}, {"input", "src"}, {"frame", "src"}, {"iframe", "src"},
        {"bgsound", "src"}, {"embed", "src"}, {"layer", "src"}, {"ilayer", "src"}, {"table", "background"}, {"td", "background"},
        {"tr", "background"}, {"th", "background"}, {"body", "background"}, {"q", "cite"}, {"blockquote", "cite"},
        {"ins", "cite"}, {"del", "cite"}, {"object", "data"}};
    return links.value(element);
}

bool isLogo(const QString &file)
{
    const auto settings = Crawlcfg::ConfigManager();
    return settings && QFileInfo(file) == QFileInfo(settings->GetRoot()->GetValue("Rpt_Logo").toString());
}

bool isSuites(const QString &file)
{
    const QDir suite(platform::programFolder());
    return IsBelow(file, suite.filePath("Templates")) || IsBelow(file, suite.filePath("Themes")) || isLogo(file) || IsBrandingPicture(file);
}

// Works on one document, changing it in place. Files may be taken from the folder of the page and
// below; those of the suite itself need a mark, except for style sheets.
class TPacker
{
public:
    // Without an absolute name both addresses stay empty. Relative links then don't resolve to
    // local files, and isOwn() refuses every file.
    TPacker(const QString &fileName, TExportPage &page) : m_page(page)
    {
        if (QDir::isAbsolutePath(fileName))
            m_base = m_here = QUrl::fromLocalFile(QDir::cleanPath(fileName));
    }
    void Pack(TXmlNode element);
    // Marked files that weren't there, and any that couldn't be read.
    QStringList Missing;

private:
    bool isOwn(const QString &file) const { return !m_here.isEmpty() && IsBelow(file, QFileInfo(m_here.toLocalFile()).path()); }
    void includeStyle(TXmlNode link) const;
    void bringAlong(TXmlNode element, const char *link, bool isMarked);
    void linkToPage(TXmlNode element, const char *link, const QUrl &target) const;

    TExportPage &m_page;
    // The first stays the page's own address and decides what is its own; the second follows base
    // elements and only resolves links.
    QUrl m_here, m_base;
    QHash<QString, QString> m_addresses; // of the files that come along
};

void TPacker::Pack(TXmlNode element)
{
    // The value is a list: "onclick, style" removes these two attributes and then the list itself.
    if (const QString hidden = element.GetAttrValue("sorvanehide"); !hidden.isEmpty()) {
        for (const QString &name : hidden.split(u','))
            element.FreeAttribute(name.trimmed().toLower());
        element.FreeAttribute("sorvanehide");
    }
    const QString name = element.GetName().toLower();
    if (name == QLatin1StringView("base"))
        m_base = m_base.resolved(QUrl(element.GetAttrValue("href")));
    else if (name == QLatin1StringView("link") && element.GetAttrValue("rel").toLower() == QLatin1StringView("stylesheet"))
        return includeStyle(element);
    // The mark is read before the line below removes it.
    if (const char *link = linkOf(name); link && element.AttributeExists(link))
        bringAlong(element, link, element.AttributeExists("sorvaneid"));
    element.FreeAttribute("sorvaneid");
    // The children are packed before their parent may dissolve, so they are finished when they
    // move up.
    for (const TXmlNode child : element.Elements())
        Pack(child);
    if (element.GetAttrValue("sorvanedel").toLower() != QLatin1StringView("true"))
        return;
    // Always takes the first child and puts it right before the element, so a and b end up as a, b
    // in its place. Freeing the element any earlier would take them with it.
    while (const TXmlNode child = element.GetChildren())
        element.InsertPrevSibling(child);
    element.Free();
}

void TPacker::bringAlong(TXmlNode element, const char *link, bool isMarked)
{
    const QUrl target = m_base.resolved(QUrl(element.GetAttrValue(link).trimmed()));
    // Removed here because the test for local files would leave such an address in the page.
    if (element.GetAttrValue(link).startsWith(u"mk:")) // into our help, which no browser opens
        return element.FreeAttribute(link);
    if (!target.isLocalFile())
        return;
    QString file = target.toLocalFile();
    // Other pages don't come along. A marked link to one is redirected, an unmarked one stays as
    // it is.
    if (QDir::match("*.htm;*.html", target.fileName())) {
        if (isMarked)
            linkToPage(element, link, target);
        return;
    }
    // What href or cite names is only linked, not shown, so it comes along only with a mark.
    const bool isShown = qstrcmp(link, "href") != 0 && qstrcmp(link, "cite") != 0;
    if (!isMarked && !isShown)
        return;
    // The mark alone isn't enough: a file elsewhere on the disk must also belong to the suite, or
    // have a kept copy.
    const bool isAllowed = isOwn(file) || (isMarked && isSuites(file));
    // Since the report was made, the user may have chosen another logo, or another machine.
    const QString kept = isMarked && !isAllowed ? zqVaxoUtils::KeptPicture(file) : QString();
    if (!kept.isEmpty())
        file = kept;
    // Reported once per file, and only if marked; an unmarked address just stays.
    if (!QFileInfo::exists(file)) {
        if (isMarked && !Missing.contains(file))
            Missing << file;
        return;
    }
    if (!isAllowed && kept.isEmpty())
        return;
    // A file used several times is read and added once, and later elements share its address.
    if (!m_addresses.contains(file)) {
        const QFileInfo info(file);
        try {
            QByteArray data = platform::readFile(file);
            if (isLogo(file) || element.GetParent().GetAttrValue("class") == QLatin1StringView("logo")) {
                const TLogo logo = LogoOf(data);
                data = logo.Picture;
                element.SetAttrValue("width", logo.Width);
            }
            // Follows the bytes rather than the old name, since the logo's data may have been
            // replaced above.
            const QString suffix = data.startsWith("\x89PNG") ? QStringLiteral("png") : info.suffix();
            // The number is the count of files so far, taken before this one is entered: the first
            // logo.png becomes logo_0.png. It keeps files of one name from different folders
            // apart.
            m_addresses[file] = m_page.AddFile(QStringLiteral("%1_%2.%3").arg(info.completeBaseName()).arg(m_addresses.size()).arg(suffix), data);
        } catch (const Exception &) {
            Missing << file;
            return;
        }
    }
    element.SetAttrValue(link, m_addresses[file]);
}

// A link within this page keeps only its fragment, so page.htm#part becomes #part. One to another
// page becomes a bare # that shows a message.
void TPacker::linkToPage(TXmlNode element, const char *link, const QUrl &target) const
{
    const bool isHere = target.matches(m_here, QUrl::RemoveFragment);
    element.SetAttrValue(link, u'#' + (isHere ? target.fragment() : QString()));
    if (!isHere)
        element.SetAttrValue("onclick", "alert(\"" + tr("This link is not included in the report") + "\"); return false");
}

void TPacker::includeStyle(TXmlNode link) const
{
    const QUrl target = m_base.resolved(QUrl(link.GetAttrValue("href")));
    if (!target.isLocalFile())
        return;
    QString file = target.toLocalFile();
    // A sheet that has gone, say with an older installation, is replaced by the suite's current
    // one.
    if (!QFileInfo::exists(file))
        file = zqVaxoUtils::GetUICSSFilename();
    if (!QFileInfo::exists(file) || !(isOwn(file) || isSuites(file)))
        return;
    static const QRegularExpression comment(QStringLiteral("/\\*.*?\\*/"), QRegularExpression::DotMatchesEverythingOption);
    // The link becomes a style element, so href and rel have to go and the sheet's text moves
    // inside.
    link.SetName("style");
    for (const char *name : {"href", "rel"})
        link.FreeAttribute(name);
    link.SetAttrValue("type", "text/css");
    link.SetText(u'\n' + QString::fromUtf8(platform::readFile(file)).remove(comment));
}

} // namespace

QStringList PackReport(const TReportPage &report, TExportPage &page)
{
    zqUTF::THtmlEncoding text(65001);
    // Html goes before the file, but FileName still gives the base for relative addresses, so it
    // is useful with both.
    text.HtmlPageToUnicode(report.Html.isEmpty() ? platform::readFile(report.FileName) : report.Html);
    const auto document = zqxml::THtmlDocument::CreateFromMemory(text.GetUtf8Data(), "utf-8");
    TPacker packer(report.FileName, page);
    if (const TXmlNode root = document.GetRootNode())
        packer.Pack(root);
    page.Subject = report.Name;
    // Written only after packing, as the new addresses are in the document by then.
    page.Html = document.SaveToDoc();
    return packer.Missing;
}

} // namespace zqExport
