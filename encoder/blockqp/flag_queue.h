#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

/// Bitmaps of macroblocks without residual on their way from the pipe, one for each frame. The pipe
/// fills a buffer and moves `producer` on; the static-area task reads it and moves `consumer` on.
/// Neither writes the other's index, so they need no lock.
struct _CavlcCbp0FlagBufQueueType {
    static constexpr std::uint32_t size = 5;
    static constexpr std::uint32_t bufferBytes = 4352; ///< one bit for each macroblock

    struct Entry {
        std::uint32_t flags;
        std::uint32_t frameNumber;
        std::uint32_t* buffer;
    };
    static constexpr std::uint32_t restart = 1; ///< a flag: counting starts with this frame

    std::atomic<std::uint32_t> producer; ///< the entry to fill next
    std::atomic<std::uint32_t> consumer; ///< the entry read last
    Entry entries[size];
};
static_assert(sizeof(_CavlcCbp0FlagBufQueueType) == 88);

/// The area holds all buffers, one after another.
void InitCbp0FlagBufQueue(_CavlcCbp0FlagBufQueueType& queue, void* area);

/// The entry to fill, or null when the task is four frames behind.
_CavlcCbp0FlagBufQueueType::Entry*
TryGetEmptyCbp0FlagBufFromQueue(_CavlcCbp0FlagBufQueueType& queue);
/// Hands it over. -1 when there was none.
std::int32_t GetEmptyCbp0FlagBufFromQueueDone(_CavlcCbp0FlagBufQueueType& queue);

/// For the task: the oldest entry that it hasn't read, or null; and that it has read it.
const _CavlcCbp0FlagBufQueueType::Entry* NextFilledCbp0FlagBuf(_CavlcCbp0FlagBufQueueType& queue);
void FilledCbp0FlagBufDone(_CavlcCbp0FlagBufQueueType& queue);
