/*
 * Answers the firmware's accesses to the GPU's registers and drives its interrupt lines. An offset
 * that belongs to a vertex, pixel or compute slot is passed on by with_slots(); others are
 * computed or kept in registers_, and act() carries out what a write to them sets off. The slots
 * share the MMU, the parameter manager and the callbacks in parts_, through which they raise
 * interrupts, report page faults and tell of their activity. Changes of power come from the power
 * manager, and state 0 resets work and registers.
 */
#include "chip/devices/gpu/gpu.h"

#include "chip/devices/gpu/layout.h"
#include "graphics/registers.h"

#include <algorithm>
#include <utility>

namespace chip {

namespace {

namespace gpu = graphics::gpu;

// Handshakes take no time here. Bit 0 of these is set while one is under way.
constexpr std::uint32_t handshakes[] = {
    gpu::translation_invalidate.offset,
    gpu::descriptor_write_back.offset,
    gpu::descriptor_reload.offset,
    gpu::geometry_reset.offset,
    gpu::out_of_memory_acknowledge.offset,
    0x10d00, // the power block's counter stops
};

// Performance counters.
constexpr std::uint32_t take_snapshot = 0x10ae0, snapshot_cycles = 0x10ac8;
constexpr std::uint32_t counter_block = 0x112f8, first_counter = 0x11308, last_counter = 0x11340;

constexpr std::uint64_t register_of(std::uint64_t selector) { return selector & 0xfffff; }

/// Who asks for memory, as a page fault tells it.
constexpr std::uint32_t requestor_of(GpuDataMaster data_master) {
    // In the order of GpuDataMaster: vertex 2, pixel 4, compute 3. Reordering that enum would
    // blame the wrong unit.
    constexpr std::uint32_t requestors[] = {2, 4, 3};
    return requestors[static_cast<std::size_t>(data_master)];
}

} // namespace

// Members are built in the header's order: parameters_ needs mmu_, parts_ refers to both, and the
// slots need parts_. One callback uses interrupts_, which comes after the slots, so no slot may
// raise an interrupt while it is constructed.
Gpu::Gpu(Coprocessor& coprocessor, Wrapper& wrapper)
    : clock_(coprocessor), interrupt_line_(wrapper.interrupt(graphics::interrupt_line::gpu)),
      alarm_line_(wrapper.interrupt(graphics::interrupt_line::alarm)),
      registers_("GPU", gpu_layout::registers.size),
      temperature_("temperature", gpu_layout::temperature.size),
      initialisation_("initialisation block", gpu_layout::initialisation.size),
      alarms_("alarms", gpu_layout::alarms.size),
      power_manager_(coprocessor, [this](std::uint32_t state) { change_power(state); }),
      mmu_(coprocessor), parts_{coprocessor,
                                mmu_,
                                parameters_,
                                [this](std::uint32_t bits) { set_interrupts(interrupts_ | bits); },
                                [this](GpuDataMaster who, std::uint32_t context) {
                                    page_fault(requestor_of(who), context);
                                },
                                [this](const GpuActivity& activity) {
                                    listeners.activity(activity);
                                }} {
    const auto attach = [&](const gpu_layout::Window& window, Device& device) {
        coprocessor.attach(window.address, window.size, device);
    };
    attach(gpu_layout::registers, *this);
    attach(gpu_layout::power_manager, power_manager_);
    attach(gpu_layout::temperature, temperature_);
    attach(gpu_layout::power_block, power_block_);
    attach(gpu_layout::initialisation, initialisation_);
    attach(gpu_layout::alarms, alarms_);
    vertex_[0].take_turns_with(vertex_[1]);
    // In 64ths of a degree the register holds 2880. It is written only here, so reset() has to
    // leave this block alone or the value would be lost.
    constexpr std::uint32_t degrees = 45, degree = 64;
    temperature_.write(0, 4, degrees * degree);
}

void Gpu::reset() {
    registers_.reset();
    mmu_.reset();
    parameters_.reset();
    for (GpuSlot& slot : vertex_)
        slot.reset();
    for (GpuSlot& slot : pixel_)
        slot.reset();
    compute_.reset();
    energy_.amount = 0;
    // Last, so that a bit which a slot might raise during its reset doesn't survive.
    set_interrupts(0);
}

// --- registers ----------------------------------------------------------------------------------

bool Gpu::with_slots(std::uint64_t offset, std::uint64_t vertex, std::uint64_t pixel,
                     const std::function<void(GpuSlot&)>& action) {
    const auto serve = [&](auto slots, std::uint64_t selected) {
        if (!slots[0].has(offset)) return false;
        for (std::size_t slot = 0; slot < slots.size(); ++slot)
            if (selected == slot || selected == gpu::all_slots) action(slots[slot]);
        // A selection that matches no slot still counts as handled: a read then gives 0 and a
        // write is dropped, instead of reaching registers_.
        return true;
    };
    return serve(std::span(vertex_), vertex) || serve(std::span(pixel_), pixel) ||
           serve(std::span(&compute_, 1), 0);
}

std::uint64_t Gpu::read(std::uint64_t offset, unsigned bytes) {
    accesses_while_off_ += power_manager_.state() == 0;
    // The jammed register has its lowest bit flipped: an idle handshake reads 1 instead of 0, and
    // flush_done reads 0 instead of 1, so either seems unfinished.
    const std::uint64_t value = value_of(offset, bytes) ^ (jammed_ == offset);
    // Shifting by 64 bits is undefined, so 8 bytes go without the mask. With 4 bytes the low half
    // is left, which is also what cuts cycles_low to size.
    return bytes == sizeof value ? value : value & ((std::uint64_t{1} << 8 * bytes) - 1);
}

std::uint64_t Gpu::value_of(std::uint64_t offset, unsigned bytes) {
    switch (offset) {
    case gpu::interrupt_status.offset:
        return interrupts_;
    case gpu::read_value.offset:
        return read_selected();
    case gpu::flush_done.offset:
        return 1;
    case gpu::descriptor_granted.offset:
        return parameters_.is_granted();
    case gpu::cycles_low.offset:
        return cycles();
    case gpu::cycles_high.offset:
        return cycles() >> 32;
    case gpu::energy.offset:
        count_energy();
        // Reading empties the count, so a second read in the same tick gives 0.
        return std::exchange(energy_.amount, 0);
    }
    if (offset >= first_counter && offset <= last_counter) return read_counter(offset);
    std::uint64_t value = 0;
    const bool is_of_slot =
        with_slots(offset, stored(gpu::vertex_slot.offset), stored(gpu::pixel_slot.offset),
                   [&](GpuSlot& slot) { value = slot.read(offset); });
    return is_of_slot ? value : registers_.read(offset, bytes);
}

std::uint64_t Gpu::read_selected() {
    const std::uint64_t selector = stored(gpu::read_selector.offset);
    const std::uint64_t offset = register_of(selector),
                        number = selector >> gpu::selector::slot & 3;
    std::uint64_t value = 0;
    const bool is_of_slot =
        with_slots(offset, number, number, [&](GpuSlot& slot) { value = slot.read(offset); });
    // The selector's 20 bits reach beyond the 0x20000 bytes of registers, so the offset wraps:
    // 0x30008 reads 0x10008.
    return is_of_slot ? value : stored(offset % gpu_layout::registers.size);
}

/// Each of a pipe's counters counts the cycles, slower than the one before.
std::uint64_t Gpu::read_counter(std::uint64_t offset) {
    const bool counts = stored(gpu::counter_control.offset) & 1;
    if (!counts || stored(counter_block) >= gpu_layout::shader_core_pipes) return 0;
    // At 0x11318, the third counter, the cycles are shifted by 2, so it counts one in four.
    return cycles() >> (offset - first_counter) / sizeof(std::uint64_t);
}

void Gpu::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    accesses_while_off_ += power_manager_.state() == 0;
    listeners.write(offset, value);
    if (with_slots(offset, stored(gpu::vertex_slot.offset), stored(gpu::pixel_slot.offset),
                   [&](GpuSlot& slot) { slot.write(offset, value); }))
        return;
    // The value has to be stored before act(), which reads registers back, the new interrupt mask
    // among them. Handshakes aren't stored, so their bit 0 reads 0, which means done.
    if (std::ranges::count(handshakes, offset) == 0) registers_.write(offset, bytes, value);
    act(offset, value);
}

