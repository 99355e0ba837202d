/*
 * Checks three duties of the lens service: mean positions over a span of time, from focus moves
 * and stabiliser samples; the read-out of recent events; and the choice of calibration for a
 * sensor module. The histories are fed in order of time, and a repeated stamp is refused.
 * Calibration depends on the order of calls as well: a record sent before the module is known is
 * kept for later, one sent afterwards is matched at once.
 */
#include "camera/common/services/CLensService.h"
#include "camera/common/services/test/services.h"

#include <cstring>

namespace {

struct Lens : WithServices {
    static constexpr std::uint64_t ms = 6000;
    static CLensService& lens() { return *CLensService::instance; }
    static int event(std::uint64_t time, eLensMoveType type, std::uint16_t from,
                     std::uint16_t to = 0) {
        _sLenPositionZ record = {};
        record.startPos = from;
        record.targetPos = to;
        record.moveType = type;
        record.ispTimeStamp = time;
        record.moveTimeUs = 10'000;
        return lens().AddLenZPos(&record, 1);
    }
    static int send(std::size_t ch, const sLensCalibrationWords& words) {
        const sCIspCmdChSensorLensCalibrationDataSet cmd = {{}, words};
        return lens().SetLensCalibrationInfo(ch, &cmd);
    }
    static sCIspCmdChSensorLensCalibrationDataGet fetch(std::size_t ch) {
        sCIspCmdChSensorLensCalibrationDataGet cmd = {};
        lens().GetLensCalibrationInfo(ch, &cmd);
        return cmd;
    }
    static constexpr sLensCalibrationWords words = {
        0x10, 0, 0x343, 0x20, {48 << 16, 2742 << 16, -0x8000, 2750 << 16, 0xC000}, 0x24A000};
};

TEST_F(Lens, TheMeanFocusFollowsMovesAndRestsAtAnyTimeCode) {
    serve([] {
        for (const std::uint64_t t : {1000ul, 1ul << 40}) {
            ASSERT_EQ(event(t, LENS_MOVE_STARTED, 100, 200), 0);
            ASSERT_EQ(event(t + 30 * ms, LENS_MOVE_DONE, 120), 0);
            EXPECT_EQ(event(t + 30 * ms, LENS_MOVE_DONE, 0), -1);
            using Case = std::array<unsigned, 3>;
            // The lens moves from 100 to 200 in 10 ms, rests there and is reported at 120 after 30
            // ms. From 0 to 20 ms that is half a ramp with a mean of 150 and half a rest at 200,
            // so 175; from 20 to 40 ms it is 200 and 120 in equal parts, so 160.
            for (const auto [from, to, expected] : {Case{0, 10, 150},
                                                    {2, 4, 130},
                                                    {10, 20, 200},
                                                    {0, 20, 175},
                                                    {20, 40, 160},
                                                    {50, 60, 120}}) {
                float mean = 0;
                EXPECT_EQ(lens().GetAvgZPos(t + from * ms, t + to * ms, 1, &mean), 0);
                EXPECT_NEAR(mean, expected, 1e-3) << from << " to " << to;
            }
        }
        float mean;
        // 999 is one tick before the first event; in the next call, number 0 has had no events at
        // all.
        EXPECT_EQ(lens().GetAvgZPos(999, 2000, 1, &mean), -1);
        EXPECT_EQ(lens().GetAvgZPos(1000, 2000, 0, &mean), -1);
    });
}

TEST_F(Lens, TheMeanOfTheStabiliserComesFromItsIntegrals) {
    serve([] {
        _sLenPositionXY sample = {};
        for (int i = 1; i <= 2000; ++i) {
            sample.ispTimeStamp = (1ul << 40) + i * ms;
            sample.x = 2;
            sample.y = i <= 1500 ? -30 : 10;
            ASSERT_EQ(lens().AddLenXYPos(0, &sample), 0);
        }
        EXPECT_EQ(lens().AddLenXYPos(0, &sample), -1);
        const std::uint64_t end = sample.ispTimeStamp;
        float x, y;
        // The last 1000 ms are half at -30 and half at 10, so the mean is -10. The span may end a
        // few ticks past the newest sample.
        ASSERT_EQ(lens().GetAvgXYPos(0, end - 1000 * ms, end + 5, &x, &y), 0);
        EXPECT_NEAR(x, 2, 0.01);
        EXPECT_NEAR(y, -10, 0.02);
        ASSERT_EQ(lens().GetAvgXYPos(0, end - 600 * ms + 1, end - 600 * ms + 2, &x, &y), 0);
        EXPECT_EQ(y, -30); // between two samples
        ASSERT_EQ(lens().GetLenXYByIndex(0, 1499, &sample), 0);
        EXPECT_EQ(std::pair(sample.y, sample.ispTimeStamp), std::pair(-30.0f, end - 500 * ms));
        lens().ResetLenXY(0);
        EXPECT_EQ(lens().GetAvgXYPos(0, end - ms, end, &x, &y), -1);
        // The failed call has still written y, which was -30 before.
        EXPECT_EQ(y, 0);
    });
}

TEST_F(Lens, TheReadOutGoesOnWhereItStoppedWithAtMostTheNewest32) {
    serve([] {
        sLensServiceDebugInfo info = {};
        std::uint16_t added = 0;
        using Case = std::array<int, 3>;
        // A row holds the events added, the count read and the first position. After 3 events were
        // read, the next 40 are 4 to 43, and the newest 32 of them begin at 12. With nothing new
        // the count is 0 and the records stay as they were, so 12 shows again.
        for (const auto [more, count, first] :
             {Case{0, 0, 0}, {3, 3, 1}, {40, 32, 12}, {0, 0, 12}, {1, 1, 44}}) {
            // The number goes up before its event is added, so stamps start at 1 and don't repeat.
            for (int i = 0; i < more; ++i, event(added, LENS_MOVE_DONE, added))
                ++added;
            lens().GetLenServiceDebugInfo(&info, sizeof(info), 1);
            EXPECT_EQ(std::tuple(info.version, info.count, info.records[0].startPos),
                      std::tuple(0x10001u, count, first));
        }
    });
}

TEST_F(Lens, ABoardsOwnCalibrationMatchesByVendor) {
    offer.platform = 56;
    serve([] {
        float position;
        EXPECT_EQ(lens().GetLenPosition(&position, 0, 47, 0), -1);
        EXPECT_EQ(lens().GetLenCharacterizationData(0)->sensorID, 4u);
        lens().SetSensorModuleInfo(0, 0x229, 0x15, 0x21, 0x1F);
        lens().SetSensorModuleInfo(0, 0x999, 0x15, 0x21, 0x1F); // no match: it stays
        // One line holds up to code 51 and another from 52, and 300 counts as 255. A gravity of 1
        // takes 37 off the code: 100 becomes 63, while 10 would turn negative and counts as 0.
        const std::tuple<unsigned, float, double> cases[] = {{51, 0, 2940.8 + 51 * 0.2074},
                                                             {52, 0, 2903.8 + 52 * 0.9461},
                                                             {300, 0, 2903.8 + 255 * 0.9461},
                                                             {100, 1, 2903.8 + 63 * 0.9461},
                                                             {10, 1, 2940.8}};
        for (const auto& [code, gravity, expected] : cases) {
            ASSERT_EQ(lens().GetLenPosition(&position, 0, code, gravity), 0);
            EXPECT_NEAR(position, expected, 1e-3) << code;
        }
        lens().SetSensorModuleInfo(1, 0x229, 1, 2, 1); // the vendors alone, as an IMX229 has them
        EXPECT_EQ(lens().GetLenCharacterizationData(1)->lensCoefficients[1], 2940.8f);
    });
}

TEST_F(Lens, TheHostsCalibrationIsKeptForLaterOrMatchedAtOnceAndComesBack) {
    serve([] {
        sLensCalibrationWords other = words;
        other.sensorID = 0x303;
        // These nine and the one after them fill the list of ten that is kept while no module is
        // known.
        for (int i = 0; i < 9; ++i)
            ASSERT_EQ(send(0, other), 0);
        EXPECT_EQ(send(0, words), 0);
        EXPECT_EQ(send(0, {}), -1); // the eleventh, which would fit every module
        EXPECT_EQ(fetch(0).valid, 0u);
        // The kept record fits although 0x10 and 0x20 meet 0x13 and 0x21 here: they agree in the
        // upper digit alone.
        lens().SetSensorModuleInfo(0, 0x343, 0x13, 0x77, 0x21);
        const auto reply = fetch(0);
        EXPECT_EQ(reply.valid, 1u);
        EXPECT_EQ(std::memcmp(&reply.data, &words, sizeof(words)), 0);

        lens().SetSensorModuleInfo(1, 0x353, 0x13, 0x77, 0x20);
        other.sensorID = 0x353;
        // This module is known already, so 0x10 no longer fits 0x13; the call returns 0 all the
        // same.
        EXPECT_EQ(send(1, other), 0);
        EXPECT_EQ(fetch(1).valid, 0u); // now the whole identifiers count
        other.lensId = 0x13;
        send(1, other);
        // A record that doesn't fit leaves the one matched before in place.
        send(1, {});
        EXPECT_EQ(fetch(1).data.lensId, 0x13u);
    });
}

} // namespace
