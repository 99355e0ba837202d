// From a channel's ring through the graph to the stamps, with streams that only wait for an event.

#include "graphics/recovery/pending_work.h"
#include "graphics/test/work.h"
#include "graphics/wire/stream.h"
#include "graphics/work/command_processor.h"
#include "graphics/work/scheduler.h"

namespace graphics_test {
namespace {

// Builds channels by hand and drives the firmware's queues step by step, so that a test can halt
// between two steps. open() connects the parts of a Line, and put(), add() and wait_for() fill its
// ring, of which the firmware learns only when announce() hands over the write position. work()
// then runs commands and stamp passes in turn until nothing moves. A command ends at once or on
// finish(), and the line's stamp shows how far its commands have been signalled in order.
struct Stamps : Work {
    static constexpr std::uint32_t ring_size = 400;
    struct Line {
        wire::Channel channel;
        wire::RingDescriptor ring;
        std::array<wire::Pointer<wire::Command>, ring_size> slots;
        std::array<wire::kqoStampEntry, wire::stamp_entry_count> entries;
        wire::StampList list;
        wire::u32 stamp;
        std::uint32_t row, submitted, written;
    };
    struct Job {
        alignas(16) wire::ContinuationCommand command;
        wire::StampItem item;
        std::array<std::uint32_t, 2> stream;
    };

    Line& open(std::uint32_t row) {
        Line& line = make<Line>();
        line.row = row;
        line.ring.size = ring_size;
        line.channel.ring.address = address(&line.ring);
        line.channel.slots.address = address(&line.slots);
        line.channel.stamp_entries.address = address(&line.entries);
        line.channel.stamp_list.address = address(&line.list);
        return line;
    }
    // Does not wrap: a test that passes the last slot sets written back itself. The ring gets the
    // record's address and no copy, so a command can still be changed after add() and before the
    // firmware reads it.
    static void put(Line& line, const void* record) {
        line.slots[line.written++].address = address(record);
    }

    /// It is done at once, unless it waits for finish().
    Job& add(Line& line, bool waits = false) {
        Job& job = make<Job>();
        job.stream = {waits ? wire::KQO_CMD_WAIT_EVENTS | 1u << gpu::interrupt::pixel_done << 6 : 0,
                      wire::end_of_stream};
        // With a target of 1 each command completes its own item, so its stamp is not held back
        // for others.
        job.item.target = 1;
        job.command.type = static_cast<std::uint32_t>(wire::CommandType::continuation);
        job.command.stream = address(&job.stream);
        job.command.stamp_item.address = address(&job.item);
        job.command.stamp.address = address(&line.stamp);
        job.command.stamp.value = ++line.submitted;
        job.command.stamp.row = line.row;
        put(line, &job.command);
        return job;
    }
    // Holds the command that is added to the line next, whose number is submitted + 1, so it has
    // to be called before that add(). It is met once the other line's stamp has reached the
    // target, also if it has gone beyond.
    wire::Barrier& wait_for(Line& line, const Line& other, std::uint32_t target) {
        auto& barrier = make<wire::Barrier>();
        barrier.type = static_cast<std::uint32_t>(wire::CommandType::barrier);
        barrier.stamp.address = address(&other.stamp);
        barrier.target = target;
        barrier.row = static_cast<std::uint8_t>(other.row);
        barrier.entry = static_cast<std::uint8_t>(line.submitted + 1);
        put(line, &barrier);
        return barrier;
    }

