#pragma once

#include <cstddef>
#include <cstdint>

/// How host and firmware meet, through scratch registers and doorbell 0:
///
///   host      register 0 = kEncoderHandshake, before the processor starts
///   firmware  0 channels, 1 size of their table, 2 size of a descriptor, 3 extra heap; rings
///   host      0 and 1 address of its shared region, 2 its size; rings
///   firmware  0 and 1 where it sees that region; rings
///   host      0 and 1 where the firmware sees the EncoderBootArguments, in that region; rings
///   firmware  fills the channel table; 0 and 1 its address; rings
///   host      register 3 = kEncoderHandshake when its side of the channels stands
///   firmware  register 3 = 0
///
/// Addresses in the channels are those at which the firmware sees the region. Buffers that commands
/// name have the device's addresses.
constexpr std::uint32_t kEncoderHandshake = 0x08042006; // the framework's own

struct [[gnu::packed]] EncoderBootArguments {
    std::uint8_t reserved0[8];
    std::uint64_t channelTable; ///< as the firmware sees it
    std::uint8_t reserved16[12];
    std::uint64_t extraHeap; ///< as the host sees it
    std::uint32_t extraHeapSize;
    std::uint32_t platformId;
    std::uint8_t reserved44[36];
    std::uint32_t wordCount; ///< they follow; the encoder takes none
};
static_assert(offsetof(EncoderBootArguments, extraHeap) == 0x1C);
static_assert(offsetof(EncoderBootArguments, wordCount) == 0x50);
