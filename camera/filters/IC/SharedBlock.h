#pragma once
// Memory from the host that grows to the largest size asked for.

#include "pellum/link/CSharedMemory.h"

#include <memory>

namespace ic {

class SharedBlock {
  public:
    /// The contents are lost. False: the host has no such block, aligned for DMA.
    bool Resize(std::size_t size, std::uint32_t tag) {
        constexpr std::size_t alignment = 64;
        if (memory_ == nullptr || size > capacity_) { // it may have been moved away
            *this = {};
            memory_.reset(static_cast<std::byte*>(CSharedMemory::Malloc(size, tag)));
            if (memory_ == nullptr || reinterpret_cast<std::uintptr_t>(data()) % alignment != 0)
                return false;
            capacity_ = size;
        }
        size_ = size;
        return true;
    }
    std::byte* data() const { return memory_.get(); }
    std::size_t size() const { return size_; }

  private:
    struct Free {
        void operator()(std::byte* memory) const { CSharedMemory::Free(memory); }
    };
    std::unique_ptr<std::byte, Free> memory_;
    std::size_t size_ = 0, capacity_ = 0;
};

} // namespace ic
