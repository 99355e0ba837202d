#pragma once

#include "encoder/codec/CCodecController.h"
#include "encoder/codec/channels.h"
#include "encoder/codec/reference_lists.h"
#include "encoder/control/stitching.h"
#include "encoder/hevc/cropping.h"
#include "encoder/hevc/mcpu_blocks.h"
#include "encoder/hevc/qp_modulation.h"
#include "encoder/hevc/regions.h"
#include "encoder/hevc/slice_segments.h"
#include "encoder/hevc/static_area_maps.h"
#include "encoder/lowres/weighted_prediction.h"
#include "encoder/references/hevc_reference_sets.h"
#include "encoder/registers.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>

/// One client's H.265 session. The README tells which file has which subject.
///
/// The search may be a run ahead of the pipe, and the transcode stage a run behind it: each step
/// takes its frame from its own context. A frame's next run has the other context.
class CHEVCController final : public CCodecController {
  public:
    CHEVCController(const char* name, CObject* parent, int priority, std::size_t stackSize);
    ~CHEVCController() override;

    void SetStitchingPtrAndSemas(StitchingArguments* arguments) override {
        pStitchingPtr = arguments;
    }

  private:
    static constexpr std::uint32_t kPasses = 2;
    static constexpr std::uint32_t kSlots = encoder_reg::referenceSlots;
    /// Search ranges that do more than bound the vectors; 4 and 5 search one picture in two slots.
    static constexpr std::uint32_t kFourReferences = 6, kAroundGlobalMotion = 7;

    using ReferenceWords = std::array<std::uint32_t, kSlots>; ///< `encoder_reg::reference`, by slot
    /// What the pipe knows of a slice's header: `encoder_reg::hevc`, SliceHeader and
    /// referenceCounts.
    using SliceWords = std::array<std::uint32_t, 2>;

    /// What the stages know of a run of the pipe. Rows are of macroblocks.
    struct Run {
        MIREL_PICMGMT_PARAMS* picture = nullptr; ///< the three lie in the frame's command
        HEVC_SLICE_HEADER_PARAMS* slice = nullptr;
        HEVC_SLICE_RPS* sets = nullptr;
        std::uint32_t encodeOrder = 0; ///< within its pass
        std::uint32_t qp = 0;          ///< with the offset of the bit depth
        std::uint32_t searchRange = 0;
        std::uint32_t sliceCount = 0;
        std::uint32_t contextHeight = 0;
        std::uint32_t startRow = 0;
        std::uint32_t rows = 0;
        bool frameDone = false;
        bool holdsSettings = false; ///< the units still have this session's, and keep them
        ReferenceWords refDescriptor = {};
        std::uint32_t entropy[2] = {};

        bool IsRestart() const { return startRow != 0; }
        bool IsIntra() const { return slice->slice_type == SLICE_TYPE_I; }
        std::uint32_t WindowCode() const {
            return searchRange == kAroundGlobalMotion ? 0 : searchRange;
        }
        std::uint32_t FrameNumber() const { return picture->sFrameInfo.frameNumber; }
    };

    /// Look-ahead and final pass each see every frame.
    struct Pass {
        std::uint32_t pipedFrames = 0;
        std::uint32_t previousQp = 0;
        std::uint32_t intraCount = 0; ///< 8x8 blocks of the last frame
        std::uint32_t distortion = 0;
        std::uint32_t varianceSum = 0;
        bool headersPending = true; ///< rate control hasn't counted the parameter sets yet
        bool awaitsIdr = false;     ///< the last one was refused
        bool isSnrMode = false;     ///< no QP is lowered for looks until the next I frame
        HevcQpModulation modulation;
    };

    /// The search's frame, and its place there. It has references of its own.
    struct Search {
        std::uint32_t context = 0;
        std::uint32_t pass = 0;
        std::uint32_t startRow = 0;
        std::uint32_t frames = 0;
        std::uint32_t counters[4][8] = {}; ///< by frame and result channel
        const HEVC_SLICE_HEADER_PARAMS* slice = nullptr;
        std::uint32_t sliceType = 0;
        std::uint32_t searchRange = 0;
        std::uint32_t qp = 0;
        std::uint32_t curHistSlot = 0;
        std::uint32_t scaled = 0; ///< takes the scaled picture
        ReferenceWords refCtrl = {};
        std::uint32_t references[kSlots] = {};
    };

