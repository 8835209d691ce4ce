#pragma once
// The tables of "Linking pages", "Link text analysis" and "Linking sites overview", with or without their page. Main thread only.
#include "Refcore/DezariScanUnit.h"
#include "Refcore/LinkViews.h"
#include "Refreports/Draws.h"

namespace Refreports {

struct TLinkReport
{
    std::shared_ptr<const Refcore::TLinkView> View{};
    std::shared_ptr<const Refcore::TDezariScan> Scan{}; // these two while it runs
    Refcore::TPendingQueries Pending{};
    QMap<Refcore::TQueryKey, QString> Failures{}; // of the last scan

    // A scan has the table made anew every few seconds, which mustn't hold the window.
    static constexpr size_t MostRowsWhileScanning = 20'000;
    bool IsCut() const { return Scan && View->Rows.size() > MostRowsWhileScanning; }

    // The engines that left a query of the last scan without an answer, where no column of theirs says so: sites may be missing.
    QString NotScanned() const;

    Ref<zqTreeTable::ITreeTable> BuildTable() const; // a row's key is its place in the view; a column's id that of its engine or competitor
};

QString LinkTypeName(Refcore::TLinkType type);
void FillAddress(zqStSkinTree::TCell &cell, const QString &url, bool withSite); // of a linking page

} // namespace Refreports
