/*
 * Reads the body of a loaded page and collects its links, title, anchors and similar facts.
 * ParseContent() chooses the reader by content type: HTML is decoded, parsed with a borrowed
 * parser and walked element by element, while style sheets, scripts and Flash movies are searched
 * as text. HTML comes back to the same searches for its style and script parts. What is found is
 * appended to one TPageContent, each link with a label that tells where it stood. The settings
 * decide whether scripts are searched and whether links to pages alone are wanted.
 */
#include "Crawlopsintf/uContentBehaviors.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlopsintf/uScannerInterface.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "platform/network/Urls.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/Converting.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUTF/EncodingUtils.h"
#include <QJsonDocument>
#include <array>

namespace Crawlopsintf {

using JXHtmlLib::TjxWideParam;
using JXHtmlLib::TjxWideTagNode;

namespace {

// How one attribute of a tag is to be read, and the label its links get.
struct LinkAttribute
{
    QStringView name;
    // Must live as long as the program, like the literals below: readLink() wraps it in a
    // QByteArray without a copy.
    const char *source;
    // ForPlugin: with attributes, and counted from CODEBASE. Candidates: several addresses, each with its size. Drawing: the "#" names
    // one of its shapes, which a script may have to add.
    enum { Plain, KeepAttributes, ForPlugin, Candidates, Drawing } use = Plain;
};

struct LinkTag
{
    QStringView name;
    // If only links to pages are wanted, tags without this are passed over, except where
    // "hreflang" says that the link leads to a page.
    bool leadsToPages;
    std::vector<LinkAttribute> attributes;
};

const std::vector<LinkTag> &linkTags()
{
    using A = LinkAttribute;
    // Links are found in the order of the attributes here. A "data-" attribute in this table is
    // skipped by readLatePictures(), so that its links don't come twice.
    static const std::vector<LinkTag> tags{
        {u"a", true, {{u"href", "A.HREF", A::KeepAttributes}}},
        {u"area", true, {{u"href", "AREA.HREF", A::KeepAttributes}}},
        {u"frame", true, {{u"src", "FRAME.SRC"}, {u"longdesc", "FRAME.LONGDESC"}}},
        {u"iframe", true, {{u"src", "IFRAME.SRC"}, {u"longdesc", "IFRAME.LONGDESC"}}},
        {u"link", false, {{u"href", "LINK.HREF", A::KeepAttributes}, {u"imagesrcset", "IMG.SRCSET", A::Candidates}}},
        {u"img", false, {{u"src", "IMG.SRC", A::KeepAttributes}, {u"longdesc", "IMG.LONGDESC"}, {u"usemap", "IMG.USEMAP"},
            {u"lowsrc", "IMG.LOWSRC"}, {u"dynsrc", "IMG.DYNSRC"}, {u"srcset", "IMG.SRCSET", A::Candidates},
            {u"data-src", "IMG.SRCSET"}, {u"data-srcset", "IMG.SRCSET", A::Candidates},
            {u"data-lazy-src", "IMG.SRCSET"}, {u"data-lazy-srcset", "IMG.SRCSET", A::Candidates}}},
        {u"source", false, {{u"src", "SOURCE.SRC"}, {u"srcset", "SOURCE.SRCSET", A::Candidates}, {u"data-srcset", "SOURCE.SRCSET", A::Candidates}}},
        {u"image", false, {{u"href", "IMAGE.HREF", A::Drawing}, {u"xlink:href", "IMAGE.HREF", A::Drawing}}},
        {u"use", false, {{u"href", "USE.HREF", A::Drawing}, {u"xlink:href", "USE.HREF", A::Drawing}}},
        {u"video", false, {{u"src", "VIDEO.SRC"}, {u"poster", "VIDEO.POSTER"}}},
        {u"audio", false, {{u"src", "AUDIO.SRC"}}},
        {u"track", false, {{u"src", "TRACK.SRC"}}},
        {u"q", false, {{u"cite", "Q.CITE", A::KeepAttributes}}},
        {u"blockquote", false, {{u"cite", "BLOCKQUOTE.CITE", A::KeepAttributes}}},
        {u"ins", false, {{u"cite", "INS.CITE", A::KeepAttributes}}},
        {u"del", false, {{u"cite", "DEL.CITE", A::KeepAttributes}}},
        {u"input", false, {{u"src", "INPUT.SRC"}, {u"usemap", "INPUT.USEMAP"}, {u"lowsrc", "INPUT.LOWSRC"}, {u"dynsrc", "INPUT.DYNSRC"}}},
        {u"script", false, {{u"src", "SCRIPT.SRC", A::KeepAttributes}}},
        {u"param", false, {{u"value", "PARAM.VALUE", A::KeepAttributes}}},
        {u"object", false, {{u"data", "OBJECT.DATA", A::ForPlugin}, {u"classid", "OBJECT.CLASSID", A::ForPlugin},
            {u"usemap", "OBJECT.USEMAP"}}},
        {u"applet", false, {{u"code", "APPLET.CODE", A::ForPlugin}, {u"object", "APPLET.OBJECT", A::ForPlugin}}},
        {u"body", false, {{u"background", "BODY.BACKGROUND"}}},
        {u"table", false, {{u"background", "TABLE.BACKGROUND"}}},
        {u"td", false, {{u"background", "TD.BACKGROUND"}}},
        {u"tr", false, {{u"background", "TR.BACKGROUND"}}},
        {u"th", false, {{u"background", "TH.BACKGROUND"}}},
        {u"bgsound", false, {{u"src", "BGSOUND.SRC"}}},
        {u"embed", false, {{u"src", "EMBED.SRC"}, {u"code", "EMBED.CODE"}, {u"pluginspace", "EMBED.PLUGINSPACE"},
            {u"pluginurl", "EMBED.PLUGINURL"}}},
        {u"layer", false, {{u"src", "LAYER.SRC"}, {u"background", "LAYER.BACKGROUND"}}},
        {u"ilayer", false, {{u"src", "ILAYER.SRC"}, {u"background", "ILAYER.BACKGROUND"}}},
    };
    return tags;
}

// Called for each element with attributes, so the tags are sorted by their first letter and few
// names are compared.
const LinkTag *findLinkTag(const TjxWideTagNode &node)
{
    static const auto byLetter = [] {
        std::array<std::vector<const LinkTag *>, 32> table;
        // The lowest five bits are the same for capital and small letters: "A" is 65 and "a" 97,
        // and both give 1. Other characters may share a place with a letter, but the full
        // comparison decides. The pointers stay good because the table of tags never changes.
        for (const LinkTag &tag : linkTags())
            table[tag.name[0].unicode() & 31].push_back(&tag);
        return table;
    }();
    if (node.Name.isEmpty())
        return nullptr;
    for (const LinkTag *tag : byLetter[node.Name[0].unicode() & 31]) {
        if (node.Is(tag->name))
            return tag;
    }
    return nullptr;
}

QString decoded(QStringView text)
{
    return zqUTF::DecodeAmpersand(text.toString());
}

QString value(const TjxWideTagNode &node, QStringView name)
{
    return decoded(node.GetParam(name));
}

bool hasValue(const TjxWideTagNode &node, QStringView name, QStringView wanted)
{
    return node.GetParam(name).compare(wanted, Qt::CaseInsensitive) == 0;
}

QString attributesText(const TjxWideTagNode &node)
{
    // Gives name=value for each attribute that has a value, joined as comma text. One buffer
    // serves for all lines: resize(0) keeps its memory.
    QString text, line;
    text.reserve(node.TagText.size());
    line.reserve(node.TagText.size());
    for (const TjxWideParam &param : node.Params) {
        if (param.Value.isEmpty())
            continue;
        line.resize(0);
        // The view of the decoded text is good until the end of this statement, and by then
        // append() has copied it.
        line.append(param.Name).append(u'=').append(param.Value.contains(u'&') ? QStringView(decoded(param.Value)) : param.Value);
        Crawlcommon::AddToCommaText(text, line);
    }
    return text;
}

QString ownText(const TjxWideTagNode &node)
{
    QString text;
    // Takes the text directly inside the element; what stands in nested elements is left out.
    for (const TjxWideTagNode *child = node.FirstChild(); child; child = child->Next()) {
        if (child->NodeType == JXHtmlLib::ntPCData)
            text += child->Text;
    }
    return JXHtmlLib::OptimizeStr(zqUTF::DecodeAmpersand(text));
}

bool isScriptAddress(QStringView address)
{
    return address.startsWith(u"javascript:", Qt::CaseInsensitive) || address.startsWith(u"vbscript:", Qt::CaseInsensitive);
}

// Text that would only be copied to be thrown away.
bool isInlineData(QStringView address)
{
    return address.startsWith(u"data:", Qt::CaseInsensitive);
}

// "a.png 1x, b,c.png 2x": an address ends at a blank, so it may hold commas.
void findCandidates(const QString &text, const char *source, TLinks &links)
{
    // In the example the first match takes "a.png" and, up to the comma, " 1x"; the next begins at
    // "b" and keeps its inner comma. The last character of an address can't be a comma, so "a.png,
    // b.png" gives "a.png" without one.
    static const QRegularExpression candidate(QStringLiteral(R"(([^\s,](?:\S*[^\s,])?)(?:,|\s[^,]*|$))"));
    for (const QRegularExpressionMatch &match : candidate.globalMatch(text)) {
        if (!isInlineData(match.capturedView(1)))
            links.push_back({.URL = match.captured(1), .Src = source});
    }
}

// No browser loads a document from there: it should get ready for the server, or that serves other programs and may refuse all else.
// A short link is a second name of the page itself.
bool leadsNobody(const TjxWideTagNode &link)
{
    static const QStringView relations[] = {u"preconnect", u"dns-prefetch", u"pingback", u"webmention", u"edituri", u"api.w.org", u"shortlink"};
    const QStringView relation = link.GetParam(u"rel"), type = link.GetParam(u"type");
    if (relation == u"alternate" && (type == u"application/json" || type.endsWith(u"+oembed")))
        return true;
    // Searched as a part of the text, since "rel" may hold several words, as in "dns-prefetch
    // preconnect".
    return std::any_of(std::begin(relations), std::end(relations), [&](QStringView one) { return relation.contains(one, Qt::CaseInsensitive); });
}

// A proxy has hidden a mail address from robots. A script brings it back for visitors; there is no such page.
bool isHiddenMailAddress(QStringView address)
{
    return address.contains(u"/cdn-cgi/l/email-protection");
}

bool namesPicture(QStringView address)
{
    // The ending needn't be the last thing: "a.png?w=5" names a picture, ".pngx" doesn't.
    static const QRegularExpression ending(QStringLiteral(R"(\.(?:png|jpe?g|gif|svg|webp|avif)\b)"), QRegularExpression::CaseInsensitiveOption);
    return ending.match(address).hasMatch();
}

// Whole addresses, as JSON writes them. "IMG_5.jpg" may be a caption, and a script fills in the size of "/a_{width}x.jpg".
void findQuotedPictures(const QString &text, const char *source, TLinks &links)
{
    static const QRegularExpression picture(uR"re("(?:https?:)?\\?/[^"\s{}]+\.(?:avif|gif|jpe?g|png|svg|webp)(?:\?[^"\s{}]*)?")re"_qs,
                                            QRegularExpression::CaseInsensitiveOption);
    // The match includes its quotes, so in brackets it is a JSON array of one string. The JSON
    // parser then resolves the escapes: "\/b.png" becomes "/b.png".
    for (const auto &found : picture.globalMatch(text))
        links.push_back({.URL = QJsonDocument::fromJson('[' + found.captured().toUtf8() + ']')[0].toString(), .Src = source});
}

// "matomo.php?idsite=1&rec=1" counts those visitors who run no scripts. It shows nothing, and a crawl is no visit.
bool isCounter(const TjxWideTagNode &node, QStringView address)
{
    // Needs all of these signs. A picture with an ending, such as "a.gif?v=2", stays a link even
    // there.
    return node.InNoscript && node.Is(u"img") && address.contains(u'?') && !namesPicture(address);
}

bool isQuote(QChar c)
{
    return c == u'"' || c == u'\'';
}

// Behind the comment, the string or the escaped sign that begins there, if one does. A string ends with its line at the latest.
qsizetype behindStyleText(QStringView style, qsizetype start)
{
    if (style[start] == u'\\') // ".before\:content-\[\'\'\]:before" is a name
        return std::min(start + 2, style.size());
    if (style.sliced(start).startsWith(u"/*")) {
        // A comment that isn't closed reaches to the end of the style.
        const qsizetype end = style.indexOf(u"*/", start + 2);
        return end < 0 ? style.size() : end + 2;
    }
    if (!isQuote(style[start]))
        return start;
    qsizetype end = start + 1;
    // An escaped character is stepped over with its backslash, so that \" doesn't end the string.
    // That may lead one past the end, hence the minimum in the return.
    while (end < style.size() && style[end] != style[start] && style[end] != u'\n')
        end += style[end] == u'\\' ? 2 : 1;
    return std::min(end + 1, style.size());
}

// Goes through the style once, character by character, and remembers whether it is within an
// image-set or a font. Comments and strings are skipped as a whole, so an address written there
// isn't taken for a link.
void findStyleLinks(QStringView style, TLinks &links)
{
    const auto isBlank = [](QChar c) { return c <= u' '; };
    // Kept apart until the end, so that imported style sheets come before the pictures and fonts
    // of this style.
    TLinks pictures;
    bool isSet = false; // image-set("a.png" 1x, "b.png" type("image/png")): strings are addresses
    bool isFont = false; // styles offer dozens of fonts, and a page loads the few that it uses
    for (qsizetype i = 0; i < style.size(); ++i) {
        const QStringView rest = style.sliced(i);
        if (const qsizetype end = behindStyleText(style, i); end > i) {
            // The text without its two quotes. An escaped sign or a lone quote at the end may be
            // too short for that, and the maximum keeps the length from going below 0.
            const QStringView text = rest.sliced(1, std::max<qsizetype>(end - i - 2, 0));
            // The string in type("image/png") names a format and no address.
            if (isSet && isQuote(rest.front()) && !text.isEmpty() && !isInlineData(text) && !style.first(i).endsWith(u"type("))
                pictures.push_back({.URL = text.toString(), .Src = "STYLE.URL"});
            // One less, because the loop adds one.
            i = end - 1;
            continue;
        }
        // An image-set ends with its declaration, a font with its block.
        if (rest.front() == u';' || rest.front() == u'}')
            isSet = false;
        else if (rest.front() == u'i' && rest.startsWith(u"image-set("))
            isSet = true;
        if (rest.front() == u'}')
            isFont = false;
        else if (rest.front() == u'@' && rest.startsWith(u"@font-face", Qt::CaseInsensitive))
            isFont = true;
        const bool import = rest.front() == u'@' && rest.startsWith(u"@import", Qt::CaseInsensitive);
        // The first letter is compared before the word, as this runs for nearly every character of
        // the style.
        if (!import && !((rest.front() == u'u' || rest.front() == u'U') && rest.startsWith(u"url", Qt::CaseInsensitive)))
            continue;
        // Behind "@import", which has 7 characters. For "url" it stays at 0, and the word is read
        // below, in the same way as in "@import url(a.css)".
        qsizetype start = import ? 7 : 0;
        const auto skip = [&](const auto &kind) {
            while (start < rest.size() && kind(rest[start]))
                ++start;
        };
        skip(isBlank);
        const bool function = rest.sliced(start).startsWith(u"url", Qt::CaseInsensitive);
        if (function) {
            start += 3;
            skip(isBlank);
            // Another name that begins with "url", and no function.
            if (start == rest.size() || rest[start] != u'(')
                continue;
            ++start;
            skip(isBlank);
        }
        const QChar quote = start < rest.size() && isQuote(rest[start]) ? rest[start] : QChar();
        // Behind "@import" stands neither a string nor a function.
        if (!function && quote.isNull())
            continue;
        start += !quote.isNull();
        qsizetype end = start;
        // A quoted address ends at the same quote, so it may contain brackets; one without quotes
        // ends at the bracket or at any quote.
        while (end < rest.size() && (quote.isNull() ? rest[end] != u')' && !isQuote(rest[end]) : rest[end] != quote))
            end += rest[end] == u'\\' ? 2 : 1;
        const QStringView address = rest.mid(start, end - start).trimmed();
        const bool isOfPage = address.startsWith(u'#'); // a filter drawn there
        // `end` lies beyond the text if the address isn't closed. Such a piece is no link.
        if (end < rest.size() && !address.isEmpty() && !isInlineData(address) && !isOfPage) {
            static const QRegularExpression escape(QStringLiteral(R"(\\(?=[ ()'"/]))")); // packed style sheets write "a\ b\(1\).png" without quotes
            (import ? links : pictures).push_back({.URL = address.toString().remove(escape), .Src = import ? "STYLE.IMPORT" : isFont ? "STYLE.FONT" : "STYLE.URL"});
        }
        // Goes on to the bracket. Otherwise the main loop would take a quote in between for the
        // start of a string and skip what follows.
        while (quote.isNull() && end < rest.size() && rest[end] != u')') // quotes in such an address open no string
            ++end;
        // Stands on the closing sign, and the loop steps behind it. In url("a.png") that is the
        // second quote, which would otherwise open a new string.
        i += end;
    }
    // Moves the pictures behind the imports.
    links.insert(links.end(), std::make_move_iterator(pictures.begin()), std::make_move_iterator(pictures.end()));
}

