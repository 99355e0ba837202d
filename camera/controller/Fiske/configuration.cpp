// What a sensor's configuration means for this generation's pipeline.

#include "camera/bases/CICBase.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/controller/Fiske/CDSControllerFiske.h"
#include "camera/controller/base/layouts.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/drivers/Algorithm/LTM/ltm_blocks.h"
#include "camera/filters/AlgoControl/CAlgoControlBayerProc.h"
#include "camera/filters/AlgoControl/CAlgoControlNoiClrProc.h"
#include "camera/filters/Algorithm/3A/CLTM.h"
#include "camera/filters/VisionResize/CVisionResizeFiske.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/records/host/sections.h"
#include "pellum/lending/CBufferPoolDynamic.h"

using camera::must, camera::whole;

namespace {

// A channel with this sensorID and no wanted mode runs from memory to memory, without a look at
// the mode in its tuning.
constexpr std::uint32_t dummy_sensor = 0xBEEF;

/// Each holds up to its rate; the number is the decimation service's table.
constexpr struct {
    // The table numbers don't follow the rates: 120 uses table 3 and 240 uses table 1. The rows
    // must stay sorted by rate, because DecimationTableSelect takes the first one that is fast
    // enough.
    std::uint32_t table;
    float rate;
} rate_classes[] = {{0, 30}, {2, 60}, {3, 120}, {1, 240}};

// Three sources in falling order of precedence: the mode wanted for the channel, memory to memory
// for the dummy sensor, and the mode in the tuning of the selected configuration.
std::uint32_t streaming_mode_of(CSensorTuningParam& tuning, const sDSCChannelInfo& chDescr) {
    // A wanted mode wins even for the dummy sensor. It goes through PossibleStreamingMode, so what
    // counts is that call's answer and not the number asked for.
    if (const std::uint32_t wanted = chDescr.WantedStreamingMode(); wanted != camera::no_override)
        return chDescr.PossibleStreamingMode(wanted);
    if (chDescr.sensorID == dummy_sensor) return camera::memory_to_memory;
    return tuning.IspConfigurationParamGet(static_cast<std::uint16_t>(chDescr.configNum))
        ->streamingMode;
}

} // namespace

int CDSControllerFiske::ChannelConfigSelect(
    std::size_t ch, std::uint32_t configNum, bool isContextSwitch,
    eContextSwitchConfiguration contextSwitchConfiguration) {
    // The base selects first, and the pools are then sized from the channel's sensorConfig as it
    // stands after that call. The base's result is returned unchanged.
    const int rc = CDSControllerBase::ChannelConfigSelect(ch, configNum, isContextSwitch,
                                                          contextSwitchConfiguration);
    const Channel& chDescr = channelInfo[ch];
    const sCICConfigurationGet& config = chDescr.sensorConfig;
    // Both raw pools hold a whole picture of stride * height bytes. Size and stride must come from
    // this same value, or the last lines wouldn't fit.
    const std::size_t stride = camera::wide_stride(config.width);
    for (const std::size_t pool :
         {CIMAGEFLOW_POOL_ID_RENDERED_RAW, CIMAGEFLOW_POOL_ID_CAPTURE_PDC_RAW})
        PoolConfigure(*chDescr.dynPool[pool], stride * config.height, stride);
    // The whole buffer counts as a single line here, so size and stride are both fpcBufferSize.
    PoolConfigure(*chDescr.dynPool[CIMAGEFLOW_POOL_ID_CAPTURE_FPC_DATA], config.fpcBufferSize,
                  config.fpcBufferSize);
    return rc;
}

