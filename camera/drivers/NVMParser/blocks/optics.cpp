#include "camera/drivers/NVMParser/blocks/optics.h"

namespace nvm {

namespace {

constexpr Row distortion_head[] = {
    {2, f16, DISTORTION(c3.error_reprojection_mean).run(2)},
    {6, f32, DISTORTION(c3.efl)},
    {10, f24, DISTORTION(c3.radius)},
    {13, f24, DISTORTION(c3.dis_oc_x).run(2)},
    {19, f24, DISTORTION(c3.oc_x).run(2)},
};

constexpr Row body_v1[] = {
    {25, f64, DISTORTION(c3.base_approx_coef).first(7)},
    {81, f64, DISTORTION(c3.dynamic_approx_coef).first(7)},
    {137, f64, DISTORTION(c3.base_approx_inverse_coef).first(7)},
    {193, f64, DISTORTION(c3.dynamic_approx_inverse_coef).first(7)},
    {409, f32, DISTORTION(c3.aps_model_linear_m).run(2)},
};
constexpr ChartRow chart_v1[] = {
    {{249, f24, CHART(mag_oc_x).run(2)}, 6},
    {{279, f32, CHART(focus_pfl)}, 20},
    {{379, f24, CHART(focus_pfl_zestimate[2])}, 3},
    {{394, f24, CHART(focus_sensor_temp[2])}, 3},
};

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

} // namespace

const DistortionLayout distortion_v1 = {DISTORTION_V1, {distortion_head, body_v1}, chart_v1, 5};
const DistortionLayout distortion_v2 = {DISTORTION_V2, {distortion_head, body_v2}, chart_v2, 4};
const DistortionLayout distortion_v5 = {
    DISTORTION_V5, {distortion_head, body_v2, lens_temperature_v5}, chart_v2, 4};

std::size_t DistortionLayout::length() const {
    std::size_t end = 0;
    for (const Layout part : parts)
        end = std::max(end, nvm::length(part));
    for (const ChartRow& each : chart)
        end = std::max(end, nvm::length({&each.row, 1}) + (charts - 1) * each.step);
    return end;
}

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
        const unsigned slot = index + 1 == layout.charts ? 4 : index;
        ParseDistChartData(layout.chart, block, record.c3.charts[slot], index);
    }
    record.calSensorTemp = record.c3.charts[2].focus_sensor_temp[2];
}

void read_focus_from_distortion(Bytes block, sApsCalData& record) {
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
    record.AFCalZPos[3] = record.AFCalZPos[2];
    record.focusOffsetOverride = single(f32, block, 401);
}

} // namespace nvm
