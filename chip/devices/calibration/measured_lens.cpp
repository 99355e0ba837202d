// A station that drives a floating lens, holds it in place, and reads its sensors.

#include "chip/devices/calibration/blocks.h"
#include "chip/devices/calibration/fit.h"
#include "chip/devices/calibration/measured.h"

namespace chip::calibration {

namespace {

// Fills a module's focus sensor data, focus limits, chart positions and stabiliser from the
// readings of one lens. The order in run() matters: measure_optics() copies the resonance that
// measure_ends() stored. The module must already hold its project number, focal length and pixel
// size, because the steps read them. Lens and module are held by reference and must outlive the
// station.
class Station {
  public:
    Station(const LensModule& lens, double codes_a_milliampere, int zero_code, Module& module)
        : lens_(lens), codes_(codes_a_milliampere), zero_code_(zero_code), module_(module) {}

    void run() {
        measure_focus_coil();
        measure_focus_sensor();
        measure_couplings();
        measure_ends();
        measure_optics();
        measure_stabiliser();
    }

  private:
    static constexpr double lowest_used = 0, highest_used = 350; ///< µm
    static constexpr double full_drive = 1023;
    static constexpr double warmer = 20;

    // Half the sum or half the difference of the two cells. Cells at 300 and 100 give 200 when
    // added and 100 when subtracted.
    double focus(const Vector3& place, const CoilCurrents& currents = {},
                 double temperature = LensModule::calibrated_at) const {
        const auto [a, b] = readings(lens_, place, currents, temperature).focus;
        return (lens_.focus_sensor.is_difference ? a - b : a + b) / 2;
    }
    std::array<double, 2> halls(const Vector3& place, const CoilCurrents& currents = {}) const {
        return readings(lens_, place, currents, LensModule::calibrated_at).halls;
    }
    static CoilCurrents sideways(std::size_t coil, double current) {
        CoilCurrents currents;
        currents.sideways[coil] = current;
        return currents;
    }
    /// With the lens up or down.
    double code(double height, double gravity = 1) const {
        // With gravity 1 the last term vanishes, and with -1 the whole turning current comes off.
        // If 12 mA hold the height and the turning current is 5 mA, 10 codes a milliampere give
        // 120 codes or 70.
        return codes_ * (holding_current(lens_, height) - (1 - gravity) / 2 * turning_current());
    }
    /// Worth as much as turning the module over.
    double turning_current() const {
        // Finds where the lens rests without current when gravity is reversed, then asks what
        // current holds it at that height the usual way up.
        return holding_current(lens_, rest(lens_, {}, z_axis * -1).z);
    }

    void measure_focus_coil() {
        const auto heights = best_points<4>(lens_.height_stops.low, lens_.height_stops.high);
        const auto currents = each(heights, [&](double z) { return holding_current(lens_, z); });
        // The same points are fitted twice with the axes swapped, from height to current and from
        // current to height. The second is a fit of its own, not derived from the first.
        std::ranges::copy(through(heights, currents), it_.aps_vcm_c_mAum);
        std::ranges::copy(through(currents, heights), it_.aps_vcm_c_ummA);
        it_.vcmSensitivity = it_.vcmSensitivityHighPrecision = it_.aps_vcm_c_ummA[1];
        // Taken from the sensitivity above and not from the other fit, so the two stay reciprocal.
        it_.vcmSensitivityInverse = 1 / it_.vcmSensitivity;
        it_.pAps_B_zPos = static_cast<float>(neutral_);
        // How far the resting lens shifts when the module is turned over, negative if it then
        // rests lower.
        module_.focus.sag = static_cast<float>(rest(lens_, {}, z_axis * -1).z - neutral_);
    }

