/*
 * Exercises the mailbox from both ends through its registers, with a recording line behind each
 * event. The cases cover the order and count of entries, the masked levels, the errors that stay,
 * and accesses that end the run. Offsets and bits are spelled out here as numbers, so a wrong
 * constant in the model would show.
 */
#include "chip/devices/core/mailbox.h"

#include "chip/devices/core/test/line.h"

#include <gtest/gtest.h>

namespace {

using chip::Word128;

constexpr std::uint64_t events_mask_set = 0x100, events_mask_clear = 0x104, inbox = 0x108,
                        outbox = 0x10c;
constexpr std::uint64_t inbox_enqueue = 0x800, inbox_dequeue = 0x810;
constexpr std::uint64_t outbox_enqueue = 0x820, outbox_dequeue = 0x830;
constexpr std::uint32_t full = 1 << 16, empty = 1 << 17, overflow = 1 << 18, underflow = 1 << 19;

struct Mailbox : testing::Test {
    std::uint32_t read(std::uint64_t offset) {
        return static_cast<std::uint32_t>(mailbox.read(offset, 4));
    }

    struct Direction {
        Level data, room, overflow, underflow;
    };
    // These lines must come before the mailbox, which keeps references to them.
    Direction in, out;
    chip::Mailbox mailbox{{in.data, in.room, in.overflow, in.underflow},
                          {out.data, out.room, out.overflow, out.underflow}};
};

TEST_F(Mailbox, MovesEightEntriesEachWayAndTellsHowManyWait) {
    const std::pair<std::uint64_t, std::uint64_t> ways[] = {{inbox_enqueue, inbox_dequeue},
                                                            {outbox_enqueue, outbox_dequeue}};
    for (const auto& [enqueue, dequeue] : ways) {
        const std::uint64_t control = enqueue == inbox_enqueue ? inbox : outbox;
        EXPECT_EQ(read(control), empty);
        for (std::uint64_t i = 0; i < 8; ++i) {
            EXPECT_EQ(read(control) & full, 0u);
            // The number in the top byte tells the entries apart, so a wrong order would show when
            // they are read back.
            mailbox.write128(enqueue, {i << 56 | 5, 6});
        }
        EXPECT_EQ(read(control), full);
        for (std::uint64_t i = 0; i < 8; ++i)
            EXPECT_EQ(mailbox.read128(dequeue), (Word128{i << 56 | 5, (7 - i) << 53 | 6}));
        EXPECT_EQ(read(control), empty);
    }
}

TEST_F(Mailbox, ReportsDataAndRoomWhileTheyLastAndAreNotMasked) {
    mailbox.write128(inbox_enqueue, {});
    // An entry waits and the outbox has room, yet both lines are down because the masks start set.
    EXPECT_FALSE(in.data.raised);
    EXPECT_FALSE(out.room.raised);
    // Bit 4 masks the inbox's data and bit 8 the outbox's room. Lifting them raises the lines at
    // once, without a new entry.
    mailbox.write(events_mask_clear, 4, 1 << 4 | 1 << 8);
    EXPECT_TRUE(in.data.raised);
    EXPECT_TRUE(out.room.raised);
    mailbox.write(events_mask_set, 4, 1 << 8);
    EXPECT_FALSE(out.room.raised);
    // Taking the only entry lowers the line, though its mask is still clear.
    mailbox.read128(inbox_dequeue);
    EXPECT_FALSE(in.data.raised);
}

TEST_F(Mailbox, KeepsErrorsAndLosesTheEntry) {
    // The ninth entry finds the queue full and is dropped. The oldest stays in front, so the next
    // read gives 0.
    for (std::uint64_t i = 0; i < 9; ++i)
        mailbox.write128(outbox_enqueue, {i, 0});
    EXPECT_EQ(read(outbox), full | overflow);
    EXPECT_TRUE(out.overflow.raised);
    EXPECT_EQ(mailbox.read128(outbox_dequeue).low, 0u);

    EXPECT_EQ(mailbox.read128(inbox_dequeue), Word128{});
    EXPECT_EQ(read(inbox), empty | underflow);
    EXPECT_TRUE(in.underflow.raised);
    // Writing zero is enough to clear the error; the empty bit remains, as it follows from the
    // count.
    mailbox.write(inbox, 4, 0);
    EXPECT_EQ(read(inbox), empty);
    EXPECT_FALSE(in.underflow.raised);
}

TEST_F(Mailbox, RefusesHalfAnEntry) {
    // Entries leave only through read128, so even a read of 8 bytes is refused.
    EXPECT_DEATH(mailbox.read(inbox_dequeue, 8), "as a whole");
    EXPECT_DEATH(mailbox.write128(inbox_dequeue, {}), "no entry can be written");
}

} // namespace
