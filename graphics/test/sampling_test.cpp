// Counter samples in the host's ring.

#include "graphics/core/events.h"
#include "graphics/sampling/counters.h"
#include "graphics/sampling/sampler.h"
#include "graphics/sampling/sampling_control.h"
#include "graphics/test/jobs.h"

namespace graphics_test {
namespace {

using wire::SamplingMode;

// Checks what counter samples leave in the host's ring, first by calling the sampler from inside
// the firmware, then with jobs that go through the driver and the control queue. Here set_up
// prepares the host's memory, start() gives the sampler its buffers, settings and one counter, and
// sample() adds five words, whose effect write_offset() shows. Three samples fill words 0 to 14 of
// sixteen, so the fourth is the one that tells the modes apart. The lambdas capture nothing, which
// is why ring and entries are static.
struct Sampling : Inside {
    static constexpr std::uint32_t ring_words = 16, sample_words = 5;

    Sampling() {
        set_up = [](Graphics& host) {
            ring = host.make<wire::u64>(ring_words);
            wire::ControlEntry& buffers = entries[0];
            buffers.sample_ring = host.address_of(ring);
            buffers.sample_ring_size = ring_words * 8;
            buffers.saved_values = host.address_of(host.make<wire::u64>(8));
            buffers.saved_values_size = 64;
            // One counter: what a register has counted since the last sample.
            host.area->counter_count = 1;
            host.area->counters[0].registers = 1;
            host.area->counters[0].source = 0x8000;
        };
    }
    // Makes by direct calls the requests that SampledJobs sends through the control queue, with
    // the start last. entries[0] has to be filled by then, which set_up does.
    static void start(SamplingMode mode) {
        kqoInitSampler();
        set_sample_buffers(entries[0]);
        wire::ControlEntry settings{};
        settings.sampling_mode = mode;
        settings.sampling_options = wire::sampling_option::by_thread;
        configure_sampling(settings);
        load_counters();
        start_sampling();
    }
    // The area keeps the offset in bytes, while the tests reckon in words of eight.
    static std::uint32_t write_offset() { return kqoFirmwareArea->sample_write_offset / 8; }
    static void sample(std::uint32_t identifier) {
        kqoSampleCounters({.mark = Mark::begin, .data_master = 2, .identifier = identifier});
    }
    static inline wire::u64* ring;
    static inline wire::ControlEntry entries[1];
};

TEST_F(Sampling, ALinearRingStopsWhenItIsFull) {
    run([] {
        start(SamplingMode::linear);
        // After three samples one word is left. The fourth and fifth do not fit, so they are
        // dropped whole and the offset stays at 15.
        for (const std::uint32_t expected : {5u, 10u, 15u, 15u, 15u}) {
            sample(1);
            EXPECT_EQ(write_offset(), expected);
        }
    });
}

TEST_F(Sampling, AnOverwritingRingGoesOnAtItsStart) {
    run([] {
        start(SamplingMode::overwrite);
        for (std::uint32_t i = 1; i <= 4; ++i)
            sample(i);
        // Four samples are 20 words, and 20 - 16 = 4. The last one starts in word 15 and goes on
        // in words 0 to 3, so a sample may be split by the ring's end.
        EXPECT_EQ(write_offset(), 4u);
        // Begin, one value, compute, identifier, and the marker of every sample.
        EXPECT_EQ(ring[15], 0xfeedull << 48 | 4 << 16 | 2 << 14 | 1 << 7 | 1 << 6 | 1);
        EXPECT_EQ(ring[0] > 0, true) << "the time";
    });
}

TEST_F(Sampling, ACircularRingWaitsForItsReader) {
    run([] {
        start(SamplingMode::circular);
        for (int i = 0; i < 4; ++i)
            sample(1);
        EXPECT_EQ(write_offset(), 15u);
        // The reader's offset is in bytes too: it has taken eight words. From word 15 round to
        // word 8 there is now room for five, which end at 15 + 5 - 16 = 4.
        kqoFirmwareArea->sample_read_offset = 8 * 8;
        sample(1);
        EXPECT_EQ(write_offset(), 4u);
    });
}

TEST_F(Sampling, WithoutNewsThereIsNoPeriodicSample) {
    run([] {
        start(SamplingMode::overwrite);
        kqoSampleCounters({.mark = Mark::periodic});
        EXPECT_EQ(write_offset(), 0u);
    });
}

TEST_F(Sampling, TooManyCountersAreCutAndReported) {
    run([] {
        // The counts are raised in the host's area and matter only once they are loaded. The
        // record must then hold the cut numbers, 127 and 256, and the firmware goes on.
        kqoFirmwareArea->counter_count = 1000;
        load_counters();
        EXPECT_EQ(kqoInitRecord->sampling.counter_count, 127u);
        kqoFirmwareArea->block_selections[17].count = 257;
        load_block_selections();
        EXPECT_EQ(kqoInitRecord->sampling.blocks[17].select_count, 256u);
    });
    EXPECT_THAT(graphics->log(),
                testing::ElementsAre(testing::StartsWith("ERROR: 1000 counters"),
                                     testing::StartsWith("ERROR: 257 selections")));
}

// --- with work, and through the control queue ---------------------------------------------------

struct SampledJobs : Jobs {
    static constexpr std::uint32_t sample_words = 5;

