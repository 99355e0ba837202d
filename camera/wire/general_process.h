#pragma once
// What the host gives the ISP to work on outside a camera's stream: lists of operations and of
// actions that run them, and the parameter block of a warp. Offsets count from the start of their
// list or block, and nothing in them need be aligned.

#include "camera/wire/command_header.h"

#include <cstddef>

enum eCIspInputFormat : std::uint16_t {
    CISP_INPUT_FORMAT_YCC420 = 0,
    CISP_INPUT_FORMAT_YCC422 = 1, ///< in one plane
    CISP_INPUT_FORMAT_YCC420_10 = 2,
    CISP_INPUT_FORMAT_YCC422_10 = 3,
    CISP_INPUT_FORMAT_RAW16 = 4,
    CISP_INPUT_FORMAT_RAW14 = 5,
    CISP_INPUT_FORMAT_RAW12 = 6,
    CISP_INPUT_FORMAT_RAW10 = 7,
    CISP_INPUT_FORMAT_RAW8 = 8,
};

enum eCIspGeneralProcessOutputFormat : std::uint16_t {
    GENERAL_PROCESS_OUTPUT_YCC420 = 0,
    GENERAL_PROCESS_OUTPUT_YCC422 = 1,
    GENERAL_PROCESS_OUTPUT_RAW = 3, ///< all of the input, corrected: 14 bits in 16
    GENERAL_PROCESS_OUTPUT_RAW_SCALED = 13,
    GENERAL_PROCESS_OUTPUT_FACE_MAPS = 16,
    GENERAL_PROCESS_OUTPUT_YCC420_10 = 18,
    GENERAL_PROCESS_OUTPUT_YCC420_10_PACKED = 19,
    GENERAL_PROCESS_OUTPUT_YCC422_10 = 25,
    GENERAL_PROCESS_OUTPUT_YCC422_10_PACKED = 26,
};

// --- operations and actions ----------------------------------------------------------------------

/// `tot` offsets of 32 bits follow it, one for each item.
struct sCIspCmdChGeneralProcessListHeader {
    std::uint32_t tot = 0;
};

inline constexpr std::uint32_t maxOpNbrPerRequest = 256, maxGlobalOpNbr = 256;
inline constexpr std::uint32_t CISP_GENERAL_PROCESS_OPERATION_LOCAL_ID = 0xFFFFFFFF;
inline constexpr std::uint32_t CISP_GENERAL_PROCESS_ACTION_LOCAL_ID = 0xFFFFFFFF;

enum eGeneralProcessPrimitive : std::uint32_t {
    GPISP_GC_PRIMITIVE_NONE = 0,
    GPISP_GC_PRIMITIVE_VISPIPESKEY = 6,
    GPISP_GC_PRIMITIVE_VELMO_RES_KEY = 7, ///< the only one that a list may name
};

/// Its configuration follows it. A global operation stays for later requests. Items lie in the
/// order of their list.
struct sCIspCmdChGeneralProcessOperation {
    std::uint32_t opId = CISP_GENERAL_PROCESS_OPERATION_LOCAL_ID;
    std::uint32_t primitiveId = GPISP_GC_PRIMITIVE_VELMO_RES_KEY;
    std::uint32_t reserved = 0;
    std::uint32_t sizeOfConfig = 0;
};
static_assert(sizeof(sCIspCmdChGeneralProcessOperation) == 16);

/// `nbrOfBuffer` entries follow it, one for each of the operation's slots.
struct sCIspCmdChGeneralProcessAction {
    static constexpr std::uint32_t local = 1u << 31;

    std::uint32_t actionId = CISP_GENERAL_PROCESS_ACTION_LOCAL_ID;
    std::uint32_t opId = 0; ///< a global one; or `local`, and a place in the request's list
    std::uint8_t reserved[136] = {};
    std::uint32_t nbrOfBuffer = 0;
    std::uint32_t reserved2 = 0;
};
static_assert(sizeof(sCIspCmdChGeneralProcessAction) == 152);

inline constexpr std::uint32_t SCISPCMDCHGPGP_BUFFER_INVALID_ID = 0x7FFFFFFF;

/// A picture inside one of the request's buffers.
struct sCIspActionBuffer {
    /// Stands for all of the buffer; the fields behind `bufferId` then don't count.
    static constexpr std::uint32_t whole = 1u << 31;

