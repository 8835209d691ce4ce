#pragma once
#include "JXSEJob/PageRequest.h"
#include "JXSEJob/Scan.h"
#include "platform/threads/Messages.h"
#include <thread>

namespace JXSEJob {

class Handlers
{
public:
    explicit Handlers(const JXSEJobCmn::TSEJobEvents &events) : events(events) {}

    // Not when `unless` is set before its turn has come; false then.
    template<class... Values>
    bool raise(const std::atomic<bool> &unless, const std::function<void(qintptr, Values...)> &handler,
               std::type_identity_t<Values>... values)
    {
        bool isCalled = false;
        const auto call = [&] {
            if (unless)
                return;
            isCalled = true;
            m_thread = std::this_thread::get_id();
            const auto left = qScopeGuard([&] { m_thread = std::thread::id(); });
            if (handler)
                handler(tag, values...);
        };
        if (onMainThread)
            platform::callMain(call);
        else
            call();
        return isCalled;
    }
    // For events that change nothing: what a handler throws is only logged.
    template<class... Values>
    void notify(const std::atomic<bool> &unless, const std::function<void(qintptr, Values...)> &handler,
                std::type_identity_t<Values>... values)
    {
        try {
            raise(unless, handler, values...);
        } catch (...) {
            qWarning("A handler of a search-engine query failed: %s", qPrintable(platform::currentExceptionText()));
        }
    }
    bool isInside() const { return m_thread == std::this_thread::get_id(); } // the caller was called by a handler

    const JXSEJobCmn::TSEJobEvents &events;
    qintptr tag = 0;
    bool onMainThread = false;

private:
    std::atomic<std::thread::id> m_thread;
};

// Asks the engines side by side, until the tasks are done or the context is stopped. Throws what concerns the run as a whole.
void askEngines(Scan &scan, const QList<int> &tasks, Handlers &handlers, const std::shared_ptr<RunContext> &context);

} // namespace JXSEJob
