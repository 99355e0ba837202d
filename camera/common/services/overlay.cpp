#include "camera/common/services/overlay.h"

#include "arch/saturate.h"

#include <algorithm>

namespace overlay {

namespace {

struct Colour {
    std::uint8_t y, cb, cr;
};

constexpr Colour palette[] = {
    {0, 0, 0},       {240, 240, 240}, {240, 0, 0},     {240, 0, 240},   {240, 240, 0},
    {240, 128, 128}, {67, 111, 178},  {92, 103, 201},  {104, 99, 213},  {110, 98, 219},
    {88, 96, 162},   {123, 81, 178},  {140, 73, 187},  {149, 69, 191},  {107, 86, 149},
    {150, 66, 159},  {171, 56, 164},  {182, 51, 166},  {65, 140, 180},  {88, 145, 204},
    {100, 148, 216}, {106, 149, 222}, {82, 159, 80},   {114, 173, 57},  {129, 181, 46},
    {137, 185, 40},  {75, 142, 172},  {103, 149, 193}, {118, 152, 203}, {125, 154, 208},
    {65, 169, 146},  {87, 189, 154},  {99, 198, 159},  {105, 203, 160}, {93, 118, 72},
    {129, 113, 45},  {148, 111, 32},  {157, 110, 25},  {72, 165, 112},  {99, 182, 104},
    {112, 191, 100}, {119, 195, 98},  {25, 128, 128},  {76, 128, 128},  {153, 128, 128},
    {203, 128, 128},
};
constexpr _eColor saliency_outline = 1;

constexpr std::int64_t even(std::int64_t value) { return value & ~1; }

/// From (left, top) to before (right, bottom). Columns are even; in two planes rows are too.
void fill(const Canvas& canvas, Colour colour, std::int64_t left, std::int64_t top,
          std::int64_t right, std::int64_t bottom) {
    for (std::int64_t y = top; y < bottom; ++y) {
        std::uint8_t* const row = canvas.luma + y * canvas.stride;
        for (std::int64_t x = left; x < right; x += 2) {
            if (canvas.chroma == nullptr) {
                std::ranges::copy(std::initializer_list{colour.y, colour.cb, colour.y, colour.cr},
                                  row + 2 * x);
                continue;
            }
            row[x] = row[x + 1] = colour.y;
            std::uint8_t* const pair = canvas.chroma + y / 2 * canvas.stride + x;
            pair[0] = colour.cb;
            pair[1] = colour.cr;
        }
    }
}

/// From blue through green to red, in the studio range of ITU-R BT.601.
Colour heat_colour(int value) {
    const auto peak = [value](int at) {
        return std::clamp(4 * (96 - std::abs(value - at)), 0, 255);
    };
    const int r = peak(192), g = peak(128), b = peak(64);
    const auto mix = [&](int red, int green, int blue, int zero) {
        return static_cast<std::uint8_t>(((red * r + green * g + blue * b + 128) >> 8) + zero);
    };
    return {mix(66, 129, 25, 16), mix(-38, -74, 112, 128), mix(112, -94, -18, 128)};
}

struct Thumbnail {
    std::int64_t x, y, width, height, cell;
};

Thumbnail place_thumbnail(const Canvas& canvas, const sROISaliencyNode& node,
                          const sSaliencyDisplayCfg& settings) {
    using enum sSaliencyDisplayCfg::Corner;
    const std::int64_t cell = settings.zoom != 0 ? 2 * settings.zoom : 6;
    const std::int64_t width = cell * node.mapWidth, height = cell * node.mapHeight;
    const std::int64_t margin = settings.corner <= BOTTOM_LEFT ? settings.margin : 0;
    const bool right = settings.corner == TOP_RIGHT || settings.corner == BOTTOM_RIGHT;
    const bool low = settings.corner == BOTTOM_RIGHT || settings.corner == BOTTOM_LEFT;
    return {right ? canvas.width - margin - width : margin,
            low ? canvas.height - margin - height : margin, width, height, cell};
}

bool has_map(const sROISaliencyNode& node) {
    return node.mapValid != 0 && node.mapWidth != 0 && node.mapHeight != 0 && node.mapStride != 0 &&
           std::size_t{node.mapHeight - 1u} * node.mapStride + node.mapWidth <= sizeof(node.map);
}

} // namespace

void DrawRect(const Canvas& canvas, _eColor color, const sFloatRect& rect) {
    const float x = std::max(rect.x, 0.0f), y = std::max(rect.y, 0.0f);
    if (!(x < 1 && y < 1 && rect.width > 0 && rect.width < 1 && rect.height > 0 && rect.height < 1))
        return;
    const auto pixels = [](float fraction, std::int32_t whole) {
        return std::int64_t{arch::saturate<std::int32_t>(fraction * static_cast<float>(whole))};
    };
    const std::int64_t width = canvas.width, height = canvas.height;
    std::int64_t left = pixels(x, canvas.width) + canvas.xOffset,
                 top = pixels(y, canvas.height) + canvas.yOffset;
    if (left < 0 || top < 0 || left >= width - 4 || top >= height - 4) return;
    const std::int64_t right = even(std::min(left + pixels(rect.width, canvas.width), width - 2));
    std::int64_t bottom = std::min(top + pixels(rect.height, canvas.height), height - 2);
    left = even(left);

    std::int64_t sidesEnd = bottom + 1;
    if (canvas.chroma != nullptr) {
        top = even(top);
        sidesEnd = bottom = even(bottom);
    }
    const Colour colour = palette[color < std::size(palette) ? color : 0];
    fill(canvas, colour, left, top, right, top + 2);
    fill(canvas, colour, left, bottom, right, bottom + 2);
    fill(canvas, colour, left, top, left + 2, sidesEnd);
    fill(canvas, colour, right, top, right + 2, sidesEnd);
}

void DrawSaliency(const Canvas& canvas, const sROISaliencyNode& node,
                  const sSaliencyDisplayCfg& settings) {
    if (canvas.chroma == nullptr || !has_map(node)) return;
    const Thumbnail at = place_thumbnail(canvas, node, settings);
    const std::int64_t left = even(at.x + canvas.xOffset), top = even(at.y + canvas.yOffset);
    if (left < 0 || top < 0 || left + at.width > canvas.width || top + at.height > canvas.height)
        return;

    const std::span rects(node.rects, std::min<std::size_t>(node.numRects, std::size(node.rects)));
    for (const sFloatRect& rect : rects)
        DrawRect(canvas, saliency_outline, rect);
    for (int row = 0; row < node.mapHeight; ++row) {
        for (int column = 0; column < node.mapWidth; ++column) {
            const std::int64_t x = left + column * at.cell, y = top + row * at.cell;
            fill(canvas, heat_colour(node.map[row * node.mapStride + column]), x, y, x + at.cell,
                 y + at.cell);
        }
    }
    const auto shrunk = [](float value, std::int64_t size, std::int64_t origin,
                           std::int32_t whole) {
        return (value * static_cast<float>(size) + static_cast<float>(origin)) /
               static_cast<float>(whole);
    };
    for (const sFloatRect& rect : rects)
        DrawRect(canvas, saliency_outline,
                 {shrunk(rect.x, at.width, at.x, canvas.width),
                  shrunk(rect.y, at.height, at.y, canvas.height),
                  shrunk(rect.width, at.width, 0, canvas.width),
                  shrunk(rect.height, at.height, 0, canvas.height)});
}

} // namespace overlay