// The names in an address that a movie loads, with what stands around them.
void findFlashLinks(const QByteArray &movie, TLinks &links)
{
    static const char *const endings[] = {".html", ".htm", ".shtml", ".shtm", ".phtml", ".phtm", ".asp", ".jsp", ".php", ".cfm", ".swf", ".pl"};
    // The casts matter where char is signed: bytes from 128 on would be negative there and would
    // end the address.
    const auto isAddress = [](char c) { return uchar(c) > 32 && uchar(c) != 127; };
    for (qsizetype i = movie.indexOf('.'); i >= 0; i = movie.indexOf('.', i)) {
        const QByteArrayView rest = QByteArrayView(movie).sliced(i);
        if (std::none_of(std::begin(endings), std::end(endings), [&](const char *ending) { return rest.startsWith(ending); })) {
            ++i;
            continue;
        }
        // Widens from the dot in both directions up to a blank or control character. From ".html"
        // in "../a.html?x=1" it reaches the whole text.
        qsizetype start = i, end = i;
        while (start > 0 && isAddress(movie[start - 1]))
            --start;
        while (end < movie.size() && isAddress(movie[end]))
            ++end;
        links.push_back({.URL = QString::fromLatin1(movie.sliced(start, end - start)), .Src = "SCRIPT.REQUEST"});
        // Continues behind the address, so that one with two such endings gives a single link.
        i = end;
    }
}

