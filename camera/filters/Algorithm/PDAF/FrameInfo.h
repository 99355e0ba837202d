#pragma once
// A frame as phase detection sees it.

#include "camera/records/focus_pixels/sensor.h"
#include "camera/records/host/two_words.h"

#include <cstddef>
#include <cstdint>

namespace PDAF {

/// How the lens is being led to where the scene is sharp.
enum class FocusMethod : std::uint32_t { NONE, PDAF, CBAF_ONESHOT, CBAF_PEAKTRACKING };
enum class FlashState : std::uint8_t { OFF, TORCH, PREFLASH, STROBE };

struct FrameInfo {
    std::uint8_t channel;
    TwoWords<std::uint64_t> frameNumber;
    std::uint32_t frameIndex;
    std::uint32_t binningX, binningY;
    Rect crop;                    ///< of the whole sensor
    TwoWords<std::uint64_t> time; ///< ms
    std::uint8_t active, focusMapRequest;
    std::uint16_t focusPosition;
    std::int16_t lensGoal;
    std::uint8_t lensMoving;
    FlashState flashState;
    std::uint8_t flashFocusCanStart, shiftMapExpected;
    std::uint8_t noShiftMap; ///< and none is missing
    FocusMethod method;
    float noiseModel[3];
    float sensorGain, totalGain;
    float exposure; ///< ms
    float flareInput[2];
    std::uint16_t lux, frameRate; ///< the rate has 8 fraction bits
    float gravity[3];             ///< degrees to each axis

    /// Where each raw scaler has collected cells.
    struct AFE {
        Rect rects[2];
        std::uint32_t verticalMode;
        Rect processing, maximum;
    } afe;
    /// The window of each one's pixel values.
    struct FPC {
        Rect rects[2];
    } fpc;
    struct ShiftMap {
        std::uint16_t stride, reserved; ///< bytes of a row
        Rect rect;                      ///< what it covers
        std::uint32_t columns, rows;
        std::uint16_t offset, gain;
    } shiftMap;

    float noise() const { return noiseModel[2] * sensorGain * totalGain; }
    int fps() const { return frameRate >> 8; }
    bool hasShiftMap() const { return shiftMap.columns != 0 && shiftMap.rows != 0; }
    /// The lens searches for the best contrast, because phase detection couldn't lead it.
    bool searches() const {
        return method == FocusMethod::CBAF_ONESHOT || method == FocusMethod::CBAF_PEAKTRACKING;
    }
};
static_assert(sizeof(FrameInfo) == 244 && offsetof(FrameInfo, focusPosition) == 50 &&
              offsetof(FrameInfo, noiseModel) == 64 && offsetof(FrameInfo, lux) == 96 &&
              offsetof(FrameInfo, afe) == 112 && offsetof(FrameInfo, shiftMap) == 212);

} // namespace PDAF
