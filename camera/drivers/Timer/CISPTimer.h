#pragma once
// One of the ISP's hardware timers: calls somebody after a period, once or again and again. The
// system configurator lends them out.

#include "camera/devices/CDeviceDriver.h"

class CISPTimer : public CDeviceDriver {
  public:
    /// In interrupt context. The first period is tick 1.
    using Callback = void (*)(unsigned long tick, void* context);
    static constexpr int endless = -1;

    enum eTrigger : std::uint32_t { TRIGGER_AT_ONCE, TRIGGER_EXTERNAL };
    enum eExternalTriggerSource : std::uint32_t {
        TRIGGER_SOURCE_0 = 0,
        TRIGGER_SOURCE_1 = 0x100000,
        TRIGGER_SOURCE_2 = 0x200000,
        TRIGGER_SOURCE_3 = 0x300000,
    };
    enum eExternalTriggerEdge : std::uint32_t { TRIGGER_EDGE_RISING, TRIGGER_EDGE_FALLING };

    CISPTimer(const char* name, CObject* parent, void* base, int line, unsigned int frequency);
    ~CISPTimer() override;

    /// The period is in nanoseconds, and becomes the nearest that the timer can do. -1 for a count
    /// of 0, and while the timer runs.
    int Start(unsigned int period, int count, Callback callback, void* context,
              eTrigger trigger = TRIGGER_AT_ONCE, eExternalTriggerSource source = TRIGGER_SOURCE_3,
              eExternalTriggerEdge edge = TRIGGER_EDGE_RISING);
    void Stop();

    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }

  private:
    static int ISR(void* timer);
    std::uintptr_t At(std::uintptr_t offset) const;
    void Halt();

    const unsigned int line_;
    const std::uint32_t frequency_;
    std::uint32_t isrhandle_ = 0;
    Callback callback_ = nullptr;
    void* context_ = nullptr;
    int remaining_ = 0; ///< periods; negative: no end
    unsigned long tick_ = 0;
    bool running_ = false;
};
