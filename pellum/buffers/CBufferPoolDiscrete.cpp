#include "pellum/buffers/CBufferPoolDiscrete.h"

#include "arch/round_up.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/check.h"

CBufferPoolDiscrete::CBufferPoolDiscrete(const char* name, CObject* parent, std::size_t buffers,
                                         std::size_t bundledBlocks, const std::size_t* size,
                                         const std::size_t* alignment, const std::size_t* stride)
    : CBufferPool(name, parent, true, buffers, bundledBlocks, size, alignment, stride) {
    CheckDescription(size, alignment);
}

CBufferPoolDiscrete::~CBufferPoolDiscrete() {
    EmptyAll();
    DeleteAll();
}

void CBufferPoolDiscrete::Configure(std::size_t bundledBlocks, const std::size_t* size,
                                    const std::size_t* alignment, const std::size_t* stride,
                                    const sCompressBufferConfig* compressConfig) {
    EmptyAll();
    ConfigureInternal(bundledBlocks, size, alignment, stride, compressConfig);
}

std::size_t CBufferPoolDiscrete::BufferSizeGet(std::size_t bundledBlocks, const std::size_t* size,
                                               const std::size_t* alignment) {
    return CBufferPoolStatic::PoolSizeGet(1, bundledBlocks, size, alignment);
}

void CBufferPoolDiscrete::Add(void* bufferStart, std::uint64_t tag) {
    PELLUM_CHECK_TEXT(PRE, "available < buffers", available_ < buffers_, return void());
    PELLUM_CHECK(PRE, bufferStart, return void());
    CBuffer* const buffer = EmptyGet(PELLUM_FOR_EVER);
    void* plane[CBuffer::idTot] = {};
    auto* cursor = static_cast<std::byte*>(bufferStart);
    for (std::size_t j = 0; j < bundledBlocks_; ++j) {
        PELLUM_CHECK_TEXT(ASSERT, "size[j]", size_[j]);
        cursor = arch::round_up(cursor, alignment_[j]);
        plane[j] = cursor;
        cursor += ContainerGet(size_[j], alignment_[j]);
    }
    BufferAssign(buffer, tag, plane);
    Enqueue(buffer);
    ++available_;
}

int CBufferPoolDiscrete::Info() const {
    CBufferPool::Info();
    Outputter()("  available = %d\n", BufferInPoolGet());
    return InfoUse();
}
