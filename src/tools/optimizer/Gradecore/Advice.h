#pragma once
// Judges the values of a page by the rules of an engine.
#include "Gradecore/HtmlAnalyzer.h"
#include "Gradecore/SeData.h"

namespace Gradecore {

struct TAdvice
{
    QString ParId;
    QString Area; // the heading that its parameter stands under
    TMessage Message;
    bool IsFault = false; // else it tells what is in order
};

// The advice in the order of the parameters. What has no value gets none, nor what belongs to a parameter with a fault.
QList<TAdvice> Advise(const TdmSeData &rules, const TAnalyseValues &values);

} // namespace Gradecore
