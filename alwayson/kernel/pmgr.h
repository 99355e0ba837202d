#pragma once
// The driver of the power manager: power states, resets and clock settings of the blocks, by key.
// KOR_ST_NOT_FOUND for an unknown key, KOR_ST_NOT_SUPPORTED for a register that the block lacks.

#include "alwayson/board.h"
#include "alwayson/kernel/device.h"
#include "alwayson/kernel/pmgr_registers.h"

using kor_pmgr_entry = zeph::board::PowerEntry;

/// Finds a key in a table that ends with key 0.
template <typename Entry>
kor_status _kor_table_lookup(std::uint32_t key, const Entry* table, const Entry** found) {
    for (; table->key != 0; ++table)
        if (table->key == key) {
            *found = table;
            return KOR_ST_OK;
        }
    return KOR_ST_NOT_FOUND;
}

class dev_pmgr : public kor_hub_device<dev_pmgr> {
  public:
    enum State : std::uint32_t { off, gated, on, unknown };

    /// Some bits of one of a block's registers. All that a block has are here, asked for or not.
    struct Field {
        std::int32_t kor_pmgr_entry::*where;
        std::uint32_t mask;
    };
    static constexpr Field state_register{&kor_pmgr_entry::state, ~0u};
    static constexpr Field automatic{&kor_pmgr_entry::state, 1 << 28};
    static constexpr Field state_option{&kor_pmgr_entry::state, 1 << 13};
    /// One of the state codes of pmgr_registers.
    static constexpr Field minimum_state{&kor_pmgr_entry::state, pmgr_registers::minimum};
    static constexpr Field reset{&kor_pmgr_entry::state, pmgr_registers::reset};
    static constexpr Field clock_enable{&kor_pmgr_entry::configuration, 1u << 31};
    static constexpr Field clock_option{&kor_pmgr_entry::configuration, 1 << 12};
    static constexpr Field clock_source{&kor_pmgr_entry::configuration, 0xf << 24};
    static constexpr Field clock_divider{&kor_pmgr_entry::configuration, 0x1f};
    static constexpr Field control_enable{&kor_pmgr_entry::control, 1u << 31};
    static constexpr Field control_mode{&kor_pmgr_entry::control, 3 << 28};

    constexpr dev_pmgr(std::uint64_t address, std::size_t bytes, const kor_pmgr_entry* table)
        : kor_hub_device(address, bytes), table_(table) {}

    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out);

    kor_status get(std::uint32_t key, const Field& field, std::uint32_t* value) const;
    kor_status set(std::uint32_t key, const Field& field, std::uint32_t value);

    /// Returns when the block is there.
    kor_status set_power_state(std::uint32_t key, State state);
    kor_status get_power_state(std::uint32_t key, State* state) const;
    /// `event` is one of pmgr_registers::events.
    kor_status take_event(std::uint32_t key, std::uint32_t event, bool clear, bool* happened);
    kor_status pulse_reset(std::uint32_t key, bool power_on, std::uint32_t microseconds);

  private:
    kor_status locate(std::uint32_t key, const Field& field, std::uint32_t* offset) const;

    const kor_pmgr_entry* const table_;
};
