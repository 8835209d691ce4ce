// The keyword tool's window on a basket of 20,000 keywords with 500,000 stored values.
#include "KeywordWindow.h"
#include "Termcore/ViewData.h"
#include "core/Coreinst.h"
#include "measure.h"
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <sys/resource.h>

using namespace Termcore;

constexpr int Project = 1, Keywords = 20'000;
static const QString Site = "http://shop.test/";

// Each keyword has 25 values: three of the summary, the details' position, ten competitors with a count each, and a check mark.
static void fill()
{
    TDat dat;
    dat.OpenProject(Project, Site);
    dat.CreateBasket("Large", false);
    const TViewData summary(dat, vwSummary), details(dat, vwDetails);
    const QDateTime now = QDateTime::currentDateTime();
    QList<TNewKeyword> keywords;
    for (int number = 0; number < Keywords; ++number) {
        // Mixes the order without repeating a number, as 7919 and 20,000 have no common factor.
        const int mixed = number * 7919 % Keywords;
        // The mark follows the own site's result. With mixed = 3 it goes in at index 4, giving
        // "nnnn!nnnnnn.", fourth of ten; with mixed = 9 it lands at the end, tenth. The scan of
        // the day before has the site third, so there is a change to show.
        const QString position = TPositionValue{{now, QString(10, u'n').insert(mixed % 10 + 1, u'!') + u'.'}, {now.addDays(-1), "nnn!nnnnnnn."}}.ToText();
        QHash<QString, QString> values{{summary.Name(meRanking), position}, {details.Name(meRanking), position},
                                       {summary.Name(mePages), QString::number(mixed * 1000)}, {summary.Name(meTitles), QString::number(mixed)}};
        for (int place = 1; place <= SlotCount; ++place) {
            values[details.AddressName(place)] = QString("www.rival%1.test/teas/%2").arg(place).arg(mixed);
            // The remainder is taken first: mixed = 100 at place 3 gives 3 * 3 = 9.
            values[details.Name(meLinks, 0, place)] = QString::number(mixed % 97 * place);
        }
        keywords.append({{.Phrase = QString("green tea %1").arg(mixed)}, values});
    }
    dat.Add(keywords);
    dat.SetAllChecked(vwDetails, true);
}

int main(int argc, char **argv)
{
    const bool fills = argc > 1; // in a process of its own, whose memory doesn't count
    const QTemporaryDir home;
    // The filling process inherits this variable and mustn't set its own, or it would fill a
    // directory that is removed when it ends.
    if (!fills)
        qputenv("SORVANE_HOME", home.path().toUtf8());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    if (fills) {
        fill();
        return 0;
    }
    // Waits for the other process to end. Only the presence of an argument counts there, not its
    // text. A failed start or a crash gives a result other than 0 too, so nothing is measured on a
    // basket that wasn't filled.
    if (QProcess::execute(QApplication::applicationFilePath(), {"fill"}))
        return 1;
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));

    std::optional<KeywordWindow> tool;
    // The tree and the column are copied, because they are parameters of a call that is over when
    // measure runs the inner function. The window is taken by reference, as it is replaced between
    // measures.
    const auto sort = [&](const char *tree, int column) { return [&, tree, column] { tool->control<KeywordWindow::Tree>(tree).Sort(column); }; };
    // Going to "General" first, unmeasured, makes the second choice a real change, whichever
    // basket was current.
    const auto changeBasket = [&] {
        tool->choose("btnAnalyzeBasket", {"General"});
        measure("  changing to the large basket", [&] { tool->choose("btnAnalyzeBasket", {"Large"}); });
    };
    const auto look = [] { QTest::qWait(1000); }; // as a person does before sorting; a view reads its columns meanwhile
    measure("opening the window on the first step", [&] { tool.emplace(Project, Site); });
    measure("  sorting the basket", sort("BasketTree", 0));
    changeBasket();
    measure("going to the summary", [&] { tool->open("pgAnalizeVaxoSummary"); });
    look();
    measure("  sorting by ranking", sort("AnalyzeVaxoSTree", 1));
    measure("  sorting by pages", sort("AnalyzeVaxoSTree", 2));
    measure("  Check All", [&] { tool->click("btnCheckAll"); });
    measure("  Uncheck All", [&] { tool->click("btnUncheckAll"); });
    changeBasket();
    tool.reset();
    // No page is chosen here: the label holds only if the new window comes up on the page the last
    // one was closed on.
    measure("opening the window on the summary", [&] { tool.emplace(Project, Site); });
    measure("going to the 60,000 competitors", [&] { tool->open("pgAnalizeVaxoCompetitor"); });
    look();
    measure("  sorting by keyword", sort("AnalyzeVaxoDTree", 0));
    measure("  sorting by pages that name the address", sort("AnalyzeVaxoDTree", 1));
    changeBasket();
    tool.reset();
    measure("opening the window on the competitors", [&] { tool.emplace(Project, Site); });

    rusage used{};
    // RUSAGE_SELF leaves out child processes, which is why the basket is filled in one.
    getrusage(RUSAGE_SELF, &used);
    printf("%-44s %5ld MB\n", "most memory", used.ru_maxrss / 1024);
}
