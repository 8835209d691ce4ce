#include "zqwtool/Grammarengine.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <libstemmer.h>
#include <memory>

namespace zqwtool {

static constexpr std::array Languages{"english", "french", "spanish", "russian"};
static std::atomic<bool> useMorpho = true;
static std::atomic<unsigned> languages = 1; // a bit for each

void SetUseMorphoGlobal(bool on)
{
    useMorpho = on;
}

bool gUseMorpho()
{
    return useMorpho;
}

void SetDictionariesGlobal(const QStringList &names)
{
    unsigned bits = 0;
    for (size_t i = 0; i < Languages.size(); ++i)
        bits |= unsigned(names.contains(QLatin1StringView(Languages[i]), Qt::CaseInsensitive)) << i;
    languages = bits;
}

static QString stem(int language, QStringView word)
{
    // A stemmer serves one thread at a time.
    using Stemmer = std::unique_ptr<sb_stemmer, decltype([](sb_stemmer *s) { sb_stemmer_delete(s); })>;
    thread_local std::array<Stemmer, Languages.size()> stemmers;
    Stemmer &stemmer = stemmers[size_t(language)];
    if (!stemmer)
        stemmer.reset(sb_stemmer_new(Languages[size_t(language)], "UTF_8"));
    const QByteArray text = word.toUtf8();
    const auto *letters = reinterpret_cast<const sb_symbol *>(text.data());
    const sb_symbol *found = stemmer ? sb_stemmer_stem(stemmer.get(), letters, int(text.size())) : nullptr;
    return found ? QString::fromUtf8(reinterpret_cast<const char *>(found), sb_stemmer_length(stemmer.get())) : word.toString();
}

WordForms::WordForms(QStringView word) : m_word(word)
{
    const unsigned bits = useMorpho ? languages.load() : 0;
    for (int i = 0; i < int(Languages.size()); ++i)
        if (bits >> i & 1)
            m_stems.push_back({i, stem(i, word)});
}

// These are letters of their own: German "küchen" aren't "kuchen". French "noël" and Czech "dům" only have accents.
static QChar withoutAccent(QChar letter)
{
    const bool mayHaveOne = letter > u'\x7f' && (letter.script() == QChar::Script_Latin || letter.script() == QChar::Script_Greek);
    if (!mayHaveOne || QStringView(u"äöüå").contains(letter))
        return letter;
    const QString parts = letter == u'ł' ? QStringLiteral("l") : letter.decomposition();
    return parts.isEmpty() ? letter : withoutAccent(parts[0]);
}

// Searchers leave out accents: "malaga". In Greek, so do capitals.
static bool isTypedFor(QChar typed, QChar written)
{
    if (typed == written)
        return true;
    const QChar plain = withoutAccent(written);
    return typed == plain || (typed.script() == QChar::Script_Greek && withoutAccent(typed) == plain);
}

bool WordForms::operator==(QStringView other) const
{
    if (std::ranges::equal(m_word, other, isTypedFor))
        return true;
    // Japanese writes loanwords in one: a "gift set" is a gift, but a "flight" no light.
    if (m_word.size() > 2 && m_word.front().script() == QChar::Script_Katakana)
        if (const qsizetype at = other.indexOf(m_word); at == 0 || at > 2)
            return true;
    // Forms differ at their ends: most words of a page need no stemming.
    return isTypedFor(m_word.front(), other.front())
        && std::ranges::any_of(m_stems, [&](const Stem &s) { return std::ranges::equal(s.text, stem(s.language, other), isTypedFor); });
}

} // namespace zqwtool
