/*
 * Computes how a floating lens and its sensors behave at rest. holding_current() inverts the
 * polynomial that gives height by focus current, rest() uses it to turn gravity into an equivalent
 * current, and readings() goes from a place and the currents to sensor counts. Nothing here keeps
 * state or applies the stops.
 */
#include "chip/devices/actuator/lens_module.h"

#include <span>

namespace chip {

namespace {

double polynomial(std::span<const double> terms, double x) {
    double sum = 0;
    for (std::size_t i = terms.size(); i-- > 0;)
        sum = sum * x + terms[i];
    return sum;
}

/// Between what holds at the two stops.
double at_height(const LensModule& module, const std::array<double, 2>& ends, double height) {
    const auto [low, high] = module.height_stops;
    return std::lerp(ends[0], ends[1], (height - low) / (high - low));
}

Vector3 direction(double degrees) {
    return {std::cos(degrees * degree), std::sin(degrees * degree), 0};
}

/// Half the sum or difference of the focus sensor's cells.
double focus_counts(const LensModule& module, const Vector3& place, const CoilCurrents& currents,
                    double temperature) {
    const LensModule::FocusSensor& sensor = module.focus_sensor;
    const auto [c0, c1, c2] = sensor.height;
    const double rise = place.z - c0, warmth = temperature - module.calibrated_at;
    // Solves c0 + c1 f + c2 f² = z for f, in a form that also holds for c2 = 0. With the default
    // figures z = 285 is a rise of 200 and gives about 512 counts.
    const double field = 2 * rise / (c1 + std::sqrt(c1 * c1 + 4 * c2 * rise));

    const std::array<double, 5> terms = {place.x, place.x * place.x, place.y, place.x * place.y,
                                         place.y * place.y};
    // 0 at the neutral height and 1 at macro; beyond them the lerp extrapolates.
    const double towards_macro = (place.z - module.lift[0]) / (module.macro - module.lift[0]);
    double sum = field * (1 + sensor.fading * warmth) + sensor.drift * warmth + sensor.shift +
                 at_height(module, sensor.coil_field, place.z) * currents.focus;
    for (std::size_t i = 0; i < terms.size(); ++i)
        sum += terms[i] *
               std::lerp(sensor.stabiliser[i], sensor.stabiliser_at_macro[i], towards_macro);
    for (std::size_t i = 0; i < currents.sideways.size(); ++i)
        sum += sensor.sideways_coil_field[i] * currents.sideways[i];
    return sum;
}

} // namespace

double holding_current(const LensModule& module, double height) {
    const auto& [c0, c1, c2, c3] = module.lift;
    // Newton's method from a straight-line guess. For a height of 285 the default figures give
    // 73.3 mA, then 72.1 after one pass.
    double current = (height - c0) / c1;
    for (unsigned pass = 0; pass < 5; ++pass)
        current -= (polynomial(module.lift, current) - height) /
                   (c1 + current * (2 * c2 + current * 3 * c3));
    return current;
}

Vector3 rest(const LensModule& module, const CoilCurrents& currents, const Vector3& gravity) {
    // Looking up, the lens hangs lowest. The rest of the way acts like a current.
    const double lightness = holding_current(module, module.lift[0] + 2 * module.sag) / 2;
    // With the default figures lightness is about 14.5 mA. It counts twice when gravity.z is -1,
    // so without focus current the lens then rests 80 µm higher than when it looks up.
    Vector3 place = {-module.sag * gravity.x, -module.sag * gravity.y,
                     polynomial(module.lift, currents.focus + (1 - gravity.z) * lightness)};
    for (std::size_t i = 0; i < module.coils.size(); ++i)
        place = place + direction(module.coils[i].degrees) *
                            (module.coils[i].micrometres * currents.sideways[i]);
    return place;
}

LensReadings readings(const LensModule& module, const Vector3& place, const CoilCurrents& currents,
                      double temperature) {
    const LensModule::FocusSensor& sensor = module.focus_sensor;
    const double counts = focus_counts(module, place, currents, temperature);
    // Half the sum, or half the difference, gives the counts back: with 100 counts and 30 stray
    // the cells are 130 and 70, or 130 and -70.
    LensReadings result = {{counts + sensor.stray,
                            sensor.is_difference ? sensor.stray - counts : counts - sensor.stray},
                           {}};
    for (std::size_t i = 0; i < module.halls.size(); ++i) {
        const LensModule::Hall& hall = module.halls[i];
        // A reversed sensor flips its place and sideways coil terms, but neither the offset nor
        // the focus coil's field.
        const double sign = hall.is_reversed ? -1 : 1;
        const Vector3 along = direction(module.coils[hall.coil].degrees + hall.misalignment) * sign;
        result.halls[i] = hall.offset + hall.counts * along.dot({place.x, place.y, 0}) +
                          sign * hall.coil_field * currents.sideways[hall.coil] +
                          at_height(module, hall.focus_field, place.z) * currents.focus;
    }
    return result;
}

} // namespace chip
