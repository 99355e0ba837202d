/*
 * Sorts untyped records through a comparison callback, moving them only by exchanges within the
 * caller's array. Short arrays go through an insertion sort; longer ones are made into a heap with
 * the largest record first, which is then taken apart from the back.
 */
#include "camera/numerics/heapsort.h"

#include <cstddef>
#include <cstring>
#include <utility>

namespace {

template <class Unit>
void exchange_units(std::byte* a, std::byte* b, std::uint64_t size) {
    // The size must be a multiple of the unit, or the last copy would run past the record. Going
    // through memcpy lets records lie at any alignment.
    for (std::uint64_t at = 0; at < size; at += sizeof(Unit)) {
        Unit from_a, from_b;
        std::memcpy(&from_a, a + at, sizeof(Unit));
        std::memcpy(&from_b, b + at, sizeof(Unit));
        std::memcpy(a + at, &from_b, sizeof(Unit));
        std::memcpy(b + at, &from_a, sizeof(Unit));
    }
}

struct Records {
    std::byte* base;
    std::uint64_t size;
    std::int32_t (*compare)(const void*, const void*);

    std::byte* at(std::int64_t index) const { return base + index * size; }
    bool after(std::int64_t a, std::int64_t b) const { return compare(at(a), at(b)) > 0; }
    void exchange(std::int64_t a, std::int64_t b) const {
        if (size % sizeof(std::uint32_t) == 0)
            exchange_units<std::uint32_t>(at(a), at(b), size);
        else
            exchange_units<std::uint8_t>(at(a), at(b), size);
    }

    // Restores the heap below `parent`, provided both subtrees beneath it are heaps already.
    // `last` is the final index that belongs to the heap, not a count.
    void sift(std::int64_t parent, std::int64_t last) const {
        for (std::int64_t child; (child = 2 * parent + 1) <= last;) {
            std::int64_t largest = after(child, parent) ? child : parent;
            if (child < last && after(child + 1, largest)) largest = child + 1;
            if (largest == parent) return;
            exchange(parent, largest);
            parent = largest;
        }
    }
};

} // namespace

std::int32_t bmHeapsort(void* base, std::int64_t count, std::uint64_t size,
                        std::int32_t (*compare)(const void*, const void*)) {
    if (size == 0) return -1;
    const Records records{static_cast<std::byte*>(base), size, compare};
    if (count < 7) {
        // Stopping at the first neighbour that isn't greater keeps equal records in order. A count
        // of 0 or less does nothing.
        for (std::int64_t i = 1; i < count; ++i)
            for (std::int64_t j = i; j > 0 && records.after(j - 1, j); --j)
                records.exchange(j - 1, j);
        return 0;
    }
    // Starts at the last record that has a child: for 7 records that is 2, with children 5 and 6.
    for (std::int64_t parent = (count - 2) / 2; parent >= 0; --parent)
        records.sift(parent, count - 1);
    // The largest remaining record moves to its final place, and the heap shrinks by one before
    // the new root sinks.
    for (std::int64_t last = count - 1; last > 0; --last) {
        records.exchange(0, last);
        records.sift(0, last - 1);
    }
    return 0;
}
