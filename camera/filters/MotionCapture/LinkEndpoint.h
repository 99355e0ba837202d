#pragma once
// The camera's end of one link to the always-on processor: a ring each way, in the host's memory.
// The filter's task configures and reads it; any task may write.

#include "camera/common/PooledMutex.h"
#include "camera/filters/MotionCapture/CMotionCaptureBase.h"
#include "pellum/link/HostMemory.h"
#include "pellum/mediabus/CIOPRingBuffer.h"

#include <optional>

namespace camera::always_on {

class LinkEndpoint {
  public:
    /// `newMessage` is signalled when something has come. With `init` the camera prepares the rings
    /// that it writes.
    LinkEndpoint(CObject* parent, SEMA newMessage, bool init)
        : parent_(parent), newMessage_(newMessage), init_(init) {}

    /// What the host asks for must be possible, and the other side must have prepared its ring. -1
    /// otherwise; then there are none.
    int Set(const sZephRings& rings);
    void Reset();

    bool IsOpen() const { return reader_.has_value(); }
    /// A message, or nothing; one that is too long is empty.
    std::optional<std::span<const std::byte>> Read(std::span<std::byte> room, bool& umbel);

    bool CanWrite() const { return writer_.has_value(); }
    /// Asks for the message when it is its turn, so that sequences rise. -1: no room, or no ring.
    template <typename Make>
    int Write(Make make) {
        const CScopedLock guard(mutex_);
        if (!writer_) return -1;
        const std::span<const std::byte> message = make();
        return writer_->WriteMessage(message, {});
    }

    void Info() const; ///< of both rings; on any task

  private:
    CObject* const parent_;
    const SEMA newMessage_;
    const bool init_;
    mutable PooledMutex mutex_; ///< of the writer, and of the reader's life
    std::optional<pellum::HostMemory> readMemory_, writeMemory_;
    std::optional<CIOPRingBuffer> reader_, writer_;
};

} // namespace camera::always_on
