#pragma once
// What makes time pass in a test; each kernel has its own way.

namespace chip {
class Machine;
}

namespace pellum::test {
void connect_clock(chip::Machine& machine);
void start_clock(); ///< called by the firmware, once its kernel runs
} // namespace pellum::test
