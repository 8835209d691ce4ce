#pragma once
// Text that a search engine reads and a visitor can't. It accuses only where it is sure.
#include "Gradecore/Density.h"
#include "JXHtmlLib/JXWideHTMLParser.h"

namespace Gradecore {

class TCSSParser;

struct THiddenText
{
    QString Text, Tag;
};

struct THiddenTexts // the first of each kind
{
    std::optional<THiddenText> SameColour, Tiny;
};

THiddenTexts FindHiddenText(const JXHtmlLib::TjxWideTagNode &root, const TCSSParser &styles, const TStopCheck &stopped = {});

} // namespace Gradecore
