#include "camera/filters/Algorithm/LensShading/recorded.h"
#include "camera/filters/Algorithm/test/tone_filters.h"
#include "camera/records/host/sections_3a.h"
#include "camera/test/rig.h"

#include <random>

namespace tone_test {
namespace {

struct ShadingFilter : camera::test::Rig {
    void with(const std::function<void(ShadingStation&)>& body) {
        run([&] { body(*std::make_unique<ShadingStation>()); });
    }
};

int corner(const sLensShadingMeta* record, eLSPlane plane) {
    return record->profile.gains[plane][0];
}

TEST_F(ShadingFilter, NoisyFramesGetLessOfIt) {
    with([](ShadingStation& it) {
        const auto settled = [&] {
            for (int frame = 0; frame < 8; ++frame)
                it.frame();
            return it.frame()->state.strength;
        };
        it.crop();
        it.meta.ae.gainAnalog = 16 * 256;
        EXPECT_EQ(settled(), 256u) << "it has no table";
        it.filter.LensShadingModulationModeSelect(LS_MODULATION_BUILT_IN);
        EXPECT_EQ(settled(), 160u);
        EXPECT_EQ(corner(it.frame(), LS_PLANE_GR), 8192 + 8192 * 160 / 256);

        // The next stream owes nothing to this one's light.
        it.filter.Stop();
        it.filter.Start();
        EXPECT_EQ(it.crop()->state.strength, 256u);
        EXPECT_EQ(settled(), 160u);

        // To switch it off takes a frame.
        it.filter.LSCModulationEnableSet(false, true);
        EXPECT_EQ(it.frame()->state.strength, 160u);
        EXPECT_EQ(it.frame()->state.strength, 256u);
        it.filter.LSCModulationEnableSet(true, true);
        EXPECT_EQ(settled(), 160u);

        // A bracket holds it for its frame and three more.
        it.meta.ae.gainAnalog = 8 * 256;
        it.meta.ae.bracketingCapture = 1;
        for (const bool held : {true, true, true, true, false}) {
            EXPECT_EQ(it.frame()->state.strength == 160, held);
            it.meta.ae.bracketingCapture = 0;
        }
        EXPECT_EQ(settled(), 256u);

        const sLSCModulationTable table = {2, 128, {110, 10}, {256, 256}}, empty = {};
        const sLSCLuxModulationTable byLux = {2, {600, 1000}, {0.25f, 0.75f}};
        EXPECT_EQ(it.filter.LensShadingModulationTableSet(&empty, nullptr), -1);
        EXPECT_EQ(it.filter.LensShadingModulationTableSet(&table, &byLux), 0);
        EXPECT_EQ(settled(), 128u);
        it.filter.PropertyWrite(LSC_PROPERTY_MANUAL_STRENGTH, 0, PELLUM_FOR_EVER);
        EXPECT_EQ(corner(it.frame(), LS_PLANE_GR), 8192);
    });
}

TEST_F(ShadingFilter, RedStaysCorrectedAndAReplayGetsTheSameTable) {
    with([](ShadingStation& it) {
        const auto red = [](const sLensShadingMeta* record) {
            return record->profile.gains[LS_PLANE_R][6 * 17 + 7];
        };
        it.filter.ALSEnableSet(true, CISP_ALS_METHOD_POLYNOMIALS, true);
        it.filter.LensShadingModulationModeSelect(LS_MODULATION_BUILT_IN);
        const int plain = red(it.crop());
        it.filter.ALSManualCCTSet(1, 6000, true);
        EXPECT_EQ(it.frame()->state.cct, 4494u);
        for (int frame = 0; frame < 30; ++frame)
            it.frame();
        EXPECT_EQ(it.frame()->state.cct, 6000u);
        EXPECT_LT(red(it.frame()), plain - 200);

        it.meta.ae.gainAnalog = 32 * 256;
        const sLensShadingMeta* const record = it.frame();
        const std::vector table(record->table[1], record->table[1] + 13 * 2 * 128);
        const HeldBuffer recorded = it.last;
        Pool blocks(1, 0x10000);
        const HeldBuffer block = blocks.take_clear();
        const HostBlock host(block.get());
        host.header()->version = 806;
        host.header()->count = CISP_META_DATA_TOT;
        host.header()->offsets[CISP_META_DATA_AWB] = 1024;
        lsc::record_state(record->state, host);

        it.filter.ALSManualCCTSet(1, 3000, true);
        const auto same = [&](const sLensShadingMeta* other) {
            for (std::size_t line = 0; line < 2 * 13; ++line)
                if (std::memcmp(&other->table[1][128 * line], &table[128 * line], 4 * 17) != 0)
                    return false;
            return true;
        };
        for (const bool byBlock : {false, true}) {
            EXPECT_FALSE(same(it.frame()));
            it.filter.ConfigRawReprocessLSC(nullptr, byBlock ? block.get() : nullptr,
                                            byBlock ? nullptr : recorded.get(), true);
            EXPECT_TRUE(same(it.answer())) << byBlock;
        }

        // Whatever the host's block says.
        std::mt19937 random(2);
        for (int round = 0; round < 200; ++round) {
            std::generate_n(static_cast<std::uint32_t*>(block->DataPointer()), 1024,
                            [&] { return random() >> random() % 32; });
            host.header()->offsets[CISP_META_DATA_AWB] = 4 * (random() % 800);
            it.filter.ConfigRawReprocessLSC(nullptr, block.get(), nullptr, true);
            ASSERT_NE(it.answer(), nullptr);
            it.filter.PropertyWrite(0x300 + random() % 8, random() >> random() % 32 & ~16u,
                                    PELLUM_FOR_EVER);
            ASSERT_NE(it.frame(), nullptr);
        }
    });
}

TEST(RecordedShading, OlderBlocksHaveLessOfIt) {
    alignas(8) std::byte bytes[0x1000] = {};
    const HostBlock host(bytes, sizeof(bytes));
    host.header()->count = CISP_META_DATA_TOT;
    host.header()->offsets[CISP_META_DATA_AWB] = 1024;
    sLSCState state = lsc::initial_state(CISP_ALS_METHOD_PROFILES);
    state.strength = 100;
    state.modulationSuspend = state.split = 1;
    state.als2.history[0] = 7;
    state.normSelect = LS_NORM_SELECT_GLOBAL;
    lsc::record_state(state, host);
    const struct {
        std::uint16_t version;
        std::uint32_t strength, suspend;
        int profile, split, select;
    } rows[] = {{18, 256, 0, -1, 0, 0},  {19, 100, 0, -1, 0, 0}, {22, 100, 1, -1, 0, 0},
                {779, 100, 1, -1, 0, 0}, {780, 100, 1, 7, 0, 0}, {792, 100, 1, 7, 0, 0},
                {793, 100, 1, 7, 1, 0},  {806, 100, 1, 7, 1, 3}};
    for (const auto& row : rows) {
        host.header()->version = row.version;
        const sLSCState read = lsc::state_of(host).value();
        EXPECT_EQ(read.strength, row.strength) << row.version;
        EXPECT_EQ(read.modulationSuspend, row.suspend) << row.version;
        EXPECT_EQ(read.als2.history[0], row.profile) << row.version;
        EXPECT_EQ(read.split, row.split) << row.version;
        EXPECT_EQ(read.normSelect, eLSNormSelect(row.select)) << row.version;
    }
}

TEST_F(ShadingFilter, ThumbnailsChooseAProfile) {
    with([](ShadingStation& it) {
        it.filter.ALSEnableSet(true, CISP_ALS_METHOD_PROFILES, true);
        EXPECT_EQ(it.filter.ALS2ProfileSet(shading_test::profiles().get()), 0);
        it.crop();
        it.gather(2);
        it.statistics.as<_FE_3A_Stats_Fiske>()->thumbnail.size += 64;
        it.thumbnail();
        it.frame();
        EXPECT_EQ(it.frame()->state.als2.history[0], -1) << "the thumbnail leaves its buffer";
        for (const std::uint8_t binning : {0, 1})
            for (const int lamp : {2, 1}) {
                it.gather(lamp, binning);
                it.thumbnail();
                it.frame();
                EXPECT_EQ(it.frame()->state.als2.history[0], lamp) << +binning;
            }
    });
}

struct SensorsMiddle : ShadingFilter, testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(, SensorsMiddle, testing::Values("mode", "zoom", "zoom in memory"));

TEST_P(SensorsMiddle, IsComparedWithTheProfilesMiddle) {
    with([](ShadingStation& it) {
        using namespace shading_test;
        const std::string_view way = GetParam();
        constexpr int top = 378, lamp = 2;
        // One profile is the lamp's. The next has the same shape, but further up.
        const auto set = profiles();
        sALSDecomp& red = set->colours[0];
        for (int i = 0; i < set->gridWidth * set->gridHeight; ++i) {
            const int x = set->gridX[i % set->gridWidth], y = set->gridY[i / set->gridWidth];
            red.basis[1][i] = std::uint16_t(32768 * (gain_at(LS_PLANE_GR, x, y + top) - 1));
        }
        red.coefficients[0][1] = red.coefficients[1][2] = std::exchange(red.coefficients[0][2], 0);
        it.filter.ALSEnableSet(true, CISP_ALS_METHOD_PROFILES, true);
        EXPECT_EQ(it.filter.ALS2ProfileSet(set.get()), 0);

        sLSParamsCropped crop = whole_sensor();
        const sBTRect middle = {0, top, width, height - 2 * top};
        it.meta.onTheFlyStats = way != "zoom in memory";
        if (way == "mode") {
            crop.cropY = top;
            crop.cropSize.height = middle.height;
        } else {
            it.meta.zoom.rawDMASrcCropRect = middle; // of what the sensor reads out
            if (way == "zoom") it.meta.zoom.sensorReadOutCropRect = middle;
        }
        it.crop(crop);
        it.gather(lamp, 0, top);
        it.thumbnail();
        it.frame();
        EXPECT_EQ(it.frame()->state.als2.history[0], 1);
    });
}

TEST_F(ShadingFilter, ACropIsNeverLost) {
    with([](ShadingStation& it) {
        const auto interval = [](const sLensShadingMeta* record) {
            return record->config.intervalX + 1;
        };
        // The newer of two records that nobody has fetched.
        it.filter.LSParamsCroppedImageSet(shading_test::whole_sensor(), true);
        EXPECT_EQ(interval(it.crop(shading_test::whole_sensor(1))), 63);
        {
            const HeldBuffer all[] = {HeldBuffer::From(&it.results), HeldBuffer::From(&it.results)};
            EXPECT_EQ(it.crop(), nullptr);
            EXPECT_EQ(it.frame(), nullptr);
        }
        const sLensShadingMeta* const next = it.frame();
        EXPECT_EQ(interval(next), 126);
        EXPECT_TRUE(next->binningChanged);
        EXPECT_FALSE(it.frame()->binningChanged);

        const auto broken = shading_test::calibration(9, 7);
        broken->channelB.dataOffset = 18400;
        EXPECT_EQ(it.filter.LSParamsFullImageSet(broken.get()), -1);
        EXPECT_EQ(interval(it.frame()), 126);
        CLSC2 fresh("Fresh", nullptr, filter_priority);
        EXPECT_EQ(fresh.LSParamsCroppedImageSet(shading_test::whole_sensor(), true), -1);
    });
}

} // namespace
} // namespace tone_test
