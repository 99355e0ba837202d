#pragma once
// A pool of buffers that show parts of other pools' buffers.

#include "pellum/buffers/CBufferPool.h"

class CBufferPoolProxy final : public CBufferPool {
  public:
    CBufferPoolProxy(const char* name, CObject* parent, std::size_t buffers,
                     std::size_t bundledBlocks, const std::size_t* size,
                     const std::size_t* alignment, const std::size_t* stride = nullptr);
    ~CBufferPoolProxy() override; ///< waits for those that are out

    void Configure(std::size_t bundledBlocks, const std::size_t* size, const std::size_t* alignment,
                   const std::size_t* stride = nullptr) {
        Describe(bundledBlocks, size, alignment, stride, nullptr);
    }
    void Configure(std::size_t bundledBlocks, const std::size_t* size, const std::size_t* alignment,
                   const std::size_t* stride, const sCompressBufferConfig* pCompressConfig);

    /// A buffer, with one reference, whose planes lie at these offsets into those of `refBuf`. Null
    /// when all are out.
    CBuffer* BufferLink(std::uint64_t tag, CBuffer* refBuf, std::size_t blocks,
                        const std::size_t* offset, const std::size_t* size,
                        const std::size_t* stride, const std::size_t* payload);
    void Return(CBuffer* buffer) override { EmptyReturn(buffer); }

  private:
    void Describe(std::size_t bundledBlocks, const std::size_t* size, const std::size_t* alignment,
                  const std::size_t* stride, const sCompressBufferConfig* compressConfig);
};
