// The ring and its search, and the motion and region services over it.

#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CROIService.h"
#include "camera/common/services/test/services.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"

#include <cmath>
#include <random>

namespace {

struct Histories : WithServices {
    struct Stamp {
        std::uint64_t time;
    };
    using Ring = CServiceFifo<Stamp, &Stamp::time>;
    using Found = std::optional<std::tuple<std::uint64_t, std::uint64_t, bool>>;

    static Found plain(const std::optional<HistoryBracket>& it) {
        return it ? Found({it->lower, it->upper, it->predicted}) : std::nullopt;
    }
    // The reference for the ring's search, slow but plain. Indices count from the first record
    // ever added, and first is the oldest still readable. Time 0 asks for the newest record, an
    // exact match brackets itself, and a time before first finds nothing. Beyond the newest record
    // the answer is {newest, 0, true}, which a lone record gives only with from_one_record.
    static Found linear_search(const std::vector<std::uint64_t>& times, std::size_t first,
                               std::uint64_t ts, Prediction prediction) {
        if (times.empty()) return std::nullopt;
        const std::size_t newest = times.size() - 1;
        if (ts == 0) return {{newest, newest, false}};
        for (std::size_t i = first; i <= newest; ++i) {
            if (times[i] == ts) return {{i, i, false}};
            if (times[i] > ts) return i == first ? std::nullopt : Found({i - 1, i, false});
        }
        const bool predicts = newest == 0 ? prediction == Prediction::from_one_record
                                          : prediction != Prediction::never;
        return predicts ? Found({newest, 0, true}) : std::nullopt;
    }

