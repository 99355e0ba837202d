#include "camera/filters/DCN/modules/fd/attention_pre_processor.h"

#include "arch/saturate.h"
#include "camera/filters/DCN/modules/fd/images.h"
#include "camera/filters/DCN/modules/fd/refuse.h"
#include "camera/filters/DCN/modules/fd/turns.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

template <class Integer>
Integer nearest(float value) {
    return arch::saturate<Integer>(std::round(value));
}

constexpr const char* nothing_to_cut = "Null source ROI, or source ROI completely out of bounds!\n";

} // namespace

void FwDetectorCropResizeCfg::SetFactors(float x, float y) {
    constexpr float one = 65536;
    srcStepX = nearest<std::uint32_t>(one / x), srcStepY = nearest<std::uint32_t>(one / y);
    scaleX = nearest<std::uint32_t>(x * one), scaleY = nearest<std::uint32_t>(y * one);
}

bool FwDetectorMtPreProc::start(const FwDetectorMtPreProcConfig& config, SysPlatformId id) {
    if (!fwDetectorIsKnown(id)) return false;
    if (config.netInputMaxValue <= config.netInputMinValue)
        return fwDetectorRefuse("Invalid input range in FwDetectorAdPreProcConfig!\n");
    if (config.params.numBuffers == 0)
        return fwDetectorRefuse("Preprocessing must produce at least 1 buffer!\n");
    m_cfg = config;
    return true;
}

bool FwDetectorMtPreProc::getParams(FwDetectorAdPreProcParams& out) const {
    out = m_cfg.params;
    return true;
}

bool FwDetectorMtPreProc::generateCropResizeMmsCfgs(const sCIspFwDetectorBoundingBox& box,
                                                    bool& useOriginal,
                                                    FwDetectorCropResizeCfg& crop,
                                                    FwDetectorAdPreProcMmsCfg& mms) const {
    constexpr std::uint16_t largest = 4095; // that the statistics see
    if (!(m_cfg.allowAspectRatioChange != 0
              ? generateCropResizeCfg(box, useOriginal, crop)
              : generateCropResizeCfgNoAspectRatioChange(box, useOriginal, crop)))
        return fwDetectorRefuse("AD: generate cropResize config failed\n");
    mms = {crop.dstInitX, crop.dstInitY, crop.dstWidth, crop.dstHeight, 0, largest};
    return true;
}

float FwDetectorMtPreProc::ShareOfSmallCopy() const {
    return static_cast<float>(m_cfg.downImgWidth) / static_cast<float>(m_cfg.origImgWidth);
}

bool FwDetectorMtPreProc::generateCropResizeCfg(const sCIspFwDetectorBoundingBox& box,
                                                bool& useOriginal,
                                                FwDetectorCropResizeCfg& crop) const {
    const FwDetectorFaceSquare square(box);
    float left = std::max(square.x, 0.0f), top = std::max(square.y, 0.0f);
    const float width =
        std::min(square.x + square.side, static_cast<float>(m_cfg.origImgWidth)) - left;
    const float height =
        std::min(square.y + square.side, static_cast<float>(m_cfg.origImgHeight)) - top;
    if (!(width > 0 && height > 0)) return fwDetectorRefuse(nothing_to_cut);

    float fx = static_cast<float>(m_cfg.dstImgWidth) / std::max(width, 1.0f);
    float fy = static_cast<float>(m_cfg.dstImgHeight) / std::max(height, 1.0f);
    if (fx > kFwDetectorMaxFactor || fy > kFwDetectorMaxFactor)
        return fwDetectorRefuse("Scaling factor over 4!\n");
    useOriginal = fx >= kFwDetectorMinFactor && fy >= kFwDetectorMinFactor;
    if (!useOriginal) {
        const float share = ShareOfSmallCopy();
        const auto isPossible = [](float factor) {
            return factor >= kFwDetectorMinFactor && factor <= kFwDetectorMaxFactor;
        };
        fx /= share, fy /= share, left *= share, top *= share;
        if (!isPossible(fx) || !isPossible(fy))
            return fwDetectorRefuse("Scaling factor (%f, %f) out of bounds!\n", double{fx},
                                    double{fy});
    }
    crop.SetFactors(fx, fy);
    crop.srcInitX = nearest<std::int32_t>(left * 8);
    crop.srcInitY = nearest<std::int32_t>(top * 8);
    crop.dstInitX = crop.dstInitY = 0;
    crop.dstWidth = m_cfg.dstImgWidth, crop.dstHeight = m_cfg.dstImgHeight;
    crop.rsModeX = crop.rsModeY = fx > 1 || fy > 1;
    return true;
}