    // Takes records from the ring but runs none of them. The tests call it alone when several
    // channels have to be known before any work is done.
    static void announce(Line& line) {
        kqoPriorityInsert(priorities(DataMaster::pixel), line.channel);
        line.channel.write_position = line.written;
        line.channel.ring_busy = 1;
        kqoConsumeChannels(&line.channel, line.row, DataMaster::pixel);
    }
    // A pass can make new commands ready, and a command that ends can give the next pass something
    // to signal, so both repeat until a pass reports nothing more.
    static void work() {
        do
            kqoProcessCommand();
        while (run_stamp_passes());
    }
    static void kick(Line& line) {
        announce(line);
        work();
    }
    static void finish(std::uint32_t slot) {
        kqoGPUEvents |= 1u << (gpu::interrupt::pixel_done + slot);
        work();
    }
    /// Nothing is left that would keep the GPU on, and the host has its ring back.
    static void expect_rest(const Line& line) {
        EXPECT_EQ(line.ring.read_position, line.written);
        EXPECT_EQ(line.channel.in_table, 0u);
        EXPECT_EQ(line.list.head.address, 0u);
        // This does not ask about one line only, so other lines must have nothing left to do
        // either.
        EXPECT_FALSE(stamps_can_progress(7));
    }
};

TEST_F(Stamps, TheReadPositionWrapsBehindTheRingsLastSlot) {
    run([&] {
        Line& line = open(70);
        // The first command goes into slot 399, the last, and the second into slot 0. When the
        // first is done the host has to read position 0, not 400.
        line.ring.read_position = line.channel.read_position = line.written = ring_size - 1;
        add(line);
        line.written = 0;
        add(line, true); // else the idle channel hands its own position back
        kick(line);
        EXPECT_EQ(line.stamp, 1u);
        EXPECT_EQ(line.ring.read_position, 0u);
    });
}

TEST_F(Stamps, MoreWorkThanARowHoldsWaitsInTheRing) {
    run([&] {
        Line& line = open(70);
        for (int i = 0; i < 300; ++i)
            add(line);
        announce(line);
        // A row takes 127 commands at a time. The other 173 stay in the ring and follow as entries
        // become free.
        EXPECT_EQ(line.channel.read_position, 127u);
        work();
        EXPECT_EQ(line.stamp, 300u);
        expect_rest(line);
    });
    graphics->run_for(100);
    // Row 70 is bit 6 of the third word, as 70 = 2 * 32 + 6.
    EXPECT_EQ(graphics->events.back().stamps[2], 1u << 6);
}

TEST_F(Stamps, WorkThatEndsBeforeItsPredecessorIsSignalledWithIt) {
    run([&] {
        Line& line = open(1);
        add(line, true);
        add(line);
        kick(line);
        // The second command has ended, but the stamp may not pass over the first. It goes from 0
        // straight to 2 once finish() lets the first one end.
        EXPECT_EQ(line.entries[2].state, wire::kqoStampEntry::done);
        EXPECT_EQ(line.stamp, 0u);
        finish(0);
        EXPECT_EQ(line.stamp, 2u);
        expect_rest(line);
    });
}

TEST_F(Stamps, BarriersHoldWhicheverChannelComesFirst) {
    run([&] {
        Line &first = open(100), &second = open(3), &third = open(2);
        // The channels arrive in the reverse of the order in which they can run. The third needs
        // the second's stamp 1 and the first's stamp 2, and the second needs the first's stamp 1.
        // One finish() therefore frees only the second, and the third has to wait for another
        // command of the first.
        wait_for(third, second, 1);
        wait_for(third, first, 2);
        add(third);
        kick(third);
        wait_for(second, first, 1);
        add(second);
        kick(second);
        add(first, true);
        kick(first);
        EXPECT_EQ(second.stamp, 0u);
        finish(0);
        EXPECT_EQ(second.stamp, 1u);
        EXPECT_EQ(third.stamp, 0u) << "the second command hasn't even arrived";
        add(first, true);
        kick(first);
        EXPECT_EQ(third.stamp, 0u);
        finish(0);
        EXPECT_EQ(third.stamp, 1u);
        for (const Line* const line : {&first, &second, &third})
            expect_rest(*line);
    });
}

TEST_F(Stamps, WorkThatIsDoneButNotSignalledHoldsNobodyUp) {
    run([&] {
        Line &producer = open(1), &consumer = open(2);
        add(producer);
        announce(producer);
        // The steps of work() are taken singly here: the pass hands the command over, then it
        // runs, and no further pass signals it. So it is done while its stamp is still 0.
        run_stamp_passes();
        kqoProcessCommand();
        ASSERT_EQ(producer.stamp, 0u);
        wait_for(consumer, producer, 1);
        add(consumer);
        kick(consumer);
        EXPECT_EQ(consumer.stamp, 1u);
    });
}

/// Its vertex work has no memory, which only this render can give back.
TEST_F(Stamps, ARenderThatStartsEarlyWaitsForAllOtherWork) {
    run([&] {
        Line &vertex = open(1), &other = open(2);
        add(other, true);
        kick(other);
        const Job& geometry = add(vertex, true);
        kick(vertex);
        std::array<wire::RenderCommand*, 2> renders;
        for (const std::uint32_t is_polled : {0, 1}) {
            Line& line = open(3 + is_polled);
            // One render waits in the ordinary way and the other polls memory, so that both kinds
            // of barrier are tried.
            wait_for(line, vertex, 1).wait_for_hardware = is_polled;
            wait_for(line, other, 1);
            auto& render = *(renders[is_polled] = &make<wire::RenderCommand>());
            render.type = static_cast<std::uint32_t>(wire::CommandType::render);
            render.stream = address(&geometry.stream);
            // The render does not come from add(), so it has to take the next number itself. The
            // request below names it by that number, 1.
            render.stamp.value = ++line.submitted;
            render.stamp.row = line.row;
            put(line, &render);
            kick(line);
            // The request is about the barrier on the vertex row. The one on the other line must
            // still hold, so neither render has started before finish().
            request_partial_render(is_polled, {line.row, 1, vertex.row});
        }
        // One bit for each render: 0 means that none has started, 3 that both have.
        const auto started = [&] { return renders[0]->started + 2 * renders[1]->started; };
        work();
        EXPECT_EQ(started(), 0u);
        finish(0);
        EXPECT_EQ(started(), 3u);
    });
}

/// The table of channels has 32 places. The GPU must not go off for good before this one.
TEST_F(Stamps, AChannelThatHasLostItsPlaceIsStillWaitedFor) {
    run([&] {
        Line &waiting = open(1), &last = open(33);
        wait_for(waiting, last, 1);
        add(waiting);
        announce(waiting);
        // Together with the waiting channel these 31 fill all 32 places, so the next one to be
        // announced pushes it out.
        for (std::uint32_t row = 2; row < 33; ++row) {
            Line& other = open(row);
            add(other);
            announce(other);
        }
        add(last, true);
        announce(last);
        EXPECT_EQ(waiting.channel.in_table, 0u);
        work();
        // Not finish(), which would also run the passes. The command ends here but is not
        // signalled yet, and the waiting channel must count as pending work in just this state.
        kqoGPUEvents |= 1u << gpu::interrupt::pixel_done;
        kqoProcessCommand();
        free_all_stamps(); // all that happens before the GPU goes off
        EXPECT_TRUE(kqoWorkPending());
        work();
        EXPECT_EQ(waiting.stamp, 1u);
        EXPECT_FALSE(kqoWorkPending());
    });
}

TEST_F(Stamps, EveryBarrierOnMemoryIsLookedAtAgainAndAgain) {
    run([&] {
        Line &line = open(1), &other = open(2);
        // The highest target goes in first. With the stamp at 8, eight of the nine barriers are
        // met and only the first is not, so the firmware has to look again until the stamp is 9.
        for (std::uint32_t target = 9; target > 0; --target)
            wait_for(line, other, target).wait_for_hardware = 1;
        kick(line);
        EXPECT_EQ(line.ring.read_position, 0u) << "they are still needed";
        add(line);
        // Written directly, as hardware would do it. No command of the other line ends, so only
        // another look at memory can find the change.
        other.stamp = 8;
        kick(line);
        EXPECT_TRUE(kqoStamps.run_again);
        EXPECT_EQ(line.stamp, 0u);
        other.stamp = 9;
        work();
        EXPECT_EQ(line.stamp, 1u);
        expect_rest(line);
    });
}

TEST_F(Stamps, AreBatchedUntilTheirItemIsDue) {
    set_up = [](Graphics& host) { host.config->batch_stamps = 1; };
    run([&] {
        Line& line = open(1);
        auto& item = make<wire::StampItem>();
        item.target = 6;
        item.limit = 3;
        // By the limit, by a command's wish, and by being complete.
        for (const std::uint32_t expected : {0, 0, 3, 4, 4, 6}) {
            Job& job = add(line);
            // All six commands share one item, in place of the one add() made for each. The first
            // two are held back, the third reaches the limit of 3, the fourth asks for a flush,
            // the fifth is held again and the sixth reaches the target of 6.
            job.command.stamp_item.address = address(&item);
            job.command.stamp.flush = line.submitted == 4;
            kick(line);
            EXPECT_EQ(line.stamp, expected) << line.submitted;
        }
        expect_rest(line);
    });
}

/// Work that is left out ends inside the pass, which is thereby cut short.
TEST_F(Stamps, ARowThatWasLetGoKeepsNothingOn) {
    run([&] {
        Line &gone = open(1), &urgent = open(2);
        gone.channel.priority_class = 1;
        // There is no context 64, so the firmware leaves this command out.
        add(gone).command.context = 64;
        announce(gone);
        wait_for(urgent, gone, 1);
        add(urgent);
        announce(urgent);
        ASSERT_TRUE(kqoDispatchStamps(1, DataMaster::pixel)) << "more urgent work has turned up";
        free_all_stamps();
        work();
        EXPECT_EQ(urgent.stamp, 1u);
        EXPECT_FALSE(kqoWorkPending());
    });
}

TEST_F(Stamps, WorkThatWasLeftOutHoldsNobodyUpWhoComesLater) {
    run([&] {
        Line &gone = open(1), &later = open(2);
        add(gone).command.context = 64;
        kick(gone);
        wait_for(later, gone, 1);
        add(later);
        kick(later);
        EXPECT_EQ(later.stamp, 1u);
        expect_rest(later);

        wait_for(later, gone, 2); // which is still to come
        add(later);
        kick(later);
        EXPECT_EQ(later.stamp, 1u);
        add(gone);
        kick(gone);
        EXPECT_EQ(later.stamp, 2u);

        add(gone).command.context = 64;
        kick(gone);
        // Number 3 of the first line was left out, and its number 4 now waits for number 3 of the
        // later line, which in turn waits for the missing one. Unless work that was left out
        // counts as over, the two would wait for each other for good.
        wait_for(gone, later, 3);
        add(gone);
        kick(gone);
        wait_for(later, gone, 3);
        add(later);
        kick(later);
        EXPECT_EQ(later.stamp, 3u);
        EXPECT_EQ(gone.stamp, 4u);

        // Its row has been used again since, and its word in memory is its own.
        wait_for(later, gone, 3).stamp.address = address(&make<wire::u32>());
        add(later);
        kick(later);
        EXPECT_EQ(later.stamp, 4u);
        expect_rest(later);
    });
}

TEST_F(Stamps, WhatMakesNoSenseIsLoggedAndTheChannelGoesOn) {
    // Each of these must cost one logged error and only its own command. The row 256 + 5 = 261 has
    // the right low byte, so it is caught only if the whole number is checked. The last one
    // replaces the record in slot 0, the first of a new line.
    const std::function<void(Line&)> mistakes[] = {
        [&](Line& line) { add(line).command.context = 64; },
        [&](Line& line) { add(line).command.stamp.slot = 8; },
        [&](Line& line) { add(line).command.stamp.row = 128; },
        [&](Line& line) { add(line).command.stamp.row = 256 + line.row; },
        [&](Line& line) { put(line, nullptr); },
        [&](Line& line) { wait_for(line, open(128), 1); },
        [&](Line& line) { // work for another data master
            auto& command = make<wire::ComputeCommand>();
            command.type = static_cast<std::uint32_t>(wire::CommandType::compute);
            command.stamp = add(line).command.stamp;
            line.slots[0].address = address(&command);
        },
    };
    run([&] {
        for (const auto& mistake : mistakes) {
            SCOPED_TRACE(&mistake - mistakes);
            // Each round opens a new line on the same row, so a mistake that left something behind
            // in row 5 would disturb the next round.
            Line& line = open(5);
            mistake(line);
            kick(line);
            EXPECT_EQ(errors(), 1u);
            EXPECT_EQ(line.stamp, 0u);
            add(line);
            kick(line);
            EXPECT_EQ(line.stamp, line.submitted);
            expect_rest(line);
        }
        Line &no_row = open(128), &no_position = open(6);
        add(no_row);
        // One more than the last valid position, 399. Neither this channel nor the one with row
        // 128 may get into the table.
        no_position.written = ring_size;
        for (Line* const line : {&no_row, &no_position}) {
            kick(*line);
            EXPECT_EQ(errors(), 1u);
            EXPECT_EQ(line->channel.in_table, 0u);
        }
    });
}

TEST_F(Stamps, AGapInThemStopsTheFirmware) {
    EXPECT_ANY_THROW(run([&] {
        Line& line = open(5);
        add(line);
        // Skips number 2. The firmware still expects entry 2 when it meets stamp 3, and these are
        // the numbers in its last message.
        ++line.submitted;
        add(line);
        kick(line);
    }));
    EXPECT_THAT(
        graphics->machine.stop_text(),
        testing::HasSubstr("DAG: Non Sequential Stamp Updates seen entryIdx 0x3 roots.dag 0x2 "
                           "stampIdx 0x5 stampValue 0x3"));
}

TEST_F(Stamps, ALossOfPowerRepeatsOnlyWhatHasNotRun) {
    run([&] {
        Line& line = open(1);
        add(line, true);
        add(line);
        kick(line);
        // The first command still waits for its event and the second has ended, so only one queue
        // may be ready again.
        kqoResetDataMasters();
        EXPECT_EQ(scheduler(Scheduler::pixel).ready_queues, 1u);
    });
}

} // namespace
} // namespace graphics_test
