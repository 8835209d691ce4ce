/*
 * Passes each request to send something to the support staff straight on to the functions of
 * zqSupport; the manager object keeps no state of its own.
 */
#include "framework/contracts/SendManager.h"
#include "core/Corebase.h"
#include "zqSupport/AskHelpwing.h"
#include "zqSupport/SupportClasses.h"

namespace sendmgr {
namespace {

class TSendManager : public core::TBaseManager<ISendManager>
{
public:
    bool CanSend() override { return zqSupport::CanSend(); }
    void SendRequest(const TRequest &request) override { zqSupport::AskHelpwing(request); }
};

} // namespace
} // namespace sendmgr

extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<sendmgr::TSendManager>());
}
