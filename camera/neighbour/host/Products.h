#pragma once
// camera-fw and neural-fw, with all that is around them and the host that binds them.

#include "camera/neighbour/host/network_pair.h"
#include "chip/host/camera/camera_system.h"
#include "chip/monitor/core.h"

namespace neighbour {

class Products : chip::Alarm {
  public:
    Products(chip::monitor::Core& camera_core, chip::monitor::Core& neural_core);
    ~Products() override { core_.set_alarm(*this, chip::Clock::never); }

    /// Both firmwares, and those of the cameras' channels.
    bool boot(std::uint32_t channels);
    bool bind();
    bool unbind();

    chip::CameraSystem camera;
    chip::NeuralHost neural;
    Wiring wiring;
    std::string log; ///< of both

  private:
    void ring() override;

    chip::monitor::Core& core_;
};

} // namespace neighbour
