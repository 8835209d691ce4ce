#pragma once
// Puts values into a page. Text is text whatever it holds: only SetNodeHtml() makes elements of it, and those can't run scripts.
#include "zqxml/Xml.h"

namespace jxReport {

// Lines become elements of their own, blanks in numbers don't break, and an empty text keeps its place.
void SetNodeText(zqxml::TXmlNode element, const QString &text);
void SetNodeHtml(zqxml::TXmlNode element, const QString &markup);
QString DisplayText(const QString &text); // as it stands in a cell

// What a template's element says by attributes such as render_title. They go from the element.
struct TDirective
{
    QString name, value; // "title" and what is written there, mostly a script
};
QList<TDirective> TakeDirectives(zqxml::TXmlNode element);
void Apply(const TDirective &directive, zqxml::TXmlNode element); // with its final value: "nodetext", "html" or an attribute

} // namespace jxReport
