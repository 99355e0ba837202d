#include "camera/filters/AICam/CAICamMetaKesto1.h"

#include "arch/round_up.h"
#include "arch/saturate.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "camera/records/metadata.h"
#include "pellum/objects/CLogger.h"

#include <cstring>

namespace {

using arch::saturate;

/// What the faces are told in: the picture that the host gets.
struct Output {
    Output(std::size_t channel, std::uint32_t frame)
        : ch(static_cast<std::uint8_t>(channel)), frameNo(frame) {
        if (windows != nullptr)
            size = *windows->ProcWindowOutputSizeGet(ch, PROC_WINDOW_SIZE_ALGO, frame);
        scale = std::max(float(size.width) * (1.0f / kAICamV1DetInputWidth),
                         float(size.height) * (1.0f / kAICamV1DetInputHeight));
    }
    /// As fractions of the raw frame.
    sFloatRect InRaw(const sBTRect& it) const {
        if (windows == nullptr) return {};
        sBTRect raw = {};
        sFloatRect fractions = {};
        windows->MapAbsoluteRect(ch, DOMAIN_ALGO, DOMAIN_SENSOR, &it, &raw, frameNo, false);
        windows->NormalizeRawRect(ch, &raw, &fractions, frameNo);
        return fractions;
    }

    const CProcWindowService* const windows = CProcWindowService::instance;
    const std::uint8_t ch;
    const std::uint32_t frameNo;
    sProcWindowSize size = {};
    float scale = 0;
};

AcV1Rect from_zero(AcV1Rect it) {
    it.x = std::max(it.x, 0.0f);
    it.y = std::max(it.y, 0.0f);
    return it;
}

sCIspKestoRect scaled(const AcV1Rect& it, float scale) {
    const auto whole = [scale](float value) { return saturate<std::int32_t>(value * scale); };
    return {whole(it.x), whole(it.y), whole(it.width), whole(it.height)};
}

sCIspKestoNormalized in_thousandths(const sFloatRect& it) {
    const auto whole = [](float value) { return saturate<std::int16_t>(value * 1000.0f); };
    return {whole(it.x), whole(it.y), whole(it.width), whole(it.height)};
}

/// The pictures are large, so the register DMA copies them.
/// The rows lie `stride` bytes apart, and then `packed`: the buffers may be those of larger
/// pictures.
void copy_plane(std::byte* to, std::uint64_t from, std::uint32_t rows, std::uint32_t stride,
                std::uint32_t packed) {
    if (CPIODMA::pInstance2 == nullptr) return;
    const std::uint32_t pieces = stride == packed ? 1 : rows, piece = packed * (rows / pieces);
    for (std::uint32_t i = 0; i < pieces; ++i, from += stride, to += packed)
        CPIODMA::pInstance2->Memcpy(from, reinterpret_cast<std::uintptr_t>(to), piece / 4, nullptr,
                                    nullptr, false, false, true);
}

} // namespace

void CAICamMetaKesto1::Initialize(const sMetaData& meta, int level) {
    fdMeta.Release();
    timeStamp_ = meta.timestamp;
    frameNumber_ = meta.frameCount;
    dbgLevel = level;
}

int CAICamMetaKesto1::AcquireKestoMeta(CBufferPool* pool, bool wantsDebug) {
    hasDebugData_ = false;
    fdMeta = HeldBuffer::From(pool);
    if (fdMeta.as<sCIspKestoResults>() == nullptr) {
        fdMeta.Release();
        return -1;
    }
    if (dbgLevel >= 30)
        CLogger::Debug("MSG: ", nullptr, 0, "fdMeta acquire %p size %zu",
                       static_cast<void*>(fdMeta.get()), fdMeta->Size());
    std::memset(static_cast<void*>(results()), 0, sizeof(sCIspKestoResults));
    hasDebugData_ = wantsDebug && fdMeta->Size() >= kesto::size_with_debug_data;
    if (!hasDebugData_) return 0;
    results()->dbgDataOffset = sizeof(sCIspKestoResults);
    *debug() = kesto::debug_layout;
    auto& stages = *DebugSection<sCIspKestoDebugAcResult>(KESTO_DEBUG_AC_RESULT);
    std::memset(stages.isWritten, 0, sizeof(stages.isWritten));
    return 0;
}

