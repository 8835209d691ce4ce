/*
 * Gives the engines' rules access to a result page, by paths in the element tree or by expressions
 * on the raw text. SeenPart first copies only the markup that rules can ask for, which is then
 * parsed when a path is first used. Page evaluates paths on that tree within limits of steps and
 * time. A Finder holds one rule as a path, an expression or both and uses Page to get the matching
 * node or its text.
 */
#include "JXSEPars/Page.h"
#include "JXSEPars/PlainText.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>

using zqxml::TXmlNode, zqxml::TXmlNodeSet, zqxml::TXmlXPathObject;

namespace JXSEPars {
namespace {

// Parser and paths can't be interrupted, so their work is bounded. Real pages stay below a fifth of each figure.
constexpr int mostElements = 50'000, mostAttributes = 500;
constexpr qsizetype longestAttribute = 10'000; // longer ones are left out
constexpr unsigned mostSteps = 5'000'000;

template<class Names = std::initializer_list<QStringView>>
bool isOneOf(QStringView name, const Names &names)
{
    return std::ranges::any_of(names, [&](QStringView one) {
        return one.size() == name.size() && !one.compare(name, Qt::CaseInsensitive);
    });
}

// What of a page the rules can see. Most of a result page is scripts, styles and attributes that no rule asks for, which would only
// cost the parser time; and it would take markup in scripts for elements.
class SeenPart
{
public:
    SeenPart(QStringView html, const QStringList &attributes) : m_html(html), m_attributes(attributes)
    {
        m_seen.reserve(html.size());
        while (m_at < m_html.size()) {
            const qsizetype tag = find(u"<");
            // Remembers that characters stood before a tag, until readTag() meets one that breaks
            // the line.
            m_isInText |= tag > m_at;
            copyTo(tag);
            // Comments are jumped over and not copied. One that never closes puts the place beyond
            // the end, which ends the loop.
            if (m_html.sliced(m_at).startsWith(u"<!--"))
                m_at = find(u"-->") + 3;
            else if (m_at < m_html.size())
                readTag();
        }
    }
    QByteArray utf8() const { return m_seen.toUtf8(); }

private:
    qsizetype find(QStringView text, qsizetype skipped = 0) const
    {
        // What isn't found counts as found at the end of the page, so unclosed markup runs to
        // there and needs no case of its own.
        const qsizetype found = m_html.indexOf(text, m_at + skipped);
        return found < 0 ? m_html.size() : found;
    }
    void copyTo(qsizetype end)
    {
        // Callers may ask for one place past the end, as readAttributes() does when the page
        // breaks off inside a tag.
        end = std::min(end, m_html.size());
        m_seen += m_html.sliced(m_at, end - m_at);
        m_at = end;
    }
    void readTag();
    void readAttributes();
    void skipContent(QStringView name);