    static CMotionService& motion() { return *CMotionService::instance; }
    static void add_motion(std::uint64_t time, _sQuaternion attitude = {}, _sVector3d gravity = {},
                           eMotionDataKind kind = MOTION_DATA_PROCESSED) {
        sMotionDataMeta record = {};
        record.ispTimeStamp = time;
        record.kind = kind;
        record.attitude = attitude;
        record.gravity = gravity;
        motion().AddMotionData(&record);
    }
};

TEST_F(Histories, TheSearchFindsWhatALinearOneDoes) {
    run([] {
        std::mt19937 random(1);
        Ring ring({35, 5});
        std::vector<std::uint64_t> times;
        // A stamp is added only at the end of a round, so the first round searches an empty ring.
        for (std::uint64_t now = 1ull << 40; times.size() < 100;
             ring.Add({now}), times.push_back(now)) {
            for (int i = 0; i < 200; ++i) {
                // Odd i stay between 2 ticks before the newest stamp and 3 after it, where
                // prediction begins; even i reach back up to 96 ticks, often past the oldest
                // readable record.
                const std::uint64_t ts = i == 0 ? 0 : now + 3 - random() % (i % 2 ? 6 : 100);
                const auto prediction = static_cast<Prediction>(random() % 3);
                // Of the 35 slots, with 5 in reserve, 29 are readable: with 50 records, those from
                // 21 to 49.
                ASSERT_EQ(plain(ring.Find(ts, prediction)),
                          linear_search(times, std::max<std::size_t>(times.size(), 29) - 29, ts,
                                        prediction));
            }
            now += 1 + random() % 4;
        }
    });
}

TEST_F(Histories, AWriterInTheMiddleOfASearchTearsNothingUnnoticed) {
    run([] {
        for (std::uint64_t burst = 0; burst < 12; ++burst) {
            Ring ring({35, 5});
            std::uint64_t written = 0;
            // Writes up to a total, not a number more, so the condition may be called many times
            // in one search and still adds the burst only once.
            const auto write_to = [&](std::uint64_t count) {
                while (written < count)
                    ring.Add({10 * ++written});
            };
            write_to(50); // 21 is the oldest, at time 220
            const auto found = ring.Find(225, Prediction::never,
                                         [&](const Stamp&) { return write_to(50 + burst), true; });
            EXPECT_TRUE(burst > 5 || plain(found) == Found({21, 22, false})) << burst;
            // Record 56 goes into the slot of record 21. After a burst of 5 the next one to write
            // is 55; after 6 it is 56, and record 21 counts as lost even before it is overwritten.
            // From there on the search result isn't compared.
            EXPECT_EQ(ring.Intact(21), burst <= 5);
        }
    });
}

TEST_F(Histories, OnlyTheNewestProcessedMotionRecordsAreReadable) {
    serve([] {
        std::uint64_t index, upper;
        EXPECT_FALSE(motion().GetLatestIndex(index));
        for (std::uint64_t n = 0; n < 1500; ++n)
            add_motion(10 * n, {}, {}, n == 998 ? MOTION_DATA_RAW : MOTION_DATA_PROCESSED);
        for (std::uint64_t n = 0; n < 1510; ++n)
            ASSERT_EQ(motion().GetRawMotionDataByIndex(n) != nullptr,
                      n >= 497 && n < 1500 && n != 998)
                << n;
        bool predict = true;
        // Record 600 is readable, but 998 is the middle of 497 to 1499, where a search by halving
        // looks first.
        EXPECT_EQ(motion().GetIndexByTs(6000, index, upper, predict),
                  -1); // the raw one is in the way
        EXPECT_EQ(motion().GetIndexByTs(14991, index, upper, predict), 0);
        EXPECT_EQ(std::tuple(index, upper, predict), std::tuple(1499u, 0u, true));
        _sVector3d gravity;
        EXPECT_EQ(motion().GetGravityByTs(0, &gravity, true), 0);
        // A raw record at the end isn't skipped in favour of the processed one before it.
        add_motion(15'000, {}, {}, MOTION_DATA_RAW);
        EXPECT_EQ(motion().GetGravityByTs(0, &gravity, true), -1);
        motion().Reset();
        EXPECT_FALSE(motion().GetLatestIndex(index));
    });
}

TEST_F(Histories, AttitudeAndGravityAreInterpolatedAndHeld) {
    serve([] {
        constexpr std::uint64_t start = 1ull << 40;
        _sQuaternion q;
        _sVector3d g;
        add_motion(start, {1, 0, 0, 0}, {0, 0, -1});
        EXPECT_EQ(motion().GetGravityByTs(start + 1, &g, true), -1); // one record predicts nothing
        add_motion(start + 100, {std::sqrt(0.5), 0, 0, std::sqrt(0.5)}, {1, 0, 0});

        // The second attitude is a quarter turn about z, so halfway is 45 degrees, with cos 22.5 =
        // 0.92388 and sin 22.5 = 0.38268. Gravity is blended linearly and not brought back to unit
        // length: a quarter of the way gives (0.25, 0, -0.75).
        ASSERT_EQ(motion().GetQuaternionByTs(start + 50, &q, false), 0);
        EXPECT_THAT((std::array{q.w, q.x, q.y, q.z}),
                    testing::Pointwise(testing::DoubleNear(1e-5), {0.92388, 0.0, 0.0, 0.38268}));
        ASSERT_EQ(motion().GetGravityByTs(start + 25, &g, false), 0);
        EXPECT_EQ(std::tuple(g.x, g.y, g.z), std::tuple(0.25f, 0, -0.75f));
        EXPECT_EQ(motion().GetGravityByTs(start + 101, &g, false), -1);
        // Prediction holds the last value and doesn't carry the change on.
        ASSERT_EQ(motion().GetGravityByTs(start + 101, &g, true), 0);
        EXPECT_EQ(g.x, 1);
    });
}

TEST_F(Histories, ProximityStatesAreKeptByTypeAndAnEmptyHistoryLeavesTheLockFree) {
    serve([] {
        sQuentiState state = {};
        EXPECT_EQ(motion().GetLatestQuentiState(&state, QUENTI_MESSAGE_TYPE_REPORT), -1);
        // Runs as a second task, which would block if the failed read above had kept the lock. The
        // second state repeats the first one's 5 and is refused; under the other type it is
        // accepted, so the types end up with 1 and 2.
        const auto other_task = [] {
            sQuentiState it = {5, 1, {}, QUENTI_MESSAGE_TYPE_REPORT, 0, {}};
            EXPECT_EQ(motion().AddQuentiState(&it), 0);
            it.proximity = 2;
            EXPECT_EQ(motion().AddQuentiState(&it), -1);
            it.type = QUENTI_MESSAGE_TYPE_DETECTION_MODE;
            EXPECT_EQ(motion().AddQuentiState(&it), 0);
            CTaskPool::Instance()->Terminate(0);
        };
        CTaskPool::Instance()->Spawn("OTHER", 60, 4096, other_task, nullptr, true);
        // Lets the other task add its states before they are read.
        pellum::port::sleep(1);
        for (const auto type : {QUENTI_MESSAGE_TYPE_REPORT, QUENTI_MESSAGE_TYPE_DETECTION_MODE}) {
            EXPECT_EQ(motion().GetLatestQuentiState(&state, type), 0);
            EXPECT_EQ(state.proximity, 1 + type);
        }
    });
}

TEST_F(Histories, RegionsAreKeptByKindAndChannel) {
    serve([] {
        CROIService& regions = *CROIService::instance;
        _sROIInfoNode node = {}, out;
        node.ch = 1;
        node.numWindows = 1000;
        for (node.timeStamp = 1; node.timeStamp <= 40; ++node.timeStamp)
            ASSERT_EQ(regions.AddROI(eROIIndex_Face, &node), 0);
        // The loop left the stamp at 41, so it is set back to 40 to make a duplicate.
        node.timeStamp = 40;
        EXPECT_EQ(regions.AddROI(eROIIndex_Face, &node), -1);
        // 40 records with 29 readable leave 11 to 39. The failed reads of 40 and 41 don't touch
        // out, which still holds the last record, its 1000 windows cut to 16.
        for (std::uint64_t n = 0; n < 42; ++n)
            EXPECT_EQ(regions.GetByIndex(eROIIndex_Face, n, &out, 1, false),
                      n >= 11 && n < 40 ? 0 : -1);
        EXPECT_EQ(std::pair(out.timeStamp, out.numWindows), std::pair(40ul, 16u));
        EXPECT_EQ(regions.GetByIndex(eROIIndex_Face, 39, &out, 1, true), -1);
        EXPECT_EQ(regions.GetLatest(eROIIndex_KVZ, &out, 1), -1);

        node.ch = 2;
        regions.AddROI(eROIIndex_Face, &node);
        regions.ResetROIByChannel(1);
        EXPECT_EQ(regions.GetLatest(eROIIndex_Face, &out, 1), -1);
        std::uint64_t low, high;
        bool later = true;
        // Channel 2 keeps its record through the reset of channel 1. Unlike with motion data, one
        // record is enough to predict here.
        EXPECT_EQ(regions.GetIndexByTs(eROIIndex_Face, 41, low, high, later, 2), 0);
        EXPECT_TRUE(later);
    });
}

} // namespace