    /// The transcode stage's place in its frame.
    struct Output {
        std::uint64_t used = 0; ///< of the buffer, with what lies between runs
        std::uint32_t bytes_to_be_removed = 0;
        std::uint32_t slices = 0;
        /// The second unit's state, for a run that goes on with a slice.
        std::uint32_t state[encoder_reg::hevc_transcode::state.count] = {};
        std::uint32_t sliceWord = 0;
    };

    // --- session.cpp ---
    MirelStatus InitEncodingParameters(void* record) override;
    void SetDefaultParameters();
    MirelStatus TakeGeometry();
    MirelStatus TakeModulation();
    MirelStatus StartDecisions();
    MirelStatus ProvideReferences();
    MirelStatus WriteParameterSets(const InitRecord& request);
    void DumpParameters() const override;

    // --- frame_road.cpp ---
    void ProcessPipeStart(void* record) override;
    void ProcessPipeDone() override;
    void ProcessRateControlAccumulateBits() override;
    bool GetFrameDropStatusFlag() override { return isFrameDropped; }
    bool IsDataRateLimitMode() override;
    bool TakeFrame(const sCmdInformation& request, std::uint32_t context);
    bool IsOvertaken(const _sMIRELFrameInfo& frame) const;
    void RefuseFrame(StageRecord& request);
    bool BeginFrame(const sCmdInformation& request, Run& run);
    void ResumeFrame(Run& run, std::uint32_t before);
    bool ChooseReferences(const sCmdInformation& request, const Run& run);
    bool ChooseQp(Run& run);
    static void ShortenList(HEVC_SLICE_HEADER_PARAMS& slice, std::uint32_t list, std::int32_t last);
    std::uint32_t ChooseSearchRange(HEVC_SLICE_HEADER_PARAMS& slice) const;
    void ChooseWeights(const Run& run) const;
    void ChooseSlices(Run& run) const;
    bool IsLikePrevious(const Run& run) const;
    bool TakesFastPath(const Run& run) const;
    void HandleDPBForFrameDrop(const Run& run);
    std::uint32_t ContextHeight(const MIREL_CONTEXT_PARAMS& asked) const;
    std::uint32_t RunRows(std::uint32_t startRow, std::uint32_t contextHeight) const;
    SliceLayout Slices(const Run& run) const;
    std::uint32_t SliceAt(const HEVC_SLICE_HEADER_PARAMS& slice, std::uint32_t macroblockRow) const;

    // --- search.cpp ---
    void ProcessLRMEStart(void* record) override;
    void ProcessLRMEDone() override;
    bool BeginSearch(const sCmdInformation& request);
    bool ManageLrmeDPB(MIREL_PICMGMT_PARAMS& picture);
    void AimSearch(const HEVC_SLICE_HEADER_PARAMS& slice, const MIREL_PICMGMT_PARAMS& picture,
                   const ReferenceWords& slots, std::uint32_t searchRange, std::uint32_t qp);
    void setLRME(const MIREL_PICMGMT_PARAMS& picture, std::uint32_t contextHeight, bool start);
    void SetSearchReferences() const;
    void SetSearchResults(const MIREL_PICMGMT_PARAMS& picture) const;
    void StartSearch() const;
    void processLowResMeStats();
    void DetectGlobalMotion();
    std::uint32_t SearchResultSize() const;
    std::array<std::uint32_t, 8> SearchResults(const MIREL_PICMGMT_PARAMS& picture) const;

    // --- pipe_setup.cpp ---
    void ProcessPipeReset() override { ResetPipe(false); }
    void ResetPipe(bool isLight) const;
    void setPipe(Run& run);
    void setPipe4PFrame(Run& run);
    void FollowSnrMode(const Run& run);
    void SetPipeControl(const Run& run) const;
    void SetRows(const Run& run) const;
    void SetSource(const Run& run) const;
    void SetBlockRecords(const Run& run) const;
    void SetColocated(const Run& run) const;
    void SetNeighbours(const Run& run) const;
    void SetEntropyBuffers(Run& run) const;
    void SetPipeWords(const Run& run) const;
    SliceWords PipeSlice(const HEVC_SLICE_HEADER_PARAMS& slice) const;
    void SetFrameWords(Run& run) const;
    void StartPipeHardware(const Run& run);
    SourceFormat Source() const;
    std::uint32_t PictureWord(bool hasQpDeltas) const;
    std::uint32_t ScalingWeightMode(const Run& run) const;
    bool ReadsColocated(const Run& run) const;

