// Which blocks a job needs, and the order of their set-ups: later ones read what earlier ones have
// written.

#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/filters/AlgoControl/passes.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"
#include "camera/filters/AlgoControl/slaves.h"
#include "camera/records/exposure/plans.h"
#include "camera/records/faces/flow.h"

namespace algo {
namespace {

enum Group : u32 {
    RAW_INPUT = 1 << 0, ///< what even an infrared frame needs
    RAW_FRONT = 1 << 1,
    RAW_BACK = 1 << 2,
    DEMOSAIC = 1 << 3,
    COLOUR = 1 << 4,
    BACK_END = 1 << 5,
    HUE_MAP = 1 << 6,
    RAW = RAW_INPUT | RAW_FRONT | RAW_BACK,
    PICTURE = RAW | DEMOSAIC | COLOUR | BACK_END,
};

/// A frame from memory may enter further down: sources 32 to 39.
constexpr u32 groups_behind(u32 source) {
    constexpr u32 later[] = {DEMOSAIC | COLOUR, PICTURE, PICTURE, COLOUR, PICTURE, 0, 0, 0};
    return source - 32 < std::size(later) ? later[source - 32] | BACK_END : PICTURE;
}

} // namespace

FrameSetup::FrameSetup(sAlgoControlChDescr& descr, const Frame& it, Pools from, CDistDrv* hDist)
    : d(descr), frame(it), pools(from), distortion(hDist),
      sensor(CTuningParamService::OfSensor(meta.sensorId)) {}

void FrameSetup::Run() {
    using S = FrameSetup;
    static constexpr std::pair<Group, void (S::*)()> set_ups[] = {
        {HUE_MAP, &S::HueMapSetup},    {RAW_INPUT, &S::RsclCropMergeSetup},
        {RAW_FRONT, &S::BLCSetup},     {RAW_INPUT, &S::PDPSetup},
        {RAW_FRONT, &S::PDCSetup},     {RAW_FRONT, &S::FHSSetup},
        {RAW_BACK, &S::RNFSetup},      {RAW_BACK, &S::RVFSetup},
        {RAW_BACK, &S::HRDSetup},      {RAW_BACK, &S::LSCSetup},
        {RAW_BACK, &S::WBGSetup},      {RAW_BACK, &S::HRSetup},
        {DEMOSAIC, &S::DemosaicSetup}, {DEMOSAIC, &S::FSCLSetup},
        {DEMOSAIC, &S::MBNRSetup},     {COLOUR, &S::CTFSetup},
        {COLOUR, &S::NFSetup},         {COLOUR, &S::CCMSetup},
        {COLOUR, &S::LTMSetup},        {COLOUR, &S::GOCSetup},
        {COLOUR, &S::LCESetup},        {COLOUR, &S::ToneCurveSetup},
        {COLOUR, &S::YSHSetup},        {COLOUR, &S::ColorRangeSetup},
        {COLOUR, &S::SBMSetup},        {BACK_END, &S::BESSetup},
        {BACK_END, &S::FDSetup},
    };
    d.dmaEnable = {};
    d.paramFD.mapEnable = {};
    d.paramVision.keySize = {};
    d.paramVision.bPDEWarpActive = false;
    bes.warperM3BufWords = 0;
    bes.pyramid.bPyramidEn = false;
    // A frame that comes back brings its scene's curve and tones. One that a flash has lit was
    // shown without them.
    if (Recorded(hostRgb)) tuning.bSqrtToneCurveCurr &= d.bStillFlash;
    MiscSetup();
    PairExposureSet();
    const u32 groups = GroupsChoose();
    const bool makes_picture = MakesPicture();
    // A frame in steps goes through all blocks, even one whose colours nobody wants.
    const bool in_colour = !d.bMultiStepPrep || ProcessingMode() == CISP_CAM_PROCESSING_MODE_COLOR;
    d.bCurrFrameMsMBNREnabled = frame.extra.bMsMbnrEn && sbs && tuning.mbnrEnableCurr &&
                                groups & DEMOSAIC && makes_picture && in_colour;
    ImageSizeSetup();
    FEStatSetup();
    for (const auto& [group, set_up] : set_ups)
        if (groups & group) (this->*set_up)();
    if (!(groups & COLOUR)) CCMSetup(); // the host hears of its matrix all the same
    if (groups == PICTURE && makes_picture && !frame.general() && !bes.bVIOReplay) VisionSetup();
    MainProcessingDestSetup();

    // A pyramid's own step knows nothing of what was made beside the picture.
    if (makes_picture && (!d.bMultiStepPrep || d.currMultiStepInfo.stepId == PICTURE_STEP)) {
        UpdateHostMetaData();
        GroupMetaDataUpdate(d, frame);
    }
    if (makes_picture && d.last_step()) UpdateProcWindow();
    SETUP_MESSAGE(level, " frame=%d, ch=%ld Done", meta.frameCount, d.channel);
}

bool FrameSetup::MakesPicture() const {
    const MultiPassInfo& info = d.currMultiPassInfo;
    return !d.bMultiPassPrep || info.passId == picture_pass(info.mpMode);
}

eCIspCamProcessingMode FrameSetup::ProcessingMode() const {
    // The host may want a raw frame back for something that no block of the pipeline makes.
    constexpr u16 first_foreign = 20, last_foreign = 24;
    if (d.bM2MInput && hostOutput != nullptr && hostOutput->formatCode >= first_foreign &&
        hostOutput->formatCode <= last_foreign)
        return CISP_CAM_PROCESSING_MODE_ELSEWHERE;
    if (d.follows(meta) && !d.bStillCap) return eCIspCamProcessingMode{d.camProcModeCurr};
    return d.camProcMode;
}

u32 FrameSetup::GroupsChoose() const {
    if (d.bMultiStepPrep) {
        const u32 step = d.currMultiStepInfo.stepId;
        return step == HUEMAP_GENERATION_STEP ? HUE_MAP : step == PICTURE_STEP ? PICTURE : BACK_END;
    }
    const u32 groups = groups_behind(frame.source());
    if (d.bMultiPassPrep) {
        if (frame.pass_through()) return RAW;
        // The tables that it has waited for are only for the host.
        if (d.in_pass(MULTI_PASS_MODE_HDR_CAPTURE, 2)) return RAW_BACK;
        return d.currMultiPassInfo.passId < picture_pass(d.currMultiPassInfo.mpMode)
                   ? groups & ~BACK_END
                   : groups;
    }
    if (frame.stays_raw()) return RAW;
    switch (ProcessingMode()) {
    case CISP_CAM_PROCESSING_MODE_ELSEWHERE:
        return frame.infrared() ? u32{RAW_INPUT} : 0;
    case CISP_CAM_PROCESSING_MODE_INFRARED:
        // A slave still gathers tone statistics now and then.
        return d.slaveRefresh ? groups & ~BACK_END : groups & (RAW_INPUT | RAW_FRONT);
    default:
        return groups;
    }
}

u32 FrameSetup::PassDestinations() {
    const MultiPassInfo& info = d.currMultiPassInfo;
    if (frame.pass_through()) {
        d.dmaEnable[DMA_KEPT_RAW] = true;
        return DEST_RSCL0 | DEST_BAYER;
    }
    const u16 picture = picture_pass(info.mpMode);
    return info.passId < picture    ? DEST_UP_TO_COLOUR
           : info.passId == picture ? DEST_PICTURE | DEST_BES
                                    : 0;
}

void FrameSetup::MainProcessingDestSetup() {
    DmaEnables& dma = d.dmaEnable;
    constexpr u32 picture = DEST_PICTURE | DEST_BES;
    const eCIspCamProcessingMode mode = ProcessingMode();
    u32 mask = 0;
    if (d.bMultiStepPrep) {
        const u32 by_step[] = {DEST_HUE_MAP, picture, DEST_BES};
        mask = by_step[d.currMultiStepInfo.stepId];
    } else if (d.bMultiPassPrep) {
        mask = PassDestinations();
    } else if (frame.stays_raw()) {
        dma[DMA_KEPT_RAW] = true;
        mask = DEST_RSCL0 | DEST_BAYER;
    } else if (mode == CISP_CAM_PROCESSING_MODE_INFRARED) {
        mask = d.slaveRefresh ? DEST_UP_TO_COLOUR : DEST_RSCL0;
    } else if (mode == CISP_CAM_PROCESSING_MODE_COLOR) {
        mask = bes.bVIOReplay ? DEST_BES : picture;
    }
    // Each half of the lines has a raw scaler of its own, whatever comes behind them.
    if (d.bCurrFrameDualRsclEnabled && mask & DEST_RSCL0) mask |= DEST_RSCL1;
    if (!(mask & DEST_RSCL0)) std::fill(dma.begin(), dma.begin() + DMA_BES_PDE, false);
    dma[DMA_PRESCALE0] = tuning.pdcRawEnableCurr && mask & DEST_RSCL0 && MakesPicture();

    // The second raw scaler writes an infrared frame as it comes, for the depth filter. That skips
    // most frames by which somebody is recognised.
    const eKVZFlow recognition{static_cast<u32>(meta.ae.irMarker)};
    const bool is_measured = recognition == KVZ_FLOW_NONE || recognition == KVZ_FLOW_ENROLLMENT ||
                             meta.ae.bracketMode == AE_BRACKET_MODE_IR_SHORT_FRAME;
    if (frame.infrared() && !d.rawOut2Disable && !d.bMultiStepPrep &&
        (is_measured || d.rawOut2Always)) {
        mask |= DEST_RSCL1;
        dma[DMA_PRESCALE1] = true;
    }
    if (d.bCurrFrameMsMBNREnabled && !bes.bVIOReplay) mask |= DEST_MS_DOWN | DEST_MS_UP;
    if (d.bStillCap ? !bes.outEnable[IMAGE_BE_OUTPUT_STILL]
                    : !bes.outEnable[0] && !bes.outEnable[1] && !frame.brings_output() &&
                          !ScalerWorksForDepth())
        mask &= ~DEST_BES;
    if (!(mask & DEST_BES)) dma[DMA_BES_PDE] = false;
    if (dma[DMA_VIS_PIPE0]) mask |= DEST_VIS_PIPE0;
    if (dma[DMA_KEY_POINTS]) mask |= DEST_KEY_POINTS;
    // For a colour frame that is read back, the flow sets up no channels to the face detector.
    if (!(mask & DEST_COLOUR) || frame.source() == DATA_SOURCE_VELMO_BES_PROC_DMA)
        d.paramFD.mapEnable = {};
    if (d.paramStat[0].bActive) mask |= DEST_STATS0;
    if (d.paramStat[1].bActive) mask |= DEST_STATS1;
    d.destMask[d.flow_type()] = mask;
}

void FrameSetup::UpdateProcWindow() {
    CProcWindowService* const service = CProcWindowService::instance;
    if (service == nullptr || !frame.video()) return;
    sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {};
    sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {};
    if (bes.outEnable[0] || bes.outEnable[1] || noi.streamYCCTapEnable) {
        crops[PROC_WINDOW_CROP_ALGO] = bes.outEnable[1]         ? bes.cropRect[1]
                                       : noi.streamYCCTapEnable ? noi.clrProcCroppedRectCurr
                                                                : bes.cropRect[0];
        sizes[PROC_WINDOW_SIZE_ALGO] = {bes.pyramid.inWidth, bes.pyramid.inHeight};
    }
    service->ProcWindowSet(static_cast<u8>(d.channel), meta.frameCount, crops, sizes, true,
                           1 << PROC_WINDOW_CROP_ALGO, 1 << PROC_WINDOW_SIZE_ALGO,
                           VISION_PIPE0_FROM_BES0, PDE_BESIDE_VISION0, sbs, raw.bDualRsclEnabled,
                           false, false);
}

// --- for all set-ups -----------------------------------------------------------------------------

bool FrameSetup::Recomputes(Slot slot) const {
    return d.bPrevTuned || !frame.video() || d.bM2MInput || d.bBracketTuning ||
           is_due(slot, meta, false);
}

u8 FrameSetup::Knob(std::size_t index, u8 otherwise) {
    if (!fixedKnobs_) {
        fixedKnobs_.emplace();
        if (sensor != nullptr)
            sensor->IspNrSharpeningGet(&*fixedKnobs_, d.bStillCap, noi.bypassTF, meta.binH,
                                       meta.binW, tuning.fsclScale);
    }
    const sIspNrSharpeningTuning::Knob& knob = fixedKnobs_->knobs[index];
    return knob.overrides ? knob.value : otherwise;
}

sBTRect FrameSetup::Mapped(eProcWindowDomain from, eProcWindowDomain to, const sBTRect& rect,
                           bool asStill) const {
    sBTRect mapped = rect;
    if (CProcWindowService::instance != nullptr)
        CProcWindowService::instance->MapAbsoluteRect(static_cast<u8>(d.channel), from, to, &rect,
                                                      &mapped, meta.frameCount, asStill);
    return mapped;
}

} // namespace algo
