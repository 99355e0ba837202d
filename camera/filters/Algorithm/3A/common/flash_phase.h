#pragma once
// How far a flash has come, as exposure and white balance are told in a frame's metadata.

#include <cstdint>

namespace camera {

enum class FlashPhase : std::uint32_t {
    off = 1,
    preflash1,
    settle1, ///< the algorithm is done with the first pre-flash
    preflash2,
    settle2,
    main,
};

/// A stream starts with 0, and a frame that the host sends back may say anything.
constexpr FlashPhase flash_phase(std::uint32_t word) {
    const FlashPhase phase{word};
    return phase > FlashPhase::off && phase <= FlashPhase::main ? phase : FlashPhase::off;
}

/// `events` has one for each phase, in their order.
template <typename Event>
constexpr Event flash_event(FlashPhase phase, const Event (&events)[6]) {
    return events[std::uint32_t(phase) - std::uint32_t(FlashPhase::off)];
}

} // namespace camera
