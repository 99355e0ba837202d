// Any scene before a plain camera app: the light, the lamps and the subjects do what they like,
// hands cover the lens, and soon afterwards all is as a person wants it.

#include "camera/test/worlds/Eye.h"
#include "chip/native/events.h"

namespace camera::test {
namespace {

struct Room {
    App& app;
    Device& device = app.device;
    chip::Scene& scene = device.system.board.scene();
    std::optional<App::Flash> flash = {}; ///< for a last photograph

    void show(float behind, chip::Surfaces before) {
        scene.surfaces = chip::subjects::wall(behind) + before;
    }
};

using chip::Numbers;
using enum chip::Range::Spread;
const chip::Range near_or_far = {0.15, 5, by_ratio}, dark_or_bright = {0.05, 0.8, by_ratio},
                  a_moment = {50, 1500, by_ratio};

constexpr float across_the_room = 4; // a flash reaches it

const chip::Event<Room> scene_events[] = {
    {"light",
     3,
     {{3, 60000, by_ratio}, {2400, 7500, by_ratio}},
     [](Room& it, Numbers n) { it.scene.light.lux = n[0], it.scene.light.kelvin = n[1]; }},
    {"mains", // none, or of 50 or 60 Hz
     1,
     {{0, 2, whole}, {0.1, 0.8}},
     [](Room& it, Numbers n) {
         it.scene.light.mains_hertz = n[0] > 0 ? 40 + 10 * n[0] : 0;
         it.scene.light.flicker = n[1];
     }},
    {"wall", 1, {near_or_far}, [](Room& it, Numbers n) { it.show(float(n[0]), {}); }},
    {"card",
     3,
     {near_or_far, dark_or_bright, {0.3, 1.2}},
     [](Room& it, Numbers n) {
         const auto size = float(n[2]);
         auto card =
             chip::subjects::textured_card(chip::Area::around(0, 0, size, size), float(n[0]));
         card[0].colour = chip::grey(float(n[1]));
         it.show(across_the_room, card);
     }},
    {"posters",
     1,
     {near_or_far},
     [](Room& it, Numbers n) { it.scene.surfaces = chip::subjects::posters(float(n[0])); }},
    {"chart",
     1,
     {near_or_far},
     [](Room& it, Numbers n) {
         it.show(across_the_room, chip::subjects::colour_chart(float(n[0])));
     }},
    {"room", 1, {}, [](Room& it, Numbers) { it.scene.surfaces = chip::subjects::room(); }},
    {"hand",
     2,
     {a_moment},
     [](Room& it, Numbers n) {
         for (const std::uint16_t camera : it.app.cameras)
             it.scene.optics[camera].covered = true;
         it.device.pass(unsigned(n[0]));
         for (const std::uint16_t camera : it.app.cameras)
             it.scene.optics[camera].covered = false;
     }},
    {"wait", 3, {a_moment}, [](Room& it, Numbers n) { it.device.pass(unsigned(n[0])); }},
    {"photograph", 1, {}, [](Room& it, Numbers) { it.app.take_photograph(); }},
    {"flash", 1, {{0, 2, whole}}, [](Room& it, Numbers n) { it.flash = App::Flash(int(n[0])); }},
    {"zoom", 1, {{1, 3}}, [](Room& it, Numbers n) { it.app.zoom(n[0]); }},
    {"film", // at 24 or 30; at other rates bands may stand still, and only a photometer sees them
     1,
     {{4, 5, whole}},
     [](Room& it, Numbers n) { it.app.film(6 * n[0]); }},
    {"stream", // a new one: binned or not, with focus by contrast or by phase
     1,
     {{0, 1, whole}, {0, 1, whole}},
     [](Room& it, Numbers n) {
         it.app.stop();
         if (it.app.cameras == std::vector<std::uint16_t>{wide}) {
             it.app.configuration = n[0] > 0 ? small_configuration : binned;
             it.app.focus = n[1] > 0 ? App::Focus::by_phase : App::Focus::by_contrast;
         }
         if (!it.app.start()) throw std::runtime_error("no stream");
     }},
};

struct AnyScene : testing::Test {
    /// The app has shown the usual scene for a while. Then the story happens, and all comes to
    /// rest.
    void judge(std::vector<std::uint16_t> cameras, std::initializer_list<const char*> usual) {
        constexpr unsigned settled = 3000; // milliseconds: the first search is over
        Device device;
        App app(device, std::move(cameras));
        device.show_the_usual();
        ASSERT_TRUE(app.start());
        device.pass(settled);
        const auto invent = [](std::mt19937& random) {
            return chip::invent_story<Room>(scene_events, random, 2 + random() % 6);
        };
        const auto live = [&](const chip::Story& story, chip::Sight& complaints) {
            Room room{app};
            chip::tell<Room>(room, scene_events, story);
            app.zoom(1);
            Eye eye(app, complaints);
            eye.look();
            if (room.flash) eye.look_at_flash(*room.flash);
        };
        EXPECT_EQ((chip::Histories{"WORLD", invent, live, true}.judge(usual)), 0u);
    }
};

TEST_F(AnyScene, OfTheWideCameraIsShownWell) {
    judge({wide}, {"card 2 0.2 1.2, hand 1200", "stream 1 0, film 5, mains 1 0.5",
                   "light 2 5000, flash 1"});
}
TEST_F(AnyScene, OfTheFrontCameraIsShownWell) {
    judge({front}, {"film 5, mains 1 0.5", "light 20 5000, flash 0"});
}
TEST_F(AnyScene, OfTheRearPairIsShownWell) { judge({wide, tele}, {"light 100 3500"}); }

} // namespace
} // namespace camera::test
