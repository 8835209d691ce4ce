/*
 * Supplies the default weights of engines and positions, and computes scores from a formula with
 * muParser. Compile builds a new Program, evaluates it once as a test and puts it in force only
 * when that succeeds. GetScore compiles the default formula if there is none yet, writes its
 * arguments into the Program's variables and evaluates again. The parser reads these variables by
 * address, so every call shares them.
 */
#include "Posicore/ScoreFormulaUnit.h"
#include "JXSECmn/Engines.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QHash>
#include <cmath>
#include <muParser.h>

using zqDataStore::IIdStore;

namespace Posicore {

Ref<IIdStore> ScoreSesDef()
{
    const auto weights = zqDataStore::IdStore_Create();
    // The first entry is written out as std::pair so that the type of the list can be deduced; the
    // others follow it.
    for (const auto &[engine, weight] : {std::pair(-1604, 125), {-1415, 36}, {-1381, 10}, {-1441, 6}, {-1452, 3}, {-1255, 2}})
        weights->SetValue(engine, weight);
    // Regional editions weigh the same: to a German shop, Google Germany is Google.
    const auto engines = JXSECmn::getSesInfo();
    const auto groupOf = [&](int engine) { return engines->GetChild(engine)->GetValue(6).toString(); };
    const QList<int> offered = engines->GetIds();
    QHash<QString, QVariant> ofGroup;
    // A group takes the weight of its listed engine, if that one is offered. If the group of -1415
    // holds two more engines, both get 36 below; a group without a listed engine gets nothing.
    for (const int engine : weights->GetIds()) {
        if (offered.contains(engine))
            ofGroup[groupOf(engine)] = weights->GetValue(engine);
    }
    for (const int engine : offered) {
        if (const QVariant weight = ofGroup.value(groupOf(engine)); weight.isValid())
            weights->SetValue(engine, weight);
    }
    return weights;
}

Ref<IIdStore> ScorePosDef()
{
    const auto weights = zqDataStore::IdStore_Create();
    int position = 0;
    // The key is raised before it is used, so position 1 gets 100, position 9 gets 25 and position
    // 20 gets 1.
    for (const int weight : {100, 90, 80, 70, 60, 50, 40, 30, 25, 20, 12, 10, 8, 7, 6, 5, 4, 3, 2, 1})
        weights->SetValue(++position, weight);
    return weights;
}

struct TScoreFormulaObject::Program
{
    QString formula;
    mu::Parser parser; // reads the variables where they lie
    double seWeight = 0, posWeight = 0, competition = 0, page = 0, position = 0;
};

// Both are defined here because the unique_ptr can delete a Program only where that type is
// complete.
TScoreFormulaObject::TScoreFormulaObject() = default;
TScoreFormulaObject::~TScoreFormulaObject() = default;

void TScoreFormulaObject::Compile(const QString &formula)
{
    // On the heap from the start: the parser keeps the addresses of the variables, and they stay
    // the same when the pointer is moved to m_program.
    auto program = std::make_unique<Program>();
    program->formula = formula;
    mu::Parser &parser = program->parser;
    int results = 0;
    try {
        parser.DefineVar("se_weight", &program->seWeight);
        parser.DefineVar("pos_weight", &program->posWeight);
        parser.DefineVar("competition", &program->competition);
        parser.DefineVar("page", &program->page);
        parser.DefineVar("position", &program->position);
        parser.DefineFun("power", +[](double base, double exponent) { return std::pow(base, exponent); });
        parser.DefineFun("round", +[](double value) { return std::nearbyint(value); });
        for (const char *name : {"trunc", "int"})
            parser.DefineFun(name, +[](double value) { return std::trunc(value); });
        // Binds as tightly as * and /, and cuts towards zero: 7 div 2 is 3.
        parser.DefineOprt("div", +[](double a, double b) { return std::trunc(a / b); }, mu::prMUL_DIV);
        parser.DefineOprt("mod", +[](double a, double b) { return std::fmod(a, b); }, mu::prMUL_DIV);
        // The names above are defined in lower case, so the formula is lowered to match them. The
        // messages still quote it as it was typed.
        parser.SetExpr(formula.toLower().toStdString());
        // All variables are 0 in this test, so its value is ignored and only the number of results
        // counts.
        parser.Eval(results); // only now is the text read
    } catch (const mu::ParserError &) {
        results = 0;
    }
    // The parser takes "Page * 1,5" for two expressions, and would answer 5.
    if (results != 1)
        throw Exception(tr("Script compilation error. Formula: '%1'.").arg(formula));
    m_program = std::move(program);
}

int TScoreFormulaObject::GetScore(int seWeight, int posWeight, qint64 competition, int page, int position)
{
    if (!m_program)
        Compile(DefaultScoreFormula);
    Program &program = *m_program;
    program.seWeight = seWeight;
    program.posWeight = posWeight;
    program.competition = double(competition);
    program.page = page;
    program.position = position;
    // With the default formula, competition 1000000, position weight 100 and engine weight 125
    // give 100 * 100 * 125 / 10000, which is 125.
    const double score = program.parser.Eval();
    if (!std::isfinite(score)) {
        throw Exception(tr("Script execution error. Formula: '%1'. Params: SE_WEIGHT = %2. POSITION_WEIGHT = %3. Competition = %4. "
                           "Page = %5. Position = %6.")
            .arg(program.formula, QString::number(seWeight), QString::number(posWeight), QString::number(competition),
                 QString::number(page), QString::number(position)));
    }
    // Clamped first, because converting a double beyond the range of int is undefined: 3e9 becomes
    // INT_MAX.
    return int(std::nearbyint(std::clamp<double>(score, INT_MIN, INT_MAX)));
}

} // namespace Posicore