// Most threads of a crawl wait for an answer. Few parsers serve them all, each with the memory that the largest page took.
class SpareParser
{
public:
    using Parser = JXHtmlLib::TjxWideHTMLParserForLinks;
    // Takes a spare parser if there is one and makes a new one otherwise, so there are never more
    // than were once in use at the same time.
    SpareParser()
    {
        const std::lock_guard lock(all().guard);
        if (!all().parsers.empty()) {
            m_parser = std::move(all().parsers.back());
            all().parsers.pop_back();
        }
        if (!m_parser)
            m_parser = std::make_unique<Parser>();
    }
    ~SpareParser()
    {
        // Emptied before others can get it, and outside the lock, so that a large page doesn't
        // keep them waiting.
        m_parser->Clear();
        const std::lock_guard lock(all().guard);
        all().parsers.push_back(std::move(m_parser));
    }
    Parser *operator->() const { return m_parser.get(); }

private:
    struct Spare
    {
        std::mutex guard;
        std::vector<std::unique_ptr<Parser>> parsers;
    };
    static Spare &all()
    {
        static Spare &all = *new Spare; // threads may outlive what ends with the program
        return all;
    }
    std::unique_ptr<Parser> m_parser;
};

// Serves for one page: the position up to which forms were searched belongs to that page. Settings
// and content are references and must outlive the reader.
class HtmlReader
{
public:
    HtmlReader(const TParseSettings &settings, TPageContent &content) : m_settings(settings), m_content(content) {}

