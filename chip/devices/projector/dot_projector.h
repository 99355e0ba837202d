#pragma once
// A depth camera's dot projector as its board has it: the lasers and the chip beside them, under
// the pulses of one sensor.

#include "chip/devices/camera/camera_board.h"
#include "chip/devices/projector/fenwa.h"
#include "chip/devices/projector/tuskin.h"
#include "chip/devices/sensor/image_sensor.h"

namespace chip {

class DotProjector {
  public:
    /// The lasers are on this bus, and have power while the board enables them.
    DotProjector(CameraBoard& board, SmbusWire& bus);
    ~DotProjector();
    DotProjector(const DotProjector&) = delete;

    /// At the start of each frame of the sensor: the next exposure gets its pulse.
    void follow(const ImageSensor& sensor);
    /// In the scene, from now on.
    void light(Scene& scene) const;

    Fenwa lasers;
    Tuskin tuskin;

  private:
    CameraBoard& board_;
    SmbusWire& bus_;
};

} // namespace chip
