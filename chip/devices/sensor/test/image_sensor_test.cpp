/*
 * Drives whole cameras through register writes and simulated time, then checks the frames that
 * reach a FrameLog. A test loads a mode or opens a camera, sets registers, starts the stream and
 * lets time pass, either by a fixed amount or with after(), which stops at the end of a frame.
 * Times count in ticks, 24 to the microsecond, so a tolerance of 24 allows one microsecond.
 * Expected values are worked out from the register values by hand, so a changed mode needs new
 * numbers.
 */
#include "chip/devices/camera/test/bare_cameras.h"
#include "chip/devices/sensor/test/frame_log.h"

#include <numeric>

namespace {

struct Sensor : BareCameras {
    Sensor() {
        for (unsigned camera = 0; camera < 3; ++camera)
            cameras[camera].connect(&logs[camera]);
    }
    // The cameras belong to the base and outlive logs, yet they hold pointers into it, so they
    // have to go before the members are destroyed.
    ~Sensor() override {
        for (unsigned camera = 0; camera < 3; ++camera)
            cameras.remove(camera);
    }
    /// Into the blanking behind so many more frames.
    const chip::SensorFrame& after(std::size_t count, unsigned camera = 0) {
        // The result refers into this vector, which may move its frames when it grows. Callers
        // that go on to run time copy what they need first.
        auto& frames = logs[camera].frames;
        const std::size_t wanted = frames.size() + count;
        EXPECT_TRUE(
            core.run_until(count * 200 * millisecond, [&] { return frames.size() == wanted; }));
        // After a timeout at() throws, so the test fails here instead of reading past the end.
        return frames.at(wanted - 1);
    }
    FrameLog logs[3];
};

TEST_F(Sensor, TimesAndGeometryComeFromTheRegisters) {
    load_rear_mode(0, 2112, 1188);
    set(0, {{0x015a, 2 * 2216, 2},
            {0x0155, 1488, 3},
            {0x014d, 100, 3},
            {0x0901, 0x22},
            {0x015c, 96, 2},
            {0x0164, 320, 2},
            {0x0176, 2, 2}});
    stream(0);
    core.advance(4200 * millisecond);
    const auto& frames = logs[0].frames;
    // A line takes 2216 / 33 ticks, as the register holds the length doubled. A frame of 1488
    // lines then takes about 4.163 ms, and frame 1000 starts within the 4200 ms.
    EXPECT_NEAR(double(frames.at(1000).start - frames[0].start), 1000.0 * 1488 * 2216 / 33.0, 1);
    const chip::SensorFrame& frame = frames[7];
    EXPECT_EQ(frame.number, 7u);
    // The blanking is 1488 - 1188 = 300 lines of 2.798 µs each.
    EXPECT_NEAR(double(frame.next - frame.end) / 24, 839.4, 0.1);
    // The crop counts binned rows: y is 320 + 2 * 2 = 324.
    EXPECT_EQ((std::array{frame.x, frame.y, frame.bin_x, frame.bin_y, frame.width, frame.height}),
              (std::array{96u, 324u, 2u, 2u, 2112u, 1188u}));
}

TEST_F(Sensor, GainShowsInTheNextFrameAndExposureOneLater) {
    load_rear_mode(0);
    stream(0);
    EXPECT_NEAR(after(1).exposure.seconds, 9.997e-3, 1e-6);
    set(0, {{0x014d, 956, 3}, {0x0149, 192}, {0x014b, 64}});
    const chip::Exposure next = after(1).exposure;
    // Still the old exposure, although the gains written together with it already show.
    EXPECT_EQ(next.lines, 1918u);
    // Code 192 gives 256 / (256 - 192) = 4, and the digital code 64 over a unit of 32 gives 2.
    EXPECT_EQ(next.analog_gain, 4.0);
    EXPECT_EQ(next.digital_gain, 2.0);
    EXPECT_EQ(after(1).exposure.lines, 956u);
}

TEST_F(Sensor, ALongExposureStretchesTheFrameInWhichItRuns) {
    load_rear_mode(0);
    stream(0);
    EXPECT_NEAR(after(1).period_seconds, 16.668e-3, 1e-6);
    set(0, {{0x014d, 6380, 3}});
    const std::uint64_t start = after(1).start;
    // 6380 lines of exposure and the margin of 14 make 6394 lines of 5.212 µs.
    EXPECT_NEAR(double(after(1).start - start), 33.326 * millisecond, 24);
}

TEST_F(Sensor, NoFramesWithoutAccessSequenceModeOrLanes) {
    const std::function<void()> omissions[] = {
        [&] {
            set(0, {{0x0306, 0, 2}});
        },
        [&] {
            set(0, {{0x0510, 0}});
        },
        [&] {
            set(0, {{0x0103, 1},
                    {0x0301, 6},
                    {0x0304, 1},
                    {0x0306, 198, 2},
                    {0x015a, 8256, 2},
                    {0x0155, 3198, 3},
                    {0x0178, 64, 2},
                    {0x017a, 64, 2},
                    {0x0500, 1},
                    {0x0510, 1}});
        },
    };
    // Loading the mode anew puts back what the round before took away.
    for (const auto& omit : omissions) {
        load_rear_mode(0);
        omit();
        stream(0);
        core.advance(100 * millisecond);
        EXPECT_EQ(logs[0].starts, 0u);
        stream(0, false);
    }
    // The last omission leaves a full mode that lacks just the access sequence, so open() alone
    // has to bring frames. That case must stay last.
    open(0);
    stream(0);
    after(1);
}

TEST_F(Sensor, StandbyLetsAFrameEndAndALossOfPowerBreaksIt) {
    load_rear_mode(0);
    for (const bool loses_power : {false, true}) {
        stream(0);
        // 15 ms falls inside the first frame, which takes 16.668 ms.
        core.advance(15 * millisecond);
        loses_power ? switch_output(0x304, false) : stream(0, false);
        core.advance(100 * millisecond);
        // The counts run on through both rounds: the first adds a whole frame, the second just a
        // break.
        EXPECT_EQ(logs[0].frames.size(), 1u);
        EXPECT_EQ(logs[0].breaks, loses_power);
    }
}

TEST_F(Sensor, AFollowerKeepsStepAndSkipsPulsesWhenItIsSlower) {
    for (const unsigned camera : {0, 1})
        load_rear_mode(camera);
    set(1, {{0x0108, 3}, {0x0155, 3190, 3}});
    set(0, {{0x0108, 2}});
    // The follower starts first so that it catches the leader's first pulse; otherwise the frames
    // numbered 1000 would not match.
    stream(1);
    stream(0);
    core.advance(17'000 * millisecond);
    EXPECT_EQ(logs[1].frames.at(1000).start, logs[0].frames.at(1000).start);

    set(1, {{0x0155, 2 * 3198, 3}});
    const std::size_t led = logs[0].frames.size();
    const std::uint64_t start = after(2, 1).start;
    // At 6396 lines the follower is ready for every second pulse, so its period is two of the
    // leader's.
    EXPECT_NEAR(double(after(1, 1).start - start), 33.337 * millisecond, 24);
    EXPECT_GE(logs[0].frames.size(), led + 4);
}

TEST_F(Sensor, TheFlashOutputFiresOnceForATrigger) {
    load_rear_mode(0);
    stream(0);
    after(1);
    set(0, {{0x0365, 33, 3}, {0x0359, 66, 3}, {0x0348, 1}, {0x0340, 1}});
    // The delay of 33 lines is a whole number of ticks, 33 * 4128 / 33 = 4128, and the width of 66
    // lines is twice that.
    const chip::SensorFrame lit = after(1);
    EXPECT_EQ(lit.flash_from, lit.start + 4128);
    EXPECT_EQ(lit.flash_until, lit.start + 3 * 4128);
    EXPECT_EQ(after(1).flash_until, lit.flash_until);
}

TEST_F(Sensor, NvmComesByPages) {
    for (const unsigned camera : {0, 2}) {
        auto& nvm = cameras[camera].module.nvm;
        nvm.resize(130);
        std::iota(nvm.begin(), nvm.end(), 0);
        open(camera);
        set(camera, {{0x3202, 1}, {0x3200, 1}});
        // Pages have 64 bytes and show from 0x3204 on, so 0x3242 is byte 62 of page 1, or 64 + 62
        // = 126.
        EXPECT_EQ(get(camera, 0x3242, 2), (Bytes{126, 127}));
        set(camera, {{0x3202, 2}});
    }
    EXPECT_EQ(get(0, 0x3204, 3), (Bytes{64, 65, 66})) << "it waits for the read command";
    // This camera shows page 2 without a command, and zeros behind the 130 bytes it has.
    EXPECT_EQ(get(2, 0x3204, 3), (Bytes{128, 129, 0}));
    cameras[0].bad_page = 2;
    EXPECT_EQ(get(0, 0x3201), Bytes{1});
    set(0, {{0x3200, 1}});
    EXPECT_EQ(get(0, 0x3201), Bytes{0});
}

TEST_F(Sensor, TheImx354ShowsItselfOnlyAfterTheAccessSequence) {
    supply(board.wiring().cameras[2].needs);
    EXPECT_EQ(get(2, 0, 2), (Bytes{3, 0x14}));
    set(2, {{0x30eb, 0xc}, {0x300a, 0xffff, 2}});
    EXPECT_EQ(get(2, 0xd400, 2), (Bytes{0, 0}));
    open(2);
    EXPECT_EQ(get(2, 0xd400, 2), (Bytes{3, 0x54}));
}

TEST_F(Sensor, MeasuresTemperatureAndBlackLevel) {
    open(0);
    cameras[0].celsius = 43.5;
    cameras[0].black_level = {-2, 1, 2, 7};
    EXPECT_EQ(get(0, 0x0129), Bytes{127});
    // The levels start at 0x0404 as signed words, high byte first: -2 reads ff fe. The 2 at 0x0400
    // equals the mean of the four, 8 / 4.
    EXPECT_EQ(get(0, 0x0400, 8), (Bytes{0, 2, 0, 0, 0xff, 0xfe, 0, 1}));
}

TEST_F(Sensor, TheImx229CountsPairsOfRowsWhenItBins) {
    cameras.fit(2, chip::imx229);
    open(2);
    set(2, {{0x0301, 5},
            {0x0304, 2},
            {0x0306, 0x75, 2},
            {0x0162, 0x0df0, 2},
            {0x0160, 0x290, 2},
            {0x015a, 0x280, 2},
            {0x016c, 1632, 2},
            {0x016e, 924, 2},
            {0x0174, 0x0303, 2}});
    // 924 rows fit into 0x290 = 656 counts because a count covers two binned rows.
    EXPECT_NEAR(1 / cameras[2].programmed().value().period_seconds, 119.97, 0.01);
}

} // namespace
