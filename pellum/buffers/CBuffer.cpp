/*
 * Counts the holders of a buffer and does what is due when the last one lets go. A resting buffer
 * has the count -255; its pool describes its memory with Assign and hands it out with Activate, or
 * does both with Link. Each release goes through Drop, which changes the count and copies the
 * callback with interrupts masked, and then Finish, which returns the buffer to its pool and calls
 * back. Cache maintenance follows the payload, so that has to be right before a write-back or an
 * invalidation.
 */
#include "pellum/buffers/CBuffer.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "pellum/buffers/CBufferPool.h"
#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

namespace {

// Covers the valid bytes only and skips planes without memory or data. One barrier after the last
// plane is enough for all of them.
void maintain(arch::CacheOperation operation, std::span<const CBuffer::Plane> planes) {
    for (const CBuffer::Plane& plane : planes)
        if (plane.block != nullptr && plane.payload != 0)
            arch::data_cache_range(operation, reinterpret_cast<std::uintptr_t>(plane.block),
                                   plane.payload);
    arch::barrier();
}

const char* truth(bool value) { return value ? "TRUE" : "FALSE"; }

} // namespace

CBuffer::CBuffer(CBufferPool* owner, bool cached) : owner_(owner), cached_(cached) {
    PELLUM_CHECK(PRE, owner != 0);
}

CBuffer::~CBuffer() { PELLUM_CHECK(PRE, retain_ == CBuffer::suspended, (void)0); }

// Leaves the payloads alone; the callers that hand the buffer out set them. Both cache flags are
// cleared because they spoke of the memory described before.
void CBuffer::Describe(std::uint64_t tag, std::size_t blocks, const void* const* blockArray,
                       const std::size_t* size, const std::size_t* stride) {
    for (std::size_t i = 0; i < blocks; ++i) {
        planes_[i].block = const_cast<void*>(blockArray[i]);
        planes_[i].size = size[i];
        planes_[i].stride = stride[i];
    }
    blocks_ = blocks;
    tag_ = tag;
    writeback_ = invalidate_ = false;
}

void CBuffer::Assign(std::uint64_t tag, std::size_t blocks, const void* const* blockArray,
                     const std::size_t* size, const std::size_t* stride) {
    PELLUM_CHECK(PRE, blocks <= CBuffer::idTot, return void());
    PELLUM_CHECK(PRE, blockArray != 0, return void());
    PELLUM_CHECK(PRE, size != 0, return void());
    PELLUM_CHECK(PRE, stride != 0, return void());
    PELLUM_CHECK_TEXT(PRE, "retain == CBuffer::suspended", GetRetain() == suspended, return void());
    Describe(tag, blocks, blockArray, size, stride);
}

// Test and change happen under one mask, so when two callers try at once, one gets true and the
// other finds the count at 1.
bool CBuffer::Wake() {
    const arch::IrqMask mask;
    if (retain_ != suspended) return false;
    retain_ = 1;
    return true;
}

void CBuffer::Activate() {
    const bool ok = Wake();
    PELLUM_CHECK(POST, ok == true, return void());
    // Reaches the planes in use, so the buffer must have been described before.
    PayloadSet(0);
    callback_ = nullptr;
    context_ = nullptr;
}

void CBuffer::Link(std::uint64_t tag, std::size_t blocks, const void* const* blockArray,
                   const std::size_t* size, const std::size_t* stride, const std::size_t* payload) {
    PELLUM_CHECK(PRE, blocks > 0, return void());
    PELLUM_CHECK(PRE, blocks <= CBuffer::idTot, return void());
    PELLUM_CHECK(PRE, blockArray != 0, return void());
    PELLUM_CHECK(PRE, size != 0, return void());
    PELLUM_CHECK(PRE, stride != 0, return void());
    PELLUM_CHECK(PRE, payload != 0, return void());
    // Comes before Describe, so that a buffer which is still out keeps the planes its holders are
    // using.
    const bool ok = Wake();
    PELLUM_CHECK(POST, ok == true, return void());
    Describe(tag, blocks, blockArray, size, stride);
    for (std::size_t i = 0; i < blocks; ++i)
        planes_[i].payload = payload[i];
    // Both were about the memory of an earlier trip.
    ReleaseCallbackSet(nullptr, nullptr);
    ipcSyncEntry_ = nullptr;
}

int CBuffer::GetRetain() const {
    const arch::IrqMask mask;
    return retain_;
}

void CBuffer::Retain(bool, bool) {
    bool ok;
    {
        const arch::IrqMask mask;
        ok = retain_ >= 1;
        if (ok) ++retain_;
    }
    // Checked after the mask's scope has ended, so a failure isn't reported with interrupts masked
    // by this function.
    PELLUM_CHECK(POST, ok == true, return void());
}

// From 2 the count goes to 1 and last is false; from 1 it goes straight to suspended and last is
// true. A count below 1 stays as it is, with held false.
CBuffer::Dropped CBuffer::Drop() {
    Dropped dropped;
    {
        const arch::IrqMask mask;
        dropped = {
            .held = retain_ >= 1, .last = retain_ == 1, .callback = callback_, .context = context_};
        if (dropped.last)
            retain_ = suspended;
        else if (dropped.held)
            --retain_;
    }
    // Nobody holds the buffer now and the pool doesn't have it yet, so its planes can't change
    // during the write-back. After Finish that would no longer hold.
    if (dropped.last && writeback_) WriteBack();
    return dropped;
}

// Once Return has run, another task may have taken the buffer and set a callback of its own. That
// is why only the copies in dropped are used from there on.
void CBuffer::Finish(const Dropped& dropped) {
    if (dropped.last) owner_->Return(this);
    if (dropped.callback != nullptr) dropped.callback(dropped.context, this);
}

void CBuffer::Release(bool, bool) {
    const Dropped dropped = Drop();
    const bool ok = dropped.held;
    PELLUM_CHECK(ASSERT, ok == true, (void)0);
    Finish(dropped);
}

void CBuffer::ReleaseCallbackSet(ReleaseCallback callback, void* context) {
    // Drop reads the two under a mask as well, so it can't pair a new callback with an old
    // context.
    const arch::IrqMask mask;
    callback_ = callback;
    context_ = context;
}

void CBuffer::PayloadSet(std::size_t payload) {
    for (std::size_t i = 0; i < blocks_; ++i)
        planes_[i].payload = payload;
}

void CBuffer::WriteBack() {
    if (!cached_) return;
    maintain(arch::CacheOperation::clean, Planes());
    writeback_ = false;
}

// The cache's copy is discarded, so anything the processor wrote there and hasn't written back may
// be lost.
void CBuffer::Invalidate() {
    if (!cached_) return;
    maintain(arch::CacheOperation::invalidate, Planes());
    invalidate_ = false;
}

void CBuffer::Info() const {
    CLogger::Print("BUFFER: child of %s\n", owner_->NameGet());
    CLogger::Print("  this = %p, debug level = %d\n", static_cast<const void*>(this), debugLevel_);
    CLogger::Print("  retain = %d\n", GetRetain());
    CLogger::Print("  cached = %s\n", truth(cached_));
    if (cached_) {
        CLogger::Print("  writeback = %s\n", truth(writeback_));
        CLogger::Print("  invalidate = %s\n", truth(invalidate_));
    }
    CLogger::Print("  data blocks = %zu\n", blocks_);
    for (std::size_t i = 0; i < blocks_; ++i)
        CLogger::Print("    block[%zu] = %p, size =%zu, stride = %zu, payload = %zu\n", i,
                       planes_[i].block, planes_[i].size, planes_[i].stride, planes_[i].payload);
}
