// A raw frame that the host sends back with its block of metadata. It gets the record that it had
// when it was taken, and goes on as if it had just been captured.
//
// The host can write to the block at any time: what is checked and then used is a copy.

#include "camera/filters/IC/core/common.h"

#include "camera/filters/IC/algorithms/recorded_block.h"
#include "camera/records/host/section_of_pulse.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/white_balance/gains.h"
#include "pellum/link/CSharedMemory.h"

namespace {

/// What the pixels of an input kind are, and where they enter the engine.
struct InputKind {
    ic::u8 pixelFormat;
    ic::u8 source; ///< 0: nowhere
};
constexpr ic::u8 raw_source = DATA_SOURCE_VELMO_SENS0, colour_source = 38;
constexpr InputKind input_kinds[] = {
    {7, 0},
    {11, colour_source},
    {8, 0},
    {12, colour_source},
    {FE_PIXEL_FORMAT_RAW16, raw_source},
    {FE_PIXEL_FORMAT_RAW14, raw_source},
    {FE_PIXEL_FORMAT_RAW12, raw_source},
    {FE_PIXEL_FORMAT_RAW10, raw_source},
    {FE_PIXEL_FORMAT_RAW8, raw_source},
};

/// A captured frame has the same kind whatever its depth, and then its own format counts.
ic::u8 recorded_format(const sCIspMetaDataSharedInput& input, bool currentVersion) {
    constexpr ic::u16 captured = 5;
    return currentVersion && input.inputKind == captured && ic::is_bayer(input.pixelFormat)
               ? static_cast<ic::u8>(input.pixelFormat)
               : input_kinds[input.inputKind].pixelFormat;
}

void exposure_restore(sMetaData& meta, const sCIspMetaDataSharedAE& host, ic::u32 pixelClock) {
    sAEMetaData& ae = meta.ae;
    ae.integrationTimeUs = host.exposureTime;
    ae.exposure = static_cast<ic::u32>(
        std::min<ic::u64>(ic::u64{ae.integrationTimeUs} * pixelClock / 1'000'000, ic::none32));
    ae.gainAnalog = host.gainAnalog;
    ae.gainSensor = host.gainSensor;
    ae.gainDigi = ic::without_range_gain(host.gainDigi32 != 0 ? host.gainDigi32 : host.gainDigi,
                                         meta.blackLevelRangeGain);
    ae.gainFactor32 = host.gainFactor32;
    if (ae.gainFactor32 == 0) ae.gainFactor32 = ic::unity; // an older firmware hasn't told it
    ae.ev0Ratio = static_cast<ic::u16>(std::clamp<ic::u32>(host.ev0Ratio, 256, 6 * 256 - 1));
    ae.exposureBias = host.exposureBias;
    const bool locked = host.aeMode == AE_MODE_EV_LOCK && host.aeLockEITRatio != 0;
    ae.aeLockRatio = locked ? ic::gain16(65536 / host.aeLockEITRatio) : ic::u16{0};
    ae.luxLevel = ic::gain16(host.luxLevel);
    ae.brightness = host.brightness;
    ae.sceneBrightness = host.sceneBrightness;
    ae.targetBrightness = host.targetBrightness;
}

void focus_restore(sAFMetaData& af, const sCIspMetaDataSharedAF& host) {
    af.oneShotBusy = host.oneShotBusy;
    af.focusRunning = host.focusRunning;
    af.lensPosition = af.targetPosition = std::min<ic::u16>(host.lensPosition, 255);
    af.peakTrackingActive = host.peakTrackingActive;
    af.firstScanPosition = host.scanPositions[0];
    af.slaveWindow = -1;
    std::memcpy(af.windowScores, host.windowScores, sizeof(af.windowScores));
}

void colour_restore(sMetaData& meta, const sCIspMetaDataSharedRawProc& host) {
    const auto by_pixel = [](const ic::u16(&rgb)[3], ic::u16(&to)[4]) {
        std::ranges::copy(std::array{rgb[0], rgb[1], rgb[1], rgb[2]}, to);
    };
    sAWBMetaData& awb = meta.awb;
    by_pixel(host.awbGains, awb.wbGains);
    by_pixel(host.wbGains, awb.gains);
    std::ranges::copy(awb.gains, meta.wbGains);
    std::ranges::copy(host.ccm, awb.ccm);
    std::ranges::copy(host.colorCalGain, awb.colorCalGain);
    awb.cct = host.cct;
    normalise_gains(awb);
    awb.gainUnity = 16384;

    meta.blc.gain = host.blackLevelGain;
    std::ranges::transform(host.blackAverage, meta.blc.average[0],
                           [](std::int32_t level) { return std::clamp(level, -0xFFFF, 0xFFFF); });
}

sBTRect rect_of(const sRect16& it) { return {it.x, it.y, it.width, it.height}; }

} // namespace

