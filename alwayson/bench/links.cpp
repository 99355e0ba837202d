// hub-links-bench-host IMAGE: counts the firmware's instructions from the camera's doorbell to the
// answer of an I2C read of two bytes.

#include "alwayson/demo/machine.h"

#include <cstdio>

int main(int argc, char** argv) {
    namespace isp = zeph::link;
    /// Half of the 2 ms after which the camera logs an error, at 24 MHz.
    constexpr unsigned to_reach = 24'000, reads = 20;
    static HubMachine machine;
    if (argc != 2 || !machine.start(argv[1]) || !machine.hub.open() ||
        !machine.camera.open(isp::control))
        return 2;

    const auto request =
        chip::hub::pack(isp::I2CRequest{0, 0, zeph::board::companion_address, 0, 2});
    std::uint64_t instructions = 0;
    for (unsigned i = 0; i < reads; ++i) {
        machine.hub.pass(1000); // each read finds the processor asleep
        const std::uint64_t before = machine.core.instructions();
        if (!machine.camera.ask(isp::control, isp::i2c_read, request)) return 1;
        instructions += machine.core.instructions() - before;
    }
    std::printf("instructions for an I2C read of the camera's: %u   to reach: %u\n",
                static_cast<unsigned>(instructions / reads), to_reach);
    return instructions / reads <= to_reach ? 0 : 1;
}