void Gpu::act(std::uint64_t offset, std::uint64_t value) {
    constexpr unsigned tables_shift = 12;
    switch (offset) {
    case gpu::interrupt_mask.offset:
        return set_interrupts(interrupts_);
    case gpu::interrupt_acknowledge.offset:
        return set_interrupts(interrupts_ & ~static_cast<std::uint32_t>(value));
    case gpu::write_value.offset:
        return registers_.write(register_of(stored(gpu::write_selector.offset)), 8, value);
    case gpu::context_tables.offset:
        // The context number has to be written first. The value counts units of 4 KiB: 0x80000
        // becomes the address 0x80000000.
        return mmu_.set_tables(static_cast<std::uint32_t>(stored(gpu::context_number.offset)),
                               value << tables_shift);
    case gpu::translation_invalidate.offset:
        if (value == gpu::translation::everything) return mmu_.invalidate_all();
        return mmu_.invalidate(
            static_cast<std::uint32_t>(value >> gpu::translation::context_shift));
    case gpu::descriptor_table.offset:
        return parameters_.set_table(value);
    case gpu::descriptor_request.offset:
        return parameters_.request(value);
    case gpu::descriptor_write_back.offset:
        return parameters_.write_back(value);
    case gpu::descriptor_reload.offset:
        return parameters_.reload(value);
    case gpu::unstick.offset:
        if ((value & 0xff) == 1) jammed_.reset();
        return;
    case take_snapshot:
        // Snapshots grow even within one tick: if 2000 is stored and the cycles are still at 2000,
        // this writes 2001.
        return registers_.write(snapshot_cycles, 8,
                                std::max(cycles(), stored(snapshot_cycles) + 1));
    }
}

