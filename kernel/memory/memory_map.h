#pragma once
// How the address space is divided into the regions of vm.h.

#include "kernel/image.h"
#include "kernel/memory/translation_tables.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

/// Where the image lies, zero-filled data included.
struct kor_image_extent {
    std::uintptr_t text_start;
    std::uintptr_t text_end;
    std::uintptr_t data_start;
    std::uintptr_t data_end;
};

/// For images that don't bring a map of their own. Empty ranges stand for regions that don't fit.
std::array<kor_vm_range, 8> _kor_default_memory_map(const kor_translation_tables& tables,
                                                    const kor_image_extent& image,
                                                    std::size_t page_size);

// From each port.
kor_image_extent _kor_port_image_extent();
/// The map to use.
std::span<const kor_vm_range> _kor_port_memory_map();
