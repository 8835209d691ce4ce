/*
 * Finds text in web pages and replaces it only where the new text fits. A pattern is built from
 * what somebody looks for. Its matches then pass in order through a Replacer, which leaves out
 * locked regions, lets Fitting judge or escape the new text, and may show the line to a question
 * first. Fitting relies on a map with one byte for each character of the page, telling words for
 * visitors from code and which quotes enclose them. A run over many pages asks page by page while
 * there is a question, then hands the remaining pages on together. The question is shared by
 * reference throughout, so that emptying it in one match ends the asking for all that follows.
 */
#include "Headedit/Replace.h"
#include "Headedit/PageTags.h"
#include "platform/objects/Patterns.h"
#include "platform/objects/Text.h"
#include "platform/objects/Typed.h"
#include "zqUTF/EncodingUtils.h"
#include <mutex>

namespace Headedit {

// With ExactMatch the text is cut into words and single signs, joined again by optional blanks:
// "tea, milk" also finds "tea ,&nbsp;milk" and a line break after the comma. Otherwise the text is
// itself a regular expression. Throws when nothing usable comes out.
QRegularExpression FindPattern(const QString &text, int options)
{
    QString pattern = text;
    if (options & ExactMatch) {
        static const QRegularExpression token("[\\w\\p{M}]+|[^\\w\\s]", QRegularExpression::UseUnicodePropertiesOption),
            word("\\w", QRegularExpression::UseUnicodePropertiesOption);
        const bool inWords = text.contains(word);
        // Written out for each word, they would make the pattern of a paragraph too large.
        const QString edges = QString("(?(DEFINE)(?<begin>%1)(?<end>%2))").arg(platform::WordBegin, platform::WordEnd);
        QStringList tokens;
        for (auto all = token.globalMatch(text); all.hasNext();) {
            const auto match = all.next();
            const QString each = match.captured();
            // "<p></p>" isn't the empty line "<p>&nbsp;</p>".
            const QString blank = !tokens.isEmpty() && text[match.capturedStart() - 1].isSpace() ? "(?:&nbsp;\\s*)*" : "";
            QString letters;
            for (const QChar c : each)
                letters += zqUTF::PatternOf(c, inWords);
            // Only words get borders, a sign stands without them. The first word has its border
            // written out, later ones call the groups that are defined in front of the pattern.
            tokens += blank + (!each.contains(word) ? letters
                : (tokens.isEmpty() ? platform::WordBegin : "(?&begin)")
                    + (options & MatchCase ? letters : platform::withTurkishCapitals(letters)) + "(?&end)");
        }
        pattern = tokens.join("\\s*");
        const auto blankOf = [](QChar c) { return c.isSpace() ? "(?:\\R|\\s)" : ""; };
        if (inWords)
            pattern.prepend(edges);
        else if (!tokens.isEmpty()) // " | " isn't the "||" of a script, nor " - " the sign in "e-mail"
            pattern = blankOf(text.front()) + pattern + blankOf(text.back());
    } else {
        // "\r\n" is folded first, or its "\r" would be left standing before "\\R" and be asked for
        // twice.
        pattern.replace("\r\n", "\n").replace('\n', "\\R");
    }
    auto syntax = QRegularExpression::UseUnicodePropertiesOption | QRegularExpression::DotMatchesEverythingOption;
    if (!(options & MatchCase))
        syntax |= QRegularExpression::CaseInsensitiveOption;
    const QRegularExpression made(platform::LongMatches + pattern, syntax);
    // Text of blanks alone has no tokens and so an empty pattern, which would match at each place
    // of the page. The prefix hides that from the check of validity, so it is checked apart.
    if (pattern.isEmpty() || !made.isValid())
        throw Exception(tr("\"%1\" can't be looked for: %2").arg(text, made.errorString()));
    return made;
}

// Tells addresses, file names, markup and long numbers from words. "style.css" is code by its
// ".cs", and so are six digits in a row, or nine with at most two other signs between them.
// "12.50" and "12.05.2024" are not: a point or slash between digits is skipped, and the date has
// only eight digits.
bool IsCode(const QString &text)
{
    static const QRegularExpression signs(R"((?<=\d)[./](?=\d)(*SKIP)(*FAIL)|[<>="`{}[\]\\;/@]|(?<!\w)'|'(?!\w)|:\S|\w\(|[.#$%]\w\w)"
        R"(|\d{6}|\d(\W{0,2}\d){8}|^[A-Z]{1,3}-[A-Z\d-]{5,}$)", QRegularExpression::UseUnicodePropertiesOption);
    // Read as the visitor sees it: the semicolon of "Tea &amp; milk" would otherwise make code of
    // plain words.
    const QString read = zqUTF::DecodeAmpersand(text);
    return text.trimmed().size() > 1 && (read.trimmed().size() > 1 ? read : text).contains(signs); // a reference alone is code
}

namespace {

// Where the page speaks to its visitors, and what can't stand there: tags, quotes, or what ends a value that has none. The rest is code; in its
// strings, too, a quote can't stand.
enum Part : char { Code, Words = 1, NoTags = 2, InQuotes = 4, InApostrophes = 8, Bare = 16, NoQuotes = 32 };

// Writes over the parts of a program that starts at this place of the page. Strings are marked
// with their quotes included; comments and strings in backticks become Code.
void markStrings(QByteArray &parts, qsizetype from, const QString &program)
{
    // Comments and strings are sought in one pass, so an apostrophe in a comment opens no string,
    // and "//" in a string begins no comment. A null character ends both, as it stands for what
    // lies outside the program.
    static const QRegularExpression stringOrComment(R"(/\*[^\0]*?\*/|(?://|#)[^\n\0]*|"(?:[^"\\\0]++|\\.)*+"|'(?:[^'\\\0]++|\\.)*+')"
                                                    R"(|`(?:[^`\\\0]++|\\.)*+`)");
    for (const QRegularExpressionMatch &match : stringOrComment.globalMatch(program)) {
        const QChar first = match.capturedView()[0];
        std::fill_n(parts.begin() + from + match.capturedStart(), match.capturedLength(),
            char(first == u'"' ? InQuotes : first == u'\'' ? InApostrophes : Code));
    }
}

// Gives one byte for each character of the page. All starts as Code and later steps write over
// earlier ones, so their order counts: text and values, then commands, references, and last the
// server code, which wins over whatever was found around it.
QByteArray partsOf(const QString &page)
{
    static const QRegularExpression read("(?i)^(alt|title|content|placeholder|aria-label)$"), button("(?i)^(submit|button|reset)$"),
        setting("=|^(https?:|/)"), // "text/html; charset=utf-8"
        reference(R"(&#?\w+;|(?<![\w.@+-])[\w.@+-]+\.[a-z]{2,}(?!\w)(/[^\s<"'&]*)?)");
    // Server code is blanked out in place, so positions stay those of the page. The nulls show
    // below where it was; the parser gets a letter there instead.
    const QString withoutCode = MarkupOf(page, QChar::Null), markup = QString(withoutCode).replace(QChar::Null, u'x');
    QByteArray parts(page.size(), Code);
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(markup);
    for (const auto *node = parser.Root.FirstChild(); node; node = node->Following(&parser.Root)) {
        const auto begin = parts.begin() + node->Position;
        if (node->NodeType == JXHtmlLib::ntPCData && !node->InScript && !node->GetParent()->Is(u"style"))
            std::fill_n(begin - 1, node->Text.size(), char(node->GetParent()->Is(u"title") ? Words | NoTags : Words));
        if (node->Is(u"script")) {
            const qsizetype from = EndOfTag(markup, *node);
            // A script without an end tag gives -1 here, which becomes an empty program.
            markStrings(parts, from, markup.sliced(from, std::max(from, markup.indexOf("</script", from, Qt::CaseInsensitive)) - from));
        }
        const QStringView tag = node->TagText;
        for (const auto &[name, value] : node->Params) {
            const std::less<> before;
            // Such a value doesn't lie in the tag's own text, so its place is unknown and it stays
            // Code. std::less also orders pointers into different strings.
            if (value.isEmpty() || before(value.data(), tag.data()) || !before(value.data(), tag.end()))
                continue;
            const bool isCaption = node->Is(u"input") && !name.compare(u"value", Qt::CaseInsensitive) && node->GetParam(u"type").toString().contains(button);
            const bool isRead = name.toString().contains(read) && !value.toString().contains(setting);
            // The character before the value tells how it is enclosed. In alt="Tea" the letters
            // get InQuotes, Words and NoTags, 4 + 1 + 2 = 7; those of a quoted class get only 4.
            const QChar quote = value.data()[-1];
            const int end = quote == u'"' ? InQuotes : quote == u'\'' ? InApostrophes : isCaption || isRead ? Bare : Code;
            std::fill_n(begin + (value.data() - tag.data()), value.size(), char(isCaption || isRead ? end | Words | NoTags : end));
        }
    }
    // Laravel's pages have their title in "@section('title', 'Tea')", which the server runs.
    static const QRegularExpression command(R"((?<!\w)@[a-z]\w*\s?(\((?:[^()'"]++|'(?:[^'\\]++|\\.)*+'|"(?:[^"\\]++|\\.)*+"|(?1))*+\)))",
        QRegularExpression::DotMatchesEverythingOption);
    for (const QRegularExpressionMatch &match : command.globalMatch(page)) {
        for (qsizetype i = match.capturedStart(); i < match.capturedEnd(); ++i)
            parts[i] = char(parts[i] & Words ? parts[i] | NoQuotes : parts[i]);
    }
    for (const QRegularExpressionMatch &match : reference.globalMatch(page)) // "euro" in "&euro;", "tea" in "ann@tea.test"
        std::fill_n(parts.begin() + match.capturedStart(), match.capturedLength(), Code);
    // Nulls remain wherever the page isn't server code, so its own quotes aren't seen below and no
    // string runs from one piece of server code into the next.
    QString serverCode(page.size(), QChar::Null);
    for (qsizetype i = 0; i < page.size(); ++i) {
        if (withoutCode[i] != page[i]) {
            parts[i] = Code;
            serverCode[i] = page[i];
        }
    }
    markStrings(parts, 0, serverCode);
    return parts;
}

// Matches are those of the text as it was; `m_result` holds the new text up to m_done in the old one.
class Replacer
{
public:
    Replacer(const QString &text, const ReplaceTask &task, ReplaceQuestion &question, ReplaceResult &counts)
        : m_text(text), m_task(task), m_question(question), m_counts(counts)
    {
        // keepsLocked is called only for a page that has such regions. Without regions nothing
        // counts as locked.
        if (task.keepsLocked)
            m_regions = FindTemplateRegions(text);
        if (!m_regions.empty() && !task.keepsLocked())
            m_regions.clear();
        // The page's first line end is used for all that is put in; a page of one line gets "\n".
        if (const auto end = QRegularExpression("\r\n?|\n").match(text); end.hasMatch())
            m_lineEnd = end.captured();
    }
    bool run();
    QString result() { return m_result + m_text.sliced(m_done); }

private:
    ReplaceAnswer ask(qsizetype from, qsizetype to, const QString &with);
    void replace(qsizetype from, qsizetype to, QStringView with);
    QString withLineEnds(QString text) const { return text.remove('\r').replace('\n', m_lineEnd); }

