// How long the statistics window takes to show a cached report of 5,000 rows, and to stop a request that gets no answer.
#include "StatWindow.h"
#include "measure.h"

int main(int argc, char **argv)
{
    const OwnHome home;
    platform::Application application(argc, argv);
    useSkin();

    StatWindow tool;
    tool.statistics->lines = tool.statistics->batchSize = 5000;
    measure("opening the window for the first time", [&] { tool.open(); });
    // Each report is chosen once beforehand, so that the measurements below find it cached.
    for (const char *report : {"Referring Pages", "Popular Folders", "Browsers"})
        tool.choose(report);
    // repaint() paints at once instead of queueing an event, which keeps the painting inside the
    // measured time.
    const auto show = [&](const char *report) {
        tool.choose(report);
        tool.window->repaint();
    };
    measure("5,000 cached rows with links", [&] { show("Referring Pages"); });
    tool.table().Sort(0);
    // Moves to another report, so that the next measurement has to build the sorted table anew.
    show("Browsers");
    measure("the same, sorted by their texts", [&] { show("Referring Pages"); });
    measure("5,000 cached rows with a chart", [&] { show("Popular Folders"); });
    const bool isWhole = tool.table().Root()->shown().size() == 5001;

    tool.service.forgetRequests();
    tool.service.next("get_stat", {.delay = std::chrono::minutes(5)});
    tool.click("RefreshAbortTBXButton");
    // Stop is measured only once the request has reached the service, whose answer is five minutes
    // away; without a request the run fails.
    if (!QTest::qWaitFor([&] { return !tool.service.requests().isEmpty(); }))
        return 1;
    measure("Stop", [&] { tool.click("RefreshAbortTBXButton"), tool.settle(); });
    return isWhole ? 0 : 1;
}
