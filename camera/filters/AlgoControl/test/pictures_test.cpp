// What the settings make of a frame.

#include "camera/IspEngine/registers/blocks/back_end_scaler.h"
#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/blocks/hue_map.h"
#include "camera/IspEngine/registers/blocks/noise.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/filters/DPCPROC/settings.h"
#include "camera/wire/properties.h"
#include "pellum/buffers/CBufferPoolDiscrete.h"

#include <random>

namespace camera::test {
namespace {

using AlgoPictures = AlgoBench;
using Columns = std::vector<Ycc>;

// Compares picture columns component by component, so a difference in chroma counts as much as one
// in luma. The loop runs over expected and indexes both sides, so arg needs at least as many
// columns as expected has. A tolerance of 0 asks for equality. The description is the expected
// list, which is what a failure prints beside the actual one.
MATCHER_P2(AreNear, expected, tolerance, testing::PrintToString(expected)) {
    for (std::size_t i = 0; i < expected.size(); ++i)
        for (std::size_t c = 0; c < 3; ++c)
            if (std::abs(arg[i][c] - expected[i][c]) > tolerance) return false;
    return true;
}

// Each row adds up to 4096, give or take one: 6876 - 2423 - 357 = 4096. With 4096 standing for
// one, grey therefore stays grey while colours are changed. A matrix without that property would
// tint the grey columns that other tests rely on.
constexpr algo::Matrix3 daylight = {6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996};
// An edit for a frame's metadata that gives it a real colour matrix and a raised red gain. With
// it, settings that touch colours show in the picture. It writes the gain to both places that
// carry one and leaves the gains of the other colours as they were.
void colourful(sMetaData& meta) {
    std::ranges::copy(daylight, meta.awb.ccm);
    meta.wbGains[0] = meta.awb.gains[0] = 5000;
}

// The scene has eight upright columns: the first five go from black to white in grey, the sixth is
// red and the last is blue. Process runs one frame and columns samples one colour from the middle
// of each column. Luma is component 0, and 128 in the other two means no colour.
TEST_F(AlgoPictures, GreyHasNoColourAndTheRangeOfVideoEndsAt16And235) {
    with_channel([&](AlgoChannel& channel) {
        const Columns full = channel.Process().columns();
        for (std::size_t grey = 0; grey < 5; ++grey)
            EXPECT_THAT(full[grey], ElementsAre(testing::_, 128, 128));
        EXPECT_EQ(full[0][0], 0);
        EXPECT_EQ(full[4][0], 255);
        EXPECT_GT(full[5][2], 170) << "red";
        EXPECT_GT(full[7][1], 170) << "blue";

        // The matrix and the levels belong together and are set for the video flow alone. Black
        // then moves from 0 to 16 and white from 255 to 235, while the chroma of grey stays at
        // 128.
        const auto [matrix, levels] = *algo::MapColorRange(1);
        channel.algo.CSCCoefficientsSet(0, matrix.data(), ALGOCTRL_FLOW_VIDEO);
        channel.algo.CSCConfigSet(0, levels, ALGOCTRL_FLOW_VIDEO);
        const Columns video = channel.Process().columns();
        EXPECT_THAT(video[0], ElementsAre(16, 128, 128));
        EXPECT_THAT(video[4], ElementsAre(235, 128, 128));
        // The still must be equal to the first, full-range preview, which shows that the video
        // flow's range doesn't leak into stills. It is as wide as the frame, so columns gets that
        // width to find the middles of the columns.
        EXPECT_THAT(channel.Process({}, FRAME_KIND_STILL).columns(channel.width), AreNear(full, 0));
    });
}

// The hook on the simulated chip reads the registers when a job starts, so the test sees what
// really reaches the hardware and not what the driver remembers. Two stages share the work: a gain
// behind the black level and a scaling of the colour matrix.
TEST_F(AlgoPictures, BlackLevelAndMatrixAreStretchedToWhite) {
    std::uint32_t gain = 0;
    std::int32_t row[3] = {};
    board.isp().on_start = [&](const chip::isp::Job& job) {
        gain = get(job.bank, isp::raw_scaler::black_level.gain.in(isp::raw_scaler::bases[0]));
        get_row(job.bank, isp::noise::colour_correction.coefficients, row, 3);
    };
    with_channel([&](AlgoChannel& channel) {
        channel.algo.BLCConfig(0, COLOR_CHANNEL_GR, 4096, 1024, 0, 0x1FE00, 65535, 16);
        channel.Process(colourful);
    });
    // A general-process frame with a black level of 1024 gets the same 3624 in a later test. The
    // matrix takes the other part of the stretch: daylight's first row comes out about 1.148 times
    // as large, 6876 as 7893, -2423 as -2781 and -357 as -409.
    EXPECT_EQ(gain, 3624u);
    EXPECT_THAT(row, ElementsAre(7893, -2781, -409));
}

TEST_F(AlgoPictures, AnExpansionThatTheGainStageCantHoldGoesOnInTheLinearisation) {
    // The factors have 8 fraction bits: 4698 / 256 is 18.35 and 4711 / 256 is 18.40. They lie on
    // both sides of the limit but differ by less than 0.3 percent, so the two pictures have to
    // look alike.
    constexpr std::uint16_t last_held = 4698, first_beyond = 4711; // about 18.4
    with_channel([&](AlgoChannel& channel) {
        // Replaces the scene by eight very dark steps, from black to black + 42. Even eighteen
        // times 42 is about 770, which still fits above the black level in ten bits, so the
        // brightest step isn't clipped and its level shows how much gain was applied.
        for (std::size_t y = 0; y < channel.height; ++y)
            for (std::size_t x = 0; x < channel.width; ++x)
                channel.Pixel(x, y) = std::uint16_t(channel.black + 6 * (x / 144));
        const auto expanded_by = [&](std::uint16_t factor) {
            return channel
                .Process([=](sMetaData& meta) {
                    meta.slin.isHDR = 1;
                    meta.slin.rangeExpansion[0] = factor;
                })
                .columns();
        };
        const Columns held = expanded_by(last_held);
        // Proves first that the expansion works at all. Six steps of 6 would hardly be visible
        // without it, and two pictures that are both nearly black would satisfy the comparison
        // below for the wrong reason.
        EXPECT_GT(held[7][0], held[1][0] + 100);
        // Beyond the limit the gain is split between two stages. If one of them dropped its part,
        // or both applied it, this picture would be clearly darker or brighter than the one
        // before.
        EXPECT_THAT(expanded_by(first_beyond), AreNear(held, 1));
    });
}

// A host passes its tone curves with the length of a line in bytes. The same curves are laid out
// with three such lengths, and the pictures have to be identical, so the driver must step by the
// given length and ignore what lies behind the curves.
TEST_F(AlgoPictures, AHostsOwnTonesLieInLinesOfAnyLength) {
    with_channel([](AlgoChannel& channel) {
        channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(0));
        channel.algo.ManualControlEnable(0, CONTROL_TYPE_LTM, CONTROL_MODE_MANUAL);
        // Builds the table, hands it over and processes a frame before it returns. The cells are a
        // local vector, so the frame must be finished while they still exist.
        const auto with_lines_of = [&](std::uint16_t bytes) {
            std::vector<std::uint16_t> cells(bytes / 2 * MANUAL_LTM_LINES);
            // A line holds 363 entries, which are 11 curves of 33. Each curve is straight, and its
            // slope grows with the row: it ends at 32 * 1000 = 32000 in row 0 and at 32 * 1100 =
            // 35200 in row 1. Because rows differ, a wrong step from line to line changes the
            // picture.
            for (std::size_t row = 0; row < MANUAL_LTM_LINES; ++row)
                for (std::size_t i = 0; i < 363; ++i)
                    cells[row * bytes / 2 + i] = std::uint16_t(i % 33 * (1000 + 100 * row));
            channel.algo.ManualControlConfigLTM(0, false, bytes, cells.data());
            return channel.Process().columns();
        };
        const Columns aligned = with_lines_of(768);
        // 726 bytes are exactly 363 entries of two bytes, with no padding at all. 2000 bytes leave
        // 637 unused entries, which the vector has set to zero and which would darken the picture
        // if they were taken for curves.
        EXPECT_EQ(with_lines_of(726), aligned);
        EXPECT_EQ(with_lines_of(2000), aligned);
    });
}

// A zoom can be made by the scaler at the end or by reading less of the frame at the start. Both
// have to show the same part, and lens shading has to stay in its place on the sensor in both.
TEST_F(AlgoPictures, TheMiddleHalfIsTheSameWhereverItIsCutOut) {
    constexpr int shading = 11;
    with_pipeline([&](Pipeline& pipeline) {
        TestPool grids(1, 1, sizeof(sLensShadingMeta), 0);
        const HeldBuffer grid = grids.Take();
        fill_shading(*grid.as<sLensShadingMeta>());
        // Made after the grid and therefore destroyed before it. The channel gets a plain pointer
        // to the grid further down, so the grid has to live longer.
        const auto own = std::make_unique<AlgoChannel>(pipeline, 0);
        AlgoChannel& channel = *own;
        const Columns all = channel.Process().columns();
        // The middle half of a frame of 1152 by 864 starts at a quarter of each side, 288 and 216,
        // and is 576 by 432.
        const auto cut_at_the_end = [](sMetaData& meta) {
            meta.zoom.windows.outputCrop[0] = {288, 216, 576, 432};
        };
        // The output's crop is relative to the part that is read, so it starts at 0 here. Keeping
        // 288 and 216 would cut the part a second time.
        const auto cut_when_read = [](sMetaData& meta) {
            meta.zoom.rawDMASrcCropRect = {288, 216, 576, 432};
            meta.zoom.windows.outputCrop[0] = {0, 0, 576, 432};
        };
        {
            // Half the width is shown over the same eight samples, so each column of the scene is
            // met twice. The samples lie at 324, 396, 468 and so on up to 828, and divided by the
            // 144 pixels of a column they give 2, 2, 3, 3, 4, 4, 5, 5.
            const Output half = channel.Process(cut_at_the_end);
            EXPECT_THAT(half.columns(), ElementsAre(all[2], all[2], all[3], all[3], all[4], all[4],
                                                    all[5], all[5]));
            // 1152 / 576 is a zoom of two, which is 2048 with 10 fraction bits.
            EXPECT_EQ(half.host().section<sCIspMetaDataSharedInput>()->zoomRatio[0], 2048);
        }
        EXPECT_THAT(channel.Process(cut_when_read).columns(),
                    ElementsAre(all[2], all[2], all[3], all[3], all[4], all[4], all[5], all[5]));

        channel.shading = grid.get();
        channel.algo.ComponentEnable(0, shading, true);
        const Columns shaded = channel.Process(cut_at_the_end).columns();
        // Samples 4 and 5 both lie in the white column, at 612 and 684, and were equal before. A
        // difference between them can come from the shading alone.
        EXPECT_LT(shaded[5][0], shaded[4][0]);
        // When less is read, the grid's position has to move along with the cut. If the grid
        // started anew at the cut, the shading would have another centre and the two pictures
        // would differ by more than rounding.
        EXPECT_THAT(channel.Process(cut_when_read).columns(), AreNear(shaded, 1));
    });
}

/// Behind them, its buffer has an older frame's.
TEST_F(AlgoPictures, AZoomedStillIsMeasuredByTheRowsThatTheSensorHasDelivered) {
    // The last 32 rows of the buffer aren't part of what the sensor has written for this frame.
    // The binning rectangle has this height, and its 16 is an offset that mustn't be taken for
    // more rows.
    constexpr std::uint16_t delivered = AlgoChannel::height - 32;
    with_channel([&](AlgoChannel& channel) {
        const auto zoomed = [](sMetaData& meta) {
            in_passes(MULTI_PASS_MODE_HDR_CAPTURE)(meta);
            meta.zoom.binningRect = {0, 16, AlgoChannel::width, delivered};
        };
        // Fills the rows behind the delivered ones, sends a still and returns the histogram that
        // tone mapping is given for it. Such a still pauses for its tone tables, so the statistics
        // are fetched in between, and the tables and Receive then let it finish before the next
        // call.
        const auto measured_before = [&](std::uint16_t older) {
            for (std::size_t y = delivered; y < AlgoChannel::height; ++y)
                std::fill_n(&channel.Pixel(0, y), AlgoChannel::width, older);
            // Read before Send, since this is the number that the still gets and under which its
            // tables have to be given.
            const std::uint32_t frame = channel.frameCount;
            channel.Send(zoomed, FRAME_KIND_STILL);
            std::vector<std::uint32_t> counts(sHITHStatBuffer::globalHistBins);
            const std::vector<Message> sent = channel.Sent(CALGOCONTROL_OUTPUT_LTM);
            // Copies the counts out while sent still holds the buffer. The histogram lies at a
            // fixed offset in it, in counters of four bytes.
            std::memcpy(counts.data(),
                        sent.at(0).buffers[0].as<std::byte>() + sHITHStatBuffer::globalHistStart,
                        4 * counts.size());
            channel.Give(CALGOCONTROL_INPUT_LTM, tables_for(frame));
            EXPECT_THAT(channel.Receive(), testing::SizeIs(1));
            return counts;
        };
        const auto counts = measured_before(AlgoChannel::black);
        // An empty histogram would be equal to another empty one, so something must have been
        // counted. The second call then swaps black for 1023, the largest value of ten bits; had
        // those rows been measured, they would have moved from one end of the histogram to the
        // other.
        EXPECT_GT(std::ranges::max(counts), 0u);
        EXPECT_EQ(measured_before(1023), counts);
    });
}

// Previews may be read in two halves, and their shading grid is then spaced for half a line. A
// still is read in whole lines but uses the same grid, so the spacing has to be converted for it.
TEST_F(AlgoPictures, AStillTakesThePreviewsShadingAlsoWhereThatIsForHalvedLines) {
    constexpr int shading = 11;
    with_pipeline([&](Pipeline& pipeline) {
        TestPool grids(1, 1, sizeof(sLensShadingMeta), 0);
        const HeldBuffer grid = grids.Take();
        sLensShadingMeta& record = *grid.as<sLensShadingMeta>();
        fill_shading(record);
        const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
        channel->shading = grid.get();
        channel->algo.ComponentEnable(0, shading, true);
        const auto still = [&] {
            return channel->Process({}, FRAME_KIND_STILL).columns(channel->width);
        };
        const Columns whole = still();
        // White is 255 without shading, so a lower value shows that the grid takes effect. Without
        // this check the comparison below would also hold with shading switched off.
        EXPECT_LT(whole[4][0], 250);
        // Changes the record in the buffer that the channel already points to, so the next frame
        // sees the new layout without being given another grid. The profile itself stays the same,
        // and so must the still.
        record.config.intervalX /= 2;
        record.baseProfile.layout.columns = 2;
        record.profile.layout.columns = 1;
        channel->algo.DualRsclEnable(0, true, true);
        EXPECT_THAT(still(), AreNear(whole, 0));
    });
}

// Halving the matrix gives room for large coefficients, and the tone stage has to make up for it
// by shifting one bit less. The same frames also show that the chroma filter has separate switches
// for previews and stills.
TEST_F(AlgoPictures, AHalvedMatrixIsMadeUpForAndStillsHaveTheirOwnChromaFilter) {
    constexpr std::uint32_t halved = 0x1404;
    std::int32_t row[3] = {};
    std::uint32_t shift = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        get_row(job.bank, isp::noise::colour_correction.coefficients, row, 3);
        shift = get(job.bank, isp::colour::tone::luma_shift);
    };
    with_channel([&](AlgoChannel& channel) {
        // The last argument chooses between previews and stills. The second call switches the
        // stills' filter off and must leave the previews' filter on.
        channel.algo.CNFEnable(0, true, false);
        channel.algo.CNFEnable(0, false, true);
        const auto filters_chroma = [&](eFrameKind kind) {
            const Output output = channel.Process(colourful, kind);
            return output.host().section<sCIspMetaDataSharedLuxAdaptive>()->cnfEnabled;
        };
        EXPECT_TRUE(filters_chroma(FRAME_KIND_PREVIEW));
        EXPECT_THAT(row, ElementsAre(7893, -2781, -409));
        EXPECT_EQ(shift, 11u);
        channel.algo.PropertyWrite(0, halved, 1);
        EXPECT_FALSE(filters_chroma(FRAME_KIND_STILL));
        // The coefficients are half of 7893, -2781 and -409. With the luma shift going from 11 to
        // 10, the result is doubled again, so the brightness stays as it was.
        EXPECT_THAT(row, ElementsAre(3946, -1391, -205));
        EXPECT_EQ(shift, 10u);

        // A sensor's tuning that asks for the table. After a reset the channel is expected to take
        // the property's value from it, so the host needn't write the property itself.
        struct Halving final : CSensorTuningParam {
            Halving() : CSensorTuningParam("Halving", nullptr) {}
            bool EnableStaticCLUT() override { return true; }
        } tuning;
        // The channel is stopped before its tuning is exchanged and its state is reset. The value
        // starts at 0, so the 1 that is expected can come from the read alone.
        channel.Stop();
        CTuningParamService::instance->TuningParamRegister(0, &tuning);
        channel.algo.Reset(0);
        std::uint32_t value = 0;
        channel.algo.PropertyRead(0, halved, &value);
        EXPECT_EQ(value, 1u);
        // The tuning is a local object, and the service keeps its address. It has to be taken out
        // before this block ends, or later channels would call an object that is gone.
        CTuningParamService::instance->TuningParamUnregister(0);
    });
}

