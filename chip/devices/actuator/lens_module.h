#pragma once
// A camera module whose lens floats: three coils move it along and across the optical axis, and
// sensors see where it is. This says what holds at rest. All figures are stand-ins.
//
// Lengths are micrometres, currents milliamperes, temperatures °C. Heights count from the factory's
// zero, away from the image sensor; x points to the picture's left, and y up. Gravity is in g, and
// z is 1 when the lens looks up.

#include "chip/devices/actuator/lens_track.h"
#include "chip/surroundings/geometry.h"

namespace chip {

/// The focus coil, and the stabiliser's two.
struct CoilCurrents {
    double focus = 0;
    std::array<double, 2> sideways = {};
    bool operator==(const CoilCurrents&) const = default;
};

struct LensModule {
    /// How far and where to the stabiliser's coil moves the lens.
    struct Coil {
        double micrometres, degrees;
    };
    /// Sits beside one of those coils, looks along it or against it, and feels its field.
    struct Hall {
        unsigned coil;
        bool is_reversed = false;
        double misalignment = 0; ///< degrees
        double counts = 7;       ///< a micrometre
        double offset = 0;
        double coil_field = 2.6; ///< counts a milliampere
        std::array<double, 2> focus_field = {0.0680,
                                             0.0687}; ///< the same, at the lower and upper stop
    };
    /// Two cells in the field of a magnet on the lens; half their sum or difference counts.
    struct FocusSensor {
        std::array<double, 3> height = {85, 0.38, 2e-5}; ///< a polynomial of the counts
        double shift = 0;                                ///< counts, since the factory measured it
        double stray = 30; ///< what both cells see alike, or against each other
        bool is_difference = false;
        double drift = 0.2, fading = 3e-4; ///< counts a degree, and the field's share
        std::array<double, 2> coil_field = {0.340, 0.342}; ///< counts a milliampere, at either stop
        std::array<double, 2> sideways_coil_field = {0.030, -0.022};
        /// The stabiliser's magnets: x, x², y, xy and y², at the neutral height and at another.
        std::array<double, 5> stabiliser = {0.060, 1.5e-4, -0.045, -8e-5, 1.1e-4};
        std::array<double, 5> stabiliser_at_macro = {0.081, 2.1e-4, -0.060, -6e-5, 1.5e-4};
    };

    double focal_millimetres = 4;
    double infinity = 100; ///< the height that is sharp at infinity
    /// The height by the focus coil's current, with the lens looking up.
    std::array<double, 4> lift = {85, 2.73, 7e-4, -1e-6};
    std::array<Coil, 2> coils = {{{0.682, 134}, {0.669, 225.5}}};
    double sag = 40; ///< at one g, in any direction
    LensStops height_stops = {-60, 450}, sideways_stops = {-120, 120};
    std::array<Spring, 3> springs = {}; ///< along x, y and z

    std::array<Hall, 2> halls = {{{.coil = 0, .misalignment = 1.5, .offset = 31},
                                  {.coil = 1, .misalignment = -2, .counts = 7.3, .offset = -23}}};
    FocusSensor focus_sensor = {};
    double noise = 1; ///< of each sensor, in counts

    static constexpr double calibrated_at = 25;
    static constexpr double macro = 285;
};

/// The current that holds a height when the lens looks up.
double holding_current(const LensModule& module, double height);
/// Where the lens would rest if it had no stops.
Vector3 rest(const LensModule& module, const CoilCurrents& currents, const Vector3& gravity);

struct LensReadings {
    std::array<double, 2> focus, halls;
};
/// Before rounding, and without noise.
LensReadings readings(const LensModule& module, const Vector3& place, const CoilCurrents& currents,
                      double temperature);

} // namespace chip
