/*
 * Answers for the firmware image on AArch64. It hands out virtual addresses for heap pages, finds
 * the RAM behind the image, measures the sections by the linker's symbols and prints the registers
 * of a crash frame.
 */
#include "platform/korvo/port.h"

#include "kernel/aarch64/symbols.h"
#include "kernel/memory/vm.h"
#include "kernel/port.h"

#include <utility>

namespace korvo {

// Addresses only go up and are not given back. Two requests of 0x200000 bytes get 0xe0000000 and
// 0xe0200000. The size must be whole pages for the next address to stay aligned.
std::uintptr_t take_heap_space(std::uint64_t, std::size_t size) {
    static std::uintptr_t next = 0xe0000000; // behind the shared window, in reach of 32 bits
    return std::exchange(next, next + size);
}

Range ram_behind_image(std::uint64_t ram_size) {
    const auto size = static_cast<std::uint64_t>(__image_end - __image_start);
    std::uint64_t last = 0;
    // The image's last byte is translated, since the address after it need not be mapped; adding 1
    // gives the first free byte. Of 64 MiB with an image of 2 MiB, 62 MiB remain.
    KOR_vm_virt_to_phys(reinterpret_cast<std::uintptr_t>(__image_end) - 1, &last);
    return {last + 1, ram_size - size};
}

// The linker keeps texts and constants with the code.
pellum::ImageSections image_sections() {
    const auto between = [](const std::byte* from, const std::byte* to) {
        return static_cast<std::size_t>(to - from);
    };
    return {.text = between(__image_start, _kor_data_source),
            .cstring = 0,
            .constant = 0,
            .data = between(_kor_data_start, _kor_data_end),
            .bss = between(_kor_zerofill_start, _kor_zerofill_end),
            .common = 0,
            .noinit = between(_kor_data_segment, _kor_data_start)};
}

void print_registers(PellumPrinter print, const kor_frame& frame) {
    using Word = unsigned long long;
    print("  pc    0x%016llX  psr   0x%016llX\n", Word{frame.pc}, Word{frame.pstate & 0xffffffff});
    print("  far   0x%016llX  esr   0x%016llX\n\n", Word{frame.fault_address},
          Word{frame.syndrome});
    // x0 to x29 go out in fifteen pairs; x30 holds the return address and is printed as lr.
    constexpr int link = 30;
    for (int n = 0; n < link; n += 2)
        print("  x%-5d0x%016llX  x%-5d0x%016llX\n", n, Word{frame.x[n]}, n + 1,
              Word{frame.x[n + 1]});
    print("  lr    0x%016llX  sp    0x%016llX\n\n", Word{frame.x[link]}, Word{frame.sp});
}

} // namespace korvo
