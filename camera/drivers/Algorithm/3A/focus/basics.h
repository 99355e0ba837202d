#pragma once
// The words that all parts of the focus core share.

#include "camera/drivers/Algorithm/3A/common/arithmetic.h"
#include "camera/records/focus/states.h"
#include "camera/records/host/sections_focus.h"

#include <algorithm>
#include <array>
#include <memory>
#include <span>

namespace aaa::focus {

/// Lens positions are codes from 0, the far end of a subject's range, to this.
inline constexpr int last_code = 255;
inline constexpr u16 no_position = 256;
inline constexpr std::size_t AF_MAX_HILL_POS = 65, probe_positions = 3;
/// Windows, the tiles of a grid and the tiles of a blur object are all places; there are as many.
inline constexpr std::size_t max_places = FE_NUM_AF_WINDOWS;
inline constexpr std::size_t tile_grids = FE_NUM_AF_ROIS, face_grid = 1;
/// The two filters that steer: A and B of the step rule and of the probe's votes.
inline constexpr eAFFilter band_pass[] = {bayerY_15x3_bpf_f0, bayerY_15x3_bpf_f1};

template <typename T>
using PerPlace = std::array<T, max_places>;
template <typename T>
using PerFilter = std::array<T, AF_FILTERS>;
template <typename T>
using PerMeasure = std::array<T, AF_BLUR_MEASURES>;
using Positions = std::span<const u16>;

constexpr u16 limited_position(s64 position) {
    return u16(std::clamp<s64>(position, 0, last_code));
}
/// A step of 0 would never end a search.
constexpr s16 limited_step(s64 step) { return s16(std::clamp<s64>(step, 1, last_code)); }
/// Selectors answer 0 when they have found nothing.
constexpr bool is_found(int position) { return position >= 1 && position <= last_code; }
/// Where what is followed is sharp, steadied by the middle of the frame unless that shows another
/// depth: between two, nothing is sharp.
constexpr u16 steadied(u16 followed, u16 middle) {
    constexpr int same_depth = 20;
    if (!is_found(followed)) return middle;
    const bool apart = std::abs(followed - middle) > same_depth;
    return !is_found(middle) || apart ? followed : u16((followed + middle) / 2);
}

/// How sharp the frame is, as a whole or in one window.
struct Scores {
    u64 main = 0;
    PerFilter<u64> filter = {};
};
struct Measurement : Scores {
    PerMeasure<double> blur = {}; ///< of the object that is followed
};

/// What a search or a run of peak tracking may use.
struct Modes {
    bool newStats = false;       ///< all ten filters, and the selectors that choose among them
    bool plintorMode = false;    ///< scan to the end, and let the edge counts decide
    bool adaptiveSearch = false; ///< make up positions, with steps that follow the curve
    bool jitterEnable = false;   ///< probe for the direction first
    bool afTileMode = false;     ///< score the tile grids, too
    bool blurMMode = false;      ///< go by the blur measurement instead of contrast
    bool referenceScan = false;  ///< scan across the reference position, in fixed steps
};

enum Direction : s16 { down = -1, up = 1 };
constexpr Direction opposite(Direction direction) { return direction == up ? down : up; }
/// A caller's hint: 1 is up, 2 is down, and anything else leaves it to the core.
constexpr Direction hinted(u32 hint, Direction otherwise) {
    return hint == 1 ? up : hint == 2 ? down : otherwise;
}

/// Back to its defaults, without a copy on the filter's small stack.
template <typename T>
void renew(T& object) {
    std::construct_at(&object);
}

} // namespace aaa::focus
