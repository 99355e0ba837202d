// Where in memory a frame goes. The host lends the buffers, so none is taken on trust.

#include "camera/filters/IC/CImageCaptureFiske.h"

#include "camera/filters/IC/core/common.h"
#include "camera/records/capture/stills.h"
#include "camera/records/focus_pixels/SensorDescr.h"

namespace {

// Rows must begin on such a boundary, so it binds the stride as well as the address.
constexpr std::size_t dma_alignment = 64;

// Tells whether plain rows fit into a buffer. The stride must also fit 16 bits, because the DMA
// takes it as such.
bool dma_can_fill(const CBuffer& buffer, std::size_t rowBytes, std::size_t rows) {
    const std::size_t stride = buffer.Stride();
    // The OR keeps any low bit that is set in either number, so one remainder tests both: 0x1000 |
    // 0x820 leaves 0x20, and the buffer is refused.
    return stride >= rowBytes && stride <= 0xFFFF && stride * rows <= buffer.Size() &&
           (reinterpret_cast<std::uintptr_t>(buffer.DataPointer()) | stride) % dma_alignment == 0;
}

/// How much of the second exposure's light is mixed into the highlights of the first.
void highlights_describe(sMetaData& meta, bool keepGain) {
    constexpr ic::u16 gainLimit = 4 * 4096; // the second exposure is a quarter of the first
    sHighResMeta& hr = meta.hr;
    const sAEMetaData& ae = meta.ae;
    hr.whiteLevel = 0xDEFF;
    hr.whiteGain = 1.1479846f;
    hr.blackLevel = meta.blackLevel;
    // Stretches what lies above black to the full range: a black level of 4096 gives 65535 /
    // 61439, about 1.067. The lower bound of 1 avoids a division by zero.
    hr.blackGain = 65535.0f / static_cast<float>(std::max(0xFFFF - hr.blackLevel, 1));
    // Exposure time times gain, for the second exposure. Where it is 0 there is nothing to divide
    // by, and the ratio is set to 63.
    const float second = static_cast<float>(ae.sifrShutter) * ae.sifrAG;
    hr.exposureRatio = second != 0 ? static_cast<float>(ae.exposure) * ae.gainAnalog / second : 63;
    // A ratio of 4 at weight 0.5 gives (3 * 0.5 + 1) * 4096 = 10,240, and at weight 1 it gives
    // 16,384, the limit. A ratio below 1 counts as 1. In a replay the gain comes with the film and
    // must stay.
    if (!keepGain)
        hr.gain = std::min(gainLimit,
                           arch::saturate<ic::u16>(
                               (std::max(hr.exposureRatio - 1, 0.0f) * ae.sifrWeight + 1) * 4096));
    const float gain = std::max<float>(hr.gain, 1);
    // Falls as the gain rises: 0.999 at 4096, about 0.8 at 10,240 and 0.6 at the limit of 16,384.
    // The clamp catches a kept gain that lies outside that range.
    hr.blendWeight =
        std::clamp((gainLimit - gain) / (gainLimit - 4096) * 0.399f + 0.6f, 0.6f, 0.999f);
}

/// Where the phase-detection pixels lie in each exposure: a thumbnail leaves them out.
CSensorInterface::PDMParams PDMGetParams(const CImageSensor& camera, ic::u32 configuration,
                                         ic::u32 exposures, const sBTRect& crop) {
    using ic::u32;
    CSensorInterface::PDMParams params = {};
    PDAF::Sensor sensor = {};
    camera.PDAFInfoGet(configuration, &sensor);
    // Without a description no slot is filled, and the zeroed parameters go back as they are.
    if (sensor.pDescr == nullptr) return params;
    const auto& [area, binX, binY] = sensor.config;
    // The crop counts binned pixels, the layout those of the sensor. With an area that starts at
    // 8, a binning of 2 and a crop at 100 that is 1000 wide, x runs from 208 to 2208.
    const int x = area.start.x + binX * crop.x, y = area.start.y + binY * crop.y;
    PDAF::FocusLayout layout = {};
    PDAF::FocusLayout::Crop(sensor.pDescr->focusLayout, x, y,
                            x + binX * static_cast<int>(crop.width),
                            y + binY * static_cast<int>(crop.height), layout);
    std::size_t used = 0;
    for (u32 exposure = 0; exposure < exposures; ++exposure)
        for (const auto& [type, whole] : layout) {
            // There is a fixed number of slots; grids beyond it are left out.
            if (used == params.size.size()) return params;
            const PDAF::Grid grid = PDAF::Grid::Bin(whole, binX, binY);
            // The exposures lie one below the other: a grid at row 10 of a crop 1500 high is at
            // row 1510 in the second.
            const u32 row = static_cast<u32>(grid.startY) + exposure * crop.height;
            // Bit 0 marks a filled slot, bits 1 and 2 hold the type, and the spacings start at
            // bits 4 and 16. The masks keep a value that is too large from spilling into its
            // neighbour.
            params.parameter[used] = 1 | (type & 3u) << 1 | (grid.spacingX & 0xFFFu) << 4 |
                                     (grid.spacingY & 0x1FFFu) << 16;
            params.position[used] = (grid.startX & 0x1FFFu) | (row & 0x1FFF) << 16;
            params.size[used++] = (grid.countX & 0x7FFu) | (grid.countY & 0x7FFu) << 16;
        }
    return params;
}

} // namespace

