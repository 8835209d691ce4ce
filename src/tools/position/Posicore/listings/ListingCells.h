#pragma once
// What the tables of listings and of their histories are made of. Main thread only.
#include "JXSEDlg/ReportNodes.h"
#include "JXSEIntf/Interfaces.h"
#include "Posicore/reports/RankDraws.h"

namespace Posicore::listing {

using JXSEBaseDlg::AddDrawnColumn, JXSEBaseDlg::Count, JXSEBaseDlg::Draw, JXSEBaseDlg::IsVisible, JXSEBaseDlg::NewTable;
using JXSEIntf::TChangeSummary;
using zqStSkinTree::TCell;
using zqTreeTable::ITreeTable;

TDraw SiteLinkDraw(const TSelection &selection); // the value is the competitor's id
void FillPresence(TCell &cell, qintptr change);  // of PresenceImage()
void FillUrl(TCell &cell, const QString &url);
QString SiteAddress(const TPhrase &site); // with a scheme

QList<TEngine> ShownEngines(const TSelection &selection); // in the order of their columns
inline JXSEDlg::TChangeImage PresenceImage(bool is, bool was)
{
    return is ? (was ? JXSEDlg::ciFound : JXSEDlg::ciAdded) : was ? JXSEDlg::ciRemoved : JXSEDlg::ciNone;
}

} // namespace Posicore::listing
