#include "pellum/link/HostMemory.h"

#include "pellum/board.h"
#include "pellum/hardware/CMMU.h"

namespace pellum {

HostMemory::HostMemory(std::uint64_t address, std::size_t size) {
    if (!board.takes(address, size)) return;
    bytes_ = {static_cast<std::byte*>(board.pointer_to(static_cast<std::uint32_t>(address))), size};
    if (CMMU::Instance()->PageWiring())
        CMMU::Instance()->WireShared(bytes_.data(), size, 0, __LINE__);
}

HostMemory::~HostMemory() {
    if (CMMU::Instance()->PageWiring())
        CMMU::Instance()->UnwireShared(bytes_.data(), bytes_.size(), 0, __LINE__);
}

} // namespace pellum
