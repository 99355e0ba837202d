// The host's block: where its sections lie, and what a damaged directory leads to.

#include "camera/records/exposure/result.h"
#include "camera/records/frame_info.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(HostLayout, HasTwelveSectionsByDefault) {
    const HostLayout layout;
    std::vector<std::uint32_t> offsets;
    for (std::size_t i = 0; i < CISP_META_DATA_TOT; ++i)
        if (layout[i].offset != 0) offsets.push_back(layout[i].offset);
    EXPECT_EQ(offsets, (std::vector<std::uint32_t>{268, 1028, 5304, 10564, 14216, 15092, 15116,
                                                   15140, 15536, 16308, 16496, 16500}));
    EXPECT_EQ(layout.size(), 16956u);
}

TEST(HostLayout, MovesWhatLiesBehindANewSection) {
    EXPECT_FALSE(HostLayout().enable(CISP_META_DATA_STATS, true)) << "it has no size";
    HostLayout layout(1001);
    EXPECT_TRUE(layout.enable(CISP_META_DATA_STATS, true));
    EXPECT_EQ(layout[CISP_META_DATA_STATS].offset, 16500u);
    EXPECT_EQ(layout[29].offset, 17504u);
}

TEST(HostBlock, GivesOnlyWhatLiesWhollyInside) {
    std::vector<std::uint32_t> memory(16956 / 4);
    const HostBlock block(memory.data(), 16956);
    EXPECT_EQ(block.section<sCIspMetaDataSharedAE>(), nullptr) << "there is no directory yet";
    HostLayout().write_directory(*block.header());
    EXPECT_EQ(static_cast<void*>(block.section<sCIspMetaDataSharedAE>()), &memory[5304 / 4]);
    EXPECT_EQ(block.bytes(29).size(), 456u);
    EXPECT_EQ(block.section<sCIspMetaDataSharedSifr>(), nullptr);
    EXPECT_TRUE(block.bytes(CISP_META_DATA_TOT).empty());
    for (const std::uint32_t offset : {4u, 5306u, 16956u - 5256, 0xFFFFFFFCu}) {
        block.header()->offsets[CISP_META_DATA_AE] = offset;
        EXPECT_EQ(block.section<sCIspMetaDataSharedAE>(), nullptr) << offset;
    }
    EXPECT_FALSE(HostBlock(memory.data(), 267));
    EXPECT_EQ(HostBlock().section<sCIspMetaDataSharedInput>(), nullptr);
}

} // namespace
