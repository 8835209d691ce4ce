#pragma once
// What the tables of listings and of their histories are made of. Main thread only.
#include "JXSEDlg/ReportNodes.h"
#include "JXSEIntf/Interfaces.h"
#include "Posicore/RankDraws.h"

namespace Posicore::listing {

using JXSEIntf::TChangeSummary;
using zqStSkinTree::TCell;
using zqTreeTable::ITreeTable;

// Sorts by what `key` makes of a value.
template<class Key>
TDraw Draw(zqTreeTable::TFillCell fill, Key key)
{
    return zqTreeTable::CellDraw(std::move(fill), [key](qintptr a, qintptr b, zqTreeTable::TSortType) {
        const auto first = key(a), second = key(b);
        if constexpr (std::is_convertible_v<decltype(first), QString>)
            return zqTreeTable::CompareText(first, second);
        else
            return (second < first) - (first < second);
    });
}

TDraw SiteLinkDraw(const TSelection &selection); // the value is the competitor's id
void FillPresence(TCell &cell, qintptr change);  // of PresenceImage()
void FillUrl(TCell &cell, const QString &url);
QString SiteAddress(const TPhrase &site); // with a scheme

Ref<ITreeTable> NewTable(const QString &layoutKey);
void AddDrawnColumn(ITreeTable &table, int id, const QString &caption, int width, const TDraw &draw, Qt::Alignment align = Qt::AlignLeft, int level = 0);
QList<TEngine> ShownEngines(const TSelection &selection); // in the order of their columns
bool IsVisible(ITreeTable &table, int column);
inline JXSEDlg::TChangeImage PresenceImage(bool is, bool was)
{
    return is ? (was ? JXSEDlg::ciFound : JXSEDlg::ciAdded) : was ? JXSEDlg::ciRemoved : JXSEDlg::ciNone;
}
void Count(TChangeSummary &summary, JXSEDlg::TChangeImage change);

} // namespace Posicore::listing
