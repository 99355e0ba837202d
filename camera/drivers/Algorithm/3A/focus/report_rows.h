#pragma once
// Fills the arrays of the host's records, whose elements often have another form than the core's.

#include "camera/drivers/Algorithm/3A/focus/Core.h"

namespace aaa::focus {

/// As many elements as the record has room for, at any depth; zeros where `from` has none.
template <typename To, typename From>
void put(To& to, const From& from) {
    if constexpr (std::is_array_v<To>) {
        const std::size_t count = std::min(std::size(to), std::size(from));
#pragma GCC unroll 4
        for (std::size_t i = 0; i < count; ++i)
            put(to[i], from[i]);
        if constexpr (std::rank_v<To> == 1)
            std::fill(to + count, std::end(to), std::remove_extent_t<To>{});
    } else {
        to = from;
    }
}

/// Element i gets what `row` makes of i.
template <typename To, std::size_t count>
void put_each(To (&to)[count], auto row) {
    for (std::size_t i = 0; i < count; ++i)
        put(to[i], row(i));
}

/// The host counts windows by their number, the history by their rank among those in use.
template <typename To>
void put_windows(To (&to)[max_places], const Frame& frame, auto curve_of_rank) {
    std::size_t rank = 0;
    put_each(to, [&](std::size_t window) {
        return frame.windowUsed[window] ? curve_of_rank(rank++) : Curve<u64>(nullptr, 0);
    });
}

/// The scan, as far as its steps have been logged.
inline Scan logged_scan(const Core& core, std::size_t most) {
    const StepLog& log = core.run.log;
    return {core.history, Positions(log.positions).first(std::min<std::size_t>(log.index, most))};
}

inline std::array<u16, 5> words_of(const RoiWindow& roi) {
    return {roi.x, roi.y, roi.width, roi.height, roi.index};
}

} // namespace aaa::focus
