// position-bench-host IMAGE: counts the firmware's instructions for a sample of a lens, a thousand
// of which come in a second. Fails when one takes more than its share of its millisecond, at an
// instruction a nanosecond.

#include "camera/drivers/FOCUS/bench/marks.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/counted_core.h"

#include <cstdio>

namespace {

struct Row {
    const char* what;
    double limit;
};
constexpr Row rows[] = {{},
                        {"from its read to the drives along three axes", 20'000},
                        {"of the focus's loop, from its tick to the drive", 20'000},
                        {"of both loops, from its tick to the drives", 30'000},
                        {"from its read to the drive of a lens that only focuses", 15'000}};

struct Mark final : chip::Device {
    explicit Mark(chip::monitor::CountedCore& counted) : core(counted) {}
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t, unsigned, std::uint64_t mark) override {
        if (mark > begin_row && mark < std::size(rows)) {
            const double count = static_cast<double>(core.instructions() - start) / bench_rounds;
            std::printf("instructions for a sample %s: %.0f, at most %.0f\n", rows[mark].what,
                        count, rows[mark].limit);
            is_good &= count > 0 && count <= rows[mark].limit;
        }
        is_over = mark == end_of_bench;
        start = core.instructions();
    }

    chip::monitor::CountedCore& core;
    std::uint64_t start = 0;
    bool is_good = true, is_over = false;
};

/// A lens that trembles by a micrometre, so that each sample needs new drives.
struct Stream final : chip::SmbusTarget {
    bool acknowledges() override { return true; }
    void receive(std::span<const std::uint8_t> bytes) override {
        const bool are_drives = bytes.size() == 3;
        samples += !are_drives;
        next = 0;
    }
    std::uint8_t send() override {
        const unsigned count = samples % 16;
        const unsigned halls[] = {0, count << 4, count};
        return static_cast<std::uint8_t>(next < 3 ? halls[next++] : 0x10 + samples % 2);
    }

    unsigned samples = 0, next = 0;
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "position-bench", .lent_memory = 0x10000000});
    chip::monitor::CountedCore counted(core);
    chip::CameraWrapper wrapper(core);
    chip::CameraBoard board(core, wrapper);
    chip::SmbusRegisters lens(1), single(1);
    Stream stream, singleStream;
    lens[0x01] = single[0x01] = 1; // a revision that is supported
    board.bus(1).connect(lens_address, &lens);
    board.bus(1).connect(lens_address + 1, &stream);
    board.bus(1).connect(single_address, &single);
    board.bus(1).connect(single_address + 1, &singleStream);
    Mark mark(counted);
    counted.attach(mark_address, 4, mark);

    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));
    const bool done = host.start({.platform = 194}) && host.wait([&] { return mark.is_over; });
    return done && mark.is_good ? 0 : 1;
}
