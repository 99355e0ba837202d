#pragma once
// The hub's part: it listens and feels while its host sleeps.

#include "chip/demo/whole_chip.h"
#include "chip/host/hub/audio_host.h"
#include "chip/host/hub/motion_host.h"

namespace chip::demo {

class Listener {
  public:
    explicit Listener(HubSystem& hub);

    /// Hands over the keyword model, and starts the motion services.
    bool prepare();
    /// The host sleeps until the phrase is spoken. Before that the device is raised by an angle.
    bool sleep_until_called(double degrees);

  private:
    bool set_microphones(std::uint32_t state);
    bool pass_until(double time);
    bool is_called() const;
    double now() const { return seconds_of(hub_.core.now()); }

    HubSystem& hub_;
    hub::AudioHost sound_{hub_.host};
    hub::MotionHost motion_{hub_.host, [](std::uint32_t) { return std::string_view(); }};
    std::optional<double> phrase_began_; ///< as the hub tells it
};

} // namespace chip::demo
