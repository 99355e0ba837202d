#pragma once
// A flow's channels, and the jobs that it makes of their frames.

#include "camera/bases/HeldBuffer.h"
#include "camera/drivers/FE/routing.h"
#include "camera/filters/Flow/flow_settings.h"
#include "camera/records/capture/messages.h"
#include "camera/records/flow_info.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"

#include <algorithm>
#include <array>

class CIspEngineClientFiske;
class CISPLogicalDMAManagerFiske;

namespace flow {

// clang-format off
/// All that a job can hold.
enum Buffer : std::uint8_t {
    // The frame's message, in the order of eFlowInputSlot.
    IN_FRAME, IN_METADATA, IN_HOST_METADATA, IN_REPROCESS_OUTPUT, IN_HUE_MAP, OUT_HUE_MAP,
    // From the channel.
    TABLE_LSC, TABLE_LTM, TABLE_HR, TABLE_HPP, TABLE_PDC0, TABLE_PDC1, TABLE_WARP,
    TABLE_STATS0_LSC, TABLE_STATS1_LSC, CTF_REF_IN, CTF_REF_OUT,
    // Taken from pools when the job is prepared: pictures, then side outputs.
    OUT_STREAM0, OUT_STREAM1, OUT_CLRPROC, OUT_BAYERPROC, OUT_PRE_SCALE0, OUT_PRE_SCALE1,
    OUT_HITH, OUT_FPC0, OUT_AFE0, OUT_DPC_STAT0, OUT_FPC1, OUT_AFE1, OUT_DPC_STAT1,
    OUT_STATS0, OUT_STATS1, OUT_FD_MAP, OUT_BAYER_RAW, OUT_DPM, OUT_PDE, OUT_PDE_RAW_RES,
    OUT_KEY_POINTS, SBS_LOW, SBS_HIGH, OUT_PYR_Y, OUT_PYR_UV,
    BUFFER_TOT,
};
// clang-format on
static_assert(std::size_t{TABLE_LSC} == FLOW_IN_TOT);

constexpr std::uint32_t bit(std::uint32_t number) { return 1u << number; }

/// The temporal filter's paths: reference and output of each plane.
inline constexpr std::uint32_t ctf_luma_paths = bit(1) | bit(3), ctf_chroma_paths = bit(2) | bit(4);

/// What a job copies from its channel, references included.
struct Settings {
    eFlowPipelineMode pplMode;
    eMultiPassMode mpMode;
    eMultiStepMode msMode;
    eDataSource dataSource;
    sFlowBaseInputConfig input;
    std::uint32_t dsEnabled; ///< eFlowPipeDst
    std::uint8_t numOfOutputStreams;
    sFlowBaseOutStrmConfig outStrmConfig[FLOW_OUT_STRM_SELECT_TOT][VFLOWFISKE_MAX_OUTPUT_STREAMS];
    std::array<std::uint32_t, FLOWFISKE_DMA_GROUP_TOT> dmaEnInfo;
    // The buffers of these two are held in `buf`.
    sFlowAlgBufInfo algBufInfo;
    sFlowBaseStatsBufferInfo stats[VFLOWFISKE_MAX_STATS];
    sFlowBaseFDProcBufferInfo fdProc;
    sFlowBaseVisProcDmaDstConfigInfo vision;
    sFlowBaseHueMapDmaDstConfigInfo hueMap;
    sMsMbnrM$ConfigInfo mbnr;
    sFlowBasePyramidConfig pyramidConfig;
    sFlowCTFConfig ctf;
    bool bCTFRestart; ///< the temporal filter has no frame before this one
    struct {
        std::uint16_t factor; ///< 10 fraction bits
        std::uint8_t level;
        std::uint16_t width, height;
    } vio;
    std::array<HeldBuffer, BUFFER_TOT> buf;