// Gives an empty holder if the pool has no buffer or if the one it gave doesn't fit. A buffer that
// is turned down is let go when its holder leaves this function.
HeldBuffer CImageCaptureFiske::RawBufferTake(eCICPool pool, u32 rows) {
    HeldBuffer buffer = HeldBuffer::From(buffPool_[pool]);
    if (!buffer) return buffer;
    // Asked for a height of 1, so this is the length of one row.
    const u64 rowBytes = RawImageBufferSizeGet(
        config.rawWidth, 1, static_cast<eFEPixelFormat>(config.format.pixelFormat),
        static_cast<eFEPixelPackType>(config.format.packType));
    // For compressed frames it is the pool's kind that counts; stride and rows are checked for
    // plain ones.
    if (config.format.compressed ? buffPool_[pool]->IsCompressBufferPool()
                                 : dma_can_fill(*buffer.get(), rowBytes, rows))
        return buffer;
    PELLUM_ERROR(debugLevel_, "%s: rawbuffer size is not big enough", NameGet());
    return {};
}

// Finds a buffer for the next raw frame and programs the DMAs for it. Plain frames try the pool
// RAW first; with fallback, RAW_SIFR may follow, then RAW_1. The result tells whether there is a
// buffer; without one the image DMA is off.
bool CImageCaptureFiske::RawBufferRequest(bool fallback) {
    sMetaData& meta = *currSetting;
    // What the frame before has left must go before a DMA is programmed, or its bits would count
    // as this frame's.
    intCollectDMA = intCollectedDMA = 0;
    sourceDone = false;
    bool firstOnly = IsSifrFrameDisableInDMA();
    // It captures firstOnly by reference, so a later call asks for the rows that are wanted by
    // then. Of 6000 raw rows, 3000 remain if the first exposure is taken alone.
    const auto take = [&](eCICPool pool) {
        return RawBufferTake(pool, config.rawHeight >> firstOnly);
    };
    // Compressed frames skip this pool, so they get a buffer only with fallback.
    pCapturedFrame = config.format.compressed ? HeldBuffer() : take(CIC_POOL_RAW);
    if (!pCapturedFrame && fallback && !firstOnly && IsSifrOn() && options.sifrMode == 1) {
        pCapturedFrame = take(CIC_POOL_RAW_SIFR);
        firstOnly = !pCapturedFrame; // a burst is faster than the few buffers for both come back
    }
    if (!pCapturedFrame && fallback) pCapturedFrame = take(CIC_POOL_RAW_1);
    const u32 rows = config.rawHeight >> firstOnly;
    rawStride = pCapturedFrame ? static_cast<u32>(pCapturedFrame->Stride()) : 0;
    if (pCapturedFrame) {
        StillRequestTake(meta);
        RawDMAProgram(rows);
    } else {
        hDMAOut->Enable(false);
        PELLUM_MESSAGE(debugLevel_, "%s: Raw output buffer unavailable frame=%d.", NameGet(),
                       meta.frameCount);
        if (meta.tm.bFlashCapture) hFSMFlash.PostIfActive(ic::FlashEvent::STROBE_FRAME_LOST);
    }
    CConfigDrv::Instance(nullptr)->DataDestinationConfig(
        Source(), static_cast<eDataDestination>(DATA_DST_VELMO_START + sifIndex), REGISTER_BANK_0);

    const bool second = meta.sifrActive && pCapturedFrame;
    // With the first exposure alone there are no further rows to link to.
    if (second && !firstOnly) SifrBufferLink();
    // A film tells by its gain which of its frames had a second exposure.
    constexpr u16 unity_gain = 4096;
    // A live frame starts from 0 and gets its gain in highlights_describe; a film's gain is needed
    // for the test below.
    if (!IsReplaying()) meta.hr.gain = 0;
    // The request must stay last: it takes a buffer and starts the thumbnail DMA, which is wrong
    // if a condition before it fails. It must also follow RawDMAProgram, which sets intCollectDMA
    // anew, while the request adds a bit to it.
    meta.hr.on = second && (!IsReplaying() || meta.hr.gain > unity_gain) && NonImageBufferRequest();
    // The thumbnail may still be on from an earlier frame.
    if (!meta.hr.on && IsSifrOn()) {
        hSif->ThumbConfig(false, 0, 0, 0, 0, false);
        hThumbDMAOut->Enable(false);
    }
    if (IsReplaying()) ReplayFrameRawInputSetup();
    return static_cast<bool>(pCapturedFrame);
}

