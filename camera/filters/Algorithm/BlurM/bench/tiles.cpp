// Counts the instructions of one frame's measurement: 15 tiles of 64 by 64 pixels.

#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/filters/Algorithm/BlurM/BlurM.h"

#include <cstdio>
#include <memory>
#include <vector>

int main() {
    constexpr unsigned long long limit = 900'000;
    constexpr std::uint32_t width = 528, height = 378;
    const auto context = std::make_unique<BlurM::Context>();
    std::vector<unsigned char> picture(width * height);
    // Draws cells of 6 by 6 pixels, so that there are edges to find. The pixel at column 6, row 6
    // gets (37 ^ 91) * 5 = 630, which is cut to 118.
    for (std::uint32_t i = 0; i < picture.size(); ++i)
        picture[i] = static_cast<unsigned char>((i % width / 6 * 37 ^ i / width / 6 * 91) * 5);
    // Only the first level has a plane; the remaining pointers are null.
    const unsigned char* inputs[BLURM_LEVELS] = {picture.data()};
    context->inputs[0] = {0, width, height, width * height, width};
    context->lux = 100;
    const unsigned long long count = aaa::test::instructions_of([&] {
        BlurM::Prepare(context.get());
        BlurM::Process(context.get(), inputs);
    });
    std::printf("%-40s %12s %12s\n", "", "instructions", "limit");
    std::printf("%-40s %12llu %12llu\n", "15 tiles of 64 by 64", count, limit);
    // The last of the 15 tiles must have a score, or a run that skipped the work would pass for a
    // fast one.
    const bool measured = context->tiles[14].sharpnessL1[BLURM_DEFAULT] > 0;
    return measured && count <= limit ? 0 : 1;
}