// Sizes the pool behind one output of the depth engine. The unnamed argument isn't used: a buffer
// is stride * height bytes, so a stride of 640 and a height of 480 give 307200.
int CDSControllerFiske::PDEOutputConfigure(Channel& chDescr, eCPDEProcOutput output, std::uint32_t,
                                           std::uint32_t height, std::uint32_t stride) {
    // Indexed by the output's number, so the order matters. The last two are crossed: output 4
    // fills PDE_5 and output 5 fills PDE_4.
    constexpr std::size_t pools[] = {CIMAGEFLOW_POOL_ID_PDE_0, CIMAGEFLOW_POOL_ID_PDE_1,
                                     CIMAGEFLOW_POOL_ID_PDE_2, CIMAGEFLOW_POOL_ID_PDE_3,
                                     CIMAGEFLOW_POOL_ID_PDE_5, CIMAGEFLOW_POOL_ID_PDE_4};
    // Output 2 is exempt from the rule for strides. A stride of 100 leaves 36 when divided by 64
    // and is refused for the other outputs, but taken for this one.
    constexpr std::uint32_t points = 2, unit = 64; // a list has no lines
    // The range is tested first, since the second test already reads pools[output]. A pool that
    // isn't idle is refused before its size can change under its users.
    if (output >= std::size(pools) || !PoolIsIdle(chDescr, pools[output]))
        return Refuse(chDescr, "no such depth output, or a busy one");
    if (output != points && stride % unit != 0)
        return Refuse(chDescr, "the depth engine's lines are multiples of 64 bytes");
    // The stride is widened before the multiplication, so that the product is formed in
    // std::size_t and not in 32 bits.
    PoolConfigure(*chDescr.dynPool[pools[output]], std::size_t{stride} * height, stride);
    return 0;
}

// --- the frames' way -----------------------------------------------------------------------------

void CDSControllerFiske::CropOptionsRead(Channel& chDescr) {
    CSensorTuningParam& tuning = Tuning(chDescr.id);
    sCropOption& it = chDescr.cropOption;
    // Overwrites the options with those of the current configuration but leaves `requested` alone.
    // The two corrections below therefore have to follow each time the options are read.
    tuning.CropOptionGet(static_cast<std::uint16_t>(chDescr.configNum), &it.enable,
                         &it.dmaCropEnable, &it.alignX, &it.alignY, &it.dmaAlignX, &it.dmaAlignY);
    tuning.SensorCropUseCaseGet(&it.keepReadOutCrop);
    // A request turns the crop on only if the tuning gives an alignment for at least one
    // direction. Without one, the tuning's own `enable` stands.
    if (it.requested && (it.alignX != 0 || it.alignY != 0)) it.enable = true;
    // Raises the alignment to at least 16 and never lowers it: 8 becomes 16, while 32 stays.
    if (chDescr.sbsShift != 0) it.dmaAlignX = std::max<std::uint16_t>(it.dmaAlignX, 16);
}

// Derives the channel's flow from its configuration and tells the capture, the algorithms and the
// image flow. The order counts: the crop options and the streaming mode need the configuration's
// number, and the statistics' decimation needs the streaming mode.
int CDSControllerFiske::DetermineFlowType(Channel& chDescr) {
    constexpr std::uint16_t ltm_of_pipeline = 4;
    PELLUM_CHECK_TEXT(ASSERT, "chDescr->configNum != CIMAGESENSOR_CONFIG_INVALID",
                      chDescr.configNum != CIMAGESENSOR_CONFIG_INVALID);
    const std::size_t ch = chDescr.id;
    const auto config = static_cast<std::uint16_t>(chDescr.configNum);
    CSensorTuningParam& tuning = Tuning(ch);

    // One answer sets both flags, so a channel with secondary focus statistics also gets a dual
    // flow.
    chDescr.dualFlow = chDescr.bUseSecondaryStatAF = tuning.UseSecondaryStatAF(config);
    // An override of 0 forces side by side off and any other override forces it on;
    // no_byte_override leaves the choice to the tuning.
    chDescr.bSBSEnabled = chDescr.sbsEnable == camera::no_byte_override ? tuning.EnableSBS(config)
                                                                        : chDescr.sbsEnable != 0;
    // This depends on sbsShift alone, not on bSBSEnabled, so the two can differ. It stands for
    // both of the last two values in the trace.
    const bool halved = chDescr.sbsShift != 0;
    chDescr.hIC->AFStatConfig(ch, chDescr.bUseSecondaryStatAF);
    chDescr.hIC->SBSEnable(ch, chDescr.bSBSEnabled);
    hAlgoControl->DualRsclEnable(ch, halved, halved);
    PELLUM_TRACE(
        debugLevel_,
        " ch=%ld, bUseSecondaryStatAF=%d, bSBSEnabled=%d, bFHSEnabled=%d, bDualRsclEnabled=%d",
        static_cast<long>(ch), chDescr.bUseSecondaryStatAF, chDescr.bSBSEnabled, halved, halved);
    chDescr.flowType =
        chDescr.sensorConfig.isHDR ? IMAGEFLOW_CONNECTION_SINGLE_HITH : IMAGEFLOW_CONNECTION_SINGLE;
    // Must be set before UpdateLTMParam runs for the channel, which checks that the mode is valid
    // and compares it with the one last applied.
    chDescr.ltmMode = ltm_of_pipeline;
    CropOptionsRead(chDescr);

    // Stored first, because the image flow and the lookup of the decimation below both use it.
    chDescr.streamingMode = streaming_mode_of(tuning, chDescr);
    hFlow->StreamingModeSet(ch, eImageFlowStreamingMode{chDescr.streamingMode}, chDescr.dualFlow,
                            false);
    // An override carries one bit for each direction, bit 0 for horizontal and bit 1 for vertical.
    // A value of 2 thus gives H = 0 and V = 1.
    if (chDescr.statDecimation != camera::no_override) {
        chDescr.statDecimationH = chDescr.statDecimation & 1;
        chDescr.statDecimationV = chDescr.statDecimation >> 1 & 1;
    } else {
        tuning.StatDecimationGet(config, chDescr.frameRateMax, &chDescr.statDecimationH,
                                 &chDescr.statDecimationV,
                                 chDescr.streamingMode == camera::memory_to_memory);
    }
    if (!AnyStarted()) DecimationTableSelect(chDescr); // otherwise with its start
    return 0;
}

