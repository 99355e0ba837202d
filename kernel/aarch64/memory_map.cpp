#include "kernel/memory/memory_map.h"

#include "kernel/aarch64/symbols.h"
#include "kernel/memory/mmu.h"

kor_image_extent _kor_port_image_extent() {
    const auto address = [](const std::byte* place) {
        return reinterpret_cast<std::uintptr_t>(place);
    };
    return {address(__image_start), address(_kor_text_end), address(_kor_data_segment),
            address(__image_end)};
}

std::span<const kor_vm_range> _kor_port_memory_map() {
    if (!KOR_image.layout.memory_map.empty()) return KOR_image.layout.memory_map;
    static std::array<kor_vm_range, 8> map;
    map = _kor_default_memory_map(_kor_mmu_tables(), _kor_port_image_extent(),
                                  KOR_mmu_get_page_size());
    return map;
}
