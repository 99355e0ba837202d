/*
 * Builds the subjects that a simulated camera looks at, as lists of flat surfaces, each with a
 * colour, a distance and a place in the view. A list runs from the backdrop to what lies over it,
 * so the order of its entries matters. Places are counted from the middle of the view, with y
 * growing downwards. No state is kept between calls, and chart_patch and wedge_step give a caller
 * the same places that colour_chart and room fill.
 */
#include "chip/devices/scene/scene.h"

#include <random>

namespace chip::subjects {

namespace {

constexpr unsigned chart_columns = 6, chart_rows = 4;
constexpr float chart_pitch = 0.108f, patch_size = 0.092f;

/// In 8-bit sRGB.
constexpr std::uint8_t patch_colours[chart_columns * chart_rows][3] = {
    {115, 82, 68},   {194, 150, 130}, {98, 122, 157}, {87, 108, 67},   {133, 128, 177},
    {103, 189, 170}, {214, 126, 44},  {80, 91, 166},  {193, 90, 99},   {94, 60, 108},
    {157, 188, 64},  {224, 163, 46},  {56, 61, 150},  {70, 148, 73},   {175, 54, 60},
    {231, 199, 31},  {187, 86, 149},  {8, 133, 161},  {243, 243, 243}, {200, 200, 200},
    {160, 160, 160}, {122, 122, 122}, {85, 85, 85},   {52, 52, 52},
};

// Left, top, right and bottom, so the window ends just above the middle of the view.
constexpr Area room_window = {0.12f, -0.40f, 0.56f, -0.02f};
constexpr unsigned wedge_steps = 8;
constexpr float outdoor_lux = 8000, outdoor_metres = 20;

} // namespace

Surfaces grey_card(float metres) { return {{.metres = metres}}; }

Surfaces wall(float metres) {
    return {{.colour = grey(0.2f), .metres = metres, .coarse = 0.15f, .fine = 0.15f}};
}

// Patches count from the top left, row by row. Number 14 is in column 2 and row 2, so its centre
// is at (2 - 2.5) * 0.108 = -0.054 across and (2 - 1.5) * 0.108 = 0.054 down.
Area chart_patch(unsigned number) {
    const auto centre = [](unsigned place, unsigned count) {
        return (static_cast<float>(place) - static_cast<float>(count - 1) / 2) * chart_pitch;
    };
    return Area::around(centre(number % chart_columns, chart_columns),
                        centre(number / chart_columns, chart_rows), patch_size, patch_size);
}

// The number must be below 24, since nothing checks it before the table is read.
Rgb chart_colour(unsigned number) {
    const auto& [red, green, blue] = patch_colours[number];
    return linear_colour(red, green, blue);
}

Surfaces colour_chart(float metres) {
    // The gap between patches, 0.016, is added once to the board's width and height, which leaves
    // a border of the same 0.016 around the outer patches.
    constexpr float rim = chart_pitch - patch_size;
    Surfaces chart = {
        {Area::around(0, 0, chart_columns * chart_pitch + rim, chart_rows * chart_pitch + rim),
         grey(0.03f), metres}};
    for (unsigned number = 0; number < std::size(patch_colours); ++number)
        chart.push_back({chart_patch(number), chart_colour(number), metres});
    return chart;
}

Surfaces textured_card(Area area, float metres) {
    return {{.area = area, .metres = metres, .coarse = 0.4f, .fine = 0.5f}};
}

Surfaces posters(float metres) {
    // The fixed seed makes each call return the same posters.
    std::minstd_rand random(1);
    const auto between = [&](double low, double high) {
        // The product is a double, so the division keeps its fraction.
        return static_cast<float>(low + (high - low) * random() / std::minstd_rand::max());
    };
    Surfaces wall = grey_card(metres);
    for (unsigned i = 0; i < 400; ++i)
        wall.push_back({.area = Area::around(between(-1.3, 1.3), between(-0.9, 0.9),
                                             between(0.03, 0.2), between(0.03, 0.2)),
                        .colour = grey(between(0.05, 0.6)),
                        .metres = metres});
    return wall;
}

Surfaces face_card(float x, float y, float size, float metres, bool eyes_open) {
    // Offsets and sizes are shares of the face's size. For a face of 0.05 at x = 0.2, the left eye
    // is centred on 0.2 - 0.22 * 0.05 = 0.189.
    const auto mark = [&](float across, float down, float width, float height) {
        return Surface{
            Area::around(x + across * size, y + down * size, width * size, height * size),
            grey(0.03f), metres};
    };
    const float eye_height = eyes_open ? 0.16f : 0.03f;
    return {{Area::around(x, y, size, size), {0.62f, 0.48f, 0.40f}, metres, 0, 0.1f},
            mark(-0.22f, -0.17f, 0.16f, eye_height),
            mark(0.22f, -0.17f, 0.16f, eye_height),
            mark(0, 0.25f, 0.44f, 0.08f)};
}

Surfaces photograph(std::shared_ptr<const Photograph> picture, Area area, float metres) {
    return {
        {.area = area, .colour = grey(0.8f), .metres = metres, .photograph = std::move(picture)}};
}

Area wedge_step(unsigned number) {
    // Eight steps share the window's width of 0.44, so each is 0.055 wide. They stand on its lower
    // edge, inside it.
    const float width = (room_window.right - room_window.left) / wedge_steps;
    const float left = room_window.left + static_cast<float>(number) * width;
    return {left, room_window.bottom - 0.1f, left + width, room_window.bottom};
}

Surfaces room() {
    // With lit at 0, such a surface has its brightness from its own daylight, not from the lamp in
    // the room.
    const auto outdoors = [](Area area, Rgb colour) {
        return Surface{.area = area,
                       .colour = colour,
                       .metres = outdoor_metres,
                       .lit = 0,
                       .daylight_lux = outdoor_lux};
    };
    Surfaces all =
        wall() + Surfaces{
                     // The floor, a cupboard in shadow with a book in it, and the sky.
                     {.area = {.top = 0.3f},
                      .colour = {0.20f, 0.12f, 0.06f},
                      .metres = 2,
                      .coarse = 0.3f,
                      .fine = 0.2f},
                     {{-0.6f, -0.2f, -0.2f, 0.36f}, {0.22f, 0.18f, 0.14f}, 2, 0.4f, 0.3f, 0.12f},
                     {{-0.5f, -0.1f, -0.42f, 0.06f}, {0.45f, 0.08f, 0.06f}, 2, 0, 0, 0.12f},
                     outdoors(room_window, {0.22f, 0.32f, 0.5f}),
                 };
    // Each step reflects half a stop more than the one to its left.
    float reflectance = 0.05f;
    // Two steps double the reflectance: it runs from 0.05 to 0.05 * 2^3.5 = 0.57 at the last step,
    // still below 1.
    for (unsigned step = 0; step < wedge_steps; ++step, reflectance *= std::numbers::sqrt2_v<float>)
        all.push_back(outdoors(wedge_step(step), grey(reflectance)));
    return all;
}

} // namespace chip::subjects