    void measure_focus_sensor() {
        const auto heights = best_points<3>(lens_.height_stops.low, lens_.height_stops.high);
        const auto counts = each(heights, [&](double z) { return focus({0, 0, z}); });
        std::ranges::copy(through(counts, heights), it_.APS_Delta_C);
        // The straight line passes through the neutral height.
        const double low = focus({0, 0, lowest_used}), high = focus({0, 0, highest_used});
        // Micrometres a count, so the two readings must differ. With -700 counts at 0 µm and 700
        // at 350 µm the slope is 350 / 1400 = 0.25. If the neutral height is 100 µm and reads
        // -290, the first term becomes 100 + 72.5 = 172.5, and that reading gives 100 again.
        const double slope = (highest_used - lowest_used) / (high - low);
        it_.APS_Lin_C[0] = static_cast<float>(neutral_ - slope * focus({0, 0, neutral_}));
        it_.APS_Lin_C[1] = static_cast<float>(slope);

        // Both readings are taken at the same height, so only the warming changes them. The result
        // is counts a degree.
        const auto drifts = each(heights, [&](double z) {
            const Vector3 place = {0, 0, z};
            return (focus(place, {}, LensModule::calibrated_at + warmer) - focus(place)) / warmer;
        });
        const auto drift = through(heights, drifts);
        // One fit is split over two fields, so these three terms belong together.
        it_.beta_Delta = static_cast<float>(drift[0]);
        it_.APS_Delta_A[0] = static_cast<float>(drift[1]);
        it_.APS_Delta_A[1] = static_cast<float>(drift[2]);
        it_.rho_Delta = 1;
        it_.ApsInitialTemp_Delta = it_.coilInitialTemp_Delta = LensModule::calibrated_at;
        // The two lowest bits say whether its cells are added or subtracted.
        it_.ApsSectionFlags = lens_.focus_sensor.is_difference;
    }

    /// What else the focus sensor sees.
    void measure_couplings() {
        // The lens is held still while the coil gets one milliampere, so the difference is the
        // coil's own field and not movement. A change of 3 counts at 10 codes a milliampere gives
        // 0.3 counts a code.
        const auto own_field = [&](double z) {
            const Vector3 place = {0, 0, z};
            return static_cast<float>((focus(place, {.focus = 1}) - focus(place)) / codes_);
        };
        it_.Bz_emCoupling_n_Delta = own_field(lens_.height_stops.low);
        it_.Bz_emCoupling_p_Delta = own_field(lens_.height_stops.high);

        const Vector3 centre = {0, 0, neutral_};
        const auto coil_field = [&](std::size_t coil) {
            return static_cast<float>((focus(centre, sideways(coil, 1)) - focus(centre)) / codes_);
        };
        it_.ois_inter_b1 = coil_field(0);
        it_.ois_inter_b2 = coil_field(1);

        const bool tele = is_among(module_.identity.project, {24, 26, 36, 54});
        // The project number decides which pair of fields is filled, and the other pair is left as
        // it was. Each pair has one set of terms for the neutral height and one for macro.
        measure_stabiliser_field(neutral_, tele ? it_.ois_inter_tele_c : it_.ois_inter_c);
        measure_stabiliser_field(LensModule::macro,
                                 tele ? it_.ois_inter_tele_c_M : it_.ois_inter_c_M);
    }
    void measure_stabiliser_field(double z, float (&terms)[6]) const {
        constexpr double h = 80;
        const double middle = focus({0, 0, z});
        const auto at = [&](double x, double y) { return focus({x, y, z}) - middle; };
        // Finite differences give the factors of 1, x, x², y, xy and y², in this order. at() has
        // already taken off the middle reading. With +10 counts at x = 80 and +6 at x = -80, the
        // factor of x is 4 / 160 = 0.025 and that of x² is 16 / 12800 = 0.00125. At x = 80 they
        // add up to 2 + 8 = 10 again.
        const double all[] = {middle,
                              (at(h, 0) - at(-h, 0)) / (2 * h),
                              (at(h, 0) + at(-h, 0)) / (2 * h * h),
                              (at(0, h) - at(0, -h)) / (2 * h),
                              (at(h, h) - at(h, 0) - at(0, h)) / (h * h),
                              (at(0, h) + at(0, -h)) / (2 * h * h)};
        std::ranges::transform(all, terms, [](double term) { return static_cast<float>(term); });
    }

