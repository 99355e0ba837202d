#pragma once
// What crops are worked out with.

#include "camera/records/geometry.h"

#include <algorithm>
#include <optional>
#include <span>

namespace camera {

/// 0 for a step of 0.
constexpr std::uint32_t floor_to(std::uint32_t value, std::uint32_t step) {
    return step != 0 ? value / step * step : 0;
}

constexpr sRectSize size_of(const auto& it) { return {it.width, it.height}; }
constexpr sRectSize smaller_of(sRectSize a, sRectSize b) {
    return {std::min(a.width, b.width), std::min(a.height, b.height)};
}
constexpr sRectSize larger_of(sRectSize a, sRectSize b) {
    return {std::max(a.width, b.width), std::max(a.height, b.height)};
}

constexpr bool same(const sBTRect& a, const sBTRect& b) {
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}

/// It may be the larger of the two.
constexpr sBTRect centred_in(const sBTRect& frame, sRectSize size) {
    return {frame.x + static_cast<std::int32_t>(frame.width - size.width) / 2,
            frame.y + static_cast<std::int32_t>(frame.height - size.height) / 2, size.width,
            size.height};
}

constexpr sBTRect relative_to(const sBTRect& frame, const sBTRect& rect) {
    return {rect.x - frame.x, rect.y - frame.y, rect.width, rect.height};
}

/// By the shortest way, and cut only where it is larger than the frame.
constexpr sBTRect moved_into(const sBTRect& frame, const sBTRect& rect) {
    const auto [width, height] = smaller_of(size_of(rect), size_of(frame));
    return {std::clamp(rect.x, frame.x, frame.x + static_cast<std::int32_t>(frame.width - width)),
            std::clamp(rect.y, frame.y, frame.y + static_cast<std::int32_t>(frame.height - height)),
            width, height};
}

/// Covers those that count; nothing when none does.
constexpr std::optional<sBTRect> union_of(std::span<const std::pair<bool, sBTRect>> rects) {
    std::optional<sBTRect> all;
    for (const auto& [counts, it] : rects) {
        if (!counts) continue;
        const sBTRect had = all.value_or(it);
        const std::int32_t x = std::min(had.x, it.x), y = std::min(had.y, it.y);
        all = sBTRect{x, y, std::max(had.x + had.width, it.x + it.width) - x,
                      std::max(had.y + had.height, it.y + it.height) - y};
    }
    return all;
}

/// A compressed picture begins at one of its tiles.
constexpr sBTRect on_compression_grid(const sBTRect& rect) {
    return {rect.x & ~31, rect.y & ~7, rect.width, rect.height};
}

} // namespace camera
