/*
 * Tests the choice of settings by itself, then the whole filter between its pipes. The first test
 * feeds made-up records to keypoint::adapt. The others use Station, which owns the services, pools
 * and pipes, posts a frame and takes the filter's answer from the output pipe. They steer the
 * filter by writing properties and by changing record, above all its configId, which names the
 * setting that the frame was searched with. The record and the host's buffer last from frame to
 * frame.
 */
#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/filters/Algorithm/Keypoint/CKeypointFiske.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/test/rig.h"
#include "camera/wire/general_process.h"
#include "pellum/buffers/CBufferPoolStatic.h"

#include <gmock/gmock.h>

#include <random>

namespace {

using namespace testing;

TEST(KeyPointSettings, FollowWhatWasFound) {
    // A row gives the state, then what the frame held, then the expected setting. In "clipped",
    // 500 doubles to 1000 and 600 points add 100, so 1100; the shift goes from 14 to 15. In
    // "fixed", 70000 is cut to 4464, while the response's shift still rises from 4 to 5.
    struct {
        const char* what;
        sKeypointState state;
        int clipped, shift, outputShift, strongest, threshold, count;
        int newThreshold, newShift, newOutputShift;
    } const cases[] = {
        {"by default", {}, 0, 4, 2, 90, 80, 150, 400, 4, 2},
        {"few points", {.adaptiveOn = true}, 0, 4, 2, 300, 80, 150, 0, 4, 2},
        {"many points", {.adaptiveOn = true}, 0, 4, 2, 300, 65500, 600, 65535, 4, 2},
        {"enough points", {.adaptiveOn = true}, 0, 4, 2, 300, 777, 300, 777, 4, 2},
        {"clipped", {.adaptiveOn = true}, 3, 14, 2, 300, 500, 600, 1100, 15, 2},
        {"clipped, at the end", {.adaptiveOn = true}, 3, 15, 2, 300, 500, 600, 600, 15, 2},
        {"too high for its word", {.adaptiveOn = true}, 3, 4, 2, 300, 40000, 300, 14464, 5, 2},
        {"weak", {.adaptiveOn = true, .keyOutShiftAdapt = true}, 0, 4, 2, 90, 500, 300, 250, 3, 2},
        {"weak, without a shift", {.adaptiveOn = true}, 0, 0, 2, 90, 500, 300, 500, 0, 2},
        {"fixed",
         {.fixedThreshold = 70000, .fixedThresholdOn = true, .adaptiveOn = true},
         3,
         4,
         2,
         300,
         500,
         300,
         4464,
         5,
         2},
        {"small magnitudes", {.keyOutShiftAdapt = true}, 0, 4, 2, 100, 0, 0, 400, 4, 1},
        {"none smaller", {.keyOutShiftAdapt = true}, 0, 4, 0, 100, 0, 0, 400, 4, 0},
        {"large magnitudes", {.keyOutShiftAdapt = true}, 0, 4, 6, 460, 0, 0, 400, 4, 7},
        {"none larger", {.keyOutShiftAdapt = true}, 0, 4, 7, 460, 0, 0, 400, 4, 7},
        {"reset", {.resetThresh = true}, 0, 4, 7, 300, 0, 0, 400, 9, 5},
        {"reset and forced",
         {.resetThresh = true, .forcedResponseShift = 3},
         0,
         4,
         7,
         300,
         0,
         0,
         400,
         3,
         5},
        {"forced", {.forcedKeyOutShift = 6}, 0, 4, 7, 300, 0, 0, 400, 4, 6},
    };
    for (const auto& it : cases) {
        sVisionKeypointOutput found = {};
        found.clipCount = std::uint32_t(it.clipped);
        found.responseShift = std::uint8_t(it.shift);
        found.keyOutShift = std::uint8_t(it.outputShift);
        // All tiles are alike, so one number per row is enough to check them.
        std::ranges::fill(found.thresh, std::uint16_t(it.threshold));
        std::ranges::fill(found.tileCount, std::uint16_t(it.count));
        const sKeypointSetting setting =
            keypoint::adapt(it.state, found, std::uint32_t(it.strongest));
        EXPECT_THAT(setting.threshold, Each(it.newThreshold)) << it.what;
        EXPECT_THAT(setting.frameThreshold, Each(it.threshold)) << it.what;
        EXPECT_EQ(setting.responseShift, it.newShift) << it.what;
        EXPECT_EQ(setting.keyOutShift, it.newOutputShift) << it.what;
    }
}

constexpr std::uint16_t width = 640, height = 480;
constexpr std::size_t line = 64, list = 192;

/// In algorithm control's place.
struct Station {
    Station() {
        // All windows cover the same 640 by 480, so that mapping leaves a box where it was.
        sProcWindowRect crops[PROC_WINDOW_CROP_TOT];
        sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT];
        std::ranges::fill(crops, sProcWindowRect{0, 0, width, height});
        std::ranges::fill(sizes, sProcWindowSize{width, height});
        windows.ProcWindowSet(0, 0, crops, sizes, false, ~0u, ~0u, {}, {}, false, false, true,
                              true);
        filter.BindInput(0, 0, 0, &in);
        filter.BindBufferPool(0, 0, CKEYPOINT_POOL_0, &settings);
        out.AttachFilter(&metas);
        filter.BindOutput(0, 0, CKEYPOINT_OUTPUT, &out);
        // Started clears the channels' state, so properties have to be written after this.
        filter.Start();
        filter.ChannelStart(0);

