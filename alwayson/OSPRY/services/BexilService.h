#pragma once
// Watches the dot projector's connector, and wakes the host when that comes loose.

#include "alwayson/OSPRY/core/GpioRunLoopEventSource.h"
#include "alwayson/OSPRY/core/OSPRYService.h"

class BexilService final : public OSPRYService {
  public:
    static constexpr std::uint32_t latch = 208, forced_state = 209, unplug_after = 210;
    static constexpr std::uint16_t report_type = 0xe5;

    OSPRYResult setUp(RunLoop* loop) override;
    void publish() override;
    OSPRYResult getProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;

  private:
    void report(bool unplugged);
    void force(bool unplugged);
    void pinChanged();
    void reportLatched();
    void timerExpired() { force(true); }

    std::uint64_t event_time_ = 0;
    bool latched_ = false, forced_ = false;
    GpioRunLoopEventSource pin_;
    RunLoopEventSource published_;
    TimerRunLoopEventSource timer_;
};
