// Which DMA channels run for a job, as the hardware finds them in its registers.

#include "camera/filters/Flow/test/flow_bench.h"

namespace camera::test {
namespace {

struct FlowPaths : FlowBench {
    struct Case {
        const char* name;
        eFlowPipelineMode mode;
        std::uint32_t source, blocks;
        std::vector<std::pair<int, int>> paths; ///< group and bit
        std::vector<std::vector<int>> channels; ///< of each part
        std::function<void(FlowChannel&)> more = [](FlowChannel&) {};
    };

    static void lend_all(FlowChannel& it) {
        for (std::size_t pin = 0; pin < VFLOWFISKE_BUFFER_POOL_TOT; ++pin)
            if (pin != FLOWBASE_BUFFER_POOL_OUTPUT_ALGO_BUF &&
                pin != VFLOWFISKE_BUFFER_POOL_RAW_AUX)
                it.Lend(pin, 2, 4);
    }
    static void give_tables(FlowChannel& it, CBuffer* table) {
        const sFlowTable grid = {
            reinterpret_cast<std::uintptr_t>(table->DataPointer()), 1024, 64, 0, 0, 8, 8};
        it.data.algBufInfo = {table,    table,   table,    table, table,    table,    table,
                              grid,     grid,    grid,     grid,  {64, 64}, {64, 64}, 64,
                              {63, 63}, {0, 64}, {64, 64}, 64,    0};
        const sFlowBaseStatsBufferInfo stats = {
            table, grid, {{0, 64}, {64, 64}, {128, 64}, {192, 64}, {256, 64}, {320, 64}}};
        const sFlowPicture small = {DMA_PIXEL_FORMAT_RAW8, 16, 12};
        const sFlowBaseVisProcDmaDstConfigInfo vision = {small, false, small, small, false};
        const sMsMbnrM$ConfigInfo scales = {{1, 1, 1, 0, 0}, 3,  {8, 4, 2}, 2, {128, 128, 64}, 64,
                                            {48, 24, 12},    {}, 6};
        it.flow.StatsBufferConfig(&stats, 0, 0);
        it.flow.StatsBufferConfig(&stats, 1, 0);
        it.flow.SetVisProcDmaDstConfig(&vision, 0);
        it.flow.SetMsMBNRM$Config(&scales, 0);
    }
};

TEST_F(FlowPaths, EachBlockAndModeRunsItsChannels) {
    constexpr std::uint32_t plain = 0xBD;
    constexpr auto raw = FLOW_PPL_MODE_RAW2YUV;
    const auto yuv_input = [](FlowChannel& it) {
        it.setup.input.dmaFmt = DMA_PIXEL_FORMAT_YCC4208_2PLANE;
        it.flow.UpdateInputConfig(&it.setup.input, 0);
    };
    // clang-format off
    const Case cases[] = {
        {"plain", raw, 255, plain, {}, {{20, 158, 159}}},
        {"third sensor", raw, 20, plain, {}, {{24, 158, 159}}},
        {"raw scalers", raw, 18, plain | 2, {{1, 1}, {1, 2}, {1, 3}, {1, 4}, {1, 9}, {1, 10}, {1, 11}, {1, 12}},
         {{20, 22, 29, 30, 31, 32, 33, 37, 38, 39, 40, 41, 158, 159}}, [](FlowChannel& it) {
             it.setup.input.bJoint = true;
             it.setup.input.rscl[0] = {0, 0, 40, 48};
             it.setup.input.rscl[1] = {24, 0, 40, 48};
             it.flow.UpdateInputConfig(&it.setup.input, 0);
             it.Select(FLOW_OUT_STRM_RSCL_PRESCALE0, DMA_PIXEL_FORMAT_RAW14);
             it.Select(FLOW_OUT_STRM_RSCL_PRESCALE1, DMA_PIXEL_FORMAT_RAW14);
         }},
        {"Bayer", raw, 18, plain, {{3, 0}, {3, 1}}, {{20, 74, 75, 77, 158, 159}},
         [](FlowChannel& it) { it.Select(FLOW_OUT_STRM_BAYERPROC, DMA_PIXEL_FORMAT_RAW14); }},
        {"colour", raw, 18, plain, {{6, 1}, {6, 3}, {6, 4}, {6, 5}, {7, 4}}, {{20, 133, 138, 139, 140, 145, 146, 153, 158, 159}},
         [](FlowChannel& it) { it.Select(FLOW_OUT_STRM_CLRPROC, DMA_PIXEL_FORMAT_YCC4208_2PLANE); }},
        {"multi-scale", raw, 18, plain | 0x30000, {{4, 4}, {6, 2}}, {{20, 83, 115, 118, 122}, {99, 102, 106, 134, 158, 159}}},
        {"two streams", raw, 18, plain, {}, {{20, 158, 159, 166}}, [](FlowChannel& it) {
             sFlowBaseOutStrmConfig two[] = {it.stream, it.stream};
             two[1].scalerId = two[1].strmId = 1;
             two[1].dmaFmt = DMA_PIXEL_FORMAT_YCC4228_1PLANE;
             it.flow.ConfigOutStream(FLOW_OUT_STRM_BESPROC, two, 2, 0);
             it.flow.EnableOptionalPipeDst(plain, 0);
         }},
        {"one stream, on the auxiliary scaler", raw, 18, plain, {}, {{20, 166, 167}}, [](FlowChannel& it) {
             sFlowBaseOutStrmConfig stream = it.stream;
             stream.scalerId = VFLOWFISKE_AUX_SCL;
             it.flow.ConfigOutStream(FLOW_OUT_STRM_BESPROC, &stream, 1, 0);
             it.flow.EnableOptionalPipeDst(plain, 0);
         }},
        {"vision", raw, 18, plain | 0x2800, {{8, 2}, {8, 7}, {8, 8}}, {{20, 158, 159, 178, 183, 184}}},
        {"statistics", raw, 18, plain | 0x300,
         {{2, 2}, {2, 4}, {2, 9}, {2, 10}, {2, 11}, {2, 12}, {2, 13}, {2, 17}, {2, 19}, {2, 24}, {2, 25}, {2, 26}, {2, 27}, {2, 28}},
         {{20, 44, 49, 50, 51, 52, 53, 56, 59, 64, 65, 66, 67, 68, 71, 158, 159}}},
        {"hue map", raw, 42, plain, {{10, 4}}, {{203, 204, 207}}, [](FlowChannel& it) {
             const sFlowBaseHueMapDmaDstConfigInfo map = {DMA_PIXEL_FORMAT_RAW16, FE_PIXEL_UNPACKED, 48, 12};
             it.flow.SetHueMapDmaDstConfig(&map, 0);
             it.flow.ConfigureMultiPassMultiStep(MULTI_PASS_MODE_NONE, 1, MULTI_STEP_MODE_HUEMAP, 2, 0);
         }},
        {"YUV to YUV", FLOW_PPL_MODE_YUV2YUV, 255, 0x80, {}, {{147, 149, 158, 159}}, yuv_input},
        {"still", FLOW_PPL_MODE_STILL_CAPTURE, 255, plain, {}, {{20, 158, 159}}},
        {"bypass", FLOW_PPL_MODE_BYPASS_ALL, 255, 0, {}, {}},
        {"replay", FLOW_PPL_MODE_YUV_REPLAY, 37, 0x80, {}, {{151, 152}}, yuv_input},
        {"replay to no scaler", FLOW_PPL_MODE_YUV_REPLAY, 37, FLOW_DST_RSCL0, {}, {}, yuv_input},
        {"replay to no pyramid", FLOW_PPL_MODE_YUV_REPLAY, 39, FLOW_DST_RSCL0, {}, {}, yuv_input},
        {"scaler bypass", FLOW_PPL_MODE_BES_BYPASS, 255, 0x80, {}, {{147, 158}}, yuv_input},
        {"bit-perfect", FLOW_PPL_MODE_SIF2BES_BIT_PERFECT, 255, plain, {{3, 0}, {3, 1}}, {{22, 74, 75, 158, 159}}},
    };
    // clang-format on
    with_channel([&](FlowChannel& it) {
        lend_all(it);
        const HeldBuffer table = it.tables.Take();
        const sFlowBaseSetupInfo usual = it.setup;
        for (const Case& row : cases) {
            SCOPED_TRACE(row.name);
            it.setup = usual;
            it.setup.pplMode = row.mode;
            it.setup.input.dataSrc = row.source;
            it.setup.dstEn = row.blocks;
            it.Start();
            give_tables(it, table.get());
            for (const auto& [group, number] : row.paths)
                it.flow.EnableDma(group, number, true, 0);
            row.more(it);
            sFrameExtraInfo frame = it.Frame(1);
            frame.bMsMbnrEn = row.channels.size() == 2;
            it.Send(frame);

            std::vector<std::vector<int>> channels;
            std::map<int, chip::isp::Plane> planes;
            for (Seen& job : std::exchange(jobs, {})) {
                channels.push_back(job.channels);
                planes.merge(job.planes);
            }
            EXPECT_EQ(channels, row.channels) << said();
            EXPECT_THAT(it.Answers(), ElementsAre(1));
            if (row.source == DATA_SOURCE_VELMO_HUE_MAP_PIPE_DMA) {
                EXPECT_EQ(planes[203].address, planes[204].address + 256 * it.height)
                    << "both halves of the map's input lie in one plane";
            }
            it.Frames();
            it.Stop();
        }
    });
}

TEST_F(FlowPaths, SideOutputsLieWhereTheirReadersLook) {
    with_channel([&](FlowChannel& it) {
        lend_all(it);
        const HeldBuffer table = it.tables.Take();
        it.setup.dstEn = 0x2BBF;
        it.Start();
        give_tables(it, table.get());
        constexpr struct {
            int channel, group, bit;
            eFlowBundleSlot slot;
            std::uint32_t offset, size;
        } rows[] = {
            {30, 1, 2, FLOW_BUNDLE_DPC_STAT0, 0, 64},
            {31, 1, 3, FLOW_BUNDLE_AFE0, 0, 64},
            {32, 1, 4, FLOW_BUNDLE_FPC0, 0, 64},
            {38, 1, 10, FLOW_BUNDLE_DPC_STAT1, 0, 64},
            {39, 1, 11, FLOW_BUNDLE_AFE1, 0, 64},
            {40, 1, 12, FLOW_BUNDLE_FPC1, 0, 64},
            {139, 6, 4, FLOW_BUNDLE_HITH, 0, 64},
            {140, 6, 5, FLOW_BUNDLE_HITH, 64, 64},
            {49, 2, 9, FLOW_BUNDLE_STATS0, 0, 64},
            {50, 2, 10, FLOW_BUNDLE_STATS0, 64, 64},
            {52, 2, 12, FLOW_BUNDLE_STATS0, 128, 64},
            {53, 2, 13, FLOW_BUNDLE_STATS0, 192, 64},
            {44, 2, 4, FLOW_BUNDLE_STATS0, 256, 64},
            {51, 2, 11, FLOW_BUNDLE_STATS0, 320, 64},
            {183, 8, 7, FLOW_BUNDLE_KEY_POINTS, 192, 4096},
        };
        it.flow.EnableDma(FLOWFISKE_DMA_GROUP_RSCL, 1, true, 0);
        for (const auto& row : rows)
            it.flow.EnableDma(row.group, row.bit, true, 0);
        it.Send(it.Frame(1));
        pellum::port::sleep(5); // a job with so many sections takes a while
        const std::vector answer = it.Receive(FLOWBASE_OUTPUT_ALG_DATA);
        ASSERT_EQ(answer.size(), 1u);
        const sFlowBundle& bundle = sFlowBundle::of(answer[0].buffers[0].get());
        const auto address_of = [](const CBuffer* buffer) {
            return static_cast<std::uint32_t>(
                reinterpret_cast<std::uintptr_t>(buffer->DataPointer()));
        };
        for (const auto& row : rows)
            EXPECT_EQ(jobs[0].lines[row.channel],
                      std::pair(address_of(bundle.slot[row.slot]) + row.offset, row.size))
                << row.channel;
        EXPECT_EQ(jobs[0].lines[29], std::pair(address_of(table.get()), 64u))
            << "63 bytes are read as 64";
    });
}

/// So many come out of two raw scalers.
TEST_F(FlowPaths, TheHostsRawPictureOfASplitFrameHasHalfOfItsColumns) {
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Lend(VFLOWFISKE_BUFFER_POOL_RAW_AUX, 8, 1, 64 * it.height, 64);
        it.setup.input.dmaFmt = DMA_PIXEL_FORMAT_RAW14;
        it.setup.input.packType = FE_PIXEL_UNPACKED;
        it.setup.input.dataSrc = DATA_SOURCE_VELMO_SENS0_DMA;
        it.setup.input.bJoint = true;
        it.setup.input.rscl[0] = {0, 0, 40, it.height};
        it.setup.input.rscl[1] = {24, 0, 40, it.height};
        it.setup.dstEn |= FLOW_DST_RSCL1;
        it.Start();
        it.Send(it.Frame(1));
        const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME);
        ASSERT_EQ(out.size(), 1u);
        EXPECT_TRUE(out[0].buffers[FLOW_FRAME_BAYER_RAW]);
        EXPECT_EQ(jobs[0].planes[77].width, it.width / 2u);
    });
}

