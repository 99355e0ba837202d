#pragma once
// Memory that the host names in a command.

#include "pellum/board.h"
#include "pellum/hardware/CMMU.h"

#include <span>

namespace camera {

/// Whether the host may name it: it is shared, and not the firmware's own heap.
inline bool is_host_memory(std::uint32_t address, std::uint64_t size) {
    return address != 0 && size != 0 && pellum::board.takes(address, size);
}

/// Such memory, wired for as long as this object lives.
class WiredHostMemory {
  public:
    WiredHostMemory(std::uint32_t address, std::uint32_t size)
        : bytes_(static_cast<std::byte*>(pellum::board.pointer_to(address)), size) {
        CMMU::Instance()->WireShared(bytes_.data(), size, 0, __LINE__);
    }
    ~WiredHostMemory() {
        if (!kept_) CMMU::Instance()->UnwireShared(bytes_.data(), bytes_.size(), 0, __LINE__);
    }
    WiredHostMemory(const WiredHostMemory&) = delete;
    WiredHostMemory& operator=(const WiredHostMemory&) = delete;

    std::span<std::byte> bytes() const { return bytes_; }
    /// For good: somebody has its address.
    void keep() { kept_ = true; }

  private:
    const std::span<std::byte> bytes_;
    bool kept_ = false;
};

} // namespace camera
