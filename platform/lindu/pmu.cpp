/*
 * Drives the performance monitor through its memory-mapped registers. Number 0 is the cycle
 * counter, and the programmable ones begin at pmuCounterProgrammableFirst; the cycle functions
 * pass 0 to the general start, stop and read. A programmable counter gets its event from
 * pmuCounterProgrammableConfig before it is started. Start, stop and configuration ignore numbers
 * out of range.
 */
#include "platform/lindu/pmu.h"

#include "arch/change.h"
#include "arch/mmio.h"
#include "arch/processor.h"
#include "platform/lindu/registers.h"

#include <iterator>

namespace {

constexpr std::uintptr_t enable = lindu::performance_monitor + 0x08;  // 64 bits
constexpr std::uintptr_t control = lindu::performance_monitor + 0x18; // 64 bits
constexpr std::uintptr_t overflows = lindu::performance_monitor + 0xd0;
// Values lie 8 bytes apart: counter 2 is at offset 0x110.
constexpr std::uintptr_t value_of(unsigned counter) {
    return lindu::performance_monitor + 0x100 + 8 * counter;
}

constexpr std::uint64_t enabled = 0xff;
constexpr unsigned cycles = 0;
// One past the last valid number, not how many programmable counters there are.
constexpr unsigned counters = pmuCounterProgrammableFirst + pmuCounterProgrammableTotal();

/// A counter runs while two bits of the control register are set. The last two counters have theirs
/// in the upper half.
constexpr std::uint64_t first_bit(unsigned counter) {
    // Counter 2 has bits 10 and 18, counter 8 has bits 40 and 48.
    return std::uint64_t{1} << (counter < 8 ? 8 + counter : 32 + counter);
}
constexpr std::uint64_t second_bit(unsigned counter) { return first_bit(counter) << 8; }

/// Two registers have a byte for the event of each programmable counter.
struct Selection {
    static constexpr std::uint32_t mask = 0xff;
    // The number has to be a programmable one, or the subtraction could wrap; both users check
    // that first. The third programmable counter has its byte at shift 16.
    explicit Selection(unsigned counter)
        : place(lindu::performance_monitor + (counter < 6 ? 0x50 : 0x60)),
          shift((counter - pmuCounterProgrammableFirst) % 4 * 8) {}
    std::uintptr_t place;
    unsigned shift;
};
constexpr bool is_programmable(unsigned counter) {
    return counter >= pmuCounterProgrammableFirst && counter < counters;
}

// The event number is the index, so the entries must keep their order and a new one can only go at
// the end.
constexpr const char* event_names[] = {
    "SW Increment",
    "Level 1 instruction cache refill",
    "Level 1 instruction TLB refill",
    "Level 1 data cache refill",
    "Level 1 data cache access",
    "Level 1 data TLB refill",
    "Load",
    "Store",
    "Instruction architecturally execute",
    "Exception taken",
    "Exception return",
    "Write to CONTEXTIDR",
    "Software change of the PC",
    "Immediate branch",
    "Procedure return",
    "Unaligned load or store",
    "Mispredicted or not predicted branch speculatively executed",
    "Cycle",
    "Predictable branch speculatively executed",
    "Data memory access",
    "Level 1 instruction cache access",
    "Level 1 data cache write-back",
    "Level 2 data cache access",
    "Level 2 data cache refill",
    "Level 2 data cache write-back",
    "Bus access",
    "Local memory error",
    "Operation speculatively executed",
    "Instruction architecturally executed, condition code check pass, write to TTBR",
    "Bus cycle",
    "Odd-number counter: increment count by one for each overflow of the preceding even-number "
    "counter. Even-number counter: no increment",
    "Level 1 data cache allocation without refill",
    "Level 2 data cache allocation without refill",
    "Instruction architecturally executed, branch",
    "Instruction architecturally executed, mispredicted branch",
    "No operation issued due to the frontend",
    "No operation issued due to the backend",
    "Level 1 data or unified TLB access",
    "Level 1 instruction TLB access",
    "Attributable Level 2 instruction cache access",
    "Attributable Level 2 instruction cache refill",
    "Attributable Level 3 data or unified cache allocation without refill",
    "Attributable Level 3 data or unified cache refill",
    "Attributable Level 3 data or unified cache access",
    "Attributable Level 3 data or unified cache write-back",
    "Attributable Level 2 data or unified TLB refill",
    "Attributable Level 2 instruction TLB refill",
    "Attributable Level 2 data or unified TLB access",
    "Attributable Level 2 instruction TLB access",
};
// Also notices a lost comma, which would join two names and shift all later ones. The text for
// event 0x1e is two literals on purpose.
static_assert(std::size(event_names) == 0x31);

} // namespace

// The second argument of change64 holds the bits to clear, the third those to set.
void pmuEnable() { arch::change64(enable, 0, enabled); }
void pmuDisable() { arch::change64(enable, enabled, 0); }
unsigned pmuOverflowRead() { return arch::read32(overflows); }

void pmuCounterCycleReset() { arch::write32(value_of(cycles), 0); }
// Number 0 passes the range check in start, stop and read, because that has only an upper limit.
void pmuCounterCycleStart() { pmuCounterProgrammableStart(cycles); }
void pmuCounterCycleStop() { pmuCounterProgrammableStop(cycles); }
unsigned pmuCounterCycleRead() { return pmuCounterProgrammableRead(cycles); }

void pmuCounterProgrammableConfig(unsigned counter, unsigned event) {
    if (!is_programmable(counter)) return;
    const Selection it(counter);
    // Replaces this counter's byte and leaves its neighbours in the register alone. Only the low 8
    // bits of the event count: 0x111 is stored as 0x11.
    arch::change32(it.place, it.mask << it.shift, (event & it.mask) << it.shift);
}

unsigned pmuCounterProgrammableEventCurrent(unsigned counter) {
    if (!is_programmable(counter)) return 0;
    const Selection it(counter);
    return arch::read32(it.place) >> it.shift & it.mask;
}

const char* pmuCounterProgrammableString(unsigned counter) {
    const unsigned event = pmuCounterProgrammableEventCurrent(counter);
    // Events 0 to 0x30 have a name; 0x31 is the first without one.
    return event < std::size(event_names) ? event_names[event] : "NOT AVAILABLE";
}

void pmuCounterProgrammableReset() {
    // Begins at 0, so the cycle counter is cleared along with the programmable ones.
    for (unsigned counter = 0; counter < counters; ++counter)
        arch::write32(value_of(counter), 0);
}

void pmuCounterProgrammableStart(unsigned counter) {
    if (counter >= counters) return;
    // The counter needs both bits, so it begins to run with the second write.
    arch::change64(control, 0, first_bit(counter));
    arch::change64(control, 0, second_bit(counter));
    arch::instruction_barrier();
}

void pmuCounterProgrammableStop(unsigned counter) {
    if (counter >= counters) return;
    arch::change64(control, first_bit(counter), 0);
    arch::change64(control, second_bit(counter), 0);
}

unsigned pmuCounterProgrammableRead(unsigned counter) {
    return counter < counters ? arch::read32(value_of(counter)) : 0;
}
