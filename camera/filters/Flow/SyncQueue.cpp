/*
 * Keeps the order in which the frames of two cameras leave for the depth filter. Open reserves a
 * place before a frame's buffers are there, Complete or Drop settles that record later by its
 * number, and Next hands out the front record once it is settled, so an open one holds back those
 * behind it. AddStill matches stills by tag, first in lone_ and then as pairs in stills_; Next
 * lets such a pair through when frames_ is empty or begins with the first of a pair.
 */
#include "camera/filters/Flow/SyncQueue.h"

#include "camera/common/SysUtil.h"
#include "camera/records/channels.h"
#include "camera/records/frame/source.h"

#include <algorithm>

namespace flow {

template <std::size_t capacity>
bool SyncQueue::Records<capacity>::push(sFlowSyncBuffer record) {
    if (size == capacity) return false;
    items[size++] = std::move(record);
    return true;
}

template <std::size_t capacity>
sFlowSyncBuffer SyncQueue::Records<capacity>::take(std::size_t index) {
    sFlowSyncBuffer taken = std::move(items[index]);
    // The range ends at the old size, which size-- yields before the count falls. The index must
    // be below size.
    std::move(items.begin() + index + 1, items.begin() + size--, items.begin() + index);
    return taken;
}

std::uint32_t SyncQueue::Open(std::size_t channel, const sFrameExtraInfo& frame,
                              std::uint32_t tag) {
    // Zero is the answer for a full queue, so the count skips it when it wraps.
    if (++serial_ == 0) ++serial_;
    // Tag 7 from channel 0 starts a pair and tag 7 from channel 1 ends it. Had tag 8 or channel 0
    // come instead, it would have started a new one.
    const bool isFirst = !awaitsPartner_ || tag != lastTag_ || channel == lastChannel_;
    if (!frames_.push({serial_, channel, tag, sFlowSyncBuffer::OPEN, isFirst, frame, {}})) return 0;
    lastChannel_ = channel;
    lastTag_ = tag;
    awaitsPartner_ = isFirst;
    return serial_;
}

sFlowSyncBuffer* SyncQueue::FindOpen(std::uint32_t serial) {
    for (sFlowSyncBuffer& record : frames_.all())
        if (record.serial == serial && record.state == sFlowSyncBuffer::OPEN) return &record;
    return nullptr;
}

void SyncQueue::Complete(std::uint32_t serial, sFlowSyncBuffer::Buffers buffers) {
    if (!buffers[SYNCED_BUF_PDE]) return Drop(serial);
    if (sFlowSyncBuffer* const record = FindOpen(serial)) {
        record->state = sFlowSyncBuffer::COMPLETE;
        record->buffers = std::move(buffers);
    }
}

void SyncQueue::Drop(std::uint32_t serial) {
    // The record keeps its place, so Next still reports the loss in order.
    if (sFlowSyncBuffer* const record = FindOpen(serial)) record->state = sFlowSyncBuffer::DROPPED;
}

bool SyncQueue::AddStill(std::size_t channel, const sFrameExtraInfo& frame, std::uint32_t tag,
                         sFlowSyncBuffer::Buffers buffers) {
    sFlowSyncBuffer still = {.channel = channel,
                             .tag = tag,
                             .state = sFlowSyncBuffer::STILL,
                             .frame = frame,
                             .buffers = std::move(buffers),
                             .since = IspTimeCodeGet()};
    while (lone_.size != 0 && lone_.items[0].channel != channel) {
        const std::int32_t later = camera::frames_between(lone_.items[0].tag, tag);
        if (later < 0) return true; // its own partner is missing
        sFlowSyncBuffer other = lone_.take(0);
        if (later == 0) return stills_.push(std::move(other)) && stills_.push(std::move(still));
    }
    return lone_.push(std::move(still));
}

void SyncQueue::DiscardLateStills() {
    constexpr std::uint64_t longest_wait = longest_wait_ms * ISP_TIME_CODES_PER_MS;
    while (lone_.size != 0 && IspTimeCodeGet() - lone_.items[0].since > longest_wait)
        lone_.take(0);
}

std::optional<sFlowSyncBuffer> SyncQueue::Next() {
    if (std::exchange(stillFollows_, false)) return stills_.take(0);
    if (frames_.size != 0 && frames_.items[0].state != sFlowSyncBuffer::OPEN) {
        sFlowSyncBuffer record = frames_.take(0);
        // Nobody else sees what is too close to the lasers.
        if (dropPartner_ && !record.isFirst && record.channel != IR_CAM_CH)
            record.state = sFlowSyncBuffer::DROPPED;
        // Set by a lost first alone: it can cost its own partner, while a lost second costs
        // nobody.
        dropPartner_ = record.isFirst && record.state == sFlowSyncBuffer::DROPPED;
        return record;
    }
    const bool betweenPairs = frames_.size == 0 || frames_.items[0].isFirst;
    if (!betweenPairs || stills_.size < 2) return {};
    stillFollows_ = true;
    sFlowSyncBuffer first = stills_.take(0);
    first.isFirst = true;
    return first;
}

void SyncQueue::Purge(std::size_t channel) {
    for (sFlowSyncBuffer& record : frames_.all()) {
        if (record.channel != channel) continue;
        // Stays in the queue for Next to report; a Complete that comes later finds no open record.
        record.state = sFlowSyncBuffer::DROPPED;
        record.buffers = {};
    }
    // Counts from the end: when the first of a pair has already gone out, the odd one left at
    // index 0 isn't paired with a stranger.
    for (std::size_t pair = stills_.size; pair >= 2; pair -= 2)
        if (stills_.items[pair - 2].channel == channel ||
            stills_.items[pair - 1].channel == channel)
            stills_.take(pair - 1), stills_.take(pair - 2);
    while (lone_.size != 0 && lone_.items[0].channel == channel)
        lone_.take(0);
}

void SyncQueue::Clear() {
    while (frames_.size != 0)
        frames_.take(0);
    while (stills_.size != 0)
        stills_.take(0);
    while (lone_.size != 0)
        lone_.take(0);
    awaitsPartner_ = dropPartner_ = false;
}

} // namespace flow
