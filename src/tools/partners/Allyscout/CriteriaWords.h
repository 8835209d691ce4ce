#pragma once
// An agreement's results as a person reads them.
#include "Allycore/Agreements.h"
#include "zqStSkinTree/uBaseVirtualTree.h"

namespace Allyscout {

zqStSkinTree::TCell RatingCell(Allycore::TRating rating);
zqStSkinTree::TCell ResultCell(Allycore::TRating worst); // of a whole agreement, where what doesn't apply is fine
QString CriterionName(Allycore::TCriterion criterion);
QString Finding(const Allycore::TjxPartnerAgreement &agreement, Allycore::TCriterion criterion); // a sentence
QString WorstFinding(const Allycore::TjxPartnerAgreement &agreement);

} // namespace Allyscout
