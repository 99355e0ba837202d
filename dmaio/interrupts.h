#pragma once
// The shims' interrupts. Each block has a line for FIFOs that want service, one for channels that
// have timed out and one for errors.

#include "dmaio/hardware.h"

namespace dmaio {

/// At the start and after every loss of power: sets up the blocks that are always there, and those
/// of the host's that are at work.
void dma_interrupts_init();
/// Sets up a block, which resets its shims, and attaches its lines.
void dma_interrupts_attach(BlockDevice& block);
/// Before a shim is configured: the host may have switched its block off while all of them rested.
void dma_interrupts_prepare(BlockDevice& block);

// Each handler serves all blocks.
void shim_service_isr(void*);
void shim_timeout_isr(void*);
void shim_dma_error_handler(void*);

/// Errors of all shims, one bit for each. By direction.
struct ShimErrors {
    std::array<std::uint64_t, direction_count> masks{}, raw{}, masked{};
};
ShimErrors read_shim_errors();

/// Its registers may be read: it is always there, or some of its shims are at work.
bool is_up(const BlockDevice& block);

} // namespace dmaio
