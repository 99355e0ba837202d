/*
 * Checks how recorded metadata blocks of older layouts are brought to today's one, and how parts
 * of a recorded frame get into a new one. OldBlock forges a block with a chosen version; a test
 * first lays it out, then takes references to its sections, then updates it and compares fields.
 * ReplayedFrame holds a recorded block and a frame's block of the same layout, for the copying of
 * checkpoints and settings. Both fixtures own the bytes that their HostBlock handles point into,
 * so those buffers keep their size while the handles are used.
 */
#include "camera/filters/IC/algorithms/recorded_block.h"

#include "camera/records/host/preset.h"
#include "camera/records/host/section_of_pulse.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_faces.h"
#include "camera/test/meanwhile.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace camera::test {
namespace {

/// As old firmware has laid it out: a short directory, and shorter sections full of ones.
struct OldBlock {
    // Runs after the members below are ready, so the header already lies in bytes. Three of the
    // nine sections get an offset; 0 marks the others as absent.
    explicit OldBlock(std::uint16_t version) {
        auto& header = *block.header();
        header.version = version;
        header.count = 9;
        std::fill_n(header.offsets, header.count, 0);
        header.offsets[CISP_META_DATA_INPUT] = 56;
        header.offsets[CISP_META_DATA_RAWPROC] = 56 + 520;
        header.offsets[CISP_META_DATA_RGBPROC] = 56 + 520 + 340;
    }
    // The result is a pointer that is null on success. The scratch buffer is as large as the block
    // itself.
    bool lay_out() {
        std::vector<std::byte> scratch(bytes.size());
        return ic::HostMetadataOffsetAdjust(bytes, HostLayout(), scratch) == nullptr;
    }
    // The position is in bytes from the section's start; memcpy makes the read independent of
    // alignment.
    std::uint32_t raw_word(std::size_t at) const {
        std::uint32_t word;
        std::memcpy(&word, &block.bytes(CISP_META_DATA_RAWPROC)[at], sizeof(word));
        return word;
    }

    // Four untouched bytes of 1 read as one word, so this value shows that a field kept what was
    // recorded.
    static constexpr std::uint32_t old = 0x01010101;
    // A size does not convert to std::byte, so the braces mean "this many bytes of 1", not a list
    // of two. It has to be declared before block, which takes its address.
    std::vector<std::byte> bytes{HostLayout().size(), std::byte{1}};
    HostBlock block{bytes.data(), bytes.size()};
};

TEST(RecordedBlock, Version30GetsTheDefaultsOfAllLaterOnes) {
    OldBlock it(30);
    ASSERT_TRUE(it.lay_out());
    // The old section was 340 bytes long (916 - 576). Its last word, at 336, survives, and what
    // today's section has beyond it starts as zero.
    EXPECT_EQ(it.raw_word(336), it.old);
    EXPECT_EQ(it.raw_word(340), 0);
    auto& input = *it.block.section<sCIspMetaDataSharedInput>();
    input.bitsPerPixel = 12, input.blackLevel = 64, input.geometryKind = 0;
    input.size = {640, 480};
    // With an empty crop the window is expected to come from the size, hence the height of 480
    // below.
    input.sensorReadOutCropRect = {};
    it.block.section<sCIspMetaDataSharedAE>()->gainAnalog = 700;

    ic::HostMetadataUpdate(it.block);
    const auto& raw = *it.block.section<sCIspMetaDataSharedRawProc>();
    EXPECT_EQ(input.inputKind, 5);
    EXPECT_EQ(input.window.height, 480);
    EXPECT_EQ(raw.ev0Ratio, it.old);
    EXPECT_EQ(it.raw_word(144), 0);
    EXPECT_EQ(raw.nrLevelWord, 256);
    EXPECT_EQ(raw.gainAnalog, 700);
    // A black level of 64 at 12 bits is 64 * 16 = 1024 at 16 bits, so the division gives 14614272
    // / 64511 = 226.
    EXPECT_EQ(raw.blackLevelGain, 0xDEFF00 / (0xFFFF - 1024));
}

TEST(RecordedBlock, OneFromBeforeShadingWasRecordedHasAllOfIt) {
    OldBlock it(18);
    ASSERT_TRUE(it.lay_out());
    ic::HostMetadataUpdate(it.block);
    const auto& shading = *it.block.section<sCIspMetaDataSharedAWB>();
    EXPECT_EQ(shading.lscModulationEnable, 1);
    EXPECT_EQ(shading.lscStrength, 256);
}

TEST(RecordedBlock, OnlyTwoBuildsOfVersion1047NeedTheirCropsRepaired) {
    // The window's x of 100 loses the crop's 40 in the first build and stays 100 in the second.
    for (const auto& [build, x] : {std::pair{"DEVEVID-14.64.00", 60}, {"DEVEVID-14.65.00", 100}}) {
        OldBlock it(1047);
        ASSERT_TRUE(it.lay_out());
        auto& input = *it.block.section<sCIspMetaDataSharedInput>();
        std::strcpy(input.fwVersion, build);
        input.geometryKind = 0, input.window.x = 100, input.sensorReadOutCropRect.x = 40;
        ic::HostMetadataUpdate(it.block);
        EXPECT_EQ(input.window.x, x);
        EXPECT_EQ(it.raw_word(324), 0);
        EXPECT_EQ(it.raw_word(328), it.old);
    }
}

TEST(RecordedBlock, OneThatCannotBeLaidOutStaysAsItIs) {
    // Sections 7 and 8 count as required, 20 points into the directory, which ends at 56, and 1 <<
    // 31 lies far behind the block.
    for (const auto& [section, offset] : {std::pair{7u, 0u}, {1u, 20u}, {1u, 1u << 31}, {8u, 0u}}) {
        OldBlock it(30);
        it.block.header()->offsets[section] = offset;
        const auto before = it.bytes;
        EXPECT_FALSE(it.lay_out());
        EXPECT_EQ(it.bytes, before);
    }
    OldBlock small(30);
    // One byte less than today's layout needs is already too small.
    small.bytes.pop_back();
    EXPECT_FALSE(small.lay_out());
}

// The sections are enabled before size() is asked, so that both buffers have room for them. The
// handles may be const and still give writable bytes. A copy of this struct would refer to the
// original's blocks.
struct ReplayedFrame {
    ReplayedFrame() {
        HostLayout layout;
        for (const std::size_t section : {27, 28, 35, 40, 44, 54})
            layout.enable(section, true);
        for (std::size_t i = 0; i < 2; ++i) {
            bytes[i].resize(layout.size());
            blocks[i] = {bytes[i].data(), bytes[i].size()};
            layout.write_directory(*blocks[i].header());
        }
        // The first byte of these two sections holds the version; the braces refuse to compile a
        // version that doesn't fit in one byte.
        recorded.bytes(35)[0] = std::byte{sCIspMetaDataSharedFD::thisVersion};
        recorded.bytes(40)[0] = std::byte{sCIspMetaDataSharedAttention::thisVersion};
    }

