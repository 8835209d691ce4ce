#include "Gradecore/PageCache.h"
#include "platform/network/Urls.h"

using namespace Gradecommon;
using namespace Qt::StringLiterals;

namespace Gradecore {

namespace {

const QString Section = _AnCacheAdvancedSection;

bool isAllowed(const TAnCache &cache, const QString &parameter)
{
    return cache.GetUserNameValueB(_AnCacheCOMPETITORS, true) && cache.GetUserNameValueB(parameter, true);
}

bool read(TAnCacheItem &entry, const TAnCacheItem::TAnReadWriteCallback &how)
{
    entry.OnReadItem = how;
    const bool isRead = entry.ReadCacheItem();
    entry.OnReadItem = {};
    return isRead;
}

// The entry counts only once its INI file is there, and that comes last.
void write(TAnCacheItem &entry, const TAnCacheItem::TAnReadWriteCallback &how)
{
    entry.OnWriteItem = how;
    entry.WriteCacheItem(true);
    entry.OnWriteItem = {};
}

bool readSource(TAnCacheItem &item, TPageSource &page)
{
    if (!item.ReadBinary(Section, u"Page source"_s, page.Source))
        return false;
    page.LoadedURL = item.ReadString(Section, u"Page URL"_s);
    page.RobotsHeader = item.ReadString(Section, u"Robots header"_s);
    page.ModifiedDate = item.ReadDateTime(Section, u"Page modified date"_s);
    page.SourceSizeKB = item.ReadFloat(Section, u"Page source size"_s);
    return true;
}

bool writeSource(TAnCacheItem &item, const TPageSource &page)
{
    item.WriteString(Section, u"Page URL"_s, page.LoadedURL);
    item.WriteString(Section, u"Robots header"_s, page.RobotsHeader);
    item.WriteDateTime(Section, u"Page modified date"_s, page.ModifiedDate);
    item.WriteFloat(Section, u"Page source size"_s, page.SourceSizeKB);
    return item.WriteBinary(Section, u"Page source"_s, page.Source);
}

bool readRobotsAndCSS(TAnCacheItem &item, TPageSource &page)
{
    QString robots;
    QStringList sheets; // address, text, address …
    if (!item.ReadBinary(Section, u"Robots.txt"_s, robots) || !item.ReadStrings(Section, u"External CSS"_s, sheets))
        return false;
    page.RobotsTxt = robots;
    for (qsizetype i = 0; i + 1 < sheets.size(); i += 2)
        page.ExternalCSS[sheets[i]] = sheets[i + 1];
    return true;
}

bool writeRobotsAndCSS(TAnCacheItem &item, const TPageSource &page)
{
    QStringList sheets;
    for (auto sheet = page.ExternalCSS.begin(); sheet != page.ExternalCSS.end(); ++sheet)
        sheets += {sheet.key(), sheet.value()};
    return item.WriteBinary(Section, u"Robots.txt"_s, *page.RobotsTxt) && item.WriteStrings(Section, u"External CSS"_s, sheets);
}

bool readPages(TAnCacheItem &item, TLinkedPages &pages)
{
    QStringList texts;
    if (!item.ReadStrings(Section, u"Pages"_s, texts))
        return false;
    for (qsizetype i = 0; i + 4 < texts.size(); i += 5)
        pages.push_back({texts[i], texts[i + 1], texts[i + 2], texts[i + 3], texts[i + 4]});
    return true;
}

bool writePages(TAnCacheItem &item, const TLinkedPages &pages)
{
    QStringList texts;
    for (const TLinkedPage &page : pages)
        texts += {page.URL, page.Title, page.Description, page.Body, page.LinkTexts};
    return item.WriteStrings(Section, u"Pages"_s, texts);
}

TAnCacheItem *densityEntry(TAnCache &cache, const TPageSource &page)
{
    if (page.Local || !isAllowed(cache, _AnCacheCOMPONTHEPAGE))
        return nullptr;
    return &cache.FindItemByID({platform::canonicalUrl(page.URL), _AnCacheDensityType});
}

QString described(const TDensitySettings &settings)
{
    return u"%1 %2 %3"_s.arg(settings.Areas).arg(settings.Lengths).arg(settings.MinDensity, 0, 'g', 17);
}

} // namespace

TPageCache::TPageCache(TAnCache &cache, const TPageSource &userPage, const QString &linkQuery)
    : m_cache(cache), m_userPage(userPage), m_linkQuery(linkQuery)
{
}

TAnCacheItem *TPageCache::entry(const TPageSource &page, TCachePart part) const
{
    // The user's own page, robots.txt and styles are always read anew: who has mended them wants to see it.
    const bool isWanted = &page == &m_userPage ? part > cpRobotsAndCSS && m_cache.GetUserNameValueB(_AnCacheMYOFFTHEPAGE, true)
                                               : isAllowed(m_cache, part == cpSource ? _AnCacheCOMPONTHEPAGE : _AnCacheCOMPOFFTHEPAGE);
    if (page.Local || page.HasError() || !isWanted)
        return nullptr;
    const QString names[] = {_AnCachePSSection, u"Robots and CSS"_s, _AnCacheThemeSection, _AnCacheExtLnkSection + u' ' + m_linkQuery,
                             _AnCacheBLSection + u' ' + m_linkQuery};
    return &m_cache.FindItemByID({platform::canonicalUrl(page.URL), _AnCacheOptimizeType, names[part]});
}

void TPageCache::Read(TPageSource &page, TCachePart part) const
{
    TAnCacheItem *found = entry(page, part);
    if (!found)
        return;
    read(*found, [&](TAnCacheItem &item) {
        switch (part) {
        case cpSource: return page.SourceFromCache = readSource(item, page);
        case cpRobotsAndCSS: return page.RobotsCSSFromCache = readRobotsAndCSS(item, page);
        case cpTheme: return page.ThemeInCache = readPages(item, page.ThemePages);
        case cpBackLinkPages: return page.BLThemeFromCache = readPages(item, page.BackLinkPages);
        case cpLinkCount: page.ExtLinksCount = item.ReadString(Section, u"Count"_s);
        }
        return page.ExtLinksFromCache = !page.ExtLinksCount.isEmpty();
    });
}

void TPageCache::Write(const TPageSource &page, TCachePart part) const
{
    const bool isCounted = !page.ExtLinksCount.isEmpty() && page.ExtLinksCount[0].isDigit();
    const bool isNew[] = {!page.SourceFromCache, !page.RobotsCSSFromCache && page.RobotsTxt, !page.ThemeInCache && !page.ThemePages.empty(),
                          !page.ExtLinksFromCache && isCounted, !page.BLThemeFromCache && isCounted && !page.BackLinkPages.empty()};
    TAnCacheItem *found = isNew[part] ? entry(page, part) : nullptr;
    if (!found)
        return;
    write(*found, [&](TAnCacheItem &item) {
        switch (part) {
        case cpSource: return writeSource(item, page);
        case cpRobotsAndCSS: return writeRobotsAndCSS(item, page);
        case cpTheme: return writePages(item, page.ThemePages);
        case cpBackLinkPages: return writePages(item, page.BackLinkPages);
        case cpLinkCount: item.WriteString(Section, u"Count"_s, page.ExtLinksCount);
        }
        return true;
    });
}

bool ReadDensityCache(TAnCache &cache, TPageSource &page, const TDensitySettings &settings)
{
    TAnCacheItem *entry = densityEntry(cache, page);
    return entry && read(*entry, [&](TAnCacheItem &item) {
        QStringList lines;
        if (item.ReadString(Section, u"Settings"_s) != described(settings) || !item.ReadStrings(Section, u"Phrases"_s, lines))
            return false;
        TPageDensity density{item.ReadInteger(Section, u"Total number of words"_s), item.ReadInteger(Section, u"Possible stop words"_s)};
        for (const QString &line : std::as_const(lines)) {
            const QStringList fields = line.split(u'\t');
            if (fields.size() != 5)
                return false;
            density.Areas.at(fields[0].toUInt()).at(fields[1].toUInt()).push_back({fields[2], fields[3].toInt(), fields[4].toDouble()});
        }
        page.Density = std::move(density);
        return true;
    });
}

void WriteDensityCache(TAnCache &cache, const TPageSource &page, const TDensitySettings &settings)
{
    TAnCacheItem *entry = page.HasError() ? nullptr : densityEntry(cache, page);
    if (!entry)
        return;
    write(*entry, [&](TAnCacheItem &item) {
        QStringList lines;
        for (size_t area = 0; area < DensityAreaCount; ++area)
            for (size_t length = 0; length < LongestPhrase; ++length)
                for (const TDensityResult &result : page.Density.Areas[area][length])
                    lines += QStringList{QString::number(area), QString::number(length), result.Phrase, QString::number(result.Quantity),
                                         QString::number(result.Density, 'g', 17)}.join(u'\t');
        item.WriteString(Section, u"Settings"_s, described(settings));
        item.WriteInteger(Section, u"Total number of words"_s, page.Density.TotalWordCount);
        item.WriteInteger(Section, u"Possible stop words"_s, page.Density.StopWordCount);
        return item.WriteStrings(Section, u"Phrases"_s, lines);
    });
}

} // namespace Gradecore
