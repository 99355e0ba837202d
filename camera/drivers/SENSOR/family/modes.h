#pragma once
// A sensor's modes, and how their tables are written down.

#include "camera/records/devices/sensor.h"

#include <array>
#include <span>

namespace imx {

/// The part of the pixel array that a mode reads, and where the output starts within it after
/// binning.
struct Readout {
    std::uint16_t xStart, xEnd, yStart, yEnd;
    std::uint16_t digScopeXStart = 0, digScopeYStart = 0;
    // Hold for a window that the driver chooses: its end lies `yEndPhase` rows behind a multiple.
    std::uint16_t yAlignment = 4, yEndPhase = 0;
};

struct ModeTable {
    std::span<const sSensorModeConfig> modes;
    std::span<const Readout> readout; ///< by mode; early silicon lacks the last rows
    /// What the firmware stops with for a mode that isn't there.
    const char* numberCheck;
    const char* configNumCheck;
    const char* windowChecks[3]; ///< or for a window that isn't the table's
};

#define IMX_MODE_TABLE(modes, readout)                                                             \
    imx::ModeTable {                                                                               \
        modes, readout, "number < sizeof(" #modes ")/sizeof(" #modes "[0])",                       \
            "configNum < sizeof(" #modes ")/sizeof(" #modes "[0])", {                              \
            "yAddSta == " #readout "[configNumber].yStart",                                        \
                "yAddEnd == " #readout "[configNumber].yEnd",                                      \
                "digScopeYSta == " #readout "[configNumber].digScopeYStart"                        \
        }                                                                                          \
    }

constexpr bool is_binned(const sSensorModeConfig& mode) { return mode.binW != 0 || mode.binH != 0; }

// A table is made of what all its modes share, of their shapes and of their timings. Revisions of a
// chip mostly differ in the last only.
struct Shared {
    std::uint16_t sensorId;
    std::uint32_t pixClk;
    std::uint16_t blackLevel;
    std::uint32_t lanes; ///< less one
    std::uint32_t clkDivisor;
};
struct Shape {
    std::uint16_t width, height;
    std::uint16_t xOffset, yOffset;
    std::uint8_t binW = 0, binH = 0;
};
struct Timing {
    std::uint16_t maxFps, minFps; ///< 8 fraction bits
    std::uint16_t lineLength;
    std::uint32_t frameLength;
    std::uint32_t pixClk = 0; ///< where it isn't the shared one
};

/// As many modes as there are timings; each has the register list of its own number.
template <std::size_t count>
constexpr auto make_modes(const Shared& shared, std::span<const Shape> shapes,
                          const Timing (&timings)[count]) {
    std::array<sSensorModeConfig, count> modes = {};
    for (std::uint32_t i = 0; i < count; ++i) {
        const Shape& shape = shapes[i];
        const Timing& timing = timings[i];
        modes[i] = {.sensorId = shared.sensorId,
                    .width = shape.width,
                    .height = shape.height,
                    .binW = shape.binW,
                    .binH = shape.binH,
                    .gain = 256,
                    .maxFps = timing.maxFps,
                    .minFps = timing.minFps,
                    .lineLength = timing.lineLength,
                    .reserved = 0,
                    .frameLength = timing.frameLength,
                    .pixClk = timing.pixClk != 0 ? timing.pixClk : shared.pixClk,
                    .index = i,
                    .blackLevel = shared.blackLevel,
                    .settleTime = 5,
                    .lanes = shared.lanes,
                    .xOffset = shape.xOffset,
                    .yOffset = shape.yOffset,
                    .clkDivisor = shared.clkDivisor,
                    .rawFormat = FE_PIXEL_FORMAT_RAW10};
    }
    return modes;
}

/// The same modes, of another chip.
template <std::size_t count>
constexpr auto with_id(std::array<sSensorModeConfig, count> modes, std::uint16_t sensorId) {
    for (sSensorModeConfig& mode : modes)
        mode.sensorId = sensorId;
    return modes;
}

} // namespace imx
