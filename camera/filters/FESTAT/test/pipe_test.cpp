// What a frame's metadata does to an engine's settings, without the frame.

#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/filters/FESTAT/test/rig.h"
#include "camera/records/pipeline/shading_grid.h"

#include <map>

namespace camera::test {
namespace {

struct RecordingEngine final : StatsEngine {
    u32 read(u32 offset) const override {
        const auto it = words.find(offset);
        return it != words.end() ? it->second : 0;
    }
    void write(u32 offset, u32 value) override { words[offset] = value; }
    void StageEnable(eCFEStatComponent, bool) override {}
    void StageRegionSet(eCFEStatComponent, const sBTRegion&) override {}
    void StageGainSet(GainStage stage, eColorChannel, u16 gain) override {
        if (stage == GainStage::IBLC) inverseGain = gain;
    }
    void StageOffsetsSet(GainStage stage, eColorChannel color, u32 first, u32) override {
        if (stage == GainStage::BLC) black[color] = first;
    }
    void StageClipsSet(GainStage, eColorChannel, u32, u32) override {}
    void ShadingGridSet(const ShadingGrid& grid) override { shading = grid; }
    void ShadingTableSet(eFEFirstPixelType, void*, u32) override {}
    u32 ResultRead(u32) const override { return 0; }
    void TableAccess(u32, u32, u32*, u32, u32, bool) override {}

    /// Whether the settings are already what `set` makes of them.
    bool is_as(auto set) {
        const auto before = words;
        set(*this);
        return std::exchange(words, before) == before;
    }

    std::map<u32, u32> words;
    u32 inverseGain = 0, black[4] = {};
    ShadingGrid shading = {};
};

struct StatisticsPipe : Statistics {
    static constexpr std::int16_t unit[9] = {4096, 0, 0, 0, 4096, 0, 0, 0, 4096};
    static constexpr sBTRect whole = {0, 0, 4000, 3000}, zoomed = {0, 752, 4000, 1520};

    void with_pipe(const std::function<void(StatsPipe&, RecordingEngine&, sMetaData&)>& body) {
        with_meter([&](Meter& meter) {
            RecordingEngine engine;
            engine.CCMCoefficientsSet(unit);
            engine.csc2CoefficientsSet(unit);
            filter = &meter.filter;
            pipe.emplace(meter, 0, engine);
            const auto meta = std::make_unique<sMetaData>();
            meta->ae.ev0Ratio = meta->ae.gainDigi = meta->ae.intermediateGain = 0x100;
            meta->statGain = 0x2000;
            run(festat_command::InputSizeConfig, 4000u, 3000u);
            run(festat_command::TileSetup, std::uint16_t{248}, std::uint16_t{184},
                sBTRect{0, 0, 4000, 3000});
            body(*pipe, engine, *meta);
            pipe.reset();
        });
    }
    void run(const auto& command, auto... arguments) {
        sCIOObjectCmd cmd = command.build(*filter, {true}, arguments...);
        EXPECT_TRUE(pipe->Run(command.opcode, cmd.message.command.arguments));
    }

