/*
 * Builds XPath expressions from a format and its values, turning a value between double quotes
 * into a literal it can't break out of, and walks down a tree by element names.
 */
#include "zqxml/XmlUtils.h"
#include "platform/objects/Text.h"
#include <QStringTokenizer>

namespace zqxml {
namespace {

// XPath has no escapes: a text with both kinds of quotes is put together from pieces.
QString quoted(const QString &text)
{
    if (!text.contains(u'\''))
        return u'\'' + text + u'\'';
    if (!text.contains(u'"'))
        return u'"' + text + u'"';
    // Each apostrophe becomes a piece of its own: a'b"c gives concat('a',"'",'b"c').
    return QLatin1StringView("concat('") + QString(text).replace(u'\'', QLatin1StringView("',\"'\",'")) + QLatin1StringView("')");
}

} // namespace

QString xmlfmt(QStringView format, const QVariantList &values)
{
    QString result;
    auto value = values.begin();
    for (qsizetype i = 0; i < format.size(); ++i) {
        const bool text = format.sliced(i).startsWith(u"\"%s\"");
        if (text)
            ++i;
        // Skips the opening quote here and the closing one at the end of the turn, since quoted()
        // brings its own.
        if (format[i] != u'%') {
            result += format[i] == u'"' ? u'\'' : format[i];
            continue;
        }
        const QChar type = ++i < format.size() ? format[i] : QChar();
        if (type == u'%') {
            result += type;
            continue;
        }
        if ((type != u's' && type != u'd') || value == values.end())
            throw Exception(tr("Format '%1' invalid or incompatible with argument").arg(format));
        result += text ? quoted(value->toString()) : value->toString();
        ++value;
        i += text;
    }
    return result;
}

TXmlNode xmlEvalFirstChild(TXmlNode node, QStringView path)
{
    // An empty step, as in "a//b", leads to a missing node, and the later steps stay missing.
    for (const QStringView step : QStringTokenizer(path, u'/'))
        node = step.isEmpty() ? TXmlNode() : node.FirstElement(step);
    return node;
}

} // namespace zqxml