/// The slowest stream decides.
void CDSControllerFiske::DecimationTableSelect(const Channel& chDescr) {
    // Rates have eight fractional bits, so 0x1E00 is 30. The search begins with this channel's own
    // rate, because the channel may not count as started yet.
    std::uint16_t slowest = chDescr.frameRateMax;
    for (const Channel& other : Channels())
        if (other.started) slowest = std::min(slowest, other.frameRateMax);
    // The search leaves out the last row, so that a rate above them all still ends there and not
    // past the array. A rate of 60 gives table 2, 90 gives table 3, and 300 gives table 1. The
    // shift drops the fraction, so 30.5 still counts as 30.
    const auto* const chosen =
        std::find_if(std::begin(rate_classes), std::end(rate_classes) - 1,
                     [&](const auto& it) { return static_cast<float>(slowest >> 8) <= it.rate; });
    CPipelineDecimationService::instance->TableSelect(chosen->table, chosen->rate);
    // Also without one of the host's: it may have taken back one that this table still has.
    const bool isThinned = previewFrameRate == invalidFrameRate || slowest > previewFrameRate;
    // Gets 0 if a preview rate is set and the slowest stream doesn't exceed it. That comparison
    // uses the unshifted rates, with their fraction.
    PreviewThinningSet(isThinned ? chosen->rate : 0);
}

int CDSControllerFiske::FEStatPipeInit(std::size_t ch, CFEStat& stat) {
    const Channel& chDescr = channelInfo[ch];
    // The parent's setup comes first; the focus pixels' layout and the scale are then put on top
    // of it.
    must(CDSControllerCresk::FEStatPipeInit(ch, stat));
    must(stat.PDPInfoSet(chDescr.pdafInfo));
    // From memory to memory no scale is set here, and the configuration's shifts aren't looked up.
    if (chDescr.streamingMode == camera::memory_to_memory) return 0;
    const sIspConfigurationParam& scale =
        *Tuning(ch).IspConfigurationParamGet(static_cast<std::uint16_t>(chDescr.configNum));
    // The remainder keeps the shifts below 32. Shifting a 32-bit number by 32 or more is undefined
    // in C++.
    const std::uint32_t h = scale.horizontalShift % 32, v = scale.verticalShift % 32;
    // 0x10000 is a factor of one in 16.16 fixed point. A shift of 1 gives 0x8000, a half, and a
    // width of 4032 becomes 2016, so factor and size always match.
    stat.PreScaleSet(0x10000u >> h, 0x10000u >> v,
                     static_cast<std::uint16_t>(chDescr.sensorRect.width >> h),
                     static_cast<std::uint16_t>(chDescr.sensorRect.height >> v));
    return 0;
}

// --- where the blocks work -----------------------------------------------------------------------

