#pragma once
#include <functional>

namespace platform {

// While one lives, a signal that asks the program to end doesn't kill it: the event loop closes the windows and ends, as soon as
// it runs. Application::run() has its own; who has something to put in order after the loop, or before it, makes one for that time.
class EndInOrder
{
public:
    // Many desktops go at a log-out without a word to their programs. This one then ends, once `desktopGone` has returned.
    explicit EndInOrder(std::function<void()> desktopGone = {});
    ~EndInOrder();
    EndInOrder(const EndInOrder &) = delete;
    EndInOrder &operator=(const EndInOrder &) = delete;

private:
    const bool m_isFirst;
};

bool runsDialog(); // whose caller goes on after it, and still needs its window
void quitAfterDialogs(); // which may ask; the user may stay

} // namespace platform
