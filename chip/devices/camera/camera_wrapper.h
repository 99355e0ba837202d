#pragma once
// What surrounds the camera's coprocessor: the wrapper that every core has, and a block of its own
// with scratch registers, doorbells, timers and pins.

#include "chip/devices/camera/isp_timer.h"
#include "chip/devices/core/doorbells.h"
#include "chip/devices/core/performance_monitor.h"
#include "chip/devices/core/wrapper.h"
#include "chip/devices/isp/isp_config.h"
#include "chip/devices/power/sensor_pins.h"

namespace chip {

class CameraWrapper {
  public:
    explicit CameraWrapper(Coprocessor& coprocessor);

    /// What the loss of power does. The scratch registers keep what they have.
    void reset();

    Wrapper& core() { return core_; }
    Registers& scratch() { return scratch_; }
    Doorbells& doorbells() { return doorbells_; }
    SensorPins& pins() { return pins_; }
    Registers& external_inputs() { return pins_.general(); }
    /// The firmware reads the time code from its first moment on.
    IspConfig& isp_config() { return isp_config_; }

  private:
    Wrapper core_;
    Registers scratch_;
    Doorbells doorbells_;
    std::array<IspTimer, 4> timers_;
    SensorPins pins_;
    IspConfig isp_config_;
    PerformanceMonitor performance_monitor_;
};

} // namespace chip
