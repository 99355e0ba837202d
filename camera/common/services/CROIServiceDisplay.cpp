// What is drawn into a frame, and when. How it is drawn is in overlay.cpp.

#include "camera/common/SysUtil.h"
#include "camera/common/services/CROIService.h"
#include "pellum/buffers/CBuffer.h"
#include "pellum/objects/CLogger.h"

namespace {

constexpr float lowest_drawn_gate = -200;

/// A second old or more, or from the future.
bool too_old_to_draw(std::uint64_t timeStamp) {
    return IspTimeCodeGet() - timeStamp >= 1000 * ISP_TIME_CODES_PER_MS;
}

/// The two texts are what the firmware stops with when the buffer has no pixels, or too short rows.
overlay::Canvas canvas_of(CBuffer& buffer, int width, int height, std::size_t xOffset,
                          std::size_t yOffset, const char* noPixels, const char* shortRows) {
    const overlay::Canvas canvas = {static_cast<std::uint8_t*>(buffer.DataPointer(0)),
                                    static_cast<std::uint8_t*>(buffer.DataPointer(1)),
                                    width,
                                    height,
                                    buffer.Stride(0),
                                    static_cast<std::int32_t>(xOffset),
                                    static_cast<std::int32_t>(yOffset)};
    PELLUM_CHECK_TEXT(ASSERT, noPixels, canvas.luma != nullptr);
    PELLUM_CHECK_TEXT(ASSERT, shortRows,
                      canvas.stride >=
                          static_cast<std::size_t>(width) * (canvas.chroma != nullptr ? 1 : 2));
    return canvas;
}

bool passes_aspect_gate(std::int8_t gate, std::size_t width, std::size_t height) {
    const std::size_t limit = std::abs(gate) * height;
    return gate == 0 || (gate < 0 ? 9 * width >= limit : 9 * width <= limit);
}

} // namespace

void CROIService::DrawSettingsSet(std::uint32_t value) {
    const CScopedLock guard(mutex);
    roiDrawMask = value & 0xFFFFF;
    pplMode = value >> 20 & 0xF;
    drawSecondRect = (value >> 24 & 0xF) != 0;
    scale = value >> 28;
}

// --- regions -------------------------------------------------------------------------------------

void CROIService::DrawLatestRect(_eROIIndex roiIndex, CBuffer* buffer, int width, int height,
                                 std::uint32_t ch, std::uint32_t mode, std::uint32_t xOffset,
                                 std::uint32_t yOffset, std::uint32_t frameScale) const {
    PELLUM_CHECK(ASSERT, roiIndex < eROIIndex_MAX);
    PELLUM_MESSAGE(debugLevel_, "CROIService::DrawLatestRect roiDrawMask %d, roiIndex %d",
                   roiDrawMask, roiIndex);
    if ((roiDrawMask >> roiIndex & 1) == 0 || !ModeMatches(mode) || frameScale != scale) {
        PELLUM_MESSAGE(
            debugLevel_,
            "CROIService::DrawLatestRect Skipp drawing Rect, roiDrawMask %d, roiIndex %d",
            roiDrawMask, roiIndex);
        return;
    }
    _sROIInfoNode node;
    if (buffer == nullptr || GetLatest(roiIndex, &node, ch) != 0 || too_old_to_draw(node.timeStamp))
        return;
    PELLUM_MESSAGE(debugLevel_, "Ch %u Frame %u Window %u buffer (%d %d) ", ch, node.frameNo,
                   node.numWindows, width, height);
    DrawWindows(canvas_of(*buffer, width, height, xOffset, yOffset, "NULL != pBuffer",
                          "Stride >= (uint32_t)(width *2)"),
                roiIndex, node);
    buffer->WriteBack();
}

void CROIService::DrawWindows(const overlay::Canvas& canvas, _eROIIndex roiIndex,
                              const _sROIInfoNode& node) const {
    for (unsigned i = 0; i < node.Windows().size(); ++i) {
        const sROIWindow& window = node.windows[i];
        const sFloatRect &rect = window.rect, &face = window.faceRect;
        PELLUM_MESSAGE(debugLevel_, "Win %u: %f %f %f %f \n", i, rect.x, rect.y, rect.width,
                       rect.height);
        if (roiIndex == eROIIndex_Face && debugLevel_ >= 30)
            CLogger::Log("Face %u: %f %f %f %f \n", i, face.x, face.y, face.width, face.height);
        if (window.gateValue < lowest_drawn_gate) continue;
        overlay::DrawRect(canvas, window.color, rect);
        if (drawSecondRect && window.hasSecondRect)
            overlay::DrawRect(canvas, window.secondColor, node.useAltRect ? window.altRect : face);
    }
}

// --- displays ------------------------------------------------------------------------------------

void CROIService::DisplaySetNode(std::size_t ch, eDisplayID id, const sROIDisplayNode& node) {
    PELLUM_CHECK(PRE, id < eDisplayIDMax);
    PELLUM_CHECK(PRE, ch < this->maxChannel);
    const CScopedLock guard(mutex);
    displayNodes[id][ch] = node;
}

