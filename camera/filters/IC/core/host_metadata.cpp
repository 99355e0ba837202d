// What the host is told of each frame.

#include "camera/filters/IC/core/common.h"

#include "camera/records/host/preset.h"
#include "camera/records/lens/stabiliser_calibration.h"
#include "camera/records/white_balance/summary.h"
#include "pellum/link/CEnvironment.h"

#include <bit>

namespace {

// Only the low 16 bits are kept, so callers must pass sizes below 65,536.
sSize16 size16(ic::u32 width, ic::u32 height) {
    return {static_cast<ic::u16>(width), static_cast<ic::u16>(height)};
}

// Packs the calibration into the host's plain arrays. The slots have a fixed order that the host
// relies on: in oisValues each quantity takes two neighbouring slots, one for each axis.
void stabiliser_describe(sCIspMetaDataSharedSystem& system, const sOisCalData& cal) {
    // The third bit of the flags says that the stops are in 256ths: a stop of 5120 is then sent as
    // 20, and otherwise as 5120.
    for (std::size_t i = 0; i < 4; ++i)
        system.oisLimits[i] =
            static_cast<std::int16_t>(cal.flags & 4 ? cal.hardStop[i] / 256 : cal.hardStop[i]);
    for (std::size_t axis = 0; axis < 2; ++axis) {
        system.oisValues[axis] = static_cast<std::int16_t>(cal.neutralHallPosition[axis] / 256);
        system.oisValues[2 + axis] = cal.micronsToB[axis];
        system.oisValues[4 + axis] = static_cast<std::int16_t>(cal.hallOffsetTrim[axis]);
    }
    const float factors[] = {cal.hToBScaling[0], cal.hToBScaling[1], cal.gravitySensitivity,
                             cal.vcmSensitivity, cal.calFudgeFactor};
    // The factors go out as fixed point with 24 fractional bits, so 1.5 becomes 25,165,824.
    std::ranges::transform(factors, system.oisFactors,
                           [](float f) { return arch::saturate<ic::u32>(f * 0x1p24f); });
    system.oisWord = cal.vcmStartStepDAC;
    system.oisBytes[0] = cal.vcmStartStepValid;
    system.oisBytes[1] = cal.autofocusDampingGel;
    system.oisBytes[2] = cal.galdrinDampingGel;
}

// Reads the supply once for each host block. When it can't be read, only the valid mark is
// written, and the host must not use the other fields.
void supply_describe(sCIspMetaDataSharedPower& power, ic::u64 timestamp) {
    sPowerSupplyMeasurements readings;
    readings.words.fill(std::bit_cast<ic::u32>(-1000.0f)); // the last that were taken will do
    // The instance is tested first, so that a platform without a supply driver never makes the
    // call.
    power.valid = CPowerSupply::instance != nullptr &&
                  CPowerSupply::instance->MeasurementsReadGet(&readings) != 0;
    if (!power.valid) return;
    power.version = 0x1000;
    power.timestamp = sWordPair::of(timestamp);
    for (std::size_t i = 0; i < 4; ++i) {
        // Words 0 to 3 hold floats that are sent in 32nds: 36.5 becomes 1168. A reading that the
        // driver leaves untouched shows as -32,000, from the -1000 that was put in before.
        power.temperatures[i] =
            arch::saturate<std::int32_t>(std::bit_cast<float>(readings.words[i]) * 32);
        // Words 4 to 7 are sent in steps of a ten-thousandth, so 3.8 becomes 38,000.
        power.voltages[i] =
            arch::saturate<ic::u32>(std::bit_cast<float>(readings.words[4 + i]) * 10'000);
    }
}

} // namespace

// Chooses the sections of the host's block by what the platform has. The methods that fill the
// block look each section up and skip one that isn't there, so switching a section off needs no
// change in them.
HostLayout CImageCaptureAbrin::DefaultLayout() const {
    HostLayout layout(MaxStatSizeGet());
    u32 statistics = 0;
    // The statistics are opt-in: the boot argument has to be read successfully, which is an answer
    // of 0, and has to be other than 0 itself.
    layout.enable(CISP_META_DATA_STATS,
                  CEnvironment::instance->BootArg(1, &statistics) == 0 && statistics != 0);
    layout.enable(CISP_META_DATA_PROJECTOR, HasProjector() || HasTofProjector());
    layout.enable(CISP_META_DATA_POWER, CPowerSupply::instance != nullptr);
    return layout;
}

void CImageCaptureAbrin::HostMetadataSectionInit() { metaDataParam = DefaultLayout(); }

// Replaces the layout for the blocks that are requested from now on. A refusal leaves the present
// one in force.
bool CImageCaptureAbrin::HostLayoutSet(const HostLayout& layout) {
    // A pool that the host hasn't described yet has no size.
    const CBufferPool* const pool = buffPool_[CIC_POOL_HOST_METADATA];
    const std::size_t room = pool != nullptr ? pool->BufferSizeGet() : 0;
    // The limit is the larger of the buffer's size and the present layout's. With buffers of 8000
    // bytes and a layout of 10,000 in use, 9000 is still taken and 11,000 refused.
    // MiscBufferRequest compares with the real buffer again, so an oversized layout costs the host
    // its block and doesn't overrun it.
    if (room != 0 && layout.size() > std::max<std::size_t>(room, metaDataParam.size())) {
        CAMERA_REFUSE("%s: %u bytes of metadata don't fit the host's buffers", NameGet(),
                      layout.size());
        return false;
    }
    metaDataParam = layout;
    return true;
}

// Takes the frame's host block and its two statistics buffers. They are held until BuffersRelease
// lets them go at the frame's end.
void CImageCaptureAbrin::MiscBufferRequest() {
    pHostMetaDataBuf = HeldBuffer::From(buffPool_[CIC_POOL_HOST_METADATA]);
    const HostBlock block(pHostMetaDataBuf.get());
    // The size has to be tested for each buffer, since a layout may have been set before the pool
    // was described.
    if (block && pHostMetaDataBuf->Size() >= metaDataParam.size()) {
        // UpdateHostMetaData later works from the buffer alone and is given no layout, so the
        // directory must be in the buffer by then.
        metaDataParam.write_directory(*block.header());
        host_block_preset(block);
    } else {
        // The frame goes on without a host block: the handle is empty from here on, and
        // UpdateHostMetaData then skips the filling.
        pHostMetaDataBuf.Release();
        PELLUM_MESSAGE(debugLevel_, "%s: Host metadata unavailable.", NameGet());
    }
    statOutBuffer0 = HeldBuffer::From(buffPool_[CIC_POOL_STAT0]);
    statOutBuffer1 = HeldBuffer::From(buffPool_[CIC_POOL_STAT1]);
}

// Runs when the frame starts, because only then are its real number and time known. It corrects
// the record's time where needed and fills the host's block section by section from the record.
void CImageCaptureAbrin::UpdateHostMetaData(CBuffer* hostBuffer) {
    sMetaData& meta = *FrameSetting();
    // A frame that is in memory keeps the stamp it was captured with. Other frames take the
    // clock's.
    const FrameStamp frame =
        frameInMemory.value_or(FrameStamp{clock.frameCount, clock.risingVSyncTime});
    // A record that is sent before its frame begins has only the time at which that was expected.
    if (frameSent && !IsReplaying()) meta.timestamp = frame.timestamp;
    if (const HostBlock block(hostBuffer); block) {
        sCIspMetaDataShared& header = *block.header();
        header.version = CISP_META_DATA_VERSION;
        header.chipId = static_cast<u16>(ChipIDGet());
        // The header comes before the sections, because HostSifrFill adds its delay to this
        // timestamp.
        header.timestamp = sWordPair::of(frame.timestamp);
        header.frameCount = frame.frameCount;
        if (auto* const input = block.section<sCIspMetaDataSharedInput>()) {
            HostInputFill(*input, meta);
            HostGeometryFill(*input, meta);
            HostStrobeFill(*input, meta);
        }
        Host3AFill(block, meta);
        HostSifrFill(block, meta);
        HostExtrasFill(block);
        if (hLED != nullptr) hLED->Update(meta.ae.luxLevel);
    }
    // The mark holds for one frame. It is cleared after Host3AFill has copied it, and also when
    // there was no block to copy it to.
    currSetting->ae.oneShot = 0;
}

// The answer picks the row of sensorCharacterizationParams that CharacterizationFill reads. It
// depends on vhdrEnable too, so one configuration can have different rows.
ic::u32 CImageCaptureAbrin::SensorConfigMode(u32 index) const {
    const sSensorModeConfig& mode = *hSensor->ConfigGet(index);
    return GetSensorConfigMode(mode.binW, mode.binH, hSensor->ConfigBinningModeGet(index),
                               hSensor->IsHDRConfiguration(index),
                               hSensor->IsNonQudraConfiguration(index), options.vhdrEnable);
}

void CImageCaptureAbrin::CharacterizationFill(sCIspMetaDataSharedInput& input, u32 mode) const {
    // The host has the third and fourth words the other way round from the sensor's table.
    constexpr std::size_t order[] = {0, 1, 3, 2, 4, 5};
    for (std::size_t i = 0; i < std::size(order); ++i) {
        const u32 word = sensorCharacterizationParams[mode][order[i]];
        // A zero means that the mode has no value of its own. The fallback to row 0 goes word by
        // word, so the host may get a mixture of both rows; if row 0 has a zero as well, zero is
        // sent.
        input.characterization[i] = word != 0 ? word : sensorCharacterizationParams[0][order[i]];
    }
}

// Tells the host which camera took the frame and in which state: the module's identity, the
// firmware, the stream and the sensor's configuration. Windows and strobe are left to the two
// methods called after it.
void CImageCaptureAbrin::HostInputFill(sCIspMetaDataSharedInput& input, const sMetaData& meta) {
    const sSensorModeConfig& mode = SensorConfig();
    const sCImageSensorModuleInfo& module = sensorInfo.moduleInfo;
    // A device that the camera doesn't have is reported with an ID of 0.
    const auto id = [](const CDeviceDriver* device) {
        return device ? static_cast<u32>(device->IDGet()) : 0;
    };
    input.channel = static_cast<u16>(channel);
    input.sensorId = id(hSensor);
    input.focusId = id(hAutoFocus);
    input.strobeId = id(hStrobe);
    input.integratorId = module.IntegratorId;
    input.lensId = module.LensId;
    input.actuatorId = module.ActuatorId;
    input.driverId = module.DriverId;
    input.sensorRevision = module.SensorRevision;
    input.moduleSerial[0] = module.IntegratorByte;
    // The integrator's byte takes the first place, so the serial number starts at the second.
    std::ranges::copy(module.SerialBytes, input.moduleSerial + 1);
    hSensor->OpticalCenterGet(&input.opticalCenter[0], &input.opticalCenter[1]);
    std::ranges::copy(meta.awb.sensorCalBiasGiven, input.colorCal);

    std::ranges::copy(fwVersion, input.fwVersion);
    std::ranges::copy(fwLinkedTime, input.fwLinkedTime);
    std::ranges::copy(fwToolChain, input.fwToolChain);
    std::ranges::copy(fwRepositories, input.fwRepositories);
    input.setfileMainVersion = setfileMainVersion[channel];
    input.setfileSubVersion = setfileSubVersion[channel];

    input.origin = IsReplaying() ? 2 : 0;
    // A film's frames get no tag from here; the field keeps what the block already held.
    if (input.origin == 0) input.syncTag = std::bit_cast<u32>(meta.syncTag);
    input.frameSkippingInterval = static_cast<u8>(sync.frameSkippingInterval);
    input.previewStream = meta.zoom.option;
    input.orientation = options.orientation;
    input.lscTableSource = options.lscTableSource;
    input.oisMode = ois.state;
    input.frameMode = meta.frameMode;
    input.frameRate = meta.frameRate;
    input.timestampFrequency = IspTimestampFrequency();
    input.inputKind = 5;
    input.statInputIndex = static_cast<u8>(meta.statInputIndex);

    input.configIndex = static_cast<u8>(config.index);
    input.startConfigIndex = config.startIndex;
    input.sensorConfigMode = meta.sensorConfigMode;
    CharacterizationFill(input, SensorConfigMode(config.index));
    input.bitsPerPixel = static_cast<u8>(RawPixelCountGet(mode.rawFormat));
    // The level is shifted down from 16 bits to the pixel's depth: with 14 bits per pixel, 4096
    // becomes 1024. It needs bitsPerPixel from the line above.
    input.blackLevel = meta.blackLevel >> (16 - input.bitsPerPixel);
    input.blackLevelRangeGain = ic::range_gain(mode);
    input.isHDR = hSensor->IsHDRConfiguration(config.index);
    // The ratio in the record counts only in an HDR configuration. Elsewhere the host is told
    // unity, and a leftover ratio doesn't reach it.
    input.hdrRatio = input.isHDR ? meta.ae.hdrRatio : ic::unity;
    input.sifrRatio = hSensor->SIFRRatioGet();
    input.hrGain = meta.hr.gain;
    // The host knows no kind 4 and no negative ones: 4 is sent as 3, -1 as 0, and 2 as it is.
    input.binningKind = meta.binningKind == 4 ? 3 : std::max(meta.binningKind, 0);
    input.fhsEnabled = HalvesLines();

    input.pixelFormat = meta.format.pixelFormat;
    input.packType = meta.format.packType;
    input.compandType = meta.format.compandType;
    input.compressed = meta.format.compressed;
    input.rawStride = static_cast<u16>(rawStride);
    input.rawProcessed = rawStride == 0;
    // A camera with a focus driver leaves these two fields alone. For others the sensor's value is
    // sent with 16 fractional bits, so 1.5 becomes 98,304, and the flag beside it says whether it
    // may be used.
    if (hAutoFocus == nullptr) {
        bool valid = false;
        input.sensorValue = arch::saturate<std::int32_t>(hSensor->FrameValueGet(&valid) * 65536);
        input.sensorValueValid = valid;
    }
}

void CImageCaptureAbrin::HostGeometryFill(sCIspMetaDataSharedInput& input, const sMetaData& meta) {
    const sZoomMeta& view = meta.zoom;
    const sRect16 readOut = sRect16::of(view.sensorReadOutCropRect);
    input.firstPixel = meta.format.firstPixel;
    // This time covers the whole sensor height, whereas the record's own readoutTime covers the
    // cropped rows. At 10 µs a line, 3000 rows give 30,000 here, while a crop of 1500 gives 15,000
    // there.
    input.readoutTime = arch::saturate<u32>(hSensor->MicrosecondPerHLineGet() *
                                            static_cast<float>(meta.sensorHeight));
    input.size = {config.sensorWidth, config.sensorHeight};
    input.binW = meta.binW;
    input.binH = meta.binH;
    input.sensorReadOutCropRect = readOut;
    input.readOutCrop2 = input.readOutCrop3 = readOut;
    input.rawDMASrcCropRect = sRect16::of(view.rawDMASrcCropRect);
    // Undoes the copy in UpdateZoomParam, where an sRect16 was stored as plain words.
    input.inputCrop = std::bit_cast<sRect16>(view.inputCrop);
    input.imageDataRegion = sRect16::of(meta.imageDataRegion);
    // The full size is that of configuration 0, whichever one is streaming.
    input.fullSize = {hSensor->ConfigGet(0)->width, hSensor->ConfigGet(0)->height};
    input.window = sRect16::of(view.windows.fes.rect);
    input.windowOutput = size16(view.windows.fes.size.width, view.windows.fes.size.height);
}

// The request and its outcome are reported even by a camera without a strobe. What follows is
// split between this camera's own strobe and the one that lit the frame.
void CImageCaptureAbrin::HostStrobeFill(sCIspMetaDataSharedInput& input, const sMetaData& meta) {
    input.strobeRequest = meta.strobeRequest;
    input.strobeActive = meta.strobeActive;
    if (hStrobe == nullptr) return;
    // The rate is in 256ths of a frame per second: 7680 gives 30. A rate below one frame per
    // second would give 0, and the remainder below can't be taken by 0, hence the minimum of 1.
    const u32 fps = std::max(meta.frameRate / 256, 1);
    // The status is read on lit frames and otherwise about once a second, on each 30th frame at 30
    // frames per second, but not on unlit frames while a flash is in progress.
    if (flash.ntcReporting &&
        (meta.strobeActive || (!flash.inProgress && clock.frameCount % fps == 0)))
        input.strobeNTCStatus = hStrobe->StrobeNTCStatusGet();
    sPerModuleLEDCalibData calibration = {};
    hStrobe->GetLEDPerModuleCalibData(&calibration);
    const float ratios[] = {calibration.WW_RG, calibration.WW_BG, calibration.CW_RG,
                            calibration.CW_BG};
    if (calibration.valid)
        std::ranges::transform(ratios, input.ledCalibration, [](float ratio) {
            // The ratios are sent with 14 fractional bits: 1.25 becomes 20,480. The half rounds to
            // the nearest step.
            return arch::saturate<std::int16_t>(ratio * 16384 + 0.5f);
        });
    // The light may belong to another camera. Its currents, colour estimate and times must then
    // come from that camera's strobe and not from this one's.
    const CImageCaptureAbrin& lit = FlashCamera();
    if (!meta.strobeActive || lit.hStrobe == nullptr) return;
    lit.hStrobe->StrobeCurrentGet(&input.strobeCurrents[0], &input.strobeCurrents[1]);
    input.preFlashCCT = lit.hStrobe->PreFlashCCTEstimateGet();
    input.strobeStatus = lit.hStrobe->GetCStrMax();
    std::ranges::transform(lit.flash.strobeTimes, input.strobeTimes, sWordPair::of);
}

// Fills the exposure, focus, white balance and raw sections, each one only if the block has it.
// Most of it comes from the frame's record, but the focus state is read live.
void CImageCaptureAbrin::Host3AFill(const HostBlock& block, const sMetaData& meta) {
    const sAEMetaData& ae = meta.ae;
    if (auto* const host = block.section<sCIspMetaDataSharedAE>()) {
        host->exposureTime = ae.integrationTimeUs;
        host->gainAnalog = ae.gainAnalog;
        // The range gain is in 256ths and is folded into the digital gain: 512 with a range gain
        // of 320 gives 640. The next line narrows this result, so it must come second.
        host->gainDigi32 = u32{ae.gainDigi} * meta.blackLevelRangeGain >> 8;
        host->gainDigi = ic::gain16(host->gainDigi32);
        host->gainSensor = ae.gainSensor;
        host->gainFactor32 = ae.gainFactor32;
        host->bracketingCapture = ae.bracketingCapture;
        host->bracketIndex = ae.bracketIndex;
        host->firstBracket = ae.firstBracket;
        host->lastBracket = ae.lastBracket;
        host->bracketMode = ae.bracketMode;
        host->bracketEV = ae.bracketEV;
        host->bracketingExpRatio = ae.bracketingCapture ? ae.bracketingExpRatio : ic::unity;
        host->brightness = ae.brightness;
        host->ev0Ratio = ae.ev0Ratio;
        host->exposureBiasId = ae.exposureBiasId;
        host->manualExposureParam = ae.manualExposureParam;
        host->oneShot = ae.oneShot;
        host->irValueA = ae.irMarker;
        host->strobePattern = ae.strobePattern;
        host->faceLight = ae.irMarker != -1 ? ae.strobePattern : 0;
        host->scaleRatio = arch::saturate<std::int16_t>(meta.scaleRatio * 256);
        // A record can still hold exposure values while the second exposure is off. Zeros keep the
        // host from taking them for this frame's.
        host->sifrTime = meta.sifrActive ? ae.sifrTimeUs : 0;
        host->sifrGainAnalog = meta.sifrActive ? ae.sifrAG : 0;
        host->sifrGainDigi = meta.sifrActive ? ae.sifrDG : 0;
        host->sifrGainSensor = meta.sifrActive ? ae.sifrSensorDigitalGain : 0;
        PELLUM_MESSAGE(
            debugLevel_, "ch %zu:# %u, bkt (%d, %d, %d, %d, %d), fps %.2f, sifrSkipRatio %d\n",
            channel, clock.frameCount, ae.bracketingCapture, ae.bracketIndex, ae.firstBracket,
            ae.lastBracket, ae.preBracket, meta.frameRate / 256.0, ae.sifrSkipRatio);
        PELLUM_MESSAGE(debugLevel_,
                       "ch %zu:\t\t exp=%d (%dus),vt %f, ag 0x%x, dg 0x%x, sdg 0x%x, pat %d\n",
                       channel, ae.exposure, ae.integrationTimeUs,
                       hSensor->MicrosecondPerHLineGet() * static_cast<double>(ae.vFrameSize),
                       ae.gainAnalog, ae.gainDigi, ae.gainSensor, ae.strobePattern);
        if (meta.isSifrOn)
            PELLUM_MESSAGE(debugLevel_, "--sifr:\t\t exp=%d (%dus), ag 0x%x, dg 0x%x, sdg 0x%x\n",
                           ae.sifrShutter, ae.sifrTimeUs, ae.sifrAG, ae.sifrDG,
                           ae.sifrSensorDigitalGain);
    }
    if (auto* const host = block.section<sCIspMetaDataSharedAF>()) {
        const CLensService* const lens = CLensService::instance;
        // A measured position is preferred where the lens service can give one for this channel.
        // Otherwise the host gets the position in the record, and both of its fields have the same
        // value.
        const bool measured =
            hAutoFocus != nullptr && lens != nullptr && lens->GetApsType(channel) == 2;
        host->lensPosition = host->logicalPosition =
            measured ? lens->GetLogicalOLPosFromDAC(channel) : meta.af.lensPosition;
        host->updatePending = meta.af.updatePending;
        host->focusMode = static_cast<u8>(focus.appliedMode);
        host->focusTargetIndex = focus.targetIndex[1];
    }
    if (auto* const host = block.section<sCIspMetaDataSharedAWB>()) {
        // On a flash update the summary is left out, and the block keeps its earlier one; the
        // gains below are written all the same.
        if (!meta.awb.flashUpdate) summarise(meta.awb, *host);
        // White balance doesn't run on every frame, and the block has an earlier frame's word.
        if (!host->valid) host->locked = meta.awb.suspended;
        host->wbGain[0] = meta.awb.wbGains[0];
        host->wbGain[1] = meta.awb.wbGains[1];
        // The third of the record's gains is passed over, so the host's last gain comes from index
        // 3.
        host->wbGain[2] = meta.awb.wbGains[3];
    }
    if (auto* const host = block.section<sCIspMetaDataSharedRawProc>()) {
        host->blackLevelGain = meta.blc.gain;
        host->blackLevelFormat = 0x840;
        host->statsBLCInSlin = meta.slin.performStatsBLCInSlin;
    }
}

// Both sections here are cleared before they are filled, because the buffers are used again and a
// frame without these features must not show an earlier frame's values.
void CImageCaptureAbrin::HostSifrFill(const HostBlock& block, const sMetaData& meta) {
    const sAEMetaData& ae = meta.ae;
    if (auto* const sifr = block.section<sCIspMetaDataSharedSifr>()) {
        *sifr = {};
        sifr->configured = meta.isSifrOn;
        sifr->active = meta.sifrActive;
        sifr->ratio = meta.isSifrOn && meta.sifrActive ? meta.hr.gain : 4096;
        if (meta.isSifrOn) {
            // The offset is in lines, so it is first turned into µs. 100 lines at 10 µs make 1000,
            // and 6000 is then added to the header's timestamp, which must already be written.
            const float delay = hSensor->MicrosecondPerHLineGet() * static_cast<float>(ae.RDOffset);
            const u64 main = u64{ae.integrationTimeUs} * ae.gainAnalog;
            sifr->timestamp =
                sWordPair::of(block.header()->timestamp.value() + arch::saturate<u32>(delay * 6));
            sifr->exposure = ae.sifrTimeUs;
            sifr->gainAnalog = ae.sifrAG;
            sifr->gainSensor = ae.sifrSensorDigitalGain;
            sifr->gainDigi32 = u32{ae.sifrDG} * meta.blackLevelRangeGain >> 8;
            sifr->gainDigi = ic::gain16(sifr->gainDigi32);
            // The ratio of the two exposures, time multiplied by gain, in 1024ths: 1000 µs against
            // 8000 µs at equal gains gives 128. The products are formed in 64 bits so that they
            // don't overflow, and a main exposure of 0 gives 0xFFFF instead of a division by 0.
            sifr->exposureRatio =
                main != 0 ? ic::gain16(u64{ae.sifrTimeUs} * ae.sifrAG * 1024 / main) : 0xFFFF;
        }
    }
    if (auto* const split = block.section<sCIspMetaDataSharedSplitPD>()) {
        const sShiftMapMeta& map = meta.spd.pceMeta;
        *split = {};
        split->version = 1;
        split->on = meta.spd.on;
        // The host then sees a cleared section with only its version. This return ends the whole
        // method, so a section that is added later has to go before it.
        if (!split->on) return;
        std::ranges::copy(std::array{map.startX, map.startY, map.endX, map.endY}, split->window);
        std::copy_n(map.offsets, 2, split->offset);
        split->format = meta.spd.format;
        split->mode = meta.spd.mode;
    }
}

// Fills the sections whose content comes mainly from services and drivers and not from the frame's
// record. Each source may be missing, and its part then stays empty or is marked as not valid.
void CImageCaptureAbrin::HostExtrasFill(const HostBlock& block) {
    if (const auto debug = block.bytes(CISP_META_DATA_LENS_DEBUG);
        !debug.empty() && CLensService::instance)
        CLensService::instance->GetLenServiceDebugInfo(debug.data(), debug.size(), 0);
    if (auto* const system = block.section<sCIspMetaDataSharedSystem>()) {
        *system = {};
        // There may be no pair yet; the host then reads zeros from the clearing above.
        if (const auto pair = CEnvironment::instance->clockPairs.Latest()) {
            system->clockPair[0] = sWordPair::of(pair->first);
            system->clockPair[1] = sWordPair::of(pair->second);
        }
        // An answer of 0 means success. On failure the stabiliser's fields stay zero.
        if (sOisCalData calibration = {}; hSensor->OisCalDataGet(&calibration) == 0)
            stabiliser_describe(*system, calibration);
    }
    if (!block.bytes(CISP_META_DATA_DMA).empty()) hDMAOut->DMAConfigInfoGet(channel, block);
    if (auto* const power = block.section<sCIspMetaDataSharedPower>())
        supply_describe(*power, clock.risingVSyncTime);
    if (auto* const moves = block.section<sCIspMetaDataSharedMultiStepAF>()) {
        const auto& ring = focus.history.entries;
        moves->version = 0;
        moves->valid = focus.history.valid;
        moves->count = focus.history.msafCount;
        // The ring is unrolled so that the host gets the oldest move first. The index may run past
        // the end: with 8 entries and oldest at 10, the copy starts at entry 2 and ends with entry
        // 1.
        std::ranges::rotate_copy(ring, ring.begin() + focus.history.oldest % ring.size(),
                                 moves->updates);
    }
    if (auto* const calibration = block.section<sCIspMetaDataSharedCalibration>()) {
        // A time of 0 tells the host that no calibration has been passed on. The principal point
        // is sent in either case.
        calibration->passedOn = sWordPair::of(cameraCalData ? cameraCalData->passedOn : 0);
        // The coordinates travel as their raw 64 bits, split into word pairs, so nothing is
        // rounded; the host has to put the bits together again.
        for (std::size_t axis = 0; axis < 2; ++axis)
            calibration->principalPoint[axis] =
                sWordPair::of(std::bit_cast<u64>(intrinsicsPPCurrentConfig[axis]));
    }
}
