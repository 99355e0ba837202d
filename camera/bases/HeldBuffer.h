#pragma once
// One reference to a buffer, or none.

#include "pellum/buffers/CBuffer.h"
#include "pellum/buffers/CBufferPool.h"

#include <utility>

class HeldBuffer {
  public:
    HeldBuffer() = default;
    /// Takes over the caller's reference.
    explicit HeldBuffer(CBuffer* buffer) : buffer_(buffer) {}
    HeldBuffer(const HeldBuffer& other) : buffer_(other.buffer_) {
        if (buffer_ != nullptr) buffer_->Retain();
    }
    HeldBuffer(HeldBuffer&& other) : buffer_(std::exchange(other.buffer_, nullptr)) {}
    HeldBuffer& operator=(HeldBuffer other) {
        std::swap(buffer_, other.buffer_);
        return *this;
    }
    ~HeldBuffer() {
        if (buffer_ != nullptr) buffer_->Release();
    }

    /// A free buffer, with all of it counted as payload. The pool may be null.
    static HeldBuffer From(CBufferPool* pool, int timeout = 0) {
        HeldBuffer held(pool != nullptr ? pool->Get(timeout) : nullptr);
        if (held) held->PayloadSet(held->Size());
        return held;
    }

    /// One more reference; the buffer may be null.
    static HeldBuffer Share(CBuffer* buffer) {
        if (buffer != nullptr) buffer->Retain();
        return HeldBuffer(buffer);
    }

    void Release() { *this = HeldBuffer(); }
    CBuffer* get() const { return buffer_; }
    CBuffer* operator->() const { return buffer_; }
    explicit operator bool() const { return buffer_ != nullptr; }

    /// Null unless the buffer is there and large enough.
    template <typename Record>
    Record* as() const {
        const bool fits = buffer_ != nullptr && buffer_->Size() >= sizeof(Record);
        return fits ? static_cast<Record*>(buffer_->DataPointer()) : nullptr;
    }

  private:
    CBuffer* buffer_ = nullptr;
};
