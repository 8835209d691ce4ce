/*
 * Turns HTML fragments into plain text, parsing only what contains a "<", and splits text into
 * words.
 */
#include "JXSEPars/PlainText.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "zqUTF/EncodingUtils.h"
#include <QRegularExpression>

namespace JXSEPars {

QString RemoveHtmlFmt(const QString &text, bool normalizeSpaces)
{
    QString plain = text;
    if (text.contains(u'<')) {
        // The parser would take them for blocks and put a blank there.
        static const QRegularExpression withinWords(u"(?i)</?(?:wbr|mark)\\b[^>]*>"_qs);
        JXHtmlLib::TjxWideHTMLParser parser;
        parser.Parse(plain.remove(withinWords));
        plain = parser.Root.GetPCData();
    }
    // Decoded after the tags are gone, so that an encoded "&lt;b&gt;" stays as text and isn't
    // taken for a tag.
    plain = zqUTF::DecodeAmpersand(plain);
    return normalizeSpaces ? plain.simplified() : plain;
}

QStringList GetWordsForPhrase(const QString &text)
{
    return text.simplified().split(u' ', Qt::SkipEmptyParts);
}

} // namespace JXSEPars