TEST_F(FlowPaths, ChromaOf420LiesAtHalfTheRow) {
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Lend(FLOWBASE_BUFFER_POOL_CLRPROC);
        it.setup.outStrmConfig[0].y = 10;
        it.Start();
        sFlowBaseOutStrmConfig part = it.stream;
        part.x = 11;
        part.y = 5;
        it.flow.ConfigOutStream(FLOW_OUT_STRM_CLRPROC, &part, 1, 0);
        it.flow.ConfigOutStreamSelect(FLOW_OUT_STRM_CLRPROC, 0, 0, true, true);
        it.Send(it.Frame(1));
        ASSERT_EQ(jobs.size(), 1u);
        EXPECT_EQ(jobs[0].planes[158].offset_y, 10u);
        EXPECT_EQ(jobs[0].planes[159].offset_y, 5u);
        const chip::isp::Plane& window = jobs[0].planes[146];
        EXPECT_THAT((std::array{window.left / 2, window.top, window.right / 2, window.bottom}),
                    ElementsAre(5, 2, 21, 14));
    });
}

// A chroma level has as many pairs as the luma's next level has pixels.
TEST_F(FlowPaths, AStreamOfTheAuxiliaryScalerIsTheFirstLevelOfAChromaPyramid) {
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Lend(VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_Y, 8, 3, 64 * 32, 64);
        it.Lend(VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_UV, 8, 3, 64 * 32, 64);
        sFlowBaseOutStrmConfig& stream = it.setup.outStrmConfig[0];
        stream.scalerId = VFLOWFISKE_AUX_SCL;
        stream.x = 8;
        stream.y = 4;
        it.Start();
        for (const int number : {15, 17, 18, 19})
            it.flow.EnableDma(FLOWFISKE_DMA_GROUP_BES, number, true, 0);
        const auto channels_of_a_frame = [&](std::uint16_t width) {
            const sFlowBasePyramidConfig pyramid = {
                DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, width, 24, true, true, 3};
            it.flow.SetPyramidConfig(&pyramid, 0);
            it.Send(it.Frame(1));
            EXPECT_THAT(it.Frames(), ElementsAre(1));
            return jobs.back().channels;
        };
        EXPECT_THAT(channels_of_a_frame(128), ElementsAre(20, 166, 168, 169, 170, 171, 172));
        const auto& planes = jobs.back().planes;
        const auto in_pairs = [](std::uint32_t samples) { return samples / 2; };
        const chip::isp::Plane &first = planes.at(169), &second = planes.at(171);
        EXPECT_EQ(std::tuple(in_pairs(first.width), first.height, in_pairs(first.offset_x),
                             first.offset_y),
                  std::tuple(16u, 12u, 4u, 2u));
        EXPECT_EQ(std::pair(in_pairs(second.width), second.height), std::pair(32u, 6u));
        EXPECT_THAT(channels_of_a_frame(132), ElementsAre(20, 166, 169, 170, 172))
            << "two levels are wider than their planes";
    });
}

