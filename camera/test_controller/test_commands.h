#pragma once
// The commands of the test controller, in the host's buffer.

#include <cstddef>
#include <cstdint>

namespace camera {

enum class TestOpcode : std::uint32_t {
    count = 1,      ///< how many commands have come so far
    reverse = 2,    ///< turns the bytes behind the command around
    call_host = 3,  ///< answers what the host's test_procedure makes of the value
    suspend = 4,    ///< answers three times the value when the firmware has been to sleep
    shut_down = 5,  ///< no answer
    fault = 6,      ///< reads where nothing is; no answer
    late_fault = 7, ///< the same in an interrupt handler, soon
    fill_log = 8,   ///< as many lines as the value says
    cadence = 9,    ///< of the doorbell for answers, in microseconds

    lending = 20,  ///< a LendingCommand of lending_commands.h
    dump = 21,     ///< a bundle whose largest file has so many bytes; 0: none any more
    networks = 22, ///< a NetworkCommand of network_commands.h

    power_on = 30,   ///< the camera's board; answers how many cameras it has
    show_board = 31, ///< in the log
    power_off = 32,  ///< answers how many bytes of the heap are in use afterwards

    enable_rpc = 40,    ///< with the value as the mask of traces
    write_file = 41,    ///< test_file with so many bytes; answers as many when they read back
    trace = 42,         ///< so many records of test_trace_type, numbered on from 1
    work = 43,          ///< two workers wait so many ms each; answers the microseconds for both
    profile_tasks = 44, ///< prints who has used the processor in so many ms
    show_profile = 45,  ///< prints the trace points so far
};

inline constexpr std::uint32_t test_procedure = 0x100;
inline constexpr std::uint32_t test_trace_type = 2;
inline constexpr char test_file[] = "pattern.bin";
constexpr std::byte test_file_byte(std::uint32_t index) {
    return static_cast<std::byte>(index * 0x9E3779B1 >> 24); // doesn't repeat with any page
}

struct TestCommand {
    TestOpcode opcode;
    std::uint32_t value; ///< also the answer's
};

} // namespace camera
