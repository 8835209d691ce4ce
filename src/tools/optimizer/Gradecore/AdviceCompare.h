#pragma once
// The advice report: the user's page alone, beside a competitor's, or beside the pages at some ranks.
#include "Gradecore/CompareThread.h"
#include "Gradecore/HtmlAnalyzer.h"
#include "Gradecore/PageCache.h"
#include <map>

namespace Gradecore {

class TAdviceCompareThread : public TCompareThread
{
public:
    TAdviceCompareThread();

    bool OffPageAnalysis = false;
    bool ThemeAnalysis = false; // counts only with the former

protected:
    bool ShowsOwnRank() const override { return !LocalPage; }
    void Load(const std::vector<TPageSource *> &pages) override;
    void Analyse() override;
    void FillReport(Gradecommon::TWideTemplateParser &parser) override;
    QString ReportTitle() const override;

private:
    void loadOffPage(const std::vector<TPageSource *> &pages);
    std::vector<QStringList> queryLinks(const std::vector<TPageSource *> &pages);
    std::vector<TCachePart> measuredParts(const TPageSource &page) const;
    TReadyResults measure(const TPageSource &page, TCachePart part, const QStringList &keywords, const TAnalyseOptions &options) const;
    void fillSection(Gradecommon::TWideTemplateParser &parser, int keyword);
    void fillListOfPages(Gradecommon::TWideTemplateParser &parser, int keyword);
    bool wantsTheme() const { return OffPageAnalysis && ThemeAnalysis; }
    bool wantsBackLinks() const { return OffPageAnalysis && !Engine.IsGeneral() && m_mostBackLinks > 0; }
    TPageCache pageCache();

    const int m_linkEngine;
    const int m_mostBackLinks; // pages to read for each; 0: the user wants none
    std::optional<TdmSeData> m_rules;
    std::map<const TPageSource *, QList<TAnalyseValues>> m_values; // by keyword
};

} // namespace Gradecore
