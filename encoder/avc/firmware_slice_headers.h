#pragma once

#include "encoder/bits/write_bits.h"
#include "encoder/records/h264_slice.h"

#include <cstdint>
#include <span>

// Hands written slice headers to the entropy coder, which reads each byte from its least
// significant bit.

/// The header of one slice for the CAVLC coder, as its unit's memory holds it.
struct CavlcSliceHeader {
    std::uint32_t bits;
    std::uint8_t bytes[64];
};
static_assert(sizeof(CavlcSliceHeader) == 68);

/// Puts the record's header into the buffer and returns its length in bits. With the sub-processor
/// controller that is the header alone, and `length` takes the byte of the NAL unit header; without
/// it a preamble with the start code and the length comes first.
std::uint32_t GetSliceHeaderForFW(const H264_SLICE_HEADER_PARAMS& slice, bool useMcpuController,
                                  std::span<std::uint8_t> buffer, std::uint32_t& length);

/// Writes a header for every slice that the record's slice map starts. Returns how many there are.
std::uint32_t prepSlicHeaderForCavlc(const H264_SLICE_HEADER_PARAMS& slice,
                                     std::uint32_t widthInMbs, std::uint32_t heightInMbs,
                                     WriteBits& writer, std::span<CavlcSliceHeader, 16> headers);