    // --- pipe_references.cpp ---
    static ReferenceWords FillSlots(const HEVC_SLICE_HEADER_PARAMS& slice,
                                    std::uint32_t searchRange);
    /// Whether the search has results for a slot. A picture in two slots is searched once.
    static bool HasResults(const ReferenceWords& slots, std::uint32_t slot) {
        return encoder_reg::reference::active.of(slots[slot]) &&
               (slot != 1 || slots[1] != slots[0]);
    }
    void SetReferences(const Run& run) const;
    void SetSearchResultInputs(const Run& run) const;
    void SetReconstruction(const Run& run) const;
    void SetWeights(const Run& run) const;
    static void PlaceReferenceChannels();
    PictureLayout Layout() const;
    std::uint32_t LowBitsStride() const;

    // --- unit_parameters.cpp ---
    void SetQpWords(const Run& run) const;
    void SetMdFwParams(const Run& run) const;
    void SetDecisionModes(const Run& run) const;
    void SetDecisionPresets(const Run& run) const;
    void SetMeFwParams(const Run& run) const;
    void SetRcrFwParams(const Run& run) const;
    void SetBefFwParams(const Run& run) const;
    void SetSaoRDDOffsetParams() const;

    // --- mcpu_setup.cpp ---
    void ConfigureMCPUs(const Run& run);
    void ConfigureNoMCPUs(const Run& run) const;
    const PassState* RateControlPass() const;
    void ChooseQpModulation(const Run& run);
    void SetInputStage(const Run& run) const;
    hevc_block::Head Features(const Run& run) const;
    void WriteMbInputBlock(const Run& run, hevc_block::Head head) const;
    void WriteMotionEstBlock(const Run& run, hevc_block::Head head) const;
    void WriteDecisionBlocks(const Run& run, hevc_block::Head head) const;
    void WriteEntropyBlock(const Run& run, hevc_block::Head head) const;
    void ExchangeRcrState();
    StaticAreaMaps::Frame StaticAreaFrame(const Run& run) const;
    bool HasSubWindow() const;

    // --- pipe_results.cpp ---
    bool CollectDataFromCpus(const Run& run);
    bool stitchColoData(const Run& run) const;

    // --- transcode_setup.cpp ---
    void ProcessTranscodeStart(void* record) override;
    void ProcessTranscodeReset() override;
    void SetTranscodeCommon(const Run& run) const;
    void SetTranscode(const Run& run, std::uint32_t index) const;
    StitchingJob Stitching(const Run& run) const;
    bool StitchesByTask() const { return video.PipeFlags.concurrentStitching != 0; }

    // --- transcode_results.cpp ---
    void ProcessTranscodeDone(void* record) override;
    MirelStatus CollectDataFromTranscode(const Run& run,
                                         const CMIRELControllerTranscodeDoneCmd& cmd);
    MirelStatus WriteSliceHeadersHevc(const Run& run, const CMIRELControllerTranscodeDoneCmd& cmd,
                                      std::uint32_t& headerBytes);
    void CountTranscodedBits(const Run& run, std::uint32_t bytes);

