/*
 * Lays out a module's optics at fixed byte offsets: the lens's distortion and how the cameras
 * stand to each other. write_distortion() and write_extrinsic() store the block's revision in byte
 * 0, then choose a layout by the header's revision and the block's own. write_y37_optics() takes
 * no revisions and works on a whole image with number codes of its own. The offsets are literal
 * and the helpers continue where others end, so a field that changes its size needs the offsets
 * behind it changed by hand.
 */
#include "chip/devices/calibration/blocks.h"

#include <utility>

namespace chip::calibration {

namespace {

void write_lens(const Sheet& block, sDistortionC3& it) {
    block.put(2, f16, it.error_reprojection_mean, it.error_reprojection_max);
    block.put(6, f32, it.efl);
    // Five values of three bytes end at 25, where both chart layouts carry on.
    block.put(10, f24, it.radius, it.dis_oc_x, it.dis_oc_y, it.oc_x, it.oc_y);
}

// The order of these pointers is the order in the block, for five charts and for four.
std::array<double*, 4> approximations(sDistortionC3& it) {
    return {it.base_approx_coef, it.dynamic_approx_coef, it.base_approx_inverse_coef,
            it.dynamic_approx_inverse_coef};
}

/// The low orders in single precision, the last three in double.
void write_split_polynomials(const Sheet& from, const std::array<double*, 4>& all,
                             std::size_t singles) {
    // A polynomial takes 40 bytes with four singles and 44 with five. Four of them reach from 25
    // to 185 or from 30 to 206, where the callers go on.
    for (std::size_t at = 0; double* const terms : all) {
        from.put(at, f32, some(terms, singles));
        from.put(at + 4 * singles, f64, some(terms, 3, singles));
        at += 4 * singles + 24;
    }
}

void write_five_charts(const Sheet& block, sDistortionC3& it) {
    // exchange() hands over the old offset and steps on by seven doubles: 25, 81, 137, 193. The
    // charts follow at 249.
    for (std::size_t at = 25; double* const terms : approximations(it))
        block.put(std::exchange(at, at + 56), f64, some(terms, 7));
    for (std::size_t i = 0; i < 5; ++i) {
        sDistortionChartC3& chart = it.charts[i];
        block.put(249 + 6 * i, f24, chart.mag_oc_x, chart.mag_oc_y);
        block.put(279 + 20 * i, f32, chart.focus_pfl);
        block.put(379 + 3 * i, f24, chart.focus_pfl_zestimate[2]);
        block.put(394 + 3 * i, f24, chart.focus_sensor_temp[2]);
    }
    block.put(409, f32, it.aps_model_linear_m, it.aps_model_linear_b);
}

void write_four_charts(const Sheet& block, sDistortionC3& it) {
    // This layout has room for four of the five charts: 0, 1, 2 and 4.
    const auto chart_of = [&](std::size_t i) -> auto& { return it.charts[i == 3 ? 4 : i]; };
    write_split_polynomials(block.from(25), approximations(it), 4);
    for (std::size_t i = 0; i < 4; ++i) {
        sDistortionChartC3& chart = chart_of(i);
        block.put(185 + 6 * i, f24, chart.mag_oc_x, chart.mag_oc_y);
        block.put(209 + 20 * i, f32, chart.focus_pfl);
        block.put(289 + 10 * i, i16, chart.focus_dac);
        // Grouped by focus position first and by chart second: position 1 of the third chart lies
        // at 345 + 8 + 4 = 357.
        for (std::size_t focus = 0; focus < 3; ++focus)
            block.put(345 + 8 * focus + 2 * i, f16, chart.focus_pfl_zestimate[focus]);
        block.put(369 + 2 * i, f16, chart.focus_sensor_temp[2]);
        block.put(377 + 4 * i, i16, chart.galdrin_b1, chart.galdrin_b2);
    }
    for (std::size_t i = 0; i < 4; ++i) {
        // These offsets are already in use above, by the sensor temperatures from 369 and the
        // galdrin values from 377, so the two meanings share their bytes.
        block.also(369 + 2 * i, f16, chart_of(i).focus_pfl_zestimate[3]);
        block.also(377 + 2 * i, f16, chart_of(i).focus_pfl_zestimate[4]);
    }
    block.put(393, f32, it.aps_model_linear_m, it.aps_model_linear_b);
}

void write_lens_temperatures(const Sheet& block, sDistortionC3& it) {
    // Starts where write_four_charts() ends and runs without gaps up to 442.
    block.put(401, f32, it.apsOpticalOffset);
    block.put(405, f24, it.lensTempEFLTempCo_um_degC, it.lensTempEFLTempCo_mA_ohm,
              it.lensTempEFLTempCo_um_ohm);
    block.put(414, f32, it.lensTempT1EFLmm);
    block.put(418, f16, it.lensTempT1Bz_mA, it.lensTempT1AFRESohm);
    block.put(422, f24, it.lensTempT1ze_um);
    block.put(425, f16, it.lensTempT1degC);
    block.put(427, f32, it.lensTempChangeEFLmm);
    block.put(431, f16, it.lensTempChangeBz_mA, it.lensTempChangeAFRESohm);
    block.put(435, f24, it.lensTempChangeze_um);
    block.put(438, f16, it.lensTempChangedegC, it.pixSize_um);
}

void write_later_distortion(const Sheet& block, Module& module, unsigned revision) {
    sDistortionH2V1& it = module.later_distortion;
    block.put(11, f32, it.efl);
    block.put(15, f24, it.radius, it.dis_OC_X, it.dis_OC_Y, it.oc_X, it.oc_Y);
    write_split_polynomials(block.from(30),
                            {it.baseCoef, it.dynCoef, it.baseInverseCoef, it.dynInverseCoef}, 5);
    block.put(206, u8, it.basePolynomialOrder, it.dynPolynomialOrder);
    block.put(222, f16, it.pflZEstimate, it.sensorTemp);
    block.put(238, f32, it.aps_model_linear_m, it.aps_model_linear_b, it.apsOpticalOffset,
              it.focusPFLChartMin, it.focusPFLChartMax);
    // The pixel size has three possible places. In revision 3 it comes right behind the two fields
    // at 433 and 435.
    block.put(revision >= 9 ? 271 : revision == 4 ? 275 : 437, f16, it.pixelSize);
    if (revision >= 9) block.put(281, f16, it.scaleFactor);
    if (revision != 3) return;
    block.put(433, u16, module.focus_sensor.ApsDistWord);
    block.put(435, f16, module.focus_sensor.ApsDistValue);
}

void write_single_pair(const Sheet& block, sExtSinglePair& it) {
    // The fields are packed: ten of three bytes fill 2 to 32, then six of two bytes reach 44.
    block.put(2, f24, it.transX, it.transY, it.transZ, it.rotX, it.rotY, it.rotZ, it.disChart400,
              it.disChart700, it.disChart1000, it.disChart2000);
    block.put(32, f16, it.errEuclideanMean, it.errParallelMean, it.errPerpendicularMean,
              it.errEuclideanMax, it.errParallelMax, it.errPerpendicularMax);
    block.put(44, f24, it.wideDEFLdt, it.teleDEFLdt);
    block.put(50, f32, it.wideTempCorrectedEFL);
    block.put(54, f16, it.wideTempCorrectedTemp);
    block.put(56, f32, it.teleTempCorrectedEFL);
    block.put(60, f16, it.teleTempCorrectedTemp, it.refTemp);
    block.put(64, f32, it.wideAPSEFL, it.teleAPSEFL, it.wideAPSOffset, it.teleAPSOffset);
}

void write_poses(const Sheet& block, Poses& it, unsigned revision) {
    // Indexed by the revision less 2, so only revisions 2 to 7 may come here. In 3, 5, 6 and 7 the
    // temperature directly follows the nine bytes of drift, as 51 + 9 = 60 and 33 + 9 = 42. In 2
    // and 4 it lies farther on.
    constexpr std::size_t reference_temperature[] = {75, 60, 48, 42, 42, 60};
    const bool has_second_pair = is_among(revision, {2, 3, 7});
    block.set(11, u8, it.model);
    // Revision 2 leaves out the first pose, yet the second keeps its place at 30.
    if (revision != 2) block.put(12, f24, it.pose[0]);
    if (has_second_pair) block.put(30, f24, it.pose[1]);
    const Sheet drift = block.from(has_second_pair ? 51 : 33);
    drift.put(0, f24, it.focal_drift);
    drift.put(3, f32, it.corrected_focal_length);
    drift.put(7, f16, it.corrected_temperature);
    block.put(reference_temperature[revision - 2], f16, it.reference_temperature);
    if (revision == 7) write_serial(block.from(62), it.serial);
}

// The base stays zero unless the caller gives one, as for the focal lengths and the radius.
constexpr Code y37(unsigned bytes, unsigned whole_bits, double base = 0) {
    return {Code::sign_and_magnitude, bytes, true, 1, base, whole_bits};
}

/// Returns where the next one begins.
std::size_t write_y37_polynomial(const Sheet& block, std::size_t at, std::span<double> terms) {
    // One code for each term by its position, so a polynomial may have eight terms at most. Seven
    // take 32 bytes and eight take 36. write_y37_optics() counts on this: 22 + 4 * 32 = 150 and
    // 350 + 4 * 36 = 494 are its next offsets.
    constexpr Code codes[] = {y37(4, 8), y37(4, 7), y37(4, 6), y37(4, 5),
                              y37(4, 2), y37(6, 1), y37(6, 1), y37(4, 7)};
    // The step adds the size of the term just written before it moves to the next code.
    for (std::size_t i = 0; i < terms.size(); at += codes[i++].bytes)
        block.put(at, codes[i], terms[i]);
    return at;
}

} // namespace

void write_distortion(const Sheet& block, Module& module, const Revisions& revisions) {
    block.set(0, u8, revisions.distortion);
    // The header must be checked first, because the same block revision means another layout under
    // a later header.
    if (revisions.header > 1) return write_later_distortion(block, module, revisions.distortion);
    write_lens(block, module.distortion);
    if (revisions.distortion == 1) return write_five_charts(block, module.distortion);
    write_four_charts(block, module.distortion);
    if (revisions.distortion == 5) write_lens_temperatures(block, module.distortion);
}

void write_extrinsic(const Sheet& block, Module& module, const Revisions& revisions) {
    block.set(0, u8, revisions.extrinsic);
    // With header revision 1, block revision 1 stores the X translation alone, and other revisions
    // store the whole pair.
    if (revisions.header > 1)
        write_poses(block, module.poses, revisions.extrinsic);
    else if (revisions.extrinsic == 1)
        block.put(2, f24, module.extrinsic.transX);
    else
        write_single_pair(block, module.extrinsic);
}

void write_y37_optics(const Sheet& image, Module& module, bool wide) {
    constexpr Code word{Code::integer, 2, true};
    // The lens and its charts share this code, so their focal lengths have the same base.
    const Code focal_length = y37(4, 1, wide ? 4.0 : 6.6);
    // This offset counts from the start of the image, not from the block at 1440.
    if (!wide) image.put(1056, y37(4, 7), module.extrinsic.transX);

    const Sheet block = image.from(1440);
    sDistortionC3& it = module.distortion;
    block.put(0, y37(4, 7), it.error_reprojection_mean, it.error_reprojection_max);
    block.put(8, focal_length, it.efl);
    block.put(12, y37(2, 1, 2.8), it.radius);
    block.put(14, y37(2, 1), it.oc_x, it.oc_y, it.dis_oc_x, it.dis_oc_y);
    std::size_t at = 22;
    // The inverses come first here, unlike in approximations().
    for (double* const terms : {it.base_inverse, it.dynamic_inverse, it.base, it.dynamic})
        at = write_y37_polynomial(block, at, some(terms, 7));
    for (std::size_t i = 0; i < 5; ++i) {
        sDistortionChartC3& chart = it.charts[i];
        block.put(150 + 4 * i, y37(2, 1), chart.mag_oc_x, chart.mag_oc_y);
        block.put(170 + 20 * i, focal_length, chart.focus_pfl);
        block.put(320 + 4 * i, y37(4, 15), chart.focus_pfl_zestimate[2]);
        block.put(340 + 2 * i, scaled(word, 1.0 / 256), chart.focus_sensor_temp[2]);
    }
    at = 350;
    for (double* const terms : {it.base_approx_inverse_coef, it.dynamic_approx_inverse_coef,
                                it.base_approx_coef, it.dynamic_approx_coef})
        at = write_y37_polynomial(block, at, some(terms, 8));
    block.put(494, scaled(word, 0x1p-22), it.aps_model_linear_m);
    block.put(496, scaled(word, 0x1p-12), it.aps_model_linear_b);
}

} // namespace chip::calibration
