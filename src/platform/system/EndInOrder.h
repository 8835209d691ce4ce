#pragma once

namespace platform {

// While one lives, a signal that asks the program to end doesn't kill it: the event loop closes the windows and ends, as soon as
// it runs. Application::run() has its own; who has something to put in order after the loop, or before it, makes one for that time.
class EndInOrder
{
public:
    EndInOrder();
    ~EndInOrder();
    EndInOrder(const EndInOrder &) = delete;
    EndInOrder &operator=(const EndInOrder &) = delete;

private:
    const bool m_isFirst;
};

} // namespace platform
