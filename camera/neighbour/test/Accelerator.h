#pragma once
// neural-fw beside a camera that runs in this process, maybe for long already. It lives by the
// camera's time.

#include "camera/controller/test/whole_camera.h"
#include "camera/neighbour/host/network_pair.h"
#include "chip/native/process.h"

namespace neighbour {

class Accelerator final : chip::Alarm {
  public:
    /// Boots it, and binds the two. Throws when that fails.
    explicit Accelerator(camera::test::CameraDevice& device);
    ~Accelerator() override;

  private:
    void ring() override;

    camera::test::CameraDevice& device_;
    chip::Process core_;
    chip::NeuralHost neural_{core_};
    Wiring wiring_;
    std::string log_;
    std::uint64_t started_at_ = 0; ///< by the camera's clock
};

} // namespace neighbour
