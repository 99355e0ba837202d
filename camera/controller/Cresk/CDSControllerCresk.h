#pragma once
// The controller's middle layer: it programs statistics and pipeline for a channel, and starts and
// stops the channel's stream.
//
// Streams pass through the state machine "DSC", which has two slots: CH0 for channels 0 and 3, CH1
// for 1 and 2. While the system is in direct mode, starts and stops run their actions at once
// instead, and only raw reprocessing and context switches are posted.

#include "camera/controller/Cresk/tables.h"
#include "camera/records/statistics/statistics.h"

#include <optional>

class CAlgoControlBESProc;
class CAlgoControlBayerProc;
class CAlgoControlNoiClrProc;
class CDPCVemraDorn;
class CFEStat;
class CVisionResizeFiske;
struct sCFSMElem;
namespace camera {
struct ZoomGeometry;
}

struct sDSCChannelInfoCresk {
    CFEStat* hFEStat = nullptr;
    CDPCVemraDorn* hDPC = nullptr;
    CVisionResizeFiske* hVisionRes = nullptr;
    bool bRNFEnable = true;
    enum : std::uint32_t {
        LTM_INPUT_SOURCE_STATISTICS,
        LTM_INPUT_SOURCE_HITH
    } ltmInputSrc = LTM_INPUT_SOURCE_HITH;
    sContextSwitchParams contextSwitch = {};

    struct ChromaOffset {
        std::uint8_t across = 0, down = 0;
    };
    std::array<ChromaOffset, IMAGE_BE_OUTPUT_TOT> chromaOffsets; ///< of the outputs' samples

    // The temporal filter.
    bool bTFEnabled = false, bTFHistEnable = false;
    std::uint16_t tfParam0 = 0, tfParam1 = 0;
    void* tfRefBuffer = nullptr; ///< while it runs
    std::uint32_t tfRefStride = 0;
    sRectSize tfRefSize = {}; ///< of the pictures that it holds

    // The statistics.
    struct TileGrid {
        std::uint16_t across = 16, down = 16;
        sCIspRectNormalized area = {50, 50, 900, 900}; ///< of what the preview shows
        /// All tiles together.
        sBTRect Over(const sBTRect& shown) const;
    } tiles;
    bool shadingStatistics = false, histogram1 = false;
    bool rowColumnSums = true; ///< in which exposure finds the flicker of the mains
    bool localHistogramForLtm = true, localHistogramForHost = false;
    std::optional<sCIspRectNormalized> fixedPatternWindow;
    /// White balance's, where the host has placed them in this configuration.
    struct BalanceWindow {
        sCIspRectNormalized asked; ///< of what the preview showed
        sBTRect place;             ///< in the frame, where a zoom or a rest leaves it
    };
    std::array<std::optional<BalanceWindow>, 4> balanceWindows;
    std::uint32_t pixelOutputSource = 0xFFFFFFFF;
    /// Focus windows that go with what they see.
    struct MovingWindows {
        std::uint16_t ofFace = FE_STATS_NO_WINDOW, scale = 0x1000; ///< its size over the face's
        std::uint16_t floating = 0;                                ///< a bit for each
        std::uint32_t faceSource = ~0u;                            ///< another camera's faces
    } movingWindows;
    // Of these the filter is told at each start.
    sFEStatCSCConfig csc = camera::default_csc;
    sFEStatCSC2Config csc2 = camera::default_csc2;
    sFEStatColorHistConfig colorHist = camera::default_color_histogram;
    std::array<std::uint16_t, FESTAT_GAMMA_POINTS> cscGamma = camera::default_csc_gamma;
    // Those of the focus filter that works along the lines; by colour, but for the last.
    std::array<std::int16_t, 16> focusTaps = camera::default_focus_taps;
    std::array<std::uint8_t, 4> focusColours = {1, 1, 1, 1}; ///< whether it works on them
    std::array<std::uint16_t, 4> focusThresholds = {};
    std::array<std::uint8_t, CAF_WINDOWS> focusSumModes = {}; ///< by window, a bit for each colour

    // The small raw image of an infrared camera.
    sSize16 visionSize = {};
    sBTRect visionCrop = {};
};

class CDSControllerCresk : public CDSControllerBase {
  public:
    using CDSControllerBase::CDSControllerBase;
    ~CDSControllerCresk() override;

    // --- CDSControllerCresk.cpp ---
    void Reset() override;
    void Resume() override;
    int Start() override;
    int Stop() override;
    void DMAInfo() const override;
    int ChannelCommand(uCIspCmd* cmd, std::uint32_t insize, std::uint32_t* outsize,
                       std::uint32_t* status, bool fromSetFile) override;

