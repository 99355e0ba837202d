/*
 * Passes variable-length entries one way through shared memory, without a lock between the two
 * sides. The writer copies an entry in, flushes it from the cache and only then moves its index;
 * the reader peeks, uses the payload in place and consumes, which frees the room. Equal indexes
 * mean empty, so the writer never lets its index catch up with the reader's. An entry is never
 * split: one that doesn't fit before the end starts at 0. After each write the writer decides
 * whether to ring the doorbell.
 */
#include "alwayson/OSPRY/endpoints/OSPRYRing.h"

#include "alwayson/OSPRY/endpoints/SharedMemoryEndpoint.h"
#include "alwayson/OSPRY/profile.h"
#include "kernel/memory/cache.h"

#include <utility>

using zeph::RingEntryHeader;

#define RING_REQUIRE(condition)                                                                    \
    do {                                                                                           \
        if (!(condition)) [[unlikely]]                                                             \
            KOR_abort("ringbuffer abort at %s:%d", "iop_ringbuffer", __LINE__);                    \
    } while (0)

bool OSPRYRing::init(std::span<std::byte> memory) {
    const kor_lock_guard guard(lock_);
    layout_ = endpoint_.flags & endpoint_.narrow_rings ? zeph::narrow_ring : zeph::wide_ring;
    old_entries_ = endpoint_.flags & endpoint_.old_ring_entries;
    // Cleared first, so a failed init leaves a ring that doesn't exist and that write and peek
    // refuse.
    capacity_ = 0;
    if (memory.size() <= layout_.entries + entrySize(1) || memory.size() > UINT32_MAX) return false;
    memory_ = memory.data();
    // Rounded down to whole granules, as entries are rounded up to them: if the granule were 64,
    // 1000 bytes would become 960. The mask needs a power of two.
    capacity_ = static_cast<std::uint32_t>(memory.size() - layout_.entries) & -layout_.granule;

    const std::uint32_t words[] = {
        capacity_,
        zeph::ring_version_word(old_entries_ ? IOP_RINGBUFFER_VERSION : IOP_RINGBUFFER_VERSION_V2)};
    std::memset(memory_, 0, layout_.entries);
    std::memcpy(memory_, words, sizeof words);
    // Takes the lock that init already holds, as flush does within setBatching, so the lock has to
    // admit its own holder again.
    reset();
    return true;
}

void OSPRYRing::reset() {
    const kor_lock_guard guard(lock_);
    if (!exists()) return;
    position_ = read_ = after_peeked_ = untold_ = 0;
    above_threshold_ = false;
    // Clears from the read index on, indexes and entries alike; the capacity and version before it
    // stay.
    std::memset(memory_ + layout_.read_index, 0, layout_.entries - layout_.read_index + capacity_);
    KOR_cache_clean(memory_, layout_.entries + capacity_);
}

std::uint32_t OSPRYRing::loadIndex(std::uint32_t offset) const {
    const auto* const word = reinterpret_cast<const std::uint32_t*>(memory_ + offset);
    // Drops the cached copy first, or an old value could be read again. The check comes before any
    // use, since the index becomes an offset into memory; an end at the capacity is stored as 0,
    // so the capacity itself is invalid.
    KOR_dcache_invalidate(word, sizeof *word);
    const std::uint32_t index = __atomic_load_n(word, __ATOMIC_SEQ_CST);
    RING_REQUIRE(index < capacity_);
    return index;
}

void OSPRYRing::storeIndex(std::uint32_t offset, std::uint32_t value) const {
    auto* const word = reinterpret_cast<std::uint32_t*>(memory_ + offset);
    __atomic_store_n(word, value, __ATOMIC_SEQ_CST);
    KOR_cache_clean(word, sizeof *word);
}

std::uint64_t OSPRYRing::entrySize(std::uint64_t length) const {
    // Rounds header and payload up: with a granule of 64, 100 bytes and the 16 of the header take
    // 128. In 64 bits even the largest length from shared memory can't overflow.
    return (sizeof(RingEntryHeader) + length + layout_.granule - 1) &
           -std::uint64_t{layout_.granule};
}

void OSPRYRing::putHeader(std::uint32_t position, const RingEntryHeader& header) const {
    const auto& [magic, length, channel, flags] = header;
    // The old format has the magic word last instead of first; getHeader turns it back.
    const RingEntryHeader words =
        old_entries_ ? RingEntryHeader{length, channel, flags, magic} : header;
    std::memcpy(at(position), &words, sizeof words);
}

RingEntryHeader OSPRYRing::getHeader(std::uint32_t position) const {
    std::uint32_t words[4];
    KOR_dcache_invalidate(at(position), sizeof words);
    std::memcpy(words, at(position), sizeof words);
    return old_entries_ ? RingEntryHeader{words[3], words[0], words[1], words[2]}
                        : RingEntryHeader{words[0], words[1], words[2], words[3]};
}

// --- writing ----------------------------------------------------------------------------------

std::optional<std::uint32_t> OSPRYRing::findRoom(std::uint64_t size) const {
    // Wrapping is no use while the reader is at 0, since nothing is free there.
    const bool wraps = position_ >= read_ && read_ != 0 && position_ + size > capacity_;
    const std::uint32_t start = wraps ? 0 : position_;
    // The index must not come round to the reader's: that is how an empty ring looks.
    const std::uint64_t limit = start < read_ ? read_ : read_ == 0 ? capacity_ : capacity_ + 1;
    // Take a capacity of 0x400, a position of 0x3c0 and a size of 0x80. With the reader at 0x100
    // the entry goes to 0, as 0x80 is below 0x100; with the reader at 0 there is no room. An entry
    // may end exactly at the capacity unless the reader is at 0, because the index then becomes 0.
    return start + size < limit ? std::optional(start) : std::nullopt;
}

