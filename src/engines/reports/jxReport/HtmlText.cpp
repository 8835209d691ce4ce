/*
 * Writes values into the elements of a page and handles their "render_" attributes. SetNodeText()
 * shows plain text by way of DisplayText(); SetNodeHtml() parses markup in a document of its own,
 * passes it through removeScripts() and clones the rest into the page. TakeDirectives() lifts the
 * attributes off an element, and Apply() later writes each final value as text, as markup or as an
 * attribute.
 */
#include "jxReport/HtmlText.h"
#include <QLocale>
#include <QRegularExpression>

using zqxml::THtmlDocument;
using zqxml::TXmlAttribute;
using zqxml::TXmlNode;

namespace jxReport {
namespace {

constexpr QChar Blank(0xA0); // that doesn't break

bool isDirective(const QString &name)
{
    return name.startsWith(QLatin1StringView("render_"), Qt::CaseInsensitive);
}

// Neither for a browser nor for us: what a value holds is no part of the template.
void removeScripts(TXmlNode node)
{
    static const QStringList running{"script", "iframe", "frame", "object", "embed", "applet", "base", "meta"};
    for (TXmlAttribute attribute = node.GetAttributes(); attribute;) {
        // The next attribute is fetched first, since the current one may be freed below.
        const TXmlAttribute current = std::exchange(attribute, attribute.GetNext());
        QString value = current.GetValue().toLower();
        // Browsers drop line breaks and tabs inside a scheme, so the comparison has to do so too.
        value.removeIf([](QChar c) { return c <= u' '; });
        if (current.GetName().startsWith(QLatin1StringView("on"), Qt::CaseInsensitive) || isDirective(current.GetName())
            || value.startsWith(QLatin1StringView("javascript:")))
            node.FreeAttribute(current);
    }
    for (TXmlNode child : node.Elements()) {
        if (running.contains(child.GetName().toLower()) || isDirective(child.GetName()))
            child.Free();
        else
            removeScripts(child);
    }
}

} // namespace

QString DisplayText(const QString &text)
{
    if (text.isEmpty())
        return Blank;
    const QLocale locale;
    const QString numeric = QStringLiteral(" -.:0123456789") + locale.decimalPoint() + locale.groupSeparator();
    // Dates and numbers such as "2026-03-09 14:05" stay on one line.
    if (std::all_of(text.begin(), text.end(), [&](QChar c) { return numeric.contains(c); }))
        return QString(text).replace(u' ', Blank);
    const bool mayBeAddress = text.contains(u'/');
    QString shown;
    for (qsizetype i = 0; i < text.size(); ++i) {
        shown += text[i];
        // "red,green" becomes "red, green", but "1,5" and anything with a slash keep their commas.
        if (text[i] == u',' && !mayBeAddress && i + 1 < text.size() && !text[i + 1].isDigit() && text[i + 1] != u' ')
            shown += u' '; // lists of words may break there
    }
    return shown.replace(QLatin1StringView("  "), QLatin1StringView(" "));
}

void SetNodeText(TXmlNode element, const QString &text)
{
    const QStringList lines = DisplayText(text).split(QStringLiteral("\r\n"));
    // Only "\r\n" parts lines. An empty one adds no span, but its br still keeps the line.
    element.SetText(lines.size() == 1 ? lines[0] : QString());
    for (qsizetype i = 0; lines.size() > 1 && i < lines.size(); ++i) {
        if (i > 0)
            element.AppendElement("br");
        if (!lines[i].isEmpty())
            element.AppendElement("span").SetText(lines[i]);
    }
}

void SetNodeHtml(TXmlNode element, const QString &markup)
{
    // "a < b" and "R&D" match neither form and so remain text.
    static const QRegularExpression tagOrEntity("<[a-z/!][^>]*>|&#?\\w+;", QRegularExpression::CaseInsensitiveOption);
    if (!markup.contains(tagOrEntity))
        return SetNodeText(element, markup);
    // The div gives several top-level nodes one root; only its children are taken over.
    const QByteArray text = "<div>" + markup.toUtf8() + "</div>";
    const auto fragment = THtmlDocument::CreateFromMemory(text, "utf-8", THtmlDocument::NoImpliedElements);
    removeScripts(fragment.GetRootNode());
    element.SetText(QString());
    // Cloned, because the nodes belong to the fragment, which ends with this function.
    for (TXmlNode node = fragment.GetRootNode().GetChildren(); node; node = node.GetNext())
        element.AppendChild(node.Clone());
}

QList<TDirective> TakeDirectives(TXmlNode element)
{
    QList<TDirective> directives;
    for (TXmlAttribute attribute = element.GetAttributes(); attribute;) {
        const TXmlAttribute current = std::exchange(attribute, attribute.GetNext());
        if (!isDirective(current.GetName()))
            continue;
        // "render_title" gives "title". Name and value are read before the attribute is freed.
        directives.append({current.GetName().toLower().sliced(7), current.GetValue()});
        element.FreeAttribute(current);
    }
    return directives;
}

void Apply(const TDirective &directive, TXmlNode element)
{
    if (directive.name == QLatin1StringView("nodetext") || directive.name == QLatin1StringView("content"))
        SetNodeText(element, directive.value);
    else if (directive.name == QLatin1StringView("html"))
        SetNodeHtml(element, directive.value);
    else
        element.SetAttrValue(directive.name, directive.value);
}

} // namespace jxReport
