/*
 * Turns the links of a report into a flat list of rows with a figure for every row and column. The
 * constructor does all the work: select() copies what passes the filter into one list, then one of
 * the make functions sorts it and walks it in runs of equal keys, adding rows, figures and changes
 * as it goes. So each sort order must fit the run keys used after it. Presences are merged as bits
 * and go through Settled() before they are counted or shown.
 */
#include "Refcore/LinkViews.h"
#include "JXSEBaseDlg/Tables.h"
#include "JXSEPars/PlainText.h"
#include "zqwtool/Uwordtool.h"

using namespace JXSEDlg;
using JXSEBaseDlg::Count;

namespace Refcore {

// A link with the key of the query that found it: once the lists of all queries are joined,
// nothing else tells whose it is.
struct TLinkView::TEntry : TLink
{
    int Engine = 0, Phrase = 0;
};

namespace {

// Calls for each run of entries that have the same key.
template<class Entries, class Key, class Visit>
void forEachRun(const Entries &entries, Key key, Visit visit)
{
    // Equal keys must lie side by side, or a key makes several runs. The spans point into
    // `entries`, so visit() mustn't change that list.
    for (auto first = entries.begin(), end = first; first != entries.end(); first = end) {
        end = std::find_if(first, entries.end(), [&](const auto &entry) { return std::invoke(key, entry) != std::invoke(key, *first); });
        visit(std::span(first, end));
    }
}

// Entries that `counts` turns down add nothing. New for one engine and gone for another sets both
// bits, so such a link counts for both days.
TPresence presenceOf(const auto &entries, auto counts)
{
    TPresence sum = lpNone;
    for (const auto &entry : entries)
        sum |= counts(entry) ? entry.Presence : lpNone;
    return Settled(sum);
}

// Compares the whole value, where isListed() looks for the bit: an entry with lpOpen and something
// else is counted, but not listed.
bool isCounted(const TLink &link)
{
    return link.Presence != lpOpen;
}

bool isListed(const TLink &link)
{
    return !(link.Presence & lpOpen);
}

bool isLast(const TLink &link)
{
    return link.Presence & lpNew;
}

// The presence is the index, so it must be settled first: the array has four entries and [] checks
// nothing.
TChangeImage changeOf(TPresence presence)
{
    return std::array{ciNone, ciAdded, ciRemoved, ciFound}[presence];
}

} // namespace

TLinkView::TLinkView(const std::shared_ptr<const TLinks> &links, int view, const TFilterRec &filter) : Links(links), View(view)
{
    const TDezariScanRecord &record = links->Record;
    // Must be set before the first addRow(), which sizes the figures by the number of columns.
    m_columns = QList{Total} + (record.ReportCode == scanLinkingSites ? record.PhraseIds : record.LinkSourceIds());
    std::vector<TEntry> entries = select(filter);
    // The report has to be told apart before the view: rtSummary and rtSummaryByPhrase are both 0.
    if (record.ReportCode == scanLinkingPages)
        makePages(std::move(entries));
    else if (record.ReportCode == scanLinkingSites)
        makeSites(std::move(entries), filter.DomainCntOn ? filter.DomainCnt : 0);
    else if (view == rtSummaryByPhrase || view == rtSummaryByKeyword)
        makeTextCounts(view == rtSummaryByKeyword ? wordsOf(entries) : std::move(entries));
    else
        makeTextRows(std::move(entries));
}

// Gives the new row's place, for Parent and figure(). Growing the figures may move them, so a
// reference from figure() is good until the next addRow().
int TLinkView::addRow(const TLinkRow &row)
{
    Rows.push_back(row);
    m_figures.resize(Rows.size() * size_t(m_columns.size()));
    return int(Rows.size() - 1);
}

// Links that are lpOpen stay: they show nowhere, but keep what others have lost from counting as gone altogether.
auto TLinkView::select(const TFilterRec &filter) -> std::vector<TEntry>
{
    // Needs a pass of its own: the filter below asks how a text has changed over all queries,
    // which isn't known before the last one is seen.
    if (Links->Record.ReportCode == scanLinkTexts) {
        for (const auto &[key, query] : Links->Queries) {
            for (const TLink &link : query.Links)
                m_phrases[{link.Text, link.Type}] |= link.Presence;
        }
    }
    const std::vector<bool> sites = filter.PassingSites(*Links), texts = filter.PassingTexts(*Links);
    std::vector<TEntry> entries;
    for (const auto &[key, query] : Links->Queries) {
        for (const TLink &link : query.Links) {
            // The text of an unread page is a reason and no link text, so it is filtered like a
            // page without link. SEs gets the change of the page, Texts that of the text. What is
            // dropped raises IsFiltered unless it is lpOpen, which wouldn't have shown anyway.
            if (sites[size_t(link.Site)] && texts[size_t(link.Type == ltUnread ? txNoLink : link.Text)] && filter.Passes(link.Type)
                && filter.SEs.Passes(link.PagePresence) && filter.Texts.Passes(Settled(m_phrases.value({link.Text, link.Type}))))
                entries.push_back({link, key.SeId, key.PhraseId});
            else
                IsFiltered |= isCounted(link);
        }
    }
    return entries;
}

// A linking page counts once for each page that it links to. The entries are in the order of both.
TLinkFigure TLinkView::countPages(std::span<const TEntry> links, int column)
{
    TLinkFigure count{.Last = 0, .Before = 0};
    bool isAnyNew = false;
    forEachRun(links, [](const TEntry &entry) { return std::pair(entry.Url, entry.Phrase); }, [&](std::span<const TEntry> page) {
        // For Total the engines' entries for a page are merged, so it counts once however many
        // have found it.
        const TPresence presence = presenceOf(page, [column](const TEntry &entry) { return column == Total || entry.Engine == column; });
        count.Last += bool(presence & lpNew);
        count.Before += bool(presence & lpGone);
        isAnyNew |= presence == lpNew;
    });
    // Pages A and B before, B and C now: both counts are 2, but C is new, so the figure is marked
    // as replaced.
    count.IsReplaced = isAnyNew && count.Last == count.Before;
    return count;
}

void TLinkView::makePages(std::vector<TEntry> entries)
{
    const auto siteOfPage = [](const TEntry &entry) { return std::pair(entry.Phrase, entry.Site); };
    std::ranges::sort(entries, {}, [](const TEntry &entry) { return std::tuple(entry.Phrase, entry.Site, entry.Url); });
    QHash<int, int> pages;
    // The project's pages get their rows first, so one without links shows too and the parents are
    // there before their children.
    for (const int phrase : Links->Record.PhraseIds)
        pages[phrase] = addRow({.Phrase = phrase});
    forEachRun(entries, siteOfPage, [&](std::span<const TEntry> site) {
        if (std::ranges::none_of(site, isListed))
            return;
        const int phrase = site[0].Phrase, page = pages[phrase], row = addRow({.Parent = page, .Phrase = phrase, .Site = site[0].Site});
        if (Rows[size_t(page)].Site < 0)
            Rows[size_t(page)].Site = site[0].Site;
        for (const int engine : Links->Record.LinkSourceIds()) {
            // An engine with nothing to show keeps the empty figure, -1 and not 0.
            if (std::ranges::none_of(site, [engine](const TEntry &entry) { return entry.Engine == engine && isListed(entry); }))
                continue;
            TLinkFigure &count = figure(row, engine) = countPages(site, engine);
            // Without a day to compare with, 0 would claim that there were no pages before.
            if (!Links->Queries.at({engine, phrase}).Compared.isValid())
                count.Before = -1;
        }
        const TLinkFigure all = countPages(site, Total); // else each engine would count a change again, even one that another denies
        Summary.UpDown += all.IsReplaced;
        Count(Summary, GetChangesImageIndex(all.Last, all.Before, false));
        forEachRun(site, &TEntry::Url, [&](std::span<const TEntry> found) {
            if (std::ranges::none_of(found, isListed))
                return;
            // Linking pages have neither text nor type, so an engine has one entry for an address
            // here. That is why its mark is set and not merged as in putMarks().
            const int link = addRow({.Parent = row, .Phrase = phrase, .Site = site[0].Site, .Url = found[0].Url});
            for (const TEntry &entry : found)
                figure(link, entry.Engine).Mark = Settled(entry.Presence);
        });
    });
}

// Marks the columns of the competitors, or of the engines, which find the same link.
void TLinkView::putMarks(int row, std::span<const TEntry> entries)
{
    const bool ofEngines = Links->Record.ReportCode == scanLinkTexts;
    const auto column = ofEngines ? &TEntry::Engine : &TEntry::Phrase;
    for (const TEntry &entry : entries)
        figure(row, entry.*column).Mark |= entry.Presence;
    for (const int id : std::as_const(m_columns)) {
        TPresence &mark = figure(row, id).Mark;
        mark = Settled(mark);
        if (!ofEngines)
            Count(Summary, changeOf(mark));
    }
    // Counts the link once over all engines, and as no change when one has gained it and another
    // lost it. The first entry's type holds for all, as it is part of the run key in
    // makeTextRows().
    if (ofEngines && entries[0].Type >= ltText) // a page that has lost its link gains none
        Count(Summary, changeOf(presenceOf(entries, [](const TEntry &) { return true; })));
}

void TLinkView::makeSites(std::vector<TEntry> entries, int least)
{
    std::ranges::sort(entries, {}, [](const TEntry &entry) { return std::pair(entry.Site, entry.Url); });
    forEachRun(entries, &TEntry::Site, [&](std::span<const TEntry> site) {
        int competitors = 0, marks = 0;
        for (const int id : Links->Record.PhraseIds) {
            // `marks` also counts competitors that have lost their links, `competitors` those that
            // are linked on the last day.
            const TPresence mark = presenceOf(site, [id](const TEntry &entry) { return entry.Phrase == id; });
            competitors += bool(mark & lpNew);
            marks += mark != lpNone;
        }
        if (!marks)
            return;
        const auto linked = std::ranges::find_if(site, isLast);
        const TLinkRow domain{.Phrase = (linked == site.end() ? site[0] : *linked).Phrase, .Site = site[0].Site};
        if (View == rtSummary) {
            IsFiltered |= competitors < least;
            if (competitors >= least) {
                const int row = addRow(domain);
                putMarks(row, site);
                figure(row, Total).Last = competitors ? competitors : -1;
            }
            return;
        }
        // Without a minimum the site has its row even if no page follows, so a lost site still
        // shows. With one, the row waits for the first page that passes.
        int group = least ? -1 : addRow(domain);
        forEachRun(site, &TEntry::Url, [&](std::span<const TEntry> page) {
            const int links = int(std::ranges::count_if(page, isLast));
            IsFiltered |= links < least;
            // A page needs a link on the last day even without a minimum. With least and links
            // both 0 it is skipped, but IsFiltered isn't raised, as 0 < 0 is false.
            if (links < std::max(least, 1))
                return;
            if (group < 0)
                group = addRow(domain);
            const int row = addRow({.Parent = group, .Phrase = std::ranges::find_if(page, isLast)->Phrase, .Site = domain.Site, .Url = page[0].Url});
            putMarks(row, page);
            figure(row, Total).Last = links;
        });
    });
}

// Thai has no blanks between words. Nor have Chinese and Japanese, whose single characters would tell nobody anything.
static QStringList partedWords(const QString &text)
{
    QStringList words;
    for (const QString &word : JXSEPars::GetWordsForPhrase(text))
        words += std::ranges::any_of(word, [](QChar c) { return c.script() == QChar::Script_Thai; }) ? zqwtool::GetWordList(word) : QStringList(word);
    return words;
}

// An entry for each word of each link, with the word in place of the text.
auto TLinkView::wordsOf(const std::vector<TEntry> &links) -> std::vector<TEntry>
{
    QHash<QString, int> numbers; // in the order in which they were met
    std::vector<QList<int>> ofText(size_t(Links->Texts.size()));
    std::vector<TEntry> entries;
    for (TEntry entry : links) {
        if (entry.Text <= txNoText || entry.Type == ltUnread)
            continue;
        QList<int> &words = ofText[size_t(entry.Text)];
        if (words.isEmpty()) {
            for (const QString &word : partedWords(Links->Texts[entry.Text])) {
                // The number is the size before the insert: 0, 1, 2 and so on. A word that a text
                // has twice makes two entries, which countPages() merges again.
                if (!numbers.contains(word))
                    numbers.insert(word, int(numbers.size()));
                words += numbers[word];
            }
        }
        for (const int word : std::as_const(words)) {
            entry.Text = word;
            entries.push_back(entry);
        }
    }
    Words = numbers.keys();
    std::ranges::sort(Words, ComesBefore);
    // Turns numbers into places: if "b" was met first and "a" second, they have numbers 0 and 1,
    // and places becomes {1, 0}.
    std::vector<int> places(size_t(Words.size()));
    for (int place = 0; const QString &word : std::as_const(Words))
        places[size_t(numbers[word])] = place++;
    for (TEntry &entry : entries)
        entry.Text = places[size_t(entry.Text)];
    return entries;
}

// What wasn't there before has no count to be compared with.
void TLinkView::makeTextCounts(std::vector<TEntry> entries)
{
    std::ranges::sort(entries, {}, [](const TEntry &entry) { return std::tuple(entry.Text, entry.Type, entry.Url, entry.Phrase); });
    const bool isCompared = std::ranges::any_of(Links->Queries, [](const auto &query) { return query.second.Compared.isValid(); });
    forEachRun(entries, [](const TEntry &entry) { return std::pair(entry.Text, entry.Type); }, [&](std::span<const TEntry> links) {
        if (std::ranges::none_of(links, isCounted))
            return;
        TLinkRow phrase{.Type = links[0].Type};
        (View == rtSummaryByKeyword ? phrase.Word : phrase.Text) = links[0].Text;
        // By keyword phrase.Text stays -1, which m_phrases doesn't have, so a word has no presence
        // and is judged by its counts. A kept text stays at lpNone as well, and its change in
        // number is counted below.
        if (const TPresence presence = Settled(m_phrases.value({phrase.Text, phrase.Type})); presence != lpKept)
            phrase.Presence = presence;
        const bool isLink = phrase.Type >= ltText;
        if (isLink)
            Count(Summary, changeOf(phrase.Presence));
        const int row = addRow(phrase);
        for (const int column : std::as_const(m_columns)) {
            const TLinkFigure pages = countPages(links, column);
            TLinkFigure &count = figure(row, column);
            // Last 0 and Before 3 stay as they are, a loss. Last 2 and Before 0 become 2 and -1.
            // With both 0 the figure is empty.
            count = {.Last = pages.Last || pages.Before ? pages.Last : -1, .Before = pages.Before && isCompared ? pages.Before : -1};
            if (isLink && column == Total && phrase.Presence == lpNone) // else a lost text counts again for each engine
                Count(Summary, GetChangesImageIndex(count.Last, count.Before, false));
        }
    });
}

void TLinkView::makeTextRows(std::vector<TEntry> entries)
{
    // That a page had no link before isn't a loss, but would be shown as one.
    std::erase_if(entries, [](const TEntry &entry) { return entry.Type == ltNoLink && entry.Presence == lpGone; });
    for (TEntry &entry : entries) {
        if (entry.Type == ltNoLink && isListed(entry)) // a page that has taken its link away hasn't been added
            entry.Presence = entry.PagePresence;
    }
    const auto groupOf = [this](const TEntry &entry) { return View == rtByReferrer ? entry.Site : View == rtByPage ? entry.Phrase : entry.Text; };
    // Begins with the group, so one sort serves both kinds of runs. The engine isn't part of it:
    // what several engines say of a link becomes one row with a mark for each.
    const auto linkOf = [&](const TEntry &entry) { return std::tuple(groupOf(entry), entry.Url, entry.Type, entry.Text, entry.Phrase); };
    std::ranges::sort(entries, {}, linkOf);
    // Links with nothing to show are dropped first, so that no group is made for them alone. Of
    // the others the open entries stay, since putMarks() merges them too.
    std::vector<TEntry> listed;
    forEachRun(entries, linkOf, [&](std::span<const TEntry> link) {
        if (std::ranges::any_of(link, isListed))
            listed.insert(listed.end(), link.begin(), link.end());
    });
    forEachRun(listed, groupOf, [&](std::span<const TEntry> links) {
        const auto rowOf = [](const TEntry &entry, int parent) {
            return TLinkRow{.Parent = parent, .Phrase = entry.Phrase, .Site = entry.Site, .Url = entry.Url, .Text = entry.Text, .Type = entry.Type};
        };
        const int group = addRow(rowOf(links[0], -1));
        forEachRun(links, linkOf, [&](std::span<const TEntry> link) { putMarks(addRow(rowOf(link[0], group)), link); });
    });
}

} // namespace Refcore
