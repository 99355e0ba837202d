#pragma once
// The owner of a fixed set of buffers that all have the same planes. Free ones wait in a queue; the
// kinds of pool differ in where the memory comes from:
//   CBufferPoolStatic    one block, cut up when the pool is configured
//   CBufferPoolDiscrete  the caller adds buffers one by one
//   CBufferPoolProxy     windows into other pools' buffers
//   CBufferPoolDynamic   the host lends it (lending/)
// A descriptor without memory waits in a second queue. Nothing allocates after construction.

#include "pellum/buffers/CBuffer.h"
#include "pellum/objects/CObject.h"
#include "pellum/tasks/queue.h"

class CBufferPool : public CObject {
  public:
    static constexpr std::size_t noID = SIZE_MAX;
    /// How a plane is compressed: the pool keeps it for those who program the hardware.
    struct sCompressBufferConfig {
        std::uint64_t words[8];
    };

    ~CBufferPool() override;

    /// The next free buffer, with one reference and nothing in it. Null when none comes in time.
    CBuffer* Get(int timeout);
    /// What a buffer's last release calls. Here it can be taken again at once.
    virtual void Return(CBuffer* buffer) { Settle(queue_, buffer); }

    /// Whether all buffers are back. With a time-out it waits for that, by means of the caller's
    /// semaphore.
    bool WaitUntilFull(SEMA queue_full_sema, int timeout);
    /// Signals the event once, as soon as so many buffers are free; see pellum::Queue.
    void Announce(std::size_t buffers, SEMA event) { Queue().announce(buffers, event); }
    int BufferInPoolGet() const { return static_cast<int>(Queue().count()); }

    std::size_t BundledBlocksGet() const { return bundledBlocks_; }
    std::size_t BufferSizeGet(std::size_t plane = 0) const { return size_[plane]; }
    std::size_t StrideGet(std::size_t plane = 0) const { return stride_[plane]; }
    std::size_t IDGet() const { return id_; }
    bool IsCompressBufferPool() const { return compressed_; }
    const sCompressBufferConfig& CompressConfigGet(std::size_t plane = 0) const {
        return compressConfig_[plane];
    }
    /// Signalled by every return. 0 before the pool goes.
    void ReturnSemaSet(SEMA sema) { sema_ = sema; }

    /// An alignment in whole cache lines, so that maintenance of one buffer never touches another.
    static std::size_t AlignmentGet(std::size_t alignment);
    /// The room that one buffer's plane takes.
    static std::size_t ContainerGet(std::size_t size, std::size_t alignment);

    static std::uint64_t TagGet(const CBuffer* buffer) { return buffer->Tag(); }
    static void* IPCSyncEntry(const CBuffer* buffer) { return buffer->IPCSyncEntry(); }
    static void IPCSyncEntrySet(CBuffer* buffer, void* entry) { buffer->IPCSyncEntrySet(entry); }

    using CObject::Info;
    int Info() const override;

  protected:
    /// Makes a descriptor; most pools have plain buffers.
    using Maker = CBuffer* (*)(CBufferPool* owner, bool cached);

    /// Without sizes or alignments the planes have none.
    CBufferPool(const char* name, CObject* parent, bool cached, std::size_t buffers,
                std::size_t bundledBlocks = 0, const std::size_t* size = nullptr,
                const std::size_t* alignment = nullptr, const std::size_t* stride = nullptr,
                Maker maker = MakeBuffer);

    /// The kinds that want their planes described at once.
    static void CheckDescription(const std::size_t* size, const std::size_t* alignment);

    /// New planes for the buffers that get their memory from now on.
    void ConfigureInternal(std::size_t bundledBlocks, const std::size_t* size,
                           const std::size_t* alignment, const std::size_t* stride,
                           const sCompressBufferConfig* compressConfig = nullptr);

    void BufferAssign(CBuffer* buffer, std::uint64_t tag, const void* const* blockArray) {
        buffer->Assign(tag, bundledBlocks_, blockArray, size_, stride_);
    }
    /// Puts a buffer that has memory where Get() finds it.
    void Enqueue(CBuffer* buffer) { Queue().put(&buffer, PELLUM_FOR_EVER); }
    /// Takes a descriptor without memory.
    CBuffer* EmptyGet(int timeout);
    /// A buffer is back and has no memory any more.
    void EmptyReturn(CBuffer* buffer) { Settle(queueEmptyBuffer_, buffer); }

    /// Counts a return. Answers the event to signal when it is complete, or 0.
    SEMA CountReturn() {
        ++exchanged_;
        return sema_;
    }

    /// Takes the memory from all buffers, which have to be free.
    void EmptyAll();
    /// For the kinds' destructors, while the pool can still take buffers back: waits until no
    /// descriptor has memory and deletes them.
    void DeleteAll();

    /// How many are out and were at most, and the last line of the description.
    int InfoUse() const;

    pellum::Queue& Queue() const { return pellum::queue(queue_); }
    pellum::Queue& EmptyQueue() const { return pellum::queue(queueEmptyBuffer_); }

    std::size_t buffers_;
    std::size_t bundledBlocks_ = 0;
    std::size_t size_[CBuffer::idTot] = {};
    std::size_t alignment_[CBuffer::idTot] = {};
    std::size_t stride_[CBuffer::idTot] = {};
    std::size_t available_ = 0; ///< buffers that have memory of the pool's own
    std::size_t watermark_;     ///< fewest that were ever free
    std::size_t id_ = noID;     ///< towards the host, of pools that it lends to
    bool cached_;

  private:
    static CBuffer* MakeBuffer(CBufferPool* owner, bool cached);
    std::span<CBuffer*> Descriptors() const { return {array_ + 2 * buffers_, buffers_}; }
    void Settle(PELLUMQUEUE queue, CBuffer* buffer);

    CBuffer** array_;   ///< places of the two queues, then every descriptor
    PELLUMQUEUE queue_; ///< free buffers
    PELLUMQUEUE queueEmptyBuffer_;
    SEMA sema_ = 0;
    std::size_t exchanged_ = 0;
    sCompressBufferConfig compressConfig_[CBuffer::idTot] = {};
    bool compressed_ = false;
};
