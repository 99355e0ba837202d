#pragma once
// All that algorithm control knows of a channel. Only the filter's task touches it.

#include "camera/common/SysUtil.h"
#include "camera/drivers/VIS/CVisCtrlDrv.h"
#include "camera/filters/AlgoControl/parameters.h"
#include "camera/filters/LuxAdaptiveCtrl/CLuxAdaptiveController.h"

#include <memory>
#include <optional>
#include <span>

class CAlgoControl;
class CFlowBase;
class CIspEngineClient;
class CIspHWRegConfigFiske;

enum eAlgoControlState : int {
    ALGOCTRL_IDLE,
    ALGOCTRL_READY,
    ALGOCTRL_PREPARE,
    ALGOCTRL_GO_WAITING,       ///< the host has yet to let a frame of its own go
    ALGOCTRL_RESOURCE_WAITING, ///< all of the engine's requests are out
};
enum eAlgoControlEvent : int {
    ALGOCTRL_START,
    ALGOCTRL_STOP,
    ALGOCTRL_BUFFER,
    ALGOCTRL_PREP_DONE,
    ALGOCTRL_PROCESS_GO,
    ALGOCTRL_PROCESS_NEXT_PASS = 7,
    ALGOCTRL_PROCESS_NEXT_STEP,
    ALGOCTRL_RESOURCE_READY,
    ALGOCTRL_WAIT_RESOURCE,
    ALGOCTRL_WAIT_GO,
};

namespace algo {

struct Drivers;
struct Shared;

enum Queue : std::size_t { INPUT_FRAME, STILL_FRAME, SENT_FRAME, QUEUE_TOT };

/// What the blocks read from memory and write to it, besides pictures.
enum DmaPath : std::size_t {
    // Four for each raw scaler.
    DMA_STATIC_DPC = 0,
    DMA_DYNAMIC_DPC = 1,
    DMA_FPC = 2,
    DMA_AFE = 3,
    DMA_PER_SCALER = 4,
    DMA_LSC = 8,
    DMA_THUMBNAIL = 9,
    DMA_LOCAL_HISTOGRAM = 10,
    DMA_LTM_GRID = 11,
    DMA_VIS_PIPE0 = 12,
    DMA_DPM = 13,
    DMA_HR = 14,
    DMA_KEPT_RAW = 15,
    DMA_HPP_GRID = 16,
    DMA_BES_PDE = 17,
    DMA_BES_WARP = 18,
    DMA_KEY_POINTS = 19,
    DMA_PRESCALE0 = 20,
    DMA_PRESCALE1 = 21,
    DMA_FINE_BAND_OUT = 24, ///< it waits in memory while the coarser bands are filtered
    DMA_FINE_BAND_IN = 26,
    DMA_HUE_MAP = 28,
    DMA_PYRAMID_LUMA = 29, ///< four levels each
    DMA_PYRAMID_CHROMA = 35,
    // Seven for each pipe of statistics: its shading table, then by eFlowStatsRegion.
    DMA_STATS_LSC = 42,
    DMA_STATS_REGIONS = 43,
    DMA_PER_STATS = 7,
    DMA_PATH_TOT = 56,
};
using DmaEnables = std::array<bool, DMA_PATH_TOT>;

/// The blocks that a frame goes through.
enum Destination : u32 {
    DEST_RSCL0 = 0x1,
    DEST_RSCL1 = 0x2,
    DEST_BAYER = 0x4,
    DEST_RSM = 0x8,
    DEST_NOISE = 0x10,
    DEST_COLOUR = 0x60,
    DEST_BES = 0x80,
    DEST_VIS_PIPE0 = 0x100,
    DEST_KEY_POINTS = 0x200,
    DEST_HUE_MAP = 0x400,
    DEST_MS_DOWN = 0x800,
    DEST_MS_UP = 0x1000,
    DEST_STATS0 = 0x10000,
    DEST_STATS1 = 0x20000,
    DEST_UP_TO_COLOUR = 0x7D,
    DEST_PICTURE = 0x8000 | DEST_UP_TO_COLOUR,
};

/// Who gets a frame's statistics.
enum SideOutput : u8 {
    SIDE_AE = 1 << 0,
    SIDE_AWB = 1 << 1,
    SIDE_AF = 1 << 2,
    SIDE_LSC = 1 << 3,
    SIDE_RGB_HIST = 1 << 4,
    SIDE_RGB_HIST_TO_HOST = 1 << 5,
};

/// Results that a pass may have to wait for.
enum PassData : u32 { PASS_DATA_LTM = 1, PASS_DATA_AWB = 2, PASS_DATA_TONE_CURVE = 8 };

struct MultiPassInfo {
    eMultiPassMode mpMode = MULTI_PASS_MODE_NONE;
    u16 passId = 0;
    u32 frameCount = INVALID_FRAME_COUNT, syncTag = INVALID_FRAME_COUNT;
    u32 framesLit = 0;                           ///< by its flash, with its own
    std::array<u32, MAX_PASSES> dependency = {}; ///< PassData, by pass
    u32 dataExp = 0, dataAct = 0;
    HeldBuffer ltmBuf, toneCurveBuf;
    bool bOnGoing = false;
};

struct MultiStepInfo {
    eMultiStepMode msMode = MULTI_STEP_MODE_NONE;
    u32 stepId = 0;
    u32 frameCount = INVALID_FRAME_COUNT;
    bool bOnGoing = false;
};

/// What a flow was last told. It hears only of differences.
struct FlowState {
    struct Streams {
        sFlowBaseOutStrmConfig config[VFLOWFISKE_MAX_OUTPUT_STREAMS];
        u16 count;

