/*
 * Drives the interrupt controller: initialise() readies the calling core, wake() sends an
 * interrupt to a core, and take() and finish() enclose the handling of a source. A core has to be
 * initialised before it can take anything. Distributor and redistributors are reached through
 * memory, the rest through system registers.
 */
#include "chip/monitor/interrupts.h"

#include "arch/mmio.h"
#include "arch/processor.h"

namespace chip::monitor::interrupts {

namespace {

constexpr std::uintptr_t distributor = 0x08000000;
constexpr std::uintptr_t redistributors = 0x080A0000;
constexpr std::uintptr_t redistributor_size = 0x20000;

namespace offset {
constexpr std::uintptr_t waker = 0x14;
constexpr std::uintptr_t group = 0x10080;
constexpr std::uintptr_t enable = 0x10100;
} // namespace offset

constexpr std::uintptr_t redistributor(unsigned core) {
    // Core 2, for example, has its registers at 0x080A0000 + 2 * 0x20000 = 0x080E0000.
    return redistributors + core * redistributor_size;
}
constexpr std::uint32_t bit(Source source) { return 1u << static_cast<std::uint32_t>(source); }

} // namespace

void initialise(unsigned core) {
    // The distributor is common to the cores, so one of them sets it up.
    if (core == 0) arch::write32(distributor, 1 << 4 | 1 << 1 | 1 << 0); // routing by affinity
    const auto base = redistributor(core);
    // Clearing bit 1 wakes the redistributor; bit 2 stays set until it is awake, and the setup
    // waits for that.
    arch::write32(base + offset::waker, arch::read32(base + offset::waker) & ~2u);
    while (arch::read32(base + offset::waker) & 4)
        arch::relax();
    arch::write32(base + offset::group, ~0u);
    arch::write32(base + offset::enable, bit(Source::wake) | bit(Source::host_timer) |
                                             bit(Source::virtual_timer) |
                                             bit(Source::physical_timer));
    ARCH_WRITE(S3_4_C12_C9_5, 0xf); // ICC_SRE_EL2: registers instead of memory
    arch::instruction_barrier();
    ARCH_WRITE(S3_0_C4_C6_0, 0xff); // ICC_PMR_EL1: every priority
    ARCH_WRITE(S3_0_C12_C12_4, 2);  // ICC_CTLR_EL1: taking and finishing are two steps
    ARCH_WRITE(S3_0_C12_C12_7, 1);  // ICC_IGRPEN1_EL1
    arch::instruction_barrier();
}

void wake(unsigned core) {
    arch::barrier(); // what the core shall see comes first
    // The interrupt's number goes into bits 24 to 27 and the target into a bit mask: core 3 is 1
    // << 3.
    ARCH_WRITE(S3_0_C12_C11_5, static_cast<std::uint64_t>(Source::wake) << 24 | 1u << core);
    arch::instruction_barrier();
}

Source take() {
    const auto identifier = ARCH_READ(S3_0_C12_C12_0); // ICC_IAR1_EL1
    // Numbers from 1020 are no real interrupts, so there is nothing to finish.
    if (identifier >= 1020) return Source::none;
    ARCH_WRITE(S3_0_C12_C12_1, identifier); // ICC_EOIR1_EL1: others may come
    return static_cast<Source>(identifier);
}

void finish(Source source) { ARCH_WRITE(S3_0_C12_C11_1, source); } // ICC_DIR_EL1

} // namespace chip::monitor::interrupts
