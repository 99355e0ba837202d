#include "camera/imageflow/PoolMemory.h"

#include "camera/IspEngine/common/Stock.h"
#include "pellum/memory/heap.h"

#include "pellum/check.h"
#include "pellum/memory/cached.h"
#include "pellum/port/port.h"

#include <new>

namespace imageflow {

namespace {

std::array<std::size_t, CBuffer::idTot> alignments_of(const Planes& planes) {
    return {planes.alignment, planes.alignment, planes.alignment, planes.alignment};
}

CBufferPool::sCompressBufferConfig compression_of(const Planes& planes) {
    const std::size_t total = planes.side_band_total;
    return {{0, 0, 0, planes.side_band, total, total, planes.size[0] - total, 0}};
}

} // namespace

std::size_t PoolMemory::BytesFor(std::size_t count, const Planes& planes) {
    return CBufferPoolStatic::PoolSizeGet(count, planes.count, planes.size.data(),
                                          alignments_of(planes).data());
}

bool PoolMemory::Provide(CBufferPoolStatic& pool, const MemorySource& source, std::size_t count,
                         const Planes& planes, std::size_t bytes) {
    if (*this && count == count_ && planes == planes_) return true;
    bytes = std::max(bytes, BytesFor(count, planes));
    if (bytes > blockSize_ || bytes == 0) Free();
    if (bytes == 0) return true;
    if (!*this) {
        source_ = source;
        blockSize_ = bytes;
        if (!AddBlock()) return false;
    }
    static_ = &pool;
    Renew(count, planes);
    return true;
}

bool PoolMemory::Provide(CBufferPoolDiscrete& pool, const MemorySource& source, std::size_t count,
                         const Planes& planes) {
    PELLUM_CHECK(PRE, count <= mostBlocks);
    const std::size_t bytes = BytesFor(1, planes);
    if (bytes > blockSize_ || bytes == 0) Free();
    if (bytes == 0) return true;
    if (!*this) {
        source_ = source;
        blockSize_ = bytes;
    }
    if (!*this || planes != planes_ || count < count_) {
        discrete_ = &pool;
        Renew(0, planes);
        FreeBlocksFrom(count);
    }
    for (; count_ < count; ++count_) {
        if (count_ == blockCount_ && !AddBlock()) return false;
        pool.Add(blocks_[count_], 0);
    }
    return true;
}

void PoolMemory::Free() {
    if (*this) {
        Renew(0, one_plane(0, planes_.alignment));
        FreeBlocksFrom(0);
    }
    *this = {};
}

// A pool with fewer buffers than it has room for never counts as full. So the buffers are collected
// here, which also keeps them from going out again meanwhile. Another camera that shares them may
// stream: it mustn't take one between their return and the new memory.
void PoolMemory::Renew(std::size_t count, const Planes& planes) {
    CBufferPool* const pool = static_ != nullptr ? static_cast<CBufferPool*>(static_) : discrete_;
    {
        const pellum::port::Section section;
        if (static_cast<std::size_t>(pool->BufferInPoolGet()) >= count_)
            return Configure(count, planes);
    }
    CBuffer* collected[mostBlocks];
    PELLUM_CHECK(ASSERT, count_ <= std::size(collected));
    for (CBuffer*& buffer : std::span(collected, count_))
        buffer = pool->Get(PELLUM_FOR_EVER);
    const pellum::port::Section section;
    for (CBuffer* const buffer : std::span(collected, count_))
        buffer->Release();
    Configure(count, planes);
}

void PoolMemory::Configure(std::size_t count, const Planes& planes) {
    const auto alignments = alignments_of(planes);
    if (static_ != nullptr) {
        void* memory = count != 0 ? blocks_[0] : nullptr;
        if (memory != nullptr && source_.cached) memory = pellum::cached(memory);
        static_->Configure(memory, blockSize_, count, planes.count, planes.size.data(),
                           alignments.data(), planes.stride.data());
    } else {
        const auto compression = compression_of(planes);
        discrete_->Configure(planes.count, planes.size.data(), alignments.data(),
                             planes.stride.data(), planes.side_band != 0 ? &compression : nullptr);
    }
    planes_ = planes;
    count_ = count;
}

bool PoolMemory::AddBlock() {
    void* const block = source_.tag != 0 ? isp::Stock::Malloc(blockSize_, source_.tag, source_.mode)
                                         : dma_memory_new(blockSize_);
    if (block != nullptr) blocks_[blockCount_++] = block;
    return block != nullptr;
}

void PoolMemory::FreeBlocksFrom(std::size_t first) {
    while (blockCount_ > first) {
        void* const block = blocks_[--blockCount_];
        if (source_.tag != 0)
            CSharedMemory::Free(block);
        else
            dma_memory_delete(block);
    }
}

} // namespace imageflow
