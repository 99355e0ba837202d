#include "chip/host/korvo/korvo_image.h"

#include "chip/native/machine.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

using chip::KorvoImage;

/// An image of nothing but its header and three patches.
struct KorvoImageTest : testing::Test {
    KorvoImageTest() {
        put<std::uint32_t>(0x1204, {0x64697575, 4, 0x3000, 0x3010});
        put<std::uint32_t>(0x1224, {patches, patches_size});
        std::strcpy(reinterpret_cast<char*>(memory.data + 0x3000), "Korvo-1");
        // "ABCD" with 4 bytes, "WXYZ" with 1, "Long" with 8.
        put<std::uint32_t>(patches, {0x41424344, 4, 0xffffffff, 0x5758595a, 1});
        put<std::uint8_t>(patches + 20, {7});
        put<std::uint32_t>(patches + 21, {0x4c6f6e67, 8, 1, 2});
    }
    template <typename T>
    void put(std::size_t offset, std::initializer_list<T> values) {
        std::memcpy(memory.data + offset, values.begin(), values.size() * sizeof(T));
    }
    auto find() { return KorvoImage::find(machine, memory.address); }

    static constexpr std::uint32_t patches = 0x2001, patches_size = 37;
    chip::Machine machine{[](std::uint64_t) {}};
    chip::SharedMemory memory = machine.lend(0x8000);
};

TEST_F(KorvoImageTest, TellsWhoItIs) {
    const auto image = find();
    ASSERT_TRUE(image);
    EXPECT_EQ(image->kernel_version(), "Korvo-1");
    EXPECT_EQ(image->client_version(), "");

    put<std::uint32_t>(0x1208, {5});
    EXPECT_FALSE(find()) << "another version of the header";
    EXPECT_FALSE(KorvoImage::find(machine, 0x10)) << "no memory";
}

TEST_F(KorvoImageTest, PatchesKeepTheirLength) {
    const auto image = find();
    ASSERT_TRUE(image);
    EXPECT_EQ(image->patch<std::uint32_t>("ABCD"), 0xffffffff);
    EXPECT_EQ(image->patch<std::uint32_t>("WXYZ"), 7u);
    EXPECT_EQ(image->patch<std::uint64_t>("Long"), 0x200000001u);
    EXPECT_FALSE(image->patch<std::uint32_t>("none"));

    EXPECT_TRUE(image->set_patch("WXYZ", 255));
    EXPECT_FALSE(image->set_patch("WXYZ", 256));
    EXPECT_TRUE(image->set_patch("Long", ~0ull));
    EXPECT_FALSE(image->set_patch("none", 1));
    EXPECT_EQ(image->patch<std::uint32_t>("WXYZ"), 255u);
    EXPECT_EQ(image->patch<std::uint32_t>("ABCD"), 0xffffffff);
}

TEST_F(KorvoImageTest, APatchBayThatLeavesTheImageEndsTheSearch) {
    put<std::uint32_t>(patches + 4, {0xfffffff0});
    EXPECT_FALSE(find()->patch<std::uint32_t>("WXYZ"));
    put<std::uint32_t>(0x1228, {0xffffffff});
    EXPECT_FALSE(find()->patch<std::uint32_t>("ABCD"));
}

} // namespace
