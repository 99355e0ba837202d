#pragma once
// The counters of the camera's processor. Of all events the model knows those that follow from time
// alone: cycles of the processor and of its bus.

#include "chip/devices/core/registers.h"

namespace chip {

class PerformanceMonitor final : public Device {
  public:
    static constexpr std::uint64_t size = 0x150;
    explicit PerformanceMonitor(Clock& clock);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    void reset() { registers_.reset(); }

  private:
    void catch_up();
    bool runs(unsigned counter);
    std::uint64_t events_until(unsigned counter, std::uint64_t time);

    Clock& clock_;
    Registers registers_;
    std::uint64_t seen_ = 0; ///< the time up to which the values are right
};

} // namespace chip
