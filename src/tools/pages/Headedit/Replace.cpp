#include "Headedit/Replace.h"
#include "Headedit/PageTags.h"
#include "platform/objects/Patterns.h"
#include "platform/objects/Text.h"
#include "platform/objects/Typed.h"
#include <mutex>

namespace Headedit {

QRegularExpression FindPattern(const QString &text, int options)
{
    QString pattern = text;
    if (options & ExactMatch) {
        static const QRegularExpression token("\\w+|[^\\w\\s]", QRegularExpression::UseUnicodePropertiesOption);
        QStringList tokens;
        for (auto all = token.globalMatch(text); all.hasNext();) {
            const QString each = all.next().captured();
            const bool isWord = each[0].isLetterOrNumber() || each[0].isMark() || each[0] == u'_' || each[0].isSurrogate();
            const QString escaped = QRegularExpression::escape(each);
            tokens += !isWord ? escaped
                : platform::WordEdge + (options & MatchCase ? escaped : platform::withTurkishCapitals(escaped)) + platform::WordEdge;
        }
        pattern = tokens.join("\\s*");
    } else {
        pattern.replace("\r\n", "\n").replace('\n', "\\R");
    }
    auto syntax = QRegularExpression::UseUnicodePropertiesOption | QRegularExpression::DotMatchesEverythingOption;
    if (!(options & MatchCase))
        syntax |= QRegularExpression::CaseInsensitiveOption;
    const QRegularExpression made(platform::LongMatches + pattern, syntax);
    if (pattern.isEmpty() || !made.isValid())
        throw Exception(tr("\"%1\" can't be looked for: %2").arg(text, made.errorString()));
    return made;
}

bool IsWord(const QString &text)
{
    static const QRegularExpression word("^[\\w-]+$", QRegularExpression::UseUnicodePropertiesOption),
        number("\\d{6}|^[A-Z]{1,3}-[A-Z\\d-]{5,}$");
    return text.contains(word) && !text.contains(number);
}

namespace {

enum Part : char { Code, Address, Words };

// What a page says to people; its addresses; and else its code: tags, classes, styles, scripts, what the server runs.
QByteArray partsOf(const QString &page)
{
    static const QRegularExpression read("^(alt|title|content|placeholder|aria-label)$", QRegularExpression::CaseInsensitiveOption),
        address("^(href|src|srcset|action|poster)$", QRegularExpression::CaseInsensitiveOption);
    const QString markup = MarkupOf(page);
    QByteArray parts(page.size(), Code);
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(markup);
    for (const auto *node = parser.Root.FirstChild(); node; node = node->Following(&parser.Root)) {
        const auto begin = parts.begin() + node->Position;
        if (node->NodeType == JXHtmlLib::ntPCData && !node->InScript && !node->GetParent()->Is(u"style"))
            std::fill_n(begin - 1, node->Text.size(), Words);
        const QStringView tag = node->TagText;
        for (const auto &[name, value] : node->Params) {
            const std::less<> before;
            if (value.isEmpty() || before(value.data(), tag.data()) || !before(value.data(), tag.end()))
                continue;
            const Part part = name.toString().contains(address) || value.contains(u"://") ? Address
                : name.toString().contains(read) && !value.contains(u'=') ? Words : Code; // "text/html; charset=utf-8"
            std::fill_n(begin + (value.data() - tag.data()), value.size(), part);
        }
    }
    for (qsizetype i = 0; i < page.size(); ++i) {
        if (markup[i] != page[i])
            parts[i] = Code;
    }
    return parts;
}

// Matches are those of the text as it was; `m_result` holds the new text up to m_done in the old one.
class Replacer
{
public:
    Replacer(const QString &text, const ReplaceTask &task, ReplaceQuestion &question, ReplaceResult &counts)
        : m_text(text), m_task(task), m_question(question), m_counts(counts)
    {
        if (task.keepsLocked)
            m_regions = FindTemplateRegions(text);
        if (!m_regions.empty() && !task.keepsLocked())
            m_regions.clear();
        if (const auto end = QRegularExpression("\r\n?|\n").match(text); end.hasMatch())
            m_lineEnd = end.captured();
    }
    bool run();
    QString result() { return m_result + m_text.sliced(m_done); }

private:
    bool breaksCode(qsizetype from, qsizetype to);
    ReplaceAnswer ask(qsizetype from, qsizetype to);
    void replace(qsizetype from, qsizetype to, QStringView with);
    QString withLineEnds(QString text) const { return text.remove('\r').replace('\n', m_lineEnd); }