    /// The main scaler makes the depth engine's input.
    bool DepthViaScaler() const {
        return vision.bPdeViaBes && (dmaEnInfo[FLOWFISKE_DMA_GROUP_BES] & bit(5)) != 0;
    }
    /// What is enabled, with the scalers that run. `selected` is a pass's `outStrmSelect`.
    std::uint32_t Blocks(std::uint32_t selected) const;
};

struct DmaManager {
    CISPLogicalDMAManagerFiske* pDmaManager;
    unsigned int dmaMgrId;
    bool busy;
};

/// One pass or step of a frame, from its admission to its output.
struct Job : Settings {
    /// Multi-scale noise reduction splits a job in two, each with a source of its own.
    struct Part {
        eDataSource source;
        DmaManager* dma;
        bool pending; ///< the engine has it
    };

    sFrameExtraInfo frame;
    std::uint32_t seqNum = 0;
    std::uint32_t ispJobId = 0; ///< of the first part; the second's is the next number
    std::uint16_t ispConfigId = INVALID_ISPCONFIG_ID;
    std::uint8_t outStrmSelect = 0; ///< a bit for each eFlowBaseOutStrmSelect
    bool isLastPass = false;        ///< and the last step
    bool isNextToLastPass = false;  ///< likewise
    bool issued = false;
    bool abandoned = false;       ///< a later pass or step of its frame was dropped
    std::uint32_t syncRecord = 0; ///< 0: none
    std::array<Part, 2> part = {};
    std::size_t parts = 1;

    std::span<Part> Parts() { return {part.data(), parts}; }
    bool IsDone() const { return issued && !part[0].pending && !part[1].pending; }
    bool IsStill() const {
        return pplMode == FLOW_PPL_MODE_STILL_CAPTURE || frame.kind == FRAME_KIND_STILL;
    }
    /// A picture that the host has sent. It waits for what is made of it, however late that is.
    bool IsHosts() const { return frame.kind == FRAME_KIND_GENERAL_PROCESS; }
    /// A raw frame that the host has sent to be processed again.
    bool IsReprocessed() const {
        const sMetaData* const meta = Meta();
        return meta != nullptr && (meta->format.path == STREAMING_MODE_REPROCESS ||
                                   meta->format.path == STREAMING_MODE_REPROCESS_2);
    }
    bool IsPyramidStep() const {
        return msMode == MULTI_STEP_MODE_PYRAMID && frame.stepId == PYRAMID_GENERATION_STEP;
    }
    /// Whether its frame's picture comes from an earlier pass or step.
    bool NeedsPartner() const {
        return IsPyramidStep() ||
               (isLastPass && mpMode == MULTI_PASS_MODE_HDR_CAPTURE && frame.passId != 0);
    }
    /// Whether it stays until then. A capture may be for its raw frame alone, and have no picture.
    bool IsPartner() const {
        return !abandoned && (mpMode == MULTI_PASS_MODE_HDR_CAPTURE
                                  ? isNextToLastPass
                                  : msMode == MULTI_STEP_MODE_PYRAMID && Picture() != nullptr);
    }
    bool Selects(eFlowBaseOutStrmSelect output) const { return (outStrmSelect & bit(output)) != 0; }
    bool Runs(std::uint32_t blocks) const { return (dsEnabled & blocks) != 0; }
    const sFlowBaseOutStrmConfig& Stream(std::size_t stream) const {
        return outStrmConfig[FLOW_OUT_STRM_BESPROC][stream];
    }
    const sFlowBaseOutStrmConfig& Output(eFlowBaseOutStrmSelect output) const {
        return outStrmConfig[output][0];
    }
    /// The first stream's, or else the colour block's.
    CBuffer* Picture() const {
        return (buf[OUT_STREAM0] ? buf[OUT_STREAM0] : buf[OUT_CLRPROC]).get();
    }
    const sMetaData* Meta() const { return buf[IN_METADATA].as<const sMetaData>(); }
};

/// The flow, the channel, the frame's sequence number, the pass and the step, from the top.
constexpr std::uint32_t job_id(std::uint32_t flow, std::uint32_t channel, std::uint32_t seqNum,
                               std::uint32_t pass, std::uint32_t step) {
    return flow << 28 | (channel & 15) << 24 | (seqNum & 0xFFFF) << 8 | (pass & 15) << 4 |
           (step & 15);
}
constexpr std::uint32_t flow_of(std::uint32_t ispJobId) { return ispJobId >> 28; }
constexpr std::uint32_t channel_of(std::uint32_t ispJobId) { return ispJobId >> 24 & 15; }

/// Jobs, the oldest first.
class JobQueue {
  public:
    static constexpr std::size_t capacity = 8;

