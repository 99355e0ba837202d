// motion-bench-host IMAGE: the attitude filter's errors and cost; then what the motion thread costs
// while its user climbs stairs, with everything switched on.

#include "alwayson/demo/machine.h"
#include "alwayson/motion/bench/cost.h"
#include "chip/host/hub/motion_host.h"
#include "chip/surroundings/activities.h"

#include <cstdio>

namespace {

using namespace chip::hub;

/// A tenth of the processor at 24 MHz.
constexpr unsigned long thread_budget = 2'400'000;

bool measure_thread(const char* image) {
    static HubMachine machine;
    HubHost& hub = machine.hub;
    MotionHost motion(hub, [](std::uint32_t) { return ""; });
    hub.listen([&](const Report& report) { motion.take(report); });
    const auto cost = [&] {
        return unpack<MotionCost>(hub.get("wakehint", MotionCost::property).reply);
    };

    // A fit of the compass is what goes deepest into the stack.
    chip::tumble(machine.world, 0, 2, 1);
    chip::go(machine.world, 2, 40, chip::Gait::walking(1), 6);
    bool runs = machine.start(image, Boot::repeatable(1)) && hub.open() && motion.introduce() &&
                motion.send(motion::Configure{.enableActivity = 1, .enableStepCounting = 1});
    // Microseconds, so each service runs at 200 Hz.
    for (const char* const service : {"devmotion", "devmotion6", "devmotion10"})
        runs = runs && hub.set(service, zeph::property::interval, 5000);
    if (!runs) return false;
    // The first read switches the firmware's accounting on, so its answer is dropped. The six
    // seconds after it let everything settle before the measured stretch.
    cost();
    machine.pass_quietly(6);

    constexpr unsigned milliseconds = 2 * 2560; // two passes of the pedometer
    // Emptied so that its size afterwards counts just the measured stretch.
    motion.attitudes.clear();
    const MotionCost before = cost();
    machine.pass_quietly(milliseconds / 1000.0);
    const MotionCost after = cost();
    // The earlier handler refers to the local `motion`, while the static machine and its hub live
    // on after this function.
    hub.listen([](const Report&) {});

    // Multiplying first keeps the precision of the whole-number division: 12,288,000 instructions
    // in 5120 ms are 2,400,000 a second, which just misses the budget.
    const unsigned long a_second = (after.instructions - before.instructions) * 1000 / milliseconds;
    std::printf("%-46s %9s %9s\n", "the thread \"vqa\"", "", "to reach");
    std::printf("  %-44s %9lu %9lu\n", "instructions a second", a_second, thread_budget);
    std::printf("  %-44s %9lu %9lu\n", "bytes of its stack", after.stack_used,
                after.stack_size * 3 / 4);
    std::printf("  with three device-motion services at 200 Hz, steps (%u) and floors\n",
                motion.latest<motion::StepReport>().count);
    // At one attitude every 5 ms, 5120 ms give 1024, and 1019 are enough. A rate of zero must fail
    // by itself: until the firmware has found the thread it answers with zeros, which would pass
    // the limits on instructions and stack.
    return motion.attitudes.size() >= milliseconds / 5 - 5 &&
           motion.latest<motion::StepReport>().count != 0 &&
           (motion.device_motions["devmotion"].back().flags & motion::status::has_heading) &&
           a_second != 0 && a_second < thread_budget &&
           after.stack_used <= after.stack_size * 3 / 4;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    // Measured first and kept, so that the thread's figures are printed even when the filter
    // misses its own. A missed figure exits with 1, wrong arguments with 2.
    const bool filter_holds = measure_attitude_filter();
    return measure_thread(argv[1]) && filter_holds ? 0 : 1;
}
