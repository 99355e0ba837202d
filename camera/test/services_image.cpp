// camera-services-test IMAGE: files and traces on their way to the host, from the real image.

#include "camera/test/image.h"
#include "chip/host/camera/rpc_server.h"

#include <numeric>

using namespace camera;

namespace {

constexpr std::uint64_t millisecond = 24'000;

struct Chip : test::ImageChip {
    using ImageChip::ImageChip;
    bool start() {
        return host.start() && ask(TestOpcode::enable_rpc, 1 << test_trace_type) != ~0u;
    }
    /// Longer than any flush time.
    bool rest() {
        return host.wait([&, end = core.now() + 50 * millisecond] { return core.now() > end; });
    }

    /// Whether the host has these groups and no others, each from its first to its last record.
    bool has(std::initializer_list<std::pair<std::uint32_t, std::uint32_t>> groups) {
        std::vector<std::vector<std::uint32_t>> wanted, got;
        for (const auto& [first, last] : groups) {
            auto& numbers = wanted.emplace_back(last - first + 1);
            std::iota(numbers.begin(), numbers.end(), first);
        }
        for (const auto& group : server.traces) {
            auto& numbers = got.emplace_back();
            for (const rpc::TraceRecord& record : group)
                numbers.push_back(record.arguments[0]);
        }
        if (got == wanted) return true;
        for (const auto& numbers : got)
            std::printf("a group of %zu from %u on\n", numbers.size(), numbers.front());
        return false;
    }

    chip::RpcServer server{host};
};

bool writes_files(Chip& chip) {
    if (!chip.start()) return false;
    // The last one has room only in the heap that the host has lent.
    for (const std::uint32_t size : {1u, 4099u, 9u << 20}) {
        if (chip.ask(TestOpcode::write_file, size) != size) return false;
        const std::vector<std::byte>& file = chip.server.files[test_file];
        for (std::uint32_t i = 0; i < size; ++i)
            if (file.size() != size || file[i] != test_file_byte(i)) return false;
    }
    return true;
}

bool groups_traces(Chip& chip) {
    return chip.start() && chip.ask(TestOpcode::trace, 65) == 65 && chip.rest() &&
           chip.has({{1, 64}}) && chip.ask(TestOpcode::trace, 1) == 1 && chip.rest() &&
           chip.has({{1, 64}, {65, 66}});
}

bool outlives_a_stalled_host(Chip& chip) {
    if (!chip.start()) return false;
    chip.server.stall(true);
    // A quick host can keep the client's task from running: it must have taken the first group.
    chip.ask(TestOpcode::trace, 65);
    if (!chip.host.wait([&] { return chip.server.has_waiting(); })) return false;
    chip.ask(TestOpcode::trace, 135);
    if (!chip.says("Both ping and pong trace buffer is full!")) return false;
    chip.server.stall(false);
    return chip.rest() && chip.ask(TestOpcode::trace, 5) == 5 && chip.rest() &&
           chip.has({{1, 64}, {65, 128}, {129, 192}, {201, 205}});
}

bool delivers_before_it_sleeps(Chip& chip) {
    if (!chip.start()) return false;
    chip.server.stall(true);
    chip.ask(TestOpcode::trace, 70);
    if (!chip.host.wait([&] { return chip.server.has_waiting(); })) return false;
    chip.order(TestOpcode::suspend);
    // Shorter than the flush time: it is the suspend that sends the second group.
    chip.host.wait([&, end = chip.core.now() + millisecond] { return chip.core.now() > end; });
    chip.server.stall(false);
    if (!chip.host.wait_for_sleep() || !chip.has({{1, 64}, {65, 70}})) return false;
    chip.wrapper.reset();
    return chip.host.resume() && chip.ask(TestOpcode::trace, 2) == 2 && chip.rest() &&
           chip.has({{1, 64}, {65, 70}, {71, 72}}) && chip.server.traces[2][1].timeCode != 0;
}

bool works_and_profiles(Chip& chip) {
    if (!chip.start()) return false;
    const std::uint32_t microseconds = chip.ask(TestOpcode::work, 10);
    for (int round = 0; round < 200; ++round) // more often than there are tasks
        if (chip.ask(TestOpcode::profile_tasks, 2) != 2) return false;
    chip.ask(TestOpcode::show_profile);
    return microseconds >= 9'900 && microseconds < 12'000 && chip.says("IDLETASK [  0] - time") &&
           chip.says("EVT#3: PARALLELTASK_JOB_DONE");
}

} // namespace

int main(int argc, char** argv) {
    constexpr test::ImagePart<Chip> parts[] = {
        {"writes files and reads them back", writes_files},
        {"sends 64 of 65 trace records in one group", groups_traces},
        {"goes on tracing after a stalled host", outlives_a_stalled_host},
        {"delivers both groups when it is suspended in an exchange", delivers_before_it_sleeps},
        {"has workers side by side, and profilers that come and go", works_and_profiles},
    };
    return test::run_parts<Chip>(parts, argc, argv);
}