    void push(Job& job) {
        PELLUM_CHECK_TEXT(ASSERT, "rc == 0", size_ < capacity);
        jobs_[size_++] = &job;
    }
    Job& take(const Job& job) {
        Job** const place = std::find(jobs_, jobs_ + size_, &job);
        Job& taken = **place;
        std::copy(place + 1, jobs_ + size_--, place);
        return taken;
    }
    Job& pop() { return take(front()); }
    Job& front() const { return *jobs_[0]; }
    template <typename Predicate>
    Job* find(Predicate matches) const {
        const auto found =
            std::find_if(begin(), end(), [&](const Job* job) { return matches(*job); });
        return found != end() ? *found : nullptr;
    }

    std::size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    Job* const* begin() const { return jobs_; }
    Job* const* end() const { return jobs_ + size_; }

  private:
    Job* jobs_[capacity] = {};
    std::size_t size_ = 0;
};

struct Channel {
    static constexpr std::size_t maxQueuedFrames = 6;

    std::uint32_t chId = 0;
    void* hFSM = nullptr;
    CIspEngineClientFiske* pClient = nullptr;
    int callbackId = 0;
    SEMA frameSema = 0;
    SEMA buffersSema = 0; ///< wakes the flow when there are buffers that a frame waits for
    std::array<DmaManager, 6> dmaMgr = {};

    Settings settings = {};
    // By pass.
    std::array<std::uint8_t, MAX_PASSES> outStrmSelect = {};
    std::array<std::uint16_t, MAX_PASSES> ispConfigId = {};
    std::uint16_t currentConfigId = INVALID_ISPCONFIG_ID;
    // By mode.
    std::array<std::uint8_t, MULTI_PASS_MODE_TOT> totalPasses = {1, 1, 1, 1, 1};
    std::array<std::uint8_t, MULTI_STEP_MODE_TOT> totalSteps = {1, 1, 1, 1, 1, 1};
    bool bAllLightToDepth = false;
    bool rests = false; ///< its camera

    JobQueue inputFrameBufQ;   ///< admitted
    JobQueue pplInfoQ;         ///< prepared
    JobQueue pplInfoQ2nd;      ///< ended, with a picture that goes out with a later pass or step
    HeldBuffer nokraRawBufOut; ///< the raw picture of a frame's first pass, until its last
    std::uint32_t nokraSeqNum = 0; ///< that frame's

    std::uint32_t maxPendingFrames = 5;
    std::uint32_t seqNum = 0;
    std::uint32_t pendingFrmCount = 0;               ///< admitted, and neither sent on nor dropped
    std::uint32_t jobPendingCnt = 0, jobDoneCnt = 0; ///< parts of jobs
    std::uint32_t frameDropped = 0, oppMissed = 0;
    std::uint32_t recentDrops = 0, dropGrace = 0; ///< a stream's first frames don't count

    std::size_t InFlight() const { return pplInfoQ.size() + pplInfoQ2nd.size(); }
    std::size_t FreeDmaManagers() const {
        return std::ranges::count(dmaMgr, false, &DmaManager::busy);
    }
};

} // namespace flow
