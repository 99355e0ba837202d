#pragma once
// The device in a hand that shakes: the scene moves, and the camera hears of it from a stand-in of
// the always-on processor.

#include "chip/host/camera/camera_system.h"
#include "chip/host/hub/hub_ring.h"

namespace camera::test {

class HandHeld final : chip::Alarm {
  public:
    explicit HandHeld(chip::CameraSystem& system);
    ~HandHeld() override;

    /// Tells the camera of the link, as its host must anew after each sleep.
    bool connect();
    /// The movement begins anew with a frame that began then, so that two runs see the same.
    void shake(std::uint64_t time_code);
    void shake() { shake(system_.wrapper.isp_config().time_code()); }
    void rest();
    /// Of the machine, at a time code.
    double seconds_at(std::uint64_t time_code) const;

    /// Any other movement, by the machine's seconds.
    std::function<chip::Rotation(double seconds)> movement;
    /// The always-on processor sends nothing for so long.
    void fall_silent(double seconds) { silent_until_ = core_.now() + ticks_of(seconds); }
    /// It has been loaded anew: its clock begins at 0, and its heading is off by these radians.
    bool begin_anew(double heading);
    /// Which way is down, along the device's axes, as the hub says. At first it lies face up.
    void hold(const chip::Vector3& down) { down_ = down; }

  private:
    static constexpr std::uint64_t microsecond = 24, interval = 5000 * microsecond;
    static constexpr double a_second = 24e6;

    static std::uint64_t ticks_of(double seconds) {
        return static_cast<std::uint64_t>(seconds * a_second);
    }

    /// That of the always-on processor, which nobody hears here.
    struct Doorbell final : chip::Device {
        std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
        void write(std::uint64_t, unsigned, std::uint64_t) override {}
    };

    void ring() override;
    chip::Rotation attitude(double seconds) const;

    chip::CameraSystem& system_;
    chip::Coprocessor& core_;
    const chip::SharedMemory memory_;
    chip::hub::Ring to_camera_;
    Doorbell doorbell_;
    std::optional<double> shakes_since_;
    std::uint64_t silent_until_ = 0, loaded_ = 0; ///< in the machine's ticks
    double heading_ = 0;
    chip::Vector3 down_ = {0, 0, -1};
    std::uint16_t sequence_ = 0;
};

} // namespace camera::test