        // The host's block is made by hand: a header, and right behind it the section into which
        // report writes.
        auto& shared = *new (host->DataPointer()) sCIspMetaDataShared();
        shared.count = CISP_META_DATA_TOT;
        shared.offsets[CISP_META_DATA_KEYPOINTS] = sizeof(shared);
        // The filter counts the offset from the end of the record, so the record's size is taken
        // off.
        record.keyOutOffset = list - sizeof(record);
        record.responseShift = 4;
    }
    ~Station() {
        filter.Stop();
        out.Drop();
        out.AttachFilter(nullptr);
    }
    /// The setting that a frame brings; its identifier is 0 without one.
    sKeypointSetting Frame(const std::vector<sKeyPointWord>& points = {}) {
        const HeldBuffer keys = HeldBuffer::From(&outputs), meta = HeldBuffer::From(&metas);
        auto& m = *new (meta->DataPointer()) sMetaData();
        m.timestamp = m.frameCount = ++frame;
        // A copy, so that the count of these points doesn't stay in record. Without points, the
        // record's own keyCount is sent, whatever it is.
        sVisionKeypointOutput sent_record = record;
        if (!points.empty()) sent_record.keyCount = std::uint32_t(points.size());
        std::memcpy(keys->DataPointer(), &sent_record, sizeof(record));
        if (!points.empty())
            std::memcpy(static_cast<std::byte*>(keys->DataPointer()) + list, points.data(),
                        points.size() * sizeof(points[0]));
        // The order is the one in which BufferProcessor takes them; the first is not used there.
        camera::post_buffers(&in, sent, {nullptr, meta.get(), host.get(), keys.get()},
                             sFrameExtraInfo{});
        const HeldBuffer answer = camera::drop_oldest(out);
        // The filter numbers its settings from 1 after a start, so 0 can stand for no setting.
        return answer ? *answer.as<sKeypointSetting>() : sKeypointSetting{};
    }
    const sCIspMetaDataSharedFoundKeypoints& Reported() const {
        return *HostBlock(host.get()).section<sCIspMetaDataSharedFoundKeypoints>();
    }

