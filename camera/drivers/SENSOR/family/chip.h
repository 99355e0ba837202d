#pragma once
// What the family's common code has to know of a chip.

#include "camera/drivers/SENSOR/family/script.h"

namespace imx {

/// The registers that change from frame to frame, and those of the output window.
struct FrameRegisters {
    Field exposure, frameLength; ///< lines
    Field analogGain, digitalGain;
    Field xStart, yStart, width, height;
    bool frameLengthFirst = false; ///< in a burst with the exposure
};

/// The module's lens shading: four planes of a byte for each point.
struct ShadingGrid {
    std::uint8_t columns, rows;
    /// As fractions of the picture; empty: evenly from 0.01 to 0.99.
    std::span<const float> xs = {}, ys = {};

    constexpr std::uint16_t bytes() const { return static_cast<std::uint16_t>(4 * columns * rows); }
};

inline constexpr float shading_xs_15[] = {0.01f, 0.04f, 0.12f, 0.2f, 0.28f, 0.36f, 0.43f, 0.5f,
                                          0.57f, 0.64f, 0.72f, 0.8f, 0.88f, 0.96f, 0.99f};
inline constexpr float shading_ys_11[] = {0.01f, 0.05f, 0.17f, 0.28f, 0.4f, 0.5f,
                                          0.6f,  0.72f, 0.83f, 0.95f, 0.99f};
inline constexpr ShadingGrid shading_15x11 = {15, 11, shading_xs_15, shading_ys_11};

inline constexpr float shading_xs_17[] = {0.01f, 0.03f, 0.05f, 0.1f,  0.18f, 0.26f,
                                          0.34f, 0.42f, 0.5f,  0.58f, 0.66f, 0.74f,
                                          0.82f, 0.9f,  0.95f, 0.97f, 0.99f};
inline constexpr float shading_ys_13[] = {0.01f, 0.04f, 0.07f, 0.14f, 0.26f, 0.38f, 0.5f,
                                          0.62f, 0.74f, 0.86f, 0.93f, 0.96f, 0.99f};
inline constexpr ShadingGrid shading_17x13 = {17, 13, shading_xs_17, shading_ys_13};

enum class Interface : std::uint8_t { mipi, lpdp };

struct Chip {
    std::uint16_t id;
    std::uint16_t address;  ///< on the bus
    std::uint32_t busClock; ///< Hz
    Interface interface;
    FrameRegisters registers;
    std::uint16_t lineLength; ///< until there is a mode
    std::uint32_t frameLength;
    std::uint16_t hdrRatio;
    std::uint32_t flashSource = 1'600'000'000; ///< Hz, unless a mode names the other PLL
    std::uint8_t testPatterns;
    std::uint32_t nvmSize;
    std::uint16_t nvmBase = 0x3200; ///< of the registers through which it is read
    ShadingGrid shading;
    // For the host and the capture filter, as they stand.
    std::uint32_t infoFlags = 1;
    std::uint16_t infoWords[2];
    bool basicModuleInfo[3];
};

/// Where the averages of the optically black pixels are. A value is 16 bits, high byte first.
struct BlackLevelRegisters {
    struct Place {
        std::uint16_t address;
        std::uint8_t stride = 2;      ///< between two colours
        bool signLeads = stride == 3; ///< a byte of it is in front of each value
    };
    Place total, colors;
};

/// Through these registers the receiver's configuration (DPCD) is reached, over the link's
/// auxiliary channel.
struct AuxWindow {
    std::uint16_t base;
    std::uint8_t longest; ///< bytes in one transaction
};

struct AuxResult {
    enum Outcome { done, not_ready, stuck, refused } outcome;
    std::uint8_t status[3] = {};
};

} // namespace imx
