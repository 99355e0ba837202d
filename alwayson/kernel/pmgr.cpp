#include "alwayson/kernel/pmgr.h"

#include "arch/processor.h"
#include "kernel/sync/wait.h"

#include <algorithm>
#include <bit>

namespace {

namespace pmgr = pmgr_registers;

constexpr std::array state_codes{pmgr::state_off, pmgr::state_gated, pmgr::state_on};

constexpr dev_pmgr::Field state_field(std::uint32_t mask) { return {&kor_pmgr_entry::state, mask}; }

} // namespace

kor_status dev_pmgr::dispatch(std::uint32_t operation, std::uint64_t argument, void* out) {
    if (operation == KOR_DEV_START) return KOR_dev_map_registers(this);
    return dispatch_common(operation, argument, out);
}

kor_status dev_pmgr::locate(std::uint32_t key, const Field& field, std::uint32_t* offset) const {
    const kor_pmgr_entry* entry = nullptr;
    if (const kor_status status = _kor_table_lookup(key, table_, &entry)) return status;
    if (entry->*field.where < 0) return KOR_ST_NOT_SUPPORTED;
    *offset = static_cast<std::uint32_t>(entry->*field.where);
    return KOR_ST_OK;
}

kor_status dev_pmgr::get(std::uint32_t key, const Field& field, std::uint32_t* value) const {
    std::uint32_t offset = 0;
    if (const kor_status status = locate(key, field, &offset)) return status;
    *value = (read(offset) & field.mask) >> std::countr_zero(field.mask);
    return KOR_ST_OK;
}

kor_status dev_pmgr::set(std::uint32_t key, const Field& field, std::uint32_t value) {
    std::uint32_t offset = 0;
    if (const kor_status status = locate(key, field, &offset)) return status;
    const int shift = std::countr_zero(field.mask);
    if (value > field.mask >> shift) return KOR_ST_INVALID_ARGUMENT;

    // Events that are set would be cleared by writing them back.
    const std::uint32_t events = field.where == &kor_pmgr_entry::state ? pmgr::events : 0;
    const arch::IrqMask masked;
    change(offset, field.mask | events, value << shift);
    while (field.where == &kor_pmgr_entry::configuration && (read(offset) & pmgr::busy))
        arch::relax();
    return KOR_ST_OK;
}

kor_status dev_pmgr::set_power_state(std::uint32_t key, State state) {
    if (state > on) return KOR_ST_INVALID_ARGUMENT;
    if (const kor_status status = set(key, state_field(pmgr::requested), state_codes[state]))
        return status;
    for (State reached = unknown; get_power_state(key, &reached), reached != state;)
        arch::relax();
    return KOR_ST_OK;
}

kor_status dev_pmgr::get_power_state(std::uint32_t key, State* state) const {
    std::uint32_t code = 0;
    if (const kor_status status = get(key, state_field(pmgr::actual), &code)) return status;
    *state = static_cast<State>(std::ranges::find(state_codes, code) - state_codes.begin());
    return *state == unknown ? KOR_ST_BAD_CONFIGURATION : KOR_ST_OK;
}

kor_status dev_pmgr::take_event(std::uint32_t key, std::uint32_t event, bool clear,
                                bool* happened) {
    std::uint32_t value = 0;
    if (const kor_status status = get(key, state_field(event), &value)) return status;
    *happened = value != 0;
    return clear ? set(key, state_field(event), value) : KOR_ST_OK;
}

kor_status dev_pmgr::pulse_reset(std::uint32_t key, bool power_on, std::uint32_t microseconds) {
    if (const kor_status status = set(key, reset, 1)) return status;
    if (power_on) set_power_state(key, on);
    _kor_delay_us(microseconds);
    return set(key, reset, 0);
}
