#pragma once
// One of the ISP's hardware timers: calls somebody after a period, once or again and again. The
// system configurator lends them out. Generations differ in some fields of the registers.

#include "camera/devices/CDeviceDriver.h"
#include "camera/drivers/RegisterBlock.h"

class CISPTimer : public CDeviceDriver {
  public:
    /// In interrupt context. The first period is tick 1.
    using Callback = void (*)(unsigned long tick, void* context);
    static constexpr int endless = -1;

    enum eTrigger : std::uint32_t { TRIGGER_AT_ONCE, TRIGGER_EXTERNAL };
    enum eAutoReload : std::uint32_t { AUTO_RELOAD_OFF, AUTO_RELOAD_ON };
    enum eExternalTriggerSource : std::uint32_t {
        TRIGGER_SOURCE_0 = 0,
        TRIGGER_SOURCE_1 = 0x100000,
        TRIGGER_SOURCE_2 = 0x200000,
        TRIGGER_SOURCE_3 = 0x300000,
        TRIGGER_SOURCE_4 = 0x300001, ///< this one and the next only on CISPTimerFiske
        TRIGGER_SOURCE_5 = 0x300002,
    };
    enum eExternalTriggerEdge : std::uint32_t { TRIGGER_EDGE_RISING, TRIGGER_EDGE_FALLING };
    enum eTimerInterruptSource : std::uint32_t {
        TIMER_INT_TARGET = 0x1,
        TIMER_INT_1 = 0x10,
        TIMER_INT_2 = 0x100,
        TIMER_INT_ALL = 0x111,
        TIMER_INT_3 = 0x112, ///< only on CISPTimerFiske
    };

    CISPTimer(const char* name, CObject* parent, void* base, int line, unsigned int frequency);
    ~CISPTimer() override;

    /// The period is in nanoseconds, and becomes the nearest that the timer can do. -1 for a count
    /// of 0, and while the timer runs.
    int Start(unsigned int period, int count, Callback callback, void* context,
              eTrigger trigger = TRIGGER_AT_ONCE, eExternalTriggerSource source = TRIGGER_SOURCE_3,
              eExternalTriggerEdge edge = TRIGGER_EDGE_RISING);
    void Stop();

    using CObject::Info;
    int Info() const override;
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }

    // --- the registers ---
    void Clear(); ///< the count starts again
    void Enable(bool on);
    void ModeConfig(eTrigger trigger, eAutoReload reload);
    virtual void TriggerSelect(eExternalTriggerSource source, eExternalTriggerEdge edge);
    virtual void ClockDivisorSet(unsigned char divisor);
    std::uint32_t TickGet() const;
    void SetTarget(unsigned int ticks);
    void InterruptEnable(eTimerInterruptSource source);
    void InterruptDisable(eTimerInterruptSource source);
    void ClearInt();
    void ClearAllInt();

  protected:
    enum : std::uintptr_t {
        CONFIG = 0x00,
        CONTROL = 0x04,
        TIMER_VAL = 0x08,
        TARGET = 0x0C,
        INT_EN = 0x10,
        INT_STATUS = 0x14,
    };

    RegisterBlock Registers() const { return RegisterBlock(baseAddr_); }
    virtual std::uint32_t InterruptBits(eTimerInterruptSource source) const { return source; }
    void EdgeSelect(std::uint32_t bit, eExternalTriggerEdge edge);
    void Halt();

  private:
    static int ISR(void* timer);

    const unsigned int line_;
    const std::uint32_t frequency_;
    const std::uint32_t minPeriod_, maxPeriod_; ///< in nanoseconds
    std::uint32_t period_ = 0;
    std::uint32_t isrhandle = 0;
    Callback callback_ = nullptr;
    void* context_ = nullptr;
    int remaining_ = 0; ///< periods; negative: no end
    unsigned long tick_ = 0;
    bool running_ = false;
};
