// What the drivers of the lenses and of the focus pixels get from a frame, and make of it.

#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/IspEngine/registers/channel.h"
#include "camera/IspEngine/registers/map.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/drivers/Distortion/CDistDrv.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/focus_pixel_dump.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/host/sections_for_depth.h"
#include "chip/devices/isp/pixels.h"

namespace camera::test {
namespace {

/// Notes how many words of a warp's table each job reads.
struct AlgoLenses : AlgoBench {
    AlgoLenses() {
        constexpr int warp_table = 153;
        board.isp().set_detail(chip::Detail::none);
        // Adds one entry for each started job, with 0 where the warp's channel is off, so a test
        // can compare the whole sequence job by job.
        board.isp().on_start = [this](const chip::isp::Job& job) {
            const auto size = isp::dma::linear_size.in(isp::map.channels[warp_table].offset);
            warped.push_back(job.is_enabled(warp_table) ? get(job.bank, size) : 0);
        };
    }
    std::vector<std::uint32_t> warped;
};

/// Warps odd frames. The host has chosen a corner of the picture, and an effect.
struct ScriptedStabiliser final : CVisCtrlDrv {
    ScriptedStabiliser() : CVisCtrlDrv("Scripted", nullptr, 0) {}
    // Lets the scaler fill the table and then sets the length itself: 64 words on odd frames while
    // the warp is on, otherwise 0. That length is what the hook of AlgoLenses finds as the table's
    // size.
    void Process(const HostBlock&, const sMetaData* meta, CISPBESProcDrv* scaler,
                 const _sVisProcessFrameInfo* job, std::int32_t* table, std::uint32_t room,
                 std::uint32_t* words) override {
        EXPECT_EQ(room, 1728u / 4);
        EXPECT_TRUE(algOn);
        EXPECT_THAT((std::array{job->inW, job->cropH, job->outW}), ElementsAre(1152, 432, 288));
        // These place the crop's centre against the input's. The host's crop of 576 columns starts
        // at the left edge, so its centre is at 288, and 288 - 1152 / 2 = -288.
        EXPECT_THAT((std::array{job->asideX, job->asideY}), ElementsAre(-288, -216));
        const float plain[][9] = {{1, 0, 0, 0, 1, 0, 0, 0, 1}};
        scaler->SetWarperM3DmaBuffer(plain, 1, 32, 64, 32, 64, 32, 0, 0, 1, table, room, words);
        // exchange stores the new value and returns that of the call before, so each call must
        // give a value other than the last one. The first is held against 0.
        EXPECT_NE(std::exchange(distance_, table[4]), table[4]) << "it pulses";
        *words = warpOn && meta->frameCount % 2 != 0 ? 64 : 0;
    }

