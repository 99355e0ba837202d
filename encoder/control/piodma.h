#pragma once

#include <cstdint>

// The engine that copies coded bytes. Its interrupt sets the stitching flags.

void InitPIODMA();
/// Takes one of the engine's slots. The end of the transfer marked as `last` interrupts.
void SetPIODMA(std::uint64_t output, std::uint64_t source, std::uint32_t length, bool last);
/// Comes back when the engine is idle.
void CancelPIODMA();
