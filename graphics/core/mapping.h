#pragma once
// How the firmware gets to see the host's memory and the registers.

#include "graphics/wire/host_config.h"
#include "graphics/wire/initialisation.h"

#include <cstddef>
#include <cstdint>

namespace graphics {

/// Waits for the host's first message and takes over everything that it tells.
void kqoGetInitData();

// These stop the firmware when it is not possible.
/// Whole pages of 16 KiB.
void kqoMapPages(std::uintptr_t address, std::uint32_t page_count, std::uint64_t physical,
                 bool cacheable);
void unmap_pages(std::uintptr_t address, std::uint32_t page_count);
void map_memory(const wire::MemoryDescriptor& description);
void map_registers(wire::Window window);
/// All windows but the GPU's, which is there from the beginning.
void kqoMapRegisterWindows();

/// Maps and unmaps what the host has asked for since the last time.
void kqoProcessMapRequests();

} // namespace graphics
