// What the networks get to see.

#include "camera/common/CDebugUtility.h"
#include "camera/common/SysUtil.h"
#include "camera/filters/DCN/attention/Resource.h"
#include "camera/filters/DCN/detector_logs.h"
#include "camera/filters/DCN/network_samples.h"
#include "camera/records/metadata.h"

namespace {

constexpr std::uint32_t size = CropPipe::size;

constexpr std::uint32_t raw_width = 1104, raw_height = 1312;

/// No data: the buffer can't have the picture. In some of the sensor's modes, rows that tell of the
/// frame lie in front of it.
sCIspBuffer raw_picture(const CBuffer& buffer, const sMetaData& meta) {
    const bool isPacked = meta.format.packType == FE_PIXEL_PACKED;
    const std::size_t stride = buffer.Stride(), row = isPacked ? raw_width * 5 / 4 : raw_width * 2;
    const std::size_t first = static_cast<std::uint32_t>(meta.imageDataRegion.y);
    if (stride < row || stride % 64 != 0 || stride > UINT16_MAX ||
        reinterpret_cast<std::uintptr_t>(buffer.DataPointer()) % 64 != 0 ||
        buffer.Size() < (first + raw_height) * stride)
        return {};
    return {static_cast<std::byte*>(buffer.DataPointer()) + first * stride,
            1,
            raw_width,
            raw_height,
            static_cast<std::uint32_t>(stride),
            isPacked ? CropPipe::raw10_packed : std::uint16_t{CISP_INPUT_FORMAT_RAW14}};
}

sCIspBuffer small_picture(const DcnFrame& frame) {
    return {const_cast<std::byte*>(frame.small_picture()),
            1,
            DcnFrame::width,
            DcnFrame::height,
            DcnFrame::stride,
            CISP_INPUT_FORMAT_RAW14};
}

/// What the ISP would measure in a window, as it sees the values.
sCIspVisPipeMMSResult measure(const FwDetectorBuffer& crop, const FwDetectorAdPreProcMmsCfg& it) {
    sCIspVisPipeMMSResult found = {};
    for (std::uint32_t y = it.y; y < it.y + it.height; ++y)
        for (std::uint32_t x = it.x; x < it.x + it.width; ++x) {
            const std::uint32_t value = crop.At<const std::uint16_t>(x, y) >> 2;
            if (value < it.minValue || value > it.maxValue) continue;
            ++found.count;
            found.sum += value;
            found.sumsq += value * value;
        }
    return found;
}

/// Gain, offsets and clips.
std::uint8_t adjusted(std::uint16_t value, const FwDetectorAdPreProcGocCfg& goc) {
    const std::int64_t product = (std::int64_t{goc.offsetIn} + value) * goc.gain;
    const std::int64_t out = goc.offsetOut + ((product + 2048) >> 12);
    return static_cast<std::uint8_t>(
        std::max<std::int64_t>(std::min<std::int64_t>(out, goc.clipMax), goc.clipMin));
}

/// A 14-bit pixel as the obstruction network sees it.
constexpr std::uint8_t obstruction_pixel(std::uint16_t it) {
    return it >= 16384 ? 255 : static_cast<std::uint8_t>(it >> 6);
}
static_assert(obstruction_pixel(16383) == 255 && obstruction_pixel(64) == 1 &&
              obstruction_pixel(63) == 0);

void save(const char* format, const void* from, std::size_t bytes, const DcnFrame& frame) {
    const CDcnKVZMetaManager meta(frame);
    CDebugUtility::saveDebugFile(from, bytes, format,
                                 static_cast<unsigned long long>(meta.outputPathUUID()),
                                 static_cast<int>(meta.frameId()));
}

} // namespace