  private:
    std::int32_t distance_ = 0;
};

TEST_F(AlgoLenses, OnlyVideoIsStabilisedAndEveryTableComesBack) {
    with_channel([&](AlgoChannel& channel) {
        sAlgoControlChDescr& d = channel.Descriptor();
        d.hVisDrv = std::make_unique<ScriptedStabiliser>();
        // The stabiliser goes by odd and even, so the count is set by hand. The frames run from 1
        // here through 2 to 4 in the loop.
        channel.frameCount = 1;
        channel.Process();
        channel.algo.PropertyWrite(0, 0x0802, 3);
        channel.algo.PropertyWrite(0, 0x080B, 1);
        const auto corner = [](sMetaData& meta) {
            meta.zoom.windows.outputCrop[0] = {0, 0, 576, 432};
        };
        for (int frame = 2; frame < 5; ++frame)
            channel.Process(corner);
        channel.Process({}, FRAME_KIND_STILL);
        channel.algo.PDEEnable(0, true, false);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, false, 0);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        // 7 is odd, so the stabiliser would ask for a warp if it had the scaler. The 0 for this
        // frame thus comes from the depth engine and not from an even count.
        channel.frameCount = 7;
        channel.Process(corner); // its main scaler works for the depth engine
        EXPECT_TRUE(channel.Descriptor().dmaEnable[algo::DMA_BES_PDE]);
        channel.Stop(); // the flow keeps its last table
        EXPECT_EQ(d.shared->warperM3BufPool->BufferInPoolGet(), 20);
    });
    // In order: frame 1 before the properties are written, frames 2, 3 and 4, of which 3 is odd,
    // then the still, then frame 7 with the depth engine on.
    EXPECT_THAT(warped, ElementsAre(0, 0, 64, 0, 0, 0));
}

struct TabledDistortion final : CDistDrv {
    TabledDistortion() : CDistDrv("Tabled", nullptr, LENS_PAIR_WIDE_TELE) {}
    int GetStaticGDCMemTable(short* table, unsigned, unsigned* radius) override {
        // The table is filled even by the first fetch, which fails with -1, so the return value
        // alone tells whether it may be used.
        std::fill_n(table, 256, short(++fetches));
        *radius = 720;
        return fetches == 1 ? -1 : 0;
    }
    int fetches = 0;
};

TEST_F(AlgoLenses, TheDepthInputIsWarpedOnceThereIsATableAndTheHostIsToldOfTheLens) {
    with_channel([&](AlgoChannel& channel) {
        TabledDistortion distortion;
        channel.algo.DistortionDriverSet(&distortion);
        channel.layout.enable(sCIspMetaDataSharedOpticalCenter::section, true);
        channel.algo.PDEEnable(0, true, true);
        channel.algo.PropertyWrite(0, 0x140F, 1);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, false, 0);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        // Frame 1 stays unwarped because the fetch fails. Frame 2 fetches again and is warped,
        // frame 3 with its crop at column 0 is not, and frame 4 is warped without a new fetch.
        for (const std::uint16_t left : {64, 64, 0, 64}) {
            const Output output = channel.Process([&](sMetaData& meta) {
                meta.distortion.crop = {left, 32, 960, 768};
                // The floats travel as bit patterns in integer words, so they are cast and not
                // converted.
                meta.distortion.first[0] = std::bit_cast<std::uint32_t>(2.5f);
                meta.distortion.first[4] = std::bit_cast<std::uint32_t>(3000.0f);
                meta.distortion.second[6] = std::bit_cast<std::uint32_t>(-0.5f);
            });
            // The floats come back as scaled integers: 2.5 is 2500 in thousandths, and -0.5 is
            // -500000 in millionths. 3000 in millionths would be 3000000000, above the 2147483647
            // that fits, so it is held at the limit.
            const auto& lens = *output.host().section<sCIspMetaDataSharedOpticalCenter>();
            EXPECT_THAT((std::array<int, 6>{lens.flags, lens.pdeCrop.x, lens.pdeCrop.width,
                                            lens.apsPixPFL, lens.optCenter[1], lens.gravity[2]}),
                        ElementsAre(1, left, 960, 2500, INT32_MAX, -500'000));
        }
        EXPECT_EQ(distortion.fetches, 2);

        const auto crop = [](sMetaData& meta) { meta.distortion.crop = {64, 32, 960, 768}; };
        // A still is told its crop as well, though its job is not warped: it is the fifth entry of
        // the sequence below.
        const Output photograph = channel.Process(crop, FRAME_KIND_STILL);
        const sRect16 told = photograph.host().section<sCIspMetaDataSharedOpticalCenter>()->pdeCrop;
        EXPECT_THAT((std::array{told.x, told.y, told.width, told.height}),
                    ElementsAre(64, 32, 960, 768));

        // The host may leave the picture as the lens shows it.
        channel.algo.PropertyWrite(0, 0x140C, 0);
        channel.Process(crop);
        // The depth engine's channel still runs; it is just the warp that is gone, as the last 0
        // below shows.
        EXPECT_TRUE(channel.Descriptor().dmaEnable[algo::DMA_BES_PDE]);
        // The driver lives in this lambda, so its address is withdrawn before it is destroyed.
        channel.algo.DistortionDriverSet(nullptr);
    });
    EXPECT_THAT(warped, ElementsAre(0, 141, 0, 141, 0, 0));
}

TEST_F(AlgoLenses, TheHostIsToldTheCropOfTheOutputThatDepthIsMadeFrom) {
    with_channel([&](AlgoChannel& channel) {
        TabledDistortion distortion;
        channel.algo.DistortionDriverSet(&distortion);
        channel.layout.enable(sCIspMetaDataSharedOpticalCenter::section, true);
        channel.algo.PDEEnable(0, true, false);
        // The crop is set for output 1 alone. While output 0 is on too, the host is told the full
        // width; once it is off, the 960 columns of output 1 count.
        for (const bool both : {true, false}) {
            channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, both, 0);
            channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
            const Output output = channel.Process([](sMetaData& meta) {
                meta.zoom.windows.outputCrop[1] = {0, 0, 960, 720};
            });
            EXPECT_EQ(output.host().section<sCIspMetaDataSharedOpticalCenter>()->pdeCrop.width,
                      both ? AlgoChannel::width : 960);
        }
        channel.algo.DistortionDriverSet(nullptr);
    });
}

/// A wide lens whose distortion grows with the square of the radius, to so many per cent at the
/// frame's corner.
struct BentLens final : CDistDrv {
    explicit BentLens(double per_cent) : CDistDrv("Bent", nullptr, LENS_PAIR_WIDE_TELE) {
        sDistortionCalData lens = {};
        lens.version = DISTORTION_V5;
        lens.c3.pixSize_um = 1;
        lens.c3.efl = 3;
        lens.c3.radius = corner / 1000;
        // Scales the coefficient so that the term with the squared radius reaches per_cent at the
        // corner. With pixels of 1 um, a corner at 720 pixels lies at 0.72 mm: 3 / 0.5184 is about
        // 5.79, and times 0.5184 that is 3 again.
        lens.c3.base_approx_inverse_coef[0] = per_cent / std::pow(corner / 1000, 2);
        sExtBaseCalData pair = {};
        pair.version = EXTRINSIC_V2;
        for (const unsigned which : {0, 1}) {
            SetCalibrationData(which, &lens, &pair);
            SetSensorSize(which, AlgoChannel::width, AlgoChannel::height);
        }
        SetImageSize(1, AlgoChannel::width, AlgoChannel::height);
    }
    // Half the diagonal in pixels. draw_edge measures its radii against it too, so the drawing and
    // the calibration describe the same lens.
    static inline const double corner = std::hypot(AlgoChannel::width, AlgoChannel::height) / 2;
};

/// What is brighter below a straight line, at 80 % of the half height, as that lens shows it.
void draw_edge(AlgoChannel& channel, double per_cent) {
    // With an even width or height the middle falls between pixels. No pixel then has radius 0,
    // which the division by lies below needs.
    constexpr double middle_x = (channel.width - 1) / 2.0, middle_y = (channel.height - 1) / 2.0;
    for (std::size_t row = 0; row < channel.height; ++row)
        for (std::size_t column = 0; column < channel.width; ++column) {
            const double x = double(column) - middle_x, y = double(row) - middle_y;
            const double lies = std::hypot(x, y) / BentLens::corner;
            double belongs = lies;
            // Solves belongs = lies * (1 + per_cent / 100 * belongs^2) by putting the result in
            // again. At the corner with 3 per cent it goes 1, 1.03, 1.0318, 1.0319. The error
            // shrinks about sixteenfold a round, so ten are plenty.
            for (int i = 0; i < 10; ++i)
                belongs = lies * (1 + per_cent / 100 * belongs * belongs);
            const double below = y * belongs / lies - 0.8 * channel.height / 2;
            // The edge is a ramp over four rows, so that its place can be found between rows: two
            // rows above the line give 264, the line itself 464, two rows below 664.
            channel.Pixel(column, row) =
                static_cast<std::uint16_t>(264 + 400 * std::clamp(0.5 + below / 4, 0.0, 1.0));
        }
}

TEST_F(AlgoLenses, TheDepthEngineSeesStraightLinesStraight) {
    constexpr std::uint32_t depth_input = 158;
    board.isp().set_detail(chip::Detail{640}); // its width
    /// From the edge's highest to its lowest place, in per cent of the picture's width.
    std::function<double()> bend;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        if (!job.is_enabled(depth_input)) return;
        // The job has only started here, so the measuring is stored and runs when bend() is called
        // after Process. The plane is copied because the closure outlives this call; the
        // coprocessor is held by reference. Until a job has used the channel, bend is empty and
        // calling it would throw.
        bend = [&core = job.coprocessor, plane = chip::isp::plane_of(job.bank, depth_input)] {
            const chip::isp::PixelReader picture(core, plane);
            const auto edge_at = [&](std::uint32_t x) {
                const double dark = picture.get(x, plane.bottom / 2),
                             bright = picture.get(x, plane.bottom - 1);
                // Each row adds its share of darkness, so the sum is the edge's distance from the
                // middle row, with fractions: dark, dark, half, bright gives 1 + 1 + 0.5 + 0 =
                // 2.5. The middle row must be dark and the last one bright, or the division fails.
                double place = 0;
                for (std::uint32_t y = plane.bottom / 2; y < plane.bottom; ++y)
                    place += (bright - picture.get(x, y)) / (bright - dark);
                return place;
            };
            double low = plane.bottom, high = 0;
            // Four columns at either side are left out, so the borders do not count as bend.
            for (std::uint32_t x = 4; x < plane.right - 4; ++x) {
                low = std::min(low, edge_at(x));
                high = std::max(high, edge_at(x));
            }
            return (high - low) / plane.right * 100;
        };
    };
    with_channel([&](AlgoChannel& channel) {
        channel.algo.PDEEnable(0, true, true);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, false, 0);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        draw_edge(channel, 3);
        const auto bend_with = [&](CDistDrv* lens) {
            channel.algo.DistortionDriverSet(lens);
            channel.Process([](sMetaData& meta) {
                meta.distortion.crop = {16, 12, 1120, 840};
                meta.distortion.first[3] = std::bit_cast<std::uint32_t>(576.0f);
                meta.distortion.first[4] = std::bit_cast<std::uint32_t>(432.0f);
            });
            return bend();
        };
        BentLens lens(3);
        // Without a driver the bend of the drawing must show, or the next check would prove
        // nothing. 0.56 % of the crop's 1120 columns is about 6 pixels.
        EXPECT_NEAR(bend_with(nullptr), 0.56, 0.05);
        EXPECT_LT(bend_with(&lens), 0.05);
        channel.algo.DistortionDriverSet(nullptr);
    });
}