    std::uint32_t bufferId = SCISPCMDCHGPGP_BUFFER_INVALID_ID;
    std::uint32_t offset = 0;
    std::uint16_t stride = 0, height = 0, width = 0;
    std::uint16_t format = CISP_INPUT_FORMAT_RAW8;

    constexpr std::uint32_t index() const { return bufferId & ~whole; }
    constexpr bool is_used() const { return index() != SCISPCMDCHGPGP_BUFFER_INVALID_ID; }
};
struct sCIspCmdChGeneralProcessActionBufferList {
    sCIspActionBuffer buffer;
    std::uint8_t reserved[68] = {};
};
static_assert(sizeof(sCIspCmdChGeneralProcessActionBufferList) == 84);

// --- key points ----------------------------------------------------------------------------------

inline constexpr std::size_t KEY_TILES = 5; ///< across and down

enum eResKeyBuffer : std::uint32_t {
    RES_KEY_INPUT = 0,
    RES_KEY_RESPONSE = 1,
    /// Words of sKeyPointWord. It begins at a multiple of 64 bytes, and has width x height of them,
    /// rounded up to 64.
    RES_KEY_POINTS = 2,
    RES_KEY_BLUR_0 = 3,
    RES_KEY_BLUR_1 = 4,
    RES_KEY_SUBSAMPLED = 5,
    RES_KEY_RESULT = 6, ///< sCIspResKeyResult
    GPISP_GC_PRIMITIVE_VELMO_RES_KEY_IO_BUFFER_ID_TOT
};

struct sCIspGeneralProcessParamKey {
    std::uint32_t bypass : 1, flow : 1, mode : 2, nonMaxSuppress : 1, responseShift : 4;
    std::uint32_t bypassGlobLUT : 1, paredGridEn : 1, subSampX : 2, subSampY : 2;
    std::uint32_t keyOutputResp0 : 1, keyOutputResp1 : 1, paredGridNumOut : 3, : 12;
    std::uint32_t flow1NumChans : 2, flow1BitWidth : 1;
    std::uint32_t flow1BlurKernel0 : 3, flow1BlurKernel1 : 2, flow1BlurKernel2 : 2;
    std::uint32_t flow1OutputBlur0 : 1, flow1OutputBlur1 : 1;
    std::uint32_t flow1ExtraTestEn : 1, flow1ExtraTestThresh : 6, : 13;
    std::uint16_t activeStartX, activeStartY, blockSizeX, blockSizeY; ///< of the tiles
    std::uint16_t responseMapThreshold[KEY_TILES][KEY_TILES];         ///< row by row
    std::uint16_t keyNorm0;
    std::uint32_t keyNorm1 : 10, keyOutShift : 4, : 18;
    std::uint32_t keyOutMax, keyLineMax; ///< points in all, and in one row of pixels
    std::uint16_t paredGridStartX, paredGridStartY, paredBlockSizeX, paredBlockSizeY;
    std::uint16_t numParedGridX, numParedGridY;
    std::uint8_t globalLUT[65];
};

struct sCIspGeneralProcessGCPrimConf_VelmoResKey {
    std::uint32_t usingRes : 1, usingKey : 1, : 30;
    std::uint32_t inputWidth, inputHeight, inputFormat;
    std::uint8_t resize[44];
    sCIspGeneralProcessParamKey key;
    std::uint8_t unused[36];
};
static_assert(sizeof(sCIspGeneralProcessGCPrimConf_VelmoResKey) == 256);
static_assert(offsetof(sCIspGeneralProcessGCPrimConf_VelmoResKey, key.responseMapThreshold) == 76);
static_assert(offsetof(sCIspGeneralProcessGCPrimConf_VelmoResKey, key.keyOutMax) == 132);
static_assert(offsetof(sCIspGeneralProcessGCPrimConf_VelmoResKey, key.globalLUT) == 152);

struct sKeyPointWord {
    std::uint32_t x : 11, y : 11, negative : 1, magnitude : 9;
};

struct [[gnu::packed]] sCIspResKeyResult {
    std::uint32_t keyCount, numClipped;
    std::uint16_t tileCount[KEY_TILES][KEY_TILES]; ///< [x][y]
};
static_assert(sizeof(sCIspResKeyResult) == 58);

// --- the vision pipes ----------------------------------------------------------------------------

