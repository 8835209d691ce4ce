#pragma once
// A piece of network work that a worker runs beside others, and waits for.
//
//     pages.Start();
//     ranks.Start();
//     pages.Wait();
//     ranks.Wait();
//
// An object serves one run. Its handlers are set before the start and run one at a time, on a thread of its own.
#include "platform/threads/Worker.h"
#include "zqScanUtils/Hunters.h"

namespace Allyfetch {

using zqScanUtils::TTimeProgress;

class jxIPartnerProcess
{
public:
    virtual ~jxIPartnerProcess() = default; // a derived class's calls Abandon()

    void Start()
    {
        const auto work = [this](platform::Worker &worker) {
            if (worker.proceed())
                Execute(worker.stopToken());
        };
        if (Count() > 0)
            m_worker.start(work);
    }
    void Wait() { m_worker.finish(); } // passes on what a handler has thrown, which has ended the run

    // From any thread at any time, also before the start. They return at once.
    void Stop() { m_worker.stop(); }
    void Suspend() { m_worker.pause(); }
    void Resume() { m_worker.pause(false); }

    virtual int Count() const = 0; // of the addresses that it is going to ask for
    virtual bool HasErrors() const = 0;
    virtual void ShowError() const = 0; // on the main thread

    std::function<void(const TTimeProgress &)> OnTimeProgress;

protected:
    virtual void Execute(const std::stop_token &stop) = 0; // only with a Count()
    void WaitWhileSuspended() { std::ignore = m_worker.proceed(); }
    void Abandon()
    {
        Stop();
        m_worker.wait();
    }

    static inline const QString ToolName = QStringLiteral("Partner"); // in the descriptor

private:
    platform::Worker m_worker;
};

} // namespace Allyfetch
