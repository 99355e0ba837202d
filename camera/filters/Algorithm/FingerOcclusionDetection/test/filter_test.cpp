/*
 * Plays two cameras to the filter and checks the results that come out. Station sets up the window
 * service, pools and pipes; Send paints a scene into the statistics as the chosen camera would see
 * it and posts it with matching metadata, and Pair sends two frames and returns the answer to the
 * second. The tests cover the verdict itself, which frames form a pair, the resampling arithmetic,
 * and random statistics that are partly malformed.
 */
#include "camera/bases/HeldBuffer.h"
#include "camera/bases/post.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/filters/Algorithm/FingerOcclusionDetection/FOD.h"
#include "camera/records/exposure/tele_light.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/records/statistics/statistics.h"
#include "camera/test/rig.h"
#include "pellum/buffers/CBufferPoolStatic.h"

#include <gmock/gmock.h>

#include <random>

namespace {

using namespace testing;

// 32 x 24 makes 768 cells, just as many as the filter takes.
constexpr std::uint16_t columns = 32, rows = 24, cell = 126;

/// A room, with a window and a dark corner, at a place from 0 to 1.
double room(double x, double y) {
    // The window gives 46000, the dark corner 1000 and the rest 6000, so there is a pattern that a
    // covered lens lacks.
    return 6000 + 40000 * (x > 0.45 && y < 0.5) - 5000 * (x < 0.45 && y > 0.55);
}
double finger(double, double) { return 1500; }

struct Frame {
    std::size_t channel;
    std::uint32_t tag;
    double (*scene)(double, double) = room;
    double exposure = 1; ///< against what the ratio of the cameras wants
    // The filter takes frames with 2 here; the pairing test sends a 1 and sees it ignored.
    std::uint8_t kind = 2;
    std::uint16_t planes = 4;
    std::uint32_t cells = columns * rows;
};

/// Both cameras, of which the second sees the middle half of what the first sees.
struct Station {
    static constexpr float ratio = 0.5f;

    Station() {
        sProcWindowRect crops[PROC_WINDOW_CROP_TOT];
        sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT];
        // All crops are the whole picture, so each camera's window is its entire sensor and just
        // msFovRatio relates the two.
        std::ranges::fill(crops, sProcWindowRect{0, 0, columns * cell, rows * cell});
        std::ranges::fill(sizes, sProcWindowSize{columns * cell, rows * cell});
        for (const std::size_t ch : {0, 1}) {
            windows.ProcWindowSet(ch, 0, crops, sizes, false, ~0u, ~0u, {}, {}, false, false, false,
                                  false);
            filter.BindInput(ch, 0, 0, &in[ch]);
            out[ch].AttachFilter(&metas);
            filter.BindOutput(ch, 0, FOD_OUTPUT_RESULT, &out[ch]);
        }
        filter.Start();
        Open();
    }
    ~Station() {
        // Stopped before the pipes are emptied, so that no result arrives afterwards.
        filter.Stop();
        for (CPipe& pipe : out)
            pipe.Drop(), pipe.AttachFilter(nullptr);
    }
    void Open() {
        filter.ChannelStart(0);
        filter.ChannelStart(1);
    }
    void Send(const Frame& it) {
        const HeldBuffer statistics = HeldBuffer::From(&records), meta = HeldBuffer::From(&metas);
        auto& m = *new (meta->DataPointer()) sMetaData();
        m.channel = static_cast<std::uint8_t>(it.channel);
        // The filter tells the two halves of a pair apart by this value, so it has to differ
        // between the channels.
        m.masterCam = it.channel == 0;
        m.syncTag = {it.tag, it.kind, 1};
        m.msFovRatio[0] = 1 / ratio;
        m.msFovRatio[1] = ratio;
        // Equal gains leave the ratio of the exposures to the integration times alone.
        m.ae.gainAnalog = m.ae.gainSensor = m.ae.gainDigi = 256;
        m.ae.integrationTimeUs =
            static_cast<std::uint32_t>(10000 * (it.channel != 0 ? 2.8286 : 1) * it.exposure);
        m.ae.exposure = m.ae.integrationTimeUs * (it.channel != 0 ? 800 : 1020); // unlike clocks

        // Pool buffers are used again, and constructing the header anew clears what the last frame
        // left in it.
        auto& s = *new (statistics->DataPointer()) _FE_3A_Stats_Fiske();
        s.thumbnailSize = {rows * cell, columns * cell};
        s.thumbnailDownsampleX = s.thumbnailDownsampleY = cell;
        s.thumbnailTotal = it.planes;
        s.scaleX = s.scaleY = 65536;
        // `cells` changes just the size that is claimed; the loop below paints 768 cells whatever
        // it says. So a test can claim too many or too few.
        s.thumbnail = {sizeof(s), it.cells * it.planes * 2, {}};
        auto* value = s.At<std::uint16_t>(sizeof(s));
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column, value += it.planes) {
                double x = (column + 0.5) / columns, y = (row + 0.5) / rows;
                // The second camera's 0 to 1 becomes 0.25 to 0.75 of the room, which is what a
                // ratio of 0.5 means to TakeGrid.
                if (it.channel != 0) x = 0.25 + ratio * x, y = 0.25 + ratio * y;
                std::fill_n(value, it.planes, static_cast<std::uint16_t>(it.scene(x, y)));
            }
        camera::post_buffers(&in[it.channel], sent, {statistics.get(), meta.get()},
                             sFrameExtraInfo{});
    }
    /// Nothing, or what the pair's last frame has brought.
    std::optional<sFODResult> Result() {
        // A result comes on the channel of the pair's last frame, so either pipe may hold it.
        for (CPipe& pipe : out) {
            pellumMsg message;
            if (pipe.Pend(&message, 0) != 0) continue;
            EXPECT_EQ(message.kind(), pellumMsgKind::data);
            sFODResult result;
            std::memcpy(&result, &message.data, sizeof(result));
            return result;
        }
        return std::nullopt;
    }
    std::optional<sFODResult> Pair(const Frame& first, const Frame& second) {
        Send(first);
        // The first half alone must not bring a result.
        EXPECT_FALSE(Result());
        Send(second);
        return Result();
    }

    CProcWindowService windows{"Windows", nullptr, 2, 4};
    CBufferPoolStatic records{"Pool", nullptr, 4, sizeof(_FE_3A_Stats_Fiske) + 900 * 6 * 2},
        metas{"Pool", nullptr, 4, sizeof(sMetaData)};
    CPipe in[2] = {{"In", nullptr, 2}, {"In", nullptr, 2}},
          out[2] = {{"Out", nullptr, 1}, {"Out", nullptr, 1}};
    FOD filter{"FOD", nullptr, 10, 4};
    std::size_t sent = 0;
};

