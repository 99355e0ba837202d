#include "camera/drivers/SENSOR/family/legacy_calibration.h"

#include "arch/saturate.h"
#include "camera/drivers/NVMParser/layout/fields.h"

#include <cmath>
#include <numbers>

namespace imx {

namespace {

using nvm::as, nvm::qs, nvm::Row, nvm::s16be, nvm::u16be, nvm::u8;

std::int32_t whole(double value) { return arch::saturate<std::int32_t>(value); }

bool has_two_steps(std::uint8_t nvmRevision) { return (nvmRevision & 0x0E) != 0; }
std::uint16_t start_step(Nvm nvm, std::uint8_t nvmRevision) {
    return nvm.be16(has_two_steps(nvmRevision) ? 1219 : 1212);
}

// --- the stabiliser: each word of X has that of Y behind it --------------------------------------

constexpr std::size_t ois_scale = 896, ois_centre = 920, ois_gain = 926, ois_coupling = 946;
constexpr std::size_t ois_stops = 960;

void decode_axis(Nvm nvm, unsigned axis, std::int32_t centre, sOisCalData& ois) {
    const double fudge = ois.calFudgeFactor;
    const double scale = nvm.be16(ois_scale + 2 * axis), gain = nvm.be16(ois_gain + 2 * axis);
    const double coupling = nvm.be16(ois_coupling + 2 * axis);
    const double counts = coupling / 256 * gain;
    ois.hToMicrons[axis] = whole(65536 / (counts != 0 ? counts : 2048) * whole(fudge * 312.32));
    ois.micronsToB[axis] = static_cast<std::int16_t>(whole(scale / fudge / 1.22));
    ois.emCoupling[axis] = whole((axis == 0 ? -1 : 1) * (gain / scale) * (256 - coupling) * 256);
    ois.neutralHallPosition[axis] = centre;
}

/// Before the coils' fields were taken out of the gains.
void decode_axis_uncoupled(Nvm nvm, unsigned axis, sOisCalData& ois) {
    const std::int32_t microns = whole(ois.calFudgeFactor * 312.32);
    const double gain = nvm.be16(ois_gain + 2 * axis);
    const int centre = nvm[ois_centre + 2 * axis];
    ois.hToMicrons[axis] = whole((gain != 0 ? 65536 / gain : 32) * microns);
    ois.micronsToB[axis] = static_cast<std::int16_t>(
        microns != 0 ? nvm.be16(ois_scale + 2 * axis) * 256 / microns : 0);
    ois.emCoupling[axis] = nvm.be16(ois_coupling + 2 * axis) * 256;
    ois.neutralHallPosition[axis] =
        whole(nvm[ois_centre + 2 * axis + 1] / 256.0 + (centre < 128 ? centre : centre - 254));
}

/// Where the Hall sensors were at one end of the travel, as a position along its axis.
double measured_stop(Nvm nvm, unsigned stop, int couplingAtStop, const sOisCalData& ois) {
    constexpr int drive[OIS_STOPS][2] = {{1, 1}, {-1, -1}, {-1, 1}, {1, -1}};
    const bool coupled = (ois.flags & OIS_CAL_NEW_CALCULATION) != 0;
    double position = 0;
    for (unsigned axis = 0; axis < 2; ++axis) {
        const unsigned word = !coupled && stop == OIS_STOP_NX ? 1 - axis : axis;
        const double reading = nvm.s16(ois_stops + 4 * stop + 2 * word);
        const double gain = ois.hToMicrons[axis] / 256.0;
        const double field =
            1.0 * drive[stop][axis] * couplingAtStop * ois.emCoupling[axis] / 65536;
        const std::int32_t centre = ois.neutralHallPosition[axis];
        const double microns = coupled ? gain * std::trunc(reading - centre / 256 + field)
                                       : std::trunc((reading - centre) * gain);
        const double angle = ois.radiansFromXtoH[axis];
        position += microns * (stop < OIS_STOP_PY ? std::cos(angle) : std::sin(angle));
    }
    return position;
}

void decode_stops(Nvm nvm, int couplingAtStop, sOisCalData& ois) {
    constexpr std::int32_t least = 90 * 256;
    const bool measured = nvm.big(ois_stops, 8) != 0 || nvm.big(ois_stops + 8, 8) != 0;
    for (unsigned stop = 0; stop < OIS_STOPS; ++stop) {
        const std::int32_t position =
            measured ? whole(measured_stop(nvm, stop, couplingAtStop, ois)) : 0;
        ois.hardStop[stop] = stop % 2 == 0 ? std::max(position, least) : std::min(position, -least);
    }
}

// --- the focus actuator --------------------------------------------------------------------------

constexpr Row aps_rows[] = {
    {1208, u16be.times(1.0f / 256), APS(AFResFrequency)},
    {1214, u8, APS(microsToB)},
    {1268, u16be, APS(ApsAdcWordW0).run(8)},
    {1361, u16be, APS(ApsAuxWord0).run(4)},
    {1370, s16be, APS(endstop_offset_W).run(2), 4},
    {1378, s16be, APS(endstop_coil_res)},
    {1382, s16be, APS(endstop_sensor_temp)},
    {1386, u16be, APS(endStopDriveA).run(4)},
    {1457, qs(10, 14), APS(aps_vcm_c[0])},
    {1460, qs(4, 20), APS(aps_vcm_c[1])},
    {1463, qs(6, 18, 10), APS(aps_vcm_c[2])},
    {1466, qs(6, 18, 20), APS(aps_vcm_c[3])},
    {2118, qs(2, 14, 8), APS(dynamicDistortionFactor_m)},
    {2120, qs(4, 12), APS(dynamicDistortionFactor_b)},
    {2208, u16be, APS(ApsReservedWord)},
    {2272, u16be, APS(linearBottomRaw).run(2)},
    {2347, u8, APS(vcmEndStepFlag)},
};

constexpr Row aps_model_rows[] = {
    {1266, qs(10, 6), APS(APS_Delta_C[0])},
    {1268, qs(2, 14), APS(APS_Delta_C[1])},
    {1270, qs(12, 4, 20), APS(APS_Delta_C[2])},
    {1272, qs(14, 2, 30), APS(APS_Delta_C[3])},
    {1276, qs(8, 8), APS(ApsInitialTemp_Delta)},
    {1288, qs(8, 8), nvm::Field::at<float>(offsetof(sApsCalData, ApsReservedLong))},
    {1304, qs(8, 8), APS(beta_Delta)},
    {1306, qs(6, 10), APS(APS_Delta_A[0])},
    {1310, qs(6, 10, 20), APS(APS_Delta_A[2])},
    {1312, qs(6, 10, 10), APS(rho_Delta)},
    {1326, qs(4, 12), APS(AF_emCoupling_Delta)},
    {1328, u16be, APS(endstop_MI_Delta)},
    {1336, qs(8, 8), APS(endstop_APS_Delta_temp)},
    {1352, qs(8, 8), APS(linearBottomTemp).run(2)},
    {1360, qs(1, 15), APS(Bz_emCoupling_p_Delta).run(2)},
    {1364, qs(1, 15), APS(ois_inter_b1).run(2)},
};

/// The stabiliser's effect on the position sensor; at the macro position the same follows.
constexpr Row interaction_rows(std::size_t index, std::uint16_t at, nvm::Field field) {
    constexpr std::uint8_t int_bits[] = {12, 8, 1, 8, 1, 1};
    return {static_cast<std::uint16_t>(at + 2 * index), qs(int_bits[index], 16 - int_bits[index]),
            field.slice(static_cast<unsigned>(index), 1)};
}

void decode_model(Nvm model, sApsCalData& aps) {
    nvm::decode(aps_model_rows, model, aps);
    for (std::size_t i = 0; i < std::size(aps.ois_inter_c); ++i) {
        const Row rows[] = {interaction_rows(i, 1368, APS(ois_inter_c)),
                            interaction_rows(i, 1380, APS(ois_inter_c_M))};
        nvm::decode(rows, model, aps);
    }
    // This word's low byte is that of the next.
    aps.APS_Delta_A[1] = nvm::ConvertQS(model[1308] << 8 | model[1311], 4, 12, 10);
    aps.APS_Delta_C[4] = aps.APS_Delta_C[5] = aps.APS_Delta_A[3] = aps.APS_Delta_A[4] = 0;
    aps.d2_Delta = 0;
}

void decode_steps(Nvm nvm, const ApsRules& rules, sApsCalData& aps) {
    const bool known = rules.kind != ApsRules::other, both = has_two_steps(rules.nvmRevision);
    const unsigned offset = rules.kind == ApsRules::wide ? 1024 : 0;
    const unsigned end = both ? nvm.be16(aps.vcmEndStepFlag != 0 ? rules.endStepAt : 1221) : 0;
    aps.vcmStartStepDAC = known ? start_step(nvm, rules.nvmRevision) + offset : 0;
    aps.vcmStartStepValid = known;
    aps.vcmEndStepDAC = known ? end + offset : 0;
    aps.vcmEndStepValid = known && both;
}

} // namespace

void decode_ois(Nvm nvm, const OisRules& rules, sOisCalData& ois) {
    const bool coupled = (ois.flags & OIS_CAL_NEW_CALCULATION) != 0;
    const auto radians = [nvm](std::size_t at) {
        return static_cast<float>(static_cast<double>(nvm.big(at, 3)) / 256 * std::numbers::pi /
                                  180);
    };
    for (unsigned axis = 0; axis < 2; ++axis) {
        if (coupled)
            decode_axis(nvm, axis, rules.centre[axis], ois);
        else
            decode_axis_uncoupled(nvm, axis, ois);
        ois.radiansFromXtoH[axis] = radians(935 + 4 * axis);
        ois.radiansFromXtoB[axis] = radians(905 + 4 * axis);
        ois.hallOffsetTrim[axis] = nvm[924 + axis];
    }
    decode_stops(nvm, rules.couplingAtStop, ois);

    const unsigned actuator = nvm[9];
    ois.autofocusDampingGel = 1;
    ois.galdrinDampingGel = nvm.bit(9, 3);
    ois.gravitySensitivity = actuator >> 4 == 1 ? 5.2313e-06f : 5.1667e-06f;
    ois.controllerVersion = actuator >> 5 == 1 ? 5 : actuator >> 5 == 2 ? 6 : 2;
    ois.vcmStartStepDAC = static_cast<std::int16_t>(start_step(nvm, rules.nvmRevision) + 1024) / 2;
    ois.vcmStartStepValid = 1;
    if (!coupled) ois.vcmSensitivity = nvm[1214] / 100.0f + 2;
}

void decode_aps(Nvm nvm, const ApsRules& rules, sApsCalData& aps) {
    nvm::decode(aps_rows, nvm, aps);
    const Nvm model(nvm.from(rules.modelShift).span());
    decode_model(model, aps);
    decode_steps(nvm, rules, aps);

    const bool tele = rules.kind == ApsRules::tele;
    if (rules.kind != ApsRules::other)
        aps.ApsControllerVersion = !tele ? 4 : aps.AFResFrequency < 80 ? 6 : 7;
    aps.bottomEndStopZDAC = static_cast<std::int16_t>(model.be16(1424) + (tele ? 0 : 1024));
    aps.topEndStopZDAC = static_cast<std::int16_t>(model.be16(1426) + (tele ? 0 : 1024));
    // Only the tele modules' charts were measured.
    for (std::size_t i = 0; i < std::size(distortionChartDistances); ++i) {
        const auto nominal = static_cast<float>(distortionChartDistances[i]);
        aps.AFCalDistance[i] = tele ? nvm::single(as(7, 8, nominal), nvm, 964 + 2 * i) : nominal;
    }
}

void set_focus_peaks(ApsRules::Kind kind, std::uint16_t far, std::uint16_t near, sApsCalData& aps) {
    const unsigned offset = kind == ApsRules::wide ? 1024 : 0;
    const bool known = kind != ApsRules::other;
    aps.infdPeak = known ? far + offset : 0;
    aps.mcupPeak = known ? near + offset : 0;
    aps.macroLimitDistance = !known ? 0.0f : kind == ApsRules::wide ? 100.0f : 400.0f;
}

std::int32_t focal_length(Nvm nvm, std::size_t at, float nominal) {
    return whole(nvm::single(as(1, 30, nominal), nvm, at) * 65536.0);
}

float chart_distance(std::int16_t word) {
    return static_cast<float>(static_cast<std::uint32_t>(word)) * 0.25f;
}

} // namespace imx
