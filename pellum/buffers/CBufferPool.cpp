/*
 * Keeps a fixed set of descriptors moving between two queues: one for free buffers with memory,
 * one for descriptors without. All start in the second; the derived kinds give them memory and
 * enqueue them, Get hands them out, and a buffer's last release brings them back through Return. A
 * kind that gives the memory up at that point uses EmptyReturn instead. Before a pool goes, its
 * buffers have to pass through the empty queue once more, where DeleteAll collects them.
 */
#include "pellum/buffers/CBufferPool.h"

#include "arch/cache.h"
#include "arch/round_up.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CQueuePool.h"

#include <algorithm>
#include <new>

namespace {

PELLUMQUEUE define_queue(CBuffer** places, std::size_t depth) {
    const PELLUMQUEUE queue = CQueuePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, queue != (PELLUMQUEUE)0);
    pellum::queue(queue).define(sizeof(CBuffer*), depth, places);
    return queue;
}

} // namespace

CBufferPool::CBufferPool(const char* name, CObject* parent, bool cached, std::size_t buffers,
                         std::size_t bundledBlocks, const std::size_t* size,
                         const std::size_t* alignment, const std::size_t* stride, Maker maker)
    : CObject(name, parent), buffers_(buffers), watermark_(buffers), cached_(cached) {
    PELLUM_CHECK(PRE, buffers != 0, (void)0);
    PELLUM_CHECK(PRE, bundledBlocks <= CBuffer::idTot, bundledBlocks = 0);
    PELLUM_CHECK(PRE, CQueuePool::Instance() != 0);
    // One array in three parts: with 10 buffers, places 0 to 9 belong to the free queue, 10 to 19
    // to the empty queue, and 20 to 29 list every descriptor. Either queue has room for all
    // buffers at once.
    array_ = pellum::create_array<CBuffer*>("array_ != 0", 3 * buffers);
    queue_ = define_queue(array_, buffers);
    queueEmptyBuffer_ = define_queue(array_ + buffers, buffers);
    ConfigureInternal(bundledBlocks, size, alignment, stride);

    for (CBuffer*& descriptor : Descriptors()) {
        // A function passed in, since a virtual call from this constructor wouldn't reach the
        // derived class.
        CBuffer* const buffer = maker(this, cached);
        PELLUM_CHECK(ASSERT, buffer);
        descriptor = buffer;
        EmptyQueue().put(&buffer);
    }
}

CBufferPool::~CBufferPool() {
    PELLUM_CHECK(PRE, sema_ == 0, (void)0);
    // Both queues go before the array, which holds their places.
    CQueuePool::Instance()->Return(queueEmptyBuffer_);
    CQueuePool::Instance()->Return(queue_);
    delete[] array_;
}

CBuffer* CBufferPool::MakeBuffer(CBufferPool* owner, bool cached) {
    return new (std::nothrow) CBuffer(owner, cached);
}

std::size_t CBufferPool::AlignmentGet(std::size_t alignment) {
    // With lines of 64 bytes, 0 and 1 both give 64, and 100 gives 128. The result is never 0, so
    // it can be rounded to.
    return arch::round_up(std::max<std::size_t>(alignment, 1), arch::data_cache_line());
}

std::size_t CBufferPool::ContainerGet(std::size_t size, std::size_t alignment) {
    // With lines of 64 bytes, a plane of 100 bytes and alignment 1 takes 128.
    return arch::round_up(size, AlignmentGet(alignment));
}

void CBufferPool::CheckDescription(const std::size_t* size, const std::size_t* alignment) {
    PELLUM_CHECK(ASSERT, size != 0, return void());
    PELLUM_CHECK(ASSERT, alignment != 0, return void());
}

void CBufferPool::ConfigureInternal(std::size_t bundledBlocks, const std::size_t* size,
                                    const std::size_t* alignment, const std::size_t* stride,
                                    const sCompressBufferConfig* compressConfig) {
    PELLUM_CHECK_TEXT(PRE,
                      "(pellumQueueCount (queue) == 0) || (((size_t) pellumQueueCount (queue)) == "
                      "buffers)",
                      Queue().count() == 0 || Queue().count() == buffers_, (void)0);
    PELLUM_CHECK(PRE, bundledBlocks <= CBuffer::idTot, return void());
    // Sizes without alignments, or the reverse, count as no description: every plane then gets
    // zeros, and the compression settings are ignored.
    const bool described = size != nullptr && alignment != nullptr;
    bundledBlocks_ = bundledBlocks;
    compressed_ = described && compressConfig != nullptr;
    for (std::size_t i = 0; i < bundledBlocks; ++i) {
        size_[i] = described ? size[i] : 0;
        alignment_[i] = described ? AlignmentGet(alignment[i]) : 0;
        stride_[i] = described && stride != nullptr ? stride[i] : 0;
        if (compressed_) compressConfig_[i] = compressConfig[i];
    }
}

