#pragma once
// The journal's counts and seconds by tool and period, for the online service.
//
//     const auto statistic = core::manager<IJournalStatisticSource>("Logbookmgr")->NewStatistic();
//     send(statistic->Compute(IJournalStatistic::Daily, 7), statistic->GetBreakPoint());
//     …
//     statistic->SetBreakPoint(confirmed); // the next computation begins after it
#include "platform/objects/Interface.h"

namespace Logbookmgr {

class IJournalStatistic : public virtual IInterface
{
public:
    static constexpr Iid<IJournalStatistic> iid{"{FAD101F2-3C76-4949-8AE1-D9EBEEB14A71}"};
    enum Period { Daily = 1, Weekly = 7, Monthly = 30, Force = 0x10000000 }; // Force: also what has been reported already
    // Lines as comma text; empty without records. Throws when the journal's database can't be read.
    virtual QString Compute(int periodAndFlags, int count) = 0;
    virtual QString GetBreakPoint() const = 0;           // where the last computation ended, and its period; or empty
    virtual bool SetBreakPoint(const QString &text) = 0; // stores it; empty: its own. False: it is none
};

class IJournalStatisticSource : public virtual IInterface
{
public:
    static constexpr Iid<IJournalStatisticSource> iid{"{EDC5EE30-BAC6-4A86-9366-5A5F034E3956}"};
    virtual Ref<IJournalStatistic> NewStatistic() = 0;
};

} // namespace Logbookmgr