    void read(const QString &page)
    {
        // The nodes and the views of their text end with this object, so what goes into
        // `m_content` must be a copy.
        const SpareParser parser;
        parser->Parse(page);
        m_content.Links.reserve(64);
        // Following() gives the nodes one after another without recursion, so deep nesting needs
        // no stack here.
        for (const TjxWideTagNode *node = parser->Root.Following(&parser->Root); node; node = node->Following(&parser->Root)) {
            // With "prettyPhoto" a script shows the target over the page, so it doesn't count as a
            // link to a page.
            if (node->NodeType == JXHtmlLib::ntElement && !(m_settings.onlyPageLinks && hasValue(*node, u"rel", u"prettyPhoto")))
                readElement(*node);
        }
        m_content.IsFilledByScript = JXHtmlLib::IsFilledByScript(parser->Root);
    }

private:
    void readElement(const TjxWideTagNode &node);
    void readMeta(const TjxWideTagNode &node);
    void readAnchor(const QString &name);
    void readForm(const TjxWideTagNode &form);
    void readLink(const TjxWideTagNode &node, const LinkAttribute &attribute);
    void readLatePictures(const TjxWideTagNode &node, const LinkTag *tag);
    void readScripts(const TjxWideTagNode &node);

    const TParseSettings &m_settings;
    TPageContent &m_content;
    qint32 m_searchedForInputs = 0; // nested forms are searched once
};

