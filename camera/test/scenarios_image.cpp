// camera-scenarios IMAGE PERCENT [SEED]: each scenario on a coprocessor of its own, with that much
// of the random runs. The whole of them takes longer than the monitor lets a machine work: run
// quarters.

#include "camera/test/image.h"
#include "camera/test/scenarios.h"

#include <cstdlib>

int main(int argc, char** argv) {
    if (argc < 3) return 1;
    const std::size_t percent = std::strtoul(argv[2], nullptr, 10);
    const std::uint64_t seed = argc > 3 ? std::strtoul(argv[3], nullptr, 10) : 1;
    int wrong = 0;
    for (const camera::test::Scenario& scenario : camera::test::scenarios) {
        const std::size_t rounds = scenario.rounds * percent / 100;
        camera::test::ImageChip chip(argv[1]);
        const bool right = chip.loaded && chip.host.start() &&
                           chip.ask(camera::TestOpcode::count) == 1 &&
                           scenario.is_so({chip.host, chip.io, chip.log, rounds, seed});
        std::printf("%s%s: %s", right ? "" : chip.log.c_str(), scenario.name, right ? "yes" : "NO");
        std::printf(rounds != 0 ? ", %zu rounds\n" : "\n", rounds);
        wrong += !right;
    }
    return wrong;
}
