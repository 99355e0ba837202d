#include "camera/drivers/Algorithm/3A/white_balance/placeholders.h"

#include "camera/drivers/Algorithm/3A/white_balance/defaults.h"

namespace awb {

/// Planck's law, seen by the CIE 1931 observer.
constexpr std::array<LampColour, 31> CCT2xyTable = {
    {{0, 0.23988f, 0.23403f},   {10, 0.24258f, 0.23802f},  {20, 0.24559f, 0.24239f},
     {30, 0.24890f, 0.24713f},  {40, 0.25252f, 0.25222f},  {50, 0.25646f, 0.25763f},
     {60, 0.26070f, 0.26333f},  {70, 0.26526f, 0.26929f},  {80, 0.27010f, 0.27546f},
     {90, 0.27523f, 0.28181f},  {100, 0.28063f, 0.28829f}, {125, 0.29519f, 0.30477f},
     {150, 0.31100f, 0.32115f}, {175, 0.32775f, 0.33691f}, {200, 0.34510f, 0.35161f},
     {225, 0.36276f, 0.36495f}, {250, 0.38044f, 0.37675f}, {275, 0.39792f, 0.38689f},
     {300, 0.41501f, 0.39535f}, {325, 0.43156f, 0.40216f}, {350, 0.44745f, 0.40740f},
     {375, 0.46261f, 0.41120f}, {400, 0.47700f, 0.41368f}, {425, 0.49059f, 0.41498f},
     {450, 0.50339f, 0.41526f}, {475, 0.51541f, 0.41465f}, {500, 0.52668f, 0.41330f},
     {525, 0.53724f, 0.41132f}, {550, 0.54714f, 0.40884f}, {575, 0.55640f, 0.40594f},
     {600, 0.56509f, 0.40272f}}};

/// The CIE's formula for daylight, also beyond its warm end at 250 mired.
constexpr std::array<LampColour, 14> CCT2xyDaylightTable = [] {
    constexpr float mireds[] = {100, 150, 175, 200, 225, 250, 275,
                                300, 325, 350, 375, 400, 450, 500};
    std::array<LampColour, 14> table = {};
    std::ranges::transform(mireds, table.begin(), [](float mired) {
        const double t = mired / 1000.0;
        const double x = 1e6 / mired > 7000 ? ((-2.0064 * t + 1.9018) * t + 0.24748) * t + 0.237040
                                            : ((-4.6070 * t + 2.9678) * t + 0.09911) * t + 0.244063;
        return LampColour{mired, float(x), float((-3 * x + 2.87) * x - 0.275)};
    });
    return table;
}();

/// The first and the last set are measured. The others are a least-squares fit: at each temperature
/// of the locus the matrix is that of the default slave camera, within 8 of 4,096.
constexpr AWBMatrixCoefficients ccm2DCoefficientDefault = {{
    {1348, 749, 278, 95, 713, -47, -622, -641, 590},
    {-3103, -1266, -232, 762, -763, 746, 2341, 2029, -514},
    {2150, -547, -280, -1277, 1608, -602, -873, -1061, 882},
    {1436, 475, 80, -478, 340, -643, -958, -815, 563},
    {-865, 175, 91, 461, -602, 290, 404, 427, -381},
    {172, 122, 49, -17, -50, -127, -154, -72, 78},
}};

/// A straight line between the two measured lights at its ends.
constexpr AWBSkinTable skin2whiteLUTDefault = [] {
    AWBSkinTable table = {};
    for (std::size_t i = 0; i < table.size(); ++i) {
        const auto between = [&](float first, float last) {
            return rounded<u16>(mix(first, last, float(i) / float(table.size() - 1)));
        };
        table[i] = {between(4145, 2650), between(4313, 5059), between(5151, 3715),
                    between(5637, 6347)};
    }
    return table;
}();

/// The first node is measured. Its difference from the ordinary polygon fades towards the last.
constexpr AWBProjectionPoints dayProjPosDefault = [] {
    AWBProjectionPoints points = {
        {{1974, 6288}, {5304, 6288}, {5304, 2605}, {3745, 2093}, {1974, 2978}}};
    for (std::size_t i = 5; i < points.size(); ++i) {
        const auto day = points[i % 5], first = projPosDefault[i % 5], own = projPosDefault[i];
        const int left = 5 - int(i / 5);
        points[i] = {s16(own.x + (day.x - first.x) * left / 5),
                     s16(own.y + (day.y - first.y) * left / 5)};
    }
    return points;
}();

namespace {

constexpr std::array<u16, 256> tabulated(const Curve& curve) {
    std::array<u16, 256> table = {};
    for (std::size_t i = 0; i < table.size(); ++i)
        table[i] = saturate<u16>(curve(float(i)) + 0.001f);
    return table;
}

/// The curves and the ellipse of equal LEDs are measured, and the ellipse serves for every ratio.
/// The matrices are the sensor's own at 5,500 K.
constexpr sDualLEDsWhitePointProjectionConfig plainLEDs = [] {
    sDualLEDsWhitePointProjectionConfig it;
    it.rgbToXYZ = {1.44152f,  0.26661f, -0.00487f, 0.57618f, 0.96369f,
                   -0.42274f, 0.09142f, -0.23042f, 1.94866f};
    it.xyzToRGB = inverse(it.rgbToXYZ);
    constexpr float ccm[] = {1.7678f, -0.6023f, -0.1509f, -0.4298f, -0.4688f, 1.4303f};
    constexpr float ellipse[] = {0.33014f, 0.35288f, 0.005519f, 0.026347f, 0.931337f, 0.388961f};
    for (std::size_t i = 0; i < 6; ++i) {
        it.ccmModel[i][0] = ccm[i];
        it.ellipsePoly[i][5] = ellipse[i];
    }
    it.luxRatioCurve = {{0.2f, 1}, {0.5f, 0.5f}, {1, 0.25f}};
    it.distanceCurve = {{0, 1}, {0.0018f, 0.5f}, {0.0036f, 0.3f}};
    it.exponentCurve = it.ratioCurve = {{0, 1}, {1, 1}, {1, 1}};
    return it;
}();

} // namespace

// Straight lines between four measured entries.
constexpr std::array<u16, 256> relativeEntropy2IIRFilterStrengthLowLux =
    tabulated({{0, 19}, {84, 64}, {115, 128}, {195, 192}});
constexpr std::array<u16, 256> relativeEntropy2IIRFilterStrengthHighLux =
    tabulated({{0, 3}, {100, 63}, {129, 128}, {196, 192}});

constexpr sDualLEDsWhitePointProjectionConfig ledWhitePointProjectionConfigClassic = plainLEDs,
                                              ledWhitePointProjectionConfigDeepRed = plainLEDs,
                                              ledWhitePointProjectionConfigW43DualFlash = plainLEDs,
                                              ledWhitePointProjectionConfigW867 = plainLEDs;

/// What differs from the plain LEDs is measured.
constexpr sDualLEDsWhitePointProjectionConfig ledWhitePointProjectionConfigDisplay = [] {
    sDualLEDsWhitePointProjectionConfig it = plainLEDs;
    it.distanceCurve = {{0, 1}, {0.0036f, 0.5f}, {0.0072f, 0.3f}};
    it.exponentCurve = {{0.2f, 0.5f}, {0.5f, 0.75f}, {1, 1}};
    it.useLuxRange = it.blendCCM = true;
    return it;
}();

} // namespace awb
