#pragma once
// A block of data on its way between objects: up to four planes of memory and a count of who holds
// them. A buffer belongs to a pool (CBufferPool.h), which hands it out with one reference; the last
// release brings it back there.
//
// Retain and Release are safe everywhere, interrupts included, as far as the pool's Return is.

#include "pellum/objects/CObjectBase.h"

#include <cstddef>
#include <span>

class CBufferPool;

class CBuffer : public CObjectBase {
  public:
    static constexpr std::size_t idTot = 4; ///< planes
    static constexpr int suspended = -255;  ///< the count while it rests in its pool
    using ReleaseCallback = void (*)(void* context, CBuffer* buffer);

    struct Plane {
        void* block = nullptr; ///< null: no memory
        std::size_t size = 0;
        std::size_t payload = 0; ///< valid bytes: what cache maintenance covers
        std::size_t stride = 0;  ///< of a line; 0: not given
    };

    CBuffer(CBufferPool* owner, bool cached);
    ~CBuffer() override; ///< only in its pool

    // --- for the pool, while the buffer rests ---
    void Assign(std::uint64_t tag, std::size_t blocks, const void* const* blockArray,
                const std::size_t* size, const std::size_t* stride);
    /// Hands it out, empty, with one reference and no callback.
    void Activate();
    /// Both in one step, with data in it.
    void Link(std::uint64_t tag, std::size_t blocks, const void* const* blockArray,
              const std::size_t* size, const std::size_t* stride, const std::size_t* payload);

    // --- for who holds it; the flags mean something to a few kinds of buffers only ---
    virtual void Retain(bool = false, bool = false);
    virtual void Release(bool = false, bool = false);
    int GetRetain() const;
    /// Called after every release from now on, until the buffer is back in its pool. Null: no more.
    void ReleaseCallbackSet(ReleaseCallback callback, void* context);
    /// The context that this callback was set with; null when it isn't the buffer's.
    void* ReleaseContextGet(ReleaseCallback callback) const {
        return callback_ == callback ? context_ : nullptr;
    }

    // --- for pipes: a message holds a reference and hands it to the receiver ---
    void Reserve(bool flag, int) { Retain(flag, false); }
    void Unreserve(bool flag, int) { Release(flag, false); }
    void Claim(bool) {}

    // --- the planes ---
    std::span<const Plane> Planes() const { return {planes_, blocks_}; }
    void* DataPointer(std::size_t plane = 0) const { return planes_[plane].block; }
    std::size_t Size(std::size_t plane = 0) const { return planes_[plane].size; }
    std::size_t Payload(std::size_t plane = 0) const { return planes_[plane].payload; }
    std::size_t Stride(std::size_t plane = 0) const { return planes_[plane].stride; }
    void PayloadSet(std::size_t payload); ///< of every plane in use

    // --- the data cache; nothing happens to a buffer that isn't cached ---
    void WriteBack();  ///< now
    void Invalidate(); ///< now
    /// The processor has written: the last release writes back before others read.
    void WriteBackSet(bool needed) { writeback_ = needed; }
    bool WriteBackGet() const { return writeback_; }
    /// A device or the host has written: the first reader invalidates the cache.
    void InvalidateSet(bool needed) { invalidate_ = needed; }
    bool InvalidateGet() const { return invalidate_; }
    bool Cached() const { return cached_; }

    CBufferPool* Owner() const { return owner_; }
    std::uint64_t Tag() const { return tag_; } ///< the lender's own word for it
    /// While the buffer is shown to the host: the entry that waits for its release.
    void* IPCSyncEntry() const { return ipcSyncEntry_; }
    void IPCSyncEntrySet(void* entry) { ipcSyncEntry_ = entry; }

    void Info() const;

  protected:
    /// What a release leaves to do, taken along: the buffer may be somebody else's meanwhile.
    struct Dropped {
        bool held;
        bool last;
        ReleaseCallback callback;
        void* context;
    };
    Dropped Drop();
    void Finish(const Dropped& dropped);

  private:
    bool Wake(); ///< false: it is out already
    void Describe(std::uint64_t tag, std::size_t blocks, const void* const* blockArray,
                  const std::size_t* size, const std::size_t* stride);

    CBufferPool* owner_;
    std::uint64_t tag_ = 0;
    std::size_t blocks_ = 0;
    Plane planes_[idTot];
    void* ipcSyncEntry_ = nullptr;
    ReleaseCallback callback_ = nullptr;
    void* context_ = nullptr;
    int retain_ = suspended;
    bool cached_;
    bool writeback_ = false;
    bool invalidate_ = false;
};
