#pragma once
// All that the pixel engine knows and finds about one piece of a frame. The host runs the same
// engine on the same record, so the places of its fields are fixed.

#include "camera/records/focus_pixels/FocusTuning.h"

#include <cstddef>
#include <cstdint>

namespace PDAF::PixelEngine {

inline constexpr int NTILES = 128;       ///< in a piece
inline constexpr int CORR_SHIFTMAX = 8;  ///< samples
inline constexpr int CORR_NCHUNKS = 512; ///< of all profiles in a direction
inline constexpr int NBINS = 14;

/// What the ISP has delivered. "Dual": in a left and a right part.
enum InputMode : std::uint32_t { FPC_AFE, FPC_AFE_DUAL, AFE, AFE_DUAL, SHIFTMAP };

/// How the cells of a kind of sensor lie.
enum Layout : std::uint32_t {
    PAIRS_TURN,      ///< horizontal pairs; each row begins with the other pixel of a pair
    PAIRS_CROSS,     ///< a row of horizontal pairs, then a row of vertical ones
    PAIRS_TOUCH,     ///< both pixels of a horizontal pair in each cell
    PAIRS_CROSS_LOW, ///< as the second, but the vertical pairs come first, in cells half as high
    LAYOUTS
};

enum TileFlags : std::uint8_t {
    NOT_MEASURED = 1 << 0,
    NO_CORRELATION = 1 << 1, ///< though one is required
    OUT_OF_RANGE = 1 << 2,
    LOW_CONFIDENCE = 1 << 3,
    FLARED = 1 << 4,
    VALID = 1 << 5,
    FROM_WINDOW = 1 << 6,      ///< a larger window's result stands in
    FROM_CORRELATION = 2 << 6, ///< or a shift map's
};

struct Geometry {
    /// Where an input's cells lie in its planes. It has none if its end isn't beyond its start.
    struct AFE {
        std::uint32_t cellCountX, cellCountY;
        std::uint32_t cellStartX, cellStartY, cellEndX, cellEndY;
        std::int32_t initH, initV; ///< the first pixel types; -1: none
        std::uint32_t verticalMode;
        std::uint32_t fpcOffset, fpcStrides[2];

        bool exists() const { return cellEndX > cellStartX && cellEndY > cellStartY; }
    };
    /// Profiles along an axis, each summed over a group of rows across it.
    struct Correlation {
        std::uint32_t groupCount = 0, minRows = 0, groupRows[4] = {}; ///< of a tile
        std::uint32_t profileCount = 0, profileSize = 0, profileUpsampling = 0, upsampledSize = 0;
        std::uint32_t chunkStart = 0, chunkEnd = 0, chunkSize = 0,
                      chunkCount = 0; ///< in upsampled samples
    };

    std::uint32_t type; ///< a Layout
    struct {
        std::uint32_t cellCountX, cellCountY;
    } roi;
    struct {
        std::uint32_t cellCountX, cellCountY;
        std::uint16_t countX, countY;
    } tile;
    AFE afe[2];
    Correlation corr[2]; ///< along x, along y
    struct {
        std::uint16_t x0, y0, x1, y1, stride, tileWidth, tileHeight, reserved;
    } shiftMap;
    struct {
        std::uint16_t width, height, stride, reserved;
        std::int32_t startX, startY, stepX, stepY; ///< 8 fraction bits
    } miniMap;

    int tiles() const { return tile.countX * tile.countY; }
};
static_assert(sizeof(Geometry::AFE) == 48 && sizeof(Geometry::Correlation) == 56);

struct Params {
    struct ContrastStep {
        std::int16_t breakpoint, threshold;
    };
    struct LevelCheck {
        std::uint32_t enabled, countDivisor, weightFactor, minWeight, minCount;
    };
    struct Flare {
        static constexpr int NINTENSITIES = 4, NPERCENTILES = 5;
        std::uint8_t enabled, percentiles[NPERCENTILES], reserved[2];
        float thresholds[NINTENSITIES][NPERCENTILES];
    };

