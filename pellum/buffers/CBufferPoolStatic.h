#pragma once
// A pool that cuts its buffers out of one block of memory, its own or the caller's. It may be
// configured anew, with another block, while all buffers are free.
//
// Each plane has an area of its own, which holds that plane of all buffers back to back.

#include "pellum/buffers/CBufferPool.h"

class CBufferPoolStatic : public CBufferPool {
  public:
    /// Over memory from the heap.
    CBufferPoolStatic(const char* name, CObject* parent, std::size_t buffers,
                      std::size_t bundledBlocks, const std::size_t* size,
                      const std::size_t* alignment, const std::size_t* stride = nullptr);
    /// Likewise, of buffers that are one block each.
    CBufferPoolStatic(const char* name, CObject* parent, std::size_t buffers, std::size_t size,
                      std::size_t alignment = 64)
        : CBufferPoolStatic(name, parent, buffers, 1, &size, &alignment) {}
    /// Over the caller's memory. Without any, the buffers get theirs from Configure().
    CBufferPoolStatic(const char* name, CObject* parent, void* memory, std::size_t poolsize,
                      std::size_t buffers, std::size_t bundledBlocks, const std::size_t* size,
                      const std::size_t* alignment, const std::size_t* stride = nullptr);
    ~CBufferPoolStatic() override;

    /// The memory stays the caller's; there may be fewer buffers than the pool was built for.
    void Configure(void* memory, std::size_t poolsize, std::size_t buffers,
                   std::size_t bundledBlocks, const std::size_t* size, const std::size_t* alignment,
                   const std::size_t* stride = nullptr);

    /// Bytes for so many buffers, wherever the memory begins.
    static std::size_t PoolSizeGet(std::size_t buffers, std::size_t bundledBlocks,
                                   const std::size_t* size, const std::size_t* alignment);

    using CObject::Info;
    int Info() const override;

  private:
    bool internal_; ///< no memory was given
    std::byte* allocated_ = nullptr;
};
