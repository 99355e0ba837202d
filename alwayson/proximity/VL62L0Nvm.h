#pragma once
// What the front end's maker has written into it, in the layouts of all its revisions.

#include "alwayson/proximity/vl62l0_registers.h"

#include <span>

struct VL62L0Nvm {
    using Image = std::array<std::uint8_t, vl62l0::nvm::size>;
    using ChannelMap = std::array<std::uint8_t, 18>;
    using SerialNumber = std::array<char, 17>;

    struct OscillatorChannel {
        float megahertz = 0;
        float periodRatio = 1; ///< of the real period to the nominal one
        std::uint8_t trim = 0;

        /// Microseconds for one unit of the front end's time.
        float scale() const { return periodRatio / megahertz / 64; }
    };

    static VL62L0Nvm parse(const Image& image);

    Image image{};
    SerialNumber serialNumber{};
    std::array<OscillatorChannel, vl62l0::oscillator_channels> oscillator{};
    ChannelMap defaultMap{}, goodMap{}, enabledMap{};
    std::uint8_t enabledCount = 0;
    std::uint8_t baseStep = 0, stepCount = 0; ///< of the delay
    std::uint8_t grade = 0;
    float distanceOffset = 0;
};
