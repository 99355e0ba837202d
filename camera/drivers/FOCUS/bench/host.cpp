// position-bench-host IMAGE: counts the firmware's instructions for a sample of a lens along three
// axes, from its read to both drives. Fails when it takes more than a fiftieth of its millisecond,
// at an instruction a nanosecond.

#include "camera/drivers/FOCUS/bench/marks.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/counted_core.h"

#include <cstdio>

namespace {

constexpr double limit = 20'000;

struct Mark final : chip::Device {
    explicit Mark(chip::monitor::CountedCore& counted) : core(counted) {}
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t, unsigned, std::uint64_t is_end) override {
        if (is_end != 0) count = static_cast<double>(core.instructions() - start) / bench_rounds;
        start = core.instructions();
    }

    chip::monitor::CountedCore& core;
    std::uint64_t start = 0;
    double count = 0;
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "position-bench", .lent_memory = 0x10000000});
    chip::monitor::CountedCore counted(core);
    chip::CameraWrapper wrapper(core);
    chip::CameraBoard board(core, wrapper);
    chip::SmbusRegisters lens(1), stream(0);
    lens[0x01] = 1; // a revision that is supported
    board.bus(1).connect(lens_address, &lens);
    board.bus(1).connect(lens_address + 1, &stream);
    Mark mark(counted);
    counted.attach(mark_address, 4, mark);

    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));
    const bool done = host.start({.platform = 194}) && host.wait([&] { return mark.count > 0; });
    std::printf("instructions for a sample, from its read to both drives: %.0f, at most %.0f\n",
                mark.count, limit);
    return done && mark.count <= limit ? 0 : 1;
}
