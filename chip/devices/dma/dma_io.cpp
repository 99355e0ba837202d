/*
 * Places the shared registers, the power manager and the blocks of dmaio::shim_blocks in the
 * coprocessor's address space and joins the blocks' lines to the wrapper's interrupts. blocks_
 * keeps the order of that table, so block() can use a position in the table as its index.
 */
#include "chip/devices/dma/dma_io.h"

#include <algorithm>

namespace chip {

namespace {

// Of the power manager firmware only reads the states of some domains: all are on.
constexpr std::uint32_t domain_is_on = 0xff;

auto power_registers() {
    std::array<RegisterDescription, dmaio::power_registers.size()> registers{};
    std::ranges::transform(dmaio::power_registers, registers.begin(), [](std::uint32_t offset) {
        return RegisterDescription{"domain", offset, 4, domain_is_on, true};
    });
    return registers;
}

} // namespace

DmaIo::DmaIo(Coprocessor& coprocessor, Wrapper& wrapper)
    : shim_control_("shim control", dmaio::shim_control.size), shim_fabric_("shim fabric", {}),
      power_manager_("power manager", power_registers()) {
    const auto attach = [&](const dmaio::RegisterWindow& window, Device& device) {
        coprocessor.attach(window.address, window.size, device);
    };
    attach(dmaio::shim_control, shim_control_);
    attach(dmaio::shim_fabric, shim_fabric_);
    attach(dmaio::power_manager, power_manager_);
    const auto line = [&](std::uint32_t number) -> Line& {
        return wrapper.interrupt(InterruptController::external + number);
    };
    for (const dmaio::ShimBlock& block : dmaio::shim_blocks) {
        const DmaShimBlock::Lines lines{line(block.error_line), line(block.timeout_line),
                                        line(block.service_line)};
        // A deque doesn't move its elements as it grows, so the reference given to attach() and
        // those that a block's ways keep to it stay valid.
        attach(block.window, blocks_.emplace_back(block, coprocessor, lines));
    }
}

DmaShimBlock& DmaIo::block(std::uint32_t shim) {
    const auto place = std::ranges::find_if(dmaio::shim_blocks, [shim](const auto& block) {
        // The unsigned subtraction tests both ends: if first_shim is 5, shim 3 wraps to a huge
        // number and fails.
        return shim - block.first_shim < block.shims;
    });
    if (place == dmaio::shim_blocks.end()) refuse("DMA-I/O", shim, "there is no such shim");
    return blocks_[static_cast<std::size_t>(place - dmaio::shim_blocks.begin())];
}

void DmaIo::reset() {
    shim_control_.reset();
    power_manager_.reset();
    // A block that was switched off stays off, as its reset() leaves has_power_ alone.
    for (DmaShimBlock& block : blocks_)
        block.reset();
}

} // namespace chip
