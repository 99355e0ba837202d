#include "arch/processor.h"
#include "kernel/port.h"
#include "kernel/power/power_context.h"
#include "kernel/power/sleep.h"

// Next to what points to them.
[[gnu::section("_kor_power")]] static constinit kor_hibernation_context registers{};
[[gnu::section("_kor_power")]] static constinit kor_floating_point_context floating_point{};

std::uint32_t _kor_arch_hibernate() { return _arm_arch_hibernate(&registers, &floating_point); }

void _kor_halt() { arch::stop(); }
