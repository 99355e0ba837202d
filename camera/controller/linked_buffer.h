#pragma once
// Memory that the host names in a command, as a buffer for the filters.

#include "camera/controller/host_memory.h"
#include "camera/wire/channel_commands.h"
#include "pellum/lending/CBufferPoolDynamicDummy.h"

namespace camera {

/// The host gets its memory back with the last reference, as it does a lent buffer.
class LinkedBuffer {
  public:
    LinkedBuffer(CBuffer* buffer) : buffer_(buffer) {}
    LinkedBuffer(const LinkedBuffer&) = delete;
    ~LinkedBuffer() {
        if (buffer_ != nullptr) buffer_->Release();
    }
    CBuffer* get() const { return buffer_; }
    explicit operator bool() const { return buffer_ != nullptr; }

  private:
    CBuffer* const buffer_;
};

inline bool is_host_image(const sCIspHostImage& it) {
    return it.stride != 0 && is_host_memory(it.buffer, it.size);
}

/// Links a picture of one plane or two. Null when the pool has too many of them.
CBuffer* link(auto& pool, std::span<const sCIspHostImage> planes) {
    const void* blocks[2];
    std::size_t size[2], stride[2];
    for (std::size_t i = 0; i < planes.size(); ++i) {
        blocks[i] = pellum::board.pointer_to(planes[i].buffer);
        size[i] = planes[i].size;
        stride[i] = planes[i].stride;
    }
    return pool.BufferLink(planes[0].tag, planes.size(), blocks, size, stride, size);
}
inline CBuffer* link(CBufferPoolDynamicDummy& pool, const sCIspHostImage& plane) {
    return link(pool, {&plane, 1});
}
inline CBuffer* link(CBufferPoolDynamicDummy& pool, const sCIspHostData& data) {
    return link(pool, sCIspHostImage{data.buffer, data.size, 1, data.tag});
}

} // namespace camera
