/*
 * Translates CSS into the cell styles of a workbook. TcellStyles sorts the rules of a sheet by
 * class once, then builds a style for each look that is asked for and keeps it. ApplyCss() does
 * the translation on top of what the style already has, so the order of calls decides which rule
 * wins. Missing properties leave the style as it is, and so do most values that a cell has no
 * counterpart for.
 */
#include "jxReportTree/CssStyles.h"
#include "zqStSkins/cssColors.h"
#include <QRegularExpression>

using XLSWritePackage::TBorder;
using XLSWritePackage::THorizontal;
using XLSWritePackage::TLine;

namespace jxReportTree {
namespace {

QRgb toColor(const QString &text, QRgb current)
{
    // The present colour is both the fallback for the parser and the answer when it finds none.
    const QColor color = zqStSkins::HTMLToColor(text, QColor::fromRgba(current));
    return color.isValid() ? color.rgba() : current;
}

// Takes the first family of the list, without its quotes: "'Segoe UI', Arial" gives Segoe UI.
// Generic names get a fixed font, and an empty text changes nothing.
void setFamily(TCellStyle &style, const QString &families)
{
    const QString family = families.section(',', 0, 0).remove('"').remove('\'').trimmed(), generic = family.toLower();
    if (generic == "monospace") {
        style.fontName = "Courier";
    } else if (generic == "serif" || generic == "sans-serif" || generic == "fantasy" || generic == "cursive") {
        style.fontName = "Microsoft Sans Serif";
        // Cursive has no font of its own here and is shown by slanting. Italics set before are
        // kept.
        style.italic = style.italic || generic == "cursive";
    } else if (!family.isEmpty() && generic != "normal") {
        style.fontName = family;
    }
}

void setWeight(TCellStyle &style, const QString &weight)
{
    bool isNumber = false;
    const int number = weight.toInt(&isNumber);
    // Numbers count as bold from 600, so "500" is not. Of the words, all but "normal" and
    // "lighter" make it bold.
    style.bold = isNumber ? number >= 600 : weight != "normal" && weight != "lighter";
}

// Sizes are those of the screen, of which a sheet's letters take two less.
void setSize(TCellStyle &style, const QString &text)
{
    static const QHash<QString, int> names{{"xx-small", 6}, {"x-small", 8}, {"small", 9}, {"medium", 10}, {"large", 12},
                                           {"x-large", 14}, {"xx-large", 15}, {"larger", 12}, {"smaller", 8}};
    static const QRegularExpression length("^([0-9.]+)(%|[a-z]+)");
    // Zero for a text that is no known name, which leaves the size alone unless a length is found
    // below.
    double size = names.value(text);
    if (const auto found = length.match(text); found.hasMatch()) {
        const double number = found.captured(1).toDouble();
        // Percentages and em, rem included, refer to the size that the style has now; other units
        // count as they are. At a font size of 10, "150%" and "1.5em" both give 15, and 13 after
        // the two are taken off.
        size = found.captured(2) == "%" ? style.fontSize * number / 100 : found.captured(2).endsWith("em") ? style.fontSize * number : number;
    }
    if (size > 0)
        style.fontSize = qBound(6, int(size) - 2, 72);
}

void setFont(TCellStyle &style, const QString &font)
{
    static const QRegularExpression part("\"[^\"]*\"|'[^']*'|[^\\s,]+");
    static const QStringList weights{"bold", "bolder", "lighter"}, sizes{"xx-small", "x-small", "small", "medium", "large", "x-large", "xx-large",
                                                                         "larger", "smaller"};
    // Collected backwards, so that the first family is applied last and wins: "bold 12px Verdana,
    // Arial" is worked through as Arial, Verdana, 12px, bold. Quoted names stay in one piece.
    QStringList parts;
    for (auto all = part.globalMatch(font); all.hasNext();)
        parts.prepend(all.next().captured());
    for (const QString &text : parts) {
        const QString word = text.toLower();
        bool isNumber = false;
        word.toInt(&isNumber);
        // "normal" doesn't say which property it means, and a cell has no small capitals.
        if (word == "normal" || word == "small-caps")
            continue;
        // A bare number is a weight, such as "700"; "12px" fails toInt() and is taken for a size
        // below. In "12px/1.5" setSize() reads just the start, so the line height is dropped.
        if (isNumber || weights.contains(word))
            setWeight(style, word);
        else if (word == "italic" || word == "oblique")
            style.italic = true;
        else if (sizes.contains(word) || word[0].isDigit())
            setSize(style, word);
        else
            setFamily(style, text);
    }
}

// The sides in the order of CSS, to match the indices of the names in setBorder().
constexpr int topRightBottomLeft[] = {XLSWritePackage::TopSide, XLSWritePackage::RightSide, XLSWritePackage::BottomSide, XLSWritePackage::LeftSide};

void setBorderPart(TBorder &border, const QString &part, const QString &value, QRgb textColor)
{
    if (part == "color") {
        border.color = toColor(value, textColor);
    } else if (value == "none" || value == "hidden" || (part == "width" && value.startsWith('0'))) {
        // Applies to a style as well as to a width. Other styles, such as "solid" or "dashed",
        // change nothing: the line follows from the width alone.
        border.line = TLine::None;
    } else if (part == "width") {
        const bool pixels = value[0].isDigit();
        const int width = pixels ? QString(value).remove("px").toInt() : 0;
        // "1px" is thin, "2px" medium, "3px" and more thick. "thin" and whatever isn't understood
        // end up thin.
        border.line = value == "thick" || width > 2 ? TLine::Thick : value == "medium" || width == 2 ? TLine::Medium : TLine::Thin;
    }
}

// border, border-top, border-width, border-top-width …
void setBorder(TCellStyle &style, const QString &name, const QString &value)
{
    static const QStringList sides{"top", "right", "bottom", "left"}, parts{"width", "style", "color"};
    // Keeps a function with its arguments together: "rgb(1, 2, 3)" is one token in spite of its
    // blanks.
    static const QRegularExpression token("[^\\s(]+(\\([^)]*\\))?");
    QStringList tokens;
    for (auto all = token.globalMatch(value.toLower()); all.hasNext();)
        tokens << all.next().captured();
    const QStringList words = name.split('-');
    const qsizetype side = sides.indexOf(words.value(1));
    // Without a side the part is the second word, as in "border-width"; with one it is the third,
    // as in "border-top-width". For "border" and "border-top" it is empty.
    const QString part = words.value(side < 0 ? 1 : 2);
    if (tokens.isEmpty() || (!part.isEmpty() && !parts.contains(part)))
        return; // border-radius and the like
    for (int i = 0; i < 4; ++i) {
        if (side >= 0 && side != i)
            continue;
        TBorder &border = style.borders[size_t(topRightBottomLeft[i])];
        if (part.isEmpty()) {
            // The tokens are taken by position as width, style and colour. A lone "none" is thus
            // read as a width, which also removes the line.
            for (qsizetype j = 0; j < qMin(tokens.size(), parts.size()); ++j)
                setBorderPart(border, parts[j], tokens[j], style.color);
        } else {
            // One value is for all sides, two are top and right, a missing one is that of the side across.
            const qsizetype given = side >= 0 ? 0 : i < tokens.size() ? i : i == 3 && tokens.size() > 1 ? 1 : 0;
            // For "1px 2px" the tokens for top, right, bottom and left are 0, 1, 0, 1. A property
            // that names its side uses the first.
            setBorderPart(border, part, tokens[given], style.color);
        }
    }
}

} // namespace

// General properties come before particular ones, "font" before "font-size" for example, so that
// the latter override. The text colour has to be set before the borders, which fall back on it.
void ApplyCss(TCellStyle &style, const cssProperties &properties)
{
    for (const QString &token : properties.value("background").split(' ', Qt::SkipEmptyParts))
        style.background = toColor(token, style.background);
    if (const QString color = properties.value("background-color"); !color.isEmpty())
        style.background = toColor(color, style.background);
    if (const QString color = properties.value("color"); !color.isEmpty())
        style.color = toColor(color, style.color);
    setFont(style, properties.value("font"));
    setFamily(style, properties.value("font-family"));
    if (const QString slant = properties.value("font-style").toLower(); slant == "italic" || slant == "oblique")
        style.italic = true;
    if (const QString weight = properties.value("font-weight").toLower(); !weight.isEmpty())
        setWeight(style, weight);
    setSize(style, properties.value("font-size").toLower());
    const QString decoration = properties.value("text-decoration").toLower();
    // Lines are only added: a later class can't take away the underline of an earlier one.
    style.underline = style.underline || decoration.contains("underline");
    style.strikeOut = style.strikeOut || decoration.contains("overline") || decoration.contains("line-through");

    // What says less of a border comes first, so that the rest can differ from it.
    QStringList borders;
    for (const QString &name : properties.keys()) {
        if (name.startsWith("border"))
            borders << name;
    }
    const auto detail = [](const QString &name) {
        static const QStringList all{"border-width", "border-style", "border-color"};
        // Gives 0 for "border", 1 for "border-color", 2 for "border-top" and 4 for
        // "border-top-color". Equal ones go by name, so the result doesn't depend on the order of
        // the keys.
        return all.contains(name) ? 1 : int(name.count('-')) * 2;
    };
    std::sort(borders.begin(), borders.end(), [&](auto &a, auto &b) { return std::pair(detail(a), a) < std::pair(detail(b), b); });
    for (const QString &name : borders)
        setBorder(style, name, properties[name]);
}

TcellStyles::TcellStyles(const QString &sheet)
{
    const auto rules = zqStSkins::ParseCss(sheet);
    QStringList selectors = rules.keys();
    // A rule for fewer classes is meant more precisely.
    std::sort(selectors.begin(), selectors.end(), [](auto &a, auto &b) { return std::pair(-a.size(), a) < std::pair(-b.size(), b); });
    for (const QString &selector : selectors) {
        for (const QString &one : selector.split(',')) {
            const QString name = one.trimmed();
            // Merges into what longer selectors gave the class, and replaces equal properties:
            // after ".a, .b" a rule for ".a" alone wins. Selectors with a blank inside never
            // match, as style() looks up single words.
            if (name.startsWith('.') || name == "a")
                m_classes[name.startsWith('.') ? name.sliced(1) : name].insert(rules[selector]);
        }
    }
}

// The reference points into the hash and may be invalid after the next call, which can insert. Use
// it at once or copy it.
const TCellStyle &TcellStyles::style(const Look &look)
{
    // The line breaks keep the three fields apart, so that different looks don't share a key.
    const QString key = look.classes + '\n' + look.local + '\n' + look.align;
    const auto known = m_styles.constFind(key);
    if (known != m_styles.constEnd())
        return *known;
    static const QHash<QString, THorizontal> aligns{
        {"left", THorizontal::Left}, {"right", THorizontal::Right}, {"center", THorizontal::Center}, {"justify", THorizontal::Justify}};
    TCellStyle style;
    style.align = aligns.value(look.align.toLower(), THorizontal::General);
    for (const QString &name : look.classes.toLower().split(' ', Qt::SkipEmptyParts))
        ApplyCss(style, m_classes.value(name));
    // Wrapped as a rule so that the same parser can read it, and applied last to override the
    // classes.
    if (!look.local.isEmpty())
        ApplyCss(style, zqStSkins::ParseCss(".local{" + look.local + '}').value(".local"));
    return *m_styles.insert(key, style);
}

} // namespace jxReportTree
