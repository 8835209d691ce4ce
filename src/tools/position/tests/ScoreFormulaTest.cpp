/*
 * Checks TScoreFormulaObject on bare numbers: each formula goes through Compile before GetScore
 * works it out, and a Compile that fails leaves the earlier formula usable.
 */
#include "Posicore/ScoreFormulaUnit.h"
#include "errors.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace Posicore;

TEST(ScoreFormula, GivesWholeScores)
{
    // Scored with engine weight 125, position weight 100, competition 1000000, page 2 and position
    // 3, so the second gives 125 + 9 - 2 = 132. Halves go to the even neighbour: 2.5 becomes 2 and
    // 3.5 becomes 4. Scores beyond int stop at its limits.
    const struct { QString formula; int score; } cases[] = {
        {DefaultScoreFormula, 125},
        {"se_Weight + POWER(position, 2) - Page", 132},
        {"2.5", 2},
        {"7 / 2", 4},
        {"10 * (7 div 2) + 7 mod 2 * 3", 33},
        {"Trunc(Competition / 300000) * 10 + Round(Position / Page + 0.1)", 32},
        {"Competition * Competition", INT_MAX},
        {"-Competition * Competition", INT_MIN},
    };
    TScoreFormulaObject formula;
    for (const auto &c : cases) {
        formula.Compile(c.formula);
        EXPECT_EQ(formula.GetScore(125, 100, 1'000'000, 2, 3), c.score) << c.formula.toStdString();
    }
}

TEST(ScoreFormula, AWrongOneLeavesTheFormerInForce)
{
    TScoreFormulaObject formula;
    formula.Compile("10 / Page");
    for (const QString wrong : {"", "Rank * 2", "(1 + 2", "Page * 1,5", "Power(2)", "順位"})
        EXPECT_EQ(errorOf([&] { formula.Compile(wrong); }), "Script compilation error. Formula: '" + wrong + "'.");
    EXPECT_EQ(formula.GetScore(0, 0, 0, 2, 0), 5);
    EXPECT_EQ(errorOf([&] { formula.GetScore(1, 2, 5'000'000'000, 0, 4); }),
        "Script execution error. Formula: '10 / Page'. Params: SE_WEIGHT = 1. POSITION_WEIGHT = 2. Competition = 5000000000. Page = 0. Position = 4.");
}
