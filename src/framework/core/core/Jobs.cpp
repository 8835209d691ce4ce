#include "core/Jobs.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <atomic>

namespace core {

JobGroup newJobGroup()
{
    static std::atomic<JobGroup> last = -1000;
    return --last;
}

bool runJob(JobGroup group, std::function<void(zqBase::TBaseThread &)> work)
{
    struct Job : Object<IJob>
    {
        explicit Job(std::function<void(zqBase::TBaseThread &)> work) : work(std::move(work)) {}
        void DoRun(zqBase::TBaseThread &thread, const QVariant &) override { work(thread); }
        std::function<void(zqBase::TBaseThread &)> work;
    };
    const auto queue = manager<IJobManager>("jobqueue");
    if (!queue)
        throw Exception(tr("The job queue is missing"));
    return !queue->AddJob(group, std::make_shared<Job>(std::move(work))).isEmpty();
}

} // namespace core
