/*
 * Declares a timer that overrides the base's trigger, divisor, interrupt mask and register dump.
 */
#pragma once

#include "camera/drivers/Timer/CISPTimer.h"

class CISPTimerFiske : public CISPTimer {
  public:
    CISPTimerFiske(const char* name, CObject* parent, void* base, int line, unsigned int frequency);
    // Stops here because virtual calls from the base's destructor would no longer reach these
    // overrides.
    ~CISPTimerFiske() override { Stop(); }

    using CObject::Info;
    int Info() const override; ///< with the registers

    void TriggerSelect(eExternalTriggerSource source, eExternalTriggerEdge edge) override;
    void ClockDivisorSet(unsigned char divisor) override;

  protected:
    std::uint32_t InterruptBits(eTimerInterruptSource source) const override;
};
