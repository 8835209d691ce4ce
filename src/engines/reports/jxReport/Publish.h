#pragma once
// A report's data, as the tool gave them, for the clients who read reports at the online service.
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"

namespace jxReport {

// Offers IPublishableReport only where there is a service.
bool CanPublish();
template<class Base>
class Publishable : public Extend<Base, clients::IPublishableReport>
{
public:
    Answer ask(const Guid &wanted) override
    {
        return wanted == clients::IPublishableReport::iid && !CanPublish() ? Answer() : Extend<Base, clients::IPublishableReport>::ask(wanted);
    }
};

// The parameters are complete. With `ask` on the main thread; without, no window is shown.
QString PublishData(const Ref<jxFactory::IjxData> &data, bool ask, const std::stop_token &stop);

} // namespace jxReport
