/*
 * Puts a unit's deviations into a simulated camera system: its optics into the scene, temperature
 * and black level into the cameras, and an image measured from the same optics into each module's
 * memory. `fit()` comes first; `turn()` then tells the fitted lens drives where gravity pulls,
 * choosing by the same `floating`.
 */
#include "camera/test/worlds/Unit.h"

#include "camera/controller/test/whole_camera.h"
#include "chip/devices/calibration/measured.h"

namespace camera::test {

namespace {

using namespace chip::calibration;

Image written(Module module, const Revisions& revisions) {
    return revisions.header != 0 ? image_with_header(module, revisions) : Image();
}

} // namespace

void Unit::fit(chip::CameraSystem& system) const {
    auto& seen = system.board.scene().optics;
    for (unsigned camera = 0; camera < seen.size(); ++camera) {
        // The assignment overwrites the whole entry, so the scene's own lens pointer is put back
        // afterwards.
        const chip::Lens* const lens = seen[camera].lens;
        seen[camera] = optics[camera];
        seen[camera].lens = lens;
        if (!system.cameras.has(camera)) continue;
        system.cameras[camera].celsius = celsius;
        system.cameras[camera].black_level = black_level;
    }
    floating != nullptr ? fit_floating_lens(system) : fit_coil(system, wide);
    fit_coil(system, tele);
    // `memory` has no say here: a header revision of 0 blanks only the rear images.
    system.cameras[front].module.nvm = measured_image(Position::front, optics[front]);
}

/// The cameras look along the device's -z. Its -y and -x are right and down in their pictures.
void Unit::turn(chip::CameraSystem& system, const chip::Vector3& down) const {
    // With down at {-1, 0, 0} this gives {0, 1, 0}: the lens sags downwards in the picture. A coil
    // feels only the part along the view.
    if (floating != nullptr)
        system.cameras.floating_lens(wide).set_gravity({-down.y, -down.x, down.z});
    else
        system.cameras.actuator(wide).set_gravity(down.z);
    system.cameras.actuator(tele).set_gravity(down.z);
}

void Unit::fit_floating_lens(chip::CameraSystem& system) const {
    chip::PositionActuator& it = system.cameras.fit(wide, *floating, lens);
    chip::LensModule now = it.module();
    system.cameras[wide].module.nvm =
        written(measured_module(Position::wide, optics[wide], now, floating->codes_a_milliampere,
                                floating->zero_code),
                memory);
    // Only after the image is written, so that it still holds the shift from before ageing.
    now.focus_sensor.shift += ageing;
    it.set_module(now);
    it.set_temperature(celsius);
}

void Unit::fit_coil(chip::CameraSystem& system, unsigned camera) const {
    Module module =
        measured_module(camera == wide ? Position::wide : Position::tele, optics[camera]);
    module.focus.ends = {coil.infinity_code, coil.macro_code};
    module.focus.peaks = {coil.infinity_code, coil.macro_code, 0};
    system.cameras.fit(camera, coil, module.distortion.efl);
    // A copy, as `fit()` is const and a floating wide lens keeps both revisions.
    Revisions revisions = memory;
    revisions.focus_sensor = revisions.stabiliser = 0;
    system.cameras[camera].module.nvm = written(module, revisions);
}

} // namespace camera::test
