#include "Vaultengine/DataObject.h"
#include "jxFactory/uPackers.h"
#include <QThread>

namespace Vaultengine {

void TdbmCustomObject::RunWithRetry(const std::function<void()> &step, int silentTries) const
{
    const bool canAsk = events().IsHandled(AskForRetryEvent);
    for (int left = canAsk ? 0 : 3;;) {
        try {
            return step();
        } catch (const EKVError &) {
            throw;
        } catch (const jxFactory::EDamagedData &) {
            throw;
        } catch (const Exception &error) {
            if (left == 0) {
                if (!canAsk || events().Fire(AskForRetryEvent, {{"message", error.text()}})->GetValue(CancelValue).toBool())
                    throw;
                left = silentTries;
            }
        }
        if (left > 0) {
            --left;
            QThread::msleep(500);
            events().Pulse();
        }
    }
}

} // namespace Vaultengine
