#pragma once
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "zqUTF/ServerCode.h"

namespace Headedit {

using zqUTF::AroundCode;
using zqUTF::MarkupOf;

// A part of the element's start tag as the page has it.
inline QString AsWritten(const QString &page, const JXHtmlLib::TjxWideTagNode &node, QStringView part)
{
    const std::less<> before;
    const QStringView tag = node.TagText;
    if (part.isEmpty() || before(part.data(), tag.data()) || !before(part.data(), tag.end())) // a word without its quotes
        return part.toString();
    return page.sliced(node.Position + (part.data() - tag.data()), part.size());
}

// The place behind the closing bracket of the element's start tag.
inline int EndOfTag(const QString &markup, const JXHtmlLib::TjxWideTagNode &node)
{
    return int(markup.indexOf(u'>', node.Position + node.TagText.size())) + 1;
}

} // namespace Headedit
