#pragma once
// What the kernels under the framework have in their own way and tests need.

#include "chip/coprocessor.h"

#include <memory>

namespace pellum::test {

/// What time needs on the chip's side, as long as it lives.
std::shared_ptr<void> connect_clock(chip::Coprocessor& core);
/// What the firmware does before the framework starts the kernel, and once it runs.
void start_kernel();
void start_clock();

/// The kernel's numbers for three priorities.
enum class Urgency : unsigned char { high, normal, low };
int priority(Urgency urgency);

} // namespace pellum::test
