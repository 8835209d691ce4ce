/*
 * Gathers a page's title, description, keywords and links, and judges for each link whether it may
 * be followed and whether it stays on the site. Analyze takes most links from the reference list
 * object, then parses the page itself for the head and for links that addEmbedded appends. The
 * nodes are views that belong to the parser, so it must live as long as its tree is read.
 * AnalyzeHead takes the short way, without any links.
 */
#include "jxHtmlAnalyzer/HtmlAnalyzer.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "platform/network/Urls.h"
#include "zqUTF/EncodingUtils.h"
#include <QUrl>

using namespace JXHtmlLib;

namespace jxHtmlAnalyzer {
namespace {

QString readable(QStringView text)
{
    // Decodes before simplifying, so that blanks written as references are folded too.
    return zqUTF::DecodeAmpersand(text.toString()).simplified();
}

TPageHead headOf(const TjxWideTagNode &root)
{
    TPageHead head;
    for (const TjxWideTagNode *title : root.GetTags(u"title")) {
        // Takes the first title outside a drawing, even if it is empty.
        if (!title->InDrawing) {
            head.Title = readable(title->GetPCData());
            break;
        }
    }
    for (const TjxWideTagNode *meta : root.GetTags(u"meta")) {
        const QString name = meta->GetParam(u"name").trimmed().toString().toLower();
        QString *const value = name == u"keywords" ? &head.Keywords : name == u"description" ? &head.Description : nullptr;
        // The first tag with content wins: an empty description doesn't block a later one.
        if (value && value->isEmpty())
            *value = readable(meta->GetParam(u"content"));
    }
    return head;
}

// Links that a visitor sees, though the list of references has no kind for them: inline frames, and as anchors drawings and icons, which
// may be any element that the style sheet gives a picture.
void addEmbedded(const TjxWideTagNode &root, const QString &pageUrl, std::vector<TjxWideRecordOfRef> &links)
{
    const QString base = BaseUrl(root, pageUrl);
    const auto add = [&](TjxWideTypeRefs type, const TjxWideTagNode &node, QStringView attribute) {
        // A missing or empty address is dropped before resolving, and one that can't be resolved
        // adds nothing.
        const QString given = readable(node.GetParam(attribute));
        if (const auto url = given.isEmpty() ? std::nullopt : platform::resolveUrl(base, given))
            links.push_back({0, type, {}, platform::canonicalUrl(*url), node.GetParam(u"rel").toString()});
    };
    for (const TjxWideTagNode *frame : root.GetTags(u"iframe")) {
        if (!frame->InNoscript) // a tag manager's, on every other site
            add(trFrame, *frame, u"src");
    }
    for (const TjxWideTagNode *link : root.GetTags(u"a")) {
        // Looks for the first child element, past any texts and comments in front of it.
        const TjxWideTagNode *icon = link->FirstChild();
        if (icon && icon->NodeType != ntElement)
            icon = icon->Next(ntElement);
        // Takes a link whose only content is, say, an svg or an empty i element. Any text, image,
        // object or applet in it rules it out here.
        if (const LinkContent content(*link); icon && !icon->Is(u"a") && !content.image && !content.object && !content.applet && content.text.isEmpty())
            add(trImage, *link, u"href");
    }
}

bool isNofollow(const QString &rel)
{
    // Commas separate words as blanks do, so "ugc,nofollow" gives two. Whole words are compared,
    // and a longer word that contains one of them doesn't count.
    const QStringList words = readable(rel).toLower().replace(u',', u' ').split(u' ');
    return words.contains(u"nofollow") || words.contains(u"sponsored") || words.contains(u"ugc");
}

bool forbidsToFollow(const TjxWideTagNode &root, const platform::HttpHead &answer)
{
    // Orders from the server's header and from all robots tags add up; a single one against
    // following is enough, and nothing later can lift it.
    QStringList orders = ReadRobotsHeader(RobotsHeader(answer), u"googlebot"_qs);
    for (const TjxWideTagNode *meta : root.GetTags(u"meta")) {
        const QString robot = meta->GetParam(u"name").trimmed().toString().toLower();
        if (robot == u"robots" || robot == u"googlebot")
            orders += ReadRobots(readable(meta->GetParam(u"content")));
    }
    // For robots, "none" stands for noindex and nofollow together.
    return orders.contains(u"nofollow") || orders.contains(u"none");
}

QString siteOf(const QString &url)
{
    return platform::withoutWww(QUrl(url).host()).toString();
}

} // namespace

TPageHead AnalyzeHead(const QString &page)
{
    TjxWideHTMLParserForLinks parser;
    parser.Parse(page);
    return headOf(parser.Root);
}

int TPageAnalysis::OutboundCount() const
{
    // Counts entries, so an address linked twice counts twice.
    return int(std::ranges::count(Refs, false, &TPageRef::IsInbound));
}

TPageAnalysis Analyze(const QString &page, const QString &pageUrl, const platform::HttpHead &answer)
{
    const auto references = GetListReferencesObject();
    references->Init(page, pageUrl);
    std::vector<TjxWideRecordOfRef> links = references->GetRefs(true, true).Links;

    TjxWideHTMLParserForLinks parser;
    parser.Parse(page);
    // Appended at the end, so the links as a whole are not in the order of the page.
    addEmbedded(parser.Root, pageUrl, links);

    // The head fills the base part of the result; the other members start with their defaults.
    TPageAnalysis analysis{headOf(parser.Root)};
    analysis.IsFilledByScript = IsFilledByScript(parser.Root);
    const QString site = siteOf(pageUrl);
    // Holds for the whole page, so it is worked out once and outweighs the rel of each link.
    const bool followsNone = forbidsToFollow(parser.Root, answer);
    for (const TjxWideRecordOfRef &link : links) {
        // Addresses that aren't web addresses, such as mailto, are left out of the result.
        if (platform::isWebUrl(link.LinkURL))
            analysis.Refs += {link.LinkURL, link.RefType, link.LinkText.simplified(), followsNone || isNofollow(link.Rel), siteOf(link.LinkURL) == site};
    }
    return analysis;
}

} // namespace jxHtmlAnalyzer
