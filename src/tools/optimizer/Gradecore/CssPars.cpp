/*
 * Reads style sheets into a list of selectors with the few declarations that bear on whether text
 * can be seen: colors, backgrounds, tiny type, and what lifts or outlines an element. Parse() and
 * Import() lead to parseRules(), which cuts the text into rules; at-rules come back to it with a
 * narrower scope, and plain rules end up in Classes. What can't be judged is not guessed: if it
 * might set colors, ColorsInDoubt is raised and stays so. Sheets that are not at hand are
 * collected in Missing.
 */
#include "Gradecore/CssPars.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include <QFile>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace Gradecore {

namespace {

constexpr int DeepestNesting = 12; // of at-rules and imports

// The end of the string that begins there; a line ends it too.
qsizetype endOfString(QStringView text, qsizetype at)
{
    // A backslash takes the next character with it, so \" doesn't end the string. Without a
    // closing quote the result may lie at the text's end or past it, so it must be checked before
    // it is used as an index.
    const QChar quote = text[at];
    for (++at; at < text.size() && text[at] != quote && text[at] != u'\n'; ++at)
        at += text[at] == u'\\';
    return at;
}

// The first of those characters outside of strings and brackets, else the text's size.
qsizetype findAny(QStringView text, QStringView wanted, qsizetype from = 0)
{
    // The wanted characters are tested before brackets are counted, so an opening brace can itself
    // be looked for. A search for "}" that starts inside a block passes over nested blocks and
    // finds the one that closes it. Surplus closing brackets leave the depth at 0.
    int depth = 0;
    for (qsizetype at = from; at < text.size(); ++at) {
        const char16_t c = text[at].unicode();
        if (depth == 0 && wanted.contains(c))
            return at;
        if (c == u'\\')
            ++at;
        else if (c == u'"' || c == u'\'')
            at = endOfString(text, at);
        else if (c == u'(' || c == u'[' || c == u'{')
            ++depth;
        else if (c == u')' || c == u']' || c == u'}')
            depth = std::max(depth - 1, 0);
    }
    return text.size();
}

// Any of the separators splits, and empty parts are dropped. Separators in brackets or strings
// don't count: "a, rgb(1,2,3)" at "," gives two parts.
QList<QStringView> splitAt(QStringView text, QStringView separators)
{
    QList<QStringView> parts;
    for (qsizetype from = 0, end; from < text.size(); from = end + 1) {
        end = findAny(text, separators, from);
        if (const QStringView part = text.sliced(from, end - from).trimmed(); !part.isEmpty())
            parts += part;
    }
    return parts;
}

QString withoutComments(QStringView text)
{
    QString rest;
    qsizetype from = 0;
    for (qsizetype at = 0; at < text.size(); ++at) {
        const QChar c = text[at];
        if (c == u'\\') {
            ++at;
        } else if (c == u'"' || c == u'\'') {
            at = endOfString(text, at);
        } else if (c == u'/' && text.sliced(at).startsWith(u"/*")) {
            rest += text.sliced(from, at - from);
            const qsizetype end = text.indexOf(u"*/", at + 2);
            from = end < 0 ? text.size() : end + 2;
            at = from - 1;
        }
    }
    return (rest += text.sliced(from)).remove(u"<!--"_s).remove(u"-->"_s);
}

// Read once, at the first use. ColorToInt() looks names up in lower case, so the file must have
// them so. If it can't be opened the table is empty, and color names are not recognized.
const QHash<QString, QString> &colorTable()
{
    static const auto table = [] {
        QHash<QString, QString> names;
        QFile file(platform::programFile(u"Templates/Analyzer/HTMLColorTable.lst"_s));
        if (file.open(QIODevice::ReadOnly))
            for (const QString &line : QString::fromUtf8(file.readAll()).split(u'\n', Qt::SkipEmptyParts))
                names.insert(line.section(u'=', 0, 0), line.section(u'=', 1).trimmed());
        return names;
    }();
    return table;
}

// Short forms get each digit doubled, from the back so that the positions still to come don't
// shift: "f80" becomes "ff8800". Of eight digits the last two are the opacity: ff8800ff gives
// ff8800, while anything less than ff is unknown, as it depends on what lies behind.
std::optional<TColor> hexColor(QString digits)
{
    if (digits.size() == 3 || digits.size() == 4)
        for (qsizetype i = digits.size(); i--;)
            digits.insert(i, QChar(digits[i]));
    bool isNumber = false;
    const TColor number = digits.toUInt(&isNumber, 16);
    // toUInt() would also take a leading sign, which the test of the first character refuses. An
    // empty text has failed before that test.
    if (!isNumber || !digits[0].isLetterOrNumber() || (digits.size() != 6 && digits.size() != 8))
        return {};
    if (digits.size() == 6)
        return number;
    return (number & 0xFF) == 0xFF ? number >> 8 : UnknownColor;
}

// Takes both "255, 136, 0" and "255 136 0 / 50%". The first gives 0xFF8800; the second is not
// opaque and so gives UnknownColor.
std::optional<TColor> rgbColor(QStringView arguments)
{
    const QList<QStringView> parts = splitAt(arguments, u", /");
    if (parts.size() != 3 && parts.size() != 4)
        return {};
    TColor color = 0;
    for (qsizetype i = 0; i < parts.size(); ++i) {
        const bool isPercent = parts[i].endsWith(u'%');
        bool isNumber = false;
        const double number = parts[i].chopped(isPercent).toDouble(&isNumber);
        if (!isNumber || !std::isfinite(number))
            return {};
        if (i < 3)
            color = color << 8 | TColor(std::clamp(isPercent ? number * 255 / 100 : number, 0.0, 255.0));
        else if (number < (isPercent ? 100 : 1))
            return UnknownColor;
    }
    return color;
}

// True for "3px" and for a bare "0". A bare "3" is no valid size, and with units such as em the
// real size isn't known here, so these are not tiny.
bool isTiny(QStringView size)
{
    bool isNumber = false;
    const double number = size.chopped(size.endsWith(u"px") || size.endsWith(u"pt") ? 2 : 0).toDouble(&isNumber);
    return isNumber && number >= 0 && number < 4 && (number == 0 || size.back().isLetter());
}

// Expects name and value in lower case. One declaration may add several properties or none.
void readDeclaration(const QString &name, const QString &value, const auto &add)
{
    using enum TCSSDeclaration::Property;
    const bool isNone = value == u"none" || value == u"initial" || value == u"unset";
    if (name == u"color" || name == u"-webkit-text-fill-color") {
        // ColorToInt() takes "transparent" as inherited, which suits a background, where the one
        // behind shows. Text doesn't take its parent's color that way, so here it is unknown.
        add(Color, value == u"transparent" ? UnknownColor : ColorToInt(value).value_or(UnknownColor));
    } else if (name == u"background-color" || name == u"background") {
        add(Background, isNone ? InheritedColor : ColorToInt(value).value_or(UnknownColor)); // with a picture it is no color
        // The shorthand resets an earlier background-image; a picture of its own has already made
        // the color unknown.
        if (name == u"background")
            add(BackgroundImage, false);
    } else if (name == u"background-image") {
        add(BackgroundImage, !isNone);
    } else if (name == u"text-shadow" || name == u"box-shadow" || name == u"mix-blend-mode" || name.startsWith(u"-webkit-text-stroke")) {
        if (!isNone)
            add(Outline, true);
    } else if (name == u"display") {
        if (value == u"none") // a script that shows it may set its colors as well
            add(Outline, true);
    } else if (name == u"position") {
        add(Lifted, value == u"absolute" || value == u"fixed");
    } else if (name == u"grid-area" || name == u"grid-row") {
        if (!value.isEmpty() && value[0].isDigit()) // two elements in one cell lie on each other
            add(Lifted, true);
    } else if (name == u"margin-top" || name == u"margin") {
        if (value.startsWith(u'-')) // drawn up, onto what stands before
            add(Lifted, true);
    } else if (name == u"font-size") {
        add(Tiny, isTiny(value));
    } else if (name == u"font") {
        // The line height is cut off before the test: in "0/0 a" the first word is read as "0",
        // which is tiny.
        add(Tiny, std::ranges::any_of(splitAt(value, u" "), [](QStringView word) { return isTiny(word.left(word.indexOf(u'/'))); }));
    }
}

// None: it has something else than tags, classes, ids and the combinators " " and ">".
std::optional<TCSSClassItem> parseSelector(QStringView text)
{
    // "div.menu > #top a" gives three steps, the second with IsChild, and a specificity of 1 + 100
    // + 10000 + 1 = 10102. Spaces around ">" belong to the same combinator. "*" adds neither a
    // condition nor weight. Signs such as ":", "[" or "+" leave the name empty, and the selector
    // is refused.
    const auto isNameLetter = [](QChar c) { return c.isLetterOrNumber() || c == u'-' || c == u'_'; };
    TCSSClassItem item{{{}}, 0, {}};
    for (qsizetype at = 0; at < text.size();) {
        const QChar sign = text[at];
        if (sign.isSpace() || sign == u'>') {
            TCSSStep &next = item.Selector.emplace_back();
            for (; at < text.size() && (text[at].isSpace() || text[at] == u'>'); ++at)
                next.IsChild |= text[at] == u'>';
            continue;
        }
        at += sign == u'.' || sign == u'#' || sign == u'*';
        if (sign == u'*')
            continue;
        const qsizetype end = std::find_if_not(text.begin() + at, text.end(), isNameLetter) - text.begin();
        const QString name = text.sliced(at, end - at).toString();
        if (name.isEmpty())
            return {};
        at = end;
        TCSSStep &step = item.Selector.back();
        if (sign == u'.')
            step.Classes += name;
        else if (sign == u'#')
            step.Id = name;
        else
            step.TagName = name.toLower();
        item.Specificity += sign == u'#' ? 10000 : sign == u'.' ? 100 : 1;
    }
    return item;
}

// For a page that nobody points at, and that has nothing selected.
bool neverApplies(QStringView selector)
{
    // No bracket may stand before the colon: "a:hover" never applies, but "a:not(:hover)" does, on
    // a page at rest.
    static const QRegularExpression state(uR"(^[^(]*:(hover|active|focus|target|selection|placeholder|-webkit-scrollbar)\b)"_s);
    return selector.contains(u':') && state.match(selector).hasMatch();
}

} // namespace

