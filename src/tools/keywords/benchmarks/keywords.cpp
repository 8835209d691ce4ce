// The keyword tool's data: a basket of 20,000 keywords with 500,000 stored values.
#include "Termcore/Lists.h"
#include "measure.h"
#include "platform/system/Application.h"
#include <sys/resource.h>

using namespace Termcore;

int main(int argc, char **argv)
{
    const OwnHome home;
    platform::Application application(argc, argv);
    constexpr int count = 20'000, project = 1;
    QString text;
    // 7919 is a prime that shares no factor with 20,000, so the remainders visit each number from
    // 0 to 19,999 once, out of order: 0, 7919, 15838, 3757 and so on. No phrase occurs twice.
    for (int i = 0; i < count; ++i)
        text += QString("Green tea of the kind %1\n").arg(i * 7919 % count);

    auto dat = std::make_unique<TDat>();
    dat->OpenProject(project, "http://shop.test/");
    const int big = dat->Basket().Id;
    measure("import 20,000 keywords", [&] { dat->AddPhrases(ParseKeywordText(text)); });
    measure("import them again", [&] { dat->AddPhrases(ParseKeywordText(text)); });
    {
        const TViewData view(*dat, vwSummary);
        const auto value = [](const QString &name, const QString &expression) {
            return QString("INSERT INTO KW_ANALYZE (BASKET_ID, PPARAM, PVALUE) VALUES (:I, '%1', %2);").arg(name, expression);
        };
        // Three values here and 22 addresses below make 25 for each keyword, 500,000 in all. The
        // expression goes into the statement as SQL, so texts need quotes of their own. For :I = 5
        // the ranking ends in 'nnnnnn!nnn.', which puts the own site sixth.
        QString values = value(view.Name(meRanking), "'0,0,45292.5,,,,20,' || RPAD('', MOD(:I, 20) + 1, 'n') || '!nnn.'")
            + value(view.Name(mePages), "MOD(:I * 7919, 100003)") + value(view.Name(meTitles), ":I");
        for (int position = 1; position <= 22; ++position)
            values += value(view.AddressName(position), "'www.competitor.example/teas/green/' || :I");
        platform::Database database = platform::openDatabase("Termhunter.dll");
        repeat(database, count, values);
    }
    dat->CreateBasket("Small", false);
    const int small = dat->Basket().Id;
    // The measures after reopening read up to row 20,000 without another switch, so the large
    // basket has to be the current one when the data closes.
    dat->SwitchBasket(big);
    dat.reset();

    // Declared after dat, so that it is destroyed before the data it was made from.
    std::optional<TViewData> view;
    const auto read = [&](TMeasure measure, int rows) {
        // value() rather than value_or(): a keyword without a stored figure ends the benchmark
        // instead of passing as a quick read.
        for (int row = 0; row < rows; ++row)
            view->Figure(measure, dat->Keywords()[row].Id).value();
    };
    measure("open, with a screenful of the summary", [&] {
        dat = std::make_unique<TDat>();
        dat->OpenProject(project, "http://shop.test/");
        for (const TMeasure column : view.emplace(*dat, vwSummary).Columns())
            read(column, 50);
    });
    measure("read the rankings, to sort by them", [&] { read(meRanking, count); });
    measure("read the page counts", [&] { read(mePages, count); });
    measure("check all", [&] { dat->SetAllChecked(vwSummary, true); });
    measure("uncheck one", [&] { dat->SetChecked(vwSummary, {1}, false); });
    measure("change to a small basket", [&] { dat->SwitchBasket(small); });
    measure("change to the big one", [&] { dat->SwitchBasket(big); });
    measure("store a query's 30 addresses", [&] {
        QList<TValue> values;
        for (int position = 1; position <= 30; ++position)
            values.append({7, view->AddressName(position), "www.other.example/"});
        dat->Store(values, {{7, view->AddressName(0), {}}});
    });
    QList<int> all;
    for (const TKeyword &keyword : dat->Keywords())
        all += keyword.Id;
    measure("move all", [&] { dat->Move(all, small); });

    rusage usage{};
    // Linux gives ru_maxrss in kilobytes. It is the peak of the whole process, the import
    // included.
    getrusage(RUSAGE_SELF, &usage);
    std::printf("%-44s %5ld MB\n", "most memory", usage.ru_maxrss / 1024);
}
