#pragma once
// A pool without memory: the caller adds buffers one by one, each at any address.

#include "pellum/buffers/CBufferPool.h"

class CBufferPoolDiscrete final : public CBufferPool {
  public:
    CBufferPoolDiscrete(const char* name, CObject* parent, std::size_t buffers,
                        std::size_t bundledBlocks, const std::size_t* size,
                        const std::size_t* alignment, const std::size_t* stride = nullptr);
    ~CBufferPoolDiscrete() override;

    /// Takes all buffers out, which must be free, and describes the planes of those to come.
    void Configure(std::size_t bundledBlocks, const std::size_t* size, const std::size_t* alignment,
                   const std::size_t* stride = nullptr,
                   const sCompressBufferConfig* compressConfig = nullptr);

    /// One more buffer, over BufferSizeGet() bytes.
    void Add(void* bufferStart, std::uint64_t tag);

    using CBufferPool::BufferSizeGet;
    /// Bytes for one buffer, wherever they begin.
    static std::size_t BufferSizeGet(std::size_t bundledBlocks, const std::size_t* size,
                                     const std::size_t* alignment);

    using CObject::Info;
    int Info() const override;
};
