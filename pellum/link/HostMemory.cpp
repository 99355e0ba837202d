/*
 * Lets the board check a range that the host has named, wires it where the MMU wires by page, and
 * offers it as a span that stays empty if either step fails.
 */
#include "pellum/link/HostMemory.h"

#include "pellum/board.h"
#include "pellum/hardware/CMMU.h"

namespace pellum {

HostMemory::HostMemory(std::uint64_t address, std::size_t size) {
    if (!board.takes(address, size)) return;
    auto* const data =
        static_cast<std::byte*>(board.pointer_to(static_cast<std::uint32_t>(address)));
    CMMU& mmu = *CMMU::Instance();
    if (!mmu.PageWiring() || mmu.WireShared(data, size, 0, __LINE__) == 0) bytes_ = {data, size};
}

HostMemory::~HostMemory() {
    if (CMMU::Instance()->PageWiring())
        CMMU::Instance()->UnwireShared(bytes_.data(), bytes_.size(), 0, __LINE__);
}

} // namespace pellum
