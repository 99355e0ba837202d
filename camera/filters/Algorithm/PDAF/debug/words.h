#pragma once
// How the debug records pack what phase detection knows. Host tools read them, so their places are
// fixed.

#include "arch/saturate.h"
#include "camera/filters/Algorithm/PDAF/control/Controller.h"
#include "camera/filters/Algorithm/PDAF/scene/Scene.h"
#include "camera/records/focus_pixels/SensorDescr.h"

#include <cmath>

namespace PDAF::Debug {

/// The nearest whole number, kept within its type, or within closer limits.
template <std::integral T>
T nearest(float value, T low = std::numeric_limits<T>::min(),
          T high = std::numeric_limits<T>::max()) {
    return std::clamp(arch::saturate<T>(std::round(value)), low, high);
}
template <std::integral T>
constexpr T limited(std::int64_t value) {
    using Limits = std::numeric_limits<T>;
    return static_cast<T>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

/// Fields of one word, from its lowest bit on.
template <std::unsigned_integral T>
class Fields {
  public:
    /// The largest value that fits stands for any larger one.
    constexpr Fields& add(int width, std::uint64_t value) {
        return put(width, std::min(value, mask(width)));
    }
    /// Two's complement.
    constexpr Fields& add_signed(int width, std::int64_t value) {
        const std::int64_t end = std::int64_t{1} << (width - 1);
        return put(width, static_cast<std::uint64_t>(std::clamp(value, -end, end - 1)));
    }
    constexpr operator T() const { return word_; }

  private:
    static constexpr std::uint64_t mask(int width) { return (std::uint64_t{1} << width) - 1; }
    constexpr Fields& put(int width, std::uint64_t value) {
        word_ = static_cast<T>(word_ | (value & mask(width)) << used_);
        used_ += width;
        return *this;
    }
    T word_ = 0;
    int used_ = 0;
};

// Codes for what has other numbers inside.
std::uint8_t code_of(RoiType type);
std::uint8_t code_of(Status status);
std::uint8_t code_of(FocusMethod method);

struct PackedRect {
    std::int16_t x = 0, width = 0, y = 0, height = 0;

    PackedRect() = default;
    PackedRect(const Rect& rect);
};

struct PackedRoi {
    PackedRect rect;
    std::uint16_t trackCount = 0;
    std::uint8_t weight = 0; ///< 7 fraction bits
    std::uint8_t type = 0;   ///< its code; bit 4: valid

    PackedRoi() = default;
    explicit PackedRoi(const ROIManager::TrackedRoi& roi);
};
static_assert(sizeof(PackedRoi) == 12);

struct PackedTile {
    std::uint32_t measure = 0;
    std::uint16_t flags = 0;
    std::uint8_t weight = 0, reserved = 0;

    PackedTile() = default;
    PackedTile(const PDAF::Region::Tile& tile, int measure);
};
static_assert(sizeof(PackedTile) == 8);

/// Packs the measure of a region's tile or, with fewer counts, of its summary.
std::uint32_t pack_measure(const PixelEngine::Measure& it, int measure, std::uint32_t mostCounts);

struct PackedRegion {
    std::uint16_t type = 0;
    PackedRect rect;
    std::uint16_t tiling[2] = {}; ///< one word: columns, tile width, rows, tile height

    PackedRegion() = default;
    /// Whether it is active stands in bit 0, its type from `typeBit` on.
    PackedRegion(const PDAF::Region& region, int typeBit);
};
static_assert(sizeof(PackedRegion) == 14);

/// What one kind of measures says about the scene.
struct PackedScene {
    std::uint32_t combined[Histogram::NBINS], accumulated[Histogram::NBINS];
    std::uint16_t objectWeight; ///< 8 fraction bits
    std::uint8_t result;        ///< the region's code, then the flare level
    std::uint8_t reserved;
    std::uint16_t total, totalValid;
    std::uint32_t totalConf;
    // For the primary, the secondary and the chosen defocus.
    std::uint16_t percentile[3]; ///< 9 fraction bits
    std::int16_t defocus[3];     ///< 6 fraction bits

    void pack(const SceneInfo& info, int flareShift, std::uint16_t mostWeight);
};
static_assert(sizeof(PackedScene) == 768);

} // namespace PDAF::Debug