    // --- life_cycle.cpp ---
    int ChannelSetup(std::size_t ch) override;
    int ChannelTearDown(std::size_t ch) override;
    int ChannelReset(std::size_t ch, std::uint32_t configNum) override;
    int ChannelStart(std::size_t ch) override;
    int ChannelStop(std::size_t ch, bool standby) override;
    int RawReprocessEnable(std::size_t ch, bool enable) override;

    // --- dsc_machine.cpp ---
    int ContextSwitchNotificaiton(std::size_t ch, const sContextSwitchParams* params) override;
    /// Two cameras in one slot would write to the same statistics engine. Resting ones don't.
    bool SlotIsFree(std::size_t ch) const;

    // --- sessions.cpp ---
    int EnableMultiCamSession(bool enable, const sCIspCmdMultiCamSessionCreate* create) override;

    /// The file lies in the host's memory.
    virtual int ProcessDataFile(Channel& chDescr, const sCIspDataFile& file) = 0;

    // --- pipeline.cpp ---
    int BlackLevelSet(Channel& chDescr, std::uint16_t level);
    int VideoHdrBandsStart(Channel& chDescr);
    int TemporalFilterStart(std::size_t ch, std::size_t width, std::size_t height, bool sharedPool);
    bool TemporalFilterHolds(const Channel& chDescr, sRectSize size) const;
    int TemporalFilterStop(std::size_t ch, std::size_t width, std::size_t height);

    // --- geometry.cpp ---
    int OutputConfigSet(Channel& chDescr) override;
    int OutputCropSet(Channel& chDescr, eBackEndOutput output) override;
    int RawReprocessConfigurationUpdate(Channel& chDescr, const HostBlock& meta,
                                        bool force) override;

    // --- front_end_scaler.cpp; crops and sizes have been checked ---
    void ComputeSinglePipelineMaxFESOutputSize(std::size_t ch);
    /// Logs why not.
    bool FESSizeIsSettable(const Channel& chDescr, sRectSize size) const;
    int ProcessFESSizeCommand(std::size_t ch, std::uint32_t width, std::uint32_t height);
    int ProcessFESCropCommand(std::size_t ch, const sBTRect& crop);
    int ProcessBESCropCommand(std::size_t ch, const sBTRect& crop, std::uint8_t scaler);
    int ProcessYCCCropCommand(std::size_t ch, const sBTRect& crop);
    /// Shrinks the front end to what the outputs show, and moves their crops along.
    int ApplyFESAdjustment(std::size_t ch);

    // --- zoom.cpp ---
    /// Addressed to a group, the factor is that of the rear pair as one camera.
    int ProcessZoomCommand(const sCIspCmdDestination& dest, std::uint16_t zoom, bool keepCrop);
    int ProcessMulitCamZoomCommand(sCIspCmdMultiCamZoom* command, const bool* force1x) override;
    /// Gives a stream the last zoom again, from crops or for outputs that have changed.
    int ZoomApplyAgain(Channel& chDescr);
    /// The same behind a command for an output, which at rest waits for the start.
    int ZoomFollowOutputs(Channel& chDescr, bool changed);
    int StatisticsFollowPreview(Channel& chDescr);

    // --- statistics.cpp ---
    void StatWindowsSet(std::size_t ch, CFEStat& stat);
    void TilesSet(std::size_t ch, CFEStat& stat);
    void FixedPatternWindowSet(std::size_t ch);
    void LocalHistogramsSet(std::size_t ch, CFEStat& stat);
    int BalanceWindowSet(std::size_t ch, CFEStat& stat, int window);
    void HostsWindowsPlace(std::size_t ch);
    /// From the thousandths of the rear cameras' widest view to those of one of them.
    void MapRefCamNormalizedRect2TargetCam(std::size_t targetCh, const sCIspRectNormalized* in,
                                           sCIspRectNormalized* out) const;

    HeapArray<sDSCChannelInfoCresk> channelInfoCresk;
    CAlgoControlBayerProc* hBayerProc = nullptr;
    CAlgoControlNoiClrProc* hNoiClrProc = nullptr;
    CAlgoControlBESProc* hBESProc = nullptr;
    void* hFSM = nullptr;

  protected:
    static const sCFSMElem fsmDSC[];

    int ChannelConfigurationApply(Channel& chDescr) override;
    int RawReprocessConfigurationApply(Channel& chDescr) override;
    void Set1xZoomFactor(std::size_t ch) override;
    int CropRegionSet(Channel& chDescr) override;
    int StaticDPCSetup(Channel& chDescr) override;
    virtual int FEStatPipeInit(std::size_t ch, CFEStat& stat);

    virtual void ProcWindowRegionSet(std::size_t ch) = 0;
    virtual void UpdateLTMParam(std::size_t ch, const sBTRect& region) = 0;
    virtual void SensorInterfacesConfig(const Channel& chDescr) = 0;
    virtual void PostCameraStopConfig(const Channel& chDescr) = 0;

