/*
 * Brings calibration records of several layouts into one model and computes from it how far each
 * radius of an image has to be shifted. The record's version picks the layout, and from then on
 * the layouts no longer matter. The table is filled by evaluating the model's polynomial at evenly
 * spaced radii, whose spacing is chosen beforehand from the image's half diagonal. Nothing is kept
 * between calls.
 */
#include "camera/drivers/Distortion/lens_model.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

/// Reads a polynomial in the record, whose numbers needn't be aligned.
template <typename Term, std::size_t count>
std::array<float, 8> terms(const void* from) {
    std::array<Term, count> all;
    std::memcpy(all.data(), from, sizeof(all));
    // Zeroed first, because a shorter polynomial is aligned to the end: with seven terms the copy
    // starts at index 1.
    std::array<float, 8> result = {};
    // One with seven terms has none of order 0.
    std::ranges::transform(all, result.end() - count,
                           [](Term term) { return static_cast<float>(term); });
    return result;
}

} // namespace

std::optional<LensModel> lens_model_of(const sDistortionCalData& it) {
    const auto pair = [](auto x, auto y) {
        return std::array{static_cast<float>(x), static_cast<float>(y)};
    };
    const auto model = [&](const auto& lens, std::array<float, 2> oc, std::array<float, 2> dis,
                           const auto& base, const auto& slope, double pixel) {
        return LensModel{lens.efl, lens.radius, {oc[0], oc[1]}, {dis[0], dis[1]},
                         base,     slope,       pixel};
    };
    switch (it.version) {
    // A range of version numbers, so any number between these two is read with the c3 layout as
    // well.
    case DISTORTION_SENSOR_C3 ... DISTORTION_V5:
        return model(it.c3, pair(it.c3.oc_x, it.c3.oc_y), pair(it.c3.dis_oc_x, it.c3.dis_oc_y),
                     terms<double, 7>(it.c3.base_approx_inverse_coef),
                     terms<double, 7>(it.c3.dynamic_approx_inverse_coef), it.c3.pixSize_um);
    case DISTORTION_H2:
        return model(it.h2, pair(it.h2.oc_X, it.h2.oc_Y), pair(it.h2.dis_OC_X, it.h2.dis_OC_Y),
                     terms<double, 8>(it.h2.baseInverseCoef),
                     terms<double, 8>(it.h2.dynInverseCoef), it.h2.pixelSize);
    case DISTORTION_SENSOR_C4:
        // Its pixels' size stands where the other layout has it.
        return model(it.c4, pair(it.c4.oc_x, it.c4.oc_y), pair(it.c4.dis_oc_x, it.c4.dis_oc_y),
                     terms<float, 8>(it.c4.base_inverse), terms<float, 8>(it.c4.dynamic_inverse),
                     it.c3.pixSize_um);
    default:
        return {};
    }
}

std::int32_t LensModel::image_distance() const {
    constexpr double metre = 1000;
    // The thin lens equation with the object 1000 mm away. A focal length of 6 mm gives 6000 / 994
    // = 6.036 mm, which is about 1,545,000 in the result's unit.
    return arch::saturate<std::int32_t>(focalLength * metre / (metre - focalLength) * 256000);
}

float LensModel::distortion(float millimetres, std::int32_t imageDistance) const {
    const float distance = static_cast<float>(imageDistance) / 256000,
                q = millimetres * millimetres;
    float sum = 0;
    // Horner's scheme from the highest power down. Each coefficient is itself linear in the image
    // distance, so focusing changes the whole curve.
    for (std::size_t i = base.size(); i-- > 0;)
        sum = sum * q + slope[i] * distance + base[i];
    return sum;
}

float gdc_step(float halfDiagonal) {
    // The 256 entries span 255 steps, so the step is 4, 8 or 16 pixels. An image of 1440 x 1080
    // has a half diagonal of 900 and gets 4.
    for (const float reach : {1020.0f, 2040.0f, 4080.0f})
        if (halfDiagonal <= reach) return reach / (gdc_entries - 1);
    return 0;
}

void gdc_table(const LensModel& lens, const GdcScale& image, std::int32_t imageDistance,
               std::span<std::int16_t, gdc_entries> table) {
    // The nearer of the sensor's edge and the lens's, in image pixels. With a scale of 2.8 and
    // pixels of 0.001 mm, a maxRadius of 2520 gives 900 and a lens radius of 4 mm gives 1428, so
    // 900 counts.
    const float last = std::min(std::trunc(image.maxRadius / image.scale),
                                static_cast<float>(lens.radius) / image.pixSizeMM / image.scale);
    for (std::size_t i = 0; i < table.size(); ++i) {
        // Entries further out repeat the value at the last radius, so the polynomial isn't
        // evaluated where it was never measured.
        const float r = std::min(static_cast<float>(i) * image.step, last);
        const float d = lens.distortion(image.pixSizeMM * r * image.scale, imageDistance);
        // At r = 400 a distortion of -1 per cent gives 400 * (1 / 0.99 - 1) = 4.04 pixels, stored
        // as 1034. The 16 bits reach just short of 128 pixels.
        table[i] = arch::saturate<std::int16_t>(std::round(r * (1 / (d / 100 + 1) - 1) * 256));
    }
}