void HtmlReader::readAnchor(const QString &name)
{
    // GitHub and GitLab put this before the names in a project's texts. Links go without it, and a script finds the place.
    static const QString prefix = QStringLiteral("user-content-");
    // Both forms are kept: "user-content-usage" is entered as it stands and as "usage", so a link
    // to either is found.
    if (!name.isEmpty())
        m_content.Anchors += name;
    if (name.startsWith(prefix))
        m_content.Anchors += name.sliced(prefix.size());
}

void HtmlReader::readElement(const TjxWideTagNode &node)
{
    if (node.Is(u"title")) {
        // The first title that has text counts. Drawings have titles of their own for their
        // shapes, which don't name the page.
        if (m_content.Title.isEmpty() && !node.InDrawing)
            m_content.Title = ownText(node);
    } else if (node.Is(u"style")) {
        if (!m_settings.onlyPageLinks)
            findStyleLinks(node.GetPCData(), m_content.Links);
    } else if (node.Is(u"form")) {
        readForm(node);
    } else if (node.Is(u"script") && hasValue(node, u"type", u"application/ld+json") && !m_settings.onlyPageLinks) { // for search engines
        findQuotedPictures(node.GetPCData(), "META.IMAGE", m_content.Links);
    }
    // Must come before the return below, since a script element without attributes may still
    // contain code.
    if (m_settings.scanScripts)
        readScripts(node);
    if (node.Params.empty())
        return;

    // The value of an attribute is decoded first, because quotes may be written there as "&quot;".
    // The text of a style element above is taken as it is.
    if (const QStringView style = m_settings.onlyPageLinks ? QStringView() : node.GetParam(u"style"); !style.isEmpty())
        findStyleLinks(decoded(style), m_content.Links);
    // "name" marks a place only on these two elements, "id" on any.
    if (node.Is(u"a") || node.Is(u"map"))
        readAnchor(value(node, u"name"));
    readAnchor(value(node, u"id"));
    if (node.Is(u"base")) {
        if (m_content.Base.isEmpty()) // the first that names more than a window
            m_content.Base = value(node, u"href");
    } else if (node.Is(u"meta")) {
        readMeta(node);
    } else if (node.Is(u"link") && m_content.Canonical.isEmpty() && node.ParamHasWord(u"rel", u"canonical")) {
        // The first canonical address that isn't empty counts; later ones are ignored.
        m_content.Canonical = value(node, u"href");
    }
    const LinkTag *tag = findLinkTag(node);
    // Before the return for unknown tags, as any element may carry such attributes.
    if (!m_settings.onlyPageLinks)
        readLatePictures(node, tag);
    const bool isPageLink = tag && (tag->leadsToPages || !node.GetParam(u"hreflang").isEmpty()); // the latter to the page in another language
    // The value of a "param" is an address only if its "valuetype" is "ref"; otherwise it may be
    // any text.
    if (!tag || (m_settings.onlyPageLinks && !isPageLink) || (node.Is(u"param") && !hasValue(node, u"valuetype", u"ref")))
        return;
    for (const LinkAttribute &attribute : tag->attributes)
        readLink(node, attribute);
}

