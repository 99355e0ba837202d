// Who goes first, and how the data masters share the GPU.

#include "graphics/test/work.h"
#include "graphics/work/arbitration.h"
#include "graphics/work/preemption.h"
#include "graphics/work/queues.h"

namespace graphics_test {
namespace {

using testing::ElementsAre;

// Calls the scheduler's functions directly on the tables of one data master. No work runs here:
// the tests put channels and queues into the state they need and look at the resulting order.
struct Priority : Work {
    static constexpr DataMaster kind = DataMaster::pixel;
    static wire::PriorityTable& table() { return priorities(kind); }

    /// With work in these queues.
    wire::Channel& open(std::uint32_t priority_class, std::initializer_list<std::uint32_t> queues) {
        auto& channel = make<wire::Channel>();
        channel.priority_class = priority_class;
        // Each opened channel gets a group of its own, from 1 upwards. A test that needs two
        // channels in one group has to assign it.
        channel.group = ++groups;
        // The channel must have its place in the table before queues are added to it. With an
        // empty list it stays there without work.
        kqoPriorityInsert(table(), channel);
        for (const std::uint32_t queue : queues) {
            scheduler(kind).queue_priority[queue] =
                kqoPriorityAddQueue(table(), channel, kind, queue);
            // Links the queue back to its channel, for code that starts from a queue number and
            // needs the channel's class.
            queue_table(kind).entries[queue].work.channel.address = address(&channel);
            make_for(channel.ring);
            count_submission(table(), channel);
        }
        return channel;
    }
    // Makes slot 0 the one active slot, with this queue in it. Whatever was active before is
    // forgotten.
    static void let_run(std::uint32_t queue) {
        scheduler(kind).active_slots = 1;
        scheduler(kind).queue_of_slot[0] = queue;
    }
    /// The queues that are taken, as the scheduler would choose them.
    static std::vector<std::uint32_t> order() {
        std::vector<std::uint32_t> queues;
        // A clear bit in available_queues means a taken queue. Busy entries are added because a
        // partial render may hold one that the table doesn't know of.
        for (const std::uint32_t queue :
             members(~table().available_queues | queue_table(kind).busy_entries))
            queues.push_back(queue);
        // The lowest number goes first. Equal numbers would come out in no certain order.
        std::ranges::sort(queues, {},
                          [](auto queue) { return scheduler(kind).queue_priority[queue]; });
        return queues;
    }
    std::uint32_t groups = 0;
};

TEST_F(Priority, QueuesLeaveInTheirOrderAndTheChannelKeepsItsCost) {
    run([&] {
        wire::Channel& channel = open(1, {12, 3, 9});
        // The average is the time divided by the 2 passed as the last argument, so 10 gives 5. The
        // cost ends at 1023, the most that its ten bits hold.
        for (const auto& [microseconds, cost] : {std::pair(10, 1u), {40, 3u}, {20'000, 1023u}}) {
            kqoPriorityCharge(table(), kind, microseconds, channel, 2);
            EXPECT_EQ(channel.saved_cost, cost);
            EXPECT_EQ(channel.last_average, microseconds / 2u);
        }
        kqoPriorityRetire(table(), channel, 1);
        // Queue 12 was added first and leaves first, so it is the order of adding that counts and
        // not the queue's number.
        EXPECT_THAT(order(), ElementsAre(3, 9));
        // Each class has a byte for its count: two queues left in class 1 give 2 << 8.
        EXPECT_EQ(table().in_flight_classes, 0x200u);
        kqoPriorityRetire(table(), channel, 2);
        EXPECT_EQ(table().free_positions, ~0u);
        // The value of a free entry is greater than that of any channel here. Class 1 at full cost
        // has just 0x7ff, so free entries sort to the end.
        EXPECT_EQ(table().entries[0], 0x4003ffu);
        // A position beyond the table's 32 places marks a channel that isn't in it.
        EXPECT_EQ(channel.position, 33u);

        kqoPriorityInsert(table(), channel);
        // The cost was kept in the channel and comes back with it: class 1 above bit 10, 1023
        // below.
        EXPECT_EQ(table().entries[0], 1023u | 1 << 10);
        kqoPriorityRetire(table(), channel, 0);
        table().ticks = 64;
        kqoPriorityTick(table(), kind);
        kqoPriorityInsert(table(), channel);
        EXPECT_EQ(table().entries[0], 1u << 10) << "that was long ago";
    });
}

TEST_F(Priority, AFullTableSortsAndMakesRoomForAnotherChannel) {
    run([&] {
        std::vector<wire::Channel*> channels;
        for (std::uint32_t i = 0; i < 32; ++i) {
            // The classes run 0, 3, 2, 1 and so on, eight channels in each. As 11 and 32 have no
            // common factor, the times 0 to 3100 occur once each, so no two channels tie and the
            // expected order is unique.
            channels.push_back(&open(i * 7 % 4, {}));
            kqoPriorityCharge(table(), kind, i * 11 % 32 * 100, *channels.back(), 1);
        }
        kqoPrioritySort(table());
        std::ranges::sort(channels, {},
                          [](auto* each) { return class_of(*each) << 10 | each->saved_cost; });
        for (std::uint32_t place = 0; place < 32; ++place)
            EXPECT_EQ(place_of(table(), *channels[place]), place);

        // Gives work to the first channel in the order, so that the second is the first one
        // without any.
        kqoPriorityAddQueue(table(), *channels[0], kind, 5);
        // All 32 places are taken, so a channel without queued work has to leave for the newcomer.
        const wire::Channel& newcomer = open(0, {});
        EXPECT_LT(place_of(table(), newcomer), 32u);
        EXPECT_EQ(place_of(table(), *channels[0]), 0u) << "it has work in a queue";
        EXPECT_EQ(place_of(table(), *channels[1]), 32u);
        kqoPriorityAddQueue(table(), *channels[1], kind, 6);
        EXPECT_LT(place_of(table(), *channels[1]), 32u) << "now it has, too";
    });
}

TEST_F(Priority, OnlyAMoreUrgentClassPreempts) {
    run([&] {
        open(2, {0});
        let_run(0);
        open(2, {1});
        // Class 0 would be urgent enough, but this channel has no queue and so nothing to preempt
        // for.
        open(0, {});
        EXPECT_FALSE(kqoPreemptCheck(table(), kind));
        open(1, {2});
        EXPECT_TRUE(kqoPreemptCheck(table(), kind));
        EXPECT_FALSE(scheduler(kind).hold_new_work);
    });
}

TEST_F(Priority, AChannelIsPushedBehindOthersOfItsClass) {
    run([&] {
        open(2, {0});
        // This channel has no cost and would lead its class. Being pushed must outweigh that, and
        // its queues 1 and 5 must keep their order.
        wire::Channel& pushed = open(1, {1, 5});
        kqoPriorityCharge(table(), kind, 32, open(1, {2}), 1);
        kqoPriorityCharge(table(), kind, 64, open(1, {3}), 1);
        open(0, {4});
        kqoPrioritySort(table());
        kqoResequenceQueues(table(), kind, &pushed);
        EXPECT_THAT(order(), ElementsAre(4, 2, 3, 1, 5, 0));
    });
}

TEST_F(Priority, APartialRenderIsNumberedWithItsChannel) {
    run([&] {
        const auto render_early = [](const wire::Channel& channel, std::uint32_t queue) {
            queue_table(kind).entries[queue].work.channel.address = address(&channel);
            queue_table(kind).busy_entries |= 1u << queue;
            // 1000 is just a number to begin with. The resequencing has to replace it by one next
            // to the channel's own queues.
            set_order(kind, queue, queue_order(class_of(channel), 1000));
        };
        wire::Channel& pushed = open(1, {0});
        render_early(open(1, {1}), 8);
        render_early(open(1, {}), 9);
        kqoResequenceQueues(table(), kind, &pushed);
        open(1, {2});
        // 8 comes right behind queue 1 of the same channel, 9 stands for a channel without queues,
        // and 0 is pushed behind both. Queue 2 was opened after the resequencing and goes last.
        EXPECT_THAT(order(), ElementsAre(1, 8, 9, 0, 2));
    });
}

TEST_F(Priority, TurnsAreTakenWhenCostsAndGroupsDiffer) {
    run([&] {
        wire::Channel &running = open(1, {0}), &waiting = open(1, {1});
        let_run(0);
        const auto tick = [] {
            table().ticks = 24;
            kqoPriorityTick(table(), kind);
            return order();
        };
        // This is 21 units of 16 microseconds. The groups still differ here, so it is the cost
        // alone that is too small for a change of turns.
        kqoPriorityCharge(table(), kind, 21 * 16, running, 1);
        EXPECT_THAT(tick(), ElementsAre(0, 1));
        kqoPriorityCharge(table(), kind, 16, running, 1);
        // Now the cost is enough, but a channel doesn't give way to one of its own group. With
        // group 77 the same cost leads to the change.
        waiting.group = running.group;
        EXPECT_THAT(tick(), ElementsAre(0, 1));
        waiting.group = 77;
        EXPECT_THAT(tick(), ElementsAre(1, 0));
    });
}

TEST_F(Priority, TheOrderOutlastsTheEndOfTheSequenceNumbers) {
    run([&] {
        // Four short of 1 << 30, so the count has to start again around these four queues. Queues
        // with new small numbers must still not pass those numbered before.
        table().sequence = 0x3ffffffc;
        open(3, {7, 5, 3, 1});
        EXPECT_THAT(order(), ElementsAre(7, 5, 3, 1));
        EXPECT_LT(table().sequence, 16u);
    });
}

TEST_F(Priority, SharesGoByClass) {
    run([&] {
        struct Case {
            std::uint32_t active[3], shares[3];
        };
        // Each active value has a byte per class. Masters that have work in the most urgent class
        // present divide 16 shares, and the others get none. In the second case class 1 is on two
        // masters, which get 8 each; the odd share of the third goes to the middle one.
        const Case cases[] = {
            {{0, 0, 1 << 24}, {0, 0, 16}},
            {{0x100, 0x10100, 0}, {8, 8, 0}},
            {{0x100, 0x100, 0x100}, {5, 6, 5}},
            {{0x100, 0x10000, 0x10000}, {16, 0, 0}},
            {{0, 0, 0}, {16, 0, 0}}, // as they were
        };
        // Set once, before the loop, to show that updates keep this bit. The last case also relies
        // on what the case before it has left in the register.
        write(gpu::shares, 1u << 30);
        for (const auto& [active, shares] : cases) {
            for (const DataMaster each : all_data_masters)
                priorities(each).in_flight_classes = active[index_of(each)];
            kqoUpdateArbitration();
            // Each share has five bits, since 16 doesn't fit in four. Shares of 5, 6 and 5 give
            // 0x14c5 in the low bits.
            EXPECT_EQ(read(gpu::shares),
                      1 << 30 | 1 << 26 | shares[0] << 10 | shares[1] << 5 | shares[2]);
        }
    });
}

} // namespace
} // namespace graphics_test
