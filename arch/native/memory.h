#pragma once
// The memory that the firmware sees, below 0x7fff0000: many of the system's fields hold addresses
// in 32 bits, and AddressSanitizer occupies what comes after.
//
//   0x00400000  the program itself, with the firmware's text, data and static heaps
//   0x10000000  stacks
//   0x20000000  memory: lent by the host, or taken by a test for the firmware
//   0x3e000000  free for a kernel's own mappings
//
// The physical address of all this is the address itself. The host sees the memory part through a
// second window, so that the firmware's access rights and poisoned heaps don't concern it.

#include <cstddef>
#include <cstdint>

namespace arch::native {

struct Range {
    std::uintptr_t begin = 0;
    std::uintptr_t end = 0;
    constexpr std::size_t size() const { return end - begin; }
    constexpr bool contains(std::uintptr_t address, std::size_t length = 1) const {
        return address >= begin && address < end && length <= end - address;
    }
};

inline constexpr std::size_t page_size = 4096;
inline constexpr Range stack_space{0x10000000, 0x20000000};
inline constexpr Range memory_space{0x20000000, 0x3e000000};
inline constexpr Range mapping_space{0x3e000000, 0x7fff0000};

/// Where the system puts the rest of this process. What lies before it is AddressSanitizer's own:
/// devices have their addresses there.
inline constexpr Range process_space{0x10007fff8000, 0x800000000000};

/// The host's pointer to `size` bytes at a physical address. Null where there is no memory, which
/// in the memory space means: not open.
std::byte* host_view(std::uint64_t address, std::size_t size);

/// The program, its stacks and its heaps: memory that stands at its own address whatever the page
/// tables say.
bool is_always_mapped(std::uint64_t address);

/// Opens a part of the memory space, zeroed, or closes it. Whole pages.
void open_memory(Range range);
/// Opens it with memory that several processes share, from such a mapping of this one.
void open_memory(Range range, std::byte* shared);
void close_memory(Range range);

/// See go_on_after_fork().
void separate_memory();
/// `place` shows from now on what stands at `other`, and that is free again.
void replace_mapping(std::byte* place, std::byte* other, std::size_t size);

// --- for translation.cpp: what a page in the free part of the process shows ---

/// How far from `physical` on all pages are open, or all are not.
struct Run {
    std::size_t size = 0;
    bool is_open = false;
};
Run same_from(std::uint64_t physical, std::size_t limit);

void show_memory(std::uintptr_t address, std::uint64_t physical, std::size_t size, bool writable,
                 bool cached);
void hide_memory(std::uintptr_t address, std::size_t size);

} // namespace arch::native
