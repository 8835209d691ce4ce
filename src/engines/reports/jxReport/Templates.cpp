#include "jxReport/Templates.h"
#include "jxRenderer/Routines.h"
#include "jxReport/HtmlText.h"
#include "jxReport/ScriptObjects.h"
#include "zqxml/Xml.h"

using zqxml::THtmlDocument;
using zqxml::TXmlAttribute;
using zqxml::TXmlNode;

namespace jxReport {
namespace {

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
    QStringList names;
    for (TXmlAttribute attribute = element.GetAttributes(); attribute; attribute = attribute.GetNext())
        names << attribute.GetName();
    for (const QString &name : std::as_const(names)) {
        if (!name.startsWith(QLatin1StringView("render_"), Qt::CaseInsensitive))
            continue;
        QString value = element.GetAttrValue(name);
        if (TakeScript(value))
            value = script.Run(value);
        element.FreeAttribute(name);
        const QString target = name.sliced(7);
        if (target.compare(QLatin1StringView("nodetext"), Qt::CaseInsensitive) == 0)
            SetNodeText(element, value);
        else if (target.compare(QLatin1StringView("html"), Qt::CaseInsensitive) == 0)
            SetNodeHtml(element, value);
        else
            element.SetAttrValue(target, value);
    }
    for (const TXmlNode child : element.Elements())
        process(child, script);
}

QByteArray render(const THtmlDocument &page, const Ref<IreportTranslation> &translation)
{
    ReportScript script({.locale = translation ? QLocale(translation->GetLanguage()) : QLocale(), .translation = translation});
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
    const QString script = QStringLiteral(": _(%1)").arg(jxRenderer::QuoteScriptString(text));
    return QStringLiteral("render_%1=\"%2\"").arg(name, script.toHtmlEscaped());
}

Ref<jxReport::IreportTranslation> NewGnuGettextInstance(int project)
{
    return jxReport::NewTranslation(jxReport::ReportLanguage(project));
}
