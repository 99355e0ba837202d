#include "camera/filters/Flow/SyncQueue.h"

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
    std::move(items.begin() + index + 1, items.begin() + size--, items.begin() + index);
    return taken;
}

std::uint32_t SyncQueue::Open(std::size_t channel, const sFrameExtraInfo& frame) {
    if (++serial_ == 0) ++serial_;
    if (!frames_.push({serial_, channel, sFlowSyncBuffer::OPEN, nextIsFirst_, frame, {}})) return 0;
    nextIsFirst_ = !nextIsFirst_;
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
    if (sFlowSyncBuffer* const record = FindOpen(serial)) record->state = sFlowSyncBuffer::DROPPED;
}

bool SyncQueue::AddStill(std::size_t channel, const sFrameExtraInfo& frame,
                         sFlowSyncBuffer::Buffers buffers) {
    return stills_.push({0, channel, sFlowSyncBuffer::STILL, false, frame, std::move(buffers)});
}

std::optional<sFlowSyncBuffer> SyncQueue::Next() {
    if (std::exchange(stillFollows_, false)) return stills_.take(0);
    if (frames_.size != 0 && frames_.items[0].state != sFlowSyncBuffer::OPEN) {
        sFlowSyncBuffer record = frames_.take(0);
        if (dropPartner_) record.state = sFlowSyncBuffer::DROPPED;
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
        record.state = sFlowSyncBuffer::DROPPED;
        record.buffers = {};
    }
    for (std::size_t index = stills_.size; index-- > 0;)
        if (stills_.items[index].channel == channel) stills_.take(index);
}

void SyncQueue::Clear() {
    while (frames_.size != 0)
        frames_.take(0);
    while (stills_.size != 0)
        stills_.take(0);
    nextIsFirst_ = true;
    dropPartner_ = false;
}

} // namespace flow
