#pragma once
// The commands of the test controller, in the host's buffer.

#include <cstdint>

namespace camera {

enum class TestOpcode : std::uint32_t {
    count = 1,      ///< how many commands have come so far
    reverse = 2,    ///< turns the bytes behind the command around
    call_host = 3,  ///< sends the value to the host as a command of the firmware's, and answers its
                    ///< answer
    suspend = 4,    ///< answers three times the value when the firmware has been to sleep
    shut_down = 5,  ///< no answer
    fault = 6,      ///< reads where nothing is; no answer
    late_fault = 7, ///< the same in an interrupt handler, soon
    fill_log = 8,   ///< as many lines as the value says
    cadence = 9,    ///< of the doorbell for answers, in microseconds
};

struct TestCommand {
    TestOpcode opcode;
    std::uint32_t value; ///< also the answer's
};

} // namespace camera
