#pragma once
// Statistics as the hardware would gather them of a picture.

#include "camera/drivers/Algorithm/LTM/LTM51/types.h"

namespace ltm_test {

struct Gathered {
    std::uint16_t thumbnail[ltm::Thumbnail::pixels][ltm::Thumbnail::samples];
    ltm::PerBlock<ltm::Bins> local;
    ltm::GlobalHistograms global;

    /// `level_at` gives a grey of 0 to 1 for each of 128 by 96 pixels. The global histograms see it
    /// after the exposure ratio.
    void Of(auto level_at, float ratio) {
        constexpr int width = 128, height = 96;
        local = {};
        global = {};
        for (int pixel = 0; auto& samples : thumbnail) {
            float sum = 0;
            for (int i = 0; i < 16; ++i) {
                const int x = pixel % 32 * 4 + i % 4, y = pixel / 32 * 4 + i / 4;
                const float level = level_at(x, y);
                sum += level;
                local[y / 16 * 8 + x / 16][std::min(int(level * 32), 31)] += 1.0f / 256;
                for (auto& histogram : global)
                    histogram[int(std::min(level * ratio * 256, 255.0f))] +=
                        1.0f / (width * height);
            }
            std::ranges::fill(samples, std::uint16_t(sum / 16 * 65535));
            ++pixel;
        }
    }
    ltm::Statistics statistics() const {
        return {{thumbnail[0], ltm::Thumbnail::samples}, local, global};
    }
};

/// Dark, with a wedge of eight greys in a window at the upper right.
inline float room(int x, int y) {
    if (x >= 80 && x < 112 && y >= 16 && y < 48) return 0.2f + 0.1f * float((x - 80) / 4);
    return 0.01f + 0.005f * float((x * 7 + y * 3) % 10);
}

} // namespace ltm_test
