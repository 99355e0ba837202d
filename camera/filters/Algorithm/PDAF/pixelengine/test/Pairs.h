/*
 * Builds artificial sensor data with a known shift and runs the engine on it. Noise gives a
 * brightness at any position, expose samples it through the focus pixels of a sensor description
 * and writes the resulting planes into a Slice. prepare sets up a context for those slices, run
 * feeds them to the engine, and measure does both. The results stay in the Measurement's context,
 * where they can be read by tile or as a median.
 */
#pragma once
// A picture that is known between its pixels, as focus pixels see it, and the planes that the ISP
// makes of them. Written down apart from the engine that reads them.

#include "camera/filters/Algorithm/PDAF/pixelengine/PDAFPixelEngine.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/Update.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/focus_pixels/settings.h"

#include <cmath>
#include <cstring>
#include <memory>
#include <numbers>
#include <random>
#include <span>
#include <vector>

namespace PDAF::test {

/// Smooth noise: waves of every direction, whose amplitudes have fallen to 1/e at a period.
class Noise {
  public:
    // The same seed gives the same picture, so a test can be repeated.
    Noise(double rms, double period, unsigned seed = 1) {
        std::mt19937 random(seed);
        std::normal_distribution<double> normal;
        constexpr int waves = 64;
        for (int i = 0; i < waves; ++i) {
            const double cut = std::numbers::pi / period; // of the power: e^-2 at twice that
            // Without the phases all cosines would be 1 at (0, 0) and pile up to a peak there.
            waves_.push_back({normal(random) * cut, normal(random) * cut, 6.3 * i * i});
        }
        // A cosine has a mean square of 1/2, so 64 waves of this amplitude together have the mean
        // square rms * rms.
        amplitude_ = rms * std::sqrt(2.0 / waves);
    }
    double operator()(double x, double y) const {
        double sum = 0;
        for (const auto& [u, v, phase] : waves_)
            sum += std::cos(u * x + v * y + phase);
        // Varies around the middle of the 12-bit range.
        return 2048 + amplitude_ * sum;
    }

  private:
    struct Wave {
        double u, v, phase;
    };
    std::vector<Wave> waves_;
    double amplitude_;
};

/// What one raw scaler writes into memory.
struct Slice {
    Rect fpcRect, afeRect;
    std::vector<std::uint8_t> fpc, afe;
    std::vector<std::uint8_t> afeAlone; ///< with the cells' pixels in their records

    /// Copies of exactly their size, so that the sanitizers see who reads beyond.
    static std::unique_ptr<std::uint8_t[]> copy(const std::vector<std::uint8_t>& plane) {
        auto it = std::make_unique<std::uint8_t[]>(plane.size());
        std::ranges::copy(plane, it.get());
        return it;
    }
};

// Writes 16 bits for each word, low byte first. Negative words come out in two's complement: -2
// becomes FE FF.
inline void put_words(std::vector<std::uint8_t>& to, std::initializer_list<int> words) {
    for (const int word : words)
        for (const int byte : {word, word >> 8})
            to.push_back(static_cast<std::uint8_t>(byte));
}

/// A focus pixel, and what its pair's halves see in its place.
struct FocusPixel {
    int type, x, y;
    double first, second, slope;

    // With first = 100 and second = 110 the half is 5. A pixel of type 0 then has 100 of its own
    // and one of type 1 has 110, and both come to a mean of 105.
    int half() const { return static_cast<int>(std::lround((second - first) / 2)); }
    int own() const { return static_cast<int>(std::lround(type % 2 == 0 ? first : second)); }
    int mean() const { return type % 2 == 0 ? own() + half() : own() - half(); }

