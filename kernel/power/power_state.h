#pragma once
// The states that a coprocessor's power can have. Lower ones save more.

#include "arch/processor.h"

#include <cstdint>

enum kor_power_state : std::uint32_t {
    KOR_POWER_OFF = 1,
    KOR_POWER_IDLE = 9, ///< the lowest that may keep the registers
    KOR_POWER_REDUCED = 10,
    KOR_POWER_ON = 16,
};

/// True when registers keep their values. Some processors retain them in idle sleep.
constexpr bool _kor_power_state_retains_context(std::uint32_t state, bool retention) {
    return state > KOR_POWER_IDLE || (state == KOR_POWER_IDLE && retention);
}

/// True when the host takes its memory back meanwhile.
constexpr bool _kor_power_state_loses_buffers(std::uint32_t state) {
    constexpr std::uint32_t deepest_kept = 7;
    return state < deepest_kept || state == KOR_POWER_REDUCED;
}

inline bool _kor_arch_has_retention() { return (arch::auxiliary_identification() >> 2 & 3) != 0; }

/// The same for the processor that this runs on.
inline bool _kor_power_state_retains_context(std::uint32_t state) {
    return _kor_power_state_retains_context(state, _kor_arch_has_retention());
}
