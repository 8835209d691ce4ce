#pragma once
// What the tree tables of report pages and history dialogs are made with. Main thread only.
#include "JXSEDlg/PositionCells.h"
#include "JXSEDlg/ReportNodes.h"
#include "JXSEIntf/Interfaces.h"
#include "zqTreeTable/uTreeTable.h"

namespace JXSEBaseDlg {

using TDraw = Ref<zqTreeTable::ITreeDraw>;

// Sorts by what `key` makes of a value. Where that is an empty std::optional, the row stays last both ways.
template<class Key>
TDraw Draw(zqTreeTable::TFillCell fill, Key key)
{
    return zqTreeTable::CellDraw(std::move(fill), [key](qintptr a, qintptr b, zqTreeTable::TSortType type) {
        const auto first = key(a), second = key(b);
        if constexpr (requires { first.has_value(); }) {
            if (!first || !second)
                return JXSEDlg::LastBothWays(!first, !second, type);
        }
        if constexpr (std::is_convertible_v<decltype(first), QString>)
            return zqTreeTable::CompareText(first, second);
        else
            return (second < first) - (first < second);
    });
}

Ref<zqTreeTable::ITreeTable> NewTable(const QString &layoutKey = {});
// They follow those that are there.
void AddColumn(zqTreeTable::ITreeTable &table, int id, const QString &caption, int width, Qt::Alignment align = Qt::AlignLeft);
void AddDrawnColumn(zqTreeTable::ITreeTable &table, int id, const QString &caption, int width, const TDraw &draw,
    Qt::Alignment align = Qt::AlignLeft, int level = 0);
bool IsVisible(zqTreeTable::ITreeTable &table, int column);

void Count(JXSEIntf::TChangeSummary &summary, JXSEDlg::TChangeImage change);

} // namespace JXSEBaseDlg
