#pragma once
// Programs of changing priority that give the GPU random work, all at once. Any step that is lost
// or done twice, and any page that is, shows in a sum. Natively and on the image, where an
// interrupt can come at any instruction.

#include "chip/host/gpu/board.h"

#include <algorithm>
#include <random>

namespace graphics_test {

/// What the host asks of the firmware meanwhile.
struct Weather {
    const char* name;
    void (*make)(const chip::GpuInitData& shared);
};
inline constexpr Weather weathers[] = {
    {"Calm", [](const auto&) {}},
    {"StopsAtEveryCheck",
     [](const auto& shared) {
         shared.config->progress_period = 24 * 170;
         shared.area->options.stop_test_mask = 7;
         shared.area->options.stop_test_interval = 1;
     }},
    {"OffPhases",
     [](const auto& shared) {
         shared.power->period = 4; // on the image a power-up and a drain take up to 1 ms
         shared.area->host_limits[0] = 45;
     }},
    {"OtherOptions",
     [](const auto& shared) {
         shared.config->no_state_save = shared.config->batch_stamps = 1;
         shared.config->invalidate_by_slot = shared.config->flush_interval = 1;
         shared.config->random_state_interval = 2;
         shared.area->options.always_ask_host = 1;
         shared.area->options.share_mode = shared.area->options.share_argument = 1;
     }},
    {"TracedAndSleepy",
     [](const auto& shared) {
         shared.area->options.trace_categories = ~0u;
         shared.config->follow_local_power = 1;
         shared.config->guard_time = 100;
         shared.power->energy_counters = 1;
     }},
};

class Crowd {
  public:
    Crowd(chip::GpuBoard& board, unsigned seed)
        : board_(board), driver_(board.driver), random_(seed) {
        add_program(0, true, 1);
        add_program(1, false, 2);
        add_program(2, true, 1);
        add_program(2, true, 3);
        add_program(3, true, 2);
        driver_.refuses = 2;
    }

    /// False when work is refused or doesn't signal.
    bool work(unsigned jobs) {
        while (tickets_.size() < jobs) {
            if (below(30) == 0 && !replace(programs_[below(programs_.size())])) return false;
            tickets_.push_back(submit_something(programs_[below(programs_.size())]));
            if (!tickets_.back()) return false;
            if (below(3) == 0) board_.run_for(below(20) ? 100 : 5000);
            if (below(10) == 0) board_.ignore_for(below(5000));
        }
        return std::ranges::all_of(tickets_,
                                   [this](const auto& work) { return driver_.wait(work); });
    }
    bool are_sums_right() const {
        return std::ranges::all_of(
            programs_, [](const Program& program) { return *program.sum == program.expected; });
    }

  private:
    /// Has channels of every kind, of one class.
    struct Program {
        chip::GpuChannel &vertex, &pixel, &compute;
        chip::GpuParameterBuffer& buffer;
        chip::GpuObject<std::uint64_t> sum;
        std::uint64_t expected = 0;

        std::array<chip::GpuChannel*, 3> channels() const { return {&vertex, &pixel, &compute}; }
    };

    void add_program(std::uint32_t priority_class, bool preempts, std::uint32_t most_blocks) {
        using enum chip::GpuDataMaster;
        chip::GpuAddressSpace& space = driver_.open_address_space();
        const auto channel = [&](chip::GpuDataMaster kind) -> chip::GpuChannel& {
            return driver_.open_channel(space, {kind, priority_class, preempts, /*depth=*/4});
        };
        programs_.push_back({channel(vertex), channel(pixel), channel(compute),
                             driver_.open_buffer(space, {.most_blocks = most_blocks}),
                             space.make<std::uint64_t>()});
    }

    /// Another program comes, with the numbers and the memory of one that has gone.
    bool replace(Program& program) {
        for (chip::GpuChannel* const channel : program.channels()) {
            const auto work = std::ranges::find(tickets_.rbegin(), tickets_.rend(), channel,
                                                &chip::GpuTicket::channel);
            if (work != tickets_.rend() && !driver_.wait(*work)) return false;
        }
        for (chip::GpuChannel* const channel : program.channels())
            channel->forget();
        program.buffer.forget();
        return true;
    }

    chip::GpuTicket submit_something(Program& program) {
        const chip::GpuJob job{.name = 'x',
                               .delay = below(2) * 30,
                               .steps = 1 + below(below(4) ? 12 : 80),
                               .value = 1 + below(1000),
                               .sum = program.sum.address};
        if (below(5) == 0)
            for (chip::GpuChannel* const each : program.channels())
                each->record().priority_class = below(4);
        program.expected += std::uint64_t{job.steps} * job.value;
        switch (below(3)) {
        case 0: {
            const chip::GpuJob render{.name = 'r', .steps = 1 + below(10), .sum = job.sum};
            const chip::GpuDrawOptions options{.reports_parts = below(2) == 0};
            const auto [geometry, picture] =
                driver_.draw({program.vertex, program.pixel, program.buffer, job, render, options});
            tickets_.push_back(geometry);
            return picture;
        }
        case 1:
            return driver_.submit(program.pixel, job);
        default:
            // Only here: vertex work that is out of memory waits for all that stands in front of
            // its render, and keeps that of other programs from running.
            if (tickets_.empty() || below(3)) return driver_.submit(program.compute, job);
            return driver_.submit(program.compute, job, {{tickets_.back(), below(4) == 0}});
        }
    }

    std::uint32_t below(std::size_t limit) { return static_cast<std::uint32_t>(random_() % limit); }

    chip::GpuBoard& board_;
    chip::GpuDriver& driver_;
    std::minstd_rand random_;
    std::vector<Program> programs_;
    std::vector<chip::GpuTicket> tickets_;
};

} // namespace graphics_test
