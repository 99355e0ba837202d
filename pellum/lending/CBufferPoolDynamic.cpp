#include "pellum/lending/CBufferPoolDynamic.h"

#include "arch/processor.h"
#include "pellum/check.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/lending/CBufferPoolDynamicManager.h"
#include "pellum/port/port.h"

#include <algorithm>

namespace {

void count(std::size_t& counter) {
    const arch::IrqMask mask;
    ++counter;
}

} // namespace

CBufferPoolDynamic::CBufferPoolDynamic(const char* name, CObject* parent,
                                       CBufferPoolDynamicManager* manager, bool cached,
                                       std::size_t id, std::size_t buffers,
                                       std::size_t bundledBlocks, const std::size_t* size,
                                       const std::size_t* alignment, const std::size_t* stride,
                                       bool noWiring, bool synced, bool)
    : CBufferPool(name, parent, cached, buffers, bundledBlocks, size, alignment, stride),
      hManager_(manager), toBeSynced_(synced) {
    PELLUM_CHECK(PRE, size != 0, (void)0);
    PELLUM_CHECK(PRE, alignment != 0, (void)0);
    CBufferPoolDynamicInit(id, noWiring);
}

CBufferPoolDynamic::CBufferPoolDynamic(const char* name, CObject* parent,
                                       CBufferPoolDynamicManager* manager, bool cached,
                                       std::size_t id, std::size_t buffers, bool noWiring,
                                       bool synced, bool)
    : CBufferPool(name, parent, cached, buffers), hManager_(manager), toBeSynced_(synced) {
    CBufferPoolDynamicInit(id, noWiring);
}

void CBufferPoolDynamic::CBufferPoolDynamicInit(std::size_t id, bool noWiring) {
    PELLUM_CHECK(PRE, hManager_ != 0);
    PELLUM_CHECK(PRE, id != (size_t)CBufferPool::noID);
    const CMMU* const mmu = CMMU::Instance();
    PELLUM_CHECK(ASSERT, mmu);
    toBeWired_ = !noWiring && mmu->PageWiring();
    id_ = id;
    hManager_->Attach(id, this);
}

// The host may have lent something until this moment.
CBufferPoolDynamic::~CBufferPoolDynamic() {
    hManager_->Recycle(id_, CBufferPoolDynamicManager::RECYCLE_NONE);
    hManager_->Detach(id_);
    while (CBuffer* const buffer = Get(0))
        buffer->Release();
    PELLUM_CHECK_TEXT(PRE, "(size_t) pellumQueueCount (queueEmptyBuffer) == buffers",
                      EmptyQueue().count() == buffers_, (void)0); // the rest comes in time
    DeleteAll();
}

int CBufferPoolDynamic::Configure(std::size_t bundledBlocks, const std::size_t* size,
                                  const std::size_t* alignment, const std::size_t* stride) {
    return Reconfigure(bundledBlocks, size, alignment, stride, nullptr);
}

int CBufferPoolDynamic::Configure(std::size_t bundledBlocks, const std::size_t* size,
                                  const std::size_t* alignment, const std::size_t* stride,
                                  const sCompressBufferConfig* pCompressConfig) {
    PELLUM_CHECK(PRE, pCompressConfig, return -1);
    return Reconfigure(bundledBlocks, size, alignment, stride, pCompressConfig);
}

int CBufferPoolDynamic::Reconfigure(std::size_t bundledBlocks, const std::size_t* size,
                                    const std::size_t* alignment, const std::size_t* stride,
                                    const sCompressBufferConfig* compressConfig) {
    PELLUM_CHECK(PRE, size != 0, return -1);
    PELLUM_CHECK(PRE, alignment != 0, return -1);
    hManager_->Detach(id_); // its task must not see half a description
    // What the host has lent since the caller looked was made for the old one.
    while (CBuffer* const buffer = Get(0))
        buffer->Release();
    ConfigureInternal(bundledBlocks, size, alignment, stride, compressConfig);
    hManager_->Attach(id_, this);
    return 0;
}

// --- in ---