void CImageCaptureFiske::RawDMAProgram(u32 rows) {
    void* const data = pCapturedFrame->DataPointer();
    // An assignment, not an OR: the set of DMAs to wait for begins here.
    intCollectDMA = DONE_IMAGE;
    if (IsSifrOn()) hDMAOut->RegionSet(0, 0, config.rawWidth, static_cast<u16>(rows));
    if (!(streams & ic::STREAM_IMAGE)) {
        // The frame is what the link carries beside the image.
        constexpr unsigned chain = 32, writeBandwidth = 127;
        // The smaller of the two, so that the transfer can't run past the buffer.
        const u64 size =
            std::min<u64>(hSensor->NonImageDataMaxSizeGet(config.index), pCapturedFrame->Size());
        hLPDP->SidebandDMAConfig(channel, static_cast<int>(config.index), SIDEBAND_TYPE_0, size,
                                 data, chain, 0, writeBandwidth);
        hLPDP->SidebandDMAEnable(channel, SIDEBAND_TYPE_0, true);
        return hLPDP->SidebandDataGo(channel, static_cast<int>(config.index));
    }
    // For plain frames dma_can_fill has made sure that the stride survives the cast.
    hDMAOut->DMAConfig(data, static_cast<u16>(rawStride), 0, 0);
    hDMAOut->Enable(true);
    PELLUM_TRACE(debugLevel_, " %s: Setup DMA next frame %p, stride = %u", NameGet(), data,
                 rawStride);
    if (!config.format.compressed) return;
    // These belong to the pool and not to the single buffer. The names are bound by position, so
    // their order must follow that of the words.
    const auto [tileMode, headerMode, headerOffset, headerStride, headerSize, dataOffset, dataSize,
                prediction] = pCapturedFrame->Owner()->CompressConfigGet().words;
    hDMAOut->DMACmpConfig(data, static_cast<u32>(dataOffset), static_cast<u32>(dataSize),
                          static_cast<u32>(headerStride));
    hDMAOut->CmpEnable(true);
}

/// In mode 1 few buffers have room for both exposures: they are for stills that need both.
bool CImageCaptureFiske::IsSifrFrameDisableInDMA() const {
    const sMetaData& meta = *currSetting;
    const bool needed = meta.sifrActive && meta.ae.bracketingCapture &&
                        meta.tm.reqCaptureFrameType == CISP_CAPTURE_FRAME_BOTH;
    // Outside mode 1 the answer is false, and the rows of both exposures are kept.
    return IsSifrOn() && options.sifrMode == 1 && !needed;
}

// Proxies start with sizes of 0, as SifrBufferLink gives the real ones with each frame. For
// compressed frames they take over the settings of the pool that the raw buffers come from.
void CImageCaptureFiske::InitSifrBuffer() {
    constexpr std::size_t none[] = {0};
    const CBufferPool* const raw =
        buffPool_[options.sifrMode == 1 ? CIC_POOL_RAW_SIFR : CIC_POOL_RAW_1];
    if (!config.format.compressed) return proxyPool->Configure(1, none, none, none);
    if (raw == nullptr) return CAMERA_REFUSE("%s: compressed frames have no pool", NameGet());
    proxyPool->Configure(1, none, none, none, &raw->CompressConfigGet());
}

/// The second exposure's rows follow those of the first.
void CImageCaptureFiske::SifrBufferLink() {
    // With a stride of 8192 and 6000 raw rows the second exposure starts at 8192 * 3000 =
    // 24,576,000 bytes. A compressed frame can't be cut at such an offset, so its proxy covers the
    // whole buffer.
    const std::size_t stride = rawStride, half = stride * (config.rawHeight / 2);
    const std::size_t offset = config.format.compressed ? 0 : half,
                      size = config.format.compressed ? pCapturedFrame->Size() : half;
    pSifrCapturedFrame = HeldBuffer(
        proxyPool->BufferLink(0, pCapturedFrame.get(), 1, &offset, &size, &stride, &size));
    const sBTRect& region = currSetting->imageDataRegion;
    currSetting->tm.sifrImageSize = {config.rawWidth, static_cast<u16>(config.rawHeight / 2)};
    currSetting->tm.sifrCropSize = {static_cast<u16>(region.width),
                                    static_cast<u16>(region.height)};
}

