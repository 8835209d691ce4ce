#include "zqUTF/ServerCode.h"
#include <QRegularExpression>
#include <map>
#include <vector>

namespace zqUTF {

namespace {

struct Code
{
    qsizetype from, to;
};

// What looks like an end in one of PHP's strings and long comments is none. -1: it has none, and needs one.
qsizetype endOfPhp(const QString &page, qsizetype at, bool needsEnd)
{
    const auto isEndOfLine = [](QChar sign) { return sign == u'\n' || sign == u'\r'; };
    const auto isBlank = [](QChar sign) { return sign == u' ' || sign == u'\t'; };
    const auto startsWith = [&](const char16_t *sign) { return QStringView(page).sliced(at).startsWith(QStringView(sign)); };
    for (; at >= 0 && at < page.size(); ++at) {
        const QChar c = page[at];
        if (startsWith(u"?>"))
            return at + 2;
        if (c == u'"' || c == u'\'' || c == u'`') {
            for (++at; at < page.size() && page[at] != c; ++at)
                at += page[at] == u'\\';
        } else if (startsWith(u"/*")) {
            at = page.indexOf(u"*/", at + 2);
            if (at < 0)
                break;
            ++at;
        } else if (c == u'#' || startsWith(u"//")) {
            while (at + 1 < page.size() && !isEndOfLine(page[at + 1]) && !QStringView(page).sliced(at + 1).startsWith(u"?>"))
                ++at;
        } else if (startsWith(u"<<<")) {
            qsizetype from = at + 3; // a long text: it ends at a line that begins with its name
            while (from < page.size() && (isBlank(page[from]) || page[from] == u'"' || page[from] == u'\''))
                ++from;
            at = from;
            while (at < page.size() && (page[at].isLetterOrNumber() || page[at] == u'_'))
                ++at;
            const QString name = page.sliced(from, at - from);
            for (bool ends = name.isEmpty(); !ends;) {
                qsizetype line = at = page.indexOf(name, at);
                if (at < 0)
                    return -1;
                while (isBlank(page[line - 1]))
                    --line;
                ends = isEndOfLine(page[line - 1]);
                at += name.size();
            }
            --at;
        }
    }
    return !needsEnd && at == page.size() ? at : -1; // beyond it in a string
}

// Where a sign stands next. The page is gone through once, however often it is asked.
class Next
{
public:
    Next(const QString &page, QStringView sign) : m_page(page), m_sign(sign) {}
    qsizetype after(qsizetype from)
    {
        if (m_place < from && m_place != None)
            m_place = m_page.indexOf(m_sign, from);
        return m_place;
    }
    qsizetype size() const { return m_sign.size(); }

private:
    static constexpr qsizetype None = -1;
    const QString &m_page;
    const QStringView m_sign;
    qsizetype m_place = -2;
};

std::vector<Code> codeIn(const QString &page)
{
    // "<?xml" begins an XML page.
    static const QRegularExpression start(R"(<\?(?!xml)(php\b)?|<%|\{(\{!?--|#(?=[\s<-])|%-?\s*comment\b)|\{\{|\{%)",
                                          QRegularExpression::CaseInsensitiveOption);
    // Site generators such as Jekyll and Hugo take a page's title and layout from its first lines, between two of dashes or pluses.
    static const QRegularExpression frontMatter(R"(^(---|\+\+\+)[ \t]*\R(?:.*?\R)?\1[ \t]*(?=\R|$))", QRegularExpression::DotMatchesEverythingOption);
    Next php(page, u"?>"), asp(page, u"%>"), value(page, u"}}"), command(page, u"%}"), endTag(page, u"</");
    std::map<QChar, Next> comments{{u'{', {page, u"--}}"}}, {u'#', {page, u"#}"}}, {u'%', {page, u"endcomment"}}}; // of templates
    std::vector<Code> all;
    if (const auto match = frontMatter.match(page); match.hasMatch())
        all.push_back({0, match.capturedEnd()});
    bool isPhp = true; // else it only looks so, and the first end has to do
    for (const QRegularExpressionMatch &match : start.globalMatch(page)) {
        const qsizetype at = match.capturedStart(), from = match.capturedEnd();
        const bool needsEnd = !match.capturedLength(1);
        if (!all.empty() && at < all.back().to)
            continue;
        const bool isComment = match.hasCaptured(2);
        const QChar second = page[at + 1];
        Next &sign = isComment ? comments.at(second) : page[at] == u'<' ? second == u'?' ? php : asp : second == u'{' ? value : command;
        qsizetype end = sign.after(from);
        if (page[at] == u'{' && !isComment && end > endTag.after(from) && endTag.after(from) >= 0)
            end = -1; // a script's braces
        end += end < 0 ? 0 : sign.size();
        if (&sign == &php && isPhp) {
            const qsizetype last = endOfPhp(page, from, needsEnd);
            isPhp = last >= 0;
            end = isPhp ? last : end;
        }
        if (end < 0 && !needsEnd)
            end = page.size();
        if (end >= 0)
            all.push_back({at, end});
    }
    return all;
}

} // namespace

QString MarkupOf(const QString &page, QChar filling)
{
    QString markup = page;
    for (const Code &code : codeIn(page)) {
        std::fill(markup.begin() + code.from, markup.begin() + code.to, filling);
        // "<h2<?= $attributes ?>>" is a heading.
        qsizetype name = code.from;
        while (name > 0 && page[name - 1].isLetterOrNumber())
            --name;
        if (name > 0 && name < code.from && page[name - 1] == u'<')
            markup[code.from] = u' ';
    }
    return markup;
}

QString AroundCode(const QString &text, const std::function<QString(const QString &part)> &change)
{
    QString changed;
    qsizetype done = 0;
    for (const Code &code : codeIn(text)) {
        changed += change(text.sliced(done, code.from - done)) + text.sliced(code.from, code.to - code.from);
        done = code.to;
    }
    return changed + change(text.sliced(done));
}

} // namespace zqUTF
