#pragma once
// Which words and phrases the areas of a page hold, and how densely.
#include <QSet>
#include <QStringList>
#include <array>
#include <functional>
#include <optional>
#include <vector>

namespace Gradecore {

using TStopCheck = std::function<bool()>;

class TStopWords
{
public:
    TStopWords() = default;
    explicit TStopWords(const QString &fileName); // one a line; none when it can't be read
    static QString ShippedFile();
    void Add(const QStringList &words) { m_words.unite({words.begin(), words.end()}); } // in small letters
    bool IsStopWord(const QString &word) const; // in any letter case

private:
    QSet<QString> m_words;
};

// The numbers are stored, as bits of a mask.
enum TDensityArea {
    daTitle, daMetaKeywords, daMetaDescription, daHeadings, daBody, daLinks, daInboundLinks, daImgAlts, daFirstWords, daLastWords,
    DensityAreaCount
};
constexpr int LongestPhrase = 4;

struct TDensitySettings
{
    int Areas = 0;         // bit n: area n
    int Lengths = 0;       // bit n: phrases of n + 1 words
    double MinDensity = 0; // percent; phrases of several words below it are left out

    bool HasArea(int area) const { return Areas >> area & 1; }
    bool HasLength(int words) const { return Lengths >> (words - 1) & 1; }
    bool operator==(const TDensitySettings &) const = default;
};

struct TDensityResult
{
    QString Phrase; // in lower case
    int Quantity = 0;
    double Density = 0; // percent
    bool operator==(const TDensityResult &) const = default;
};
using TDensityRList = std::vector<TDensityResult>;                   // the densest first, equal ones in the order of the text
using TDensityResultList = std::array<TDensityRList, LongestPhrase>; // of one word, of two …

struct TPageDensity
{
    int TotalWordCount = 0, StopWordCount = 0; // no text counts twice
    std::array<TDensityResultList, DensityAreaCount> Areas{};
    bool operator==(const TPageDensity &) const = default;
};

struct TPageSource;
// None: stopped.
std::optional<TPageDensity> CountDensity(const TPageSource &page, const TDensitySettings &settings, const TStopWords &stopWords,
                                         const TStopCheck &stopped = {});

} // namespace Gradecore
