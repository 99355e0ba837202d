#pragma once
// The kernel's address space: regions by kind, divided into blocks, some of them mapped. Thread
// context only.

#include "kernel/memory/mmu.h"
#include "kernel/status.h"

#include <cstddef>
#include <cstdint>

/// What a region is for.
namespace kor_vm {
inline constexpr unsigned general = 0; ///< memory and devices
inline constexpr unsigned devices = 1; ///< a second device space
inline constexpr unsigned space_2 = 2; ///< address space to hand out, unmapped
inline constexpr unsigned remote = 3;  ///< the same, and the host's buffers
inline constexpr unsigned space_4 = 4;
inline constexpr unsigned text = 7;
inline constexpr unsigned data = 8;
inline constexpr unsigned regions = 9;

inline constexpr std::uint32_t memory_flags = kor_map::read_write_all | kor_map::write_back;
inline constexpr std::uint32_t device_flags = kor_map::read_write_all | kor_map::device;
} // namespace kor_vm

/// Divides the address space as the image's record says, or by itself.
void _kor_vm_init();
kor_status _kor_vm_region_set(unsigned kind, std::uintptr_t first_page, std::size_t page_count);

/// The address of a mapping of that physical range, 0 without room. The same range with the same
/// rights and type is mapped once and counted.
std::uintptr_t _kor_vm_map(unsigned region, std::uint64_t physical, std::size_t size,
                           std::uint32_t flags);
/// Gives back one use of a mapping or of address space.
kor_status _kor_vm_unmap(std::uintptr_t first_page, std::size_t page_count);

std::uintptr_t KOR_vm_map_memory(std::uint64_t physical, std::size_t size);
std::uintptr_t KOR_vm_map_device(std::uint64_t physical, std::size_t size);
/// Address space without memory, from one of the regions 2 to 4; 0 without room.
std::uintptr_t KOR_vm_allocate_virtual_space(unsigned region, std::size_t size);

using kor_vm_visitor = void (*)(void* argument, std::uintptr_t address, std::uint64_t physical,
                                std::size_t size);
/// Every mapping besides the image itself and the second device space, for crash logs: never waits,
/// and shows nothing while somebody else changes the regions.
void _kor_vm_visit_mappings(kor_vm_visitor visitor, void* argument);

kor_status KOR_vm_virt_to_phys(std::uintptr_t address, std::uint64_t* physical);
