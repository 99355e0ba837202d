/*
 * Runs a ring of bitmap buffers between one side that fills and one that reads. Each side looks at
 * its entry first and moves its own index on only when done with it.
 */
#include "encoder/blockqp/flag_queue.h"

using Queue = _CavlcCbp0FlagBufQueueType;

namespace {
std::uint32_t After(std::uint32_t index) { return (index + 1) % Queue::size; }
} // namespace

void InitCbp0FlagBufQueue(Queue& queue, void* area) {
    queue.producer = 0;
    // One behind the producer means empty; equal indices mean full. So only four of the five
    // entries can be filled at once.
    queue.consumer = Queue::size - 1;
    for (std::uint32_t i = 0; i < Queue::size; ++i)
        queue.entries[i] = {0, 0,
                            static_cast<std::uint32_t*>(area) +
                                i * Queue::bufferBytes / sizeof(std::uint32_t)};
}

Queue::Entry* TryGetEmptyCbp0FlagBufFromQueue(Queue& queue) {
    const std::uint32_t next = queue.producer;
    return next == queue.consumer ? nullptr : &queue.entries[next];
}

std::int32_t GetEmptyCbp0FlagBufFromQueueDone(Queue& queue) {
    const std::uint32_t filled = queue.producer;
    if (filled == queue.consumer) return -1;
    queue.producer = After(filled);
    return 0;
}

const Queue::Entry* NextFilledCbp0FlagBuf(Queue& queue) {
    const std::uint32_t next = After(queue.consumer);
    return next == queue.producer ? nullptr : &queue.entries[next];
}

// Doesn't check for an empty queue, so call it only after NextFilledCbp0FlagBuf returned an entry.
void FilledCbp0FlagBufDone(Queue& queue) { queue.consumer = After(queue.consumer); }
