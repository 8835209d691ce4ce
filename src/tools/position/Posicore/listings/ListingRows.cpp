/*
 * Writes the figures of an indexation report into its XML as plain tables. AddListingRows puts the
 * comparison options and the engines first, then either the own site's pages or the competitors'
 * counts. Rows are tied together by SE_ID, URL_ID and SITE_ID, so those of "Main" need not follow
 * the sorted order of the engines and sites.
 */
#include "Posicore/listings/ListingRows.h"
#include "JXSECmn/Engines.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"

using namespace JXSECmn;
using zqxml::TXmlNode;

namespace Posicore {
namespace {

class TReportTable
{
public:
    // The table is appended on construction, so it is there even without rows, and tables come in
    // the order in which they are declared.
    TReportTable(TXmlNode report, const char *name) : m_table(report.AppendElement("table")) { m_table.SetAttrValue("ref_id", name); }

    void AddRow(std::initializer_list<std::pair<const char *, QVariant>> fields)
    {
        TXmlNode row = m_table.AppendElement("row");
        // An invalid QVariant, as from unlessZero(), becomes an empty text.
        for (const auto &[name, value] : fields)
            row.SetAttrValue(name, value.toString());
    }

private:
    TXmlNode m_table;
};

QString nameText(QString name) // the service shows it as HTML
{
    // The ampersand goes first; otherwise the one brought in for "<" would be escaped again.
    return name.replace(u'&', "&amp;").replace(u'<', "&lt;");
}

QVariant unlessZero(int number)
{
    return number ? QVariant(number) : QVariant();
}

void addOptions(TXmlNode report, const TComparison &chosen)
{
    // Both names are worked out whatever the mode, because "ratio_titles" lists both. Their
    // numbers are those of "ratio": 3 is the best period, 1 the previous or chosen day; 0, for no
    // comparison, has no title.
    const QString day = chosen.Mode == rcDate ? FormatDateShort(chosen.Day) : tr("Previous"), best = BestPeriodName(chosen.Period);
    TReportTable options(report, "mail_options");
    options.AddRow({{"name", "compare_to"}, {"value", chosen.Mode == rcNone ? tr("None") : chosen.Mode == rcBest ? best : day}});
    options.AddRow({{"name", "ratio"}, {"value", chosen.Mode == rcNone ? 0 : chosen.Mode == rcBest ? 3 : 1}});
    options.AddRow({{"name", "ratio_titles"}, {"value", zqUtils::CommaText({"1=" + day, "3=" + best})}});
}

void addEngines(TXmlNode report, QList<TEngine> engines)
{
    // Sorts its own copy, so the query indexes, which follow the selection's order, aren't
    // disturbed.
    std::ranges::stable_sort(engines, [](const TEngine &a, const TEngine &b) { return a.Name.localeAwareCompare(b.Name) < 0; });
    const auto known = getSesInfo();
    TReportTable table(report, "SE");
    for (const TEngine &engine : std::as_const(engines))
        table.AddRow({{"SE_ID", engine.Id}, {"NAME", nameText(engine.Name)}, {"HINT", known->GetChild(engine.SeId)->GetValue(1)}});
}

// An engine that was scanned only once is compared with itself.
const TListing &comparedOf(const TListingData &data, int query)
{
    return data.Before(query).Day.isValid() ? data.Before(query) : data.Last(query);
}

void addPages(TXmlNode report, const TListingData &data)
{
    const QList<TEngine> &engines = data.Selection().Engines;
    // One lookup per engine, from address to day number. A missing address yields 0, which
    // unlessZero() turns into an empty value.
    QList<QHash<QString, int>> last(engines.size()), before(engines.size()); // the day on which the engine lists an address
    for (int engine = 0; engine < engines.size(); ++engine) {
        for (const TListedPage &page : data.Last(engine).Pages)
            last[engine][page.Url] = DayNumber(data.Last(engine).Day);
        for (const TListedPage &page : comparedOf(data, engine).Pages)
            before[engine][page.Url] = DayNumber(comparedOf(data, engine).Day);
    }
    TReportTable urls(report, "URL"), main(report, "Main");
    for (int id = 1; const QString &url : ListedUrls(data)) {
        // "Main" gets a row for each pair of page and engine, even where neither day lists the
        // page: three pages on two engines make six rows.
        int count = 0;
        for (int engine = 0; engine < engines.size(); ++engine) {
            const QVariant day = unlessZero(last[engine].value(url));
            count += day.isValid();
            main.AddRow({{"URL_ID", id}, {"SE_ID", engines[engine].Id}, {"FIRST_DT", day}, {"PREV_DT", unlessZero(before[engine].value(url))}, {"LAST_DT", day}});
        }
        // Written after the page's rows in "Main", as the number of engines that list it now is
        // known only then. The id moves on here and not earlier, so those rows share it.
        urls.AddRow({{"URL_ID", id++}, {"NAME", url}, {"SE_COUNT", unlessZero(count)}});
    }
}

void addSites(TXmlNode report, const TListingData &data, const TListingData &bestData)
{
    const TSelection &selection = data.Selection();
    QList<TPhrase> shown = selection.Competitors;
    // Marks 0 to 255 rank 1 to 256, and -1 ranks 300 and comes last; other values rank 0 and come
    // first. Equal ranks go by name.
    const auto rank = [](const TPhrase &site) { return site.Mark == -1 ? 300 : site.Mark >= 0 && site.Mark <= 255 ? site.Mark + 1 : 0; };
    std::ranges::stable_sort(shown, [&](const TPhrase &a, const TPhrase &b) {
        return rank(a) != rank(b) ? rank(a) < rank(b) : a.Text.localeAwareCompare(b.Text) < 0;
    });
    TReportTable sites(report, "Site"), main(report, "Main");
    for (const TPhrase &site : std::as_const(shown))
        sites.AddRow({{"SITE_ID", site.Id}, {"NAME", nameText(site.Text)}, {"DESCRIPTION", site.Name}, {"COLOR", site.Mark}});

    // A negative total is written as 0; the day number tells it apart from a counted 0.
    const auto count = [](const TListing &listing) { return std::max<qint64>(listing.Total, 0); };
    const auto day = [](const TListing &listing) { return listing.Total < 0 ? 0 : DayNumber(listing.Day); }; // 0: the count is unknown
    for (const TEngine &engine : selection.Engines) {
        for (const TPhrase &site : selection.Competitors) {
            const int query = selection.QueryIndex(engine.Id, site.Id);
            const TListing &last = data.Last(query), &before = comparedOf(data, query);
            // The best count is the Before side of the second data, which must have the same
            // engines and competitors in the same order. It wins only if higher: 500 against 480
            // gives the best day, 500 against 500 the last one.
            const TListing &best = bestData.Before(query).Total > last.Total ? bestData.Before(query) : last;
            main.AddRow({{"SE_ID", engine.Id}, {"SITE_ID", site.Id}, {"FIRST_DT", day(last)}, {"FIRST_CNT", count(last)},
                         {"PREV_DT", day(before)}, {"PREV_CNT", count(before)}, {"LAST_DT", day(last)}, {"LAST_CNT", count(last)},
                         {"BEST_DT", day(best)}, {"BEST_CNT", count(best)}});
        }
    }
}

} // namespace

void AddListingRows(jxReport::IjxReport &report, const TComparison &chosen, const TListingData &data, const TListingData *best)
{
    const TXmlNode root = query<jxFactory::IXmlObject>(report.GetData())->GetNode();
    addOptions(root, chosen);
    addEngines(root, data.Selection().Engines);
    // `best` is used only in the second branch, where it must not be null.
    if (data.Selection().Report == repIndexed)
        addPages(root, data);
    else
        addSites(root, data, *best);
}

} // namespace Posicore
