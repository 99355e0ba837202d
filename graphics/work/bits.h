#pragma once
// Sets of slots, queues and rows are words with a bit for each.

#include <bit>
#include <cstdint>

namespace graphics {

template <typename Word>
constexpr std::uint32_t lowest(Word set) {
    return static_cast<std::uint32_t>(std::countr_zero(set));
}

/// For a loop over the members, the lowest first.
template <typename Word>
struct Members {
    Word set;

    Members begin() const { return *this; }
    Members end() const { return {0}; }
    std::uint32_t operator*() const { return lowest(set); }
    void operator++() { set &= set - 1; }
    bool operator==(const Members&) const = default;
};
template <typename Word>
constexpr Members<Word> members(Word set) {
    return {set};
}

// Counts by priority class stand in one word, a byte for each, the most urgent class lowest.
inline constexpr std::uint32_t class_count = 4;
constexpr std::uint32_t one_of_class(std::uint32_t priority_class) {
    return 1u << 8 * priority_class;
}
constexpr std::uint32_t more_urgent_than(std::uint32_t priority_class) {
    return one_of_class(priority_class) - 1;
}
constexpr std::uint32_t as_urgent_as(std::uint32_t priority_class) {
    return more_urgent_than(priority_class) << 8 | 0xff;
}

} // namespace graphics
