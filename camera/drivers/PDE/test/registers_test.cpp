/*
 * Builds register images with RegsUpdate and checks them field by field or as a whole. A
 * calibration and a preset go into CreateRegistersList, which returns 0 or an error, and
 * registers() shows the result. A builder keeps state between calls, so some tests reuse one on
 * purpose, to show that nothing wrong is left over. The last two tests follow an image on its way
 * into a window, which here is plain memory.
 */
#include "camera/drivers/PDE/RegsUpdate.h"
#include "camera/drivers/PDE/test/module.h"

#include <memory>

namespace {

// Lines of 2208 bytes are 1104 pixels of two bytes. The mode holds for later builds until it is
// set again.
std::unique_ptr<RegsUpdate> builder() {
    auto result = std::make_unique<RegsUpdate>();
    result->SetPackMode(10, true, false, 2208);
    return result;
}

// Compares only the named bits. An offset inside a register means the whole register: 0x0103A / 4
// gives the same word as 0x01038, and bits count from that word's start.
void expect(const tarsaRegs_t& registers, const std::vector<TarsaField>& fields) {
    for (const auto& [offset, bits, value] : fields)
        EXPECT_EQ(bits.of(registers.at(offset)), value)
            << std::hex << offset << " from bit " << std::dec << bits.first;
}

} // namespace

TEST(DepthRegisters, BeginWithTheResetValues) {
    // Nothing has been built yet. Sizes here are two halves: 0x051E0450 is 1310 rows and 1104
    // columns, 0x02CF037F is 719 and 895.
    expect(builder()->registers(), {{0x090B8, whole_word, 0x02CF037F},
                                    {0x000B0, whole_word, 0x051E0450},
                                    {0x02998, whole_word, 0x00401004},
                                    {0x02A48, whole_word, 0x00000004},
                                    {0x1E0BC, whole_word, 0x00060020},
                                    {0x1F2E4, whole_word, 0x001C0008}});
}

TEST(DepthRegisters, FollowTheSizesOfTheModule) {
    const auto build = builder();
    PCEDepthConfig config = depthPresets[0];
    ASSERT_EQ(build->CreateRegistersList(module(640, 480), config), 0);
    // Preset 0 halves the 640 by 480 picture to 320 by 240, and the register holds the last row
    // and column, 239 and 319. Addresses lack their low six bits, so a line of 320 bytes stands as
    // 5.
    expect(build->registers(), {{0x00080, whole_word, 0x00000100},
                                {0x01000, {29, 3}, 2},
                                {0x0103A, {0, 16}, 0},
                                {0x01038, {16, 16}, 16384},
                                {0x09040, {8, 7}, 28},
                                {0x09040, {24, 7}, 38},
                                {0x090B0, {16, 10}, 312},
                                {0x090B4, {16, 10}, 232},
                                {0x090B8, whole_word, 239 << 16 | 319},
                                {0x0929C, whole_word, 0xFFFFFFFF},
                                {0x0933C, {0, 14}, 7936},
                                {0x09198, {0, 9}, 200},
                                {0x1E084, whole_word, 480 << 16 | 160},
                                {0x1E07C, {6, 24}, 320 / 64},
                                {0x1A000, whole_word, 0}});

    // Lines of 180 bytes begin at a multiple of 64 after sixteen of them.
    config.outputMask = 0b11;
    ASSERT_EQ(build->CreateRegistersList(module(360, 480), config), 0);
    // 180 isn't a multiple of 64, but 16 * 180 = 2880 = 45 * 64 is. So sixteen lines are read as
    // one: 480 / 16 = 30 rows, with 1440 for half of 2880. An output's line is rounded up instead:
    // 2 * 552 = 1104 becomes 18 * 64 = 1152.
    expect(build->registers(), {{0x1E084, whole_word, 30 << 16 | 1440},
                                {0x1E07C, {6, 24}, 2880 / 64},
                                {0x1A000, whole_word, 0b11},
                                {0x1F060, whole_word, 656 << 16 | 552},
                                {0x1F058, {6, 24}, (2 * 552 + 63) / 64}});

    ASSERT_EQ(build->CreateRegistersList(module(640, 480), depthPresets[1]), 0);
    // A negative tap fills its 16 bits as two's complement: -629 stands as 64907.
    const auto tap = [](int value) { return static_cast<std::uint16_t>(value); };
    // Preset 1 takes 0.8 of the values above: 320 by 240 becomes 256 by 192, 200 becomes 160, and
    // 16384 becomes 13107.
    expect(build->registers(), {{0x01000, {29, 3}, 1},
                                {0x01034, {16, 16}, tap(-629)},
                                {0x01038, {0, 16}, 2202},
                                {0x01038, {16, 16}, 13107},
                                {0x090B8, whole_word, 191 << 16 | 255},
                                {0x09198, {0, 9}, 160}});
}