inline constexpr std::uint32_t GPISP_GC_PRIMITIVE_VISPIPESKEY_IO_BUFFER_ID_TOT = 7;

/// Minimum, maximum and sum over a window of the output.
struct sCIspGeneralProcessParamVisPipeMMS {
    std::uint32_t enable : 1, xStart : 12, yStart : 13, : 6;
    std::uint32_t xSize : 12, ySize : 13, : 7;
    std::uint32_t valid; ///< the least value that counts, and in the upper half the greatest
};
struct sCIspVisPipeMMSResult {
    std::uint32_t count;
    std::uint16_t min, max;
    std::uint64_t sum, sumsq;
};

struct sCIspGeneralProcessParamVisPipe {
    struct {
        std::uint32_t downSize : 2, pixType : 2, rawHBinEn : 1, subFactPowH : 2, subFactPowV : 2;
        std::uint32_t x : 3, y : 3, : 17;
        std::uint8_t coeffs[3], unused;
    } preIn;
    struct {
        std::uint32_t bypass, modeX, modeY;
        std::uint32_t outWidth, outHeight;
        std::uint32_t initX, initY;                     ///< eighths of a pixel
        std::uint32_t stepX, stepY, invStepX, invStepY; ///< 16 fraction bits
    } res;
    sCIspGeneralProcessParamVisPipeMMS mms;
    struct {
        std::uint32_t enable, unused, tblSize;
        std::uint32_t registers[69], unused2[59];
        std::uint32_t gainMem[1280];
    } pdp;
};
static_assert(sizeof(sCIspGeneralProcessParamVisPipe) == 5708);
static_assert(offsetof(sCIspGeneralProcessParamVisPipe, pdp.gainMem) == 588);

struct sCIspGeneralProcessGCPrimConf_VisPipesKey {
    std::uint32_t usingVisPipe0 : 1, usingVisPipe1 : 1, : 30;
    std::uint32_t inputWidth, inputHeight;
    sCIspGeneralProcessParamVisPipe pipe[2];
    std::uint8_t unused[220];
};
static_assert(sizeof(sCIspGeneralProcessGCPrimConf_VisPipesKey) == 11648);

// --- the parameter block -------------------------------------------------------------------------

enum eCIspGeneralProcessParam : std::uint32_t {
    CISP_GENERAL_PROCESS_PARAM_SENSOR,
    CISP_GENERAL_PROCESS_PARAM_IMAGE,
    CISP_GENERAL_PROCESS_PARAM_STABILIZATION, ///< _sCBesWarpPicTileInfo
    CISP_GENERAL_PROCESS_PARAM_VISION,
    CISP_GENERAL_PROCESS_PARAM_COMPRESS, ///< counts only if `totDescriptors` includes it
    CISP_GENERAL_PROCESS_PARAM_TOT
};

/// An offset of 0 says that the block hasn't that descriptor.
struct sCIspGeneralProcessParamHeader {
    std::uint32_t reserved = 0;
    std::uint32_t totDescriptors = CISP_GENERAL_PROCESS_PARAM_COMPRESS;
    std::uint32_t offsets[CISP_GENERAL_PROCESS_PARAM_COMPRESS] = {}; ///< and further ones
};

/// How the raw picture was taken.
struct sCIspGeneralProcessParamSensor {
    std::uint32_t sensorId;
    std::uint32_t noiseModel[4];
    std::uint16_t firstPixel, blackLevel, bitDepth, whiteLevel;
    std::uint32_t word28;
    std::uint8_t rangeExpansion, unused[3];
    std::uint16_t sensorMode, unused2;
};
static_assert(sizeof(sCIspGeneralProcessParamSensor) == 40);

enum eGeneralProcessMode : std::uint8_t {
    GENERAL_PROCESS_MODE_CACHED = 0, ///< as the camera last had it
    GENERAL_PROCESS_MODE_FROM_STATISTICS = 1,
    GENERAL_PROCESS_MODE_MANUAL = 2,
};

