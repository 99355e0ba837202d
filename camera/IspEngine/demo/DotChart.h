#pragma once
// The picture that the host has warped and searched in the demonstrations: 5 x 5 colours that are
// all equally bright, each with a white dot. So the dots are its only key points.

#include "chip/host/camera/general_process.h"
#include "chip/host/camera/preview_stream.h"

#include <cmath>
#include <cstdio>

struct DotChart {
    static constexpr std::uint16_t width = 640, height = 480;
    static constexpr int side = 5, patch_width = width / side, patch_height = height / side;

    static chip::general_process::Matrix turn() {
        return chip::general_process::turn(5, width / 2, height / 2);
    }
    static chip::general_process::KeyConfig search(std::uint32_t most) {
        return chip::general_process::key_config(width, height, 12000, most);
    }

    static void draw(std::byte* luma, std::byte* chroma, std::size_t stride) {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const bool dot = std::abs(x % patch_width - patch_width / 2) <= 1 &&
                                 std::abs(y % patch_height - patch_height / 2) <= 1;
                const int step = x % 2 == 0 ? x / patch_width : y / patch_height;
                luma[y * stride + x] = std::byte(dot ? 255 : 120);
                chroma[y / 2 * stride + x] = std::byte(78 + 25 * step);
            }
    }

    /// Saves the turned chart and prints its key points. Whether they are the dots, to a pixel.
    static bool show(const std::byte* luma, const std::byte* chroma, std::uint32_t stride,
                     const chip::general_process::KeyPoints& found, const char* file) {
        const chip::PreviewStream::Picture picture = {
            {luma, stride * height}, {chroma, stride * height / 2}, {}, width, height, stride};
        if (!picture.save(file)) return false;
        std::printf("host:     the turned chart is in build/%s, with %zu key points:", file,
                    found.points.size());
        const chip::general_process::Matrix m = turn();
        int dots = 0;
        for (int number = 0; const sKeyPointWord it : found.points) {
            const int x = it.x, y = it.y;
            std::printf("%s (%3d, %3d)", number++ % side == 0 ? "\n         " : "", x, y);
            dots += std::hypot(std::fmod(m[0] * x + m[1] * y + m[2], patch_width) - patch_width / 2,
                               std::fmod(m[3] * x + m[4] * y + m[5], patch_height) -
                                   patch_height / 2) <= 1;
        }
        std::printf("\n");
        return dots == side * side && found.points.size() == side * side;
    }
};
