// camera-test IMAGE: the image's road from the reset to a command's answer.

#include "camera/test/host.h"
#include "chip/monitor/core.h"

using camera::TestOpcode;
using camera::test::Host;

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "camera-fw", .lent_memory = 0x10000000});
    if (argc < 2 || !core.load(argv[1])) return 1;
    Host host(core);
    host.boot();
    const auto answer = host.ask(TestOpcode::count);
    std::printf("%s\nanswer %u\n", host.log.c_str(), answer.value);
    return 0;
}