    CFEStat* filter = nullptr;
    std::optional<StatsPipe> pipe;
};

TEST_F(StatisticsPipe, GainsThatTheInverseBlackLevelCannotApplyGoIntoTheMatrices) {
    const struct {
        std::uint16_t gainDigi, ev0Ratio;
        std::uint32_t inverseGain;
        int green, luma;
    } cases[] = {{0x100, 0x100, 3628, 4624, 4624},
                 {0x100, 0x200, 3628, 9248, 9248},
                 {0x2000, 0x100, 0xFFFF, 8182, 8176}};
    with_pipe([&](StatsPipe& it, RecordingEngine& engine, sMetaData& meta) {
        for (const auto& wanted : cases) {
            meta.ae.gainDigi = wanted.gainDigi;
            meta.ae.ev0Ratio = wanted.ev0Ratio;
            it.MetaDataProcess(meta, {}, false);
            std::int16_t ccm[9], csc2[9];
            engine.CCMCoefficientsGet(ccm);
            engine.csc2CoefficientsGet(csc2);
            EXPECT_EQ(engine.inverseGain, wanted.inverseGain);
            EXPECT_EQ(ccm[4], wanted.green);
            EXPECT_EQ(csc2[0], wanted.luma);
        }
    });
}

TEST_F(StatisticsPipe, AHalvedFrameEndsWithItsLastWholePairOfQuads) {
    with_pipe([&](StatsPipe& it, RecordingEngine& engine, sMetaData&) {
        run(festat_command::DecimationConfig, std::uint8_t{1}, std::uint8_t{0});
        it.x.cropSize = 3998;
        it.y.cropSize = 2998;
        it.DecimationAndCropUpdate();
        EXPECT_TRUE(engine.is_as([](StatsEngine& e) { e.SDECRegionSet(0, 0, 3996, 2998); }));
    });
}

TEST_F(StatisticsPipe, MetadataChoosesCurveAndBlackLevel) {
    with_pipe([&](StatsPipe& it, RecordingEngine& engine, sMetaData& meta) {
        for (const bool on : {true, false}) {
            meta.slin.slinEnable = on;
            meta.blc.average[0][COLOR_CHANNEL_B] = on ? 66 : 0;
            it.MetaDataProcess(meta, {}, false);
            EXPECT_TRUE(engine.is_as([on](StatsEngine& e) { e.SlinEnable(on); }));
            EXPECT_EQ(engine.black[COLOR_CHANNEL_B], on ? 0x20000 - 66 : 0);
        }
    });
}

TEST_F(StatisticsPipe, TheShadingGridBeginsWhereTheCropDoes) {
    with_pipe([&](StatsPipe& it, RecordingEngine& engine, sMetaData& meta) {
        int table = 0;
        uLensShadingConfiguration grid = {};
        grid.intervalX = 63, grid.intervalY = 31;
        grid.offsetX = 24, grid.offsetY = 8;
        grid.tableAddress = reinterpret_cast<std::uintptr_t>(&table);
        grid.tableSize = 128;
        it.DecimationProcess(meta, {1000, 504, 2000, 1500});
        it.ShadingProcess(grid);
        EXPECT_EQ(engine.shading.offsetX, 16u << 15);
        EXPECT_EQ(engine.shading.offsetY, 16u << 15);
    });
}

TEST_F(StatisticsPipe, ABracketBorrowsTheWindowsAndAFloatingOneIsOnWhenItHasAPlace) {
    with_pipe([&](StatsPipe& it, RecordingEngine& engine, sMetaData& meta) {
        constexpr int window = 3, floating = 5;
        const auto start_of = [&](int id) {
            sBTRect rect;
            engine.AFWindowGet(id, &rect);
            return engine.IsAFWindowEnable(id) ? rect.x : -1;
        };
        run(festat_command::AFWindowSet, window, sBTRect{400, 400, 400, 400});
        run(festat_command::AFWindowEnable, window, true);
        run(festat_command::AFWindow4BracketCaptureSet, window, sBTRect{1200, 400, 400, 400});
        run(festat_command::AFWindow4BracketCaptureConfigured);
        std::vector<std::int32_t> seen;
        for (const bool bracket : {false, true, true, false, false}) {
            meta.ae.bracketingCapture = bracket;
            it.WindowsProcess(meta, {});
            seen.push_back(start_of(window));
        }
        EXPECT_THAT(seen, testing::ElementsAre(400, 1200, 1200, 400, 400));

        for (const sBTRect& crop : {zoomed, whole}) {
            it.DecimationProcess(meta, crop);
            run(festat_command::AFFloatingWindowSet, std::uint16_t{1 << floating});
            it.WindowsProcess(meta, {});
            EXPECT_EQ(start_of(floating), -1) << "it has no place yet";
            EXPECT_FALSE(it.Header().floatingAFSize);
        }
        run(festat_command::AFWindowSet, floating, sBTRect{800, 400, 400, 400});
        it.WindowsProcess(meta, {});
        EXPECT_EQ(start_of(floating), 800);
        const std::vector<sProcWindowRect> crops(PROC_WINDOW_CROP_TOT);
        const std::vector<sProcWindowSize> sizes(PROC_WINDOW_SIZE_TOT, {4000, 3000});
        CProcWindowService::instance->ProcWindowSet(0, 0, crops.data(), sizes.data(), true, ~0u,
                                                    ~0u, {}, {}, false, false, true, true);
        meta.controlROI = {500, 0, 250, 250};
        it.WindowsProcess(meta, {});
        EXPECT_EQ(start_of(floating), 2000) << "it follows the host's region";
        run(festat_command::AFFloatingWindowSet, std::uint16_t{0});
        it.WindowsProcess(meta, {});
        EXPECT_EQ(start_of(floating), -1) << "the host has never switched it on";
    });
}

TEST_F(StatisticsPipe, WindowsThatMoveAreWholeBehindTheZoomInWhichTheyWereSet) {
    with_pipe([&](StatsPipe& it, RecordingEngine& engine, sMetaData& meta) {
        constexpr int face = 3, floating = 5;
        const std::function<void()> choose = [&] {
            run(festat_command::AF4FDWindowSet, std::uint16_t{face}, std::uint16_t{0x1000});
            run(festat_command::AFFloatingWindowSet, std::uint16_t{1 << floating});
        };
        const std::function<void()> place = [&] {
            for (const int id : {face, floating})
                run(festat_command::AFWindowSet, id, sBTRect{200, 148, 3600, 2720});
        };
        sBTRect rect;
        choose();
        for (const auto& set : {place, choose}) {
            it.DecimationProcess(meta, zoomed);
            set();
            for (const sBTRect& crop : {zoomed, whole}) {
                it.DecimationProcess(meta, crop);
                it.WindowsProcess(meta, {});
                engine.AFWindowGet(floating, &rect);
                EXPECT_EQ(it.Header().floatingAFSize.height, rect.height);
            }
            for (const int id : {face, floating}) {
                engine.AFWindowGet(id, &rect);
                EXPECT_EQ(rect.height, 2720u) << id;
            }
        }
    });
}

TEST_F(StatisticsPipe, WhatTheHostPlacesDuringABracketStaysBehindIt) {
    with_pipe([&](StatsPipe& it, RecordingEngine& engine, sMetaData& meta) {
        constexpr int window = 3;
        const auto frame = [&](bool bracket) {
            meta.ae.bracketingCapture = bracket;
            it.WindowsProcess(meta, {});
            sBTRect rect;
            engine.AFWindowGet(window, &rect);
            return rect.x;
        };
        const auto place = [&](std::int32_t x) {
            run(festat_command::AFWindowSet, window, sBTRect{x, 400, 400, 400});
            run(festat_command::AFWindowEnable, window, true);
        };
        const auto ask_for_bracket = [&](std::int32_t x) {
            run(festat_command::AFWindow4BracketCaptureSet, window, sBTRect{x, 400, 400, 400});
            run(festat_command::AFWindow4BracketCaptureConfigured);
        };
        place(400);
        ask_for_bracket(1200);
        EXPECT_EQ(frame(true), 1200);
        place(2000);
        ask_for_bracket(1600); // the next one
        EXPECT_EQ(frame(true), 1200);
        run(festat_command::AFFloatingWindowSet, std::uint16_t{1 << window});
        for (int bank = 0; bank < 3; ++bank)
            EXPECT_EQ(frame(false), 2000);

        EXPECT_EQ(frame(true), 1600);
        it.ResetDecimationSetting(); // the stream stops
        EXPECT_EQ(frame(false), 2000);
        EXPECT_EQ(frame(true), 2000) << "that bracket's windows are over";

        EXPECT_EQ(frame(false), 2000);
        ask_for_bracket(1200);
        run(festat_command::DecimationConfig, std::uint8_t{0}, std::uint8_t{0}); // it has rested
        EXPECT_EQ(frame(true), 2000) << "that bracket has never come";
    });
}

TEST_F(StatisticsPipe, TheHostSeesTheWindows) {
    with_pipe([&](StatsPipe& it, RecordingEngine&, sMetaData&) {
        constexpr std::size_t first = sizeof(sCIspMetaDataShared), windows = 2844;
        std::vector<std::uint32_t> words((first + host_sections[CISP_META_DATA_AF].size) / 4);
        const HostBlock host(words.data(), 4 * words.size());
        host.header()->count = CISP_META_DATA_TOT;
        host.header()->offsets[CISP_META_DATA_AF] = first;
        for (const std::int32_t x : {400, 1200}) {
            run(festat_command::AFWindowSet, 0, sBTRect{x, 400, 400, 400});
            run(festat_command::AFWindowEnable, 0, true);
            it.HeaderUpdate();
            it.UpdateHostMetaAFWindow(host);
            EXPECT_EQ(std::int32_t(words[(first + windows) / 4]), x);
            it.UpdateHostMetaAFWindow(host,
                                      {96, 64, 2048, 1536}); // the engine reads only this part
            EXPECT_EQ(std::int32_t(words[(first + windows) / 4]), x + 96);
        }
    });
}

TEST_F(Statistics, EachKindWaitsForItsOwnPartsAndComesAsOftenAsItIsDue) {
    with_meter([&](Meter& meter) {
        constexpr std::uint16_t exposure_slot = 5;
        CPipelineDecimationService& service = *CPipelineDecimationService::instance;
        service.TableSelect(0, 30);
        meter.FocusOn(3, {800, 600, 400, 400});
        streaming(meter, [&] {
            meter.After(2);
            const auto frame = meter.Next().frame->frameCount;
            EXPECT_EQ(meter.Next().frame->frameCount, frame + 1);
            service.AddOrModifyOneConfig(exposure_slot, 1, 2);
            const auto first = meter.After(2).frame->frameCount;
            EXPECT_EQ(meter.Next().frame->frameCount, first + 2);
            meter.filter.DbgLevelSet(50);
            meter.After(1);
            meter.filter.DbgLevelSet(20);
        });
        const std::string text = said();
        for (const char* const it : {"src(0xc100000000010000)", "src(0x4400000000010000)",
                                     "src(0x400000000009)", "All stats collected"})
            EXPECT_THAT(text, HasSubstr(it));
    });
}

} // namespace
} // namespace camera::test
