// The GPU doesn't get on. What follows the firmware's reset needs a cold start: the demonstration
// has that, on the image.

#include "graphics/test/jobs.h"

namespace graphics_test {
namespace {

using testing::Contains;
using testing::HasSubstr;

struct Recovery : Jobs {
    // Its sum lies at an address where nothing is mapped, so the first access to it ends in a page
    // fault.
    GpuJob stray() const {
        GpuJob work = job('a');
        work.sum = 0xbad0000;
        return work;
    }
    // Its first step never ends, so the registers that show progress stand still.
    GpuJob stuck() const {
        GpuJob work = job('a');
        work.step_time = GpuJob::hangs;
        return work;
    }
    // For tests that raise a fault by hand: a finished job proves that the GPU is up, and keep_on
    // leaves it on afterwards.
    void power_up() {
        area->keep_on = 1;
        boot();
        ASSERT_TRUE(driver.wait(driver.submit(compute, job('z'))));
    }

    /// The firmware names the channel and its slot, and switches the GPU off once the host knows.
    void expect_failure_of(const GpuTicket& work, std::uint32_t slot = 0) {
        // Has to be read before the failure, as the recovery raises the token by one. The event
        // still carries the old one.
        const std::uint64_t token = map_requests->token;
        EXPECT_FALSE(driver.wait(work));
        // Ends the helper here, as the lines below look into the failure.
        ASSERT_TRUE(driver.failure());
        EXPECT_EQ(driver.failure()->data_master, work.channel->data_master());
        EXPECT_EQ(driver.failure()->slot, slot);
        EXPECT_EQ(driver.failure()->channel, work.channel);
        // The failure must be the last event that the host got, so nothing may be reported behind
        // it.
        EXPECT_EQ(events.back().type, 4u);
        EXPECT_EQ(events.back().token, token);
        EXPECT_EQ(events.back().failed_channel, work.channel->record().group);
        EXPECT_EQ(status->state, 2u);

        // However long the host takes, the GPU stays on until the reset is acknowledged. Only then
        // may it go off and the token change.
        run_for(1000);
        EXPECT_NE(gpu.power_manager().state(), 0u) << "the host may want to look at it";
        ASSERT_TRUE(host.acknowledge_reset());
        run_for(20'000);
        EXPECT_EQ(gpu.power_manager().state(), 0u);
        EXPECT_EQ(map_requests->token, token + 1);
        // The count is absolute, so this helper is good for the first failure after boot.
        EXPECT_EQ(status->failures, 1u);
    }
};

// --- faults -------------------------------------------------------------------------------------

TEST_F(Recovery, APageFaultOfComputeWorkNamesIt) {
    // A value other than zero, so that a token that was never copied into the event can't match by
    // chance.
    map_requests->token = 0x77;
    boot();
    expect_failure_of(driver.submit(compute, stray()));

    // Sends a harmless message after the failure. It must stay in the mailbox, untaken.
    host.control(wire::Control::nothing);
    run_for(1500);
    EXPECT_FALSE(host.is_all_taken()) << "the GPU isn't used any more";
    EXPECT_EQ(gpu.accesses_while_off(), 0u);
}

TEST_F(Recovery, AFirmwareThatHasGivenUpStartsNothingAndSleeps) {
    config->follow_local_power = config->random_state_interval = 1;
    boot();
    expect_failure_of(driver.submit(compute, stray()));
    // None of these kicks may wake the GPU or count as a further failure.
    for (std::uint32_t queue = 0; queue < 3; ++queue)
        kick(queue);
    run_for(50'000);
    EXPECT_EQ(gpu.power_manager().state(), 0u);
    EXPECT_EQ(gpu.accesses_while_off(), 0u);
    EXPECT_EQ(status->failures, 1u);
    // Having given up must not keep the firmware from going to sleep when the host asks for it.
    EXPECT_TRUE(link.set_firmware_power(chip::KorvoHost::Power::sleep_8));
}

/// The first interrupt's handler doesn't see it, and the line is masked from then on.
TEST_F(Recovery, AFaultRightBehindAnotherEventIsSeen) {
    // An alarm of the simulated machine that raises the page fault at a chosen time, independent
    // of what the firmware is doing then.
    struct Fault final : chip::Alarm {
        explicit Fault(chip::Gpu& subject) : gpu(subject) {}
        void ring() override { gpu.page_fault(6, 0); }
        chip::Gpu& gpu;
    } fault{gpu};
    gpu.listeners.activity = [&](const chip::GpuActivity& activity) {
        // One tick behind the end of the work, so that the fault arrives while the handler is busy
        // with that event.
        if (activity.what == chip::GpuActivity::What::finished)
            machine.set_alarm(fault, machine.now() + 1);
    };
    area->keep_on = 1;
    boot();
    driver.submit(compute, job('a'));
    ASSERT_TRUE(host.acknowledge_reset());
    EXPECT_EQ(status->failures, 1u);
}

TEST_F(Recovery, APageFaultNamesTheSlotThatWorksInItsAddressSpace) {
    GpuChannel& other = driver.open_channel(driver.open_address_space(), {GpuDataMaster::pixel});
    boot();
    driver.submit(pixel, job('b', 1000));
    ASSERT_TRUE(wait_for("b starts"));
    // b holds slot 0, so the stray work gets slot 1. Naming the first busy slot would blame b,
    // which works in another address space.
    expect_failure_of(driver.submit(other, stray()), 1);
}

TEST_F(Recovery, AnybodysPageFaultIsLookedForAndHalfWrittenGeometryIsCleared) {
    const auto tiles = space.make<std::uint8_t>(0x8000);
    // Filled with ones, so that the zeros counted below can come from the clearing alone.
    std::fill_n(tiles.data, 0x8000, 1);
    boot();
    driver.submit(compute, job('b', 1000));
    const GpuTicket work = draw(driver.open_buffer(space), 30).vertex;
    // The command is changed in the ring after it was submitted, to give it an area to clear
    // should it fail.
    wire::VertexCommand& command = vertex.ring_records(work.stamp).command.vertex;
    command.cleared_area = tiles.address + 0x3000;
    command.cleared_size = 0x2000;
    ASSERT_TRUE(wait_for("v starts"));
    // The requestor tells nothing here, so the culprit has to be found by its address space.
    gpu.page_fault(0xff, space.context());
    expect_failure_of(work);
    EXPECT_EQ(events.back().vertex_work[0], address_of(&command));
    // The area is 0x3000 to 0x4fff. The count together with both ends shows that all of it was
    // cleared and nothing beside it.
    EXPECT_EQ(std::count(tiles.data, tiles.data + 0x8000, 0), 0x2000);
    EXPECT_EQ(tiles.data[0x3000] + tiles.data[0x4fff], 0);
}

TEST_F(Recovery, AnUnexpectedRequestorIsLogged) {
    power_up();
    gpu.page_fault(6, 0);
    ASSERT_TRUE(host.acknowledge_reset());
    // With an unknown requestor nobody can be blamed: the fault isn't valid and no work is named,
    // yet the reset still takes place.
    EXPECT_EQ(status->fault_valid, 0u);
    EXPECT_EQ(events.back().failed_work, ~0u);
    EXPECT_THAT(log(), Contains("Unexpected page fault requestor (6)"));
}

TEST_F(Recovery, AFaultOfTheGpuItselfHasAClass) {
    power_up();
    gpu.fault(6);
    ASSERT_TRUE(host.acknowledge_reset());
    // In contrast to the page fault above, this one can be assigned to a data master.
    EXPECT_EQ(status->fault_valid, 1u);
    EXPECT_EQ(status->data_master, 2u);
}

TEST_F(Recovery, AnAlarmStopsTheFirmware) {
    power_up();
    // This leads to no reset that the host could acknowledge. The firmware ends with a message, of
    // which the beginning is compared.
    gpu.alarm(0x162);
    EXPECT_THAT(last_words(), HasSubstr("kqoXICInterruptHandler: !!! Fatal Error: Received MTR"));
}

// --- hangs --------------------------------------------------------------------------------------

TEST_F(Recovery, RegistersThatStandStillLeadToAReset) {
    boot();
    const GpuTicket work =
        driver.draw({vertex, pixel, driver.open_buffer(space), stuck(), job('p')}).vertex;
    expect_failure_of(work);
    EXPECT_TRUE(driver.failure()->is_hang);
    // The render of the same picture is still waiting for its geometry, so the failure counts for
    // the vertex side alone.
    EXPECT_EQ(status->vertex_failures, 1u);
    EXPECT_EQ(status->pixel_failures, 0u);
}

// That work stays in its slot, since slots end in their order.
TEST_F(Recovery, VertexWorkThatHasStoppedDoesNotHideAHang) {
    area->host_limits[0] = 60; // all work stops once a period
    GpuChannel& beside = open(GpuDataMaster::vertex);
    GpuJob slow = job('v', 200);
    // 200 steps of 100 make the work long enough to be caught by a stop halfway.
    slow.step_time = 100;
    boot();
    const GpuTicket work =
        driver.draw({vertex, pixel, driver.open_buffer(space), stuck(), job('p')}).vertex;
    driver.draw({beside, pixel, driver.open_buffer(space, {.blocks = 8}), slow, job('q')});
    // The hang has to be found while this work sits stopped in the slot behind it.
    ASSERT_TRUE(wait_for("v stops"));
    expect_failure_of(work);
}

// Its partial render would come behind the hanging work's.
TEST_F(Recovery, VertexWorkWithoutMemoryDoesNotHideAHangInFrontOfIt) {
    boot();
    const GpuTicket work =
        driver.draw({vertex, pixel, driver.open_buffer(space), stuck(), job('p')}).vertex;
    // One block is too little for 40 steps of geometry, so this work runs out of memory while the
    // work in front of it hangs.
    draw(driver.open_buffer(space, {.most_blocks = 1}), 40, 'q');
    ASSERT_TRUE(wait_for("v out of memory"));
    expect_failure_of(work);
}

// Its pages come back only with the render.
TEST_F(Recovery, VertexWorkWithoutMemoryDoesNotHideAHangingRender) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    // The geometry fits and ends, so it is the render that hangs, and it keeps the buffer's pages.
    const GpuTicket work = driver.draw({vertex, pixel, buffer, job('u', 30), stuck()}).render;
    // Shares the buffer, whose pages the hanging render doesn't give back, and so runs out of
    // memory.
    draw(buffer, 30);
    ASSERT_TRUE(wait_for("v out of memory"));
    expect_failure_of(work);
}

TEST_F(Recovery, SteadyComputeWorkHidesNoHangingRender) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    driver.draw({vertex, pixel, buffer, job('u', 30), stuck()});
    draw(buffer, 30);
    ASSERT_TRUE(wait_for("v out of memory"));
    // Feeds the GPU a new compute job every 500, up to 200 times, so that something keeps moving.
    // The loop ends early once the hang is reported.
    for (unsigned i = 0; i < 200 && !driver.failure(); ++i) {
        driver.submit(compute, job('c'));
        run_for(500);
    }
    EXPECT_TRUE(driver.failure());
}

TEST_F(Recovery, APartialRenderThatHangsIsFound) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space, {.most_blocks = 1});
    boot();
    // The geometry outgrows the single block, which calls for a partial render before the geometry
    // is complete. That render hangs, so it is the render that must be named.
    expect_failure_of(driver.draw({vertex, pixel, buffer, job('u', 40), stuck()}).render);
}

