#pragma once
// One direction of an endpoint, in memory that the other side shares. Of all that stands there only
// the other side's index is believed, and only after a check. wire.h has the layout.

#include "alwayson/OSPRY/core/request.h"
#include "kernel/sync/lock.h"

class SharedMemoryEndpoint;

/// Thread context. A ring is either written or read; the reader is one thread.
class OSPRYRing {
  public:
    static constexpr std::size_t most_pieces = 16;
    static constexpr std::int16_t no_doorbells = -1;

    struct Entry {
        std::uint32_t channel, flags;
        OSPRYBytes payload; ///< still in the shared memory
    };

    /// The endpoint's flags choose the format, and its doorbell tells of new entries.
    explicit OSPRYRing(SharedMemoryEndpoint& endpoint) : endpoint_(endpoint) {}

    /// Lays an empty ring out. False when not even one entry would fit.
    bool init(std::span<std::byte> memory);
    void reset();
    bool exists() const { return capacity_ != 0; }
    std::uint32_t capacity() const { return capacity_; }

    /// False when there is no ring or no room.
    bool write(std::uint32_t channel, std::uint32_t flags, OSPRYPieces pieces);
    /// One doorbell for so many entries; below 2, one whenever the ring was empty. A change flushes
    /// first.
    void setBatching(std::int16_t entries);
    /// Rings for entries that the doorbell hasn't told of.
    void flush();

    /// The oldest entry, which stays until it is consumed.
    std::optional<Entry> peek();
    void consume();

    /// The doorbell rings once when more bytes than this wait. 0: never.
    std::uint32_t threshold = 0;
    /// For the writer's use; cleared when it writes into an empty ring.
    bool fullLogged = false;

  private:
    std::uint32_t loadIndex(std::uint32_t offset) const;
    void storeIndex(std::uint32_t offset, std::uint32_t value) const;
    std::uint64_t entrySize(std::uint64_t length) const;
    std::byte* at(std::uint32_t position) const { return memory_ + layout_.entries + position; }
    void putHeader(std::uint32_t position, const zeph::RingEntryHeader& header) const;
    zeph::RingEntryHeader getHeader(std::uint32_t position) const;
    std::optional<std::uint32_t> findRoom(std::uint64_t size) const;
    void announce(std::uint32_t flags, std::uint32_t previous);
    void ringDoorbell(std::uint32_t value);

    SharedMemoryEndpoint& endpoint_;
    kor_lock lock_{};
    std::byte* memory_ = nullptr;
    zeph::RingLayout layout_{};
    bool old_entries_ = false;
    std::uint32_t capacity_ = 0;
    std::uint32_t position_ = 0; ///< our own index
    std::uint32_t read_ = 0;     ///< the reader's, when the writer looked last
    std::uint32_t after_peeked_ = 0;
    std::int16_t batching_ = 0;
    std::uint32_t untold_ = 0; ///< entries since the last doorbell
    bool above_threshold_ = false;
};
