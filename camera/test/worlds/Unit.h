#pragma once
// A device as its factory makes it: each part differs a little from its kind. The factory measures
// what it has made, and writes that into the memory of each module.

#include "chip/devices/calibration/module.h"
#include "chip/host/camera/camera_system.h"

namespace camera::test {

struct Unit {
    /// In place of the cameras that the board has, before the firmware looks for them.
    void fit(chip::CameraSystem& system) const;
    /// Down is there, along the device's axes, and its lenses sag.
    void turn(chip::CameraSystem& system, const chip::Vector3& down) const;

    std::array<chip::Optics, 4> optics = chip::Scene().optics;
    std::array<std::int16_t, 4> black_level = {};
    double celsius = 35; ///< of the cameras

    // What moves the rear cameras' lenses. Only the wide one can float.
    const chip::PositionChip* floating = &chip::actuators::ad5844; ///< or null
    chip::LensModule lens;
    double ageing = 0; ///< by how many counts its focus sensor has shifted since the factory
    chip::ActuatorChip coil = chip::actuators::sx8750;

    /// What the factory writes into the rear modules' memories. An image without a header is blank.
    chip::calibration::Revisions memory = {.build = 2,
                                           .group_build = 1,
                                           .colour = 3,
                                           .colour_override = 2,
                                           .shading = 33,
                                           .focus_sensor = 7,
                                           .stabiliser = 4,
                                           .distortion = 5,
                                           .extrinsic = 2};

  private:
    void fit_floating_lens(chip::CameraSystem& system) const;
    void fit_coil(chip::CameraSystem& system, unsigned camera) const;
};

} // namespace camera::test
