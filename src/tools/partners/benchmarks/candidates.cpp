// The partner tool's first tab with 20,000 candidates, found by 200 keywords on two engines and by 10 competitors.
#include "PartnerEngines.h"
#include "PartnerProject.h"
#include "PartnerWindow.h"
#include "core/Coreinst.h"
#include "measure.h"
#include "platform/system/Application.h"

using namespace Allycore;

// Writes the results of a search straight into the tables. Each site gets a keyword hit on both
// engines, and those with an odd number a competitor's mention as well.
static void fill(const PartnerProject &project, int siteCount)
{
    QStringList keywords, competitors;
    for (int i = 0; i < 200; ++i)
        keywords += QString("tea %1").arg(i);
    for (int i = 0; i < 10; ++i)
        competitors += QString("rival%1.test").arg(i);
    const TSearchProfile profile = PartnerEngines::profile(project.Id, "Teas", keywords, competitors);
    Write([&] {
        Query site = Prepare("INSERT INTO SITE (ID, SITE_DOMAIN, TITLE, DESCRIPTION) VALUES (:ID, :D, :T, :TEXT)");
        Query standing = Prepare("INSERT INTO PROJECT_SITE (ID_PROJECT, ID_SITE) VALUES (:P, :S)");
        Query byKeyword = Prepare("INSERT INTO SEARCH_KEYWORD VALUES (:SE, :K, :S, :URL, :SCORE)");
        Query byCompetitor = Prepare("INSERT INTO SEARCH_COMPETITOR VALUES (:SE, :C, :S, :URL)");
        // The numbers are given here and not by the database, so SITE must not have rows with them
        // yet.
        for (int id = 1; id <= siteCount; ++id) {
            const QString domain = QString("site%1.test").arg(id), page = domain + "/a/page/about/tea.html";
            site.bind(0, id).bind(1, domain).bind(2, QString("Teas of " + domain)).bind(3, QString("All about tea. ").repeated(10)).execute();
            standing.bind(0, project.Id).bind(1, id).execute();
            for (const int engine : {PartnerEngines::Alpha, PartnerEngines::Beta})
                byKeyword.bind(0, engine).bind(1, profile.Keywords[(id - 1) / 100].Id).bind(2, id).bind(3, page).bind(4, 1 + id % 100).execute();
            if (id % 2)
                byCompetitor.bind(0, PartnerEngines::Mentions).bind(1, profile.Competitors[(id - 1) / 2000].Id).bind(2, id).bind(3, page).execute();
        }
    });
}

int main(int argc, char **argv)
{
    const OwnHome home;
    const platform::Application application(argc, argv);
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    const auto connection = OpenConnection();
    PartnerEngines::offer();
    const PartnerProject project;
    fill(project, 20'000);

    std::optional<PartnerWindow> tool;
    measure("first window of the process, with its list", [&] { tool.emplace(project); });
    // Closed outside the timing; otherwise emplace() would destroy the former window first and its
    // end would be counted.
    tool.reset();
    measure("opens with its list (goal 1000)", [&] { tool.emplace(project); });
    measure("the list alone", [&] {
        tool->window->CurrentTab().Reload();
        // Within the timing, so that work which goes on after Reload() has returned is counted
        // too.
        tool->waitUntilIdle();
    });
    std::printf("%s\n", qPrintable(tool->status()));
    auto &list = tool->control<zqStSkinTree::TTree>("lstSites");
    list.selectAll();
    measure("all go to the trash, the next are listed", [&] {
        tool->control<QAction>("acMove3").trigger();
        tool->waitUntilIdle();
    });
    std::printf("%s\n", qPrintable(tool->status()));
    // The next candidates must have taken the place of those in the trash: an empty list gives
    // exit code 1.
    return list.Root()->shown().empty();
}
