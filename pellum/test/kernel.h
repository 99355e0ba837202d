#pragma once
// What the kernels under the framework have in their own way and tests need.

namespace chip {
class Machine;
}

namespace pellum::test {

/// Makes time pass: the first on the chip's side, the second in the firmware once its kernel runs.
void connect_clock(chip::Machine& machine);
void start_clock();

/// The kernel's numbers for three priorities.
enum class Urgency : unsigned char { high, normal, low };
int priority(Urgency urgency);

} // namespace pellum::test