bool CBufferPoolDynamic::Add(std::uint64_t tag, const void* const* blockArray, int timeout) {
    PELLUM_CHECK(PRE, blockArray != 0, return false);
    CBuffer* const buffer = EmptyGet(timeout);
    if (buffer != nullptr) Fill(buffer, tag, blockArray);
    return buffer != nullptr;
}

void CBufferPoolDynamic::Refill(CBuffer* buffer) {
    const Memory memory = MemoryOf(buffer);
    Fill(buffer, memory.tag, memory.blockArray);
}

void CBufferPoolDynamic::Fill(CBuffer* buffer, std::uint64_t tag, const void* const* blockArray) {
    for (std::size_t dBlock = 0; toBeWired_ && dBlock < bundledBlocks_; ++dBlock)
        PELLUM_CHECK(PRE, (((size_t)(blockArray[dBlock])) % alignment_[dBlock]) == 0, (void)0);
    BufferAssign(buffer, tag, blockArray);
    Wire(buffer);
    buffer->PayloadSet(0);
    buffer->IPCSyncEntrySet(nullptr);
    count(received_);
    Enqueue(buffer);
}

CBuffer* CBufferPoolDynamic::BufferLink(std::uint64_t tag, std::size_t blocks,
                                        const void* const* blockArray, const std::size_t* size,
                                        const std::size_t* stride, const std::size_t* payload) {
    CBuffer* const buffer = EmptyGet(0);
    if (buffer == nullptr) return nullptr;
    buffer->Link(tag, blocks, blockArray, size, stride, payload);
    if (buffer->GetRetain() == CBuffer::suspended) { // it has refused the description
        EmptyQueue().put(&buffer);
        return nullptr;
    }
    Wire(buffer);
    return buffer;
}

void CBufferPoolDynamic::Wire(const CBuffer* buffer) const {
    if (!toBeWired_) return;
    for (const CBuffer::Plane& plane : buffer->Planes()) {
        const int rc = CMMU::Instance()->WireShared(plane.block, plane.size, 0, __LINE__);
        PELLUM_CHECK(ASSERT, rc == 0, (void)0);
    }
}

// --- out ---

void CBufferPoolDynamic::Return(CBuffer* buffer) {
    const SEMA sema = CountReturn();
    const auto planes = buffer->Planes();
    const bool empty =
        std::ranges::all_of(planes, [](const CBuffer::Plane& it) { return it.payload == 0; });
    if (toBeWired_)
        for (const CBuffer::Plane& plane : planes)
            CMMU::Instance()->UnwireShared(plane.block, plane.size, 0, __LINE__);
    hManager_->Return(this, buffer, empty);
    if (sema != 0) pellum::port::signal(sema);
}

CBufferPoolDynamic::Memory CBufferPoolDynamic::Vacate(CBuffer* buffer) {
    const Memory memory = MemoryOf(buffer);
    count(returned_);
    EmptyQueue().put(&buffer);
    return memory;
}

CBufferPoolDynamic::Memory CBufferPoolDynamic::MemoryOf(const CBuffer* buffer) const {
    const auto planes = buffer->Planes();
    Memory memory{.id = id_, .tag = buffer->Tag(), .blocks = planes.size(), .blockArray = {}};
    std::ranges::transform(planes, memory.blockArray, &CBuffer::Plane::block);
    return memory;
}

int CBufferPoolDynamic::Info() const {
    const PellumPrinter print = Outputter();
    CBufferPool::Info();
    print("  Dynamic manager = %p, [%s], id = %d\n", static_cast<void*>(hManager_),
          hManager_->NameGet(), static_cast<int>(id_));
    print("  To be wired flag = %s\n", toBeWired_ ? "TRUE" : "FALSE");
    print("  To be synced flag = %s\n", toBeSynced_ ? "TRUE" : "FALSE");
    print("  received = %zu\n", received_);
    print("  returned = %zu (not necessarily all delivered yet)\n", returned_);
    print("  available = %d\n", BufferInPoolGet());
    print("  in-use = %zu, watermark = %zu\n", buffers_ - EmptyQueue().count() - Queue().count(),
          watermark_);
    return print("- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - -\n");
}
