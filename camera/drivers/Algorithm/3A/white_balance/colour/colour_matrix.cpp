/*
 * Builds the colour-correction matrix for a white point, adapts it to an output space or weakens
 * it, and joins it with gains and a lamp's white into a matrix from raw colours to XYZ. Fixed
 * matrices become floating point without a change of unit, so products still count 4096 as 1 and
 * only need rounding at the end. Lamp colours come from tables that are interpolated in mired.
 * Products apply their rightmost factor first.
 */
#include "camera/drivers/Algorithm/3A/white_balance/colour/colour_matrix.h"

#include "camera/drivers/Algorithm/3A/white_balance/placeholders.h"

namespace awb {

namespace {

// clang-format off
constexpr Matrix sRGB_to_P3D65_Transform = {0.822462f, 0.177538f, 0,
                                            0.033194f, 0.966806f, 0,
                                            0.017083f, 0.072397f, 0.910520f};
// Each row sums to 1 but for rounding, as in the matrix above, so grey stays grey in the wider
// space.
constexpr Matrix sRGB_to_Rec2020_Transform = {0.627404f, 0.329283f, 0.043313f,
                                              0.069097f, 0.919540f, 0.011362f,
                                              0.016391f, 0.088013f, 0.895595f};
constexpr Matrix XYZ_to_sRGB_Transform = { 3.24097f,  -1.537383f, -0.498611f,
                                          -0.969244f,  1.875968f,  0.041555f,
                                           0.05563f,  -0.203977f,  1.056972f};
// The rows sum to about 0.95, 1 and 1.09, the D65 white from which raw_to_xyz adapts.
constexpr Matrix sRGB_to_XYZ_Transform = {0.41238f,  0.357573f, 0.180452f,
                                          0.21262f,  0.715139f, 0.07215f,
                                          0.019343f, 0.119212f, 0.950507f};
constexpr Matrix bradfordCones = { 0.8951f,  0.2664f, -0.1614f,
                                  -0.7502f,  1.7135f,  0.0367f,
                                   0.0389f, -0.0685f,  1.0296f};
constexpr Matrix bradfordInverse = { 0.98699f, -0.14705f, 0.15996f,
                                     0.43231f,  0.51836f, 0.04929f,
                                    -0.00853f,  0.04004f, 0.96849f};
// clang-format on
constexpr Rgb whiteD65 = {0.95047f, 1, 1.08883f};

s32 ccm_entry(float value) { return std::min(rounded_away_from_zero(value), largestCCMEntry); }

// Expects at least two rows with rising mired. The search skips the first row and falls back on
// the last, so there is a row on either side; beyond the table, unit() holds the nearer end.
Point chromaticity_at(std::span<const LampColour> table, float mired) {
    const auto next = std::find_if(table.begin() + 1, table.end() - 1,
                                   [=](const LampColour& row) { return row.mired >= mired; });
    const LampColour &a = next[-1], &b = *next;
    return mix({a.x, a.y}, {b.x, b.y}, unit((mired - a.mired) / (b.mired - a.mired)));
}

} // namespace

std::optional<FixedMatrix> InterpCCMfromBases(Point white, float strength,
                                              const AWBMatrixCoefficients& coefficients) {
    // Brings the plane's 0 to 32 bins to 0 to 2 before they are squared.
    const float x = white.x / 16, y = white.y / 16;
    const float terms[] = {1, x, y, x * x, y * y, strength};
    FixedMatrix ccm;
    // The coefficients are stored column after column, the result row after row. Each set belongs
    // to one of the six terms, so there must not be more than six sets.
    for (std::size_t row = 0; row < 3; ++row) {
        float raw[3] = {};
        for (std::size_t column = 0; column < 3; ++column)
            for (std::size_t set = 0; set < coefficients.size(); ++set)
                raw[column] += coefficients[set][column * 3 + row] * terms[set];
        const float sum = raw[0] + raw[1] + raw[2];
        // Comes before the division, and also stops a row in which a coefficient or the white made
        // an entry infinite or not a number.
        if (sum == 0 || !std::isfinite(sum)) return std::nullopt;
        // A raw row of 3, -0.6 and -0.4 sums to 2 and becomes 6144, -1229 and -819, which add up
        // to 4096.
        for (std::size_t column = 0; column < 3; ++column)
            ccm[row * 3 + column] = ccm_entry(raw[column] * unityGain / sum);
    }
    return ccm;
}

FixedMatrix RGBColorSpaceConversion(eAWBColorspace colorspace, const FixedMatrix& ccm) {
    // Any space other than sRGB and P3 D65 is treated as Rec. 2020.
    if (colorspace == AWB_COLORSPACE_SRGB) return ccm;
    const Matrix& primaries =
        colorspace == AWB_COLORSPACE_P3_D65 ? sRGB_to_P3D65_Transform : sRGB_to_Rec2020_Transform;
    FixedMatrix result;
    std::ranges::transform(product(primaries, scaled(ccm, 1)), result.begin(), ccm_entry);
    return result;
}

FixedMatrix desaturated(const FixedMatrix& ccm, float factor) {
    FixedMatrix result;
    // With a factor of 0.5, a diagonal entry of 6144 becomes 5120 and one of -820 beside it -410.
    // Both matrices have rows that sum to 4096, so the blend keeps that sum but for rounding.
    std::ranges::transform(identityCCM, ccm, result.begin(), [=](s32 plain, s32 entry) {
        return saturate<s32>(mix(float(plain), float(entry), factor));
    });
    return result;
}

Matrix GetAdaptationMatrix(Rgb source, Rgb destination) {
    const Rgb from = transformed(bradfordCones, source),
              to = transformed(bradfordCones, destination);
    // A division by 0 can't spread: an infinite ratio becomes 10, and not-a-number becomes 0.
    const auto ratio = [](float a, float b) { return within(a / b, 0, 10); };
    const Rgb cones = {ratio(to.r, from.r), ratio(to.g, from.g), ratio(to.b, from.b)};
    return product(product(bradfordInverse, diagonal(cones)), bradfordCones);
}

FixedMatrix raw_to_xyz(u32 cct, Gains gains, const FixedMatrix& ccm) {
    const Rgb lamp = tristimulus(chromaticity_at(CCT2xyTable, 1e6f / float(cct)));
    const Matrix toSrgb = product(scaled(ccm, 1), diagonal({gains.red, 1, gains.blue}));
    // The matrix gives colours as seen under D65; adapting them to the lamp makes a balanced grey
    // come out as the lamp's own white.
    const Matrix toLamp = product(GetAdaptationMatrix(whiteD65, lamp), sRGB_to_XYZ_Transform);
    FixedMatrix result;
    std::ranges::transform(product(toLamp, toSrgb), result.begin(), rounded_away_from_zero);
    return result;
}

std::array<u16, 3> calculateRGBFromCCT(float cct) {
    const Point daylight = chromaticity_at(CCT2xyDaylightTable, 1e6f / std::max(cct, 1.f));
    const Rgb linear = transformed(XYZ_to_sRGB_Transform, tristimulus(daylight));
    const float largest = std::max({linear.r, linear.g, linear.b});
    const auto code = [=](float value) {
        // Scaled by the brightest channel, so that one reaches full code. A channel below 0,
        // outside what sRGB can show, counts as 0.
        return rounded<u16>(power(unit(value / largest), 0.4545f) * 65536);
    };
    return {code(linear.r), code(linear.g), code(linear.b)};
}

} // namespace awb