TEST_F(Recovery, MovingOnesDoNot) {
    boot();
    GpuJob slow = job('a', 30);
    // All 30 steps together take 270,000, far more than the time between two looks, but each look
    // finds that something has moved.
    slow.step_time = 9000; // a little less than the time between two looks
    ASSERT_TRUE(driver.wait(driver.submit(pixel, slow)));
    expect_rest();
}

TEST_F(Recovery, AHangWaitsUntilOtherWorkHasEnded) {
    boot();
    driver.submit(compute, job('b', 4000));
    const GpuTicket work = driver.submit(pixel, stuck());
    // State 1 means that a hang is suspected and that new work is held back while the rest runs
    // out.
    ASSERT_TRUE(link.wait([&] { return status->state == 1; }));
    expect_failure_of(work);
    // The compute work was still allowed all its steps before the reset.
    EXPECT_EQ(sum('b'), 4000u);
}

TEST_F(Recovery, WorkThatMovesAgainEndsTheStop) {
    boot();
    driver.submit(compute, job('b', 4000));
    GpuJob slow = job('a', 1);
    // Longer than the time between two looks, so the job is suspected, but it does end.
    slow.step_time = 15'000;
    driver.submit(pixel, slow);
    ASSERT_TRUE(link.wait([&] { return status->state == 1; }));
    // c can start only if the end of the suspected job has lifted the stop.
    EXPECT_TRUE(driver.wait(driver.submit(pixel, job('c'))));
    expect_rest();
}

