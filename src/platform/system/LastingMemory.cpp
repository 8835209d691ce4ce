/*
 * Hands out memory by moving a pointer through the current piece; a request that doesn't fit
 * starts a new piece, and the old one's rest stays unused.
 */
#include "platform/system/LastingMemory.h"
#include <cstdlib>
#include <sys/mman.h>

namespace platform {

LastingMemory::~LastingMemory()
{
    for (void *piece : m_pieces)
        std::free(piece);
}

void *LastingMemory::do_allocate(size_t bytes, size_t alignment)
{
    constexpr size_t largePage = 2 << 20;
    const std::lock_guard lock(m_guard);
    // Moves m_next up to the alignment and takes the padding off m_left, or changes neither when
    // the space is too small.
    if (!std::align(alignment, bytes, m_next, m_left)) {
        const size_t size = (bytes + largePage - 1) / largePage * largePage;
        // Makes room first, so that push_back() can't throw and leak the new piece.
        m_pieces.reserve(m_pieces.size() + 1);
        void *piece = std::aligned_alloc(largePage, size);
        if (!piece)
            throw std::bad_alloc();
        m_pieces.push_back(piece);
        madvise(piece, size, MADV_HUGEPAGE);
        *static_cast<volatile char *>(piece) = 0; // here, or several threads would wait for a page of their own and keep one
        m_next = piece;
        m_left = size;
    }
    m_left -= bytes;
    return std::exchange(m_next, static_cast<char *>(m_next) + bytes);
}

} // namespace platform