    // Members are destroyed from the last to the first: the filter goes before the pipes and the
    // held buffer, and these go before the pools and services.
    CProcWindowService windows{"Windows", nullptr, 1, 4};
    CROIService regions{"Regions", nullptr, 16, 4};
    CBufferPoolStatic outputs{"Pool", nullptr, 2, 16'580},
        metas{"Pool", nullptr, 2, sizeof(sMetaData)},
        settings{"Pool", nullptr, 2, sizeof(sKeypointSetting)},
        hosts{"Pool", nullptr, 2,
              sizeof(sCIspMetaDataShared) + sizeof(sCIspMetaDataSharedFoundKeypoints)};
    const HeldBuffer host = HeldBuffer::From(&hosts);
    CPipe in{"In", nullptr, 2}, out{"Out", nullptr, 2};
    CKeypointFiske filter{"Key", nullptr, 10, 96, 4};
    sVisionKeypointOutput record = {};
    std::uint32_t frame = 0;
    std::size_t sent = 0;
};

using KeyPoints = camera::test::Rig;

TEST_F(KeyPoints, EachSettingWaitsForTheEffectOfTheLast) {
    run([] {
        const auto station = std::make_unique<Station>();
        Station& it = *station;
        // Both sides start at 0, so the first frame counts as the newest.
        EXPECT_EQ(it.Frame().configId, 1u);
        EXPECT_EQ(it.Frame().configId, 0u) << "this frame was searched before";
        // The value 0 still asks for the reset, which must wait for a frame that was searched with
        // setting 1.
        it.filter.PropertyWrite(0, CKeypointFiske::ISP_PROPERTY_KEYPOINT_RESET_THRESH, 0);
        EXPECT_EQ(it.Frame().configId, 0u);
        it.record.configId = 1;
        const sKeypointSetting reset = it.Frame();
        // 9 is the default shift that the reset brings; 4 is what the frame was searched with.
        EXPECT_THAT((std::array{int(reset.configId), int(reset.responseShift),
                                int(reset.frameResponseShift)}),
                    ElementsAre(2, 9, 4));
        it.record.configId = 2;
        // The reset held for one setting; without adaptiveOn the shift follows the record again.
        EXPECT_EQ(it.Frame().responseShift, 4);

        it.record.configId = 0; // algorithm control has started anew, and forgotten the settings
        // Starts at 1 so that the answered frame is counted too; the limit of 100 ends the loop if
        // no answer comes.
        std::uint32_t frames = 1;
        while (it.Frame().configId == 0 && frames < 100)
            ++frames;
        EXPECT_EQ(frames, 32u);
        it.record.configId = 1;
        // The frames' 0 was adopted, so the answer before was number 1 and this one is 2.
        EXPECT_EQ(it.Frame().configId, 2u);
    });
}

TEST_F(KeyPoints, TheHostGetsTheListAndTheDisplayTheStrongest) {
    run([] {
        const auto station = std::make_unique<Station>();
        Station& it = *station;
        it.record.clipCount = 7;
        it.record.tileCount[24] = 40;
        it.record.boxShift = 1;
        std::vector<sKeyPointWord> points;
        // 7 and 40 have no common factor, so the 40 magnitudes all differ, from 500 down to 461.
        // Point 0 is the strongest.
        for (unsigned i = 0; i < 40; ++i)
            points.push_back({100 + i, 200, i % 2, 500 - i * 7 % 40});
        points[0].x = 3;
        it.filter.PropertyWrite(0, CKeypointFiske::DISPLAY, 1);
        it.filter.PropertyWrite(0, CKeypointFiske::PRINT_ONCE, 1);
        it.Frame(points);
        const auto& reported = it.Reported();
        EXPECT_EQ(reported.clipCount, 7u);
        EXPECT_EQ(reported.keyCount, 40u);
        EXPECT_EQ(reported.tileCount[24], 40);
        EXPECT_EQ(reported.points[39].x, 139);
        // 39 * 7 % 40 is 33, and odd points are negative, so this is -467.
        EXPECT_EQ(reported.points[39].magnitude, -(500 - 39 * 7 % 40));
        EXPECT_EQ(reported.points[40].x, 0);

        // The first 32 of 40 magnitudes are drawn: 8 by 8 pixels round each point.
        constexpr std::size_t sizes[] = {width * height, width * height / 2},
                              strides[] = {width, width}, alignments[] = {line, line};
        CBufferPoolStatic pictures("Pictures", nullptr, 1, 2, sizes, alignments, strides);
        const HeldBuffer picture = HeldBuffer::From(&pictures);
        std::memset(picture->DataPointer(), 0, sizes[0]);
        it.regions.Display(eDisplayID_Keypoints, 0, picture.get(), width, height, 0, 0, 0, 0);
        const auto* const pixels = static_cast<const std::uint8_t*>(picture->DataPointer());
        // Point 0 lies at x = 3 and y = 200. Half of 8 would put its left edge at -1, which
        // becomes 0, and its rows run from 196, so row 200 crosses it.
        EXPECT_NE(pixels[200 * width], 0) << "its box starts at the frame's edge";
        EXPECT_EQ(pixels[200 * width + 50], 0);
    });
}

/// The sanitizers judge.
TEST_F(KeyPoints, SurvivesAnyRecord) {
    run([] {
        const auto station = std::make_unique<Station>();
        Station& it = *station;
        std::mt19937 random{5};
        // 0x128A belongs to no property, so an unknown id is tried too.
        const std::uint32_t properties[] = {0x1280, 0x1281, 0x1283, 0x1284, 0x1285,
                                            0x1286, 0x1287, 0x1289, 0x1290, 0x128A};
        for (int i = 0; i < 200; ++i) {
            auto* const words = reinterpret_cast<std::uint16_t*>(&it.record);
            // Random words fill the whole record, about two of three being 0. Count, offset and
            // box shift are then drawn anew, so that many offsets fall inside the buffer and some
            // far outside.
            std::generate_n(words, sizeof(it.record) / 2,
                            [&] { return std::uint16_t(random() % 3 == 0 ? random() : 0); });
            it.record.keyCount = std::uint32_t(random() % 3 == 0 ? random() : random() % 5000);
            it.record.keyOutOffset = std::uint32_t(random() % 3 == 0 ? random() : random() % 16500);
            it.record.boxShift = std::uint8_t(random());
            it.filter.PropertyWrite(0, properties[random() % std::size(properties)],
                                    std::uint32_t(random() % 4));
            if (random() % 2 != 0) it.record.configId = 0;
            it.Frame();
        }
        // Both pools are full again: neither refused frames nor odd records may keep a buffer.
        EXPECT_EQ(it.outputs.BufferInPoolGet(), 2);
        EXPECT_EQ(it.settings.BufferInPoolGet(), 2);
    });
}

} // namespace
