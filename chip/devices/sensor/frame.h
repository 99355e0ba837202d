#pragma once
// A frame as a sensor sends it: when, which part of the array, and how exposed. It holds no pixels;
// whoever needs them asks the scene with this record.

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace chip {

inline constexpr double ticks_a_second = 24e6;

/// The colours of the Bayer pattern. Every sensor's first pixel is red.
enum class Bayer { red, green_by_red, green_by_blue, blue };
constexpr Bayer bayer_at(std::uint32_t x, std::uint32_t y) {
    return static_cast<Bayer>((y & 1) << 1 | (x & 1));
}

struct Exposure {
    std::uint32_t lines = 0;
    double seconds = 0;
    double analog_gain = 1;
    double digital_gain = 1;
};

/// A pixel that sends the same whatever the light: at 1 it is hot, at 0 dead.
struct StuckPixel {
    std::uint32_t x = 0, y = 0; ///< in the array
    float level = 1;
};

/// A kind of focus pixel. Each sees through one half of the lens: H0 and H1 through the sides, V0
/// and V1 through top and bottom.
enum class HalfPixel { h0, h1, v0, v1 };

/// Where a sensor has focus pixels in its array. They are green.
struct FocusPixels {
    struct Pattern {
        HalfPixel kind;
        std::uint32_t x, y, columns, rows, step_x, step_y;
    };
    std::span<const Pattern> patterns;
    /// By how many pixels the two kinds of a pair see a point apart while it is sharp, and by how
    /// many more for each pixel that its blur circle is wide.
    float sharp_shift = 0.3f, shift_by_blur = 0.4244f;
    /// The two of a pair lie side by side under one lens, and see what is in the first one's place.
    bool share_lenses = false;
};

/// How a sensor drives its lanes.
struct LaneSignal {
    unsigned lanes = 0;
    std::uint64_t bits_a_second = 0; ///< of one lane; 0: whatever the receiver wants
};

struct SensorFrame {
    unsigned camera = 0;      ///< its place on the board
    std::uint32_t number = 0; ///< from 0, since the sensor's reset

    // --- times, in ticks of the 24 MHz counter ---
    std::uint64_t start = 0; ///< the first row's exposure ends, and the row is sent
    std::uint64_t end = 0;   ///< the last row has been sent
    std::uint64_t next = 0;  ///< the next frame starts, unless a leader decides that
    double period_seconds = 0;
    double line_seconds = 0;         ///< each row is exposed so much later than the one above,
    bool has_global_shutter = false; ///< unless all are exposed together

    // --- geometry ---
    std::uint32_t array_width = 0, array_height = 0;
    std::uint32_t x = 0, y = 0; ///< of the first pixel, in the array
    std::uint32_t bin_x = 1, bin_y = 1;
    std::uint32_t width = 0, height = 0; ///< as sent, of one exposure

    // --- values ---
    unsigned bits = 10;
    std::uint16_t pedestal = 0;
    Exposure exposure;
    /// A second, short exposure of the same window. Its rows follow those of the first.
    std::optional<Exposure> second;
    std::uint32_t second_lag = 0; ///< in lines
    std::vector<StuckPixel> stuck;
    const FocusPixels* focus_pixels = nullptr; ///< null also where binning joins them with others

    enum class Pattern { none, solid, bars, noise } pattern = Pattern::none;
    std::array<std::uint16_t, 4> solid = {}; ///< by Bayer

    /// The latest pulse of the sensor's flash output. It may have begun in an earlier frame.
    std::uint64_t flash_from = 0, flash_until = 0;

    LaneSignal signal;

    std::uint32_t rows() const { return second ? 2 * height : height; }
};

/// Whoever takes frames. Each start is followed by an end or a break.
class FrameSink {
  public:
    virtual ~FrameSink() = default;
    virtual void frame_starts(const SensorFrame& frame) = 0;
    virtual void frame_ends(const SensorFrame& frame) = 0;
    /// The rest of the frame doesn't come.
    virtual void frame_breaks() = 0;
};

/// The far end of a sensor's lanes. On the low-power link it also has an auxiliary channel, which
/// reaches its configuration data; false means that nobody answers there.
class SensorPort : public FrameSink {
  public:
    virtual bool auxiliary_read(const LaneSignal&, std::uint32_t, std::span<std::uint8_t>) {
        return false;
    }
    virtual bool auxiliary_write(std::uint32_t, std::span<const std::uint8_t>) { return false; }
    virtual bool trains(const LaneSignal&) { return false; }
};

} // namespace chip