std::optional<TColor> ColorToInt(QStringView text)
{
    QString value = text.toString().simplified().toLower();
    if (value == u"inherit" || value == u"transparent")
        return InheritedColor;
    // A name is replaced by its entry in the table, which then goes through the same reading as a
    // color written out. The "#" may be missing.
    value = colorTable().value(value, value);
    if (value.endsWith(u')') && (value.startsWith(u"rgb(") || value.startsWith(u"rgba(")))
        return rgbColor(QStringView(value).chopped(1).sliced(value.indexOf(u'(') + 1));
    return hexColor(value.sliced(value.startsWith(u'#')));
}

// Keeps the order of the text. The name ends at the first colon, so those in an address stay in
// the value. "red !important" is read as "red" with the flag set.
TCSSDeclarations ParseDeclarations(QStringView text)
{
    TCSSDeclarations declarations;
    for (const QStringView declaration : splitAt(text, u";")) {
        const qsizetype colon = declaration.indexOf(u':');
        if (colon < 0)
            continue;
        QString value = declaration.sliced(colon + 1).toString().simplified().toLower();
        const bool isImportant = value.endsWith(u"important") && value.contains(u'!');
        if (isImportant)
            value = value.first(value.lastIndexOf(u'!')).trimmed();
        readDeclaration(declaration.first(colon).trimmed().toString().toLower(), value,
                        [&](TCSSDeclaration::Property name, quint32 read) { declarations.push_back({name, read, isImportant}); });
    }
    return declarations;
}