TEST_F(AlgoLenses, FocusPixelsFollowTheHostsSwitchesAndASensorsOwnSettings) {
    // Both are static because the channel gets their addresses, one of them as a plain integer in
    // the metadata, and they must outlive the frames.
    static const PDAF::SensorUnit unit = {};
    static const PDAF::ISP::PDP preset = {};
    with_channel([&](AlgoChannel& channel) {
        CISPRawScaleDrvFiske& scaler = *channel.Descriptor().drivers->hRScl[0];
        const auto with_preset_at = [](std::int32_t x) {
            return [x](sMetaData& meta) {
                meta.pdpPreset = reinterpret_cast<std::uintptr_t>(&preset);
                meta.imageDataRegion.x = x;
            };
        };
        // The preset alone does not start the block: it stays bypassed until the host enables the
        // focus pixels below.
        channel.Process(with_preset_at(8));
        EXPECT_TRUE(scaler.IsPDPBypass());
        channel.algo.FocusPixelEnable(0, {false, true, true, true, false, false, false});
        // The same preset runs with a region at 8 but is bypassed at the odd 7 and at the negative
        // -8.
        for (const std::int32_t x : {8, 7, -8}) {
            channel.Process(with_preset_at(x));
            EXPECT_EQ(scaler.IsPDPBypass(), x != 8) << x;
        }

        // Their correction runs in the block of the defects, which stay as they are. The host
        // learns where they lie.
        channel.layout.enable(sCIspMetaDataSharedFocusPixelPatterns::section, true);
        channel.algo.DPCEnable(0, false);
        channel.Process();
        EXPECT_TRUE(scaler.IsPDCBypass());
        // The sensor's description is what starts the correction. The switch for the defects stays
        // off throughout, so the two must be told apart although they share a block.
        channel.algo.PDAFSensorSet(
            0, {PDAF::SensorDescr::Get(PDAF::ModB_IMX343_1x1HVC), &unit, {{}, 1, 1}, PDAF::VIDEO});
        const Output output = channel.Process();
        EXPECT_FALSE(scaler.IsPDCBypass() || scaler.IsDPCEnabled());
        const auto& found = *output.host().section<sCIspMetaDataSharedFocusPixelPatterns>();
        EXPECT_EQ(found.count, 4u);
        EXPECT_THAT(
            (std::array<int, 4>{found.patterns[0].first[0], found.patterns[0].first[1],
                                found.patterns[0].spacing[0], found.patterns[0].spacing[1]}),
            ElementsAre(18, 19, 16, 8));
    });
}

