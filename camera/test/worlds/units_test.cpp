// Any unit that leaves the factory is as good as any other, cold or warm, and however it is held.
//
// A story's steps are how a unit differs from the usual one: "tint 1.07 0.95, celsius -8".

#include "camera/filters/PDE/demo/depth_host.h"
#include "camera/test/worlds/Eye.h"
#include "camera/test/worlds/Unit.h"
#include "chip/native/events.h"

namespace camera::test {
namespace {

using chip::LensModule, chip::Numbers, chip::Optics, chip::Range, chip::Sight, chip::Vector3;

/// A unit in somebody's hand.
struct Held : Unit {
    // Starts as the wide camera. The steps "tele" and "front" overwrite it, so the last of them in
    // a story decides which camera is judged.
    std::uint16_t camera = wide; ///< that is looked at
    Vector3 down = chip::z_axis * -1;

    // The step "sx8750" clears the pointer, and only the wide camera is asked about it, so a story
    // that ends on another camera never floats.
    bool floats() const { return camera == wide && floating != nullptr; }
    bool holds_its_place() const { return floats() && memory.header != 0; }
    // The front camera counts as knowing it whatever the memory says. For the others a "blank" or
    // a "no-shading" step is enough to lose it.
    bool knows_shading() const { return camera == front || (memory.header && memory.shading); }
    // Changes the optics of all cameras, not only those of the one that is looked at, so it
    // doesn't matter whether "tele" comes before or after a deviation.
    void each(auto change) { std::ranges::for_each(optics, change); }
};

// A factor around one, to multiply with: about(0.07) goes from 0.93 to 1.07.
constexpr Range about(double part) { return {1 - part, 1 + part}; }
// An amount around zero, to add or to set: beside(3) goes from -3 to 3.
constexpr Range beside(double most) { return {-most, most}; }
/// White balance takes a colour that is off by more than a fifth for a wrong measurement, and
/// corrects nothing. Several tints could add up to that.
constexpr float measurable(double tint) { return float(std::clamp(tint, 0.801, 1.199)); }

// Spreads are stand-ins, but for what the firmware's own limits tell of its modules.
const chip::Event<Held> deviations[] = {
    // --- who looks, and how it is held ---
    {"tele", 2, {}, [](Held& it, Numbers) { it.camera = tele; }},
    {"front", 1, {}, [](Held& it, Numbers) { it.camera = front; }},
    {"celsius", 3, {{-10, 60}}, [](Held& it, Numbers n) { it.celsius = n[0]; }},
    {"held",
     4,
     {{-1, 1}, {0, 360}},
     [](Held& it, Numbers n) {
         // The first number is the part along z, and the level part takes what is left of a length
         // of one. "held 0 30" has a level part of 1 and gives about (0.87, 0.5, 0).
         const double level = std::sqrt(1 - n[0] * n[0]), angle = n[1] * chip::degree;
         it.down = {level * std::cos(angle), level * std::sin(angle), n[0]};
     }},

    // --- optics and pixels ---
    {"field",
     1,
     {about(0.015)},
     [](Held& it, Numbers n) { it.each([&](Optics& o) { o.field *= float(n[0]); }); }},
    {"aperture",
     1,
     {about(0.03)},
     [](Held& it, Numbers n) { it.each([&](Optics& o) { o.aperture *= float(n[0]); }); }},
    {"sensitivity",
     1,
     {about(0.08)},
     [](Held& it, Numbers n) { it.each([&](Optics& o) { o.sensitivity *= float(n[0]); }); }},
    {"tint",
     3,
     {about(0.07), about(0.07)},
     [](Held& it, Numbers n) {
         it.each([&](Optics& o) {
             // The product is clamped, not the factor, so repeated steps can't leave the range
             // either. From a tint of one, "tint 1.2 0.8" ends at 1.199 and 0.801. Green stays at
             // one as the reference.
             o.tint = {measurable(o.tint.r * n[0]), 1, measurable(o.tint.b * n[1])};
         });
     }},
    {"vignetting",
     2,
     {about(0.12), about(0.12), about(0.12), about(0.3)},
     [](Held& it, Numbers n) {
         it.each([&](Optics& o) {
             o.vignetting = o.vignetting * chip::Rgb{float(n[0]), float(n[1]), float(n[2])};
             o.red_vignetting_by_mired *= float(n[3]);
         });
     }},
    {"distortion",
     1,
     {beside(1)},
     [](Held& it, Numbers n) { it.each([&](Optics& o) { o.distortion = float(n[0]); }); }},
    {"black",
     1,
     {beside(3), beside(3), beside(3), beside(3)},
     [](Held& it, Numbers n) {
         // Sets the levels rather than adding to them, and rounds to the nearest whole one: -2.6
         // becomes -3.
         std::ranges::transform(n, it.black_level.begin(),
                                [](double level) { return std::int16_t(std::lround(level)); });
     }},

    // --- what moves the lens ---
    {"ad5843", 1, {}, [](Held& it, Numbers) { it.floating = &chip::actuators::ad5843; }},
    {"ad5842", 1, {}, [](Held& it, Numbers) { it.floating = &chip::actuators::ad5842; }},
    {"sx8750", 1, {}, [](Held& it, Numbers) { it.floating = nullptr; }},
    {"codes",
     2,
     {{320, 360, Range::whole}, {270, 330, Range::whole}},
     [](Held& it, Numbers n) {
         constexpr double usual = 300;
         it.coil.infinity_code = std::uint16_t(n[0]);
         it.coil.macro_code = std::uint16_t(n[0] + n[1]);
         // More codes between the ends mean less travel for each, so the way from infinity to
         // macro keeps its length. With n = 340 and 270 the codes are 340 and 610, and the travel
         // for a milliampere grows by 300 / 270, about 1.11.
         it.coil.micrometres_a_milliampere *= usual / n[1];
     }},
    {"infinity", 1, {beside(25)}, [](Held& it, Numbers n) { it.lens.infinity += n[0]; }},
    {"lift",
     2,
     {beside(15), about(0.12), about(0.4), about(0.4)},
     [](Held& it, Numbers n) {
         // The first term is an offset and is shifted. The others are scaled, which keeps their
         // signs.
         it.lens.lift[0] += n[0];
         for (std::size_t i = 1; i < n.size(); ++i)
             it.lens.lift[i] *= n[i];
     }},
    {"coils",
     1,
     {about(0.12), about(0.12), beside(3), beside(3)},
     [](Held& it, Numbers n) {
         for (std::size_t i = 0; i < it.lens.coils.size(); ++i)
             it.lens.coils[i].micrometres *= n[i], it.lens.coils[i].degrees += n[i + 2];
     }},
    {"sag", 1, {about(0.25)}, [](Held& it, Numbers n) { it.lens.sag *= n[0]; }},
    {"stops",
     1,
     {beside(15), beside(30), beside(10)},
     [](Held& it, Numbers n) {
         it.lens.height_stops.low += n[0], it.lens.height_stops.high += n[1];
         // One number moves both sideways stops, in opposite directions: 10 takes 20 off the room
         // between them and -10 adds 20. The height stops above move independently.
         it.lens.sideways_stops.low += n[2], it.lens.sideways_stops.high -= n[2];
     }},
    {"springs",
     1,
     {about(0.1), about(0.3)},
     [](Held& it, Numbers n) {
         for (chip::Spring& spring : it.lens.springs)
             spring.hertz *= n[0], spring.quality *= n[1];
     }},
    {"halls",
     2,
     {beside(3), about(0.15), beside(60), about(0.2), about(0.3)},
     [](Held& it, Numbers n) {
         for (LensModule::Hall& hall : it.lens.halls) {
             // Misalignment and offset are set, while the rest is multiplied. A second "halls"
             // step in a story thus replaces the former two and compounds the others.
             hall.misalignment = n[0], hall.counts *= n[1], hall.offset = n[2];
             hall.coil_field *= n[3];
             for (double& field : hall.focus_field)
                 field *= n[4];
         }
     }},
    {"focus-sensor",
     2,
     {beside(15), about(0.12), about(0.5), beside(60), beside(0.3), about(0.5), about(0.2)},
     [](Held& it, Numbers n) {
         LensModule::FocusSensor& sensor = it.lens.focus_sensor;
         sensor.height[0] += n[0], sensor.height[1] *= n[1], sensor.height[2] *= n[2];
         sensor.stray = n[3], sensor.drift = n[4], sensor.fading *= n[5];
         for (double& field : sensor.coil_field)
             field *= n[6];
     }},
    {"stray-fields",
     1,
     {about(0.4), about(0.4)},
     [](Held& it, Numbers n) {
         LensModule::FocusSensor& sensor = it.lens.focus_sensor;
         for (double& field : sensor.sideways_coil_field)
             field *= n[0];
         // Both sets of terms get the same factor, so their proportion to each other stays as it
         // was.
         for (auto* const terms : {&sensor.stabiliser, &sensor.stabiliser_at_macro})
             for (double& term : *terms)
                 term *= n[1];
     }},
    {"noise", 1, {{0.5, 1.5}}, [](Held& it, Numbers n) { it.lens.noise = n[0]; }},
    {"aged", 1, {beside(5)}, [](Held& it, Numbers n) { it.ageing = n[0]; }},

    // --- what the factory has left out of the rear modules' memories ---
    {"blank", 1, {}, [](Held& it, Numbers) { it.memory.header = 0; }},
    {"no-shading", 1, {}, [](Held& it, Numbers) { it.memory.shading = 0; }},
};

/// The mean around there, in parts of the picture.
std::array<double, 3> colour(const chip::PreviewStream::Picture& picture, double x, double y) {
    // Samples lie at -8, -4, 0, 4 and 8 pixels each way, which makes the 25 points. The place must
    // be at least 8 pixels inside the picture, since the coordinates are cast to unsigned.
    constexpr int reach = 8, step = 4, points = 25;
    std::array<double, 3> sum = {};
    for (int down = -reach; down <= reach; down += step)
        for (int right = -reach; right <= reach; right += step) {
            const auto it = picture.ycc(std::uint32_t(x * picture.width + right),
                                        std::uint32_t(y * picture.height + down));
            for (std::size_t i = 0; i < sum.size(); ++i)
                sum[i] += double(it[i]) / points;
        }
    return sum;
}

/// Where a black thing is in the middle of a bright picture, in pixels.
std::array<double, 2> dark_place(const chip::PreviewStream::Picture& picture) {
    // Only pixels below this luma count, and darker ones count more: a luma of 30 weighs 80, one
    // of 110 or above nothing. The weighted mean then follows movements smaller than a pixel.
    constexpr double bright = 110;
    double x = 0, y = 0, all = 0;
    // Only the middle half each way is searched, so that dark edges of the picture can't pull the
    // place towards them.
    for (std::uint32_t row = picture.height / 4; row < picture.height * 3 / 4; ++row)
        for (std::uint32_t column = picture.width / 4; column < picture.width * 3 / 4; ++column) {
            const auto luma = std::to_integer<int>(picture.luma[row * picture.stride + column]);
            const double dark = std::max(bright - luma, 0.0);
            x += dark * column, y += dark * row, all += dark;
        }
    // Without one dark pixel this is zero by zero, which gives no number, and Bought::expect
    // complains of that in the end.
    return {x / all, y / all};
}

// The root of the mean square less the squared mean: 1 and 3 have the mean 2 and the mean square
// 5, which gives 1. No values at all give no number, so a stream without frames is complained of
// too.
double deviation(const std::vector<double>& values) {
    double sum = 0, squares = 0;
    for (const double value : values)
        sum += value, squares += value * value;
    const double mean = sum / double(values.size());
    return std::sqrt(squares / double(values.size()) - mean * mean);
}

/// A unit that somebody has bought, and complains of.
struct Bought {
    // Keeps references to the unit and the complaints, so both must outlive it. The story must
    // have been told before, because the device is fitted from the unit here.
    Bought(const Held& held, Sight& its)
        : unit(held), complaints(its),
          device([&](chip::CameraSystem& system) { held.fit(system); }) {
        hold(held.down);
        if (held.camera == front) device.width = 976, device.height = 592; // shows all of it
    }