    void measure_ends() {
        const auto counts = [&](double z) {
            return static_cast<std::int16_t>(std::lround(focus({0, 0, z})));
        };
        // The zero code is added after rounding. The charts' codes and the focus limits below are
        // made from code() without it.
        const auto drive = [&](double z) {
            return static_cast<std::int16_t>(std::lround(code(z)) + zero_code_);
        };
        const auto [bottom, top] = lens_.height_stops;
        // A fixture pushed the lens to the stops, so no coil's field is in these readings.
        it_.apsCalibrationOption = 1 << 0 | 1 << 4;
        it_.endstop_MI_Delta = counts(bottom);
        // A negative reading keeps its bits in the unsigned fields: -5 is stored as 65531.
        it_.linearBottomRaw = static_cast<std::uint16_t>(counts(lowest_used));
        it_.linearTopRaw = static_cast<std::uint16_t>(counts(highest_used));
        it_.topEndStopRaw = static_cast<std::uint16_t>(counts(top));
        it_.endstop_APS_Delta_temp = it_.linearBottomTemp = it_.linearTopTemp = it_.topEndStopTemp =
            LensModule::calibrated_at;
        it_.Bottom_endStop_DAC = drive(bottom);
        it_.Top_endStop_DAC = drive(top);
        it_.linear_Bottom_Delta_DAC = drive(lowest_used);
        it_.linear_Top_Delta_DAC = drive(highest_used);
        it_.aps_bottomEndStop_zPos = static_cast<float>(bottom);
        it_.aps_topEndStop_zPos = static_cast<float>(top);
        // Fixed point with 256 steps a micrometre, so 350 µm becomes 89600.
        it_.linear_zLaser_BottomLin = static_cast<std::int32_t>(256 * lowest_used);
        it_.linear_zLaser_TopLin = static_cast<std::int32_t>(256 * highest_used);
        // The full region ends halfway between a stop and the used range. A stop at -50 µm gives
        // -25 µm, stored as -6400. Position, count and drive must all come from the same height.
        const double low = (bottom + lowest_used) / 2, high = (top + highest_used) / 2;
        it_.aps_bottomFullLinearRegionZPos = static_cast<float>(256 * low);
        it_.aps_topFullLinearRegionZPos = static_cast<float>(256 * high);
        it_.aps_bottomFullLinearRegionADC = counts(low);
        it_.aps_topFullLinearRegionADC = counts(high);
        it_.aps_bottomFullLinearRegionDAC = drive(low);
        it_.aps_topFullLinearRegionDAC = drive(high);

        // Spring 2 belongs to focusing. measure_stabiliser() takes springs 0 and 1 for its own
        // axes.
        const Spring& spring = lens_.springs[2];
        it_.AFResFrequency = it_.AFResFrequencyHTemp = static_cast<float>(spring.hertz);
        it_.AFResFrequencyQ = it_.AFResFrequencyQHTemp = static_cast<float>(spring.quality);
        // The lens has one set of gel values, so the fields for low and high temperature get the
        // same numbers.
        for (auto* const creep : {&it_.ViscoElasticLowTemp, &it_.ViscoElasticHighTemp})
            *creep = {static_cast<float>(spring.gels[0].seconds),
                      static_cast<float>(spring.gels[1].seconds),
                      static_cast<float>(spring.gels[0].share),
                      static_cast<float>(spring.gels[1].share), LensModule::calibrated_at};
    }

    void measure_optics() {
        const bool tele = is_among(module_.identity.project, {24, 26, 36, 54});
        const double nearest = tele ? 400 : 100, farthest = 2000; ///< mm
        sDistortionC3& optics = module_.distortion;
        // The thin lens equation, in millimetres. With a focal length of 4 and an object at 100
        // the image lies at 4.1667, so height() returns 166.7 µm above the place for infinity. The
        // object must be farther away than the focal length.
        const auto image = [&](double object) { return 1 / (1 / optics.efl - 1 / object); };
        const auto height = [&](double object) {
            return lens_.infinity + 1000 * (image(object) - optics.efl);
        };
        for (std::size_t i = 0; i < std::size(optics.charts); ++i) {
            const double z = height(distortionChartDistances[i]);
            // All focus positions of a chart get the one height that its distance calls for.
            std::ranges::fill(optics.charts[i].focus_pfl_zestimate, z);
            std::ranges::fill(optics.charts[i].focus_dac, std::round(code(z)));
        }
        // In millimetres. Added to a lens height from height(), it gives back the image distance.
        optics.apsOpticalOffset = optics.efl - lens_.infinity / 1000;
        it_.PFL_chart_distance = static_cast<float>(farthest);
        it_.SingleModulePFL = static_cast<float>(image(farthest));
        it_.pflInfinityPosition = static_cast<std::int32_t>(256 * height(farthest));
        it_.AFCalDistanceMacro = static_cast<float>(nearest);
        it_.EFL_Temp_Delta = it_.PFL_Temp_Delta = it_.AFCalTempMacro = LensModule::calibrated_at;

        // The codes count from the middle of the actuator's range. The lens looks down, then up.
        constexpr double middle = 1024;
        // A height that needs 120 codes becomes 1144. The sum must not fall below zero, since it
        // is stored unsigned.
        const auto native = [&](double z, double gravity) {
            return static_cast<std::uint16_t>(std::lround(middle + code(z, gravity)));
        };
        module_.focus.peaks = {native(lens_.infinity, -1), native(height(nearest), 1),
                               native(lens_.infinity, 1)};
        module_.focus.ends = {native(lowest_used, -1), native(highest_used, 1)};
        for (std::size_t axis = 0; axis < 2; ++axis) {
            module_.focus.resonance_hertz[axis] = it_.AFResFrequency;
            module_.focus.resonance_quality[axis] = it_.AFResFrequencyQ;
        }
    }

