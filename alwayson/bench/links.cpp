// hub-links-bench-host IMAGE: counts the firmware's instructions from the camera's doorbell to the
// answer of an I2C read of two bytes, and for each byte on the modem's line.

#include "alwayson/demo/machine.h"

#include <cstdio>

namespace {

bool report(const char* what, std::uint64_t instructions, unsigned to_reach) {
    std::printf("instructions for %s: %u   to reach: %u\n", what,
                static_cast<unsigned>(instructions), to_reach);
    return instructions <= to_reach;
}

bool measure_camera(HubMachine& machine) {
    namespace isp = zeph::link;
    /// Half of the 2 ms after which the camera logs an error, at 24 MHz.
    constexpr unsigned to_reach = 24'000, reads = 20;
    if (!machine.camera.open(isp::control)) return false;
    const auto request =
        chip::hub::pack(isp::I2CRequest{0, 0, zeph::board::companion_address, 0, 2});
    std::uint64_t instructions = 0;
    for (unsigned i = 0; i < reads; ++i) {
        machine.hub.pass(1000); // each read finds the processor asleep
        const std::uint64_t before = machine.core.instructions();
        if (!machine.camera.ask(isp::control, isp::i2c_read, request)) return false;
        instructions += machine.core.instructions() - before;
    }
    return report("an I2C read of the camera's", instructions / reads, to_reach);
}

/// The modem asks for echoes, with the trace as it is after the start. The handshakes' instructions
/// count, and their bytes don't. So does what the line's model does while the firmware is at work.
bool measure_modem(HubMachine& machine, std::size_t payload) {
    namespace wire = zeph::modem;
    /// A byte's time at 1.5 Mbaud and 24 MHz.
    constexpr unsigned to_reach = 160, echoes = 10;
    chip::hub::Modem& modem = *machine.board.modem;
    std::size_t answers = 0;
    modem.listener = [&](const auto& frame) { answers += frame.type == wire::echo_answer; };
    if (!machine.hub.set("baseband", wire::disabled, 0)) return false;
    const std::uint64_t before = machine.core.instructions();
    for (unsigned i = 0; i < echoes; ++i) {
        modem.send({wire::echo_request, chip::hub::Modem::Bytes(payload, 0x5a)});
        machine.core.run_until(24 * 10'000, [&] { return answers > i; });
        machine.hub.pass(500); // or the host's work on the next frame would count as the firmware's
    }
    const std::size_t bytes = echoes * (2 * (payload + wire::frame_overhead) + 4);
    const std::uint64_t instructions = machine.core.instructions() - before;
    char what[64];
    std::snprintf(what, sizeof what, "a modem byte, with payloads of %u",
                  static_cast<unsigned>(payload));
    const bool is_reached = report(what, instructions / bytes, to_reach);
    return machine.hub.pass(60'000) && answers == echoes && is_reached;
}

} // namespace

int main(int argc, char** argv) {
    static HubMachine machine;
    if (argc != 2 || !machine.start(argv[1]) || !machine.hub.open()) return 2;
    return measure_camera(machine) && measure_modem(machine, 240) && measure_modem(machine, 32) ? 0
                                                                                                : 1;
}
