/*
 * Lists decoded extrinsic and distortion records as text and, if the style asks for raw output, as
 * C byte arrays. Tables of labels pair each printed name with a field, and print_fields goes
 * through them in table order. The macros make a name and its field from one token, so the two
 * can't drift apart, but renaming a field also changes the output. Nothing here alters a record,
 * and the caller must have it decoded before.
 */
#include "camera/drivers/NVMParser/blocks/optics_dump.h"

#include "camera/drivers/NVMParser/layout/fields.h"
#include "camera/drivers/NVMParser/layout/printing.h"

#include <cstdio>

namespace nvm {

namespace {

// clang-format off
#define BODY(name) {#name, DISTORTION(c3.name)}
// The terms are numbered by even orders from 2 on, so seven of them run from order 2 to 14 and
// eight to order 16.
#define POLYNOMIAL(name, terms) {#name "_order_%d", DISTORTION(c3.name).first(terms), 2, 2}
#define APPROXIMATIONS(terms)                                                                      \
    POLYNOMIAL(base_approx_inverse_coef, terms), POLYNOMIAL(dynamic_approx_inverse_coef, terms),   \
    POLYNOMIAL(base_approx_coef, terms), POLYNOMIAL(dynamic_approx_coef, terms),                   \
    BODY(aps_model_linear_m), BODY(aps_model_linear_b)

// Shared by both kinds of distortion listing, so a change here shows in each.
constexpr Label lens_labels[] = {
    BODY(error_reprojection_mean), BODY(error_reprojection_max), BODY(efl), BODY(radius),
    BODY(oc_x), BODY(oc_y), BODY(dis_oc_x), BODY(dis_oc_y)};
// Seven terms, as many as the layouts of body_v1 and body_v2 fill.
constexpr Label model_labels[] = {APPROXIMATIONS(7)};
// Has the polynomials under two sets of fields, the approximations with one term more than the
// others.
constexpr Label y37_model_labels[] = {
    POLYNOMIAL(base_inverse, 7), POLYNOMIAL(dynamic_inverse, 7), POLYNOMIAL(base, 7),
    POLYNOMIAL(dynamic, 7), APPROXIMATIONS(8)};
constexpr Label temperature_labels[] = {
    BODY(apsOpticalOffset),
    BODY(lensTempEFLTempCo_um_degC), BODY(lensTempEFLTempCo_mA_ohm), BODY(lensTempEFLTempCo_um_ohm),
    BODY(lensTempT1EFLmm), BODY(lensTempT1Bz_mA), BODY(lensTempT1AFRESohm), BODY(lensTempT1ze_um),
    BODY(lensTempT1degC),
    BODY(lensTempChangeEFLmm), BODY(lensTempChangeBz_mA), BODY(lensTempChangeAFRESohm),
    BODY(lensTempChangeze_um), BODY(lensTempChangedegC),
    BODY(pixSize_um)};

#define AT_CHART(name) {#name, CHART(name)}
// Of the estimates and temperatures only index 2 is listed, under the number 3, since names count
// from 1. It is the one temperature that the chart tables fill.
constexpr Label chart_labels[] = {
    AT_CHART(mag_oc_x), AT_CHART(mag_oc_y),
    {"focus%d_pfl", CHART(focus_pfl), 1},
    {"focus3_pfl_zestimate", CHART(focus_pfl_zestimate[2])},
    {"focus3_sensor_temp", CHART(focus_sensor_temp[2])},
    {"focus%dDAC", CHART(focus_dac), 1}};
constexpr Label y37_chart_labels[] = {
    AT_CHART(mag_oc_x), AT_CHART(mag_oc_y),
    {"focus%d_pfl", CHART(focus_pfl), 1},
    {"focus%d_dac", CHART(focus_dac), 1},
    {"focus%d_pfl_zestimate", CHART(focus_pfl_zestimate), 1},
    {"focus%d_sensor_temp", CHART(focus_sensor_temp), 1},
    AT_CHART(galdrin_h1), AT_CHART(galdrin_h2), AT_CHART(galdrin_b1), AT_CHART(galdrin_b2)};

#define PAIR(layout, name) {#name, EXTRINSIC(layout.name)}
#define POSE(l)                                                                                    \
    PAIR(l, transX), PAIR(l, transY), PAIR(l, transZ), PAIR(l, rotX), PAIR(l, rotY), PAIR(l, rotZ)
// The argument is the member of the record to read, single or y37, and doesn't appear in the
// printed names.
#define FIT_AND_TELE(l)                                                                            \
    PAIR(l, disChart400), PAIR(l, disChart700), PAIR(l, disChart1000), PAIR(l, disChart1500),      \
    PAIR(l, disChart2000),                                                                         \
    PAIR(l, errEuclideanMean), PAIR(l, errParallelMean), PAIR(l, errPerpendicularMean),            \
    PAIR(l, errEuclideanMax), PAIR(l, errParallelMax), PAIR(l, errPerpendicularMax),               \
    {"wideThermCoefOrder%d", EXTRINSIC(l.wideThermCoefOrder)},                                     \
    {"teleThermCoefOrder%d", EXTRINSIC(l.teleThermCoefOrder)},                                     \
    PAIR(l, teleDEFLdt), PAIR(l, teleTempCorrectedEFL), PAIR(l, teleTempCorrectedTemp),            \
    PAIR(l, refTemp)
// Apart from the tele terms because the Y37 listing prints these for the wide camera alone.
#define WIDE(l) PAIR(l, wideDEFLdt), PAIR(l, wideTempCorrectedEFL), PAIR(l, wideTempCorrectedTemp)

// All of these are fields of single. The poses that read_pose_pairs stores are in dual and don't
// show here.
constexpr Label pair_labels[] = {
    POSE(single), FIT_AND_TELE(single), WIDE(single),
    PAIR(single, wideAPSEFL), PAIR(single, wideAPSOffset),
    PAIR(single, teleAPSEFL), PAIR(single, teleAPSOffset)};
constexpr Label y37_tele_labels[] = {
    POSE(y37), PAIR(y37, colRotX), PAIR(y37, colRotY), PAIR(y37, colRotZ), FIT_AND_TELE(y37)};
constexpr Label y37_wide_labels[] = {WIDE(y37)};
// clang-format on

constexpr int deep = 9, shallow = 7; // indents

const char* camera_name(const DumpStyle& style) { return style.wide ? "Wide" : "Tele"; }

// Joins the array's name and the camera's into a declaration, such as "unsigned char
// DistCalDataWide". The name is cut if it exceeds 47 characters. Without raw output nothing is
// printed.
void dump_bytes(const DumpStyle& style, const char* array, const void* data, int size) {
    char name[48];
    std::snprintf(name, sizeof name, "unsigned char %s%s", array, camera_name(style));
    if (style.raw) CStyleByteMapDump(style.print, data, size, name);
}

// Goes through all five slots, whatever the block had. For a record from a block of four charts,
// slot 3 is printed too, with what it held before decoding. The prefix may be empty but not null,
// as it is formatted as a string.
void show_charts(const DumpStyle& style, const sDistortionCalData& record, const char* camera,
                 std::span<const Label> labels) {
    char text[32];
    for (int chart = 0; chart < 5; ++chart) {
        std::snprintf(text, sizeof text, "%schart%d_", camera, distortionChartDistances[chart]);
        print_fields(style.print, labels, &record.c3.charts[chart], deep, text);
    }
    constexpr int up_to_first_temperature = 1664;
    dump_bytes(style, "DistCalData", &record.c3, up_to_first_temperature);
    // The raw flag is tested in the condition because this loop calls the dump directly, not
    // through dump_bytes. The arrays are named by distance alone, without the camera.
    for (int chart = 0; chart < 5 && style.raw; ++chart) {
        std::snprintf(text, sizeof text, "unsigned char Chart%d", distortionChartDistances[chart]);
        CStyleByteMapDump(style.print, &record.c3.charts[chart], sizeof(sDistortionChartC3), text);
    }
}

} // namespace

// Accepts null for a camera pair without calibration: the text then says so, but a raw dump still
// follows, with the bytes of the empty record. That keeps the array in the output at its usual
// size.
void ShowExtBaseData(const DumpStyle& style, const sExtBaseCalData* record) {
    // Static, so that its bytes outlive no call but need no building on each one; as a constant
    // with empty braces it is zero throughout.
    static constexpr sExtBaseCalData none = {};
    if (record == nullptr) {
        style.print("No extrinsic calibration data.\n");
    } else {
        style.print("Extrinsic calibration data(ver %04x):\n", record->version);
        print_fields(style.print, pair_labels, record, deep);
    }
    dump_bytes(style, "ExtrinsicCalData", (record ? record : &none)->bytes, sizeof(sExtSinglePair));
}

void ShowDistortionData(const DumpStyle& style, const sDistortionCalData& record, bool posture) {
    // The printed number counts layouts, not revisions: DISTORTION_V5 appears as V3. Any version
    // but V5 and V2 is shown as V1.
    const int layout = record.version == DISTORTION_V5   ? 3
                       : record.version == DISTORTION_V2 ? 2
                                                         : 1;
    style.print("Y76 V%d - %s Distortion Calibrateion Data:\n", layout, camera_name(style));
    const char* const prefix = style.wide ? "wide_" : "tele_";
    if (posture)
        style.print("       %sdual_info_CalibrationPosture = 0x%02x\n", prefix,
                    record.dual_info_CalibrationPosture);
    print_fields(style.print, lens_labels, &record, shallow, prefix);
    print_fields(style.print, model_labels, &record, shallow, prefix);
    // Only distortion_v5 has the table that fills these fields, so for other versions they would
    // show nothing read from the block.
    if (record.version == DISTORTION_V5)
        print_fields(style.print, temperature_labels, &record, shallow, prefix);
    show_charts(style, record, prefix, chart_labels);
}

void ShowY37ExtBaseData(const DumpStyle& style, const sExtBaseCalData& record) {
    style.print("%s ExtBase:\n", camera_name(style));
    // The two tables differ in length and so in type. Making one a span gives both branches a
    // common type, to which the other converts.
    print_fields(style.print,
                 style.wide ? std::span<const Label>(y37_wide_labels) : y37_tele_labels, &record,
                 deep);
    // The dump covers the whole sExtY37 for either camera, though the wide listing above it shows
    // only three fields.
    dump_bytes(style, "ExtrinsicCalData", record.bytes, sizeof(sExtY37));
}

// Unlike the other listing, this one puts no camera prefix before the field names, so only the
// heading tells wide from tele.
void ShowY37DistortionData(const DumpStyle& style, const sDistortionCalData& record) {
    style.print("Y37V1 - %s Distortion Calibrateion Data:\n", camera_name(style));
    print_fields(style.print, lens_labels, &record, deep);
    print_fields(style.print, y37_model_labels, &record, deep);
    show_charts(style, record, "", y37_chart_labels);
}

} // namespace nvm
