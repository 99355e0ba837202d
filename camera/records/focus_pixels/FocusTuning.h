#pragma once
// How phase detection is tuned for a kind of sensor.

#include "camera/records/focus/pdaf_result.h"
#include "camera/records/focus_pixels/sensor.h"

#include <cstdint>

namespace PDAF {

/// How a tile's two measurements are mixed.
struct Fusion {
    std::uint8_t enabled;
    std::uint8_t requireCorrelation; ///< a tile without one isn't valid
    CurvePoint confidenceCurve[8];   ///< confidence of the correlation x 1000, to its share
    CurvePoint ratioCurveAfe[8];     ///< where the cells see the larger defocus: to an exponent
    CurvePoint ratioCurveCorr[8];    ///< where the correlation does
};
static_assert(sizeof(Fusion) == 196);

struct FocusTuning {
    std::int32_t tileSizeX, tileSizeY;
    /// Smallest and largest default region (0: no limit), and its largest inner part.
    Vector2 roiSize[3];
    /// The largest window of the front end (0: no limit), and the margin around regions in it.
    struct {
        std::int32_t sizeMaxX, sizeMaxY, sizeStep;
    } afeTuning[2] = {};

    struct Engine {
        std::int32_t levels[2]; ///< tiles across a window of each level
        Fusion fusion = {};
        CurvePoint fusionConfidenceGain[8] = {}, fusionRatioGain[8] = {}; ///< over the noise level
        float fusionRequireLevel = 0; ///< the noise from which a tile needs a correlation; 0: none
        std::int8_t corrChecks = 0;
        std::uint8_t corrSupported = 0;
        std::uint16_t neighbourhood; ///< tiles across that share their correlation
    } engine;
    static_assert(sizeof(Engine) == 340);

    /// How much work a frame may cost, by how far the lens has to go.
    struct Power {
        struct Level {
            float lensDelta;
            std::uint16_t workload;
            std::uint8_t correction;
        };
        std::uint8_t enabled, workloadLimit;
        std::uint16_t levelCount;
        Level levels[5];
        std::uint16_t lowLightLimit;
        float gainLimit;
        Level lowLight;
    } power[2] = {}; ///< for each Intent
    static_assert(sizeof(Power) == 60);

    /// Which objects are worth focusing on.
    struct ObjectSize {
        static constexpr std::int32_t never = 0x7FFFFFFF;

        std::int32_t minArea = 0; ///< `never`: not this category
        std::uint8_t withDefault = 0, sizeCheck = 0, visibleScale = 0;
        CurvePoint minSizeCurve[4] = {};
        std::uint8_t minInside = 0, slack = 0;
    } objectSize[4][2] = {}; ///< for each category and Intent
    static_assert(sizeof(ObjectSize) == 44);

    /// How the lens follows what is measured.
    struct Control {
        CurvePoint outputCurve[8];
        bool rateUsesNoise;
        CurvePoint rateCurve[8], levelCurve[8];
        std::int16_t levelFloor;
        std::uint16_t controlFlag;
    };
    static_assert(sizeof(Control) == 200);
    Control control[2] = {};     ///< for each Intent
    Control userControl[2] = {}; ///< the same, where the user has chosen the region
};

} // namespace PDAF