    /// As the collector records it.
    void put_record(Slice& to) const {
        constexpr double limits[] = {0.5, 1, 2, 4, 8, 16};
        constexpr int scales[] = {4, 4, 4, 8, 16, 32, 64, 64};
        // The distance in pixels between the two views, from their difference and the slope. A
        // flat spot gets a value beyond every limit.
        const double shift = slope == 0 ? 1000 : std::abs((second - first) / slope);
        int exponent = 0;
        // Counts the limits that are reached: a shift of 3 gives exponent 3 and so scale 8. A
        // slope of 100 is then stored as 100 / 2 * 8 = 400.
        while (exponent < 6 && shift >= limits[exponent])
            ++exponent;
        // The last class is written as 7, so 6 never appears in a record.
        if (exponent == 6) exponent = 7;
        const double scaled = std::clamp(slope / 2 * scales[exponent], -4095.0, 4095.0);
        // The factor of 8 frees the lower three bits, which hold the exponent in b1. With the
        // limit of 4095 the result stays within 16 signed bits.
        const int b0 = std::clamp(half(), -4095, 4095) * 8,
                  b1 = static_cast<int>(std::lround(scaled)) * 8 | exponent, b2 = 255 << 4 | 15;
        put_words(to.afe, {b0, b1, b2});
        // The same record with the pixel's own value added, for the modes that have no fpc plane.
        put_words(to.afeAlone, {b0, b1, b2, own()});
    }
};

/// The planes of a window and of a region in it, where the halves of the lens see the picture
/// `shift` pixels apart.
template <typename Picture>
Slice expose(const SensorDescr& descr, const Rect& window, const Rect& region, double shift,
             const Picture& picture) {
    Slice it = {window, region, {}, {}, {}};
    // Gathers the focus pixels inside a rectangle by row, from top to bottom.
    const auto rows_of = [&](const Rect& rect) {
        std::vector<std::vector<FocusPixel>> rows(static_cast<std::size_t>(rect.size.y));
        for (const auto& [type, grid] : descr.focusLayout)
            for (int y = grid.startY; y < grid.startY + grid.countY * grid.spacingY;
                 y += grid.spacingY)
                for (int x = grid.startX; x < grid.startX + grid.countX * grid.spacingX;
                     x += grid.spacingX) {
                    if (!rect.containsRect({{x, y}, {1, 1}})) continue;
                    // Types 0 and 1 are displaced along x, the others along y.
                    const auto sees = [&](double offset) {
                        return type < 2 ? picture(x + offset, y) : picture(x, y + offset);
                    };
                    // Both halves move by half the shift in opposite directions, so the pixel
                    // stays in the middle. The slope is taken across one pixel.
                    rows[static_cast<std::size_t>(y - rect.start.y)].push_back(
                        {static_cast<int>(type), x, y, sees(-shift / 2), sees(shift / 2),
                         sees(0.5) - sees(-0.5)});
                }
        // Rows without focus pixels take no space in the planes.
        std::erase_if(rows, [](const auto& row) { return row.empty(); });
        // Several patterns can share a row, and they were added one after another, not by x.
        for (auto& row : rows)
            std::ranges::sort(row, {}, &FocusPixel::x);
        return rows;
    };
    for (const auto& row : rows_of(window))
        for (const FocusPixel& pixel : row)
            put_words(it.fpc, {pixel.own() * 16, pixel.mean() * 16});

    std::vector<std::vector<FocusPixel>> horizontal, vertical;
    // A row's first pixel decides for the whole row, so a row must not mix directions.
    for (auto& row : rows_of(region))
        (row[0].type < 2 ? horizontal : vertical).push_back(std::move(row));
    // The collector is some rows late with the vertical pairs.
    const std::size_t late = descr.arrangement == 3 ? 4 : 3;
    for (std::size_t h = 0, v = 0; h < horizontal.size() || v < vertical.size();) {
        // With a delay of 3 the rows come as H0, H1, H2, V0, H3, V1. Once the horizontal rows run
        // out, the remaining vertical ones follow.
        const bool next = h < horizontal.size() && (vertical.empty() || h - v < late);
        for (const FocusPixel& pixel : next ? horizontal[h++] : vertical[v++])
            pixel.put_record(it);
    }
    return it;
}

/// Measures tiles of 160 pixels.
struct Measurement {
    // On the heap, so the context keeps its address when a Measurement is moved.
    std::unique_ptr<Update> update = std::make_unique<Update>();
    int tiles = 0;

