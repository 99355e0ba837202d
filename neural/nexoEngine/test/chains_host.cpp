// Runs the random chains on the image: they have to give the digest that XNNPACK gives on the host.

#include "chip/host/neural/neural_task.h"
#include "chip/host/neural/random_network.h"
#include "chip/monitor/core.h"
#include "neural/nexoEngine/test/chains.h"

#include <cstdio>

namespace {

// Runs the seeds one after another and folds each output into the digest so far, so the seeds must
// run in rising order and none may be skipped. One chain that can't be set up or run ends the loop
// at once, since the digest could no longer match.
bool run_chains(chip::Coprocessor& core) {
    chip::NeuralHost host(core);
    if (!host.start()) return false;
    std::uint32_t digest = chip::digest({});
    for (std::uint32_t seed = 0; seed < chain_count; ++seed) {
        // Link choice and input filling follow the same rule as the XNNPACK run in
        // numbers_test.cpp; both must change together.
        chip::NeuralTask task(host, chip::random_network(seed), {.wrong_links = seed % 2 != 0});
        chip::fill_randomly(task.input(), seed);
        if (!task || !task.run()) {
            std::printf("chain %u has not run\n", seed);
            return false;
        }
        digest = chip::digest(task.output(), digest);
    }
    std::printf("%u chains, digest %#x\n", chain_count, digest);
    return digest == chains_digest && host.power_down();
}

} // namespace

// Exits with 2 when no image is given or it doesn't load, with 1 when a chain or the digest fails.
int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "neural"});
    if (argc < 2 || !core.load(argv[1])) return 2;
    const bool good = run_chains(core);
    core.switch_off();
    return good ? 0 : 1;
}