    const QString &m_text;
    const ReplaceTask &m_task;
    ReplaceQuestion &m_question;
    ReplaceResult &m_counts;
    TemplateRegions m_regions;
    QString m_lineEnd = "\n", m_result;
    qsizetype m_done = 0;
};

// In code, what would end a string or a value.
bool hasMarkup(const QString &text)
{
    static const QRegularExpression signs("[<>=\"'`{}[\\]\\\\;]");
    return text.contains(signs);
}

// False if somebody cancels; what was replaced until then stays in the result. Each match that
// isn't empty counts as found, even if it is locked or the new text doesn't fit.
bool Replacer::run()
{
    auto matches = m_task.find.globalMatch(m_text);
    qsizetype to = 0;
    while (matches.hasNext()) {
        const auto match = matches.next();
        const qsizetype from = match.capturedStart();
        to = match.capturedEnd();
        if (from == to)
            continue;
        ++m_counts.found;
        // A match may begin before m_done when its line was edited by hand in the question.
        if (from < m_done || InLockedRegion(int(from), m_regions, int(to - from)))
            continue;
        // The question is looked at anew for each match: once all are to be replaced, nobody sees
        // the rest, and Fitting becomes stricter.
        const auto text = Fitting(m_text, m_task.with, from, to, bool(m_question));
        if (text && !m_question)
            replace(from, to, withLineEnds(*text));
        else if (text && ask(from, to, *text) == ReplaceAnswer::Cancel)
            return false;
    }
    if (!matches.isValid() && to < m_text.size()) // PCRE gave up
        throw Exception(tr("The expression takes too long."));
    return true;
}

// Must be called in the order of the matches: a place before m_done has already been written.
void Replacer::replace(qsizetype from, qsizetype to, QStringView with)
{
    m_result += QStringView(m_text).sliced(m_done, from - m_done);
    m_result += with;
    m_done = to;
    ++m_counts.replaced;
}

bool isLineEnd(QChar c)
{
    return c == u'\n' || c == u'\r';
}

// Shows the line as it is now, with earlier replacements in it, and takes over what somebody made
// of it. Other answers than the two that replace leave the result as it was.
ReplaceAnswer Replacer::ask(qsizetype from, qsizetype to, const QString &with)
{
    const QString before = m_result + m_text.sliced(m_done, from - m_done);
    const qsizetype lineStart = std::find_if(before.rbegin(), before.rend(), isLineEnd).base() - before.begin();
    const qsizetype lineEnd = std::find_if(m_text.begin() + to, m_text.end(), isLineEnd) - m_text.begin();
    constexpr qsizetype most = 2000; // some pages are a single line
    const qsizetype start = std::max(lineStart, before.size() - most), end = std::min(lineEnd, to + most);
    const QString rest = m_text.sliced(to, end - to);

    const QString line = before.sliced(start);
    ReplaceStep step{m_counts.fileName, line + m_text.sliced(from, to - from) + rest, line + with + rest,
        int(line.size()), int(to - from), int(with.size())};
    const ReplaceAnswer answer = m_question(step);
    if (answer == ReplaceAnswer::Replace || answer == ReplaceAnswer::ReplaceAll) {
        // When the rest of the line was edited as well, nothing more is looked for there.
        const bool restStays = step.after.endsWith(rest);
        // The result is cut back to the start of the shown line, which is then written anew. With
        // "tea, tea" changed to "milk, tea" the rest stays, m_done is 3 and the second match is
        // still asked for; after "milk, cup" m_done is 8 and that match is passed over.
        m_result = before.first(start) + withLineEnds(restStays ? step.after.chopped(rest.size()) : step.after);
        m_done = restStays ? to : end;
        ++m_counts.replaced;
    }
    if (answer == ReplaceAnswer::ReplaceAll)
        m_question = nullptr;
    return answer;
}

} // namespace

