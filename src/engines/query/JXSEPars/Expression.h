#pragma once
// Regular expressions with a time limit: pages come from outside, and a hostile one could keep an expression busy for hours.
#include <QDeadlineTimer>
#include <QString>
#include <functional>
#include <memory>
#include <span>

namespace JXSEPars {

class Match;

QString wellFormed(const QString &text); // half characters become question marks: expressions can't bear them

// PCRE; the dot matches line ends too.
class Expression
{
public:
    explicit Expression(const QString &pattern); // throws when it is none

    // Calls for each match until one answers false. The text has to be valid UTF-16. Throws when the time is over.
    void each(QStringView text, const QDeadlineTimer &deadline, const std::function<bool(const Match &)> &found) const;
    bool matches(QStringView text, const QDeadlineTimer &deadline) const;
    std::optional<QString> firstGroup(QStringView text, const QDeadlineTimer &deadline) const; // of the first match

private:
    friend class Match;
    class Code;
    std::shared_ptr<const Code> m_code;
};

class Match
{
public:
    qsizetype position() const { return qsizetype(m_offsets[0]); }
    QStringView group(int number) const;      // empty when it took no part
    QStringView group(const char *name) const; // also when there is none of that name

private:
    friend class Expression;
    Match(QStringView text, std::span<const size_t> offsets, const Expression::Code &code)
        : m_text(text), m_offsets(offsets), m_code(code) {}
    QStringView m_text;
    std::span<const size_t> m_offsets;
    const Expression::Code &m_code;
};

} // namespace JXSEPars
