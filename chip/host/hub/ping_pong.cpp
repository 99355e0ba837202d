/*
 * Lets the host read a service's latest sample straight from memory, without a command for each.
 * open() lends the memory and tells the hub where it is, latest() copies the current half, and
 * close() ends this.
 */
#include "chip/host/hub/ping_pong.h"

#include <utility>

namespace chip::hub {

using zeph::PingPongLayout;

Response PingPongClient::open(std::uint32_t capacity) {
    const auto size = static_cast<std::uint32_t>(PingPongLayout::size(capacity));
    // latest() needs the capacity again to work out the size of a half.
    capacity_ = capacity;
    memory_ = coprocessor_.lend(size);
    if (!memory_) return {OSPRY_ERR_NO_MEMORY};
    return hub_.command(
        service_, zeph::command::open_client,
        pack(zeph::OpenClient{id_, zeph::OpenClient::ping_pong, memory_.address, size, capacity}));
}

Response PingPongClient::close() {
    const Response response = hub_.command(service_, zeph::command::close_client, pack(id_));
    // The memory is taken back only once the hub has confirmed, as it may write there until then.
    // The exchange leaves memory_ empty, so latest() finds nothing and a second close() can't
    // return it twice.
    if (response && memory_) coprocessor_.take_back(std::exchange(memory_, {}));
    return response;
}

std::optional<PingPongClient::Sample> PingPongClient::latest() const {
    if (!memory_) return std::nullopt;
    const std::span<const std::byte> region(memory_.data, PingPongLayout::size(capacity_));
    const auto current = [this] {
        // On the second call, the fence keeps the reads of the sample before the load of the
        // index. Otherwise the check could pass on bytes read after it.
        __atomic_thread_fence(__ATOMIC_ACQUIRE);
        return __atomic_load_n(reinterpret_cast<const std::uint32_t*>(memory_.data),
                               __ATOMIC_ACQUIRE);
    };
    for (;;) {
        const std::uint32_t half = current();
        // The index is the byte offset of the current half. Zero counts as no sample, and a half
        // that would reach past the region is refused.
        if (half == 0 || half + PingPongLayout::half_size(capacity_) > region.size())
            return std::nullopt;
        const auto header = unpack<PingPongLayout::Header>(region, half);
        // The length is capped at the capacity, so the copy stays within its half.
        const auto payload =
            region.subspan(half + sizeof header, std::min(std::uint32_t{header.length}, capacity_));
        Sample sample{header.value, {payload.begin(), payload.end()}};
        // A reader that was held up for a sample's time or two may have seen the half being
        // written.
        if (current() == half && unpack<std::uint64_t>(region, half) == sample.value) return sample;
    }
}

} // namespace chip::hub