int CAICamMetaKesto1::WriteResult(const AcV1Result& found, sCIspFDProcMsgExtraInfo& extra,
                                  std::size_t channel) {
    if (!fdMeta) {
        PELLUM_WARNING(dbgLevel, "invalid fdMeta buffer, skip reporting");
        return -1;
    }
    const Output output(channel, frameNumber_);
    sCIspKestoResults& to = *results();
    to.version = sCIspKestoResults::thisVersion;
    to.frameNumber = frameNumber_;
    to.timeStamp = timeStamp_;
    to.outputWidth = output.size.width;
    to.outputHeight = output.size.height;
    to.constant28 = 3300;
    to.constant32 = 0xFFFFFFFF;
    to.scale = output.scale;
    PELLUM_CHECK_TEXT(ASSERT, "results.numObjects<= CISP_AC_V1_MAX_RESULT_OBJECTS",
                      found.numObjects <= CISP_AC_V1_MAX_RESULT_OBJECTS);

    std::uint32_t numFaces = 0;
    for (std::size_t i = 0; i < found.numObjects; ++i) {
        const AcV1Object& it = found.objects[i];
        if (it.type != kAcV1Type_Face) continue;
        to.hasEyeData |= it.hasEyeData != 0;
        to.hasBlinkData |= it.hasBlinkData != 0;
        to.hasSmileData |= it.hasSmileData != 0;
        to.isCarriedOver[i] = it.isCarriedOver;
        const AcV1Rect rects[] = {from_zero({it.x, it.y, it.width, it.height}),
                                  from_zero(it.eyeRectLeft), from_zero(it.eyeRectRight)};
        sCIspKestoFace& face = to.faces[numFaces++];
        sCIspKestoRect* const places[] = {&face.face, &face.leftEye, &face.rightEye};
        for (std::size_t n = 0; n < std::size(rects); ++n) {
            const auto [x, y, width, height] = *places[n] = scaled(rects[n], output.scale);
            face.normalized[n] =
                in_thousandths(output.InRaw({x, y, static_cast<std::uint32_t>(std::max(width, 0)),
                                             static_cast<std::uint32_t>(std::max(height, 0))}));
        }
        face.present = 1;
        face.smile = static_cast<std::int16_t>(it.smile);
        face.blink = static_cast<std::int32_t>(
            (std::int64_t{std::int32_t(it.blinkLeft)} + std::int32_t(it.blinkRight)) / 2);
        face.blinkLeft = it.blinkLeft;
        face.blinkRight = it.blinkRight;
        face.roll = it.roll;
        face.yaw = it.yaw;
        face.confidence = it.confidence;
        face.id = it.id;
        if (dbgLevel >= 200)
            CLogger::Debug("MSG: ", nullptr, 0, "Face[%d] %d %d %d %d %d", numFaces - 1,
                           face.face.x, face.face.y, face.face.width, face.face.height,
                           face.confidence);
    }
    std::memcpy(to.unscaledFaces, to.faces, sizeof(to.faces));
    for (std::size_t i = 0; i < found.numObjects; ++i) {
        const AcV1Object& it = found.objects[i];
        sCIspKestoFace& face = to.unscaledFaces[i];
        face.face = scaled(from_zero({it.x, it.y, it.width, it.height}), 1);
        face.leftEye = scaled(from_zero(it.eyeRectLeft), 1);
        face.rightEye = scaled(from_zero(it.eyeRectRight), 1);
    }
    std::memcpy(to.modelInfo, &found, sizeof(to.modelInfo));
    to.numFaces = numFaces;
    extra = {frameNumber_, output.size.width, output.size.height, numFaces};
    return 0;
}