    void measure_stabiliser() {
        Stabiliser& out = module_.stabiliser;
        const double pixel = module_.distortion.pixSize_um;
        const Vector3 centre = {0, 0, neutral_};
        std::array<double, 2> steps; ///< µm a code
        for (std::size_t coil = 0; coil < steps.size(); ++coil) {
            // Dividing by the codes a milliampere turns the travel for one milliampere into travel
            // for one code. At 10 codes, 3 µm become a step of 0.3 µm, and a pixel of 1.2 µm gives
            // a gain of 4.
            const Vector3 moved = (rest(lens_, sideways(coil, 1), z_axis) - centre) * (1 / codes_);
            steps[coil] = std::hypot(moved.x, moved.y);
            out.coil[coil] = {static_cast<float>(pixel / steps[coil]),
                              static_cast<float>(degrees(moved.x, moved.y))};
        }

        // Where the lens goes for a count more of one sensor and none of the other: x, then y.
        const auto still = halls(centre);
        const auto right = halls(centre + x_axis), back = halls(centre + y_axis);
        const double a = right[0] - still[0], b = back[0] - still[0];
        const double c = right[1] - still[1], d = back[1] - still[1];
        // Must not be zero, so the two sensors have to respond to different directions.
        const double determinant = a * d - b * c;
        // The columns of the inverse matrix. With a = 2, b = 1, c = 0 and d = 2 the second way is
        // (-0.25, 0.5): the first sensor changes by -0.5 + 0.5 = 0 and the second by 1.
        const double ways[2][2] = {{d / determinant, -c / determinant},
                                   {-b / determinant, a / determinant}};
        for (std::size_t hall = 0; hall < still.size(); ++hall) {
            const auto [x, y] = ways[hall];
            const double counts = 1 / std::hypot(x, y); ///< a µm
            double own_share = 1;
            for (std::size_t coil = 0; coil < steps.size(); ++coil) {
                const double field =
                    std::abs(halls(centre, sideways(coil, 1))[hall] - still[hall]) / codes_;
                // The part of a sensor's response that is due to movement and not to the coil's
                // field. With 2 counts a µm, a step of 0.3 µm and a field of 0.2 counts a code it
                // is 0.6 / 0.8 = 0.75. Without a field it is 1.
                const double share = counts * steps[coil] / (counts * steps[coil] + field);
                out.ratio[hall][coil] = static_cast<float>(share);
                own_share = std::min(own_share, share);
            }
            // Dividing by the smaller share makes the gain include the coil's field: 2 * 1.2 /
            // 0.75 = 3.2 for a pixel of 1.2 µm.
            out.hall[hall] = {static_cast<float>(counts * pixel / own_share),
                              static_cast<float>(degrees(x, y))};
            // Moves the resting reading towards zero. A reading of 30.4 gets trim 98 and leaves a
            // centre of 0.4. A reading of 200 would need -72, so the trim stays at 0 and the
            // centre is 72.
            out.trim[hall] =
                static_cast<std::uint8_t>(std::clamp(128 - std::lround(still[hall]), 0l, 255l));
            out.centre[hall] = static_cast<float>(still[hall] + out.trim[hall] - 128);
            for (const bool up : {false, true}) {
                const Vector3 end = {0, 0, up ? lens_.height_stops.high : lens_.height_stops.low};
                out.focus_coupling[hall][up] = static_cast<float>(
                    (halls(end, {.focus = 1})[hall] - halls(end)[hall]) / codes_);
            }
            out.resonance_hertz[hall] = static_cast<float>(lens_.springs[hall].hertz);
            out.resonance_quality[hall] = static_cast<float>(lens_.springs[hall].quality);
            for (std::size_t gel = 0; gel < 2; ++gel) {
                out.gel[hall].tau[gel] = static_cast<float>(lens_.springs[hall].gels[gel].seconds);
                out.gel[hall].rho[gel] = static_cast<float>(lens_.springs[hall].gels[gel].share);
            }
            out.gel[hall].hertz = out.resonance_hertz[hall];
            out.gel[hall].quality = out.resonance_quality[hall];
        }
        out.gel_temperature = LensModule::calibrated_at;
        // The order must match the rows of Stabiliser::AtStops.
        const Vector3 directions[] = {x_axis, x_axis * -1, y_axis, y_axis * -1};
        for (std::size_t stop = 0; stop < std::size(directions); ++stop)
            push_to_stop(directions[stop], stop);
    }

