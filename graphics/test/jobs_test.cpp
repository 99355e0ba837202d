// Work goes from the host's channels to the GPU, in the right order, and signals.

#include "graphics/test/crowd.h"
#include "graphics/test/jobs.h"

namespace graphics_test {

// GoogleTest finds this by the namespace of Weather, so it can't move into the unnamed one below.
void PrintTo(const Weather& weather, std::ostream* out) { *out << weather.name; }

namespace {

using testing::ElementsAre;

TEST_F(Jobs, ComputeWorkWritesItsStampAndItsRecord) {
    GpuChannel* channel = &compute;
    // Opens channels until one has row 70, so that its bit lies beyond the first words of the
    // event: 70 is bit 6 of the third word of 32 bits.
    while (channel->row() != 70)
        channel = &open(GpuDataMaster::compute);
    // Large enough that a time recorded without the offset would fall below "before".
    config->time_offset = 1'000'000'000;
    boot();
    const std::uint64_t before = machine.now() + config->time_offset;
    const GpuTicket work = driver.submit(*channel, job('a', 5));
    ASSERT_TRUE(driver.wait(work));
    EXPECT_EQ(sum('a'), 5u);
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].type, 1u);
    EXPECT_THAT(events[0].stamps, ElementsAre(0u, 0u, 1u << (70 - 64), 0u));
    EXPECT_EQ(view(channel->record().ring)->read_position, 1u);

    const chip::GpuWorkRecords& records = channel->records(work.stamp);
    EXPECT_EQ(channel->ring_records(work.stamp).command.compute.gpu_time,
              50 * ticks_per_microsecond);
    EXPECT_GT(records.started_at, before);
    // Five steps of 10 us are 50 us, or 1200 ticks at 24 a microsecond. Up to 2 us more or less
    // are let pass.
    EXPECT_NEAR(static_cast<double>(records.ended_at - records.started_at), 50 * 24, 48);
    expect_rest();
}

TEST_F(Jobs, PixelWorkWaitsForItsVertexStamp) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    ASSERT_TRUE(driver.wait(draw(buffer, 20).render));
    // The render may start only when the vertex job is done, though both were submitted together.
    EXPECT_THAT(story, ElementsAre("v starts", "v done", "p starts", "p done"));
    EXPECT_EQ(sum('p'), 20u);
    EXPECT_EQ(buffer.statistics().most_pages, 20u);
    expect_rest();
    // The GPU has forgotten the buffer meanwhile, and these pages lie around the array's end.
    ASSERT_TRUE(driver.wait(draw(buffer, 32, 'q').render));
    EXPECT_EQ(sum('q'), 32u);
    EXPECT_EQ(count(wire::Event::out_of_memory), 0u);
}

// The pixel queue is read before the compute queue: the barrier names a channel that isn't there.
TEST_F(Jobs, BarriersHoldWorkBackWhoeverComesFirst) {
    boot();
    for (const bool is_polled : {false, true}) {
        story.clear();
        const GpuTicket first = driver.submit(compute, job('a', 20));
        const GpuTicket second = driver.submit(pixel, job('b'), {{first, is_polled}});
        // Waits for two channels at once, the second of them its own, and names the barriers out
        // of order. Only the order a, b, c satisfies all of them.
        const GpuTicket third = driver.submit(compute, job('c'), {{second, is_polled}, {first}});
        ASSERT_TRUE(driver.wait(third));
        EXPECT_THAT(story,
                    ElementsAre("a starts", "a done", "b starts", "b done", "c starts", "c done"));
    }
    expect_rest();
}

TEST_F(Jobs, RingsAndRowsGoRound) {
    GpuChannel& deep =
        driver.open_channel(space, {.data_master = GpuDataMaster::compute, .depth = 100});
    boot();
    GpuTicket last;
    // Seven times the depth of the channel, so its places are used again and again. Each job adds
    // 1, so a lost or repeated one shows in the sum, and waiting for the last is enough because a
    // channel keeps its order.
    for (int i = 0; i < 700; ++i)
        last = driver.submit(deep, job('a', 1));
    ASSERT_TRUE(driver.wait(last));
    EXPECT_EQ(sum('a'), 700u);
    expect_rest();
}

