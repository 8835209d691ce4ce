#pragma once
#include "platform/objects/Interface.h"

namespace core {

// Offered by a task whose run makes more reports than it names beforehand. Embedded, each of them is a mail of its own.
// They are long, so its FillReport() comes on a worker.
class ISeveralReports : public virtual IInterface
{
public:
    static constexpr Iid<ISeveralReports> iid{"{6B1F0C52-93D7-4E0A-8A41-5C27E7B9D3F6}"};
    virtual int ReportCount() = 0;
};

} // namespace core
