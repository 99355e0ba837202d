// Images that no factory should have written.

#include "camera/drivers/NVMParser/layout/printing.h"
#include "camera/drivers/NVMParser/test/rig.h"

// Feeds the parsers images that are damaged, cut short or of unknown revisions, and checks that
// the data beyond reach counts as absent while the rest still comes through. The tests share the
// fixture's module, image and parser: write or invent makes an image, a test then spoils some of
// its bytes, and parse has to follow that before a getter is asked. This declaration gives the
// sanitizer's count of live heap bytes, which one test compares before and after a long run.
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace camera::test {

TEST_F(Calibration, DamagedImagesDoNoHarmAndGiveTheSameNumbersAsOnTheImage) {
    check([] {
        CLogger::printEnabled = CLogger::errorEnabled = false;
        // The digest belongs to exactly this number of images, so a change of either constant
        // needs the other to match.
        EXPECT_EQ(parse_damaged_images(digested_images), damaged_digest);
    });
}

// CALIBRATION_IMAGES says how many.
TEST_F(Calibration, DamagedImagesAreDumpedAndLeaveNothingBehind) {
    const char* const wanted = std::getenv("CALIBRATION_IMAGES");
    check([&] {
        CLogger::printEnabled = CLogger::errorEnabled = false;
        CObject::infoOutputterDefault = print_to_string;
        const auto dump = [](CNVMParserBase& parser) {
            // Being static, the count runs on from image to image: 1000 calls make 62 dumps.
            static unsigned turn;
            if (++turn % 16 != 0) return; // a dump takes as long as a hundred parses
            parser.Info();
            parser.SpecialFn(0, 0, nvm::raw_dump_code, 0);
            parser.SpecialFn(0, 1, nvm::raw_dump_code, 0);
            printed.clear();
        };
        // One image goes first, so that what is allocated once and kept is already in the count
        // taken below.
        parse_damaged_images(1);
        // Swapping with a temporary frees the buffer; clear() would keep its capacity, which the
        // count would include.
        std::string().swap(printed);
        const std::size_t before = __sanitizer_get_current_allocated_bytes();
        // Without the variable 1000 images are parsed; text that atoi can't read counts as 0.
        parse_damaged_images(wanted != nullptr ? std::atoi(wanted) : 1000, dump);
        std::string().swap(printed);
        EXPECT_EQ(__sanitizer_get_current_allocated_bytes(), before);
    });
}

TEST_F(Calibration, ASectionThatEndsBeyondTheImageIsAbsent) {
    check([&] {
        invent({.project = 26}, {.build = 2, .colour = 3, .shading = 33, .extrinsic = 2});
        for (const Family family : {legacy, sectioned}) {
            const auto whole = image;
            std::uint8_t grid[660];
            EXPECT_EQ(parse(family).GetLSC(grid), 1u);
            // At 2647 bytes the shading section no longer fits, but the extrinsic record must
            // still be found.
            image.resize(1984 + 663);
            EXPECT_EQ(parse(family).GetLSC(grid), 0u);
            extrinsic();

            // Two offsets now read 0xffff, one in the main header and one in the header at 1008.
            image[8] = image[9] = image[1008 + 12] = image[1008 + 13] = 0xFF;
            std::uint16_t limit = 7;
            // GetAFLimits answers 1 for missing limits and 0 for limits it found, the reverse of
            // GetLSC.
            EXPECT_EQ(parse(family).GetAFLimits(&limit, &limit), 1u);
            get(&CNVMParserBase::GetExtBaseCalData, 0);
            EXPECT_THAT(said(), HasSubstr("at 0xffff doesn't fit the image"));
            parser.reset();
            // The next family needs the image with all its bytes and offsets again.
            image = whole;
        }
    });
}

TEST_F(Calibration, ALegacyHeaderIsNoneOfItsOwnBlocks) {
    check([&] {
        // The bytes of a header would switch on an override, and a later station's correction.
        module = {.identity = {.project = 24}, .focus = {.ends = {320, 620}}};
        module.stabiliser.centre[0] = -12;
        write({.build = 1, .colour = 1, .focus_sensor = 1, .stabiliser = 1, .distortion = 1});
        // An offset of 0 means an absent block; followed literally, it would lead to the header
        // itself.
        for (const std::size_t absent : {10, 18, 20, 24})
            image[absent] = image[absent + 1] = 0;
        std::uint16_t infinity = 0, macro = 0;
        EXPECT_EQ(parse(legacy).GetAFLimits(&infinity, &macro), 0u);
        EXPECT_THAT((std::array{infinity, macro}), ElementsAre(320, 620));
        // The stored centre comes back with its sign turned and in 256ths: -12 becomes 3072.
        EXPECT_EQ(ois().neutralHallPosition[0], 12 * 256);
        EXPECT_EQ(distortion().dual_info_CalibrationPosture, 0);
        EXPECT_THAT(parser->GetFocusPixelGainMap(), testing::IsEmpty());
        EXPECT_EQ(aps().macroLimitDistance, 400);
    });
}

TEST_F(Calibration, PostureAndDistortionComeOnlyFromTheBlocksThatTheDualHeaderNames) {
    check([&] {
        module = {.identity = {.project = 26}};
        write({.dual_header = 3, .build = 2, .distortion = 5});
        // The module keeps that header elsewhere, and other data where the oldest ones have it.
        constexpr std::size_t usual = 1008, own = 3072, other_data = 3200;
        // The copy is made before the old header is changed, so it keeps the true offsets.
        std::copy_n(&image[usual], 16, &image[own]);
        // Offsets are stored low byte first: 3072 is 0x0C00, so byte 26 gets 0x00 and byte 27 gets
        // 0x0C.
        image[26] = own & 0xFF, image[27] = own >> 8;
        std::fill_n(&image[other_data], 500, std::uint8_t{1});
        for (const std::size_t named : {usual + 2, usual + 10})
            image[named] = other_data & 0xFF, image[named + 1] = other_data >> 8;
        parse(legacy);
        EXPECT_EQ(distortion().version, DISTORTION_V5);
        EXPECT_EQ(distortion().dual_info_CalibrationPosture, 0);
        // The unary plus makes a value of the field, so that EXPECT_EQ binds no reference to the
        // field itself.
        EXPECT_EQ(+distortion().c3.charts[3].focus_pfl[0], 0) << "only the oldest have that chart";
    });
}

TEST_F(Calibration, TheLegacyParserLeavesImagesWithLaterHeadersAsTheyAre) {
    check([&] {
        invent({.project = 54, .plant = 8}, {.header = 2, .build = 1});
        image[1116] = 1;
        const auto before = image;
        parse(legacy);
        EXPECT_EQ(image, before);
    });
}

TEST_F(Calibration, WhatNoParserKnowsIsMissingAndStopsNobody) {
    check([&] {
        const auto has_nothing = [&](Family family) {
            std::uint16_t word = 0;
            std::uint8_t grid[660];
            CNVMParserBase& it = parse(family);
            EXPECT_EQ(it.GetBuildInfoCameraProject(), 0u);
            EXPECT_EQ(it.GetABSColorCal(&word, &word, &word, &word), 1u);
            EXPECT_EQ(it.GetAFLimits(&word, &word) + it.GetAFPeakLimits(&word, &word), 2u);
            // All out parameters share one word, so a value written by any getter would spoil this
            // sum.
            EXPECT_EQ(word + it.GetLSC(grid) + distortion().version, 0u);
            get(&CNVMParserBase::GetExtBaseCalData, 0);
        };
        invent({.project = 26}, {.build = 9, .colour = 9, .distortion = 9, .extrinsic = 9});
        for (const Family family : {legacy, sectioned})
            has_nothing(family);

        invent({.project = 26}, {.build = 2, .colour = 3, .shading = 33});
        image[2] = 4;
        has_nothing(sectioned);
        EXPECT_THAT(said(), HasSubstr("NVM header revision invalid"));
        image[0] = 0xFD;
        has_nothing(legacy);
        ois(1);
        aps(1);
        EXPECT_THAT(said(), HasSubstr("CNVMParserV1:  NVM is old format"));
    });
}

} // namespace camera::test