/// How it is to be developed.
struct sCIspGeneralProcessParamImage {
    std::uint8_t aeMode, awbMode, toneCurveMode, ltmMode;
    std::uint32_t frameNumber;
    std::uint16_t totalGain, unused[3];
    std::int16_t ccm[9];
    std::uint8_t unused2[515];
    std::uint8_t blcEnable, unused3;
    std::uint8_t cnfEnable, nfLuxParam, nfKnob;
    std::uint8_t mendKnownDefects; ///< those that the module lists for the sensor's mode
    std::uint8_t sharpnessKnob, unused4[4];
    std::uint32_t colorRangeMode;
    std::uint8_t bracketingCapture, bracketMode, unused5[2];
};
static_assert(offsetof(sCIspGeneralProcessParamImage, blcEnable) == 0x225);
static_assert(offsetof(sCIspGeneralProcessParamImage, sharpnessKnob) == 0x22B);
static_assert(offsetof(sCIspGeneralProcessParamImage, bracketingCapture) == 0x234);

inline constexpr std::uint32_t SCBESWARPCMD_MAXIMUM_NBR = 32, MAX_BES_WARP_SLICES = 48;

/// A rectangle of the input, and the one of the output that is made of it.
struct sCBesWarpCmd {
    std::uint16_t inputStartX, inputStartY, inputW, inputH;
    std::uint16_t outputStartX, outputStartY, outputW, outputH;
    std::uint16_t warpSliceCount;  ///< 0: the input is only scaled
    std::uint16_t warpSliceHeight; ///< 16, 32, 64 or 128
};

/// Takes a point of a tile's output to its input, both from their rectangles' corners. Row by row.
using sWarpMatrix = float[9];

/// A matrix for each slice follows it, tile after tile.
struct _sCBesWarpPicTileInfo {
    std::uint8_t tileCount, tileMode;
    std::uint8_t inputFormat, outputFormat; ///< the controller fills them in
    sCBesWarpCmd tiles[SCBESWARPCMD_MAXIMUM_NBR];
};
static_assert(sizeof(_sCBesWarpPicTileInfo) == 644);

// --- compressed pictures -------------------------------------------------------------------------

enum eCIspCompressTileMode : std::uint16_t {
    CISP_COMPRESS_TILE_MODE_32x4 = 1, ///< of inputs
    CISP_COMPRESS_TILE_MODE_16x8 = 2, ///< of outputs
};

struct sCIspCompressPlaneConfig {
    std::uint16_t tileMode, headerMode;
    std::uint32_t headerOffset, headerStride, headerSize;
    std::uint32_t dataOffset, dataSize, dataP;
    std::uint32_t valid;
};

/// By picture and plane; only the first picture counts.
struct sCIspGeneralProcessCompressParam {
    std::uint16_t reserved;
    std::uint8_t inputCompressEn, outputCompressEn;
    std::uint16_t inputTot, outputTot;
    sCIspCompressPlaneConfig inputCompressCfg[32][2], outputCompressCfg[32][2];
};

struct sCIspCmdChGeneralProcessCompressConfig {
    sCIspControllerCmdHdrCh header = {};
    sCIspGeneralProcessCompressParam param = {};
};
static_assert(sizeof(sCIspCmdChGeneralProcessCompressConfig) == 4116);

/// The word at `offset_at` of a request's output metadata says where this lies; 0: nowhere.
struct sCIspGeneralProcessOutputCompressedSize {
    static constexpr std::size_t offset_at = 8;
    std::uint32_t lumaOutSize, chromaOutSize;
};

// --- what the odometry filter gives the host with each frame -------------------------------------

enum eCIspVioSection : std::uint32_t {
    CISP_VIO_SECTION_SHARED, ///< begins with sCIspVioShared
    CISP_VIO_SECTION_BLOB,   ///< what the actions have written
    CISP_VIO_SECTION_RESERVE,
    CISP_VIO_SECTION_DUMP, ///< the picture that they have seen
    CISP_VIO_SECTION_TOT
};

struct sCIspVioOutputHeader {
    std::uint32_t version, frameCount, sectionCount, outputSize;
    std::uint32_t reserved[4];
    struct {
        std::uint32_t offset, size; ///< both 0: there is none
    } sections[CISP_VIO_SECTION_TOT];
};
static_assert(sizeof(sCIspVioOutputHeader) == 64);

struct sCIspVioShared {
    std::uint32_t frameDecimation, responseThreshold;
};

enum eCIspVioConfigType : std::uint32_t {
    CISP_VIO_CONFIG_ACTIONS,
    CISP_VIO_CONFIG_OPERATIONS,
};
