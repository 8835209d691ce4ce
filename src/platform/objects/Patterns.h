#pragma once
#include <QString>

namespace platform {

// Stands before an expression that somebody has written. PCRE's faster way has no room for a match of some ten thousand characters, which
// Qt would take for none; the other one would take gigabytes (the limit is in KB).
inline constexpr char LongMatches[] = "(*NO_JIT)(*LIMIT_HEAP=262144)";

// Where a word begins or ends. Chinese, Japanese and Thai have no blanks between words. Vowel signs, as in Hindi, belong to the letter before,
// which "\b" doesn't know; some emojis end like these.
inline constexpr char WordEdge[] = R"((?:\b(?<!\p{M})(?!\p{M})|(?<=\p{M})(?![\w\p{M}]))"
                                   R"(|(?<=[\p{Han}\p{Hiragana}\p{Katakana}\p{Thai}\x{FE0F}])|(?=[\p{Han}\p{Hiragana}\p{Katakana}\p{Thai}])))";

// The same where its letters may be written as "&uuml;", or where it is an emoji.
inline const QString WordBegin = QString(R"((?:(?!&)%1|(?<![\w\p{M}])(?![\w\p{M}])))").arg(WordEdge),
                     WordEnd = QString(R"((?:(?<!;)%1|(?<![\w\p{M}])(?![\w\p{M}])))").arg(WordEdge);

// Signs that nobody sees, such as marks of direction; but for those that join or part letters, which belong to the words.
inline constexpr char Invisible[] = R"((?![\x{200C}\x{200D}])\p{Cf})";

} // namespace platform
