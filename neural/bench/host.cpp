// neural-bench IMAGE: the firmware's instructions from a call's doorbell to that of its end event,
// with the engine's power-up, and its heap when the host has all that it may have. Fails when
// either is above its limit.

#include "chip/host/neural/neural_task.h"
#include "chip/host/pellum/debug_client.h"
#include "chip/monitor/counted_core.h"
#include "chip/monitor/world.h"

#include <cstdio>
#include <cstdlib>

namespace {

/// 1 % of a frame at 240 fps, at one instruction a nanosecond.
constexpr unsigned instruction_limit = 41'000;
/// With some 2000 ranges wired, wiring the command and the statistics takes longer.
constexpr unsigned crowded_limit = 45'000;

chip::Network layers(unsigned count) {
    const chip::NetworkLayer pooling{.operation = chip::layer::Operation::max_pooling};
    return {{4, 4, 1}, std::vector(count, pooling)};
}

class Bench {
  public:
    explicit Bench(chip::monitor::Core& core) : counted_(core) {
        counted_.listener = [this](const chip::Device&, std::uint64_t, bool) { look(); };
    }
    chip::NeuralHost& host() { return host_; }
    bool row(const char* name, unsigned tds, bool statistics, unsigned limit = instruction_limit);
    bool fill();
    bool heap(const char* name);

  private:
    /// Before each access: the one before it may have rung for the back channel.
    void look() {
        const std::uint32_t channel = host_.link().channel("IO_T2H").group();
        const bool rung =
            host_.wrapper().doorbells().read(chip::Doorbells::host_clears, 4) >> channel & 1;
        if (rung && !is_rung_) rung_at_ = previous_;
        is_rung_ = rung;
        previous_ = static_cast<std::uint32_t>(counted_.instructions());
    }
    /// The host stays out of the way until the firmware has nothing left to do.
    void let_it_work() {
        constexpr std::uint64_t half_a_millisecond = 12'000;
        for (const std::uint64_t end = counted_.now() + half_a_millisecond; counted_.now() < end;)
            chip::monitor::world::keep_still(end);
        look();
        host_.link().poll();
        is_rung_ = false;
    }

    chip::monitor::CountedCore counted_;
    chip::NeuralHost host_{counted_};
    bool is_rung_ = false;
    std::uint32_t previous_ = 0, rung_at_ = 0;
};

bool Bench::row(const char* name, unsigned tds, bool statistics, unsigned limit) {
    chip::NeuralTask task(host_, layers(tds));
    if (!task || !task.run(statistics)) return false;
    std::vector<sCQelCmdProgramEvent>& events = host_.back_channel().events;
    events.clear();
    let_it_work();

    const sCQelCmdProcedureCall call = task.next_call(statistics);
    const std::uint32_t begin = previous_;
    host_.commands().send(std::as_bytes(std::span(&call, 1)), sizeof(call.header), [](auto) {});
    for (int turn = 0; turn < 1000; ++turn) {
        let_it_work();
        if (events.size() == 2) break;
        let_it_work();
        counted_.pause(); // the engine's turn
    }
    const unsigned to_event = rung_at_ - begin;
    let_it_work();
    std::printf("%-52s %9u %9u %9u\n", name, to_event, limit, previous_ - begin);
    return events.size() == 2 && events[1].kind == events[1].completed && to_event < limit;
}

/// All but the one program and process that a row needs. They stay until the machine ends.
bool Bench::fill() {
    const auto limits = host_.ask<sCQelCmdResourceInfo>(CQEL_CMD_RESOURCE_INFO_GET).value();
    const chip::NeuralProgram program = chip::write_program({layers(3)});
    std::vector<std::uint32_t> ids;
    while (ids.size() + 1 < limits.maxProgram) {
        const auto id = host_.load(program.place(counted_.lend(program.size())));
        if (!id) return false;
        ids.push_back(*id);
    }
    for (std::uint32_t n = 0; n + 1 < limits.maxProcess; ++n)
        if (!host_.create_process(ids[n % ids.size()])) return false;
    return true;
}

bool Bench::heap(const char* name) {
    chip::DebugClient debug(host_.link());
    std::string report; // the environment prints to the log
    host_.link().log().listen([&](LogKind, std::string_view line) { report += line; });
    debug.report_on(pellum::debug::Command::info, debug.environment().value().handle);
    host_.link().log().listen([](LogKind, std::string_view) {});
    const auto number_after = [&](std::string_view words) {
        return std::strtoul(&report[report.find(words) + words.size()], nullptr, 10);
    };
    const unsigned long used = number_after("Heap allocated space : ");
    const unsigned long size = used + number_after("Heap free space : ");
    std::printf("%-52s %9lu %9lu\n", name, used >> 10, size >> 10);
    return used < size;
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "neural"});
    if (argc < 2 || !core.load(argv[1])) return 2;
    Bench bench(core);
    if (!bench.host().start()) return 1;

    std::printf("%-52s %9s %9s %9s\n", "instructions of a call", "to event", "at most", "to rest");
    bool good = bench.row("3 layers", 3, false);
    good &= bench.row("3 layers, with statistics", 3, true);
    good &= bench.row("20 layers, with statistics", 20, true);
    good &= bench.fill();
    good &= bench.row("3 layers, with statistics, among 240 programs", 3, true, crowded_limit);
    std::printf("\n%-52s %9s %9s\n", "heap in KiB", "used", "of");
    good &= chip::NeuralTask(bench.host(), layers(3)) && bench.heap("240 programs, 496 processes");
    core.switch_off();
    return good ? 0 : 1;
}
