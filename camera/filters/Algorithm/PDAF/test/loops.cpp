// Phase detection leads the lens, with all that lies between the sensor and the lens's actuator.

#include "camera/test/loop.h"

#include "camera/filters/Algorithm/3A/focus/demo/Viewfinder.h"
#include "camera/filters/Algorithm/PDAF/taskmanager/test/HostEngine.h"

#include <cstdio>

namespace camera::test {

namespace {

using chip::CameraSystem, demo::Viewfinder;
constexpr std::uint16_t wide = Viewfinder::wide;

/// Its host lets the focus pixels decide, and measures them if it is to.
struct PhaseFinder : Viewfinder {
    PhaseFinder(CameraSystem& system, bool helps)
        : Viewfinder(system, wide), system(system), helps(helps) {
        system.board.show_focus_pixels();
        PDAF::test::serve_engine(system.camera.rpc());
        on_picture = [this](const Picture&) {
            const auto activity = eAFActivity{section.activity};
            searched |= activity == AF_ACTIVITY_ONE_SHOT || activity == AF_ACTIVITY_TRACKING;
            without_data |= section.pdafState == std::uint32_t(PDAF::Status::NO_DATA);
        };
    }
    bool start() {
        constexpr std::uint32_t correct_and_collect = 0x7E, calls = 1;
        return bool{system.camera.ask<CISP_CMD_RPC_ENABLE>(
                   {.enable = calls | (helps ? PDAF::test::engineOffered : 0)})} &&
               system.camera.start(1 << wide) && Viewfinder::start() &&
               tell<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>({.value = correct_and_collect}) &&
               tell<CISP_CMD_CH_AF_FOCUSNOWHINTFW_SET>({.value = {1}}) &&
               focus({.focusPixelsEnable = 1, .id = 1});
    }
    bool focus(const sAFFocusNow& request) {
        return tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>({.value = request});
    }
    bool is_sharp(float metres) const {
        return std::abs(section.lensPosition - position_for(metres)) <= 4;
    }
    /// Until the lens rests at the card's place. False: that takes more frames.
    bool comes_to(float metres, unsigned most) {
        constexpr unsigned rest = 6;
        path.clear();
        searched = without_data = false;
        unsigned there = 0;
        for (unsigned frame = 0; frame < most + rest && there < rest; ++frame) {
            if (!pass(1)) return false;
            there = is_sharp(metres) ? there + 1 : 0;
        }
        std::printf("to %.0f:", position_for(metres));
        for (const int position : path)
            std::printf(" %d", position);
        std::printf("%s\n", searched ? ", with a search" : "");
        return there == rest;
    }

    CameraSystem& system;
    const bool helps;
    bool searched = false, without_data = false; ///< since comes_to() began
};

bool goes_straight(CameraSystem& system) {
    PhaseFinder it(system, true);
    it.show_card(2);
    if (!it.start() || !it.comes_to(2, 60)) return false;
    for (const float metres : {0.3f, 2.0f}) {
        const double from = it.section.lensPosition, way = it.position_for(metres) - from;
        it.show_card(metres);
        if (!it.comes_to(metres, 10) || it.searched || it.path.size() > 4 ||
            (it.path[1] - from) / way < 0.8 ||
            (it.path.size() > 2 && std::abs(it.path[2] - from - way) > 4))
            return false;
    }
    return it.stop();
}

bool goes_without_help(CameraSystem& system) {
    PhaseFinder it(system, false);
    it.show_card(2);
    if (!it.start() || !it.comes_to(2, 60)) return false;
    it.show_card(0.3f);
    return it.comes_to(0.3f, 15) && !it.searched && it.stop();
}

bool taps_pick_their_cards(CameraSystem& system) {
    using namespace chip;
    constexpr float near = 0.3f, far = 1;
    system.board.scene().surfaces =
        subjects::wall(10) + subjects::textured_card(Area::around(-0.35f, 0, 0.68f, 1), near) +
        subjects::textured_card(Area::around(0.35f, 0, 0.68f, 1), far);
    PhaseFinder it(system, true);
    sCIspCmdVemraChAFWindowWeightSet weights = {};
    weights.value[0] = 1;
    if (!it.start() || !it.tell<CISP_CMD_VEMRA_CH_AF_WINDOW_WEIGHT_SET>(weights)) return false;
    for (const std::uint16_t zoom : {0x400, 0x800}) {
        if (!it.tell<CISP_CMD_CH_ZOOM_FACTOR_SET>({.value = zoom})) return false;
        for (const std::uint16_t x : {0, 880, 300, 600}) {
            const sCIspRectNormalized window = {x, 450, 120, 120};
            if (!it.tell<CISP_CMD_VEMRA_CH_AF_WINDOW_PARAM_SET>({.window = window}) ||
                !it.comes_to(x < 500 ? near : far, 30))
                return false;
        }
    }
    return it.stop();
}

constexpr Loop phase_loops[] = {
    {"TheLensGoesStraightToTheCard", goes_straight},
    {"TheFirmwareMeasuresByItself", goes_without_help},
    {"TapsPickTheirCards", taps_pick_their_cards},
};

} // namespace

const std::span<const Loop> loops = phase_loops;

} // namespace camera::test