using FingerDetection = camera::test::Rig;

TEST_F(FingerDetection, TellsACoveredLensFromARoom) {
    run([] {
        const auto station = std::make_unique<Station>();
        Station& it = *station;
        it.Send({0, 1});
        EXPECT_EQ(it.Result()->valid, 0) << "it is off";
        // Starts as true, so that the answer `false` shows that something was written.
        bool on = true;
        EXPECT_EQ(it.filter.EnableGet(&on), 0);
        EXPECT_FALSE(on);
        it.filter.Enable(true);

        std::uint32_t tag = 1;
        const auto pair = [&](Frame first, Frame second) {
            // Tags go up from pair to pair, as they would in a stream.
            first.tag = second.tag = ++tag;
            const auto result = it.Pair(first, second);
            EXPECT_EQ(result->valid, 1);
            EXPECT_EQ(result->occlusion, std::uint32_t(result->probability * 255));
            return result->occlusion;
        };
        pair({0, 0}, {1, 0}); // the first camera doesn't know the second one's window yet
        // The order in which the cameras deliver must not matter, nor, further down, which lens is
        // covered.
        EXPECT_LT(pair({0, 0}, {1, 0}), 10u);
        EXPECT_LT(pair({1, 0}, {0, 0}), 10u);
        EXPECT_GT(pair({0, 0}, {1, 0, finger}), 200u);
        EXPECT_GT(pair({0, 0, finger}, {1, 0}), 200u);
        // 5 percent is beyond the tolerance of 3, and the 2 percent below is within it.
        EXPECT_EQ(pair({0, 0}, {1, 0, finger, 1.05}), 0u) << "they get different light";
        EXPECT_GT(pair({0, 0}, {1, 0, finger, 1.02}), 200u);
        EXPECT_EQ(pair({0, 0}, {1, 0, finger, 0}), 0u);
        // The second camera now has to get twice the light, which the exposure of 2 gives it.
        it.filter.SetSyncExposureRatio(2 * tele_exposure_ratio);
        EXPECT_GT(pair({0, 0}, {1, 0, finger, 2}), 200u);
    });
}

