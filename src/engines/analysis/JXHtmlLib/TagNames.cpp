/*
 * Numbers element names and keeps their traits in a hash table with open addressing. m_places
 * holds indices into m_tags, so growing rebuilds only the places and a number once given stays
 * valid. Names are kept as views, so their characters must outlive the table. A copy of knownNames
 * takes the seed along with the places, which depend on it.
 */
#include "JXHtmlLib/TagNames.h"
#include <QHashFunctions>

namespace JXHtmlLib {

static const struct
{
    int traits;
    std::initializer_list<QStringView> names;
} knownTags[] = {
    {Ambiguous, {u"dt", u"dd", u"li", u"option", u"thead", u"tfoot", u"colgroup", u"tr", u"th", u"td", u"body", u"html",
                 u"head"}},
    {Ambiguous | Block | Paragraph, {u"p"}},
    {Block, {u"h1", u"h2", u"h3", u"h4", u"h5", u"h6", u"ul", u"ol", u"dir", u"menu", u"pre", u"dl", u"div", u"center",
             u"blockquote", u"form", u"table", u"fieldset", u"address"}},
    {Block | Noframes, {u"noframes"}},
    {Block | Noscript, {u"noscript"}},
    {Block | Empty, {u"isindex", u"hr"}},
    {Empty, {u"basefont", u"area", u"link", u"param", u"col", u"frame", u"base", u"meta"}},
    {Empty | LineBreak, {u"br"}},
    {Empty | Inline, {u"img", u"input", u"wbr"}},
    {Inline, {u"tt", u"i", u"b", u"big", u"small", u"em", u"strong", u"dfn", u"code", u"samp", u"kbd", u"var", u"cite", u"abbr",
              u"acronym", u"a", u"object", u"q", u"sub", u"sup", u"span", u"bdo", u"select", u"label", u"button", u"font", u"u", u"s",
              u"mark", u"ins", u"del"}},
    {Inline | PlainText, {u"textarea"}},
    {Inline | Script, {u"script"}},
    {Inline | Map, {u"map"}},
    {Style, {u"style"}},
    {PlainText, {u"title"}},
    {Inert, {u"template"}},
    {Drawing, {u"svg"}},
};

TagNames::TagNames() : m_places(256, -1), m_seed(QHashSeed::globalSeed())
{
    for (const auto &group : knownTags) {
        // Traits are assigned, not merged, so a name belongs in one group that has all its traits.
        for (const QStringView name : group.names)
            m_tags[size_t(find(name))].traits = quint16(group.traits);
    }
}

size_t TagNames::place(QStringView name) const
{
    quint64 hash = m_seed;
    for (const QChar c : name) {
        // Hashes lower case, in agreement with sameName; otherwise "DIV" and "div" could get two
        // entries.
        hash = (hash ^ lower(c)) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
    }
    size_t at = hash & (m_places.size() - 1);
    // Ends at the name or at a free place. There is always a free one, because the table is kept
    // at most half full.
    while (m_places[at] >= 0 && !sameName(m_tags[size_t(m_places[at])].name, name))
        at = (at + 1) & (m_places.size() - 1);
    return at;
}

int TagNames::find(QStringView name)
{
    const size_t at = place(name);
    if (m_places[at] >= 0)
        return m_places[at];
    const int added = int(m_tags.size());
    m_places[at] = added;
    m_tags.push_back({name});
    // With 256 places, the 129th name doubles them to 512. A reference to a Tag may dangle after
    // an addition, its number doesn't.
    if (m_tags.size() * 2 > m_places.size())
        grow();
    return added;
}

void TagNames::grow()
{
    m_places.assign(m_places.size() * 2, -1);
    for (size_t i = 0; i < m_tags.size(); ++i)
        m_places[place(m_tags[i].name)] = int(i);
}

const TagNames &knownNames()
{
    static const TagNames names;
    return names;
}

} // namespace JXHtmlLib