        bool operator==(const Streams&) const = default;
    };

    bool started = false;
    eFlowPipelineMode pplMode = FLOW_PPL_MODE_RAW2YUV;
    u32 dstEn = 0;
    sFlowBaseInputConfig input = {};
    Streams streams[FLOW_OUT_STRM_SELECT_TOT] = {};
    std::array<std::array<bool, FLOW_OUT_STRM_SELECT_TOT>, MAX_PASSES> selected = {};
    eMultiPassMode mpMode = MULTI_PASS_MODE_NONE;
    eMultiStepMode msMode = MULTI_STEP_MODE_NONE;
    DmaEnables dmaEnable = {};
    std::array<bool, FD_MAP_TOT> faceMaps = {};
    sFlowBaseHueMapDmaDstConfigInfo hueMap = {};
    sFlowBaseVisProcDmaDstConfigInfo vision = {};
    sMsMbnrM$ConfigInfo mbnr = {};
    bool ctfRunning = false;
    sSize16 ctfSize = {};
};

/// What starts anew with each stream.
struct Stream {
    // The frame in hand.
    bool bStillCap = false, bPrevStillCap = false;
    bool bPrevTuned = true; ///< the blocks are set for another kind of frame than a preview
    bool bMultiPassPrep = false, bMultiStepPrep = false;
    bool bStillFlash = false; ///< it is lit by the main flash
    bool bM2MInput = false;
    bool bCurrFrameDualRsclEnabled = false, bCurrFrameSBSEnabled = false;
    bool bCurrFrameMsMBNREnabled = false;
    bool bGenPyramid = false;
    bool bBracketTuning = false;
    u8 sideOutputs = 0;
    FrameTuning tuning;
    DmaEnables dmaEnable = {};
    u32 destMask[ALGOCTRL_FLOW_TOT] = {DEST_PICTURE | DEST_BES, DEST_PICTURE | DEST_BES};

    MultiPassInfo currMultiPassInfo;
    MultiStepInfo currMultiStepInfo;
    bool goGiven = false;       ///< the host lets the next frame of its own go
    bool endAwaited = false;    ///< that frame has left, and the host waits for its end
    bool goAwaitsFrame = false; ///< which hasn't arrived yet
    FlowState flowState[ALGOCTRL_FLOW_TOT];

    /// From which frame on an output is to be on: the scalers', then the colour block's.
    std::optional<u32> pendingEnable[IMAGE_BE_OUTPUT_TOT + 1];
    bool outputsChanged = false; ///< and no frame has carried the change yet
    u32 lastConfigChangeFrame = INVALID_FRAME_COUNT;
    bool changeAwaited = false;

    // In a group of cameras.
    bool bMaster = true;
    bool ledPreview = true; ///< photographs may be older than the last change of the lead
    u32 syncGroupMode = 0, camProcModeCurr = 0; ///< a slave's eCIspCamProcessingMode
    u32 lastStillSyncTag = 0;
    sBTRect previewFOVInRaw = {};
    float fovRatio = 1; ///< how much of its partner's view a rear camera sees
    bool masterSwitched = false;
    bool flashFocusUntold = false; ///< the frame that was to tell focus is lost
    /// What its last frame was found to be like, for the blocks of its slaves.
    struct {
        u32 aeStable = 0, sceneBrightness = 0, targetBrightness = 0;
    } masterFacts;
    bool fodPending = false;
    u32 lastRefreshTime = 0;
    bool slaveRefresh = false; ///< a slave's turn to gather tone statistics
    u8 tonesMeasured = 0;      ///< so many of its first previews'
    bool pdeEnable[ALGOCTRL_FLOW_TOT] = {};
    bool vioEnable = false;