    struct {
        std::uint32_t levels[2]; ///< tiles across a window; the first is 1, the second may be 0
    } flow;
    float signMixGain;
    std::uint8_t overrideFlagged;
    ContrastStep contrastSteps[4];
    std::uint8_t mergeMode; ///< 0 keeps the larger defocus, 1 the smaller
    alignas(4) std::uint8_t checkValid;
    alignas(4) std::uint8_t checkRange;
    std::int32_t minPosition, maxPosition;
    LevelCheck levelChecks[2];
    std::uint8_t flareCheck;
    float flareThreshold, flareThresholdFlared;
    Fusion fusion;
    std::uint32_t correlationEnabled;
    std::int32_t shiftMin, shiftMax;
    std::int32_t noiseVariance; ///< of a profile's sample
    std::uint8_t saturationCheck;
    std::uint32_t saturationLevel;
    std::uint16_t saturationCount;
    alignas(4) std::uint8_t ambiguityCheck;
    float peakTolerance, ambiguityMargin, flatTolerance, minRange;
    std::int16_t neighbourhood; ///< tiles across that share their correlation
    std::int32_t contrastGain;
    std::uint8_t chunkValidation;
    std::uint32_t minChunkContrast;
    float minChunkConfidence;
    std::uint32_t contrastAtMinConfidence, contrastAtFullConfidence;
    float minConfidence;
    struct {
        std::uint32_t enabled, reserved, minCount, keepPercent;
        std::int16_t offset;
        std::uint16_t gain; ///< 15 fraction bits
        std::uint16_t window;
    } shiftMap;
    struct {
        std::uint8_t enabled, low, high, data[6144];
    } miniMap;
    alignas(4) Flare flare;
};

/// 64-bit sums lie on words here.
using Sum [[gnu::aligned(4)]] = std::int64_t;

struct TileStats {
    struct Bin {
        Sum n, s1, s0;
    } bins[NBINS];
    struct {
        std::uint32_t count, sumMean, sumPhase;
    } phase[4];
    std::uint32_t cells;
    Sum sumMean, sumMean2;
};
static_assert(sizeof(TileStats) == 404);

struct CorrelationRecord {
    struct Sums {
        float a, aa, b, ab, bb;
    } sums[17];
    std::uint32_t n;
    float confidence, shift;
    std::uint32_t contrast;
    std::uint8_t valid;
};
static_assert(sizeof(CorrelationRecord) == 360);

struct BinResults {
    std::uint32_t count[NBINS], weight[NBINS];
    std::int32_t defocus[NBINS];
    std::uint32_t valid;
};
static_assert(sizeof(BinResults) == 172);

struct PhaseSums {
    std::uint32_t count[4], sumMean[4], sumPhase[4];
};

struct LevelResult {
    std::uint32_t count, weight;
    std::int32_t defocus16;
    std::uint32_t valid; ///< of a window: how many of its tiles are
};

struct Measure {
    std::uint32_t count; ///< of the profiles: how sure they are, in thousandths
    std::uint32_t confidence;
    float defocus;   ///< in lens positions
    float gainError; ///< -1: unknown
    float blend;     ///< the profiles' share
    std::uint8_t flags, reserved[3];
};

struct TileResult {
    Measure measures[2];  ///< of the cells, with the profiles mixed in; of the profiles alone
    std::uint8_t weight8; ///< from the mini map
    std::uint8_t reserved[3];
};
static_assert(sizeof(TileResult) == 52);

struct Output {
    struct Flare {
        std::uint16_t count;
        alignas(4) float values[NTILES]; ///< ascending
        float percentileValues[Params::Flare::NPERCENTILES];
        std::uint8_t percentiles[Params::Flare::NPERCENTILES];
        alignas(4) std::uint8_t intensity;
    };

    std::int32_t lensPosition;
    LevelResult levels[2][NTILES];
    PhaseSums phases[NTILES];
    TileResult tiles[NTILES];
    Flare flare;
};
static_assert(sizeof(Output) == 17448 && sizeof(Output::Flare) == 548);

struct BufferDescr {
    std::uint32_t offset, size, capacity;
};

struct Context {
    std::uint32_t contextTag;
    std::uint32_t inputMode;
    std::uint32_t engineImpl; ///< 0: plain code, 1: vectors
    Geometry geometry;
    std::int32_t lensPosition;
    float shiftOffset, shiftGain, defocusScale; ///< from a phase to lens positions
    std::uint32_t reserved1;
    std::int8_t afeValueShift;
    float weightNormalizer;
    Params params;

    TileStats tileStats[NTILES];
    CorrelationRecord corrRecords[2][CORR_NCHUNKS];
    struct {
        struct {
            std::uint32_t sum, count;
        } bins[NBINS];
    } shiftHistograms[NTILES];
    BinResults binResults[NTILES];
    PhaseSums phaseSums[NTILES];
    Output output;
    BufferDescr buffers[5];
    std::uint32_t reserved2;
    std::uint8_t mem[32768];
};
static_assert(
    offsetof(Context, geometry.corr) == 132 && offsetof(Context, geometry.shiftMap) == 244 &&
    offsetof(Context, geometry.miniMap) == 260 && offsetof(Context, lensPosition) == 284 &&
    offsetof(Context, weightNormalizer) == 308 && offsetof(Context, params.contrastSteps) == 326 &&
    offsetof(Context, params.checkRange) == 348 && offsetof(Context, params.fusion) == 412 &&
    offsetof(Context, params.ambiguityCheck) == 636 &&
    offsetof(Context, params.minConfidence) == 684 && offsetof(Context, params.shiftMap) == 688 &&
    offsetof(Context, params.miniMap) == 712 && offsetof(Context, params.flare) == 6860);
static_assert(offsetof(Context, tileStats) == 6948 && offsetof(Context, corrRecords) == 58660 &&
              offsetof(Context, output) == 469796 && offsetof(Context, mem) == 487308 &&
              sizeof(Context) == 520076);

} // namespace PDAF::PixelEngine
