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
    PhaseFinder(CameraSystem& system, bool helps) : Viewfinder(system, wide), system(system) {
        system.board.show_focus_pixels();
        PDAF::test::serve_engine(system.camera.rpc());
        this->helps = helps;
    }
    bool start(float metres) {
        constexpr std::uint32_t correct_and_collect = 0x7E, calls = 1;
        show_card(metres);
        return bool{system.camera.ask<CISP_CMD_RPC_ENABLE>(
                   {.enable = calls | (helps ? PDAF::test::engineOffered : 0)})} &&
               system.camera.start(1 << wide) && Viewfinder::start() &&
               tell<CISP_CMD_VEMRA_CH_FOCUSPIXEL_ENABLE>({.value = correct_and_collect}) &&
               focus({.focusPixelsEnable = 1, .id = 1});
    }
    bool focus(const sAFFocusNow& request) {
        return tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>({.value = request});
    }
    int off(float metres) const {
        return int(std::lround(section.lensPosition - position_for(metres)));
    }
    /// The lens's way to the card; empty if it doesn't end there in time.
    std::vector<int> way_to(float metres, unsigned most) {
        constexpr unsigned rest = 6;
        path.clear();
        show_card(metres);
        for (unsigned frame = 0, there = 0; frame < most; ++frame) {
            if (!pass(1)) return {};
            there = std::abs(off(metres)) <= 4 ? there + 1 : 0;
            if (there == rest) return path;
        }
        std::printf("%.2f m is sharp at %.0f; the lens has been at", double{metres},
                    position_for(metres));
        for (const int position : path)
            std::printf(" %d", position);
        std::printf("\n");
        return {};
    }

    CameraSystem& system;
    bool helps;
};

bool goes_straight(CameraSystem& system) {
    PhaseFinder it(system, true);
    if (!it.start(2) || it.way_to(2, 60).empty()) return false;
    const unsigned searches = it.searches;
    for (const float metres : {0.3f, 2.0f}) {
        const double from = it.section.lensPosition, to = it.position_for(metres);
        const std::vector<int> way = it.way_to(metres, 20);
        std::printf("from %.0f to %.0f:", from, to);
        for (const int position : way)
            std::printf(" %d", position);
        std::printf("\n");
        if (way.size() < 2 || way.size() > 3 || (way[1] - from) / (to - from) < 0.8) return false;
    }
    return it.searches == searches && it.stop();
}

constexpr Loop phase_loops[] = {
    {"TheLensGoesStraightToTheCard", goes_straight},
};

} // namespace

const std::span<const Loop> loops = phase_loops;

} // namespace camera::test
