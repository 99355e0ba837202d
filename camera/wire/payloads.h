#pragma once
// The shapes that most channel commands share: one or two values, or one answer.

#include "camera/wire/command_header.h"

#pragma pack(push, 4)

namespace camera::wire {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using s8 = std::int8_t;
using s16 = std::int16_t;
using s32 = std::int32_t;

inline constexpr std::size_t payload_start = sizeof(sCIspControllerCmdHdrCh);

template <typename T>
struct Value {
    static constexpr std::size_t least = payload_start + sizeof(T);
    sCIspControllerCmdHdrCh header = {};
    T value = {};
};

template <typename T>
struct Pair {
    static constexpr std::size_t least = payload_start + 2 * sizeof(T);
    sCIspControllerCmdHdrCh header = {};
    T first = {}, second = {};
};

/// The host sends the header alone.
template <typename T>
struct Answer {
    static constexpr std::size_t least = payload_start;
    sCIspControllerCmdHdrCh header = {};
    T value = {};
};

/// One of a list, by its place there.
template <typename T>
struct Entry {
    static constexpr std::size_t least = payload_start + sizeof(u32);
    sCIspControllerCmdHdrCh header = {};
    u32 index = 0;
    T value = {};
};

/// So many elements. The command may end behind the last.
template <typename T>
struct List {
    static constexpr std::size_t least = payload_start + sizeof(u32);
    sCIspControllerCmdHdrCh header = {};
    u32 count = 0;
    T data[4096 / sizeof(T)] = {};
};

} // namespace camera::wire

#pragma pack(pop)