// --- interrupts ---------------------------------------------------------------------------------

void Gpu::set_interrupts(std::uint32_t status) {
    interrupts_ = status;
    // Masked bits stay in the status. A write to the mask comes through here again, and then they
    // can reach the line.
    interrupt_line_.set(status & stored(gpu::interrupt_mask.offset));
}

void Gpu::page_fault(std::uint32_t requestor, std::uint32_t context) {
    // The first one counts.
    if (interrupts_ & gpu::interrupt::fault) return;
    // Pixel work, requestor 4, in context 3 gives 0x30401. Acknowledging the interrupt makes room
    // for the next fault.
    registers_.write(gpu::page_fault.offset, 8, 1 | requestor << 8 | context << 16);
    set_interrupts(interrupts_ | gpu::interrupt::fault);
}

void Gpu::fault(std::uint32_t code) {
    registers_.write(gpu::fault.offset, 8, 1 | code << 2);
    set_interrupts(interrupts_ | gpu::interrupt::second_fault);
}

void Gpu::alarm(std::uint32_t source) {
    constexpr std::uint64_t pending = 4;
    alarms_.write(pending, 4, source);
    // Only after the source is stored, so that whoever handles the alarm finds it.
    alarm_line_.set(true);
}

// --- power and time -----------------------------------------------------------------------------

void Gpu::change_power(std::uint32_t state) {
    // The time up to now belongs to the old state, so it is counted before the state changes.
    count_energy();
    energy_.state = state;
    if (state == 0) reset();
    listeners.performance(state);
}

std::uint64_t Gpu::cycles() {
    constexpr std::uint64_t cycles_per_tick = 20;
    return clock_.now() * cycles_per_tick;
}

/// A unit for each performance state and tick.
void Gpu::count_energy() {
    const std::uint64_t now = clock_.now();
    // 100 ticks in state 3 add 300; in state 0 time passes without adding anything.
    energy_.amount += (now - energy_.until) * energy_.state;
    energy_.until = now;
}

} // namespace chip