    const QStringView m_html;
    const QStringList &m_attributes;
    QString m_seen;
    qsizetype m_at = 0;
    int m_elements = 0;
    bool m_isInText = false;
};

void SeenPart::readTag()
{
    const bool isEnd = m_html.sliced(m_at).startsWith(u"</");
    // The flag counts as 1: a name begins one character behind the '<' in "<b>" and two in "</b>".
    const qsizetype first = m_at + 1 + isEnd;
    qsizetype end = first;
    while (end < m_html.size() && (m_html[end].isLetterOrNumber() || m_html[end] == u'-'))
        ++end;
    const QStringView name = m_html.sliced(first, end - first);
    // In "green<br>tea" the element's content would read "greentea"; with the blank it is "green
    // tea". Clearing the flag avoids a blank for each of several such tags in a row.
    if (isOneOf(name, {u"br", u"div", u"p", u"li", u"td"}) && std::exchange(m_isInText, false))
        m_seen += u' '; // words on two lines stay two words
    copyTo(end);
    if (isEnd || name.isEmpty() || !name[0].isLetter())
        return;
    if (++m_elements > mostElements)
        throw Exception(tr("The search engine's page is too long."));
    readAttributes();
    // The slash of a self-closed tag was copied along with its end. Such an element has no
    // content, and skipping would swallow what follows up to some later end tag.
    if (isOneOf(name, {u"script", u"style", u"template", u"noframes", u"iframe"}) && !m_seen.endsWith(u"/>"))
        skipContent(name);
}

void SeenPart::readAttributes()
{
    const auto behind = [&](qsizetype at, auto isPart) {
        while (at < m_html.size() && isPart(m_html[at]))
            ++at;
        return at;
    };
    const auto isBlank = [](QChar c) { return c <= u' '; };
    // Every round takes one attribute, and the end of the tag needs a round too. So 499 attributes
    // pass, while with 500 the loop runs out and the page is refused.
    for (int count = 0; count < mostAttributes; ++count) {
        const qsizetype first = behind(m_at, [](QChar c) { return c <= u' ' || c == u'/'; });
        if (first == m_html.size() || m_html[first] == u'>')
            return copyTo(first + 1);
        // Starts one character further on, so that even a stray '=' makes a name and each round
        // moves ahead.
        qsizetype end = behind(first + 1, [](QChar c) { return c > u' ' && c != u'=' && c != u'/' && c != u'>'; });
        const QStringView name = m_html.sliced(first, end - first);
        if (const qsizetype equals = behind(end, isBlank); m_html.sliced(equals).startsWith(u'=')) {
            m_at = behind(equals + 1, isBlank);
            const QStringView quote = m_html.mid(m_at, 1);
            // A quoted value may contain '>' and blanks; an unquoted one ends at either. The
            // search skips the opening quote. If the closing one is missing, the end lies past the
            // page and is cut back below.
            end = quote == u"\"" || quote == u"'" ? find(quote, 1) + 1 : behind(m_at, [](QChar c) { return c > u' ' && c != u'>'; });
        }
        m_at = std::min(end, m_html.size());
        // The length is that of name, equals sign and value together. An empty list of names means
        // that all attributes are wanted.
        if (m_at - first <= longestAttribute && (m_attributes.isEmpty() || isOneOf(name, m_attributes)))
            m_seen.append(u' ').append(m_html.sliced(first, m_at - first));
    }
    throw Exception(tr("The search engine's page is too long."));
}

void SeenPart::skipContent(QStringView name)
{
    // Stops in front of the end tag, which the main loop then copies, so the element stays closed
    // for the parser. A '<' inside a script is passed over unless the element's own end tag
    // follows. Without an end tag the rest of the page is dropped.
    for (m_at = find(u"<"); m_at < m_html.size(); m_at = find(u"<", 1)) {
        if (m_html.sliced(m_at).startsWith(u"</") && m_html.sliced(m_at + 2).startsWith(name, Qt::CaseInsensitive))
            return;
    }
}

zqxml::TXmlDocument parsed(const QByteArray &html)
{
    const zqxml::TXmlDocument document = zqxml::THtmlDocument::CreateFromMemory(html, "UTF-8");
    // Text without any element is replaced by an empty page, so that paths have a root to start
    // from. Path's constructor relies on this when it tries out a path.
    return document.GetRootNode() ? document : parsed("<html></html>");
}

} // namespace

Path::Path(QString text)
{
    static const QRegularExpression asksClass(uR"~(\bclass\("([^"]+)"\))~"_qs);
    // Writes class("g") as a test for a whole word: "g big" has it, "bigger" hasn't. The plain
    // contains() stands first, so that attributes without these letters fail before the longer
    // test.
    m_text = QString(text).replace(asksClass,
        uR"~((contains(@class, "\1") and contains(concat(" ", normalize-space(@class), " "), " \1 ")))~"_qs);
    // Trying the path on an empty page shows errors when the rule is read, not when a page
    // arrives. Finding nothing is fine, but a path such as count(//a) gives a number and is
    // refused.
    if (parsed({}).GetRootNode().EvalExpression(m_text).GetObjectType() != TXmlXPathObject::NodeSet)
        throw Exception(tr("this is no path to elements: %1").arg(text));
}

QStringList attributesAskedFor(const QString &rules)
{
    static const QRegularExpression attribute(uR"~((?:@|attribute::)\s*([\w*:-]+))~"_qs);
    // The class is needed here because rules written with class("…") name it without an @. An
    // attribute that isn't in the list never reaches the parser, and paths that ask for it find
    // nothing.
    QStringList names{"class", "id", "href", "action", "method", "name", "value", "type", "checked", "disabled"}; // links and forms
    for (const QRegularExpressionMatch &match : attribute.globalMatch(rules))
        names += match.captured(1);
    names.removeDuplicates();
    // A rule with @* may look at any attribute, and the empty list tells SeenPart to keep them
    // all.
    return names.contains(u"*") ? QStringList() : names;
}

TXmlNode Page::root()
{
    // Parsed once, on the first path; rules that are only expressions never need the tree.
    if (!m_document)
        m_document = parsed(SeenPart(html, m_attributes).utf8());
    return m_document.GetRootNode();
}

TXmlNodeSet Page::find(const Path &path, TXmlNode from)
{
    const TXmlXPathObject found = (from ? from : root()).EvalExpression(path.text(), {}, mostSteps);
    // The evaluation can't be broken off by time, only by its number of steps, so the deadline is
    // looked at afterwards.
    if (deadline.hasExpired())
        throw Exception(tr("The page keeps a rule of the engine busy for too long."));
    if (!found)
        throw Exception(tr("A rule of the engine is wrong, or the page keeps it busy for too long: %1").arg(path.text()));
    return found.GetAsNodeSet();
}

QString Page::text(const Path &path, TXmlNode from)
{
    QString text;
    for (const TXmlNode &node : find(path, from)) {
        text += node.GetContent();
        // Text nodes are joined: "green " and "tea" give "green tea". Of elements, only the first
        // that brings text is wanted: "", "Tea" and "Shop" give "Tea".
        if (node.GetElementType() != TXmlNode::Text && !QStringView(text).trimmed().isEmpty())
            break;
    }
    return text.simplified();
}

Finder::Finder(const QString &rule)
{
    // These three beginnings make a rule a path; everything else is an expression on the raw page.
    // In "//h3 ~ (\d+)" the path is "//h3", and the expression works on the text of the nodes
    // found. It may contain " ~ " itself, as only the first one divides.
    if (!rule.startsWith(u"//") && !rule.startsWith(u"(//") && !rule.startsWith(u"id(\"")) {
        expression.emplace(rule);
        return;
    }
    path.emplace(rule.section(u" ~ "_qs, 0, 0));
    if (rule.contains(u" ~ "))
        expression.emplace(rule.section(u" ~ "_qs, 1).trimmed());
}

TXmlNode Finder::node(Page &page) const
{
    // The rule must have a path. Nodes come in the order of the set, and the first whose text fits
    // the expression is taken; without an expression that is simply the first.
    for (const TXmlNode &node : page.find(*path)) {
        if (page.deadline.hasExpired())
            throw Exception(tr("The page keeps a rule of the engine busy for too long."));
        if (!expression || expression->matches(node.GetContent().simplified(), page.deadline))
            return node;
    }
    return TXmlNode();
}

std::optional<QString> Finder::text(Page &page) const
{
    if (!path) {
        const auto group = expression->firstGroup(page.html, page.deadline);
        // The group was cut out of raw HTML, so it still has to be turned into plain text. The
        // content of a node below needs only its blanks tidied.
        return group ? std::optional(RemoveHtmlFmt(*group, true)) : std::nullopt;
    }
    const TXmlNode found = node(page);
    if (!found)
        return {};
    const QString text = found.GetContent().simplified();
    // node() has already matched this same text, so the expression fits again; this time its group
    // 1 is wanted. Without such a group the answer is an empty string.
    return expression ? expression->firstGroup(text, page.deadline) : text;
}

} // namespace JXSEPars
