#pragma once
// One block of memory that the hardware can reach, cut into pools of buffers. The firmware uses it
// through its data cache.

#include "pellum/buffers/CBufferPoolStatic.h"

#include <memory>

class SharedPools {
  public:
    static constexpr std::size_t alignment = 64;
    /// What a pool takes of the block.
    static std::size_t SizeOf(std::size_t bufferSize, std::size_t depth);

    SharedPools(std::size_t size, std::uint32_t tag);
    ~SharedPools(); ///< after the pools
    SharedPools(const SharedPools&) = delete;
    SharedPools& operator=(const SharedPools&) = delete;

    /// The next bytes of the block.
    std::byte* Take(std::size_t size);
    /// `check` is what the firmware stops with when the heap is full.
    std::unique_ptr<CBufferPoolStatic> Pool(const char* check, const char* name,
                                            std::size_t bufferSize, std::size_t depth);
    void CheckAllUsed() const;

  private:
    const std::size_t shareMemorySize;
    void* const pSharedMemory;
    std::byte* const cached_;
    std::size_t usedMemorySize = 0;
};
