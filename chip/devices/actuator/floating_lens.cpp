/*
 * Moves a lens on three independent tracks, one for each axis. drive() finds the resting place for
 * the coil currents and gravity and starts a new swing on the axes where something changed;
 * place() and shift() then read the tracks at a given time. A new module or gravity moves the lens
 * once drive() is called.
 */
#include "chip/devices/actuator/floating_lens.h"

#include <algorithm>

namespace chip {

FloatingLens::FloatingLens(Clock& clock, const LensModule& module)
    : clock_(clock), tracks_{LensTrack(0), LensTrack(0), LensTrack(module.lift[0])} {
    set_module(module);
}

void FloatingLens::set_module(const LensModule& module) {
    module_ = module;
    // The springs may differ now, so an empty record makes the next drive() draw afresh even to
    // the same target.
    draws_ = {};
    for (std::size_t axis = 0; axis < tracks_.size(); ++axis)
        suspensions_[axis] = Suspension(module.springs[axis]);
}

Vector3 FloatingLens::rest(const CoilCurrents& currents) const {
    const Vector3 free = chip::rest(module_, currents, gravity_);
    const LensStops &across = module_.sideways_stops, &along = module_.height_stops;
    return {std::clamp(free.x, across.low, across.high),
            std::clamp(free.y, across.low, across.high), std::clamp(free.z, along.low, along.high)};
}

void FloatingLens::drive(const Drive& drive) {
    currents_ = drive.currents;
    if (is_held_) return;
    const Vector3 target = chip::rest(module_, currents_, gravity_);
    const std::uint64_t now = clock_.now();
    const auto draw = [&](std::size_t axis, double place, const Spring* loop,
                          const LensStops& stops) {
        // The frequency is compared too, as a loop's spring may change behind the same pointer.
        const Draw next = {place, loop, loop ? loop->hertz : 0};
        if (draws_[axis] == next) return;
        draws_[axis] = next;
        tracks_[axis].draw(now, place, loop ? Suspension(*loop) : suspensions_[axis], stops);
    };
    draw(0, target.x, drive.sideways_loop, module_.sideways_stops);
    draw(1, target.y, drive.sideways_loop, module_.sideways_stops);
    draw(2, target.z, drive.focus_loop, module_.height_stops);
}

void FloatingLens::hold(const Vector3& place) {
    is_held_ = true;
    // Otherwise a drive() after let_go() with an unchanged target would leave the lens where the
    // fixture had it.
    draws_ = {};
    const std::uint64_t now = clock_.now();
    tracks_[0].hold(now, place.x);
    tracks_[1].hold(now, place.y);
    tracks_[2].hold(now, place.z);
}

Vector3 FloatingLens::place(std::uint64_t time) const {
    return {tracks_[0].place(time), tracks_[1].place(time), tracks_[2].place(time)};
}

Lens::Shift FloatingLens::shift(std::uint64_t time) const {
    // In micrometres, like the places: 40 µm off the axis at 4 mm is a shift of -0.01.
    const double focal_length = 1000 * module_.focal_millimetres;
    return {-tracks_[0].place(time) / focal_length, -tracks_[1].place(time) / focal_length};
}

} // namespace chip
