// Prints some output of the generator. The image's, with its SHA-256 instructions, has to be the
// native one, which platform_test.cpp compares with an independent generator.

#include "alwayson/kernel/HmacDrbg.h"

#include <cstdio>

int main(int, char**) {
    std::array<std::byte, 200> input;
    for (std::size_t i = 0; i < input.size(); ++i)
        input[i] = static_cast<std::byte>(i * 37 + 1);
    const HmacDrbg::Bytes all = input;
    for (const std::size_t length : {8, 22, 23, 100}) {
        HmacDrbg generator;
        generator.instantiate(all.first(32), all.subspan(32, 8), all.last(length));
        std::array<std::byte, 40> out;
        for (int round = 0; round < 100; ++round)
            generator.generate(out, all.first(round % 2 * length));
        for (const std::byte each : out)
            std::printf("%02x", static_cast<unsigned>(each));
        std::printf("\n");
    }
    return 0;
}
