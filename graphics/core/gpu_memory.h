#pragma once
// What the GPU sees at its own addresses, as the firmware can read and write it.

#include <cstddef>
#include <cstdint>

namespace graphics {

/// Shows memory of the GPU's address space until it is unmapped. Each context (core/threads.h) can
/// have two such ranges at once, of up to 8 MiB: null for a third one and for a longer one.
std::byte* kqoMapFirmwareRegion(std::uint64_t gpu_address, std::uint32_t context,
                                std::size_t length);
/// Does nothing when the caller has no range that starts there.
void kqoUnmapFirmwareRegion(std::uint64_t gpu_address, std::uint32_t context);

} // namespace graphics
