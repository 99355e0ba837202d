#pragma once
// How large the buffers are that pools get when a channel is configured. Pure arithmetic.

#include "arch/round_up.h"

#include <algorithm>
#include <array>
#include <optional>

inline constexpr std::size_t MAX_MBNR_IMG_WIDTH = 4224, MAX_MBNR_IMG_HEIGHT = 3176;
inline constexpr std::size_t MAX_AUXSCL_PYR_LEVELS = 4;

namespace imageflow {

/// What the ISP's DMA wants of a line's stride and of a plane's start.
inline constexpr std::size_t dma_alignment = 64;

/// The planes of a buffer.
struct Planes {
    std::size_t count = 0;
    std::array<std::size_t, 4> size = {}, stride = {};
    std::size_t alignment = dma_alignment;
    /// In a compressed frame, the bytes that describe a line, and all of them. They are part of
    /// `size`.
    std::size_t side_band = 0, side_band_total = 0;

    constexpr bool operator==(const Planes&) const = default;

    constexpr Planes& add(std::size_t plane_size, std::size_t plane_stride = 0) {
        size[count] = plane_size;
        stride[count++] = plane_stride;
        return *this;
    }
    constexpr Planes& add_lines(std::size_t lines, std::size_t bytes) {
        const std::size_t padded = arch::round_up(bytes, dma_alignment);
        return add(lines * padded, padded);
    }
    /// Whether as many lines as `other` has, and as long ones, fit into these planes.
    constexpr bool hold(const Planes& other) const {
        for (std::size_t i = 0; i < other.count; ++i)
            if (i >= count || other.stride[i] > stride[i] ||
                other.size[i] / other.stride[i] > size[i] / stride[i])
                return false;
        return true;
    }
};

constexpr Planes one_plane(std::size_t size, std::size_t alignment = dma_alignment,
                           std::size_t stride = 0) {
    return Planes{.alignment = alignment}.add(size, stride);
}

constexpr Planes raw_planes(std::size_t stride, std::size_t width, std::size_t height,
                            bool compressed) {
    if (!compressed) return one_plane(stride * height, dma_alignment, stride);
    constexpr std::size_t alignment = 128, tile = 128, bytes_per_tile = 4;
    const std::size_t side_band =
        arch::round_up((width + tile - 1) / tile * bytes_per_tile, alignment);
    Planes planes = one_plane((stride + side_band) * height, alignment, stride);
    planes.side_band = side_band;
    planes.side_band_total = side_band * height;
    return planes;
}

constexpr Planes thumbnail_planes(std::size_t width, std::size_t height) {
    return Planes{}.add_lines(2 * height, 2 * width);
}
constexpr Planes hue_map_planes(std::size_t width, std::size_t height) {
    return Planes{}.add_lines(height / 4, 12 * width);
}
constexpr std::size_t hue_map_count(std::size_t thumbnails) {
    return std::max<std::size_t>(thumbnails, 8);
}

/// For the widest input that a board gives its depth engine, and for the highest.
constexpr Planes depth_planes() { return Planes{}.add_lines(512, 896); }

/// Nothing for a pixel format that pyramids don't have.
constexpr std::optional<std::size_t> pyramid_line_bytes(int format, std::size_t pixels) {
    switch (format) {
    case 0:
    case 1:
    case 27:
        return pixels;
    case 18:
    case 25:
    case 28:
        return 2 * pixels;
    case 19:
    case 26:
        return (pixels + 2) / 3 * 4; // three pixels to a word
    }
    return {};
}

struct Pyramid {
    Planes luma, chroma;
};

/// Each level is half as wide and high as the one before, the first as the image. There is room for
/// all levels, as cameras share the buffers. Without a width or a height the image is the largest.
/// Nothing for what the hardware can't make.
constexpr std::optional<Pyramid> pyramid_planes(std::size_t width, std::size_t height,
                                                std::size_t levels, int format) {
    if (levels == 0 || levels > MAX_AUXSCL_PYR_LEVELS || !pyramid_line_bytes(format, 0)) return {};
    if (width > MAX_MBNR_IMG_WIDTH || height > MAX_MBNR_IMG_HEIGHT) return {};
    const bool given = width != 0 && height != 0;
    const std::size_t w = arch::round_up(given ? width : MAX_MBNR_IMG_WIDTH, 16);
    const std::size_t h = arch::round_up(given ? height : MAX_MBNR_IMG_HEIGHT, 16);
    Pyramid pyramid;
    for (std::size_t level = 1; level <= MAX_AUXSCL_PYR_LEVELS; ++level) {
        pyramid.luma.add_lines(h >> level, *pyramid_line_bytes(format, w >> level));
        pyramid.chroma.add_lines(h >> level, *pyramid_line_bytes(format, w >> (level - 1)));
    }
    return pyramid;
}

} // namespace imageflow
