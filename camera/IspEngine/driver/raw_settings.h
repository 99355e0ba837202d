#pragma once
// Records that the raw-processing driver takes and gives.

#include <cstddef>
#include <cstdint>

enum eFSCLMode : std::uint32_t { FSCL_MODE_PASS_THROUGH = 0, FSCL_MODE_SCALING = 1 };

/// The raw noise filter's parameters beside its kernels and tables.
struct sRNFSTSParam {
    static constexpr std::size_t taps = 14;
    std::uint8_t channelLevels[8]; ///< G, R, B, G, twice
    std::uint16_t levels[3];
    std::uint16_t weights[taps];
    std::uint8_t level, flag;
    std::uint16_t values[3][taps];
    std::uint8_t shifts[3][taps];
    std::uint8_t bytes[3][taps];
    std::uint16_t k[6];
    std::uint16_t value;
    std::uint8_t count;
    std::uint16_t limits[2];
    std::uint16_t noiseToGainHigh, noiseToGainLow;
};

/// Highlight recovery of one frame. HRParamSet() computes what isn't marked as the caller's.
struct sHRout {
    std::uint8_t enable; ///< the caller's
    std::uint16_t clipLevels[4]; ///< by eColorChannel
    std::uint16_t mixingWeights[3];
    std::uint16_t whiteLevel;
    std::uint32_t offsetX, offsetY; ///< the caller's
    std::uint32_t stepX, stepY;
    std::uint16_t cellWidth, cellHeight;
    std::uint32_t reserved;
    std::uint16_t imageWidth, imageHeight; ///< the caller's
};
static_assert(offsetof(sHRout, imageWidth) == 44);

struct sRGBProcGNUMode2Settings {
    std::uint32_t edgeAdaptiveThresh;
    std::uint16_t EnergyWeightLUT[17], WeightLUT2[17], WeightLUT3[17];
    std::uint32_t modeFlags; ///< bit 19 chooses the mode
};
struct sRGBProcDemosaicRegSettings {
    std::uint16_t threshold;
    std::uint8_t mode;
    sRGBProcGNUMode2Settings gnuMode2;
};

/// Arrays are by raw scaler.
struct sDualRsclCropConfigInfo {
    std::uint32_t width, height;
    struct {
        std::uint32_t x, y, width, height;
    } regions[2];
};
struct sDualRsclMergeConfigInfo {
    struct {
        std::uint32_t width, height;
    } sizes[2];
    struct {
        std::uint32_t start, end;
    } columns[2];
};