TEST_F(FlowPaths, APyramidStepHalvesThePictureOfTheStepBefore) {
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1, 2, 1984 * 1081, 1984);
        it.Lend(VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_Y, 1, 3, 1024 * 541, 1024);
        it.setup.outStrmConfig[0].width = 1921;
        it.setup.outStrmConfig[0].height = 1081;
        it.Start();
        sFlowBasePyramidConfig pyramid = {
            DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, 1921, 1081, true, false, 3};
        it.flow.SetPyramidConfig(&pyramid, 0);
        it.flow.ConfigureMultiPassMultiStep(MULTI_PASS_MODE_NONE, 1, MULTI_STEP_MODE_PYRAMID, 3, 0);
        it.flow.ConfigOutStreamSelect(FLOW_OUT_STRM_BESPROC, 0, 0, true, true);
        for (const int number : {15, 17, 19, 21})
            it.flow.EnableDma(FLOWFISKE_DMA_GROUP_BES, number, true, 0);
        it.Silence();
        it.Send(it.Frame(1, 0, 1));
        it.setup.input.dataSrc = DATA_SOURCE_VELMO_AUX_PROC_DMA;
        it.flow.UpdateInputConfig(&it.setup.input, 0);
        sFrameExtraInfo step = it.Frame(1, 0, 2);
        step.bWait = true;
        it.Send(step, [](sMetaData& meta) { meta.out.pyramidEnable = 1; });
        EXPECT_EQ(jobs.size(), 1u) << "the second step waits";
        it.Listen();
        it.End(1);
        pellum::port::sleep(3);

        ASSERT_EQ(jobs.size(), 2u);
        EXPECT_THAT(jobs[1].channels, ElementsAre(160, 161, 166, 168, 170));
        EXPECT_EQ(jobs[1].planes[160].address, jobs[0].planes[158].address);
        const auto size = [&](int channel) {
            return std::pair(jobs[1].planes[channel].width, jobs[1].planes[channel].height);
        };
        EXPECT_EQ(size(166), std::pair(961u, 541u));
        EXPECT_EQ(size(168), std::pair(481u, 271u));
        EXPECT_EQ(size(170), std::pair(241u, 136u));
        EXPECT_THAT(it.Frames(), ElementsAre(1));
        EXPECT_THAT(it.Frames(VFLOWFISKE_OUTPUT_PYR), ElementsAre(1));

        sFlowBaseOutStrmConfig stream = it.setup.outStrmConfig[0];
        stream.scalerId = VFLOWFISKE_AUX_SCL;
        it.flow.ConfigOutStream(FLOW_OUT_STRM_BESPROC, &stream, 1, 0);
        it.flow.EnableOptionalPipeDst(it.setup.dstEn, 0);
        pyramid.numberOfPyrLevels = 1;
        it.flow.SetPyramidConfig(&pyramid, 0);
        for (const int number : {15, 17, 19, 21})
            it.flow.EnableDma(FLOWFISKE_DMA_GROUP_BES, number, false, 0);
        for (const auto& [source, number] : {std::pair(DATA_SOURCE_VELMO_SENS0_DMA, 1),
                                             std::pair(DATA_SOURCE_VELMO_AUX_PROC_DMA, 2)}) {
            it.setup.input.dataSrc = source;
            it.flow.UpdateInputConfig(&it.setup.input, 0);
            it.Send(it.Frame(2, 0, static_cast<std::uint8_t>(number)));
        }
        pellum::port::sleep(3);
        EXPECT_THAT(jobs.back().channels, ElementsAre(160, 161, 166))
            << "the only level of a picture that came from the same scaler";
        EXPECT_THAT(it.Frames(), ElementsAre(2));

        it.Send(it.Frame(3, 0, 2));
        EXPECT_THAT(it.Answers(), ElementsAre(1, 1, 2, 2, -3)) << "a second step without a first";
    });
}

} // namespace
} // namespace camera::test
