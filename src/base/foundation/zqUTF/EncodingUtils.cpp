/*
 * Turns HTML character references into characters and back, builds search patterns that match
 * either spelling, and makes addresses readable. Two tables feed it: the first is used for reading
 * and writing, the second for reading only. Decoding finds names through hashes built from the
 * tables on first use, while encoding searches the first table from its start. The value
 * noCharacter runs through the decoding helpers and tells DecodeAmpersand to leave the reference
 * as it stands.
 */
#include "zqUTF/EncodingUtils.h"
#include "platform/network/Urls.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/utfImpl.h"
#include <QRegularExpression>
#include <span>

namespace zqUTF {

// One name without "&" and ";" and its character. A char16_t holds no character above FFFF, so
// such characters are written by number.
struct Entity
{
    QStringView name;
    char16_t character;
};

// Whatever is added here will also be written by EntityName, which takes the first entry with the
// right number. Letter case matters: "Dagger" is 8225 and "dagger" 8224. The code doesn't rely on
// the order of the names.
static const Entity entities[] = {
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

// HTML 5's, which are only read: older programs wouldn't understand them.
static const Entity laterEntities[] = {
    {u"Abreve", 258}, {u"Amacr", 256}, {u"Aogon", 260}, {u"Cacute", 262}, {u"Ccaron", 268}, {u"Ccirc", 264}, {u"Cdot", 266},
    {u"Dcaron", 270}, {u"Dstrok", 272}, {u"Ecaron", 282}, {u"Edot", 278}, {u"Emacr", 274}, {u"Eogon", 280}, {u"Gbreve", 286},
    {u"Gcedil", 290}, {u"Gcirc", 284}, {u"Gdot", 288}, {u"Hcirc", 292}, {u"Hstrok", 294}, {u"Idot", 304}, {u"Imacr", 298},
    {u"Iogon", 302}, {u"Itilde", 296}, {u"Jcirc", 308}, {u"Kcedil", 310}, {u"Lacute", 313}, {u"Lcaron", 317}, {u"Lcedil", 315},
    {u"Lmidot", 319}, {u"Lstrok", 321}, {u"Nacute", 323}, {u"Ncaron", 327}, {u"Ncedil", 325}, {u"NewLine", 10},
    {u"Odblac", 336}, {u"Omacr", 332}, {u"Racute", 340}, {u"Rcaron", 344}, {u"Rcedil", 342}, {u"Sacute", 346}, {u"Scedil", 350},
    {u"Scirc", 348}, {u"Tab", 9}, {u"Tcaron", 356}, {u"Tcedil", 354}, {u"Tstrok", 358}, {u"Ubreve", 364}, {u"Udblac", 368},
    {u"Umacr", 362}, {u"Uogon", 370}, {u"Uring", 366}, {u"Utilde", 360}, {u"Wcirc", 372}, {u"Ycirc", 374}, {u"Zacute", 377},
    {u"Zcaron", 381}, {u"Zdot", 379}, {u"abreve", 259}, {u"amacr", 257}, {u"aogon", 261}, {u"apos", 39}, {u"ast", 42},
    {u"bigstar", 9733}, {u"blacksquare", 9642}, {u"bsol", 92}, {u"cacute", 263}, {u"ccaron", 269}, {u"ccirc", 265},
    {u"cdot", 267}, {u"check", 10003}, {u"colon", 58}, {u"comma", 44}, {u"commat", 64}, {u"copysr", 8471}, {u"cross", 10007},
    {u"dcaron", 271}, {u"dollar", 36}, {u"dstrok", 273}, {u"dtrif", 9662}, {u"ecaron", 283}, {u"edot", 279}, {u"emacr", 275},
    {u"eogon", 281}, {u"equals", 61}, {u"excl", 33}, {u"female", 9792}, {u"frac13", 8531}, {u"frac18", 8539}, {u"frac23", 8532},
    {u"frac38", 8540}, {u"frac58", 8541}, {u"frac78", 8542}, {u"gbreve", 287}, {u"gcirc", 285}, {u"gdot", 289},
    {u"hairsp", 8202}, {u"hcirc", 293}, {u"horbar", 8213}, {u"hstrok", 295}, {u"hyphen", 8208}, {u"imacr", 299},
    {u"incare", 8453}, {u"inodot", 305}, {u"iogon", 303}, {u"itilde", 297}, {u"jcirc", 309}, {u"kcedil", 311}, {u"lacute", 314},
    {u"lcaron", 318}, {u"lcedil", 316}, {u"lcub", 123}, {u"ldquor", 8222}, {u"lmidot", 320}, {u"lowbar", 95}, {u"lpar", 40},
    {u"lsqb", 91}, {u"lstrok", 322}, {u"ltrif", 9666}, {u"male", 9794}, {u"mldr", 8230}, {u"nacute", 324}, {u"ncaron", 328},
    {u"ncedil", 326}, {u"nldr", 8229}, {u"num", 35}, {u"numero", 8470}, {u"numsp", 8199}, {u"odblac", 337}, {u"omacr", 333},
    {u"percnt", 37}, {u"period", 46}, {u"phone", 9742}, {u"plus", 43}, {u"pm", 177}, {u"puncsp", 8200}, {u"quest", 63},
    {u"racute", 341}, {u"rcaron", 345}, {u"rcedil", 343}, {u"rcub", 125}, {u"rpar", 41}, {u"rsqb", 93}, {u"rsquor", 8217},
    {u"rtrif", 9656}, {u"sacute", 347}, {u"scedil", 351}, {u"scirc", 349}, {u"semi", 59}, {u"sol", 47}, {u"squ", 9633},
    {u"star", 9734}, {u"starf", 9733}, {u"tcaron", 357}, {u"tcedil", 355}, {u"tstrok", 359}, {u"ubreve", 365}, {u"udblac", 369},
    {u"umacr", 363}, {u"uogon", 371}, {u"uring", 367}, {u"utilde", 361}, {u"utrif", 9652}, {u"verbar", 124}, {u"wcirc", 373},
    {u"ycirc", 375}, {u"zacute", 378}, {u"zcaron", 382}, {u"zdot", 380},
};

// The keys are views of the literals in the tables, which live as long as the program, so no text
// is copied. If a name stood twice, the later entry would win.
static QHash<QStringView, char16_t> byName(std::span<const Entity> entities)
{
    QHash<QStringView, char16_t> codes;
    for (const Entity &entity : entities)
        codes.insert(entity.name, entity.character);
    return codes;
}

// U+FFFF is never a character in Unicode, so it can stand for "not found". A reference to that
// very number is therefore left in the text, too.
static constexpr char16_t noCharacter = 0xFFFF;

// Knows the first table only; the later names are asked for in named(), and only where a semicolon
// follows.
char16_t EntityCode(QStringView name)
{
    static const auto codes = byName(entities);
    return codes.value(name, noCharacter);
}

// Gives what stands between "&" and ";". 233 becomes "eacute"; 322 is in the second table alone
// and so becomes "#322" or, in hexadecimal, "#x0142".
QString EntityName(char32_t character, bool decimal)
{
    for (const auto &entity : entities) {
        if (entity.character == character)
            return entity.name.toString();
    }
    return QString::asprintf(decimal ? "#%u" : "#x%04X", unsigned(character));
}

// Builds a piece of a regular expression that finds the character plain or as a reference. For "é"
// that is the letter itself, "&eacute;" or "&#233;", the number with any leading zeros. ASCII
// characters are only escaped, except for the ampersand and the quotes when inWords is set.
QString PatternOf(QChar character, bool inWords)
{
    // Half of a pair has no reference of its own and needs no escaping.
    if (character.isSurrogate())
        return character;
    if (inWords && character == u'&')
        return "&(?:amp;|#0*38;)?";
    if (inWords && character == u'"')
        return "(?:\"|&(?:quot|#0*34);)";
    if (inWords && (character == u'\'' || character == u'’')) // blogs make the second one of it
        return "(?:['’]|&(?:apos|rsquo|#0*39|#0*8217);)";
    const QString plain = QRegularExpression::escape(character), name = EntityName(character.unicode(), true);
    // EntityName gives "#" and the number for a character without a name; the named alternative is
    // then dropped, as the number is added in any case.
    return character.unicode() < 128 ? plain
        : QString("(?:%1%2|&#0*%3;)").arg(plain, name[0] == u'#' ? QString() : "|&" + name + ';').arg(character.unicode());
}

static char32_t numbered(QStringView digits, int base)
{
    // Who wrote these meant the Windows set.
    static constexpr char16_t windows[] = u"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ";
    bool isNumber = false;
    const uint value = digits.toUInt(&isNumber, base);
    // No digits at all, as in "&#;", and numbers too large for a uint fail in toUInt; those above
    // 10FFFF are refused here.
    if (!isNumber || value > QChar::LastValidCodePoint)
        return noCharacter;
    return value >= 0x80 && value < 0xA0 ? windows[value - 0x80] : value;
}

// Reads it as browsers read addresses: without its semicolon only a name of Latin-1 counts, and "?a=1&copy=2" has none.
static char32_t named(QStringView name, QChar next)
{
    // Built once, at the first call, and then shared.
    static const auto laterCodes = byName(laterEntities);
    const char16_t code = EntityCode(name);
    // The first table goes before the second. Without a semicolon "&eacute" still counts, being
    // 233, but "&alpha" with its 945 doesn't; noCharacter is above 255 and so drops out by the
    // same test.
    if (next == u';')
        return code == noCharacter ? laterCodes.value(name, noCharacter) : code;
    return code < 256 && next != u'=' ? code : noCharacter;
}

// Copies the text in stretches from one decoded reference to the next. What isn't recognised is
// never cut out and so stays as written.
QString DecodeAmpersand(const QString &text)
{
    qsizetype start = text.indexOf(u'&');
    if (start < 0)
        return text;
    // Gives a null character behind the end, so the looks ahead need no check of their own, even
    // when "&" is the last sign.
    const auto at = [&](qsizetype place) { return place < text.size() ? text[place] : QChar(); };
    QString result;
    result.reserve(text.size());
    qsizetype copied = 0;
    while (start >= 0) {
        const bool isNumber = at(start + 1) == u'#', isHexadecimal = isNumber && (at(start + 2) == u'x' || at(start + 2) == u'X');
        const qsizetype first = start + 1 + isNumber + isHexadecimal;
        // Letters and digits make up a name, digits a decimal number, and digits with a to f a
        // hexadecimal one. The first other sign ends the reference, whether it is a semicolon or
        // not.
        const auto belongs = [&](char16_t c) {
            const char16_t letter = c | 0x20;
            return (c >= u'0' && c <= u'9') || (letter >= u'a' && letter <= (isNumber ? u'f' : u'z') && (!isNumber || isHexadecimal));
        };
        qsizetype end = first;
        while (belongs(at(end).unicode()))
            ++end;
        const QStringView name = QStringView(text).sliced(first, end - first);
        const char32_t character = isNumber ? numbered(name, isHexadecimal ? 16 : 10) : named(name, at(end));
        if (character != noCharacter) {
            result += QStringView(text).sliced(copied, start - copied);
            // Makes a surrogate pair of a number above FFFF.
            result += QChar::fromUcs4(character);
            // The semicolon is swallowed with the reference; any other sign behind it stays in the
            // text.
            copied = end + (at(end) == u';');
        }
        // Goes on behind the reference in the source and never looks at the result, so nothing is
        // decoded twice: "&amp;lt;" becomes "&lt;" and not "<".
        start = text.indexOf(u'&', end);
    }
    return result += QStringView(text).sliced(copied);
}

// Replaces only what the code page can't hold. An ampersand that it can hold passes unchanged, so
// references and markup already in the text survive.
QString EncodeAmpersand(const QString &text, quint16 codePage, bool decimal)
{
    if (codePage == 1201)
        return FUnicodeChangeEndian(text);
    const TConvertManager &manager = ConvertManager();
    // UTF-16 lacks no character, and for a code page that the manager doesn't support there is
    // nothing to ask.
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
        // A pair makes one reference, not two: U+1F600 becomes "&#128512;" or "&#x1F600;". Moving
        // i here keeps the second half from being handled again.
        if (c.isHighSurrogate() && i + 1 < text.size() && text[i + 1].isLowSurrogate())
            character = QChar::surrogateToUcs4(c, text[++i]);
        result += u'&' + EntityName(character, decimal) + u';';
    }
    return result;
}

// Decodes percent signs for reading, so "%C5%82" shows as "ł". As "%2F" turns into a plain slash,
// the result can't be turned back into the address.
QString ReadableUrl(const QString &url)
{
    const QString named = platform::readableUrl(url);
    if (!named.contains(u'%'))
        return named;
    static const QRegularExpression loneSign(QStringLiteral("%(?![\\da-fA-F]{2})")); // "100% cotton"
    // A sign without two hexadecimal digits behind it is first written as "%25", so that decoding
    // brings it back as "%" and takes nothing that follows for a code.
    const QString readable = QString::fromUtf8(QByteArray::fromPercentEncoding(QString(named).replace(loneSign, QStringLiteral("%25")).toUtf8()));
    // Bytes that aren't UTF-8, such as a lone "%E9", leave a replacement character; then the form
    // with its percent signs is returned instead.
    return readable.contains(QChar::ReplacementCharacter) ? named : readable;
}

} // namespace zqUTF
