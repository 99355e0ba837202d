#pragma once
// What every algorithm's filter can be told, whether it has channels or not.

#include "camera/bases/command.h"

#include <array>

/// By channel, the group of cameras that it works with. 255: it works alone.
using MultiCamSession = std::array<std::uint8_t, 6>;
inline constexpr std::uint8_t CAE_MAX_CAM_TOT = 6, CAWB_MAX_CAM_TOT = 6;

template <typename Head>
struct AlgorithmCommands {
    template <typename... Arguments>
    using Command = camera::Command<Head, Arguments...>;

    static constexpr Command<> Reset{0};
    static constexpr Command<> UpdateSuspend{1};
    static constexpr Command<> UpdateResume{2};
    static constexpr Command<std::uint32_t, std::uint32_t> PropertyWrite{3};
    static constexpr Command<std::uint32_t, camera::Answer<std::uint32_t>> PropertyRead{4};
    static constexpr Command<std::uint16_t> ProcessFreqSet{5}; ///< autofocus has none
};
