// Runs the random chains on the image: they have to give the digest that XNNPACK gives on the host.

#include "chip/host/neural/neural_task.h"
#include "chip/host/neural/random_network.h"
#include "neural/nexoEngine/test/chains.h"

#include <cstdio>

int main(int, char** argv) {
    MACHINE
    if (!host.start()) return 1;
    std::uint32_t digest = chip::digest({});
    for (std::uint32_t seed = 0; seed < chain_count; ++seed) {
        chip::NeuralTask task(host, chip::random_network(seed), {.wrong_links = seed % 2 != 0});
        chip::fill_randomly(task.input(), seed);
        if (!task || !task.run()) {
            std::printf("chain %u has not run\n", seed);
            return 1;
        }
        digest = chip::digest(task.output(), digest);
    }
    std::printf("%u chains, digest %#x\n", chain_count, digest);
    return digest != chains_digest;
}
