#pragma once
// The filters of a channel's graph, and how their pins are named.

#include <array>
#include <cstddef>
#include <cstdint>

enum eImageFlowFilter : std::uint8_t {
    FILTER_IC = 0,
    FILTER_AE = 1,
    FILTER_AF = 2,
    FILTER_AWB = 3,
    FILTER_LSC = 4,
    FILTER_TIMEMACHINE = 5,
    FILTER_TONECURVE = 6,
    FILTER_DPC = 7,
    FILTER_LTM = 8,
    FILTER_PDAF = 9,
    FILTER_DHP = 10, ///< the depth histogram, which no channel of this generation has
    FILTER_FESTAT = 11,
    FILTER_PDEPROC = 12,
    FILTER_BEFDPROC = 14, ///< detection in the back end
    FILTER_VIDEOFLOW = 15,
    FILTER_STILLFLOW = 17,
    FILTER_ALGOCONTROL = 18,
    FILTER_ISPENGINE = 19, ///< no filter: only its acknowledgements have pipes
    FILTER_USERAGENT = 20,
    FILTER_FOD = 21,
    FILTER_VISRESIZE = 22,
    FILTER_FDDCN = 23,
    FILTER_ADDCN = 24,
    FILTER_KVZDCN = 25,
    FILTER_KEY = 26,
    FILTER_VIO = 28,
    FILTER_BLURM = 29,
    FILTER_LENSCONTROLLER = 30,
    FILTER_SINK = 31,
    FILTER_TOT,
    FILTER_NONE = FILTER_TOT,
};

namespace imageflow {

enum class Side : std::uint8_t { input, output, pool };
inline constexpr std::size_t sides = 3;

/// How many pins of each side the graph knows of a filter.
inline constexpr auto pin_counts = [] {
    std::array<std::array<std::uint8_t, sides>, FILTER_TOT> counts{};
    counts[FILTER_IC] = {12, 13, 11};
    counts[FILTER_AE] = {4, 1, 1};
    counts[FILTER_AF] = {4, 2, 1};
    counts[FILTER_AWB] = {2, 2, 2};
    counts[FILTER_LSC] = {2, 1, 1};
    counts[FILTER_TIMEMACHINE] = {6, 8, 3};
    counts[FILTER_TONECURVE] = {1, 2, 1};
    counts[FILTER_DPC] = {1, 1, 1};
    counts[FILTER_LTM] = {2, 1, 1};
    counts[FILTER_PDAF] = {3, 2, 1};
    counts[FILTER_DHP] = {1, 1, 1};
    counts[FILTER_FESTAT] = {1, 7, 2};
    counts[FILTER_PDEPROC] = {6, 7, 12};
    counts[FILTER_BEFDPROC] = {1, 1, 1};
    counts[FILTER_VIDEOFLOW] = {3, 7, 27};
    counts[FILTER_STILLFLOW] = {3, 7, 27};
    counts[FILTER_ALGOCONTROL] = {14, 18, 5};
    counts[FILTER_ISPENGINE] = {0, 2, 0};
    counts[FILTER_USERAGENT] = {2, 3, 0};
    counts[FILTER_FOD] = {1, 1, 0};
    counts[FILTER_VISRESIZE] = {1, 2, 3};
    counts[FILTER_FDDCN] = {2, 2, 0};
    counts[FILTER_ADDCN] = {2, 2, 0};
    counts[FILTER_KVZDCN] = {0, 1, 0};
    counts[FILTER_KEY] = {1, 1, 1};
    counts[FILTER_VIO] = {1, 1, 1};
    counts[FILTER_BLURM] = {1, 1, 0};
    counts[FILTER_LENSCONTROLLER] = {2, 0, 0};
    counts[FILTER_SINK] = {7, 0, 0};
    return counts;
}();

/// With all pins of a channel in one row: where each filter's begin, and last how many there are.
inline constexpr auto first_pins = [] {
    std::array<std::uint16_t, FILTER_TOT * sides + 1> first{};
    for (std::size_t i = 0; i + 1 < first.size(); ++i)
        first[i + 1] = first[i] + pin_counts[i / sides][i % sides];
    return first;
}();
inline constexpr std::size_t pin_total = first_pins.back();

/// An output or a pool also names the slot in which the channel keeps the pipe or pool meant for
/// it.
struct Pin {
    eImageFlowFilter filter = FILTER_NONE;
    Side side = Side::input;
    std::uint8_t index = 0;

    constexpr explicit operator bool() const { return filter != FILTER_NONE; }
    constexpr bool operator==(const Pin&) const = default;
    constexpr Pin operator+(std::size_t n) const {
        return {filter, side, static_cast<std::uint8_t>(index + n)};
    }
    /// How many pins of this side the filter has.
    constexpr std::uint8_t count() const {
        return pin_counts[filter][static_cast<std::size_t>(side)];
    }
    constexpr std::size_t place() const {
        return first_pins[filter * sides + static_cast<std::size_t>(side)] + index;
    }
};

constexpr Pin input(eImageFlowFilter filter, std::size_t index) {
    return Pin{filter, Side::input} + index;
}
constexpr Pin output(eImageFlowFilter filter, std::size_t index) {
    return Pin{filter, Side::output} + index;
}
constexpr Pin pool(eImageFlowFilter filter, std::size_t index) {
    return Pin{filter, Side::pool} + index;
}

} // namespace imageflow