TEST_F(Jobs, WorkWaitsForAHostThatDoesNotRead) {
    constexpr std::uint32_t jobs = 300; // more than the ring of events holds
    area->options.trace_categories = ~0u;
    GpuChannel& deep =
        driver.open_channel(space, {.data_master = GpuDataMaster::compute, .depth = jobs});
    boot();
    GpuTicket last;
    for (std::uint32_t i = 0; i < jobs; ++i)
        last = driver.submit(deep, job('a', 1));
    ignore_for(100'000);
    // All 300 steps are only about 3 ms of work for the GPU. A sum that is still short after such
    // a pause means that the firmware holds work back until the host reads again.
    EXPECT_LT(sum('a'), jobs);
    ASSERT_TRUE(driver.wait(last));
    EXPECT_EQ(sum('a'), jobs);
    expect_rest();
}

TEST_F(Jobs, MoreChannelsThanADataMasterCanOrderTakeTurns) {
    std::vector<GpuChannel*> channels;
    while (channels.size() < 40)
        channels.push_back(&open(GpuDataMaster::compute));
    boot();
    std::vector<GpuTicket> work;
    for (GpuChannel* const channel : channels)
        work.push_back(driver.submit(*channel, job('a', 100)));
    for (const GpuTicket& each : work)
        ASSERT_TRUE(driver.wait(each));
    // 40 channels with 100 steps each, at 1 a step.
    EXPECT_EQ(sum('a'), 4000u);
    expect_rest();
}

TEST_F(Jobs, ProgramsThatAlwaysHaveWorkLeaveQueuesToOthers) {
    const std::string names = "abcd";
    std::vector<GpuChannel*> channels;
    while (channels.size() < names.size())
        channels.push_back(&open(GpuDataMaster::compute));
    GpuChannel& background = open(GpuDataMaster::compute, 3); // it waits all the time
    boot();
    // Runs for 50 ms, at 24,000 ticks each, and fills every gap in the four channels about every
    // 100 us, so that none of them runs dry for long.
    for (const std::uint64_t start = machine.now(); machine.now() - start < 50 * 24'000;
         run_for(100)) {
        for (std::size_t i = 0; i < names.size(); ++i)
            while (channels[i]->has_room())
                driver.submit(*channels[i], job(names[i], 50));
        if (background.has_room()) driver.submit(background, job('z', 1));
    }
    for (const char name : names)
        EXPECT_GT(sum(name), 500u) << name;
}

TEST_F(Jobs, AsManyChannelsAsADataMasterOrdersMayWaitForAnother) {
    std::vector<GpuChannel*> channels;
    while (channels.size() < wire::priority_positions)
        channels.push_back(&open(GpuDataMaster::compute));
    boot();
    const GpuTicket before = driver.submit(compute, job('b', 1));
    ASSERT_TRUE(driver.wait(before));
    // Names work that hasn't been submitted yet: the stamp after the last one of this channel.
    // Nothing else may be submitted to "compute" before the job that is meant to release the
    // others.
    const GpuTicket awaited{&compute, before.stamp + 1};
    std::vector<GpuTicket> work;
    for (GpuChannel* const channel : channels)
        work.push_back(driver.submit(*channel, job('a', 1), {{awaited}}));
    run_for(2000);
    EXPECT_EQ(sum('a'), 0u);
    // This job takes the awaited stamp. It has to reach the GPU past as many waiting channels as
    // there are positions, or nothing would ever move again.
    ASSERT_TRUE(driver.wait(driver.submit(compute, job('b', 1))));
    for (const GpuTicket& each : work)
        ASSERT_TRUE(driver.wait(each));
    EXPECT_EQ(sum('a'), channels.size());
    expect_rest();
}

TEST_F(Jobs, WhatIsOpenedWhileTheGpuRunsCanBeUsed) {
    // The GPU stays on between the jobs, so the new address space and channel can't be picked up
    // by a fresh power-up.
    area->keep_on = 1;
    boot();
    ASSERT_TRUE(driver.wait(driver.submit(compute, job('a'))));
    make<std::byte>(1 << 20); // the next records need a map request
    chip::GpuAddressSpace& other = driver.open_address_space();
    const auto result = other.make<std::uint64_t>();
    GpuChannel& channel = driver.open_channel(other, {GpuDataMaster::compute});
    ASSERT_TRUE(driver.wait(driver.submit(channel, {.value = 9, .sum = result.address})));
    EXPECT_EQ(*result, 9u);
}

TEST_F(Jobs, LaterWorkSeesAChangedPageTable) {
    area->keep_on = 1;
    auto* const other = reinterpret_cast<std::uint64_t*>(make_page());
    boot();
    ASSERT_TRUE(driver.wait(driver.submit(compute, job('a'))));
    // Moves the GPU's address of the sums to another page while the GPU is on. The host's sum()
    // still reads the old page, which keeps the 3 of the first job; a stale translation would make
    // it 7 and leave the new page at 0.
    space.map_page(sums.address, physical_of(other));
    ASSERT_TRUE(driver.wait(driver.submit(compute, job('a', 4))));
    EXPECT_EQ(sum('a'), 3u);
    EXPECT_EQ(other['a'], 4u);
}

TEST_F(Jobs, ARenderThatIsSkippedStillGivesItsPagesBack) {
    chip::GpuParameterBuffer& buffer = driver.open_buffer(space);
    boot();
    // Takes 30 pages that no render reads. If they and the next one weren't given back, the 32
    // pages of 'r' would need more memory, and the count of out_of_memory events below would show
    // it.
    draw(buffer, 30, 'p', {.skips_render = true});
    ASSERT_TRUE(driver.wait(draw(buffer, 1, 'q', {.skips_render = true}).render));
    ASSERT_TRUE(driver.wait(draw(buffer, 32, 'r').render));
    EXPECT_EQ(sum('p') + sum('q'), 0u);
    EXPECT_EQ(sum('r'), 32u);
    EXPECT_EQ(count(wire::Event::out_of_memory), 0u);
    expect_rest();
}

struct Crowded : Jobs, testing::WithParamInterface<Weather> {};

// --gtest_random_seed gives other work.
TEST_P(Crowded, EverySumComesOutRight) {
    // Before boot(), so that the firmware starts with the weather's options.
    GetParam().make(*this);
    const int seed = testing::GTEST_FLAG(random_seed);
    std::cout << "--gtest_random_seed=" << seed << std::endl;
    // One more, because std::minstd_rand takes a seed of 0 as 1: the flag's values 0 and 1 would
    // otherwise give the same work.
    Crowd crowd(*this, static_cast<unsigned>(seed + 1));
    boot();
    ASSERT_TRUE(crowd.work(300)) << machine.stop_text();
    EXPECT_TRUE(crowd.are_sums_right());
    // Right sums prove little if nothing was interrupted, so each weather must also have seen a
    // job stopped and one out of memory.
    EXPECT_THAT(story, testing::IsSupersetOf({"x stops", "x out of memory"}));
    expect_rest();
}

INSTANTIATE_TEST_SUITE_P(Jobs, Crowded, testing::ValuesIn(weathers));

} // namespace
} // namespace graphics_test
