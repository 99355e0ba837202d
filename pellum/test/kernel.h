#pragma once
// What the kernels under the framework have in their own way and tests need.

#include "chip/coprocessor.h"

#include <memory>

namespace pellum::test {

/// Makes time pass: the first on the chip's side, as long as it lives, the second in the firmware
/// once its kernel runs.
std::shared_ptr<void> connect_clock(chip::Coprocessor& core);
void start_clock();

/// The kernel's numbers for three priorities.
enum class Urgency : unsigned char { high, normal, low };
int priority(Urgency urgency);

} // namespace pellum::test
