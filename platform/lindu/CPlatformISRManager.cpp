#include "platform/lindu/CPlatformISRManager.h"

#include "arch/change.h"
#include "arch/mmio.h"
#include "arch/processor.h"
#include "arch/wrapper/interrupt_registers.h"
#include "pellum/check.h"
#include "platform/lindu/registers.h"
#include "rtxc/event_log.h"
#include "rtxc/port.h"

#include <bit>

namespace source = lindu::source;

namespace {

constexpr std::uintptr_t at(std::uintptr_t offset) { return lindu::interrupt_controller + offset; }

// Registers of the controller.
constexpr std::uintptr_t control = at(interrupt_registers::pulse),
                         options = at(interrupt_registers::options);
constexpr std::uint32_t options_set = 0x60000001;
constexpr std::uintptr_t event_word = at(interrupt_registers::event);
// A word for each bank.
constexpr std::uintptr_t mask_set = at(interrupt_registers::mask_set),
                         mask_clear = at(interrupt_registers::mask_clear);
constexpr std::uintptr_t timer_mask = at(interrupt_registers::local_mask_set),
                         timer_unmask = at(interrupt_registers::local_mask_clear);
constexpr std::uintptr_t wrapper_mask_set = at(0x4100), wrapper_mask_clear = at(0x4104);
constexpr std::uint32_t wrapper_all_masked = 0x55551111;

/// What the event word says.
enum class Kind : std::uint32_t { hardware = 1, wrapper = 4, timer = 7 };
constexpr Kind kind_of(std::uint32_t event) { return static_cast<Kind>(event >> 16 & 7); }
constexpr unsigned number_of(std::uint32_t event) { return event & 0x3ff; }
constexpr unsigned timer_of(std::uint32_t event) {
    constexpr std::uint32_t physical = 1, virtual_ = 9;
    const std::uint32_t which = event & 0xf;
    return which == physical   ? source::physical_timer
           : which == virtual_ ? source::virtual_timer
                               : 0;
}

constexpr std::array<std::uint32_t, 4> wrapper_bits = {0x10, 0x1, 0x1000, 0x100};

// A configuration word of an external input: how it triggers, and whether at all.
constexpr std::uint32_t external_enable = 1 << 9;
constexpr std::array<std::uint32_t, 4> external_modes = {0x300, 0x200, 0x380, 0x280};
constexpr unsigned external_total = 10, external_at_first = 9;

} // namespace

extern "C" void* irqc(void* frame) {
    rtxc_logger_isr_enter();
    CISRManager::Instance()->ServiceRoutine();
    rtxc_logger_isr_exit();
    return frame != nullptr ? KS_ISRexit(frame, 0) : nullptr;
}

CPlatformISRManager::CPlatformISRManager(const char* name, CObject* parent)
    : CISRManager(name, parent, banks) {
    SetExtIntSource(external_at_first);
    Init(false);
}

void CPlatformISRManager::Init(bool restore) {
    arch::write32(wrapper_mask_set, wrapper_all_masked);
    for (std::size_t bank = 0; bank < banks; ++bank)
        arch::write32(mask_set + 4 * bank, ~0u);
    arch::change32(control, 1, 0);
    arch::change32(options, 0, options_set);
    if (!restore) {
        wrapperMask_ = wrapper_all_masked;
        return;
    }
    for (std::size_t bank = 0; bank < banks; ++bank)
        arch::write32(mask_clear + 4 * bank, ~saved_[bank]);
    arch::write32(wrapper_mask_clear, wrapper_all_masked & ~wrapperMask_);
}

void CPlatformISRManager::SaveIntMask() {
    for (std::size_t bank = 0; bank < banks; ++bank)
        saved_[bank] = arch::read32(mask_set + 4 * bank);
}

void CPlatformISRManager::Mask(unsigned source) { Change(source, true); }
void CPlatformISRManager::Unmask(unsigned source) { Change(source, false); }

