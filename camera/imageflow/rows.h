#pragma once
// The kinds of rows in the tables that describe the graph: pipes.h, pools.h and wires.h.

#include "camera/imageflow/pins.h"

namespace imageflow {

/// What a channel has to have for a row to count.
enum Condition : std::uint16_t {
    always = 0,
    with_awb = 1 << 0,
    with_blur = 1 << 1,
    with_still_flow = 1 << 2,
    with_face_detection = 1 << 3,
    with_projector = 1 << 4,
    with_small_flash_data = 1 << 5,
    with_large_flash_data = 1 << 6,
    with_plain_tone_buffers = 1 << 7,
    with_extra_tone_buffers = 1 << 8,
};

/// A number of messages or buffers, which may follow the channel's depth.
struct Count {
    std::uint8_t fixed;
    bool plus_depth;

    constexpr Count(int n, bool follows = false)
        : fixed(static_cast<std::uint8_t>(n)), plus_depth(follows) {}
    constexpr Count operator+(int n) const { return {fixed + n, plus_depth}; }
    constexpr std::size_t of(std::size_t depth) const { return fixed + (plus_depth ? depth : 0); }
};
inline constexpr Count channel_depth{0, true};

/// A slot, and what the firmware stops with when it can't be filled.
struct Slot {
    Pin pin;
    const char* check;
};
#define IMAGEFLOW_PIPE(filter, index)                                                              \
    { output(filter, index), "chEntry->pipe[" #filter "][" #index "] != 0" }
#define IMAGEFLOW_POOL(filter, index)                                                              \
    { pool(filter, index), "chEntry->pool[" #filter "][" #index "] != 0" }

/// Its name is the flow's, the suffix and the channel.
struct PipeRow {
    const char* suffix;
    Count depth;
    Slot slot;
    Condition when = always;
};

struct PoolShape {
    enum Kind : std::uint8_t { STATIC, DISCRETE, BUNDLES };

    Kind kind;
    Count buffers;
    std::uint32_t size; ///< 0: the pool gets its memory when the channel is configured
    std::uint16_t alignment;
    std::uint16_t stride = 0;
    std::uint8_t planes = 1;
};
/// For an alignment: the one that the channel's statistics filter asks for.
inline constexpr std::uint16_t statistics_alignment = 0;

/// Its name is a filter's, perhaps a number, and the suffix.
struct PoolRow {
    enum Number : std::uint8_t { PLAIN, ZERO, CHANNEL };

    eImageFlowFilter named_after;
    Number number;
    const char* suffix;
    PoolShape shape;
    Slot slot;
    Condition when = always;
};

/// Binds `count` pins to what as many slots hold. Filters that the channel lacks are skipped.
struct Wire {
    Pin pin;
    Pin slot; ///< none unbinds
    std::uint8_t count = 1;
    Condition when = always;
};

/// What the tables need to know of a channel.
struct Features {
    unsigned conditions = always;
    std::size_t depth = 0;
    std::size_t statisticsAlignment = 0;

    constexpr bool meet(Condition when) const { return (conditions & when) == when; }
};

} // namespace imageflow
