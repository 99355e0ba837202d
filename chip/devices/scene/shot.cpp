/*
 * Works out what the pixels of one sensor frame get from the scene. The constructor turns the
 * surfaces into layers, foremost first, and row_at() adds a row's aim, light and nearby layers,
 * which it keeps for neighbouring points. For a point, from_centre() and in_view() lead from the
 * frame into the view, seen() blends the layers there, and level() applies the shading; quad() and
 * raw() make codes of that. locate() goes the other way, from the view to the frame.
 */
#include "chip/devices/scene/shot.h"

#include <algorithm>

namespace chip {

namespace {

/// What a white surface gives at sensitivity 1.
constexpr double level_a_lux_second = 200.0 / 1024 / (3021 * 0.010 * 0.18);
constexpr double daylight_kelvin = 6500;

/// Within 6 % of a sine with a period of 1, and much cheaper.
float wave(float phase) {
    // Two parabolas joined at the half period: phases 0, 0.25, 0.5 and 0.75 give 0, 1, 0 and -1.
    // The mean is 0, so a texture leaves the brightness of its surface alone.
    const float t = 2 * (phase - std::floor(phase)) - 1;
    return 4 * t * (std::abs(t) - 1);
}

float crossed_waves(Shot::Point at, float period) {
    return (wave(at.x * (1 / period)) + wave(at.y * (1 / period))) / 2;
}

bool holds(const Area& area, Shot::Point at) {
    return at.x > area.left && at.x < area.right && at.y > area.top && at.y < area.bottom;
}

/// How much of a blurred point a stripe covers, by the point's distances from its two blurred ends.
float coverage(float from_start, float to_end, float per_edge) {
    // Each end rises from 0 to 1 over the blur's width. A stripe half as wide as the blur gives
    // 0.75 + 0.75 - 1 = 0.5 at its middle, so narrow things fade instead of vanishing.
    return std::max(std::min(from_start * per_edge, 1.0f) + std::min(to_end * per_edge, 1.0f) - 1,
                    0.0f);
}

/// The mean of the mains' swing over an exposure that ends at this time.
double mean_brightness(const Light& light, double end_seconds, double seconds) {
    // Without an exposure time the division below would be by zero.
    if (light.mains_hertz == 0 || seconds == 0) return 1;
    // The light swings at twice the mains' rate, hence 4 pi. At 50 Hz an exposure of 10 ms spans
    // one whole swing: the two sines cancel and the mean is 1, whenever it ends.
    const double speed = 4 * std::numbers::pi * light.mains_hertz;
    const double swing = std::sin(speed * end_seconds) - std::sin(speed * (end_seconds - seconds));
    return 1 + light.flicker * swing / (speed * seconds);
}

// Rounds to the nearest tick. Times before zero become 0, since a negative number has no defined
// conversion to an unsigned one.
std::uint64_t ticks_of(double seconds) {
    return static_cast<std::uint64_t>(std::max(seconds * ticks_a_second + 0.5, 0.0));
}

/// Light that has come off a picture's colour. Some only look at the green.
Rgb coloured(Rgb light, Rgb colour) { return light * colour; }
// With both overloads, seen() can add up either full colours or green alone.
float coloured(float green, Rgb colour) { return green * colour.g; }

float squared(float value) { return value * value; }

const Surfaces finger = {{.colour = {0.02f, 0.004f, 0.003f}, .metres = 0.01f}};

} // namespace

// The surfaces are copied into layers here, but the light, lamps, turn and pan are read from the
// scene whenever a point needs them. The scene must therefore outlive the shot, and stay unchanged
// while it is used. The initialisers follow the order of the members: `point_` needs `pitch_`,
// which needs `optics_`.
Shot::Shot(const Scene& scene, const SensorFrame& frame, float footprint)
    : scene_(scene), frame_(frame), optics_(scene.optics.at(frame.camera)),
      pitch_(2 * optics_.field / static_cast<float>(frame.array_width)),
      per_corner_squared_(4 / (squared(static_cast<float>(frame.array_width)) +
                               squared(static_cast<float>(frame.array_height)))),
      point_(footprint * pitch_ * static_cast<float>(std::max(frame.bin_x, frame.bin_y))),
      dot_pattern_(scene.dots), cosine_(std::cos(scene.roll)), sine_(std::sin(scene.roll)),
      ambient_white_(sensor_white(scene.light.kelvin)),
      daylight_white_(sensor_white(daylight_kelvin)) {
    // The lens counts as it stood while the middle row was exposed.
    const std::uint64_t middle = (frame.start + frame.end) / 2;
    // The minimum keeps the unsigned difference from wrapping when the exposure is longer than the
    // time so far.
    const std::uint64_t opened = middle - std::min(middle, ticks_of(frame.exposure.seconds));
    const double dioptres = optics_.lens != nullptr ? optics_.lens->dioptres(opened, middle) : 0;

    const FocusPixels halves = frame.focus_pixels != nullptr ? *frame.focus_pixels : FocusPixels{};

    const Surfaces& surfaces = optics_.covered ? finger : scene.surfaces;
    layers_.reserve(surfaces.size());
    // Later surfaces cover earlier ones, so going backwards puts the foremost first. seen() and
    // metres() rely on that order.
    for (auto it = surfaces.rbegin(); it != surfaces.rend(); ++it) {
        const float defocus = optics_.lens != nullptr ? optics_.defocus(it->metres, dioptres) : 0;
        // Defocus and the size of a point add up by their squares. The point's part also keeps the
        // blur above zero for a sharp surface, so `per_edge` stays finite.
        const float blur = std::hypot(defocus, point_);
        const Area& area = it->area;
        const Point aside = parallax(it->metres);
        // The reach is moved by the parallax once, so a point of the view can be compared with it
        // directly. It is half a blur larger on each side, which puts half coverage on the true
        // edge.
        layers_.push_back({
            .reach = {area.left - aside.x - blur / 2, area.top - aside.y - blur / 2,
                      area.right - aside.x + blur / 2, area.bottom - aside.y + blur / 2},
            .aside = aside,
            .per_edge = 1 / blur,
            .reflectance = sensor_colour(it->colour),
            .colour = {},
            .coarse = it->coarse * contrast_left(blur, Surface::coarse_period),
            .fine = it->fine * contrast_left(blur, Surface::fine_period),
            .lit = it->lit,
            .daylight_lux = it->daylight_lux,
            .metres = it->metres,
            .half_shift = (halves.sharp_shift * pitch_ + halves.shift_by_blur * defocus) / 2,
            .area = area,
            .picture = {},
        });
        // The pointer shares ownership of the whole photograph but points at one of its levels, so
        // the level lives as long as the layer. A blur of 0.002 on an area 0.5 wide is a detail of
        // 0.004; of 1200 pixels that is 4.8, which picks level 2.
        if (it->photograph != nullptr)
            layers_.back().picture = {it->photograph,
                                      &it->photograph->level(blur / (area.right - area.left))};
    }
}

// --- geometry -----------------------------------------------------------------------------------

/// In the array's pixels.
Shot::Point Shot::from_centre(float x, float y) const {
    // Undoes the crop and the binning, then counts from the middle: with a first pixel of 0, bins
    // of 2 and an array of 4000, place 1000 is the centre, 0.
    const auto along = [](float at, std::uint32_t first, std::uint32_t bin, std::uint32_t size) {
        return static_cast<float>(first) + at * static_cast<float>(bin) -
               static_cast<float>(size) / 2;
    };
    // Rows of the second exposure look at the same part of the array as those of the first. With a
    // height of 1000, y = 1200.5 counts as 200.5.
    const auto height = static_cast<float>(frame_.height);
    return {along(x, frame_.x, frame_.bin_x, frame_.array_width),
            along(frame_.second && y >= height ? y - height : y, frame_.y, frame_.bin_y,
                  frame_.array_height)};
}

const Exposure& Shot::row_exposure(std::int64_t row) const {
    return frame_.second && row >= frame_.height ? *frame_.second : frame_.exposure;
}

double Shot::row_end(std::int64_t row) const {
    // With a global shutter all rows end together, those of a second exposure too.
    if (frame_.has_global_shutter) return static_cast<double>(frame_.start) / ticks_a_second;
    const bool is_second = frame_.second && row >= frame_.height;
    const std::int64_t line = is_second ? row - frame_.height + frame_.second_lag : row;
    return static_cast<double>(frame_.start) / ticks_a_second +
           static_cast<double>(line) * frame_.line_seconds;
}

Shot::Aim Shot::aim_at(std::int64_t row) const {
    const double middle = row_end(row) - row_exposure(row).seconds / 2;
    Aim aim;
    if (optics_.lens != nullptr) {
        const auto [right, down] = optics_.lens->shift(ticks_of(middle));
        aim.lens = {static_cast<float>(right) / pitch_, static_cast<float>(down) / pitch_};
    }
    if (!scene_.turn) return aim;
    const Rotation turn = scene_.turn(middle);
    // The picture's right, down and ahead in the device's axes.
    const Vector3 axes[] = {y_axis * -1, x_axis * -1, z_axis * -1};
    // Each column is one of the picture's axes after the turn, measured along the axes at rest. A
    // device that hasn't turned gives the identity.
    aim.turn.emplace();
    for (int column = 0; column < 3; ++column)
        for (int line = 0; line < 3; ++line)
            aim.turn->rows[line][column] = static_cast<float>(turn(axes[column]).dot(axes[line]));
    return aim;
}

// The result is 1 in the array's corners: for 4000 by 3000 pixels, (2000, 1500) gives 6,250,000 *
// 4 / 25,000,000.
float Shot::radius_squared(Point at) const {
    return (squared(at.x) + squared(at.y)) * per_corner_squared_;
}

/// The picture is upside down on the array, so it follows the lens the other way.
Shot::Point Shot::straightened(Point at, const Aim& aim) const {
    // The lens's shift comes first because the distortion is centred on the lens. locate() undoes
    // the two in the opposite order.
    at = {at.x + aim.lens.x, at.y + aim.lens.y};
    if (optics_.distortion == 0) return at;
    const float further = optics_.straightened(radius_squared(at));
    return {at.x * further, at.y * further};
}

// The camera's place on the device is rolled with it, then divided by the distance: 0.01 to the
// side is 0.02 in the view at half a metre, and nothing at infinity.
Shot::Point Shot::parallax(float metres) const {
    const Mount& place = optics_.place;
    return {(place.x * cosine_ - place.y * sine_) / metres,
            (place.x * sine_ + place.y * cosine_) / metres};
}

// Goes from the array through the lens, the device's turn, its roll and its pan and tilt, in this
// order. locate() must mirror any change here.
Shot::Point Shot::in_view(Point at, const Aim& aim) const {
    at = straightened(at, aim);
    if (aim.turn) {
        const auto along = [&](const float(&row)[3]) {
            return (row[0] * at.x + row[1] * at.y) * pitch_ + row[2];
        };
        const auto& rows = aim.turn->rows;
        // The floor keeps rays that point sideways or backwards from dividing by zero or changing
        // sign. The factor `pitch_` turns the tangents back into array pixels, which the last step
        // expects.
        const float ahead = std::max(along(rows[2]), 0.01f) * pitch_;
        at = {along(rows[0]) / ahead, along(rows[1]) / ahead};
    }
    return {scene_.pan + (at.x * cosine_ - at.y * sine_) * pitch_,
            scene_.tilt + (at.x * sine_ + at.y * cosine_) * pitch_};
}

Shot::Point Shot::locate(float view_x, float view_y, float metres) const {
    const Point aside = parallax(metres);
    view_x -= aside.x;
    view_y -= aside.y;
    const Point first = from_centre(0, 0);
    const auto place = [&](const Aim& aim) {
        const float x = (view_x - scene_.pan) / pitch_, y = (view_y - scene_.tilt) / pitch_;
        Point at = {x * cosine_ + y * sine_, y * cosine_ - x * sine_};
        if (aim.turn) {
            const auto& m = aim.turn->rows;
            // A rotation's inverse is its transpose, so this runs down the columns where in_view()
            // runs along the rows.
            const auto back = [&](int column) {
                return (m[0][column] * at.x + m[1][column] * at.y) * pitch_ + m[2][column];
            };
            const float ahead = back(2) * pitch_;
            at = {back(0) / ahead, back(1) / ahead};
        }
        const float nearer = optics_.distorted(radius_squared(at));
        const Point on_array = {at.x * nearer - aim.lens.x, at.y * nearer - aim.lens.y};
        return Point{(on_array.x - first.x) / static_cast<float>(frame_.bin_x),
                     (on_array.y - first.y) / static_cast<float>(frame_.bin_y)};
    };
    // The row tells the time, and the time the row.
    Point at = place(aim_at(frame_.height / 2));
    // Starting from the middle row, each round aims as the row found last did. The result may lie
    // outside the frame.
    for (int i = 0; i < 4; ++i)
        at = place(aim_at(static_cast<std::int64_t>(at.y)));
    return at;
}

void Shot::find_layers(Row& row) const {
    const float middle = static_cast<float>(row.number) + 0.5f;
    const auto width = static_cast<float>(frame_.width);
    const auto height_at = [&](float x) { return in_view(from_centre(x, middle), row.aim).y; };
    // A rolled row is highest or lowest at its ends, a distorted one perhaps in the middle, so all
    // three are looked at.
    const float heights[] = {height_at(0), height_at(width / 2), height_at(width)};
    const float low = std::ranges::min(heights), high = std::ranges::max(heights);
    // A distorted row bends a little more between these.
    const float margin = pitch_ * static_cast<float>(frame_.bin_y) +
                         std::abs(optics_.distortion) / 100 * (high - low);
    const float top = low - margin, bottom = high + margin;
    row.layers.clear();
    for (const Layer& layer : layers_) {
        // Only the height is compared here; seen() checks the sides point by point.
        if (layer.reach.top >= bottom || layer.reach.bottom <= top) continue;
        // `lit` dims just the ambient light, not the daylight or the flash. At 2 metres a surface
        // gets a quarter of the flash that it would get at one.
        const Rgb light = row.ambient * layer.lit + row.daylight_a_lux * layer.daylight_lux +
                          row.flash_at_a_metre * (1 / squared(layer.metres));
        // The row gets its own copy, since the colour depends on the light of that row.
        row.layers.push_back(layer);
        row.layers.back().colour = layer.reflectance * light;
    }
}

float Shot::metres(float x, float y) const {
    const Point at = in_view(from_centre(x, y), aim_at(static_cast<std::int64_t>(y)));
    // Foremost means last in the scene's list, whatever the distances are. A surface's blurred
    // edge counts as part of it.
    for (const Layer& layer : layers_)
        if (holds(layer.reach, at)) return layer.metres;
    return 0;
}

// --- light --------------------------------------------------------------------------------------

void Shot::expose(Row& row) const {
    const Exposure& exposure = row_exposure(row.number);
    const double end = row_end(row.number);
    const double gain =
        level_a_lux_second * optics_.sensitivity * exposure.analog_gain * exposure.digital_gain;
    const auto effect = [&](Rgb white, double lux_seconds) {
        return white * optics_.tint * static_cast<float>(lux_seconds * gain);
    };

    const Light& light = scene_.light;
    row.aim = aim_at(row.number);
    row.ambient = effect(ambient_white_, light.lux * exposure.seconds *
                                             mean_brightness(light, end, exposure.seconds));
    row.daylight_a_lux = effect(daylight_white_, exposure.seconds);
    // Rows are used again for other numbers, so the sum has to start from nothing.
    row.flash_at_a_metre = {};
    const auto dose_of = [&](const Lamp* lamp) {
        const Lamp::Dose dose = lamp != nullptr
                                    ? lamp->dose(ticks_of(end - exposure.seconds), ticks_of(end))
                                    : Lamp::Dose{};
        return dose.is_infrared && !optics_.is_monochrome ? Lamp::Dose{} : dose;
    };
    for (const Lamp* const lamp : scene_.lamps) {
        const Lamp::Dose dose = dose_of(lamp);
        if (dose.lux_seconds <= 0) continue;
        row.flash_at_a_metre =
            row.flash_at_a_metre + effect(sensor_white(dose.kelvin), dose.lux_seconds);
    }
    // Lets level() leave out the costly dots when no group shines during the row.
    row.has_dots = false;
    for (std::size_t group = 0; group < row.dots_at_a_metre.size(); ++group) {
        const Lamp::Dose dose = dose_of(scene_.dots.groups[group]);
        row.dots_at_a_metre[group] = effect(sensor_white(dose.kelvin), dose.lux_seconds);
        row.has_dots |= dose.lux_seconds > 0;
    }
}

Rgb Shot::dots(const Row& row, Point on_array, float metres) const {
    // The projector turns with the camera, so the ray is needed in the device's own directions,
    // without in_view()'s roll, pan and turn.
    const Point ideal = straightened(on_array, row.aim);
    const Mount &camera = optics_.place, &projector = scene_.dots.place;
    // The distance moves the dots: a camera 0.05 to the right of the projector sees them shifted
    // by 0.1 at half a metre, but by 0.05 at one metre.
    const float x = ideal.x * pitch_ + (camera.x - projector.x) / metres;
    const float y = ideal.y * pitch_ + (camera.y - projector.y) / metres;
    Rgb sum;
    for (std::size_t group = 0; group < row.dots_at_a_metre.size(); ++group)
        if (row.dots_at_a_metre[group].g > 0)
            sum = sum + row.dots_at_a_metre[group] * (point_ > DotPattern::radius
                                                          ? DotPattern::mean_light
                                                          : dot_pattern_.light(group, x, y));
    return sum * (1 / squared(metres));
}

// Sixteen neighbouring rows fit at once; a row whose number differs by a multiple of 16 takes the
// slot, and the returned reference then shows that one. As this fills `rows_`, threads mustn't
// share a shot without a lock.
const Shot::Row& Shot::row_at(float y) {
    // Places above the frame use the light of row 0. No number is negative, so the initial -1
    // marks a slot as unfilled.
    const auto number = static_cast<std::int64_t>(std::max(y, 0.0f));
    Row& row = rows_[number % rows_.size()];
    if (row.number != number) {
        row.number = number;
        expose(row);
        find_layers(row);
    }
    return row;
}

// Blends from front to back: if the first layer covers a quarter of the point, the next one gets
// at most the other three quarters. The return type is deduced, so the definition has to come
// before level() and through_half().
inline auto Shot::seen(const Row& row, auto place, auto colour) {
    decltype(colour(row.layers[0])) sum = {};
    float uncovered = 1;
    for (const Layer& layer : row.layers) {
        const Area& reach = layer.reach;
        const Point at = place(layer);
        if (!holds(reach, at)) continue;
        const float share = coverage(at.x - reach.left, reach.right - at.x, layer.per_edge) *
                            coverage(at.y - reach.top, reach.bottom - at.y, layer.per_edge);
        // Takes the parallax back, so texture and picture stay fixed to the surface whichever
        // camera looks.
        const Point on_surface = {at.x + layer.aside.x, at.y + layer.aside.y};
        float texture = 1;
        if (layer.coarse > 0)
            texture += layer.coarse * crossed_waves(on_surface, Surface::coarse_period);
        if (layer.fine > 0) texture += layer.fine * crossed_waves(on_surface, Surface::fine_period);
        const auto light = colour(layer) * (texture * share * uncovered);
        sum = sum + (layer.picture == nullptr ? light : coloured(light, layer.paint(on_surface)));
        uncovered *= 1 - share;
        if (uncovered <= 0) break;
    }
    return sum;
}

Rgb Shot::shading(Point on_array) const {
    return optics_.shading(radius_squared(on_array), static_cast<float>(scene_.light.kelvin));
}

Rgb Shot::level(float x, float y) {
    const Row& row = row_at(y);
    const Point on_array = from_centre(x, y), at = in_view(on_array, row.aim);
    const Rgb light =
        seen(
            row, [&](const Layer&) { return at; },
            [&](const Layer& layer) {
                // Dots depend on the distance, so they are worked out for each layer and not once
                // for the point.
                if (!row.has_dots) return layer.colour;
                return layer.colour + layer.reflectance * dots(row, on_array, layer.metres);
            }) *
        shading(on_array);
    return optics_.is_monochrome ? grey(light.g) : light;
}

Shot::HalfView Shot::through_half(float x, float y, HalfPixel kind) {
    constexpr float step = 0.125f; // small against any texture, and large against rounding
    const Row& row = row_at(y);
    const Point on_array = from_centre(x, y), at = in_view(on_array, row.aim);
    const bool across = kind == HalfPixel::h0 || kind == HalfPixel::h1;
    // The picture's right or down as it lies in the view once the device is rolled, just as
    // in_view() turns it.
    const Point way = across ? Point{cosine_, sine_} : Point{-sine_, cosine_};
    const float side = kind == HalfPixel::h0 || kind == HalfPixel::v0 ? -1 : 1;
    const float left = shading(on_array).g;
    const auto green = [&](auto distance) {
        return left * seen(
                          row,
                          [&](const Layer& layer) {
                              const float moved = distance(layer);
                              return Point{at.x + way.x * moved, at.y + way.y * moved};
                          },
                          [](const Layer& layer) { return layer.colour.g; });
    };
    // Two looks an eighth of a pixel to either side give both the value and the slope: 0.50 and
    // 0.52 make a whole of 0.51 and a slope of 0.02 / 0.25 = 0.08.
    const float before = green([&](const Layer&) { return -step * pitch_; });
    const float behind = green([&](const Layer&) { return step * pitch_; });
    return {.half = green([&](const Layer& layer) { return side * layer.half_shift; }),
            .whole = (before + behind) / 2,
            .slope = (behind - before) / (2 * step)};
}

// --- pixels -------------------------------------------------------------------------------------

std::array<std::uint16_t, 4> Shot::pattern(float x, float y) const {
    if (frame_.pattern == SensorFrame::Pattern::solid) return frame_.solid;
    const auto full = static_cast<std::uint16_t>((1u << frame_.bits) - 1);
    const auto column = static_cast<std::uint32_t>(std::max(x, 0.0f));
    if (frame_.pattern == SensorFrame::Pattern::bars) {
        // White, yellow, cyan, green, magenta, red, blue, black.
        const std::uint32_t bar = std::min(column * 8 / frame_.width, 7u);
        // The bits of a bar's number switch colours off: 2 red, 4 green and 1 blue. Bar 3 has bits
        // 1 and 2, which leaves green.
        const auto unless = [&](std::uint32_t bit) -> std::uint16_t {
            return bar & bit ? 0 : full;
        };
        return {unless(2), unless(4), unless(4), unless(1)};
    }
    const std::uint32_t place = static_cast<std::uint32_t>(std::max(y, 0.0f)) << 16 | column;
    // Depends on the place alone, so each frame gets the same noise. Adding 1 keeps the first
    // pixel from giving a hash of 0.
    std::uint64_t hash = (place + 1) * 0x9e37'79b9'7f4a'7c15;
    hash = (hash ^ hash >> 29) * 0xbf58'476d'1ce4'e5b9;
    const auto part = [&](unsigned shift) {
        return static_cast<std::uint16_t>(hash >> shift & full);
    };
    // The shifts take separate bits of the hash for codes of up to 12 bits.
    return {part(4), part(20), part(36), part(48)};
}

std::array<std::uint16_t, 4> Shot::quad(float x, float y) {
    if (frame_.pattern != SensorFrame::Pattern::none) return pattern(x, y);
    // The codes above the pedestal: with 10 bits and a pedestal of 64 that is 959, so a level of
    // 0.5 is sent as 64 + 480 = 544. Levels below 0 are sent as 64, those above 1 as 1023.
    const auto range = static_cast<float>((1u << frame_.bits) - 1 - frame_.pedestal);
    const auto code = [&](float value) {
        const auto above_black =
            static_cast<unsigned>(std::clamp(value, 0.0f, 1.0f) * range + 0.5f);
        return static_cast<std::uint16_t>(frame_.pedestal + above_black);
    };
    const Rgb levels = level(x, y);
    return {code(levels.r), code(levels.g), code(levels.g), code(levels.b)};
}

std::uint16_t Shot::raw(std::uint32_t x, std::uint32_t y) {
    // Half a pixel leads from the corner to the centre. All four colours are worked out, and the
    // Bayer pattern selects one.
    const auto values = quad(static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f);
    return values[static_cast<std::size_t>(bayer_at(x, y))];
}

} // namespace chip