    const QString &m_text;
    const ReplaceTask &m_task;
    ReplaceQuestion &m_question;
    ReplaceResult &m_counts;
    TemplateRegions m_regions;
    QByteArray m_parts;
    QString m_lineEnd = "\n", m_result;
    qsizetype m_done = 0;
};

bool Replacer::run()
{
    const QString with = withLineEnds(m_task.with);
    auto matches = m_task.find.globalMatch(m_text);
    qsizetype to = 0;
    while (matches.hasNext()) {
        const auto match = matches.next();
        const qsizetype from = match.capturedStart();
        to = match.capturedEnd();
        if (from == to)
            continue;
        ++m_counts.found;
        if (from < m_done || InLockedRegion(int(from), m_regions, int(to - from)))
            continue;
        if (!m_question && breaksCode(from, to)) // step by step the user sees it
            continue;
        if (!m_question)
            replace(from, to, with);
        else if (ask(from, to) == ReplaceAnswer::Cancel)
            return false;
    }
    if (!matches.isValid() && to < m_text.size()) // PCRE gave up
        throw Exception(tr("The expression takes too long."));
    return true;
}

// A word is meant for people: "table" leaves <table>, its class and its style as they are. In addresses it must be a whole one.
bool Replacer::breaksCode(qsizetype from, qsizetype to)
{
    if (!IsWord(m_text.sliced(from, to - from)))
        return false;
    if (m_parts.isEmpty())
        m_parts = partsOf(m_text);
    static const QRegularExpression edge(platform::WordEdge, QRegularExpression::UseUnicodePropertiesOption);
    const auto isEdge = [this](qsizetype place) { // each check of the text would take its whole length
        return edge.match(m_text, place, QRegularExpression::NormalMatch,
            QRegularExpression::AnchorAtOffsetMatchOption | QRegularExpression::DontCheckSubjectStringMatchOption).hasMatch();
    };
    return m_parts[from] == Code || (m_parts[from] == Address && !(isEdge(from) && isEdge(to)));
}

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

ReplaceAnswer Replacer::ask(qsizetype from, qsizetype to)
{
    const QString before = m_result + m_text.sliced(m_done, from - m_done);
    const qsizetype lineStart = std::find_if(before.rbegin(), before.rend(), isLineEnd).base() - before.begin();
    const qsizetype lineEnd = std::find_if(m_text.begin() + to, m_text.end(), isLineEnd) - m_text.begin();
    constexpr qsizetype most = 2000; // some pages are a single line
    const qsizetype start = std::max(lineStart, before.size() - most), end = std::min(lineEnd, to + most);
    const QString rest = m_text.sliced(to, end - to);

    const QString line = before.sliced(start);
    ReplaceStep step{m_counts.fileName, line + m_text.sliced(from, to - from) + rest, line + m_task.with + rest,
        int(line.size()), int(to - from), int(m_task.with.size())};
    const ReplaceAnswer answer = m_question(step);
    if (answer == ReplaceAnswer::Replace || answer == ReplaceAnswer::ReplaceAll) {
        // When the rest of the line was edited as well, nothing more is looked for there.
        const bool restStays = step.after.endsWith(rest);
        m_result = before.first(start) + withLineEnds(restStays ? step.after.chopped(rest.size()) : step.after);
        m_done = restStays ? to : end;
        ++m_counts.replaced;
    }
    if (answer == ReplaceAnswer::ReplaceAll)
        m_question = nullptr;
    return answer;
}

} // namespace

bool ReplaceInPage(const QString &fileName, const ReplaceTask &task, ReplaceQuestion &question, ReplaceResult &result)
{
    bool goesOn = true;
    result = {fileName};
    EditPage(fileName, [&](PageText &page) {
        Replacer replacer(page.text, task, question, result);
        goesOn = replacer.run();
        page.text = replacer.result();
        return result.replaced > 0;
    }, false);
    return goesOn;
}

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
