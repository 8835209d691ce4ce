#pragma once
// Reads the numbers and texts of a saved id store where they lie: for many large documents, about ten times faster than loading them.
//
//     const IdStoreView document(bytes);
//     for (const auto &record : document.root()[-6])
//         sum += record[-10].number();
#include <QByteArray>
#include <QString>
#include <vector>

namespace zqDataStore {

class IdStoreView
{
public:
    class Slot;
    class Iterator
    {
    public:
        explicit Iterator(const Slot *slot) : m_slot(slot) {}
        const Slot &operator*() const { return *m_slot; }
        void operator++();
        bool operator==(const Iterator &) const = default;

    private:
        const Slot *m_slot;
    };

    // A value or a child. It lives in its view, and its own slots follow it there.
    class Slot
    {
    public:
        Slot() = default;
        Slot(Slot &&) = default;
        Slot &operator=(Slot &&) = delete;

        int id() const { return m_id; }
        bool isChild() const { return m_inside > 0; }
        qint64 number() const { return m_text ? 0 : m_number; } // of integers and truth values; else 0
        int integer() const { return int(number()); }
        QString text() const;

        Iterator begin() const { return Iterator(this + 1); }
        Iterator end() const { return Iterator(this + 1 + m_inside); }
        const Slot &operator[](int id) const; // an empty one when there is none

    private:
        friend class IdStoreView;
        friend class Iterator;
        int m_id = 0, m_inside = 0;
        qint64 m_number = 0; // of a text its length
        const char *m_text = nullptr;
    };

    explicit IdStoreView(QByteArrayView saved); // the bytes have to outlive it
    bool isWhole() const { return m_isWhole; }  // else they are cut or damaged, and the view is empty
    const Slot &root() const { return m_slots.front(); }

private:
    class Reader;
    QByteArray m_inflated;
    std::vector<Slot> m_slots;
    bool m_isWhole = false;
};

inline void IdStoreView::Iterator::operator++()
{
    m_slot += 1 + m_slot->m_inside;
}

inline const IdStoreView::Slot &IdStoreView::Slot::operator[](int id) const
{
    static const Slot none;
    for (const Slot &slot : *this) {
        if (slot.m_id == id)
            return slot;
    }
    return none;
}

} // namespace zqDataStore
