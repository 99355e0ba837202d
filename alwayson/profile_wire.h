#pragma once
// The hub's trace as the host sees it: records, their configuration, and the ring that it lends.

#include <array>
#include <cstddef>
#include <cstdint>

struct OSPRYProfileRecord {
    enum Kind : std::uint8_t { data = 1, values = 3, wake = 0x0d };
    /// The content of the kind `data`.
    struct Chunk {
        std::uint16_t tag, total, length, offset;
        std::byte bytes[24];
    };
    struct [[gnu::packed]] Wake {
        std::uint32_t index;
        std::uint64_t value;
    };

    static constexpr std::uint32_t make_id(std::uint32_t profiler, std::uint32_t event_class,
                                           std::uint32_t bit, Kind kind) {
        return profiler << 24 | event_class << 16 | bit << 8 | kind;
    }

    std::uint32_t id = 0; ///< 0: a sync marker
    std::uint32_t sequence = 0;
    std::uint64_t timestamp = 0;
    std::array<std::byte, 32> content{};
};
static_assert(sizeof(OSPRYProfileRecord) == 48);

struct OSPRYProfileConfig {
    enum Operation : std::uint32_t { set_mask, clear_mask, clear_all };

    std::uint32_t profiler = 0, event_class = 0;
    Operation operation = set_mask;
    std::uint32_t mask = 0;
    std::uint32_t unused[9] = {};
};
static_assert(sizeof(OSPRYProfileConfig) == 52);

namespace zeph::profile {

// Profilers.
inline constexpr std::uint32_t serial = 6, audio = 7, host_ring = 8, wakes = 10, motion = 12;
inline constexpr std::uint32_t slots = 14;

// Properties.
inline constexpr std::uint32_t configuration = 208, records = 209, flush_time = 210, ring = 212,
                               flag = 213;
// Commands.
inline constexpr std::uint16_t read = 32, reset = 33, sync = 34, flush = 35, configure = 36,
                               configure_by_text = 37, keep_newest = 38;
/// The report that tells of new records in the ring.
inline constexpr std::uint16_t ring_written = 0xf3;

struct RingRequest {
    std::uint32_t enable, size;
    std::uint64_t address;
};

/// Records follow. Offsets count bytes from there, and one slot always stays free.
struct RingHeader {
    std::uint32_t read; ///< the host's
    std::uint32_t unused_1[15];
    std::uint32_t write;
    std::uint32_t unused_2[15];
    std::uint32_t size;
    std::uint32_t unused_3[15];
};
static_assert(sizeof(RingHeader) == 192);

} // namespace zeph::profile
