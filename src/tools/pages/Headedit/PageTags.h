#pragma once
#include "JXHtmlLib/JXWideHTMLParser.h"

namespace Headedit {

// Behind the closing bracket of the element's start tag.
inline int EndOfTag(const QString &page, const JXHtmlLib::TjxWideTagNode &node)
{
    return int(page.indexOf(u'>', node.Position + node.TagText.size())) + 1;
}

} // namespace Headedit
