#pragma once
// The rows and figures of a report on linking pages, link texts or linking sites, in one of its views and with a filter. Any thread.
#include "JXSEIntf/Interfaces.h"
#include "Refcore/LinkFilter.h"

namespace Refcore {

enum TTextView { rtSummaryByPhrase, rtSummaryByKeyword, rtByReferrer, rtByPage, rtByPhrase };
enum TSitesView { rtSummary, rtDetail };

struct TLinkRow // has what it stands for; of the others a group has those of its first row
{
    int Parent = -1; // its place, which is before this one's
    int Phrase = 0;  // the id of the project's page
    int Site = -1, Url = -1, Text = -1, Word = -1;
    TLinkType Type = ltNoLink;
    TPresence Presence = lpNone; // of a phrase in the summary
};

struct TLinkFigure // a count, or a mark
{
    int Last = -1, Before = -1; // -1: none
    TPresence Mark = lpNone;
    bool IsReplaced = false; // as many pages as before, but not the same
};

class TLinkView
{
public:
    static constexpr int Total = 0; // the column beside those that have the id of an engine or competitor

    TLinkView(const std::shared_ptr<const TLinks> &links, int view, const TFilterRec &filter);

    const std::shared_ptr<const TLinks> Links;
    const int View;
    std::vector<TLinkRow> Rows;
    QStringList Words; // in alphabetical order
    JXSEIntf::TChangeSummary Summary;
    bool IsFiltered = false; // something is left out

    const TLinkFigure &Figure(int row, int column) const { return m_figures[size_t(row * m_columns.size() + m_columns.indexOf(column))]; }

private:
    struct TEntry;
    int addRow(const TLinkRow &row);
    TLinkFigure &figure(int row, int column) { return const_cast<TLinkFigure &>(Figure(row, column)); }
    static TLinkFigure countPages(std::span<const TEntry> links, int column);
    void putMarks(int row, std::span<const TEntry> entries);

    std::vector<TEntry> select(const TFilterRec &filter);
    std::vector<TEntry> wordsOf(const std::vector<TEntry> &links);
    void makePages(std::vector<TEntry> entries);
    void makeSites(std::vector<TEntry> entries, int least);
    void makeTextCounts(std::vector<TEntry> entries);
    void makeTextRows(std::vector<TEntry> entries);

    QList<int> m_columns;
    std::vector<TLinkFigure> m_figures; // row by row
    QHash<std::pair<int, int>, TPresence> m_phrases; // by text and type, whatever the filter
};

} // namespace Refcore
