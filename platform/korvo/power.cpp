// The environment's idle loop, and the ways into sleep and out of it.

#include "kernel/devices/wrapper.h"
#include "kernel/interrupts/masking.h"
#include "kernel/memory/cache.h"
#include "kernel/power/sleep.h"
#include "pellum/hardware/CGPIOManager.h"
#include "pellum/hardware/CTimerManager.h"
#include "pellum/link/channel_table.h"
#include "pellum/link/wire.h"
#include "platform/korvo/CPlatformEnvironment.h"
#include "platform/korvo/CPlatformISRManager.h"

namespace {

/// The processor loses its registers, the memory stays.
constexpr std::uint32_t suspended_state = 8;

// The cache is written out before the answer, since the host may act on memory as soon as it reads
// the word. The barrier orders that write before the stop.
[[noreturn]] void tell_host_and_stay() {
    arm_do_whole_dcache(true, true);
    CGPIOManager::Instance()->Write(pellum::scratch::answer, pellum_handshake_word);
    arch::barrier();
    arch::stop();
}

} // namespace

void CPlatformEnvironment::Idle() {
    for (;;) {
        _kor_thread_yield(); // tasks may have the lowest priority, too
        arch::wait_for_interrupt();
    }
}

void CPlatformEnvironment::Shutdown() {
    // Off for good: this function does not return, and no handler may run while the host is being
    // left.
    KOR_disable_all_interrupts();
    gpTimer_->Stop();
    if (korvo::platform.leave_host != nullptr) korvo::platform.leave_host();
    tell_host_and_stay();
}

void CPlatformEnvironment::Suspend() {
    CPlatformISRManager& interrupts = *CPlatformISRManager::Instance();
    // The hook gets 0 on the way in, while interrupts still work, and 1 on the way out.
    if (suspendHook != nullptr) suspendHook(suspendArgument, 0);
    // Both earlier states are kept, so that waking restores them instead of simply enabling
    // everything.
    const bool irq_was_enabled = KOR_disable_all_interrupts();
    const bool fiq_was_enabled = KOR_enable_fiq(false);
    RealChannelRing();
    interrupts.SaveIntMask();
    KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_HIBERNATE, suspended_state, nullptr);
    // A nonzero answer is the way into sleep and ends in tell_host_and_stay(). The lines below run
    // only when the call answers 0, after waking.
    if (_kor_arch_hibernate() != 0) tell_host_and_stay();

    KOR_dev_wispwrap_v2_dispatch(KOR_DEV_WISPWRAP, KOR_DEV_RESUME, suspended_state, nullptr);
    KOR_enable_fiq(fiq_was_enabled);
    KOR_restore_all_interrupts(irq_was_enabled);
    interrupts.Init(true);
    if (suspendHook != nullptr) suspendHook(suspendArgument, 1);
    RealChannelResume();
    // Written last, when the interrupt masks and the channels are back.
    CGPIOManager::Instance()->Write(pellum::scratch::handshake, pellum_handshake_word);
}
