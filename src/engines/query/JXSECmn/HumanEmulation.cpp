#include "JXSECmn/HumanEmulation.h"
#include "JXSECmn/Fib.h"
#include "JXSECmn/SeData.h"
#include "JXSEJobCmn/KBWork.h"

namespace JXSECmn {

static void variables(auto &settings, auto &&variable)
{
    variable("JXSESettingsHumanEmulationType", settings.Type);
    variable("JXSESettingsVisitSEHomePagesBeforeSubmission", settings.VisitSEHomePagesBeforeSubmission);
    variable("JXSESettingsRandomPausesBetweenSubmission", settings.RandomPausesBetweenSubmission);
    variable("JXSESettingsRandomPausesBetweenSubmissionMin", settings.RandomPausesBetweenSubmissionMin);
    variable("JXSESettingsRandomPausesBetweenSubmissionMax", settings.RandomPausesBetweenSubmissionMax);
}

THumanEmulation THumanEmulation::Read()
{
    JXSEJobCmn::TJXSEKBWork session;
    THumanEmulation settings;
    variables(settings, [&](const char *name, auto &value) {
        bool isNumber = false;
        const int stored = session.GetVarValue(name).toInt(&isNumber);
        if (isNumber)
            value = stored;
    });
    return settings;
}

void THumanEmulation::Write() const
{
    TFib fib("SEDATA");
    const TFibOpen open(fib);
    variables(*this, [&](const char *name, int value) { db_SetVarValue(fib, name, QString::number(value)); });
    fib.Commit();
}

THumanEmulation THumanEmulation::InEffect() const
{
    if (Type == Custom)
        return *this;
    return Type == Recommended ? THumanEmulation{Type, true, true} : THumanEmulation{Type, false, false, 0, 0};
}

} // namespace JXSECmn
