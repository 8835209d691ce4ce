/*
 * Measures a page for a list of keywords. The constructor parses the source, takes out what
 * shouldn't be read as the page's text and sorts titles, metas, scripts and styles into lists; the
 * getters then read these lists and the trimmed tree, so they depend on its order of steps.
 * Analyse() builds one Measurement, which fills m_values with what holds for the page as a whole,
 * and forKeyword() copies that and adds the figures of one phrase. A stop comes as an Abort thrown
 * by endIfStopped() and ends in Analyse().
 */
#include "Gradecore/HtmlAnalyzer.h"
#include "Gradecore/CssPars.h"
#include "Gradecore/HiddenText.h"
#include "Gradecore/Jobs.h"
#include "Gradecore/ReportText.h"
#include "Graderobots/RobotsRules.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqwtool/PageText.h"
#include "zqwtool/Uwordtool.h"
#include <QRegularExpression>
#include <QUrl>

using namespace JXHtmlLib;
using namespace Qt::StringLiterals;
using namespace zqwtool;

namespace Gradecore {

namespace {

using Node = TjxWideTagNode;
using Names = std::initializer_list<QStringView>;

constexpr QChar Blank = u' ';
// yesIfFound() puts these around a finding and Finding() takes them off again, by their lengths,
// so both must use the same pair.
const QString FindingBegin = u"<small>"_s, FindingEnd = u"</small>"_s;

bool isHeading(const Node &node)
{
    return node.Name.size() == 2 && IsOneOf(node, {u"h1", u"h2", u"h3", u"h4", u"h5", u"h6"});
}

// The texts of the outermost elements that are wanted, in the order of the page.
QStringList rawTexts(const Node &root, const std::function<bool(const Node &)> &wanted)
{
    QStringList texts;
    for (const Node *node = root.Following(&root); node; node = node->Following(&root)) {
        if (!wanted(*node))
            continue;
        texts += RawText(*node);
        // From there Following() leaves the element, so a "b" with a "strong" inside gives one
        // text and not two.
        while (node->FirstChild()) // on to its last descendant
            for (node = node->FirstChild(); node->Next();)
                node = node->Next();
    }
    return texts;
}

// The texts of all that are wanted, since none of them can lie in another.
QStringList unnestedTexts(const Node &root, bool (*wanted)(const Node &))
{
    QStringList texts;
    for (const Node *node = root.Following(&root); node; node = node->Following(&root))
        if (wanted(*node) && (!IsLink(*node) || node->ParamExists(u"href")))
            texts += RawText(*node, wanted);
    return texts;
}

QString attribute(const Node &node, QStringView name)
{
    return PrepareText(node.GetParam(name).toString());
}

bool isStyleSheet(const Node &link)
{
    if (link.ParamHasWord(u"rel", u"stylesheet"))
        return !link.ParamHasWord(u"rel", u"alternate");
    return attribute(link, u"as").toLower() == u"style" && link.ParamExists(u"onload"); // which makes it one once it has come
}

QString joined(const QStringList &rawTexts)
{
    return PrepareText(rawTexts.join(Blank));
}

QString yesNo(bool yes)
{
    return yes ? TI2_YES : TI2_NO;
}

QString shortened(const QString &text)
{
    // The cut must not halve a surrogate pair: if the 255th unit is the first half of one, 254
    // units stay and the dots follow.
    constexpr qsizetype Longest = 255;
    return text.size() <= Longest ? text : text.first(Longest - text[Longest - 1].isHighSurrogate()) + u"..."_s;
}

QString yesIfFound(const QString &finding)
{
    return finding.isEmpty() ? TI2_NO : TI2_YES + FindingBegin + BreakableText(finding) + FindingEnd;
}

QString shown(const QString &text)
{
    return text.isEmpty() ? TAG_MISSING : FindingBegin + BreakableText(shortened(text)) + FindingEnd;
}

QString withoutAccents(const QString &text)
{
    // KD parts a letter from its accent, which the next line drops: "crème" becomes "creme". "ł"
    // and "ø" don't come apart and are replaced by hand, in lower case alone, so the text should
    // be folded before. Korean syllables fall into their letters here too, which missingWords()
    // counts on.
    QString plain = Normalized(text, QString::NormalizationForm_KD).replace(u'ł', u'l').replace(u'ø', u'o');
    plain.removeIf([](QChar c) { return c >= u'\u0300' && c < u'\u0370'; });
    return plain;
}

QString languageOf(const TjxWideTagNodeList &html)
{
    // "pt-BR" gives "pt"; a page without an html element gives an empty language, for which
    // stopWordsFor() adds nothing.
    return html.empty() ? QString() : attribute(*html.front(), u"lang").section(u'-', 0, 0).toLower();
}

// Those of English, and of the page's language what searchers put between the words that matter: titles do well without it.
TStopWords stopWordsFor(const QString &language, TStopWords words)
{
    static const QHash<QString, QString> others{
        {u"cs"_s, u"a do i k na o od po pro s se u v ve z ze"_s},
        {u"da"_s, u"af en et for fra i med og om på til ved nær mig"_s},
        {u"de"_s, u"am an auf aus bei beim das dem den der des die ein eine für im in mit nach oder ohne und vom von zu zum zur meiner nähe"_s},
        {u"es"_s, u"a al con de del el en la las los o para por sin un una y cerca mí"_s},
        {u"fr"_s, u"à au aux avec chez dans de des du en et la le les ou par pour sans sur un une près moi"_s},
        {u"it"_s, u"a al alla con da dal dalla del della di e gli i il in la le lo nel o per un una vicino me"_s},
        {u"nb"_s, u"av en et for fra i med og om på til ved nær meg"_s},
        {u"nl"_s, u"aan bij de een en het in met naar of op te van voor zonder mijn buurt"_s},
        {u"pl"_s, u"a dla do i na o od po przy w we z za ze"_s},
        {u"pt"_s, u"a ao as com da das de do dos e em na no o os ou para por sem um uma perto mim"_s},
        {u"ru"_s, u"в во для до и из или на от по под при с со у рядом мной"_s},
        {u"sv"_s, u"av en ett för från i med och om på till vid nära mig"_s},
    };
    words.Add(others.value(language).split(u' ', Qt::SkipEmptyParts));
    return words;
}

// The keyword's words that stand nowhere in the text. Search engines care neither for their order nor for what stands between them, nor
// for accents that few people type. They know the endings of more languages than we do, take "web design" for "webdesign", and find
// "fahrrad" in "Fahrradwerkstatt" where a language joins its words. In quotes the keyword is one phrase.
QString missingWords(const QString &keyword, const QString &text, const TStopWords &stopWords, const QString &language)
{
    static const QStringList joining = u"da de fi is ko nb nl nn no sv"_s.split(Blank), eliding = u"ca fr it"_s.split(Blank);
    // Takes off "d'", "l'", "qu'", "dell'" and the like, with either apostrophe, if a letter
    // follows.
    static const QRegularExpression elided(u"^(?:[cdjlmnst]|qu|un|(?:a|da|de|ne|su)ll)['’](?=\\pL)"_s, QRegularExpression::CaseInsensitiveOption);
    // Each ending leaves at least four characters: "blumen" becomes "blum" by the first, "stores"
    // becomes "store" by the second, and "glass" stays as it is there. "between" finds the gaps
    // inside a word, before the backslash that escape() puts in front of letters outside ASCII.
    static const QRegularExpression anyEnding(u"(?<=.{4})(?:e[nrs]|[ns]|[aeiouyаеиоуыьэюя]{1,2})$"_s),
        english(u"(?<=.{4})(?:er|(?<=[osx]|[cs]h)es|(?<!s)s)$"_s), // "store" isn't in "story", nor "studio" in "study"
        between(uR"((?<=[\pL\pN])(?=\\?[\pL\pN]))"_s);
    const bool joins = joining.contains(language);
    const QRegularExpression &ending = language == u"en" ? english : anyEnding;
    // A phrase in quotes stays one entry, so its words must stand together in their order.
    QStringList words = keyword.startsWith(u'"') ? QStringList(keyword) : keyword.split(Blank);
    if (eliding.contains(language))
        words.replaceInStrings(elided, {}); // a stop word: "chambre d'hôtel"
    // Before the stop words, since an entry without any word would otherwise be reported as
    // missing, and could keep a phrase of stop words from being recognised as one.
    words.removeIf([](const QString &word) { return GetWordCnt(word) == 0; });
    const auto isStopWord = [&](const QString &word) { return stopWords.IsStopWord(word); };
    // A keyword of stop words alone keeps them all; with none left it would seem to lack nothing.
    if (!std::ranges::all_of(words, isStopWord))
        words.removeIf(isStopWord);
    const QString plainText = withoutAccents(Folded(text));
    words.removeIf([&](const QString &word) {
        const QString plain = withoutAccents(Folded(word)).remove(ending); // of a Korean syllable, each letter: its particles have up to six
        // Hyphens go and optional gaps come between all letters, so "web-design" is also found as
        // "webdesign" and "web design". The hyphens have to go first, for a gap is put only
        // between two letters or digits.
        QString pattern = QRegularExpression::escape(plain).remove(u"\\-"_s).replace(between, word.size() > 4 ? u"[ -]?"_s : u"-?"_s); // "us a" is no "usa"
        // With "de", "fahrrad" may have three or more letters before it and any number after it,
        // as in "Kinderfahrräder". Elsewhere at most two may follow: the English "dentists" is cut
        // to "dentist", whose pattern fits "dentistry" too but not "dentistries".
        if (joins && plain.size() > 2)
            pattern = u"(?:\\p{L}{3,})?"_s + pattern + u"\\p{L}*"_s;
        else if (plain.size() > 3)
            pattern += u"(?:\\p{L}{0,2}|[\\x{1100}-\\x{11ff}]{0,6})"_s;
        pattern.prepend(u"\\b"_s + Prefixes);
        return KeyWordPresence(word, text)
            || plainText.contains(QRegularExpression(pattern + u"\\b"_s, QRegularExpression::UseUnicodePropertiesOption));
    });
    return words.join(u", "_s).remove(u'"');
}

// Also not from a heading to its text.
bool followsItself(const QString &phrase, QString rawText)
{
    // As a visible sign the border keeps the last word of one heading and the first of the next
    // from counting as neighbours. The text comes by value because it is changed.
    return CountKeyWordRepeat(PrepareText(rawText.replace(Border, u'|')), phrase) > 0;
}

} // namespace

QString Percent(double value)
{
    return QString::number(value, 'f', 1) + u'%';
}

QString Finding(const QString &value)
{
    return value.startsWith(TI2_YES + FindingBegin) ? value.sliced(TI2_YES.size() + FindingBegin.size()).chopped(FindingEnd.size()) : value;
}

THTMLAnaliser::THTMLAnaliser(const TPageSource &page) : m_page(page)
{
    // A local path becomes a file URL, so that links resolve alike for both kinds of page.
    // LoadedURL goes before URL, which is for pages that have none.
    m_url = page.Local ? QUrl::fromLocalFile(page.URL).toString(QUrl::FullyEncoded) : page.LoadedURL.isEmpty() ? page.URL : page.LoadedURL;
    m_base = m_url;
    m_parser.Parse(page.Source);
    Node &root = m_parser.Root;
    m_isFilledByScript = IsFilledByScript(root);
    for (const QStringView inert : {u"template", u"noframes", u"noframe"}) {
        for (Node *node : tags(inert)) {
            if (!node->ParamExists(u"shadowrootmode")) // shown in its element's place
                node->Detach();
        }
    }

    // A picture's title isn't the page's, and engines, which run scripts, take no orders from <noscript>.
    const auto dropBelow = [&](QStringView container, Names names) {
        // An svg inside another has been walked with the outer one; its position is not beyond
        // "seen" then, and it is skipped.
        qint32 seen = 0;
        for (const Node *outer : tags(container))
            for (Node *node = outer->Position > seen ? outer->Following(outer) : nullptr, *next; node; node = next) {
                seen = node->Position;
                next = node->Following(outer);
                if (!IsOneOf(*node, names))
                    continue;
                // Without its children the node is followed by what comes after it, so the second
                // "next" can't point into the part that is taken out, as the first may.
                while (node->FirstChild())
                    node->FirstChild()->Detach();
                next = node->Following(outer);
                node->Detach();
            }
    };
    dropBelow(u"svg", {u"title", u"desc"});
    dropBelow(u"noscript", {u"meta", u"link", u"style"});

    // Pictures that load late stand there twice: a placeholder, and in <noscript> the picture itself.
    QHash<QStringView, int> late;
    // Counts, for each alt text, the copies inside noscript. Each of them then removes one picture
    // outside it with that text: with two copies and three pictures called "Shoe", the first two
    // go and the third stays.
    for (const Node *image : tags(u"img"))
        late[image->GetParam(u"alt")] += image->InNoscript;
    late.remove(u""); // visitor counters, which have no placeholders
    for (Node *image : tags(u"img")) {
        if (int &copies = late[image->GetParam(u"alt")]; !image->InNoscript && copies > 0 && copies--)
            image->Detach();
    }

    bool isFirst = true, hasBase = false;
    TjxWideTagNodeList noText;
    for (Node *node = root.Following(&root); node; node = node->Following(&root)) {
        // What seems to be an element inside a script is passed over. A script is let through, and
        // the test of its parent below decides whether it is listed.
        if (node->NodeType != ntElement || (node->InScript && !node->Is(u"script")))
            continue;
        if (node->Is(u"title")) {
            m_titles.push_back(node);
            m_titleIsFirst |= isFirst;
        } else if (node->Is(u"script") && !node->GetParent()->InScript) {
            m_scripts.push_back(node);
        } else if (node->Is(u"meta")) {
            m_metas.push_back(node);
        } else if (node->Is(u"style") || (node->Is(u"link") && isStyleSheet(*node))) {
            m_styles.push_back(node);
        } else if (node->Is(u"base") && node->ParamExists(u"href") && !std::exchange(hasBase, true)) {
            // exchange() comes last in the condition, so a base without "href" doesn't use up the
            // one that counts: the first with an address, resolved against the page's own.
            m_base = platform::resolveUrl(m_url, attribute(*node, u"href")).value_or(m_url);
        }
        // Gathered now and detached after the loop, which still has to go on from these nodes.
        // They leave the tree but stay readable: GetTitle() and styles() use them later.
        if (IsOneOf(*node, {u"title", u"script", u"style"}))
            noText.push_back(node);
        const bool isCharset = node->ParamExists(u"charset") || attribute(*node, u"http-equiv").toLower() == u"content-type";
        // A title still counts as first after html, head, scripts and the charset, but not after a
        // description or a style sheet. The title itself ends it too, so a second one can't be
        // first.
        isFirst = isFirst && (IsOneOf(*node, {u"html", u"head", u"script"}) || (node->Is(u"meta") && isCharset));
        if (const Node *title = node; title->Is(u"title")) { // all that it holds is its text
            // Goes on to the last node inside, so markup in a title isn't listed as a meta or
            // script.
            while (Node *inner = node->Following(title))
                node = inner;
        }
    }
    for (Node *node : noText)
        node->Detach();
}

QStringList THTMLAnaliser::meta(QStringView name) const
{
    QStringList contents;
    for (const Node *node : m_metas) {
        const auto names = [&](QStringView param) { return node->GetParam(param).trimmed().compare(name, Qt::CaseInsensitive) == 0; };
        // "refresh" works by "http-equiv" alone, other names by either attribute. Tags without
        // content are dropped below, so the counts given to measureTag() leave them out.
        if (names(u"http-equiv") || (names(u"name") && name != u"refresh"))
            contents += attribute(*node, u"content");
    }
    contents.removeAll(QString());
    return contents;
}

QString THTMLAnaliser::GetTitle() const
{
    if (m_titles.empty())
        return {};
    QString text; // what looks like markup in it is text too
    for (const Node *child = m_titles.front()->FirstChild(); child; child = child->Next())
        text += child->NodeType == ntPCData ? child->Text.toString() : child->Render();
    return PrepareText(text);
}

QString THTMLAnaliser::GetBodyText() const
{
    // Titles, scripts and styles are gone from the tree by now, so their text isn't in it.
    return PrepareText(RawText(m_parser.Root));
}

QString THTMLAnaliser::GetHeadingTexts() const
{
    return joined(unnestedTexts(m_parser.Root, isHeading));
}

QString THTMLAnaliser::GetAllLinkTexts() const
{
    return joined(unnestedTexts(m_parser.Root, IsLink));
}

QString THTMLAnaliser::GetLinkTexts() const
{
    QStringList texts;
    // Links that Resolve() rejects, such as "mailto:", give no text here, unlike in
    // GetAllLinkTexts().
    for (const TSEViewResult &link : GetLinkList())
        if (!link.Text.isEmpty() && !Resolve(link.Address).isEmpty())
            texts += link.Text;
    return texts.join(Blank);
}

QString THTMLAnaliser::GetAltTexts() const
{
    QStringList texts;
    for (const Node *image : tags(u"img"))
        texts += image->GetParam(u"alt").toString();
    return joined(texts);
}

TSEViewResults THTMLAnaliser::GetLinkList() const
{
    TSEViewResults links;
    for (const Node *link : tags(u"a"))
        if (link->ParamExists(u"href"))
            links.push_back({attribute(*link, u"href"), PrepareText(RawText(*link, IsLink))});
    return links;
}

TSEViewResults THTMLAnaliser::GetImageList() const
{
    TSEViewResults images;
    for (const Node *image : tags(u"img"))
        images.push_back({attribute(*image, u"src"), attribute(*image, u"alt")});
    return images;
}

QString THTMLAnaliser::Resolve(const QString &link) const
{
    // Gives an empty string for what isn't a page, "tel:" or "javascript:" for example. The part
    // from "#" on goes, so links to two places of one page are the same address.
    const QString address = platform::resolveUrl(m_base, link).value_or(QString()).section(u'#', 0, 0);
    const QString scheme = address.section(u':', 0, 0).toLower();
    return scheme == u"http" || scheme == u"https" || scheme == u"file" ? address : QString();
}

bool THTMLAnaliser::isOwnHost(const QString &address) const
{
    const auto hostOf = [](const QString &url) {
        return platform::withoutWww(platform::readableHost(platform::splitUrl(url).value_or(platform::UrlParts()).host)).toString();
    };
    return hostOf(address) == hostOf(m_url);
}

QString THTMLAnaliser::GetCanonical() const
{
    // The first canonical link decides, later ones aren't looked at. An empty result means that
    // there is none or that it names this page.
    for (const Node *link : tags(u"link")) {
        if (!link->ParamHasWord(u"rel", u"canonical"))
            continue;
        const QString address = Resolve(attribute(*link, u"href"));
        const QString otherwise = address.endsWith(u'/') ? address.chopped(1) : address + u'/'; // most servers answer to both
        return m_page.IsAt(address) || m_page.IsAt(otherwise) ? QString() : address;
    }
    return {};
}

QStringList THTMLAnaliser::GetSiteLinks() const
{
    QStringList addresses;
    for (const Node *link : tags(u"a"))
        if (const QString address = Resolve(attribute(*link, u"href")); !address.isEmpty() && isOwnHost(address))
            addresses += address;
    addresses.removeDuplicates();
    addresses.removeIf([&](const QString &address) { return m_page.IsAt(address); });
    return addresses;
}

TCSSParser THTMLAnaliser::styles(const QMap<QString, QString> &sheets) const
{
    TCSSParser parser(sheets);
    // In page order, because between equal rules FindHiddenText() lets the later one win.
    for (const Node *node : m_styles) {
        // A sheet "for print" with a handler is one that loads late, for the screen.
        const QString media = node->ParamExists(u"onload") ? QString() : attribute(*node, u"media");
        if (node->Is(u"link"))
            parser.Import(Resolve(attribute(*node, u"href")), media);
        else
            parser.Parse(node->GetPCData(), m_base, media);
    }
    // A page that offers dark colours may show others than its plain rules say; FindHiddenText()
    // then reports a colour only where one rule sets both.
    parser.ColorsInDoubt |= meta(u"color-scheme").join(Blank).contains(u"dark");
    return parser;
}

QStringList THTMLAnaliser::GetStyleSheetLinks() const
{
    // Parses with the sheets that have come and asks the parser which it lacked, rather than
    // listing the link tags.
    return styles(m_page.ExternalCSS).Missing;
}

TLinkedPage THTMLAnaliser::AsLinkedPage(const TPageSource &readFor) const
{
    QStringList texts;
    // The second try drops the query, so links with added parameters count as leading there too.
    for (const TSEViewResult &link : GetLinkList())
        if (const QString address = Resolve(link.Address); readFor.IsAt(address) || readFor.IsAt(address.section(u'?', 0, 0)))
            texts += link.Text;
    return {m_url, GetTitle(), GetDescription(), GetBodyText(), texts.join(Blank)};
}

// What doesn't depend on the keyword is measured once, by the constructor.
class THTMLAnaliser::Measurement
{
public:
    Measurement(const THTMLAnaliser &html, const TAnalyseOptions &options);
    TAnalyseValues forKeyword(const QString &keyword) const;

private:
    // Called between the long steps. The exception leaves the constructor or forKeyword() halfway,
    // so no partly filled values get out.
    void endIfStopped() const
    {
        if (m_options.Stopped && m_options.Stopped())
            throw Abort();
    }
    void analysed(const char *area) const { LogJobStep(u"Analyzed %1 %2"_s.arg(QLatin1StringView(area), m_page.URL)); }
    void measureGeneral();
    void measureScripts();
    void measureRobots();
    void measureRefresh();
    void measureLinks();
    void measureTag(const QString &prefix, const QString &text, qsizetype count);
    void measureAddress(const QString &phrase, TAnalyseValues &values) const;