    /// At full drive, and with hardly more than it takes.
    void push_to_stop(const Vector3& direction, std::size_t stop) {
        Stabiliser& out = module_.stabiliser;
        CoilCurrents full;
        // The cosine between coil and direction only decides the sign. Each coil gets the full
        // current, 102.3 mA at 10 codes a milliampere, however little it helps in this direction.
        for (std::size_t coil = 0; coil < 2; ++coil) {
            const double angle = out.coil[coil].angle * degree;
            const double along = direction.dot({std::cos(angle), std::sin(angle), 0});
            full.sideways[coil] = std::copysign(full_drive / codes_, along);
        }
        const auto [low, high] = lens_.sideways_stops;
        const double way = rest(lens_, full, z_axis).dot(direction);
        // Takes travel as proportional to current and adds 2 % to be sure of contact. A stop at
        // 100 µm and a free travel of 250 µm give 0.4 * 1.02 = 0.408. The share is capped at full
        // drive.
        const double needed =
            std::min(1.0, (direction.x + direction.y > 0 ? high : -low) / way * 1.02);
        const auto press = [&](double share, std::int16_t(&drives)[2], std::int16_t(&counts)[2]) {
            const CoilCurrents currents = {
                .sideways = {share * full.sideways[0], share * full.sideways[1]}};
            const Vector3 free = rest(lens_, currents, z_axis);
            // The clamp stands in for the stops. The sensors still see the field of the whole
            // current, and their counts are trimmed like the centre.
            const auto seen = halls(
                {std::clamp(free.x, low, high), std::clamp(free.y, low, high), neutral_}, currents);
            for (std::size_t i = 0; i < 2; ++i) {
                drives[i] = static_cast<std::int16_t>(std::lround(codes_ * currents.sideways[i]));
                counts[i] = static_cast<std::int16_t>(std::lround(seen[i] + out.trim[i] - 128));
            }
        };
        // press() fills both arrays, but at full drive only the counts are kept.
        std::int16_t full_codes[2];
        press(1, full_codes, out.at_stops[stop]);
        press(needed, out.contact_drives[stop], out.at_contacts[stop]);
    }
    static double degrees(double x, double y) {
        // atan2 gives -180 to 180 degrees, and negative angles move up by a turn: -90 becomes 270.
        const double angle = std::atan2(y, x) / degree;
        return angle < 0 ? angle + 360 : angle;
    }

    const LensModule& lens_;
    const double codes_; ///< a milliampere
    const int zero_code_;
    Module& module_;
    // Members are initialised in the order of their declaration, so this one must stay below
    // module_, and neutral_ below lens_.
    sApsCalData& it_ = module_.focus_sensor;
    const double neutral_ = rest(lens_, {}, z_axis).z;
};

} // namespace

Module measured_module(Position position, const Optics& optics, const LensModule& lens,
                       double codes_a_milliampere, int zero_code) {
    // The shorter overload supplies the optics that the station reads, and the station then adds
    // what it measures to the same module.
    Module module = measured_module(position, optics);
    // Of the tele modules only these have both a stabiliser and a focus sensor.
    if (position == Position::tele) module.identity.project = 36;
    Station(lens, codes_a_milliampere, zero_code, module).run();
    return module;
}

} // namespace chip::calibration