    sCIspBracketingTuningInfo bracketingTuningInfo = {};
    sAWBMetaData awbData = [] {
        sAWBMetaData none = {};
        none.frameCount = none.syncTag = INVALID_FRAME_COUNT;
        return none;
    }();
};

/// What a reset gives its defaults.
struct StillShading;
struct StillShadingDeleter {
    void operator()(StillShading* shading) const;
};

struct Parameters : Stream {
    std::unique_ptr<StillShading, StillShadingDeleter> shading; ///< outlives its tables
    RawParams paramRaw;
    NoiClrParams paramNoiClr;
    BESParams paramBES;
    VisionParams paramVision;
    FaceParams paramFD;
    ManualParams paramManual;
    struct {
        bool bEnable = false;
        bool bActive = false; ///< for the frame in hand
        sFlowBaseStatsBufferInfo buffers = {};
    } paramStat[VFLOWFISKE_MAX_STATS];

    eCIspCamProcessingMode camProcMode = CISP_CAM_PROCESSING_MODE_COLOR;
    bool bInSync = false; ///< master and slave control
    bool orderSync = false;
    bool bAWBSuspend = false;
    bool fdEnable = false;
    bool rawOut2Disable = false, rawOut2Always = false;
    float msSlaveDefaultRatio = 1;
    u64 metaDataRequired[CISP_META_DATA_USE_CASE_TOT] = {}; ///< a bit for each section
    std::optional<u32> stepBudget;                          ///< none: steps follow each other
};

} // namespace algo

struct sAlgoControlChDescr : algo::Parameters {
    CAlgoControl* owner = nullptr;
    algo::Shared* shared = nullptr;
    std::size_t channel = 0;
    void* hFSM = nullptr;
    std::unique_ptr<CMsgQueue> queue[algo::QUEUE_TOT];

    std::unique_ptr<CLuxAdaptiveController> pLuxAdaptiveController;
    std::unique_ptr<CVisCtrlDrv> hVisDrv;

    CFlowBase *pFlow = nullptr, *pStillFlow = nullptr;
    CIspEngineClient* pIspEngClient = nullptr;
    algo::Drivers* drivers = nullptr; ///< as long as there is a client

    sEntry* pCurrBuff = nullptr; ///< in preparation
    sEntry* held[2] = {};        ///< between its passes and steps: a preview, a still
    CIspHWRegConfigFiske* pCurrHWRegConfig = nullptr;
    unsigned int currHWConfigId = ~0u;

    std::size_t bufRecvd = 0, stillReq = 0, frameDropped = 0;
    std::size_t hostPictures = 0; ///< under way, here or in the flows

    /// The flow that the frame in hand goes to.
    eAlgoControlFlowType flow_type() const {
        return bStillCap && pStillFlow != nullptr ? ALGOCTRL_FLOW_STILL : ALGOCTRL_FLOW_VIDEO;
    }
    bool last_step() const {
        return !bMultiStepPrep ||
               currMultiStepInfo.stepId + 1 == algo::maxSteps[currMultiStepInfo.msMode];
    }
    bool last_pass() const {
        return !bMultiPassPrep ||
               currMultiPassInfo.passId + 1 == algo::maxPasses[currMultiPassInfo.mpMode];
    }
    bool in_pass(eMultiPassMode mode, std::uint16_t pass) const {
        return bMultiPassPrep && currMultiPassInfo.mpMode == mode &&
               currMultiPassInfo.passId == pass;
    }
    /// A photograph whose first pass is measured for the others: its white balance, tone tables and
    /// tone curve are its own. That is so for the long one of a stabilised burst. One that a flash
    /// lights is shown without the tones, and the host only reads of them.
    bool is_measured_first() const {
        return bMultiPassPrep && currMultiPassInfo.mpMode == MULTI_PASS_MODE_FLASH_CAPTURE;
    }
    /// One that was made for a photograph's own light is for that photograph.
    const HeldBuffer& tone_curve() const {
        const HeldBuffer& own = currMultiPassInfo.toneCurveBuf;
        return is_measured_first() && own ? own : paramNoiClr.rgbToneBuf;
    }
    /// The frame takes its tones from the group's master.
    bool follows(const sMetaData& meta) const { return bInSync && !meta.masterCamPreview; }
    bool is_required(std::size_t section, bool still) const {
        return metaDataRequired[still] >> section & 1;
    }
};

