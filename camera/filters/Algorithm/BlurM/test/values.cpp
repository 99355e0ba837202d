// Sums over the planes of a frame's last tile, and all scores: the processors have to agree.

#include "camera/filters/Algorithm/BlurM/BlurM.h"

#include <cstdio>
#include <vector>

// Measures one made-up picture with three window sizes and prints checksums of the working planes
// and scores of three tiles, so that the output of two processors can be compared as text. Only
// level 0 is filled in; the other inputs stay null and empty.
int main() {
    constexpr std::uint32_t width = 640, height = 400;
    std::vector<unsigned char> picture(width * height);
    std::uint32_t state = 1;
    // The unsigned state wraps at 2^32 alike everywhere, and its top byte becomes the pixel.
    for (unsigned char& pixel : picture)
        pixel = static_cast<unsigned char>((state = state * 1'664'525 + 1'013'904'223) >> 24);
    const unsigned char* inputs[BLURM_LEVELS] = {picture.data()};
    // Static, because it is over half a megabyte, and so that fields not set here start as zero.
    static BlurM::Context context;
    context.inputs[0] = {0, width, height, width * height, width};
    context.isFD = 1;
    for (const std::uint16_t side : {100, 300, 500}) {
        context.winX[0] = context.winY[0] = 250;
        context.winW[0] = context.winH[0] = side;
        context.lux = side;
        BlurM::Prepare(&context);
        BlurM::Process(&context, inputs);
        const BlurM::Scratch& it = context.scratch;
        // Multiplying by 31 makes the order of the values count, not just their total. Negative
        // values wrap into the unsigned type in a defined way.
        const auto sum = [](const auto& plane) {
            std::uint32_t all = 0;
            for (const auto value : plane)
                all = all * 31 + static_cast<std::uint32_t>(value);
            return all;
        };
        std::printf("%u: %08x %08x %08x %08x %08x %08x\n", side, sum(it.a1), sum(it.d1),
                    sum(it.emap1), sum(it.clean1), sum(it.emax1), sum(it.clean2));
        for (const int tile : {0, 7, 14})
            for (const int object : {BLURM_DEFAULT, BLURM_FD}) {
                const sBlurMTileScores& scores = context.tiles[tile];
                std::printf("  %d.%d %.5f %.5f %.5f %.5f\n", tile, object,
                            double{scores.sharpnessL1[object]}, double{scores.sharpnessL2[object]},
                            double{scores.blurConf[object]}, double{scores.blurExtent[object]});
            }
    }
    return 0;
}
