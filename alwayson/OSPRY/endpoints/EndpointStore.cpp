/*
 * Holds packets back in a history buffer that all endpoints share, and hands them on later.
 * EndpointStore::keep appends an entry under the history's lock; sendToHistorical walks the
 * entries oldest first, passes them to the endpoint's store ring or its send, and closes the gaps.
 * RingEndpointStore adds the ring, which must be set up by init before it accepts anything.
 */
#include "alwayson/OSPRY/endpoints/EndpointStore.h"

#include "alwayson/OSPRY/core/ospry.h"
#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "alwayson/OSPRY/power/DRAMAccess.h"

namespace {

/// The payload follows.
struct [[gnu::packed]] HistoryEntry {
    SharedMemoryEndpoint* endpoint;
    std::uint32_t length;
    EndpointStore::Mode mode;
    std::uint16_t unused;
    std::uint32_t channel, flags, wake_reason;

    // Rounded up to a multiple of 4: a payload of 5 bytes makes 33, and the entry takes 36.
    std::size_t size() const { return (sizeof *this + length + 3) & ~std::size_t{3}; }
};
static_assert(sizeof(HistoryEntry) == 28);

/// Entries lie back to back from the start, oldest first.
struct History {
    kor_lock lock{};
    std::size_t used = 0;
    std::byte bytes[EndpointStore::history_size] = {};
};
constinit History history;

/// False when its store ring is full.
bool hand_on(const HistoryEntry& entry, OSPRYBytes payload) {
    SharedMemoryEndpoint& endpoint = *entry.endpoint;
    // Runs with history.lock held, which keep also takes. Waking entries go through send and count
    // as handed on whatever it answers.
    if (entry.mode != EndpointStore::Mode::waking)
        return endpoint.store->writeRing(entry.channel, {&payload, 1});
    endpoint.send(entry.channel, {&payload, 1}, entry.flags | OSPRY_report::direct,
                  entry.wake_reason);
    return true;
}

} // namespace

void EndpointStore::init(SharedMemoryEndpoint&, std::span<std::byte>, std::uint32_t) {
    KOR_abort("not supported");
}

bool EndpointStore::writeRing(std::uint32_t, OSPRYPieces) { KOR_abort("not supported"); }

bool EndpointStore::keep(SharedMemoryEndpoint& endpoint, Mode mode, std::uint32_t channel,
                         OSPRYPieces pieces, std::uint32_t flags, std::uint32_t wakeReason) {
    // The cap keeps the length within 32 bits and never shortens what is stored: with its header,
    // a capped entry exceeds the whole buffer and is refused below.
    const std::size_t length = std::min(OSPRY_iovec_length(pieces), history_size);
    const HistoryEntry entry{&endpoint, static_cast<std::uint32_t>(length), mode, 0, channel, flags,
                             wakeReason};
    const kor_lock_guard guard(history.lock);
    if (entry.size() > history_size - history.used) return false;
    std::byte* const place = history.bytes + history.used;
    // Copied bytewise, as places are multiples of 4 only, while the entry holds a pointer.
    std::memcpy(place, &entry, sizeof entry);
    OSPRY_iovec_copy({place + sizeof entry, length}, pieces);
    history.used += entry.size();
    return true;
}

// A null `only` means every endpoint, and a `most` of 0 means no limit.
std::size_t EndpointStore::sendToHistorical(const SharedMemoryEndpoint* only, std::size_t most) {
    const SharedMemoryEndpoint* failed = nullptr;
    std::size_t handled = 0;
    {
        const kor_lock_guard guard(history.lock);
        std::size_t staying = 0;
        HistoryEntry entry;
        for (std::size_t offset = 0; offset < history.used; offset += entry.size()) {
            const std::byte* const place = history.bytes + offset;
            // The local copy is needed for the loop's step too, since the move below may overwrite
            // the entry where it lay.
            std::memcpy(&entry, place, sizeof entry);
            if ((only && entry.endpoint != only) || (most != 0 && handled == most)) {
                // Entries that stay slide down over those handed on. If the second of 36, 40 and
                // 32 bytes stays, it moves from offset 36 to 0, and 40 bytes remain used.
                std::memmove(history.bytes + staying, place, entry.size());
                staying += entry.size();
                continue;
            }
            // An entry its ring refuses leaves the history all the same, and is counted.
            if (!hand_on(entry, {place + sizeof entry, entry.length})) failed = entry.endpoint;
            ++handled;
        }
        history.used = staying;
    }
    // Logged after the lock is released, and only for the last endpoint that failed.
    if (failed)
        OSPRY_log(OSPRY_level::information, "EndpointStore", 218,
                  "sendToHistorical failed; ep=%p (%s)", static_cast<const void*>(failed),
                  failed->name);
    return handled;
}

void RingEndpointStore::init(SharedMemoryEndpoint& endpoint, std::span<std::byte> memory,
                             std::uint32_t thresholdPercent) {
    OSPRYRing& ring = ring_.emplace(endpoint);
    ring.init(memory);
    // Multiplied in 64 bits so that a large capacity can't overflow: 8192 at 75 percent gives
    // 6144.
    ring.threshold =
        static_cast<std::uint32_t>(std::uint64_t{ring.capacity()} * thresholdPercent / 100);
    ring.setBatching(OSPRYRing::no_doorbells);
}

bool RingEndpointStore::writeRing(std::uint32_t channel, OSPRYPieces pieces) {
    // False before init as well, when there is no ring yet.
    return ring_ && ring_->write(channel, zeph::RingEntryHeader::no_doorbell, pieces);
}

bool RingEndpointStore::keep(SharedMemoryEndpoint& endpoint, Mode mode, std::uint32_t channel,
                             OSPRYPieces pieces, std::uint32_t flags, std::uint32_t wakeReason) {
    // Goes straight to the ring, past the history, so flags and wake reason are not kept.
    if (mode == Mode::at_once) return writeRing(channel, pieces);
    const bool is_kept = EndpointStore::keep(endpoint, mode, channel, pieces, flags, wakeReason);
    // Checked after a refused entry too. By now the base class has released the history's lock,
    // which sendToHistorical takes.
    if (history.used >= history_threshold)
        OSPRY_dram_access_request_release([](void*) { sendToHistorical(); }, this);
    return is_kept;
}
