#pragma once
// A piece of network work that a worker runs beside others, and waits for.
//
//     pages.Start();
//     ranks.Start();
//     pages.Wait();
//     ranks.Wait();
//
// An object serves one run. Its handlers are set before the start and run one at a time, on a thread of its own.
#include "zqScanUtils/Hunters.h"
#include <condition_variable>
#include <thread>

namespace Allyfetch {

using zqScanUtils::TTimeProgress;

class jxIPartnerProcess
{
public:
    virtual ~jxIPartnerProcess() = default; // a derived class's calls Abandon()

    void Start();
    void Wait(); // passes on what a handler has thrown, which has ended the run

    // From any thread at any time, also before the start. They return at once.
    void Stop() { m_stop.request_stop(); }
    void Suspend() { setSuspended(true); }
    void Resume() { setSuspended(false); }

    virtual int Count() const = 0; // of the addresses that it is going to ask for
    virtual bool HasErrors() const = 0;
    virtual void ShowError() const = 0; // on the main thread

    std::function<void(const TTimeProgress &)> OnTimeProgress;

protected:
    virtual void Execute(const std::stop_token &stop) = 0; // only with a Count()
    void WaitWhileSuspended();
    void Abandon();

    static inline const QString ToolName = QStringLiteral("Allyscout");

private:
    void setSuspended(bool suspended);

    std::stop_source m_stop;
    std::mutex m_guard;
    std::condition_variable_any m_resumed;
    bool m_suspended = false;
    std::exception_ptr m_failure;
    std::jthread m_thread;
};

} // namespace Allyfetch
