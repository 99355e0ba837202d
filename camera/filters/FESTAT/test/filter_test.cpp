// The filter's ways: banks, destinations, sources, stops and bad commands.

#include "camera/bases/post.h"
#include "camera/filters/FESTAT/test/rig.h"
#include "camera/test/meanwhile.h"

#include <random>

namespace camera::test {
namespace {

std::vector<std::byte> windows_of(const Meter::Reading& it) {
    const auto* const exposure = it->At<std::byte>(it->AEAWBWindowOffset());
    const auto* const focus =
        it->At<std::byte>(it->AFWindowOffset() + 3 * sizeof(_AF_Stat_Elem_Esko));
    std::vector bytes(exposure, exposure + sizeof(_TILE_Stat_Elem));
    bytes.insert(bytes.end(), focus, focus + offsetof(_AF_Stat_Elem_Esko, sum));
    return bytes;
}

/// To be measured from memory.
RawCamera::Frame recorded_by(Meter& meter) {
    meter.keepsFrames = true;
    meter.Start();
    meter.camera.Start();
    meter.Next();
    RawCamera::Frame frame = meter.camera.Next();
    meter.camera.Stop();
    meter.Stop();
    return frame;
}

int rounds(int usual) {
    const char* const text = std::getenv("STATISTICS_ROUNDS");
    return text != nullptr ? std::atoi(text) : usual;
}

TEST_F(Statistics, ResultsFromRegistersAndFromMemoryAreEqual) {
    scene.surfaces = chip::subjects::wall() + chip::subjects::colour_chart();
    with_meter([&](Meter& meter) {
        std::vector<std::byte> results[2];
        for (const eBankOpMode banks : {BANK_OP_MODE_SINGLE, BANK_OP_MODE_DUAL}) {
            meter.Cover({0, 0, 2048, 1536});
            expose(meter, 10'000);
            streaming(
                meter,
                [&] {
                    meter.FocusOn(3, {800, 600, 400, 400});
                    const auto first = meter.After(3), second = meter.Next();
                    ASSERT_TRUE(first && second);
                    EXPECT_GT(first.sharpness(3), 0);
                    EXPECT_EQ(results[banks] = windows_of(first), windows_of(second));
                    meter.filter.AFWindowEnable(3, false, true);
                    EXPECT_FALSE(meter.After(2)->afWindowSize[3] || meter.Next()->afWindowSize[3]);
                },
                banks, STREAMING_MODE_DMA_OTF);
        }
        EXPECT_EQ(results[0], results[1]);
    });
}

TEST_F(Statistics, AFrameFromMemoryMeasuresAsOnItsWayThereAndCommandsReachBothBanks) {
    interface().detail = chip::Detail::coarse;
    scene.light.lux = quarter_lux;
    scene.surfaces.push_back({.area = {.left = 0}, .colour = chip::grey(0.5f)});
    with_meter([&](Meter& meter) {
        const sBTRect area = square_at(meter, 0, 0, 256);
        crop(meter, area);
        meter.Cover(area);
        meter.keepsFrames = true;
        meter.Start();
        meter.camera.Start();
        RawCamera::Frame frame;
        Meter::Colour left, right;
        for (int i = 0; i < 3; ++i) {
            const auto it = meter.Next();
            frame = meter.camera.Next();
            left = it.tile(2, 8), right = it.tile(13, 8);
        }
        meter.camera.Stop();
        meter.Stop();
        EXPECT_GT(right.green, 2 * left.green);

        meter.filter.PreScaleSet(0x10000, 0x10000, 0, 0);
        meter.filter.ModeSet(STREAMING_MODE_DMA, true);
        meter.Cover(area);
        meter.filter.LocalhistConfigSet({FESTATS_THUMBNAIL_INPUT_GREEN, 128, 128}, true);
        meter.filter.ComponentRegionSet(FESTAT_LOCAL_HISTOGRAM, area, true);
        meter.filter.ComponentEnable(FESTAT_LOCAL_HISTOGRAM, true, true);
        meter.filter.LocalHistMetaDataEnable(true);
        meter.Start(BANK_OP_MODE_DUAL);
        meter.filter.AWBWindowSet(0, square_at(meter, 0.02f, 0, 64), true);
        meter.filter.AEWindowSet(5, area, true);
        meter.filter.AEWindowEnable(5, true, true);
        frame.metadata.as<sMetaData>()->format.path = STREAMING_MODE_DMA;
        frame.info.semaAckReady = 0;
        // Nobody else needs the start of this block any more.
        frame.block().header()->offsets[CISP_META_DATA_LOCAL_HIST] = sizeof(sCIspMetaDataShared);
        for (std::size_t sent = 0; sent < 3; frame.info.bank ^= 1)
            post_buffers(&meter.input, sent,
                         {frame.raw.get(), frame.metadata.get(), frame.host.get()}, frame.info);
        for (int i = 0; i < 3; ++i) {
            const auto it = meter.Next();
            ASSERT_TRUE(it) << i;
            EXPECT_NEAR(it.tile(2, 8).green, left.green, 2);
            EXPECT_NEAR(it.tile(13, 8).red, right.red, 2);
            EXPECT_NEAR(it.window(0).red, right.red, 2) << i;
            EXPECT_TRUE(it->aeWindowEnable[5]) << i;
        }
        EXPECT_EQ(meter.Stop(), 0);
        const std::span told = frame.block().bytes(CISP_META_DATA_LOCAL_HIST);
        ASSERT_FALSE(told.empty());
        std::array<std::uint16_t, 6 + 2 * 64> histograms;
        std::memcpy(histograms.data(), told.data(), sizeof(histograms));
        EXPECT_EQ(histograms[1], 64);
        EXPECT_EQ(histograms[4], 2);
        const auto* const bins = &histograms[6];
        EXPECT_GT(std::max_element(bins + 64, bins + 128) - bins - 64,
                  std::max_element(bins, bins + 64) - bins);
    });
}

TEST_F(Statistics, AChangeOfMasterThatNobodyWasToldOfEndsWithItsStream) {
    board.statistics().detail = chip::Detail::none;
    with_meter([&](Meter& meter) {
        RawCamera::Frame frame = recorded_by(meter);

        meter.filter.ModeSet(STREAMING_MODE_DMA, true);
        frame.info.semaAckReady = 0;
        std::size_t sent = 0;
        const auto measure = [&](bool master) {
            frame.metadata.as<sMetaData>()->masterCam = master;
            frame.metadata.as<sMetaData>()->proc.masterSwitched = 0;
            post_buffers(&meter.input, sent, {frame.raw.get(), frame.metadata.get()}, frame.info);
            const bool measured{meter.Next()};
            return measured ? int(frame.metadata.as<sMetaData>()->proc.masterSwitched) : -1;
        };
        meter.Start();
        EXPECT_EQ(measure(false), 0);
        EXPECT_EQ(measure(true), 1);
        EXPECT_EQ(measure(false), 0);
        board.statistics().silent = true;
        EXPECT_EQ(measure(true), -1);
        EXPECT_EQ(meter.Stop(), 0);
        board.statistics().silent = false;
        meter.Start();
        EXPECT_EQ(measure(true), 0);
        EXPECT_EQ(meter.Stop(), 0);

        // White balance may have no room for the first frame with it.
        CPipe busy{"Busy", nullptr, 1};
        busy.AttachFilter(&meter);
        meter.filter.BindOutput(CFESTAT_OUTPUT_AWB, &busy);
        meter.Start();
        EXPECT_EQ(measure(false), 0);
        measure(true);
        busy.Drop();
        EXPECT_EQ(measure(true), 1);
        busy.Drop();
        EXPECT_EQ(measure(true), 0);
        meter.filter.BindOutput(CFESTAT_OUTPUT_AWB, nullptr);
        busy.Drop();
        busy.AttachFilter(nullptr);
        EXPECT_EQ(meter.Stop(), 0);
    });
}

TEST_F(Statistics, WindowsForABracketEndWithItsStreamAlsoWhenNoFrameHasTakenThem) {
    board.statistics().detail = chip::Detail::none;
    constexpr int window = 7;
    with_meter([&](Meter& meter) {
        RawCamera::Frame frame = recorded_by(meter);
        meter.filter.ModeSet(STREAMING_MODE_DMA, true);
        frame.info.semaAckReady = 0;
        frame.metadata.as<sMetaData>()->ae.bracketingCapture = true;
        std::size_t sent = 0;
        for (const bool stops : {false, true}) {
            meter.Start();
            meter.filter.AFWindow4BracketCaptureSet(window, {400, 400, 400, 400}, true);
            meter.filter.AFWindow4BracketCaptureConfigured(true);
            if (stops) meter.Stop(), meter.Start();
            post_buffers(&meter.input, sent, {frame.raw.get(), frame.metadata.get()}, frame.info);
            const auto it = meter.Next();
            ASSERT_TRUE(it);
            EXPECT_EQ(it->afWindowEnable[window] != 0, !stops);
            meter.Stop();
        }
    });
}

TEST_F(Statistics, AHostMayAskForAnOutputThatThereIsNot) {
    with_meter([&](Meter& meter) {
        RawCamera::Frame frame = recorded_by(meter);

        frame.metadata.as<sMetaData>()->format.path = STREAMING_MODE_REPROCESS;
        frame.info.semaAckReady = 0;
        auto* const output = frame.block().section<sCIspMetaDataSharedOutput>();
        ASSERT_NE(output, nullptr);
        output->filled = 1;
        std::size_t sent = 0;
        for (CBuffer* const picture : {static_cast<CBuffer*>(nullptr), frame.raw.get()})
            for (const std::uint16_t code : {4, 14, 0xFFFF}) {
                output->formatCode = code;
                meter.Start();
                post_buffers(&meter.input, sent,
                             {frame.raw.get(), frame.metadata.get(), frame.host.get(), nullptr,
                              nullptr, picture},
                             frame.info);
                pellum::port::sleep(5);
                EXPECT_EQ(meter.Stop(), 0) << code;
            }
    });
}

TEST_F(Statistics, TheRecordGoesIntoTheHostsMetadataWhenThatHasRoom) {
    scene.light.lux = quarter_lux;
    offer.words = {0, 1};
    with_meter([&](Meter& meter) {
        streaming(meter, [&] {
            const auto it = meter.After(2);
            ASSERT_TRUE(it);
            EXPECT_FALSE(it.buffer);
            EXPECT_NEAR(it.tile(8, 8).green, 64, 1);
        });
    });
}

TEST_F(Statistics, TheHostMayWriteIntoThatRecordMeanwhile) {
    offer.words = {0, 1};
    with_meter([&](Meter& meter) {
        for (const eBankOpMode banks : {BANK_OP_MODE_SINGLE, BANK_OP_MODE_DUAL})
            streaming(
                meter,
                [&] {
                    std::vector<_FE_3A_Stats_Fiske*> records;
                    for (int i = 0; i < 20; ++i) {
                        const auto it = meter.Next();
                        ASSERT_TRUE(it && !it.buffer);
                        records.push_back(const_cast<_FE_3A_Stats_Fiske*>(it.record));
                    }
                    const Meanwhile host([&](unsigned round) {
                        records[round % records.size()]->misc.offset = 0x7000'0000;
                    });
                    for (int i = 0; i < 20; ++i)
                        EXPECT_TRUE(meter.Next().frame) << i;
                },
                banks, STREAMING_MODE_DMA_OTF);
    });
}

TEST_F(Statistics, ThumbnailsLocalHistogramsAndTheEnginesPixelsShowTheScene) {
    scene.light.lux = quarter_lux;
    scene.surfaces.push_back({.area = {.left = 0}, .colour = chip::grey(0.36f)});
    with_meter([&](Meter& meter) {
        constexpr std::size_t stride = 512 * 4, size = stride * 256, alignment = 64;
        CBufferPoolStatic pixels("Pixels", nullptr, 1, 1, &size, &alignment, &stride);
        const sBTRect area = square_at(meter, 0, 0, 1024);
        crop(meter, area);
        CFEStat& stat = meter.filter;
        stat.BindBufferPool(CFESTAT_POOL_RAW, &pixels);
        stat.StatPixelOutputConfig(0, 0);
        stat.ThumbnailConfigSet(
            {0, true, FESTATS_THUMBNAIL_GEN_MEAN, FESTATS_THUMBNAIL_INPUT_GREEN}, true);
        stat.ComponentRegionSet(FESTAT_THUMBNAIL, area, true);
        stat.ThumbnailDownsampleSet(64, 64, true);
        stat.LocalhistConfigSet({FESTATS_THUMBNAIL_INPUT_GREEN, 512, 512}, true);
        stat.ComponentRegionSet(FESTAT_LOCAL_HISTOGRAM, area, true);
        stat.ComponentEnable(FESTAT_LOCAL_HISTOGRAM, true, true);
        streaming(meter, [&] {
            const auto it = meter.After(3);
            ASSERT_EQ(it->thumbnail.size, 16 * 16 * 2);
            const auto* const thumbnail = it->At<std::uint16_t>(it->thumbnail.offset);
            EXPECT_NEAR(thumbnail[255] / double(thumbnail[0]), 2, 0.03);
            const auto peak = [bins = it->At<std::uint16_t>(it->localHist.offset)](int block) {
                return (std::max_element(bins + 64 * block, bins + 64 * block + 64) - bins) % 64;
            };
            EXPECT_GT(peak(1), peak(0));
            EXPECT_EQ(peak(2), peak(0));
        });
        const HeldBuffer picture = HeldBuffer::From(&pixels);
        ASSERT_TRUE(picture);
        const auto* const row = picture.as<std::uint32_t>() + 100 * stride / 4;
        EXPECT_EQ(row[0], row[30]);
        EXPECT_NE(row[0], row[400]);
        stat.BindBufferPool(CFESTAT_POOL_RAW, nullptr);
    });
}

TEST_F(Statistics, TheSecondEngineCanServeTheFirstCamera) {
    scene.light.lux = quarter_lux;
    with_meter([&](Meter& meter) {
        Meter borrowed(meter.camera, 1);
        borrowed.Start(BANK_OP_MODE_DUAL);
        streaming(
            meter,
            [&] {
                for (int i = 0; i < 6; ++i) {
                    const auto own = meter.Next(), other = borrowed.Next();
                    ASSERT_TRUE(own && other);
                    EXPECT_EQ(own.frame->frameCount, other.frame->frameCount);
                    EXPECT_EQ(own.tile(3, 4).blue, other.tile(3, 4).blue);
                }
                EXPECT_EQ(borrowed.Stop(), 0);
            },
            BANK_OP_MODE_DUAL, STREAMING_MODE_DMA_OTF);
        EXPECT_GE(board.statistics().frames_measured(1), 6);
    });
}

TEST_F(Statistics, TwoCamerasLoseNoFrameWhateverTheOrderOfInterrupts) {
    constexpr std::uint32_t two_exposures = 9;
    board.statistics().detail = chip::Detail::none;
    board.statistics().shuffle = 7;
    with_meter([&](Meter& wide) {
        RawCamera camera(*pair, 1, 1, two_exposures);
        camera.filter.InitSifrBufferConfig(1);
        Meter tele(camera, 1);
        camera.filter.ManualExposureGainSet(1, 8000, 0x200, 0x100, 0x100, 30 * 256, 0, true);
        wide.camera.filter.ManualExposureGainSet(0, 8000, 0x200, 0x100, 0x100, 30 * 256, 0, true);
        const auto both = [&] {
            std::uint32_t last[2] = {};
            bool two_passes = false;
            for (int i = 0; i < rounds(40); ++i)
                for (Meter* const meter : {&wide, &tele}) {
                    const auto it = meter->Next();
                    ASSERT_TRUE(it) << i;
                    const std::uint32_t before =
                        std::exchange(last[meter == &tele], it.frame->frameCount);
                    ASSERT_TRUE(i == 0 || it.frame->frameCount == before + 1) << i;
                    two_passes |= it.frame->sifrActive;
                }
            EXPECT_TRUE(two_passes);
        };
        streaming(
            wide, [&] { streaming(tele, both, BANK_OP_MODE_SINGLE, STREAMING_MODE_DMA); },
            BANK_OP_MODE_DUAL, STREAMING_MODE_DMA_OTF);
        EXPECT_THAT(said(), Not(HasSubstr("timeout")));
    });
}

TEST_F(Statistics, ASilentEngineDelaysAStopByAQuarterOfASecond) {
    board.statistics().detail = chip::Detail::none;
    with_meter([&](Meter& meter) {
        for (const eBankOpMode banks :
             {BANK_OP_MODE_SINGLE, BANK_OP_MODE_DUAL, BANK_OP_MODE_SINGLE}) {
            meter.Cover({0, 0, 2048, 1536});
            meter.Start(banks);
            meter.camera.Start(STREAMING_MODE_DMA_OTF);
            EXPECT_TRUE(meter.After(2));
            board.statistics().silent = true;
            EXPECT_FALSE(meter.Next(40) && meter.Next(40));
            meter.camera.Stop();
            const std::uint64_t began = IspTimeCodeGet();
            EXPECT_EQ(meter.Stop(), 0);
            EXPECT_NEAR((IspTimeCodeGet() - began) / ISP_TIME_CODES_PER_MS, 252, 5) << banks;
            EXPECT_TRUE(meter.camera.PoolsAreFull());
            board.statistics().silent = false;
        }
    });
}

TEST_F(Statistics, CommandsThatCannotBeDoneAreRefused) {
    board.statistics().detail = chip::Detail::none;
    with_meter([&](Meter& meter) {
        CFEStat& stat = meter.filter;
        std::uint32_t bin;
        EXPECT_EQ(stat.ColorHistCapture(&bin), -1);
        EXPECT_EQ(stat.BLCConfig(eColorChannel{4}, 4096, 0, 0, 0, 0, 1023, 10), -1);
        EXPECT_EQ(stat.BLCConfig(COLOR_CHANNEL_R, 4096, 0, 0, 0, 0, 127, 7), -1);
        for (int round = 0; round < 2; ++round)
            streaming(
                meter,
                [&] {
                    std::uint64_t source = 0;
                    stat.AF4FDSourceSet(true, 3, true);
                    meter.After(1);
                    EXPECT_EQ(stat.AF4FDSourceGet(&source, false), 0);
                    EXPECT_EQ(source, 3);

                    sFEStatCSCConfig colours = {};
                    colours.ccm[4] = 4096;
                    stat.CSCConfigSet(colours);
                    meter.After(2);
                    EXPECT_EQ(stat.CSCConfigGet(&colours), 0);
                    EXPECT_EQ(colours.ccm[4], 4096) << "without the frame's gains";

                    auto gamma = std::make_unique<std::uint16_t[]>(FESTAT_GAMMA_POINTS);
                    stat.CSCGammaSet(gamma.get(), FESTAT_GAMMA_POINTS);
                    gamma.reset();
                    meter.After(2);

                    int parked = 0;
                    while (parked < 1000 && stat.AEWindowEnable(5, true, false) == 0)
                        ++parked;
                    EXPECT_EQ(parked, 96) << "all again after a stop";
                    EXPECT_FALSE(meter.After(1)->aeWindowEnable[5]);
                },
                BANK_OP_MODE_DUAL, STREAMING_MODE_DMA_OTF);
    });
}

// The model refuses what would go beyond a channel's size; the record itself is checked here.
TEST_F(Statistics, RandomWindowsCropsAndZoomsStayInsideTheRecord) {
    board.statistics().detail = chip::Detail::none;
    std::mt19937 random(27);
    with_meter([&](Meter& meter) {
        const sCICConfigurationGet& sensor = meter.camera.sensor;
        const auto below = [&](unsigned end) { return unsigned(random() % end); };
        const auto inside = [&](unsigned least) {
            const unsigned width = (least + (below(sensor.width - least) >> below(4))) & ~15u,
                           height = (least + (below(sensor.height - least) >> below(4))) & ~15u;
            return sBTRect{int(below(sensor.width - width) & ~3u),
                           int(below(sensor.height - height) & ~3u), width, height};
        };
        const auto anywhere = [&] {
            return below(2) ? inside(0)
                            : sBTRect{int(below(12'000)) - 4000, int(below(12'000)) - 4000,
                                      below(9000), below(9000)};
        };
        CFEStat& stat = meter.filter;
        streaming(
            meter,
            [&] {
                for (int i = 0; i < rounds(60); ++i) {
                    meter.FocusOn(below(16), anywhere());
                    meter.FocusOn(below(2) * 15, anywhere());
                    stat.AEWindowSet(below(8), anywhere(), true);
                    stat.AEWindowEnable(below(8), below(2), true);
                    stat.AFTileSetup(anywhere(), true);
                    stat.ComponentRegionSet(below(2) ? FESTAT_ROW_COLUMN_SUMS : FESTAT_HISTOGRAM_0,
                                            anywhere(), true);
                    if (below(2)) crop(meter, inside(64));
                    if (const sRect16 to = sRect16::of(inside(256)); below(2))
                        stat.StatZoomUpdate({1920, 1080, std::uint16_t(to.width / 16),
                                             std::uint16_t(to.height / 16), to, to, to, to, to, 64,
                                             64});
                    const auto it = meter.Next(100);
                    if (!it) {
                        ASSERT_THAT(said(), HasSubstr("the statistics need")) << i;
                        meter.Cover({0, 0, sensor.width, sensor.height});
                        meter.After(2);
                        continue;
                    }
                    ASSERT_LE(it->statBufferSizeTotal, it.buffer->Size());
                    ASSERT_LE(it->tiles.end(), it->misc.offset);
                    ASSERT_LE(it->AFWindowOffset() + 16 * sizeof(_AF_Stat_Elem_Esko),
                              it->thumbnail.offset);
                    ASSERT_LE(it->afTileColumns * it->afTileRows * sizeof(_AF_Tile_Stat_Elem),
                              it->denseTileBytes);
                }
            },
            BANK_OP_MODE_DUAL, STREAMING_MODE_DMA_OTF);
    });
}

} // namespace
} // namespace camera::test
