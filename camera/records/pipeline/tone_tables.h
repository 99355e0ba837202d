#pragma once
// What the two tone filters hand to algorithm control, and the statistics that they get from it.
// Curves have 65535 for white.

#include "camera/records/geometry.h"
#include "camera/records/host/sections_pipeline.h"

#include <array>
#include <cstddef>

using ToneCurve = std::array<std::uint16_t, 257>;

/// Histograms of the picture that the tone curve gets: red, green, blue and luma.
struct sRGBHistStats {
    std::uint32_t bins[4][256];
};

/// The colours' histograms and their sum, for the host.
struct sCIspHistMetaData {
    std::uint8_t flags[4]; ///< there is none if the first is 0
    sRGBHistStats histograms;
};
static_assert(sizeof(sCIspHistMetaData) == 4100);

/// Which histogram tells the contrast of the middle tones.
enum eHistSelSrc : std::uint32_t { HIST_SEL_SRC_LUMA = 0, HIST_SEL_SRC_COLOURS = 2 };

struct sToneCurveMetaData {
    ToneCurve curve;
    std::uint16_t hostSectionValid;
    sCIspMetaDataSharedToneCurve hostSection;
    sCIspHistMetaData histogram;
    std::uint32_t frameInfo;
};
static_assert(sizeof(sToneCurveMetaData) == 4644);

/// Goes with a tone curve.
struct sToneCurveExtraInfo {
    std::uint32_t sequence;
    std::uint16_t curves, entries;
    std::uint32_t frameCount; ///< of the histogram that it was made from
};

/// Goes with the histograms from which a curve is to be made.
struct sToneCurveRequest {
    std::uint8_t bracket, preBracket; ///< either forces a curve
    std::uint8_t toHost;              ///< the host is told that the curve stands still
    std::uint8_t still;               ///< its histograms don't move the curve
    std::uint8_t reinitialise = 0;
    std::uint32_t path; ///< eStreamingMode; a replay brings its own parameters
    eHistSelSrc source = HIST_SEL_SRC_LUMA;
    std::uint32_t sequence; ///< of the last curve that has arrived
    std::uint16_t lux, gain;
    std::uint16_t hdrRatio = 0; ///< that the frame was processed with
};

/// A cell of the grid is a curve, and may have a colour matrix behind it. The grid has a border:
/// one cell before the blocks and two behind them.
inline constexpr std::uint16_t LTM_CURVE_ENTRIES = 33, LTM_CCM_CELL_ENTRIES = 60, LTM_BORDER = 3;
inline constexpr std::uint16_t LTM_NO_COMPENSATION = 16384; ///< the gain of all tables

struct sLTMMetaData {
    std::uint32_t stride; ///< bytes of a row of the grid
    std::uint32_t mode;
    std::uint16_t blockWidth, blockHeight, offsetX, offsetY;
    std::uint16_t outputGain; ///< 10 fraction bits
    std::uint16_t compensationGains[257];
    std::uint16_t ev0Ratio, lutsCountX, lutsCountY, hdrRatio;
    std::uint16_t frameFlags, gamutRatio, filterStrength, sceneBrightness;
    float softGain, exposureRatio, gainDownFactor;
    std::uint64_t exposureProduct;
    std::uint8_t channel, gainDown, valid, lutCcm, rgbToneCurveValid;
    std::uint32_t lscFrame;
    std::uint32_t frameCount; ///< of the statistics

    constexpr std::uint16_t cell_entries() const {
        return lutCcm ? LTM_CCM_CELL_ENTRIES : LTM_CURVE_ENTRIES;
    }
};

struct sLTMMetaDataBuffer {
    std::uint16_t luts[15360];
    std::uint16_t bracketLuts[15360]; ///< straight curves, with the same matrices
    alignas(8) ToneCurve ltmGlobalLUT;
    alignas(8) std::uint16_t globalCurve[LTM_CURVE_ENTRIES];
    alignas(8) ToneCurve rgbToneCurve;
    sLTMMetaData meta;
};
static_assert(sizeof(sLTMMetaDataBuffer) <= 63376);

/// The start of a buffer of thumbnails and histograms (HITH), which says where they lie in it.
struct sHITHStatBuffer {
    static constexpr std::uint32_t thumbnailStart = 128, thumbnailRoom = 9216;
    static constexpr std::uint32_t localHistStart = 9344, localHistRoom = 6144;
    static constexpr std::uint32_t globalHistStart = 15488, globalHistBins = 1024;
    static constexpr std::uint32_t size = globalHistStart + 4 * globalHistBins;

    sSize16 thumbnailRegion;
    std::uint16_t downsampleX, downsampleY;
    std::uint16_t planeEnable[6], planes;
    std::uint16_t blocksX, blocksY;
    sRect16 histogramRegion;
    sSize16 block, image; ///< that a local histogram counts, and the global ones
    std::uint32_t thumbnailOffset, thumbnailStatSize;
    std::uint32_t localHistOffset, localHistStatSize;
    std::uint32_t globalHistOffset;
    std::uint8_t localHistShift; ///< by which their counts have been shifted down
};
static_assert(sizeof(sHITHStatBuffer) <= sHITHStatBuffer::thumbnailStart);
