/*
 * Offers the module's entry point, which hands out a factory whose frames start without a parent
 * widget.
 */
#include "Pickframe/PickframeControl.h"

namespace Pickframe {

namespace {

class TPickframeFactory : public Object<IPickframeFactory>
{
public:
    IPickframe *CreateFrame() override { return new TPickframeControl; }
};

} // namespace

} // namespace Pickframe

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Pickframe::TPickframeFactory>();
}
