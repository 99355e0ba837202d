#include "camera/drivers/SENSOR/IMX303/IMX303Optics.h"

#include "camera/common/SysUtil.h"
#include "camera/drivers/NVMParser/layout/fields.h"
#include "camera/drivers/NVMParser/layout/printing.h"

#include <cstdio>

#define CHART_C4(member) NVM_FIELD(sDistortionChartC4, member)

namespace imx303 {

namespace {

using nvm::Label, nvm::qs, nvm::Row;

constexpr int dump_indent = 9;
constexpr unsigned focus_positions = 5;

/// The layout C3 has doubles, and converts in their precision.
constexpr nvm::Encoding as(bool c3, std::uint8_t int_bits, std::uint8_t frac_bits,
                           float offset = 0) {
    nvm::Encoding encoding = nvm::as(int_bits, frac_bits, offset);
    encoding.in_double = c3;
    return encoding;
}

constexpr Row row(unsigned offset, nvm::Encoding encoding, nvm::Field field,
                  std::uint8_t stride = 0) {
    return {static_cast<std::uint16_t>(offset), encoding, field, stride};
}

/// Both layouts begin with the same eight numbers.
void decode_head(const Module& module, bool c3, nvm::Field first, sDistortionCalData& record) {
    const Row rows[] = {{1504, as(c3, 7, 24), first.slice(0, 2)},
                        {1512, as(c3, 1, 30, module.focal_length()), first.slice(2, 1)},
                        {1516, as(c3, 1, 14, 2.8f), first.slice(3, 1)},
                        {1518, as(c3, 1, 14), first.slice(4, 4)}};
    nvm::decode(rows, module.nvm, record);
}

/// Four polynomials in a row, of seven or eight coefficients each.
void decode_polynomials(const Module& module, unsigned at, nvm::Field first,
                        sDistortionCalData& record) {
    constexpr nvm::Encoding orders[] = {as(true, 8, 23), as(true, 7, 24), as(true, 6, 25),
                                        as(true, 5, 26), as(true, 2, 29), as(true, 1, 46),
                                        as(true, 1, 46), as(true, 7, 24)};
    for (unsigned i = 0; i < 4u * first.count; ++i) {
        const Row rows[] = {row(at, orders[i % first.count], first.slice(i, 1))};
        nvm::decode(rows, module.nvm, record);
        at += rows[0].encoding.bytes;
    }
}

/// The stabiliser's readings, which only the wide modules have.
template <typename Chart>
void decode_stabiliser(const Module& module, unsigned k, Chart& chart) {
    const Row rows[] = {row(2124 + 4 * k, qs(16, 0), NVM_FIELD(Chart, galdrin_h1).run(2)),
                        row(2144 + 4 * k, qs(16, 0), NVM_FIELD(Chart, galdrin_b1).run(2))};
    if (module.project == GE) nvm::decode(rows, module.nvm, chart);
}

void decode_c3(const Module& module, sDistortionCalData& record) {
    decode_head(module, true, DISTORTION(c3.error_reprojection_mean), record);
    decode_polynomials(module, 1526, DISTORTION(c3.base_inverse), record);
    decode_polynomials(module, 1974, DISTORTION(c3.base_approx_inverse_coef), record);
    for (unsigned k = 0; sDistortionChartC3 & chart : record.c3.charts) {
        const Row rows[] = {
            row(1654 + 4 * k, as(true, 1, 14), CHART(mag_oc_x).run(2)),
            row(1674 + 20 * k, as(true, 1, 30, module.focal_length()), CHART(focus_pfl)),
            row(1774 + 10 * k, qs(16, 0), CHART(focus_dac)),
            row(1824 + 20 * k, as(true, 15, 16), CHART(focus_pfl_zestimate)),
            row(1924 + 10 * k, qs(8, 8), CHART(focus_sensor_temp))};
        nvm::decode(rows, module.nvm, chart);
        decode_stabiliser(module, k++, chart);
    }
}

void decode_c4(const Module& module, sDistortionCalData& record) {
    decode_head(module, false, DISTORTION(c4.error_reprojection_mean), record);
    const Row polynomials[] = {{1526, as(false, 7, 24), DISTORTION(c4.base_inverse).run(32)}};
    nvm::decode(polynomials, module.nvm, record);
    for (unsigned k = 0; sDistortionChartC4 & chart : record.c4.charts) {
        const Row rows[] = {
            row(1654 + 4 * k, as(false, 1, 14), CHART_C4(mag_oc_x).run(2)),
            row(1674 + 20 * k, as(false, 1, 30, imx::wide_focal_length), CHART_C4(focus_pfl)),
            row(1774 + 10 * k, qs(16, 0), CHART_C4(focus_dac)),
            row(1824 + 10 * k, qs(16, 0), CHART_C4(focus_aps_e)),
            row(1874 + 10 * k, qs(16, 0), CHART_C4(focus_aps_w)),
            row(1974 + 10 * k, qs(8, 8), CHART_C4(focus_coil_resistance_e)),
            row(2024 + 10 * k, qs(8, 8), CHART_C4(focus_coil_resistance_w)),
            row(2074 + 10 * k, qs(8, 8), CHART_C4(focus_coil_temp))};
        nvm::decode(rows, module.nvm, chart);
        for (unsigned n = 0; n < focus_positions; ++n) {
            const unsigned at = 1924 + 10 * k + 2 * n;
            chart.focus_temp[n] = {nvm::single(qs(8, 0), module.nvm, at),
                                   nvm::single(as(false, 5, 2, -32), module.nvm, at + 1)};
        }
        decode_stabiliser(module, k++, chart);
    }
}

// --- dumps ---------------------------------------------------------------------------------------

template <typename Body>
void dump_head(PellumPrinter print, const Body& body, std::uint8_t firstOrder, const char* prefix) {
    const Label labels[] = {
        {"error_reprojection_mean", NVM_FIELD(Body, error_reprojection_mean)},
        {"error_reprojection_max", NVM_FIELD(Body, error_reprojection_max)},
        {"efl", NVM_FIELD(Body, efl)},
        {"radius", NVM_FIELD(Body, radius)},
        {"oc_x", NVM_FIELD(Body, oc_x)},
        {"oc_y", NVM_FIELD(Body, oc_y)},
        {"dis_oc_x", NVM_FIELD(Body, dis_oc_x)},
        {"dis_oc_y", NVM_FIELD(Body, dis_oc_y)},
        {"base_inverse_order_%d", NVM_FIELD(Body, base_inverse), firstOrder, 2},
        {"dynamic_inverse_order_%d", NVM_FIELD(Body, dynamic_inverse), firstOrder, 2},
        {"base_order_%d", NVM_FIELD(Body, base), firstOrder, 2},
        {"dynamic_order_%d", NVM_FIELD(Body, dynamic), firstOrder, 2}};
    nvm::print_fields(print, labels, &body, dump_indent, prefix);
}

void dump_measurements(PellumPrinter print, const sDistortionChartC3& chart, const char* prefix) {
    static constexpr Label labels[] = {{"focus%d_pfl_zestimate", CHART(focus_pfl_zestimate), 1},
                                       {"focus%d_sensor_temp", CHART(focus_sensor_temp), 1}};
    nvm::print_fields(print, labels, &chart, dump_indent, prefix);
}

void dump_measurements(PellumPrinter print, const sDistortionChartC4& chart, const char* prefix) {
    static constexpr Label sensors[] = {{"focus%d_aps_e", CHART_C4(focus_aps_e), 1},
                                        {"focus%d_aps_w", CHART_C4(focus_aps_w), 1}};
    static constexpr Label coil[] = {
        {"focus%d_coil_resistance_e", CHART_C4(focus_coil_resistance_e), 1},
        {"focus%d_coil_resistance_w", CHART_C4(focus_coil_resistance_w), 1},
        {"focus%d_coil_temp", CHART_C4(focus_coil_temp), 1}};
    nvm::print_fields(print, sensors, &chart, dump_indent, prefix);
    for (std::uint8_t n = 1; const auto& temperatures : chart.focus_temp) {
        const Label pair[] = {{"focus%d_sensor_temp", nvm::Field::at<float>(0), n},
                              {"focus%d_driver_temp", nvm::Field::at<float>(sizeof(float)), n}};
        nvm::print_fields(print, pair, &temperatures, dump_indent, prefix);
        ++n;
    }
    nvm::print_fields(print, coil, &chart, dump_indent, prefix);
}

template <typename Chart>
void dump_charts(PellumPrinter print, const Chart (&charts)[5], const char* project) {
    static constexpr Label head[] = {{"mag_oc_x", NVM_FIELD(Chart, mag_oc_x)},
                                     {"mag_oc_y", NVM_FIELD(Chart, mag_oc_y)},
                                     {"focus%d_pfl", NVM_FIELD(Chart, focus_pfl), 1},
                                     {"focus%d_dac", NVM_FIELD(Chart, focus_dac), 1}};
    static constexpr Label tail[] = {{"galdrin_h%d", NVM_FIELD(Chart, galdrin_h1).run(2), 1},
                                     {"galdrin_b%d", NVM_FIELD(Chart, galdrin_b1).run(2), 1}};
    for (std::size_t k = 0; const Chart& chart : charts) {
        const int distance = distortionChartDistances[k++];
        char prefix[32];
        std::snprintf(prefix, sizeof(prefix), "%.7schart%d_", project, distance);
        print("    Chart%d:\n", distance);
        nvm::print_fields(print, head, &chart, dump_indent, prefix);
        dump_measurements(print, chart, prefix);
        nvm::print_fields(print, tail, &chart, dump_indent, prefix);
    }
}

void DumpDistortionC3(PellumPrinter print, const sDistortionCalData& record, const char* prefix) {
    static constexpr Label approximations[] = {
        {"base_approx_inverse_coef_order_%d", DISTORTION(c3.base_approx_inverse_coef), 2, 2},
        {"dynamic_approx_inverse_coef_order_%d", DISTORTION(c3.dynamic_approx_inverse_coef), 2, 2},
        {"base_approx_coef_order_%d", DISTORTION(c3.base_approx_coef), 2, 2},
        {"dynamic_approx_coef_order_%d", DISTORTION(c3.dynamic_approx_coef), 2, 2}};
    dump_head(print, record.c3, 2, prefix);
    nvm::print_fields(print, approximations, &record, dump_indent, prefix);
    dump_charts(print, record.c3.charts, prefix);
}

void DumpDistortionC4(PellumPrinter print, const sDistortionCalData& record, const char* prefix) {
    dump_head(print, record.c4, 0, prefix);
    dump_charts(print, record.c4.charts, prefix);
}

} // namespace

void DistortionCalDataLoadFromNVM(const Module& module, sDistortionCalData& record) {
    if (module.from(0x50)) return;
    const bool c4 = module.from(0x40), known = module.project == GE || module.project == GF;
    record.version = c4 ? DISTORTION_SENSOR_C4 : DISTORTION_SENSOR_C3;
    if (known) {
        (c4 ? decode_c4 : decode_c3)(module, record);
        record.sensorLimit = 0x1p65f;
        record.projectConstant = module.project == GE ? 1.88375f : 2.06875f;
    }
    // The middle position, at the middle chart.
    record.calSensorTemp = celsius(c4 ? record.c4.charts[2].focus_temp[2].sensor
                                      : record.c3.charts[2].focus_sensor_temp[2]);
}

void GFExtBaseCalDataLoadFromNVM(const Module& module, sExtBaseCalData& record) {
    static constexpr Row c3[] = {
        {928, as(true, 7, 24), EXTRINSIC(c3.pose)},
        {1070, as(true, 2, 29), EXTRINSIC(c3.ge_defl_dt)},
        {1074, as(true, 2, 29), EXTRINSIC(c3.gf_defl_dt)},
        {1078, as(true, 15, 16), EXTRINSIC(c3.ge_tempcorrected_efl).run(2)},
        {1086, as(true, 15, 16), EXTRINSIC(c3.gf_tempcorrected_efl).run(3)},
        {919, nvm::u8, EXTRINSIC(c3.calibrationPosture)}};
    static constexpr Row c4[] = {{928, as(false, 7, 24), EXTRINSIC(c4.pose)}};
    const bool isC3 = module.build < 0x40;
    record.version = isC3 ? EXTRINSIC_SENSOR_C3 : EXTRINSIC_SENSOR_C4;
    nvm::decode(isC3 ? nvm::Layout(c3) : c4, module.nvm, record);
    if (isC3)
        Base34SNString(module.nvm.from(904).data(), record.c3.partnerSerial,
                       sizeof(record.c3.partnerSerial));
}

void ShowDistortionData(PellumPrinter print, const Module& module,
                        const sDistortionCalData& record) {
    if (module.project == GE || module.project == GF)
        print("\n%s Distortion Data:\n", module.project == GE ? "GE" : "GF");
    const char* const prefix = module.project == GE ? "ge_dis_" : "gf_dis_";
    (record.version == DISTORTION_SENSOR_C3 ? DumpDistortionC3 : DumpDistortionC4)(print, record,
                                                                                   prefix);
}

void ShowExtBaseData(PellumPrinter print, const sExtBaseCalData& record) {
    static constexpr const char* pose[] = {"trans_x", "trans_y", "trans_z",
                                           "rot_x",   "rot_y",   "rot_z"};
    static constexpr Label thermal[] = {
        {"ge_defl_dt", EXTRINSIC(c3.ge_defl_dt)},
        {"ge_tempcorrected_efl", EXTRINSIC(c3.ge_tempcorrected_efl)},
        {"ge_tempcorrected_temp", EXTRINSIC(c3.ge_tempcorrected_temp)},
        {"gf_defl_dt", EXTRINSIC(c3.gf_defl_dt)},
        {"gf_tempcorrected_efl", EXTRINSIC(c3.gf_tempcorrected_efl)},
        {"gf_tempcorrected_temp", EXTRINSIC(c3.gf_tempcorrected_temp)},
        {"ref_temp", EXTRINSIC(c3.ref_temp)}};
    const bool isC3 = record.version == EXTRINSIC_SENSOR_C3;
    print("    ExtBase:\n");
    print("         y58_SN = %.17s\n", isC3 ? record.c3.partnerSerial : "");
    for (std::size_t i = 0; i < std::size(pose); ++i)
        print("         ext_base_%s = %.16f\n", pose[i],
              isC3 ? record.c3.pose[i] : record.c4.pose[i]);
    if (!isC3) return;
    nvm::print_fields(print, thermal, &record, dump_indent, "ext_");
    print("         y58_calibration_posture = %d\n", record.c3.calibrationPosture);
}

} // namespace imx303
