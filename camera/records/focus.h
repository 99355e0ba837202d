#pragma once
// What others tell the autofocus filter.

#include <cstdint>

inline constexpr std::size_t CAF_WINDOWS = 16;

/// Where a search looks. The list is its sender's.
struct sAFSearchPos {
    std::uint8_t* positions;
    std::uint16_t count;
};
static_assert(sizeof(sAFSearchPos) == 16);

struct sAFEarlyOutParams {
    std::uint8_t params[4];
};
/// Whether the firmware itself decides that a new search is due.
struct sAFFocusNowHintFWParams {
    std::uint8_t enable;
};
struct sAFNewCBAFStatsParams {
    std::uint8_t enable;
};
struct sAFNewCBAFSearchParams {
    std::uint8_t enable[5];
};
struct sAFPlintorParams {
    std::uint8_t enable;
};
struct sAFFocusRangeRestrictionModeParams {
    std::uint8_t mode;
};
/// Whether a flash should wait for a new search.
struct sAFFocusNowHintPreFlashFWParams {
    std::uint8_t hint;
    std::uint8_t dualCamera; ///< asked for two cameras
};
static_assert(sizeof(sAFNewCBAFSearchParams) == 5 && sizeof(sAFFocusNowHintPreFlashFWParams) == 2);
