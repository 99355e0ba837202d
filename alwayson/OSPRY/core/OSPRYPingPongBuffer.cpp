#include "alwayson/OSPRY/core/OSPRYPingPongBuffer.h"

#include "alwayson/kernel/log.h"
#include "arch/processor.h"
#include "kernel/memory/cache.h"

using zeph::PingPongLayout;

void OSPRYPingPongBuffer::open(std::uint64_t address, std::uint32_t size, std::uint32_t capacity) {
    if (size < PingPongLayout::size(capacity)) OSPRY_abort("PingPongBuffer", 30, size);
    OSPRY_require("PingPongBuffer", 33, region_.map(address, size, kor_mc::shared));
    half_size_ = PingPongLayout::half_size(capacity);
    writes_ = 0;
}

void OSPRYPingPongBuffer::write(std::uint64_t value, OSPRYBytes payload) {
    if (!region_.data) {
        OSPRY_fail("PingPongBuffer", 64, OSPRY_ERR_NOT_READY);
        return;
    }
    const std::uint64_t offset = PingPongLayout::control_size + writes_++ % 2 * half_size_;
    const PingPongLayout::Header header{value, static_cast<std::uint32_t>(payload.size())};
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(header), payload};
    std::byte* const half = region_.data + offset;
    KOR_cache_clean(half, OSPRY_iovec_copy({half, half_size_}, pieces));

    // The control word changes only when the half is whole.
    __atomic_store_n(reinterpret_cast<std::uint32_t*>(region_.data),
                     static_cast<std::uint32_t>(offset), __ATOMIC_RELEASE);
    KOR_cache_clean(region_.data, sizeof(std::uint32_t));
}
