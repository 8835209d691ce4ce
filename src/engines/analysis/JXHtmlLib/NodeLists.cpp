/*
 * Finds, moves and sorts nodes by their place among siblings or in a list. Places count from 0 and
 * include nodes of every type, so texts between elements count too. Moving goes through Detach and
 * InsertChild, and sorting children is a series of such moves. The list functions handle pointers
 * only and leave the tree alone.
 */
#include "JXHtmlLib/NodeLists.h"
#include <algorithm>

namespace JXHtmlLib {

TjxWideTagNodeList GetChildren(const TjxWideTagNode &node)
{
    TjxWideTagNodeList children;
    for (TjxWideTagNode *child = node.FirstChild(); child; child = child->Next())
        children.push_back(child);
    return children;
}

TjxWideTagNode *GetChild(const TjxWideTagNode &node, int index)
{
    TjxWideTagNode *child = index < 0 ? nullptr : node.FirstChild();
    while (child && index--)
        child = child->Next();
    return child;
}

int GetIndex(const TjxWideTagNode &node)
{
    int index = node.GetParent() ? 0 : -1;
    for (const TjxWideTagNode *before = node.Previous(); before; before = before->Previous())
        ++index;
    return index;
}

void SetIndex(TjxWideTagNode &node, int index)
{
    if (TjxWideTagNode *parent = node.GetParent()) {
        // The index is counted without the node itself. Moving a to 1 in a, b, c leaves b, c, then
        // inserts before c: b, a, c.
        node.Detach();
        parent->InsertChild(GetChild(*parent, index), &node);
    }
}

int FindText(const TjxWideTagNode &node, QStringView text)
{
    const TjxWideTagNode *child = node.FirstChild();
    while (child && child->Text != text)
        child = child->Next();
    return child ? GetIndex(*child) : -1;
}

static void sortBy(TjxWideTagNodeList &list, QStringView TjxWideTagNode::*key)
{
    std::ranges::stable_sort(list, [](QStringView a, QStringView b) { return a.compare(b, Qt::CaseInsensitive) < 0; }, key);
}

void SortChildren(TjxWideTagNode &node)
{
    // Works on a copy of the child list, as moving the nodes changes the links. Each goes to the
    // end in sorted order, so after the last move all stand in that order. Equal texts keep their
    // order.
    TjxWideTagNodeList children = GetChildren(node);
    sortBy(children, &TjxWideTagNode::Text);
    for (TjxWideTagNode *child : children)
        SetIndex(*child, -1);
}

void ForEach(TjxWideTagNode &node, const std::function<void(TjxWideTagNode &)> &visit)
{
    // The next node is looked up after the visit, so children added by the visitor are visited
    // too. It must not detach the node it is given.
    for (TjxWideTagNode *one = &node; one; one = one->Following(&node))
        visit(*one);
}

void Sort(TjxWideTagNodeList &list)
{
    sortBy(list, &TjxWideTagNode::Name);
}

int GetTagCount(const TjxWideTagNodeList &list, QStringView name)
{
    return int(std::ranges::count_if(list, [&](const TjxWideTagNode *node) { return node->Is(name); }));
}

TjxWideTagNode *FindTagByIndex(const TjxWideTagNodeList &list, QStringView name, int index)
{
    // The index counts down only on a matching name, thanks to the order of the two conditions. A
    // negative one finds nothing.
    const auto found = std::ranges::find_if(list, [&](const TjxWideTagNode *node) { return node->Is(name) && index-- == 0; });
    return found == list.end() ? nullptr : *found;
}

TjxWideTagNode *FindTagByParam(const TjxWideTagNodeList &list, QStringView name, QStringView param, QStringView value)
{
    const auto found = std::ranges::find_if(list, [&](const TjxWideTagNode *node) {
        return node->Is(name) && node->GetParam(param).compare(value, Qt::CaseInsensitive) == 0;
    });
    return found == list.end() ? nullptr : *found;
}

int Occurence(const TjxWideTagNodeList &list, const TjxWideTagNode &node)
{
    // Starts at -1 so that the first namesake has rank 0. In p, a, p the last p gets 1; a list
    // without namesakes gives -1.
    int rank = -1;
    for (const TjxWideTagNode *one : list) {
        rank += one->Is(node.Name);
        if (one == &node)
            break;
    }
    return rank;
}

} // namespace JXHtmlLib
