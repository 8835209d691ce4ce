/*
 * Walks the page's tree from the root down and keeps the first text that has the colour of its
 * background and the first that its own element makes tiny. A Search sorts the style sheet rules
 * once by what their last step asks for; then visitChildren() works out the styles of a node's
 * children before it goes into them, for one lifted child puts the background of the others in
 * doubt. Colours go down by value, while the path of open elements is shared and must be pushed
 * and popped in pairs. An unknown colour is not reported.
 */
#include "Gradecore/HiddenText.h"
#include "Gradecore/CssPars.h"
#include "zqwtool/Uwordtool.h"
#include <QRegularExpression>

using namespace JXHtmlLib;
using namespace Qt::StringLiterals;

namespace Gradecore {

namespace {

using enum TCSSDeclaration::Property;
// visitChildren() calls itself for each level, so this bounds the stack. Texts with up to 256
// elements around them are checked, deeper ones are passed over.
constexpr size_t DeepestElement = 256;

struct Element
{
    QString name;
    QStringView id;
    QStringList classes;

    explicit Element(const TjxWideTagNode &node)
        : name(node.Name.toString().toLower()), id(node.GetParam(u"id")),
          classes(node.GetParam(u"class").toString().simplified().split(u' ', Qt::SkipEmptyParts))
    {
    }
    bool fits(const TCSSStep &step) const
    {
        return (step.TagName.isEmpty() || step.TagName == name) && (step.Id.isEmpty() || step.Id == id)
            && std::ranges::all_of(step.Classes, [&](const QString &wanted) { return classes.contains(wanted); });
    }
};

struct Value
{
    quint32 value = 0;
    const void *rule = nullptr; // where it stands; none: nowhere
    // Below every weight that styleOf() works out, the lowest of which is 0.
    qint64 weight = -1;
};
using Style = std::array<Value, TCSSDeclaration::PropertyCount>; // what is said of the element itself

struct Colors
{
    Value text{0x000000}, background{0xFFFFFF};
};

class Search
{
public:
    Search(const TCSSParser &styles, const TStopCheck &stopped);
    void visitChildren(const TjxWideTagNode &node, Colors colors, const Style &own);
    THiddenTexts found;

private:
    // NotHere: the element itself doesn't fit, a higher one may. NotAbove: it fits, but what the
    // selector wants around it isn't there, and higher up there are still fewer elements to find
    // it in.
    enum Match { Yes, NotHere, NotAbove };
    Match matches(const std::vector<TCSSStep> &selector, size_t steps, size_t depth) const;
    Style styleOf(const TjxWideTagNode &node) const; // the last element of the path
    void check(const TjxWideTagNode &text, const Colors &colors, const Style &own);
    static Colors colorsOf(const TjxWideTagNode &node, const Style &style, Colors around);