TEST_F(FingerDetection, MakesPairsOnlyOfFramesInStep) {
    run([] {
        const auto station = std::make_unique<Station>();
        Station& it = *station;
        it.filter.Enable(true);
        // This half waits while the next three frames are refused, each for a different reason,
        // without disturbing it.
        it.Send({0, 5});
        it.Send({0, 6, room, 1, 1});         // alone
        it.Send({0, 6, room, 1, 2, 3});      // too few values in a cell
        it.Send({0, 6, room, 1, 2, 4, 800}); // too many cells
        EXPECT_FALSE(it.Result());
        // Comes from the same camera as the waiting tag 5, so the pair is given up and 7 becomes
        // the discarded tag.
        it.Send({0, 7}); // the other camera's frame was lost
        const auto lost = it.Result();
        EXPECT_EQ(lost->occlusion, 0u);
        EXPECT_EQ(lost->valid, 1);
        // Were it not dropped, it would wait as a first half, and the first frame of the next Pair
        // would bring a result too early.
        it.Send({1, 7}); // too late
        EXPECT_EQ(it.Pair({0, 8}, {1, 8})->valid, 1);
        // This discards tag 101; the pair with tag 1 after it still has to count as later.
        it.Send({0, 100}), it.Send({0, 101}), it.Result();
        EXPECT_EQ(it.Pair({0, 1}, {1, 1})->valid, 1) << "they have fallen in step again";

        // Leaves a half waiting. Unless the stop forgets it, the {1, 1} after the restart would
        // complete it.
        it.Send({0, 9});
        it.filter.ChannelStop(0);
        it.filter.ChannelStop(1);
        it.Open();
        EXPECT_EQ(it.Pair({1, 1}, {0, 1})->valid, 1) << "tags begin anew";
    });
}

TEST_F(FingerDetection, ResamplesByArea) {
    run([] {
        const auto filter = std::make_unique<FOD>("FOD", nullptr, 10, 2);
        float source[12][16], whole[4][2] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}}, result[16] = {};
        for (int y = 0; y < 12; ++y)
            for (int x = 0; x < 16; ++x)
                source[y][x] = float(100 * y + x);
        ASSERT_EQ(filter->Resize2(source[0], 16, 12, 4, 4, result, whole), 1);
        // Each result is the mean of 3 rows and 4 columns. For i = 5 these are rows 3 to 5 and
        // columns 4 to 7, so 100 * 4 + 5.5 = 405.5.
        for (int i = 0; i < 16; ++i)
            EXPECT_NEAR(result[i], 100 * (i / 4 * 3 + 1) + i % 4 * 4 + 1.5, 0.01) << i;

        // On a plane, the mean over an area is the value in its middle.
        float part[4][2] = {{0.13f, 0.2f}, {0.77f, 0.2f}, {0.13f, 0.9f}, {0.77f, 0.9f}};
        // Resize2 adds to its target, which still holds the first result.
        std::ranges::fill(result, 0);
        ASSERT_EQ(filter->Resize2(source[0], 16, 12, 4, 4, result, part), 1);
        for (int i = 0; i < 16; ++i) {
            // The middle of the result's cell in source cells: the part is 0.64 wide and 0.7 high,
            // a quarter of which is 0.16 and 0.175. The 0.5 taken off below is there because a
            // cell's value stands for its middle.
            const double x = (0.13 + (i % 4 + 0.5) * 0.16) * 16,
                         y = (0.2 + (i / 4 + 0.5) * 0.175) * 12;
            // Within a cell it isn't one, so a boundary may move the mean a little.
            EXPECT_NEAR(result[i], 100 * (y - 0.5) + x - 0.5, 100 * 0.12) << i;
        }
        float skewed[4][2] = {{0, 0}, {1, 0}, {0.1f, 1}, {1, 1}},
              narrow[4][2] = {{0, 0}, {0.2f, 0}, {0, 1}, {0.2f, 1}};
        // The left corners are 0.1 apart in x, so it is no rectangle; the narrow one has 0.8
        // source columns for each result column.
        EXPECT_EQ(filter->Resize2(source[0], 16, 12, 4, 4, result, skewed), 0);
        EXPECT_EQ(filter->Resize2(source[0], 16, 12, 4, 4, result, narrow), 0);
    });
}

/// The sanitizers judge.
TEST_F(FingerDetection, SurvivesAnyStatistics) {
    run([] {
        const auto station = std::make_unique<Station>();
        Station& it = *station;
        it.filter.Enable(true);
        // A fixed seed gives the same frames on each run; the braces in Send's argument also fix
        // the order in which the numbers are drawn.
        std::mt19937 random{4};
        for (std::uint32_t tag = 1; tag < 300; ++tag) {
            const auto one_in = [&](unsigned n) { return random() % n == 0; };
            // Up to 1799 cells of 6 values claim 21588 bytes, more than a record's buffer has, so
            // the filter's size checks get their turn as well.
            it.Send({random() % 2, one_in(9) ? std::uint32_t(random() & 0xFFFFFF) : tag,
                     one_in(2) ? room : finger, one_in(9) ? 0.0 : 1.0,
                     std::uint8_t(one_in(9) ? random() % 4 : 2), std::uint16_t(1 + random() % 6),
                     std::uint32_t(random() % 1800)});
            // Each output has room for one message, so it is emptied after every frame.
            it.Result();
            // Enabling it again drops a waiting half at a random moment.
            if (one_in(20)) it.filter.Enable(true);
        }
        // Refused, unpaired and compared frames alike must have given their buffers back.
        EXPECT_EQ(it.records.BufferInPoolGet(), 4);
        EXPECT_EQ(it.metas.BufferInPoolGet(), 4);
    });
}

} // namespace