TEST(DepthRegisters, OweNothingToTheBuildBefore) {
    const auto fresh = builder(), used = builder();
    ASSERT_EQ(fresh->CreateRegistersList(module(640, 480), depthPresets[0]), 0);
    for (const int before : {12, 14}) {
        // What this build returns doesn't matter, only what it may leave behind.
        used->CreateRegistersList(module(640, 480), depthPresets[before]);
        ASSERT_EQ(used->CreateRegistersList(module(640, 480), depthPresets[0]), 0);
        EXPECT_TRUE(used->registers().words == fresh->registers().words) << before;
    }
}

// A projector 25 mm beside a lens of 736 pixels, and a reference at half a metre.
TEST(DepthRegisters, TellHowDisparitiesBecomeDistances) {
    const auto build = builder();
    build->SetFp16(true);
    ASSERT_EQ(build->CreateRegistersList(module(1104, 1312), depthPresets[1]), 0);
    double offset, scale;
    build->GetNormalizedDxToCanoncialDisparity(offset, scale);
    const sShiftParams shift = build->getShiftParams();
    // The reference at 0.5 m has disparity 40. At 0.25 m the parallax grows from 736 * 25 / 500 =
    // 36.8 to 73.6 pixels; 0.8 of the difference is 29.4, which makes 69.4.
    const std::pair<double, double> walls[] = {{0.25, 69.4}, {0.5, 40}, {1, 25.3}, {2, 17.9}};
    for (const auto& [metres, disparity] : walls) {
        // Both pairs describe the same line. The first gives 1 / metres as offset + scale *
        // disparity, the second 1 / millimetres as offset - scale * disparity, hence the 0.001 and
        // the turned sign.
        EXPECT_NEAR((1 / metres - offset) / scale, disparity, 0.05);
        EXPECT_NEAR((shift.s2dOffset - 0.001 / metres) / shift.s2dScale, disparity, 0.05);
    }
}

// The rear cameras' depth map is as large as the host wants it, whatever was built before.
TEST(DepthRegisters, FitTheRearPairToItsRequest) {
    const struct {
        unsigned preset;
        std::uint16_t width, height;
        std::vector<TarsaField> expected;
    } requests[] = {
        {14,
         640,
         480,
         {{0x19098, {0, 26}, 0x2000000},
          {0x190A0, {0, 25}, 0x7000},
          {0x190AC, {0, 25}, 0x7000},
          {0x19214, {0, 23}, 0x40000},
          {0x19008, whole_word, 0x01DF027F},
          {0x19090, whole_word, 0x028907F6},
          {0x19054, {0, 18}, 320},
          {0x1902C, {16, 11}, 120}}},
        {14, 600, 480, {{0x190A0, {0, 25}, 0x1FF3000}, {0x190AC, {0, 25}, 0x7000}}},
        {15,
         960,
         540,
         {{0x190F4, {0, 26}, 0x3000000},
          {0x190FC, {0, 25}, 0xA800},
          {0x1903C, {16, 10}, 90},
          {0x19008, whole_word, 0x021B03BF},
          {0x1F1E0, whole_word, 0x00B40140}}},
    };
    // Sizes stand as last row and column: 0x01DF027F is 479 and 639. With twelve bits behind the
    // point, 0x7000 is 7 and 0x1FF3000, negative in 25 bits, is -13: for 600 columns instead of
    // 640 it is 20 lower, half the difference.
    const auto build = builder();
    for (const auto& request : requests) {
        // Puts a front camera's build before each request, so that the rear build has something to
        // replace.
        ASSERT_EQ(build->CreateRegistersList(module(1104, 1312), depthPresets[1]), 0);
        PCEDepthConfig config = depthPresets[request.preset];
        config.depthWidth = config.colorWidth = request.width;
        config.depthHeight = config.colorHeight = request.height;
        config.outputMask = 1 << 8;
        // The rear presets must build even from an empty calibration.
        ASSERT_EQ(build->CreateRegistersList({}, config), 0);
        expect(build->registers(), request.expected);
    }
}

TEST(DepthRegisters, RefuseWhatCannotBe) {
    const auto large = module(1105, 1312), usual = module(1104, 1312);
    auto padded = usual;
    // 1104 + 57 + 57 = 1218 columns are too many, though the sensor alone would fit.
    padded.projectorPadLeft = padded.projectorPadRight = 57;
    PCEDepthConfig odd = depthPresets[0], stretched = depthPresets[3];
    odd.windowSize = 15;
    stretched.cropEnable = true;
    stretched.cropEndX = 215;
    stretched.cropEndY = 254;
    const auto build = builder();
    EXPECT_EQ(build->CreateRegistersList(large, depthPresets[0]), REGS_CALIBRATION);
    EXPECT_EQ(build->CreateRegistersList(padded, depthPresets[0]), REGS_CALIBRATION);
    EXPECT_EQ(build->CreateRegistersList(usual, odd), REGS_WINDOW_SIZE);
    EXPECT_EQ(build->CreateRegistersList(usual, stretched), REGS_OUTPUT_SCALE);
    // One more row is enough to bring the scale back into its range.
    stretched.cropEndY = 255;
    EXPECT_EQ(build->CreateRegistersList(usual, stretched), 0);
    // Comes last, because the refused mode would stay for the builds after it.
    build->SetPackMode(11, false, false, 2208);
    EXPECT_EQ(build->CreateRegistersList(usual, depthPresets[0]), REGS_INPUT_BITS);
}

