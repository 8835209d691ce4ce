#include "zqHtmlPreview/HtmlPage.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqStSkins/cssColors.h"
#include "zqUTF/EncodingHTML.h"
#include "zqVaxoUtils/OwnFiles.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QBuffer>
#include <QDir>
#include <QFontMetrics>
#include <QImageReader>
#include <QPaintEngine>
#include <QPainter>
#include <QPainterPath>
#include <QPixmap>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QUrl>
#include <array>
#include <cmath>
#include <numeric>
#include <litehtml/litehtml.h>
#include <litehtml/el_div.h> // these need the other
#include <litehtml/el_td.h>
#include <litehtml/el_tr.h>
#include <unordered_map>

namespace zqHtmlPreview {

namespace {

// What browsers do without a style sheet, in the suite's font.
const char defaultStyle[] = R"(
html, body, div, p, h1, h2, h3, h4, h5, h6, ul, ol, dl, dt, dd, pre, blockquote, form, fieldset, address, center, hr, article, aside,
footer, header, main, nav, section, figure, figcaption { display: block }
head, script, style, title, meta, link, base, template, noscript, input, select, textarea, object, iframe { display: none }
html { color: ink }
body { margin: 12px; line-height: 20px }
h1 { font-size: 16px; font-weight: bold; line-height: 22px; margin: 0 0 8px 0 }
h2, h3, h4, h5, h6 { font-weight: bold; margin: 12px 0 4px 0 }
p, ul, ol, dl, pre, blockquote { margin: 8px 0 }
ul, ol { padding-left: 20px }
li { display: list-item }
ul { list-style-type: disc }
ol { list-style-type: decimal }
dd, blockquote { margin-left: 20px }
b, strong, th { font-weight: bold }
i, em, cite, var, dfn { font-style: italic }
u, ins { text-decoration: underline }
s, strike, del { text-decoration: line-through }
small { font-size: 12px }
big { font-size: 16px }
sub { vertical-align: sub; font-size: 11px }
sup { vertical-align: super; font-size: 11px }
pre, code, tt, kbd, samp { font-family: Noto Sans Mono, DejaVu Sans Mono, Liberation Mono }
pre { white-space: pre }
nobr { white-space: nowrap }
center { text-align: center }
hr { height: 1px; margin: 8px 0; background-color: edge }
a { color: accent; text-decoration: none; cursor: pointer }
a:hover { text-decoration: underline }
img, br { display: inline-block }
table { display: table; border-collapse: separate; border-spacing: 2px }
tr { display: table-row }
td, th { display: table-cell; vertical-align: middle; padding: 1px }
th { text-align: left }
thead, tbody, tfoot { display: table-row-group }
td[nowrap], th[nowrap] { white-space: nowrap }
caption { display: table-caption }
table[border="1"] td, table[border="1"] th { border: 1px solid edge }
table[cellpadding="6"] td, table[cellpadding="6"] th { padding: 6px }
)";

const char webStyle[] = R"(
body { margin: 8px; font-size: 16px; line-height: normal }
h1, h2, h3, h4, h5, h6 { line-height: normal }
h1 { font-size: 2em; margin: 21px 0 }
h2 { font-size: 1.5em; margin: 20px 0 }
h3 { font-size: 1.17em; margin: 18px 0 }
h4 { margin: 21px 0 }
h5 { font-size: 13px; margin: 22px 0 }
h6 { font-size: 11px; margin: 25px 0 }
p, ul, ol, dl, pre, blockquote { margin: 16px 0 }
ul, ol { padding-left: 40px }
dd, blockquote { margin-left: 40px }
small { font-size: 13px }
big { font-size: 19px }
.elementor-invisible, .wow { visibility: visible !important } /* until a script moves them in */
)";

struct Font
{
    QFont font;
    QFontMetrics metrics{font};
    mutable std::unordered_map<std::string, int> widths{}; // measuring is slow, and words come again
};

QRect rectOf(const litehtml::position &at) { return {at.x, at.y, at.width, at.height}; }
QColor colorOf(const litehtml::web_color &color) { return {color.red, color.green, color.blue, color.alpha}; }
QPainter &painterOf(litehtml::uint_ptr hdc) { return *reinterpret_cast<QPainter *>(hdc); }
const Font &fontOf(litehtml::uint_ptr font) { return *reinterpret_cast<Font *>(font); }