void HtmlReader::readMeta(const TjxWideTagNode &node)
{
    const QString name = value(node, u"name"), header = value(node, u"http-equiv"), text = value(node, u"content");
    if (text.isEmpty() || node.InNoscript) // a theme may leave one empty that a plug-in writes again; visitors and engines run scripts
        return;
    // Some pages write these names in "property" and others in "name"; "name" goes first.
    const QString preview = name.isEmpty() ? value(node, u"property") : name; // what other sites show beside a link to the page
    if ((preview == u"og:image" || preview == u"twitter:image") && !m_settings.onlyPageLinks)
        m_content.Links.push_back({.URL = text, .Src = "META.IMAGE"});
    if (!name.isEmpty())
        m_content.Meta += name + u'=' + text;
    if (header.isEmpty())
        return;
    // An element with both a name and a header is entered under each.
    m_content.Meta += header + u'=' + text;
    if (header.compare(u"refresh", Qt::CaseInsensitive) != 0)
        return;
    // A refresh without an address just loads the same page again, and gives no link.
    if (const QString address = JXHtmlLib::ReadRefresh(text).address; !address.isEmpty())
        m_content.Links.push_back({.URL = address, .Src = "META.REFRESH"});
}

void HtmlReader::readForm(const TjxWideTagNode &form)
{
    m_content.HasForm = true;
    const auto isRealInput = [](const TjxWideTagNode &node) {
        if (!node.Is(u"input"))
            return node.Is(u"textarea") || node.Is(u"select");
        const QString type = value(node, u"type").toUpper();
        // An input without a type is a text field in HTML. Types that aren't in the list, such as
        // HIDDEN or SUBMIT, take nothing in from the visitor.
        return type.isEmpty() || QStringView(u"/TEXT/PASSWORD/CHECKBOX/RADIO/IMAGE/FILE/").contains(type);
    };
    // Ends for the whole page with the first real input, since one is enough.
    for (const TjxWideTagNode *node = form.Following(&form); node && !m_content.HasRealInput; node = node->Following(&form)) {
        // The search of an outer form includes the forms within it. If it went up to position 50,
        // an inner form whose first node is at 30 returns at once, so deep nesting doesn't
        // multiply the work.
        if (node->Position <= m_searchedForInputs)
            return;
        m_content.HasRealInput = isRealInput(*node);
        m_searchedForInputs = node->Position;
    }
}

