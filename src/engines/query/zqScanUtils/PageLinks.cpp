/*
 * Walks a parsed HTML page in document order and collects the links its caller wants.
 * FindPageLinks() looks each tag up in linkTags, makes its address whole against the page's base
 * and tests it; only then does linkOf() settle the kind and the describing text.
 */
#include "zqScanUtils/PageLinks.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "platform/network/Urls.h"
#include "zqUTF/EncodingUtils.h"

using JXHtmlLib::TjxWideTagNode;

namespace zqScanUtils {
namespace {

constexpr struct
{
    QStringView tag, attribute;
    TUrlLinkKind kind;
} linkTags[] = {{u"a", u"href", lkText},        {u"area", u"href", lkMap},      {u"frame", u"src", lkFrame},
                {u"iframe", u"src", lkFrame},   {u"object", u"data", lkObject}, {u"embed", u"src", lkObject}};

QString value(const TjxWideTagNode &node, QStringView name)
{
    return zqUTF::DecodeAmpersand(node.GetParam(name).toString());
}

QString descriptionOf(const TjxWideTagNode &node)
{
    // The "alt" text wins; "title" stands in only when "alt" is missing or blank.
    const QString alternative = value(node, u"alt").simplified();
    return alternative.isEmpty() ? value(node, u"title").simplified() : alternative;
}

TPageLink linkOf(const TjxWideTagNode &node, const QString &url, TUrlLinkKind kind)
{
    if (kind != lkText)
        return {url, kind, descriptionOf(node)};
    const JXHtmlLib::LinkContent content(node);
    const QString text = zqUTF::DecodeAmpersand(content.text).simplified();
    // A picture decides the kind only when the link has no text: a logo with a caption beside it
    // stays lkText with the caption.
    return text.isEmpty() && content.image ? TPageLink{url, lkImage, descriptionOf(*content.image)} : TPageLink{url, lkText, text};
}

} // namespace

QList<TPageLink> FindPageLinks(const QString &html, const QString &pageUrl, const std::function<bool(const QString &)> &isWanted)
{
    JXHtmlLib::TjxWideHTMLParserForLinks parser;
    parser.Parse(html);
    const TjxWideTagNode *const root = &parser.Root;
    const QString base = JXHtmlLib::BaseUrl(*root, pageUrl);
    QList<TPageLink> links;
    for (const TjxWideTagNode *node = root->Following(root); node; node = node->Following(root)) {
        const auto known = std::ranges::find_if(linkTags, [&](const auto &each) { return node->Is(each.tag); });
        // An anchor with only a "name" leads nowhere and is passed over, as is an empty attribute.
        if (known == std::end(linkTags) || node->GetParam(known->attribute).isEmpty())
            continue;
        // What can't be resolved becomes an empty string for the test below. That test comes
        // first, so isWanted() is asked about web addresses only.
        const QString url = platform::resolveUrl(base, value(*node, known->attribute)).value_or(QString());
        if (platform::isWebUrl(url) && isWanted(url))
            links += linkOf(*node, url, known->kind);
    }
    return links;
}

} // namespace zqScanUtils