TCSSParser::Scope TCSSParser::scopeOf(QStringView media, Scope outer)
{
    const QString text = media.toString().simplified().toLower();
    const bool isScreen = text.isEmpty() || text == u"all" || text == u"screen" || text == u"only screen";
    // An inner condition can narrow the outer one but not widen it: "screen" within an uncertain
    // block stays Uncertain. This needs the enumerators in the order Applies, Uncertain, Never.
    return std::max(outer, isScreen ? Applies : text == u"print" ? Never : Uncertain);
}

void TCSSParser::Parse(const QString &text, const QString &address, const QString &media)
{
    // Comments have to go first, since the functions that cut the text don't know them.
    parseRules(withoutComments(text), address, scopeOf(media, Applies), 0);
}

void TCSSParser::Import(const QString &address, const QString &media)
{
    importSheet(address, scopeOf(media, Applies), 0);
}

void TCSSParser::importSheet(const QString &address, Scope scope, int depth)
{
    // Each address is read once, which also ends circles of imports. A sheet for print alone isn't
    // marked, so a later import for the screen still reads it.
    if (scope == Never || m_imported.contains(address))
        return;
    m_imported += address;
    if (m_sheets.contains(address))
        return parseRules(withoutComments(m_sheets[address]), address, scope, depth);
    Missing += address;
    ColorsInDoubt = true;
}

