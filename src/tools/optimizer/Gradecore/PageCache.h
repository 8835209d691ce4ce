#pragma once
// What the analyser keeps of pages for some days, as far as the user's settings allow. Only what is complete may be written.
#include "Gradecommon/AnCache.h"
#include "Gradecore/HtmlAnalyzer.h"

namespace Gradecore {

// The parts of a page record. Each is an entry of its own, written whole, and ages by itself.
enum TCachePart { cpSource, cpRobotsAndCSS, cpTheme, cpLinkCount, cpBackLinkPages };

// What was measured in the source (with robots.txt and styles), the theme pages or the back-link pages.
using TReadyResults = QMap<QString, TAnalyseValues>; // by keyword

class TPageCache
{
public:
    // `linkQuery` names how pages that link here are looked for: what was found another way isn't used.
    TPageCache(Gradecommon::TAnCache &cache, const TPageSource &userPage, const QString &engine, const QString &linkQuery);
    void Read(TPageSource &page, TCachePart part) const;        // sets the page's flag for what it found
    void Write(const TPageSource &page, TCachePart part) const; // unless it came from here, or is unknown

    // Results count only for the very texts, engine and dictionaries that they were measured with, so they are never stale.
    TReadyResults ReadResults(const TPageSource &page, TCachePart part, const QStringList &keywords) const; // of some of them
    void WriteResults(const TPageSource &page, TCachePart part, const TReadyResults &results) const;        // beside those it has

private:
    Gradecommon::TAnCacheItem *entry(const TPageSource &page, TCachePart part, bool ofResults = false) const; // none: not to be cached
    QString named(const TPageSource &page, TCachePart part) const; // for the job log
    QString named(const TPageSource &page, TCachePart part, const QString &keyword) const;

    Gradecommon::TAnCache &m_cache;
    const TPageSource &m_userPage;
    const QString m_engine, m_linkQuery;
};

// Only competitors' pages are cached. True: the page has its Density, counted with these very settings, and needn't be loaded.
bool ReadDensityCache(Gradecommon::TAnCache &cache, TPageSource &page, const TDensitySettings &settings);
void WriteDensityCache(Gradecommon::TAnCache &cache, const TPageSource &page, const TDensitySettings &settings);

} // namespace Gradecore