// Compute work may take any time for a step, so the decision is the host's.
TEST_F(Recovery, ComputeWorkThatStandsStillIsTheHostsToStop) {
    boot();
    driver.submit(compute, stuck());
    ASSERT_TRUE(link.wait([&] { return status->state == 1; }));
    // The firmware stays in state 1 by itself. Here the test plays the host that has lost
    // patience.
    host.stop_gpu();
    ASSERT_TRUE(host.acknowledge_reset());
    EXPECT_EQ(status->compute_failures, 1u);
    // The reset is counted, but no event is sent to a host that asked for it.
    EXPECT_EQ(count(wire::Event::failure), 0u) << "the host knows";
}

/// Between the look at its registers and the decision.
TEST_F(Recovery, SuspectedWorkThatEndsHoldsNothingUp) {
    boot();
    ASSERT_TRUE(driver.wait(driver.submit(pixel, job('a'))));
    // Plants the suspicion in a slot whose work has already ended, which is hard to time from
    // outside. It must not hold back b.
    view(record->pixel)->progress[0].state = wire::ProgressCheck::suspect;
    EXPECT_TRUE(driver.wait(driver.submit(compute, job('b'))));
    expect_rest();
}

TEST_F(Recovery, WorkBesideASuspectThatHasEndedNeedNotEndFirst) {
    GpuChannel& beside = driver.open_channel(space, {GpuDataMaster::pixel, 2, false});
    boot();
    driver.submit(beside, job('b', 8000));
    GpuJob slow = job('a', 1);
    slow.step_time = 15'000;
    driver.submit(pixel, slow);
    ASSERT_TRUE(link.wait([&] { return status->state == 1; }));
    EXPECT_TRUE(driver.wait(driver.submit(pixel, job('c'))));
    // b is still running when c is done, so the stop was lifted without waiting for b.
    EXPECT_LT(sum('b'), 8000u);
    expect_rest();
}

