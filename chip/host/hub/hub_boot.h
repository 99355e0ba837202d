#pragma once
// What the host's loader writes into the always-on image before it starts it.

#include "alwayson/board.h"
#include "chip/host/korvo/korvo_image.h"

#include <functional>

namespace chip::hub {

struct Boot {
    // The seed of the hub's random numbers. It doesn't start without one.
    std::array<std::uint8_t, 32> entropy{};
    std::uint64_t nonce = 0;
    std::uint64_t chip_id = 0;

    std::uint8_t deliver_samples = 1;
    std::uint32_t accel_store_size = 0x20000; ///< 0: its reports are lost while the host sleeps
    std::uint32_t may_idle = 1;
    std::uint8_t without_motion = 0;
    std::uint32_t modem_present = 1; ///< its link stays disabled until the host enables it
    std::uint32_t board_variant = 0;
    std::uint64_t dram_copy = 0;
    std::uint32_t i2c_allow_all = 0;
    zeph::board::Barometer barometer{};
    std::uint32_t audio_debug = 0;

    /// With a seed that follows from a number, so that a run can be repeated. A real host takes it
    /// from its own source of entropy.
    static Boot repeatable(std::uint64_t number);

    /// The same without the motion services, which would keep accelerometer and compass running.
    static Boot quiet() {
        Boot boot = repeatable(1);
        boot.without_motion = 1;
        return boot;
    }

    /// Calls `set` for each patch; false when that refuses one.
    bool apply(const std::function<bool(PatchTag, std::span<const std::byte>)>& set) const;
};

/// Patches the image that has just been loaded at `address`, and moves its DRAM segment into the
/// host's memory. False when it isn't the always-on image.
bool prepare_image(Coprocessor& coprocessor, std::uint64_t address, Boot boot);

} // namespace chip::hub
