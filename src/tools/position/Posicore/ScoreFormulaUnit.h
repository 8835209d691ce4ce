#pragma once
// What a found position is worth: the user's formula, and the weights of engines and positions that go into it.
#include "zqDataStore/uIdStore.h"

namespace Posicore {

inline const QString DefaultScoreFormula = QStringLiteral("(Power(Competition, 1.0 / 3.0) * POS_WEIGHT * SE_WEIGHT) / 10000");

// For profiles without weights of their own: by engine id, and by position from 1 to 20.
Ref<zqDataStore::IIdStore> ScoreSesDef();
Ref<zqDataStore::IIdStore> ScorePosDef();
// What counts for those that have none.
constexpr int UnlistedSeWeight = 1, UnlistedPosWeight = 0;

// One expression over SE_WEIGHT, POS_WEIGHT, Competition, Page and Position, with Power() and its like; names in any letter case.
// One thread at a time.
class TScoreFormulaObject
{
public:
    TScoreFormulaObject();
    ~TScoreFormulaObject();

    void Compile(const QString &formula); // throws, and then the formula before stays in force
    // Rounded, halves to the even neighbour. Throws when the result is no finite number.
    int GetScore(int seWeight, int posWeight, qint64 competition, int page, int position);

private:
    struct Program;
    std::unique_ptr<Program> m_program;
};

} // namespace Posicore
