#pragma once
// From the sensor's pixels to a statistics engine's, along one axis: through the crop, the sensor
// interface's scaling and the engine's decimation. Pure arithmetic that takes any input.

#include <algorithm>
#include <cstdint>

namespace festat {

/// The end lies behind the last pixel.
struct Span {
    std::int64_t start = 0, end = 0;

    static constexpr Span of(std::int64_t start, std::int64_t size) {
        return {start, start + size};
    }
    constexpr std::int64_t size() const { return end - start; }
    /// The middle half.
    constexpr Span centre() const { return {start + size() / 4, start + 3 * size() / 4}; }
    constexpr bool operator==(const Span&) const = default;
};

constexpr std::int64_t down4(std::int64_t value) { return value & ~std::int64_t{3}; }
/// 0 for a divisor of 0.
constexpr std::int64_t divided(std::int64_t dividend, std::int64_t divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}

/// How far the focus filters need a window to stay from the edges.
struct Margins {
    std::int64_t before = 0, both = 0, behind = 0;
};
inline constexpr Margins focus_margins_x = {12, 24, 12}, focus_margins_y = {4, 8, 58};

/// So many equal blocks in a row.
struct Blocks {
    Span span;
    std::int64_t count = 0, step = 0;
};

struct Axis {
    static constexpr std::uint32_t unity = 0x10000;
    static constexpr std::int64_t largest = 0x1FFC; ///< that a register holds

    std::uint32_t input = 0;
    std::int32_t cropStart = 0;
    std::uint32_t cropSize = 0; ///< 0: there is no crop
    std::uint32_t ratio = unity;
    std::uint16_t limit = 0; ///< of the scaled size; 0: none
    std::uint8_t shift = 0;

    constexpr std::int64_t scale(std::int64_t pixels) const {
        const std::int64_t sane = std::clamp<std::int64_t>(pixels, 0, 0xFFFFF);
        return std::min(sane * (ratio >> shift) >> 16, largest);
    }
    constexpr std::int64_t unscale(std::int64_t pixels) const {
        return divided(pixels * unity, ratio >> shift);
    }
    /// Back to the sensor's pixels.
    constexpr Span unmap(Span it) const {
        return Span::of(cropStart + unscale(it.start), unscale(it.size()));
    }
    constexpr std::int64_t limited(std::int64_t scaled) const {
        return limit != 0 ? std::min<std::int64_t>(scaled, limit >> shift) : scaled;
    }
    /// How much reaches the engine.
    constexpr std::int64_t extent() const { return scale(cropSize != 0 ? cropSize : input); }

    /// A window relative to the crop, and inside it.
    constexpr Span cropped(Span it) const {
        const std::int64_t size = cropSize;
        const std::int64_t start =
            std::max<std::int64_t>(std::min(it.start - cropStart, size - 8), 0);
        return {start,
                std::max(start, std::min(std::max<std::int64_t>(it.end - cropStart, 8), size))};
    }

    /// The region of a component.
    constexpr Span region(Span it) const {
        std::int64_t end = std::max<std::int64_t>(it.end - cropStart, 8);
        if (cropSize != 0) end = std::min<std::int64_t>(end, cropSize);
        end = limited(scale(end));
        return {std::min(scale(it.start - cropStart), end), end};
    }

    /// A window of exposure, which has been cropped: it is cut at the frame's end.
    constexpr Span cut(Span it) const {
        return inside(Span::of(scale(it.start), scale(it.size())));
    }
    /// The same for one that is scaled already.
    constexpr Span inside(Span it) const {
        const std::int64_t end = down4(extent());
        if (end == 0) return it;
        const std::int64_t start = std::min(it.start, end - 4);
        return Span::of(start, it.size() < 0 ? 0 : std::min(it.size(), end - start));
    }

    /// A window of focus or for a face, which has been cropped: it is rounded outwards, and pushed
    /// back from the edges where there is room for that.
    constexpr Span placed(Span it, Margins margins) const {
        const auto at_most = [](std::int64_t value, std::int64_t room) {
            return room < 0 ? value : std::min(value, room);
        };
        const std::int64_t aligned = down4(scale(it.start));
        const std::int64_t size =
            at_most(down4(scale(it.size()) + 3), extent() - margins.both - aligned);
        const std::int64_t start = std::max(aligned, margins.before);
        return Span::of(at_most(start, down4(extent() - margins.behind - size)), size);
    }

    /// The region keeps the number of blocks that it has in the sensor's pixels, whatever becomes
    /// of it. Their size is a multiple of `grain`, and at least `smallest`.
    constexpr Blocks blocks(Span it, std::int64_t block, std::int64_t grain,
                            std::int64_t smallest) const {
        const Span mapped = region(it);
        const std::int64_t count =
            std::clamp<std::int64_t>(divided(it.size(), block), 1, largest / smallest);
        const std::int64_t step = std::max(mapped.size() / count / grain * grain, smallest);
        return {Span::of(std::min(mapped.start, largest - count * step), count * step), count,
                step};
    }
    /// Moved back so that it ends in the frame.
    constexpr Span pulled_in(Span it) const {
        const std::int64_t end = (limit != 0 ? limit : input) >> shift;
        if (it.end <= end) return it;
        return {std::max<std::int64_t>(it.start - (it.end - end), 0), end};
    }

    /// Where a shading grid's origin lies, in cells with 15 fraction bits.
    constexpr std::uint32_t grid_offset(std::uint32_t offset, std::int64_t cell) const {
        const std::int64_t fine = divided(scale(std::int64_t{cropStart} + offset) << 17, cell);
        return static_cast<std::uint32_t>((fine / 2 + 1) / 2);
    }
};

} // namespace festat
