#pragma once
// A hardware timer: either the one that drives the kernel's tick, or one that calls somebody at
// every period. The platform's subclass knows the hardware.

#include "pellum/objects/CObject.h"

class CTimerManager : public CObject {
  public:
    /// In interrupt context. The first period is iteration 1.
    using Callback = void (*)(unsigned long iteration, void* argument);
    static constexpr int endless = -1;

    /// Periods in nanoseconds; `line` is the timer's source at the interrupt manager.
    CTimerManager(const char* name, CObject* parent, std::uint32_t minimum, std::uint32_t maximum,
                  int line, bool rtos);
    ~CTimerManager() override;

    // Each answers -1, and changes nothing, while the timer runs.
    int PeriodSet(std::uint32_t nanosecs);
    int Start(std::uint32_t nanosecs, int count, Callback callback, void* argument);
    int Start(); ///< the kernel's tick, with the period that is set

    void Stop(); ///< and forgets whom to call

    /// Stands still until Resume() and then goes on with the same period, callback and count.
    /// Answers whether it was running.
    bool Pause();
    void Resume();

    virtual std::uint64_t CountInISRGet() const = 0; ///< a free-running count
    virtual std::uint64_t CountGet() const = 0;
    virtual std::uint64_t CountsToMs(std::uint64_t counts) const = 0;

    using CObject::Info;
    int Info() const override;

    static CTimerManager* rtosInstance; ///< the kernel's tick

  protected:
    virtual void HWReset() = 0; ///< takes over the period
    virtual void HWStart() = 0;
    virtual void HWStop() = 0;
    virtual void HWClearIRQ() = 0;

    std::uint32_t period_ = 0;

  private:
    static int ServiceRoutine(void* timer);
    static int TimerIteration(void* timer);
    static std::uint32_t RTOSCountInISRTimestamp();
    bool IsAllowed(std::uint32_t nanosecs) const;
    void Run();

    const std::uint32_t minimum_;
    const std::uint32_t maximum_;
    const unsigned line_;
    std::uint32_t handle_ = 0;
    int count_ = 0; ///< periods still to run; below 1: no end
    std::size_t iteration_ = 0;
    Callback callback_ = nullptr;
    void* argument_ = nullptr;
    bool started_ = false;
};
