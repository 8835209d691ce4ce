#pragma once
// Puts values into a page. Text is text whatever it holds: only SetNodeHtml() makes elements of it, and those can't run scripts.
#include "zqxml/Xml.h"

namespace jxReport {

// Lines become elements of their own, blanks in numbers don't break, and an empty text keeps its place.
void SetNodeText(zqxml::TXmlNode element, const QString &text);
void SetNodeHtml(zqxml::TXmlNode element, const QString &markup);
QString DisplayText(const QString &text); // as it stands in a cell

} // namespace jxReport
