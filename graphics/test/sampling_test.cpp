// Counter samples in the host's ring.

#include "graphics/sampling/counters.h"
#include "graphics/sampling/sampler.h"
#include "graphics/sampling/sampling_control.h"
#include "graphics/test/host.h"

namespace graphics_test {
namespace {

using wire::SamplingMode;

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
        kqoFirmwareArea->counter_count = 1000;
        load_counters();
        EXPECT_EQ(kqoInitRecord->sampling.counter_count, 127u);
    });
    EXPECT_THAT(graphics->log(), testing::ElementsAre(testing::StartsWith("ERROR: 1000 counters")));
}

} // namespace
} // namespace graphics_test
