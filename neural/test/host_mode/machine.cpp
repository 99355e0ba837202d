// neural-host-mode IMAGE: nobody answers the firmware, which must come up all the same and say so
// on its serial port.

#include "chip/host/neural/neural_host.h"
#include "chip/monitor/core.h"

#include <cstdio>

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "neural"});
    if (argc < 2 || !core.load(argv[1])) return 2;
    chip::NeuralHost devices(core);
    const chip::SharedMemory memory = core.lend(20 << 20);
    devices.wrapper().scratch()[0] = memory.address;
    devices.wrapper().scratch()[4] = memory.size;
    const std::string& console = devices.wrapper().console().output();
    const auto says = [&](const char* words) { return console.find(words) != console.npos; };
    core.start();
    const bool is_up = core.run_until(24'000'000, [&] { return says("Heap used"); });
    core.switch_off();
    std::puts(console.c_str());
    return is_up && says("mode = HOST") && says("Extra heap") ? 0 : 1;
}
