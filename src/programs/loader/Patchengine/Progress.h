#pragma once
#include <QString>
#include <atomic>

namespace Patchcommon {
class TProgressWindow;
}

namespace Patchengine {

// The worker's side of the window.
class TProgress
{
public:
    explicit TProgress(Patchcommon::TProgressWindow &window);

    void Step(const QString &text, int percent, const QString &message = {});
    void Message(const QString &text);
    void End(const QString &text);
    void AllowCancel(bool allowed); // and forgets an earlier wish
    bool IsCancelled() const { return m_cancelled; }

private:
    Patchcommon::TProgressWindow &m_window;
    std::atomic<bool> m_cancelled = false;
};

} // namespace Patchengine
