#pragma once
// The cell painters of the position checker's tables. They keep their own copy of what they are given.
#include "JXSEBaseDlg/Tables.h"
#include "JXSEDlg/PositionCells.h"
#include "Posicore/ProjectStore.h"
#include "Posicore/UrlMap.h"

namespace Posicore {

using JXSEBaseDlg::AddColumn;
using JXSEBaseDlg::TDraw;

// The value is the id. For keywords and engines 0 is the row "Total", which stays last.
TDraw KeywordDraw(const TSelection &selection, const QString &style = {});
TDraw SeDraw(const TSelection &selection, const QString &style = {});
TDraw SiteDraw(const TSelection &selection, const QString &style = {});
TDraw UrlsDraw(const TUrlMap &urls, const QString &siteUrl);
TDraw StatDraw(const TProjectStore::TMetrics &metrics, std::function<bool(QDate)> isOld, const QString &hintOfZero = {}); // by keyword

// The value is the row's index. One that waits for a scan shows how far that is.
enum TPosIcons { piMoves, piAll }; // whether added and dropped are marked too
TDraw PosDraw(const TCmpDataArr &rows, TPosIcons icons, int TPlace::*number = &TPlace::Position);
TDraw CountDraw(const TCmpDataArr &rows);
TDraw UrlDraw(const TCmpDataArr &rows, const TUrlMap &urls, const QString &siteUrl);

} // namespace Posicore
