// The factory packs its references as the LZ4 library reads them.

#include "chip/devices/calibration/depth_module.h"

#include <cstring>
#include <gtest/gtest.h>
#include <lz4.h>
#include <random>

namespace {

TEST(ReferenceFile, IsReadByLz4) {
    // The packed file is a header, the LZ4 block and the trailer. The header and trailer are taken
    // off to get the block's length.
    constexpr std::size_t trailer = 20, header = 64;
    std::mt19937 random(1);
    for (const std::size_t size : {1, 5, 13, 300, 5000, 500'000}) {
        // Few values, and every second stretch is a repetition.
        std::vector<std::byte> file(size + trailer);
        // From 401 on, every second stretch of 400 bytes copies from 400 bytes back, or up to 39
        // fewer: byte 2000 comes from 1601.
        for (std::size_t i = 0; i < size; ++i)
            file[i] = i > 400 && i / 400 % 2 == 1 ? file[i - 400 + i / 1600 % 40]
                                                  : static_cast<std::byte>(random() % 20);
        const auto packed = chip::calibration::packed_reference(file);
        std::vector<std::byte> unpacked(size);
        const auto length = static_cast<int>(packed.size() - header - trailer);
        // The library returns the number of bytes it wrote, or a negative number for a malformed
        // block.
        EXPECT_EQ(LZ4_decompress_safe(reinterpret_cast<const char*>(packed.data()) + header,
                                      reinterpret_cast<char*>(unpacked.data()), length,
                                      static_cast<int>(size)),
                  static_cast<int>(size));
        EXPECT_TRUE(std::ranges::equal(unpacked, std::span(file).first(size))) << size;
    }
}

} // namespace
