/*
 * Builds text styles out of two style sheets, the basic one in here and the skin's, and keeps each
 * under its selector. getStyle() forms the selector and builds the style at the first request;
 * ReLoadStyle() takes a new sheet and fills all known styles again in place. build() lays the
 * rules of .default and of the selector over each other for each state, and apply() turns their
 * properties into a font and colors. A later layer changes only what it names.
 */
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/cssColors.h"
#include "zqStSkins/cssUtils.h"
#include <QFontInfo>
#include <QGuiApplication>
#include <QRegularExpression>
#include <map>

namespace zqStSkins {
namespace {

using Sheet = QHash<QString, cssProperties>;

// What holds where a skin says nothing.
const char basicSheet[] = ".default { color: WindowText } .default:disabled { color: GrayText } .highlighteddate { color: red } "
                          "a { color: blue } a:hover { text-decoration: underline }";

Sheet skinSheet;
// A std::map, because its entries stay where they are when others are added: the pointers from
// getStyle() rely on that.
std::map<QString, TSliceStyles> styles;

void setFamily(QFont &font, const QString &value)
{
    // Only the first family of a list counts. Serif, sans-serif and fantasy leave the font's
    // family as it was.
    const QString family = value.section(',', 0, 0).trimmed();
    const QString generic = family.toLower();
    if (generic == "monospace")
        font.setFamilies({"Noto Sans Mono", "DejaVu Sans Mono"});
    else if (generic == "cursive")
        font.setItalic(true);
    else if (generic != "normal" && generic != "serif" && generic != "sans-serif" && generic != "fantasy")
        font.setFamilies({family, "Noto Sans", "DejaVu Sans"});
}

void setSize(QFont &font, const QString &value)
{
    static const QHash<QString, int> named{{"xx-small", 6}, {"x-small", 8}, {"smaller", 8}, {"small", 9}, {"medium", 10},
        {"large", 12}, {"larger", 12}, {"x-large", 14}, {"xx-large", 15}};
    static const QRegularExpression number("^(\\d+)(\\D)"); // needs a unit; all of them mean pixels
    int size = named.value(value);
    // "150%" of a font of 12 pixels gives 18. A bare "12" has no unit and isn't a named size
    // either, so it stays 0 and the font is left alone.
    if (const auto found = number.match(value); found.hasMatch()) {
        size = found.captured(1).toInt();
        if (found.captured(2) == "%")
            size = qRound(QFontInfo(font).pixelSize() * size / 100.0);
    }
    if (size > 0)
        font.setPixelSize(size);
}

void setSlant(QFont &font, const QString &value)
{
    if (value == "normal") {
        // Takes back weight, underline and strike-out too, not just the slant.
        font.setWeight(QFont::Normal);
        font.setItalic(false);
        font.setUnderline(false);
        font.setStrikeOut(false);
    } else if (value == "italic" || value == "oblique") {
        font.setItalic(true);
    }
}

void setWeight(QFont &font, const QString &value)
{
    // A word gives 0 here and so falls through to the choice between normal and bold.
    const int number = value.toInt();
    font.setWeight(number >= 100 && number <= 900 ? QFont::Weight(number) : value == "normal" ? QFont::Normal : QFont::Bold);
}

void setDecoration(QFont &font, const QString &value)
{
    if (value == "none") {
        font.setUnderline(false);
        font.setStrikeOut(false);
    } else if (value == "underline") {
        font.setUnderline(true);
    } else if (value == "overline" || value == "line-through") {
        font.setStrikeOut(true);
    }
}

// "bold 12px Open Sans": the family is what follows the size, or stands alone.
void setFont(QFont &font, const QString &value)
{
    // "bold 12px Open Sans" splits into "bold ", "12px" and "Open Sans". Each part may be missing;
    // an empty size changes nothing.
    static const QRegularExpression parts("^((?:normal|italic|oblique|small-caps|bold|bolder|lighter|[1-9]00)(?:\\s+|$))*"
                                          "(\\d+[a-z%]+|(?:xx?-)?(?:small|large)|medium|larger|smaller)?\\s*(.*)$",
        QRegularExpression::CaseInsensitiveOption);
    const auto found = parts.match(value);
    if (found.capturedLength(3))
        setFamily(font, found.captured(3));
    setSize(font, found.captured(2).toLower());
    // A repeated group captures only its last word, so the words are taken from the start of the
    // value up to where that group ends. It ends at -1 when there was none, hence the qMax().
    for (const QString &word : value.left(qMax(0, found.capturedEnd(1))).toLower().split(' ', Qt::SkipEmptyParts)) {
        if (word == "normal" || word == "italic" || word == "oblique")
            setSlant(font, word);
        else if (word != "small-caps")
            setWeight(font, word);
    }
}

void apply(const cssProperties &properties, TSliceStateStyle &style)
{
    // These setters compare with lower-case words and get the value that way; a family's name
    // keeps its case.
    static const QHash<QString, void (*)(QFont &, const QString &)> fonts{{"font-style", setSlant}, {"font-weight", setWeight},
        {"font-size", setSize}, {"text-decoration", setDecoration}};
    for (auto [name, value] : properties.asKeyValueRange()) {
        if (name == "color")
            style.Text = HTMLToColor(value, style.Text);
        else if (name == "font")
            setFont(style.Font, value);
        else if (name == "font-family")
            setFamily(style.Font, value);
        else if (const auto set = fonts.value(name))
            set(style.Font, value.toLower());
        else if (name == "background-color")
            style.Color = HTMLToColor(value, style.Color);
        else if (name == "background")
            for (const QString &word : value.split(' ', Qt::SkipEmptyParts))
                style.Color = HTMLToColor(word, style.Color);
    }
}

// "td.grid" with ":hover": td:hover, .grid:hover and td.grid:hover, each of the basic sheet and then of the skin's.
void apply(const QString &selector, const QString &state, TSliceStateStyle &style)
{
    static const Sheet basic = ParseCss(basicSheet);
    const qsizetype point = selector.indexOf('.');
    // Without a point, left(-1) is the whole selector.
    QStringList names{selector.left(point)};
    if (point >= 0)
        names << selector.mid(point) << selector;
    // ".default" yields itself twice, as what follows the point and as the whole. Applied twice, a
    // size of 150% would make 27 pixels out of 12 instead of 18.
    names.removeDuplicates();
    for (const QString &name : names) {
        apply(basic.value(name + state), style);
        apply(skinSheet.value(name + state), style);
    }
}

void build(const QString &selector, TSliceStyles &styles)
{
    // Starts from an empty style, so nothing of an earlier sheet is left in the result.
    TSliceStateStyle normal;
    for (const QString &name : {QString(".default"), selector})
        apply(name, {}, normal);
    const std::pair<TSliceStateStyle &, QString> states[] = {{styles.Normal, {}}, {styles.Disabled, ":disabled"},
        {styles.Focused, ":focused"}, {styles.Selected, ":selected"}, {styles.Hover, ":hover"}, {styles.Visited, ":visited"}};
    // Each state begins as a copy of the normal look and adds its own rules: a hovered link is
    // blue from "a" and underlined from "a:hover". The pairs hold references, so this writes into
    // the caller's style.
    for (const auto &[style, state] : states) {
        style = normal;
        if (!state.isEmpty())
            for (const QString &name : {QString(".default"), selector})
                apply(name, state, style);
    }
}

} // namespace

const TSliceStyles *getStyle(const QString &name, const QString &subClass)
{
    static const QHash<QString, QString> aliases{{"text", "td"}, {"link", "a"}, {"image", "img"}};
    // "Link" with the sub-class "Big" becomes "a.big". A selector that no sheet knows still gets a
    // style, that of .default, so the result is never null.
    QString selector = name.toLower();
    selector = aliases.value(selector, selector);
    if (!subClass.isEmpty())
        selector += '.' + subClass.toLower();
    auto found = styles.find(selector);
    if (found == styles.end()) {
        found = styles.emplace(selector, TSliceStyles()).first;
        build(selector, found->second);
    }
    return &found->second;
}

QString getStyleName(const TSliceStyles *style)
{
    // Compares addresses, not looks: equal styles have different names, and null or a foreign
    // style gives an empty one. The name is the selector after aliases, "a" for "link".
    for (const auto &[selector, known] : styles)
        if (&known == style)
            return selector;
    return {};
}

void ReLoadStyle(const QString &sheet)
{
    // The sheet has to be in place before the styles are built from it, and the application's font
    // comes last, as it is taken from the rebuilt .default.
    skinSheet = ParseCss(sheet);
    for (auto &[selector, style] : styles)
        build(selector, style);
    QGuiApplication::setFont(getStyle(".default")->Normal.Font);
}

} // namespace zqStSkins
