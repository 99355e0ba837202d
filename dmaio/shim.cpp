#include "dmaio/shim.h"

#include "arch/processor.h"
#include "dmaio/interrupts.h"
#include "dmaio/trace.h"
#include "kernel/diagnostics/kdebug.h"
#include "kernel/memory/cache.h"

#include <algorithm>
#include <utility>

namespace dmaio {

constinit std::array<std::array<shim*, shim_count>, direction_count> shims{};
constinit std::array<std::uint64_t, direction_count> enabled_shims{};

namespace {

/// The block by device type.
constexpr std::size_t none = ~std::size_t{0};
constexpr std::size_t block_of_type[] = {0, 1, 2, 2, none, 3, 3, 4};

/// For the shim's bit in one of a pair of the block's registers.
void write_bit(const shim& self, std::uint32_t pair) {
    const ShimBlock& layout = self.block->layout;
    const std::uint32_t offset =
        self.direction == Direction::to_device ? pair : pair + from_device_pair;
    arch::write32(KOR_DEV_REGISTER("shim", self.block, layout.interrupts + offset),
                  1u << (self.index - layout.first_shim));
}

void stop(shim& self) {
    shim_write(self, shim_register::interrupt_enable, 0);
    order_shim_accesses();
    write_bit(self, shim_interrupt::mask_service);
    enabled_shims[+self.direction] &= ~self.bit();
}

void start(shim& self) {
    write_bit(self, shim_interrupt::unmask_service);
    shim_write(self, shim_register::interrupt_enable, 1);
    enabled_shims[+self.direction] |= self.bit();
}

ShimLevels levels_to_device(std::uint32_t size, std::uint32_t trigger, std::uint32_t limit) {
    constexpr std::uint32_t step = 4; // the trigger is met with a word more or less
    if (trigger <= size - trigger) {
        const std::uint32_t reserve = size - std::min(size, std::max(limit, trigger + step));
        return {std::min(trigger + reserve, size - trigger), reserve};
    }
    const std::uint32_t above_limit = size - limit;
    return {trigger, trigger < step ? above_limit : std::min(trigger - step, above_limit)};
}

} // namespace

std::uint32_t shim_read(const shim& self, std::uint32_t offset) {
    return self.is_mapped() ? arch::read32(self.block->registers + self.registers + offset) : 0;
}
void shim_write(const shim& self, std::uint32_t offset, std::uint32_t value) {
    if (self.is_mapped()) arch::write32(self.block->registers + self.registers + offset, value);
}

shim* shim_create(std::uint32_t index, Direction direction, std::uint32_t device_type,
                  const char* name, dma_pages& pages) {
    if (device_type >= std::size(block_of_type) || block_of_type[device_type] == none)
        KOR_abort("bad shim device type %d", static_cast<int>(device_type));
    BlockDevice& block = blocks[block_of_type[device_type]];
    const bool to_device = direction == Direction::to_device;
    const std::uint32_t window = (index - block.layout.first_shim) * shim_window::size;

    shim* const made = new shim{
        .direction = direction,
        .index = static_cast<std::uint8_t>(index),
        .device_type = static_cast<std::uint8_t>(device_type),
        .name = name,
        .pages = &pages,
        .block = &block,
        .registers = window + (to_device ? shim_window::to_device : shim_window::from_device),
        .data = window + (to_device ? shim_window::to_device_data : shim_window::from_device_data),
        .runs = {}};
    shims[+direction][index] = made;
    return made;
}

ShimLevels shim_levels(Direction direction, const dma_configuration& configuration) {
    const std::uint32_t trigger = configuration.trigger, limit = configuration.limit;
    if (direction == Direction::from_device) return {std::max(1u, std::min(trigger, limit)), 0};
    // An interrupt at which nothing may be moved would come again at once, and for ever.
    const ShimLevels levels = levels_to_device(configuration.fifo_size, trigger, limit);
    return {std::max(levels.threshold, levels.reserve + 1), levels.reserve};
}

void shim_configure(shim& self, const dma_configuration& configuration) {
    _kor_kdebug_record(trace::shim_configured, 1, std::uint32_t{self.index});
    const std::uint32_t size = configuration.fifo_size;
    const char* const fault =
        self.has_fifo && size != self.fifo_size ? "Attempt to reconfigure Shim %s(%d) fifo size"
        : size == 0                             ? "Configuring Shim %s(%d) without a fifo"
        : configuration.trigger > size          ? "Configuring Shim %s(%d) with trigger > fifo"
        : configuration.limit > size            ? "Configuring Shim %s(%d) with limit > fifo"
                                                : nullptr;
    if (fault) KOR_abort(fault, self.name, self.index);

    const kor_status mapped = KOR_dev_map_registers(self.block);
    KOR_ASSERT("shim", mapped == KOR_ST_OK);
    dma_interrupts_prepare(*self.block);

    const arch::IrqMask masked;
    const bool was_running = shim_pause(self);
    self.target = configuration.target;
    self.fifo_size = size;
    const ShimLevels levels = shim_levels(self.direction, configuration);
    self.threshold = levels.threshold;
    self.reserve = levels.reserve;
    shim_fifo_alloc(self);
    shim_reset(self);
    if (was_running) shim_resume(self);
}

void shim_fifo_alloc(shim& self) {
    if (self.has_fifo) return;
    const std::uint32_t size = self.fifo_size;
    if (size % 4 != 0) KOR_abort("Fifo size request not valid");
    std::uint32_t& used = self.block->fifo_used[+self.direction];
    if (size > fifo_memory - used)
        KOR_abort("Fifo allocation overflow %d:%d", static_cast<int>(used + size),
                  static_cast<int>(fifo_memory));
    self.fifo_word = size / 4 << 16 | used / 4;
    self.has_fifo = true;
    self.highest_level = 0;
    used += size;
}

void shim_program(shim& self) {
    self.drains = false;
    shim_write(self, shim_register::run, 0);
    order_shim_accesses();
    shim_write(self, shim_register::run, 0);
    if (self.has_fifo) {
        shim_write(self, shim_register::target_low, static_cast<std::uint32_t>(self.target));
        shim_write(self, shim_register::target_high, static_cast<std::uint32_t>(self.target >> 32));
        shim_write(self, shim_register::fifo, self.fifo_word);
        shim_write(self, shim_register::threshold, self.threshold);
    }
    shim_write(self, shim_register::run, 1);
}

void shim_reset(shim& self) {
    shim_pause(self);
    for (dma_page* const page :
         {std::exchange(self.finished, nullptr), std::exchange(self.current, nullptr)})
        if (page) self.pages->free.push(page);
    while (dma_page* const page = self.pages->queued.pop())
        self.pages->free.push(page);
    shim_program(self);
}

bool shim_pause(shim& self) {
    const arch::IrqMask masked;
    if (!self.running) return false;
    stop(self);
    self.running = false;
    return true;
}

void shim_resume(shim& self) {
    const arch::IrqMask masked;
    if (self.running) return;
    self.running = true;
    start(self);
}

void shim_end_draining(shim& self) {
    if (std::exchange(self.drains, false))
        shim_write(self, shim_register::threshold, self.threshold);
}

void shim_kick(shim& self) {
    if (!self.block->attached) dma_interrupts_attach(*self.block); // it was at rest during a sleep
    const arch::IrqMask masked;
    if (self.direction == Direction::to_device) {
        if (!self.pages->queued.empty()) shim_end_draining(self);
    } else if (!self.running || !self.current) {
        // The first byte brings the service, which finds the threshold for the page.
        shim_write(self, shim_register::threshold, 1);
        self.starved = false;
    }
    shim_resume(self);
}

std::int32_t shim_progress(const shim& self) {
    // The last page stays the shim's until the FIFO is empty.
    const dma_page* const page = self.current ? self.current : self.finished;
    std::int32_t bytes = page ? static_cast<std::int32_t>(page->done) : 0;
    if (self.direction == Direction::to_device && self.has_fifo && self.block->attached) {
        const std::uint32_t space = shim_read(self, shim_register::status) & shim_register::level;
        bytes -= static_cast<std::int32_t>(self.fifo_size - space);
    }
    return bytes;
}

} // namespace dmaio
