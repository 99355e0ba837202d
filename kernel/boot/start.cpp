#include "kernel/boot/start.h"

#include "kernel/abort.h"
#include "kernel/boot/patchbay.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "kernel/power/handoff.h"

namespace {

/// The loader knows how much of the upper half it leaves to this kernel: the two must agree.
void check_private_space() {
    const std::uint64_t expected = _kor_patch_mmu_ttbr1_private_space_size.get();
    const kor_translation_tables& tables = _kor_mmu_tables();
    if (expected != 0 && expected != tables.size(1))
        KOR_abort("MMU private: s:%llx!=%llx b:%llx!=%llx",
                  static_cast<unsigned long long>(expected),
                  static_cast<unsigned long long>(tables.size(1)),
                  0 - static_cast<unsigned long long>(expected),
                  static_cast<unsigned long long>(tables.start(1)));
}

void map_shared_tables() {
    const std::uint64_t physical = _kor_patch_uat_gptbat_base.get();
    if (physical == 0) return;
    const std::size_t size = _kor_patch_uat_gptbat_size.get();
    const std::uintptr_t address =
        _kor_vm_map(kor_vm::general, physical, size, kor_map::read | kor_map::outer_write_back);
    if (address == 0)
        KOR_abort("MMU gptbat !map: p=%zx, v=%lx, sz=%zu, st=%x", std::size_t{physical}, address,
                  size, KOR_ST_NO_MEMORY);
}

} // namespace

void _kor_start_services(const kor_translation_tables& tables) {
    _kor_mmu_init(tables);
    _kor_vm_init();
    check_private_space();
    map_shared_tables();
    if (const std::uint64_t page = _kor_patch_uat_ppl_shared_base.get()) _kor_handoff_init(page);
    _kor_cache_init();
}