[[gnu::flatten]] bool OSPRYRing::write(std::uint32_t channel, std::uint32_t flags,
                                       OSPRYPieces pieces) {
    const kor_lock_guard guard(lock_);
    if (!exists() || pieces.size() > most_pieces) return false;
    const std::size_t length = OSPRY_iovec_length(pieces);
    const std::uint64_t size = entrySize(length);
    auto start = findRoom(size);
    if (!start) [[unlikely]] {
        // The remembered index can only understate the room, since the reader only frees it, so
        // the shared one is read just when that isn't enough.
        read_ = loadIndex(layout_.read_index);
        if (!(start = findRoom(size))) return false;
    }

    const RingEntryHeader header{
        .length = static_cast<std::uint32_t>(length), .channel = channel, .flags = flags};
    std::byte* const entry = at(*start);
    // The padding lies within the last granule.
    if (constexpr std::size_t wide = zeph::wide_ring.granule; layout_.granule == wide)
        std::memset(entry + size - wide, 0, wide);
    else
        std::memset(entry + size - zeph::narrow_ring.granule, 0, zeph::narrow_ring.granule);
    // Follows the clearing of the padding, which in an entry of one granule covers the header's
    // place too.
    putHeader(*start, header);
    OSPRY_iovec_copy({entry + sizeof header, length}, pieces);
    KOR_cache_clean(entry, size);

    const std::uint32_t previous = position_;
    // After a wrap the old position gets a copy of the header, whose length tells the reader to go
    // on at 0. Where no header fits, the reader goes there by itself.
    if (*start != previous && previous + entrySize(0) <= capacity_) {
        putHeader(previous, header); // the reader sees that it doesn't fit here
        KOR_cache_clean(at(previous), sizeof header);
    }
    position_ = *start + size == capacity_ ? 0 : static_cast<std::uint32_t>(*start + size);
    // Only now does the entry count as written; moved earlier, the index could show the reader
    // unfinished bytes.
    storeIndex(layout_.write_index, position_);
    announce(flags, previous);
    return true;
}

/// `previous` is the write index before the new entry.
void OSPRYRing::announce(std::uint32_t flags, std::uint32_t previous) {
    // Read anew: a reader that has emptied the ring meanwhile waits for the doorbell.
    const std::uint32_t read = read_ = loadIndex(layout_.read_index);
    const bool was_empty = read == previous;
    if (was_empty) fullLogged = above_threshold_ = false;

    if (!(flags & RingEntryHeader::no_doorbell) && batching_ != no_doorbells) {
        ++untold_;
        // With a batching of 4 the fourth untold entry rings, or an urgent one before it. Below 2
        // only an entry that finds the ring empty does.
        if (batching_ < 2 ? was_empty
                          : (flags & RingEntryHeader::doorbell_now) ||
                                untold_ >= static_cast<std::uint32_t>(batching_))
            ringDoorbell(zeph::doorbell::new_reports);
    }

    if (threshold == 0) return;
    // Past the wrap the capacity is added: position 0x100, reader 0x300 and capacity 0x400 give
    // 0x200.
    const std::uint32_t used = position_ >= read ? position_ - read : position_ + capacity_ - read;
    // Rings on the crossing alone: with a threshold of 0x200, fills of 0x1c0, 0x240 and 0x280 ring
    // once, at 0x240.
    if (std::exchange(above_threshold_, used > threshold) || !above_threshold_) return;
    OSPRY_profile_wake(zeph::doorbell::half_full, used);
    ringDoorbell(zeph::doorbell::half_full);
}

void OSPRYRing::ringDoorbell(std::uint32_t value) {
    untold_ = 0;
    endpoint_.ringDoorbell(value);
}

void OSPRYRing::flush() {
    const kor_lock_guard guard(lock_);
    if (untold_ != 0) ringDoorbell(zeph::doorbell::new_reports);
}

void OSPRYRing::setBatching(std::int16_t entries) {
    const kor_lock_guard guard(lock_);
    if (batching_ == entries) return;
    // Entries counted under the old number could otherwise stay untold, as a batching below 2
    // rings only for an empty ring.
    flush();
    batching_ = entries;
}

// --- reading ----------------------------------------------------------------------------------

std::optional<OSPRYRing::Entry> OSPRYRing::peek() {
    const kor_lock_guard guard(lock_);
    if (!exists()) return std::nullopt;
    const std::uint32_t written = loadIndex(layout_.write_index);
    if (position_ == written) return std::nullopt;

    std::uint32_t start = capacity_ - position_ < sizeof(RingEntryHeader) ? 0 : position_;
    const RingEntryHeader header = getHeader(start);
    const std::uint64_t size = entrySize(header.length);
    RING_REQUIRE(header.length != 0 && size <= capacity_);
    // The header at the old position was only the copy left by a wrap; the entry itself is at 0.
    if (start + size > capacity_) start = 0;
    const bool has_wrapped = start != position_;
    RING_REQUIRE(!has_wrapped || written < position_);
    // The entry must end at or before the write index, unless the writer has already wrapped and
    // is below its start. This keeps a false length from reaching bytes not yet written.
    RING_REQUIRE((!has_wrapped && written < start) || start + size <= written);

    KOR_dcache_invalidate(at(start), size);
    after_peeked_ = static_cast<std::uint32_t>((start + size) % capacity_);
    return Entry{header.channel, header.flags, {at(start) + sizeof header, header.length}};
}

void OSPRYRing::consume() {
    const kor_lock_guard guard(lock_);
    // Relies on the last peek. Once the index is stored the writer may reuse the room, so the
    // payload must not be touched afterwards.
    position_ = after_peeked_;
    storeIndex(layout_.read_index, position_);
}

#undef RING_REQUIRE
