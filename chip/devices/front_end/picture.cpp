/*
 * Draws a sensor's frame into a plane of memory by sampling the scene. The picture is made of
 * cells that each take one colour quad from the scene, and the sensor's stuck pixels are put on
 * top. Focus pixels are a second pass over a finished picture, so they have to come after it.
 * Positions are counted in the plane, and the cutout's origin and steps turn them into positions
 * in the frame.
 */
#include "chip/devices/front_end/picture.h"

#include "chip/devices/scene/shot.h"

#include <algorithm>
#include <optional>

namespace chip {

namespace {

/// Cells hold whole Bayer quads, unless they are single pixels.
std::uint32_t cell_size(std::uint32_t width, Detail detail) {
    // The detail is the number of cells across the width. The division rounds up, and an odd size
    // above 1 grows by one to hold whole quads: 90 pixels in 32 cells give 3, then 4. The sum has
    // 64 bits so that a large count can't wrap it.
    const std::uint64_t cells = static_cast<std::uint32_t>(detail);
    const auto size = static_cast<std::uint32_t>((width + cells - 1) / cells);
    return size <= 1 ? 1 : size + size % 2;
}

/// Where a pixel of the array lies in the cutout. Binning joins pixels of one colour.
std::optional<std::uint32_t> place_of(std::uint32_t in_array, std::uint32_t first,
                                      std::uint32_t bin, std::uint32_t origin, std::uint32_t step) {
    // With a bin of 2, array pixels 0 and 2 both become sent pixel 0, and 1 and 3 become 1; pixel
    // 5 becomes 3. A pixel before the window wraps here, which does no harm because the next check
    // rejects it.
    const std::uint32_t pixel = in_array - first;
    const std::uint32_t sent = pixel / (2 * bin) * 2 + pixel % 2;
    if (in_array < first || sent < origin || (sent - origin) % step != 0) return std::nullopt;
    return (sent - origin) / step;
}

/// Each is a single pixel, however coarse the picture.
void write_stuck_pixels(isp::PixelWriter& writer, const SensorFrame& frame, const Cutout& cutout,
                        Shot& shot) {
    const auto full = static_cast<float>((1u << frame.bits) - 1);
    // A stuck pixel is only one of those that binning joins. With 2 x 2 binning, 10 bits, level 1
    // and a scene value of 100, the sample is 0.25 * 1023 + 0.75 * 100, cut to 330.
    const float share = 1 / static_cast<float>(frame.bin_x * frame.bin_y);
    for (const StuckPixel& it : frame.stuck) {
        const auto x = place_of(it.x, frame.x, frame.bin_x, cutout.x, cutout.step_x);
        const auto y = place_of(it.y, frame.y, frame.bin_y, cutout.y, cutout.step_y);
        if (!x || !y || *x >= writer.plane().right || *y >= frame.height) continue;
        const float others = shot.raw(cutout.x + *x * cutout.step_x, cutout.y + *y * cutout.step_y);
        const auto sample =
            static_cast<std::uint32_t>(share * it.level * full + (1 - share) * others);
        writer.put(*x, *y, static_cast<std::uint16_t>(sample << (16 - frame.bits)));
    }
}

} // namespace

void write_picture(isp::PixelWriter& writer, const Scene& scene, const SensorFrame& frame,
                   const Cutout& cutout, Detail detail) {
    if (detail == Detail::none || cutout.y >= frame.rows()) return;
    const isp::Plane& plane = writer.plane();
    // The early return above keeps this difference from wrapping. The division rounds down: 61
    // remaining rows at a step of 2 give 30.
    const std::uint32_t bottom = std::min(plane.bottom, (frame.rows() - cutout.y) / cutout.step_y);
    const std::uint32_t cell = cell_size(plane.right, detail);
    Shot shot(scene, frame, static_cast<float>(cell * cutout.step_x));
    // The centre of a cell in frame pixels: cells 8 to 16 with origin 100 and step 2 have theirs
    // at 100 + 24 * 2 / 2 = 124.
    const auto middle = [](std::uint32_t first, std::uint32_t end, std::uint32_t origin,
                           std::uint32_t step) {
        return static_cast<float>(origin) + static_cast<float>((first + end) * step) / 2;
    };

    // A band of cells has two different rows, which repeat.
    std::array<std::vector<std::uint16_t>, 2> rows;
    // The rows are indexed from column 0 of the plane, whatever its left edge is, so the grid of
    // cells doesn't shift with the region.
    rows.fill(std::vector<std::uint16_t>(plane.right));
    for (std::uint32_t top = plane.top; top < bottom; top += cell) {
        const std::uint32_t end = std::min(top + cell, bottom), different = std::min(end - top, 2u);
        for (std::uint32_t left = 0; left < plane.right; left += cell) {
            const std::uint32_t right = std::min(left + cell, plane.right);
            const auto quad = shot.quad(middle(left, right, cutout.x, cutout.step_x),
                                        middle(top, end, cutout.y, cutout.step_y));
            for (std::uint32_t row = 0; row < different; ++row)
                for (std::uint32_t first = left; first < std::min(left + 2, right); ++first) {
                    // The colour follows the place in the output, without the step. A thumbnail
                    // with a step of 8 therefore still alternates its colours from pixel to pixel.
                    const Bayer colour = bayer_at(cutout.x + first, cutout.y + top + row);
                    const auto sample = static_cast<std::uint16_t>(
                        quad[static_cast<std::size_t>(colour)] << (16 - frame.bits));
                    for (std::uint32_t x = first; x < right; x += 2)
                        rows[row][x] = sample;
                }
        }
        for (std::uint32_t y = top; y < end; ++y) {
            if (y - top < different)
                writer.put_row(y, rows[y - top]);
            else
                writer.repeat_row(y - 2, y);
        }
    }
    // This comes last, since the cells would overwrite single pixels.
    write_stuck_pixels(writer, frame, cutout, shot);
}

void write_focus_pixels(isp::PixelWriter& writer, const Scene& scene, const SensorFrame& frame,
                        const Cutout& cutout, float part) {
    if (frame.focus_pixels == nullptr || frame.pattern != SensorFrame::Pattern::none ||
        cutout.step_x != 1 || cutout.step_y != 1)
        return;
    const isp::Plane& plane = writer.plane();
    const std::uint32_t bottom = std::min(plane.bottom, frame.height - cutout.y);
    // The range above black. With 10 bits and a pedestal of 64 it is 959, so a level of 0.5 is
    // stored as 64 + 480 = 544, shifted to the top of the 16 bits.
    const auto range = static_cast<float>((1u << frame.bits) - 1 - frame.pedestal);
    const auto put = [&](std::uint32_t x, std::uint32_t y, float level) {
        const float above_black = std::clamp(level, 0.0f, 1.0f) * range + 0.5f;
        writer.put(
            x, y,
            static_cast<std::uint16_t>((frame.pedestal + static_cast<std::uint32_t>(above_black))
                                       << (16 - frame.bits)));
    };
    // Measures the distance from the middle as a share of half the size: a part of 0.5 of 4000
    // pixels shows 1000 to 3000.
    const auto is_shown = [part](std::uint32_t at, std::uint32_t size) {
        return std::abs(2 * static_cast<float>(at) / static_cast<float>(size) - 1) <= part;
    };
    Shot shot(scene, frame);
    for (const FocusPixels::Pattern& it : frame.focus_pixels->patterns) {
        const bool across = it.kind == HalfPixel::h0 || it.kind == HalfPixel::h1;
        // The second half under a shared lens takes its view from the pixel to its left, where the
        // lens is counted, and leaves the neighbours alone.
        const bool is_second = frame.focus_pixels->share_lenses && it.kind == HalfPixel::h1;
        // Left and right halves have their neighbours of the same colour two columns away, the
        // other kinds two rows away. The bounds below shrink by this distance so that both
        // neighbours stay inside.
        const std::uint32_t dx = across ? 2 : 0, dy = 2 - dx;
        for (std::uint32_t row = 0; row < it.rows; ++row) {
            // What lies before the window wraps around, far beyond its end.
            const std::uint32_t in_frame = it.y + row * it.step_y - frame.y,
                                y = in_frame - cutout.y;
            if (y < plane.top + dy || y >= bottom - dy || !is_shown(in_frame, frame.height))
                continue;
            for (std::uint32_t column = 0; column < it.columns; ++column) {
                const std::uint32_t x = it.x + column * it.step_x - frame.x - cutout.x;
                if (x < dx || x >= plane.right - dx || !is_shown(cutout.x + x, frame.width))
                    continue;
                const std::uint32_t lens = x - is_second;
                const Shot::HalfView seen =
                    shot.through_half(static_cast<float>(cutout.x + lens) + 0.5f,
                                      static_cast<float>(in_frame) + 0.5f, it.kind);
                put(x, y, seen.half / 2);
                if (is_second) continue;
                // The neighbours lie two pixels from the lens, hence twice the slope: 0.5 with a
                // slope of 0.01 gives 0.48 and 0.52.
                put(x - dx, y - dy, seen.whole - 2 * seen.slope);
                put(x + dx, y + dy, seen.whole + 2 * seen.slope);
            }
        }
    }
}

} // namespace chip