void CAICamMetaKesto1::ReportROI(const AcV1Result& found, std::size_t channel) {
    constexpr _eColor kind = 2;
    const Output output(channel, frameNumber_);
    node_ = {};
    node_.chId = node_.ch = static_cast<std::uint32_t>(channel);
    node_.frameNo = frameNumber_;
    node_.timeStamp = timeStamp_;
    node_.primaryWindow = ROI_NO_WINDOW;
    const float outWidth = float(output.size.width), outHeight = float(output.size.height);
    float largest = 0;
    for (const AcV1Object& it : found.Objects()) {
        if (it.type != kAcV1Type_Face || node_.numWindows == ROI_WINDOW_TOT) continue;
        constexpr float mostX = kAICamV1DetInputWidth, mostY = kAICamV1DetInputHeight;
        const float x = std::clamp(it.x, 0.0f, mostX), y = std::clamp(it.y, 0.0f, mostY);
        const auto [left, top, width, height] =
            scaled({x, y, std::max(std::min(it.width - 1, mostX - x), 0.0f),
                    std::max(std::min(it.height - 1, mostY - y), 0.0f)},
                   output.scale);
        if (float(left) >= outWidth || float(top) >= outHeight) continue;
        const sBTRect rect = {left, top, std::min(std::uint32_t(width), output.size.width - left),
                              std::min(std::uint32_t(height), output.size.height - top)};
        const sFloatRect inRaw = output.InRaw(rect);
        if (!(inRaw.x <= 1 && inRaw.y <= 1)) continue;

        if (const float area = float(rect.width) * float(rect.height); area > largest) {
            largest = area;
            node_.primaryWindow = node_.numWindows;
        }
        sROIWindow& window = node_.windows[node_.numWindows++];
        window.id = it.id;
        window.rect = inRaw;
        window.faceRect = {float(rect.x) / outWidth, float(rect.y) / outHeight,
                           float(rect.width) / outWidth, float(rect.height) / outHeight};
        window.producerFlags[0] = window.producerFlags[1] = 1;
        window.hasSecondRect = 1;
        window.gateValue = float(it.confidence);
        window.color = kind;
    }
    if (dbgLevel >= 45 && node_.primaryWindow == ROI_NO_WINDOW) {
        CLogger::Debug("MSG: ", nullptr, 0, "ROI: fr %d num %d <no frontal faces>", frameNumber_,
                       node_.numWindows);
    } else if (dbgLevel >= 45) {
        const auto& [x, y, width, height] = node_.windows[node_.primaryWindow].rect;
        CLogger::Debug("MSG: ", nullptr, 0, "ROI: fr %d num %d Face[%d] (%.3f %.3f %.3f %.3f)",
                       frameNumber_, node_.numWindows, node_.primaryWindow, double{x}, double{y},
                       double{width}, double{height});
    }
    if (CROIService::instance != nullptr) CROIService::instance->AddROI(eROIIndex_Face, &node_);
}

void CAICamMetaKesto1::SaveResult(const AcV1Result& result, eKestoAcResult stage) {
    auto* const to = DebugSection<sCIspKestoDebugAcResult>(KESTO_DEBUG_AC_RESULT);
    if (to == nullptr) return;
    to->isWritten[stage] = 1;
    std::memcpy(to->results[stage], &result, sizeof(result));
}

int CAICamMetaKesto1::WriteReplayData(const AcV1FrameInput& input) {
    if (!hasDebugData_) return -1;
    const AcV1InputPyramidInfo& pyr = input.pyr;
    for (std::uint32_t l = 0; l < AcV1FrameInput::numLevels; ++l) {
        const sKestoPyramidRoom& room = kesto_pyramid_rooms[l];
        auto* const block = DebugSection<std::byte>(static_cast<eKestoDebugSection>(l));
        const std::uint32_t width = pyr.widths[l], height = pyr.heights[l],
                            chromaHeight = (height + 1) / 2;
        const auto& [luma, chroma] = pyr.strides[l];
        const auto packed = [row = width * (1 + pyr.format)](std::uint32_t stride) {
            return std::min(stride, static_cast<std::uint32_t>(arch::round_up(row, 64)));
        };
        if (packed(luma) * height > room.luma || packed(chroma) * chromaHeight > room.chroma)
            return -1; // a larger preview than it is for
        const sCIspKestoPyramidHeader header = {{width, height, packed(luma), 0},
                                                {width, chromaHeight, packed(chroma), 0}};
        std::memcpy(block + room.luma + room.chroma, &header, sizeof(header));
        copy_plane(block, input.luma[l].address, height, luma, packed(luma));
        copy_plane(block + room.luma, input.chroma[l].address, chromaHeight, chroma,
                   packed(chroma));
    }
    debug()->version = 1;
    return 0;
}
