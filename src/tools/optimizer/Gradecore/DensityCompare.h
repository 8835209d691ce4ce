#pragma once
// The density report: the words and phrases of the user's page, area by area, alone or beside those of one other page.
#include "Gradecore/CompareThread.h"

namespace Gradecore {

class TKeywordDensityCompareThread : public TCompareThread
{
public:
    TKeywordDensityCompareThread();

    TDensitySettings Settings;

protected:
    void Load(const std::vector<TPageSource *> &pages) override;
    void Analyse() override;
    void FillReport(Gradecommon::TWideTemplateParser &parser) override;
    QString ReportTitle() const override;

private:
    QSet<const TPageSource *> m_fromCache;
};

} // namespace Gradecore