    // start() copies this counter into the area, so a test that wants another one has to change it
    // before start().
    SampledJobs() {
        counter.registers = 1;
        counter.source = gpu::cycles.offset;
    }
    // The counter has to be in the area before load_counters is sent, and start_sampling comes
    // last, after all that it is to work with. The interval of 100 is sent even if the flags do
    // not ask for periodic samples. A test picks words to decide whether the ring runs out of
    // room.
    void start(SamplingMode mode, std::uint8_t flags, std::uint8_t options, std::uint32_t words) {
        ring = make<wire::u64>(words);
        area->counter_count = 1;
        area->counters[0] = counter;
        wire::ControlEntry buffers{}, settings{};
        buffers.sample_ring = address_of(ring);
        buffers.sample_ring_size = words * 8;
        buffers.saved_values = address_of(make<wire::u64>());
        buffers.saved_values_size = 8;
        settings.sampling_interval = 100;
        settings.sampling_mode = mode;
        settings.sampling_flags = flags;
        settings.sampling_options = options;
        host.control(wire::Control::set_sample_buffers, buffers);
        host.control(wire::Control::configure_sampling, settings);
        host.control(wire::Control::load_counters);
        host.control(wire::Control::start_sampling);
    }
    /// The GPU writes into the host's buffer at 0x40000.
    wire::ControlEntry timeline_block() {
        auto* const descriptor = make<wire::TimelineDescriptor>();
        descriptor->buffer = descriptor->first_position = 0x40000;
        descriptor->buffer_size = 0x1000;
        wire::ControlEntry blocks{};
        blocks.timeline_descriptors = address_of(descriptor);
        blocks.timeline_option = 3;
        blocks.timeline_context = 17;
        blocks.timeline_count = 1;
        return blocks;
    }
    /// Three commands, with a sample at each start and end, and room for a little more than four.
    void sample_boundaries(SamplingMode mode) {
        boot();
        // 22 words hold four samples of five and two words more. Three commands make six samples,
        // or 30 words, so a linear ring stops at 20 and an overwriting one ends at 30 - 22 = 8.
        start(mode, wire::sampling_flag::write_pointer, wire::sampling_option::by_thread, 22);
        for (int i = 0; i < 3; ++i)
            ASSERT_TRUE(driver.wait(driver.submit(compute, job('a', 10))));
    }
    // The first word of a sample of compute work. For the beginning of the first command, the
    // stamp 1 at bit 16, the data master 2 at bit 14, the two flags and the mark 1 give
    // 0xfeed0000000180c1. The stamp has 64 bits so that it is shifted as such.
    static std::uint64_t header(Mark mark, std::uint64_t stamp) {
        return 0xfeedull << 48 | stamp << 16 | 2 << 14 | 1 << 7 | 1 << 6 |
               static_cast<std::uint64_t>(mark);
    }
    std::uint32_t words_written() const { return area->sample_write_offset / 8; }

