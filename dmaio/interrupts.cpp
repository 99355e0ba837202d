/*
 * Sets up the interrupt lines of the shim blocks and passes what their registers report to the
 * shims concerned. Bits from the blocks are gathered into one 64-bit word for each direction,
 * where a shim's index is its bit, and for_each_shim turns the words into calls. enabled_shims
 * decides which of the host's blocks may be read, and a block's attached flag whether it needs its
 * whole setup before a shim is configured. After a loss of power dma_interrupts_init has to run
 * again.
 */
#include "dmaio/interrupts.h"

#include "arch/processor.h"
#include "dmaio/reports.h"
#include "dmaio/shim.h"
#include "dmaio/statistics.h"
#include "kernel/interrupts/handlers.h"

#include <bit>
#include <utility>

namespace dmaio {

namespace {

using namespace shim_interrupt;

bool is_at_work(const BlockDevice& block) {
    return (enabled_shims[0] | enabled_shims[1]) & block.shims;
}

// Leaves the block with service requests masked and old timeouts cleared, whatever its state was.
// Blocks that aren't built in have just the first register set written, and their error masks get
// all ones instead of 0.
void quiet_interrupts(const BlockDevice& block) {
    constexpr std::uint32_t all = ~0u;
    const bool built_in = block.is_built_in();
    const auto write_pair = [&](std::uint32_t pair, std::uint32_t value) {
        const std::uint32_t offset = block.layout.interrupts + pair;
        arch::write32(KOR_DEV_REGISTER("shim", &block, offset), value);
        arch::write32(KOR_DEV_REGISTER("shim", &block, offset + from_device_pair), value);
    };
    for (const std::uint32_t set : {0u, second_set}) {
        write_pair(set + service_masks, all);
        write_pair(set + clear_timeouts, all);
        write_pair(set + error_masks, built_in ? 0 : all);
        if (!built_in) break;
    }
}

void program_shims(const BlockDevice& block) {
    for (const auto& by_index : shims)
        for (shim* const each : by_index) {
            if (!each || each->block != &block) continue;
            // Interrupts are held off for one shim at a time, so a handler can't meet a shim that
            // is half programmed.
            const arch::IrqMask masked;
            shim_program(*each);
            // A shim that was running is marked as stopped first, so shim_kick meets it as one
            // that has yet to start.
            if (std::exchange(each->running, false)) shim_kick(*each);
        }
}

/// One register of a pair, each shim's bit at its index.
std::uint64_t read_bits(const BlockDevice& block, std::uint32_t pair, Direction direction) {
    const std::uint32_t offset = direction == Direction::to_device ? pair : pair + from_device_pair;
    const std::uint64_t bits = arch::read32(KOR_DEV_REGISTER("shim", &block, offset));
    // The value was widened before the shift, so indices from 32 up keep their bits. With
    // first_shim 16 and 8 shims, 0x105 becomes 0x1050000 and the mask leaves 0x50000: bits that
    // belong to no shim of the block drop out.
    return bits << block.layout.first_shim & block.shims;
}

/// Only shims that are enabled can want something, so the other blocks need no look.
std::uint64_t read_pending(Direction direction) {
    const std::uint64_t enabled = enabled_shims[+direction];
    if (enabled == 0) return 0;
    std::uint64_t bits = 0;
    for (const BlockDevice& block : blocks)
        if (enabled & block.shims)
            bits |= read_bits(block, block.layout.interrupts + service_pending, direction);
    // Without this mask a pending bit of a shim that isn't enabled would keep shim_service_isr in
    // its loop.
    return bits & enabled;
}

/// In the order of their indices, and of two with the same the one from the device first.
template <typename Function>
void for_each_shim(std::uint64_t from_device, std::uint64_t to_device, Function function) {
    // Each round clears the lowest bit left. With 0b101 from the device and 0b100 to it, the calls
    // are from-device 0, from-device 2, to-device 2. Bits without a shim are passed over.
    for (std::uint64_t left = from_device | to_device; left != 0; left &= left - 1) {
        const std::uint64_t bit = left & -left;
        const auto index = static_cast<std::size_t>(std::countr_zero(left));
        shim* const from = shims[+Direction::from_device][index];
        shim* const to = shims[+Direction::to_device][index];
        if (from && from_device & bit) function(*from);
        if (to && to_device & bit) function(*to);
    }
}

} // namespace

void dma_interrupts_init() {
    constexpr std::uint32_t running = 0x1000f02;
    arch::write32(KOR_DEV_REGISTER("shim", &shim_control_device, 0), running);
    for (BlockDevice& block : blocks) {
        block.attached = false; // the others' turn comes when a shim of theirs starts
        if (block.is_built_in() || is_at_work(block)) dma_interrupts_attach(block);
    }
}

void dma_interrupts_attach(BlockDevice& block) {
    struct Line {
        std::uint32_t number;
        kor_interrupt_handler handler;
    };
    const ShimBlock& layout = block.layout;
    const Line lines[] = {{layout.service_line, shim_service_isr},
                          {layout.timeout_line, shim_timeout_isr},
                          {layout.error_line, shim_dma_error_handler}};
    // The masks are written first and the lines enabled last, so that at the first setup the
    // block's own lines don't call a handler before its shims are programmed.
    quiet_interrupts(block);
    for (const Line& line : lines)
        KOR_interrupt_attach(kor_interrupt::external + line.number, line.handler,
                             reinterpret_cast<void*>(std::uintptr_t{line.number}));
    block.attached = true;
    program_shims(block);
    for (const Line& line : lines)
        KOR_interrupt_enable(kor_interrupt::external + line.number);
}

void dma_interrupts_prepare(BlockDevice& block) {
    // A block that is attached and up is left alone, since its other shims may be in the middle of
    // their work and would lose their service masks.
    if (!block.attached)
        dma_interrupts_attach(block);
    else if (!is_up(block))
        quiet_interrupts(block); // each shim unmasks its own when it starts
}

bool is_up(const BlockDevice& block) {
    // For the host's blocks a mapping alone isn't enough: the registers stay mapped when the host
    // switches the block off.
    return KOR_dev_is_mapped(&block) && (block.is_built_in() || is_at_work(block));
}

// The kernel keeps a line masked while its handler runs.

void shim_service_isr(void*) {
    stats_isr_begin();
    // The registers are read again after each round, so requests that come up meanwhile are served
    // in the same interrupt. The loop ends when no enabled shim is pending, so shim_service has to
    // clear the request or disable the shim.
    for (;;) {
        const std::uint64_t from_device = read_pending(Direction::from_device),
                            to_device = read_pending(Direction::to_device);
        if ((from_device | to_device) == 0) break;
        for_each_shim(from_device, to_device, shim_service);
    }
    stats_isr_end();
}

void shim_timeout_isr(void*) {
    std::array<std::uint64_t, direction_count> bits{};
    for (const BlockDevice& block : blocks)
        for (const Direction direction : directions)
            if (is_up(block))
                bits[+direction] |= read_bits(block, block.layout.interrupts + timeouts, direction);
    // The report calls KOR_abort, so of several timeouts the one with the lowest index is named.
    for_each_shim(bits[0], bits[1], shim_timeout_report);
}

ShimErrors read_shim_errors() {
    ShimErrors found;
    for (const BlockDevice& block : blocks)
        for (const Direction direction : directions) {
            // A block that isn't up leaves its bits at 0 instead of being read.
            if (!is_up(block)) continue;
            const std::uint32_t interrupts = block.layout.interrupts;
            found.masks[+direction] |= read_bits(block, interrupts + error_masks, direction);
            found.raw[+direction] |= read_bits(block, raw_errors, direction);
            found.masked[+direction] |= read_bits(block, interrupts + errors, direction);
        }
    return found;
}

void shim_dma_error_handler(void*) {
    const ShimErrors found = read_shim_errors();
    print_shim_errors(found);
    const auto& [from_device, to_device] = found.masked;
    // The shims are named in the log before the abort, so that a crash log which takes the log
    // along has them.
    for_each_shim(from_device, to_device, shim_unavailable_report);
    const auto value = [](std::uint64_t bits) { return static_cast<unsigned long long>(bits); };
    constexpr auto rx = +Direction::from_device, tx = +Direction::to_device;
    KOR_abort("Shim DMA unavailable error: MASK tx: 0x%08llx MASK rx: 0x%08llx RAW tx: 0x%08llx "
              "RAW rx: 0x%08llx MASKED tx: 0x%08llx MASKED rx: 0x%08llx\n",
              value(found.masks[tx]), value(found.masks[rx]), value(found.raw[tx]),
              value(found.raw[rx]), value(found.masked[tx]), value(found.masked[rx]));
}

} // namespace dmaio
