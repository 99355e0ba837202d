/*
 * Gives the rings calloc, free and an interrupt lock whose context word carries the earlier
 * interrupt state from lock to unlock.
 */
#include "pellum/link/hooks.h"

#include "arch/processor.h"
#include "pellum/check.h"
#include "pellum/link/ring.h"

#include <cstdlib>

void ChannelInterruptLock(void* context) {
    PELLUM_CHECK(ASSERT, context != NULL);
    // Masking comes first: all rings share the context word, so it may be written only once nobody
    // else can run.
    const bool was_enabled = arch::irq_disable();
    *static_cast<std::uint32_t*>(context) = was_enabled;
}

void ChannelInterruptUnlock(void* context) {
    PELLUM_CHECK(ASSERT, context != NULL);
    arch::irq_restore(*static_cast<std::uint32_t*>(context) != 0);
}

void pellum::install_ring_hooks() {
    static std::uint32_t context; // only its holder can run
    // The rings lie where nobody caches them.
    IOProcessorInit(std::calloc, std::free, ChannelInterruptLock, ChannelInterruptUnlock, &context,
                    nullptr, nullptr);
}
