#pragma once
// What the cells of a list of keywords show, and how they sort. Figures are read when they are drawn.
#include "Termcore/Run.h"
#include "Termhunter/KeywordsConfig.h"
#include "zqTreeTable/uTreeDraws.h"

namespace Termhunter {

struct TCellId
{
    int Keyword = 0;
    int Position = 0; // of the competitor whose row it is

    static TCellId Of(qintptr value) { return {int(value), int(value >> 32)}; }
    operator qintptr() const { return qintptr(Position) << 32 | quint32(Keyword); }
};

QString EngineName(int engine);
QString ColumnCaption(const Termcore::TViewData &view, Termcore::TMeasure measure);

// Outlives the painters that it gives.
class TCells
{
public:
    explicit TCells(const Termcore::TRun &run) : m_run(run) {}
    void SetView(std::shared_ptr<const Termcore::TViewData> view, const THighlight &highlight);
    const Termcore::TViewData *View() const { return m_view.get(); }
    void FiguresChanged() { m_sortKeys.clear(); }

    Ref<zqTreeTable::ITreeDraw> KeywordDraw(bool withCheck) const;
    Ref<zqTreeTable::ITreeDraw> FigureDraw(Termcore::TMeasure measure);
    Ref<zqTreeTable::ITreeDraw> CompetitorDraw() const;

private:
    void fillFigure(Termcore::TMeasure measure, TCellId id, zqTreeTable::TCell &cell) const;
    void fillRanking(int keyword, zqTreeTable::TCell &cell) const;
    void highlight(size_t range, zqTreeTable::TCell &cell) const;
    std::optional<double> sortKey(Termcore::TMeasure measure, TCellId id);

    const Termcore::TRun &m_run;
    std::shared_ptr<const Termcore::TViewData> m_view;
    THighlight m_highlight;
    std::array<std::array<zqStSkins::TSliceStyles, 2>, 3> m_rangeStyles; // plain and bold
    QHash<std::pair<int, qintptr>, std::optional<double>> m_sortKeys;    // sorting asks for each some thirty times
};

} // namespace Termhunter
