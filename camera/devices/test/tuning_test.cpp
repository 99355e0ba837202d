// What the tuning of any sensor computes.

#include "camera/devices/CSensorTuningParam.h"
#include "camera/devices/test/devices.h"
#include "camera/records/metadata.h"
#include "camera/test/rig.h"

#include <cstring>
#include <gmock/gmock.h>

namespace {

using namespace camera::test;
using enum BlackLevelOverride::Property;
using testing::ElementsAre;
using testing::FieldsAre;

// Each test runs its body through with_tuning, which owns the tuning object for that time;
// black_level, load and read use it and so work only inside the body. The frame starts zeroed and
// is filled by byte offset.
struct Tuning : Rig {
    void with_tuning(const std::function<void()>& body) {
        run([&] {
            tuning = CSensorTuningParam::Create("Tuning", nullptr);
            body();
            delete tuning;
        });
    }
    /// By position, so that the record's names are tested too.
    template <typename T>
    void put(std::size_t byte, T value) {
        // Nothing checks the offset against the size of the frame, and the width written is that
        // of T: a bare 1 is an int and covers four bytes.
        std::memcpy(reinterpret_cast<char*>(&frame) + byte, &value, sizeof(value));
    }
    int black_level(std::uint32_t index, std::uint16_t gain = 256) {
        // Three points: 10, 20 and 23 with levels 100, 200 and -200. A level of 150 at index 15
        // comes from this curve, which also tells that no curve of the host is in use.
        static constexpr sBLCTuningCurvePoint own = {3, {10, 20, 23}, {100, 200, -200}};
        put(272, index);
        put(238, gain);
        return tuning->BLCOffsetAdjustmentGet(&frame, &own);
    }
    // Elements alternate between a point's position and its level. The count goes first and the
    // enabling last, as a curve without points can't be enabled and one that is on takes no new
    // points.
    void load(unsigned count, std::initializer_list<int> elements) {
        tuning->PropertyWrite(COUNT, count);
        for (const int element : elements)
            tuning->PropertyWrite(ELEMENT, element);
        tuning->PropertyWrite(ENABLE, 1);
    }
    int read(unsigned property) {
        unsigned value = unanswered;
        tuning->PropertyRead(property, &value);
        return static_cast<int>(value);
    }
    static constexpr int unanswered = 0x5EED;