// Each entry switches on another route through the hardware, none of which may change a flat area
// by more than rounding. They are plain functions that get the channel as an argument, so they
// capture nothing.
TEST_F(AlgoPictures, EveryWayThroughThePipelineGivesTheSameFlatColours) {
    using Way = void (*)(AlgoChannel&);
    // Two places with x in the low 13 bits and y above them: (100, 200) and (700, 300). The array
    // is static because functions without captures use its address.
    static constexpr std::uint32_t defects[] = {100 | 200 << 13, 700 | 300 << 13};
    const std::pair<const char*, Way> ways[] = {
        {"without side-by-side", [](AlgoChannel& it) { it.algo.SBSEnable(0, false); }},
        {"two raw scalers", [](AlgoChannel& it) { it.algo.DualRsclEnable(0, false, true); }},
        {"raw noise filter", [](AlgoChannel& it) { it.algo.RNFEnable(0, true); }},
        {"temporal filter", [](AlgoChannel& it) { it.algo.TFEnable(0, true); }},
        {"several scales",
         [](AlgoChannel& it) {
             it.algo.MBNREnable(0, eCIspNoiseReductionUseCase{0}, CISP_MBNR_MODE_MULTI_SCALE, true);
         }},
        {"static defects",
         [](AlgoChannel& it) {
             it.algo.DefectivePixelTableConfig(0, defects, sizeof(defects), IMAGE_CAPTURE_VIDEO, 0);
         }},
        {"pyramid", [](AlgoChannel& it) { it.algo.AuxSclPyrConfig(0, true, true, 3); }},
        {"pyramid in a step of its own", [](AlgoChannel& it) {
             // This second output is as large as the preview's own buffer lines allow for the
             // whole frame, 1152 by 864. That is what sets this route apart from the one before
             // it, which asks for the same pyramid.
             it.algo.OutputSizeSet(0, it.width, it.height, 0, it.height, IMAGE_BE_OUTPUT_1);
             it.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
             it.algo.AuxSclPyrConfig(0, true, true, 3);
         }}};
    with_pipeline([&](Pipeline& pipeline) {
        // The channel is a temporary and is gone at the end of this statement, so channel 0 is
        // free for the routes below. Each of them gets a new channel too, and no setting carries
        // over from one to the next.
        const Columns plain =
            std::make_unique<AlgoChannel>(pipeline, 0)->Process(colourful).columns();
        for (const auto& [name, choose] : ways) {
            SCOPED_TRACE(name);
            const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
            // One frame runs before the route is chosen, so the setting is changed on a channel
            // that is already at work, as a host would do it.
            channel->Process(colourful);
            choose(*channel);
            // Two frames, because some routes differ between them. The temporal filter, for
            // example, has no earlier picture to refer to at first and uses one afterwards.
            for (int frame = 0; frame < 2; ++frame)
                EXPECT_THAT(channel->Process(colourful).columns(), AreNear(plain, 1));
        }
        EXPECT_THAT(said(), Not(HasSubstr("ERR")));
    });
}

