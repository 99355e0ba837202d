#pragma once
// What algorithm control tells a flow about a channel. Each job takes a copy of the settings that
// are in force when its frame is admitted.

#include "camera/records/pipeline/multi_pass.h"
#include "camera/records/pixel_formats.h"
#include "pellum/types.h"

#include <cstddef>

class CBuffer;
class CIspEngineClient;

inline constexpr std::uint16_t INVALID_ISPCONFIG_ID = 0xFFFF;
inline constexpr std::size_t MAX_OUTPUT_STREAMS = 3;
inline constexpr std::size_t VFLOWFISKE_MAX_OUTPUT_STREAMS = 2, VFLOWFISKE_MAX_STATS = 2;
inline constexpr std::uint8_t VFLOWFISKE_BES_SCL = 0, VFLOWFISKE_AUX_SCL = 1,
                              VFLOWFISKE_MAX_BES_SCALERS = 2;

enum eFlowPipelineMode : std::uint32_t {
    FLOW_PPL_MODE_RAW2YUV = 0,
    FLOW_PPL_MODE_YUV2YUV = 1,
    FLOW_PPL_MODE_STILL_CAPTURE = 2,
    FLOW_PPL_MODE_BYPASS_ALL = 3, ///< no work for the engine
    FLOW_PPL_MODE_YUV_REPLAY = 4,
    FLOW_PPL_MODE_BES_BYPASS = 5,
    FLOW_PPL_MODE_SIF2BES_BIT_PERFECT = 6,
};

/// Where in the pipeline a picture is written to memory.
enum eFlowBaseOutStrmSelect : std::uint32_t {
    FLOW_OUT_STRM_BESPROC = 0,
    FLOW_OUT_STRM_BAYERPROC = 1,
    FLOW_OUT_STRM_CLRPROC = 2,
    FLOW_OUT_STRM_RSCL_PRESCALE1 = 3,
    FLOW_OUT_STRM_RSCL_PRESCALE0 = 4,
    FLOW_OUT_STRM_SELECT_TOT,
};

/// The blocks that a job runs through: the bits of `dsEnabled`.
enum eFlowPipeDst : std::uint32_t {
    FLOW_DST_RSCL0 = 1 << 0,
    FLOW_DST_RSCL1 = 1 << 1,
    FLOW_DST_BAYER = 1 << 2,
    FLOW_DST_RSM = 1 << 3,
    FLOW_DST_NOI = 1 << 4,
    FLOW_DST_CLR = 1 << 5,
    FLOW_DST_AUX = 1 << 6, ///< the flow sets it itself, from the streams' scalers
    FLOW_DST_BES = 1 << 7,
    FLOW_DST_STATS0 = 1 << 8,
    FLOW_DST_STATS1 = 1 << 9,
    FLOW_DST_BEIF = 1 << 10,
    FLOW_DST_VISPIPE0 = 1 << 11,
    FLOW_DST_VISPIPE1 = 1 << 12,
    FLOW_DST_VISSDET = 1 << 13,
    FLOW_DST_VISSTATS = 1 << 14,
    FLOW_DST_MS_DOWN = 1 << 16,
    FLOW_DST_MS_UP = 1 << 17,
};

/// Each group has a mask of the DMA paths that are to run; dma_paths.h says which bit is which.
enum eFlowFiskeDmaGroup : std::uint32_t {
    FLOWFISKE_DMA_GROUP_SIF = 0,
    FLOWFISKE_DMA_GROUP_RSCL = 1,
    FLOWFISKE_DMA_GROUP_STAT = 2,
    FLOWFISKE_DMA_GROUP_BAYER = 3,
    FLOWFISKE_DMA_GROUP_RSM = 4,
    FLOWFISKE_DMA_GROUP_NOI = 5,
    FLOWFISKE_DMA_GROUP_CLR = 6,
    FLOWFISKE_DMA_GROUP_BES = 7,
    FLOWFISKE_DMA_GROUP_VIS = 8,
    FLOWFISKE_DMA_GROUP_HUE_MAP = 10,
    FLOWFISKE_DMA_GROUP_FD_PROC = 12,
    FLOWFISKE_DMA_GROUP_TOT,
};

struct sFlowWindow {
    std::uint16_t x, y, width, height;

    bool operator==(const sFlowWindow&) const = default;
};

struct sFlowBaseInputConfig {
    static constexpr std::uint32_t keepSource = 255;

    std::uint16_t x, y, width, height;
    eDMAPixelFormat dmaFmt;
    eFEPixelPackType packType;
    std::uint32_t dataSrc = keepSource; ///< eDataSource
    bool bCompressed;
    bool bJoint; ///< each raw scaler reads a part of the frame: `rscl`
    sFlowWindow rscl[2];
    sFlowWindow clrProc; ///< its size is that of the picture in the colour block

    bool operator==(const sFlowBaseInputConfig&) const = default;
};

