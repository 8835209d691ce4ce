#include "zqUTF/utfImpl.h"
#include "platform/Application.h"
#include "platform/Text.h"
#include "zqUTF/WindowsUTF.h"
#include <QtEndian>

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

static constexpr qint64 dataFileSize = 11'988'570;
static constexpr int rowSize = 257; // of a double-byte page's table to Unicode: lead byte or not, then a character for each second byte

TConvertManager::TConvertManager()
{
    for (const auto &entity : entities) {
        m_entityCodes.insert(entity.name, entity.character);
        m_entityNames.insert(entity.character, entity.name);
    }
    try {
        load();
    } catch (const Exception &error) {
        m_codePages.clear();
        qWarning("%s", error.what());
    }
}

void TConvertManager::load()
{
    const QString path = platform::programFile(QStringLiteral("utf/CPData.dat"));
    m_file.setFileName(path);
    if (!m_file.open(QIODevice::ReadOnly))
        throw ECodePageException(tr("Can't open codepage file '%1': %2 (%3).").arg(path, m_file.errorString()).arg(m_file.error()));
    const Exception invalid = EInvalidFileException(tr("Data file %1 is invalid").arg(path));
    if (m_file.size() != dataFileSize)
        throw invalid;
    const uchar *data = m_file.map(0, dataFileSize);
    if (!data)
        throw ECodePageException(tr("Can't map view of file for codepage file '%1': %2 (%3).").arg(path, m_file.errorString())
                                     .arg(m_file.error()));

    const auto table = [&](const uchar *offset, int singleSize, int doubleSize) {
        const auto start = qFromLittleEndian<quint32>(offset);
        const auto found = reinterpret_cast<const quint16 *>(data + start);
        if (start % 2 || start + 2 > dataFileSize || start + (*found == 1 ? singleSize : doubleSize) > dataFileSize)
            throw invalid;
        return found;
    };
    m_codePages = {{65000, {}}, {65001, {}}};
    const int count = qFromLittleEndian<quint16>(data) + 1;
    for (const uchar *record = data + 2; record < data + 2 + 10 * count; record += 10)
        m_codePages.insert(qFromLittleEndian<quint16>(record), {table(record + 2, 514, 131'586), table(record + 6, 65'538, 131'074)});
}

bool TConvertManager::IsCodePageSupported(quint16 codePage, bool raiseIfNot) const
{
    const bool supported = m_codePages.contains(codePage);
    if (!supported && raiseIfNot)
        throw ECodePageNotSupports(tr("Codepage %1 is not supported.").arg(codePage));
    return supported;
}

// Null ones for the code pages that the system converts.
TConvertManager::Tables TConvertManager::tables(quint16 codePage) const
{
    if (codePage == 1200 || codePage == 1201)
        throw EConvertException(tr("Can't convert from Unicode to Unicode"));
    IsCodePageSupported(codePage, true);
    return m_codePages[codePage];
}

QString TConvertManager::StringToUnicode(QByteArrayView text, quint16 codePage) const
{
    const quint16 *table = tables(codePage).toUnicode;
    if (!table)
        return WinStringToUnicode(text, codePage);
    QString result(text.size(), Qt::Uninitialized);
    QChar *to = result.data();
    const int kind = *table++;
    if (kind == 1) {
        for (const char c : text)
            *to++ = QChar(table[quint8(c)]);
        return result;
    }
    for (qsizetype i = 0; i < text.size(); ++i) {
        const quint16 *row = table + quint8(text[i]) * rowSize;
        *to++ = QChar(row[0] && i + 1 < text.size() ? row[1 + quint8(text[++i])] : row[1]);
    }
    result.truncate(to - result.constData());
    return result;
}

QByteArray TConvertManager::UnicodeToString(QStringView text, quint16 codePage) const
{
    const quint16 *table = tables(codePage).fromUnicode;
    if (!table)
        return WinUnicodeToString(text, codePage);
    QByteArray result(text.size() * *table, Qt::Uninitialized);
    char *to = result.data();
    if (*table++ == 1) {
        for (const QChar c : text)
            *to++ = reinterpret_cast<const char *>(table)[c.unicode()];
        return result;
    }
    for (const QChar c : text) {
        const quint16 bytes = table[c.unicode()];
        *to++ = char(bytes);
        if (bytes > 0xFF)
            *to++ = char(bytes >> 8);
    }
    result.truncate(to - result.constData());
    return result;
}

QByteArray TConvertManager::TranslateString(const QByteArray &text, quint16 source, quint16 target) const
{
    return source == target ? text : UnicodeToString(StringToUnicode(text, source), target);
}

bool TConvertManager::CanHold(char16_t character, quint16 codePage) const
{
    const quint16 *table = tables(codePage).fromUnicode;
    if (!table || character == u'?')
        return true;
    return (*table == 1 ? reinterpret_cast<const quint8 *>(table + 1)[character] : table[1 + character]) != '?';
}

char16_t TConvertManager::EntityCode(QStringView name) const
{
    return m_entityCodes.value(name, 0xFFFF);
}

QString TConvertManager::EntityName(char32_t character, bool decimal) const
{
    if (character < 0x10000 && HasEntityName(char16_t(character)))
        return m_entityNames[char16_t(character)].toString();
    return QString::asprintf(decimal ? "#%u" : "#x%04X", unsigned(character));
}

bool TConvertManager::HasEntityName(char16_t character) const
{
    return m_entityNames.contains(character);
}

const TConvertManager &ConvertManager()
{
    static const TConvertManager manager;
    return manager;
}

} // namespace zqUTF