// With 4:2:2 the chroma plane has as many rows as the luma plane. A pyramid wants chroma with half
// the rows, and the output beside it mustn't lose its lower half to that.
TEST_F(AlgoPictures, ASecondOutputHasAllRowsOfItsChromaBesideAPyramid) {
    with_channel([](AlgoChannel& channel) {
        CAlgoControlFiske& algo = channel.algo;
        CPipelineDecimationService::instance->TableSelect(0, 30);
        // The ratio of one in one has the pyramid made for every frame, so the frames examined
        // here don't depend on whose turn it is.
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::pyramid), 1, 1);
        algo.AuxSclPyrConfig(0, true, true, 3);
        algo.OutputFormatSet(0, BES_PROC_OUTPUT_YCC422_2PLANE, BES_PROC_OUTPUT_UNPACKED,
                             IMAGE_BE_OUTPUT_1, false);
        algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        // Gives outputs of 576 by 432 and 192 by 144. The first is large enough for the chroma
        // pyramid and the second isn't, which the last check of the loop expects.
        for (const int part : {2, 6}) {
            const auto width = std::uint16_t(channel.width / part),
                       height = std::uint16_t(channel.height / part);
            algo.OutputSizeSet(0, width, height, 0, height, IMAGE_BE_OUTPUT_1);
            channel.Process(colourful);
            const Output output = channel.Process(colourful);
            const HeldBuffer& picture = output.message.buffers[FLOW_FRAME_STREAM1];
            ASSERT_TRUE(picture);
            // The middle of the red column is at 11 / 16 of the width. Two chroma samples share
            // two bytes in this plane, so an even offset holds the first component and the next
            // byte the second, which is high for red: 11 * 576 / 16 + 1 = 397.
            const auto* const red =
                static_cast<const std::uint8_t*>(picture->DataPointer(1)) + 11 * width / 16 + 1;
            // The column has one colour from top to bottom, so the last row has to match the
            // first. Rows that were never written would keep something else.
            EXPECT_NEAR(red[(height - 1) * Output::stride], red[0], 1);
            EXPECT_EQ(channel.Descriptor().paramBES.pyramid.bChromaPyrEn, part == 2)
                << "so small a picture can't be halved in a step of its own";
        }
    });
}

// Plays the loop between the block and the filter that sets it: a frame yields statistics, the
// statistics yield settings, and the settings act on the next frame. Three pixels are spoilt, two
// of them strongly enough to be found and one that has to be known beforehand.
TEST_F(AlgoPictures, DefectivePixelsAreMendedCountedAndListed) {
    struct Defect {
        std::uint16_t x, y, value;
    };
    constexpr Defect hot = {500, 200, 1023}, dead = {451, 301, 0}, faint = {350, 100, 270};
    static constexpr std::uint32_t known[] = {faint.x | faint.y << 13};
    constexpr std::uint32_t left = 64, top = 48; // of the part that is read
    // The block reports places relative to the part that is read, whereas the known table uses
    // places on the whole sensor. The hot pixel at (500, 200) is therefore listed as (436, 152),
    // with y above 13 bits.
    const auto place = [](const Defect& it) { return (it.x - left) | (it.y - top) << 13; };
    board.isp().set_detail(chip::Detail::exact);
    with_channel([&](AlgoChannel& channel) {
        // Returns a copy of the luma, since the output gives up its buffer when the lambda ends.
        // Whole lines are copied, so a single pixel that differs anywhere is noticed.
        const auto picture = [&] {
            const Output output = channel.Process([](sMetaData& meta) {
                meta.zoom.rawDMASrcCropRect = {left, top, 576, 432};
                meta.zoom.windows.outputCrop[0] = {0, 0, 576, 432};
            });
            const auto* const luma = output.message.buffers[FLOW_FRAME_STREAM0].as<std::uint8_t>();
            return std::vector(luma, luma + Output::stride * channel.previewHeight);
        };
        // In the place of the defect filter, which answers each frame's statistics.
        const auto answer = [&] {
            // Takes the statistics of the latest frame, sends settings made from them and returns
            // the list of what was found. The settings count for the frames after this call, so
            // each call of picture is followed by one of answer.
            const Message found = channel.Sent(CALGOCONTROL_OUTPUT_DPC_STAT).at(0);
            const auto& stats = *found.buffers[0].as<sRawProcDPCStats>();
            channel.Give(CALGOCONTROL_INPUT_DPC, [&](void* data) {
                auto& settings = static_cast<sRawProcDPCCreskParams*>(data)->dpcSettings;
                settings.count = std::size(known);
                dpc::fill_settings(settings, stats, false);
            });
            return std::vector(stats.dynList, stats.dynList + stats.dynListNumDefects);
        };
        const auto clean = picture();
        for (const Defect& it : {hot, dead, faint})
            channel.Pixel(it.x, it.y) = it.value;
        EXPECT_NE(picture(), clean) << "nobody has told the block what stands out";
        // The block had no thresholds for this frame and so found nothing. This answer brings the
        // first ones, which is why the next frame can list the hot and the dead pixel. The faint
        // one, with 270, doesn't stand out enough.
        EXPECT_THAT(answer(), IsEmpty());
        picture();
        EXPECT_THAT(answer(), ElementsAre(place(hot), place(dead)));
        // Now the faint pixel is named in the static table. The picture is then the same as before
        // any pixel was spoilt, and the list has all three from top to bottom: rows 52, 152 and
        // 253 of the part that is read.
        channel.algo.DefectivePixelTableConfig(0, known, sizeof(known), IMAGE_CAPTURE_VIDEO, 0);
        EXPECT_EQ(picture(), clean);
        EXPECT_THAT(answer(), ElementsAre(place(faint), place(hot), place(dead)));
    });
}

/// An output's buffers, as a host lends them for compressed pictures.
struct CompressedBuffers {
    static constexpr std::size_t header = 4096, payload = 128 << 10, size = header + payload;
    // Gives the pool the layout of both planes before it gets its single buffer. With one buffer,
    // a picture that is still held leaves nothing for the next frame, so the tests let go of each
    // output early.
    CompressedBuffers() {
        const CBufferPool::sCompressBufferConfig layout = {{0, 0, 0, 64, header, header, payload}};
        const CBufferPool::sCompressBufferConfig layouts[] = {layout, layout};
        pool.Configure(2, sizes, alignments, strides, layouts);
        pool.Add(memory.get(), 1);
    }
    // The order of the members matters. The sizes are used to allocate the memory and to build the
    // pool, so they come first, and the pool comes last so that it is destroyed before the memory
    // is freed.
    const std::size_t sizes[2] = {size, size}, alignments[2] = {64, 64}, strides[2] = {64, 64};
    std::unique_ptr<void, std::function<void(void*)>> memory{
        CSharedMemory::Malloc(CBufferPoolDiscrete::BufferSizeGet(2, sizes, alignments), 0x434F4D50),
        CSharedMemory::Free};
    CBufferPoolDiscrete pool{"Compressed", nullptr, 1, 2, sizes, alignments, strides};
};

// The compressed planes leave through channels of their own, 154 for the first output and 162 for
// the second. The hook notes where they were written, as the usual way of reading an output is
// made for plain pictures.
TEST_F(AlgoPictures, CompressedOutputsHaveTheSamePictureAndTellTheirSize) {
    constexpr int compressed_luma[] = {154, 162};
    std::optional<chip::isp::Plane> written[2];
    std::uint32_t pyramids = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        constexpr int first_level = 168;
        pyramids += job.is_enabled(first_level);
        for (std::size_t i = 0; i < std::size(written); ++i)
            if (job.is_enabled(compressed_luma[i]))
                written[i] = chip::isp::plane_of(job.bank, compressed_luma[i]);
    };
    with_pipeline([&](Pipeline& pipeline) {
        const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
        const std::uint16_t width = channel->previewWidth, height = channel->previewHeight;
        const Columns plain = channel->Process().columns();
        CompressedBuffers buffers[2];
        channel->algo.OutputSizeSet(0, width, height, 0, height, IMAGE_BE_OUTPUT_1);
        channel->algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
        for (const eBackEndOutput output : {IMAGE_BE_OUTPUT_0, IMAGE_BE_OUTPUT_1}) {
            // The pools of the outputs follow each other, so the output's number is added to that
            // of the first one. Each output has a pool with compressed buffers before its format
            // is switched to compression.
            pipeline.video.BindBufferPool(0, 0, std::size_t{FLOWBASE_BUFFER_POOL_YUV0} + output,
                                          &buffers[output].pool);
            channel->algo.OutputFormatSet(0, BES_PROC_OUTPUT_YCC420, BES_PROC_OUTPUT_PACKED, output,
                                          true);
        }
        {
            // The block around this output frees both buffers at its end. The sizes are a
            // reference into the output's metadata, so they may be used just as long as the output
            // lives.
            const Output output = channel->Process();
            const auto& sizes = output.host().section<sCIspMetaDataSharedOutput>()->cmpSize;
            for (std::size_t i = 0; i < std::size(written); ++i) {
                ASSERT_TRUE(written[i]);
                const chip::isp::PixelReader luma(machine, *written[i]);
                // The reader returns 16 bits per sample, and the shift leaves the eight that a
                // plain picture has. The position is the middle of column k: for k = 0 it is one
                // sixteenth of the width.
                for (std::size_t k = 0; k < plain.size(); ++k)
                    EXPECT_EQ(luma.get((2 * k + 1) * width / 16, 100) >> 8, plain[k][0]);
                // The first entry of the list isn't one of these outputs, hence the offset of one.
                // The expected sizes are those of a plain 4:2:0 picture with eight bits: one byte
                // per pixel of luma and half as many for chroma.
                EXPECT_EQ(sizes[1 + i][0], width * height);
                EXPECT_EQ(sizes[1 + i][1], width * height / 2);
            }
        }
        // The channel that would keep such a picture's chroma for the pyramid can't compress.
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::pyramid), 1, 1);
        channel->algo.AuxSclPyrConfig(0, true, true, 3);
        // Once with the whole frame and once with a smaller part. In both cases the second output
        // has to keep its picture, although the pyramid has to do without its chroma. The count
        // below expects one pyramid for each of these two frames.
        for (const sBTRect& crop : {AlgoChannel::whole, sBTRect{0, 0, 400, 300}}) {
            const Output output = channel->Process(
                [&](sMetaData& meta) { meta.zoom.windows.outputCrop[IMAGE_BE_OUTPUT_1] = crop; });
            EXPECT_TRUE(output.message.buffers[FLOW_FRAME_STREAM1]) << crop.width;
        }
        EXPECT_EQ(pyramids, 2u) << "of its luma";
        {
            // Holds the answers back, so the output is switched off between the frame and its
            // report. The size has to come from what the frame was made with, not from the
            // settings at the time of the report.
            channel->HoldAnswers(true);
            const Output last = channel->Process();
            channel->algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, false, 0);
            channel->HoldAnswers(false);
            channel->Receive();
            EXPECT_EQ(last.host().section<sCIspMetaDataSharedOutput>()->cmpSize[1][0],
                      width * height)
                << "the output is off by now";
        }
        // The buffers were made after the channel and are destroyed before it. Stopping here makes
        // the channel let go of the pools while they still exist.
        channel->Stop();
    });
}

