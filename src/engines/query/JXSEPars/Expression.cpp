/*
 * Wraps PCRE2 for UTF-16 text and puts a limit on the time that matching takes. An Expression
 * compiles its pattern once, and its copies share the result. each() does the searching: a callout
 * inside the pattern watches the deadline, and each match is handed to the caller's function.
 * matches() and firstGroup() are built on it and stop at the first match.
 */
#include "JXSEPars/Expression.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QStringBuilder>
#define PCRE2_CODE_UNIT_WIDTH 16
#include <pcre2.h>

namespace JXSEPars {
namespace {

QString errorText(int code)
{
    char16_t text[200]{};
    pcre2_get_error_message(code, reinterpret_cast<PCRE2_UCHAR *>(text), std::size(text));
    return QString::fromUtf16(text);
}

struct Clock
{
    const QDeadlineTimer &deadline;
    int calls = 0;
};

int checkTime(pcre2_callout_block *, void *data)
{
    Clock &clock = *static_cast<Clock *>(data);
    // Looks at the deadline only at every 16th callout, as these come very often. The error code
    // makes PCRE2 give up the whole match; 0 lets it go on.
    return ++clock.calls % 16 == 0 && clock.deadline.hasExpired() ? PCRE2_ERROR_CALLOUT : 0;
}

template<auto release>
struct Release
{
    void operator()(auto *object) const { release(object); }
};
using MatchData = std::unique_ptr<pcre2_match_data, Release<pcre2_match_data_free>>;
using MatchContext = std::unique_ptr<pcre2_match_context, Release<pcre2_match_context_free>>;

} // namespace

QString wellFormed(const QString &text)
{
    return text.isValidUtf16() ? text : QString::fromUtf8(text.toUtf8());
}

class Expression::Code
{
public:
    explicit Code(const QString &pattern)
    {
        // The callout comes at each place where a match may begin; what begins there ends at PCRE's own match limit.
        const QString whole = u"(?C1)" % pattern;
        int error = 0;
        size_t place = 0;
        code = pcre2_compile(whole.utf16(), size_t(whole.size()), PCRE2_DOTALL | PCRE2_UTF, &error, &place, nullptr);
        // The callout in front takes 5 characters, so the offset 5 is the pattern's first
        // character and is told as 1.
        if (!code)
            throw Exception(tr("%1 at character %2 of the expression %3").arg(errorText(error)).arg(place - 4).arg(pattern));
        // The result can be ignored: without compiled machine code pcre2_match() takes the
        // interpreter.
        pcre2_jit_compile(code, PCRE2_JIT_COMPLETE);
    }
    ~Code() { pcre2_code_free(code); }
    Code(const Code &) = delete;
    Code &operator=(const Code &) = delete;

    pcre2_code *code;
};

Expression::Expression(const QString &pattern) : m_code(std::make_shared<const Code>(pattern)) {}

void Expression::each(QStringView text, const QDeadlineTimer &deadline, const std::function<bool(const Match &)> &found) const
{
    const MatchData data(pcre2_match_data_create_from_pattern(m_code->code, nullptr));
    const MatchContext context(pcre2_match_context_create(nullptr));
    Clock clock{deadline};
    pcre2_set_callout(context.get(), checkTime, &clock);
    // The offsets belong to the match data and are overwritten by the next search. A Match is
    // therefore good only during the call that receives it; what is to be kept must be copied.
    const size_t *offsets = pcre2_get_ovector_pointer(data.get());
    const auto units = reinterpret_cast<PCRE2_SPTR>(text.utf16());
    size_t start = 0;
    const auto match = [&](uint32_t options) {
        return pcre2_match(m_code->code, units, size_t(text.size()), start, options, data.get(), context.get());
    };
    // The end of the text is included, since an empty match is possible there.
    while (start <= size_t(text.size())) {
        // Without PCRE2's own check, half surrogate pairs in the text lead to undefined behaviour.
        // Text from outside has to go through wellFormed() first.
        int count = match(PCRE2_NO_UTF_CHECK);
        if (count == PCRE2_ERROR_JIT_STACKLIMIT) // the slower way has more room
            count = match(PCRE2_NO_UTF_CHECK | PCRE2_NO_JIT);
        if (count == PCRE2_ERROR_NOMATCH)
            return;
        if (count < 0)
            throw Exception(count == PCRE2_ERROR_CALLOUT || count == PCRE2_ERROR_MATCHLIMIT
                    ? tr("The page keeps a rule of the engine busy for too long.")
                    : errorText(count));
        // The count is the highest group that took part, plus one. With three groups of which only
        // the first matched it is 2, which makes 4 offsets; Match::group() answers empty for the
        // others.
        if (!found(Match(text, {offsets, size_t(count) * 2}, *m_code)))
            return;
        start = offsets[1];
        // Starting again at the same place would find the same empty match for ever. A character
        // outside the basic plane takes two units, and a start between them would not be valid. At
        // the end of the text the step leads past it and ends the loop.
        if (offsets[1] <= offsets[0]) // an empty match: go on behind the next character
            start += start < size_t(text.size()) && text[qsizetype(start)].isHighSurrogate() ? 2 : 1;
    }
}

bool Expression::matches(QStringView text, const QDeadlineTimer &deadline) const
{
    return firstGroup(text, deadline).has_value();
}

std::optional<QString> Expression::firstGroup(QStringView text, const QDeadlineTimer &deadline) const
{
    std::optional<QString> group;
    each(text, deadline, [&](const Match &match) {
        // When the expression has no group 1, or it took no part, the answer is an empty string
        // and not none. So matches() also works for expressions without groups.
        group = match.group(1).toString();
        return false;
    });
    return group;
}

QStringView Match::group(int number) const
{
    const size_t place = size_t(number) * 2;
    if (number < 0 || place >= m_offsets.size() || m_offsets[place] == PCRE2_UNSET)
        return {};
    return m_text.sliced(qsizetype(m_offsets[place]), qsizetype(m_offsets[place + 1] - m_offsets[place]));
}

QStringView Match::group(const char *name) const
{
    const QString wide = QString::fromLatin1(name);
    // An unknown name gives a negative number, which group(int) answers with an empty view.
    return group(pcre2_substring_number_from_name(m_code.code, wide.utf16()));
}

} // namespace JXSEPars
