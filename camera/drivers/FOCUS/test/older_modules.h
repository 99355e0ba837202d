/*
 * Makes the calibration records of the oldest modules from a simulated lens, so that a driver's
 * record and the model describe the same module. Both records start from what measured_module
 * finds and turn it into the older fixed-point numbers. The focus record gets two models that must
 * agree: one of the sensors' half difference, one with a table for each sensor. The stabiliser's
 * gains are split into the lens's movement and the coils' fields.
 */
#pragma once
// What the oldest modules with a floating lens say of it. Nobody writes their memory, so these are
// the firmware's records.

#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"
#include "chip/devices/calibration/fit.h"
#include "chip/devices/calibration/measured.h"

#include <bit>

namespace camera::test {

// Halves go away from zero, so -2.5 gives -3. The result has to fit 16 bits, or it wraps: 40000
// would become -25536. The scales below must leave room for that.
inline std::int16_t rounded(double value) { return static_cast<std::int16_t>(std::lround(value)); }

/// Both models of the height: that of the sensors' half difference, and the tables of each.
inline sApsCalData older_focus_record(const chip::LensModule& lens, double codes) {
    using namespace chip::calibration;
    const chip::Optics optics = {.field = 0.696f};
    sApsCalData it = measured_module(Position::wide, optics, lens, codes).focus_sensor;
    constexpr double celsius = chip::LensModule::calibrated_at, warmer = 20;
    const double neutral = lens.lift[0];
    const auto seen = [&](double height, double current, double temperature, unsigned side) {
        return readings(lens, {0, 0, height}, {.focus = current}, temperature).focus[side];
    };
    // Read without a current, so the coil's field is not in it; the tables of each sensor are read
    // with the current that holds the lens.
    const auto difference = [&](double height) {
        return rounded((seen(height, 0, celsius, 0) - seen(height, 0, celsius, 1)) / 2);
    };
    it.CameraProject = 0;
    it.ProjectVersion = 10;
    it.apsCalibrationOption = 1 << 6 | 1 << 4 | 1 << 2 | 1 << 1 | 1 << 0;
    it.ApsReservedWord = static_cast<std::uint16_t>(difference(neutral));
    // The field takes the float's bits and not its rounded value: 25 degrees would be stored as
    // 0x41C80000.
    it.ApsReservedLong = std::bit_cast<std::uint32_t>(static_cast<float>(celsius));
    std::ranges::copy(it.aps_vcm_c_mAum, it.aps_vcm_c);
    std::ranges::fill(it.APS_Lin_C, 0.0f);
    it.aps_topEndStop_zPos = it.pAps_B_zPos = 0;

    // Both were focused on the same chart.
    const double sharp = it.pflInfinityPosition / 256.0;
    it.PFL_raw = static_cast<std::uint16_t>(difference(sharp));
    it.unnamed236[0] = it.SingleModulePFL;
    it.ApsAuxFloat = it.PFL_chart_distance;
    it.aps_PFL_T = it.PFL_Temp_Delta = it.EFL_Temp_Delta = it.aps_EFL_Model_T = celsius;

    // The coil held the lens where each sensor was read.
    const auto [low, high] = lens.height_stops;
    for (const unsigned side : {0u, 1u}) {
        sApsSensorModel& sensor = side == 0 ? it.APS_West : it.APS_East;
        const auto held = [&](double height, double temperature) {
            return seen(height, holding_current(lens, height), temperature, side);
        };
        const auto heights = best_points<4>(low, high);
        // The fit runs from readings to heights, so that a count goes in and a height comes out.
        // Its terms get 6, 14, 24 and 32 bits of fraction: a constant of 100 is stored as 6400.
        const auto curve =
            through(each(heights, [&](double z) { return held(z, celsius); }), heights);
        for (unsigned i = 0; i < 4; ++i)
            sensor.C[i] = rounded(std::ldexp(curve[i], std::array{6, 14, 24, 32}[i]));
        const auto places = best_points<3>(low, high);
        const auto drift =
            through(places, each(places, [&](double z) {
                        return (held(z, celsius + warmer) - held(z, celsius)) / warmer;
                    }));
        constexpr int gain = 1 << 10;
        sensor.beta = rounded(std::ldexp(drift[0], 8));
        sensor.rho = gain;
        // The gain of 1024 is divided out, so 30 bits of fraction become 20: a slope of 0.01 is
        // stored as 10486.
        sensor.A[0] = rounded(std::ldexp(drift[1], 30) / gain);
        sensor.A[1] = rounded(std::ldexp(drift[2], 42) / gain);
        sensor.ApsInitialTemp = rounded(celsius * 256);

        // The half difference of n and -n is n again, so opposite signs keep both models equal: 10
        // and -10 give (10 + 10) / 2 = 10.
        const int sign = side == 0 ? 1 : -1;
        (side == 0 ? it.w_Bz_emCoupling_n : it.e_Bz_emCoupling_n) = sign * it.Bz_emCoupling_n_Delta;
        (side == 0 ? it.w_Bz_emCoupling_p : it.e_Bz_emCoupling_p) = sign * it.Bz_emCoupling_p_Delta;
        for (unsigned i = 1; i < 6; ++i) {
            // Terms 1 and 3 get 8 bits of fraction; terms 2, 4 and 5 get 15, which holds only
            // values below 1. Term 0 isn't written here.
            const int bits = i % 2 == 1 && i != 5 ? 8 : 15;
            (side == 0 ? it.W_ois_inter_c : it.E_ois_inter_c)[i] =
                rounded(sign * std::ldexp(it.ois_inter_c[i], bits));
            (side == 0 ? it.W_ois_inter_macro_c : it.E_ois_inter_macro_c)[i] =
                rounded(sign * std::ldexp(it.ois_inter_c_M[i], bits));
        }
        (side == 0 ? it.W_B1_emCoupling : it.E_B1_emCoupling) =
            rounded(sign * std::ldexp(it.ois_inter_b1, 15));
        (side == 0 ? it.W_B2_emCoupling : it.E_B2_emCoupling) =
            rounded(sign * std::ldexp(it.ois_inter_b2, 15));
        (side == 0 ? it.endstop_offset_W : it.endstop_offset_E) = rounded(held(low, celsius));
        (side == 0 ? it.aps_W_ADC_PFL : it.aps_E_ADC_PFL) = rounded(held(sharp, celsius));
    }
    it.endstop_sensor_temp = rounded(celsius * 256);
    return it;
}

/// With gains that are free of the coils' fields.
inline sOisCalData older_stabiliser_record(const chip::LensModule& lens, double codes) {
    using namespace chip::calibration;
    const Module module = measured_module(Position::wide, {.field = 0.696f}, lens, codes);
    const double pixel = module.distortion.pixSize_um;
    sOisCalData it = {};
    it.flags = OIS_CAL_NEW_CALCULATION;
    it.calFudgeFactor = 1;
    it.focusActuatorID = 2 << 5;
    for (const unsigned axis : {0u, 1u}) {
        const Stabiliser& from = module.stabiliser;
        // The share is the part of a sensor's signal that is movement, and the step is in µm a
        // code. With a share of 0.8 and 0.4 counts a code from movement, the coil's field adds 0.4
        // * (1 / 0.8 - 1) = 0.1, which is stored below as 6554.
        const double share = from.ratio[axis][axis], step = pixel / from.coil[axis].gain;
        const double counts = from.hall[axis].gain * share / pixel;
        it.hToMicrons[axis] = static_cast<std::int32_t>(std::lround(65536 / counts));
        it.emCoupling[axis] =
            static_cast<std::int32_t>(std::lround(65536 * counts * step * (1 / share - 1)));
        it.neutralHallPosition[axis] = static_cast<std::int32_t>(from.centre[axis] * 256);
        it.hallOffsetTrim[axis] = from.trim[axis];
        it.micronsToB[axis] = rounded(256 / step);
        it.radiansFromXtoH[axis] = from.hall[axis].angle * std::numbers::pi_v<float> / 180;
        it.radiansFromXtoB[axis] = from.coil[axis].angle * std::numbers::pi_v<float> / 180;
    }
    for (unsigned stop = 0; stop < OIS_STOPS; ++stop)
        it.hardStop[stop] = (stop % 2 == 0 ? 120 : -120) << 8;
    return it;
}

} // namespace camera::test
