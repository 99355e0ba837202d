#pragma once
// Gives the GPU its clock and voltage: performance state 0 is off.

#include "chip/devices/core/register_memory.h"

#include <functional>

namespace chip {

class GpuPowerManager final : public Device {
  public:
    using Listener = std::function<void(std::uint32_t state)>;
    GpuPowerManager(Clock& clock, Listener changed);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

    std::uint32_t state() const { return state_; }
    /// For a host that doesn't leave this to the firmware.
    void set_state(std::uint32_t state);
    /// While it is stuck no change comes to its end.
    void set_stuck(bool stuck) { is_stuck_ = stuck; }

  private:
    Clock& clock_;
    Listener changed_;
    RegisterMemory others_;
    std::uint32_t state_ = 0;
    std::uint64_t settles_at_ = 0;
    bool is_changing_ = false;
    bool is_stuck_ = false;
};

} // namespace chip
