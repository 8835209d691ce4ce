/*
 * Makes HTML pages from templates whose elements carry scripts in their attributes. Both render
 * functions parse the source and pass the page to render(), which sets up one script engine for
 * the whole page, loads the Prelude and walks the tree from the root. process() takes each
 * element's directives, runs those that are scripts and applies the results to the element.
 * MakeRenderAttr() writes such an attribute for a translated text.
 */
#include "jxReport/Templates.h"
#include "jxRenderer/Routines.h"
#include "jxReport/HtmlText.h"
#include "jxReport/ScriptObjects.h"
#include "zqxml/Xml.h"

using zqxml::THtmlDocument;
using zqxml::TXmlNode;

namespace jxReport {
namespace {

// dformat counts its arguments from 1: '%2 %1' with a and b gives 'b a'. format takes them in turn
// for %s and %d, or by an index from 0: '%1:s %0:s' also gives 'b a'. A doubled percent sign gives
// one in both.
constexpr const char Prelude[] = R"(
String.prototype.dformat = function() {
    var a = arguments;
    return this.replace(/%(%|\d+)/g, function(all, n) { return n == '%' ? '%' : a[n - 1]; });
};
String.prototype.format = function() {
    var a = arguments, next = 0;
    return this.replace(/%(?:%|(\d+):[sd]|[sd])/g, function(all, n) { return all == '%%' ? '%' : a[n === undefined ? next++ : n]; });
};)";

void process(TXmlNode element, ReportScript &script)
{
    for (TDirective directive : TakeDirectives(element)) {
        if (TakeScript(directive.value))
            directive.value = script.Run(directive.value);
        Apply(directive, element);
    }
    // Children come after the element's own directives, so the walk sees the content as these left
    // it.
    for (const TXmlNode child : element.Elements())
        process(child, script);
}

QByteArray render(const THtmlDocument &page, const Ref<IreportTranslation> &translation)
{
    ReportScript script({.locale = translation ? translation->GetLocale() : QLocale(), .translation = translation});
    script.evaluate(Prelude);
    process(page.GetRootNode(), script);
    return page.SaveToDoc();
}

} // namespace
} // namespace jxReport

QByteArray RenderHTMLFile(const QString &fileName, const Ref<jxReport::IreportTranslation> &translation)
{
    return jxReport::render(zqxml::THtmlDocument::CreateFromFile(fileName), translation);
}

QByteArray RenderHTMLStr(const QByteArray &source, const Ref<jxReport::IreportTranslation> &translation)
{
    return jxReport::render(zqxml::THtmlDocument::CreateFromMemory(source), translation);
}

QString MakeRenderAttr(const QString &name, const QString &text)
{
    // Quoted twice: first as a string of the script, then for HTML, so that a double quote in the
    // text can't end the attribute.
    const QString script = QStringLiteral(": _(%1)").arg(jxRenderer::QuoteScriptString(text));
    return QStringLiteral("render_%1=\"%2\"").arg(name, script.toHtmlEscaped());
}

Ref<jxReport::IreportTranslation> NewGnuGettextInstance(int project)
{
    return jxReport::NewTranslation(jxReport::ReportLanguage(project));
}
