/*
 * Passes entries through a ring in memory shared with the hub. write() moves only the write index
 * and read() only the read index, each after its copy is finished, so the other end doesn't see a
 * partial entry or reuse bytes still being read. Equal indices mean an empty ring.
 */
#include "chip/host/hub/hub_ring.h"

#include "arch/round_up.h"

#include <algorithm>
#include <cstring>

namespace chip::hub {

using zeph::RingEntryHeader;

namespace {

std::uint64_t room_for(std::uint64_t payload) {
    return arch::round_up(sizeof(RingEntryHeader) + payload, zeph::wide_ring.granule);
}

} // namespace

std::uint32_t Ring::load(std::uint32_t offset) const {
    return __atomic_load_n(reinterpret_cast<std::uint32_t*>(&memory_[offset]), __ATOMIC_SEQ_CST);
}

void Ring::store(std::uint32_t offset, std::uint32_t value) const {
    __atomic_store_n(reinterpret_cast<std::uint32_t*>(&memory_[offset]), value, __ATOMIC_SEQ_CST);
}

// Adding the capacity keeps the difference from going below zero once the write index has wrapped:
// with capacity 1000, write 100 and read 900, 200 bytes are used.
std::uint32_t Ring::used() const {
    return *this ? (load(layout.write_index) + capacity() - load(layout.read_index)) % capacity()
                 : 0;
}

bool Ring::write(const Entry& entry) {
    if (!*this) return false;
    const std::uint32_t end = load(layout.write_index);
    const std::uint64_t size = room_for(entry.payload.size());
    // A payload is never split. With capacity 1024, end 960 and size 128, the entry starts at 0
    // and the 64 bytes skipped count as used.
    const std::uint32_t start = end + size > capacity() ? 0 : end;
    const std::uint32_t skipped = start == end ? 0 : capacity() - end;
    // An entry that would fill the ring exactly is refused too, because equal indices would then
    // read as empty.
    if (end >= capacity() || used() + skipped + size >= capacity()) return false;

    const RingEntryHeader header{.length = static_cast<std::uint32_t>(entry.payload.size()),
                                 .channel = entry.channel};
    // The reader looks at the old end first, so a wrapped entry needs its header there as well as
    // in front of its payload.
    for (const std::uint32_t position : {end, start})
        std::memcpy(at(position), &header, sizeof header);
    std::ranges::copy(entry.payload, at(start) + sizeof header);
    store(layout.write_index, static_cast<std::uint32_t>((start + size) % capacity()));
    return true;
}

std::optional<Ring::Entry> Ring::read() {
    if (used() == 0) return std::nullopt;
    std::uint32_t start = load(layout.read_index);
    RingEntryHeader header;
    if (start > capacity() - sizeof header) return std::nullopt;
    std::memcpy(&header, at(start), sizeof header);
    const std::uint64_t size = room_for(header.length);
    // Nothing is consumed here: the read index stays where it is.
    if (header.magic != zeph::ring_magic || size > capacity()) return std::nullopt;
    // The same choice as in write(): the header at the old place gives the size, and an entry that
    // would pass the end lies at 0.
    if (start + size > capacity()) start = 0;

    const std::byte* const payload = at(start) + sizeof header;
    Entry entry{header.channel, {payload, payload + header.length}};
    store(layout.read_index, static_cast<std::uint32_t>((start + size) % capacity()));
    return entry;
}

} // namespace chip::hub