    const TCSSParser &m_styles;
    const TStopCheck &m_stopped;
    QHash<QString, std::vector<size_t>> m_rules; // by something that the element must have: "#id", ".class", "tag" or nothing
    std::vector<Element> m_path;
};

Search::Search(const TCSSParser &styles, const TStopCheck &stopped) : m_styles(styles), m_stopped(stopped)
{
    for (size_t i = 0; i < styles.Classes.size(); ++i) {
        // Needs at least one step in each selector. The last step is about the element itself:
        // "div .note" goes under ".note", "ul > li" under "li". Elements then try a few rules
        // instead of all.
        const TCSSStep &last = styles.Classes[i].Selector.back();
        m_rules[!last.Id.isEmpty() ? u'#' + last.Id : !last.Classes.isEmpty() ? u'.' + last.Classes[0] : last.TagName].push_back(i);
    }
}

// The first steps of a selector against the first elements of the path. "NotAbove" spares the callers their further tries.
Search::Match Search::matches(const std::vector<TCSSStep> &selector, size_t steps, size_t depth) const
{
    const TCSSStep &step = selector[steps - 1];
    if (!m_path[depth - 1].fits(step))
        return NotHere;
    if (steps == 1)
        return Yes;
    while (--depth > 0) {
        // For "a > b c" a "b" whose parent is no "a" gives NotHere, so the search for "c" goes on
        // with the next "b" further up. Without IsChild the loop tries each ancestor in turn.
        const Match above = matches(selector, steps - 1, depth);
        if (above != NotHere || step.IsChild)
            return above;
    }
    return NotAbove;
}

Style Search::styleOf(const TjxWideTagNode &node) const
{
    Style style;
    const auto apply = [&](const TCSSDeclarations &declarations, const void *rule, qint64 weight) {
        for (const TCSSDeclaration &declaration : declarations) {
            // Bit 62 is for important declarations, bit 61 for the style attribute, bits 32 to 59
            // for the specificity and the low ones for the rule's number. Of two rules with equal
            // specificity number 4 beats number 3, in whatever order they are tried.
            const qint64 its = weight | qint64(declaration.Important) << 62;
            if (its >= style[declaration.Name].weight)
                style[declaration.Name] = {declaration.Value, rule, its};
        }
    };
    const auto attribute = [&](TCSSDeclaration::Property property, QStringView name) {
        // Unreadable colours count as unknown. The weight stays -1, so even the weakest rule
        // replaces an attribute.
        if (const QStringView text = node.GetParam(name); !text.isEmpty())
            style[property] = {property == BackgroundImage ? 1 : ColorToInt(text).value_or(UnknownColor), &node};
    };
    attribute(Color, node.Is(u"body") ? u"text" : u"color");
    attribute(Background, u"bgcolor");
    attribute(BackgroundImage, u"background");

    const auto tryRules = [&](const QString &key) {
        const auto rules = m_rules.constFind(key);
        if (rules == m_rules.cend())
            return;
        for (const size_t number : *rules) {
            const TCSSClassItem &rule = m_styles.Classes[number];
            if (matches(rule.Selector, rule.Selector.size(), m_path.size()) == Yes)
                apply(rule.Declarations, &rule, qint64(rule.Specificity & 0xFFFFFFF) << 32 | qint64(number));
        }
    };
    const Element &element = m_path.back();
    tryRules({});
    tryRules(element.name);
    tryRules(u'#' + element.id.toString());
    for (const QString &name : element.classes)
        tryRules(u'.' + name);
    apply(ParseDeclarations(node.GetParam(u"style")), &node, qint64(1) << 61);
    return style;
}

// Scripts show what is hidden, and fetch backgrounds late: from "data-bg", "data-background", "data-image-src" and others.
static bool waitsForScript(const TjxWideTagNode &node)
{
    static const QRegularExpression picture(uR"(\.(jpe?g|png|webp|avif|gif|svg)\b)"_s, QRegularExpression::CaseInsensitiveOption);
    return std::ranges::any_of(node.Params, [](const TjxWideParam &param) {
        return param.Name.compare(u"hidden", Qt::CaseInsensitive) == 0
            || (param.Name.startsWith(u"data-", Qt::CaseInsensitive) && picture.match(param.Value).hasMatch());
    });
}

Colors Search::colorsOf(const TjxWideTagNode &node, const Style &style, Colors around)
{
    // Browsers give some elements colors of their own, and a lifted one lies on who knows what.
    const bool isControl = node.Is(u"button") || node.Is(u"select") || node.Is(u"textarea") || node.Is(u"mark") || node.Is(u"dialog");
    if (isControl || node.Is(u"a"))
        around.text = {UnknownColor};
    if (isControl || style[Lifted].value)
        around.background = {UnknownColor};
    // Order matters: what the element declares goes over the guesses above, and a picture below
    // goes over any declared background, since the text may lie on it. InheritedColor leaves the
    // value of the surroundings.
    if (style[Color].rule && style[Color].value != InheritedColor)
        around.text = style[Color];
    if (style[Background].rule && style[Background].value != InheritedColor)
        around.background = style[Background];
    if (style[BackgroundImage].value || style[Outline].value || waitsForScript(node))
        around.background = {UnknownColor};
    return around;
}

void Search::check(const TjxWideTagNode &text, const Colors &colors, const Style &own)
{
    // With colours in doubt, text and background must come from the same rule, as in "color: #fff;
    // background: #fff"; two rules may not be in force together.
    const bool isSure = !m_styles.ColorsInDoubt || colors.text.rule == colors.background.rule;
    const bool isHidden = !found.SameColour && isSure && colors.text.value == colors.background.value && colors.text.value != UnknownColor
        && std::ranges::none_of(m_path, [](const Element &element) { return element.name == u"a"; });
    const bool isTiny = !found.Tiny && own[Tiny].value && m_path.back().name != u"button"; // there an icon stands for its words
    if (!isHidden && !isTiny)
        return;
    const QString words = zqwtool::PrepareText(text.Text.toString());
    // Signs and blanks alone hide nothing; the search goes on for a text with words.
    if (zqwtool::GetWordCnt(words) == 0)
        return;
    if (isHidden)
        found.SameColour = {words, m_path.back().name};
    if (isTiny)
        found.Tiny = {words, m_path.back().name};
}

void Search::visitChildren(const TjxWideTagNode &node, Colors colors, const Style &own)
{
    if (m_path.size() > DeepestElement || (m_stopped && m_stopped()))
        return;
    std::vector<Style> styles;
    bool hasLayer = false;
    for (const TjxWideTagNode *child = node.FirstChild(); child; child = child->Next()) {
        if (child->NodeType != ntElement)
            continue;
        m_path.emplace_back(*child);
        styles.push_back(styleOf(*child));
        m_path.pop_back();
        const bool isPicture = child->Is(u"img") || child->Is(u"video") || child->Is(u"canvas") || child->Is(u"picture");
        hasLayer |= styles.back()[Lifted].value && (isPicture || !node.Is(u"body")); // there it is a bar or a notice
    }
    if (hasLayer) // most often a picture behind the others
        colors.background = {UnknownColor};

    auto style = styles.cbegin();
    for (const TjxWideTagNode *child = node.FirstChild(); child; child = child->Next()) {
        // check() needs an element around the text; what lies directly in the root has none.
        if (child->NodeType == ntPCData && !m_path.empty())
            check(*child, colors, own);
        if (child->NodeType != ntElement)
            continue;
        if (!child->Is(u"svg")) { // has its own units and fills
            m_path.emplace_back(*child);
            visitChildren(*child, colorsOf(*child, *style, colors), *style);
            m_path.pop_back();
        }
        // Stepped for a skipped svg as well, or the elements after it would get their neighbour's
        // style.
        ++style;
    }
}

} // namespace

THiddenTexts FindHiddenText(const TjxWideTagNode &root, const TCSSParser &styles, const TStopCheck &stopped)
{
    Search search(styles, stopped);
    search.visitChildren(root, {}, {});
    return search.found;
}

} // namespace Gradecore
