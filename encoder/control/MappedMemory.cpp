#include "encoder/control/MappedMemory.h"

#include "arch/round_up.h"
#include "encoder/board.h"
#include "kernel/memory/vm.h"
#include "platform/korvo/port.h"

MappedMemory::MappedMemory(std::uint64_t hostAddress, std::uint64_t size) : hostBase(hostAddress) {
    constexpr std::uint64_t page = 0x4000;
    if (!IsHostMemory(hostAddress, size)) return;
    if (g_bUseStaticMapping) {
        firmwareBase = hostAddress;
        return;
    }
    const std::uint64_t offset = hostAddress % page;
    std::uintptr_t window;
    if (KOR_mc_register_remote(hostAddress - offset, arch::round_up(offset + size, page), &window,
                               &cookie, kor_mc::direct) != KOR_ST_OK)
        return;
    KOR_mc_assume(cookie);
    firmwareBase = window + offset;
}

MappedMemory::~MappedMemory() {
    if (cookie == KOR_MC_INVALID_COOKIE) return;
    KOR_mc_release(cookie);
    _kor_mc_unregister(cookie);
}

bool MappedMemory::IsHostMemory(std::uint64_t address, std::uint64_t size) {
    constexpr korvo::Range window =
        korvo::usable({encoder_board::shared_base, encoder_board::shared_size});
    if (size == 0 || size > window.size || address - window.base > window.size - size) return false;
    korvo::Range heap = korvo::extra_heap;
    return heap.size == 0 || KOR_vm_virt_to_phys(heap.base, &heap.base) != KOR_ST_OK ||
           !heap.overlaps(address, size);
}