TEST_F(AlgoLenses, TheHostLearnsWhereTheLensWasDuringBothExposures) {
    static const PDAF::SensorUnit unit = {};
    // Turns milliseconds into ticks of the ISP's clock, multiplying first so that the integer
    // division loses no more than a fraction of a tick.
    const auto at_ms = [](std::uint64_t time) { return time * IspTimestampFrequency() / 1000; };
    with_channel([&](AlgoChannel& channel) {
        CLensService lens("Lens", nullptr, 0, 0);
        _sLenPositionXY sample = {};
        // One sample a millisecond, with a step: x is 2 up to 50 ms and 8 from 51 ms on. A
        // position thus tells which side of the step a time fell on.
        for (int i = 1; i <= 100; ++i) {
            sample.ispTimeStamp = at_ms(i);
            sample.x = i <= 50 ? 2 : 8;
            lens.AddLenXYPos(0, &sample);
        }
        channel.layout.enable(sCIspMetaDataSharedSifr::section, true);
        channel.algo.FocusPixelEnable(0, {false, true, false, false, false, false, false});
        channel.algo.PDAFSensorSet(
            0, {PDAF::SensorDescr::Get(PDAF::ModB_IMX343_1x1HVC), &unit, {{}, 1, 1}, PDAF::VIDEO});

        const Output before = channel.Process();
        // Writes 80 ms into the host block of the first frame, which is then sent along with the
        // second. before owns that memory, so it has to live until it is sent.
        before.host().section<sCIspMetaDataSharedSifr>()->timestamp = sWordPair::of(at_ms(80));
        const CBuffer& block = *before.message.buffers[FLOW_FRAME_HOST_METADATA].get();
        channel.Send(
            [&](sMetaData& meta) {
                meta.timestamp = at_ms(30);
                meta.isSifrOn = 1;
                meta.ae.sifrTimeUs = 5000;
            },
            FRAME_KIND_PREVIEW, {static_cast<const std::byte*>(block.DataPointer()), block.Size()});
        const Output output = std::move(channel.Receive().at(0));
        // The frame's own time of 30 ms lies before the step and gives 2, while the 80 ms from the
        // host block lie after it and give 8.
        EXPECT_NEAR(output.host().section<sCIspMetaDataSharedRawProc>()->lensShift[0], 2, 0.01);
        EXPECT_NEAR(output.host().section<sCIspMetaDataSharedSifr>()->lensShift[0], 8, 0.01);
    });
}

