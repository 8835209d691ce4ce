#include "JXSEPars/PlainText.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "zqUTF/EncodingUtils.h"

namespace JXSEPars {

QString RemoveHtmlFmt(const QString &text, bool normalizeSpaces)
{
    QString plain = text;
    if (text.contains(u'<')) {
        JXHtmlLib::TjxWideHTMLParser parser;
        parser.Parse(plain.remove(u"<wbr>"_qs, Qt::CaseInsensitive));
        plain = parser.Root.GetPCData();
    }
    plain = zqUTF::DecodeAmpersand(plain);
    return normalizeSpaces ? plain.simplified() : plain;
}

} // namespace JXSEPars
