/*
 * Builds the description of a camera module from the optics measured for its position, and the
 * memory image from that. measured_module fills in identity, colours and shading, and for the rear
 * cameras also focus, distortion and the focus pixels' tables. measured_image then hands it to
 * front_image, or through rear_image to image_with_header. The overload that takes a lens module
 * also asks for the blocks of the focus sensor and the stabiliser, which the plain one leaves at
 * revision 0 and so out of the image.
 */
#include "chip/devices/calibration/measured.h"

#include <string_view>

namespace chip::calibration {

namespace {

constexpr double illuminant_a = 2856, daylight = 5000;
constexpr float rear_aspect = 0.75f, front_aspect = 2340 / 3856.0f;

constexpr float rear_columns[] = {0.01f, 0.04f, 0.12f, 0.2f, 0.28f, 0.36f, 0.43f, 0.5f,
                                  0.57f, 0.64f, 0.72f, 0.8f, 0.88f, 0.96f, 0.99f};
constexpr float rear_rows[] = {0.01f, 0.05f, 0.17f, 0.28f, 0.4f, 0.5f,
                               0.6f,  0.72f, 0.83f, 0.95f, 0.99f};

// Places from 0.01 to 0.99 at equal steps: of 13, the seventh is 0.5. The count must be at least
// 2, as it is divided by one less.
template <std::size_t count>
constexpr auto evenly = [] {
    std::array<float, count> places;
    for (std::size_t i = 0; i < count; ++i)
        places[i] = 0.01f + 0.98f * static_cast<float>(i) / (count - 1);
    return places;
}();

/// Sixteen characters and their check character, as numbers to the base 34.
std::array<std::uint32_t, 3> serial_number(std::string_view text) {
    constexpr std::string_view digits = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
    std::array<std::uint32_t, 3> groups = {};
    std::uint32_t sum = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto digit = static_cast<std::uint32_t>(digits.find(text[i]));
        // Six characters, then five, then five and the check character. Six digits to the base 34
        // stay below 1.55 billion, so they fit 32 bits.
        std::uint32_t& group = groups[i < 6 ? 0 : i < 11 ? 1 : 2];
        group = group * 34 + digit;
        sum += digit * (i % 2 == 1 ? 3 : 1);
    }
    // The check digit brings the weighted sum to a multiple of 34: a sum of 70 leaves 2 and gives
    // 32. The outer remainder turns 34 into 0 when nothing is left over.
    groups[2] = groups[2] * 34 + (34 - sum % 34) % 34;
    return groups;
}

Ratios grey_under(double kelvin, const Optics& optics) {
    const Rgb grey = sensor_white(kelvin) * optics.tint;
    const auto over_green = [&](float channel) {
        // 16384 stands for equal to green, so a channel at half of green gives 8192. Ratios of 4
        // and more would not fit 16 bits.
        return static_cast<std::uint16_t>(std::lround(16384 * channel / grey.g));
    };
    return {over_green(grey.r), over_green(grey.b)};
}

Shading shading_at(std::span<const float> columns, std::span<const float> rows, float aspect,
                   const Optics& optics) {
    Shading shading{
        static_cast<std::uint8_t>(columns.size()), static_cast<std::uint8_t>(rows.size()), {}};
    // Green comes twice, so the grid holds four planes one after the other, each row by row: 4 *
    // 15 * 11 = 660 bytes for a rear camera.
    for (const auto channel : {&Rgb::r, &Rgb::g, &Rgb::g, &Rgb::b})
        for (const float row : rows)
            for (const float column : columns) {
                const float x = 2 * column - 1, y = (2 * row - 1) * aspect;
                // The squared distance from the centre as a share of the corner's: 0 in the
                // middle, 1 in the corner, and about 0.96 at the outermost points, 0.99 each way.
                const Rgb left = optics.shading((x * x + y * y) / (1 + aspect * aspect));
                shading.grid.push_back(static_cast<std::uint8_t>(std::lround(255 * left.*channel)));
            }
    return shading;
}

/// A thin lens on a sensor of this many pixels across.
void measure_lens(Module& module, const Optics& optics, double pixel_microns, unsigned pixels) {
    sDistortionC3& lens = module.distortion;
    // In millimetres, half of the width: 4032 pixels of 1.22 microns give 2.46.
    const double half_width = pixels * pixel_microns / 2000;
    lens.pixSize_um = pixel_microns;
    lens.efl = half_width / optics.field;
    lens.radius = half_width * std::hypot(1, rear_aspect);
    // Per cent for each square millimetre. The optics count from the corner of the whole array.
    const double corner = std::hypot(4224, 3024) * pixel_microns / 2000;
    // Divided by the corner's square, so that multiplying by a squared radius in millimetres gives
    // the optics' distortion back at the corner.
    lens.base_approx_inverse_coef[0] = optics.distortion / (corner * corner);
    for (std::size_t i = 0; i < std::size(lens.charts); ++i) {
        // The lens equation: at 4 mm of focal length, a chart 500 mm away is sharp at 4.032 mm,
        // and the estimate below is 32 microns. It holds for charts farther off than the focal
        // length.
        const double principal = 1 / (1 / lens.efl - 1.0 / distortionChartDistances[i]);
        // The same distance goes into all five focus steps of a chart.
        for (std::size_t focus = 0; focus < 5; ++focus) {
            lens.charts[i].focus_pfl[focus] = principal;
            lens.charts[i].focus_pfl_zestimate[focus] = 1000 * (principal - lens.efl);
            lens.charts[i].focus_sensor_temp[focus] = 25;
        }
    }
}

/// A focus pixel sees half of the light, and keeps it to itself.
FocusPixelTables focus_pixels(FocusPixelTables::Pairs pairs) {
    FocusPixelTables tables{.pairs = pairs};
    for (auto& gains : tables.gains)
        gains.fill(2048);
    return tables;
}

} // namespace

