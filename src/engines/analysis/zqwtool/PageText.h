#pragma once
// The text of a page or of an element in it, with its words apart as visitors see them.
#include "JXHtmlLib/JXWideHTMLParser.h"

namespace zqwtool {

bool IsOneOf(const JXHtmlLib::TjxWideTagNode &node, std::initializer_list<QStringView> names);
inline bool IsLink(const JXHtmlLib::TjxWideTagNode &node) { return node.NodeType == JXHtmlLib::ntElement && node.Is(u"a"); }

// Stands where a word can't be said to follow the one before. A blank to PrepareText.
constexpr QChar Border = QChar::ParagraphSeparator;

// As the page writes it, references and all. An element whose end tag is missing ends where `ends` says.
QString RawText(const JXHtmlLib::TjxWideTagNode &root, bool (*ends)(const JXHtmlLib::TjxWideTagNode &) = nullptr, bool withCode = true);

} // namespace zqwtool
