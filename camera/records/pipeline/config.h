#pragma once
// What the controller tells the pipeline's blocks, and the algorithms that steer them.

#include "camera/records/geometry.h"

#include <array>

enum eImageCaptureType : std::uint32_t { IMAGE_CAPTURE_VIDEO = 0, IMAGE_CAPTURE_STILL = 3 };
enum eAlgoControlFlowType : std::uint32_t { ALGOCTRL_FLOW_VIDEO, ALGOCTRL_FLOW_STILL };
enum eCIspMetaDataUseCase : std::uint32_t { CISP_META_DATA_USE_CASE_TOT = 2 };

// --- noise ---------------------------------------------------------------------------------------

enum eCIspNoiseReductionUseCase : std::uint32_t { CISP_NOISE_REDUCTION_USE_CASE_TOT = 3 };
enum eCIspMBNRMode : std::uint32_t { CISP_MBNR_MODE_MULTI_SCALE = 1 };

/// Noise reduction in bands of frequencies.
struct sIspMBNRConfigInfo {
    eCIspMBNRMode mode;
    std::uint8_t chromaEnable;
    std::uint8_t strength[5][2]; ///< by band: luma, chroma
};
static_assert(sizeof(sIspMBNRConfigInfo) == 16);

inline constexpr std::size_t GAIN_ADAPTATION_TABLE_ENTRIES = 8;
/// The raw noise filter's knob over the gain.
struct sRNFGainAdaptationTable {
    std::uint16_t count;
    std::array<std::uint16_t, GAIN_ADAPTATION_TABLE_ENTRIES> gains;
    std::array<std::uint8_t, GAIN_ADAPTATION_TABLE_ENTRIES> knobs;
};

// --- lens shading --------------------------------------------------------------------------------

enum eLSMode : std::uint32_t;
enum eALSCOpMode : std::uint32_t;
enum eALSCCCTFilter : std::uint32_t;
enum eCIspALSMethod : std::uint32_t;

/// Where a frame lies in the sensor's whole array.
struct sLSParamsCropped {
    sRectSize cropSize; ///< in the array's pixels, as the origin
    std::uint32_t cropX, cropY;
    std::uint16_t binningH, binningV; ///< shifts
    sSize16 imageSize;
    sBTRect sensorRect, fesCrop;
    std::uint16_t reserved;
    sSize16 rawSize;
    std::uint8_t halfSize, halfGrid;
};
static_assert(sizeof(sLSParamsCropped) == 64);

// --- tone and colour -----------------------------------------------------------------------------

enum eLTMMode : std::uint32_t;
enum eToneCurveParam : std::uint32_t;

/// Around the matrix of the conversion to luma and chroma.
struct sCLRProcCSCSettings {
    std::int32_t inputOffset[3], outputOffset[3];
    std::int32_t minimum[3], maximum[3];
};
