// Prints what the calculators make of some inputs. Both processors must print results.txt, which
// judge.py holds against NumPy.

#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"

#include <array>
#include <cstdio>

namespace {

template <typename Values>
void print(const char* name, const Values& values, std::size_t step = 1) {
    std::printf("%s", name);
    for (std::size_t i = 0; i < std::size(values); i += step)
        std::printf(" %d", static_cast<int>(values[i]));
    std::printf("\n");
}

void inverses(const AlgoMisc& misc) {
    using Matrix = std::array<std::int16_t, 9>;
    constexpr std::uint16_t gains[] = {4096, 7611, 9183, 4100};
    for (const Matrix& matrix : {Matrix{1225, 2404, 467, -691, -1357, 2048, 2048, -1715, -333},
                                 Matrix{6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996},
                                 Matrix{100, 0, 0, 0, -100, 0, 0, 0, 4096}, // beyond 16 bits
                                 Matrix{1225, 2404, 467}}) {                // singular
        Matrix inverse;
        print("matrix", matrix);
        misc.CalcSBMwMixCSCCoeffs(matrix.data(), inverse.data());
        print("inverse", inverse);
        misc.CalcMBNRCSC2Coeffs(matrix.data(), gains, inverse.data());
        print("inverse_with_gains", inverse);
    }
}

/// Behind the parabola 2x - x^2, for x from 0 to 1.
void curves(const AlgoMisc& misc) {
    std::uint32_t parabola[257];
    std::uint16_t weights[257], mixed[257], slopes[AlgoMisc::cellPoints];
    for (std::uint32_t i = 0; i <= 256; ++i) {
        parabola[i] = 512 * i - i * i;
        weights[i] = static_cast<std::uint16_t>(128 * i);
    }
    misc.CalcSBMwMixLut(parabola, nullptr, nullptr, weights, mixed);
    print("mix", mixed, 16);
    const auto slopes_at = [&](const char* name, const std::uint32_t* curve, float gain) {
        misc.CalcHPPGridLut({1, 1, nullptr, 0, nullptr, curve, 4096}, sizeof(slopes), slopes, gain,
                            false);
        print(name, slopes);
    };
    constexpr std::uint32_t flat[257] = {};
    slopes_at("slopes_at_gain_8", parabola, 8);
    slopes_at("slopes_at_gain_64", parabola, 64);
    slopes_at("slopes_of_nothing", flat, 8);
}

} // namespace

int main() {
    const AlgoMisc misc;
    inverses(misc);
    curves(misc);
    std::printf("tile_lines %u\n", misc.CalcMaxInputTileLines(
                                       4032, 3024, {1.4, 0.014, 0, {0, 0.3, -0.02}, {0.5}, 0.5}));
    return 0;
}
