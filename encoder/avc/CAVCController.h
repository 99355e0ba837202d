#pragma once

#include "encoder/avc/flat_areas.h"
#include "encoder/avc/mcpu_blocks.h"
#include "encoder/avc/mode_decision_tables.h"
#include "encoder/avc/quantiser_registers.h"
#include "encoder/avc/static_area_lowering.h"
#include "encoder/codec/CCodecController.h"
#include "encoder/codec/channels.h"
#include "encoder/codec/reference_lists.h"
#include "encoder/references/h264_dpb.h"

#include <array>
#include <cstdint>
#include <memory>

/// One client's H.264 session. By subject: session.cpp (INIT), frame_road.cpp (the stages' steps),
/// pipe_setup.cpp, search_setup.cpp, transcode.cpp, mcpu_setup.cpp, pipe_results.cpp.
///
/// The search may be a run ahead of the pipe, and the transcode stage a run behind it: each step
/// takes its frame from its own context. A frame's next run has the other context.
class CAVCController final : public CCodecController {
  public:
    CAVCController(const char* name, CObject* parent, int priority, std::size_t stackSize);

  private:
    static constexpr std::uint32_t kPasses = 2;

    /// What the stages know of a run of the pipe. Rows are of macroblocks.
    struct Run {
        MIREL_PICMGMT_PARAMS* picture = nullptr; ///< both in the frame's command
        H264_SLICE_HEADER_PARAMS* slice = nullptr;
        std::uint32_t encodeOrder = 0; ///< within its pass
        std::uint32_t qp = 0;
        std::uint32_t contextHeight = 0; ///< as the host asks
        std::uint32_t startRow = 0;
        std::uint32_t rows = 0;
        bool frameDone = false;
        std::uint32_t entropy[4] = {};
        std::uint32_t words[encoder_reg::avc::pipeWords] = {};

        bool IsRestart() const { return startRow != 0; }
        std::uint32_t& Word(std::uint32_t offset) { return words[offset / 4]; }
    };

    /// Look-ahead and final pass each see every frame.
    struct Pass {
        std::uint32_t pipedFrames = 0;
        std::uint32_t previousQp = 0;
        std::uint32_t intraCount = 0; ///< 8x8 blocks of the last frame
        std::uint32_t varianceSum = 0;
        std::uint32_t previousVarianceSum = 0;
        std::uint32_t filteredVariance = 0;
        bool headersCounted[2] = {}; ///< the parameter sets' bits, by CRateControl::Engine
        FlatAreas flatAreas;
        bool isSnrMode = false; ///< no QP is lowered for looks until the next I frame
    };

    /// The search's place in its frame.
    struct Search {
        std::uint32_t context = 0;
        std::uint32_t startRow = 0;
        std::uint32_t frames = 0;
        std::uint32_t counters[4][8] = {}; ///< by frame and result channel
        H264_SLICE_HEADER_PARAMS slice;    ///< its own copy: the pipe completes the host's later
    };

    /// The transcode stage's place in its frame.
    struct Output {
        std::uint32_t used = 0;  ///< of the buffer, with what lies between runs
        std::uint32_t bytes = 0; ///< without
        std::uint32_t bytes_to_be_removed = 0;
        std::uint64_t bins = 0;
        std::uint32_t slices = 0;
    };

    // --- session.cpp ---
    MirelStatus InitEncodingParameters(void* record) override;
    void SetDefaultParameters();
    MirelStatus CheckParameters() const;
    MirelStatus StartDecisions();
    MirelStatus ProvideReferences();
    void GetPicCropInfoFlag();
    void BuildTables();
    void DumpParameters() const override;

    // --- frame_road.cpp ---
    void ProcessLRMEStart(void* record) override;
    void ProcessLRMEDone() override;
    void ProcessPipeStart(void* record) override;
    void ProcessPipeDone() override;
    void ProcessPipeReset() override;
    void ProcessRateControlAccumulateBits() override;
    bool GetFrameDropStatusFlag() override { return false; }
    bool IsDataRateLimitMode() override { return false; }
    bool BeginFrame(sCMirelCmdAvcEncode& command, Run& run);
    bool PrepareSlice(H264VideoEncoderDPB* dpb, H264_SLICE_HEADER_PARAMS& slice,
                      MIREL_PICMGMT_PARAMS& picture, std::uint32_t context, bool forSearch);
    bool IsCodable(const H264_SLICE_HEADER_PARAMS& slice) const;
    bool RefersToReconstruction(const MIREL_PICMGMT_PARAMS& picture) const;
    std::uint32_t ChooseQp(const Run& run, std::uint32_t frameNumber);
    bool HasRoomForSlices(const Run& run) const;
    std::uint32_t RunRows(std::uint32_t startRow, std::uint32_t contextHeight) const;
    std::uint32_t CountBits(std::uint32_t bits, CRateControl::Engine engine, std::uint32_t context);