    // The hand and the unit's lens must agree on where down is, so both are told. The unit's own
    // field stays as the story left it.
    void hold(const Vector3& down) {
        device.hand.hold(down);
        unit.turn(device.system, down);
    }
    chip::Scene& scene() { return device.system.board.scene(); }
    double dioptres() {
        // The clock is unsigned, so the device must have run for those 10 ms already. The looks
        // let time pass before they ask.
        const std::uint64_t now = device.machine.now(), a_while = 240'000; // 10 ms
        return scene().optics[unit.camera].lens->dioptres(now - a_while, now);
    }
    void expect(const std::string& what, double seen, double right, double tolerance) {
        // Written as a negation so that a seen value that is no number counts as wrong. A
        // comparison with > would let it through. A complaint doesn't end the look.
        if (!(std::abs(seen - right) <= tolerance))
            complaints.note(what, std::to_string(seen) + " instead of " + std::to_string(right));
    }

    const Held& unit;
    Sight& complaints;
    Device device;
};

/// Near and far, under different lamps, and at last upside down.
void look_at_pictures(Bought& it) {
    constexpr unsigned to_rest = 3500, to_end = 1000, to_turn = 300; // milliseconds
    const auto show = [&](double metres, double kelvin) {
        it.scene().light = {.lux = 800, .kelvin = kelvin};
        it.scene().surfaces = chip::subjects::wall(float(metres));
    };
    App app(it.device, {it.unit.camera});
    // The scene is set before the start, so the first frames already have this wall and lamp
    // before them.
    show(1, 4000);
    it.expect("starts", app.start(), 1, 0);
    Eye eye(app, it.complaints);
    const double far = it.unit.floats() ? 2 : 0.5; // a lens that sags isn't sharp beyond
    const double near = it.unit.camera == tele ? 0.3 : 0.2;
    // Each distance comes with another lamp, so focus and white balance both have to move between
    // the two looks.
    for (const auto& [metres, kelvin] : {std::pair{near, 2856.}, {far, 6500.}}) {
        show(metres, kelvin);
        it.device.pass(to_rest);
        eye.look();
    }
    if (!it.unit.holds_its_place()) return;
    // With its focus updates suspended, the firmware can't search again after the turn. A change
    // in dioptres then tells how well the lens is held against its weight.
    it.device.camera.ask<CISP_CMD_CH_AF_UPDATE_SUSPEND>(it.unit.camera);
    it.device.pass(to_end);
    const double before = it.dioptres();
    // The opposite of how the story holds it, so the pull on the lens reverses in full, whichever
    // direction that was.
    it.hold(it.unit.down * -1);
    it.device.pass(to_turn);
    it.expect("dioptres, turned over", it.dioptres(), before, 0.3);
}

/// They are as bright as the middle, and have its colour.
void look_at_corners(Bought& it) {
    if (!it.unit.knows_shading()) return;
    constexpr double rim = 0.03;
    constexpr unsigned to_rest = 2000;
    App app(it.device, {it.unit.camera});
    app.configuration = 0; // shows the whole sensor
    it.scene().surfaces = chip::subjects::grey_card(3);
    std::array<double, 3> middle = {}, corners[4] = {};
    // The handler overwrites the measurements with every frame, so what is judged below is the
    // last frame after the rest. It refers to local arrays, and must be taken away before they go.
    it.device.on_frame = [&](std::uint16_t, const Device::Frame& frame) {
        middle = colour(*frame.picture, 0.5, 0.5);
        for (unsigned i = 0; i < std::size(corners); ++i)
            corners[i] =
                colour(*frame.picture, i % 2 != 0 ? 1 - rim : rim, i / 2 != 0 ? 1 - rim : rim);
    };
    it.expect("starts", app.start(), 1, 0);
    for (const double kelvin : {2856., 6500.}) {
        it.scene().light = {.lux = 800, .kelvin = kelvin};
        it.device.pass(to_rest);
        for (unsigned i = 0; i < std::size(corners); ++i) {
            const std::string corner = " of corner " + std::to_string(i);
            // Light is compared as a ratio, within a tenth of the middle's. The two colour
            // differences are subtracted instead, since they may lie anywhere around their neutral
            // value.
            it.expect("light" + corner, corners[i][0] / middle[0], 1, 0.1);
            it.expect("blue" + corner, corners[i][1] - middle[1], 0, 6);
            it.expect("red" + corner, corners[i][2] - middle[2], 0, 6);
        }
    }
    it.device.on_frame = nullptr;
}

/// A black square on white tells where the picture is.
void look_in_a_shaking_hand(Bought& it) {
    // The model's front camera looks the same way as the others, which the firmware can't know.
    if (it.unit.camera == front || (it.unit.floats() && !it.unit.holds_its_place())) return;
    constexpr unsigned to_rest = 1500, a_few = 100, a_while = 1500;
    App app(it.device, {it.unit.camera});
    it.scene().surfaces = chip::subjects::wall(2);
    it.scene().surfaces.push_back(
        {.area = chip::Area::around(0, 0, 0.2f, 0.2f), .colour = chip::grey(0.02f), .metres = 2});
    // The wall is still the first surface, as the square was added behind it in the list. Grey at
    // 0.6 keeps it far brighter than the square at 0.02.
    it.scene().surfaces[0].colour = chip::grey(0.6f);
    it.expect("starts", app.start(), 1, 0);
    it.device.hand.shake();
    it.device.pass(to_rest);
    const auto detail = chip::Detail{150}; // a coarser picture jumps by its cells
    it.device.system.board.front_end().set_detail(detail);
    it.device.system.board.isp().set_detail(detail);
    // Lets frames made with the former detail pass before places are recorded. A change of detail
    // could otherwise look like a shake.
    it.device.pass(a_few);
    std::vector<double> places[2];
    it.device.on_frame = [&](std::uint16_t, const Device::Frame& frame) {
        const std::array<double, 2> at = dark_place(*frame.picture);
        for (unsigned i = 0; i < at.size(); ++i)
            places[i].push_back(at[i]);
    };
    it.device.pass(a_while);
    it.device.on_frame = nullptr;
    // Only the scatter of the places is judged, at most 2 pixels each way. A square that is off
    // the middle but stands still is right.
    for (unsigned i = 0; i < std::size(places); ++i)
        it.expect(i == 0 ? "shakes across" : "shakes down", deviation(places[i]), 0, 2);
}

/// Of the depths that a card's middle has, in millimetres.
unsigned median(const DepthMap& map, const DepthCard& card) {
    // A quarter of the card to each side covers its middle half, which keeps clear of the edges,
    // where depths of the card and of what is behind it meet.
    constexpr float reach = card_size / 4;
    const MapPlace first(card.x - reach, card.y - reach), last(card.x + reach, card.y + reach);
    std::vector<unsigned> all;
    for (unsigned y = first.y; y < last.y; ++y)
        for (unsigned x = first.x; x < last.x; ++x)
            all.push_back(map.at(x, y));
    std::ranges::sort(all);
    // Of an even count this is the upper of the two middle ones: 1, 2, 3 and 4 give 3. A few wrong
    // depths hardly move it, unlike a mean.
    return all[all.size() / 2];
}

/// Cards at known distances, in the dark.
void look_at_depth(Bought& it) {
    constexpr unsigned a_while = 700;
    it.scene().light.lux = 0;
    it.scene().surfaces = depth_scene();
    it.device.system.board.front_end().set_detail(chip::Detail::exact);
    chip::DepthCamera& camera = it.device.depth;
    // The lasers get the story's temperature, so "celsius" matters for depth too.
    camera.projector.lasers.surroundings = it.unit.celsius;
    std::vector<std::byte> last;
    const auto keep = [&](const auto& delivery) {
        const std::span<std::byte> map = delivery.of(camera.map_pool);
        // Copies the bytes, so the map can be judged after its delivery is over. Deliveries
        // without a pin or a map leave the one before in place.
        if (delivery.pin && !map.empty()) last.assign(map.begin(), map.end());
    };
    it.expect(
        "starts",
        camera.load_references({chip::calibration::sparse_references}) &&
            camera.configure({}, chip::DepthCamera::Maps{map_width, map_height, map_stride}) &&
            camera.start(keep) && camera.light({chip::DepthCamera::sparse}),
        1, 0);
    it.device.pass(a_while);
    // Without this the medians would read from an empty map.
    if (last.empty()) return it.complaints.note("no map", "");
    for (const DepthCard& card : depth_cards)
        it.expect("depth of " + std::to_string(card.millimetres), median(DepthMap{last}, card),
                  card.millimetres, 0.04 * card.millimetres);
}

struct AnyUnit : testing::Test {
    static void judge(void (*look)(Bought&), std::initializer_list<const char*> usual) {
        const auto invent = [](std::mt19937& random) {
            constexpr std::size_t length = 25;
            return chip::invent_story<Held>(deviations, random, length);
        };
        // The order matters: the whole story first, then the correction of the tint, and only then
        // the device that is made from the result. Each story gets a fresh unit.
        const auto live = [look](const chip::Story& story, Sight& complaints) {
            Held held;
            chip::tell<Held>(held, deviations, story);
            // A tint that nobody has measured counts as a lamp's, and there is no such lamp.
            if (held.memory.header == 0) held.each([](Optics& o) { o.tint = chip::grey(1); });
            Bought it(held, complaints);
            look(it);
        };
        EXPECT_EQ((chip::Histories{"WORLD", invent, live, true}.judge(usual)), 0u);
    }
};

// Two stories, each with a single step, whereas a comma within one string joins steps of the same
// unit.
TEST_F(AnyUnit, IsSharpAndWhite) { judge(look_at_pictures, {"tint 1.2 0.8", "blank"}); }
TEST_F(AnyUnit, IsEvenToItsCorners) {
    judge(look_at_corners, {"vignetting 1.12 0.88 1.12 1.3, celsius 50"});
}
TEST_F(AnyUnit, IsSteadyInAHand) {
    // The numbers for the halls each lie at an end of their range, and the unit is held with z
    // level.
    judge(look_in_a_shaking_hand, {"halls 3 0.85 60 1.2 0.7, held 0 30"});
}
TEST_F(AnyUnit, MeasuresDepth) { judge(look_at_depth, {"field 1.015, celsius 50"}); }

} // namespace
} // namespace camera::test
