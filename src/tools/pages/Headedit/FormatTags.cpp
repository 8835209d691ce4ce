/*
 * Tells whether a part of a page's source is formatted by a tag, and works out how to put that tag
 * around the part or take it out. elementsOf() finds the tag's elements with a regular expression,
 * and the other functions reason with their offsets. ToggleFormatTag() leaves the page alone and
 * returns the change for the caller to apply.
 */
#include "Headedit/FormatTags.h"
#include <QRegularExpression>

namespace Headedit {

namespace {

struct Element // places in the page; beyond its end for what has no end tag
{
    int from, inner, innerEnd, to;
    bool isPlain; // has no attributes

    // For a b element around a single letter at the page's start, inner is 3, innerEnd 4 and to 8,
    // so it holds the places 3 to 7.
    bool holds(int place) const { return inner <= place && place < to; }
};

// By the tags that end no later than that.
std::vector<Element> elementsOf(const QString &page, const QString &tag, int last = INT_MAX)
{
    // Comments are matched as a whole, so that tags within them don't count. After the name a
    // space or the closing sign must follow, or "b" would find "br" and "body".
    const QRegularExpression tags("<!--.*?-->|<(/?)" + tag + "(\\s[^<>]*)?>",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    std::vector<Element> elements;
    std::vector<size_t> open;
    for (auto matches = tags.globalMatch(page); matches.hasNext();) {
        const QRegularExpressionMatch match = matches.next();
        // One more than the page's length, so that an element without an end tag holds even the
        // place at the very end.
        const int from = int(match.capturedStart()), to = int(match.capturedEnd()), beyond = int(page.size()) + 1;
        if (to > last)
            break;
        if (match.captured().startsWith("<!--"))
            continue;
        if (!match.capturedLength(1)) {
            open.push_back(elements.size());
            elements.push_back({from, to, beyond, beyond, !match.capturedLength(2)});
        } else if (open.empty()) {
            // An end tag without a start becomes an element with an empty start and no content,
            // which can be removed like any other.
            elements.push_back({from, from, from, to, true});
        } else {
            elements[open.back()].innerEnd = from;
            elements[open.back()].to = to;
            open.pop_back();
        }
    }
    return elements;
}

bool isInside(const QString &page, const QString &tag, int place)
{
    // Tags that end after the place aren't read, so an element still open there has its end beyond
    // the page and holds it.
    return std::ranges::any_of(elementsOf(page, tag, place), [place](const Element &each) { return each.holds(place); });
}

} // namespace

bool IsFormatTagAt(const QString &page, const QString &tag, int from, int to)
{
    const QString open = '<' + tag + '>', close = "</" + tag + '>';
    // A part selected together with its tags counts as formatted: 0 to 8 around a b element with
    // one letter becomes 3 to 4.
    if (to > from && QStringView(page).mid(from).startsWith(open, Qt::CaseInsensitive))
        from += int(open.size());
    if (to > from && QStringView(page).left(to).endsWith(close, Qt::CaseInsensitive))
        to -= int(close.size());
    return isInside(page, tag, from) || isInside(page, tag, to);
}

QString InEachCell(QString text, const QString &open, const QString &close)
{
    // Table tags in a row, with the space around them, count as one border. The caller adds the
    // outermost tags himself.
    static const QRegularExpression border("(?<!\\s)((?:\\s*</?(?:table|caption|colgroup|col|thead|tbody|tfoot|tr|td|th)\\b[^<>]*>)+\\s*)",
        QRegularExpression::CaseInsensitiveOption);
    return text.replace(border, close + "\\1" + open);
}

TextChange ToggleFormatTag(const QString &page, const QString &tag, int from, int to, bool wanted)
{
    const std::vector<Element> elements = elementsOf(page, tag);
    // One with attributes may be an icon, and goes only with the letters that it formats.
    const auto goes = [wanted](const Element &each) { return each.isPlain || (!wanted && each.inner < each.innerEnd); };
    const auto extend = [&](int &place, int Element::*edge, int Element::*other) {
        const auto beside = std::ranges::find_if(elements, [&](const Element &each) { return each.*edge == place && goes(each); });
        if (beside != elements.end())
            place = (*beside).*other;
    };
    // Takes in tags that touch the part, so that neighbours merge. If "x" is bold at 3 to 4, its
    // end tag ends at 8 and "y" at 8 to 9 shall be bold, then `from` moves to 4, the end tag
    // becomes needless and a new one follows "y": one element holds "xy".
    extend(from, &Element::inner, &Element::from);
    extend(from, &Element::to, &Element::innerEnd);
    extend(to, &Element::from, &Element::inner);
    extend(to, &Element::innerEnd, &Element::to);

    QString text = page.mid(from, to - from), open = '<' + tag + '>';
    const QString close = "</" + tag + '>';
    std::vector<std::pair<int, int>> needless;
    bool before = false, after = false;
    for (const Element &each : elements) {
        before |= each.holds(from);
        after |= each.holds(to);
        if (!goes(each) && from <= each.from && each.to <= to)
            continue;
        if (from <= each.from && each.inner <= to)
            needless.emplace_back(each.from, each.inner);
        if (from <= each.innerEnd && each.to <= to)
            needless.emplace_back(each.innerEnd, each.to);
    }
    // From back to front, so that the offsets of what is still to be removed stay valid.
    std::ranges::sort(needless, std::greater());
    for (const auto &[start, end] : needless)
        text.remove(start - from, end - start);
    if (wanted)
        text = InEachCell(text, open, close);

    const int letters = int(text.size());
    // A tag is needed only where the state changes at the edge: a start tag when formatting begins
    // outside an element, an end tag when it is taken away inside one.
    const QString start = wanted == before ? QString() : wanted ? open : close;
    for (const Element &each : elements) {
        // The element around the end is opened again with its own attributes. The last match is
        // the innermost, as the list is in the order of the start tags.
        if (each.holds(to) && !each.isPlain)
            open = page.mid(each.from, each.inner - each.from);
    }
    const QString end = wanted == after ? QString() : wanted ? close : open;
    const int first = from + int(start.size());
    return {from, to - from, start + text + end, first, first + letters};
}

} // namespace Headedit
