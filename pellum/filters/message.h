#pragma once
// What framework objects send each other: a header and a payload, copied by value. How much payload
// an image's messages have is in its profile; the structures are made for the largest.

#include "pellum/types.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

class CBuffer;

enum class pellumMsgKind : std::uint8_t { data = 1, buffer_reference = 2, command = 4 };

inline constexpr std::size_t PELLUMMSG_PAYLOAD_MAX = 160;
inline constexpr std::size_t PELLUMMSG_REF_MAX = 14;        ///< buffers in a message
inline constexpr std::size_t PELLUMMSG_REF_EXTRA_SIZE = 40; ///< bytes that may go with them

struct pellumMsgData {
    std::byte bytes[PELLUMMSG_PAYLOAD_MAX];
};

struct pellumMsgBuffRef {
    std::uint64_t count;
    CBuffer* buffers[PELLUMMSG_REF_MAX]; ///< null ones are skipped
    std::byte extra[PELLUMMSG_REF_EXTRA_SIZE];
};

struct pellumMsgCmd {
    std::int32_t opcode;
    std::byte arguments[PELLUMMSG_PAYLOAD_MAX - sizeof(std::int32_t)]; ///< unaligned words
};

/// Kind in bits 24-31, the low half of a running count in bits 8-23, the payload's size in the
/// rest.
constexpr std::uint32_t pellumMsgHeader(pellumMsgKind kind, std::uint64_t sequence,
                                        std::size_t size) {
    return static_cast<std::uint32_t>(kind) << 24 |
           static_cast<std::uint32_t>(sequence & 0xffff) << 8 | static_cast<std::uint32_t>(size);
}

struct pellumMsg {
    std::uint32_t header;
    std::uint16_t route;      ///< of a command, for an object that serves several; 0: none
    std::uint16_t refused;    ///< a command, by its handler
    std::int64_t acknowledge; ///< the task that waits for a command's end; 0: nobody
    union {
        pellumMsgData data;
        pellumMsgBuffRef references;
        pellumMsgCmd command;
    };

    pellumMsgKind kind() const { return static_cast<pellumMsgKind>(header >> 24); }
    std::size_t size() const { return header & 0xff; }
    /// What is left of the payload behind a part of this size.
    std::size_t size_behind(std::size_t part) const { return std::max(size(), part) - part; }
    /// The buffers that it refers to; other kinds have none. Senders fill 32 bits of the count.
    std::span<CBuffer* const> buffers() const {
        if (kind() != pellumMsgKind::buffer_reference) return {};
        const auto count = static_cast<std::uint32_t>(references.count);
        return {references.buffers, std::min<std::size_t>(count, PELLUMMSG_REF_MAX)};
    }
};
static_assert(sizeof(pellumMsg) == 176);
static_assert(offsetof(pellumMsg, acknowledge) == 8 && offsetof(pellumMsg, data) == 16);
static_assert(offsetof(pellumMsg, references.extra) == 136);

#define PELLUMMSG_PAYLOAD_GET(message) ((message)->size())

/// What a message of buffer references counts as payload before its extra data.
inline constexpr std::size_t PELLUMMSG_REF_SIZE = offsetof(pellumMsgBuffRef, extra);
