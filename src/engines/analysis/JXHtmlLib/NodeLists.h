#pragma once
// Nodes by their place among others. Each call walks the children or the list: to visit them all, use Next().
#include "JXHtmlLib/JXWideHTMLParser.h"

namespace JXHtmlLib {

TjxWideTagNodeList GetChildren(const TjxWideTagNode &node);
TjxWideTagNode *GetChild(const TjxWideTagNode &node, int index); // null: there is none
int GetIndex(const TjxWideTagNode &node);                        // -1: it has no parent
void SetIndex(TjxWideTagNode &node, int index);                  // out of range: to the end
int FindText(const TjxWideTagNode &node, QStringView text);      // the first child with it; -1: none
void SortChildren(TjxWideTagNode &node);                         // by their texts
void ForEach(TjxWideTagNode &node, const std::function<void(TjxWideTagNode &)> &visit); // it and all below

void Sort(TjxWideTagNodeList &list); // by name
int GetTagCount(const TjxWideTagNodeList &list, QStringView name);
TjxWideTagNode *FindTagByIndex(const TjxWideTagNodeList &list, QStringView name, int index);
TjxWideTagNode *FindTagByParam(const TjxWideTagNodeList &list, QStringView name, QStringView param, QStringView value);
int Occurence(const TjxWideTagNodeList &list, const TjxWideTagNode &node); // its rank among its namesakes; not listed: the last one's

} // namespace JXHtmlLib
