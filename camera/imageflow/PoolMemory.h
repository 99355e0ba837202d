#pragma once
// The memory behind a pool that was created empty: allocated, cut into the pool's buffers, and
// freed once all of them have come back. Its owner calls Free() before the pool goes.

#include "camera/imageflow/sizes.h"
#include "pellum/buffers/CBufferPoolDiscrete.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/link/CSharedMemory.h"

namespace imageflow {

struct MemorySource {
    std::uint32_t tag = 0; ///< of shared memory; 0: the heap
    eCacheMode mode = CACHE_MODE_LEGACY;
    bool cached = false; ///< buffers are reached through the cached view of shared memory
};

constexpr MemorySource shared(std::uint32_t tag, eCacheMode mode = CACHE_MODE_LEGACY) {
    return {.tag = tag, .mode = mode};
}

class PoolMemory {
  public:
    static constexpr std::size_t mostBlocks = 36;

    // Both give the pool `count` buffers, in the memory that is there if that is large enough.
    // Unless only buffers are added, they wait until all are back. False: memory was refused.

    /// One block for all, of at least `bytes`.
    bool Provide(CBufferPoolStatic& pool, const MemorySource& source, std::size_t count,
                 const Planes& planes, std::size_t bytes = 0);
    /// A block for each buffer. Those that got theirs before a refusal stay.
    bool Provide(CBufferPoolDiscrete& pool, const MemorySource& source, std::size_t count,
                 const Planes& planes);
    /// Waits until all buffers are back. The pool has none afterwards.
    void Free();

    explicit operator bool() const { return blockCount_ != 0; }
    std::size_t Count() const { return count_; } ///< of buffers
    const Planes& PlanesGet() const { return planes_; }
    void* LastBlock() const { return blocks_[blockCount_ - 1]; }

    static std::size_t BytesFor(std::size_t count, const Planes& planes);

  private:
    bool AddBlock();
    void FreeBlocksFrom(std::size_t first);
    /// Waits until all buffers are back.
    void Renew(std::size_t count, const Planes& planes);
    void Configure(std::size_t count, const Planes& planes);

    CBufferPoolStatic* static_ = nullptr;
    CBufferPoolDiscrete* discrete_ = nullptr;
    MemorySource source_;
    Planes planes_;
    std::size_t count_ = 0;
    void* blocks_[mostBlocks] = {};
    std::size_t blockCount_ = 0;
    std::size_t blockSize_ = 0;
};

} // namespace imageflow
