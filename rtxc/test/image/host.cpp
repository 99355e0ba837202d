// rtxc-test IMAGE: runs the image and prints what it says.

#include "chip/monitor/core.h"
#include "rtxc/bare/surroundings.h"

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "rtxc-test"});
    const rtxc::Surroundings surroundings(core);
    if (argc != 2 || !core.load(argv[1])) return 1;
    core.start();
    const std::uint64_t end = core.now() + 24'000'000;
    while (!core.stopped() && core.now() < end)
        core.pause();
    return 0;
}