    const PixelEngine::TileResult& operator[](int tile) const {
        return update->context.output.tiles[tile];
    }
    template <typename Value>
    double median(const Value& value) const {
        std::vector<double> values;
        for (int t = 0; t < tiles; ++t)
            values.push_back(value((*this)[t]));
        // For an even number of tiles this is the upper of the two middle values. There must be at
        // least one tile.
        std::ranges::nth_element(values, values.begin() + tiles / 2);
        return values[static_cast<std::size_t>(tiles / 2)];
    }
};

struct Options {
    bool withFpc = true, correlation = true, vectors = false;
    RoiType roiType = RoiType::DEFAULT;
    MiniMap miniMap = {};
    FrameInfo frame = {};
};

/// Runs the engine on a context that is set up.
inline void run(const Measurement& it, std::span<const Slice> slices) {
    using namespace PixelEngine;
    // Although the Measurement is const, the context behind its pointer is written to.
    Context& context = it.update->context;
    const bool withFpc = context.inputMode <= FPC_AFE_DUAL;
    std::unique_ptr<std::uint8_t[]> fpc[2], afe[2];
    for (std::size_t k = 0; k < slices.size(); ++k) {
        // The copies live until run returns, so the engine must be finished with them by then.
        fpc[k] = Slice::copy(slices[k].fpc);
        afe[k] = Slice::copy(withFpc ? slices[k].afe : slices[k].afeAlone);
    }
    // Process_x2 serves two modes with different planes, so the arguments must fit the context's
    // inputMode.
    switch (context.inputMode) {
    case FPC_AFE:
        return Process_x2(fpc[0].get(), afe[0].get(), &context);
    case FPC_AFE_DUAL:
        return Process_x4(fpc[0].get(), afe[0].get(), fpc[1].get(), afe[1].get(), &context);
    case AFE:
        return Process_x1(afe[0].get(), &context);
    case AFE_DUAL:
        return Process_x2(afe[0].get(), afe[1].get(), &context);
    }
}

/// `part` is what is measured; it begins on the focus grid.
inline Measurement prepare(const SensorDescr& descr, std::span<const Slice> slices,
                           const Rect& part, const Options& options = {}) {
    Measurement it;
    Update& update = *it.update;
    // Rounds up, so 161 pixels need 2 tiles and the last may be partly filled.
    const auto tiles = [](int length) { return (length + 159) / 160; };
    update.subsetSensorRect = update.sensorRect = part;
    update.tileCount = {tiles(part.size.x), tiles(part.size.y)};
    update.subsetTileRect = Rect::WithSize(update.tileCount);
    update.tileSize = {160, 160};
    it.tiles = update.tileCount.x * update.tileCount.y;
    // Starts from the caller's frame, but the fields set below replace what it holds there.
    FrameInfo& frame = update.frameInfo = options.frame;
    frame.crop = Rect::WithSize({descr.sizeX, descr.sizeY});
    frame.focusPosition = 100;
    std::ranges::copy(std::initializer_list<float>{1, 1, 0.1f}, frame.noiseModel);
    frame.sensorGain = frame.totalGain = 1;
    frame.lux = 500;
    for (std::size_t k = 0; k < slices.size(); ++k) {
        frame.afe.rects[k] = slices[k].afeRect;
        if (options.withFpc) frame.fpc.rects[k] = slices[k].fpcRect;
    }
    // One or two slices give 0 or 1 with fpc planes, and 2 or 3 without.
    const auto mode = static_cast<unsigned>((options.withFpc ? 0 : 2) + slices.size() - 1);
    UpdateSetup({&descr, nullptr, {frame.crop, 1, 1}, VIDEO}, mode, options.roiType,
                options.correlation, 0, options.miniMap, update);

    // Set after UpdateSetup, so that the setup cannot replace the choice.
    it.update->context.engineImpl = options.vectors;
    return it;
}

// To change the context before the engine runs, call prepare and run separately.
inline Measurement measure(const SensorDescr& descr, std::span<const Slice> slices,
                           const Rect& part, const Options& options = {}) {
    Measurement it = prepare(descr, slices, part, options);
    run(it, slices);
    return it;
}

} // namespace PDAF::test