// Gives the new text as it can stand in place of the match, with quotes escaped if need be, or
// nothing if it would break what is around it. The match must not be empty.
std::optional<QString> Fitting(const QString &page, QString with, qsizetype from, qsizetype to, bool isSeen)
{
    static const QRegularExpression endsValue("^$|[\\s\"'=>`]"), reference("&#?\\w+;"), tagOrQuote("[<\"'`]");
    const QString found = page.sliced(from, to - from), bare = QString(found).remove(reference);
    thread_local QString last; // it is asked for each match, by the search bar with a new copy of the page
    thread_local QByteArray parts;
    // Equal addresses mean equal text: `last` shares the page's data and keeps it alive, so a
    // changed page has another address. Only a page with other content is parsed again.
    if (last.constData() != page.constData()) {
        if (last != page)
            parts = partsOf(page);
        last = page;
    }
    // The largest value stands for the whole match. As Code is 0, a reference among words doesn't
    // turn them into code.
    const char part = *std::max_element(parts.begin() + from, parts.begin() + to); // its character references are code
    const auto isNew = [&](QChar sign) { return with.contains(sign) && !found.contains(sign); };
    if (part & NoQuotes && (isNew(u'"') || isNew(u'\'')))
        return {};
    // Where the page has "&quot;", a quote as such would end the value or string around it, too. A reference alone is code.
    const bool endsString = (part & InQuotes && isNew(u'"')) || (part & InApostrophes && isNew(u'\'')) || (part & NoTags && isNew(u'<'))
        || (bare != found && bare.trimmed().size() > 1 && !bare.contains(tagOrQuote) && with.contains(tagOrQuote));
    // Code may replace code unchanged, as "page.css" for "style.css", unless it brings markup that
    // the old text didn't have.
    if (IsCode(found) && !endsString && (hasMarkup(found) || !hasMarkup(with)))
        return with;
    // "tea" in a class name is no word for visitors: it is left alone unless somebody is asked,
    // and even then the new text must be free of markup.
    if (!(part & Words) || (part & NoTags && with.contains(u'<')) || (part & Bare && with.contains(endsValue)))
        return isSeen && !hasMarkup(with) ? std::optional(with) : std::nullopt;
    // In alt="Tea" a new text with a double quote gets "&quot;", or the value would end there.
    return part & InQuotes ? with.replace(u'"', "&quot;") : part & InApostrophes ? with.replace(u'\'', "&#39;") : with;
}