// The layout engine takes 600 and 700 for normal, but knows the word. And it throws at "@media (", as it is while somebody types it.
QString forLayoutEngine(QString css)
{
    static const QRegularExpression number("(font-weight\\s*:\\s*)[67]00", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression emptyQuery("(@media[^{};]{0,500}\\()(?=\\s*[,{])", QRegularExpression::CaseInsensitiveOption);
    return css.replace(number, "\\1bold").replace(emptyQuery, "\\1x");
}

// It reads "#0000" as black and "rgb(17 24 39 / 50%)" as transparent; changed like this it asks resolve_color() for them. And it doesn't know
// what stands in place of a missing variable, as in "rgba(13, 110, 253, var(--opacity, 1))". Of a background's words that it doesn't know each is
// its color, as in "#036 none repeat scroll 0 0" or "#036 url(a.jpg) center / cover", and the last one counts. A box "display: flex" has no background
// where its blocks stand, since it takes that for a part of a line. And before a rule it takes minutes, and gigabytes, for the markup of a long
// page, which all belongs to the style sheet while somebody types "<style>" above it.
QString withNewColors(QString css)
{
    static const QRegularExpression markup("</?[a-z][^(){}<>]*+>(?:[^{}*]++|\\*(?!/))*+(*SKIP)(?=\\{)", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression opacity("var\\(\\s*+--[^\\s(),;{}]++\\s*+,\\s*+([\\d.]++%?+)\\s*+\\)(?=\\s*+\\))");
    static const QRegularExpression boxes("(\\bdisplay\\s*+:\\s*+(?:inline-)?+)(?:flex|grid|flow-root)\\b", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression slash("\\brgba?(?=\\((?:[^()/;{}]++|\\([^()]*+\\))*+/)");
    static const QRegularExpression digits("(?<=[:\\s])(?=#(?:[\\da-f]{4}){1,2}\\s*+(?:[;}!\"'<]|$))", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression background(
        "(\\bbackground\\s*+:\\s*+)(#[\\da-f]++|(?:rgba?|hsla?|var)\\([^()]*+\\)|[a-z]++(?=\\s++(?:url\\(|none\\b)))"
        "(\\s(?:[^;{}()\"'!<>]|\\([^();]*+\\))++)(?=[;}\"'!]|$)", QRegularExpression::CaseInsensitiveOption);
    return css.replace(markup, "<").replace(boxes, "\\1block").replace(background, "\\1\\3 \\2 ").replace(opacity, "\\1").replace(slash, "RGB").replace(digits, "x");
}

// The layout engine never returns when a comment without an end, as it is while somebody types it, begins at a style sheet's second letter.
const QString SheetStart = QStringLiteral("  ");

QString withSafeStyles(QString html)
{
    static const QRegularExpression style(R"(<style(?=[\s/>])(?:"[^"]*"|'[^']*'|[^>])*+>\K)", QRegularExpression::CaseInsensitiveOption);
    return forLayoutEngine(html.replace(style, SheetStart));
}

// Nor does it return from variables that need each other, as in ":root { --font: var(--font) }". Browsers ignore these.
class Variables
{
public:
    QString withoutCircles(QString text)
    {
        static const QRegularExpression value("(?<![^\\s:;{}=\"'/])(--[^\\s:;{}=\"']++)\\s*+:([^;{}]*+)"), use("var\\(\\s*+([^\\s)]*+)");
        for (const QRegularExpressionMatch &set : value.globalMatch(text)) {
            const QString name = set.captured(1).toLower();
            for (const QRegularExpressionMatch &used : use.globalMatch(set.captured(2))) {
                if (const QString other = used.captured(1).toLower(); needs(other, name))
                    text[set.capturedStart(2) + used.capturedStart()] = u'V'; // "Var(" stands for nothing
                else
                    m_uses[name] += other;
            }
        }
        return text;
    }

private:
    bool needs(const QString &name, const QString &wanted) const
    {
        constexpr qsizetype Most = 1000; // no honest page has more, and others would take hours
        QSet<QString> all{name};
        for (QStringList open{name}; !open.isEmpty() && all.size() < Most && !all.contains(wanted);) {
            for (const QString &other : m_uses.value(open.takeLast())) {
                if (!all.contains(other))
                    open += other;
                all += other;
            }
        }
        return all.size() >= Most || all.contains(wanted);
    }

    QHash<QString, QSet<QString>> m_uses;
};

QString withModernStyles(const QString &html, Variables &variables)
{
    static const QRegularExpression styles("<style(?=[\\s/>])(?:=\\s*(?:\"[^\"]*\"|'[^']*')|[^>])*+>\\K.*?(?:</style|$)|"
                                           "\\sstyle\\s*+=\\s*+(?:\"[^\"]*+|'[^']*+|[^\\s>]*+)",
                                           QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    QString changed;
    qsizetype done = 0;
    for (const QRegularExpressionMatch &match : styles.globalMatch(html)) {
        changed.append(QStringView(html).mid(done, match.capturedStart() - done)).append(variables.withoutCircles(withNewColors(match.captured())));
        done = match.capturedEnd();
    }
    return changed.append(QStringView(html).mid(done));
}

// The HTML parser ends the program at some pages with foreign content, templates and lists, of which nothing is shown anyway.
// And it repeats all formats that are open in each new block.
QString withoutTraps(const QString &html)
{
    constexpr int MostFormats = 100;
    static const QRegularExpression markup("<!--(?:-?>|.*?(?:--!?>|$))|<(script|style|textarea|title)(?=[\\s/>]).*?(?:</\\1\\s*>|$)|(?<cdata><!\\[CDATA\\[)|"
        "<(?<end>/?)(?:(?<foreign>svg|math|select)|(?<template>template)|(?<format>b|big|code|em|font|i|s|small|strike|strong|tt|u))(?=[\\s/>])[^>]*>?",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    QList<std::pair<qsizetype, qsizetype>> cuts;
    const auto cut = [&](qsizetype from, qsizetype to) {
        while (!cuts.isEmpty() && cuts.last().first >= from)
            cuts.removeLast();
        cuts.emplaceBack(from, to);
    };
    QHash<QString, qsizetype> opened; // where foreign content begins; without an end only its tags go
    qsizetype hidden = 0;             // where the outermost template begins
    int templates = 0, formats = 0;
    for (const QRegularExpressionMatch &match : markup.globalMatch(html)) {
        const qsizetype from = match.capturedStart(), to = match.capturedEnd();
        const bool isEnd = !match.capturedView(u"end").isEmpty();
        if (match.hasCaptured(u"template")) {
            if (!isEnd && !templates++)
                hidden = from;
            else if (isEnd && templates && !--templates)
                cut(hidden, to);
            else
                cut(from, to);
        } else if (match.hasCaptured(u"foreign")) {
            const QString kind = match.captured(u"foreign").toLower();
            if (!isEnd && !opened.contains(kind) && !match.capturedView().endsWith(u"/>"))
                opened[kind] = from;
            cut(isEnd && opened.contains(kind) ? opened.take(kind) : from, to);
        } else if (match.hasCaptured(u"format")) {
            formats = std::max(formats + (isEnd ? -1 : 1), 0);
            if (!isEnd && formats > MostFormats)
                cut(from, to);
        } else if (match.hasCaptured(u"cdata")) {
            cut(from, to);
        }
    }
    if (templates)
        cut(hidden, html.size());
    QString clean;
    qsizetype done = 0;
    for (const auto &[from, to] : std::as_const(cuts)) {
        if (from >= done)
            clean.append(QStringView(html).mid(done, from - done)).append(u"<!---->"); // lest its neighbours become a tag
        done = std::max(done, to);
    }
    return clean.append(QStringView(html).mid(done));
}

// A mark is two letters that nobody uses, of fifteen bits each.
constexpr char32_t FirstMark = 0x100000;

const char *behindMark(const char *word)
{
    return word[0] == '\xF4' && word[4] == '\xF4' ? word + 8 : word;
}

int markOf(const std::string &word)
{
    const QList<uint> mark = QString::fromUtf8(word.data(), 8).toUcs4();
    return int((mark[0] & 0x7fff) << 15 | (mark[1] & 0x7fff));
}

// Behind a sign, if there is one after thirty letters.
QString withFolds(QString html)
{
    const QString letter = QStringLiteral("(?:(?:&(?:#?\\w+;)?|[^\\s<&])\\pM*+)");
    static const QRegularExpression longWord("(?:<(style|script|title)\\b.*?</\\1>|<[^>]*>)(*SKIP)(*FAIL)|((?:" + letter + "{30,44}?(?<=[-/?=;_.,])|" + letter
        + "{45})(?=[^\\s<]))", QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    return html.replace(longWord, u"\\2<wbr>"_qs);
}

// The file of an address in a local page or style sheet; empty when it isn't on this machine.
QString localFile(const QString &address, const QString &folder, const QString &root)
{
    if (address.startsWith("file:", Qt::CaseInsensitive))
        return QUrl(address).toLocalFile();
    if (address.contains("://") || address.startsWith("//"))
        return {};
    const QString path = QUrl::fromPercentEncoding(address.section('?', 0, 0).toUtf8()).replace('\\', '/');
    if (path.startsWith('/') && !root.isEmpty() && QFileInfo::exists(root + path))
        return QDir::cleanPath(root + path);
    return path.isEmpty() ? path : QDir::cleanPath(QDir(folder).absoluteFilePath(path));
}

struct TooLong {};

// Some pages of floating boxes would take the layout engine hours.
template<class Kind>
class Counted : public Kind
{
public:
    Counted(const litehtml::document::ptr &page, int &stepsLeft) : Kind(page), m_stepsLeft(stepsLeft) {}

    int render(int x, int y, int width, bool again) override
    {
        count();
        return Kind::render(x, y, width, again);
    }
    void get_line_left_right(int y, int otherwise, int &left, int &right) override
    {
        count();
        Kind::get_line_left_right(y, otherwise, left, right);
    }
    // What browsers keep over the page, as a menu, or a curtain until all is loaded, would cover its beginning for good. It gets room of its own.
    const char *get_style_property(const char *name, bool inherited, const char *otherwise) const override
    {
        static const std::set<std::string_view> places{"position", "left", "right", "top", "bottom", "height", "min-height"};
        if (!places.contains(name) || !covers())
            return Kind::get_style_property(name, inherited, otherwise);
        return strcmp(name, "position") ? otherwise : "relative";
    }
    bool is_floats_holder() const override { return Kind::is_floats_holder() || covers(); }

private:
    bool covers() const // or would, if browsers didn't hide it or put it beside the page
    {
        const auto style = [this](const char *name) { return std::string_view(Kind::get_style_property(name, !strcmp(name, "visibility"), "")); };
        return style("position") == "fixed" && style("visibility") != "hidden"
            && std::ranges::none_of(std::array{"left", "right", "top", "bottom"}, [&](const char *side) { return style(side).starts_with('-'); });
    }
    void count()
    {
        if (--m_stepsLeft < 0)
            throw TooLong();
    }

    int &m_stepsLeft;
};

// A cell that spans millions of columns makes them all. The cells of a page share what is left.
class Cell : public litehtml::el_td
{
public:
    Cell(const litehtml::document::ptr &page, int &spansLeft) : el_td(page), m_spansLeft(spansLeft) {}

    void set_attr(const char *name, const char *value) override
    {
        if (strcmp(name, "colspan") && strcmp(name, "rowspan"))
            return el_td::set_attr(name, value);
        const int more = std::clamp(atoi(value) - 1, 0, m_spansLeft);
        m_spansLeft -= more;
        el_td::set_attr(name, std::to_string(more + 1).c_str());
    }

private:
    int &m_spansLeft;
};

// The layout engine shares spare width among the columns that could do with more, and gives all to the last where none could.
class ReportCell : public litehtml::el_td
{
public:
    using el_td::el_td;
    int render(int x, int y, int width, bool again) override
    {
        const int needed = el_td::render(x, y, width, again);
        return needed + (needed < width); // it is asked what it needs at least, and at most
    }
};

// Reading a long table takes long; each row tells that it goes on.
class Row : public litehtml::el_tr
{
public:
    Row(const litehtml::document::ptr &page, const std::function<void()> &read) : el_tr(page), m_read(read) {}

    void apply_stylesheet(const litehtml::css &styles) override
    {
        m_read();
        el_tr::apply_stylesheet(styles);
    }
    void parse_styles(bool again) override
    {
        m_read();
        el_tr::parse_styles(again);
    }

private:
    const std::function<void()> &m_read;
};

// Is laid out that way, whatever the styles of the page want.
class Fixed : public litehtml::html_tag
{
public:
    Fixed(const litehtml::document::ptr &page, const char *display) : html_tag(page), m_display(display) {}

    const char *get_style_property(const char *name, bool inherited, const char *otherwise) const override
    {
        return strcmp(name, "display") ? html_tag::get_style_property(name, inherited, otherwise) : m_display;
    }

private:
    const char *const m_display;
};

// An element within too many others: what it holds goes into the last of these.
class TooDeep : public Fixed
{
public:
    TooDeep(const litehtml::document::ptr &page, const std::weak_ptr<litehtml::element> &holder) : Fixed(page, "none"), m_holder(holder) {}

    bool appendChild(const litehtml::element::ptr &child) override
    {
        const auto holder = std::dynamic_pointer_cast<html_tag>(m_holder.lock());
        return holder && holder->html_tag::appendChild(child); // a table itself would refuse texts
    }
    void apply_stylesheet(const litehtml::css &) override {} // what "::after" adds would go there, too, while the holder goes through its children

private:
    const std::weak_ptr<litehtml::element> m_holder;
};

// The layout engine tries the content of these several times, that of ten in each other thousands of times.
bool isTriedOften(const litehtml::element &element)
{
    const auto display = element.get_display();
    return display == litehtml::display_table || display == litehtml::display_inline_table || display == litehtml::display_inline_block
        || element.get_float() != litehtml::float_none;
}

enum class Direction { None, LeftToRight, RightToLeft };

Direction directionOf(const QString &word)
{
    for (const QChar letter : word) {
        if (letter.direction() == QChar::DirL)
            return Direction::LeftToRight;
        if (letter.direction() == QChar::DirR || letter.direction() == QChar::DirAL)
            return Direction::RightToLeft;
    }
    return Direction::None;
}

// Of a gradient the first one.
QColor newColor(const QString &text)
{
    static const QRegularExpression digits("^x#([\\da-f]+)$", QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression parts("\\b(rgb|hsl|ok)(?:a|lch|lab)?\\(\\s*([\\d.]+)(%?)(?:deg)?[\\s,]+(-?[\\d.]+)%?[\\s,]+(-?[\\d.]+)%?\\s*"
        "(?:[,/]\\s*([\\d.]+)(%?)\\s*)?\\)", QRegularExpression::CaseInsensitiveOption);
    if (const auto found = digits.match(text); found.hasMatch()) {
        QString each = found.captured(1);
        if (each.size() == 4)
            each = QString("%1%1%2%2%3%3%4%4").arg(each[0], each[1], each[2], each[3]);
        return QColor('#' + each.last(2) + each.first(6));
    }
    const auto found = parts.match(text);
    if (!found.hasMatch())
        return {};
    const auto part = [&](int index, double most) { return float(std::clamp(found.captured(index).toDouble() / most, 0.0, 1.0)); };
    const QString kind = found.captured(1).toLower();
    const float alpha = found.hasCaptured(6) ? part(6, found.capturedLength(7) ? 100 : 1) : 1;
    if (kind == "rgb")
        return QColor::fromRgbF(part(2, 255), part(4, 255), part(5, 255), alpha);
    if (kind == "hsl")
        return QColor::fromHslF(part(2, 360), part(4, 100), part(5, 100), alpha).toRgb();
    const float light = part(2, found.capturedLength(3) ? 100 : 1);
    return QColor::fromRgbF(light, light, light, alpha); // a grey as light as it
}

QPainterPath rounded(const QRectF &rect, const litehtml::border_radiuses &radius)
{
    QPainterPath path;
    path.addRoundedRect(rect, radius.top_left_x, radius.top_left_y);
    return path;
}

} // namespace

struct HtmlPage::Document final : litehtml::document_container
{
    PageSources from; // its folder may become another with the page's base,
    bool isFromWeb = false; // but a page of the web gets at no local file
    QSet<QString> sheets;
    Variables variables;
    int spansLeft = 1000;
    std::vector<std::weak_ptr<litehtml::element>> open; // while the page is read: those around the next one
    bool isMaking = false;
    int stepsLeft = INT_MAX; // less while it is laid out
    QString title;
    QSize window{800, 600};
    QPainter *painter = nullptr; // while drawing
    std::vector<std::pair<QRect, QColor>> grounds; // of a web page, in the order of drawing
    std::vector<QRect> clips;
    int paragraph = 0; // of the words collected now
    bool isAfterBlank = false; // so is the next word
    std::vector<std::weak_ptr<litehtml::element>> wordElements; // those of "::before" are made anew when the mouse comes
    QHash<std::pair<int, int>, int> moved; // words that start elsewhere than the layout engine thinks
    std::vector<QRect> turned; // the rows of such words
    mutable QHash<QString, QPixmap> pictures;
    litehtml::context context;
    litehtml::document::ptr page;

    // While pages are cut nothing is drawn: each keeps the steps that touch it.
    struct Cut
    {
        const std::vector<int> &breaks;
        std::vector<std::vector<Drawing>> steps;
        std::vector<QRect> clips{};
    } *cut = nullptr;

    template<class Step>
    void keep(const QRect &area, Step step)
    {
        const std::optional<QRect> clip = cut->clips.empty() ? std::nullopt : std::optional(cut->clips.back());
        const std::vector<int> &breaks = cut->breaks;
        const auto first = std::max<qsizetype>(0, std::ranges::upper_bound(breaks, area.top()) - breaks.begin() - 1);
        for (auto page = size_t(first); page < cut->steps.size() && breaks[page] <= area.bottom(); ++page) {
            cut->steps[page].push_back([=](QPainter &to) {
                const QRectF sheet = to.clipBoundingRect(); // a PDF file would keep what lies beside it
                if (area.right() < sheet.left() || area.left() > sheet.right())
                    return;
                if (clip) {
                    to.save();
                    to.setClipRect(*clip, Qt::IntersectClip);
                }
                step(litehtml::uint_ptr(&to));
                if (clip)
                    to.restore();
            });
        }
    }

    // What an address in the page stands for: a file, or an address of the web.
    QString placeOf(const QString &address, const QString &base) const
    {
        const QString file = isFromWeb || platform::isWebUrl(base) ? QString() : localFile(address, base, from.root);
        if (!file.isEmpty())
            return file;
        return platform::isWebUrl(base) ? QUrl(base).resolved(QUrl(address)).toString() : address.startsWith("//") ? "http:" + address : address;
    }
    QByteArray load(const QString &place) const
    {
        if (platform::isWebUrl(place))
            return from.web ? from.web(place) : QByteArray();
        if (isFromWeb)
            return {};
        const QString file = from.isWebPage || QFileInfo::exists(place) ? place : zqVaxoUtils::KeptPicture(place); // the logo of a report from a backup
        return QFileInfo(file).isFile() ? platform::readFile(file) : QByteArray(); // a device would never end
    }
    // An SVG picture is read with all files that it names; only the suite's own may be.
    QPixmap decoded(QByteArray data) const
    {
        static const QSet<QByteArray> harmless{"bmp", "gif", "ico", "jpeg", "png", "webp"};
        QBuffer buffer(&data);
        QImageReader reader(&buffer);
        return from.isWebPage && !harmless.contains(reader.format()) ? QPixmap() : QPixmap::fromImage(reader.read());
    }
    const QPixmap &picture(const char *address, const char *base)
    {
        const QString from = base && *base ? QString::fromUtf8(base) : this->from.folder, text = QString::fromUtf8(address);
        const auto found = pictures.constFind(from + '\n' + text);
        if (found != pictures.cend())
            return *found;
        QPixmap loaded;
        if (text.startsWith("data:", Qt::CaseInsensitive)) {
            const QByteArray data = text.section(',', 1).toUtf8();
            const bool base64 = text.section(',', 0, 0).endsWith(";base64", Qt::CaseInsensitive);
            loaded = decoded(base64 ? QByteArray::fromBase64(data) : QByteArray::fromPercentEncoding(data));
        } else {
            try {
                loaded = decoded(load(placeOf(text, from)));
            } catch (const Exception &) { // its place stays empty
            }
        }
        return *pictures.insert(from + '\n' + text, loaded);
    }

    litehtml::uint_ptr create_font(const char *names, int size, int weight, litehtml::font_style style, unsigned decoration,
        litehtml::font_metrics *metrics) override
    {
        QStringList families;
        for (const QString &family : QString::fromUtf8(names).split(','))
            families += family.trimmed().remove('"').remove('\'');
        QFont font;
        font.setFamilies(families << "Open Sans" << "Noto Sans");
        font.setPixelSize(std::max(size, 1));
        font.setWeight(weight == QFont::Bold ? QFont::DemiBold : QFont::Weight(weight)); // the suite's bold
        font.setItalic(style == litehtml::fontStyleItalic);
        font.setUnderline(decoration & litehtml::font_decoration_underline);
        font.setStrikeOut(decoration & litehtml::font_decoration_linethrough);
        auto made = new Font{font};
        metrics->height = made->metrics.height();
        metrics->ascent = made->metrics.ascent();
        metrics->descent = made->metrics.descent();
        metrics->x_height = made->metrics.xHeight();
        metrics->draw_spaces = decoration != 0;
        return litehtml::uint_ptr(made);
    }
    void delete_font(litehtml::uint_ptr font) override { delete &fontOf(font); }
    // A Chinese letter is a word of its own, and takes the mark before it. Behind a needless end tag a word just goes on.
    void split_text(const char *text, const std::function<void(const char *)> &onWord, const std::function<void(const char *)> &onSpace) override
    {
        if (!from.isWebPage)
            return document_container::split_text(text, onWord, onSpace);
        std::string rest;
        const auto split = [&](const char *word) {
            rest += word;
            for (size_t next; (next = rest.find('\xF4', behindMark(rest.c_str()) == rest.c_str() ? 1 : 8)) != std::string::npos; rest.erase(0, next))
                onWord(rest.substr(0, next).c_str());
            if (*behindMark(rest.c_str())) {
                onWord(rest.c_str());
                rest.clear();
            }
        };
        document_container::split_text(text, split, onSpace);
    }
    int text_width(const char *text, litehtml::uint_ptr font) override
    {
        text = behindMark(text);
        const auto [known, isNew] = fontOf(font).widths.try_emplace(text);
        if (isNew)
            known->second = fontOf(font).metrics.horizontalAdvance(QString::fromUtf8(text));
        return known->second;
    }
    // What is drawn so far at a place of a web page; invalid: a picture.
    QColor groundAt(QPoint place) const
    {
        const auto last = std::find_if(grounds.rbegin(), grounds.rend(), [&](const auto &ground) { return ground.first.contains(place); });
        return last == grounds.rend() ? QColor(Qt::white) : last->second;
    }
    void addGround(const QRect &box, const QColor &color, bool isPicture)
    {
        QColor ground = isPicture ? QColor() : color.alpha() == 255 ? color : groundAt(box.center());
        const auto mixed = [part = color.alphaF()](float below, float above) { return std::lerp(below, above, part); };
        if (ground.isValid())
            ground.setRgbF(mixed(ground.redF(), color.redF()), mixed(ground.greenF(), color.greenF()), mixed(ground.blueF(), color.blueF()));
        grounds.emplace_back(clips.empty() ? box : box & clips.back(), ground);
    }
    // A web page's text is seen also when its color is unknown, or lets a coloured background through, and where the background is missing
    // that it was chosen for: a gradient, a film, or what the layout engine doesn't know.
    QColor inkOf(const litehtml::web_color &color, const litehtml::position &at) const
    {
        constexpr int Least = 40;
        QColor ink = colorOf(color);
        if (!from.isWebPage)
            return ink;
        if (!color.alpha)
            ink = ink.rgb();
        const QColor ground = groundAt(rectOf(at).center());
        const bool isSeen = !ground.isValid() || std::abs(ink.red() - ground.red()) >= Least || std::abs(ink.green() - ground.green()) >= Least
            || std::abs(ink.blue() - ground.blue()) >= Least;
        return isSeen ? ink : QColor(qGray(ground.rgb()) < 128 ? Qt::white : Qt::black);
    }
    void draw_text(litehtml::uint_ptr hdc, const char *text, litehtml::uint_ptr font, litehtml::web_color color,
        const litehtml::position &at) override
    {
        text = behindMark(text);
        if (cut)
            return keep(rectOf(at), [=, this, word = std::string(text)](auto to) { draw_text(to, word.c_str(), font, color, at); });
        QPainter &to = painterOf(hdc);
        const bool isMoved = moved.contains({at.x, at.y});
        const QPoint start(moved.value({at.x, at.y}, at.x), at.y + fontOf(font).metrics.ascent());
        if (isMoved && to.paintEngine()->type() == QPaintEngine::Picture) { // Qt's print preview would turn brackets the wrong way
            QPainterPath word;
            word.addText(start, fontOf(font).font, QString::fromUtf8(text));
            to.save();
            to.setRenderHint(QPainter::Antialiasing);
            to.fillPath(word, inkOf(color, at));
            return to.restore();
        }
        to.setFont(fontOf(font).font);
        to.setPen(inkOf(color, at));
        to.setLayoutDirection(isMoved ? Qt::RightToLeft : Qt::LeftToRight);
        to.drawText(start, QString::fromUtf8(text));
    }
    int pt_to_px(int points) const override { return points * 96 / 72; }
    int get_default_font_size() const override { return 13; }
    const char *get_default_font_name() const override { return "Open Sans"; }

    void draw_list_marker(litehtml::uint_ptr hdc, const litehtml::list_marker &marker) override
    {
        if (cut)
            return keep(rectOf(marker.pos), [=, this](auto to) { draw_list_marker(to, marker); });
        QPainter &to = painterOf(hdc);
        if (!marker.image.empty()) {
            to.drawPixmap(rectOf(marker.pos), picture(marker.image.c_str(), marker.baseurl));
        } else if (marker.marker_type >= litehtml::list_style_type_armenian) {
            to.setFont(fontOf(marker.font).font);
            to.setPen(inkOf(marker.color, marker.pos));
            to.drawText(rectOf(marker.pos).adjusted(-40, 0, 0, 0), Qt::AlignRight | Qt::AlignTop | Qt::TextDontClip,
                QString::number(marker.index) + '.');
        } else {
            to.setPen(inkOf(marker.color, marker.pos));
            to.setBrush(marker.marker_type == litehtml::list_style_type_circle ? QColor(Qt::transparent) : inkOf(marker.color, marker.pos));
            if (marker.marker_type == litehtml::list_style_type_square)
                to.drawRect(rectOf(marker.pos));
            else
                to.drawEllipse(rectOf(marker.pos));
        }
    }
    void load_image(const char *, const char *, bool) override {}
    void get_image_size(const char *address, const char *base, litehtml::size &size) override
    {
        const QSize found = picture(address, base).size();
        size.width = found.width();
        size.height = found.height();
    }
    void draw_background(litehtml::uint_ptr hdc, const litehtml::background_paint &back) override
    {
        const QRect box = rectOf(back.clip_box);
        if (cut)
            return keep(box, [=, this](auto to) { draw_background(to, back); });
        QRegion shape = box;
        for (const QRect &row : turned) { // highlighted words take it along, and what stands beside such a row stays
            const QRect part(QPoint(std::max(box.left(), row.left()), box.top()), QPoint(std::min(box.right(), row.right()), box.bottom()));
            if (part.isValid() && part.width() < row.width() && box.top() <= row.center().y() && box.bottom() >= row.center().y())
                shape = shape - part + part.translated(row.left() + row.right() - part.left() - part.right(), 0);
        }
        if (const bool isPicture = !back.image.empty() && !picture(back.image.c_str(), back.baseurl.c_str()).isNull(); from.isWebPage && (isPicture || back.color.alpha))
            addGround(box, colorOf(back.color), isPicture);
        const QRect area = shape.boundingRect();
        QPainter &to = painterOf(hdc);
        to.save();
        to.setRenderHint(QPainter::Antialiasing);
        for (const QRect &piece : back.color.alpha ? shape : QRegion())
            to.fillPath(rounded(piece, back.border_radius), colorOf(back.color));
        if (!back.image.empty()) {
            const QPixmap &image = picture(back.image.c_str(), back.baseurl.c_str());
            QRect place(back.position_x, back.position_y, back.image_size.width, back.image_size.height);
            const bool acrossAll = back.repeat == litehtml::background_repeat_repeat || back.repeat == litehtml::background_repeat_repeat_x;
            const bool downAll = back.repeat == litehtml::background_repeat_repeat || back.repeat == litehtml::background_repeat_repeat_y;
            if (!image.isNull() && !place.isEmpty()) {
                const QPoint start = place.topLeft();
                if (acrossAll)
                    place.setLeft(area.left()), place.setRight(area.right());
                if (downAll)
                    place.setTop(area.top()), place.setBottom(area.bottom());
                to.setClipRect(area, Qt::IntersectClip);
                to.setRenderHint(QPainter::SmoothPixmapTransform);
                const QSize shown(back.image_size.width, back.image_size.height), dots = to.deviceTransform().mapRect(QRect({}, shown)).size();
                // Only ever made smaller: a page may ask for any size, and the painter enlarges no more than can be seen.
                const auto shrunk = [&](const QSize &size) {
                    const QSize smaller = size.expandedTo({1, 1}).boundedTo(image.size());
                    return smaller == image.size() ? image : image.scaled(smaller, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
                };
                if (acrossAll || downAll) {
                    QBrush tiles(shrunk(shown));
                    const QSizeF tile = tiles.texture().size();
                    tiles.setTransform(QTransform::fromTranslate(start.x(), start.y()).scale(shown.width() / tile.width(), shown.height() / tile.height()));
                    to.fillRect(place, tiles);
                } else { // a tile begins at the wrong place in a PDF; and paper has room for all of a picture's dots
                    to.drawPixmap(place, shrunk(dots));
                }
            }
        }
        to.restore();
    }
    void draw_borders(litehtml::uint_ptr hdc, const litehtml::borders &borders, const litehtml::position &at, bool) override
    {
        const QRect area = rectOf(at);
        const bool any = borders.top.width > 0 || borders.bottom.width > 0 || borders.left.width > 0 || borders.right.width > 0;
        if (!any)
            return;
        if (cut)
            return keep(area, [=, this](auto to) { draw_borders(to, borders, at, false); });
        QPainter &to = painterOf(hdc);
        if (borders.radius.top_left_x > 0 && borders.top.width > 0) {
            const qreal half = borders.top.width / 2.0;
            to.save();
            to.setRenderHint(QPainter::Antialiasing);
            to.strokePath(rounded(QRectF(area).adjusted(half, half, -half, -half), borders.radius),
                QPen(colorOf(borders.top.color), borders.top.width));
            to.restore();
            return;
        }
        const auto side = [&](const litehtml::border &border, const QRect &rect) {
            if (border.width <= 0 || border.style <= litehtml::border_style_hidden)
                return;
            const bool broken = border.style == litehtml::border_style_dotted || border.style == litehtml::border_style_dashed;
            to.fillRect(rect, QBrush(colorOf(border.color), broken ? Qt::Dense4Pattern : Qt::SolidPattern));
        };
        side(borders.top, {area.left(), area.top(), area.width(), borders.top.width});
        side(borders.bottom, {area.left(), area.bottom() + 1 - borders.bottom.width, area.width(), borders.bottom.width});
        side(borders.left, {area.left(), area.top(), borders.left.width, area.height()});
        side(borders.right, {area.right() + 1 - borders.right.width, area.top(), borders.right.width, area.height()});
    }
    void set_clip(const litehtml::position &at, const litehtml::border_radiuses &, bool, bool) override
    {
        if (cut)
            return cut->clips.push_back(cut->clips.empty() ? rectOf(at) : rectOf(at) & cut->clips.back());
        clips.push_back(clips.empty() ? rectOf(at) : rectOf(at) & clips.back());
        painter->save();
        painter->setClipRect(rectOf(at), Qt::IntersectClip);
    }
    void del_clip() override
    {
        if (cut)
            return cut->clips.pop_back();
        clips.pop_back();
        painter->restore();
    }

    void set_caption(const char *caption) override { title = QString::fromUtf8(caption); }
    void set_base_url(const char *address) override
    {
        const QString text = QString::fromUtf8(address);
        const QString base = placeOf(text, from.folder);
        if (platform::isWebUrl(base) ? isFromWeb || from.web : !isFromWeb && !base.isEmpty())
            from.folder = base;
    }
    void import_css(std::string &text, const std::string &address, std::string &base) override
    {
        try {
            constexpr int MostSheets = 100;
            const QString place = placeOf(QString::fromStdString(address), base.empty() ? from.folder : QString::fromStdString(base));
            if (sheets.contains(place) || sheets.size() == MostSheets) // they may import each other for ever
                return;
            sheets += place;
            text = (SheetStart + forLayoutEngine(variables.withoutCircles(withNewColors(QString::fromUtf8(load(place)))))).toStdString();
            base = (platform::isWebUrl(place) ? place : QFileInfo(place).path()).toStdString();
        } catch (const Exception &) { // a page without its style sheet can still be read
        }
    }
    void transform_text(std::string &text, litehtml::text_transform how) override
    {
        QString changed = QString::fromStdString(text);
        const int first = behindMark(text.c_str()) == text.c_str() ? 0 : 4;
        if (how == litehtml::text_transform_uppercase)
            changed = changed.toUpper();
        else if (how == litehtml::text_transform_lowercase)
            changed = changed.toLower();
        else if (how == litehtml::text_transform_capitalize && !changed.isEmpty())
            changed[first] = changed[first].toUpper();
        text = changed.toStdString();
    }
    std::string resolve_color(const std::string &name) const override
    {
        const QString text = QString::fromStdString(name);
        QColor color = newColor(text);
        if (!color.isValid())
            color = zqStSkins::HTMLToColor(text);
        // Lest a black background hide the page. Borders without a color have that of the text.
        if (!color.isValid() && from.isWebPage && !text.isEmpty() && text.compare(u"currentcolor", Qt::CaseInsensitive))
            color = Qt::transparent;
        if (color.isValid() && color.alpha() < 255)
            return QString("rgba(%1,%2,%3,%4)").arg(color.red()).arg(color.green()).arg(color.blue()).arg(color.alphaF()).toStdString();
        return color.isValid() ? color.name().toStdString() : std::string();
    }
    void get_client_rect(litehtml::position &client) const override { client = {0, 0, window.width(), window.height()}; }
    void get_media_features(litehtml::media_features &media) const override
    {
        media.type = from.isPaper ? litehtml::media_type_print : litehtml::media_type_screen;
        media.width = media.device_width = window.width();
        media.height = media.device_height = window.height();
        media.color = 8;
        media.resolution = 96;
    }
    void get_language(std::string &language, std::string &culture) const override
    {
        language = "en";
        culture.clear();
    }
    void link(const litehtml::document::ptr &, const litehtml::element::ptr &) override {}
    void on_anchor_click(const char *, const litehtml::element::ptr &) override {}
    void set_cursor(const char *) override {}
    litehtml::element::ptr create_element(const char *tag, const litehtml::string_map &attributes, const litehtml::document::ptr &page) override
    {
        constexpr size_t Deepest = 100;
        if (from.row && !strcmp(tag, "tr")) {
            try {
                from.row();
            } catch (const Abort &) { // the next call throws it; here the HTML parser's tree would never be freed
            }
            return std::make_shared<Row>(page, from.row);
        }
        if (!from.isWebPage)
            return strcmp(tag, "td") && strcmp(tag, "th") ? nullptr : std::make_shared<ReportCell>(page);
        if (isMaking)
            return nullptr;
        // An element gets its parent when it is complete.
        while (!open.empty() && (open.back().expired() || open.back().lock()->have_parent()))
            open.pop_back();
        static const std::set<std::string_view> holdNothing{"br", "hr", "img"};
        if (open.size() >= Deepest && !holdNothing.contains(tag))
            return std::make_shared<TooDeep>(page, open.back());
        litehtml::element::ptr made;
        if (open.empty()) {
            made = std::make_shared<Fixed>(page, "block") /* as a part of a table it would crash the engine */;
        } else if (attributes.contains("colspan") || attributes.contains("rowspan")) {
            made = std::make_shared<Cell>(page, spansLeft);
        } else {
            const QScopedValueRollback making(isMaking, true);
            made = page->create_element(tag, attributes);
            if (const auto &element = *made; typeid(element) == typeid(litehtml::html_tag))
                made = std::make_shared<Counted<litehtml::html_tag>>(page, stepsLeft);
            else if (typeid(element) == typeid(litehtml::el_div))
                made = std::make_shared<Counted<litehtml::el_div>>(page, stepsLeft);
        }
        open.push_back(made);
        return made;
    }

    void simplify();
    void count(litehtml::element &element, size_t depth, std::vector<double> &elements) const;
    void flatten(litehtml::element &element, size_t depth, size_t deepest) const;
    void collect(litehtml::element &element, int link, HtmlPage &result);
    void turnAround(std::vector<Word> &words);
};

// Makes blocks of what is nested too deeply to be laid out in a second or so.
void HtmlPage::Document::simplify()
{
    constexpr double MostTries = 500'000, Tries = 2.6;
    std::vector<double> elements; // by the number of such boxes around them
    count(*page->root(), 0, elements);
    const double all = std::accumulate(elements.begin(), elements.end(), 0.0);
    double tries = all, deeper = all, each = 1;
    for (size_t depth = 0; depth < elements.size(); ++depth, each *= Tries) {
        deeper -= elements[depth];
        tries += deeper * each * (Tries - 1);
        if (tries > MostTries)
            return flatten(*page->root(), 0, depth);
    }
}

void HtmlPage::Document::count(litehtml::element &element, size_t depth, std::vector<double> &elements) const
{
    depth += isTriedOften(element);
    elements.resize(std::max(elements.size(), depth + 1));
    ++elements[depth];
    for (size_t i = 0; i < element.get_children_count(); ++i)
        count(*element.get_child(int(i)), depth, elements);
}

void HtmlPage::Document::flatten(litehtml::element &element, size_t depth, size_t deepest) const
{
    if (!element.get_children_count())
        return;
    const bool isOften = isTriedOften(element);
    depth += isOften;
    if (depth > deepest && (isOften || element.get_display() > litehtml::display_table)) { // also its rows and cells
        element.add_style("display: block !important; float: none !important", {});
        element.parse_styles(true);
    }
    for (size_t i = 0; i < element.get_children_count(); ++i)
        flatten(*element.get_child(int(i)), depth, deepest);
}

// The layout engine puts all words from left to right; Hebrew and Arabic ones change places, and their commas and quotes the side.
void HtmlPage::Document::turnAround(std::vector<Word> &words)
{
    moved.clear();
    turned.clear();
    for (size_t first = 0; first < words.size(); ++first) {
        if (directionOf(words[first].text) != Direction::RightToLeft)
            continue;
        size_t last = first;
        for (size_t i = first + 1; i < words.size(); ++i) {
            const QRect &before = words[i - 1].rect, &rect = words[i].rect;
            const Direction direction = directionOf(words[i].text);
            if (rect.left() != before.right() + 1 || rect.top() > before.bottom() || direction == Direction::LeftToRight
                || words[i].paragraph != words[first].paragraph)
                break;
            const bool isNumber = std::ranges::any_of(words[i].text, [](QChar c) { return c.isDigit(); });
            if (direction == Direction::RightToLeft || isNumber) // the year of a date goes along
                last = i;
        }
        if (last == first)
            continue;
        const int edges = words[first].rect.left() + words[last].rect.right();
        turned.push_back(words[first].rect | words[last].rect);
        for (size_t i = first; i <= last; ++i) {
            QRect &rect = words[i].rect;
            const int left = edges - rect.right();
            moved[{rect.left(), rect.top()}] = left;
            rect.moveLeft(left);
            words[i].direction = Qt::RightToLeft;
        }
        first = last;
    }
}

// With the room around its texts and the line above. That below may be the next row's.
static QRect outlineOf(const litehtml::element &row)
{
    QRect outline;
    for (size_t i = 0; i < row.get_children_count(); ++i) {
        const auto cell = row.get_child(int(i));
        if (cell->get_display() != litehtml::display_table_cell)
            continue;
        litehtml::position room = cell->get_placement();
        room += cell->get_paddings();
        outline |= rectOf(room).adjusted(0, -cell->border_top(), 0, 0);
    }
    return outline;
}

void HtmlPage::Captions::end(std::span<const Word> rows)
{
    tableEnd = rows.back().rect.bottom();
    const auto next = std::ranges::find_if(rows, [&](const Word &row) { return row.rect.top() > rect.bottom(); });
    if (next != rows.end())
        rect.setBottom(next->rect.top() - 1);
}

void HtmlPage::Document::collect(litehtml::element &element, int link, HtmlPage &result)
{
    if (element.get_display() == litehtml::display_none)
        return;
    if (const char *address = element.get_attr("href"); address && !strcmp(element.get_tagName(), "a")) {
        link = int(result.m_links.size());
        result.m_links.push_back(QString::fromUtf8(address));
    }
    const size_t first = result.m_words.size(), firstRow = result.m_rows.size(), firstCaptions = result.m_captions.size();
    const std::string_view tag = element.get_tagName();
    const bool staysTogether = (tag == "br" || tag == "tr") && !strcmp(element.get_style_property("break-after", false, ""), "avoid");
    const bool isParagraph = element.is_break() ? !staysTogether : element.get_display() != litehtml::display_inline
        && element.get_display() != litehtml::display_inline_text && !element.is_replaced();
    paragraph += isParagraph;
    for (size_t i = 0; i < element.get_children_count(); ++i)
        collect(*element.get_child(int(i)), link, result);
    paragraph += isParagraph;
    const auto rows = std::span(result.m_rows).subspan(firstRow);
    if (element.get_display() == litehtml::display_table_cell)
        result.m_columns.insert(element.get_placement().x - element.get_paddings().left);
    if (tag == "tr")
        result.m_rows.push_back({outlineOf(element)});
    else if (tag == "thead" && !rows.empty())
        result.m_captions.push_back({rows.front().rect | rows.back().rect});
    else if (tag == "table" && result.m_captions.size() > firstCaptions && !result.m_captions[firstCaptions].tableEnd)
        result.m_captions[firstCaptions].end(rows);
    const bool isGroup = tag == "tr" && staysTogether;
    if (isGroup)
        result.m_rows.back().isHeading = true;
    if (isGroup || tag == "th" || (tag.size() == 2 && tag[0] == 'h' && tag[1] >= '1' && tag[1] <= '6')) {
        for (size_t i = first; i < result.m_words.size(); ++i)
            result.m_words[i].isHeading = true;
    }
    isAfterBlank |= element.is_white_space() || (element.is_break() && staysTogether);
    if (element.get_children_count() || element.skip() || element.is_break() || element.is_comment())
        return;
    std::string text;
    element.get_text(text);
    const char *shown = behindMark(text.c_str());
    const QRect rect = rectOf(element.get_placement());
    if (rect.isEmpty() || (!*shown && !element.is_replaced()))
        return;
    result.m_words.push_back({rect, QString::fromUtf8(shown).replace('\n', ' '), fontOf(element.get_font()).font, link, paragraph,
                              std::exchange(isAfterBlank, false), Qt::LeftToRight, false, shown == text.c_str() ? -1 : markOf(text)});
    wordElements.push_back(element.shared_from_this());
}

QString MarkOfWord(int number)
{
    const char32_t mark[] = {FirstMark + (char32_t(number) >> 15), FirstMark + (char32_t(number) & 0x7fff)};
    return QString::fromUcs4(mark, 2);
}

QString ReadHtmlFile(const QString &fileName)
{
    zqUTF::THtmlEncoding page(65001);
    page.SetReplaceCharset(false);
    page.HtmlPageToUnicode(platform::readFile(fileName));
    return page.GetUnicodeData();
}

QString WithInterfaceStyle(QString html)
{
    return html.replace("%ZUZ_UI_CSS_STYLE_FILE%", zqVaxoUtils::GetUICSSFilename(true), Qt::CaseInsensitive);
}

HtmlPage::HtmlPage(const QString &html, const PageSources &sources)
{
    read(html, sources);
}

void HtmlPage::read(const QString &html, const PageSources &sources)
{
    m_document = std::make_unique<Document>();
    m_document->from = sources;
    m_document->isFromWeb = platform::isWebUrl(sources.folder);
    m_document->context.load_master_stylesheet((QByteArray(defaultStyle) + (sources.isWebPage ? webStyle : "")).constData());
    QString shown = sources.isWebPage ? withoutTraps(html) : sources.isPaper ? withFolds(html) : html;
    if (sources.isWebPage || html.contains(u"var(")) // a report's thousands of cells have none
        shown = withModernStyles(shown, m_document->variables);
    m_document->page = litehtml::document::createFromUTF8(withSafeStyles(shown).toUtf8().constData(), m_document.get(), &m_document->context);
    m_document->from.row = [] {};
}

HtmlPage::~HtmlPage()
{
    m_document->page.reset(); // gives its fonts back to the container
}

QSize HtmlPage::layOut(int width)
{
    if (m_size.isValid() && m_document->window.width() == width)
        return m_size;
    m_document->window.setWidth(width);
    m_document->page->media_changed();
    if (m_document->from.isWebPage)
        m_document->simplify();
    try {
        const QScopedValueRollback limited(m_document->stepsLeft, 5'000'000); // long pages of the web take 200,000
        m_document->page->render(width);
    } catch (const TooLong &) {
        m_document->page.reset();
        read("<p>" + tr("This page is too complicated for the preview. A web browser shows it."), {.folder = {}, .isWebPage = true});
        return layOut(width);
    }
    m_words.clear();
    m_document->wordElements.clear();
    m_rows.clear();
    m_captions.clear();
    m_columns.clear();
    m_links.clear();
    m_document->collect(*m_document->page->root(), -1, *this);
    m_document->turnAround(m_words);
    return m_size = {m_document->page->width(), m_document->page->height()};
}

void HtmlPage::draw(QPainter &painter, const QRect &part) const
{
    const litehtml::position clip(part.x(), part.y(), part.width(), part.height());
    m_document->painter = &painter;
    m_document->grounds.clear();
    m_document->clips.clear();
    painter.save();
    m_document->page->draw(litehtml::uint_ptr(&painter), 0, 0, &clip);
    painter.restore();
}

// Texts for those who listen to the page have a dot of room, or stand left of it or above. Tables and their rows cut nothing off.
QRect HtmlPage::seenPart(int word) const
{
    QRect part = m_words[size_t(word)].rect & QRect(0, 0, INT_MAX, INT_MAX);
    litehtml::element::ptr around = m_document->wordElements[size_t(word)].lock();
    for (; around && part.width() > 1 && part.height() > 1; around = around->parent()) {
        if (around->get_visibility() != litehtml::visibility_visible)
            return {};
        const auto display = around->get_display();
        const bool isTable = display == litehtml::display_table || display == litehtml::display_inline_table || display > litehtml::display_table_cell;
        if (around->get_overflow() > litehtml::overflow_visible && !isTable)
            part &= rectOf(around->get_placement());
    }
    return around ? QRect() : part;
}

int HtmlPage::anchor(const QString &name) const
{
    for (const char *attribute : {"id", "name"}) {
        for (const auto &element : m_document->page->root()->select_all(QString("[%1]").arg(attribute).toStdString())) {
            if (name == QString::fromUtf8(element->get_attr(attribute)))
                return element->get_placement().y;
        }
    }
    return -1;
}

const QString &HtmlPage::title() const
{
    return m_document->title;
}

bool HtmlPage::hover(QPoint point)
{
    litehtml::position::vector changed;
    return m_document->page->on_mouse_over(point.x(), point.y(), point.x(), point.y(), changed);
}

std::vector<int> HtmlPage::pageBreaks(int height) const
{
    const auto topOf = [](const Word *word) { return word->rect.top(); };
    std::vector<const Word *> words;
    for (const Word &word : m_words)
        words.push_back(&word);
    for (const Word &row : m_rows) {
        if (row.rect.height() <= height / 4)
            words.push_back(&row);
    }
    std::ranges::sort(words, {}, topOf);
    int end = words.empty() ? m_size.height() : 0; // what follows the last of them is margins, which take no further sheet
    for (const Word *word : words)
        end = std::max(end, word->rect.bottom() + 1);
    std::vector<int> breaks{0};
    int room = height;
    for (; breaks.back() + room < end; room = height - captionsAt(breaks.back(), height).height()) {
        const int top = breaks.back();
        const auto breakWith = [&](bool movesHeadings) {
            int bottom = top + room;
            // Upwards, since a word that moves the break may bring it into another.
            const auto below = std::ranges::lower_bound(words, bottom, {}, topOf);
            bool isLast = true;
            for (auto word = std::make_reverse_iterator(below); word != words.rend() && topOf(*word) > top; ++word) {
                isLast = (*word)->rect.bottom() >= bottom || (isLast && movesHeadings && (*word)->isHeading);
                if (isLast) // it goes to the next page, and so does all that begins below
                    bottom = topOf(*word);
            }
            return bottom;
        };
        const int bottom = breakWith(true), withHeadings = breakWith(false);
        // Half a page of them are no headings of what follows, but a list, as of keywords without a chart.
        breaks.push_back(withHeadings - bottom > height / 2 ? withHeadings : bottom);
    }
    breaks.push_back(std::min(breaks.back() + room, m_size.height()));
    return breaks;
}

std::vector<int> HtmlPage::columnBreaks(int width) const
{
    int end = 0;
    for (const Word &word : m_words)
        end = std::max(end, word.rect.right() + 1);
    std::vector<int> breaks{0};
    while (breaks.back() + width < end) {
        const auto next = m_columns.upper_bound(breaks.back() + width);
        const int column = next == m_columns.begin() ? 0 : *std::prev(next);
        breaks.push_back(column > breaks.back() ? column : breaks.back() + width);
    }
    breaks.push_back(breaks.back() + width);
    return breaks;
}

QRect HtmlPage::captionsAt(int top, int height) const
{
    const auto goesOn = [&](const Captions &captions) {
        return captions.rect.bottom() < top && top < captions.tableEnd && captions.rect.height() <= height / 4;
    };
    const auto found = std::ranges::find_if(m_captions, goesOn);
    return found == m_captions.end() ? QRect() : found->rect;
}

std::vector<HtmlPage::Drawing> HtmlPage::pages(const std::vector<int> &breaks) const
{
    Document::Cut cut{breaks, std::vector<std::vector<Drawing>>(breaks.size() - 1)};
    const litehtml::position all(0, 0, std::max(m_size.width(), m_document->window.width()), breaks.back());
    {
        const QScopedValueRollback cutting(m_document->cut, &cut);
        m_document->page->draw(0, 0, 0, &all);
    }
    std::vector<Drawing> pages;
    for (std::vector<Drawing> &steps : cut.steps) {
        pages.push_back([steps = std::move(steps)](QPainter &painter) {
            for (const Drawing &step : steps)
                step(painter);
        });
    }
    return pages;
}

} // namespace zqHtmlPreview
