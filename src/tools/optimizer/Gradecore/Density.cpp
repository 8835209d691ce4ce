/*
 * Counts the words and phrases of a page, area by area. CountDensity() takes the text of an area
 * from THTMLAnaliser, folds it, splits it into words and drops the stop words. What is left goes
 * to Phrases, which starts with single words and is lengthened one word at a time, listing the
 * lengths that were asked for. The word totals are kept apart from the lists, so that an area
 * lying within another chosen one adds nothing to them.
 */
#include "Gradecore/Density.h"
#include "Gradecore/HtmlAnalyzer.h"
#include "Gradecore/Jobs.h"
#include "platform/system/Application.h"
#include "zqwtool/Uwordtool.h"
#include <QFile>

using namespace Qt::StringLiterals;

namespace Gradecore {

// Stop words from the file and words of the page both pass through here, so "don't" matches
// whichever apostrophe was typed.
static QString folded(const QString &text)
{
    return zqwtool::LowerCase(text).replace(u'\u2019', u'\'');
}

TStopWords::TStopWords(const QString &fileName)
{
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        return;
    for (const QString &line : QString::fromUtf8(file.readAll()).split(u'\n', Qt::SkipEmptyParts))
        m_words += folded(line.trimmed());
}

QString TStopWords::ShippedFile()
{
    return platform::programFile(u"DB/StopWords.lst"_s);
}

bool TStopWords::IsStopWord(const QString &word) const
{
    return m_words.contains(folded(word));
}

namespace {

// Numbers each phrase of a text. One of n words is known by the numbers of its first n - 1 words and of its last one, so each
// length takes one pass.
class Phrases
{
public:
    // Keeps a reference to the words, so the list must outlive this object and stay unchanged.
    explicit Phrases(const QStringList &words) : m_words(words)
    {
        QHash<QString, int> numbers;
        for (const QString &word : words)
            m_wordNumbers.push_back(number(numbers, word));
        m_numbers = m_wordNumbers;
    }

    // Words a b a b are numbered 0 1 0 1. Lengthening drops the last place, where no pair can
    // begin, and numbers the pairs (0,1) (1,0) (0,1) as 0 1 0.
    void lengthen()
    {
        QHash<quint64, int> numbers;
        if (!m_numbers.empty())
            m_numbers.pop_back();
        // The old number fills the upper 32 bits of the key and the added word the lower ones.
        // Overwriting in place works because a step reads no number but its own.
        for (size_t i = 0; i < m_numbers.size(); ++i)
            m_numbers[i] = number(numbers, quint64(m_numbers[i]) << 32 | quint64(m_wordNumbers[i + size_t(m_length)]));
        ++m_length;
    }

    // The density is the share of the places where a phrase of this length can begin: in a b a b
    // the pair "a b" has 2 of 3, or 66.7 percent.
    TDensityRList list(double minDensity) const
    {
        // Numbers run from 0 without gaps, so there are never more of them than places.
        std::vector<int> quantities(m_numbers.size());
        for (const int number : m_numbers)
            ++quantities[size_t(number)];
        TDensityRList list;
        for (size_t place = 0; place < m_numbers.size(); ++place) {
            // Taking the quantity leaves 0 behind, so a phrase is listed at its first place and
            // skipped at later ones.
            const int quantity = std::exchange(quantities[size_t(m_numbers[place])], 0);
            const double density = 100.0 * quantity / double(m_numbers.size());
            if (quantity && density >= minDensity)
                list.push_back({zqwtool::JoinWords(m_words.mid(qsizetype(place), m_length)), quantity, density});
        }
        std::ranges::stable_sort(list, std::greater(), &TDensityResult::Quantity);
        return list;
    }

private:
    template<class Key>
    static int number(QHash<Key, int> &numbers, const Key &key)
    {
        // A new key starts at 0 and is already counted by size(), so the first one gets 1 and is
        // returned as 0.
        int &fromOne = numbers[key];
        if (!fromOne)
            fromOne = int(numbers.size());
        return fromOne - 1;
    }

    const QStringList &m_words;
    std::vector<int> m_wordNumbers, m_numbers; // of the word, and of the phrase that begins at each place
    int m_length = 1;
};

// Headings, links and the ends of the body are parts of the body.
bool countsTowardsTotals(int area, const TDensitySettings &settings)
{
    if (area == daInboundLinks && settings.HasArea(daLinks))
        return false;
    const bool isInBody = area == daHeadings || area == daLinks || area == daInboundLinks || area == daFirstWords || area == daLastWords;
    return !isInBody || !settings.HasArea(daBody);
}

} // namespace

std::optional<TPageDensity> CountDensity(const TPageSource &page, const TDensitySettings &settings, const TStopWords &commonStopWords,
                                         const TStopCheck &stopped)
{
    constexpr qsizetype EndWords = 50;
    LogJobStep(u"Density parts analyzing for: "_s + page.URL);
    const THTMLAnaliser html(page);
    const TStopWords stopWords = html.WithOwnStopWords(commonStopWords);
    const auto wordsOf = [](const QString &text) { return zqwtool::GetWordList(folded(text)); };
    const bool needsBody = settings.HasArea(daBody) || settings.HasArea(daFirstWords) || settings.HasArea(daLastWords);
    const QStringList body = needsBody ? wordsOf(html.GetBodyText()) : QStringList();
    const auto wordsOfArea = [&](int area) {
        switch (area) {
        case daTitle: return wordsOf(html.GetTitle());
        case daMetaKeywords: return wordsOf(html.GetKeywords());
        case daMetaDescription: return wordsOf(html.GetDescription());
        case daHeadings: return wordsOf(html.GetHeadingTexts());
        case daLinks: return wordsOf(html.GetAllLinkTexts());
        case daInboundLinks: return wordsOf(html.GetLinkTexts());
        case daImgAlts: return wordsOf(html.GetAltTexts());
        case daFirstWords: return body.first(std::min(EndWords, body.size()));
        case daLastWords: return body.last(std::min(EndWords, body.size()));
        default: return body;
        }
    };

    TPageDensity density;
    for (int area = 0; area < DensityAreaCount; ++area) {
        if (stopped && stopped())
            return {};
        if (!settings.HasArea(area))
            continue;
        QStringList words = wordsOfArea(area);
        const int all = int(words.size());
        // Phrases are built after this, so they reach across a dropped word: without "of", "word
        // of mouth" counts as "word mouth".
        const int dropped = int(words.removeIf([&](const QString &word) { return stopWords.IsStopWord(word); }));
        if (countsTowardsTotals(area, settings)) {
            density.TotalWordCount += all;
            density.StopWordCount += dropped;
        }
        Phrases phrases(words);
        // Shorter lengths are passed through even when they aren't listed, as each builds on the
        // one before. With Lengths = 4 the loop runs to three words, lists those alone and ends,
        // since 4 >> 3 is 0.
        for (int length = 1; length <= LongestPhrase && settings.Lengths >> (length - 1); ++length) {
            if (stopped && stopped())
                return {};
            if (length > 1)
                phrases.lengthen();
            if (settings.HasLength(length))
                density.Areas[size_t(area)][size_t(length - 1)] = phrases.list(length > 1 ? settings.MinDensity : 0);
        }
    }
    return density;
}

} // namespace Gradecore