    // References: the page, the analyser and the options must live as long as this object.
    const THTMLAnaliser &m_html;
    const TPageSource &m_page;
    const Node &m_root;
    const TAnalyseOptions &m_options;
    const QString m_language;
    const TStopWords m_stopWords;
    const QString m_title, m_description, m_keywords, m_body;
    QStringList m_headings, m_firstHeadings, m_links, m_alts, m_comments, m_bold, m_underlined, m_coloured; // raw
    TAnalyseValues m_values;
};

TStopWords THTMLAnaliser::WithOwnStopWords(TStopWords words) const
{
    return stopWordsFor(languageOf(tags(u"html")), std::move(words));
}

THTMLAnaliser::Measurement::Measurement(const THTMLAnaliser &html, const TAnalyseOptions &options)
    : m_html(html), m_page(html.m_page), m_root(html.m_parser.Root), m_options(options),
      m_language(languageOf(html.tags(u"html"))), m_stopWords(html.WithOwnStopWords(options.StopWords)), m_title(html.GetTitle()),
      m_description(html.GetDescription()), m_keywords(html.GetKeywords()), m_body(html.GetBodyText())
{
    endIfStopped();
    m_headings = unnestedTexts(m_root, isHeading);
    for (const Node *heading : html.tags(u"h1")) { // often, on a home page, only the logo
        endIfStopped();
        QString &text = m_firstHeadings.emplaceBack(RawText(*heading, isHeading));
        // A heading without text gets the alt texts of its pictures, for HE2 alone; m_headings,
        // made before, stays without them. The reference into the list holds until the next
        // emplaceBack().
        for (const Node *logo : PrepareText(text).isEmpty() ? heading->GetTags(u"img") : TjxWideTagNodeList())
            text += Blank + logo->GetParam(u"alt").toString();
    }
    m_links = unnestedTexts(m_root, IsLink);
    for (const Node *image : html.tags(u"img"))
        if (const QStringView text = image->GetParam(u"alt").trimmed(); !text.isEmpty())
            m_alts += text.toString();
    for (const Node *comment : m_root.GetTagsByType({}, {ntComment}))
        m_comments += comment->Text.toString();
    m_bold = rawTexts(m_root, [](const Node &node) { return IsOneOf(node, {u"b", u"strong"}); });
    m_underlined = rawTexts(m_root, [](const Node &node) { return IsOneOf(node, {u"u"}); });
    // The body is left out, for its colour applies to the whole page and would make all text
    // coloured.
    m_coloured = rawTexts(m_root, [](const Node &node) {
        const auto setsColor = [](const TCSSDeclaration &declaration) { return declaration.Name == TCSSDeclaration::Color; };
        return (node.Is(u"font") && node.ParamExists(u"color"))
            || (!node.Is(u"body") && std::ranges::any_of(ParseDeclarations(node.GetParam(u"style")), setsColor));
    });

    endIfStopped();
    measureGeneral();
    measureScripts();
    analysed("general page properties");
    measureRefresh();
    analysed("META Refresh");
    measureRobots();
    analysed("META Robots");
    measureLinks();

    // Says whether the first title has text; the number below counts the tags. One empty title
    // gives "no" and 1.
    m_values[u"TTL_PRESENTS"_s] = yesNo(!m_title.isEmpty());
    m_values[u"TTL_NUMBER"_s] = QString::number(html.m_titles.size());
    m_values[u"TTL_FIRST"_s] = yesNo(html.m_titleIsFirst);
    m_values[u"TTL_TITLE_@TTL@"_s] = shown(m_title);
    m_values[u"MDS_DESCRIP_@TTL@"_s] = shown(m_description);
    m_values[u"MKW_KEYWORDS_@TTL@"_s] = shown(m_keywords);
    measureTag(u"TTL"_s, m_title, -1);
    measureTag(u"MDS"_s, m_description, html.meta(u"description").size());
    measureTag(u"MKW"_s, m_keywords, html.meta(u"keywords").size());

    m_values[u"HEA_NUMHEADINGS"_s] = QString::number(m_headings.size());
    m_values[u"HE2_TAGNUM"_s] = QString::number(m_firstHeadings.size());
    m_values[u"HE2_HEADER2_@TTL@"_s] = shown(joined(m_firstHeadings));
    m_values[u"IMG_NUMALT"_s] = QString::number(m_alts.size());
    m_values[u"COM_NUMWORDS"_s] = QString::number(GetWordCnt(joined(m_comments)));
    m_values[u"COM_COMMENTS_@TTL@"_s] = shown(joined(m_comments));
}

void THTMLAnaliser::Measurement::measureGeneral()
{
    const QDateTime &date = m_page.ModifiedDate;
    m_values[u"GEN_LASTMDATE"_s] = date.isValid() ? date.toLocalTime().toString(u"yyyy-MM-dd HH:mm:ss t") : TIT_NOTFND; // the audit tells it in GMT
    if (!m_page.Local) {
        LogJobStep(u"Retrieved last modification date of  %1 result - %2 "_s
                       .arg(m_page.URL, date.isValid() ? JobLogTime(date) : u"Not detected."_s));
    }
    m_values[u"GEN_PAGESIZE"_s] = QString::number(m_page.SourceSizeKB, 'f', 1);
    m_values[u"GEN_USESFRM"_s] = yesNo(m_root.Find(u"frame"));
    m_values[u"GEN_USESCONTR"_s] = yesNo(m_root.Find(u"form"));

    // If stopped, the search returns early with a part; the next endIfStopped() then ends the work
    // before such a result gets out.
    const THiddenTexts hidden = FindHiddenText(m_root, m_html.styles(m_page.ExternalCSS), m_options.Stopped);
    const auto described = [](const std::optional<THiddenText> &found) {
        if (found)
            SaveJobLogIfNeeded(u"HasSameColorAndBackround: Text - \"%1\"; Tag - \"%2\""_s.arg(found->Text, found->Tag));
        return yesIfFound(found ? tr("“%1” in <%2>").arg(shortened(found->Text), found->Tag) : QString());
    };
    m_values[u"GEN_BGCOLTEXT"_s] = described(hidden.SameColour);
    m_values[u"GEN_TINYPRES"_s] = described(hidden.Tiny);
}

void THTMLAnaliser::Measurement::measureScripts()
{
    for (const QString &id : {u"GEN_EXT_JAVA"_s, u"GEN_INT_JAVA"_s, u"GEN_EXT_VB"_s, u"GEN_INT_VB"_s})
        m_values[id] = TI2_NO;
    for (const Node *script : m_html.m_scripts) {
        // Type and language are joined, so either may name the kind. No name at all means
        // JavaScript, while data blocks such as "application/ld+json" count as neither.
        const QString kind = (attribute(*script, u"type") + attribute(*script, u"language")).toLower();
        const QString where = script->ParamExists(u"src") ? u"GEN_EXT_"_s : u"GEN_INT_"_s;
        if (kind.contains(u"vbscript"))
            m_values[where + u"VB"_s] = TI2_YES;
        else if (kind.isEmpty() || kind == u"module" || kind.contains(u"javascript") || kind.contains(u"ecmascript"))
            m_values[where + u"JAVA"_s] = TI2_YES;
    }
}

void THTMLAnaliser::Measurement::measureRobots()
{
    const QString robot = m_options.Robot.isEmpty() ? u"*"_s : m_options.Robot.toLower();
    if (!m_page.Local) {
        const auto &text = m_page.RobotsTxt;
        // No robots.txt gives "not found"; an empty one is still read and judged by the rules.
        m_values[u"GEN_ROBOTS_ALLOW"_s] = text ? yesNo(!Graderobots::TRobotsRules(text->toUtf8()).Allows(m_html.m_url, robot)) : TIT_NOTFND;
    }

    // What is said to robots in general and to the chosen one counts together, from tags and
    // header alike. A directive in any of them makes the first value below "present".
    const QStringList tags = m_html.meta(u"robots") + m_html.meta(robot);
    const QStringList all = JXHtmlLib::ReadRobots(tags.join(u',')) + JXHtmlLib::ReadRobotsHeader(m_page.RobotsHeader, robot);
    m_values[u"MROB_ROBOTS_@TTL@"_s] = all.isEmpty() ? TAG_MISSING : TAG_PRESENT;
    for (const QString &directive : {u"none"_s, u"noindex"_s, u"noarchive"_s, u"nofollow"_s})
        m_values[u"MROB_"_s + directive.toUpper()] = yesNo(all.contains(directive));
}

void THTMLAnaliser::Measurement::measureRefresh()
{
    const QStringList contents = m_html.meta(u"refresh");
    const auto [seconds, address] = JXHtmlLib::ReadRefresh(contents.value(0));
    const QString target = address.isEmpty() ? QString() : m_html.Resolve(address);
    m_values[u"MRF_REFRESH_@TTL@"_s] = contents.isEmpty() ? TAG_MISSING : TAG_PRESENT;
    // A page that refreshes to its own address only reloads and is no redirect. Resolve() drops
    // the part from "#", so it goes here too before the comparison.
    m_values[u"MRF_REDIRECT"_s] = yesIfFound(target == m_html.m_url.section(u'#', 0, 0) ? QString() : shortened(target));
    if (!seconds.isEmpty())
        m_values[u"MRF_SPEED"_s] = seconds;
}

void THTMLAnaliser::Measurement::measureLinks()
{
    int all = 0, outgoing = 0;
    for (const Node *link : m_html.tags(u"a")) {
        endIfStopped();
        const QString address = link->ParamExists(u"href") ? m_html.Resolve(attribute(*link, u"href")) : QString();
        // Repeated links count each time: "/a" twice, a "mailto:" and one to another host give 3
        // and 1.
        all += !address.isEmpty();
        outgoing += !address.isEmpty() && !m_html.isOwnHost(address);
    }
    m_values[u"LNK_COUNT"_s] = QString::number(all);
    m_values[u"LNK_EXTCOUNT"_s] = QString::number(outgoing);
}

// The title has no count here, and another id for its words.
void THTMLAnaliser::Measurement::measureTag(const QString &prefix, const QString &text, qsizetype count)
{
    const QStringList words = GetWordList(text);
    const auto isStopWord = [&](const QString &word) { return m_stopWords.IsStopWord(word); };
    if (count >= 0)
        m_values[prefix + u"_NUMBEROF"_s] = QString::number(count);
    m_values[prefix + (count < 0 ? u"_NWORDS"_s : u"_NUMWORDS"_s)] = QString::number(words.size());
    m_values[prefix + u"_NUMCHAR"_s] = QString::number(GetWidth(text));
    m_values[prefix + u"_STOPWORDS"_s] = yesNo(std::ranges::any_of(words, isStopWord));
}

// Most addresses do without accents, and German ones have an "e" for the dots.
static QStringList spelledInAddresses(const QString &phrase)
{
    const QString folded = Folded(phrase);
    // "Zürich" gives "zürich", "zurich" and "zuerich". The last has to be made from the folded
    // text, while the dots are still there.
    return {folded, withoutAccents(folded), withoutAccents(QString(folded).replace(u'ä', u"ae"_s).replace(u'ö', u"oe"_s).replace(u'ü', u"ue"_s))};
}

// Russian and Ukrainian addresses mostly have Latin letters, by one of many tables: "chaj", "chay" and "chai" become one.
static QString inLatinLetters(const QString &text)
{
    // Each letter takes the entry of the same place in the table below, so both must keep their
    // order. The doubled blanks there are the empty entries for the hard and the soft sign.
    static constexpr QStringView letters = u"абвгґдежзиійїклмнопрстуфхцчшщъыьэєюя";
    static const QStringList latin = u"a b v g g d e zh z i i i i k l m n o p r s t u f h c ch sh sh  i  e e iu ia"_s.split(Blank);
    static const QRegularExpression shch(u"sh?ch|shh"_s), ts(u"t[sc]|cz"_s), kh(u"kh|x"_s), i(u"[jy]"_s);
    QString written;
    for (const QChar c : Folded(text)) {
        const qsizetype letter = letters.indexOf(c);
        written += letter < 0 ? QString(c) : latin[letter];
    }
    // Both phrase and address go through this, so it needn't be right, just alike: "борщ" gives
    // "borsh", and so does "borshch" in an address. A text in Latin letters is changed as well,
    // "chay" to "chai".
    return written.replace(shch, u"sh"_s).replace(ts, u"c"_s).replace(kh, u"h"_s).replace(i, u"i"_s);
}

void THTMLAnaliser::Measurement::measureAddress(const QString &phrase, TAnalyseValues &values) const
{
    static const QRegularExpression signs(uR"([^\w]+)"_s, QRegularExpression::UseUnicodePropertiesOption);
    const QUrl url(m_html.m_url);
    // Host and path alone; the query isn't searched. An underscore counts as a letter in "signs"
    // and therefore parts words only if the option asks for it.
    QString words = QString(platform::readableHost(url.host()) + Blank + url.path()).replace(signs, u" "_s);
    if (m_options.UnderscoreSeparates)
        words.replace(u'_', Blank);
    const auto letters = [](QString text) { return text.remove(signs).remove(u'_'); };
    bool isSeparate = false, isPart = false;
    const auto look = [&](const QString &spelled, const QString &address) {
        isSeparate |= KeyWordPresence(QString(spelled).replace(signs, u" "_s), address);
        // An empty spelling would be contained in any address, hence the first test. "web design"
        // is part of "webdesign-berlin" because the letters are compared without gaps; failing
        // that, the words may stand apart in any order.
        isPart |= !letters(spelled).isEmpty() && (letters(Folded(address)).contains(letters(spelled)) || missingWords(spelled, address, m_stopWords, m_language).isEmpty());
    };
    for (const QString &spelled : spelledInAddresses(phrase))
        look(spelled, words);
    if (std::ranges::any_of(phrase, [](QChar c) { return c.script() == QChar::Script_Cyrillic; }))
        look(inLatinLetters(phrase), inLatinLetters(words));
    values[u"PAGE_URL_KEASSEPPART"_s] = yesNo(isSeparate);
    values[u"PAGE_URL_KWASPART"_s] = yesNo(isSeparate || isPart);
}

TAnalyseValues THTMLAnaliser::Measurement::forKeyword(const QString &keyword) const
{
    const QString phrase = PrepareText(keyword);
    TAnalyseValues values = m_values;
    const auto figures = [&](const QString &prefix, const auto &found) {
        endIfStopped();
        values[prefix + u"_KWFRQ"_s] = QString::number(found.occurrences);
        values[prefix + u"_KWDENS"_s] = Percent(found.density);
        return found;
    };
    const auto inText = [&](const QString &prefix, const QString &text) {
        const TextParameters found = figures(prefix, GetBodyParametersCore(text, phrase));
        // Without an occurrence there is no prominence, and the id is left out.
        if (found.occurrences > 0)
            values[prefix + u"_KWPROM"_s] = Percent(found.prominence);
        return found;
    };
    const auto advised = [&](const QString &prefix, const QString &text) {
        const TextParameters found = inText(prefix, text);
        // Missing words are looked for where the phrase itself doesn't occur; if it does, the
        // answer is "no".
        values[prefix + u"_KWLACKS"_s] = yesIfFound(found.occurrences > 0 ? QString() : missingWords(phrase, text, m_stopWords, m_language));
        return found;
    };
    const auto inTexts = [&](const QString &prefix, const QStringList &texts) { return figures(prefix, GetAreaParameters(texts, phrase)); };
    const auto count = [&](const QStringList &texts) { return QString::number(GetAreaParameters(texts, phrase).occurrences); };

    const TextParameters title = advised(u"TTL"_s, m_title), description = advised(u"MDS"_s, m_description), body = advised(u"BOD"_s, m_body);
    inText(u"MKW"_s, m_keywords);
    advised(u"HE2"_s, joined(m_firstHeadings));
    values[u"BOD_NUMWORDS"_s] = QString::number(body.words);
    values[u"BOD_KWBEGIN"_s] = yesNo(body.atBegin);
    values[u"BOD_KWEND"_s] = yesNo(body.atEnd);
    values[u"BOD_NUMBOLD"_s] = count(m_bold);
    values[u"BOD_NUMUNDER"_s] = count(m_underlined);
    values[u"BOD_NUMCOLOR"_s] = count(m_coloured);

    const AreaParameters headings = inTexts(u"HEA"_s, m_headings), links = inTexts(u"LNTT"_s, m_links), alts = inTexts(u"IMG"_s, m_alts);
    inTexts(u"COM"_s, m_comments);
    values[u"HEA_NUMKWHEAD"_s] = Percent(headings.share);
    values[u"LNTT_WITHKW"_s] = QString::number(links.withPhrase);
    values[u"IMG_WITHKW"_s] = QString::number(alts.withPhrase);
    values[u"IMG_KWNUM3"_s] = QString::number(alts.withPhraseThrice);
    if (!m_page.Local)
        measureAddress(phrase, values);

    // META keywords and comments aren't among them: engines don't read these.
    QStringList repeated;
    // The text is a function, called only if the figures allow a repetition, so that long texts
    // aren't put together for nothing.
    const auto look = [&](const QString &area, bool maybe, const auto &text) {
        if (maybe && followsItself(phrase, text()))
            repeated += area;
    };
    look(tr("Title"), title.repeated, [&] { return m_title; });
    look(tr("META Description"), description.repeated, [&] { return m_description; });
    look(tr("Body"), body.repeated, [&] { return RawText(m_root, nullptr, false); });
    // Headings and links lie in the body too, so they are named only if it has been: look() for
    // the body must come first.
    look(tr("Headings"), headings.repeated && repeated.contains(tr("Body")), [&] { return m_headings.join(Border); });
    look(tr("Links"), links.repeated && repeated.contains(tr("Body")), [&] { return m_links.join(Border); });
    look(tr("ALT"), alts.repeated, [&] { return m_alts.join(Border); });
    values[u"GEN_KWREPETIT"_s] = yesIfFound(repeated.join(u", "_s));
    // After all figures, as it overwrites them: what was measured in the body, headings, links and
    // pictures becomes "not found", while title, description, keywords and address stay. The value
    // is a reference into the map.
    if (m_html.m_isFilledByScript) { // with texts that nobody has seen here
        for (const auto &[id, value] : values.asKeyValueRange())
            if (QStringList{u"BOD"_s, u"HE2"_s, u"HEA"_s, u"LNK"_s, u"LNTT"_s, u"IMG"_s}.contains(id.section(u'_', 0, 0)))
                value = TIT_NOTFND;
    }
    for (const char *area : {"<TITLE> tag", "META Description", "META Keywords", "Summary of the Body area", "Headings (<H1> - <H6>)",
                             "ALT image attributes"})
        analysed(area);
    return values;
}

QList<TAnalyseValues> THTMLAnaliser::Analyse(const QStringList &keywords, const TAnalyseOptions &options) const
{
    // One entry for each keyword in the given order. When stopped, the finished ones come back, so
    // the list may be shorter than the keywords, or empty.
    QList<TAnalyseValues> all;
    try {
        const Measurement measurement(*this, options);
        for (const QString &keyword : keywords)
            all += measurement.forKeyword(keyword);
    } catch (const Abort &) {
    }
    return all;
}

} // namespace Gradecore
