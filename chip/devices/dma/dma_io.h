#pragma once
// The hardware of DMA-I/O around a coprocessor that runs Korvo: five blocks of shims with the
// peripherals behind them, what all shims share, and the power manager.

#include "chip/devices/core/register_memory.h"
#include "chip/devices/core/wrapper.h"
#include "chip/devices/dma/dma_shim_block.h"

namespace chip {

class DmaIo {
  public:
    DmaIo(Coprocessor& coprocessor, Wrapper& wrapper);

    /// The block that has a shim, which is known by its number through all blocks.
    DmaShimBlock& block(std::uint32_t shim);
    DmaChannel& channel(std::uint32_t shim, DmaDirection direction) {
        return block(shim).channel(shim, direction);
    }
    RegisterMemory& shim_control() { return shim_control_; }
    Registers& power_manager() { return power_manager_; }
    /// What a deep sleep does: every register is as after power-on.
    void reset();

  private:
    RegisterMemory shim_control_;
    Registers shim_fabric_;
    Registers power_manager_;
    std::deque<DmaShimBlock> blocks_;
};

} // namespace chip
