// How a lens distorts, and where its camera stands. The answers are echoed, a number a line.

#include "camera/controller/commands/forward.h"

namespace camera {

namespace {

using Printer = const CDSControllerBase&;
using Labelled = std::pair<const char*, double>;

// Prints each pair in the order it is listed, with the owner put directly before the label. An
// owner therefore brings its own trailing space: "TELE_WIDE " and "rotX " make a line that begins
// "TELE_WIDE rotX".
void numbers_print(Printer out, std::initializer_list<Labelled> numbers, const char* owner = "") {
    for (const auto& [label, value] : numbers)
        out.Print("%s%s = %f\n", owner, label, value);
}

/// Rows are copied, since their doubles needn't be aligned.
template <typename T, std::size_t count>
void row_print(Printer out, const char* format, const void* row, double unit = 1,
               unsigned first = 0, unsigned step = 1) {
    // The format has to take an unsigned number and then a double, in that order. std::exchange
    // hands over the present number and moves on for the next value: with first 2, step 2 and
    // seven values the labels run 2, 4, 6 and so on up to 14. The row must hold at least count
    // values of T, as that many are loaded at once.
    for (const T value : load<std::array<T, count>>(row))
        out.Print(format, std::exchange(first, first + step), value * unit);
}

// Each row needs four columns. The unit multiplies all of them, the rotation part as well as the
// last column.
void matrix_print(Printer out, const auto& matrix, double unit) {
    out.Print("extrinsicMatrix =\n");
    for (const auto& row : matrix)
        out.Print("%f, %f, %f, %f\n", row[0] * unit, row[1] * unit, row[2] * unit, row[3] * unit);
}

// Asks the capture filter for the distortion in whole numbers and echoes it scaled. The answer
// itself keeps the unscaled integers; the scaling is for the log alone.
int distortion_info_get(BaseCall& call, wire::Answer<sCICCmdDistortionInfo>& answer) {
    // The integers count millionths, so 2500000 is echoed as 2.500000. The temperature is printed
    // without this factor.
    constexpr double unit = 1e-6;
    // These stand in the order of the rows of it.polynomials, because the same index picks both
    // the format and the row.
    constexpr const char* polynomials[] = {"base_inverse_order_%u = %f\n",
                                           "dynamic_inverse_order_%u = %f\n",
                                           "base_order_%u = %f\n", "dynamic_order_%u = %f\n"};
    Printer out = call.controller;
    // Cleared first, because the fields are printed even if the call fails, and what it didn't
    // fill in should then read as zero.
    sCICCmdDistortionInfo& it = answer.value = {};
    const int rc = call.channel.hIC->DistortionInfoGet(call.channel.id, &it);
    out.Print("[%s] CH = 0x%x, %s. Distortion Info:\n", out.NameGet(), answer.header.dest.word(),
              verdict(rc));
    numbers_print(out, {{"efl", it.efl * unit},
                        {"radius", it.radius * unit},
                        {"oc_X", it.oc_X * unit},
                        {"oc_Y", it.oc_Y * unit},
                        {"dis_oc_x", it.dis_oc_x * unit},
                        {"dis_oc_y", it.dis_oc_y * unit},
                        {"temperature", it.temperature}});
    // Eight coefficients a row, labelled by even orders: 0, 2, 4 and so on up to 14.
    for (std::size_t i = 0; i < std::size(polynomials); ++i)
        row_print<std::int32_t, 8>(out, polynomials[i], it.polynomials[i], unit, 0, 2);
    matrix_print(out, it.extrinsicMatrix, unit);
    return rc;
}

// The six numbers are three translations followed by three rotations. Both callers have to build
// the pose in that order, since nothing but the position tells them apart.
void pose_print(Printer out, const std::array<double, 6>& pose, const char* owner = "") {
    const auto [x, y, z, a, b, c] = pose;
    numbers_print(
        out,
        {{"transX ", x}, {"transY ", y}, {"transZ ", z}, {"rotX ", a}, {"rotY ", b}, {"rotZ ", c}},
        owner);
}

// The part of the calibration that both layouts share, printed before the fields of h2 or c3.
void calibration_head_print(Printer out, const sDistortionCalData& calibration) {
    out.Print("Cal Data version = 0x%x\n", calibration.version);
    numbers_print(out, {{"temperature", calibration.calSensorTemp}});
}

// Echoes the layout with two camera pairs, whose calibration is read as h2. A pair whose pairValid
// is 0 is left out without a line.
void two_pairs_print(Printer out, const sCIspDistortionData& data) {
    const sExtDualPair pairs = data.extrinsics.dual;
    for (const int i : {0, 1})
        if (pairs.pairValid[i] != 0)
            pose_print(out,
                       {pairs.transX[i], pairs.transY[i], pairs.transZ[i], pairs.rotX[i],
                        pairs.rotY[i], pairs.rotZ[i]},
                       i == 0 ? "TELE_WIDE " : "WIDE_SWIDE ");

    const sDistortionH2V1& it = data.calibration.h2;
    calibration_head_print(out, data.calibration);
    // The unary plus makes a temporary of each field, so the pair's constructor binds its
    // reference to that and not to a field that may be unaligned.
    numbers_print(out, {{"efl", +it.efl},
                        {"radius", +it.radius},
                        {"oc_X", +it.oc_X},
                        {"oc_Y", +it.oc_Y},
                        {"dis_oc_x", +it.dis_OC_X},
                        {"dis_oc_y", +it.dis_OC_Y}});
    row_print<double, 8>(out, "baseCoef[%u] = %f\n", it.baseCoef);
    row_print<double, 8>(out, "baseInverseCoef[%u] = %f\n", it.baseInverseCoef);
    // The orders are integers printed with %u. row_print would multiply them by its unit and pass
    // doubles, which don't fit that format, hence the plain loop.
    for (unsigned i = 0; i < 8; ++i)
        out.Print("basePolynomialOrder[%u] = %u\n", i, it.basePolynomialOrder[i]);
    row_print<double, 8>(out, "dynCoef[%u] = %f\n", it.dynCoef);
    row_print<double, 8>(out, "dynInverseCoef[%u] = %f\n", it.dynInverseCoef);
    for (unsigned i = 0; i < 5; ++i)
        out.Print("dynPolynomialOrder[%u] = %u\n", i, it.dynPolynomialOrder[i]);
}

// Echoes the layout with one camera pair: its pose is the first six doubles of the extrinsics, and
// its calibration is read as c3.
void one_pair_print(Printer out, const sCIspDistortionData& data) {
    pose_print(out, load<std::array<double, 6>>(data.extrinsics.bytes));

    const sDistortionC3& it = data.calibration.c3;
    calibration_head_print(out, data.calibration);
    numbers_print(out, {{"errReprojectionMean", +it.error_reprojection_mean},
                        {"errReprojectionMax", +it.error_reprojection_max},
                        {"efl", +it.efl},
                        {"radius", +it.radius},
                        {"oc_X", +it.oc_x},
                        {"oc_Y", +it.oc_y},
                        {"dis_oc_x", +it.dis_oc_x},
                        {"dis_oc_y", +it.dis_oc_y}});
    // Seven coefficients that begin at order 2, so the labels run from 2 to 14. The rows of h2
    // have eight, and are labelled by their index.
    row_print<double, 7>(out, "base_approx_inverse_order_%u = %f\n", it.base_inverse, 1, 2, 2);
    row_print<double, 7>(out, "dynamic_approx_inverse_order_%u = %f\n", it.dynamic_inverse, 1, 2,
                         2);
    row_print<double, 7>(out, "base_approx_order_%u = %f\n", it.base, 1, 2, 2);
    row_print<double, 7>(out, "dynamic_approx_order_%u = %f\n", it.dynamic, 1, 2, 2);
    numbers_print(out, {{"apsModelLinearM", +it.aps_model_linear_m},
                        {"apsModelLinearB", +it.aps_model_linear_b}});

    const sCIspDistortionParams& made = data.parameters;
    out.Print("Dist Params version = 0x%x\n", made.version);
    out.Print("sizeX = %d\nsizeY = %d\n", made.sizeX, made.sizeY);
    numbers_print(out, {{"pixSizeMM", made.pixSizeMM}, {"ratio", made.ratio}});
    row_print<float, 2>(out, "optical_cxy[%u] = %f\n", made.optical_cxy);
    row_print<float, 2>(out, "optical_disCXY[%u] = %f\n", made.optical_disCXY);
    row_print<float, 2>(out, "cxy[%u] = %f\n", made.cxy);
    row_print<float, 2>(out, "disCXY[%u] = %f\n", made.disCXY);
    out.Print("apsPixPFL = %f\napsPFL = %x\n", made.apsPixPFL, made.apsPFL);
    // Three rows of four doubles, already in their final unit, hence the factor 1.
    matrix_print(out, load<std::array<std::array<double, 4>, 3>>(made.extrinsicMatrix), 1);
}

// Has the capture filter fill the three blocks of the answer in place, checks that they were
// really filled, and echoes them in the layout that the extrinsics' version calls for.
int distortion_data_get(BaseCall& call, wire::Answer<sCIspDistortionData>& answer) {
    constexpr std::uint32_t of_one_pair[] = {EXTRINSIC_Y37, EXTRINSIC_V1, EXTRINSIC_V2,
                                             EXTRINSIC_SENSOR_C3};
    sCIspDistortionData& it = answer.value;
    // Clears every byte, padding included. The check of the versions below depends on it: a block
    // that the filter left alone still has version 0.
    std::memset(&it, 0, sizeof(it));
    sCICCmdDistortionData places = {&it.calibration, &it.parameters, &it.extrinsics};
    int rc = call.channel.hIC->DistortionDataGet(call.channel.id, &places);
    // A call that reports success but left the calibration or the parameters without a version
    // counts as failed. The echo below isn't skipped for that.
    if (rc == 0 && (it.calibration.version == 0 || it.parameters.version == 0)) {
        PELLUM_ERROR(call.controller.DbgLevelGet(),
                     "error CIC_CMD_DISTORTION_DATA_GET ch %zu %d %d", call.channel.id,
                     it.calibration.version, it.parameters.version);
        rc = -1;
    }

    // The version of the extrinsics also decides how the calibration is read, as c3 for one pair
    // and as h2 for two. A version that is in neither group is no error: the answer goes back with
    // rc, unprinted.
    const std::uint32_t version = it.extrinsics.version;
    const bool one = std::ranges::count(of_one_pair, version) != 0;
    if (!one && version != EXTRINSIC_DUAL_PAIR) return rc;
    call.controller.Print("Ext Base version = 0x%x\n", version);
    (one ? one_pair_print : two_pairs_print)(call.controller, it);
    return rc;
}

// Ties each command to its handler. The handler's second parameter is the record that the command
// is answered in.
constexpr HostHandler<BaseCall> distortion_handlers[] = {
    on<CISP_CMD_CH_DISTORTION_INFO_GET, distortion_info_get>,
    on<CISP_CMD_CH_DISTORTION_DATA_GET, distortion_data_get>,
};

} // namespace

// The table has static storage, so the result stays usable for as long as the program runs.
HostHandlers<BaseCall> distortion_commands() { return distortion_handlers; }

} // namespace camera
