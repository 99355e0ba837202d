// Rings that the host reads, or doesn't.

#include "graphics/core/reports.h"
#include "graphics/test/host.h"

#include <cstring>

namespace graphics_test {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

struct Reports : Inside {
    Reports() {
        // Puts empty listeners in the place of the host's, so that nobody empties the rings while
        // a test looks at them. A test that assigns its own set_up replaces this one.
        set_up = [](Graphics& board) { board.host.listeners = {{}, {}, {}, {}}; };
    }
    static wire::RingControl& control(const auto& ring) { return *ring.control; }
    // Copies bytes because some 64-bit fields lie at offsets, such as 28, that aren't multiples of
    // eight. The size may be at most 8; the bytes above a shorter field stay zero.
    template <typename Record>
    static std::uint64_t word_at(const Record& record, std::size_t offset, std::size_t size) {
        std::uint64_t value = 0;
        std::memcpy(&value, reinterpret_cast<const std::byte*>(&record) + offset, size);
        return value;
    }
};

TEST_F(Reports, StatisticsHaveTheirFieldsWhereTheHostLooks) {
    run([] {
        kqoStatsAdd(Statistics::energy, 7);
        kqoStatsAdd(Statistics::utilisation, 1, 2, 3, 4, 5);
        const auto* const records = kqoInitRecord->statistics.records.get();
        EXPECT_EQ(word_at(records[0], 28, 8), 7u);
        EXPECT_EQ(records[1].type, 4u);
        // The last argument, 5, comes first in the record and takes eight bytes. The other four
        // follow from offset 12 in four bytes each.
        EXPECT_EQ(word_at(records[1], 4, 8), 5u);
        for (std::uint32_t i = 0; i < 4; ++i)
            EXPECT_EQ(word_at(records[1], 12 + 4 * i, 4), i + 1);
    });
}

TEST_F(Reports, AFullRingTellsTheHostOnceAndDropsTheRest) {
    run([] {
        wire::RingControl& ring = control(kqoInitRecord->statistics);
        for (int i = 0; i < 260; ++i)
            kqoStatsAdd(Statistics::energy, i);
        // One of the 256 places stays empty, as a full ring would otherwise look like an empty
        // one. So 255 of the 260 records fit and five are dropped.
        EXPECT_EQ(ring.write, 255u);
        ring.read = 100;
        kqoStatsAdd(Statistics::energy, 1);
        // The record went to place 255, the last one, and the index wrapped round.
        EXPECT_EQ(ring.write, 0u);
    });
    // One warning for five dropped records.
    EXPECT_THAT(graphics->log(),
                ElementsAre(StartsWith("WARNING: Waiting for space to add statistics!")));
    // At the low water mark, five times in vain, and with the warning.
    EXPECT_EQ(graphics->host.notifications(), 7u);
}

TEST_F(Reports, ARefusedNotificationIsRepeated) {
    run([] {
        // Eight entries are all that the mailbox holds, and the host doesn't read now.
        for (int i = 0; i < 9; ++i)
            notify_host();
        wire::RingControl& ring = control(kqoInitRecord->statistics);
        // With the reader at 100 and the writer at 60, 39 places are left, few enough for the host
        // to be told.
        ring.read = 100;
        ring.write = 60;
        kqoStatsAdd(Statistics::energy, 1);
        // Lets time pass before the next record, so that the refused notification can be tried
        // again.
        const std::uint64_t end = firmware_time() + 24000;
        while (firmware_time() < end)
            arch::relax();
        kqoStatsAdd(Statistics::energy, 2);
        kqoStatsAdd(Statistics::energy, 3);
    });
    graphics->run_for(100);
    // The eight that fitted, and one from the statistics. The third record must not add another.
    EXPECT_EQ(graphics->host.notifications(), 9u);
}

TEST_F(Reports, OnlyWantedTracesAreWritten) {
    set_up = [](Graphics& host) { host.area->options.trace_categories = 1 << 2; };
    run([] {
        trace(TraceCode::progress_check_begins, 1);
        trace(TraceCode::guard_time_begins, 1, 2, 3);
        const auto& [ring, records] = kqoInitRecord->trace;
        // Of the two traces just the second is in the wanted category, and the first takes no
        // place in the ring.
        ASSERT_EQ(ring->write, 1u);
        EXPECT_EQ(records[0].kind, 5u);
        EXPECT_EQ(records[0].code, 1u << 24 | 0x203) << "from the background thread";
        EXPECT_EQ(records[0].values[2], 3u);
        // Values that weren't given are written as zero, not left over from an earlier record.
        EXPECT_EQ(records[0].values[3], 0u);
    });
}

TEST_F(Reports, DroppedTracesAreCounted) {
    run([] {
        wire::RingControl& ring = control(kqoInitRecord->trace);
        const auto* const records = kqoInitRecord->trace.records.get();
        const auto add = [](std::uint64_t value) {
            kqoTraceEvent(TraceCode::progress_check_begins, 0, {value});
        };
        for (std::uint64_t i = 0; i < 255; ++i)
            add(i);
        const std::uint64_t start = firmware_time();
        // The ring is full with 255 records, so this one waits for the host and is dropped in the
        // end.
        add(255);
        const std::uint64_t waited = firmware_time() - start;
        EXPECT_GE(waited, 264'000u);
        add(256);
        EXPECT_LT(firmware_time() - start - waited, 2400u) << "nobody waits twice";
        ring.read = 1;
        // The third record to be dropped, after 255 and 256.
        add(257);
        EXPECT_EQ(ring.write, 255u) << "one place is too little for the record and the report";
        ring.read = 2;
        add(258);
        // With two places free, record 258 goes to place 255 and the report of the loss to place
        // 0, which leaves the index at 1.
        EXPECT_EQ(ring.write, 1u);
        EXPECT_EQ(records[255].values[0], 258u);
        EXPECT_EQ(records[0].code & 0xffff, 0x11cu);
        // The report holds the number of dropped records: 255, 256 and 257.
        EXPECT_EQ(records[0].values[0], 3u);
    });
}

} // namespace
} // namespace graphics_test
