#pragma once
// A ring of messages from one processor to another, as it lies in the memory that they share.

#include <cstddef>
#include <cstdint>

inline constexpr std::uint32_t IOP_RINGBUFFER_VERSION = 6;    ///< only read
inline constexpr std::uint32_t IOP_RINGBUFFER_VERSION_V2 = 7; ///< messages carry two user words

/// Each of its three cache lines has one writer. The data area follows.
struct sIOPRingBuffer_t {
    static constexpr std::size_t line = 64;
    static constexpr unsigned versionShift = 16;

    std::uint32_t _size; ///< of the data area
    std::uint32_t _version;
    std::byte reserved0[56];
    std::uint32_t _rdptr; ///< the oldest message; equal to _wrptr when there is none
    std::byte reserved1[60];
    std::uint32_t _wrptr; ///< where the next one goes
    std::byte reserved2[60];
};
static_assert(sizeof(sIOPRingBuffer_t) == 192);
static_assert(offsetof(sIOPRingBuffer_t, _rdptr) == 64 &&
              offsetof(sIOPRingBuffer_t, _wrptr) == 128);

// A message starts a cache line with one of these. One that wouldn't fit before the end of the data
// area leaves only its header there, and stands at the start.
struct sIOPRingBufferMsgHeader_t {
    std::uint32_t payloadSize;
    std::uint32_t reserved[3];
};
struct sIOPRingBufferMsgHeaderV2_t {
    std::uint32_t firstUserWord;
    std::uint32_t payloadSize;
    std::uint32_t secondUserWord;
    std::uint32_t reserved;
};
static_assert(sizeof(sIOPRingBufferMsgHeader_t) == 16 && sizeof(sIOPRingBufferMsgHeaderV2_t) == 16);
static_assert(offsetof(sIOPRingBufferMsgHeaderV2_t, payloadSize) == 4);
