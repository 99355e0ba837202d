#pragma once
// Units and habits that all parts of exposure share.

#include "camera/drivers/Algorithm/3A/common/tile_coverage.h"
#include "camera/records/exposure/result.h"
#include "camera/records/exposure/settings.h"
#include "camera/records/metadata.h"
#include "pellum/objects/CLogger.h"
#include "pellum/objects/CObject.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

// For a core and for its parts alike.
#define AE_ERROR(...) PELLUM_ERROR(DbgLevelGet(), __VA_ARGS__)
#define AE_WARNING(...) PELLUM_WARNING(DbgLevelGet(), __VA_ARGS__)
#define AE_MESSAGE(...) PELLUM_MESSAGE(DbgLevelGet(), __VA_ARGS__)
/// Logs what doesn't hold, and leaves the function with false.
#define AE_REQUIRE(condition) AE_REQUIRE_TEXT(#condition, condition)
#define AE_REQUIRE_TEXT(text, condition)                                                           \
    if (!(condition)) return AE_ERROR("%s: refused: %s", NameGet(), text), false

namespace aaa::exposure {

using ll = long long; ///< for printing
using ull = unsigned long long;

inline constexpr u32 unity = 256;              ///< of gains and ratios
inline constexpr u32 longest_frame = 0xffffff; ///< lines

/// An exposure with all its settings, and the same without a new integration time.
inline constexpr u16 request_gains = AE_REQUEST_ANALOG_GAIN | AE_REQUEST_ISP_GAIN |
                                     AE_REQUEST_FRAME_LENGTH | AE_REQUEST_BINNING_GAIN;
inline constexpr u16 request_all = request_gains | AE_REQUEST_EXPOSURE;
inline constexpr u16 request_infrared = request_all | AE_REQUEST_INFRARED;

constexpr u16 limit16(u64 value) { return u16(std::min<u64>(value, 0xffff)); }
constexpr u32 limit32(u64 value) { return u32(std::min<u64>(value, 0xffffffff)); }

/// The gain that makes an EIT of a time.
constexpr u64 gain_for(u64 eit, u64 time) { return quotient(eit << 8, time); }
constexpr u64 rounded_gain_for(u64 eit, u64 time) { return rounded_quotient(eit << 8, time); }

constexpr u64 ComputeEIT(const EITUpdateParams& set, u32 scale) {
    return ((u64{set.analogGain} * set.exposure >> 8) * set.digitalGain >> 8) * scale >> 8;
}

/// Unlike std::clamp it takes limits that are out of order: the upper one is applied first.
template <typename T>
constexpr T bounded(T value, std::type_identity_t<T> low, std::type_identity_t<T> high) {
    return std::max(std::min(value, high), low);
}

struct CurvePoint {
    s32 x, y;
};
/// Linear in steps of a 256th between the points, and level beyond them.
constexpr s32 interpolate(std::span<const CurvePoint> curve, s32 x) {
    if (x <= curve.front().x) return curve.front().y;
    for (std::size_t i = 1; i < curve.size(); ++i) {
        const CurvePoint from = curve[i - 1], to = curve[i];
        if (x <= to.x)
            return from.y + ((to.y - from.y) * (((x - from.x) << 8) / (to.x - from.x)) >> 8);
    }
    return curve.back().y;
}

template <typename T>
using Map = std::array<std::array<T, grid_side>, grid_side>;
using TileMap = Map<u32>;

/// The part of the maps that the statistics fill.
struct Grid {
    u32 numTilesX = grid_side, numTilesY = grid_side;

    bool operator==(const Grid&) const = default;
    constexpr u32 count() const { return numTilesX * numTilesY; }
    template <typename Visit>
    constexpr void each(Visit&& visit) const {
        for (u32 y = 0; y < numTilesY; ++y)
            for (u32 x = 0; x < numTilesX; ++x)
                visit(y, x);
    }
    /// What a map of 16 x 16 tiles would have there. The host may have chosen fewer.
    constexpr u32 stretched(const TileMap& map, u32 y, u32 x) const {
        return map[y * numTilesY / grid_side][x * numTilesX / grid_side];
    }
    /// Row after row, without gaps.
    template <typename From, typename To>
    constexpr void pack(const Map<From>& map, To* out) const {
        each([&](u32 y, u32 x) { *out++ = To(map[y][x]); });
    }
};

/// A part logs under its core's name and debug level.
class Part {
  public:
    explicit Part(const CObject& core) : core_(core) {}

  protected:
    int DbgLevelGet() const { return core_.DbgLevelGet(); }
    const char* NameGet() const { return core_.NameGet(); }
    const CObject& Core() const { return core_; }

  private:
    const CObject& core_;
};

} // namespace aaa::exposure