void CImageCaptureAbrin::BusesDetach() {
    CIOController* const nobody = CSystemConfigurator::Instance()->DummyInstanceGet();
    if (std::exchange(busesDetached, true)) return;
    for (auto* const device :
         std::initializer_list<CDeviceDriverPeripheral*>{hSensor, hAutoFocus, hStrobe})
        if (device != nullptr) device->IOControllerSet(nobody);
}

/// Answers why it can't be, or null.
const char* CImageCaptureAbrin::RecordedBlockUpgrade(CBuffer& buffer) {
    const HostBlock block(&buffer);
    if (!block) return "pHostMetaDataBuf != 0";
    if (const u16 version = block.header()->version; version != CISP_META_DATA_VERSION) {
        PELLUM_ERROR(debugLevel_, "Metadata version not matching, input(%d), current(%d).", version,
                     CISP_META_DATA_VERSION);
        const std::size_t size = buffer.Size();
        auto* const oldMeta = static_cast<std::byte*>(CSharedMemory::Malloc(size, 0x52504D));
        if (oldMeta == nullptr) return "oldMeta";
        const char* const fault = ic::HostMetadataOffsetAdjust(
            {static_cast<std::byte*>(buffer.DataPointer()), size}, metaDataParam, {oldMeta, size});
        CSharedMemory::Free(oldMeta);
        if (fault != nullptr) return fault;
    }
    ic::HostMetadataUpdate(block);
    block.header()->version = CISP_META_DATA_VERSION;
    return ic::lacking_section([&](std::size_t it) { return !block.bytes(it).empty(); });
}

/// Answers why the frame can't be processed, or null.
const char* CImageCaptureAbrin::RecordedFrameCheck(const CBuffer& raw, bool currentVersion) const {
    const sCIspMetaDataSharedInput& input = reprocess.input;
    if (input.configIndex >= hSensor->TotalConfigsGet()) return "the sensor has no such mode";
    if (input.inputKind >= std::size(input_kinds) || input_kinds[input.inputKind].source == 0)
        return "its kind of input has no source";
    const u8 format = recorded_format(input, currentVersion);
    if (const char* const fault = RecordedFormatCheck(format)) return fault;
    return ic::holds_frame(raw.DataPointer(), raw.Stride(), raw.Size(), input, format)
               ? nullptr
               : "its buffer doesn't hold it";
}

const char* CImageCaptureAbrin::RecordedFormatCheck(u32 format) const {
    const sCIspMetaDataSharedInput& input = reprocess.input;
    if (!ic::dma_format(format) || input.packType > FE_PIXEL_UNPACKED || input.compressed ||
        input.compandType > DMA_COMPAND_FIRST_CURVE || input.firstPixel > 3)
        return "its format can't be read";
    const sSensorModeConfig& mode = *hSensor->ConfigGet(input.configIndex);
    const bool white = input.blackLevel >= (1u << RawPixelCountGet(mode.rawFormat)) - 1;
    return white ? "its black is white" : nullptr;
}

