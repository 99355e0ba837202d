/*
 * Reads and writes the settings of a core's control block through a mapped register window and
 * keeps a copy of each in the device. Start takes the copies from the hardware, the setters renew
 * them, and resume writes them back after sleep. Some registers depend on the kind of processor
 * and are found in a table. Start has to come first, since it maps the window that the other
 * functions reach into.
 */
#include "kernel/devices/core_control.h"

#include "arch/change.h"
#include "kernel/boot/processor_kind.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/power/power_state.h"

#include <cstring>

namespace {

constexpr std::size_t window = 0x400000;

constexpr std::uint32_t setting_a_register = 0x120008;
constexpr std::uint32_t setting_b_register = 0x120010;
constexpr std::uint32_t status_registers[] = {0x140008, 0x140010, 0x140018};
constexpr std::uint32_t control_register = 0x150000;
constexpr std::uint64_t asleep_bit = 1ull << 37;
constexpr unsigned control_bit = 44;

/// What only some kinds of processors have.
struct KindRegisters {
    unsigned kind;
    std::uint32_t setting;
    unsigned setting_bit;
    std::uint32_t status[3]; ///< 0: none
};
// Kind 6 has two status registers of its own and kind 7 none, though both keep the setting in bit
// 46 of the same register.
constexpr KindRegisters kinds[] = {
    {2, 0x51838, 20, {0x52038, 0x52058, 0x52068}},
    {6, 0x51c18, 46, {0x52138, 0x52158, 0}},
    {7, 0x51c18, 46, {0, 0, 0}},
};
// Null means that the kind isn't listed; callers then leave the register alone.
const KindRegisters* registers_of(unsigned kind) {
    for (const KindRegisters& known : kinds)
        if (known.kind == kind) return &known;
    return nullptr;
}

dev_wisp_v2& self(kor_device* device) { return *static_cast<dev_wisp_v2*>(device); }

std::uintptr_t at(const kor_device* handle, std::uint32_t offset) {
    return KOR_DEV_REGISTER("wisp", handle, offset);
}

// Bits 37 and 44 share one register and change independently. Under the lock, one change can't
// write back an old value of the other's bit.
void change_control(dev_wisp_v2& core, std::uint64_t mask, std::uint64_t value) {
    const kor_lock_guard guard(core.lock);
    arch::change64(at(&core, control_register), mask, value);
}

void set_control(kor_device* device, std::uint64_t value) {
    // Without this line all ones would set the bit, as their lowest bit is 1.
    if (value == ~std::uint64_t{0}) value = 0;
    change_control(self(device), 1ull << control_bit, (value & 1) << control_bit);
    // The copy keeps the whole value while the hardware gets bit 0: 3 sets the bit and is
    // remembered as 3, which sets it again on resume.
    self(device).control = value;
}
std::uint64_t get_control(kor_device* device) {
    // The shift binds tighter than the mask, so the result is bit 44 as 0 or 1.
    return arch::read64(at(device, control_register)) >> control_bit & 1;
}

void set_setting_b(kor_device* device, std::uint32_t value) {
    arch::write32(at(device, setting_b_register), value);
    self(device).setting_b = value;
}
std::uint32_t get_setting_b(kor_device* device) {
    return arch::read32(at(device, setting_b_register));
}
void set_setting_a(kor_device* device, std::uint32_t value) {
    arch::write32(at(device, setting_a_register), value);
    self(device).setting_a = value;
}
std::uint32_t get_setting_a(kor_device* device) {
    return arch::read32(at(device, setting_a_register));
}

std::uint64_t set_kind_setting(kor_device* device, std::uint64_t value) {
    // Remembered even if this kind lacks the register. The caller then gets the kind back in place
    // of the value.
    self(device).kind_setting = value;
    const unsigned kind = _kor_arch_cpu_kind();
    const KindRegisters* const known = registers_of(kind);
    if (!known) return kind;
    const std::uint64_t bit = 1ull << known->setting_bit;
    arch::change64(at(device, known->setting), bit, value & 1 ? bit : 0);
    return value;
}
std::uint64_t get_kind_setting(kor_device* device) {
    const unsigned kind = _kor_arch_cpu_kind();
    const KindRegisters* const known = registers_of(kind);
    return known ? arch::read64(at(device, known->setting)) >> known->setting_bit & 1 : kind;
}

void status(kor_device* device, std::uint64_t* words) {
    // Cleared first, because some words may have no register: kind 6 fills five and leaves the
    // last 0, while kind 7 and unlisted kinds leave all six 0.
    std::memset(words, 0, kor_core::status_words * sizeof *words);
    const KindRegisters* const known = registers_of(_kor_arch_cpu_kind());
    if (!known || known->status[0] == 0) return;
    for (std::size_t i = 0; i < 3; ++i) {
        words[i] = arch::read64(at(device, status_registers[i]));
        if (known->status[i]) words[3 + i] = arch::read64(at(device, known->status[i]));
    }
}

std::size_t write_status_section(void* argument, std::byte* out, std::size_t room) {
    std::uint64_t words[kor_core::status_words];
    // The section is written whole or not at all: with fewer than 48 bytes left the log is marked
    // as truncated and gets nothing.
    if (room < sizeof words) {
        _kor_crashlog_mark_truncated();
        return 0;
    }
    status(static_cast<kor_device*>(argument), words);
    std::memcpy(out, words, sizeof words);
    return sizeof words;
}

kor_status start(dev_wisp_v2& core) {
    // Has to be set before mapping, which would otherwise ask for a single byte.
    core.size = window;
    if (const kor_status mapped = KOR_dev_map_registers(&core); KOR_ST_IS_ERROR(mapped))
        return mapped;
    constexpr std::uint32_t flags = 256;
    KOR_crashlog_register_handler(core.crashlog_tag, flags, write_status_section, &core);
    // The settings as found become the copies, so that a resume doesn't write zeros over them.
    // Control is the exception: set_control replaces its copy with 1 below.
    core.control = get_control(&core);
    core.setting_b = get_setting_b(&core);
    core.setting_a = get_setting_a(&core);
    core.kind_setting = get_kind_setting(&core);
    set_control(&core, 1);
    change_control(core, asleep_bit, 0);
    return KOR_ST_OK;
}

void hibernate(dev_wisp_v2& core, std::uint32_t state) {
    // From KOR_POWER_IDLE on, the states leave the block as it is.
    if (state >= KOR_POWER_IDLE) return;
    // Goes past set_control on purpose of the copy: core.control keeps the value that resume has
    // to restore.
    change_control(core, 1ull << control_bit, 0);
    change_control(core, asleep_bit, asleep_bit);
}

void resume(dev_wisp_v2& core, std::uint32_t state) {
    // Needed only after a state that has lost the processor's context.
    if (!_kor_power_state_retains_context(state)) _kor_arch_cpu_tune();
    set_control(&core, core.control);
    set_setting_b(&core, core.setting_b);
    set_setting_a(&core, core.setting_a);
    set_kind_setting(&core, core.kind_setting);
    // Hibernate sets this bit last, and resume clears it last, when the settings are back in
    // place.
    change_control(core, asleep_bit, 0);
}

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    const auto state = static_cast<std::uint32_t>(argument);
    switch (operation) {
    case KOR_DEV_START:
        return start(self(device));
    case KOR_DEV_NOTHING:
    case KOR_DEV_RESTART:
        return KOR_ST_OK;
    case KOR_DEV_HIBERNATE:
        hibernate(self(device), state);
        return KOR_ST_OK;
    case KOR_DEV_RESUME:
        resume(self(device), state);
        return KOR_ST_OK;
    default:
        return _kor_dev_common_dispatch(device, operation, argument, out);
    }
}

// The order is the contract with the slots in kor_core: set_control has to stand at index 3,
// status at 11. Slots 1 and 2 are empty and stop the kernel.
KOR_METHOD_TABLE kor_method block[] = {
    KOR_METHOD(dispatch),         _kor_dev_bad_method,          _kor_dev_bad_method,
    KOR_METHOD(set_control),      KOR_METHOD(get_control),      KOR_METHOD(set_setting_b),
    KOR_METHOD(get_setting_b),    KOR_METHOD(set_setting_a),    KOR_METHOD(get_setting_a),
    KOR_METHOD(set_kind_setting), KOR_METHOD(get_kind_setting), KOR_METHOD(status),
};

} // namespace

constexpr dev_wisp_v2::dev_wisp_v2() : kor_device(block) {}

constinit dev_wisp_v2 KOR_dev_wisp;
constinit kor_device* const KOR_DEV_WISP = &KOR_dev_wisp;