    std::vector<std::byte> bytes[2];
    HostBlock blocks[2];
    const HostBlock &recorded = blocks[0], &frame = blocks[1];
};

TEST(RecordedBlock, CheckpointsAreCarriedWhileTheHostMovesSections) {
    const ReplayedFrame it;
    // The count flips between none and the full number with each round, so a copy that read it
    // twice could get two different answers. Nothing is compared: the test passes if the loop
    // comes to its end.
    const Meanwhile host([&](unsigned round) {
        for (const HostBlock& block : it.blocks)
            static_cast<volatile std::uint32_t&>(block.header()->count) =
                round % 2 != 0 ? CISP_META_DATA_TOT : 0u;
    });
    for (int n = 0; n < 100'000; ++n)
        ic::checkpoints_copy(it.recorded, it.frame, 0);
}

/// The depth filter looks for it.
TEST(RecordedBlock, AFilmsFrameHasTheCodeWordThatItsProjectorShowed) {
    const ReplayedFrame it;
    it.recorded.section<sCIspMetaDataSharedProjector>()->variant = 2;
    // make_unique clears it, so the 2 can only come from the record.
    const auto meta = std::make_unique<sMetaData>();
    ic::replayed_settings_restore(it.recorded, *meta);
    EXPECT_EQ(meta->ae.strobeSubMode, 2u);
}

TEST(RecordedBlock, AUsedBufferHasNoKeyPointsBeforeItsFrameHas) {
    const ReplayedFrame it;
    // Leftovers of an earlier frame; without the preset they would read as huge counts.
    std::ranges::fill(it.frame.bytes(CISP_META_DATA_KEYPOINTS), std::byte{0xEE});
    host_block_preset(it.frame);
    const auto& found = *it.frame.section<sCIspMetaDataSharedFoundKeypoints>();
    EXPECT_EQ(found.keyCount + found.clipCount, 0u);
    EXPECT_THAT(found.tileCount, testing::Each(0));
}

TEST(RecordedBlock, ADetectorsCheckpointIsCarriedIntoAUsedBufferUnlessAnotherVersionHasMadeIt) {
    for (const auto& [section, at] : {std::pair{35, 9252}, {40, 764}})
        for (const bool isOther : {false, true}) {
            const ReplayedFrame it;
            const auto from = it.recorded.bytes(section);
            // Flips the lowest bit of the version if isOther, and changes nothing otherwise.
            from[0] ^= std::byte{isOther};
            from[at] = std::byte{7};
            // A 5 found at the end would be a leftover of the buffer's earlier use; the outcome
            // has to be 7 or 0.
            it.frame.bytes(section)[at] = std::byte{5};
            host_block_preset(it.frame);
            ic::checkpoints_copy(it.recorded, it.frame, 0);
            EXPECT_EQ(it.frame.bytes(section)[at], isOther ? std::byte{} : std::byte{7}) << section;
        }
}

} // namespace
} // namespace camera::test
