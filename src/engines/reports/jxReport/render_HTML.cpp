/*
 * Makes an export page from an HTML template. MakePage parses the template and process walks its
 * elements, carrying out the render_ instructions: they set texts, drop elements, and add files to
 * the page. Then refer puts in the addresses those files got, and the rows of tables replace their
 * placeholders in the saved text. The members that belong to a page are reset at the start, so one
 * renderer can make pages one after another but not at the same time.
 */
#include "jxReport/render_HTML.h"
#include "jxRenderer/Routines.h"
#include "jxReport/HtmlText.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"

using zqExport::TExportPage;
using zqxml::THtmlDocument;
using zqxml::TXmlNode;

namespace jxReport {

void Trenderer_HTML::MakePage(TXmlNode definition, TExportPage &page)
{
    OpenArchive(Option("profile").toString()); // tells the options which logo and style sheet the user has
    m_definition = definition;
    m_page = &page;
    m_attached.clear();
    m_images.clear();
    m_tables.clear();
    m_turns.clear();
    const QString name = GetAttr(definition, "template", true);
    const THtmlDocument document = THtmlDocument::CreateFromMemory(source(name.isEmpty() ? QStringLiteral("default.htm") : name));
    process(document.GetRootNode());
    // Only now is m_attached complete: an image may stand in the template before the instruction
    // that attaches it.
    refer(document.GetRootNode());
    page.Subject = Translate(Option("report::fullname").toString());
    page.Html = document.SaveToDoc();
    // Tables are rendered as finished text and put in after saving, so neither process nor refer
    // goes through their rows.
    for (const auto &[place, rows] : std::as_const(m_tables))
        page.Html.replace(place, rows);
    CheckCancelled();
}

void Trenderer_HTML::process(TXmlNode element)
{
    const QString name = element.GetName().toUpper();
    // Cuts off "RENDER_". The children of such an element aren't visited from here; include calls
    // process itself.
    if (name.startsWith(QLatin1StringView("RENDER_")))
        return processElement(element, name.sliced(7));
    for (TDirective directive : TakeDirectives(element)) {
        directive.value = EvaluateText(directive.value);
        if (directive.name == u"vorpin")
            SetNodeText(element, nextValue(directive.value));
        else if (directive.name != u"if" && directive.name != u"notif")
            Apply(directive, element);
        else if (holds(directive.value) == (directive.name == u"notif"))
            return element.Free();
    }
    for (const TXmlNode child : element.Elements())
        process(child);
}

void Trenderer_HTML::processElement(TXmlNode element, const QString &directive)
{
    if (directive == QLatin1StringView("TABLE")) {
        const QByteArray place = "table" + QByteArray::number(m_tables.size());
        // The key must match what SaveToDoc writes for this element, to the letter. The closing
        // tag keeps table1 from being found within table10.
        m_tables.append({"<render_rows>" + place + "</render_rows>", renderTable(GetAttr(element, "ref_id", true))});
        while (const zqxml::TXmlAttribute attribute = element.GetAttributes())
            element.FreeAttribute(attribute); // else the place isn't found again
        element.SetName("render_rows");
        element.SetText(place);
    } else if (directive == QLatin1StringView("XCHART")) {
        renderChart(element);
    } else if (directive == QLatin1StringView("INCLUDE")) {
        include(element);
    } else if (directive == QLatin1StringView("INCLUDE_STYLE")) {
        includeStyle(element);
    } else if (directive.startsWith(QLatin1StringView("ATTACH"))) {
        // ATTACH_TEXT also puts the addresses of other files into the text. It knows only those
        // attached so far, so it has to stand after them in the template; the same goes for
        // INCLUDE_STYLE.
        attach(element, directive.contains(QLatin1StringView("_TEXT")));
        element.Free();
    } else {
        // Any other name becomes an ordinary element: <render_p> turns into <p> with its content
        // evaluated.
        element.SetName(directive.toLower());
        SetNodeText(element, EvaluateText(element.GetContent()));
    }
}

bool Trenderer_HTML::holds(const QString &condition) const
{
    // "CHART_EXISTS(visits)" is taken apart into the question and the id visits. Without an id the
    // first part of that kind is meant. DATA_NOT_EXISTS doesn't ask about visibility, so for a
    // table that is wanted but hidden both data questions are answered with no.
    const QString question = condition.section(u'(', 0, 0).trimmed().toUpper();
    const QString refId = condition.section(u'(', 1, 1).section(u')', 0, 0);
    if (question == QLatin1StringView("CHART_EXISTS"))
        return findPart("xChart", refId) && IsVisible(refId, "xChart");
    if (question == QLatin1StringView("DATA_EXISTS"))
        return findPart("data", refId) && IsVisible(refId, "tree");
    if (question == QLatin1StringView("DATA_NOT_EXISTS"))
        return !findPart("data", refId);
    return !jxRenderer::IsFalseText(condition);
}

// After the last one comes none, then the first again.
QString Trenderer_HTML::nextValue(const QString &list)
{
    const QStringList items = zqUtils::SplitCommaText(list);
    // With "x=A,y=B" the turns 0, 1, 2 and 3 give A, B, none and A again. The count goes by the
    // text of the list, so elements with the same list share it.
    const QString value = items.value(m_turns[list]++ % (items.size() + 1)).section(u'=', 1);
    return value.isEmpty() ? Translate(QStringLiteral("< not specified >")) : value;
}

TXmlNode Trenderer_HTML::findPart(const char *name, const QString &refId) const
{
    for (const TXmlNode part : m_definition.Elements(name))
        if (refId.isEmpty() || part.GetAttrValue("ref_id") == refId)
            return IsWanted(part) ? part : TXmlNode();
    return TXmlNode();
}

void Trenderer_HTML::attach(TXmlNode element, bool refersToOthers)
{
    const QString name = GetAttr(element, "src", true), archiveName = GetAttr(element, "archive", true);
    if (name.isEmpty())
        return;
    if (archiveName.isEmpty())
        return attachFile(name, source(name), refersToOthers);
    const auto archive = OpenArchive(archiveName);
    // Attaches the object found and those that follow it through Next, each under its own file
    // name.
    for (auto object = archive ? archive->FindObject(name) : nullptr; object; object = object->Next())
        attachFile(object->GetAttrValue("filename"), object->GetData(), refersToOthers);
}

void Trenderer_HTML::attachFile(const QString &name, QByteArray data, bool refersToOthers)
{
    // The first file of a name stays; attaching it again changes nothing.
    if (m_attached.contains(name) || data.isEmpty())
        return;
    if (refersToOthers)
        data = withReferences(data);
    m_attached[name] = m_page->AddFile(name, data);
}

// In style sheets and scripts the files stand between quotes.
QByteArray Trenderer_HTML::withReferences(const QByteArray &text) const
{
    QString changed = QString::fromUtf8(text);
    for (auto file = m_attached.begin(); file != m_attached.end(); ++file)
        for (const QChar quote : {u'"', u'\''})
            changed.replace(quote + file.key() + quote, quote + file.value() + quote);
    return changed.toUtf8();
}

void Trenderer_HTML::refer(TXmlNode element) const
{
    for (const char *name : {"src", "href", "background"})
        if (const auto attribute = element.GetAttribute(name); attribute && m_attached.contains(attribute.GetValue()))
            element.SetAttrValue(name, m_attached[attribute.GetValue()]);
    for (const TXmlNode child : element.Elements())
        refer(child);
}

void Trenderer_HTML::include(TXmlNode element)
{
    // The div gives the fragment a single root. Its children are cloned into the element, which
    // belongs to another document.
    const QByteArray text = "<div>" + source(GetAttr(element, "src", true)) + "</div>";
    const auto part = THtmlDocument::CreateFromMemory(text, "utf-8", THtmlDocument::NoImpliedElements);
    element.SetName("div");
    element.FreeAttribute("src");
    for (TXmlNode node = part.GetRootNode().GetChildren(); node; node = node.GetNext())
        element.AppendChild(node.Clone());
    // The element is a div by now, so process goes on to the included content instead of coming
    // back here.
    process(element);
}

void Trenderer_HTML::includeStyle(TXmlNode element)
{
    const QString name = GetAttr(element, "src", true);
    element.SetName("style");
    element.FreeAttribute("src");
    element.SetAttrValue("type", "text/css");
    if (!name.isEmpty())
        element.SetText(QString::fromUtf8(withReferences(source(name))));
}

void Trenderer_HTML::renderChart(TXmlNode element)
{
    const QString refId = GetAttr(element, "ref_id", true);
    const TXmlNode definition = findPart("xChart", refId);
    // findPart also returns none for a chart that isn't wanted, so such a chart needs a render_if
    // around it. One without a picture just disappears.
    if (!definition)
        throw Exception(tr("html/xChart with ref_id \"%1\" section not found in the transformation file").arg(refId));
    const QString id = GetAttr(definition, "renderer", true);
    const QByteArray picture = ChartPicture(id);
    if (picture.isEmpty())
        return element.Free();
    element.SetName("img");
    element.FreeAttribute("ref_id");
    element.SetAttrValue("src", m_page->AddFile(QStringLiteral("chart_%1.png").arg(id), picture));
    element.SetAttrValue("width", "600"); // for mail programs that don't read the style sheet
}

} // namespace jxReport
