#pragma once
// What a host has to know of this GPU: where its registers are, and how it reads page tables.

#include "graphics/wire/host_config.h"

#include <cstdint>

namespace chip::gpu_layout {

struct Window {
    graphics::wire::Window number;
    std::uint64_t address;
    std::uint32_t size;
};
inline constexpr Window registers{graphics::wire::Window::gpu, 0x206c00000, 0x20000};
inline constexpr Window power_manager{graphics::wire::Window::power_manager, 0x207000000, 0x8000};
inline constexpr Window temperature{graphics::wire::Window::temperature, 0x207040000, 0x4000};
inline constexpr Window power_block{graphics::wire::Window::power_block, 0x207080000, 0x4000};
inline constexpr Window initialisation{graphics::wire::Window::initialisation, 0x2070c0000, 0x4000};
inline constexpr Window alarms{graphics::wire::Window::interrupt_controller, 0x207100000, 0x4000};
inline constexpr Window windows[] = {registers,   power_manager,  temperature,
                                     power_block, initialisation, alarms};

inline constexpr std::uint32_t shader_core_pipes = 4;

// Addresses have 40 bits and pass three levels of tables, each of one page.
inline constexpr unsigned page_shift = 14;
inline constexpr std::uint64_t page_size = 1 << page_shift;
inline constexpr unsigned first_index_shift = 36, second_index_shift = 25;
inline constexpr std::uint64_t index_mask = 0x7ff;
inline constexpr std::uint64_t valid = 1; ///< in entries of every level
/// The first level has entries of 32 bits, with bit 12 of the address in their bit 4.
inline constexpr unsigned first_entry_shift = 4, first_address_shift = 12;
inline constexpr std::uint32_t first_address_mask = ~0u << first_entry_shift;
inline constexpr std::uint64_t address_mask = 0xffffffc000;

/// Parameter buffers count their memory in smaller pages.
inline constexpr unsigned geometry_page_shift = 12;
/// The address space in which the GPU looks for their descriptors.
inline constexpr std::uint32_t system_context = 0;

} // namespace chip::gpu_layout
