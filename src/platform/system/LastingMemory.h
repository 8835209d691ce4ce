#pragma once
#include <memory_resource>
#include <mutex>
#include <vector>

namespace platform {

// Memory for many small things that stay until all of them go: nothing is given back before its end. Any thread.
//
// It comes from the system in large pages where that has them. With small ones the first touch of every 4 KB can take longer than
// filling them.
class LastingMemory : public std::pmr::memory_resource
{
public:
    LastingMemory() = default;
    LastingMemory(const LastingMemory &) = delete;
    ~LastingMemory() override;

private:
    void *do_allocate(size_t bytes, size_t alignment) override;
    void do_deallocate(void *, size_t, size_t) override {}
    bool do_is_equal(const memory_resource &other) const noexcept override { return this == &other; }

    std::mutex m_guard;
    std::vector<void *> m_pieces;
    void *m_next = nullptr; // in the last piece
    size_t m_left = 0;
};

} // namespace platform
