#pragma once
// Sets a channel's blocks up for one job: a frame, or one of its passes or steps. It only writes
// the channel's register image and its descriptor; it lives as long as Run().

#include "camera/common/services/CProcWindowService.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/AlgoControl/descriptor.h"
#include "camera/filters/AlgoControl/slaves.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_for_depth.h"
#include "camera/records/host/sections_pipeline.h"
#include "camera/records/pipeline/shading_grid.h"
#include "pellum/objects/CLogger.h"

/// From 50 on it is shown, from 200 on with its place.
#define SETUP_MESSAGE(level, ...)                                                                  \
    ((level) >= 200  ? CLogger::Debug("ALGO: ", __func__, __LINE__, __VA_ARGS__)                   \
     : (level) >= 50 ? CLogger::Debug("ALGO: ", nullptr, 0, __VA_ARGS__)                           \
                     : 0)

class CDistDrv;

namespace algo {

/// Across the lens's axis.
using LensShift = std::array<float, 2>;

/// Where the lens was while the frame was exposed, and the distance that was sharp (0: unknown).
struct LensState {
    LensShift shift = {};
    s16 focusDistance = 0;
};

class FrameSetup {
  public:
    struct Pools {
        CBufferPool *staticDefects, *hppGrids;
    };
    FrameSetup(sAlgoControlChDescr& descr, const Frame& it, Pools from, CDistDrv* hDist);

    void Run();

  private:
    // --- order.cpp ---
    u32 GroupsChoose() const;
    /// Only one of a capture's passes does.
    bool MakesPicture() const;
    eCIspCamProcessingMode ProcessingMode() const;
    void MainProcessingDestSetup();
    u32 PassDestinations();
    void UpdateProcWindow();

    // --- sizes.cpp ---
    void MiscSetup();
    void ImageSizeSetup();
    void RawSizesSet();
    /// Its tone tables were made in a pass before, and so lie over the whole picture.
    bool HasOwnTones() const {
        return d.is_measured_first() && d.currMultiPassInfo.ltmBuf && !mastersTones;
    }
    LtmGrid WholeToneGrid() const;
    void ToneRegionsSet();
    void StillRectSet();
    void YccCropSet();

    // --- statistics.cpp ---
    void FEStatSetup();
    void StatsPipeSetup(std::size_t index);
    void StatsShadingSetup(std::size_t index, const sBTRect& crop);

    // --- raw.cpp ---
    void RsclCropMergeSetup();
    void BLCSetup();
    void PDCSetup();
    const sRawProcDPCCreskSettings* DefectSettingsChoose(const RawParams::DefectList*& list);
    void PrepareStaticDPCBuffer(std::size_t scaler, const RawParams::DefectList* list);
    void FHSSetup();
    void RNFSetup();
    void RNFCompute(const sCIspMetaDataSharedRawProc* recorded);
    void RVFSetup();
    void HRDSetup();
    void LSCSetup();
    uLensShadingConfiguration StillShadingMake(const sLensShadingMeta& record);
    eControlMode WhiteBalanceMode() const;
    Gains& UsedWbGains() const;
    const Gains& WbGainsChoose();
    void WBGSetup();
    void HRSetup();
    void HueMapSetup();

    // --- focus_pixels.cpp ---
    template <typename Block>
    bool PDPPresetSet(Block& block, const sBTRect& crop, s16 blackLevel) const;
    void StatsPDPSetup(std::size_t index, const sBTRect& crop);
    LensState LensStateFind();
    void PDPSetup();
    bool FocusPixelsDue() const;
    PDAF::ISP::PDC::Input PDCInput() const;
    void FocusPixelCorrectionSet(bool correctsDefects);
    void FocusPixelRectsSet(std::size_t scaler, const PDAF::ISP::PDC& settings);

    // --- noise.cpp ---
    void DemosaicSetup();
    void FSCLSetup();
    void MBNRSetup();
    void MBNRCoefficientsSet();
    void CTFSetup();
    float CTFMotionSet();
    void GenerateLuxAdaptiveParams();
    void NFSetup();
    void YSHSetup();

    // --- colour.cpp ---
    void CCMSetup();
    void GOCSetup();
    void LCESetup();
    void ToneCurveSetup();
    const ToneCurve& ToneCurveChoose();
    void ColorRangeSetup();
    void SBMSetup();
    void HPPGridMake(CBuffer& grid);

    // --- tone_mapping.cpp ---
    void PairExposureSet();
    void LTMSetup();
    bool HITHSetup();
    /// Of the camera whose tone tables its previews have.
    const NoiClrParams& TonesFrom() const {
        const bool follows = shared.bMSControlActive && d.follows(meta);
        return (follows ? shared.master() : d).paramNoiClr;
    }
    HeldBuffer LTMBufferChoose();
    void LTMGainsSet(const sLTMMetaData* tables, bool ofItsScene, bool hith);
    bool LTMTablesSet(const sLTMMetaDataBuffer& tables);
    std::optional<sLTMMetaData> LTMReplay();
    bool LTMGridCopy(const void* cells, u32 stride, u32 line, u16 rows);
    void LTMGridUse(const void* cells, u32 stride, u16 columns, u16 rows, bool matrices);

