#include "kernel/link/host_buffer.h"

#include "arch/round_up.h"
#include "kernel/link/mbi.h"
#include "kernel/link/route.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"

#include <limits>

kor_status kor_host_buffer::borrow(std::uint32_t handle, std::size_t bytes, std::uint32_t flags) {
    kor_mbi_route* route;
    kor_mbi_endpoint* endpoint;
    if (const kor_status status = _kor_mbi_find(handle, &route, &endpoint)) return status;
    offer.reset();
    if (const kor_status status = _kor_announce_memory(handle, nullptr, bytes)) return status;
    _kor_wait_until(endpoint, [&] { return offer.has_value() || !endpoint->may_send(); });
    if (!offer) return KOR_ST_NOT_ACTIVE;
    const kor_buffer_message offered{*offer};
    return map(offered.address(), offered.size(), flags);
}

void kor_host_buffer::take_offer(const kor_mbi_endpoint& endpoint, std::uint64_t message) {
    offer = message;
    _kor_thread_wakeup(&endpoint);
}

kor_status kor_host_buffer::map(std::uint64_t physical, std::size_t bytes, std::uint32_t flags) {
    unmap();
    if (bytes == 0 || bytes > std::numeric_limits<std::uint32_t>::max())
        return KOR_ST_INVALID_ARGUMENT;
    if (physical % alignof(std::uint64_t) != 0) return KOR_ST_MISALIGNED;
    const std::size_t page = KOR_mmu_get_page_size();
    const std::size_t offset = physical & (page - 1);
    const std::size_t whole = arch::round_up(offset + bytes, page);
    std::uintptr_t address = 0;
    if (const kor_status status =
            KOR_mc_register_remote(physical - offset, whole, &address, &cookie, flags))
        return status;
    data = reinterpret_cast<std::byte*>(address) + offset;
    size = bytes;
    return KOR_mc_assume(cookie);
}

void kor_host_buffer::unmap() {
    if (data) {
        // What the cache still holds would come later, over whatever the host keeps there by then.
        KOR_mc_release(cookie);
        _kor_mc_unregister(cookie);
    }
    *this = {};
}

kor_status _kor_announce_memory(std::uint32_t endpoint, const std::byte* data, std::size_t size,
                                std::uint32_t time) {
    std::uint64_t physical = 0;
    if (data) KOR_vm_virt_to_phys(reinterpret_cast<std::uintptr_t>(data), &physical);
    return KOR_mbi_endpoint_send_msg(endpoint, kor_buffer_message::make(physical, size).value,
                                     time);
}