TEST(AlgoFocusPixelDump, OutputsLieInARowAndNoneLeavesItsRoom) {
    const auto pdc = std::make_unique<PDAF::ISP::PDC>();
    const auto scalers = std::make_unique<sFocusPixelScaler[]>(2);
    pdc->fpc.dmaByteSize = 5;
    pdc->afe.dmaByteSize = 9;
    std::array<std::byte, 40> data = {};
    std::uint32_t used = 0;
    for (std::size_t i = 0; i < 2; ++i)
        algo::FocusPixelRoomSet(scalers[i], *pdc, data.size(), used);
    // Places start at multiples of 8. The first scaler has 5 bytes at 0 and 9 at 8, ending at 17;
    // the second has 5 at 24, ending at 29. Its 9 would start at 32 and end at 41, beyond the 40
    // there are, so that size becomes 0.
    EXPECT_THAT((std::array{scalers[0].afe.offset, scalers[1].fpc.offset, scalers[1].afe.size}),
                ElementsAre(8, 24, 0));

    const auto ones = algo::filled<std::byte, 16>(std::byte{1});
    // The first would end at 41 of 40 bytes, and the second wants 17 bytes from a source of 16.
    // Neither may copy even a part.
    const sFocusPixelDMA beyond = {36, 5, {}}, more_than_there_is = {0, 17, {}};
    for (const sFocusPixelDMA& place : {scalers[0].afe, beyond, more_than_there_is})
        algo::FocusPixelsCopy(place, ones, data);
    // Just the 9 bytes of the first scaler's place are written, from 8 to 16, so 16 is the last of
    // them.
    EXPECT_EQ(std::ranges::count(data, std::byte{1}), 9);
    EXPECT_EQ(data[16], std::byte{1});
}

} // namespace
} // namespace camera::test