/// Goes with an entry that was sent to a flow.
struct sAlgoControlProcessedFrame {
    std::uint32_t frameCount;
    sSize16 size;
    std::uint16_t reqId;
    std::uint8_t mpMode : 4, passId : 4, msMode : 4, stepId : 4;
    eFrameKind kind;
    bool bRetain : 1, bMsMbnr : 1;
    std::uint8_t compressed : 3; ///< a bit for each picture, in the host's order
    std::uint8_t sideOutputs;

    struct Hith {
        std::uint8_t planes; ///< a bit for each thumbnail
        bool localHistogram;
        std::uint8_t downsampleX, downsampleY;
        sSize16 thumbnail;
        sRect16 histogram;
        sSize16 image;
        std::uint8_t shift;
    } hith;

    bool last() const {
        return passId + 1 == algo::maxPasses[mpMode] && stepId + 1 == algo::maxSteps[msMode];
    }
};

namespace algo {

/// Each has a level of its own, which the host may raise.
enum Topic : std::size_t {
    TOPIC_MULTI_PASS,
    TOPIC_FRAME,
    TOPIC_REFLOW,
    TOPIC_CMD,
    TOPIC_IO,
    TOPIC_GDC,
    TOPIC_DEPTH,
    TOPIC_NEG_STATS,
    TOPIC_TOT
};

/// So long a still waits for another camera's of the same moment, which may have been lost.
inline constexpr u64 longest_wait_for_partner = 1000 * ISP_TIME_CODES_PER_MS;

/// What the channels have in common.
struct Shared {
    static constexpr u8 no_channel = 0xFF;

    std::span<sAlgoControlChDescr> chDescr;
    int debugLevel = 10;
    std::array<int, TOPIC_TOT> dbgTopicLevel = filled<int, TOPIC_TOT>(10);
    u32 dbgTopicMask = 0;
    CBufferPool *ltmAuxPool = nullptr, *warperM3BufPool = nullptr;

    // A group of cameras.
    bool bMSControlActive = false;
    u32 msChannelMask = 0;
    std::size_t masterCh = 0, statMasterCh = 0;
    u8 lastProcessedCh[2] = {no_channel, no_channel}; ///< previews, stills
    /// The last two stills that belong together: the master has had its turn, and maybe its slave.
    struct StillPair {
        std::optional<u32> tag;
        bool followed = true;
        // The tone tables that were made for the master's, and that lie over all of it, and its
        // exposure.
        HeldBuffer tones;
        float exposureProduct = 0;
    } stillPair;
    u32 processedChMaskStill = 0, syncStillMask = 0;
    struct GroupBlock {
        HeldBuffer pSyncMetaBuffer; ///< the master's host metadata, for its slaves to add to
        u32 tag = 0;
        u32 mask = 0; ///< of the channels that have
        u64 since = 0;
    } groupBlock[2];          ///< previews, stills
    HeldBuffer sharedToneBuf; ///< the master's, for its slaves
    ToneCurve sharedToneCurve = camera::baseGammaTable1;
    ToneCurve previewToneCurve = camera::baseGammaTable1; ///< photographs leave that alone
    bool bPDEActive[ALGOCTRL_FLOW_TOT] = {};
    bool syncOutput[ALGOCTRL_FLOW_TOT] = {}; ///< as the flows were told

    bool reprocessAsStill = false;
    std::array<u32, 4> visAlgParams = {}; ///< kept only
    bool bFDBypass = false;
    /// The last finding on a finger over the lens.
    struct {
        u32 value;
        float score;
        u8 flag;
    } fod = {};

    sAlgoControlChDescr& master() const { return chDescr[masterCh]; }
};

// A channel's state machine.
void Event(sAlgoControlChDescr& d, eAlgoControlEvent event);
eAlgoControlState State(const sAlgoControlChDescr& d);

/// The channel must be idle.
void ParamReset(sAlgoControlChDescr& d);
/// Once the raw noise filter's gains have changed, or the calibration that tells their radius.
void RNFRadialGainsLoad(sAlgoControlChDescr& d);

} // namespace algo
