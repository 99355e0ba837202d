#pragma once
// In what the image and a Linux process differ. aarch64/ and native/ answer.

#include "pellum/link/report.h"

struct kor_frame;

namespace korvo {

struct Range {
    std::uint64_t base = 0;
    std::uint64_t size = 0;
    constexpr bool overlaps(std::uint64_t address, std::uint64_t length) const {
        return address < base + size && base < address + length;
    }
};

#ifdef FW_IMAGE
/// Shared memory is seen through the data cache at its address with this bit.
inline constexpr std::uint64_t alias_bit = std::uint64_t{1} << 32;
/// The part of a window in which the host's memory can be.
constexpr Range usable(Range window) { return window; }
#else
inline constexpr std::uint64_t alias_bit = 0;
/// The rest of the window is the process's own (arch/native/memory.h).
constexpr Range usable(Range) { return {0x20000000, 0x1e000000}; }
#endif

/// The host's memory that the heap has, by the address that the handshake has named.
extern Range extra_heap;

/// Where the heap sees the next pages that it gets.
std::uintptr_t take_heap_space(std::uint64_t physical, std::size_t size);
/// Physical; empty in a process.
Range ram_behind_image(std::uint64_t ram_size);
pellum::ImageSections image_sections();
void print_registers(PellumPrinter print, const kor_frame& frame);

} // namespace korvo