void TCSSParser::parseRules(QStringView text, const QString &address, Scope scope, int depth)
{
    // What lies too deep is left out, but may set colors; hence the doubt is raised before the
    // return.
    ColorsInDoubt |= depth > DeepestNesting;
    if (scope == Never || depth > DeepestNesting)
        return;
    for (qsizetype from = 0, end; from < text.size(); from = end + 1) {
        // The head ends at a brace or a semicolon; the latter closes at-rules without a block,
        // such as @import. An unclosed block reaches to the end of the text.
        const qsizetype open = end = findAny(text, u"{;}", from);
        const QStringView head = text.sliced(from, open - from).trimmed();
        QStringView block;
        if (open < text.size() && text[open] == u'{') {
            end = findAny(text, u"}", open + 1);
            block = text.sliced(open + 1, end - open - 1);
        }
        if (head.startsWith(u'@'))
            parseAtRule(head, block, address, scope, depth + 1);
        else if (!head.isEmpty())
            parseRule(head, block, scope);
    }
}

void TCSSParser::parseAtRule(QStringView head, QStringView block, const QString &address, Scope scope, int depth)
{
    // The three ways to write the address share group 1, and group 2 is what follows it: from
    // @import url("a.css") screen come "a.css" and the medium "screen".
    static const QRegularExpression import(uR"re(^@import\s*(?:url\(\s*)?(?|"([^"]*)"|'([^']*)'|([^\s)]+))\s*\)?(.*))re"_s,
                                           QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    // @font-face and @page style no elements and are dropped. Others, such as @supports, are read
    // as Uncertain: their rules aren't kept, but raise the doubt if they set colors.
    const auto is = [&](QStringView name) { return head.startsWith(name, Qt::CaseInsensitive); };
    if (const auto match = import.match(head); match.hasMatch())
        importSheet(platform::resolveUrl(address, match.capturedView(1)).value_or(QString()), scopeOf(match.capturedView(2), scope), depth);
    else if (is(u"@media"))
        parseRules(block, address, scopeOf(head.sliced(6), scope), depth);
    else if (!is(u"@font-face") && !is(u"@page"))
        parseRules(block, address, Uncertain, depth);
}

void TCSSParser::parseRule(QStringView selectors, QStringView block, Scope scope)
{
    const TCSSDeclarations declarations = ParseDeclarations(block);
    // Counts on the color properties being declared first, with BackgroundImage as the last of
    // them.
    const bool setsColors = std::ranges::any_of(declarations, [](const auto &d) { return d.Name <= TCSSDeclaration::BackgroundImage; });
    // Rules within the rule, or other colors for what has none.
    ColorsInDoubt |= block.contains(u'{') || (block.contains(u"color-scheme") && block.contains(u"dark"));
    // Comes after the doubt is raised, because a block may hold nested rules and yet no
    // declaration that is read here.
    if (declarations.empty())
        return;
    // Each selector of the list gets its own copy of the declarations. One that can't be parsed,
    // or whose scope is uncertain, is left out, and casts doubt only if the rule sets colors.
    for (const QStringView selector : splitAt(selectors, u",")) {
        if (neverApplies(selector))
            continue;
        if (auto item = scope == Applies ? parseSelector(selector) : std::nullopt) {
            item->Declarations = declarations;
            Classes.push_back(std::move(*item));
        } else {
            ColorsInDoubt |= setsColors;
        }
    }
}

} // namespace Gradecore
