#pragma once
// How the firmware gets onto the processor, and off it. Two ports: start/ is the image's, native/
// the same road inside a Linux process.

#include "pellum/link/report.h"

#include <cstddef>
#include <cstdint>

extern "C" {
/// Cold starts since the image was loaded.
extern std::uint64_t bsp_restart_cntr;
/// Not 0 once the firmware has been suspended: the next reset may resume it.
extern std::uint64_t suspended;

/// Keeps the processor's state where the loss of power doesn't reach it, and answers 1. When the
/// host has started the firmware again the same call answers 0. With interrupts masked.
int suspend();

/// What the image runs.
void firmware_main();
}

namespace lindu {

/// Ends in a function on a stack that stands at its own address, whatever the caller's is.
[[noreturn]] void end_on_low_stack(void (*function)());

using pellum::ImageSections;
ImageSections image_sections();

} // namespace lindu
