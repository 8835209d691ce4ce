/*
 * Moves through and changes a tree of page nodes that are linked by raw pointers to parent, first
 * and last child, and siblings. Searches step from node to node with Following, while text
 * extraction and rendering use walk, which also reports when a node is left. Both climb by parent
 * links instead of recursing, so deep nesting costs no stack. InsertChild and Detach are the only
 * functions here that change links, and they must keep both directions and the parent's two ends
 * in step. Nothing here allocates or frees nodes.
 */
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "JXHtmlLib/TagNames.h"
#include <QStringBuilder>
#include <algorithm>

namespace JXHtmlLib {

// Goes in the order of the page and without recursion: pages nest as deep as they like.
template<class Enter, class Leave>
static void walk(const TjxWideTagNode *root, Enter enter, Leave leave)
{
    // Calls enter before a node's children and leave after them, once each per node. For a p
    // holding a text and a br the order is: enter p, enter and leave the text, enter and leave the
    // br, leave p.
    for (const TjxWideTagNode *node = root;;) {
        enter(*node);
        if (node->FirstChild()) {
            node = node->FirstChild();
            continue;
        }
        leave(*node);
        // Each climb to a parent means its last child is done, so the parent is left now. Stopping
        // at the root keeps the walk away from the root's own siblings.
        while (node != root && !node->Next()) {
            node = node->GetParent();
            leave(*node);
        }
        if (node == root)
            return;
        node = node->Next();
    }
}

bool TjxWideTagNode::Is(QStringView name) const
{
    return sameName(Name, name);
}

static const TjxWideParam *findParam(std::span<const TjxWideParam> params, QStringView name)
{
    // Bare names are passed over, so a later parameter of the same name with a value is still
    // found. Of several with values the first wins.
    for (const TjxWideParam &param : params) {
        if (!param.Value.isNull() && sameName(param.Name, name))
            return &param;
    }
    return nullptr;
}

QStringView TjxWideTagNode::GetParam(QStringView name) const
{
    const TjxWideParam *found = findParam(Params, name);
    return found ? found->Value : QStringView();
}

bool TjxWideTagNode::ParamExists(QStringView name) const
{
    return findParam(Params, name);
}

bool TjxWideTagNode::ParamHasWord(QStringView name, QStringView word) const
{
    const QStringView words = GetParam(name);
    // Splits only if there is a blank in the value, which spares the common single word a copy. A
    // missing parameter gives an empty view and so matches only an empty word.
    return std::any_of(words.begin(), words.end(), isBlank) ? words.toString().simplified().split(u' ').contains(word, Qt::CaseInsensitive)
                                                            : sameName(words, word);
}

TjxWideTagNode *TjxWideTagNode::Next(TjxWideNodeType type) const
{
    TjxWideTagNode *node = m_next;
    while (node && node->NodeType != type)
        node = node->m_next;
    return node;
}

int TjxWideTagNode::GetChildCount() const
{
    int count = 0;
    for (const TjxWideTagNode *child = m_first; child; child = child->m_next)
        ++count;
    return count;
}

int TjxWideTagNode::GetLevel() const
{
    int level = 0;
    for (const TjxWideTagNode *node = m_parent; node; node = node->m_parent)
        ++level;
    return level;
}

QString TjxWideTagNode::GetPedigree() const
{
    QStringList names;
    // Climbs to the top, putting each name in front. The top node's empty name is what gives the
    // path its leading slash.
    for (const TjxWideTagNode *node = this; node; node = node->m_parent)
        names.prepend(node->Name.toString());
    return names.join(u'/');
}

TjxWideTagNode *TjxWideTagNode::Following(const TjxWideTagNode *root) const
{
    if (m_first)
        return m_first;
    // Without children, the next node is the sibling of the nearest ancestor that has one. The
    // root must be this node or one of its ancestors, or the climb doesn't stop where it should.
    const TjxWideTagNode *node = this;
    while (node != root && !node->m_next)
        node = node->m_parent;
    return node == root ? nullptr : node->m_next;
}

template<class Wanted>
static TjxWideTagNodeList collect(const TjxWideTagNode *root, QStringView name, Wanted wanted)
{
    const bool every = name.isEmpty() || name == u"*";
    TjxWideTagNodeList found;
    // Starts after the root, so the root itself is never among the results. With every set, texts
    // and comments are candidates too.
    for (TjxWideTagNode *node = root->Following(root); node; node = node->Following(root)) {
        if ((every || node->Is(name)) && wanted(*node))
            found.push_back(node);
    }
    return found;
}

TjxWideTagNode *TjxWideTagNode::Find(QStringView name) const
{
    TjxWideTagNode *node = Following(this);
    while (node && !node->Is(name))
        node = node->Following(this);
    return node;
}

TjxWideTagNodeList TjxWideTagNode::GetTags(QStringView name) const
{
    return collect(this, name, [](const TjxWideTagNode &) { return true; });
}

TjxWideTagNodeList TjxWideTagNode::GetTagsByType(QStringView name, std::initializer_list<TjxWideNodeType> types) const
{
    return collect(this, name, [&](const TjxWideTagNode &node) { return std::ranges::count(types, node.NodeType) > 0; });
}

TjxWideTagNodeList TjxWideTagNode::GetTagsByParam(QStringView name, QStringView param, QStringView value) const
{
    return collect(this, name, [&](const TjxWideTagNode &node) {
        // A node without the parameter gives an empty view, so an empty value matches it as well.
        return node.GetParam(param).compare(value, Qt::CaseInsensitive) == 0;
    });
}

QString TjxWideTagNode::GetPCData(QChar border) const
{
    static const QLatin1StringView lineBreak("\r\n");
    QString text;
    // A border is only noted here and written when more text follows. Two p elements holding "a"
    // and "b" give "a b", with no border at either end.
    bool borderDue = false;
    const auto append = [&](auto part) {
        if (borderDue)
            text += border;
        borderDue = false;
        text += part;
    };
    const auto separate = [&](const TjxWideTagNode &node) {
        // Runs on entering and on leaving an element, so a block is set apart on both sides. What
        // counts is the lack of Inline and LineBreak, not the Block trait: a td separates too.
        if (node.NodeType == ntElement && !(node.m_traits & (Inline | LineBreak)))
            borderDue = borderDue || (!text.isEmpty() && !text.endsWith(lineBreak));
    };
    const auto enter = [&](const TjxWideTagNode &node) {
        separate(node);
        // A break directly after another adds nothing, so "a", br, br, "b" gives two lines without
        // an empty one between them.
        if (node.m_traits & LineBreak && (borderDue || !text.endsWith(lineBreak)))
            append(lineBreak);
        else if (node.NodeType == ntPCData && !node.Text.isEmpty())
            append(node.Text);
    };
    walk(this, enter, separate);
    return text;
}

qsizetype TjxWideTagNode::GetPCDataLength() const
{
    qsizetype length = 0;
    // Adds up the text nodes alone. Borders and line breaks that GetPCData puts in are not
    // counted, so its result can be longer.
    walk(this, [&](const TjxWideTagNode &node) { length += node.NodeType == ntPCData ? node.Text.size() : 0; }, [](auto &) {});
    return length;
}

static QString startOf(const TjxWideTagNode &node)
{
    switch (node.NodeType) {
    case ntElement:
        return jxConvertParamsToTag(node.Name, node.Params);
    case ntComment:
        return u"<!-- " % node.Text % u"-->";
    case ntDTDItem:
        return u'<' % node.Name % u' ' % node.Text % u'>';
    case ntCData:
        return u"<![CDATA[" % node.Text % u"]]>";
    case ntPI:
        // Builds an ordinary start tag and cuts off its angle brackets, to put the question marks
        // inside them.
        return u"<?" % jxConvertParamsToTag(node.Name, node.Params).sliced(1).chopped(1) % u"?>";
    default:
        // Texts go out as they are stored, without escaping.
        return node.Text.toString();
    }
}

QString TjxWideTagNode::Render() const
{
    QString markup;
    walk(this, [&](const TjxWideTagNode &node) { markup += startOf(node); }, [&](const TjxWideTagNode &node) {
        if (node.NodeType == ntElement && !node.Closed)
            markup += u"</" % node.Name % u'>';
    });
    return markup;
}

void TjxWideTagNode::InsertChild(TjxWideTagNode *before, TjxWideTagNode *node)
{
    // Must come before the links are read: if the node already stands just before its new
    // neighbour, that neighbour's m_previous would still be the node, which would then be linked
    // to itself. The node may be neither `before` nor an ancestor of this one. Flags such as
    // InScript keep their values when a node moves.
    node->Detach();
    node->m_parent = this;
    node->m_next = before;
    node->m_previous = before ? before->m_previous : m_last;
    (node->m_previous ? node->m_previous->m_next : m_first) = node;
    (before ? before->m_previous : m_last) = node;
}

void TjxWideTagNode::Detach()
{
    if (!m_parent)
        return;
    (m_previous ? m_previous->m_next : m_parent->m_first) = m_next;
    (m_next ? m_next->m_previous : m_parent->m_last) = m_previous;
    // The node's own children stay attached, so a whole subtree moves at once. With the parent
    // cleared, a second call does nothing.
    m_parent = m_next = m_previous = nullptr;
}

QString OptimizeStr(QStringView text)
{
    QString result;
    result.reserve(text.size());
    for (const QChar c : text) {
        // Everything up to U+0020 counts as a blank, control characters included, while a no-break
        // space is kept. A blank is added only after another character, so none leads and at most
        // one is left at the end to chop.
        if (c > u' ')
            result += c;
        else if (!result.isEmpty() && result.back() != u' ')
            result += u' ';
    }
    if (result.endsWith(u' '))
        result.chop(1);
    return result;
}

QString jxConvertParamsToTag(QStringView name, std::span<const TjxWideParam> params)
{
    QString tag = u'<' % name;
    for (const TjxWideParam &param : params) {
        tag += u' ' % param.Name;
        // Null and empty differ: a bare name stays bare, while an empty value is written as a pair
        // of quotes.
        if (param.Value.isNull())
            continue;
        // A value with double quotes in it is put in single ones, so that it doesn't end early.
        const QChar quote = param.Value.contains(u'"') ? u'\'' : u'"';
        tag += u'=' % quote % param.Value % quote;
    }
    return tag += u'>';
}

} // namespace JXHtmlLib