void CPlatformISRManager::Change(unsigned line, bool mask) {
    PELLUM_CHECK_TEXT(PRE, "source < INT_NROF_VECTORS", line < source::total, return );
    constexpr unsigned wired = 104; // sources below have a bit each
    if (line < wired) {
        arch::write32((mask ? mask_set : mask_clear) + 4 * (line / 32), 1u << line % 32);
    } else if (line == source::physical_timer || line == source::virtual_timer) {
        const std::uintptr_t timer = 4 * (line - source::physical_timer);
        arch::write32((mask ? timer_mask : timer_unmask) + timer,
                      interrupt_registers::local_masked);
    } else {
        const unsigned index = line - source::wrapper;
        PELLUM_CHECK_TEXT(ASSERT, "0", index < wrapper_bits.size());
        const std::uint32_t bit = wrapper_bits[index];
        const arch::IrqMask section;
        wrapperMask_ = mask ? wrapperMask_ | bit : wrapperMask_ & ~bit;
        arch::write32(mask ? wrapper_mask_set : wrapper_mask_clear, bit);
    }
}

// --- in interrupts ------------------------------------------------------------------------------

void CPlatformISRManager::ServiceRoutine() {
    while (const std::uint32_t event = arch::read32(event_word)) {
        switch (kind_of(event)) {
        case Kind::timer:
            HandleSource(timer_of(event)); // whoever handles it lets the next one through
            break;
        case Kind::wrapper: {
            const unsigned index = number_of(event);
            PELLUM_CHECK_TEXT(ASSERT, "0", index < wrapper_bits.size());
            HandleSource(source::wrapper + index);
            Unmask(source::wrapper + index);
            break;
        }
        case Kind::hardware:
            HandleInterruptExternal(event);
            break;
        default:
            PELLUM_CHECK_TEXT(ASSERT, "0", false);
        }
    }
}

void CPlatformISRManager::HandleInterruptExternal(std::uint32_t event) {
    const unsigned line = number_of(event);
    std::uint32_t fired = 0; // sources behind this one, as bits from `first` on
    unsigned first = line;
    if (line - source::wrapper_timers < 4) {
        first = source::wrapper_timers;
        for (unsigned timer = 0; timer < timercounts.size(); ++timer) {
            const std::uintptr_t status =
                lindu::wrapper_timers + lindu::wrapper_timer_stride * timer;
            if (arch::read32(status) < 2) continue;
            ++timercounts[timer];
            fired |= 1u << timer;
        }
    } else if (line - source::doorbells < 4) {
        first = source::doorbells;
        fired = arch::read32(lindu::doorbells + lindu::doorbell::firmware_clears) & 0xf;
    } else {
        fired = 1;
    }
    for (std::uint32_t left = fired; left != 0; left &= left - 1)
        HandleSource(first + static_cast<unsigned>(std::countr_zero(left)));
    fired |= 1u << (line - first); // also when its cause has gone in the meantime
    for (std::uint32_t left = fired; left != 0; left &= left - 1)
        Unmask(first + static_cast<unsigned>(std::countr_zero(left)));
}

void CPlatformISRManager::LogHandled(unsigned line) { rtxc_logger_isr_handled(line); }

// --- the external interrupt ---------------------------------------------------------------------

void CPlatformISRManager::SetExtIntSource(unsigned input) {
    PELLUM_CHECK_TEXT(PRE, "source < NUM_OF_EXT_INT_SRC", input < external_total, return );
    externalInput_ = lindu::external_inputs + 4 * input;
}

void CPlatformISRManager::SetExtIntMode(unsigned line, unsigned mode) {
    if (line != source::external) return;
    PELLUM_CHECK_TEXT(ASSERT, "0", mode < external_modes.size());
    arch::write32(externalInput_, external_modes[mode]);
}
void CPlatformISRManager::ExtIntMask(unsigned line) {
    if (line != source::external) return;
    arch::change32(externalInput_, external_enable, 0);
}
void CPlatformISRManager::ExtIntUnmask(unsigned line) {
    if (line != source::external) return;
    arch::change32(externalInput_, 0, external_enable);
}

int CPlatformISRManager::Info() const {
    CISRManager::Info();
    return Outputter()("  IRQs base address = %#08x\n",
                       static_cast<unsigned>(lindu::interrupt_controller));
}