struct sFlowBaseOutStrmConfig {
    /// A scaler's picture lies there in its buffer; other blocks write only this part of theirs.
    std::uint16_t x, y, width, height;
    eDMAPixelFormat dmaFmt;
    eFEPixelPackType packType;
    std::uint8_t paddingRows;
    std::uint8_t interleaved : 1;
    std::uint8_t b2Sink : 1; ///< its buffer goes out with the frame
    std::uint8_t strmId : 2; ///< which of the host's two pools it takes its buffers from
    std::uint8_t scalerId : 2;
    std::uint8_t bCompressionEn : 1;

    bool operator==(const sFlowBaseOutStrmConfig&) const = default;
};

struct sFlowBaseSetupInfo {
    sFlowBaseInputConfig input;
    eFlowBaseOutStrmSelect outStrmSelect;
    eFlowPipelineMode pplMode;
    std::uint8_t maxPasses; ///< of mpMode
    std::uint8_t numOfOutputStreams;
    eMultiPassMode mpMode;
    SEMA frameSema; ///< signalled for each frame that the flow has taken from its pipe; 0: none
    CIspEngineClient* pClient;
    std::uint32_t dstEn; ///< eFlowPipeDst
    sFlowBaseOutStrmConfig outStrmConfig[VFLOWFISKE_MAX_OUTPUT_STREAMS];
};

/// A grid of 16-bit values that a block reads.
struct sFlowTable {
    std::uint64_t addr;
    std::uint32_t size;
    std::uint16_t stride;
    std::uint16_t x, y, width, height;
};

/// A part of a side output's buffer.
struct sFlowRegion {
    std::uint32_t offset, size;
};

/// The flow retains the buffers. A null one leaves the channel the one it has, and its table.
struct sFlowAlgBufInfo {
    CBuffer *bufferLsc, *bufferLtm, *bufferHr, *bufferHpp;
    CBuffer *bufferPdcStatic0, *bufferPdcStatic1, *bufferWarperM3;
    sFlowTable lsc, ltm, hr;
    sFlowTable hpp; ///< address, size and stride are those of its buffer
    // In bytes, for each raw scaler.
    std::uint32_t fpcSize[2], afeSize[2], dpcStatSize, pdcStaticSize[2];
    sFlowRegion hithThumb, hithLhist;
    std::uint32_t warpM3InSize; ///< in words, as the channel of warps counts
    std::uint32_t bFpcToHost;   ///< the first FPC output fills a buffer of the host's, for the sink
};

struct sFlowBaseAlgDataInfo {
    std::uint16_t ispConfigId; ///< the engine's request that holds the registers
    std::uint16_t passId, stepId;
    sFlowAlgBufInfo algBufInfo;
    std::uint32_t skip; ///< not 0: UpdateAlgData() changes nothing
};
using sFlowBaseStartInfo = sFlowBaseAlgDataInfo;

enum eFlowStatsRegion : std::size_t {
    FLOW_STATS_MISC,
    FLOW_STATS_TILE,
    FLOW_STATS_THUMBNAIL,
    FLOW_STATS_LOCAL_HISTOGRAM,
    FLOW_STATS_FIXED_PATTERN,
    FLOW_STATS_DENSE_AF,
    FLOW_STATS_REGION_TOT,
};

struct sFlowBaseStatsBufferInfo {
    CBuffer* bufferLsc; ///< retained by the flow; null releases the one before
    sFlowTable lsc;
    sFlowRegion regions[FLOW_STATS_REGION_TOT];
};

/// Where the face detector's outputs 3 to 9 lie in its map.
struct sFlowBaseFDProcBufferInfo {
    sFlowRegion regions[7];
    std::uint16_t stride[7];
};

struct sFlowPicture {
    eDMAPixelFormat format;
    std::uint16_t width, height;

    bool operator==(const sFlowPicture&) const = default;
};

struct sFlowBaseVisProcDmaDstConfigInfo {
    sFlowPicture pde; ///< the depth engine's input
    bool bRawRes;     ///< which is as large as the raw frame
    sFlowPicture keyPoints, dpm;
    bool bPdeViaBes; ///< the first back-end scaler makes it, not the vision pipe

    bool operator==(const sFlowBaseVisProcDmaDstConfigInfo&) const = default;
};

struct sFlowBaseHueMapDmaDstConfigInfo {
    eDMAPixelFormat format;
    eFEPixelPackType packType;
    std::uint16_t width, height;

    bool operator==(const sFlowBaseHueMapDmaDstConfigInfo&) const = default;
};

struct sFlowBasePyramidConfig {
    eDMAPixelFormat dmaFmt; ///< its levels have the samples of such a picture
    eFEPixelPackType packType;
    std::uint16_t inWidth, inHeight;
    bool bPyramidEn, bChromaPyrEn;
    std::uint8_t numberOfPyrLevels;
};

/// The temporal filter.
struct sFlowCTFConfig {
    eDMAPixelFormat pixelFormat;
    eFEPixelPackType packType;
    std::uint16_t imgW, imgH;
    bool enableLuTF, enableChTF;
};
