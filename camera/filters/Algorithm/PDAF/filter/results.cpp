// What the filter tells others after each frame.

#include "arch/saturate.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/bases/post.h"
#include "camera/filters/Algorithm/PDAF/debug/status.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/filters/Algorithm/PDAF/filter/Cameras.h"
#include "camera/records/focus/pdaf_result.h"

#include <cstring>

using PDAF::Cameras, PDAF::Channel, PDAF::Output;

namespace {

// In the order x, y, width, height. A negative start keeps its bits in the unsigned field;
// Camera::take gets it back by reading the words as signed.
void put(const PDAF::Rect& from, std::uint32_t (&to)[4]) {
    const std::int32_t values[] = {from.start.x, from.start.y, from.size.x, from.size.y};
    std::ranges::copy(values, to);
}

/// Its blocks at the end are the channel's own.
void fill(CPDAFResult& to, std::size_t ch, bool mute, const Output& it) {
    using u16 = std::uint16_t;
    to.channel = ch;
    to.status = it.status;
    to.frameNumber = it.frameInfo.frameNumber.low;
    to.rateFactor = it.rateFactor;
    to.focusPos = static_cast<u16>(it.focusPos);
    to.focusPosGoal = static_cast<u16>(it.focusPosGoal);
    to.target = it.target;
    to.levelFloor = static_cast<std::int16_t>(it.levelFloor);
    to.level = static_cast<std::int16_t>(it.level);
    to.controlFlag = it.controlFlag;
    std::ranges::copy(it.outputCurve, to.outputCurve);
    // The buffer comes from a pool and may still hold an earlier result, so even a field without
    // news has to be written.
    std::ranges::fill(to.commandHeader, 0u);
    to.validPercent = static_cast<u16>(it.validPercent);
    to.fixedPercent = static_cast<u16>(it.fixedPercent);
    to.focusStable = it.focusStable;
    to.forcedTrigger = it.forcedTrigger;
    std::ranges::copy(it.searchPositions, to.searchPositions);
    to.searchPosCount = it.searchPosCount;
    to.muteFocusHint = it.muteFocusHint || mute;
    to.marginal = it.marginal;
    const PDAF::InFocusRoi& roi = it.inFocusRoi;
    to.inFocusRoi.roiType = static_cast<std::uint32_t>(roi.roiType);
    to.inFocusRoi.window = static_cast<std::uint32_t>(roi.reserved);
    put(roi.roi, to.inFocusRoi.roi);
    put(roi.inFocus, to.inFocusRoi.inFocus);
    put(roi.spare, to.inFocusRoi.spare);
}

/// A result without data, for a camera whose leader has none. A lock then goes by a search, which
/// nothing else asks for.
void withdraw(Output& it, bool locks) {
    it.status = PDAF::Status::NO_DATA;
    it.validPercent = it.fixedPercent = 0;
    // The goal becomes the present position, so that no move is left to make.
    it.focusPosGoal = it.focusPos;
    it.focusStable = it.available = false;
    // Clears the trigger unless the request locks; it can't set one that wasn't there.
    it.forcedTrigger &= locks;
    it.inFocusRoi.inFocus = it.inFocusRoi.spare = {};
}

} // namespace

void CPDAF::postOutput(std::size_t ch) {
    using enum PDAFMultiCamBehavior;
    // In these two behaviours one call posts for every enabled camera, and ch is of no account.
    if (cameras_->behavior() == ALL || cameras_->behavior() == WIDE_MASTER)
        return postOutputMultiCam();
    Channel& channel = *cameras_->at(ch);
    // A multi-camera post may have left this set. It is written ahead of getOutput here, as in
    // postOutputMultiCam.
    channel.controller.forced = false;
    const Output output = channel.getOutput();
    postOutputToCAF(ch, false, output);
    cameras_->showRegions(ch, output);
}

void CPDAF::postOutputMultiCam() {
    // One verdict for the whole round, so that the results of the cameras don't contradict each
    // other.
    const Cameras::Verdict verdict = cameras_->judge();
    for (std::size_t ch = 0; ch < Cameras::count; ++ch) {
        Channel* const channel = cameras_->at(ch);
        if (channel == nullptr || !channel->enabled()) continue;
        channel->controller.forced = verdict.leaderUnavailable;
        Output output = channel->getOutput();
        // Alters this copy alone, not the output that the channel keeps.
        if (verdict.leaderUnavailable) withdraw(output, channel->request().lock != 0);
        postOutputToCAF(ch, ch == TELE_CAM_CH && verdict.mutesSecond, output);
        cameras_->showRegions(ch, output);
    }
}

// Builds one result in a pool buffer: fill writes the plain fields, then come the channel's
// request, debug record, focus map and window. A missing pipe, an empty pool or a buffer that is
// too small ends it without a post.
void CPDAF::postOutputToCAF(std::size_t ch, bool mute, const Output& output) {
    CPipe* const pipe = outputPipe_[out_.index(ch, 0, CPDAF_OUTPUT_PIN_TO_CAF)];
    if (pipe == nullptr) return;
    const HeldBuffer buffer =
        HeldBuffer::From(buffPool_[pools_.index(ch, 0, CPDAF_BUFFERPOOL_PDAFMETADATA)]);
    if (!buffer || buffer->Size() < CPDAFResult::payloadSize) return;
    auto& result = *static_cast<CPDAFResult*>(buffer->DataPointer());
    fill(result, ch, mute, output);
    const Channel& channel = *cameras_->at(ch);
    result.focusNow = channel.request();
    // Without a debug record just its version is zeroed. The bytes behind it may be from an
    // earlier result, so a reader must look at the version first.
    if (const PDAF::Debug::Metadata* const debug = channel.getDebug())
        std::memcpy(result.debug, debug, sizeof(result.debug));
    else
        std::memset(result.debug, 0, sizeof(debug->version));
    const PDAF::FocusMap& map = channel.focusMap();
    // An invalid map is marked by a zero in the first element and the rest is left as it was, so a
    // reader must check valid before the entries.
    if (map.valid != 0)
        std::memcpy(result.focusMap, &map, sizeof(result.focusMap));
    else
        result.focusMap[0] = 0;
    put(channel.afeWindow(), result.afeWindow);
    result.afeVerticalMode = channel.afeVerticalModeWanted();
    if ((cameras_->logging & Cameras::LOG_POSTED_RESULTS) != 0)
        PDAF::PrintStatus("CAF", ch, output, false);
    // Follows the last write to the result; a field set after this line might not reach the
    // reader.
    buffer->WriteBack();
    // A focus filter that doesn't keep up gets the next one.
    camera::post_buffers(pipe, deliveredMessages_, {buffer.get()});
}

// The window travels inside the message itself, so this needs no pool buffer and can't fail for
// want of one.
void CPDAF::OutputAFEProc(std::size_t ch) {
    CPipe* const pipe = outputPipe_[out_.index(ch, 0, CPDAF_OUTPUT_PIN_AFE)];
    if (pipe == nullptr) return;
    const Channel& channel = *cameras_->at(ch);
    const auto& [start, size] = channel.afeWindow();
    const sPDAFWindow window = {start.x, start.y, size.x, size.y, channel.afeVerticalModeWanted()};
    pellumMsg message = {};
    // Shares its count with the results that postOutputToCAF posts, so the numbers on this pipe
    // may have gaps.
    message.header = pellumMsgHeader(pellumMsgKind::data, deliveredMessages_++, sizeof(window));
    std::memcpy(message.data.bytes, &window, sizeof(window));
    pipe->Post(&message, 0);
}
