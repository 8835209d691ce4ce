#pragma once
// The advice report: the user's page alone, beside a competitor's, or beside the pages at some ranks.
#include "Gradecommon/AnData.h"
#include "Gradecore/CompareThread.h"
#include "Gradecore/HtmlAnalyzer.h"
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
};

} // namespace Gradecore