// A report is written after its job, when the channel may already be busy with another frame. The
// test marks each job with a number in the first histogram counter, so it can tell whose registers
// a report was read from.
TEST_F(AlgoPictures, WhatTheHostReadsOfAPictureIsOfTheJobThatMadeIt) {
    constexpr int bayer_histogram = 37;
    std::uint32_t jobs = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        job.bank.table(isp::colour::b_histogram::table)[0] = ++jobs; // nothing counts it here
    };
    with_pipeline([&](Pipeline& pipeline) {
        const auto channel = std::make_unique<AlgoChannel>(pipeline, 0);
        const std::uint16_t width = channel->previewWidth, height = channel->previewHeight;
        CompressedBuffers buffers;
        pipeline.still.BindBufferPool(0, 0, FLOWBASE_BUFFER_POOL_STILL_YUV, &buffers.pool);
        channel->algo.OutputSizeSet(0, width, height, 0, height, IMAGE_BE_OUTPUT_STILL);
        channel->algo.OutputFormatSet(0, BES_PROC_OUTPUT_YCC420, BES_PROC_OUTPUT_PACKED,
                                      IMAGE_BE_OUTPUT_STILL, true);
        channel->algo.ComponentEnable(0, bayer_histogram, true);
        // The host's block needs room for the histogram, and the channel has to be asked for it.
        // That is done for use 0 and use 1, as both a preview and a still are looked at below.
        channel->layout.enable(CISP_META_DATA_BAYER_HIST, true);
        for (const std::uint32_t use : {0, 1})
            channel->algo.SetMetaDataRequired(0, eCIspMetaDataUseCase{use},
                                              CISP_META_DATA_BAYER_HIST, true);
        const auto histogram_of = [](const Output& output) {
            return output.host().section<sCIspMetaDataSharedBayerHist>();
        };
        {
            channel->HoldAnswers(true);
            const Output preview = channel->Process();
            // A second frame that reads half the width is sent before the first one is reported.
            // The region in the first report must still end at the full width of 1152 and not at
            // 576.
            channel->Send([](sMetaData& meta) { meta.zoom.rawDMASrcCropRect.width /= 2; });
            channel->HoldAnswers(false);
            channel->Receive();
            EXPECT_EQ(histogram_of(preview)->region.endX, AlgoChannel::width);
        }
        // Takes earlier tone statistics out of the queue. The numbers of jobs and frames are noted
        // afterwards and before the still, which makes its first job number before + 1.
        channel->Sent(CALGOCONTROL_OUTPUT_LTM);
        const std::uint32_t before = jobs, frame = channel->frameCount;
        channel->Send(in_passes(MULTI_PASS_MODE_HDR_CAPTURE), FRAME_KIND_STILL);
        channel->Sent(CALGOCONTROL_OUTPUT_LTM);
        // The still waits for these tables. The job that left the histogram has started by then,
        // and any job that follows it would have left a higher number than the one expected below.
        channel->Give(CALGOCONTROL_INPUT_LTM, tables_for(frame));
        {
            const std::vector<Output> stills = channel->Receive();
            ASSERT_EQ(stills.size(), 1u);
            const auto& sizes = stills[0].host().section<sCIspMetaDataSharedOutput>()->cmpSize;
            EXPECT_THAT(sizes[1], ElementsAre(width * height, width * height / 2));
            EXPECT_EQ(histogram_of(stills[0])->counts[0], before + 1);
        }
        channel->Stop();
    });
}

// The colour block can write its picture beside that of the back end, with a crop of its own. The
// first frame after the call still goes without it and the second one has it.
TEST_F(AlgoPictures, TheColourBlockWritesItsOwnPictureFromAGivenFrameOn) {
    with_channel([&](AlgoChannel& channel) {
        const auto left_half = [](sMetaData& meta) { meta.zoom.windows.ycc[0] = {0, 0, 576, 864}; };
        channel.algo.ClrProcOutputEnable(0, true, 1);
        EXPECT_FALSE(channel.Process(left_half).message.buffers[FLOW_FRAME_CLRPROC]);
        const Output both = channel.Process(left_half);
        ASSERT_TRUE(both.message.buffers[FLOW_FRAME_CLRPROC]);
        const Columns all = both.columns();
        EXPECT_EQ(both.host().section<sCIspMetaDataSharedInput>()->yccCrop.width, 576);
        // The left half holds columns 0 to 3, each of which is met twice by the eight samples. The
        // main picture of the same frame keeps all eight columns, so the window applies to the
        // extra picture alone.
        EXPECT_THAT(both.columns(576, FLOW_FRAME_CLRPROC),
                    ElementsAre(all[0], all[0], all[1], all[1], all[2], all[2], all[3], all[3]));
    });
}

// With the still's usual output switched off, there is no scaler crop of its own to report. The
// preview's crop is set to half the width so that taking it by mistake would show as 576 instead
// of 1152.
TEST_F(AlgoPictures, AStillThatOnlyTheColourBlockWritesIsReportedWithoutThePreviewsCrop) {
    with_channel([&](AlgoChannel& channel) {
        channel.algo.StillClrProcOutputEnable(0, true);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_STILL, false, 0);
        const Output still = channel.Process(
            [](sMetaData& meta) {
                meta.zoom.windows.ycc[1] = AlgoChannel::whole;
                meta.zoom.windows.outputCrop[0] = {288, 216, 576, 432};
            },
            FRAME_KIND_STILL);
        EXPECT_TRUE(still.message.buffers[FLOW_FRAME_CLRPROC]);
        EXPECT_EQ(still.host().section<sCIspMetaDataSharedInput>()->fesCrop.width, 1152)
            << "the previews' zoom isn't the still's";
    });
}

// The second output gets one turn in two, and stills don't take part in that. Four stills cover
// both turns twice, so one that was skipped with the preview's output would be noticed whatever
// the starting turn.
TEST_F(AlgoPictures, ASlowedPreviewCostsNoStillThatOnlyTheColourBlockWrites) {
    with_channel([&](AlgoChannel& channel) {
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::second_output), 1, 2);
        channel.algo.StillClrProcOutputEnable(0, true);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_STILL, false, 0);
        for (int still = 0; still < 4; ++still) {
            const Output it = channel.Process(
                [](sMetaData& meta) { meta.zoom.windows.ycc[1] = AlgoChannel::whole; },
                FRAME_KIND_STILL);
            EXPECT_TRUE(it.message.buffers[FLOW_FRAME_CLRPROC]) << still;
        }
    });
}

// Such a frame brings its black level, noise and chroma filter along. It must use them without
// changing those of the previews, and it sends no statistics from which the preview's tone curve
// is made. The hook adds one entry per job, and the lists are compared in the order of the frames.
TEST_F(AlgoPictures, AFrameOfTheHostsOwnIsProcessedWithTheSettingsThatItBrings) {
    std::vector<std::uint32_t> gains, thresholds;
    std::vector<bool> smoothed;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        smoothed.push_back(get(job.bank, isp::noise::spatial::bypass) == 0);
        gains.push_back(
            get(job.bank, isp::raw_scaler::black_level.gain.in(isp::raw_scaler::bases[0])));
        thresholds.push_back(job.bank.table(isp::raw_scaler::defects::curve_table(0, 2))[16]);
    };
    with_channel([&](AlgoChannel& channel) {
        channel.frameCount = 1;
        channel.Process();
        EXPECT_EQ(channel.Sent(CALGOCONTROL_OUTPUT_RGBHIST).size(), 1u);
        channel.Process(
            [](sMetaData& meta) {
                std::ranges::fill(meta.proc.gpBlackLevel, 1024);
                meta.proc.gpCnfEnable = 1;
            },
            FRAME_KIND_GENERAL_PROCESS);
        EXPECT_THAT(channel.Sent(CALGOCONTROL_OUTPUT_RGBHIST), IsEmpty())
            << "the previews keep their tone curve";

        // Two scalers that share a line are a setting for previews. The frame that follows is
        // still read in its full width by one scaler, and as a single job, which the list with
        // three entries at the end relies on.
        channel.algo.DualRsclEnable(0, true, true);
        channel.Process({}, FRAME_KIND_GENERAL_PROCESS);
        const sAlgoControlChDescr& d = channel.Descriptor();
        EXPECT_EQ(d.paramRaw.rawOutWidth, channel.width) << "only the previews' lines are halved";
        EXPECT_FALSE(d.flowState[0].input.bJoint);
    });
    // The first frame has the channel's black level of 4096, and the second brings 1024, for which
    // 3624 is the gain. The third brings none that this test has set, so it is left out.
    EXPECT_THAT(std::span(gains).first(2), ElementsAre(algo::BlackLevelGain(4096), 3624));
    EXPECT_EQ(thresholds[0], 0u);
    EXPECT_GT(thresholds[1], 0u) << "of its noise";
    // The filter is on for the one frame that asked for it. The third is of the same kind but
    // doesn't ask, so the request doesn't outlive its frame.
    EXPECT_THAT(smoothed, ElementsAre(false, true, false));
}

