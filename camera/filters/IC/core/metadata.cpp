// The records of the frames form a chain: each starts as a copy of the one before, but for what its
// rows say held for one frame only.

#include "camera/filters/IC/core/common.h"

#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/records/pipeline/shading_grid.h"

void CImageCaptureAbrin::MetaBufferGet() {
    // An armed frame's record stays until the frame is done: the host hears of it at its start.
    const bool armed = (pCapturedFrame || frameSent) && StreamingMode() != STREAMING_MODE_SIF_DMA;
    HeldBuffer previous = std::move(pMetaDataBuf);
    pMetaDataBufPrev = armed ? previous : HeldBuffer();

    CBufferPool* const pool = buffPool_[CIC_POOL_METADATA];
    pMetaDataBuf = HeldBuffer::From(pool);
    if (!pMetaDataBuf && previous) {
        // Others read the old record from now on. It may also be the one that the pool lacks.
        spareSetting = *currSetting;
        currSetting = &spareSetting;
        previous.Release();
        pMetaDataBuf = HeldBuffer::From(pool);
    }
    if (pool == nullptr)
        PELLUM_ERROR(debugLevel_, "%s: Meta data buffer pool unavailable!\n", NameGet());
    else if (!pMetaDataBuf)
        PELLUM_ERROR(debugLevel_, "%s: Meta data buffer unavailable!\n", NameGet());

    sMetaData& meta = pMetaDataBuf ? *pMetaDataBuf.as<sMetaData>() : spareSetting;
    if (currSetting == nullptr)
        MetaDefaultsSet(meta);
    else if (currSetting != &meta)
        meta = *currSetting;
    currSetting = &meta;
    camera::renew(meta);

    const sSensorModeConfig& mode = SensorConfig();
    const u32 bits = RawPixelCountGet(mode.rawFormat);
    meta.blackLevel = static_cast<u16>(mode.blackLevel << (16 - bits));
    meta.blackLevelRangeGain = ic::range_gain(mode);
    MetaRefresh(meta);
}

void CImageCaptureAbrin::MetaDefaultsSet(sMetaData& meta) {
    constexpr u16 defaultGains[] = {7611, 4096, 4096, 9183}, colourUnity = 16384;
    const sSensorModeConfig& mode = SensorConfig();
    ic::clear(meta);
    meta.valid = 1;
    meta.channel = static_cast<u8>(channel);
    meta.frameRate = mode.maxFps;
    meta.toneMapScale = 1;
    meta.lsGainForWBG = LSC_UNIT_GAIN;
    meta.isSifrOn = IsSifrOn();
    meta.sensorConfigMode = SensorConfigMode(config.index);
    meta.projector.kind = IsInfrared();
    meta.blc.gain = ic::unity;
    meta.af.lensPosition = meta.af.targetPosition = focus.afMultiStepCtrl.startUpPosition;
    for (u16* const gains : {meta.awb.wbGains, meta.awb.gains, meta.awb.normGains})
        std::ranges::copy(defaultGains, gains);
    std::ranges::fill(meta.awb.colorCalGain, colourUnity);

    sAEMetaData& ae = meta.ae;
    ae.integrationTimeUs = start.hostExposureTime != ic::none32 ? start.hostExposureTime : 0;
    ae.exposure = static_cast<u32>(u64{ae.integrationTimeUs} * mode.pixClk / 1'000'000);
    ae.gainAnalog = start.hostAnalogGain != ic::none16 ? start.hostAnalogGain : ic::unity;
    ae.gainSensor = ae.gainDigi = ae.inverseBinningGain = ic::unity;
    ae.vFrameSize = FrameLengthFor(ae.exposure);
    ae.flickerFreq = 60 << 16;
    ae.brightness = ae.sceneBrightness = 180;
    ae.targetBrightness = 200;
    ae.gainFactor = ae.gainFactor32 = ae.ev0Ratio = ae.exposureBias = ic::unity;
    ae.gainCap = 16 * ic::unity;
    ae.hdrRatio = hSensor->HdrRatioGet();
    ae.irMarker = -1;
    ae.exposureBiasId = ae.manualExposureParam = ic::no_tag;
    ae.gainLimit = 1;
    if (start.savedExposureValid) {
        ae = start.savedAE;
        ae.status = 0;
        ae.bracketsTaken = 0;
        // Its light has ended, and who it was for.
        ae.strobePattern = ae.strobeSubMode = ae.probeMode = 0;
        ae.irMarker = -1;
        meta.awb = start.savedAWB;
    }
    std::ranges::copy(meta.awb.gains, meta.wbGains);
}

/// What the filter knows and a command may have changed: for each new record, and again when its
/// frame is prepared.
void CImageCaptureAbrin::MetaRefresh(sMetaData& meta) {
    const sSensorModeConfig& mode = SensorConfig();
    const CPipelineDecimationService* const decimation = CPipelineDecimationService::instance;
    meta.scaleRatio = decimation != nullptr ? decimation->FrameTime(meta.frameRate) : 1;
    meta.binW = mode.binW;
    meta.binH = mode.binH;
    meta.sensorId = static_cast<u32>(hSensor->IDGet());
    meta.skip = framesToSkip > 0;
    meta.format = config.format;
    meta.inputPixelFormat = config.format.pixelFormat;
    meta.rawImageSize = config.rawImageSize;
    if (IsSifrOn()) meta.rawImageSize.height /= 2; // the mode's height is that of both exposures
    meta.onTheFlyStats = StreamingMode() != STREAMING_MODE_SIF_DMA;
    meta.masterCam = sync.statisticsMaster;
    meta.masterCamPreview = meta.tm.bEnqueueFrame = sync.previewMaster;
    meta.syncTag = sync.tag;
    meta.controlROI = zoom.controlROI;
    meta.msFovRatio[0] = zoom.fovScale[0];
    meta.msFovRatio[1] = zoom.inverseFovScale[0];
    meta.afStatConfig = options.afStatConfig;
    meta.vhdrEnable = options.vhdrEnable;
    meta.sbsEnable = options.sbsEnable;
    meta.slin.performStatsBLCInSlin = options.statsUseSlinForBLC;
    meta.irExposureLimitUs = hProjector != nullptr ? hProjector->LongestPulse() : 0;
    // A normalised table leaves a gain over, which those who use the picture and its statistics
    // make up for.
    const auto* const shading = lscBuffer.as<sLensShadingMeta>();
    meta.lsNormGain = meta.statGain =
        shading != nullptr ? shading->profile.layout.normGain : LSC_UNIT_GAIN;
}

void CImageCaptureAbrin::MetaBufferRelease() {
    currSetting = nullptr;
    lscPending = false;
    for (HeldBuffer* const buffer : {&pMetaDataBufPrev, &pMetaDataBuf, &awbBuffer, &lscBuffer,
                                     &lscBufferSent, &ltmBuffer, &currSettingHRLTM, &statOutBuffer0,
                                     &statOutBuffer1, &pHostMetaDataBuf, &pReprocessHostMeta})
        buffer->Release();
}

sMetaData* CImageCaptureAbrin::FrameSetting() const {
    return pMetaDataBufPrev ? pMetaDataBufPrev.as<sMetaData>() : currSetting;
}