void CROIService::DisplayEnable(eDisplayID id, bool enable) {
    PELLUM_CHECK(PRE, id < eDisplayIDMax);
    const std::uint32_t bit = 1u << (firstDisplayBit + id);
    const CScopedLock guard(mutex);
    roiDrawMask = enable ? roiDrawMask | bit : roiDrawMask & ~bit;
}

const char* CROIService::ReasonToSkip(eDisplayID id, std::uint32_t mode,
                                      std::uint32_t frameScale) const {
    if ((roiDrawMask >> (firstDisplayBit + id) & 1) == 0) return "id disabled";
    if (!ModeMatches(mode)) return "pplMode mismatch";
    return frameScale != scale ? "scale mismatch" : nullptr;
}

void CROIService::Display(eDisplayID id, std::size_t ch, CBuffer* buffer, int width, int height,
                          std::uint32_t mode, std::uint32_t xOffset, std::uint32_t yOffset,
                          std::uint32_t frameScale) const {
    PELLUM_CHECK(PRE, id < eDisplayIDMax);
    PELLUM_CHECK(PRE, ch < this->maxChannel);
    const auto skip = [this](const char* why) {
        PELLUM_MESSAGE(debugLevel_, "CROIService::Display skipped drawing (%s)", why);
    };
    if (buffer == nullptr) return skip("null buffer");

    sROIDisplayNode node;
    const char* reason;
    {
        const CScopedLock guard(mutex);
        reason = ReasonToSkip(id, mode, frameScale);
        if (reason == nullptr) node = displayNodes[id][ch];
    }
    PELLUM_MESSAGE(debugLevel_, "CROIService::Display mask=0x%08x id=%d ch=%zu",
                   roiDrawMask >> firstDisplayBit, id, ch);
    if (reason != nullptr) return skip(reason);
    if (node.timeStamp == 0) {
        PELLUM_MESSAGE(debugLevel_, "CROIService::Display node not available for channel %zu", ch);
        return;
    }
    if (too_old_to_draw(node.timeStamp)) return skip("too old");

    PELLUM_MESSAGE(debugLevel_, "CROIService::Display ch=%zu frame=%u #wins=%zu buffer=%dx%d", ch,
                   node.frameNo, node.numBoxes, width, height);
    const overlay::Canvas canvas = canvas_of(*buffer, width, height, xOffset, yOffset, "pBuffer",
                                             "stride >= (uint32_t)(width * 2)");
    for (std::size_t i = 0; i < std::min<std::size_t>(node.numBoxes, std::size(node.boxes)); ++i) {
        const sFloatRect& it = node.boxes[i].rect;
        PELLUM_MESSAGE(debugLevel_, "Box %zu: %f %f %f %f \n", i, it.x, it.y, it.width, it.height);
        overlay::DrawRect(canvas, node.boxes[i].color, it);
    }
    buffer->WriteBack();
}

void CROIService::DisplayAll(std::size_t ch, CBuffer* buffer, int width, int height,
                             std::uint32_t mode, std::uint32_t xOffset, std::uint32_t yOffset,
                             std::uint32_t frameScale) const {
    for (std::uint32_t id = 0; id < eDisplayIDMax; ++id)
        Display(eDisplayID{id}, ch, buffer, width, height, mode, xOffset, yOffset, frameScale);
    SaliencyDisplay(ch, buffer, width, height, mode, xOffset, yOffset);
}

// --- saliency ------------------------------------------------------------------------------------

void CROIService::SaliencyGetNode(std::size_t ch, sROISaliencyNode* pNode) const {
    PELLUM_CHECK(PRE, ch < this->maxChannel);
    PELLUM_CHECK(PRE, pNode != nullptr);
    const CScopedLock guard(mutex);
    *pNode = saliencyNodes[ch];
}

void CROIService::SaliencyDisplay(std::size_t ch, CBuffer* buffer, std::size_t width,
                                  std::size_t height, std::uint32_t mode, std::size_t xOffset,
                                  std::size_t yOffset) const {
    const sSaliencyDisplayCfg settings = saliencyDisplayCfg;
    if (!settings.enable) return;
    const auto skip = [this](const char* why) {
        PELLUM_MESSAGE(debugLevel_, "CROIService::SaliencyDisplay skipped drawing (%s)", why);
    };
    if (buffer == nullptr) return skip("null buffer");
    if (!passes_aspect_gate(settings.aspectGate, width, height)) return;
    if (!ModeMatches(mode)) return skip("pplMode mismatch");
    PELLUM_CHECK(PRE, ch < this->maxChannel);

    const CScopedLock guard(mutex); // while it is drawn: a node is too large for the caller's stack
    const sROISaliencyNode& node = saliencyNodes[ch];
    if (node.timeStamp == 0) {
        PELLUM_MESSAGE(debugLevel_,
                       "CROIService::SaliencyDisplay node not available for channel %zu", ch);
        return;
    }
    if (too_old_to_draw(node.timeStamp)) return skip("too old");
    overlay::DrawSaliency(canvas_of(*buffer, static_cast<int>(width), static_cast<int>(height),
                                    xOffset, yOffset, "yuvBufY != nullptr", "yuvStride != 0"),
                          node, settings);
    buffer->WriteBack();
}