    CSensorTuningParam* tuning = nullptr;
    sMetaData frame = {};
};

TEST_F(Tuning, TheBlackLevelFollowsItsCurve) {
    with_tuning([&] {
        // Between 20 and 23 the level falls by 400 in 3 steps: 21 gives 200 - 133.3 = 66.7 and 22
        // gives -66.7. Both lose their fraction towards zero, hence 66 and -66.
        for (const auto& [index, level] :
             {std::pair(0, 100), {10, 100}, {15, 150}, {20, 200}, {21, 66}, {22, -66}, {99, -200}})
            EXPECT_EQ(black_level(index), level) << index;
        // Gain 256 leaves the index as it is; 512 halves it, so 30 is looked up at 15. A zero gain
        // must yield the first level.
        EXPECT_EQ(black_level(30, 512), 150);
        EXPECT_EQ(black_level(30, 0), 100);
    });
}

TEST_F(Tuning, TheHostLoadsACurveAndReadsItBack) {
    with_tuning([&] {
        tuning->PropertyWrite(ENABLE, 1);
        EXPECT_EQ(read(ENABLE), 0) << "without points";
        // Two points take four elements, so 1234 is surplus and must be dropped. At 10000, a
        // quarter of the way to 40000, the level is -10 - 40 / 4 = -20.
        load(2, {0, -10, 40000, -50, 1234});
        EXPECT_EQ(black_level(10000), -20);
        load(1, {7, 7}); // while it is on
        std::vector<int> back = {read(ENABLE), read(COUNT), read(0xC03)};
        // One read more than there are elements, to show that reading past the last one gives no
        // answer.
        for (int i = 0; i < 5; ++i)
            back.push_back(read(ELEMENT));
        EXPECT_THAT(back, ElementsAre(1, 2, unanswered, 0, -10, 40000, -50, unanswered));

        tuning->PropertyWrite(ENABLE, 0);
        EXPECT_EQ(black_level(15), 150);
        load(1, {}); // a shorter one keeps the points
        EXPECT_EQ(black_level(10000), -10);
    });
}

TEST_F(Tuning, PointsThatTheHostHasNotWrittenAreZero) {
    with_tuning([&] {
        load(2, {5, 50, 6, 60});
        tuning->PropertyWrite(ENABLE, 0);
        // A longer count must clear what the first curve left: with its second point 6, 60 still
        // there, position 5 would read 50.
        load(3, {4, 40});
        EXPECT_EQ(black_level(4), 40);
        EXPECT_EQ(black_level(5), 0);
    });
}

TEST_F(Tuning, ACountBeyond16BitsLeavesNoCurve) {
    with_tuning([&] {
        for (const unsigned count : {0x10000u, 0x10002u, 0x80000001u, 0xFFFFFFFFu}) {
            // A valid count comes first, so the bad one must wipe it and not just be ignored.
            // 0x10002 is the telling case: cut to 16 bits it would pass as 2.
            tuning->PropertyWrite(COUNT, 2);
            load(count, {1, 2, 3, 4});
            EXPECT_EQ(read(COUNT), 0);
            EXPECT_EQ(read(ENABLE), 0);
            EXPECT_EQ(black_level(15), 150);
        }
    });
}

TEST_F(Tuning, TheNoiseFilterGrowsWithItsLevel) {
    with_tuning([&] {
        const struct {
            bool adaptive, bypass;
            unsigned short level;
            int factor, third, gain, step;
            std::vector<int> entries; // 0, 1, 9, 15, 32, 33, 48
        } cases[] = {
            {false, false, 600, 716, 614, 716, 0, {2048, 2048, 1792, 256, 0, 0, 0}},
            {true, true, 600, 1536, 512, 1024, 0, {2048, 2048, 1792, 256, 0, 0, 0}},
            {true, false, 0, 0, 614, 0, 0, {3277, 3174, 2355, 1741, 0, 0, 0}},
            {true, false, 256, 716, 614, 716, 0, {3277, 3174, 2355, 1741, 0, 0, 0}},
            {true, false, 600, 1432, 614, 1432, 1, {3277, 3220, 2768, 2429, 1467, 1376, 0}},
            {true, false, 2000, 1432, 614, 1432, 2, {3277, 3277, 3277, 3277, 3277, 3072, 0}},
        };
        for (const auto& [adaptive, bypass, level, factor, third, gain, step, entries] : cases) {
            sCLRProcNFConfig cfg;
            // The filler exposes any entry checked below that NFSetting leaves unwritten, the last
            // one included.
            std::vector<unsigned short> lut(65, 0xEEEE);
            tuning->NFSetting(0, 0, adaptive, false, bypass, level, &cfg, nullptr, lut.data());
            const int second = bypass ? 512 : factor;
            EXPECT_THAT(cfg, FieldsAre(0, ElementsAre(factor, second, third, 512), 1, gain, 1024,
                                       step, bypass));
            EXPECT_EQ(
                (std::vector<int>{lut[0], lut[1], lut[9], lut[15], lut[32], lut[33], lut[48]}),
                entries);
            EXPECT_EQ(lut[64], 0);
        }
    });
}

TEST_F(Tuning, DefectsAreCorrectedGentlyOnlyInGoodLight) {
    with_tuning([&] {
        // The rows with mode 2 each pass one limit by one step: analog 1536, sensor 257, isp 2049,
        // lux 4 and time 66668. The rows with mode 1 reach up to those limits, so both sides are
        // pinned.
        const struct {
            unsigned short analog, sensor, isp, lux;
            unsigned time, mode;
        } cases[] = {{1535, 256, 256, 5, 66667, 1}, {1536, 256, 256, 5, 1, 2},
                     {256, 257, 256, 5, 1, 2},      {1024, 256, 2048, 5, 1, 1},
                     {1024, 256, 2049, 5, 1, 2},    {256, 256, 256, 4, 1, 2},
                     {256, 256, 256, 5, 66668, 2}};
        for (const auto& [analog, sensor, isp, lux, time, mode] : cases) {
            unsigned char found = 0;
            tuning->DPCSettings(analog, sensor, isp, lux, time, &found);
            EXPECT_EQ(found, mode) << analog << ' ' << sensor << ' ' << isp << ' ' << time;
        }
        unsigned char scale[4];
        tuning->CTFScaleFactorGet(false, 1000, &scale[0], &scale[1], &scale[2], &scale[3]);
        EXPECT_THAT(scale, ElementsAre(48, 36, 48, 36));
    });
}

TEST_F(Tuning, SlowSyncNeedsAKnownModuleThatLeadsBothOrNeither) {
    with_tuning([&] {
        EXPECT_FALSE(tuning->IsSlowSyncEnabled(&frame));
        Sensor sensor;
        tuning->SetImageSensorHandle(&sensor);
        // The sensor's own field is the counter, so the tuning must read the project anew through
        // its handle at each call. Bytes 61 and 62 are both zero here, which is the "neither" of
        // the test's name.
        for (sensor.project = 0; sensor.project < 50; ++sensor.project)
            EXPECT_EQ(tuning->IsSlowSyncEnabled(&frame),
                      testing::Value(sensor.project, testing::AnyOf(23, 25, 35, 44)));
        sensor.project = 25;
        EXPECT_FALSE(tuning->IsSlowSyncEnabled(nullptr));
        put<char>(61, 1);
        EXPECT_FALSE(tuning->IsSlowSyncEnabled(&frame));
        put<char>(62, 1);
        EXPECT_TRUE(tuning->IsSlowSyncEnabled(&frame));
    });
}

TEST_F(Tuning, AllShareTheWeightsOfTheFocusStatistics) {
    with_tuning([&] {
        CSensorTuningParam other("Other", nullptr);
        EXPECT_THAT(other.GetAfStatsConfig()->bayer2Y, ElementsAre(3483, 11718, 1183));
        short weights[] = {1, -2, 3};
        tuning->SetAfStatsConfigBayer2YCoeff(&weights[0], &weights[1], &weights[2]);
        EXPECT_THAT(other.GetAfStatsConfig()->bayer2Y, ElementsAre(1, -2, 3));
    });
}

} // namespace
