#include "camera/test/loop.h"

#include "camera/demo/Photographer.h"
#include "camera/filters/Algorithm/3A/focus/demo/Viewfinder.h"

#include <cstdio>

namespace camera::test {

namespace {

using chip::CameraSystem, demo::Viewfinder;
constexpr std::uint16_t wide = Viewfinder::wide, tele = Viewfinder::tele;

bool holds(bool condition, int line, const Viewfinder& it) {
    if (condition) return true;
    std::printf("line %d fails in frame %u, after %u searches; the lens has been at", line,
                it.frames, it.searches);
    for (const int position : it.path)
        std::printf(" %d", position);
    std::printf("\n");
    return false;
}
#define REQUIRE(condition)                                                                         \
    if (!holds(condition, __LINE__, it)) return false

bool is_sharp(const Viewfinder& it, float metres, double tolerance) {
    const double wanted = it.position_for(metres);
    if (std::abs(it.section.lensPosition - wanted) <= tolerance) return true;
    std::printf("%.1f m is sharp at %.0f, not at %d\n", double{metres}, wanted,
                it.section.lensPosition);
    return false;
}

bool one_shot(Viewfinder& it) { return it.tell<CISP_CMD_CH_AF_ONE_SHOT>() && it.await_search(); }

bool one_shots_find_the_card(CameraSystem& system, std::uint16_t channel) {
    constexpr int preset[] = {0, 32, 64, 96, 128, 160, 192, 224, 255};
    Viewfinder it(system, channel);
    REQUIRE(system.camera.start(1u << channel) && it.start());
    for (const bool predicts : {false, true}) {
        REQUIRE(it.tell<CISP_CMD_VEMRA_CH_AF_PEAK_PREDICT_ENABLE_SET>({.value = predicts}));
        for (const float metres : {0.3f, 2.0f}) {
            it.show_card(metres);
            REQUIRE(one_shot(it) && !std::ranges::search(it.path, preset).empty());
            // At the ends of the list nothing can be predicted.
            const double wanted = it.position_for(metres);
            REQUIRE(is_sharp(it, metres, predicts && wanted > 16 && wanted < 240 ? 8 : 16));
            REQUIRE(predicts || std::ranges::count(preset, it.section.lensPosition) == 1);
        }
    }
    return it.stop();
}

bool blurred_becomes_sharp(CameraSystem& system) {
    Viewfinder it(system, wide);
    it.show_card(0.3f);
    REQUIRE(system.camera.start(1 << wide) && it.start());
    REQUIRE(one_shot(it) && is_sharp(it, 0.3f, 16));
    return it.stop();
}

/// The lens trails its code by more than a frame.
bool slow_lens(CameraSystem& system) {
    system.cameras.actuator(wide).settling_factor = 5;
    return one_shots_find_the_card(system, wide);
}

bool new_one_shots(CameraSystem& system) {
    Viewfinder it(system, wide);
    REQUIRE(system.camera.start(1 << wide) && it.start());
    REQUIRE(it.tell<CISP_CMD_CH_AF_NEWCBAFSTATS_SET>({.value = {1}}) &&
            it.tell<CISP_CMD_VEMRA_CH_AF_PEAK_PREDICT_ENABLE_SET>({.value = 1}));
    for (const float metres : {0.3f, 0.15f, 1.0f, 0.3f}) {
        it.show_card(metres);
        REQUIRE(one_shot(it) && is_sharp(it, metres, 8));
    }
    // The plain search has its own positions still.
    REQUIRE(it.tell<CISP_CMD_CH_AF_NEWCBAFSTATS_SET>({.value = {0}}));
    it.show_card(0.12f);
    REQUIRE(one_shot(it) && is_sharp(it, 0.12f, 8));
    return it.stop();
}

bool focus_now(CameraSystem& system) {
    Viewfinder it(system, wide);
    it.show_card(0.3f);
    REQUIRE(system.camera.start(1 << wide) && it.start());
    REQUIRE(it.tell<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>({.value = {1}}));
    const auto milliseconds_to_start = [&](const sAFFocusNow& request) {
        const std::uint64_t start = system.board.clock().now();
        if (!it.tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>({.value = request})) return ~0ul;
        for (const unsigned end = it.frames + 200; !it.busy() && it.frames < end && it.pass(1);) {
        }
        return (system.board.clock().now() - start) / 24'000;
    };
    const std::uint64_t waited = milliseconds_to_start({.id = 1});
    REQUIRE(waited > 1500 && waited < 1700 && it.section.focusNowRequest == 1);
    REQUIRE(it.await_search() && is_sharp(it, 0.3f, 8));

    it.show_card(0.15f);
    REQUIRE(milliseconds_to_start({.lock = 1, .time = 5000, .id = 2}) < 150);
    REQUIRE(it.section.focusNowRequest == 1 && it.await_search() && it.pass(2));
    REQUIRE(it.section.focusNowRequest == 2 && is_sharp(it, 0.15f, 8) && it.pass(15));
    it.show_card(2);
    REQUIRE(!it.await_search(30) && it.searches == 2);
    return it.stop();
}

template <eAFContinuousMode mode, bool new_statistics>
bool follows_the_card(CameraSystem& system) {
    constexpr unsigned rest = 20, three_seconds = 90;
    Viewfinder it(system, wide);
    it.show_card(2);
    REQUIRE(system.camera.start(1 << wide) && it.start());
    REQUIRE(it.focus_continuously(mode, new_statistics) && it.pass(rest));
    for (const float metres : {0.3f, 2.0f}) {
        const unsigned before = it.searches;
        it.show_card(metres);
        REQUIRE(it.await_search(three_seconds) && is_sharp(it, metres, 10));
        REQUIRE(it.pass(rest) && it.searches == before + 1);
    }
    return it.stop();
}

bool rests(CameraSystem& system) {
    Viewfinder it(system, wide);
    it.show_card(0.5f);
    REQUIRE(system.camera.start(1 << wide) && it.start());
    REQUIRE(it.focus_continuously(AF_CONTINUOUS_ONE_SHOT, true));
    REQUIRE(!it.await_search(300) && it.searches == 1 && is_sharp(it, 0.5f, 8));
    return it.stop();
}

bool windows_pick_their_cards(CameraSystem& system) {
    using namespace chip;
    constexpr float near = 0.15f, far = 0.6f;
    constexpr sCIspRectNormalized left = {300, 420, 150, 160}, right = {550, 420, 150, 160};
    system.board.scene().surfaces =
        subjects::wall(10) + subjects::textured_card(Area::around(-0.2f, 0, 0.38f, 0.5f), near) +
        subjects::textured_card(Area::around(0.2f, 0, 0.38f, 0.5f), far);
    Viewfinder it(system, wide);
    REQUIRE(system.camera.start(1 << wide) && it.start());
    REQUIRE(it.tell<CISP_CMD_VEMRA_CH_AF_PEAK_PREDICT_ENABLE_SET>({.value = 1}));
    for (const std::uint16_t zoom : {0x400, 0x800}) {
        REQUIRE(zoom == 0x400 || it.tell<CISP_CMD_CH_ZOOM_FACTOR_SET>({.value = zoom}));
        for (const auto& [window, metres] : {std::pair{left, near}, {right, far}}) {
            REQUIRE(it.tell<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>({.window = window}));
            REQUIRE(it.pass(2) && one_shot(it) && is_sharp(it, metres, 8));
            for (const sRect16& told : {it.section.windows[0], it.section.focusRegions[0]})
                REQUIRE(std::abs(told.x - window.x) <= 5 && std::abs(told.y - window.y) <= 5 &&
                        std::abs(told.width - window.width) <= 5 &&
                        std::abs(told.height - window.height) <= 5);
        }
    }
    return it.stop();
}

bool both_cameras(CameraSystem& system) {
    Viewfinder it(system, wide), other(system, tele);
    // Natively a host hasn't the memory for large frames of two cameras.
    it.configuration = 8;
    it.show_card(0.5f);
    REQUIRE(system.camera.start(1 << wide | 1 << tele) && it.start() && other.start());
    for (Viewfinder* const camera : {&it, &other})
        REQUIRE(camera->tell<CISP_CMD_VEMRA_CH_AF_PEAK_PREDICT_ENABLE_SET>({.value = 1}) &&
                camera->tell<CISP_CMD_CH_AF_ONE_SHOT>());
    REQUIRE(it.pass(5) && it.busy() && other.busy());
    REQUIRE(it.await_search() && (!other.busy() || other.await_search()));
    REQUIRE(is_sharp(it, 0.5f, 8) && is_sharp(other, 0.5f, 8));
    return other.stop() && it.stop();
}

/// The host's request comes back when focus lets the bracket go.
bool a_bracket_waits_for_the_search(CameraSystem& system) {
    constexpr std::uint64_t longest_ms = 244 + 100; // and a move of the lens
    Viewfinder it(system, wide);
    it.show_card(0.3f);
    REQUIRE(system.camera.start(1 << wide) && it.start());
    REQUIRE(it.tell<CISP_CMD_CH_AF_ONE_SHOT>() && it.pass(4) && it.busy());
    const std::uint64_t start = system.board.clock().now();
    REQUIRE(it.tell<CISP_CMD_CH_AE_BRACKETING_MODE_SET>({.mode = AE_BRACKET_MODE_AUTO}) &&
            it.tell<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>({.count = 2, .values = {-256, 256}}));
    const std::uint64_t waited = (system.board.clock().now() - start) / 24'000;
    std::printf("the bracket has waited for %lu ms\n", waited);
    REQUIRE(waited > 100 && waited < longest_ms);
    return it.stop();
}

bool a_flash_focuses_first(CameraSystem& system) {
    constexpr float metres = 0.3f;
    demo::Photographer camera(system.camera, wide);
    system.board.scene().surfaces = chip::subjects::wall(metres);
    system.board.scene().light.lux = 0.2f;
    if (!system.camera.start(1 << wide) || !camera.start(8, 528, 378) ||
        !camera.use_local_tones() || !camera.stream.wait_for_pictures(14) || !camera.flash(true))
        return false;
    const unsigned position = camera.stills()[0].lensPosition;
    if (!camera.stream.stop()) return false;
    const double wanted = Viewfinder(system, wide).position_for(metres);
    std::printf("the still is focused at %u, the card at %.0f\n", position, wanted);
    return std::abs(position - wanted) <= 16;
}

#undef REQUIRE

constexpr Loop focus_loops[] = {
    {"ABlurredCardBecomesSharp", blurred_becomes_sharp},
    {"OneShotsOfTheWideCamera", [](CameraSystem& it) { return one_shots_find_the_card(it, wide); }},
    {"OneShotsOfTheTeleCamera", [](CameraSystem& it) { return one_shots_find_the_card(it, tele); }},
    {"OneShotsWithASlowLens", slow_lens},
    {"OneShotsWithNewStatistics", new_one_shots},
    {"FocusNowWaitsUnlessItLocks", focus_now},
    {"PlainSearchesFollowTheCard", follows_the_card<AF_CONTINUOUS_ONE_SHOT, false>},
    {"NewSearchesFollowTheCard", follows_the_card<AF_CONTINUOUS_ONE_SHOT, true>},
    {"PlainTrackingFollowsTheCard", follows_the_card<AF_CONTINUOUS_PEAK_TRACKING, false>},
    {"NewTrackingFollowsTheCard", follows_the_card<AF_CONTINUOUS_PEAK_TRACKING, true>},
    {"ASceneAtRestStartsNoSearch", rests},
    {"WindowsPickTheirCards", windows_pick_their_cards},
    {"BothCamerasFocusAtOnce", both_cameras},
    {"ABracketWaitsForTheSearch", a_bracket_waits_for_the_search},
    {"AFlashFocusesFirst", a_flash_focuses_first},
};

} // namespace

const std::span<const Loop> loops = focus_loops;

} // namespace camera::test