bool FwDetectorMtPreProc::generateCropResizeCfgNoAspectRatioChange(
    const sCIspFwDetectorBoundingBox& box, bool& useOriginal, FwDetectorCropResizeCfg& crop) const {
    FwDetectorFaceSquare square(box);
    float factor = static_cast<float>(m_cfg.dstImgWidth) / std::max(square.side, 1.0f);
    if (factor > kFwDetectorMaxFactor) return fwDetectorRefuse("Scaling factor over 4!\n");
    useOriginal = factor >= kFwDetectorMinFactor;
    if (!useOriginal) {
        const float share = ShareOfSmallCopy();
        factor /= share;
        if (!(factor >= kFwDetectorMinFactor && factor <= kFwDetectorMaxFactor))
            return fwDetectorRefuse("Scaling factor (%f) out of bounds!\n", double{factor});
        square.x *= share, square.y *= share, square.side *= share;
    }
    crop.SetFactors(factor, factor);
    crop.rsModeX = crop.rsModeY = factor > 1;

    /// Along one axis, what lies in the picture.
    struct Axis {
        float first, last, from, side;
        std::uint32_t size;

        Axis(float from, float side, std::uint32_t picture, std::uint32_t size)
            : first(std::max(from, 0.0f)), last(std::min(from + side, static_cast<float>(picture))),
              from(from), side(side), size(size) {}
        std::uint32_t InCrop(float at) const {
            return nearest<std::uint32_t>((at - from) / side * static_cast<float>(size));
        }
        std::uint32_t Begin() const { return InCrop(first); }
        std::uint32_t Size() const {
            const std::uint32_t begin = Begin(), end = std::min(InCrop(last), size);
            return end > begin ? end - begin : 1;
        }
    };
    const bool full = useOriginal;
    const Axis x(square.x, square.side, full ? m_cfg.origImgWidth : m_cfg.downImgWidth,
                 m_cfg.dstImgWidth);
    const Axis y(square.y, square.side, full ? m_cfg.origImgHeight : m_cfg.downImgHeight,
                 m_cfg.dstImgHeight);
    if (!(x.last > x.first && y.last > y.first)) return fwDetectorRefuse(nothing_to_cut);
    crop.srcInitX = nearest<std::int32_t>(x.first * 8);
    crop.srcInitY = nearest<std::int32_t>(y.first * 8);
    crop.dstInitX = x.Begin(), crop.dstInitY = y.Begin();
    if (crop.dstInitX >= m_cfg.dstImgWidth || crop.dstInitY >= m_cfg.dstImgHeight)
        return fwDetectorRefuse("Destination ROI completely out of bounds!\n");
    crop.dstWidth = x.Size(), crop.dstHeight = y.Size();
    return true;
}

void FwDetectorMtPreProc::computeMeanStddev(std::uint32_t count, std::uint64_t sum,
                                            std::uint64_t sumSq, float& mean, float& stddev) {
    constexpr float step = 4; // what the statistics drop
    if (count < 2) {
        mean = count == 0 ? 0 : step * static_cast<float>(sum);
        stddev = 1e-7f;
        return;
    }
    const float average = static_cast<float>(sum) / static_cast<float>(count);
    const float variance =
        static_cast<float>(sumSq) / static_cast<float>(count - 1) - average * average;
    mean = step * average;
    stddev = step * std::sqrt(std::max(variance, 0.0f));
}

