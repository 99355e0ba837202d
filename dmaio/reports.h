#pragma once
// What the firmware tells of itself in its log, most of it for a crash log.

#include "dmaio/interrupts.h"
#include "dmaio/page.h"

namespace dmaio {

void print_shim_errors(const ShimErrors& errors);
void print_page(const dma_page& page);

/// Errors of the shims, and of the bus that block E sits on.
void shim_axi_machine_check();
void pmgr_aon_dump();
void shim_states_dump();

/// The firmware's section of a crash log: all of the above that fits the crash, then the log.
std::size_t crashlog_dump(void*, std::byte* out, std::size_t room);

} // namespace dmaio
