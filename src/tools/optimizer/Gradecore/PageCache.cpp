/*
 * Stores downloaded page parts, and what was measured in them, in entries of a TAnCache, and
 * fetches them back. Both directions first ask entry() or densityEntry() for the place; these
 * weigh the user's settings and the state of the page, and a null pointer ends the matter. The
 * helpers read() and write() then lend the entry a callback that moves its single fields. Flags
 * that Read sets on the page keep Write from storing the same part again. Measured results carry a
 * checksum of the texts behind them, so a page must have its texts before its results are asked
 * for.
 */
#include "Gradecore/PageCache.h"
#include "Gradecommon/AnData.h"
#include "Gradecore/Jobs.h"
#include "platform/network/Urls.h"
#include "zqScanUtils/UrlParse.h"
#include <QCoreApplication>
#include <QCryptographicHash>

using namespace Gradecommon;
using namespace Qt::StringLiterals;

namespace Gradecore {

namespace {

// All fields of an entry share this one section, so their names must differ within the entry.
const QString Section = _AnCacheAdvancedSection;

// The switch for competitors stands above the one for the kind of data: both must be on.
bool isAllowed(const TAnCache &cache, const QString &parameter)
{
    return cache.GetUserNameValueB(_AnCacheCOMPETITORS, true) && cache.GetUserNameValueB(parameter, true);
}

// A hotel's network sends to its log-in page; another time the page itself comes.
bool isElsewhere(const TPageSource &page)
{
    // Only site domains are compared, so a redirect within the site passes, and so does a page
    // with no LoadedURL yet.
    return !page.LoadedURL.isEmpty() && zqScanUtils::GetSiteDomain(page.LoadedURL) != zqScanUtils::GetSiteDomain(page.URL);
}

// The entry stays in the cache after this call, while the callback refers to locals of the caller.
// It is therefore taken away again before returning.
bool read(TAnCacheItem &entry, const TAnCacheItem::TAnReadWriteCallback &how)
{
    entry.OnReadItem = how;
    const bool isRead = entry.ReadCacheItem();
    entry.OnReadItem = {};
    return isRead;
}

// The entry counts only once its INI file is there, and that comes last.
bool write(TAnCacheItem &entry, const TAnCacheItem::TAnReadWriteCallback &how)
{
    entry.OnWriteItem = how;
    const bool isWritten = entry.WriteCacheItem(true);
    entry.OnWriteItem = {};
    return isWritten;
}

void logRead(const QString &what)
{
    LogJobStep(u"Cache: Retrieving "_s + what);
}

void logWritten(const QString &what)
{
    LogJobStep(u"Cache: Saving "_s + what);
}

bool readSource(TAnCacheItem &item, TPageSource &page)
{
    // The source goes first: without it the page keeps its LoadedURL, header, date and size as
    // they were.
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
    // Only the outcome for the source decides whether the entry counts as written.
    return item.WriteBinary(Section, u"Page source"_s, page.Source);
}

bool readRobotsAndCSS(TAnCacheItem &item, TPageSource &page)
{
    QString robots;
    QStringList sheets; // address, text, address …
    // Both are read into locals, so the page stays unchanged when either is missing.
    if (!item.ReadBinary(Section, u"Robots.txt"_s, robots) || !item.ReadStrings(Section, u"External CSS"_s, sheets))
        return false;
    // Even an empty text sets the optional, which tells "the site has none" from "it couldn't be
    // read".
    page.RobotsTxt = robots;
    // Steps by pairs and leaves out an address without its text: five strings give two sheets.
    for (qsizetype i = 0; i + 1 < sheets.size(); i += 2)
        page.ExternalCSS[sheets[i]] = sheets[i + 1];
    return true;
}

bool writeRobotsAndCSS(TAnCacheItem &item, const TPageSource &page)
{
    QStringList sheets;
    for (auto sheet = page.ExternalCSS.begin(); sheet != page.ExternalCSS.end(); ++sheet)
        sheets += {sheet.key(), sheet.value()};
    // Needs RobotsTxt to be set; Write sees to that before it asks for the entry.
    return item.WriteBinary(Section, u"Robots.txt"_s, *page.RobotsTxt) && item.WriteStrings(Section, u"External CSS"_s, sheets);
}

bool readPages(TAnCacheItem &item, TLinkedPages &pages)
{
    QStringList texts;
    if (!item.ReadStrings(Section, u"Pages"_s, texts))
        return false;
    // Five strings make a page, in the order in which writePages lays them down; change both
    // together. An unfinished group at the end is dropped: 12 strings give two pages.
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

// A checksum of all that the part's results depend on. Another version of the program may measure more, or better.
QString basisOf(const TPageSource &page, TCachePart part)
{
    QStringList texts = GetAnSettings().Dictionaries << QCoreApplication::applicationVersion();
    if (part == cpSource) {
        // The plus sign keeps an empty robots.txt ("+") apart from one that couldn't be read (""),
        // as they may lead to different results.
        texts += {page.LoadedURL, page.Source, page.RobotsHeader.trimmed(), JobLogTime(page.ModifiedDate),
                  page.RobotsTxt ? u'+' + *page.RobotsTxt : QString()};
        texts += page.ExternalCSS.keys() + page.ExternalCSS.values();
    } else {
        // The addresses of linked pages are left out: the same texts in the same order give the
        // same sum wherever they lie.
        for (const TLinkedPage &linked : part == cpTheme ? page.ThemePages : page.BackLinkPages)
            texts += {linked.Title, linked.Description, linked.Body, linked.LinkTexts};
    }
    QCryptographicHash sum(QCryptographicHash::Md5);
    // The zero byte ends each text. Without it "ab", "c" and "a", "bc" would give the same sum.
    for (const QString &text : std::as_const(texts))
        sum.addData(text.toUtf8() + '\0');
    return QString::fromLatin1(sum.result().toHex());
}

// Gives an empty map when the entry can't be read or its basis differs, so callers needn't tell
// the two apart. The basis is compared first, and the list of outdated results isn't even read.
TReadyResults readResults(TAnCacheItem &entry, const QString &basis)
{
    QStringList texts; // keyword, parameter, value …
    read(entry, [&](TAnCacheItem &item) { return item.ReadString(Section, u"Basis"_s) == basis && item.ReadStrings(Section, u"List"_s, texts); });
    TReadyResults results;
    for (qsizetype i = 0; i + 2 < texts.size(); i += 3)
        results[texts[i]][texts[i + 1]] = texts[i + 2];
    return results;
}

// The settings of the count aren't part of the ID. A page thus has one density entry, and a count
// with other settings takes its place.
TAnCacheItem *densityEntry(TAnCache &cache, const TPageSource &page)
{
    if (page.Local || isElsewhere(page) || !isAllowed(cache, _AnCacheCOMPONTHEPAGE))
        return nullptr;
    return &cache.FindItemByID({platform::canonicalUrl(page.URL), _AnCacheDensityType});
}

// "own": the stop words of the page's language are left out, too; once they were counted.
QString described(const TDensitySettings &settings)
{
    // Compared as a whole with the stored text, so a change of its wording makes earlier entries
    // unusable. 17 digits are enough to tell any two doubles apart.
    return u"%1 %2 %3 own"_s.arg(settings.Areas).arg(settings.Lengths).arg(settings.MinDensity, 0, 'g', 17);
}

} // namespace

// Keeps references to the cache and the user's page, so both must outlive this object.
TPageCache::TPageCache(TAnCache &cache, const TPageSource &userPage, const QString &engine, const QString &linkQuery)
    : m_cache(cache), m_userPage(userPage), m_engine(engine), m_linkQuery(linkQuery)
{
}

// Knows the user's page by its address in memory, so a copy of it would be treated as a
// competitor's. The comparisons with `part` rest on the order of TCachePart: above cpRobotsAndCSS
// come the theme, link count and back links; up to cpTheme come the parts read from the site
// itself.
TAnCacheItem *TPageCache::entry(const TPageSource &page, TCachePart part, bool ofResults) const
{
    // The user's own page, robots.txt and styles are always read anew: who has mended them wants to see it.
    const bool isWanted = &page == &m_userPage ? part > cpRobotsAndCSS && m_cache.GetUserNameValueB(_AnCacheMYOFFTHEPAGE, true)
                                               : isAllowed(m_cache, part == cpSource ? _AnCacheCOMPONTHEPAGE : _AnCacheCOMPOFFTHEPAGE);
    // Link counts and back links belong to the address that was asked for, so for them it doesn't
    // matter that the page led elsewhere.
    if (page.Local || page.HasError() || !isWanted || (part <= cpTheme && isElsewhere(page)))
        return nullptr;
    // Indexed by TCachePart, so the order must be the same. The last two hold the link query, and
    // another query gets another entry.
    const QString names[] = {_AnCachePSSection, u"Robots and CSS"_s, _AnCacheThemeSection, _AnCacheExtLnkSection + u' ' + m_linkQuery,
                             _AnCacheBLSection + u' ' + m_linkQuery};
    // Results also depend on the engine and MorphoString(), hence each pair of these has an entry
    // of its own beside that of the texts.
    const QString name = ofResults ? QStringList{_AnCacheResultsSection, names[part], m_engine, MorphoString()}.join(u' ') : names[part];
    return &m_cache.FindItemByID({platform::canonicalUrl(page.URL), _AnCacheOptimizeType, name});
}

QString TPageCache::named(const TPageSource &page, TCachePart part) const
{
    switch (part) {
    case cpSource: return u"page source for: "_s + page.URL;
    case cpRobotsAndCSS: return u"Robots.txt and External CSS for: "_s + page.URL;
    case cpTheme: return u"THEME Files for: "_s + page.URL;
    case cpBackLinkPages: return u"Back Links THEME Files for: %1 from %2"_s.arg(page.URL, m_engine);
    case cpLinkCount: break;
    }
    // The values are put in by one call, since an address may hold "%20" or "%3", which a further
    // arg() would take for a place to fill.
    return u"ExtLinks count from %1 for: %2 = %3"_s.arg(m_engine, page.URL, page.ExtLinksCount);
}

QString TPageCache::named(const TPageSource &page, TCachePart part, const QString &keyword) const
{
    const QString what = part == cpSource ? u"ready results for: "_s + page.URL
        : part == cpTheme                 ? u"THEME results for: "_s + page.URL
                                          : u"Back Links THEME results for: %1 from %2"_s.arg(page.URL, m_engine);
    return u"%1; keyword: %2 (%3)"_s.arg(what, keyword, MorphoString());
}

// Without an entry the page and its flags stay untouched. The log line comes after reading, as it
// may show the link count just found.
void TPageCache::Read(TPageSource &page, TCachePart part) const
{
    TAnCacheItem *found = entry(page, part);
    if (!found)
        return;
    const bool isRead = read(*found, [&](TAnCacheItem &item) {
        switch (part) {
        // Each case sets the flag and returns it, so the flag and the outcome of the read can't
        // differ.
        case cpSource: return page.SourceFromCache = readSource(item, page);
        case cpRobotsAndCSS: return page.RobotsCSSFromCache = readRobotsAndCSS(item, page);
        case cpTheme: return page.ThemeInCache = readPages(item, page.ThemePages);
        case cpBackLinkPages: return page.BLThemeFromCache = readPages(item, page.BackLinkPages);
        case cpLinkCount: page.ExtLinksCount = item.ReadString(Section, u"Count"_s);
        }
        // An empty count stands for one that wasn't stored; "0" is a count like others.
        return page.ExtLinksFromCache = !page.ExtLinksCount.isEmpty();
    });
    if (isRead)
        logRead(named(page, part));
}

void TPageCache::Write(const TPageSource &page, TCachePart part) const
{
    // "1200" is worth keeping, but "TIT_NOTFND" isn't, and will be asked for anew.
    const bool isCounted = !page.ExtLinksCount.isEmpty() && page.ExtLinksCount[0].isDigit();
    // In the order of TCachePart, too. Theme and back-link pages go by their Keep flags alone.
    const bool isNew[] = {!page.SourceFromCache, !page.RobotsCSSFromCache && page.RobotsTxt && page.KeepRobotsCSS, page.KeepTheme,
                          !page.ExtLinksFromCache && isCounted, page.KeepBackLinks};
    TAnCacheItem *found = isNew[part] ? entry(page, part) : nullptr;
    if (!found)
        return;
    const bool isWritten = write(*found, [&](TAnCacheItem &item) {
        switch (part) {
        case cpSource: return writeSource(item, page);
        case cpRobotsAndCSS: return writeRobotsAndCSS(item, page);
        case cpTheme: return writePages(item, page.ThemePages);
        case cpBackLinkPages: return writePages(item, page.BackLinkPages);
        case cpLinkCount: item.WriteString(Section, u"Count"_s, page.ExtLinksCount);
        }
        return true;
    });
    if (isWritten)
        logWritten(named(page, part));
}

TReadyResults TPageCache::ReadResults(const TPageSource &page, TCachePart part, const QStringList &keywords) const
{
    TAnCacheItem *found = entry(page, part, true);
    // The checksum runs over all texts of the part, so it is spared when there is nothing to
    // compare it with.
    TReadyResults results = found && !found->IsEmpty() ? readResults(*found, basisOf(page, part)) : TReadyResults();
    // The entry may hold keywords of earlier runs that nobody asked for now.
    results.removeIf([&](TReadyResults::iterator result) { return !keywords.contains(result.key()); });
    for (const QString &keyword : results.keys())
        logRead(named(page, part, keyword));
    return results;
}

// An entry is written whole, so what it has is read first and joined with the new results. If the
// texts have changed since, the old results fall away here.
void TPageCache::WriteResults(const TPageSource &page, TCachePart part, const TReadyResults &results) const
{
    TAnCacheItem *found = results.isEmpty() ? nullptr : entry(page, part, true);
    if (!found)
        return;
    const QString basis = basisOf(page, part);
    TReadyResults all = readResults(*found, basis);
    // A keyword in both takes all its values from the new results: with "tea" and "coffee" stored
    // and "tea" new, "coffee" stays and "tea" is replaced.
    all.insert(results);
    QStringList texts;
    // A keyword without values leaves no triple, so ReadResults won't find it later.
    for (const auto &[keyword, values] : all.asKeyValueRange())
        for (const auto &[parameter, value] : values.asKeyValueRange())
            texts += {keyword, parameter, value};
    const bool isWritten = write(*found, [&](TAnCacheItem &item) {
        item.WriteString(Section, u"Basis"_s, basis);
        return item.WriteStrings(Section, u"List"_s, texts);
    });
    for (const QString &keyword : isWritten ? results.keys() : QStringList())
        logWritten(named(page, part, keyword));
}

bool ReadDensityCache(TAnCache &cache, TPageSource &page, const TDensitySettings &settings)
{
    TAnCacheItem *entry = densityEntry(cache, page);
    return entry && read(*entry, [&](TAnCacheItem &item) {
        QStringList lines;
        if (item.ReadString(Section, u"Settings"_s) != described(settings) || !item.ReadStrings(Section, u"Phrases"_s, lines))
            return false;
        // Filled aside and moved into the page at the end, so that a bad line leaves the page
        // without half a count.
        TPageDensity density{item.ReadInteger(Section, u"Total number of words"_s), item.ReadInteger(Section, u"Possible stop words"_s)};
        for (const QString &line : std::as_const(lines)) {
            const QStringList fields = line.split(u'\t');
            // One line with other than five fields makes the whole entry void, and the page has to
            // be loaded after all.
            if (fields.size() != 5)
                return false;
            // The first two fields are the indexes: "0", "1", "green tea", "3", "1.5" goes to
            // Areas[0][1] with quantity 3 and density 1.5.
            density.Areas.at(fields[0].toUInt()).at(fields[1].toUInt()).push_back({fields[2], fields[3].toInt(), fields[4].toDouble()});
        }
        page.Density = std::move(density);
        page.LoadedURL = item.ReadString(Section, u"Page URL"_s);
        logRead(u"Density results for: "_s + page.URL);
        return true;
    });
}

void WriteDensityCache(TAnCache &cache, const TPageSource &page, const TDensitySettings &settings)
{
    // Reports read such remarks from the page's source, which isn't kept.
    const bool hasRemark = !page.Unread.isEmpty() || !page.Canonical.isEmpty();
    TAnCacheItem *entry = page.HasError() || hasRemark ? nullptr : densityEntry(cache, page);
    if (!entry)
        return;
    const bool isWritten = write(*entry, [&](TAnCacheItem &item) {
        QStringList lines;
        // Area and length are written as indexes from 0, just as ReadDensityCache uses them, and
        // the results keep their order within each list.
        for (size_t area = 0; area < DensityAreaCount; ++area)
            for (size_t length = 0; length < LongestPhrase; ++length)
                for (const TDensityResult &result : page.Density.Areas[area][length])
                    lines += QStringList{QString::number(area), QString::number(length), result.Phrase, QString::number(result.Quantity),
                                         QString::number(result.Density, 'g', 17)}.join(u'\t');
        item.WriteString(Section, u"Settings"_s, described(settings));
        item.WriteString(Section, u"Page URL"_s, page.LoadedURL);
        item.WriteInteger(Section, u"Total number of words"_s, page.Density.TotalWordCount);
        item.WriteInteger(Section, u"Possible stop words"_s, page.Density.StopWordCount);
        return item.WriteStrings(Section, u"Phrases"_s, lines);
    });
    if (isWritten)
        logWritten(u"Density results for: "_s + page.URL);
}

} // namespace Gradecore
