#pragma once
// The tabs that each make one kind of report of the chosen page. What is chosen on them is kept with that page.
#include "Gradecore/CompareThread.h"
#include "Pagegrader/PageSheet.h"
#include "Pagegrader/ReportBoxes.h"

namespace Pagegrader {

using Engines = QList<Gradecore::TSearchEngine>;

// Its settings; the window puts them below the pages.
class AnalysisSettings : public QWidget
{
public:
    virtual void load(const TPageRow &page) = 0;
    // The job with all that is special to it. None: something is missing, and the user has been told.
    virtual std::unique_ptr<Gradecore::TCompareThread> makeJob(const TPageRow &page) = 0;

protected:
    AnalysisSettings(PageSheet &pages, const Engines &engines) : m_pages(pages), m_engines(engines) {}
    void setContent(const QList<zqStSkinCtrls::LayoutItem> &items);
    const Gradecore::TSearchEngine &engine(int index) const { return m_engines[index >= 0 && index < m_engines.size() ? index : 0]; }
    std::nullptr_t refuse(const QString &why);

    PageSheet &m_pages;

private:
    const Engines m_engines;
};

AnalysisSettings *NewAnalysisSettings(TReportType type, PageSheet &pages, const Engines &engines); // at least one

} // namespace Pagegrader
