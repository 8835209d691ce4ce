#include "zqUTF/EncodingUtils.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/utfImpl.h"

namespace zqUTF {

static const struct
{
    QStringView name;
    char16_t character;
} entities[] = {
    {u"AElig", 198}, {u"Aacute", 193}, {u"Acirc", 194}, {u"Agrave", 192}, {u"Alpha", 913}, {u"Aring", 197}, {u"Atilde", 195},
    {u"Auml", 196}, {u"Beta", 914}, {u"Ccedil", 199}, {u"Chi", 935}, {u"Dagger", 8225}, {u"Delta", 916}, {u"ETH", 208},
    {u"Eacute", 201}, {u"Ecirc", 202}, {u"Egrave", 200}, {u"Epsilon", 917}, {u"Eta", 919}, {u"Euml", 203}, {u"Gamma", 915},
    {u"Iacute", 205}, {u"Icirc", 206}, {u"Igrave", 204}, {u"Iota", 921}, {u"Iuml", 207}, {u"Kappa", 922}, {u"Lambda", 923},
    {u"Mu", 924}, {u"Ntilde", 209}, {u"Nu", 925}, {u"OElig", 338}, {u"Oacute", 211}, {u"Ocirc", 212}, {u"Ograve", 210},
    {u"Omega", 937}, {u"Omicron", 927}, {u"Oslash", 216}, {u"Otilde", 213}, {u"Ouml", 214}, {u"Phi", 934}, {u"Pi", 928},
    {u"Prime", 8243}, {u"Psi", 936}, {u"Rho", 929}, {u"Scaron", 352}, {u"Sigma", 931}, {u"THORN", 222}, {u"Tau", 932},
    {u"Theta", 920}, {u"Uacute", 218}, {u"Ucirc", 219}, {u"Ugrave", 217}, {u"Upsilon", 933}, {u"Uuml", 220}, {u"Xi", 926},
    {u"Yacute", 221}, {u"Yuml", 376}, {u"Zeta", 918}, {u"aacute", 225}, {u"acirc", 226}, {u"acute", 180}, {u"aelig", 230},
    {u"agrave", 224}, {u"alefsym", 8501}, {u"alpha", 945}, {u"amp", 38}, {u"and", 8743}, {u"ang", 8736}, {u"aring", 229},
    {u"asymp", 8776}, {u"atilde", 227}, {u"auml", 228}, {u"bdquo", 8222}, {u"beta", 946}, {u"brvbar", 166}, {u"bull", 8226},
    {u"cap", 8745}, {u"ccedil", 231}, {u"cedil", 184}, {u"cent", 162}, {u"chi", 967}, {u"circ", 710}, {u"clubs", 9827},
    {u"cong", 8773}, {u"copy", 169}, {u"crarr", 8629}, {u"cup", 8746}, {u"curren", 164}, {u"dArr", 8659}, {u"dagger", 8224},
    {u"darr", 8595}, {u"deg", 176}, {u"delta", 948}, {u"diams", 9830}, {u"divide", 247}, {u"eacute", 233}, {u"ecirc", 234},
    {u"egrave", 232}, {u"empty", 8709}, {u"emsp", 8195}, {u"ensp", 8194}, {u"epsilon", 949}, {u"equiv", 8801}, {u"eta", 951},
    {u"eth", 240}, {u"euml", 235}, {u"euro", 8364}, {u"exist", 8707}, {u"fnof", 402}, {u"forall", 8704}, {u"frac12", 189},
    {u"frac14", 188}, {u"frac34", 190}, {u"frasl", 8260}, {u"gamma", 947}, {u"ge", 8805}, {u"gt", 62}, {u"hArr", 8660},
    {u"harr", 8596}, {u"hearts", 9829}, {u"hellip", 8230}, {u"iacute", 237}, {u"icirc", 238}, {u"iexcl", 161}, {u"igrave", 236},
    {u"image", 8465}, {u"infin", 8734}, {u"int", 8747}, {u"iota", 953}, {u"iquest", 191}, {u"isin", 8712}, {u"iuml", 239},
    {u"kappa", 954}, {u"lArr", 8656}, {u"lambda", 955}, {u"lang", 9001}, {u"laquo", 171}, {u"larr", 8592}, {u"lceil", 8968},
    {u"ldquo", 8220}, {u"le", 8804}, {u"lfloor", 8970}, {u"lowast", 8727}, {u"loz", 9674}, {u"lrm", 8206}, {u"lsaquo", 8249},
    {u"lsquo", 8216}, {u"lt", 60}, {u"macr", 175}, {u"mdash", 8212}, {u"micro", 181}, {u"middot", 183}, {u"minus", 8722},
    {u"mu", 956}, {u"nabla", 8711}, {u"nbsp", 160}, {u"ndash", 8211}, {u"ne", 8800}, {u"ni", 8715}, {u"not", 172},
    {u"notin", 8713}, {u"nsub", 8836}, {u"ntilde", 241}, {u"nu", 957}, {u"oacute", 243}, {u"ocirc", 244}, {u"oelig", 339},
    {u"ograve", 242}, {u"oline", 8254}, {u"omega", 969}, {u"omicron", 959}, {u"oplus", 8853}, {u"or", 8744}, {u"ordf", 170},
    {u"ordm", 186}, {u"oslash", 248}, {u"otilde", 245}, {u"otimes", 8855}, {u"ouml", 246}, {u"para", 182}, {u"part", 8706},
    {u"permil", 8240}, {u"perp", 8869}, {u"phi", 966}, {u"pi", 960}, {u"piv", 982}, {u"plusmn", 177}, {u"pound", 163},
    {u"prime", 8242}, {u"prod", 8719}, {u"prop", 8733}, {u"psi", 968}, {u"quot", 34}, {u"rArr", 8658}, {u"radic", 8730},
    {u"rang", 9002}, {u"raquo", 187}, {u"rarr", 8594}, {u"rceil", 8969}, {u"rdquo", 8221}, {u"real", 8476}, {u"reg", 174},
    {u"rfloor", 8971}, {u"rho", 961}, {u"rlm", 8207}, {u"rsaquo", 8250}, {u"rsquo", 8217}, {u"sbquo", 8218}, {u"scaron", 353},
    {u"sdot", 8901}, {u"sect", 167}, {u"shy", 173}, {u"sigma", 963}, {u"sigmaf", 962}, {u"sim", 8764}, {u"spades", 9824},
    {u"sub", 8834}, {u"sube", 8838}, {u"sum", 8721}, {u"sup", 8835}, {u"sup1", 185}, {u"sup2", 178}, {u"sup3", 179},
    {u"supe", 8839}, {u"szlig", 223}, {u"tau", 964}, {u"there4", 8756}, {u"theta", 952}, {u"thetasym", 977}, {u"thinsp", 8201},
    {u"thorn", 254}, {u"tilde", 732}, {u"times", 215}, {u"trade", 8482}, {u"uArr", 8657}, {u"uacute", 250}, {u"uarr", 8593},
    {u"ucirc", 251}, {u"ugrave", 249}, {u"uml", 168}, {u"upsih", 978}, {u"upsilon", 965}, {u"uuml", 252}, {u"weierp", 8472},
    {u"xi", 958}, {u"yacute", 253}, {u"yen", 165}, {u"yuml", 255}, {u"zeta", 950}, {u"zwj", 8205}, {u"zwnj", 8204},
};

char16_t EntityCode(QStringView name)
{
    static const auto codes = [] {
        QHash<QStringView, char16_t> all;
        for (const auto &entity : entities)
            all.insert(entity.name, entity.character);
        return all;
    }();
    return codes.value(name, 0xFFFF);
}

QString EntityName(char32_t character, bool decimal)
{
    for (const auto &entity : entities) {
        if (entity.character == character)
            return entity.name.toString();
    }
    return QString::asprintf(decimal ? "#%u" : "#x%04X", unsigned(character));
}

static const char32_t noCharacter = 0xFFFF;

static char32_t referredTo(QStringView name)
{
    if (!name.startsWith(u'#'))
        return EntityCode(name);
    name = name.sliced(1);
    const bool hexadecimal = name.startsWith(u'x', Qt::CaseInsensitive);
    bool isNumber = false;
    const uint value = name.sliced(hexadecimal).toUInt(&isNumber, hexadecimal ? 16 : 10);
    return isNumber && value <= QChar::LastValidCodePoint ? value : noCharacter;
}

QString DecodeAmpersand(const QString &text)
{
    qsizetype start = text.indexOf(u'&');
    if (start < 0)
        return text;
    QString result;
    result.reserve(text.size());
    qsizetype copied = 0;
    while (start >= 0) {
        qsizetype end = start + 1;
        while (end < text.size() && text[end] != u';' && text[end] != u'&')
            ++end;
        if (end < text.size() && text[end] == u';') {
            const char32_t character = referredTo(QStringView(text).sliced(start + 1, end - start - 1));
            if (character != noCharacter) {
                result += QStringView(text).sliced(copied, start - copied);
                result += QChar::fromUcs4(character);
                copied = end + 1;
            }
        }
        start = text.indexOf(u'&', end);
    }
    return result += QStringView(text).sliced(copied);
}

QString EncodeAmpersand(const QString &text, quint16 codePage, bool decimal)
{
    if (codePage == 1201)
        return FUnicodeChangeEndian(text);
    const TConvertManager &manager = ConvertManager();
    if (codePage == 1200 || !manager.IsCodePageSupported(codePage))
        return text;
    QString result;
    result.reserve(text.size());
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar c = text[i];
        if (manager.CanHold(c.unicode(), codePage)) {
            result += c;
            continue;
        }
        char32_t character = c.unicode();
        if (c.isHighSurrogate() && i + 1 < text.size() && text[i + 1].isLowSurrogate())
            character = QChar::surrogateToUcs4(c, text[++i]);
        result += u'&' + EntityName(character, decimal) + u';';
    }
    return result;
}

} // namespace zqUTF