    // --- scalers.cpp ---
    void BESSetup();
    void BESReplay();
    bool ScalerTakes(const sBTRect& crop, sSize16 size) const;
    bool ScalerMakes(std::size_t output) const;
    void OutputsCheck();
    std::pair<sBTRect, sSize16> ScalingOf(std::size_t output) const;
    sBTRect MainScalerSet();
    void AuxScalerSet();
    void ScalerSet(u8 scaler, const sBTRect& crop, sSize16 size, const BESParams::Output& as);
    void PyramidBaseSet(const sBTRect& crop, sSize16 base, const BESParams::Output& as);
    void PyramidLevelsSet(sSize16 size, u32 levels, bool hasChroma);
    void BESReport(const sBTRect& mainCrop);

    // --- warps.cpp ---
    std::span<s32> WarpTableTake();
    void WarpTableUse(u32 words);
    void StabilisationSet();
    bool DistortionTableFetch();
    void DistortionWarpSet(const sBTRect& crop, sRectSize output);

    // --- vision.cpp ---
    void VisionSetup();
    void VisionPipeSet(const VisionScaling& scaling, sRectSize output, u32 source,
                       CISPVisionResDrv::_eVisionResMode mode);
    void VisionRawResize();
    struct View {
        sBTRect crop;
        sRectSize shape; ///< as the host sees it
    };
    View DepthView() const;
    void PDESetup();
    bool ScalerWorksForDepth() const;
    sBTRect DepthCrop(eProcWindowDomain domain, sRectSize within, const sBTRect& otherwise) const;
    void DepthCropReport(const sBTRect& crop);
    void DepthWindowsPublish(const sBTRect& crop, bool ofOutput, bool viaVision);

    // --- detection.cpp ---
    void FDSetup();
    void KeyPointSetup(u32 halvings);
    void KeyPointReport(sCIspMetaDataSharedKeypoints& to);

    // --- host_metadata.cpp ---
    void UpdateHostMetaData();
    void RawProcReport(sCIspMetaDataSharedRawProc& to);
    void RGBProcReport(sCIspMetaDataSharedRGBProc& to);
    void InputReport(sCIspMetaDataSharedInput& to);
    void OutputReport(sCIspMetaDataSharedOutput& to);
    void ToneReport();
    void LensReport(sCIspMetaDataSharedOpticalCenter& to);
    void DepthInputReport(sCIspMetaDataSharedDepthInput& to);

    /// Whether a stage's parameters are computed anew for this frame.
    bool Recomputes(Slot slot) const;
    /// A knob that the sensor's tuning may fix.
    u8 Knob(std::size_t index, u8 otherwise);
    sBTRect Mapped(eProcWindowDomain from, eProcWindowDomain to, const sBTRect& rect) const {
        return Mapped(from, to, rect, d.bStillCap);
    }
    sBTRect Mapped(eProcWindowDomain from, eProcWindowDomain to, const sBTRect& rect,
                   bool asStill) const;
    /// The host may set or hold what its camera uses. A picture of its own brings that.
    eControlMode ModeOf(eControlType type) const {
        return frame.general() ? CONTROL_MODE_AUTO : d.paramManual.mode[type];
    }
    /// The raw scalers halve the frame's lines.
    bool Halves() const { return raw.bFHSEnabled && d.bCurrFrameDualRsclEnabled; }
    std::size_t Scalers() const { return d.bCurrFrameDualRsclEnabled ? 2 : 1; }
    u8 RadiusScale(bool halved = false) const {
        return static_cast<u8>(std::max(raw.rnfRadiusScale - (meta.binW && meta.binH) - halved, 0));
    }
    /// The recorded frame has been through some of the corrections already.
    bool Corrected() const {
        return frame.replayed() && hostInput != nullptr && hostInput->rawProcessed == 1;
    }
    template <typename Section>
    const Section* Recorded(const Section* section) const {
        return frame.from_memory() ? section : nullptr;
    }

    sAlgoControlChDescr& d;
    Shared& shared = *d.shared;
    const Frame& frame;
    const Pools pools;
    CDistDrv* const distortion; ///< null without a rear pair
    sMetaData& meta = frame.meta;
    const sAEMetaData& ae = meta.ae;
    RawParams& raw = d.paramRaw;
    NoiClrParams& noi = d.paramNoiClr;
    BESParams& bes = d.paramBES;
    FrameTuning& tuning = d.tuning;
    Drivers& drv = *d.drivers;
    const int level = shared.debugLevel;
    const bool sbs = d.bCurrFrameSBSEnabled;
    const bool mastersTones = takes_masters_tones(d, meta);
    CSensorTuningParam* const sensor; ///< may be null, as may the sections
    sCIspMetaDataSharedInput* const hostInput = frame.host.section<sCIspMetaDataSharedInput>();
    sCIspMetaDataSharedOutput* const hostOutput = frame.host.section<sCIspMetaDataSharedOutput>();
    sCIspMetaDataSharedRawProc* const hostRaw = frame.host.section<sCIspMetaDataSharedRawProc>();
    sCIspMetaDataSharedRGBProc* const hostRgb = frame.host.section<sCIspMetaDataSharedRGBProc>();
    sCIspMetaDataSharedLuxAdaptive* const hostNoise =
        frame.host.section<sCIspMetaDataSharedLuxAdaptive>();
    std::optional<sIspNrSharpeningTuning> fixedKnobs_;
    float mastersExposure_ = 1; ///< by this frame's, where its tone tables are its master's
};

} // namespace algo
