/*
 * Drives the engine's operations and drivers directly, without the agent. Some tests run a job on
 * the model and check pixels, statistics and registers; others only build an operation and read
 * the program that its constructor has written to the lent memory. A configuration must therefore
 * be complete before the operation is built. To run, an operation also needs an acquired resource,
 * and LastBankGet then tells which bank to look into.
 */
#include "camera/IspEngine/Fiske/CIspOperationCvPipeFiske.h"
#include "camera/IspEngine/Fiske/CIspOperationVisPipeFiske.h"
#include "camera/IspEngine/agent/test/agent_rig.h"
#include "camera/IspEngine/driver/Fiske/CISPQHFD1p4Drv.h"
#include "camera/IspEngine/driver/Fiske/CISPVisionStatsDrvFiske.h"

#include <numeric>

namespace camera::test {
namespace {

using Operations = AgentRig;
using VisPipe = CIspOperationVisPipeFiske;
using CvPipe = CIspOperationCvPipeFiske;

TEST_F(Operations, TheVisionPipeResizesAndSumsWhatItHasWritten) {
    with_engine([&] {
        VisPipe::ResizeConfig res;
        // Steps have 16 fractional bits: 320 to 640 is a step of 0.5, or 32768, and its inverse 2
        // is 131072.
        VisPipe::getResizeConfig(res, {320 | 180 << 16, 640, 360, 10.3f, 0, 320, 180});
        EXPECT_THAT((std::array{res.initX, res.stepX, res.invStepY, 0u + res.downScaleX}),
                    testing::ElementsAre(82, 32768, 131072, 0));
        // The opposite case: 1280 to 640 gives a step of 2 and an inverse of 0.5, and the flag is
        // set.
        VisPipe::getResizeConfig(res, {1280 | 720 << 16, 640, 360, 0, 0, 1280, 720});
        EXPECT_THAT((std::array{res.stepX, res.stepY, res.invStepX, 0u + res.downScaleY}),
                    testing::ElementsAre(131072, 131072, 32768, 1));
        // The width stays at 640 and only the height shrinks, yet the flag for X is set too.
        VisPipe::ResizeConfig lower;
        VisPipe::getResizeConfig(lower, {640 | 720 << 16, 640, 360, 0, 0, 640, 720});
        EXPECT_TRUE(lower.downScaleX) << "one flag for both ways";

        const auto cfg = std::make_unique<VisPipe::Config>();
        VisPipe::configReset(*cfg);
        VisPipe::configRes(*cfg, res, 1);
        VisPipe::configMms(*cfg, {1, 0, 0, 640, 360, 0xFFFF0000}, 1);
        auto& pdp = cfg->pipe[1].pdp;
        pdp.enable = 1;
        pdp.tblSize = 1156;
        // Fills the whole array, though only the first 1156 gains are in use and compared at the
        // end.
        std::iota(pdp.gainMem, pdp.gainMem + 1280, 7);

        // Three bytes more than the picture, so that it can begin at an address that is no
        // multiple of four.
        const Lent memory(VisPipe::GetPIOMemroySize()), in(1280 * 720 + 3), out(640 * 360);
        in.Wipe(100);
        // Column 41 and row 21 are both odd, and a step of 2 from 0 skips them.
        in.bytes[3 + 1280 * 21 + 41] = 0; // between the pixels that the output takes
        VisPipe operation("VisPipe", nullptr, cfg.get(), memory.bytes.data(), memory.bytes.size());
        VisPipe::RunTimeResource resource;
        resource.Acquire();
        sCIspVisPipeMMSResult mms = {};
        const sCIspBuffer input = {&in.bytes[3], 1, 1280, 720, 1280, CISP_INPUT_FORMAT_RAW8};
        // The second output is no picture but the place for the statistics.
        const sCIspBuffer outputs[] = {{out.bytes.data(), 1, 640, 360, 640, 0}, {&mms}};
        operation.Operate(resource, &input, outputs, 1, 2);
        // The statistics cover the 640 x 360 = 230400 pixels of the output. A minimum of 100 shows
        // that the dark input pixel was not counted. The sum of squares, 230400 * 10000, is above
        // the range of a signed 32-bit number.
        EXPECT_EQ(std::tuple(mms.count, mms.min, mms.max, mms.sum, mms.sumsq),
                  std::tuple(230'400, 100, 100, 23'040'000, 2'304'000'000));
        EXPECT_THAT(model.bank(operation.LastBankGet()).table(120),
                    testing::ElementsAreArray(pdp.gainMem, 1156));
    });
}

// Gives neighbouring settings different values and looks each one up in the finished program. No
// job runs here.
TEST_F(Operations, ProgramsHoldEachSettingInItsOwnRegister) {
    with_engine([&] {
        const Lent memory(VisPipe::GetPIOMemroySize());
        const auto word = [&](std::uint32_t at) {
            return *reinterpret_cast<const std::uint32_t*>(&memory.bytes[at]);
        };
        const auto vision = std::make_unique<VisPipe::Config>();
        VisPipe::configReset(*vision);
        vision->usingVisPipe1 = 1;
        vision->inputWidth = 1280, vision->inputHeight = 720;
        auto& preIn = vision->pipe[1].preIn;
        preIn.pixType = 0, preIn.rawHBinEn = 1;
        preIn.subFactPowH = 1, preIn.subFactPowV = 2;
        preIn.x = 1, preIn.y = 3;
        // The temporary is gone after this statement; its program stays in the lent memory.
        VisPipe("VisPipe", nullptr, vision.get(), memory.bytes.data(), memory.bytes.size());
        // The value for register 0x6002C lies at byte 72 and later registers follow in step, so
        // 0x601F8 is at 72 + 460 = 532.
        const auto of_vision = [&](std::uint32_t at) { return word(72 + at - 0x6002C); };
        EXPECT_EQ(of_vision(0x601F8), 0x910u);
        EXPECT_EQ(of_vision(0x601FC), 0x31u);
        // Binning and a factor of 2 to the power 1 quarter the width, 1280 to 320. The height is
        // divided by 2 to the power 2, 720 to 180.
        EXPECT_EQ(of_vision(0x603B4), 320u | 180 << 16);

        CvPipe::Config cv = {};
        cv.xInitC = 5, cv.yInitC = 6;
        // Negative and different on purpose: the offset of -2 must be cut to 17 bits, 0x1FFFE, and
        // the coefficient of -1 to 16 bits, 0xFFFF, without spilling into other fields.
        cv.csc.offsetOut[0] = -2;
        cv.csc.max[2] = 0x1234;
        cv.csc.coefficients[8] = -1;
        cv.mms.validValMin[1] = 7, cv.mms.validValMax[1] = 8;
        // The memory is used again, with this pipe's own size.
        CvPipe("CvPipe", nullptr, &cv, memory.bytes.data(), CvPipe::GetPIOMemroySize());
        const auto of_cv = [&](std::uint32_t at) { return word(72 + at - 0x24028); };
        EXPECT_EQ(of_cv(0x24034), 5u | 6 << 16);
        EXPECT_EQ(of_cv(0x2407C), 0xFFFFu);
        EXPECT_EQ(of_cv(0x24080), 0x1FFFEu);
        EXPECT_EQ(of_cv(0x240A0), 0x1234u);
        EXPECT_EQ(of_cv(0x240D4), 7u | 8 << 16);
    });
}

// A size other than the table's must stop the constructor. The stop's text is the result here, so
// this test does not use with_engine.
TEST_F(Operations, TheVisionPipeChecksItsGainsBeforeItCopiesThem) {
    EXPECT_THAT(stop_with_engine([] {
                    // Static objects start as zero, so just the settings named below are in force.
                    static VisPipe::Config cfg;
                    static std::byte memory[5952];
                    cfg.usingVisPipe1 = cfg.pipe[1].pdp.enable = 1;
                    cfg.pipe[1].pdp.tblSize = 1280;
                    VisPipe("VisPipe", nullptr, &cfg, memory, sizeof(memory));
                }),
                HasSubstr("pdpCfg.tblSize == kPdpMemSize"));
}

// Halves a picture, converts it to red, green and blue, and checks sums that need more than 32
// bits. Another job occupies bank 0, so the statistics must be read from bank 1.
TEST_F(Operations, TheCvPipeConvertsColourAndItsWideSumsComeFromTheBankThatRan) {
    with_engine([&] {
        constexpr std::uint16_t width = 384, height = 200;
        const LentPicture in(2 * width, 2 * height);
        const Lent memory(CvPipe::GetPIOMemroySize()), out(8 * width * height);
        std::memset(in.Row(0), 230, in.stride * in.rows);
        // Chroma bytes alternate. The even ones are neutral at 128 and the odd ones lie 12 above,
        // which moves red and green but not blue.
        for (std::size_t i = in.stride * in.rows; i < in.bytes.size(); ++i)
            in.bytes[i] = i % 2 == 0 ? 128 : 140;
        CvPipe::Config cfg;
        CvPipe::resetConfig(cfg);
        cfg.inputWidth = 2 * width, cfg.inputHeight = 2 * height;
        cfg.outWidth = width, cfg.outHeight = height;
        // Steps have 14 fractional bits here. Luma is halved, while chroma already has the
        // output's size and keeps a step of 1.
        cfg.xStepY = cfg.yStepY = 2 << 14, cfg.xStepC = cfg.yStepC = 1 << 14;
        // The offsets of -32768 take the neutral 128 << 8 off both chroma channels. In the matrix
        // 4096 stands for 1, so 5743 is about 1.402.
        cfg.csc = {1,
                   0,
                   {0, -32768, -32768},
                   {},
                   {},
                   {0xFFFF, 0xFFFF, 0xFFFF},
                   {4096, 0, 5743, 4096, -1410, -2925, 4096, 7258, 0}};
        // The third channel counts values up to 1000 only. Blue is about 230 << 8 = 58880, so its
        // count must be 0.
        cfg.mms = {1, 0, 0, 0, width, height, {}, {0xFFFF, 0xFFFF, 1000}};
        CvPipe operation("CvPipe", nullptr, &cfg, memory.bytes.data(), memory.bytes.size());
        CvPipe::RunTimeResource resource;
        resource.Acquire();

        // Another user's job holds bank 0 meanwhile.
        EngineUser other("Other", 1);
        const RawPicture large(4032, 3024);
        const EngineUser::Job job = other.Take(26, {});
        large.On(job.dma->GetDma(195, false), DMA_PIXEL_FORMAT_RAW8);
        // Must start before Operate below, and is returned only after it, so that bank 0 is taken
        // all the while.
        other.Go(job, 0);

        CvPipe::Statistics mms = {};
        const auto plane = [&](std::size_t row) {
            return sCIspBuffer{in.Row(row), 1,         2 * width,
                               2 * height,  2 * width, DMA_PIXEL_FORMAT_YCC4208_2PLANE};
        };
        operation.Operate(resource,
                          {plane(0),
                           plane(in.rows),
                           {out.bytes.data(), 1, width, height, 8 * width, DMA_PIXEL_FORMAT_ARGB16},
                           {&mms}});
        other.Return(job);
        // 12 << 8 times 5743 / 4096 is 12 * 5743 / 16, rounded to 4307 by the added 8. Red is
        // 58880 + 4307 = 63187.
        const std::uint64_t pixels = width * height, red = (230 << 8) + (12 * 5743 + 8) / 16;
        EXPECT_EQ(operation.LastBankGet(), 1u);
        EXPECT_THAT(mms.count, testing::ElementsAre(pixels, pixels, 0));
        EXPECT_EQ(out.bytes[1], 0xFF) << "alpha comes first, then red";
        // Each channel has two bytes, low one first, so byte 3 is the upper half of red: 63187 >>
        // 8 = 246.
        EXPECT_EQ(out.bytes[3], red >> 8);
        EXPECT_EQ(std::tuple(mms.min[0], mms.sum[0], mms.sumsq[0]),
                  std::tuple(red, pixels * red, pixels * red * red));
        // 76800 pixels of 63187 add up to 4852761600, just above 2 to the power 32.
        EXPECT_GT(mms.sum[0] >> 32, 0u);
        EXPECT_NEAR(mms.max[1], (230 << 8) - 12 * 2925 / 16, 1);
    });
}

// Uses the detector's driver by itself on the picture of dots, and expects one of the 25 to be
// missing.
TEST_F(Operations, TheDetectorsDriverTakesItsThresholdsByColumn) {
    with_engine([&] {
        EngineUser other("User", 1);
        const EngineUser::Job job = other.Take(30, {});
        CISPVisionStatsDrvFiske vision("Vision", nullptr, job.image);
        CISPVisionDetKeyDrv& detector = vision.DetKeyGet();
        std::uint16_t thresholds[5][5];
        for (auto& column : thresholds)
            std::ranges::fill(column, Dots::threshold);
        // Column 3, row 1. The driver takes the column first, unlike the key configuration that
        // the agent's tests use.
        thresholds[3][1] = 60000;
        detector.Enable(true);
        detector.KeyDetectionConfig(eDetKeyDrvKeyMode{0}, eDetKeyDrvKeyNonMaxSuppressMode{1}, 9);
        detector.SrcFrameSet(Dots::width, Dots::height);
        // Five tiles of 24 x 20 from (4, 4) on end at (124, 104), inside the picture of 128 x 108.
        detector.DetectRegionSet(4, 4, 24, 20);
        detector.DetectThresholdSet(thresholds);
        // Above the number of dots, so the limit can't be what makes one go missing.
        detector.KeyOutMaxSet(100);
        detector.KeyLineMaxSet(10);

        const Dots dots;
        CISPLogicalDMA& in = *job.dma->GetDma(182, false);
        in.addr = reinterpret_cast<std::uintptr_t>(dots.bytes.data());
        in.width = in.stride = Dots::width;
        in.height = Dots::height;
        in.Enable(true);
        other.Run(job);
        other.Return(job);
        EXPECT_EQ(model.bank(0).read(0x64110), 24u);
        // The counts lie row by row in the registers: row 1, column 3 is the ninth word.
        EXPECT_EQ(model.bank(0).read(0x64098 + 4 * (5 * 1 + 3)), 0u);
    });
}

// Follows a crop through the driver into registers, picture sizes and the layout of the maps. The
// driver keeps what the last crop gave, so the order of the calls matters.
TEST_F(Operations, TheFaceDetectorsMapsFollowFromItsCrop) {
    with_engine([&] {
        CIspFDRegConfigFiske image("Image", nullptr, 0, false);
        CISPQHFD1p4Drv driver("FDDrv", nullptr, &image);
        const auto sizes_for = [&](sBTRect crop) {
            std::array<std::uint16_t, 4> it;
            driver.SetInputPictureSize(4032, 3024, &crop);
            driver.SetPREOutputSize(1920, 1080, 4000, 0, &it[0], &it[1], &it[2], &it[3]);
            return it;
        };
        const auto word = [&](std::uint32_t offset) { return image.Word(0x100 + offset); };
        sizes_for({1, 0, 101, 50});
        EXPECT_EQ(std::pair(word(0x128), word(0x154)), std::pair(99u << 16, 63u << 16));
        EXPECT_THAT(sizes_for({0, 0, 4000, 3000}), testing::ElementsAre(1280, 720, 2560, 1440));
        // A crop this small keeps its size in the first pair, where 4000 x 3000 came out as 1280 x
        // 720. The registers and maps below belong to this crop.
        EXPECT_THAT(sizes_for({0, 0, 600, 336}), testing::ElementsAre(600, 336, 576, 322));
        EXPECT_THAT((std::array{word(0x134), word(0x138), word(0x15C), word(0x164), word(0x168)}),
                    testing::ElementsAre(1, 66 | 66 << 16, 6, 0, 600 | 336 << 16));

        std::uint32_t offsets[7], sizes[7];
        std::uint16_t strides[7];
        bool enables[7];
        driver.PREMapEnable(false, true, false);
        // Maps 3 and 5 are off but keep their room: the offsets still grow by 50432 and 3072 bytes
        // behind them.
        driver.ComputePREMapsInfo(offsets, sizes, strides, enables);
        EXPECT_THAT(offsets,
                    testing::ElementsAre(192, 215232, 268992, 322752, 373184, 574784, 577856));
        EXPECT_THAT(enables, testing::ElementsAre(true, true, true, false, true, false, true));
        // The first map begins at 192, and the driver's total leaves those bytes out.
        EXPECT_EQ(driver.GetPREMapSize() + 192, offsets[6] + sizes[6]);
    });
}

} // namespace
} // namespace camera::test