void CDSControllerFiske::ProcWindowRegionSet(std::size_t ch) {
    // The Bayer blocks work on the sensor's full frame, and most of the noise and colour blocks on
    // the scaled output. Run it once the sensor's size, the output's size and bSBSEnabled are
    // settled, since the regions are computed from them.
    const Channel& chDescr = channelInfo[ch];
    const sBTRect frame = whole(chDescr.sensorRect.width, chDescr.sensorRect.height);
    for (const int component : {0, 6, 5, 3, 4})
        must(hBayerProc->ComponentRegionSet(ch, component, frame));
    // The optical centre is taken to be the middle of the frame.
    must(hBayerProc->RNFOptCenterSet(ch, static_cast<std::uint16_t>(frame.width / 2),
                                     static_cast<std::uint16_t>(frame.height / 2)));

    // The flag serves as a shift: side by side halves both width and height, so 1920 x 1080
    // becomes 960 x 540.
    const int halves = chDescr.bSBSEnabled;
    const sBTRect scaled =
        whole(chDescr.fesOutputWidth >> halves, chDescr.fesOutputHeight >> halves);
    // The exception among the colour blocks: side by side, component 18 gets the sensor's full
    // frame and not the halved output.
    must(hNoiClrProc->ComponentRegionSet(ch, 18, chDescr.bSBSEnabled ? frame : scaled));
    UpdateLTMParam(ch, scaled);
    for (const int component : {4, 8, 12})
        must(hNoiClrProc->ComponentRegionSet(ch, component, scaled));
    if (chDescr.camProcMode == CISP_CAM_PROCESSING_MODE_INFRARED) VisionCropSet(ch);
}

// The grid and the gain map are written on each call that gets this far, but the algorithm behind
// them is set up again only for a new size or mode.
void CDSControllerFiske::UpdateLTMParam(std::size_t ch, const sBTRect& region) {
    Channel& chDescr = channelInfo[ch];
    const auto width = static_cast<std::uint16_t>(region.width);
    const auto height = static_cast<std::uint16_t>(region.height);
    // A size that ltm_takes turns down leaves the grid as it was. The rest of the method still
    // runs for it.
    if (ltm_takes(width, height)) {
        const sLTMBlockSize blocks = GetLTMBlockSize(width, height);
        must(hNoiClrProc->LTMGridConfig(ch, blocks.phaseX, blocks.phaseY,
                                        static_cast<std::uint16_t>(blocks.block.width),
                                        static_cast<std::uint16_t>(blocks.block.height)));
    }
    // The gain map has an eighth of the region's width and height: 1920 x 1080 gives 240 x 135.
    must(hNoiClrProc->LTMCompGainConfig(ch, width / 8, height / 8));
    PELLUM_CHECK_TEXT(PRE, "chDescr->ltmMode != LTM_MODE_INVALID",
                      chDescr.ltmMode != LTM_MODE_INVALID);
    // Without this, each call with an unchanged region would reset the algorithm's parameters. The
    // three values compared are stored only after both calls below.
    if (width == chDescr.ltmWidth && height == chDescr.ltmHeight &&
        chDescr.ltmMode == chDescr.ltmAppliedMode)
        return;
    must(chDescr.hLTM->InitParamsSet(width, height, eLTMMode{chDescr.ltmMode}));
    must(chDescr.hLTM->ParamsReset(width, height));
    chDescr.ltmWidth = width;
    chDescr.ltmHeight = height;
    chDescr.ltmAppliedMode = chDescr.ltmMode;
}

/// Unless the host has chosen: the largest centred crop with the small image's shape.
void CDSControllerFiske::VisionCropSet(std::size_t ch) {
    const sBTRect& frame = channelInfo[ch].sensorRect;
    sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    sSize16& size = cresk.visionSize;
    // One zero side is enough to bring in the default size. It is stored as well as sent, because
    // the crop's shape is computed from it.
    if (size.width == 0 || size.height == 0) {
        size = {216, 256};
        cresk.hVisionRes->OutputSizeSet(size.width, size.height);
    }
    // A crop computed by an earlier call is kept too, since it lies in the same field. It is
    // computed again once either side is zero.
    if (cresk.visionCrop.width != 0 && cresk.visionCrop.height != 0) return;
    // The smaller ratio is the largest scale at which both sides fit. For a frame of 640 x 480 and
    // a size of 216 x 256 it is 1.875, from the height.
    const float scale = std::min(static_cast<float>(frame.width) / size.width,
                                 static_cast<float>(frame.height) / size.height);
    // Size and position are rounded down to even numbers. The example's 405 x 480 becomes 404 x
    // 480, placed at 118, 0.
    const std::uint32_t width = static_cast<std::uint32_t>(scale * size.width) & ~1u;
    const std::uint32_t height = static_cast<std::uint32_t>(scale * size.height) & ~1u;
    cresk.visionCrop = {static_cast<std::int32_t>((frame.width - width) / 2 & ~1u),
                        static_cast<std::int32_t>((frame.height - height) / 2 & ~1u), width,
                        height};
    cresk.hVisionRes->InputCropSet(cresk.visionCrop);
}

