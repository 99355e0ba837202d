// camera-depth-bench-host IMAGE: counts the firmware's instructions for a depth map, and for
// unpacking a reference.

#include "camera/filters/IC/demo/script.h"
#include "camera/filters/PDE/demo/bench_marks.h"
#include "camera/filters/PDE/demo/factory_desk.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/counted_core.h"

#include <cstdio>

namespace {

// The rows follow the order of DepthOperation, whose values index them here and in Marks. The
// rounds have to equal what the firmware repeats between its two marks, because the limits are for
// one round.
constexpr struct {
    const char* name;
    unsigned rounds;
    double limit;
} operations[depth_operations] = {
    {"a frame with unchanged settings, from its message to the map's", depth_rounds, 166'000},
    {"a pair of the rear cameras, with the check of their alignment", depth_rounds, 333'000},
    // What the LZ4 library takes for the same file.
    {"unpacking a reference of 976 by 1,056 pixels", 1, 2'925'000},
};

// Takes the firmware's writes to the marks. The offset divided by 4 is the operation: 8 belongs to
// the third row.
struct Marks final : chip::Device {
    explicit Marks(chip::monitor::CountedCore& counted) : core(counted) {}
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned, std::uint64_t is_end) override {
        // At an end, 3,320,000 instructions over 20 rounds give 166,000, which a frame may just
        // take.
        if (is_end != 0)
            counts[offset / 4] =
                static_cast<double>(core.instructions() - start) / operations[offset / 4].rounds;
        // An end sets this too, but the next operation's first write sets it again before anything
        // is counted.
        start = core.instructions();
    }

    chip::monitor::CountedCore& core;
    std::uint64_t start = 0;
    double counts[depth_operations] = {};
};

} // namespace

int main(int argc, char** argv) {
    constexpr std::uint32_t board_id = 194;
    chip::monitor::Core core({.name = "depth-bench", .lent_memory = 0x10000000});
    chip::monitor::CountedCore counted(core);
    chip::CameraWrapper wrapper(counted);
    chip::CameraBoard board(counted, wrapper);
    chip::Cameras cameras(board, board_id);
    Marks marks(counted);
    // The marks have to be in place before the firmware starts, as it writes to them while it
    // runs.
    counted.attach(depth_marks_address, 4 * depth_operations, marks);

    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));
    FactoryDesk factory(core, board, cameras);
    bool good = true, ended = false;
    host.log().listen([&](LogKind, std::string_view text) {
        const std::string line(text);
        // The desk hears the line first, whatever good is by then: after one failure the firmware
        // still gets answers to its requests, and can reach its last line.
        good = factory.hear(line) && line != raw_bad && good;
        ended = ended || line == raw_good || line == raw_bad;
    });
    // The listener changes good during the wait, so it is read last.
    good = host.start({.platform = board_id}) && host.wait([&] { return ended; }) && good;
    std::printf("%-66s %9s %9s\n", "instructions", "", "at most");
    for (unsigned i = 0; i < depth_operations; ++i) {
        const auto& [name, rounds, limit] = operations[i];
        std::printf("%-66s %9.0f %9.0f\n", name, marks.counts[i], limit);
        // Counts begin at 0, so an operation whose end was not marked fails here, too.
        good = good && marks.counts[i] > 0 && marks.counts[i] <= limit;
    }
    return good ? 0 : 1;
}