void FwDetectorMtPreProc::generateGocParam(float mean, float stddev,
                                           FwDetectorBufferPixelFormatType outputFormat,
                                           FwDetectorAdPreProcGocCfg& goc) const {
    PELLUM_CHECK_TEXT(ASSERT, "Invalid input range in FwDetectorAdPreProcConfig!",
                      m_cfg.netInputMinValue < m_cfg.netInputMaxValue);
    struct Scale {
        std::uint32_t format;
        float full;
        std::uint16_t largest;
    };
    static constexpr Scale scales[] = {{kFwDetectorBufferPixelFormatTypeUInt8, 255, 255},
                                       {kFwDetectorBufferPixelFormatTypeUInt14, 16320, 16383},
                                       {kFwDetectorBufferPixelFormatTypeUInt16, 65280, 65535}};
    const auto scale = std::ranges::find(scales, std::uint32_t{outputFormat}, &Scale::format);
    PELLUM_CHECK_TEXT(ASSERT, "Invalid output format!", scale != std::ranges::end(scales));

    const float range = m_cfg.netInputMaxValue - m_cfg.netInputMinValue;
    goc = {.gain = arch::saturate<std::uint16_t>(scale->full / (range * stddev) * 4096),
           .unused = 0,
           .offsetIn = nearest<std::int32_t>(-mean),
           .offsetOut = nearest<std::int32_t>(-scale->full * m_cfg.netInputMinValue / range),
           .clipMin = 0,
           .clipMax = scale->largest};
}

void FwDetectorMtPreProc::rotateUpright(const FwDetectorBuffer& src,
                                        eCIspFwDetectorFaceOrientation orientation,
                                        const FwDetectorBuffer& dst) const {
    // It comes from the host's section, which may say anything.
    if (orientation == CISP_FW_DETECTOR_FACE_ORIENTATION_UNKNOWN ||
        orientation > CISP_FW_DETECTOR_FACE_ORIENTATION_DOWN)
        return;
    PELLUM_CHECK_TEXT(ASSERT, "Invalid source buffer pixel format!",
                      src.pixelFormat == kFwDetectorBufferPixelFormatTypeUInt16 ||
                          src.pixelFormat == kFwDetectorBufferPixelFormatTypeUInt14);
    PELLUM_CHECK_TEXT(ASSERT, "Invalid destination buffer pixel format!",
                      dst.pixelFormat == src.pixelFormat);
    if (m_cfg.rotateToUpright == 0) orientation = CISP_FW_DETECTOR_FACE_ORIENTATION_UP;

    using Area = FwDetectorArea<std::int32_t>;
    const Area whole{0, 0, static_cast<std::int32_t>(src.width),
                     static_cast<std::int32_t>(src.height)};
    const Area upright = fwDetectorTurnUpright(orientation, whole, whole.width, whole.height);
    PELLUM_CHECK_TEXT(ASSERT, "Incompatible buffer sizes!",
                      dst.width == static_cast<std::uint32_t>(upright.width) &&
                          dst.height == static_cast<std::uint32_t>(upright.height));
    if (src.width == 0 || src.height == 0) return;

    // The source's pixel moves by the same steps for each column and each row.
    const auto from = [&](std::int32_t x, std::int32_t y) {
        const Area it =
            fwDetectorTurnBack(orientation, Area{x, y}, upright.width - 1, upright.height - 1);
        return std::ptrdiff_t{it.y} * src.rowBytes + std::ptrdiff_t{it.x} * 2;
    };
    const std::ptrdiff_t first = from(0, 0), column = from(1, 0) - first, row = from(0, 1) - first;
    const auto* const bytes = static_cast<const std::byte*>(src.data);
    for (std::uint32_t y = 0; y < dst.height; ++y) {
        auto* const to = dst.Row<std::uint16_t>(y);
        const std::ptrdiff_t begin = first + std::ptrdiff_t{y} * row;
        for (std::uint32_t x = 0; x < dst.width; ++x)
            to[x] =
                *reinterpret_cast<const std::uint16_t*>(bytes + begin + std::ptrdiff_t{x} * column);
    }
}
