// graphics-bench-host IMAGE: counts the firmware's instructions from a kick to the start of compute
// work, and from the work's end to the signal for the host. Both begin when the firmware asks its
// interrupt controller what has happened.

#include "arch/processor.h"
#include "chip/host/gpu/board.h"
#include "chip/monitor/counted_core.h"
#include "chip/monitor/world.h"
#include "graphics/registers.h"

#include <algorithm>
#include <cstdio>

namespace {

using chip::GpuDataMaster;
namespace world = chip::monitor::world;

constexpr std::uint32_t microsecond = 24; // ticks
constexpr unsigned rounds = 31, most_channels = 32;

/// Counts from the firmware's next access up to its first write to a certain place.
class Stopwatch {
  public:
    explicit Stopwatch(chip::monitor::CountedCore& core) : core_(core) {
        core.listener = [this](const chip::Device& device, std::uint64_t offset, bool writes) {
            if (!goal_) return;
            if (!began_at_) began_at_ = core_.instructions();
            if (!writes || &device != goal_ || (offset_ && offset != *offset_)) return;
            counts_.push_back(core_.instructions() - *began_at_);
            goal_ = nullptr;
        };
    }

    /// The host keeps still meanwhile: what it did when it looked around would count as well.
    void time(const chip::Device& goal, std::optional<std::uint64_t> offset = {}) {
        goal_ = &goal;
        offset_ = offset;
        began_at_.reset();
        const std::uint64_t end = core_.now() + 1000 * microsecond;
        while (goal_ && core_.now() < end) {
            world::leave();
            arch::relax();
            world::enter();
        }
    }

    /// A timer of the firmware's comes in between now and then, so the middle one counts.
    unsigned take_median() {
        std::ranges::sort(counts_);
        const auto median = counts_.empty() ? 0 : counts_[counts_.size() / 2];
        counts_.clear();
        return static_cast<unsigned>(median);
    }

  private:
    chip::monitor::CountedCore& core_;
    const chip::Device* goal_ = nullptr;
    std::optional<std::uint64_t> offset_, began_at_;
    std::vector<std::uint64_t> counts_;
};

struct Bench : chip::GpuBoard {
    Stopwatch stopwatch;
    chip::GpuAddressSpace& space = driver.open_address_space();
    const chip::GpuJob job{.step_time = 100, .sum = space.make<std::uint64_t>().address};
    std::vector<chip::GpuChannel*> channels;
    bool is_finished = false, is_right = true;

    explicit Bench(chip::monitor::CountedCore& core) : GpuBoard(core), stopwatch(core) {
        while (channels.size() < most_channels)
            channels.push_back(&driver.open_channel(space, {GpuDataMaster::compute}));
        gpu.listeners.activity = [this](const chip::GpuActivity& activity) {
            is_finished |= activity.what == chip::GpuActivity::What::finished;
        };
    }

    unsigned kick_to_start() {
        for (unsigned round = 0; round < rounds; ++round) {
            run_for(200); // the firmware comes to rest
            const chip::GpuTicket work = driver.submit(*channels[0], job);
            stopwatch.time(gpu, graphics::gpu::compute_start.offset);
            is_right &= driver.wait(work);
        }
        return stopwatch.take_median();
    }

    /// So many channels have work each time.
    unsigned end_to_signal(unsigned busy) {
        std::vector<chip::GpuTicket> work;
        for (unsigned round = 0; round < rounds; ++round) {
            while (work.size() < round + busy)
                work.push_back(driver.submit(*channels[work.size() % busy], job));
            is_finished = false;
            is_right &= link.wait([this] { return is_finished; });
            stopwatch.time(wrapper.mailbox());
            link.poll();
        }
        for (const chip::GpuTicket& each : work)
            is_right &= driver.wait(each);
        return stopwatch.take_median();
    }

    /// All other channels get work that waits for a render that goes on and on.
    void hold_up_the_others() {
        chip::GpuJob endless = job;
        endless.steps = ~0u;
        endless.step_time = 5000;
        const chip::GpuTicket render =
            driver.submit(driver.open_channel(space, {GpuDataMaster::pixel}), endless);
        for (chip::GpuChannel* const channel : std::span(channels).subspan(1))
            driver.submit(*channel, job, {{render}});
    }

    void print(const char* what, unsigned start, unsigned signal) {
        const auto column = [](unsigned count) {
            count ? std::printf("%16u", count) : std::printf("%16s", "-");
        };
        std::printf("  %-40s", what);
        column(start);
        column(signal);
        std::printf("\n");
    }
    void measure(const char* what) {
        const unsigned start = kick_to_start(), signal = end_to_signal(1);
        is_right &= start != 0 && signal != 0;
        print(what, start, signal);
    }
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core bare({.name = "graphics-fw", .memory = Bench::image_address});
    chip::monitor::CountedCore core(bare);
    Bench bench(core);
    if (argc != 2 || !bare.load(argv[1])) return 2;
    core.start();
    if (!bench.host.boot()) return 1;

    std::printf("%-42s%16s%16s\n", "instructions for compute work", "kick to start",
                "end to signal");
    bench.measure("1 channel, the GPU off in between");
    bench.host.shared.area->keep_on = 1;
    bench.measure("1 channel");
    bench.print("32 channels, all with work ready", 0, bench.end_to_signal(most_channels));
    bench.hold_up_the_others();
    bench.measure("32 channels, 31 of them behind barriers");
    return bench.is_right ? 0 : 1;
}
