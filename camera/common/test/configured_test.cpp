// What needs a system configurator: its table of the memory cache, and its clocks.

#include "camera/common/CTimeProfiler.h"
#include "camera/common/EventLogger.h"
#include "camera/common/SysUtil.h"
#include "camera/common/test/client.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/objects/CRoot.h"
#include "pellum/tasks/CTaskPool.h"

#include <gmock/gmock.h>

namespace {

namespace port = pellum::port;
using camera::test::Client;
using testing::HasSubstr;

// Runs test bodies as firmware on a rig with a served host while a system configurator exists, and
// compares the shares of the memory cache and the output of two time recorders with exact values.
// A test hands its body to configured(), which builds the configurator, waits for the power
// supply, empties the log and only then runs the body. The body drives a client or a recorder and
// takes the log piece by piece with take_log(), or the test looks through what is left of it after
// run().
struct Configured : camera::test::Served {
    Configured() { offer.platform = 0x26; }
    // The body is copied into the returned function, so it may be a temporary. The configurator
    // lives only as long as that function runs, so share() belongs inside the body.
    std::function<void()> configured(const std::function<void()>& body) {
        return [this, body] {
            CSystemConfigurator configurator("SysConfigurator", CRoot::Instance(), false);
            CPowerSupply::Instance()->WaitHWReady();
            take_log();
            body();
        };
    }
    std::string take_log() {
        // Gives other tasks a few ticks to write their lines; the exchange then empties the log,
        // so that the next call returns only what came after this one.
        port::sleep(5);
        return std::exchange(log, "");
    }
    static const sMCacheInfo& share(std::uint32_t stream) {
        return CSystemConfigurator::Instance()->MCacheTable()[stream];
    }
};

TEST_F(Configured, TheMemoryCacheIsSharedOutAsTheHostSays) {
    server.cache_left = 0x1000;
    run(configured([] {
        // The client is disabled, yet its cache requests still reach the host.
        Client client(0);
        client.MCacheRequest(1, 0xc00);
        EXPECT_EQ(share(1), (sMCacheInfo{0xc00, 3, {35, 36, 37}, true}));
        // 0x1000 less the 0xc00 of stream 1 leaves 0x400, so half of the request is granted, and
        // the share still counts as valid.
        client.MCacheRequest(0, 0x800);
        EXPECT_EQ(share(0), (sMCacheInfo{0x400, 1, {32}, true}));
        // Nothing is left, so even a size of 1 gets zero and the entry becomes invalid. An update
        // from nothing ends the same way.
        client.MCacheRequest(4, 1);
        EXPECT_EQ(share(4), (sMCacheInfo{0, 1, {}, false}));
        client.MCacheUpdate(2, 1);
        EXPECT_EQ(share(2), (sMCacheInfo{0, 1, {}, false}));
        // Gives 0xc00 back to the host and swaps the identifiers 35 to 37 for 10 to 12.
        client.MCacheRelease(1);
        EXPECT_EQ(share(1), (sMCacheInfo{0, 3, {10, 11, 12}, false}));
        // Stream 0 holds 0x400 and 0xc00 is free again, which makes 0x1000 of the 0x2000 asked
        // for. The count and the identifier stay as they were at 0x400: they don't follow the
        // size.
        client.MCacheUpdate(0, 0x2000);
        EXPECT_EQ(share(0), (sMCacheInfo{0x1000, 1, {32}, true}));
    }));
    for (const char* line :
         {"RPCDaemon MCache Driver returned size 0x400 less than requested size 0x800\n",
          "returned size ZERO, MCacheRequest failed!\n",
          "returned size ZERO, MCacheUpdate failed!\n",
          "returned size 0x1000 less than updated size 0x2000\n"})
        EXPECT_THAT(log, HasSubstr(line));
}

TEST_F(Configured, AFileCanWaitBehindARequestForTheCache) {
    run(configured([&] {
        Client client;
        // The entry is a plain function pointer, so the lambdas below can't capture the client and
        // go through CRPCClient::instance.
        const auto spawn = [](void (*entry)()) {
            return CTaskPool::Instance()->Spawn("ASKS", 40, 1024, entry, nullptr, true);
        };
        server.stall(true);
        spawn([] { CRPCClient::instance->MCacheRequest(0, 64); });
        // Lets the cache request go out first, so that the file finds it still unanswered.
        port::sleep(1);
        spawn([] { CRPCClient::instance->FileWrite("file", 4, "text", 4, false); });
        server.stall(false);
        port::sleep(2);
        EXPECT_TRUE(share(0).valid);
        EXPECT_EQ(server.files["file"].size(), 4u);
    }));
}

TEST_F(Configured, TheTimeProfilerKeepsTheNewest) {
    run(configured([&] {
        EXPECT_EQ(IspTimestampFrequency(), 6'000'000u);
        // The 3 ticks over half a second are half a microsecond and must not show: 0.5000005 would
        // differ from 0.5f even in single precision.
        EXPECT_EQ(ClockToSecondConvert(3'000'003), 0.5f);
        CTimeProfiler profiler("TimeProfiler", nullptr, 4);
        profiler.Profiling("too early", 1);
        profiler.ProfilingBegin();
        profiler.Profiling("a", 1);
        profiler.Profiling("b", 0u - 1200);
        // Moves the start to the next slot, 2, without clearing the slots before it.
        profiler.ProfilingBegin();
        profiler.Profiling("c", 0u - 600);
        profiler.Profiling(std::string(100, 'd').c_str(), 0);
        // With four slots, a to d fill 0 to 3 and e goes round to slot 0, over a.
        profiler.Profiling("e", 6'000'000);
        profiler.ProfilingEnd();
        profiler.Profiling("too late", 1);
        profiler.Show();
        const std::string shown = take_log();
        EXPECT_THAT(shown, testing::StartsWith("  Profiling: start #2 (0xfffffda8) end #1 (0x"));
        // At 6 ticks a microsecond, c lies 600 ticks behind b, which gives its delta of 100 us
        // although b came before the start. From c to d the counter runs over and the difference
        // is still 600. For e it is 6'000'600 ticks from the start, thus 1000100 us.
        EXPECT_EQ(shown.substr(shown.find("EVT")),
                  "EVT#2: c @ 0xfffffda8, (715.827820), diff: 0 us, delta: 100 us\n"
                  "EVT#3: " +
                      std::string(63, 'd') +
                      " @ 0, (0.000000), diff: 100 us, delta: 100 us\n"
                      "EVT#0: e @ 0x5b8d80, (1.000000), diff: 1000100 us, delta: 1000000 us\n");
    }));
}

TEST_F(Configured, AnEventLoggerReportsItsLatestPages) {
    run(configured([&] {
        CObject owner("AE", nullptr);
        EventLogger logger("Frames", &owner, 2, 4, true);
        const auto frame = [&](std::uint32_t id, std::uint32_t start, std::uint32_t length) {
            logger.Record(id, 0, "IN", start * 6);
            logger.Record(id, 1, "OUT", (start + length) * 6);
            // A second record of the same event in a page changes nothing: the reports keep the
            // first time.
            logger.Record(id, 1, "OUT", 0);
        };
        logger.Stop();
        logger.Start();
        logger.Report();
        frame(1, 0u - 100, 900); // the time code runs over
        // Starting again only logs a line; the page of frame 1 is still there to report.
        logger.Start();
        logger.Report();
        EXPECT_THAT(take_log(),
                    testing::MatchesRegex("Frames is not started yet\nFrames started\n"
                                          "No event is recorded yet!\n\nFrames is already started\n"
                                          "pageId=0x1 IN @[0-9]+ us, inFrmDelta=0 us\n"
                                          "\t OUT @800 us delta=900 us, diff=900 us\n"));
        for (std::uint32_t id = 2; id <= 5; ++id)
            frame(id, id * 1000, id * 100);
        // Of five frames the four latest are shown, but the count and the worst time still include
        // frame 1 with its 900 us. The newest page has no procTime yet and stays out of the
        // average: (200 + 300 + 400) / 3 = 300.
        EventLogger::ReportAll();
        EXPECT_EQ(
            take_log(),
            "\n::ReportStart Frames (AE):\n"
            "pageId=0x2 IN @2000 us procTime=200 us, inFrmDelta=0 us, outFrmDelta=0 us\n"
            "\t OUT @2200 us delta=200 us, diff=200 us\n"
            "pageId=0x3 IN @3000 us procTime=300 us, inFrmDelta=1000 us, outFrmDelta=1100 us\n"
            "\t OUT @3300 us delta=300 us, diff=300 us\n"
            "pageId=0x4 IN @4000 us procTime=400 us, inFrmDelta=1000 us, outFrmDelta=1100 us\n"
            "\t OUT @4400 us delta=400 us, diff=400 us\n"
            "pageId=0x5 IN @5000 us, inFrmDelta=1000 us\n"
            "\t OUT @5500 us delta=500 us, diff=500 us\n"
            "::ReportEnd Processing Time Stat: 5 Recvd, AveProcTime=300 us, "
            "AveOutFrmDelta=1100 us, WorstProcTime=900 us\n\n");
        // Nothing is recorded after ReportAll, and the pages it showed don't come up again.
        logger.Pause();
        logger.Resume();
        logger.Report();
        EXPECT_EQ(take_log(), "Frames Paused\nFrames Resumed\nNo event is recorded yet!\n\n");
    }));
}

} // namespace
