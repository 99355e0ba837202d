/*
 * Decodes the distortion and extrinsic blocks into their records. Tables give each field's offset
 * and encoding; a DistortionLayout joins the tables of one revision, and ParseDistCalData runs
 * through them, first the common parts and then chart by chart. The focus readers take other
 * fields from the same distortion bytes, so their offsets must agree with the tables here. Poses
 * are also converted to one coordinate model before they are stored.
 */
#include "camera/drivers/NVMParser/blocks/optics.h"

#include "camera/drivers/NVMParser/blocks/coordinates.h"

namespace nvm {

namespace {

constexpr Row distortion_head[] = {
    {2, f16, DISTORTION(c3.error_reprojection_mean).run(2)},
    {6, f32, DISTORTION(c3.efl)},
    {10, f24, DISTORTION(c3.radius)},
    {13, f24, DISTORTION(c3.dis_oc_x).run(2)},
    {19, f24, DISTORTION(c3.oc_x).run(2)},
};

// Each polynomial has seven doubles, 56 bytes, so they start at 25, 81, 137 and 193 and end at
// 249, where the chart rows begin.
constexpr Row body_v1[] = {
    {25, f64, DISTORTION(c3.base_approx_coef).first(7)},
    {81, f64, DISTORTION(c3.dynamic_approx_coef).first(7)},
    {137, f64, DISTORTION(c3.base_approx_inverse_coef).first(7)},
    {193, f64, DISTORTION(c3.dynamic_approx_inverse_coef).first(7)},
    {409, f32, DISTORTION(c3.aps_model_linear_m).run(2)},
};
// The fields are grouped by kind, not by chart: five charts of 6 bytes from 249 end at 279, and
// five of 20 bytes end at 379.
constexpr ChartRow chart_v1[] = {
    {{249, f24, CHART(mag_oc_x).run(2)}, 6},
    {{279, f32, CHART(focus_pfl)}, 20},
    {{379, f24, CHART(focus_pfl_zestimate[2])}, 3},
    {{394, f24, CHART(focus_sensor_temp[2])}, 3},
};

// The first four terms are floats and the last three doubles, 40 bytes for each polynomial: 25,
// 65, 105, 145, and the charts from 185.
constexpr Row body_v2[] = {
    {25, f32, DISTORTION(c3.base_approx_coef).first(4)},
    {41, f64, DISTORTION(c3.base_approx_coef).slice(4, 3)},
    {65, f32, DISTORTION(c3.dynamic_approx_coef).first(4)},
    {81, f64, DISTORTION(c3.dynamic_approx_coef).slice(4, 3)},
    {105, f32, DISTORTION(c3.base_approx_inverse_coef).first(4)},
    {121, f64, DISTORTION(c3.base_approx_inverse_coef).slice(4, 3)},
    {145, f32, DISTORTION(c3.dynamic_approx_inverse_coef).first(4)},
    {161, f64, DISTORTION(c3.dynamic_approx_inverse_coef).slice(4, 3)},
    {393, f32, DISTORTION(c3.aps_model_linear_m).run(2)},
};
// The last two estimates have no bytes of their own: they overlap the two rows below them.
constexpr ChartRow chart_v2[] = {
    {{185, f24, CHART(mag_oc_x).run(2)}, 6},      {{209, f32, CHART(focus_pfl)}, 20},
    {{289, s16, CHART(focus_dac)}, 10},           {{345, f16, CHART(focus_pfl_zestimate), 8}, 2},
    {{369, f16, CHART(focus_sensor_temp[2])}, 2}, {{377, s16, CHART(galdrin_b1).run(2)}, 4},
};

// Begins at 401, where body_v2 ends, and runs to 442.
constexpr Row lens_temperature_v5[] = {
    {401, f32, DISTORTION(c3.apsOpticalOffset)},
    {405, f24, DISTORTION(c3.lensTempEFLTempCo_um_degC).run(3)},
    {414, f32, DISTORTION(c3.lensTempT1EFLmm)},
    {418, f16, DISTORTION(c3.lensTempT1Bz_mA).run(2)},
    {422, f24, DISTORTION(c3.lensTempT1ze_um)},
    {425, f16, DISTORTION(c3.lensTempT1degC)},
    {427, f32, DISTORTION(c3.lensTempChangeEFLmm)},
    {431, f16, DISTORTION(c3.lensTempChangeBz_mA).run(2)},
    {435, f24, DISTORTION(c3.lensTempChangeze_um)},
    {438, f16, DISTORTION(c3.lensTempChangedegC).run(2)},
};

// Five floats and three doubles make 44 bytes for each polynomial, so the four start at 30, 74,
// 118 and 162.
constexpr Row distortion_h2[] = {
    {11, f32, DISTORTION(h2.efl)},
    {15, f24, DISTORTION(h2.radius)},
    {18, f24, DISTORTION(h2.dis_OC_X).run(2)},
    {24, f24, DISTORTION(h2.oc_X).run(2)},
    {30, f32, DISTORTION(h2.baseCoef).first(5)},
    {50, f64, DISTORTION(h2.baseCoef).slice(5, 3)},
    {74, f32, DISTORTION(h2.dynCoef).first(5)},
    {94, f64, DISTORTION(h2.dynCoef).slice(5, 3)},
    {118, f32, DISTORTION(h2.baseInverseCoef).first(5)},
    {138, f64, DISTORTION(h2.baseInverseCoef).slice(5, 3)},
    {162, f32, DISTORTION(h2.dynInverseCoef).first(5)},
    {182, f64, DISTORTION(h2.dynInverseCoef).slice(5, 3)},
    {206, u8, DISTORTION(h2.basePolynomialOrder)},
    {214, u8, DISTORTION(h2.dynPolynomialOrder)},
    {222, f16, DISTORTION(h2.pflZEstimate)},
    {230, f16, DISTORTION(h2.sensorTemp)},
    {238, f32, DISTORTION(h2.aps_model_linear_m).run(5)},
};

} // namespace

// The third part is left empty and adds nothing to the length or the decoding.
const DistortionLayout distortion_v1 = {DISTORTION_V1, {distortion_head, body_v1}, chart_v1, 5};
const DistortionLayout distortion_v2 = {DISTORTION_V2, {distortion_head, body_v2}, chart_v2, 4};
const DistortionLayout distortion_v5 = {
    DISTORTION_V5, {distortion_head, body_v2, lens_temperature_v5}, chart_v2, 4};

std::size_t DistortionLayout::length() const {
    std::size_t end = 0;
    // The qualified name is needed, as the member function hides nvm::length here.
    for (const Layout part : parts)
        end = std::max(end, nvm::length(part));
    // A chart row ends where its last chart's field does. In revision 2 the row at 377 has 4 bytes
    // and a step of 4, so with four charts it ends at 377 + 4 + 3 * 4 = 393.
    for (const ChartRow& each : chart)
        end = std::max(end, nvm::length({&each.row, 1}) + (charts - 1) * each.step);
    return end;
}

// Here index is the chart's place in the block, which may differ from its slot in the record.
// Moving the block's start by index steps lets the row keep its offset: the focus_dac of index 2
// is read from 289 + 2 * 10 = 309.
void ParseDistChartData(std::span<const ChartRow> rows, Bytes block, sDistortionChartC3& chart,
                        unsigned index) {
    for (const ChartRow& each : rows)
        decode({&each.row, 1}, block.from(index * each.step), chart);
}

void ParseDistCalData(const DistortionLayout& layout, Bytes block, sDistortionCalData& record) {
    record.version = layout.version;
    for (const Layout part : layout.parts)
        decode(part, block, record);
    for (unsigned index = 0; index < layout.charts; ++index) {
        // The last chart goes to slot 4 whatever the count. With four charts, indexes 0 to 3 fill
        // slots 0, 1, 2 and 4, and slot 3 keeps what it held.
        const unsigned slot = index + 1 == layout.charts ? 4 : index;
        ParseDistChartData(layout.chart, block, record.c3.charts[slot], index);
    }
    // Must follow the loop, which fills slot 2 with four charts as well as with five.
    record.calSensorTemp = record.c3.charts[2].focus_sensor_temp[2];
}

void read_focus_from_distortion(Bytes block, sApsCalData& record) {
    // The third and fourth DAC values both come from 313, as one chart fills two slots. These are
    // the middle focus_dac values of chart_v2: 289 + 4 = 293 for the first chart, then 10 bytes
    // further for each.
    static constexpr Row rows[] = {
        {6, f32_q16, APS(EFL)},
        {293, u16, APS(AFCalDAC).first(3), 10},
        {313, u16, APS(AFCalDAC).slice(3, 2), 10},
        {345, f16, APS(AFCalZPos).first(4)},
        {349, f16, APS(PFL_zEstimate)},
        {351, f16, APS(AFCalZPos[4])},
        {393, f32, APS(dynamicDistortionFactor_m).run(2)},
    };
    decode(rows, block, record);
}

void read_focus_from_distortion_v5(Bytes block, sApsCalData& record) {
    read_focus_from_distortion(block, record);
    // The common reader put the last chart's value from 351 into slots 3 and 4. Slot 3 now repeats
    // the third chart's, so this must come after that call.
    record.AFCalZPos[3] = record.AFCalZPos[2];
    record.focusOffsetOverride = single(f32, block, 401);
}

void read_distortion_h2(Bytes block, std::uint8_t coordinate_model, sDistortionCalData& record) {
    record.version = DISTORTION_H2;
    decode(distortion_h2, block, record);
    sDistortionH2V1& lens = record.h2;
    // Only the two X centres change sign; the other models' values are kept as read.
    if (coordinate_model == 1) {
        lens.oc_X = -lens.oc_X;
        lens.dis_OC_X = -lens.dis_OC_X;
    }
    record.calSensorTemp = lens.sensorTemp[2];
}

void read_pose_pairs(const CObject& owner, Bytes block, const PosePairs& layout,
                     sExtBaseCalData& record) {
    constexpr std::size_t first_pair = 12, pair_length = 18;
    record.version = EXTRINSIC_DUAL_PAIR;
    sExtDualPair& pairs = record.dual;
    // The poses lie at 12 and 30, six values of 3 bytes each. A pair that the layout lacks is only
    // marked invalid, and its pose fields in the record stay untouched.
    for (unsigned pair = 0; pair < 2; ++pair) {
        pairs.pairValid[pair] = layout.has_pair[pair];
        if (!layout.has_pair[pair]) continue;
        const Bytes pose = block.from(first_pair + pair * pair_length);
        Coordinate3D translation = {f24.read(pose, 0), f24.read(pose, 3), f24.read(pose, 6)};
        Coordinate3D rotation = {f24.read(pose, 9), f24.read(pose, 12), f24.read(pose, 15)};
        // Converts both values in place, so the record must be filled after this call. Both pairs
        // share the model byte of the block.
        pairs.modelNumber =
            CoordinateConvertByModel(owner, block[coordinate_model_at], translation, rotation);
        pairs.transX[pair] = translation.x;
        pairs.transY[pair] = translation.y;
        pairs.transZ[pair] = translation.z;
        pairs.rotX[pair] = rotation.x;
        pairs.rotY[pair] = rotation.y;
        pairs.rotZ[pair] = rotation.z;
    }
    // Read even when no pair is present. In pose_pairs_h3 these terms take 9 bytes from 51, and
    // the reference temperature follows at 60.
    decode(focal_drift, block.from(layout.drift), record);
    pairs.refTemp = f16.read(block, layout.reference_temperature);
}

} // namespace nvm
