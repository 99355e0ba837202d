#include "kernel/memory/memory_map.h"

#include "arch/round_up.h"
#include "kernel/memory/vm.h"

#include <algorithm>

namespace {

constexpr std::uintptr_t megabyte = 1 << 20;

} // namespace

std::array<kor_vm_range, 8> _kor_default_memory_map(const kor_translation_tables& tables,
                                                    const kor_image_extent& image,
                                                    std::size_t page_size) {
    const bool both = tables.size(0) && tables.size(1);
    const unsigned near = tables.size(0) ? 0 : 1, far = tables.size(1) ? 1 : 0;
    const auto end_of = [&](unsigned half) { return tables.start(half) + tables.size(half); };

    const std::uintptr_t general = arch::round_up(image.data_end, page_size) + page_size;
    const std::uintptr_t general_end = general + std::min(32 * megabyte, end_of(near) - general);

    // The rest counts from here, and may not fit into a small address space.
    const std::uintptr_t e = both ? tables.start(1) : arch::round_up(general_end, 1024 * megabyte);
    const std::size_t room = e - tables.start(far) < tables.size(far) ? end_of(far) - e : 0;
    const auto range = [&](unsigned kind, std::size_t from, std::size_t to) {
        return to <= room ? kor_vm_range{kind, e + from, e + to} : kor_vm_range{kind, 0, 0};
    };
    const bool large = room >= 0xc600000 + 2048 * megabyte;
    return {{{kor_vm::text, image.text_start, image.text_end},
             {kor_vm::data, image.data_start, image.data_end},
             {kor_vm::general, general, general_end},
             range(kor_vm::remote, 0, 0x9000000),
             range(kor_vm::space_2, 0x9200000, 0xb200000),
             range(kor_vm::space_4, 0xb400000, 0xc400000),
             large ? range(5, 0xc600000, 0x3c600000) : kor_vm_range{5, 0, 0},
             large ? range(kor_vm::devices, 0x3c800000, 0x7c800000)
                   : range(kor_vm::devices, 0xc800000, 0x2c800000)}};
}