// The calibration is a file of the host's. What is wrong in it makes wrong registers, no more.
TEST(DepthRegisters, AnyCalibrationCanBeBuilt) {
    std::mt19937 random(3);
    // One builder for all rounds, so that leftovers of a bad calibration meet the next one.
    const auto build = builder();
    for (int round = 0; round < 300; ++round) {
        sCIspCmdChTarsaCalibration calibration = module(1104, 1312);
        auto* const bytes = reinterpret_cast<unsigned char*>(&calibration);
        const bool zeros = round % 3 == 0;
        for (int i = 0; i < 30; ++i) {
            // Whole groups of eight bytes, so that a double becomes 0 or a random pattern, which
            // may be huge, infinite or not a number.
            const std::size_t place = random() % (sizeof(calibration) / 8) * 8;
            for (std::size_t k = 0; k < 8; ++k)
                bytes[place + k] = zeros ? 0 : random() & 0xFF;
        }
        // The radii alone are 3 * 512 numbers, so thirty random places seldom hit these four. Each
        // gets 0 or not-a-number in about a quarter of the rounds.
        for (double* field : {&calibration.ir.efl, &calibration.projectorT[0],
                              &calibration.referenceDistance, &calibration.ir.pixelSize})
            if (random() % 4 == 0) *field = random() % 2 == 0 ? 0 : std::nan("");
        const PCEDepthConfig& config = depthPresets[random() % depth_preset_count];
        const int result = build->CreateRegistersList(calibration, config);
        EXPECT_TRUE(result == 0 || result == REGS_CALIBRATION);
    }
}

// The engine gets only two blocks after a new crop: nothing else may have changed.
TEST(DepthRegisters, NewCropReachesTheEngineWithTwoBlocks) {
    const auto build = builder();
    const auto calibration = module(1104, 1312);
    const auto window = std::make_unique<tarsaRegs_t>(), whole = std::make_unique<tarsaRegs_t>();
    for (const unsigned preset : {3u, 7u, 9u, 12u}) {
        PCEDepthConfig config = depthPresets[preset];
        ASSERT_EQ(build->CreateRegistersList(calibration, config), 0);
        // The window needs a full image first; the later copy brings only the crop's blocks.
        build->CopyToRegs(window.get(), false);
        config.cropEnable = true;
        config.cropStartX = 100, config.cropEndX = 899;
        config.cropStartY = 200, config.cropEndY = 999;
        ASSERT_EQ(build->UpdateRegistersForTargetCamera(calibration, config), 0);
        build->CopyToRegs(window.get(), true);
        // A full copy of the same image shows whether the short one missed a register.
        build->CopyToRegs(whole.get(), false);
        EXPECT_EQ(window->words, whole->words) << preset;
        // A full build with the crop must give the same registers as the update did.
        ASSERT_EQ(build->CreateRegistersList(calibration, config), 0);
        build->CopyToRegs(whole.get(), false);
        EXPECT_EQ(window->words, whole->words) << preset;
    }
}

TEST(DepthRegisters, TheEngineKeepsItsChannelsState) {
    const auto image = std::make_unique<tarsaRegs_t>(), window = std::make_unique<tarsaRegs_t>();
    // Ones come from the image and twos from the window, so each word tells whether it was carried
    // over.
    image->words.fill(1);
    window->words.fill(2);
    tarsaRegs_memcpy(window.get(), image.get(), false);
    // 0x1F254 is 0x1F040 + 11 * 0x30 + 4, the second word of write channel 11, and so stays; the
    // fourth, 0x1F25C, is copied.
    expect(*window, {{0x1E040, whole_word, 1},
                     {0x1E044, whole_word, 2},
                     {0x1E048, whole_word, 2},
                     {0x1E04C, whole_word, 1},
                     {0x1F254, whole_word, 2},
                     {0x1F25C, whole_word, 1},
                     {0x1F280, whole_word, 2},
                     {0x0C000, whole_word, 2},
                     {0x000D8, whole_word, 2}});
    // 24364 bytes are 6091 words; two stay in each of 14 channels, which leaves 6063.
    EXPECT_EQ(std::ranges::count(window->words, 1u), 24364 / 4 - 2 * 14);
}