// --- a frame from the host -----------------------------------------------------------------------

int CDSControllerFiske::RawReprocessConfigurationUpdate(Channel& chDescr, const HostBlock& meta,
                                                        bool force) {
    constexpr std::size_t side_by_side_at = 605; // in the input's section
    const std::size_t ch = chDescr.id;
    const auto input = meta.bytes(CISP_META_DATA_INPUT);
    // Kept so that a failed update can put the flag back.
    const bool before = chDescr.bSBSEnabled;
    if (!input.empty()) chDescr.bSBSEnabled = input[side_by_side_at] != std::byte{};
    // The parent runs with the new flag already in place. A change of the flag forces the update,
    // even if the caller didn't ask for that.
    if (CDSControllerCresk::RawReprocessConfigurationUpdate(
            chDescr, meta, force || chDescr.bSBSEnabled != before) != 0) {
        chDescr.bSBSEnabled = before;
        return -1;
    }
    // From here on each step runs even if an earlier one failed; the results are merged, so 0
    // means that they all succeeded.
    int rc = NoiseReductionRestore(chDescr, meta);
    rc |= chDescr.hIC->SBSEnable(ch, chDescr.bSBSEnabled);
    rc |= hAlgoControl->SBSEnable(ch, chDescr.bSBSEnabled);
    return rc | hAlgoControl->OutputStreamEnable(ch, IMAGE_BE_OUTPUT_0, true, 0);
}

/// As it was when the frame was taken.
int CDSControllerFiske::NoiseReductionRestore(const Channel& chDescr, const HostBlock& meta) {
    constexpr std::size_t still_flag_at = 4188, strength_at = 66, bands_at = 244;
    constexpr std::uint16_t first_version_with_bands = 0x71A;
    const std::size_t ch = chDescr.id;
    const auto raw = meta.bytes(CISP_META_DATA_RAWPROC), output = meta.bytes(CISP_META_DATA_OUTPUT);
    // A block without this section has nothing to restore, which counts as success.
    if (raw.empty()) return 0;

    int rc = 0;
    for (std::uint32_t i = 0; i < CISP_NOISE_REDUCTION_USE_CASE_TOT; ++i) {
        // A block from before this version leaves the loop at once, but its strength for the RNF
        // is still restored below.
        if (meta.header()->version < first_version_with_bands) break;
        const eCIspNoiseReductionUseCase useCase{i};
        // The records lie one after another, so the one for use case 1 starts at 244 plus the size
        // of one record.
        const auto it =
            camera::load<sIspMBNRConfigInfo>(&raw[bands_at + i * sizeof(sIspMBNRConfigInfo)]);
        // The multi-scale mode needs its buffers, so they are requested before it is enabled. If
        // that fails, the mode isn't enabled.
        if (it.mode == CISP_MBNR_MODE_MULTI_SCALE)
            rc |= hFlow->RequestMBNRBuffers(ch, chDescr.fesOutputWidth, chDescr.fesOutputHeight);
        if (rc == 0) rc = hAlgoControl->MBNREnable(ch, useCase, it.mode, it.chromaEnable != 0);
        for (std::uint8_t band = 0; band < std::size(it.strength); ++band)
            rc |= hAlgoControl->MBNRConfig(ch, useCase, it.strength[band][0], it.strength[band][1],
                                           band);
    }
    // Without an output section the frame counts as a still. The flag itself becomes the use case,
    // 0 or 1.
    const bool still = output.empty() || output[still_flag_at] != std::byte{};
    return rc | hAlgoControl->RNFStrengthSet(ch, eCIspNoiseReductionUseCase{still},
                                             std::to_integer<std::uint8_t>(raw[strength_at]));
}