void HtmlReader::readLink(const TjxWideTagNode &node, const LinkAttribute &attribute)
{
    QStringView raw = node.GetParam(attribute.name);
    // "sprite.svg#icon" becomes "sprite.svg", while "#icon" becomes empty and is dropped below, as
    // it lies in the page itself. Without a "#" the index is -1, for which left() gives the whole
    // text.
    if (attribute.use == LinkAttribute::Drawing)
        raw = raw.left(raw.indexOf(u'#'));
    if (attribute.name.startsWith(u"data-") && raw.contains(u'{')) // a script loads it late, and fills in the size: "a_{width}x.jpg"
        return;
    // Several addresses may come from one attribute, so they are added there, without the text of
    // the attributes.
    if (attribute.use == LinkAttribute::Candidates && !raw.isEmpty())
        return findCandidates(decoded(raw), attribute.source, m_content.Links);
    // These tests use the raw text, so that a long embedded picture isn't decoded first.
    if (raw.isEmpty() || isInlineData(raw) || isHiddenMailAddress(raw) || isCounter(node, raw) || (node.Is(u"link") && leadsNobody(node)))
        return;
    TLinkStructure link{.URL = decoded(raw), .Src = QByteArray::fromRawData(attribute.source, qsizetype(qstrlen(attribute.source)))};
    if (isScriptAddress(link.URL)) {
        // Without a search of scripts such an address is no link. With it, the link takes the
        // first address that the patterns find in the script; if they find none, it keeps the
        // script as its address.
        if (!m_settings.scanScripts)
            return;
        TLinks found;
        FindScriptLinks(link.URL, m_settings, found);
        if (!found.empty())
            link.URL = found.front().URL;
    }
    if (attribute.use == LinkAttribute::ForPlugin) {
        // With CODEBASE "classes/" the address "A.class" becomes "classes/A.class". Of "lib/x"
        // only "lib/" is used, and an empty one adds nothing. Addresses that begin with "/" or
        // hold a ":", such as "clsid:...", stay as they are.
        const QString base = value(node, u"codebase");
        if (Crawlcommon::GetScheme(base) != Crawlcommon::scUnknown)
            link.URL = platform::resolveUrl(base, link.URL).value_or(link.URL);
        else if (!link.URL.startsWith(u'/') && !link.URL.contains(u':'))
            link.URL.prepend(QStringView(base).first(base.lastIndexOf(u'/') + 1));
    }
    if (node.Is(u"link")) {
        // The label depends on "rel". An "alternate stylesheet" fits neither of the first two
        // tests and keeps the label LINK.HREF, as browsers don't apply it by themselves.
        if (hasValue(node, u"rel", u"alternate"))
            link.Src = "LINK.ALTERNATE";
        else if (node.ParamHasWord(u"rel", u"stylesheet") && !node.ParamHasWord(u"rel", u"alternate"))
            link.Src = "LINK.STYLESHEET";
        else if (node.ParamHasWord(u"rel", u"preload") || node.ParamHasWord(u"rel", u"modulepreload"))
            link.Src = "LINK.PRELOAD";
    }
    // The attribute usually has no value, so its name is looked for among the parameters.
    const auto isForOldBrowsers = [](const TjxWideParam &param) { return param.Name.compare(u"nomodule", Qt::CaseInsensitive) == 0; };
    if (node.Is(u"script") && std::ranges::any_of(node.Params, isForOldBrowsers))
        link.Src = "SCRIPT.NOMODULE";
    if (attribute.use != LinkAttribute::Plain)
        link.HtmlAttr = attributesText(node);
    m_content.Links.push_back(std::move(link));
}

// Scripts load them, for galleries and backgrounds. Each has its own name for that, and some keep a whole list there.
void HtmlReader::readLatePictures(const TjxWideTagNode &node, const LinkTag *tag)
{
    // Attributes in the table of tags are read by readLink(), so they are left out here.
    const auto isKnown = [&](const TjxWideParam &param) {
        return tag && std::ranges::any_of(tag->attributes, [&](const LinkAttribute &known) { return param.Name.compare(known.name, Qt::CaseInsensitive) == 0; });
    };
    // "img/a.jpg" counts from the page; elsewhere, as in "data-public-id" or JSON, a script may know the folder.
    static const QRegularExpression relative(QStringLiteral(R"(^[^\s"'{}:,;|/]+/[^\s"'{}:,;|]+$)")),
        nameOfPicture(QStringLiteral("bg|background|image|img|src|original|thumb|poster"), QRegularExpression::CaseInsensitiveOption);
    for (const TjxWideParam &param : node.Params) {
        // First the cheap tests on the raw value; decoding follows only for a value that names a
        // picture.
        if (!param.Name.startsWith(u"data-", Qt::CaseInsensitive) || !namesPicture(param.Value) || isKnown(param))
            continue;
        // Four forms are told apart: CSS with url(), a bare address in "data-bg", which is wrapped
        // to look like CSS, a relative path under a telling name, and the rest. That gets quotes
        // around it, so that a single "/a.jpg" is found as well as those within a JSON list, which
        // have quotes of their own.
        const QString text = decoded(param.Value);
        if (text.startsWith(u"url("))
            findStyleLinks(text, m_content.Links);
        else if (param.Name.compare(u"data-bg", Qt::CaseInsensitive) == 0)
            findStyleLinks(QStringLiteral("url(\"%1\")").arg(text), m_content.Links);
        else if (text.contains(relative) && param.Name.contains(nameOfPicture))
            m_content.Links.push_back({.URL = text, .Src = "IMG.SRCSET"});
        else
            findQuotedPictures(u'"' + text + u'"', "IMG.SRCSET", m_content.Links);
    }
}