void CImageCaptureAbrin::HostMetaDataConvert(const HostBlock& block, sMetaData& meta,
                                             bool currentVersion) {
    const sCIspMetaDataSharedInput& input = reprocess.input;
    meta.timestamp = block.header()->timestamp.value();
    PELLUM_MESSAGE(debugLevel_, "%s: Hostmeta #%d, ts %lld, w %d, h %d", NameGet(),
                   block.header()->frameCount, static_cast<long long>(meta.timestamp),
                   input.size.width, input.size.height);
    meta.frameCount = ++reprocess.frameCount;
    meta.skip = meta.onTheFlyStats = 0;
    meta.inputPixelFormat = meta.format.pixelFormat = recorded_format(input, currentVersion);
    meta.format.packType = input.packType & 0xF;
    meta.format.compandType = input.compandType & 0xF;
    meta.format.compressed = 0;
    meta.format.bit40 = 1;
    meta.statInputIndex = replay.inputSource != replay.noSource
                              ? replay.inputSource
                              : input_kinds[input.inputKind].source;

    RecordedSettingsRestore(block, meta);

    // A flash's photograph has tones, colours and shading of its own. Without a phase it begins no
    // flash. The previews beside it have no such output.
    const auto* const exposure = block.section<sCIspMetaDataSharedAE>();
    const bool lit = input.strobeActive && exposure != nullptr && exposure->flashOutput != 0;
    meta.strobeActive = meta.flash.flashState = lit;
    meta.flash.mainFlashFired = lit;
    meta.flash.flashValue = meta.ae.sceneBrightness; // the room's, for its shading
}

/// What a frame that is processed again and one that is replayed have in common.
void CImageCaptureAbrin::RecordedSettingsRestore(const HostBlock& block, sMetaData& meta) {
    const sCIspMetaDataSharedInput& input = reprocess.input;
    const sSensorModeConfig& mode = *hSensor->ConfigGet(input.configIndex);
    meta.format.firstPixel = static_cast<u8>(input.firstPixel);
    meta.configIndex = input.configIndex;
    meta.sensorConfigMode = SensorConfigMode(input.configIndex);
    meta.pdpPreset = hSensor->PDPPresetGet(input.configIndex);
    hSensor->ImageDataRegionGet(input.configIndex, &meta.imageDataRegion);
    meta.sensorWidth = mode.width;
    meta.sensorHeight =
        hSensor->IsSifrOnGet(input.configIndex) ? meta.imageDataRegion.height : mode.height;
    meta.sensorSize = {mode.width, mode.height};
    meta.binW = mode.binW;
    meta.binH = mode.binH;
    meta.readoutTime = input.readoutTime;
    if (input.frameRate != 0) meta.frameRate = ic::gain16(input.frameRate);
    meta.blackLevel = static_cast<u16>(input.blackLevel << (16 - RawPixelCountGet(mode.rawFormat)));
    meta.blackLevelRangeGain = ic::range_gain(mode);
    meta.slin.isHDR = hSensor->IsHDRConfiguration(input.configIndex);
    meta.slin.rangeExpansion[0] = meta.slin.rangeExpansion[1] = ic::unity;
    meta.ae.hdrRatio = std::max(input.hdrRatio, ic::unity);
    if (meta.slin.isHDR) {
        sSensorHDRInfo info = {};
        hSensor->HDRConfigGet(input.configIndex, meta.ae.hdrRatio, &info);
        HDRSlinCurveUpdate(info);
    }

    if (const auto* const ae = block.section<sCIspMetaDataSharedAE>())
        exposure_restore(meta, *ae, mode.pixClk);
    if (const auto* const af = block.section<sCIspMetaDataSharedAF>()) focus_restore(meta.af, *af);
    if (const auto* const projector = block.section<sCIspMetaDataSharedProjector>()) {
        const u32 pattern = meta.projector.evaluation = projector->pattern;
        meta.projector.temperature = static_cast<float>(projector->temperatures[1]) / 32;
        meta.projector.bPDEFrame = pattern != 0 && pattern != ic::flood_pattern && pattern != 5;
    }
    if (const auto* const raw = block.section<sCIspMetaDataSharedRawProc>())
        colour_restore(meta, *raw);
}