// The noise filters get new tables for one frame in a hundred here. A special frame that wrote its
// own tables and left them would therefore spoil the previews after it for a long time. The hook
// takes one entry from each of three tables when a job starts.
TEST_F(AlgoPictures, AFrameWithTablesOfItsOwnLeavesThePreviewsTheirNoiseFilters) {
    std::vector<std::array<std::uint32_t, 3>> filters;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        filters.push_back({job.bank.table(isp::noise::spatial::luma_table)[16],
                           job.bank.table(isp::noise::spatial::cb_table)[0],
                           job.bank.table(isp::bayer::noise_filter::inverse_deviation_table)[16]});
    };
    with_channel([&](AlgoChannel& channel) {
        CPipelineDecimationService::instance->TableSelect(0, 30);
        for (const algo::Slot slot : {algo::Slot::raw_noise, algo::Slot::noise_filter})
            CPipelineDecimationService::instance->AddOrModifyOneConfig(std::uint16_t(slot), 1, 100);
        channel.algo.RNFEnable(0, true);
        channel.algo.LuxAdaptationSuspend(0, LA_TABLE_ID_CNF);
        channel.Process();
        channel.Process();
        channel.Process(
            [](sMetaData& meta) {
                // A gain of 16, as 4096 has 8 fraction bits. It calls for filters that clearly
                // differ from those of a preview, and each of the three entries is expected to
                // change.
                meta.ae.gainAnalog = 4096;
                meta.proc.gpNfLuxParam = 7;
            },
            FRAME_KIND_GENERAL_PROCESS);
        channel.Process();
        // A bracketed preview is treated in the same way: it gets tables for its own gain, and the
        // next preview must find the former ones again.
        channel.Process([](sMetaData& meta) {
            meta.ae.gainAnalog = 4096;
            meta.ae.bracketingCapture = 1;
        });
        channel.Process();
    });
    ASSERT_EQ(filters.size(), 6u);
    // Jobs 0, 1, 3 and 5 are plain previews, job 2 is the general-process frame and job 4 the
    // bracketed one. Job 1 serves as the reference.
    for (std::size_t i = 0; i < 3; ++i)
        EXPECT_NE(filters[2][i], filters[1][i]);
    EXPECT_EQ(filters[3], filters[1]);
    EXPECT_NE(filters[4], filters[1]);
    EXPECT_EQ(filters[5], filters[1]);
}

TEST_F(AlgoPictures, HugeGainsSaturateAndANarrowFrameKeepsTheLastToneGrid) {
    with_channel([&](AlgoChannel& channel) {
        const Output output = channel.Process([](sMetaData& meta) {
            // Two gains of 16 make 256, which is 65536 with 8 fraction bits and so one more than
            // 16 bits can hold. The report has to stop at 0xFFFF instead of wrapping round to 0.
            meta.ae.gainAnalog = meta.ae.gainSensor = 16 << 8;
            meta.zoom.rawDMASrcCropRect = meta.zoom.windows.outputCrop[0] = {0, 0, 576, 432};
        });
        EXPECT_EQ(output.host().section<sCIspMetaDataSharedRGBProc>()->totalGain, 0xFFFF);
        EXPECT_GT(output.columns()[7][0], output.columns()[0][0]);
    });
}