CBuffer* CBufferPool::Get(int timeout) {
    CBuffer* buffer = nullptr;
    if (!Queue().take(&buffer, timeout)) return nullptr;
    // The count goes from suspended to 1 only here; while queued, the buffer has no holder.
    buffer->Activate();
    watermark_ = std::min(watermark_, Queue().count());
    return buffer;
}

CBuffer* CBufferPool::EmptyGet(int timeout) {
    CBuffer* buffer = nullptr;
    return EmptyQueue().take(&buffer, timeout) ? buffer : nullptr;
}

// Whoever waits for the buffer may delete the pool before put() comes back.
void CBufferPool::Settle(PELLUMQUEUE queue, CBuffer* buffer) {
    // Copied before the put, as sema_ can't be read any more once the pool may be gone. Nothing
    // after the put touches a member.
    const SEMA sema = CountReturn();
    pellum::queue(queue).put(&buffer, PELLUM_FOR_EVER);
    if (sema != 0) pellum::port::signal(sema);
}

bool CBufferPool::WaitUntilFull(SEMA queue_full_sema, int timeout) {
    // Without a time-out no semaphore is needed, and 0 may be passed for it.
    if (timeout == 0) return Queue().count() == buffers_;
    PELLUM_CHECK(PRE, queue_full_sema != (SEMA)0, return false);
    Queue().attach(pellum::QueueCondition::full, queue_full_sema);
    const int rc = pellum::port::wait(queue_full_sema, timeout);
    PELLUM_CHECK(ASSERT, rc != PELLUM_WAIT_CONFLICT);
    // Detached before it is cleared; the other way round, a buffer coming back in between could
    // leave a signal that ends the caller's next wait too early.
    Queue().attach(pellum::QueueCondition::full, 0);
    pellum::port::clear(queue_full_sema); // it may have come too late, or once more
    return rc == PELLUM_OK;
}

void CBufferPool::EmptyAll() {
    // Compared with available_ and not buffers_, because descriptors that never got memory aren't
    // in this queue.
    const auto all_back = [this] { return Queue().count() == available_; };
    if (!all_back()) {
        Info();
        // Where this doesn't stop the firmware, it waits for them.
        PELLUM_CHECK_TEXT(PRE, "(size_t) pellumQueueCount (queue) == available", all_back(),
                          (void)0);
    }
    // Taken straight from the queue and not with Get, so the count stays suspended, as the next
    // Assign demands. The old plane pointers remain until then.
    for (; available_ > 0; --available_) {
        CBuffer* buffer = nullptr;
        Queue().take(&buffer, PELLUM_FOR_EVER);
        EmptyQueue().put(&buffer);
    }
}

// Waits for every descriptor, however long that takes. They come out still suspended, which the
// buffer's destructor checks.
void CBufferPool::DeleteAll() {
    for (std::size_t i = 0; i < buffers_; ++i)
        delete EmptyGet(PELLUM_FOR_EVER);
}

int CBufferPool::Info() const {
    const PellumPrinter print = Outputter();
    print("+ + + + + + + + + + + + + + + + + + + + + + + + + + + + + + + +\n");
    CObject::Info();
    print("  total/max buffers = %d\n", static_cast<int>(buffers_));
    print("  data cached = %s\n", cached_ ? "TRUE" : "FALSE");
    print("  bundled blocks = %d\n", static_cast<int>(bundledBlocks_));
    if (bundledBlocks_ == 0 && !pellum::profile.strict)
        print("  There is no block descriptor because this is a dummy buffer pool.\n");
    for (std::size_t i = 0; i < bundledBlocks_; ++i)
        print("    block[%d] size = %zu, alignment = %zu, stride = %zu\n", static_cast<int>(i),
              size_[i], alignment_[i], stride_[i]);
    int result = print("  exchanged = %zu\n", exchanged_);

    // The heading is printed above the first active buffer and the separator above each later one;
    // with no active buffers neither appears.
    const char* title = "------------- Active Buffers -------------\n";
    for (const CBuffer* const buffer : Descriptors()) {
        if (buffer->GetRetain() < 1) continue;
        result = print("%s", title);
        title = "= = = = = = = = = = = = = = = = = = = = = =\n";
        buffer->Info();
    }
    return result;
}

// The watermark is kept as the fewest free and printed as the most in use: if 10 buffers were once
// down to 7 free, it shows 3.
int CBufferPool::InfoUse() const {
    const PellumPrinter print = Outputter();
    print("  in-use = %zu, watermark = %zu\n", buffers_ - Queue().count(), buffers_ - watermark_);
    return print("- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - -\n");
}