/// The controller has made the windows behind the raw one fit the frame.
void CImageCaptureAbrin::RawImageProcessSizeSetup(const HostBlock& block, sMetaData& meta) {
    const sCIspMetaDataSharedInput& input = reprocess.input;
    const sSize16 size = input.size;
    const sBTRect all = {0, 0, size.width, size.height};
    const auto inside = [&](const sRect16& recorded) {
        return ic::lies_within(rect_of(recorded), size.width, size.height) ? rect_of(recorded)
                                                                           : all;
    };
    const bool changed = std::exchange(zoom.sensorCropChanged, false); // for the next stream
    UpdateZoomParam();
    zoom.sensorCropChanged = changed;

    sZoomMeta& view = meta.zoom;
    if (const auto* const output = block.section<sCIspMetaDataSharedOutput>()) {
        const sSize16 made = output->size;
        const sBTRect delivered = rect_of(output->crop);
        view.windows.outputRect[0] = ic::lies_within(delivered, made.width, made.height)
                                         ? delivered
                                         : sBTRect{0, 0, made.width, made.height};
    }
    view.crop = view.binningRect = view.sensorReadOutCropRect = inside(input.sensorReadOutCropRect);
    const sRect16 inputCrop = sRect16::of(view.crop);
    std::memcpy(view.inputCrop, &inputCrop, sizeof(inputCrop));
    const sBTRect source = inside(input.rawDMASrcCropRect);
    view.rawDMASrcCropRect =
        ic::lies_within(view.windows.fes.rect, source.width, source.height) ? source : all;
    view.rawScaling = false;
    view.scalerInput =
        view.scalerOutput = {view.rawDMASrcCropRect.width, view.rawDMASrcCropRect.height};
    UpdateProcWindow();
    meta.sifrActive = 0;
    meta.compressedLinePitch = 0;

    frameInfo = {};
    frameInfo.frameCount = meta.frameCount;
    frameInfo.width = size.width;
    frameInfo.height = size.height;
}

void CImageCaptureAbrin::RawImageProcess(CBuffer* raw, CBuffer* hostMetaData, CBuffer* extra) {
    const auto refuse = [&](const char* why) {
        PELLUM_ERROR(debugLevel_, "%s: a frame can't be processed again: %s", NameGet(), why);
    };
    const HostBlock block(hostMetaData);
    const bool currentVersion = block && block.header()->version == CISP_META_DATA_VERSION;
    if (const char* const fault = RecordedBlockUpgrade(*hostMetaData)) return refuse(fault);
    auto* const input = block.section<sCIspMetaDataSharedInput>();
    if (input == nullptr) return refuse("its metadata changes");
    reprocess.input = *input;
    if (const char* const fault = RecordedFrameCheck(*raw, currentVersion)) return refuse(fault);

    BusesDetach();
    sMetaData& meta = *currSetting;
    MetaRefresh(meta);
    // Its partner may stream meanwhile, but has no exposure or colours for this one.
    meta.masterCam = meta.masterCamPreview = meta.tm.bEnqueueFrame = 1;
    meta.syncTag = {};
    HostMetaDataConvert(block, meta, currentVersion);
    RawImageProcessSizeSetup(block, meta);

    // The block keeps what was recorded, so that the frame can be sent again. How its sensor's mode
    // behaves may have been found out since.
    constexpr u32 processedAnew = 1;
    input->origin = processedAnew;
    input->pixelFormat = meta.format.pixelFormat;
    input->blackLevelRangeGain = meta.blackLevelRangeGain; // old blocks may lack it
    CharacterizationFill(*input, meta.sensorConfigMode);
    block.header()->frameCount = meta.frameCount;
    std::ranges::fill(block.bytes(CISP_META_DATA_LOCAL_HIST), std::byte{});
    pReprocessHostMeta = HeldBuffer::Share(hostMetaData);

    if (ltmBuffer && !Post(CIC_OUTPUT_LTM, {ltmBuffer.get()}, false)) ++droppedMessages;
    ltmBuffer.Release();
    PELLUM_MESSAGE(debugLevel_, "%s: Raw frame re-processing", NameGet());
    if (!Post(CIC_OUTPUT_0, {raw, pMetaDataBuf.get(), hostMetaData, nullptr, lscBuffer.get(), extra,
                             nullptr, nullptr, nullptr, nullptr}))
        refuse("too many frames wait");
}