// Three things have no history on a first frame and are checked before a second one runs: the
// buffer of the gain grid, the white balance and the reference of the temporal filter. The
// descriptor is a reference, so it shows the state after the latest frame.
TEST_F(AlgoPictures, AFirstFrameHasAWholeGainGridShiftedGainsAndNoTemporalReference) {
    with_channel([&](AlgoChannel& channel) {
        const sAlgoControlChDescr& d = channel.Descriptor();
        channel.algo.TFEnable(0, true);
        channel.Process([](sMetaData& meta) {
            // The shading adds a gain of two, with 8192 for one. Red would need 2 * 60000 =
            // 120000, which is more than 16 bits, so all gains are halved. Red is back at 60000
            // and the others go from 8192 to 4096, which keeps the colour.
            meta.lsGainForWBG = 2 * 8192;
            meta.wbGains[0] = 60'000;
        });
        std::uint16_t gains[4];
        d.drivers->hWBG.GainGet(gains);
        EXPECT_THAT(gains, ElementsAre(4096, 60'000, 4096, 4096)) << "all are halved alike";
        EXPECT_EQ(d.paramNoiClr.hppGridBuf->Payload(), 6 * 1600u);
        EXPECT_TRUE(d.drivers->hNoiDrv.IsCTFBypass());
        // The first frame has left a picture that can serve as the reference, so the filter works
        // now. The smaller frame after it can't use that picture and has to do without again.
        channel.Process();
        EXPECT_FALSE(d.drivers->hNoiDrv.IsCTFBypass());
        channel.Process([](sMetaData& meta) {
            meta.zoom.rawDMASrcCropRect = meta.zoom.windows.outputCrop[0] = {0, 0, 576, 432};
        });
        EXPECT_TRUE(d.drivers->hNoiDrv.IsCTFBypass()) << "the reference has another size";
    });
}

// Recovery needs headroom, so the gains in the registers are halved for a frame that has a hue
// map. The host is still told the full gain, and the next frame without a map gets it back in all
// modes of white balance.
TEST_F(AlgoPictures, HighlightRecoveryLowersEveryWhiteBalanceAlikeAndForItsOwnFramesOnly) {
    constexpr std::size_t hue_map = 37;
    std::uint32_t recovered = 0; // with 14 fraction bits
    board.isp().on_start = [&](const chip::isp::Job& job) {
        if (job.sections[hue_map])
            recovered = get(job.bank, isp::hue_map::clips[0].in(isp::hue_map::base));
    };
    with_channel([&](AlgoChannel& channel) {
        // Returns the red gain twice, first as the driver holds it and then as the host is told.
        // The pair shows whether halving stays inside the hardware.
        const auto red_of = [&](const AlgoChannel::Edit& edit) {
            const Output output = channel.Process(edit);
            std::uint16_t gains[4];
            channel.Descriptor().drivers->hWBG.GainGet(gains);
            return std::array<int, 2>{
                gains[COLOR_CHANNEL_R],
                output.host().section<sCIspMetaDataSharedRawProc>()->wbGains[0]};
        };
        const std::uint16_t gains[] = {6144, 4096, 4096};
        channel.algo.ManualControlConfigWB(0, gains, false);
        // The order gives the two rounds of holding something different to hold: 4096 after the
        // automatic mode and 6144, a gain of 1.5, after the manual one.
        for (const auto& [mode, gain] : {std::pair{CONTROL_MODE_AUTO, 4096},
                                         {CONTROL_MODE_HOLD, 4096},
                                         {CONTROL_MODE_MANUAL, 6144},
                                         {CONTROL_MODE_HOLD, 6144}}) {
            // The frame just before the hold has a hue map and so runs with halved gains. Holding
            // must keep the full gain; taking the registers as they are would freeze 2048 in place
            // of 4096.
            if (mode == CONTROL_MODE_HOLD) red_of(with_hue_map);
            channel.algo.ManualControlEnable(0, CONTROL_TYPE_WB, mode);
            EXPECT_THAT(red_of({}), ElementsAre(gain, gain)) << mode;
            EXPECT_THAT(red_of(with_hue_map), ElementsAre(gain / 2, gain)) << mode;
            // The clip has two more fraction bits than the gains, hence the factor of four. For
            // 4096 it is 4 * 4096 / 2 = 8192, which is one half, and for 6144 it is 12288, or
            // three quarters.
            EXPECT_EQ(recovered, 4u * gain / 2) << mode;
        }
    });
}

// Copies one curve out of the grid that the latest frame was processed with. Curves follow each
// other without gaps, so curve n starts at n times the length of a curve. The next frame may
// change the grid, but not the copy.
std::vector<std::uint16_t> fine_gains(AlgoChannel& channel, int curve) {
    const HeldBuffer& grid = channel.Descriptor().paramNoiClr.hppGridBuf;
    const auto* const start = grid.as<std::uint16_t>() + LTM_CURVE_ENTRIES * curve;
    return {start, start + LTM_CURVE_ENTRIES};
}

// With matrices, a cell of the tone tables is longer than a curve. The three colours of a cell
// have to find the curve at the start of that cell, and a step of just one curve would read matrix
// entries as if they were gains.
TEST_F(AlgoPictures, WithMatricesEachColourOfTheGainGridHasItsCellsCurve) {
    with_channel([&](AlgoChannel& channel) {
        channel.Give(CALGOCONTROL_INPUT_LTM, [](void* data) {
            tables_for(0)(data);
            auto& tables = *static_cast<sLTMMetaDataBuffer*>(data);
            tables.meta.lutCcm = 1;
            for (std::size_t i = 0; i < std::size(tables.luts); ++i) {
                // Splits the index into the place in its row and then into cell and entry. The
                // slope grows by 80 from one cell to the next, 1000 in the first and 1080 in the
                // second, so cells can be told apart.
                const std::size_t at = i % (tables.meta.stride / 2);
                tables.luts[i] = std::uint16_t(at % LTM_CCM_CELL_ENTRIES *
                                               (1000 + 80 * (at / LTM_CCM_CELL_ENTRIES)));
            }
        });
        channel.Process();
        // Curves 0 to 2 belong to the first cell, 3 to 5 to the second and so on: curve 5 is
        // compared with 5 / 3 * 3 = 3. The check after the loop makes sure that the cells really
        // differ, as equal ones would pass too.
        for (int i = 0; i < 3 * 8; ++i)
            EXPECT_EQ(fine_gains(channel, i), fine_gains(channel, i / 3 * 3)) << i;
        EXPECT_NE(fine_gains(channel, 0), fine_gains(channel, 3 * 7));
    });
}

TEST_F(AlgoPictures, TheFineBandGetsToneMappingsGainLikeTheRestOfThePicture) {
    with_channel([&](AlgoChannel& channel) {
        const auto fine_gain = [&](std::uint16_t gain) {
            channel.Process(
                [gain](sMetaData& meta) {
                    // Digital gain is doubled while analogue gain is halved: 256 with 1024, then
                    // 512 with 512. The product stays the same, so a change in the grid follows
                    // from the digital part and not from stronger noise filtering.
                    meta.ae.gainDigi = gain;
                    meta.ae.gainAnalog = std::uint16_t(1024 * 256 / gain); // as much noise
                },
                FRAME_KIND_STILL);
            return double(fine_gains(channel, 0)[24]);
        };
        const double plain = fine_gain(256);
        // The fine band must be raised twice as much, like the rest. The margin of 0.3 leaves room
        // for the other things that shape the curve.
        EXPECT_NEAR(fine_gain(512) / plain, 2, 0.3);
    });
}

TEST_F(AlgoPictures, AnOutputThatNoScalerCanMakeIsSwitchedOff) {
    with_channel([&](AlgoChannel& channel) {
        // Each of these sizes has to be refused. The second has an odd height, and the third is
        // two pixels wider than the frame itself. The output is switched on again for each size,
        // since the previous refusal has switched it off.
        for (const sSize16 size : {sSize16{126, 216}, {288, 215}, {1154, 216}}) {
            channel.algo.OutputSizeSet(0, size.width, size.height, 0, size.height,
                                       IMAGE_BE_OUTPUT_0);
            channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, true, 0);
            EXPECT_FALSE(channel.Process().message.buffers[FLOW_FRAME_STREAM0]);
            EXPECT_THAT(said(), HasSubstr("output 0 can't be"));
        }
    });
}

/// Sends the frame again with this block, as the host would.
std::vector<Output> replay(AlgoChannel& channel, std::span<const std::byte> block) {
    // The frame goes out as a preview whatever it was made as; tests that want it treated as a
    // still set a property for that. The block is the recorded metadata of the original, from
    // which its settings are taken again.
    channel.Send(
        [](sMetaData& meta) { colourful(meta), meta.format.path = STREAMING_MODE_REPROCESS; },
        FRAME_KIND_PREVIEW, block);
    EXPECT_THAT(channel.Receive(), IsEmpty()) << "it waits for the host";
    // The frame starts with this call, which returns 0 if it was accepted. Pictures must come in
    // exactly that case. A refused frame gives an empty list, so callers that expect a picture may
    // use at(0) and fail there.
    const bool done = channel.algo.ReProcessingGo(channel.ch) == 0;
    std::vector<Output> pictures = channel.Receive();
    EXPECT_EQ(done, !pictures.empty());
    return pictures;
}
// Returns a copy of the whole metadata buffer. The output can then be released, and a test can
// change the copy before it sends it back.
std::vector<std::byte> block_of(const Output& output) {
    const CBuffer& block = *output.message.buffers[FLOW_FRAME_HOST_METADATA].get();
    const auto* const first = static_cast<const std::byte*>(block.DataPointer());
    return {first, first + block.Size()};
}

/// Whether the frame is new, comes back raw, or comes back finished for its pyramid.
TEST_F(AlgoPictures, EveryPictureAndEveryLevelOfItsPyramidShowsAllOfItsCrop) {
    // The crop runs from x = 168 to 936, so its first pixel lies in column 1 of the scene (168 /
    // 144) and its last in column 6 (935 / 144). Looking at two opposite corners thus shows
    // whether a picture covers the whole crop.
    static constexpr sBTRect crop = {168, 108, 768, 576};
    constexpr struct {
        eBESProcOutputFormat format;
        eBESProcOutputPackType packType;
    } formats[] = {{BES_PROC_OUTPUT_YCC420, BES_PROC_OUTPUT_UNPACKED},
                   {BES_PROC_OUTPUT_YCC420_10, BES_PROC_OUTPUT_UNPACKED},
                   {BES_PROC_OUTPUT_YCC420_10, BES_PROC_OUTPUT_PACKED},
                   {BES_PROC_OUTPUT_YCC422, BES_PROC_OUTPUT_UNPACKED},
                   {BES_PROC_OUTPUT_YCC422_2PLANE, BES_PROC_OUTPUT_UNPACKED},
                   {BES_PROC_OUTPUT_Y, BES_PROC_OUTPUT_UNPACKED}};
    std::vector<std::pair<int, chip::isp::Plane>> written;
    bool fed = true, misread = false;
    // Collects what each job reads and writes. A plane counts if its channel is enabled and the
    // scaler that feeds it takes part in the job. The hook also notes jobs without an input, and a
    // second scaler whose 4:2:0 bit disagrees with the format it is fed.
    board.isp().on_start = [&](const chip::isp::Job& job) {
        constexpr std::size_t main_scaler = 26, second_scaler = 27, second_input = 160;
        constexpr int all[] = {158, 159, 166, 167, 168, 169, 170, 171, 172, 173, 174, 175};
        fed = fed && job.is_enabled(job.input());
        misread |= job.input() == second_input &&
                   get(job.bank, isp::back_end_scaler::scalers[1].input_420) !=
                       (chip::isp::plane_of(job.bank, second_input).format >=
                        DMA_PIXEL_FORMAT_YCC4208_2PLANE);
        for (const int it : all)
            if (job.sections[it < 160 ? main_scaler : second_scaler] && job.is_enabled(it))
                written.emplace_back(it, chip::isp::plane_of(job.bank, it));
    };
    with_channel([&](AlgoChannel& channel) {
        CAlgoControlFiske& algo = channel.algo;
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::pyramid), 1, 1);
        algo.AuxSclPyrConfig(0, true, true, 3);
        const Columns scene = channel.Process(colourful).columns();
        TestPool pool(1, 2, Output::stride * channel.height, Output::stride);
        const HeldBuffer picture = pool.Take();
        // Compares all planes written since the last call and empties the list. Luma planes are
        // counted down, levels and pictures apart; one too many would wrap round below zero, so it
        // fails like one too few.
        const auto check = [&](std::size_t pictures, std::size_t levels) {
            EXPECT_TRUE(std::exchange(fed, true));
            for (const auto& [number, it] : std::exchange(written, {})) {
                // Odd channels carry chroma. Where two components alternate, the last sample
                // belongs to the second one, so the corner is taken one step earlier to meet the
                // first component, which is what the scene's value is compared with.
                const bool is_chroma = number % 2,
                           is_level = it.format >= DMA_PIXEL_FORMAT_COMPONENT8;
                const int pair = is_chroma || it.format == DMA_PIXEL_FORMAT_YCC4228_1PLANE;
                const chip::isp::PixelReader plane(machine, it);
                SCOPED_TRACE(number);
                EXPECT_NEAR(plane.get(0, 0) >> 8, scene[1][is_chroma], 1);
                EXPECT_NEAR(plane.get(it.right - 1 - pair, it.bottom - 1) >> 8, scene[6][is_chroma],
                            1);
                if (is_chroma) continue;
                EXPECT_TRUE(!is_level || (it.bits == 8 && !it.packed));
                --(is_level ? levels : pictures);
            }
            EXPECT_EQ(pictures, 0u);
            EXPECT_EQ(levels, 0u);
        };
        // The frame that delivered the scene has been recorded too and mustn't count for the first
        // round.
        written.clear();
        // Runs all formats in two sizes, 576 by 432 and 192 by 144, with the first output off and
        // on. The rounds share a channel, so whatever a round changes for its replays is set back
        // before it ends.
        for (const bool first : {false, true})
            for (const auto& [format, packType] : formats)
                for (const std::uint16_t part : {3, 1}) {
                    SCOPED_TRACE(testing::Message() << first << format << packType << part);
                    const std::uint16_t width = part == 1 ? 576 : 192, height = width * 3 / 4;
                    const std::uint16_t small = part == 1 ? 288 : 192;
                    algo.OutputFormatSet(0, format, packType, IMAGE_BE_OUTPUT_1, false);
                    algo.OutputSizeSet(0, width, height, 0, height, IMAGE_BE_OUTPUT_1);
                    algo.OutputSizeSet(0, small, small * 3 / 4, 0, small * 3 / 4,
                                       IMAGE_BE_OUTPUT_0);
                    algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, first, 0);
                    algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 0);
                    const std::vector<std::byte> block =
                        block_of(channel.Process([](sMetaData& meta) {
                            colourful(meta);
                            std::ranges::fill(meta.zoom.windows.outputCrop, crop);
                        }));
                    // A new frame makes its one or two pictures and the three levels. Coming back
                    // raw, it makes the pictures again but no pyramid.
                    check(1 + first, 3);
                    EXPECT_FALSE(misread);

                    EXPECT_THAT(replay(channel, block), testing::SizeIs(1));
                    check(1 + first, 0);

                    // The host may bring a buffer, which is a plain one.
                    algo.OutputFormatSet(0, format, packType, IMAGE_BE_OUTPUT_1, true);
                    // With the host's own buffer there is a single picture, even when both outputs
                    // are on. The output has just been set to compression, which mustn't be
                    // applied to this buffer.
                    channel.output = picture.get();
                    EXPECT_THAT(replay(channel, block), testing::SizeIs(1));
                    check(1, 0);
                    // Now the picture comes back finished and isn't written again. What is left to
                    // do is the pyramid, which the larger size gets and the smaller one doesn't.
                    algo.YUVReplayEnable(0, true);
                    algo.PropertyWrite(0, property::reprocess_as_still, true);
                    EXPECT_THAT(replay(channel, block), testing::SizeIs(1));
                    algo.PropertyWrite(0, property::reprocess_as_still, false);
                    check(0, part == 1 ? 3 : 0);
                    misread = false; // a finished picture always counts as 4:2:0
                    algo.YUVReplayEnable(0, false);
                    channel.output = nullptr;
                }
    });
}

