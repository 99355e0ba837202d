/*
 * Keeps the latest N entries in a fixed array, without allocating. The head is the oldest entry's
 * slot, and the others follow it, wrapping at the end. Pushing, popping and indexing all count
 * from the head, so an index means age and not a slot.
 */
#pragma once

#include <cstddef>
#include <cstdint>

/// The latest entries of a series. Index 0 is the oldest.
template <typename Entry, std::size_t N>
class VQRing {
  public:
    static constexpr std::size_t capacity = N;

    std::size_t size() const { return fCount; }
    bool empty() const { return fCount == 0; }
    bool full() const { return fCount == N; }
    void clear() { fHead = fCount = 0; }

    /// Into a full ring: in place of the oldest.
    void push(const Entry& entry) {
        if (full()) [[likely]] {
            // The oldest entry's slot takes the newest, and the head moves on: with N = 4 and the
            // head at 3, it becomes 0.
            fEntries[fHead] = entry;
            fHead = wrap(fHead + 1);
        } else {
            fEntries[wrap(fHead + fCount++)] = entry;
        }
    }
    /// The ring mustn't be empty.
    Entry pop() {
        const Entry entry = fEntries[fHead];
        fHead = wrap(fHead + 1);
        --fCount;
        return entry;
    }

    // The index isn't checked against the count; it must be below size().
    const Entry& operator[](std::size_t index) const { return fEntries[wrap(fHead + index)]; }
    Entry& operator[](std::size_t index) { return fEntries[wrap(fHead + index)]; }
    const Entry& oldest() const { return fEntries[fHead]; }
    /// Or the one so many before it.
    const Entry& newest(std::size_t back = 0) const { return (*this)[fCount - 1 - back]; }
    Entry& newest() { return (*this)[fCount - 1]; }

    // Holds an index counted from the oldest, so a push into a full ring during a walk shifts what
    // it points to.
    struct Iterator {
        const VQRing* ring;
        std::size_t index;

        const Entry& operator*() const { return (*ring)[index]; }
        void operator++() { ++index; }
        bool operator!=(const Iterator& other) const { return index != other.index; }
    };
    Iterator begin() const { return {this, 0}; }
    Iterator end() const { return {this, fCount}; }

  private:
    static std::uint32_t wrap(std::size_t index) { return static_cast<std::uint32_t>(index) % N; }

    std::uint32_t fHead = 0, fCount = 0;
    Entry fEntries[N] = {};
};
