/*
 * Checks that collecting the garbage of a project empties the stored link scans and profiles of
 * its address, while those of a second address stay as they were.
 */
#include "JXSECmn/Projects.h"
#include "LinkShop.h"
#include "NewProject.h"
#include "Refcore/Garbage.h"
#include "Refcore/Links.h"
#include <gtest/gtest.h>

using namespace JXSECmn;
using namespace Refcore;

TEST(DeletedProject, TakesItsLinkDataAlongAndNobodyElses)
{
    const auto site = newProject();
    const LinkShop shop(site->GetUrl()), neighbour;
    shop.storeThreeDays();
    neighbour.storeThreeDays();
    // Taken before anything is collected, since a record made afterwards has no phrase ids, as the
    // check of scanMySite below shows.
    const auto pages = shop.record(scanLinkingPages), texts = shop.record(scanLinkTexts), sites = shop.record(scanLinkingSites);

    // The real project still uses this address, so collecting for 9999 has to leave its three days
    // in place.
    RememberSite(9999, site->GetUrl());
    CollectGarbage(9999); // another project of the same address
    EXPECT_EQ(ScanDays(texts).size(), 3);

    RememberSite(site->GetId(), site->GetUrl());
    CollectGarbage(site->GetId());
    TFib fib("SEDATA");
    for (const TDezariScanRecord &record : {pages, texts, sites}) {
        const TScanCode scan = record.ReportCode;
        EXPECT_TRUE(ScanDays(record).isEmpty());
        EXPECT_FALSE(db_ProfileLoad(fib, shop.profiles[scan]));
        EXPECT_EQ(ScanDays(neighbour.record(scan)).size(), 3);
        EXPECT_TRUE(db_ProfileLoad(fib, neighbour.profiles[scan]));
    }
    EXPECT_TRUE(shop.record(scanMySite).PhraseIds.isEmpty());
    EXPECT_EQ(doCheckProject(fib, QString("Dezari_").append(shop.url), false), 0);
}