/// False: there is no face, or it can't be cut out.
bool CDcnAttnFiske::PreProcessor(Context& ctx) {
    Resource& it = *pRes;
    FwDetectorMtPreProc& adPre = Detectors().adPre;
    const std::uint64_t start = IspTimeCodeGet();
    it.profile.startNode(PROFILE_AD_PRE, "AD PRE");
    if (!ctx.hasFace) {
        PELLUM_MESSAGE(debugLevel_, "Attention: no valid face found\n");
        return false;
    }
    bool useOriginal = false;
    FwDetectorCropResizeCfg piece = {};
    FwDetectorAdPreProcMmsCfg window = {};
    if (!adPre.generateCropResizeMmsCfgs(ctx.face.boundingBox, useOriginal, piece, window)) {
        PELLUM_MESSAGE(debugLevel_, "FwDetectorAdPreProc::generateCropResizeParam failed!\n");
        return false;
    }
    const sMetaData& meta = *ctx.frame.meta();
    const sCIspBuffer source = useOriginal ? raw_picture(*ctx.frame.refs[DcnFrame::RAW].get(), meta)
                                           : small_picture(ctx.frame);
    if (debugLevel_ >= 40)
        CLogger::Debug("MSG: ", nullptr, 0, "Attention: PixFmt %d packType %d, rawInputFmt %d",
                       meta.format.pixelFormat, meta.format.packType, source.format);
    if (source.data == nullptr) {
        PELLUM_ERROR(debugLevel_, "AD: frame %d has no picture of that size", ctx.frameId);
        return false;
    }

    it.profile.startNode(PROFILE_AD_CROP, "AD Crop");
    const bool evensOut = useOriginal && !pCb->isPdpOff;
    it.cropPipe.SetFocusPixels(evensOut ? reinterpret_cast<const PDAF::ISP::PDP*>(meta.pdpPreset)
                                        : nullptr,
                               static_cast<std::int16_t>(meta.blackLevel));
    sCIspVisPipeMMSResult measured = {};
    it.cropPipe.Cut(source, piece, &window, &measured);
    it.profile.stopNode(PROFILE_AD_CROP);
    const FwDetectorBuffer crop = it.cropPipe.Crop();
    if (pCb->testAttention) {
        KvzAttnAlgoContainer::SampleCrop(crop);
        measured = measure(crop, window);
    }
    if (debugLevel_ >= 40)
        CLogger::Debug("MSG: ", nullptr, 0, "MMS %s: count %d sum %llu sumSq %llu",
                       pCb->testAttention ? "SW" : "Hw", measured.count,
                       static_cast<unsigned long long>(measured.sum),
                       static_cast<unsigned long long>(measured.sumsq));
    if (pCb->saveIntermediate)
        save("FD-%llu/ad-resout-%03d.raw", crop.data, crop.Size(), ctx.frame);

    float mean, stddev;
    FwDetectorAdPreProcGocCfg goc;
    adPre.computeMeanStddev(measured.count, measured.sum, measured.sumsq, mean, stddev);
    adPre.generateGocParam(mean, stddev, kFwDetectorBufferPixelFormatTypeUInt8, goc);
    PELLUM_MESSAGE(debugLevel_, "AD: mean: %f, stddev %f", double{mean}, double{stddev});
    FwDetectorBuffer upright = crop;
    upright.data = it.upright;
    adPre.rotateUpright(crop, ctx.face.orientation, upright);
    {
        const NeuralLink::Use use(it.link);
        if (!use) return false;
        const CachedView picture(ctx.inputs[LANDMARKS_NET], KvzAttnAlgoContainer::input_bytes),
            copy(ctx.inputs[ATTENTION_NET], KvzAttnAlgoContainer::input_bytes);
        auto* const to = reinterpret_cast<std::uint8_t*>(picture.address);
        std::transform(&it.upright[0][0], &it.upright[0][0] + size * size, to,
                       [&goc](std::uint16_t value) { return adjusted(value, goc); });
        if (pCb->testAttention) {
            CLogger::Print("%s AD GOC Output (Net Input) Verification\n",
                           detector_verdict(KvzAttnAlgoContainer::verifyNetInput(to)));
            std::ranges::copy(network_samples::attention_input(), reinterpret_cast<std::byte*>(to));
        }
        Detectors().setNetInputs(reinterpret_cast<void*>(copy.address), to);
    }
    it.profile.stopNode(PROFILE_AD_PRE);
    pCb->preparationTime += IspTimeCodeGet() - start;
    return true;
}

bool CDcnAttnFiske::OdPreProcessor(Context& ctx) {
    Resource& it = *pRes;
    FwDetectorCropResizeCfg piece = {};
    const sCIspBuffer source = small_picture(ctx.frame);
    it.profile.startNode(PROFILE_OD_PRE, "OD PRE");
    if (source.data == nullptr || !Detectors().odPre.process(piece)) {
        PELLUM_ERROR(debugLevel_, "FwDetectorOdPreProc::process failed!\n");
        return false;
    }
    it.profile.stopNode(PROFILE_OD_PRE);
    it.profile.startNode(PROFILE_OD_CROP, "OD CROP");
    it.cropPipe.SetFocusPixels(nullptr, 0);
    it.cropPipe.Cut(source, piece);
    it.profile.stopNode(PROFILE_OD_CROP);

    it.profile.startNode(PROFILE_OD_SHIFT, "OD SHIFT");
    const NeuralLink::Use use(it.link);
    if (!use) return false;
    const CachedView input(ctx.inputs[0], size * size);
    auto* const to = reinterpret_cast<std::uint8_t*>(input.address);
    const FwDetectorBuffer crop = it.cropPipe.Crop();
    const auto* const from = static_cast<const std::uint16_t*>(crop.data);
    std::transform(from, from + size * size, to, obstruction_pixel);
    if (pCb->testObstruction)
        std::ranges::copy(network_samples::obstruction_input(), reinterpret_cast<std::byte*>(to));
    it.profile.stopNode(PROFILE_OD_SHIFT);
    if (pCb->saveIntermediate) {
        save("FD-%llu/od-resout-%03d.raw", crop.data, crop.Size(), ctx.frame);
        save("FD-%llu/od-netin-%03d.raw", to, size * size, ctx.frame);
    }
    return true;
}