void HtmlReader::readScripts(const TjxWideTagNode &node)
{
    // The text of a script element is code as it stands, while the values of event attributes
    // below are decoded first, as HTML may escape their quotes.
    if (node.Is(u"script"))
        FindScriptLinks(node.GetPCData(), m_settings, m_content.Links);
    static const QStringView events[] = {u"onload", u"onunload", u"onclick", u"ondblclick", u"onmousedown", u"onmouseup",
        u"onmouseover", u"onmousemove", u"onmouseout", u"onfocus", u"onblur", u"onkeypress", u"onkeydown", u"onkeyup", u"onsubmit",
        u"onreset", u"onselect", u"onchange"};
    for (const TjxWideParam &param : node.Params) {
        // The short test for "on" spares most attributes the comparison with the whole list.
        if (param.Name.startsWith(u"on", Qt::CaseInsensitive)
            && std::any_of(std::begin(events), std::end(events), [&](QStringView e) { return param.Name.compare(e, Qt::CaseInsensitive) == 0; }))
            FindScriptLinks(decoded(param.Value), m_settings, m_content.Links);
    }
}

// `codePage` goes both ways: it comes in as what is known already, or 0, and goes out as what was
// chosen. The Windows set that is really used for Latin-1 isn't told to the caller.
QString pageText(const QByteArray &body, quint16 &codePage)
{
    const bool hasMark = zqUTF::DetectSignature(body) > zqUTF::sgUnknown; // counts more than what the server says of all its pages
    // The body is asked if nothing is known yet, or if it begins with a mark, which may overrule
    // the value that came in.
    if (codePage == 0 || hasMark)
        codePage = zqUTF::GetHtmlCodePage(body);
    // Neither side has told anything, so the page is taken for Latin-1.
    if (codePage == 0)
        codePage = 28591;
    // Both are UTF-16 and differ in the order of bytes. The buffer is copied as it is, and for
    // 1201 the bytes of each character are then exchanged.
    if (codePage == 1200 || codePage == 1201) {
        const QString text = zqUTF::CopyBufferToUnicode(body);
        return codePage == 1201 ? zqUTF::FUnicodeChangeEndian(text) : text;
    }
    // Browsers read Latin-1 and Latin-5 as the Windows sets, which have the euro and curly quotes as well.
    const quint16 read = codePage == 28591 ? 1252 : codePage == 28599 ? 1254 : codePage;
    // Links are ASCII in any other.
    return read == 65001 || zqUTF::ValidateCodePage(read) ? zqUTF::StringToUnicode(body, read) : QString::fromLatin1(body);
}

} // namespace

// Appends each match of the configured patterns that looks like an address. It may begin with
// "./", "../" or one of the listed characters, so "a/b.html" passes and ").html(" doesn't. One
// that ends with "=" is dropped, as in "a.php?id=", where the script still adds the value.
void FindScriptLinks(const QString &script, const TParseSettings &settings, TLinks &links)
{
    // Between two quotes there is also code, such as ").html(", text, or only a part of an address.
    static const QRegularExpression address(R"(^(?:\.{1,2}/|[\p{L}\d/?_~%])[^\s<>(){}`\\]*(?<!=)$)");
    for (const QRegularExpression &pattern : settings.scriptPatterns) {
        for (const QRegularExpressionMatch &match : pattern.globalMatch(script)) {
            // Scripts may write "\/" for "/", as JSON does.
            QString url = match.captured().replace("\\/", "/");
            if (url.endsWith(u'\\')) // of an escaped quote
                url.chop(1);
            if (address.match(url).hasMatch())
                links.push_back({.URL = url, .Src = "SCRIPT.REQUEST"});
        }
    }
}

// `content.CodePage` may be set before the call to what the server said. Content of other types
// gives no links, but it still gets a code page at the end.
void ParseContent(const TPage &page, const QByteArray &body, const TParseSettings &settings, TPageContent &content)
{
    const auto isClass = [&](int type, int subtype) { return page.ContMimeType == type && page.ContSubType == subtype; };
    // Only here the code page decides how the body is read; style sheets and scripts are read as
    // UTF-8.
    if (isClass(1, 4)) {
        HtmlReader(settings, content).read(pageText(body, content.CodePage));
    } else if (isClass(1, 5)) {
        findStyleLinks(QString::fromUtf8(body), content.Links);
    } else if (isClass(4, 8)) {
        if (settings.scanScripts)
            FindScriptLinks(QString::fromUtf8(body), settings, content.Links);
    } else if (page.ContentTypeS.compare(u"application/x-shockwave-flash", Qt::CaseInsensitive) == 0) {
        // Movies are searched only if the settings count ".swf" among the endings of web pages.
        if (settings.webPagesExt.contains(u".swf", Qt::CaseInsensitive))
            findFlashLinks(body, content.Links);
    }
    // For HTML pageText() has chosen one already; this is for the other types.
    if (!content.CodePage)
        content.CodePage = 28591;
}

} // namespace Crawlopsintf
