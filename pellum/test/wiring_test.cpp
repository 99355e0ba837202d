/*
 * Drives a wiring log with made-up addresses and checks the flags that it returns, without mapping
 * anything itself. Log shortens the calls, and a test's steps share its one instance, so their
 * order matters: what a call returns depends on the regions entered before it. The last test
 * enters sequences that contradict each other and looks at the stop and its report.
 */
#include "pellum/hardware/CMMULogger.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using pellum::test::run;
using pellum::test::stop_of;
namespace kind = pellum::wire_kind;

namespace {

constexpr std::size_t page = 16384;
constexpr std::uint64_t block = 0x20000000;

struct Log {
    CMMULogger log{true, page};
    unsigned wire(std::uint64_t address, std::size_t length, std::size_t what = 0) {
        return log.LogEnter(LOG_OPERATION_WIRED, address, address, length, what, 1);
    }
    unsigned unwire(std::uint64_t address, std::size_t length, std::size_t what = 0) {
        return log.LogEnter(LOG_OPERATION_UNWIRED, address, 0, length, what, 1);
    }
};

constexpr unsigned same = CMMULogger::same, inside = CMMULogger::inside;

} // namespace

TEST(Wiring, RegionsStayUntilTheirLastUserGoes) {
    run([] {
        Log it;
        EXPECT_EQ(it.wire(block, 100), 0u);
        EXPECT_EQ(it.wire(block, 100), same);
        // The flag `same` has two senses: on wiring, an equal region was there already; on
        // unwiring, the last user has gone. Two wirings therefore need two unwirings, and the
        // first of these returns 0.
        EXPECT_EQ(it.unwire(block, 100), 0u);
        EXPECT_EQ(it.unwire(block, 100), same);
    });
}

TEST(Wiring, BlocksKeepThePagesOfRegionsInside) {
    run([] {
        Log it;
        EXPECT_EQ(it.wire(block, 4 * page, kind::top), 0u);
        EXPECT_EQ(it.log.BaseRegionLength(block), 4 * page);
        EXPECT_EQ(it.wire(block + 100, 100), inside);
        EXPECT_EQ(it.unwire(block + 100, 100) & same, 0u);
        EXPECT_EQ(it.wire(block, 4 * page), same); // a region as large as its block
        // The equal region was a further user of the block's range, so its end doesn't yet give
        // `same`; the end of the block itself does.
        EXPECT_EQ(it.unwire(block, 4 * page) & same, 0u);
        EXPECT_EQ(it.unwire(block, 4 * page, kind::top), same);
    });
}

TEST(Wiring, NeighboursShareAPage) {
    run([] {
        Log it;
        it.wire(block, page + 100);
        // The first region ends at byte 100 of the second page and this one starts there, so both
        // need that page.
        EXPECT_EQ(it.wire(block + page + 100, page), unsigned{CMMULogger::first_shared});
        EXPECT_EQ(it.unwire(block, page + 100), same | CMMULogger::last_shared);
        // Whoever ends with a page shares none with what begins in the next one.
        it.wire(block, page);
        EXPECT_EQ(it.unwire(block, page), same);
    });
}

TEST(Wiring, ContradictionsStopWithAReport) {
    const struct {
        void (*what)(Log& it);
        const char* text;
        const char* report;
    } cases[] = {
        {[](Log& it) {
             // The region starts 100 bytes, or 0x64, into the block at 0x20000000, which gives the
             // address in the report. The block can't go while it holds a region.
             it.wire(block, page, kind::top);
             it.wire(block + 100, 100);
             it.unwire(block, page, kind::top);
         },
         "!pEntry->child", "vir = 0x20000064"},
        {[](Log& it) {
             // Bytes 0 to 199 and 100 to 299 overlap, but neither region contains the other.
             it.wire(block, 200);
             it.wire(block + 100, 200);
         },
         "0", "rc: 32768, virtualAddr"},
        {[](Log& it) {
             it.wire(block + 100, 100);
             it.wire(block, page, kind::top);
         },
         "0", "rc: 4, virtualAddr"},
        {[](Log& it) { it.unwire(block, 100); }, "0", "CMMU_LOGGER_PELLUM_ASSERT"},
        {[](Log& it) {
             // The bound is inclusive, so this wires 2049 different pages.
             for (std::size_t i = 0; i <= 2048; ++i)
                 it.wire(block + i * page, page);
         },
         "0", "Last 2048 operations"},
    };
    for (const auto& it : cases) {
        EXPECT_EQ(stop_of([&] {
                      // A new Log for each case keeps the regions of a stopped one out of the
                      // next.
                      Log log;
                      it.what(log);
                  }),
                  it.text);
        EXPECT_THAT(pellum::test::log(), testing::HasSubstr(it.report));
    }
}