bool ReplaceInPage(const QString &fileName, const ReplaceTask &task, ReplaceQuestion &question, ReplaceResult &result)
{
    bool goesOn = true;
    // Clears the counts of an earlier page; the name is also what the question shows.
    result = {fileName};
    EditPage(fileName, [&](PageText &page) {
        Replacer replacer(page.text, task, question, result);
        goesOn = replacer.run();
        // The replacer refers to this very text, so its result can't be asked for again
        // afterwards.
        page.text = replacer.result();
        return result.replaced > 0;
    }, false);
    return goesOn;
}

// Of 10 pages, if "replace all" is answered on the third, three are done in the first loop and the
// other 7 go to ForEachPage. A page that fails is logged and the rest go on; `done` isn't told of
// it.
void ReplaceInPages(const QStringList &fileNames, const ReplaceTask &task, ReplaceQuestion question,
    const std::function<bool(const ReplaceResult &result)> &done)
{
    std::mutex mutex;
    const auto replace = [&](const QString &fileName, ReplaceQuestion &asked) {
        ReplaceResult result;
        bool goesOn = true;
        try {
            goesOn = ReplaceInPage(fileName, task, asked, result);
        } catch (...) {
            LogPageError(task.project, fileName);
            return true;
        }
        // Keeps `done` to one page at a time. It also hears of the page on which somebody
        // cancelled, as it is called before goesOn is looked at.
        const std::lock_guard lock(mutex);
        return done(result) && goesOn;
    };
    int page = 0;
    for (; question && page < fileNames.size(); ++page) {
        if (!replace(fileNames[page], question))
            return;
    }
    ForEachPage(int(fileNames.size()) - page, [&](int next) {
        ReplaceQuestion none;
        return replace(fileNames[page + next], none);
    });
}

} // namespace Headedit
