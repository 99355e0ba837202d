#pragma once
// Measures where the firmware's time goes.

#include "dmaio/hardware.h"
#include "dmaio/host_region.h"

namespace dmaio {

/// Where the host wants to read it.
extern host_region statistics_buffer;

void stats_reset();
void stats_publish();

// The main loop.
void stats_pass_begin();
void stats_pass_end();
void stats_wait_begin();
void stats_wait_end();
void stats_count_pass();
void stats_count_wait();

// The shims' interrupt handler, and each shim's part of it, which answer with the time. Interrupt
// context.
void stats_isr_begin();
void stats_isr_end();
std::uint64_t stats_slot_begin(std::uint32_t shim_index, Direction direction);
std::uint64_t stats_slot_end(std::uint32_t shim_index, Direction direction);

} // namespace dmaio