TEST_F(AlgoPictures, AFrameIsReplayedWithTheCurveAndCropOfItsMetadata) {
    with_channel([&](AlgoChannel& channel) {
        // Loads a straight curve. A slope of 255 uses nearly the whole range, and 100 gives a much
        // darker picture.
        const auto load_curve = [&](int slope) {
            ToneCurve curve;
            for (std::size_t i = 0; i < curve.size(); ++i)
                curve[i] = static_cast<std::uint16_t>(i * slope);
            channel.algo.GammaMemAccess(0, curve.data(), 0, 0, curve.size(), true);
        };
        load_curve(255);
        const auto zoomed = [](sMetaData& meta) {
            colourful(meta);
            // The right half of the upper rows, so the first sample is at 576 + 36 = 612, in the
            // white column. It can be compared with column 4 of a picture that isn't zoomed.
            meta.zoom.windows.outputCrop[0] = {576, 0, 576, 432};
        };
        const Output original = channel.Process(zoomed);
        load_curve(100);
        // Makes sure that the new curve shows in a new frame. The replay after it has to ignore
        // that curve and use the recorded one, and the recorded crop as well.
        EXPECT_NE(channel.Process(colourful).columns()[4], original.columns()[0]);
        std::vector<std::byte> recorded = block_of(original);
        EXPECT_EQ(replay(channel, recorded).at(0).columns(), original.columns());

        // Whatever the picture's format.
        const auto& output = channel.Descriptor().paramBES.output[0];
        for (const auto format :
             {BES_PROC_OUTPUT_YCC420_10, BES_PROC_OUTPUT_Y, BES_PROC_OUTPUT_YCC422_2PLANE}) {
            channel.algo.OutputFormatSet(0, format, BES_PROC_OUTPUT_UNPACKED, IMAGE_BE_OUTPUT_0,
                                         false);
            const Output other = channel.Process(zoomed);
            EXPECT_EQ(replay(channel, block_of(other)).at(0).columns()[0][0],
                      other.columns()[0][0]);
            // A replay has to leave the output's format as the host set it, or the next preview
            // would come out in another one.
            EXPECT_EQ(output.outFormat, format);
        }

        // The host may have shown the second output.
        auto& input =
            *HostBlock(recorded.data(), recorded.size()).section<sCIspMetaDataSharedInput>();
        // These two values are changed in the recorded copy itself. The replay then has to take
        // the rectangle of the shown picture instead of the first output's crop, and so it starts
        // with the black column and not with the white one.
        input.previewStream = 1;
        input.validRect = {0, 0, 576, 432};
        const Columns left = replay(channel, recorded).at(0).columns();
        EXPECT_LT(left[0][0], 10);
        EXPECT_GT(original.columns()[0][0], 200);
    });
}

/// Tables that change next to nothing.
sLTMMetaData& straight_tones(void* data) {
    constexpr std::uint16_t slope = 2000;
    tables_for(0)(data);
    auto& tables = *static_cast<sLTMMetaDataBuffer*>(data);
    const std::size_t row = tables.meta.stride / 2;
    // Each curve goes straight from 0 to 32 * 2000 = 64000, whatever its cell. The index is first
    // reduced to its place in the row, because the length of a row needn't be a multiple of a
    // curve. The returned header lets the caller change it while the data is still being filled.
    for (std::size_t i = 0; i < std::size(tables.luts); ++i)
        tables.luts[i] = std::uint16_t(i % row % LTM_CURVE_ENTRIES * slope);
    for (std::size_t i = 0; i < tables.ltmGlobalLUT.size(); ++i)
        tables.ltmGlobalLUT[i] = std::uint16_t(i * 255);
    return tables.meta;
}

TEST_F(AlgoPictures, TheModeInWhichTonesWereMappedChangesNoColour) {
    with_channel([&](AlgoChannel& channel) {
        const auto columns = [&](std::uint32_t mode) {
            channel.Give(CALGOCONTROL_INPUT_LTM,
                         [=](void* data) { straight_tones(data).mode = mode; });
            return channel.Process(colourful).columns();
        };
        EXPECT_EQ(columns(3), columns(4));
    });
}

/// The newest tone tables are those of the frame that was sent before it.
TEST_F(AlgoPictures, AFrameThatComesBackIsAsBrightAsItWasWhateverTheTonesWereMadeFor) {
    with_channel([&](AlgoChannel& channel) {
        // These two calls have the tables recorded in the block of a preview, where the replays
        // further down look for them.
        channel.algo.LTMMetaDataConfig(0, true);
        channel.algo.SetMetaDataRequired(0, eCIspMetaDataUseCase{0}, CISP_META_DATA_LTM_LUTS, true);
        const auto give_tones = [&](std::uint32_t microseconds) {
            channel.Give(CALGOCONTROL_INPUT_LTM, [=](void* data) {
                // The product is made of two gains of one, each 256, and the exposure time. Going
                // from 10000 to 1000 microseconds tells the channel that the newest tables were
                // made for a tenth of the light.
                straight_tones(data).exposureProduct = 256ull * 256 * microseconds;
            });
        };
        give_tones(10'000);
        const Output original = channel.Process(colourful);
        ASSERT_GT(original.columns()[3][0], 50);
        std::vector<std::byte> recorded = block_of(original);
        // The block is replayed with its own tables and then with these marked as invalid, so that
        // the newest ones have to serve. In neither case may the difference in exposure change the
        // brightness.
        for (const bool withTones : {true, false}) {
            HostBlock(recorded.data(), recorded.size())
                .section<sCIspMetaDataSharedLTMLuts>()
                ->valid = withTones;
            give_tones(1000);
            EXPECT_EQ(replay(channel, recorded).at(0).columns(), original.columns()) << withTones;
        }

        // So is a preview while the host holds them.
        channel.algo.ManualControlEnable(0, CONTROL_TYPE_LTM, CONTROL_MODE_HOLD);
        EXPECT_EQ(channel.Process(colourful).columns(), original.columns());
    });
}

/// The host may want others with the square root meanwhile.
TEST_F(AlgoPictures, APhotographThatComesBackHasTheTonesThatItHad) {
    with_channel([&](AlgoChannel& channel) {
        channel.algo.LTMMetaDataConfig(0, true);
        channel.algo.SetMetaDataRequired(0, eCIspMetaDataUseCase{1}, CISP_META_DATA_LTM_LUTS, true);
        // A replay is sent as a preview, and this property has it processed as the still that it
        // was.
        channel.algo.PropertyWrite(0, property::reprocess_as_still, 1);
        for (const bool matrices : {false, true}) {
            channel.Give(CALGOCONTROL_INPUT_LTM, [=](void* data) {
                tables_for(0)(data);
                auto& tables = *static_cast<sLTMMetaDataBuffer*>(data);
                tables.meta.exposureRatio = 2;
                // Set before the length of a cell is asked for below, as that is taken from this
                // header.
                tables.meta.lutCcm = matrices;
                for (std::size_t i = 0; i < tables.ltmGlobalLUT.size(); ++i)
                    tables.ltmGlobalLUT[i] = std::uint16_t(i * 200);
                const std::size_t row = tables.meta.stride / 2, cell = tables.meta.cell_entries();
                for (std::size_t i = 0; i < std::size(tables.luts); ++i) {
                    const std::size_t at = i % row % cell;
                    // The first entries of a cell are a curve that ends at 32 * 1200 = 38400. What
                    // follows in a longer cell is filled with 1500, which is no part of the curve.
                    tables.luts[i] = std::uint16_t(at < LTM_CURVE_ENTRIES ? at * 1200 : 1500);
                }
            });
            const auto columns = [](const Output& it) { return it.columns(AlgoChannel::width); };
            // The photograph is made without the square root and comes back while it is switched
            // on. The recorded tables fit the first setting, so the replay has to go by that one.
            channel.algo.SqrtToneCurveEnable(0, false);
            const Output original = channel.Process(colourful, FRAME_KIND_STILL);
            channel.algo.SqrtToneCurveEnable(0, true);
            EXPECT_EQ(columns(replay(channel, block_of(original)).at(0)), columns(original))
                << matrices;
        }
    });
}

/// It was made without tone mapping, but its block has the tables of the previews before it.
TEST_F(AlgoPictures, AFlashPhotographMayComeBackWithTheTonesOfItsRoom) {
    with_channel([&](AlgoChannel& channel) {
        TestPool pool(1, 2, std::size_t{channel.width} * channel.height, channel.width);
        const HeldBuffer buffer = pool.Take();
        channel.algo.LTMMetaDataConfig(0, true);
        channel.algo.SetMetaDataRequired(0, eCIspMetaDataUseCase{1}, CISP_META_DATA_LTM_LUTS, true);
        channel.Give(CALGOCONTROL_INPUT_LTM, [](void* data) {
            sLTMMetaData& header = straight_tones(data);
            header.lutCcm = true;
            auto& tables = *static_cast<sLTMMetaDataBuffer*>(data);
            for (std::size_t i = 0; i < std::size(tables.luts); ++i) {
                const std::size_t at = i % (header.stride / 2) % LTM_CCM_CELL_ENTRIES;
                tables.luts[i] = std::uint16_t(at < LTM_CURVE_ENTRIES ? at * 1200 : 1500);
            }
        });
        // Takes a photograph with or without flash, sends it back into the host's buffer and
        // returns what came out. The pointer is cleared afterwards so that the next original goes
        // to the channel's own buffers again.
        const auto comes_back = [&](bool lit) {
            const Output original = channel.Process(
                [=](sMetaData& meta) {
                    colourful(meta);
                    meta.strobeActive = meta.flash.flashState = meta.flash.mainFlashFired = lit;
                },
                FRAME_KIND_STILL);
            channel.output = buffer.get();
            const Columns columns =
                replay(channel, block_of(original)).at(0).columns(channel.width);
            channel.output = nullptr;
            return columns;
        };
        // The originals may differ, and they aren't compared. Both blocks carry the same tables,
        // and the replay applies them without regard to the flash.
        EXPECT_EQ(comes_back(true), comes_back(false));
    });
}

/// It was exposed for longer than its master, whose tone tables it has.
TEST_F(AlgoPictures, ASlavesFrameThatComesBackAloneIsAsBrightAsItWas) {
    with_pipeline([&](Pipeline& pipeline) {
        const auto master = std::make_unique<AlgoChannel>(pipeline, 0),
                   slave = std::make_unique<AlgoChannel>(pipeline, 1);
        // Joins channels 0 and 1. The slave's tables are recorded for its previews, since the
        // replay at the end has no master to ask.
        pipeline.algo.MSControlEnable(0b11);
        pipeline.algo.LTMMetaDataConfig(1, true);
        pipeline.algo.SetMetaDataRequired(1, eCIspMetaDataUseCase{0}, CISP_META_DATA_LTM_LUTS,
                                          true);
        const auto together = [](bool leads) {
            // Both frames carry the same tag and name two channels in step, which is how they
            // belong together. The master alone gets the shorter exposure, for which its tables
            // are made as well.
            return [=](sMetaData& meta) {
                colourful(meta);
                meta.masterCam = meta.masterCamPreview = leads;
                meta.syncTag = {.tag = 1, .chInSync = 2, .msEnabled = 1};
                if (leads) meta.ae.integrationTimeUs = 5000;
            };
        };
        master->Give(CALGOCONTROL_INPUT_LTM, [](void* data) {
            straight_tones(data).exposureProduct = 256ull * 256 * 5000;
        });
        // The master goes first, since the slave's frame uses its tables. The slave's picture must
        // be bright enough for a wrong factor to show.
        master->Process(together(true));
        const Output original = slave->Process(together(false));
        ASSERT_GT(original.columns()[3][0], 50);

        // While its master's tables are held, the light counts no more.
        pipeline.algo.ManualControlEnable(0, CONTROL_TYPE_LTM, CONTROL_MODE_HOLD);
        master->Process([&](sMetaData& meta) {
            // The edit for the pair sets 5000 microseconds, so the shorter time has to be written
            // after it. A tenth of the light would change the slave's picture if exposure were
            // still compared while the tables are held.
            together(true)(meta);
            meta.ae.integrationTimeUs = 500;
        });
        EXPECT_EQ(slave->Process(together(false)).columns(), original.columns());
        // The pair is dissolved, so the replayed frame can't wait for a master or take over its
        // tables.
        pipeline.algo.MSControlEnable(0);
        EXPECT_EQ(replay(*slave, block_of(original)).at(0).columns(), original.columns());
    });
}

// The picture has 800 rows in a buffer with room for 864, so it can lie in the middle, with (864 -
// 800) / 2 = 32 free rows above it.
TEST_F(AlgoPictures, APhotographThatComesBackTakesItsPlaceIfTheBufferHasRoom) {
    static constexpr std::uint16_t width = AlgoChannel::width, rows = 800,
                                   all = AlgoChannel::height;
    with_channel([&](AlgoChannel& channel) {
        channel.algo.OutputSizeSet(0, width, rows, 0, all, IMAGE_BE_OUTPUT_STILL);
        channel.algo.ScalerCropSet(0, {0, 0, width, rows}, IMAGE_BE_OUTPUT_STILL);
        std::vector<std::byte> recorded = block_of(channel.Process(
            [](sMetaData& meta) {
                meta.zoom.windows.outputCrop[2] = {0, 0, width, rows};
            },
            FRAME_KIND_STILL));
        // Nothing maps windows here.
        HostBlock(recorded.data(), recorded.size())
            .section<sCIspMetaDataSharedOutput>()
            ->validRectYuv[2] = {0, 32, width, rows};
        // In a buffer of 864 rows the recorded place fits, as 32 + 800 = 832. In one of 800 rows
        // the picture would run over the end by 32, so it has to start at row 0.
        for (const auto& [room, place] : {std::pair{all, 32}, std::pair{rows, 0}}) {
            TestPool pool(1, 2, std::size_t{width} * room, width);
            const HeldBuffer buffer = pool.Take();
            channel.output = buffer.get();
            EXPECT_THAT(replay(channel, recorded), testing::SizeIs(1));
            const auto& streams = channel.Descriptor().flowState[0].streams;
            EXPECT_EQ(streams[FLOW_OUT_STRM_BESPROC].config[0].y, place);
        }
        // The last buffer is gone with its loop, so the pointer mustn't stay behind for another
        // frame.
        channel.output = nullptr;
    });
}

TEST_F(AlgoPictures, AReplayIsMeasuredByTheFirstPipeWhicheverTheCameraUses) {
    constexpr std::size_t first = 18, second = 19;
    std::vector<std::array<bool, 2>> measured;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        // Notes for each job which of the two pipes takes part. The four entries at the end are a
        // frame and a replay without statistics, then a frame and a replay after the second pipe
        // was switched on.
        measured.push_back({job.sections[first], job.sections[second]});
    };
    with_channel([&](AlgoChannel& channel) {
        const std::vector<std::byte> recorded = block_of(channel.Process());
        replay(channel, recorded);
        channel.algo.StatEnable(0, 1, true);
        channel.Process();
        // Takes the statistics of that frame out of the queue before the replay, which makes use
        // of the first pipe in addition to the camera's own.
        channel.Sent(CALGOCONTROL_OUTPUT_AE);
        channel.Sent(CALGOCONTROL_OUTPUT_AWB);
        replay(channel, recorded);
    });
    using Pipes = std::array<bool, 2>;
    EXPECT_THAT(measured, ElementsAre(Pipes{false, false}, Pipes{false, false}, Pipes{false, true},
                                      Pipes{true, true}));
}

