// Firmware that measures: the argument's number of register reads, then of wfi rounds in which the
// host rings and gets an answer.
#include "arch/mmio.h"
#include "arch/processor.h"

namespace {
constexpr std::uintptr_t bell = 0x236400000; ///< reads the host's question, takes the answer
constexpr std::uintptr_t result = bell + 8;
} // namespace

extern "C" void guest_interrupt() { arch::write32(bell, arch::read32(bell) + 1); }

extern "C" void guest_main(std::uint64_t rounds) {
    const auto start = arch::counter();
    for (std::uint64_t i = 0; i < rounds; ++i)
        arch::read32(result);
    arch::write64(result, arch::counter() - start);
    arch::irq_enable();
    for (;;)
        arch::wait_for_interrupt();
}
