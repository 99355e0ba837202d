#include "pellum/buffers/CBufferPoolProxy.h"

#include "pellum/buffers/CBufferProxy.h"
#include "pellum/check.h"

#include <new>

CBufferPoolProxy::CBufferPoolProxy(const char* name, CObject* parent, std::size_t buffers,
                                   std::size_t bundledBlocks, const std::size_t* size,
                                   const std::size_t* alignment, const std::size_t* stride)
    : CBufferPool(name, parent, true, buffers, bundledBlocks, size, alignment, stride,
                  [](CBufferPool* owner, bool cached) -> CBuffer* {
                      return new (std::nothrow) CBufferProxy(owner, cached);
                  }) {
    CheckDescription(size, alignment);
}

CBufferPoolProxy::~CBufferPoolProxy() { DeleteAll(); }

void CBufferPoolProxy::Describe(std::size_t bundledBlocks, const std::size_t* size,
                                const std::size_t* alignment, const std::size_t* stride,
                                const sCompressBufferConfig* compressConfig) {
    PELLUM_CHECK(PRE, size != 0, return void());
    PELLUM_CHECK(PRE, alignment != 0, return void());
    ConfigureInternal(bundledBlocks, size, alignment, stride, compressConfig);
}

void CBufferPoolProxy::Configure(std::size_t bundledBlocks, const std::size_t* size,
                                 const std::size_t* alignment, const std::size_t* stride,
                                 const sCompressBufferConfig* pCompressConfig) {
    PELLUM_CHECK(PRE, pCompressConfig, return void());
    Describe(bundledBlocks, size, alignment, stride, pCompressConfig);
}

CBuffer* CBufferPoolProxy::BufferLink(std::uint64_t tag, CBuffer* refBuf, std::size_t blocks,
                                      const std::size_t* offset, const std::size_t* size,
                                      const std::size_t* stride, const std::size_t* payload) {
    auto* const proxy = static_cast<CBufferProxy*>(EmptyGet(0));
    if (proxy == nullptr) return nullptr;
    PELLUM_CHECK(ASSERT, refBuf);
    const void* blockArray[CBuffer::idTot] = {};
    for (std::size_t i = 0; i < blocks && i < CBuffer::idTot; ++i) {
        const auto* const shown = static_cast<const std::byte*>(refBuf->DataPointer(i));
        if (shown != nullptr) blockArray[i] = shown + offset[i];
    }
    proxy->Link(tag, blocks, blockArray, size, stride, payload);
    proxy->SetRef(refBuf);
    return proxy;
}
