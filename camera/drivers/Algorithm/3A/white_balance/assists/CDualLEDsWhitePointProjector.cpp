/*
 * Estimates the white of a flash-lit picture by moving the ambient white towards the nearest
 * colour the flash can give. ParamInit picks a configuration and fixes the ellipse from the LEDs'
 * ratio; it has to succeed before WhitePointProject, which reads that state without changing it. A
 * projection turns the ambient gains into xy, finds the point on or in the ellipse, and weighs it
 * by its distance and by the ambient share of the light. The mix is made in xy and only then
 * turned back into gains.
 */
#include "camera/drivers/Algorithm/3A/white_balance/assists/CDualLEDsWhitePointProjector.h"

#include "camera/drivers/Algorithm/3A/white_balance/placeholders.h"

#include <numeric>

using namespace awb;

namespace {

// Null marks a type without a configuration, such as 4, and makes ParamInit return false.
const sDualLEDsWhitePointProjectionConfig*
config_of_flash(eFlashLEDType type, const sDualLEDsWhitePointProjectionConfig& custom) {
    switch (u32{type}) {
    case 0:
    case 1:
        return &ledWhitePointProjectionConfigClassic;
    case 2:
        return &ledWhitePointProjectionConfigDeepRed;
    case 3:
        return &ledWhitePointProjectionConfigW43DualFlash;
    case 6:
        return &ledWhitePointProjectionConfigDisplay;
    case 7:
        return &ledWhitePointProjectionConfigW867;
    case 9:
    case 10:
    case 11:
        return &custom;
    default:
        return nullptr;
    }
}

float squared_distance(Point a, Point b) {
    return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

// The ends must differ, as their distance divides. Clamping keeps the point on the edge: from (0,
// 0) to (2, 0), the point (3, 1) gives 6 / 4, cut to 1, hence (2, 0).
Point nearest_on_edge(Point to, Point a, Point b) {
    const float along = (to.x - a.x) * (b.x - a.x) + (to.y - a.y) * (b.y - a.y);
    return mix(a, b, unit(along / squared_distance(a, b)));
}

/// On the figure of twelve sides that is inscribed in an ellipse around the origin.
Point nearest_on_dodecagon(Point to, float axisA, float axisB) {
    constexpr float root = 0.8660254f;
    // From 180 degrees on, in steps of 30.
    static constexpr float cosine[] = {-1, -root, -0.5f, 0, 0.5f,  root,
                                       1,  root,  0.5f,  0, -0.5f, -root};
    const auto vertex = [=](std::size_t i) {
        // Nine steps further on, the cosine table yields the sine: vertex 3, at 270 degrees, takes
        // entry 0, which is -1. The axes run from end to end, hence the halves.
        return Point{axisA / 2 * cosine[i % 12], axisB / 2 * cosine[(i + 9) % 12]};
    };
    Point best = nearest_on_edge(to, vertex(0), vertex(1));
    for (std::size_t i = 1; i < 12; ++i) {
        // For the last edge, vertex 12 wraps round to vertex 0 and closes the figure.
        const Point it = nearest_on_edge(to, vertex(i), vertex(i + 1));
        if (squared_distance(it, to) < squared_distance(best, to)) best = it;
    }
    return best;
}

} // namespace

void sDualLEDsWhitePointProjectionConfig::Load(
    const sCIspCmdVemraChAWBFlashProjectionConfigSetEntry& entry) {
    // Fixed point with 16 fractional bits: 32768 becomes 0.5. The curves below have 14, so there
    // 16384 is 1.
    const auto real = [](s32 value) { return float(value) / 65536; };
    std::ranges::transform(entry.rgbToXYZ, rgbToXYZ.begin(), real);
    std::ranges::transform(entry.xyzToRGB, xyzToRGB.begin(), real);
    for (std::size_t i = 0; i < 6; ++i) {
        std::ranges::transform(entry.ccmModel[i], ccmModel[i], real);
        // The entry stores the polynomials by term first, the configuration by value first, so the
        // indices swap.
        for (std::size_t term = 0; term < 6; ++term)
            ellipsePoly[i][term] = real(entry.ellipsePoly[term][i]);
    }
    const auto* from = entry.curves;
    for (Curve* const curve : {&luxRatioCurve, &distanceCurve, &exponentCurve, &ratioCurve}) {
        // The curves have three nodes, so a larger count must not write past them.
        const int count = std::min<int>(from->count, 3);
        for (int i = 0; i < count; ++i)
            curve->nodes[std::size_t(i)] = {from->a[i] / 16384.f, from->b[i] / 16384.f};
        ++from;
    }
    useLuxRange = entry.useLuxRange != 0;
    blendCCM = entry.blendCCM != 0;
}

CDualLEDsWhitePointProjector::CDualLEDsWhitePointProjector()
    : config(&ledWhitePointProjectionConfigDeepRed) {}

bool CDualLEDsWhitePointProjector::ParamInit(float weight, float ratio, eFlashLEDType type,
                                             const sPerModuleLEDCalibData& calib,
                                             const sDualLEDsWhitePointProjectionConfig& custom) {
    const auto* const chosen = config_of_flash(type, custom);
    // Leaves before any member changes, so the earlier ellipse stays in force.
    if (chosen == nullptr) return false;
    config = chosen;
    ledRatio = ratio;
    flashWeight = weight;

    const float share = std::min(ledRatio, 1.f);
    const auto* polynomial = config->ellipsePoly;
    // The order has to match the rows of `ellipsePoly`. Each row is summed by Horner's rule: final
    // factors of 2 and 1 after four zeros give 2 at a share of 0.5.
    for (float* const value : {&wpCenterX, &wpCenterY, &wpAxisA, &wpAxisB, &wpCos, &wpSin}) {
        *value = std::accumulate(*polynomial, *polynomial + 6, 0.f,
                                 [=](float sum, float factor) { return sum * share + factor; });
        ++polynomial;
    }
    if (!calib.valid) return true;

    // LEDs that have been measured leave less doubt.
    const Point first = chromaticity(transformed(config->rgbToXYZ, {calib.WW_RG, 1, calib.WW_BG}));
    const Point second = chromaticity(transformed(config->rgbToXYZ, {calib.CW_RG, 1, calib.CW_BG}));
    wpCenterX = mix(first.x, second.x, share);
    wpCenterY = mix(first.y, second.y, share);
    // Only centre and size are replaced; the tilt still comes from the polynomials. The floor
    // keeps the ellipse from vanishing: an axis of 0.06 shrinks to 0.015, one of 0.02 stops at
    // 0.01.
    wpAxisA = std::max(wpAxisA / 4, 0.01f);
    wpAxisB = std::max(wpAxisB / 4, 0.01f);
    return true;
}

Point CDualLEDsWhitePointProjector::OntoEllipse(Point xy) const {
    const float dx = xy.x - wpCenterX, dy = xy.y - wpCenterY;
    // Turns the offset into the ellipse's own axes; the return turns it back with the signs of the
    // sine reversed, which holds only while cosine and sine belong to one angle.
    Point it = {wpCos * dx - wpSin * dy, wpSin * dx + wpCos * dy};
    // The 4 makes up for full axes instead of half ones. With axes of 0.04 and 0.02, (0.03, 0)
    // gives 2.25 and moves to (0.02, 0); a point inside stays where it is.
    if (4 * squared_distance({it.x / wpAxisA, it.y / wpAxisB}, {}) > 1)
        it = nearest_on_dodecagon(it, wpAxisA, wpAxisB);
    return {wpCenterX + wpCos * it.x + wpSin * it.y, wpCenterY - wpSin * it.x + wpCos * it.y};
}

float CDualLEDsWhitePointProjector::AmbientShare(LuxLevels ambient, LuxLevels scene) const {
    const auto share = [](float part, u16 without, u16 with) {
        // Dividing by the larger level keeps the share of the mean at 1 or less even if the scene
        // got darker: 20 against 80 gives 0.25, 80 against 20 gives 1.
        return part / std::max<u16>({without, with, 1});
    };
    const float mean = share(std::max<u16>(ambient.mean, 1), ambient.mean, scene.mean);
    if (!config->useLuxRange) return mean;

    const float high = ambient.high == 0 ? 0.2f : ambient.high == 1 ? 0.4f : ambient.high;
    return std::min({mean, share(std::max<u16>(ambient.low, 1), ambient.low, scene.low),
                     share(high, ambient.high, scene.high)});
}

Matrix CDualLEDsWhitePointProjector::FlashCCM(Point xy) const {
    const auto divisor = [](float value) { return value == 0 ? 1 : value; };
    float e[6];
    std::ranges::transform(config->ccmModel, e, [&](const float(&k)[5]) {
        return k[0] + k[1] / divisor(xy.x) + k[2] * xy.x + k[3] / divisor(xy.y) + k[4] * xy.y;
    });
    // Each row adds up to 1, so equal red, green and blue stay equal. The entry worked out from
    // the others is the last, the middle and the first in turn.
    return {e[0], e[1], 1 - e[0] - e[1], e[2], 1 - e[2] - e[3], e[3], 1 - e[4] - e[5], e[4], e[5]};
}

FlashWhite CDualLEDsWhitePointProjector::WhitePointProject(LuxLevels ambient, LuxLevels scene,
                                                           Gains ambientGains, Matrix& ccm) const {
    // Gains are the inverse of the white's colour relative to green, so neither may be 0.
    const Rgb ambientXYZ =
        transformed(config->rgbToXYZ, {1 / ambientGains.red, 1, 1 / ambientGains.blue});
    const Point ambientXY = chromaticity(ambientXYZ), flashXY = OntoEllipse(ambientXY);

    const float share = AmbientShare(ambient, scene);
    const float nearness = unit(config->distanceCurve(squared_distance(ambientXY, flashXY)));
    // With a flash weight of 1, a nearness of 0.25, an exponent of 0.5 and a light factor of 0.8,
    // this is 0.5 * 0.8 = 0.4.
    const float weight = flashWeight * power(nearness, unit(config->exponentCurve(share))) *
                         unit(config->luxRatioCurve(share));

    if (config->blendCCM)
        std::ranges::transform(ccm, FlashCCM(flashXY), ccm.begin(), [=](float own, float flash) {
            // At least 60 percent of the caller's matrix remains, however strong the flash; the
            // white point below uses the full weight.
            return mix(own, flash, std::min(weight, 0.4f));
        });

    const auto gains = [&](Point xy) {
        const Rgb white = transformed(config->xyzToRGB, tristimulus(xy, ambientXYZ.g));
        return Gains{white.g / white.r, white.g / white.b};
    };
    return {gains(mix(ambientXY, flashXY, weight)), gains(flashXY), weight};
}