    bool AnyStarted() const {
        return std::ranges::any_of(Channels(), [](const Channel& it) { return it.started; });
    }

  private:
    friend struct DscActions;
    /// `abandon` ends a start that has failed, whatever the machine's state.
    enum class Change : std::uint8_t {
        start,
        start_dma,
        stop,
        standby,
        start_raw,
        stop_raw,
        abandon
    };
    static constexpr bool is_start(Change change) {
        return change == Change::start || change == Change::start_dma ||
               change == Change::start_raw;
    }

    // --- dsc_machine.cpp ---
    bool IsPosted(Change change) const;
    /// Whether the machine's state has a transition for it.
    bool DscAccepts(std::size_t ch, Change change) const;
    int DscRun(std::size_t ch, Change change);
    void SlotTake(std::size_t ch);
    static void StartEnded(void* controller, int result);

    // --- life_cycle.cpp ---
    Change StartChangeOf(const Channel& chDescr) const;
    bool FilmMeetsInfrared(std::size_t ch) const;
    bool PreviewFitsSource(const Channel& chDescr) const;
    void PowerSet(const Channel& chDescr, bool on);
    void StatisticsPipesChoose(const Channel& chDescr);
    void MasterExposureHold(const Channel& chDescr);
    void ManualExposureForget(const Channel& chDescr);
    void ChannelRest(Channel& chDescr); ///< its lens and motion
    void StartUndo(Channel& chDescr, const sDSCChannelOutputs& outputs, std::size_t depth);
    void OutputsTell(const Channel& chDescr);
    void OutputsRestore(Channel& chDescr, const sDSCChannelOutputs& outputs);
    void StreamRestore(Channel& chDescr);
    void HostFramesEnd(Channel& chDescr);
    void StreamEndTell(const Channel& chDescr);

    // --- sessions.cpp ---
    void SyncGroupForm(std::uint8_t group, std::uint32_t mask);
    void PairReset(const Channel& chDescr);

    // --- pipeline.cpp ---
    void PipelineBlackLevelSet(const Channel& chDescr);
    void ProcessingPipeInit(std::size_t ch);
    void StatisticsApply(Channel& chDescr);
    void StatisticsRestore(Channel& chDescr);
    void FlowConfigurationApply(Channel& chDescr);
    void SecondaryStatPipeSetup(const Channel& chDescr);
    void AlgorithmsStart(Channel& chDescr);

    // --- front_end_scaler.cpp, zoom.cpp ---
    using AxisFactors = std::array<std::uint16_t, 2>; ///< of a pair's zoom: across, and down
    struct ZoomOfMember {
        std::size_t ch;
        camera::ZoomFactors zoom;
        bool force1x;
    };
    int OptimizeFESSize(std::size_t ch);
    /// Logs why not.
    bool CanZoom(const Channel& chDescr) const;
    camera::ZoomGeometry ZoomMap(const Channel& chDescr, camera::ZoomFactors zoom, bool force1x,
                                 bool perOutput) const;
    int ApplyZoomFactor(std::size_t ch, camera::ZoomFactors zoom, bool force1x, bool keepCrop,
                        AxisFactors axisFactor, bool perOutput);
    /// All members change with the same frame.
    int ApplySynchronziedZoomFactor(std::span<const ZoomOfMember> group);
    int ZoomSet(Channel& chDescr, std::uint16_t zoom, bool keepCrop, AxisFactors axisFactors);
    int ProcessSyncGroupZoomCommand(std::span<const ZoomOfMember> group);
    int StatisticsZoom(const Channel& chDescr);
    using Zoom = sDSCChannelInfo::LastZoom;
    std::optional<Zoom> ZoomAtStart(const Channel& chDescr) const;
    void ZoomStart(Channel& chDescr, const Zoom& zoom);

    // --- geometry.cpp ---
    /// Why a stream can't start with these crops; null when it can.
    const char* CropsObstacle(const Channel& chDescr) const;
    int OutputCropSet(Channel& chDescr);
    void OutputColorRangeConfig(const Channel& chDescr, std::uint32_t mode, eBackEndOutput output);
    void ShadingGeometrySet(const Channel& chDescr);

    // --- statistics.cpp ---
    void DefaultConfigurationSetup(Channel& chDescr);
    void SecondaryStatPipeConfig(Channel& chDescr);
    void StatisticsBlackLevelSet(const Channel& chDescr, CFEStat& stat);
    /// While another camera uses the engine, it is left alone: the next start tells all of it.
    void UpdateSetFileParams(std::size_t ch);
    void ThumbnailsSet(const Channel& chDescr, CFEStat& stat);
    void MovingWindowsSet(const Channel& chDescr, CFEStat& stat);

    std::size_t dscCh_[2] = {}; ///< the channel that was last started in each slot
    int dscResult_ = 0;         ///< of the machine's last start
};