    wire::u64* ring = nullptr;
    wire::CounterEntry counter{};
};

TEST_F(SampledJobs, ALinearRingKeepsTheFirstSamples) {
    sample_boundaries(SamplingMode::linear);
    EXPECT_EQ(words_written(), 4 * sample_words);
    EXPECT_EQ(ring[0], header(Mark::begin, 1));
    EXPECT_EQ(ring[3 * sample_words], header(Mark::end, 2));
    constexpr double cycles = 100 * 24 * 20;
    // Word 4 of the second sample, the end of the first command, holds what was counted since its
    // beginning: 48000 cycles, with 12000 allowed either way.
    EXPECT_NEAR(static_cast<double>(ring[sample_words + 4]), cycles, cycles / 4);
    expect_rest();
}

TEST_F(SampledJobs, AnOverwritingRingKeepsTheLatest) {
    sample_boundaries(SamplingMode::overwrite);
    EXPECT_EQ(words_written(), 6 * sample_words - 22);
    // The sixth sample starts at word 25 of the stream, which is word 3 after the wrap.
    EXPECT_EQ(ring[5 * sample_words - 22], header(Mark::end, 3));
}

TEST_F(SampledJobs, EachSampleHasTheBusyTimeSinceTheLast) {
    constexpr std::uint32_t background = 3, busy_compute = 4;
    counter.registers = 0;
    counter.kind = busy_compute;
    boot();
    start(SamplingMode::linear, wire::sampling_flag::interval, wire::sampling_option::by_thread,
          1000);
    driver.submit(open(GpuDataMaster::compute, background), job('a', 200));
    expect_rest();
    // With only one or two samples, a total that is never reset could pass the loop below.
    EXPECT_GT(words_written(), 5 * sample_words);
    // Word 4 is a busy time in ticks. Samples are 100 microseconds apart, so none may hold more
    // than that and a margin of ten. A running total would soon exceed it.
    for (std::uint32_t at = 0; at < words_written(); at += sample_words)
        EXPECT_LE(ring[at + 4], 110 * ticks_per_microsecond) << at;
}

TEST_F(SampledJobs, TheThreadSamplesWhileWorkRunsAndNotAfterwards) {
    boot();
    start(SamplingMode::linear, wire::sampling_flag::interval, wire::sampling_option::by_thread,
          1000);
    ASSERT_TRUE(driver.wait(driver.submit(compute, job('a', 100))));
    expect_rest();
    // The job lasts about ten intervals. A thread that went on after its end would take more than
    // the eleven samples allowed here; 1000 words have room for 200.
    EXPECT_NEAR(words_written() / sample_words, 10, 1);
}

TEST_F(SampledJobs, TheThreadSamplesUntilTheLastOfSeveralPiecesOfWorkEnds) {
    boot();
    start(SamplingMode::linear, wire::sampling_flag::interval, wire::sampling_option::by_thread,
          1000);
    driver.submit(compute, job('a', 100));
    ASSERT_TRUE(wait_for("a starts"));
    // This is the shorter job and ends first. Its end must not stop the thread, nor its start add
    // a second series of samples, so the count is the same as for the long job alone.
    driver.submit(pixel, job('b', 10));
    expect_rest();
    EXPECT_THAT(story, testing::ElementsAre("a starts", "b starts", "b done", "a done"));
    EXPECT_NEAR(words_written() / sample_words, 10, 1);
}

TEST_F(SampledJobs, NewSettingsWaitForTheThread) {
    boot();
    start(SamplingMode::blocks, wire::sampling_flag::interval, wire::sampling_option::by_thread,
          1000);
    driver.submit(compute, job('a', 1000));
    ASSERT_TRUE(wait_for("a starts"));
    run_for(100);
    EXPECT_GT(words_written(), 0u);
    wire::ControlEntry settings{};
    settings.sampling_mode = SamplingMode::overwrite;
    settings.sampling_options = wire::sampling_option::by_thread | wire::sampling_option::blocks;
    host.control(wire::Control::configure_sampling, settings);
    host.control(wire::Control::start_sampling);
    run_for(100);
    EXPECT_EQ(gpu.read(gpu::counter_control.offset, 8) & 1, 1u) << "the counters stand still";
}

TEST_F(SampledJobs, APowerOffEndsAMarkThatWasLeftOpen) {
    area->keep_on = 1;
    boot();
    start(SamplingMode::overwrite, wire::sampling_flag::interval, wire::sampling_option::by_thread,
          1000);
    run_for(1000);
    // Set straight in the firmware's state, like a beginning whose end never comes. No work runs
    // that could close it, since only keep_on holds the GPU on.
    kqoSampler.open_marks = 1;
    area->keep_on = 0;
    send(wire::HostMessage::Type::wake);
    expect_rest();
    EXPECT_EQ(kqoSampler.open_marks, 0u);
}

// Beside the timeline block, only a command of the work's stream wakes it.
TEST_F(SampledJobs, TheThreadLeavesAGpuWithoutPowerAlone) {
    boot();
    host.control(wire::Control::load_timeline_blocks, timeline_block());
    start(SamplingMode::blocks, wire::sampling_flag::interval, 0, 1000);
    gpu.listeners.activity = [](const auto&) { kqoPostEvent(kqoSamplerEvents, 1); };
    driver.submit(compute, job('a', 100));
    expect_rest();
    EXPECT_GT(words_written(), 0u);
}

TEST_F(SampledJobs, AFailureEndsAnOpenMark) {
    area->restart_threads = 0;
    boot();
    start(SamplingMode::overwrite, wire::sampling_flag::interval, wire::sampling_option::by_thread,
          1000);
    driver.submit(compute, job('a', 1000));
    ASSERT_TRUE(wait_for("a starts"));
    run_for(1000);
    host.stop_gpu();
    ASSERT_TRUE(host.acknowledge_reset());
    run_for(5000);
    // The mark itself is not looked at. That the power goes off, and that nothing touches the GPU
    // afterwards, shows that it no longer holds anything up.
    EXPECT_EQ(gpu.power_manager().state(), 0u);
    EXPECT_EQ(gpu.accesses_while_off(), 0u);
}

TEST_F(SampledJobs, TheTimelineBlockGoesOnWhereItWasBeforeAPowerOff) {
    boot();
    host.control(wire::Control::load_timeline_blocks, timeline_block());
    start(SamplingMode::overwrite, wire::sampling_flag::write_pointer, 0, 100);
    const GpuTicket work = driver.submit(compute, job('a', 100));
    ASSERT_TRUE(wait_for("a starts"));
    run_for(100);
    // The context goes above the option: 17 << 8 | 3 is 0x1103.
    EXPECT_EQ(gpu.read(0x1fa20, 8), 17 << 8 | 3u);
    EXPECT_EQ(gpu.read(0x1fa40, 8), 0x40000u);
    EXPECT_EQ(gpu.read(0x1fa48, 8), 0x40ff0u) << "the buffer's last line";
    EXPECT_EQ(gpu.read(gpu::timeline_running.offset, 8), 1u);
    // As if the GPU had written 0x120 bytes. A block that started afresh would be back at 0x40000,
    // so the checks below can tell the two apart.
    gpu.write(gpu::timeline_position.offset, 8, 0x40120);
    host.control(wire::Control::start_sampling);
    run_for(100);
    EXPECT_EQ(gpu.read(gpu::timeline_position.offset, 8), 0x40120u) << "it runs already";
    ASSERT_TRUE(driver.wait(work));
    expect_rest();

    driver.submit(compute, job('b', 100));
    ASSERT_TRUE(wait_for("b starts"));
    // The GPU has been at rest between the jobs, so the firmware must have kept the position and
    // put it back for this one.
    EXPECT_EQ(gpu.read(gpu::timeline_position.offset, 8), 0x40120u);
}

/// A low limit has all work stop so that the GPU can go off. It is lifted before the last has
/// stopped, and the GPU stays on.
struct SampledWithoutPause : SampledJobs {
    SampledWithoutPause() {
        area->host_limits[0] = 60;
        // Rules out a power-off for want of work, so that the count of changes to state 0 is about
        // the limit alone.
        area->keep_on = 1;
        power->period = 2;
        gpu.listeners.performance = [this](std::uint32_t state) { power_offs += state == 0; };
    }
    // A step takes 5000, so after 2500 the job is halfway through one and has not stopped yet.
    // lift_limit() depends on that moment and on the ticket kept in work, so it has to follow
    // directly.
    void start_slow_work() {
        GpuJob slow = job('a');
        slow.step_time = 5000;
        work = driver.submit(compute, slow);
        ASSERT_TRUE(wait_for("a starts"));
        run_for(2500);
    }
    void lift_limit() {
        area->host_limits[0] = 300;
        ASSERT_TRUE(driver.wait(work));
        // The job must have stopped although the GPU stayed on. Without this check a limit that
        // was lifted too early would pass unnoticed.
        EXPECT_THAT(story, testing::Contains("a stops"));
        EXPECT_EQ(power_offs, 0u);
    }
    GpuTicket work;
    unsigned power_offs = 0;
};

TEST_F(SampledWithoutPause, TheTimelineBlockGoesOnWhereItWas) {
    boot();
    host.control(wire::Control::load_timeline_blocks, timeline_block());
    start(SamplingMode::overwrite, wire::sampling_flag::write_pointer, 0, 100);
    start_slow_work();
    gpu.write(gpu::timeline_position.offset, 8, 0x40120);
    lift_limit();
    EXPECT_EQ(gpu.read(gpu::timeline_position.offset, 8), 0x40120u);
}

// It comes back in the first slot, which is free by then.
TEST_F(SampledWithoutPause, WorkThatWasTakenBackLeavesNoMarkOpen) {
    boot();
    start(SamplingMode::linear, wire::sampling_flag::interval, wire::sampling_option::by_thread,
          1000);
    GpuJob late = job('c');
    // The delay keeps this job from beginning before the limit takes hold, so it can still be
    // taken back. The short one before it has ended by then.
    late.delay = 4000;
    driver.submit(pixel, job('b', 50));
    const GpuTicket last = driver.submit(open(GpuDataMaster::pixel), late);
    start_slow_work();
    lift_limit();
    ASSERT_TRUE(driver.wait(last));
    EXPECT_THAT(story, testing::Contains("c withdrawn"));
    EXPECT_EQ(kqoSampler.open_marks, 0u);
}

TEST_F(SampledJobs, ALongIntervalStaysInItsPartOfTheRegister) {
    wire::ControlEntry settings{};
    settings.sampling_interval = 5'000'000;
    settings.sampling_mode = SamplingMode::overwrite;
    settings.sampling_flags = wire::sampling_flag::interval;
    area->block_selections[0].count = 1;
    boot();
    host.control(wire::Control::load_timeline_blocks, timeline_block());
    host.control(wire::Control::load_block_selections);
    start(SamplingMode::overwrite, wire::sampling_flag::interval, 0, 100);
    // start() always sends an interval of 100, so the long one has to follow it, with another
    // start_sampling.
    host.control(wire::Control::configure_sampling, settings);
    host.control(wire::Control::start_sampling);
    driver.submit(compute, job('a', 100));
    ASSERT_TRUE(wait_for("a starts"));
    run_for(100);
    // 33 set bits and none above them: the long interval does not spill into the upper part of the
    // register.
    EXPECT_EQ(gpu.read(gpu::counter_interval.offset, 8), 0x1ffffffffu);
}

TEST_F(SampledJobs, NewSettingsStopARunningTimelineBlock) {
    const wire::ControlEntry blocks = timeline_block();
    boot();
    // Each round takes the next letter, because the story still has the lines of earlier rounds,
    // and waiting for one of those would end at once.
    char name = 'a';
    for (const auto change :
         {wire::Control::load_timeline_blocks, wire::Control::load_block_selections,
          wire::Control::configure_sampling, wire::Control::load_counters}) {
        host.control(wire::Control::load_timeline_blocks, blocks);
        start(SamplingMode::overwrite, wire::sampling_flag::write_pointer, 0, 100);
        const GpuTicket work = driver.submit(compute, job(name, 100));
        ASSERT_TRUE(wait_for(std::string(1, name++) + " starts"));
        run_for(100);
        ASSERT_EQ(gpu.read(gpu::timeline_running.offset, 8), 1u);
        // All four requests carry the same entry, which has zeros where configure_sampling finds
        // its settings. No start_sampling follows, so the block has to be still while the job goes
        // on.
        host.control(change, blocks);
        run_for(100);
        EXPECT_EQ(gpu.read(gpu::timeline_running.offset, 8), 0u);
        ASSERT_TRUE(driver.wait(work));
        expect_rest();
    }
}

} // namespace
} // namespace graphics_test
