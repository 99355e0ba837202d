#pragma once
// How the ISP treats a sensor's focus pixels. Phase detection computes these records; the block
// drivers copy their words into registers and tables.

#include "camera/records/focus_pixels/sensor.h"

#include <cstddef>

namespace PDAF::ISP {

/// The read-out window on the full pixel array.
struct Window {
    std::int32_t startX, startY, sizeX, sizeY;
    std::int32_t binningX, binningY;

    /// The generators take no other.
    constexpr bool is_even() const { return ((startX | startY | sizeX | sizeY) & 1) == 0; }
    bool operator==(const Window&) const = default;
};

/// Gains that make focus pixels look like the others.
struct PDP {
    struct Input : Window {
        std::int16_t weightedBinning, blackLevel;
        std::int16_t oisShiftX, oisShiftY, focusDistance;
        bool enable, forceBinnedMode, applyFocus, applyOis;
        bool operator==(const Input&) const = default;
    };
    void Gen(const Sensor& sensor, const Input& input);

    std::uint32_t control; ///< bit 0 bypasses
    std::uint32_t blackLevelIn, blackLevelOut, auxOffset, auxMax;
    std::uint32_t gainTable[4 * 289];
    std::uint32_t auxLimit, auxPair;
    std::uint32_t patternConfig[16], patternStart[16], patternCount[16];
    std::uint32_t gridStepX, gridStepY, gridStart;
};
static_assert(sizeof(PDP) == 4856);

/// Crosstalk between a focus pixel and its four neighbours.
struct FPX {
    struct Input {
        std::int32_t startX, startY, binningX, binningY;
        bool enable, loadTables;
    };
    void Gen(const Sensor& sensor, const Input& input);
    /// Without a unit there is no crosstalk.
    void GenTables(const SensorUnit* unit);
    void GenBypass() { control &= ~3u; }

    std::uint32_t control;
    std::uint32_t crosstalk[1296];
    std::uint32_t shift;
    std::uint32_t gridStepX, gridStepY, gridStart;
};
static_assert(sizeof(FPX) == 5204);

/// Replaces focus pixels by a mean of their neighbours.
struct FPC {
    struct Input : Window {
        std::uint8_t binPhase;
        std::uint32_t strengthLevel;
        std::uint16_t gainA, gainB;
        std::uint32_t gainC;
        std::uint16_t colorGain0, colorGain1, colorGain2;
        bool enable, dmaEnable, forceLimit;
    };
    /// `noiseTable` has 65 levels, as PDC's.
    void Gen(const Sensor& sensor, const Input& input, const std::uint32_t* noiseTable);
    void GenBypass() {
        control &= ~6u;
        dmaByteSize = 0;
    }

    std::uint32_t control;
    std::uint32_t thresholds[33];
    std::uint32_t kernels[4 * 25];
    std::uint32_t mixLevel, mixOffset, limit, biases[5];
    std::uint32_t dmaByteSize;
    std::uint16_t dmaDescription[132];
};
static_assert(sizeof(FPC) == 836 && offsetof(FPC, mixLevel) == 4 * 134);

/// Collects the focus pixels of a region.
struct AFE {
    struct Input : Window {
        std::uint32_t strengthLevel;
        std::int16_t blackLevel;
        std::uint16_t gain;
        bool enable, dmaEnable;
        Rect roi; ///< of the whole sensor; without a size it has no limit
        std::int16_t afeMode;
        std::uint16_t alignMultipleX, borderX, borderY;
        std::uint32_t dmaBytesPerPixel, dmaByteAlign;
    };
    void Gen(const Sensor& sensor, const Input& input, const std::uint32_t* noiseTable);
    void GenBypass() {
        control &= ~3u;
        AFERegionStart &= 0xE000E000;
        AFERegionEnd &= 0xE000E000;
        dmaByteSize = 0;
    }

    std::uint32_t control;
    std::uint32_t AFERegionStart, AFERegionEnd;
    std::uint32_t verticalStart, verticalEnd, verticalSpacing;
    std::uint32_t saturationLevels[2];
    std::uint32_t defocus[16];
    std::uint32_t fixedWeight, noiseScale, fixedStep, threshold;
    std::uint32_t noiseNorm[65];
    std::uint32_t dmaByteSize;
    std::uint16_t dmaDescription[126];
    std::int16_t window[6];
};
static_assert(sizeof(AFE) == 640);

/// The three together.
struct PDC {
    struct Input : Window {
        std::uint8_t binPhase;
        std::uint32_t strengthLevel;
        std::uint32_t noiseA, noiseB, noiseC;
        std::uint16_t gainA, gainB;
        std::uint32_t gainC;
        std::int16_t blackLevel;
        std::uint16_t gain, colorGain0, colorGain1, colorGain2;
        bool fpxEnable, fpcEnable, fpcDmaEnable, afeEnable, afeDmaEnable, afeOn;
        Rect roi;
        std::int16_t afeMode;
    };
    void Gen(const Sensor& sensor, const Input& input);
    void GenBypass() {
        fpx.GenBypass();
        fpc.GenBypass();
        afe.GenBypass();
    }

    FPX fpx;
    FPC fpc;
    AFE afe;
    std::uint32_t noiseTable[65];
};
static_assert(sizeof(PDC) == 6940);

} // namespace PDAF::ISP

namespace PDAF {

/// Settings made from the calibration alone; `preset` is 0 or 1. False: a block is missing or too
/// short, and the settings are all zeros.
bool GetPDPPreset_ModD_VD56G0_1x1HV(const std::uint8_t* gainData, std::uint32_t gainSize,
                                    const std::uint8_t* xtalkData, std::uint32_t xtalkSize,
                                    std::uint32_t preset, ISP::PDP* pPDP);

} // namespace PDAF