/// For the thumbnail of the second exposure.
bool CImageCaptureFiske::NonImageBufferRequest() {
    // Checks the sizes first and touches the hardware last, so a false result leaves the
    // thumbnail's blocks as they were; the caller then turns them off.
    sMetaData& meta = *currSetting;
    unsigned int scaleX = 0, scaleY = 0;
    unsigned long unused = 0;
    hSensor->ThumbnailGet(config.index, &scaleX, &scaleY, &unused, &unused);
    const sBTRect& crop = meta.zoom.sensorReadOutCropRect;
    const u32 height = RawHeightGet(crop.height);
    // The zeros are tested first, as the remainder would divide by them. With a scaleY of 4 the
    // height must be a multiple of 8.
    if (scaleX == 0 || scaleY == 0 || crop.height % (2 * scaleY) != 0 ||
        meta.zoom.rawDMASrcCropRect.y != 0)
        return false;
    // The block that looks for hues takes no other sizes.
    const auto fits = [&](const sBTRect& part) {
        // A crop of 4032 x 3024 at a scale of 4 gives 1008 x 756, which fits.
        const u32 width = part.width / scaleX, rows = part.height / scaleY;
        return width % 2 == 0 && width >= 32 && width <= 1536 && rows >= 16 && rows <= 1024;
    };
    if (!fits(crop) || !fits(meta.zoom.rawDMASrcCropRect)) return false;

    sHighResMeta& hr = meta.hr;
    hr.downSampleX = static_cast<u16>(scaleX);
    hr.downSampleY = static_cast<u16>(scaleY);
    hr.input = {static_cast<u16>(crop.width), static_cast<u16>(height)};
    hr.output = {static_cast<u16>(crop.width / scaleX), static_cast<u16>(height / scaleY)};
    pSensorNonImageData = HeldBuffer::From(buffPool_[CIC_POOL_NON_IMAGE]);
    // Thumbnail pixels are unpacked and take two bytes each.
    if (!pSensorNonImageData ||
        !dma_can_fill(*pSensorNonImageData.get(), 2u * hr.output.width, hr.output.height)) {
        PELLUM_WARNING(debugLevel_, "No thumbnail buffer\n");
        // Whoever looks at this holder later must not find a buffer that nothing has filled.
        pSensorNonImageData.Release();
        return false;
    }
    highlights_describe(meta, IsReplaying());

    const auto white = [](u16 gain) {
        // The level at which a channel reaches full scale once its gain is applied: a gain of 8192
        // gives 32,767. Gains below 4096 count as 4096 and give 0xFFFF.
        return static_cast<u16>(0xFFFFu * 4096 / std::max<u32>(gain, 4096));
    };
    u16 levels[] = {0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF},
        gains[] = {white(meta.wbGains[0]), 0xFFFF, 0xFFFF, white(meta.wbGains[3])};
    hSif->PDMSetParams(PDMGetParams(*hSensor, config.index, IsSifrOn() ? 2 : 1, crop));
    hSif->ThumbConfig(true, 0, 0, crop.width, height, true);
    hSif->ThumbDownScaleSet(hr.downSampleX, hr.downSampleY);
    hSif->PreClipSet(levels, gains, 4, height / 2);
    hThumbDMAOut->Config(hr.output.width, hr.output.height, DMA_PIXEL_FORMAT_RAW16,
                         FE_PIXEL_UNPACKED, DMA_COMPAND_NONE);
    hThumbDMAOut->DMAConfig(pSensorNonImageData->DataPointer(),
                            static_cast<u16>(pSensorNonImageData->Stride()), 0, 0);
    hThumbDMAOut->Enable(true);
    // Added to the image's bit: DMACollect now waits for both.
    intCollectDMA |= DONE_THUMBNAIL;
    return true;
}

void CImageCaptureFiske::VisionResizeSetup() {
    constexpr int ticks = 3;
    if (outputPipe_[CIC_OUTPUT_VISIONRES] != nullptr)
        HandShake(CIC_OUTPUT_VISIONRES,
                  {pMetaDataBuf.get(), pHostMetaDataBuf.get(), pCapturedFrame.get()}, ticks,
                  "VisionResizeSetup");
}

void CImageCaptureFiske::SifCompressedSizeProcess(CBuffer* hostMetaData) {
    auto* const output = HostBlock(hostMetaData).section<sCIspMetaDataSharedOutput>();
    if (output == nullptr) return;
    // A plain frame gets 0, so that no older size can be taken for its own.
    output->cmpSizeSif = config.format.compressed ? hDMAOut->DMACmpTileOffsetGet() : 0;
    if (config.format.compressed)
        PELLUM_MESSAGE(debugLevel_, "SIF DMA compressed output: framecount=%u, cmpSizeSif=0x%x\n",
                       clock.frameCount, output->cmpSizeSif);
}