    // --- pipe_setup.cpp ---
    void setPipe(Run& run);
    void SetPipeControl(const Run& run) const;
    std::uint32_t PictureAt(std::uint32_t luma) const;
    void SetReferences(Run& run) const;
    void SetMacroblockRecords(const Run& run) const;
    void SetReconstruction(const Run& run) const;
    void SetColocated(const Run& run) const;
    void SetNeighbours(const Run& run) const;
    void SetEntropyBuffers(Run& run) const;
    void SetLambdas(std::uint32_t qp) const;
    void SetSatdScaling(Run& run) const;
    void SetPipeWords(Run& run) const;
    void SetModeDecision(const Run& run) const;
    void StartPipeHardware(Run& run);
    using CandidateRow = std::array<std::uint32_t, H264ModeDecisionTables::kCandidates>;
    CandidateRow Candidates(const H264_SLICE_HEADER_PARAMS& slice, std::uint32_t row) const;
    PictureLayout Layout() const;
    SourceFormat Source(const MIREL_PICMGMT_PARAMS& picture) const;
    bool HasColocatedSource(const Run& run) const;

    // --- search_setup.cpp ---
    void setLRME(const H264_SLICE_HEADER_PARAMS& slice, const MIREL_PICMGMT_PARAMS& picture,
                 std::uint32_t contextHeight, std::uint32_t qp, bool start);
    std::uint32_t SearchResultSize() const;

    // --- transcode.cpp ---
    void ProcessTranscodeStart(void* record) override;
    void ProcessTranscodeDone(void* record) override;
    void ProcessTranscodeReset() override;
    void SetTranscode(const Run& run) const;
    std::uint32_t CabacZeroWords(bool frameDone);
    void CollectDataFromTranscode(CODED_DATA_HDR& header, std::span<std::uint32_t> positions,
                                  std::uint32_t size);

    // --- mcpu_setup.cpp ---
    void ConfigureMCPUs(Run& run);
    void ConfigureNoMCPUs(const Run& run) const;
    void InsertRestartSlice(const Run& run);
    std::uint32_t AverageVariance(const Run& run);
    void ChooseQpModulation(const Run& run);
    StaticAreaLowering::Frame StaticAreaFrame(const Run& run);
    bool LowersFlatAreas() const;
    std::uint32_t Features(const Run& run) const;
    void WriteMbInputBlock(const Run& run, const avc_block::Common& common) const;
    void WriteCavlcBlock(const Run& run) const;
    void WriteDecisionBlocks(const Run& run, const avc_block::Common& common) const;
    bool BeginsSlice(const H264_SLICE_HEADER_PARAMS& slice, std::uint32_t row) const;

    // --- pipe_results.cpp ---
    bool CollectDataFromCpus(const Run& run);
    bool KeepLastHistoryEntry(const Run& run) const;
    bool stitchColoData(const Run& run) const;

    Pass& CurrentPass() { return passes[EncCommParams.lookAheadPassRcIndex]; }
    /// The look-ahead pass sees each frame too, and would count it a second time.
    bool IsFinalPass() const { return EncCommParams.lookAheadPassRcIndex == 0; }
    bool LowersStaticAreas() const { return staticAreas.IsOn() && IsFinalPass(); }
    bool KeepsHistory() const { return video.rc.bMacroblockHistory && IsFinalPass(); }
    std::uint32_t Macroblocks() const { return widthInMbs * heightInMbs; }
    bool IsDeep() const { return sps.bit_depth_luma_minus8 != 0; }
    bool RestrictsVectors() const { return video.MaxMvsPer2Mb - 1 < 16; }
    bool IsWide() const { return widthInMbs > 11; }

    /// The session.
    H264_SEQUENCE_HEADER_PARAMS sps = {};
    H264_PICTURE_HEADER_PARAMS pps = {};
    bool defaultsSet = false;
    std::uint32_t widthInMbs = 0;
    std::uint32_t heightInMbs = 0;
    avc_block::Visible visible = {};
    H264ModeDecisionTables modeDecision;
    H264QuantiserRegisters quantisers;
    std::unique_ptr<H264VideoEncoderDPB> pDpb; ///< both only with ui32RCFlag
    std::unique_ptr<H264VideoEncoderDPB> pLrmeDpb;
    std::uint64_t dpbFingerprint = 0;        ///< of what they were made from
    std::unique_ptr<WriteBits> pSliceWriter; ///< usage mode 1
    StaticAreaLowering staticAreas;

    /// Frames.
    Run runs[2];
    Pass passes[kPasses];
    Search search;
    Output output;
    std::uint32_t pipeContext = 0;
    std::uint32_t transcodeContext = 0;
    std::uint32_t encode_row_init = 0; ///< where the pipe's next run begins
    std::uint32_t sliceCount = 0;
    sCRCStatPerFrame rcStatsParam = {};
    std::uint32_t varianceMin = 0;
    std::uint32_t varianceMax = 0;
    struct {
        std::uint32_t qp, FlatMBCount, FlatMBBits, totalLowQPMBHasCBP;
    } sums = {}; ///< over the runs of the pipe's frame
    bool hasLumaVariance[2] = {};
    avc_block::QpModulation qpModulation = {};

    /// What an interrupted run leaves for the next.
    std::uint32_t reconstructionResume[2] = {};
    std::uint32_t savedMvCount = 0;
    avc_block::RestartArea restartArea = {};
    avc_block::ColocatedRecord colocatedRecord = {};
};
