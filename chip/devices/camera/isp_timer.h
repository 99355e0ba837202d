#pragma once
// One of the camera's four timers: counts the 24 MHz, divided, up to a target, and interrupts
// there. Nothing here gives it an external trigger: who waits for one waits for ever.

#include "chip/device.h"

#include <array>

namespace chip {

class IspTimer final : public Device, private Alarm {
  public:
    static constexpr std::uint64_t size = 0x20;

    IspTimer(Clock& clock, Line& interrupt) : clock_(clock), interrupt_(interrupt) {}

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    void reset();

  private:
    void ring() override;
    std::uint64_t ticks_a_count() const;
    bool runs() const;
    void catch_up();
    void update();

    Clock& clock_;
    Line& interrupt_;
    std::array<std::uint32_t, size / 4> registers_ = {};
    std::uint64_t counted_until_ = 0;
};

} // namespace chip
