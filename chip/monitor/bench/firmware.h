#pragma once
// For a benchmark's firmware. It runs where one instruction takes a nanosecond, and so counts
// instructions by the clock.

#include "arch/mmio.h"
#include "arch/processor.h"
#include "chip/monitor/bench/results.h"

namespace bench {

/// Tenths of an instruction, for so many calls together. The loop is part of the count.
template <typename Work>
std::uint64_t tenths_of(unsigned calls, Work work) {
    const std::uint64_t start = arch::counter();
    for (unsigned i = 0; i < calls; ++i)
        work();
    return (arch::counter() - start) * 1'000'000 / (arch::counter_frequency() / 10'000);
}
template <typename Work>
std::uint64_t instructions_of(Work work) {
    return tenths_of(1, work) / 10;
}

inline std::uintptr_t results = results_address; ///< as the firmware has mapped them

inline void report(std::uint32_t result, std::uint64_t value) {
    arch::write32(results + 4 * result, static_cast<std::uint32_t>(value));
}

/// Reports what one call takes, in tenths of an instruction.
template <typename Work>
void measure(std::uint32_t result, unsigned calls, Work work) {
    report(result, tenths_of(calls, work) / calls);
}

} // namespace bench