TEST_F(Recovery, AStopOfAGpuThatIsOffLeavesItAlone) {
    boot();
    expect_failure_of(driver.submit(compute, stray()));
    // The GPU is already off after the failure. The host must still get its answer, but no
    // register may be touched.
    host.stop_gpu();
    ASSERT_TRUE(host.acknowledge_reset());
    run_for(1000);
    EXPECT_EQ(gpu.accesses_while_off(), 0u);
}

TEST_F(Recovery, AFaultDuringTheRecoveryBelongsToIt) {
    // With this at 0 the interrupted threads aren't started again after the stop.
    area->restart_threads = 0;
    boot();
    const GpuTicket work = draw(driver.open_buffer(space), 30).vertex;
    wire::VertexCommand& command = vertex.ring_records(work.stamp).command.vertex;
    command.cleared_area = space.make<std::uint8_t>(0x4000).address;
    command.cleared_size = 0x1000;
    ASSERT_TRUE(wait_for("v starts"));
    gpu.listeners.write = [&](std::uint64_t offset, std::uint64_t) {
        // Raises a second fault from within the recovery's own flush. State 2 tells that flush
        // from those of normal work.
        if (offset == gpu::flush_request.offset && status->state == 2) gpu.page_fault(6, 0);
    };
    host.stop_gpu();
    ASSERT_TRUE(host.acknowledge_reset());
    run_for(5000);
    // Still one failure: the second fault has not begun a recovery of its own.
    EXPECT_EQ(status->failures, 1u);
    EXPECT_EQ(gpu.accesses_while_off(), 0u);
}

/// The host's stop interrupts a thread that is at work on the GPU's registers.
struct SuddenStop : Recovery {
    // Runs one job and stops the GPU at the first register write for which is_time holds. The stop
    // falls inside that write, so the thread that made it is interrupted halfway through its
    // sequence.
    void stop_at(const std::function<bool(std::uint64_t offset, std::uint64_t value)>& is_time) {
        area->restart_threads = 0;
        gpu.listeners.write = [&, has_stopped = false](auto offset, auto value) mutable {
            if (has_stopped || !is_time(offset, value)) return;
            // Set before the stop, because the recovery writes registers too and would come back
            // here.
            has_stopped = true;
            host.stop_gpu();
            // Delivers the stop at once. Otherwise the thread could finish its sequence before
            // noticing it.
            link.poll();
        };
        boot();
        driver.submit(compute, job('a'));
        ASSERT_TRUE(host.acknowledge_reset());
        run_for(5000);
        EXPECT_EQ(gpu.power_manager().state(), 0u);
        EXPECT_EQ(gpu.accesses_while_off(), 0u);
    }
};

TEST_F(SuddenStop, WhileTheGpuComesUp) {
    // This register is written while the GPU is being set up, so the stop finds it half ready.
    stop_at([](auto offset, auto) { return offset == gpu::descriptor_table.offset; });
}
TEST_F(SuddenStop, WhileItGoesOff) {
    stop_at([this](auto offset, auto value) {
        // The same flush may occur before any work has run. A story that has begun shows that this
        // one belongs to the way down.
        return offset == gpu::flush_request.offset && value == gpu::flush::everything &&
               !story.empty();
    });
}

TEST_F(Recovery, TheHostCanSeeWhatTheShaderCoresDo) {
    power_up();
    // Takes away what was logged so far, so that the lines counted below are those of the dump.
    log();
    gpu.write(0x11240, 8, 0x1234);
    area->dump_request = 1;
    // The firmware sets the request back to 0 when the dump is complete.
    ASSERT_TRUE(link.wait([&] { return area->dump_request == 0; }));
    const auto lines = log();
    ASSERT_EQ(lines.size(), 4 * 9u);
    EXPECT_EQ(lines[3 * 9 + 1], "   USC Pipe 3 State Overview");
    EXPECT_EQ(lines[6], "PRAX_CR_USC_VDM_DEBUG_STATUS: 0x1234");
}

} // namespace
} // namespace graphics_test