Module measured_module(Position position, const Optics& optics) {
    Module module;
    module.identity = {.version = 5, .plant = 3, .build = 0x20, .config = 1, .sensor = 1};
    module.colours = {grey_under(illuminant_a, optics), grey_under(daylight, optics)};
    // The front camera is done here; its focus, distortion and focus pixels keep their initial
    // state.
    if (position == Position::front) {
        module.identity.project = 21;
        module.identity.serial = serial_number("DN8723400F3HQ1R2");
        module.shading = shading_at(evenly<13>, evenly<9>, front_aspect, optics);
        return module;
    }
    const bool wide = position == Position::wide;
    // 26 counts as a tele module for the focus sensor's block and 25 doesn't, so this number also
    // selects offsets and the order of the interaction sets there.
    module.identity.project = wide ? 25 : 26;
    module.identity.serial = serial_number(wide ? "DN8723400W1HQ1R2" : "DN8723400T2HQ1R2");
    module.shading = shading_at(rear_columns, rear_rows, rear_aspect, optics);
    module.focus.ends = rear_focus_limits;
    module.focus.peaks = {rear_focus_limits[0], rear_focus_limits[1], 0};
    module.focus_pixels =
        focus_pixels(wide ? FocusPixelTables::both_ways : FocusPixelTables::across);
    measure_lens(module, optics, wide ? 1.22 : 1.0, 4032);
    return module;
}

namespace {

// The two defaults of 0 make write_blocks leave out those blocks and their pointers.
Image rear_image(Module& module, unsigned focus_sensor = 0, unsigned stabiliser = 0) {
    return image_with_header(module, {.build = 2,
                                      .group_build = 1,
                                      .colour = 3,
                                      .colour_override = 2,
                                      .shading = 33,
                                      .focus_sensor = focus_sensor,
                                      .stabiliser = stabiliser,
                                      .distortion = 5,
                                      .extrinsic = 2});
}

} // namespace

Image measured_image(Position position, const Optics& optics) {
    // The writers change the module while rounding it, so it is a local copy made for this image
    // and dropped afterwards.
    Module module = measured_module(position, optics);
    return position == Position::front ? front_image(module) : rear_image(module);
}

Image measured_image(Position position, const Optics& optics, const LensModule& lens,
                     double codes_a_milliampere, int zero_code) {
    Module module = measured_module(position, optics, lens, codes_a_milliampere, zero_code);
    // The newest revisions that the project's readers know. The wide module's has no room for the
    // gel.
    return position == Position::wide ? rear_image(module, 7, 4) : rear_image(module, 16, 6);
}

} // namespace chip::calibration
