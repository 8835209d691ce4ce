/*
 * Turns part of an HTML tree into one text and puts Border where the words on both sides don't
 * belong together. RawText() walks the nodes in document order, and the helpers decide from a
 * node's name and its neighbours whether it parts the text.
 */
#include "zqwtool/PageText.h"
#include <algorithm>

using namespace JXHtmlLib;

namespace zqwtool {

using Node = TjxWideTagNode;

bool IsOneOf(const Node &node, std::initializer_list<QStringView> names)
{
    return node.NodeType == ntElement && std::ranges::any_of(names, [&](QStringView name) { return node.Is(name); });
}

static bool isWithinLine(const Node &node)
{
    return IsOneOf(node, {u"a", u"span", u"code", u"em", u"strong", u"b", u"i", u"u", u"s", u"font", u"small", u"big", u"sub", u"sup",
                          u"abbr", u"acronym", u"cite", u"dfn", u"kbd", u"samp", u"var", u"tt", u"q", u"mark", u"time", u"ins", u"del",
                          u"strike", u"bdi", u"bdo", u"data", u"wbr", u"nobr"});
}

// Links side by side are a menu; other elements are a brand and its product, or the lines of a heading, though only the style sheet
// parts them. Single words without a blank between them make up one, as in a logo.
static bool followsLikeBox(const Node &node)
{
    // A blank text between two elements is skipped once, and then parts them whatever they are.
    const Node *before = node.Previous();
    const bool isParted = before && before->NodeType == ntPCData && before->Text.trimmed().isEmpty();
    if (isParted)
        before = before->Previous();
    if (!before || before->NodeType != ntElement || node.NodeType != ntElement)
        return false;
    const auto isPhrase = [](const Node &box) { return box.FirstChild() && box.FirstChild()->Text.trimmed().contains(u' '); };
    // Adjoining spans "sh" and "oes" read as "shoes", but "red" next to "warm shoes" is parted, as
    // one of them has a blank inside.
    return isParted || (IsLink(node) && IsLink(*before)) || (node.Is(u"span") && before->Is(u"span") && (isPhrase(node) || isPhrase(*before)));
}

QString RawText(const Node &root, bool (*ends)(const Node &), bool withCode)
{
    QString text;
    const auto separate = [&](const Node &node) {
        if (node.NodeType == ntElement && !isWithinLine(node))
            text += Border;
    };
    // Walks without recursion and stops for good at the first node for which ends() is true.
    for (const Node *node = root.FirstChild(); node && !(ends && ends(*node));) {
        const bool isLeftOut = !withCode && IsOneOf(*node, {u"pre", u"code", u"kbd", u"samp", u"tt"});
        if (isLeftOut || followsLikeBox(*node) || (!withCode && IsLink(*node)))
            text += Border;
        separate(*node);
        if (node->NodeType == ntPCData)
            text += node->Text;
        if (node->FirstChild() && !isLeftOut) {
            node = node->FirstChild();
            continue;
        }
        // Climbs from a last child and closes the elements left behind, so a paragraph has Border
        // on both sides. The check for root keeps the walk inside its part of the tree.
        while (!node->Next() && node->GetParent() != &root)
            separate(*(node = node->GetParent()));
        node = node->Next();
    }
    return text;
}

} // namespace zqwtool
