// buses-bench-host IMAGE: counts the firmware's instructions for a transfer on an I2C bus. Fails
// when one takes more than a tenth of its time on the wire, at an instruction a nanosecond.

#include "camera/drivers/bench/marks.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/counted_core.h"

#include <cstdio>

namespace {

// In instructions per transfer: six bytes are 48 bits, so 48 microseconds at 1 MHz, and a tenth of
// that is 4800 instructions at one a nanosecond.
constexpr double limit = 4800;
// Indexed by BusOperation, so the order has to follow that enumeration.
constexpr const char* names[bus_operations] = {
    "write three bytes to a register, and wait",
    "queue that write, send it if the blanking allows, and be told",
    "read two bytes from a register",
};

// A device with one word per operation. Writing 0 there notes the instruction count, and writing
// anything else stores the average per round: a 1 at offset 8 fills counts[2], and 960000
// instructions over 200 rounds give 4800.
struct Marks final : chip::Device {
    explicit Marks(chip::monitor::CountedCore& counted) : core(counted) {}
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned, std::uint64_t is_end) override {
        if (is_end != 0)
            counts[offset / 4] = static_cast<double>(core.instructions() - start) / bench_rounds;
        start = core.instructions();
    }

    chip::monitor::CountedCore& core;
    std::uint64_t start = 0;
    // Zero until an operation has ended, which the wait in main relies on.
    double counts[bus_operations] = {};
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "buses-bench", .lent_memory = 0x10000000});
    chip::monitor::CountedCore counted(core);
    chip::CameraWrapper wrapper(core);
    chip::CameraBoard board(core, wrapper);
    chip::SmbusRegisters device;
    board.bus(1).connect(bench_device, &device);
    Marks marks(counted);
    // Attached before the firmware starts, so that its first mark already lands here.
    counted.attach(marks_address, 4 * bus_operations, marks);

    // Wrong use or an image that doesn't load gives 2, to tell it from the 1 of a failed or too
    // slow benchmark.
    if (argc != 2 || !core.load(argv[1])) return 2;
    chip::PellumHost host(core, {wrapper.scratch(), wrapper.doorbells()},
                          *chip::read_version_record(core, 0));
    // The firmware measures in the order of the enumeration, so once the last count is there the
    // others are too. If the start or the wait fails, the table is still printed, but good stays
    // false.
    bool good = host.start({.platform = 194}) &&
                host.wait([&] { return marks.counts[bus_operations - 1] > 0; });
    std::printf("%-62s %9s %9s\n", "instructions, with interrupt and completion", "", "at most");
    for (unsigned i = 0; i < bus_operations; ++i) {
        std::printf("%-62s %9.0f %9.0f\n", names[i], marks.counts[i], limit);
        good = good && marks.counts[i] <= limit;
    }
    return good ? 0 : 1;
}
