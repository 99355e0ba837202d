/*
 * Answers the coprocessor's accesses to the accelerator's registers. A Block checks width and
 * alignment, then calls the methods given for its range. Engine and control settings land in two
 * register memories, which is_ready() compares with the expected values; writes to them wake the
 * task manager, which asks is_ready() before it starts a TD. The power registers move a domain as
 * they are polled, and a domain that goes off clears both memories.
 */
#include "chip/devices/neural/neural_hardware.h"

#include "neural/common/misc/tunable/tunable_registers.h"

namespace chip {

namespace reg = neural::reg;

namespace {

constexpr std::uint32_t engine_size = 0x20000;
constexpr std::uint32_t control_size = 0x20;
constexpr unsigned reads_until_switched = 3;

/// What the host puts into a saved register. A placeholder: different for each, and never 0.
constexpr std::uint32_t group_value(std::uint32_t offset) { return offset * 0x9E3779B1 | 1; }

// Both sides are masked before they are compared, so bits outside a row's mask may hold anything.
bool is_tuned(RegisterMemory& block, const sTunableTable& table) {
    return std::ranges::all_of(table.regSettings, [&](const sTunable& row) {
        return (block.read(row.offset, 4) & row.mask) == (row.value & row.mask);
    });
}

} // namespace

NeuralHardware::NeuralHardware(Coprocessor& coprocessor, Line& events, Line& debug_events)
    : clock_(coprocessor), engine_memory_("neural engine", engine_size),
      control_memory_("neural control", control_size),
      tasks_(coprocessor, events, debug_events, [this] { return is_ready(); }) {
    coprocessor.attach(reg::engine, engine_size, engine_);
    coprocessor.attach(reg::control, control_size, control_);
    coprocessor.attach(pmu_base, reg::power::domains * reg::power::stride, power_);
    coprocessor.attach(reg::time_code_low, 8, time_);
    power_on();
}

// Settings are cleared first, or the group values written below would be lost with them. The
// tunables aren't filled in here; they have to come through register writes.
void NeuralHardware::power_on() {
    lose_settings();
    domains_ = {};
    for (const reg::SavedGroup& group : reg::saved_groups) {
        for (std::uint32_t i = 0; i < group.words; ++i)
            engine_memory_.write(group.word(i), 4, group_value(group.word(i)));
        engine_memory_.write(group.control, 4, group.in_use);
    }
}

void NeuralHardware::reset() {
    tasks_.reset();
    power_on();
}

void NeuralHardware::lose_settings() {
    engine_memory_.reset();
    control_memory_.reset();
}

unsigned NeuralHardware::domains_on() const {
    return static_cast<unsigned>(std::ranges::count(domains_, true, &Domain::on));
}

bool NeuralHardware::is_ready() {
    for (const reg::SavedGroup& group : reg::saved_groups) {
        if (engine_memory_.read(group.control, 4) != group.in_use) return false;
        for (std::uint32_t i = 0; i < group.words; ++i)
            if (engine_memory_.read(group.word(i), 4) != group_value(group.word(i))) return false;
    }
    return is_tuned(engine_memory_, neural::tunables::engine) &&
           is_tuned(control_memory_, neural::tunables::control);
}

// --- registers -----------------------------------------------------------------------------------

std::uint64_t NeuralHardware::Block::read(std::uint64_t offset, unsigned bytes) {
    if (bytes != 4 || offset % 4 != 0) refuse(name_, offset, "a register has 32 bits");
    return (hardware_.*read_)(static_cast<std::uint32_t>(offset));
}

void NeuralHardware::Block::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (bytes != 4 || offset % 4 != 0) refuse(name_, offset, "a register has 32 bits");
    if (write_ == nullptr) refuse(name_, offset, "this can only be read");
    (hardware_.*write_)(static_cast<std::uint32_t>(offset), static_cast<std::uint32_t>(value));
}

// One domain that is off blocks the whole block. A domain on its way off still counts as on until
// enough reads have completed the switch.
void NeuralHardware::require_power(std::uint32_t offset) const {
    if (domains_on() != domains_.size()) refuse("neural engine", offset, "a domain is off");
}

std::uint32_t NeuralHardware::read_engine(std::uint32_t offset) {
    // The task manager's registers come before the power check, so they answer even with domains
    // off.
    if (tasks_.has(offset)) return tasks_.read(offset);
    require_power(offset);
    return static_cast<std::uint32_t>(engine_memory_.read(offset, 4));
}

void NeuralHardware::write_engine(std::uint32_t offset, std::uint32_t value) {
    if (tasks_.has(offset)) return tasks_.write(offset, value);
    require_power(offset);
    engine_memory_.write(offset, 4, value);
    // This write may have been the last setting that is_ready() missed, so a list that waits gets
    // another look.
    tasks_.wake();
}

std::uint32_t NeuralHardware::read_control(std::uint32_t offset) {
    if (reg::control + offset == reg::chip_identity) return identity;
    return static_cast<std::uint32_t>(control_memory_.read(offset, 4));
}

void NeuralHardware::write_control(std::uint32_t offset, std::uint32_t value) {
    require_power(offset);
    // Counts writes, not changes: putting the cores in reset twice in a row counts as two.
    if (reg::control + offset == reg::core_reset && value == reg::core_in_reset) ++core_resets_;
    control_memory_.write(offset, 4, value);
    tasks_.wake();
}

/// Bits 0-3 are the state that is wanted, bits 4-7 the one that is reached.
std::uint32_t NeuralHardware::read_power(std::uint32_t offset) {
    Domain& domain = domains_[offset / reg::power::stride];
    // The switch completes on the third read after a write. A domain told to go off reads 0x3F0,
    // 0x3F0, then 0x300.
    if (domain.reads_left != 0 && --domain.reads_left == 0) {
        domain.on = domain.wanted;
        if (!domain.on) lose_settings();
    }
    return 0x300 | (domain.on ? 0xF0 : 0) | (domain.wanted ? 0x0F : 0);
}

void NeuralHardware::write_power(std::uint32_t offset, std::uint32_t value) {
    if (offset % reg::power::stride != 0 ||
        (value != reg::power::switch_on && value != reg::power::switch_off))
        refuse("neural power", offset, "a domain is switched on or off");
    // has_work() includes lists that only wait, not just the TD that runs; their settings would
    // vanish too.
    if (value == reg::power::switch_off && tasks_.has_work())
        refuse("neural power", offset, "a domain is switched off under a list");
    Domain& domain = domains_[offset / reg::power::stride];
    domain.wanted = value == reg::power::switch_on;
    // A write during a switch starts the count again.
    domain.reads_left = reads_until_switched;
}

std::uint32_t NeuralHardware::read_time(std::uint32_t offset) {
    // The low word has to be read first: it latches all 64 bits, and offset 4 then shifts the same
    // value by 32, so the halves can't come from different moments.
    if (offset == 0) latched_time_ = neural_time_code(clock_.now());
    return static_cast<std::uint32_t>(latched_time_ >> 8 * offset);
}

} // namespace chip
