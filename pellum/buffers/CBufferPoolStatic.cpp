#include "pellum/buffers/CBufferPoolStatic.h"

#include "arch/cache.h"
#include "arch/round_up.h"
#include "pellum/check.h"
#include "pellum/memory/heap.h"

CBufferPoolStatic::CBufferPoolStatic(const char* name, CObject* parent, std::size_t buffers,
                                     std::size_t bundledBlocks, const std::size_t* size,
                                     const std::size_t* alignment, const std::size_t* stride)
    : CBufferPoolStatic(name, parent, nullptr, PoolSizeGet(buffers, bundledBlocks, size, alignment),
                        buffers, bundledBlocks, size, alignment, stride) {}

CBufferPoolStatic::CBufferPoolStatic(const char* name, CObject* parent, void* memory,
                                     std::size_t poolsize, std::size_t buffers,
                                     std::size_t bundledBlocks, const std::size_t* size,
                                     const std::size_t* alignment, const std::size_t* stride)
    : CBufferPool(name, parent, true, buffers, bundledBlocks, size, alignment, stride),
      internal_(memory == nullptr) {
    CheckDescription(size, alignment);
    PELLUM_CHECK_TEXT(
        PRE,
        "poolsize >= CBufferPoolStatic::PoolSizeGet(buffers, bundledBlocks, "
        "CBufferPoolStatic::size, CBufferPoolStatic::alignment)",
        internal_ || poolsize >= PoolSizeGet(buffers_, bundledBlocks_, size_, alignment_), (void)0);
    if (internal_ && poolsize != 0) {
        std::byte* const buffPointer = dma_memory_new(poolsize);
        PELLUM_CHECK(ASSERT, buffPointer);
        memory = allocated_ = buffPointer;
    }
    Configure(memory, poolsize, buffers_, bundledBlocks_, size_, alignment_, stride_);
}

CBufferPoolStatic::~CBufferPoolStatic() {
    EmptyAll();
    DeleteAll();
    dma_memory_delete(allocated_);
}

std::size_t CBufferPoolStatic::PoolSizeGet(std::size_t buffers, std::size_t bundledBlocks,
                                           const std::size_t* size, const std::size_t* alignment) {
    if (size == nullptr || alignment == nullptr) return 0;
    const std::size_t line = arch::data_cache_line();
    std::size_t sum = 0;
    for (std::size_t i = 0; i < bundledBlocks; ++i)
        if (size[i] != 0)
            // To align the area, and to begin the next one on a cache line.
            sum += ContainerGet(size[i], alignment[i]) * buffers +
                   (AlignmentGet(alignment[i]) - 1) + (line - 1);
    return sum;
}

void CBufferPoolStatic::Configure(void* memory, std::size_t poolsize, std::size_t buffers,
                                  std::size_t bundledBlocks, const std::size_t* size,
                                  const std::size_t* alignment, const std::size_t* stride) {
    PELLUM_CHECK_TEXT(PRE,
                      "poolsize >= CBufferPoolStatic::PoolSizeGet(buffers, newbundledBlocks, "
                      "newsize, newalignment)",
                      poolsize >= PoolSizeGet(buffers, bundledBlocks, size, alignment), (void)0);
    PELLUM_CHECK_TEXT(PRE, "this->buffers >= buffers", buffers_ >= buffers, buffers = buffers_);
    EmptyAll();
    ConfigureInternal(bundledBlocks, size, alignment, stride);

    // Where plane j of the next buffer lies.
    void* plane[CBuffer::idTot] = {};
    std::size_t container[CBuffer::idTot] = {};
    auto* cursor = static_cast<std::byte*>(memory);
    for (std::size_t j = 0; j < bundledBlocks_; ++j) {
        if (size_[j] == 0 || memory == nullptr) continue;
        cursor = arch::round_up(cursor, alignment_[j]);
        plane[j] = cursor;
        container[j] = ContainerGet(size_[j], alignment_[j]);
        cursor += container[j] * buffers;
    }
    for (; available_ < buffers; ++available_) {
        CBuffer* const buffer = EmptyGet(PELLUM_FOR_EVER);
        BufferAssign(buffer, 0, plane);
        Enqueue(buffer);
        for (std::size_t j = 0; j < bundledBlocks_; ++j)
            if (plane[j] != nullptr) plane[j] = static_cast<std::byte*>(plane[j]) + container[j];
    }
}

int CBufferPoolStatic::Info() const {
    const PellumPrinter print = Outputter();
    CBufferPool::Info();
    print("  buffers internally allocated = %s\n", internal_ ? "YES" : "NO");
    print("  available = %d, %s\n", BufferInPoolGet(), NameGet());
    return InfoUse();
}
