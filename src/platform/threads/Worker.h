#pragma once
// Work beside the main thread, which goes on as long as its Worker lives.
//
//     m_reading = platform::inBackground(this,
//         [path](platform::Worker &worker) { return linesOf(path, worker.stopToken()); }, // on a thread of its own
//         [this](const QStringList &lines, const QString &error) { error.isEmpty() ? show(lines) : tell(error); });
//
// Work in steps asks `while (worker.proceed())`, which makes it one that can be paused.
#include "platform/objects/Exception.h"
#include "platform/threads/Messages.h"
#include <QPointer>
#include <condition_variable>
#include <thread>

namespace platform {

class Worker
{
public:
    Worker() = default;
    explicit Worker(std::function<void(Worker &)> work) { start(std::move(work)); }
    ~Worker(); // stops it and waits, serving its calls
    Q_DISABLE_COPY(Worker)

    void start(std::function<void(Worker &)> work); // once; it may have been stopped or paused before

    // For its owner, and any other thread.
    void stop() { m_stop.request_stop(); } // returns at once
    void pause(bool paused = true);
    bool isStopped() const { return m_stop.stop_requested(); }
    bool isPaused() const { return m_paused; }
    bool wait(Timeout = {}, Serve = Serve::Calls); // for the end of what was started; false: timed out
    // Waits too, and throws what the work threw. With Serve::Messages all that the work has posted comes before that.
    void finish(Serve = Serve::Calls);
    bool isDone() const { return m_done.isSet(); }
    QString error() const; // what the work threw

    // For the work, and the threads that it starts.
    [[nodiscard]] bool proceed();                             // waits out a pause; false once it is to stop
    [[nodiscard]] bool sleep(std::chrono::milliseconds time); // and then proceed()
    std::stop_token stopToken() const { return m_stop.get_token(); }

private:
    std::function<void(Worker &)> m_work; // what it holds goes on the owner's thread
    std::stop_source m_stop;
    std::mutex m_guard;
    std::condition_variable_any m_changed;
    std::atomic<bool> m_paused = false;
    std::exception_ptr m_error;
    Event m_done{Event::Manual};
    std::jthread m_thread;
};

// `done` gets the work's result on the main thread, and an empty error or what the work threw. It isn't called when the work was
// stopped or the owner is gone, and may drop the worker.
template<class Work, class Done>
[[nodiscard]] std::unique_ptr<Worker> inBackground(QObject *owner, Work work, Done done)
{
    return std::make_unique<Worker>([work, done, owner = QPointer(owner)](Worker &worker) {
        auto result = std::make_shared<std::invoke_result_t<const Work &, Worker &>>();
        QString error;
        try {
            *result = work(worker);
        } catch (...) {
            error = currentExceptionText();
        }
        postMain([done, owner, error, result = std::move(result), stop = worker.stopToken()] {
            if (owner && !stop.stop_requested())
                done(std::move(*result), error);
        });
    });
}

} // namespace platform
