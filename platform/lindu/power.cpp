// The environment's idle loop, and the ways into sleep and out of it.

#include "arch/change.h"
#include "arch/mmio.h"
#include "pellum/hardware/CTimerManager.h"
#include "pellum/last_act.h"
#include "pellum/link/channel_table.h"
#include "pellum/link/wire.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/CPlatformISRManager.h"
#include "platform/lindu/memory.h"
#include "platform/lindu/registers.h"
#include "platform/lindu/start.h"
#include "platform/lindu/translation.h"
#include "rtxc/arm.h"

namespace scratch = pellum::scratch;

namespace {

// The environment's objects may be out of reach here.
void tell_host(unsigned index) {
    arch::write32(lindu::scratch_registers + 4 * index, pellum_handshake_word);
}

void let_power_go() { arch::change64(lindu::core_power, lindu::core_power_keep, 0); }

/// Interrupts that nobody takes any more may end each sleep at once.
void sleep_a_little() {
    arch::wait_for_interrupt();
    arch::relax();
}

[[noreturn]] void forget_translation_and_end() {
    lindu::stop_translation();
    let_power_go();
    tell_host(scratch::answer);
    arch::barrier();
    sleep_a_little();
    while ((arch::read32(lindu::wrapper_shutdown) & 1) == 0) {
        let_power_go();
        sleep_a_little();
    }
    arch::stop(); // nobody serves interrupts any more, and the host has its memory back
}

} // namespace

void CPlatformEnvironment::Idle() {
    arch::fiq_enable(); // by which the host asks for last words, also when all tasks wait
    for (;;)
        arch::wait_for_interrupt();
}

// Whoever calls this may have its stack and its objects behind the translation, so that goes last.
void CPlatformEnvironment::Shutdown() {
    ArmDisableInterrupts();
    pellum::act_last(); // what still runs beside this processor has nobody who watches it
    for (CTimerManager* const timer : {rtosTimer_, gpTimer_})
        timer->Stop();
    delete CISRManager::Instance();
    arm_do_whole_dcache(static_cast<unsigned>(arch::CacheOperation::clean), 1);
    lindu::end_on_low_stack(forget_translation_and_end);
}

void CPlatformEnvironment::Suspend() {
    auto& interrupts = static_cast<CPlatformISRManager&>(*CISRManager::Instance());
    if (suspendHook != nullptr) suspendHook(suspendArgument, 0);
    suspended = 1;
    const bool ticked = rtosTimer_->Pause();
    const bool timed = gpTimer_->Pause();
    const int were_enabled = ArmDisableInterrupts();
    RealChannelRing();
    interrupts.SaveIntMask();
    arm_do_whole_dcache(static_cast<unsigned>(arch::CacheOperation::clean), 1);
    ArmDisableDataCache();
    ArmDisableInstructionCache();
    if (suspend() != 0) {
        let_power_go();
        tell_host(scratch::answer);
        arch::barrier();
        for (;;) { // until the host takes the power away
            sleep_a_little();
            let_power_go();
        }
    }

    ArmEnableInstructionCache();
    ArmEnableDataCache();
    BSP_exception_register(PlatformExceptionPrinter); // every start forgets it
    interrupts.Init(true);
    if (were_enabled) ArmEnableInterrupts();
    if (timed) gpTimer_->Resume();
    if (ticked) rtosTimer_->Resume();
    if (suspendHook != nullptr) suspendHook(suspendArgument, 1);
    RealChannelResume();
    CLogger::Print("------- Resumed -------\n");
    pellum::port::sleep(1);
    tell_host(scratch::handshake);
}
