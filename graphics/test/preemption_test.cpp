// Work is stopped for other work, and goes on where it was.

#include "graphics/test/jobs.h"

namespace graphics_test {
namespace {

using testing::Contains;
using testing::ElementsAre;

struct Preemption : Jobs {
    // Waits on the job's sum, which grows by one with each step, as the totals checked below show.
    // The ASSERT leaves this helper alone, so a test whose wait has failed still runs on.
    void run_until_step(char name, std::uint64_t step) {
        ASSERT_TRUE(link.wait([&] { return sum(name) >= step; }));
    }
};

TEST_F(Preemption, MoreUrgentWorkStopsTheRunningClassAndGoesFirst) {
    boot();
    const GpuTicket slow = driver.submit(compute, job('a', 100));
    run_until_step('a', 10);
    driver.submit(compute, job('b'));
    driver.submit(open(GpuDataMaster::compute, 1), job('c'));
    // The wait is for a alone. The story is therefore read when b, which stood behind a in the
    // same channel, has started but isn't done.
    ASSERT_TRUE(driver.wait(slow));
    EXPECT_THAT(story, ElementsAre("a starts", "a stops", "c starts", "c done", "a goes on",
                                   "a done", "b starts"));
    // Exactly 100 means that no step was lost at the stop and none was done twice.
    EXPECT_EQ(sum('a'), 100u);
    expect_rest();
}

TEST_F(Preemption, UrgentPixelWorkGetsASlotWhenAllAreTaken) {
    boot();
    driver.submit(pixel, job('a', 100));
    driver.submit(pixel, job('b', 100));
    driver.submit(open(GpuDataMaster::pixel), job('c', 100));
    // c was submitted last, so its tenth step shows that it has a slot before the urgent d
    // arrives.
    run_until_step('c', 10);
    ASSERT_TRUE(driver.wait(driver.submit(open(GpuDataMaster::pixel, 1), job('d'))));
    expect_rest();
    EXPECT_THAT(story, testing::IsSupersetOf({"a stops", "b stops"}));
    // If d were never done, find would return the end and the comparison would fail. A c that is
    // never done would pass here, but not in the sum below.
    EXPECT_LT(std::ranges::find(story, "d done"), std::ranges::find(story, "c done"));
    EXPECT_EQ(sum('a') + sum('b') + sum('c'), 300u);
}

TEST_F(Preemption, WorkOfTheSameClassWaits) {
    boot();
    driver.submit(compute, job('a', 50));
    run_until_step('a', 10);
    // b comes from another channel of the same class, so the story must show a done, without a
    // stop, before b starts.
    ASSERT_TRUE(driver.wait(driver.submit(open(GpuDataMaster::compute), job('b'))));
    EXPECT_THAT(story, ElementsAre("a starts", "a done", "b starts", "b done"));
}

TEST_F(Preemption, AStoppedCommandThatFinishesAfterItsSuccessorSignalsWithIt) {
    boot();
    const GpuTicket first = driver.submit(pixel, job('a', 100));
    // b has a single step against a's hundred, so it ends first although its stamp is the later
    // one.
    const GpuTicket second = driver.submit(pixel, job('b', 1));
    ASSERT_TRUE(wait_for("b done"));
    driver.submit(open(GpuDataMaster::pixel, 0), job('c'));
    ASSERT_TRUE(wait_for("a goes on"));
    // Reads the completion word straight from memory. It already holds b's stamp while the channel
    // still has to report a as unfinished, so the two checks below tell retiring from signalling.
    const std::byte* const completion = host.memory.view(pixel.completion_address(second.stamp));
    EXPECT_EQ(*reinterpret_cast<const wire::u32*>(completion), second.stamp) << "it has retired";
    EXPECT_FALSE(pixel.is_over(first.stamp)) << "its stamp would count for both";
    EXPECT_TRUE(driver.wait(first));
    EXPECT_TRUE(driver.wait(second));
    EXPECT_EQ(sum('a'), 100u);
    EXPECT_EQ(sum('b'), 1u);
    expect_rest();
}

TEST_F(Preemption, WorkThatHasNotBegunIsTakenBackAtOnce) {
    boot();
    GpuJob late = job('a');
    // The delay keeps a from doing its first step, so there is no state to save when b arrives. It
    // is withdrawn and later starts afresh, where stopped work would go on.
    late.delay = 500;
    const GpuTicket work = driver.submit(pixel, late);
    ASSERT_TRUE(wait_for("a starts"));
    driver.submit(open(GpuDataMaster::pixel, 0), job('b'));
    ASSERT_TRUE(driver.wait(work));
    EXPECT_THAT(story,
                ElementsAre("a starts", "b starts", "a withdrawn", "a starts", "b done", "a done"));
    // The default job has three steps, and all of them fall after the second start.
    EXPECT_EQ(sum('a'), 3u);
    expect_rest();
}

TEST_F(Preemption, ComputeWorkInTheBackgroundPausesWhileThereIsGraphics) {
    boot();
    const GpuTicket work = driver.submit(open(GpuDataMaster::compute, 3), job('a', 100));
    run_until_step('a', 10);
    gpu.jam(gpu::compute_resume.offset); // it has to be forced to go on
    driver.submit(pixel, job('b', 300));
    ASSERT_TRUE(driver.wait(work));
    // b starts before a has stopped, so graphics doesn't wait for the pause. a goes on as soon as
    // b is done.
    EXPECT_THAT(story,
                ElementsAre("a starts", "b starts", "a stops", "b done", "a goes on", "a done"));
    EXPECT_EQ(sum('a'), 100u);
    expect_rest();
}

TEST_F(Preemption, PausedWorkNeedsNoProgressCheckToGoOn) {
    // Has to be set before boot. With no interval for checks, the end of b must be enough to let a
    // go on, or the wait below fails.
    config->check_interval = 0;
    boot();
    const GpuTicket work = driver.submit(open(GpuDataMaster::compute, 3), job('a', 100));
    run_until_step('a', 10);
    driver.submit(pixel, job('b', 300));
    ASSERT_TRUE(driver.wait(work));
    // Without this the test would also pass if a had never been paused.
    EXPECT_THAT(story, Contains("a stops"));
    expect_rest();
}

TEST_F(Preemption, AChannelMayChangeItsClassWhileItWorks) {
    boot();
    const GpuTicket work = driver.submit(compute, job('a', 50));
    run_until_step('a', 10);
    // Changes the class in the shared record while a is in progress, so a ends under another class
    // than it was submitted with.
    compute.record().priority_class = 1;
    ASSERT_TRUE(driver.wait(work));
    expect_rest();
}

TEST_F(Preemption, AProgramThatHasHadMuchTimeMakesWayForAnother) {
    chip::GpuAddressSpace& other = driver.open_address_space();
    GpuChannel& modest = driver.open_channel(other, {GpuDataMaster::compute});
    boot();
    // These 200 steps use up time on the channel before b begins, so b belongs to a program that
    // has already had much.
    driver.submit(compute, job('a', 200));
    const GpuTicket long_work = driver.submit(compute, job('b', 5000));
    ASSERT_TRUE(wait_for("b starts"));
    // c's sum is made in the other address space, since its channel works there. c must end while
    // b, with 5000 steps, is still under way.
    ASSERT_TRUE(driver.wait(
        driver.submit(modest, {.name = 'c', .sum = other.make<std::uint64_t>().address})));
    EXPECT_FALSE(compute.is_over(long_work.stamp));
    ASSERT_TRUE(driver.wait(long_work));
    EXPECT_EQ(sum('b'), 5000u);
}

TEST_F(Preemption, WorkOutlivesTheOffPhasesOfALowLimit) {
    area->host_limits[0] = 60;
    power->period = 2;
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space, {.blocks = 8});
    unsigned power_offs = 0;
    // The comparison counts as 1 for a report of state 0 and as 0 for others, so this is the
    // number of times the GPU went off.
    gpu.listeners.performance = [&](std::uint32_t state) { power_offs += state == 0; };
    boot();
    GpuJob geometry = job('v', 200), render = job('p', 500);
    geometry.step_time = 30;
    const GpuTicket picture = driver.draw({vertex, pixel, buffer, geometry, render}).render;
    ASSERT_TRUE(driver.wait(driver.submit(compute, job('a', 1000))));
    ASSERT_TRUE(driver.wait(picture));
    // Vertex, pixel and compute work must each have been stopped at least once, or the sums below
    // would prove nothing about off phases.
    EXPECT_THAT(story, testing::IsSupersetOf({"v stops", "p stops", "a stops"}));
    EXPECT_GE(power_offs, 5u);
    EXPECT_EQ(sum('a'), 1000u);
    // The render's sum takes in the 200 steps of its geometry besides its own 500.
    EXPECT_EQ(sum('p'), 200u + 500u);
    expect_rest();
}

// The firmware must not need a progress check to see that it has stopped, nor to let it go on.
TEST_F(Preemption, ComputeWorkGetsOnWhenOnPhasesAreShorterThanTheProgressPeriod) {
    area->host_limits[0] = 60;
    power->period = 2;
    // This is 2,400,000, five times the bound at the end of the test, so work that had to wait for
    // such a period would be too late.
    config->progress_period = 100 * 24'000;
    boot();
    const GpuTicket work = driver.submit(open(GpuDataMaster::compute, 3), job('a', 500));
    run_until_step('a', 10);
    driver.submit(pixel, job('b'));
    const std::uint64_t start = machine.now();
    ASSERT_TRUE(driver.wait(work));
    EXPECT_LT(machine.now() - start, 20 * 24'000u);
}

TEST_F(Preemption, BackgroundWorkThatDoesNotStopIsEndedAndReported) {
    boot();
    GpuJob deaf = job('a');
    // A step this long doesn't end in the time that a stop is given, so a can't make way by
    // itself.
    deaf.step_time = 100'000;
    GpuChannel& background = open(GpuDataMaster::compute, 3);
    const GpuTicket work = driver.submit(background, deaf);
    ASSERT_TRUE(wait_for("a starts"));
    // Lets a get into its long step before the more urgent work arrives.
    run_for(100);
    ASSERT_TRUE(driver.wait(driver.submit(compute, job('b'))));
    EXPECT_TRUE(driver.wait(work)) << "once the host has answered";
    // There is neither "a goes on" nor "a done": the work was ended, yet its stamp counts as over,
    // so that those who wait for it are released.
    EXPECT_THAT(story, ElementsAre("a starts", "a stops", "b starts", "b done"));
    ASSERT_EQ(count(wire::Event::request), 1u);
    EXPECT_EQ(events[0].reason, 1u);
    EXPECT_EQ(events[0].kind, 2u);
    // The stamp is widened before the shift, which would otherwise lose it. Stamp 3 in row 2 gives
    // 0x300000002.
    EXPECT_EQ(events[0].tag, std::uint64_t{work.stamp} << 32 | background.row());
    expect_rest();
}

} // namespace
} // namespace graphics_test
