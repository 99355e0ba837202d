/*
 * Keeps the latest frames in a fixed array, packed from index 0 with the oldest first, and picks
 * one by sharpness or by time. Filing into a full history pushes the oldest out; with a depth of 1
 * the held frame and the new one are compared first, and the loser is handed back. Sharpness is
 * the focus sum times a weight for age. Descriptors move in and out whole, so whoever receives an
 * evicted one holds its buffers.
 */
#include "camera/filters/TimeMachine/FrameHistory.h"

#include "pellum/check.h"

#include <algorithm>

namespace {

/// Below this exposure a shaking hand blurs nothing, and the newest frame is as good as any.
constexpr std::uint32_t steady_exposure_us = 10000;

// Sums unsigned so that overflow wraps, then scales down: a sum of 4096 with afStatConfig 0 and
// scaleMode 1 is shifted by 3, giving 512.
std::int64_t focus_score(const sMetaData& meta) {
    std::uint64_t sum = 0;
    for (const std::int64_t window : meta.af.windowScores)
        sum += static_cast<std::uint64_t>(window);
    const int scale = meta.af.scaleMode == 1 || meta.af.scaleMode == 2 ? meta.af.scaleMode : 0;
    return static_cast<std::int64_t>(sum) >> ((meta.afStatConfig == 0 ? 2 : 0) + scale);
}

/// A frame that is held by itself loses weight with each fifteenth of a second.
float staleness_weight(const sFrameDescriptor& frame) {
    constexpr float weights[] = {1.0f, 0.95f, 0.85f, 0.75f};
    const std::uint32_t rate = frame.metadata().frameRate;
    // At a rate of 7680 two wins make one step: keepCount 2 gives age 1 and weight 0.95, while 8
    // gives age 4, past the table, so weight 0.
    const std::uint64_t age = rate != 0 ? std::uint64_t{frame.keepCount} * 3840 / rate : frame.keepCount;
    return age < std::size(weights) ? weights[age] : 0;
}

} // namespace

std::size_t PickBestTimeMachineFrame(std::span<const sFrameDescriptor* const> frames,
                                     std::size_t depth) {
    constexpr float weights[] = {1.0f, 0.95f, 0.85f, 0.85f, 0.85f, 0.85f, 0.85f};
    const std::size_t count = frames.size();
    PELLUM_CHECK_TEXT(ASSERT, "count <= ( sizeof( weights ) / sizeof( float ) )",
                      count <= std::size(weights));
    const std::size_t newest = count - 1;
    if (frames[newest]->metadata().ae.integrationTimeUs < steady_exposure_us) return newest;

    std::size_t best = newest;
    float best_score = 0;
    for (std::size_t i = 0; i < count; ++i) {
        const float weight = depth >= 2 ? weights[newest - i] : staleness_weight(*frames[i]);
        const float score = weight * static_cast<float>(focus_score(frames[i]->metadata()));
        // Strictly greater, so the older frame wins a tie, and the newest stays if no score is
        // above 0.
        if (score > best_score) {
            best = i;
            best_score = score;
        }
    }
    return best;
}

sFrameDescriptor FrameHistory::File(sFrameDescriptor frame, std::size_t depth, bool forceFifo) {
    // One call evicts at most one frame, so a longer history would not shrink to a smaller depth
    // here; CmdDepthSet flushes first.
    sFrameDescriptor evicted = size_ >= depth ? TakeOldest() : sFrameDescriptor{};
    if (evicted && depth == 1 && !forceFifo) {
        ++evicted.keepCount;
        const sFrameDescriptor* const rivals[] = {&evicted, &frame};
        if (PickBestTimeMachineFrame(rivals, depth) == 0) std::swap(evicted, frame);
    }
    frames_[size_++] = std::move(frame);
    return evicted;
}

sFrameDescriptor FrameHistory::TakeOldest() {
    if (size_ == 0) return {};
    sFrameDescriptor oldest = std::move(frames_[0]);
    std::move(frames_.begin() + 1, frames_.begin() + size_, frames_.begin());
    --size_;
    return oldest;
}

void FrameHistory::Flush() {
    std::fill_n(frames_.begin(), std::exchange(size_, 0), sFrameDescriptor{});
}

std::optional<std::size_t> FrameHistory::Pick(std::uint32_t frameSelectionType,
                                              std::uint64_t timestamp) const {
    if (size_ == 0 || frameSelectionType > FRAME_SELECTION_NEWEST) return {};
    if (frameSelectionType == FRAME_SELECTION_OLDEST) return 0;
    for (std::size_t i = 0; frameSelectionType == FRAME_SELECTION_NEAREST && i < size_; ++i) {
        const std::uint64_t at = frames_[i].metadata().timestamp;
        if (at < timestamp) continue;
        // With frames at 100 and 200, a request for 140 gives the first (40 against 60); 150 is a
        // tie and gives the later.
        return i > 0 && timestamp - frames_[i - 1].metadata().timestamp < at - timestamp ? i - 1 : i;
    }
    return size_ - 1;
}