TEST_F(AlgoPictures, TheGainThatBothPipesOfStatisticsLackCountsOnce) {
    // The gain is 36 with 8 fraction bits, and a pipe reaches half of that. The other factor of
    // two has to be reported as the intermediate gain, which is 511 and not 512 because of
    // rounding.
    constexpr std::uint16_t twice_what_a_pipe_holds = 9244;
    with_channel([&](AlgoChannel& channel) {
        const sMetaData* frame = nullptr;
        // The first round has one pipe at work and the second has both. If each pipe added its
        // factor, the second round would report about four, or some 1020, instead of 511.
        for (const std::uint8_t pipe : {0, 1}) {
            channel.algo.StatEnable(0, pipe, true);
            const Output output = channel.Process([&](sMetaData& meta) {
                meta.ae.gainDigi = twice_what_a_pipe_holds;
                meta.ae.intermediateGain = 256;
                frame = &meta;
            });
            EXPECT_EQ(frame->ae.intermediateGain, 511);
        }
    });
}

// Damages a good block at random and replays it. Whatever the host sends, the outcome must be a
// picture, a reported error or a block that asks for no picture that can be made, and the channel
// must still work in the next round.
TEST_F(AlgoPictures, RandomHostMetadataGiveAPictureOrAnError) {
    const int rounds = algo_rounds(25);
    int pictures = 0;
    with_channel([&](AlgoChannel& channel) {
        const std::vector<std::byte> good = block_of(channel.Process(colourful));
        // A fixed seed, so a round that fails can be run again with the same bytes. Each round
        // starts from the good block, so damage doesn't pile up.
        std::mt19937 random(1);
        for (int round = 0; round < rounds; ++round) {
            std::vector<std::byte> bad = good;
            const HostBlock block(bad.data(), bad.size());
            // Taken while the offsets are still whole, so the section is there. The tables are
            // marked as valid to have them read, with counts from 0 to 13 and a stride that is
            // plausible in half of the rounds.
            auto& luts = *block.section<sCIspMetaDataSharedLTMLuts>();
            luts.valid = luts.padded = 1;
            luts.lutsCountXPadded = std::uint16_t(random() % 14);
            luts.lutsCountYPadded = std::uint16_t(random() % 14);
            luts.stride = std::uint16_t(random() % 2 ? 1472 : random());
            // Most of what a replay reads lies near the start of a section.
            for (const std::size_t section : {0, 1, 6, 7, 8, 9}) {
                const auto bytes = block.bytes(section);
                // Rarity is between 1 and 40 for each section, so some are replaced altogether and
                // others lose a few bytes. Half of the new bytes are 0, 1 or 2, which are more
                // likely to pass for a flag or a small choice than arbitrary ones.
                for (std::size_t i = 0, rarity = 1 + random() % 40;
                     i < std::min<std::size_t>(bytes.size(), 800); ++i)
                    if (random() % rarity == 0)
                        bytes[i] = std::byte(random() % 2 ? random() : random() % 3);
            }
            // In about one round of four a section is moved, possibly beyond the end of the block.
            // This is done last because the loop above needs the true offsets to find its
            // sections.
            if (random() % 4 == 0)
                block.header()->offsets[random() % 10] = std::uint32_t(random() % 200'000);
            // A recorded size stays, and may be more than the buffers take.
            channel.algo.OutputSizeSet(0, channel.previewWidth, channel.previewHeight, 0,
                                       channel.previewHeight, IMAGE_BE_OUTPUT_0);
            channel.algo.OutputFormatSet(0, BES_PROC_OUTPUT_YCC420, BES_PROC_OUTPUT_UNPACKED,
                                         IMAGE_BE_OUTPUT_0, false);
            const std::vector<Output> outputs = replay(channel, bad);
            const bool picture = !outputs.empty() && outputs[0].message.buffers[FLOW_FRAME_STREAM0];
            const bool error = said().find("ERR") != std::string::npos;
            const auto* const wanted = block.section<sCIspMetaDataSharedOutput>();
            // The subtraction is unsigned, so one comparison covers the codes 20 to 24: 24 gives
            // 4, while 19 wraps round to a huge number. The section may be out of reach after its
            // offset was changed, hence the test for null.
            const bool none = wanted != nullptr && wanted->formatCode - 20u < 5;
            ASSERT_TRUE(picture || error || none) << round;
            pictures += picture;
        }
        // Refusing everything would pass the loop as well, so more than half of the rounds must
        // give a picture. For 25 rounds that means at least 13.
        EXPECT_GT(pictures, rounds / 2);
    });
}

} // namespace
} // namespace camera::test
