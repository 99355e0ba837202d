/*
 * Connects the framework's interrupt sources to kernel lines. Unmask attaches irqc to a line with
 * the source as its context; irqc passes that number to ServiceRoutine(source), which runs the
 * handler. Doorbells share one source: the routine without an argument splits their status word
 * and consults openDoorbells_, the mask kept in software. SaveIntMask and Init carry the
 * controller's masks across a sleep.
 */
#include "platform/korvo/CPlatformISRManager.h"

#include "arch/processor.h"
#include "arch/wrapper/interrupt_registers.h"
#include "kernel/interrupts/detach.h"
#include "pellum/board.h"
#include "platform/korvo/CPlatformIPIManager.h"

#include <bit>

using korvo::platform;

namespace {

using interrupt_registers::mask_set, interrupt_registers::mask_clear;

/// 0 for sources that are no doorbell.
std::uint32_t doorbell_bit(unsigned source) {
    // Below the first doorbell the unsigned difference wraps to a huge number, so one comparison
    // checks both ends. If the first were 64 and the count 32, source 66 would give bit 2 and
    // source 63 would give 0. The count must not exceed 32, the width of the result.
    const unsigned doorbell = source - pellum::board.first_doorbell;
    return doorbell < platform.doorbell_count ? 1u << doorbell : 0;
}

} // namespace

void irqc(void* context) {
    CPlatformISRManager::Instance()->ServiceRoutine(
        static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(context)));
}

CPlatformISRManager::CPlatformISRManager(const char* name, CObject* parent)
    : CISRManager(name, parent, banks) {}

CPlatformISRManager::~CPlatformISRManager() {
    for (unsigned source = 0; source < sources; ++source) {
        // Masked first, so that the line is quiet when its handler goes.
        Mask(source);
        if (const std::uint32_t line = platform.kernel_line(source)) KOR_interrupt_detach(line);
    }
}

void CPlatformISRManager::Mask(unsigned source) {
    // Held to the end, so that a handler which masks or unmasks cannot come between the reading
    // and the writing of openDoorbells_.
    const arch::IrqMask mask;
    const std::uint32_t line = platform.kernel_line(source);
    if (line != 0)
        KOR_interrupt_disable(line);
    else
        openDoorbells_ &= ~doorbell_bit(source);
}

// The line is enabled last. If a doorbell rang before its bit was set, ServiceRoutine would clear
// it as one without a listener. A doorbell's line gets the common source as context, which leads
// irqc to the routine that splits the status.
void CPlatformISRManager::Unmask(unsigned source) {
    const std::uint32_t line = platform.kernel_line(source);
    const std::uintptr_t context = doorbell_bit(source) != 0 ? platform.doorbell_source : source;
    if (line != 0) KOR_interrupt_attach(line, irqc, reinterpret_cast<void*>(context));
    const arch::IrqMask mask;
    if (source < sources) openDoorbells_ |= doorbell_bit(source);
    if (line != 0) KOR_interrupt_enable(line);
}

void CPlatformISRManager::ServiceRoutine(unsigned source) {
    if (source == platform.doorbell_source) return ServiceRoutine();
    HandleSource(source);
    const std::uint32_t line = platform.kernel_line(source);
    if (platform.unmasks_after_dispatch && line != 0) KOR_interrupt_enable(line);
}

// A handler clears its own doorbell. One that nobody listens to would keep the line up for ever.
void CPlatformISRManager::ServiceRoutine() {
    CPlatformIPIManager& doorbells = *CPlatformIPIManager::Instance();
    // Each round drops the lowest bit: 0b1010 serves doorbell 1, then 0b1000 serves doorbell 3.
    for (std::uint32_t rung = doorbells.Read(); rung != 0; rung &= rung - 1) {
        const auto doorbell = static_cast<unsigned>(std::countr_zero(rung));
        if ((openDoorbells_ >> doorbell & 1) != 0)
            HandleSource(pellum::board.first_doorbell + doorbell);
        else
            doorbells.Clear(doorbell);
    }
}

void CPlatformISRManager::SaveIntMask() {
    for (unsigned bank = 0; bank < banks; ++bank)
        savedMasks_[bank] = arch::read32(KOR_dev_wrapper_icu->registers + mask_set + 4 * bank);
}

void CPlatformISRManager::Init(bool restore) {
    if (!restore) return;
    // This only clears. A saved word of 0x0000000F writes 0xFFFFFFF0, which shuts what was shut
    // before the sleep and leaves the other four bits as they are.
    for (unsigned bank = 0; bank < banks; ++bank)
        arch::write32(KOR_dev_wrapper_icu->registers + mask_clear + 4 * bank, ~savedMasks_[bank]);
    Unmask(platform.doorbell_source);
}
