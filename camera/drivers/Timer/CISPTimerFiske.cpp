/*
 * Fits the common timer to one register layout: the trigger source and the clock divisor share
 * CONFIG and each changes its own bits there, while InterruptBits turns a source into its mask.
 */
#include "camera/drivers/Timer/CISPTimerFiske.h"

#include "pellum/check.h"

// A virtual call inside the base's constructor can't reach this class, so the wider divisor field
// has to be cleared from here.
CISPTimerFiske::CISPTimerFiske(const char* name, CObject* parent, void* base, int line,
                               unsigned int frequency)
    : CISPTimer(name, parent, base, line, frequency) {
    // The base has done this for its narrower fields.
    CISPTimerFiske::ClockDivisorSet(0);
    Halt();
}

// Returns what the last print gives; the results of the earlier ones are dropped.
int CISPTimerFiske::Info() const {
    const PellumPrinter print = Outputter();
    const RegisterBlock registers = Registers();
    CISPTimer::Info();
    print("  CONFIG REG = 0x%x\n", registers.read(CONFIG));
    print("  CONTROL REG = 0x%x\n", registers.read(CONTROL));
    print("  TIMER VAL REG = 0x%x\n", registers.read(TIMER_VAL));
    print("  TARGET REG = 0x%x\n", registers.read(TARGET));
    print("  INT EN REG = 0x%x\n", registers.read(INT_EN));
    return print("  INT STATUS REG = 0x%x\n", registers.read(INT_STATUS));
}

void CISPTimerFiske::TriggerSelect(eExternalTriggerSource source, eExternalTriggerEdge edge) {
    const auto select = [this](std::uint32_t code) {
        // The code goes into bits 20 to 23 and doesn't follow the source's number: source 4 has
        // code 2, so 0x200000 is written.
        Registers().change(CONFIG, 0xF << 20, code << 20);
    };
    switch (source) {
    case TRIGGER_SOURCE_0:
    case TRIGGER_SOURCE_1:
        break; // not wired in this generation
    case TRIGGER_SOURCE_2:
        select(1);
        break;
    case TRIGGER_SOURCE_3:
        select(0);
        break;
    case TRIGGER_SOURCE_4:
        select(2);
        break;
    case TRIGGER_SOURCE_5:
        select(3);
        break;
    default:
        PELLUM_CHECK(ASSERT, 0);
    }
    EdgeSelect(1 << 25, edge);
}

void CISPTimerFiske::ClockDivisorSet(unsigned char divisor) {
    Registers().change(CONFIG, 0xFF, divisor);
}

std::uint32_t CISPTimerFiske::InterruptBits(eTimerInterruptSource source) const {
    switch (source) {
    case TIMER_INT_TARGET:
        return 0x10;
    case TIMER_INT_1:
        return 0x100;
    case TIMER_INT_2:
        return 0x1000;
    case TIMER_INT_3:
        return 0x1;
    case TIMER_INT_ALL:
        // The four single bits above in one mask; a new source has to be added here too.
        return 0x1111;
    }
    return 0;
}