    Pass& CurrentPass() { return passes[EncCommParams.lookAheadPassRcIndex]; }
    const Pass& CurrentPass() const { return passes[EncCommParams.lookAheadPassRcIndex]; }
    bool ManagesPictures() const { return video.rc.ui32RCFlag != MIREL_RC_OFF; }
    /// The look-ahead pass sees each frame too, and would count it a second time.
    bool LowersStaticAreas() const {
        return switches.staticAreas && EncCommParams.lookAheadPassRcIndex == 0;
    }
    bool ModulatesQp() const { return video.rc.bEnableQPMod || video.bEnableMBInputCtrl; }
    /// The sub-processors do.
    bool ModulatesLambdas() const { return video.rc.bEnableLamdaMod && bUseMcpuController; }
    bool IsDeep() const { return sps.bit_depth_luma_minus8 != 0; }
    std::uint32_t BitDepth() const { return IsDeep() ? 10 : 8; }
    std::uint32_t BitDepthWord() const {
        return sps.bit_depth_luma_minus8 | (sps.bit_depth_chroma_minus8 & 0xF) << 4;
    }
    std::uint32_t QpBdOffset() const { return 6 * sps.bit_depth_luma_minus8; }
    std::uint32_t WidthInCtbs() const { return picWidthInMb / 2; }
    std::uint32_t HeightInCtbs() const { return picHeightInMb / 2; }
    static std::uint32_t ReferenceCountsWord(const HEVC_SLICE_HEADER_PARAMS& slice) {
        return encoder_reg::hevc::l0Minus1(asWord(slice.num_ref_idx_l0_active_minus1)) |
               encoder_reg::hevc::l1Minus1(asWord(slice.num_ref_idx_l1_active_minus1));
    }
    /// The slice map of a very tall picture has an entry for two rows of coding tree blocks.
    std::uint32_t RowsPerMapEntry() const { return sps.pic_height_in_luma_samples > 8192 ? 2 : 1; }

    /// The save area of the client whose state the reconstruction sub-processor holds. Only the
    /// flow controller's task touches it.
    static inline std::uint32_t* g_LastBlkSSDBuffer = nullptr;

    /// The session.
    HEVC_SEQUENCE_HEADER_PARAMS sps = {};
    HEVC_PICTURE_HEADER_PARAMS pps = {};
    HEVC_RPS_PARAMS rps = {};
    bool defaultsSet = false;
    std::uint32_t picWidthInMb = 0; ///< both even: whole coding tree blocks
    std::uint32_t picHeightInMb = 0;
    std::uint32_t picSizeInMbs = 0; ///< `encoder_reg::size`, not rounded so
    ValidArea valid = {};
    std::uint32_t inputFormat = 0;     ///< as chroma_format_idc
    std::uint32_t contextHeightMB = 0; ///< with bContextRows
    std::uint32_t headerPayload = 0;   ///< bits of the parameter sets that rate control counts
    HierarchicalMode hierarchicalMode = HIERARCHY_NONE;
    std::unique_ptr<H265VideoEncoderDPB> pDpb; ///< both only with ui32RCFlag
    std::unique_ptr<H265VideoEncoderDPB> pLrmeDpb;
    std::uint64_t dpbFingerprint = 0; ///< of what they were made from
    HevcReferenceSets referenceSets;
    QpSwitches askedSwitches = {};
    QpSwitches switches = {}; ///< the frame's: fewer in the pass's SNR mode
    StaticAreaMaps staticAreas;
    std::unique_ptr<std::uint32_t[]> pBlkSsdBuffers;
    StitchingArguments* pStitchingPtr = nullptr;

    /// Frames.
    Run runs[2];
    Pass passes[kPasses];
    Search search;
    Output output;
    std::uint32_t pipeContext = 0;
    std::uint32_t transcodeContext = 0;
    std::uint32_t encode_row_init = 0; ///< where the pipe's next run begins
    std::uint32_t weightMode = 0;      ///< of the last frame that named scaling weights
    std::uint32_t reconstructionResume[2] = {};
    struct {
        std::uint32_t frameType = NOT_GIVEN;
        std::uint32_t codingMode = 0;
        std::uint32_t mergeOption = 0;
        std::uint32_t slice_pic_parameter_set_id = 0;
        SliceWords slice = {};
    } previous; ///< of the pipe's last frame
    sCRCStatPerFrame rcStatsParam = {};
    hevc_block::FrameSums sums = {};
    bool isFrameDropped = false;
    ScaledRegions regions = {};
    QpLut hostThresholds = {}; ///< for both passes, until the host sends others
    HevcQpModulation::Choice qpModulation = {};

    /// What the search has seen.
    bool bGlobalMotion = false;
    std::array<_globalMotionDetector_t, 2> detectors = {};
    /// Look-ahead and final pass see the same pictures at different times. Only for sessions that
    /// want weights.
    std::unique_ptr<WeightedPrediction> weightedPrediction[kPasses];
};
